// One connection of the profiler link. A thread sends packets, and another one receives them; both may wait for the
// network. Between each thread and Profile::update, there is a queue of packets.
#pragma once
#include "profile/profile.h"
#include "runtime/memory.h"
#include "runtime/relaxed.h"
#include "runtime/thread.h"

#include <span>

// The memory of a packet, with a pointer to the next packet in a list.
struct PacketBlock
{
    PacketBlock *mNext;
    ProfilePacketHeader mPacket; // the header; the packet's data follow it
};
using OwnedPacket = std::unique_ptr<PacketBlock, PoolFree>;
// Returns null when there is no memory. `size` is the size of the whole packet in bytes.
OwnedPacket allocatePacket(uint32_t size);

// A list of packets: first in, first out.
class PacketList
{
public:
    PacketList() = default;
    ~PacketList() { clear(); }
    PacketList(const PacketList &) = delete;

    void pushBack(OwnedPacket packet);
    OwnedPacket popFront();
    void clear();
    // Null when the list is empty.
    const ProfilePacketHeader *first() const { return mFirst ? &mFirst->mPacket : nullptr; }
    int count() const { return mCount; }
    uint64_t bytes() const { return mBytes; }

private:
    PacketBlock *mFirst = nullptr;
    PacketBlock **mEnd = &mFirst; // mNext of the last packet, where pushBack() adds a packet
    int mCount = 0;
    uint64_t mBytes = 0;
};

// A queue of packets between two threads. A packet fits when the queue is empty, or when all packets together stay
// within ProfileClient::kQueueBytes.
class PacketQueue
{
public:
    ZIRK_RESULT create() { return mLock.create(); }
    bool hasRoom(uint32_t size) const;
    // With `wait`, waits until the packet fits. Without `wait`, adds the packet even if it does not fit. After close(),
    // the packet is dropped.
    void push(OwnedPacket packet, bool wait);
    // Removes the first packet; null when the queue is empty. With `wait`, waits for a packet, and returns null only
    // after close().
    OwnedPacket pop(bool wait);
    int count() const;
    // Ends all calls of push() and pop() that are waiting.
    void close();

private:
    // Like hasRoom(), but the caller has locked mLock.
    bool fits(uint32_t size) const;
    void wakeThreads();

    OwnedCrit mLock; // only locked for short operations
    PacketList mPackets;
    bool mIsClosed = false;
    // Incremented at each change of the queue; threads wait until this number changes.
    std::atomic<uint32_t> mChanges = 0;
};

class ProfileClient : public ListNode<ProfileClient>
{
public:
    static constexpr uint32_t kQueueBytes = 0x20000; // the limit of each PacketQueue

    explicit ProfileClient(Profile *profile) : mProfile(profile) {}
    // Ends the connection and waits for its threads.
    ~ProfileClient();
    // Starts the threads. The connection will close the socket, even when init() fails.
    ZIRK_RESULT init(ZIRK_OS_SOCKET socket);

    // --- The data that the peer wants. Repeated requests for the same type are ignored.
    ZIRK_RESULT requestDataType(ProfileDataType type, uint32_t intervalMs);
    bool isDataTypeRequested(ProfileDataType type) const;
    // True when the interval that the peer has requested for this type has passed.
    bool isReadyToSend(ProfileDataType type) const;

    // --- Packets.
    bool hasRoomFor(const ProfilePacketHeader &packet) const { return mSendQueue.hasRoom(packet.size); }
    // The first function sends a copy of the packet, the second one the packet itself. With `wait`, they wait until the
    // packet fits into the queue. Only the connection's receiving thread may wait.
    ZIRK_RESULT writePacket(const ProfilePacketHeader *packet, bool wait = false);
    ZIRK_RESULT writePacket(OwnedPacket packet, bool wait);
    int receivedPacketCount() const { return mReceiveQueue.count(); }
    OwnedPacket receivePacket() { return mReceiveQueue.pop(false); } // null when there is none

    // Data that a module stores for this connection, and uses in readPacketAsync. Freed with the connection.
    struct ModuleState
    {
        virtual ~ModuleState() = default;
    };
    Owned<ModuleState> mModuleState;

    // --- The end of the connection. Any thread may call these functions.
    void markDead();
    bool isDead() const { return mDead; }
    // True when the connection is dead and its threads have finished.
    bool hasEnded() const { return mDead && mRunningThreads == 0; }

private:
    // A kind of data that the peer has requested.
    struct Request
    {
        ProfileDataType type;
        uint32_t intervalMs = 0;
        Relaxed<uint32_t> lastSentMs = 0; // when such a packet was last sent; 0: never
    };
    std::span<const Request> requests() const { return {mRequests, size_t(mNumRequests.load())}; }

    // The functions that the two threads of the connection run.
    static ZIRK_RESULT receiveThread(void *client);
    static ZIRK_RESULT sendThread(void *client);
    ZIRK_RESULT receiveNextPacket();
    ZIRK_RESULT receiveRequest(const ProfilePacketHeader &header);
    ZIRK_RESULT receivePayload(const ProfilePacketHeader &header, OwnedPacket &packet);
    ZIRK_RESULT skipBytes(uint32_t bytes);

    static constexpr int kMaxRequests = 32;

    Profile *const mProfile;
    ZIRK_OS_SOCKET mSocket = ZIRK_OS_NO_SOCKET;
    OwnedCrit mLock; // held by requestDataType() while it adds a request, and by markDead()
    std::atomic<bool> mDead = false;
    Request mRequests[kMaxRequests];
    std::atomic<int> mNumRequests = 0; // requests are never changed or removed, so any thread can read them
    PacketQueue mSendQueue;
    PacketQueue mReceiveQueue;
    std::atomic<int> mRunningThreads = 0;
    Thread mReceiveThread;
    Thread mSendThread;
};
