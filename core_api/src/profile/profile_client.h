// One connection of the link to tools. It has two threads that wait for the network, one for each direction. Two queues
// pass the packets between these threads and the updates.
#pragma once
#include "profile/profile.h"
#include "runtime/memory.h"
#include "runtime/relaxed.h"
#include "runtime/thread.h"

#include <span>

// A packet in one block of memory, with a pointer to the next one in a list.
struct PacketBlock
{
    PacketBlock *mNext;
    ProfilePacketHeader mPacket; // the header; the packet's data follow it
};
using OwnedPacket = std::unique_ptr<PacketBlock, PoolFree>;
// Null when there is no memory.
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
    PacketBlock **mEnd = &mFirst;
    int mCount = 0;
    uint64_t mBytes = 0;
};

// A queue of packets between two threads. A packet fits when the queue is empty, or when all packets together stay
// below kQueueBytes.
class PacketQueue
{
public:
    ZIRK_RESULT create() { return mLock.create(); }
    bool hasRoom(uint32_t size) const;
    // With `wait` the call waits until the packet fits; without it, the packet is always added. After close() packets
    // are dropped.
    void push(OwnedPacket packet, bool wait);
    // Returns null when the queue is empty. With `wait` the call waits for a packet, and returns null only after
    // close().
    OwnedPacket pop(bool wait);
    int count() const;
    // Wakes all threads that wait on the queue; their calls return.
    void close();

private:
    bool fits(uint32_t size) const;
    void changed();

    OwnedCrit mLock; // never held for long
    PacketList mPackets;
    bool mClosed = false;
    std::atomic<uint32_t> mChanges = 0; // raised at each change, which wakes the waiting threads
};

class ProfileClient : public ListNode<ProfileClient>
{
public:
    explicit ProfileClient(Profile *profile) : mProfile(profile) {}
    // Ends the connection and waits for its threads.
    ~ProfileClient();
    // Takes over the socket, even when the call fails.
    ZIRK_RESULT init(ZIRK_OS_SOCKET socket);

    // --- The data that the peer wants. Only the first request for a type counts.
    ZIRK_RESULT requestDataType(ProfileDataType type, uint32_t intervalMs);
    bool isDataTypeRequested(ProfileDataType type) const;
    // True when the interval that the peer has requested for this type has passed.
    bool isReadyToSend(ProfileDataType type) const;

    // --- Packets.
    bool hasRoomFor(const ProfilePacketHeader &packet) const { return mSendQueue.hasRoom(packet.size); }
    // The first function sends a copy, the second the packet itself. With `wait` the call waits for room in the queue,
    // which only the connection's own thread may do.
    ZIRK_RESULT writePacket(const ProfilePacketHeader *packet, bool wait = false);
    ZIRK_RESULT writePacket(OwnedPacket packet, bool wait);
    int receivedPackets() const { return mReceiveQueue.count(); }
    OwnedPacket receivePacket() { return mReceiveQueue.pop(false); }

    // Data that a module needs in readPacketAsync, on the connection's thread. Freed with the connection.
    struct State
    {
        virtual ~State() = default;
    };
    Owned<State> mState;

    // --- The end of the connection. Any thread may call these.
    void markDead();
    bool isDead() const { return mDead; }
    // True when the connection is dead and its threads have finished.
    bool hasEnded() const { return mDead && mRunningThreads == 0; }

private:
    struct Request
    {
        ProfileDataType type;
        uint32_t intervalMs = 0;
        Relaxed<uint32_t> lastMs = 0; // when such a packet was last sent; 0: never
    };
    std::span<const Request> requests() const { return {mRequests, size_t(mNumRequests.load())}; }

    static ZIRK_RESULT receiveThread(void *client);
    static ZIRK_RESULT sendThread(void *client);
    ZIRK_RESULT receiveNext();
    ZIRK_RESULT receiveRequest(const ProfilePacketHeader &header);
    ZIRK_RESULT receivePayload(const ProfilePacketHeader &header, OwnedPacket &packet);
    ZIRK_RESULT skip(uint32_t bytes);

    static constexpr int kMaxRequests = 32;

    Profile *const mProfile;
    ZIRK_OS_SOCKET mSocket = ZIRK_OS_NO_SOCKET;
    OwnedCrit mLock; // guards new requests and the end of the connection
    std::atomic<bool> mDead = false;
    Request mRequests[kMaxRequests];
    std::atomic<int> mNumRequests = 0; // requests never change once they are added, so any thread can read them
    PacketQueue mSendQueue;
    PacketQueue mReceiveQueue;
    std::atomic<int> mRunningThreads = 0;
    Thread mReceiveThread;
    Thread mSendThread;
};
