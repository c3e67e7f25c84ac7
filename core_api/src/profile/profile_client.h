// One connection of the link to tools. Two threads of its own wait for the network, one for each direction; packets
// wait between them and the updates in two queues.
#pragma once
#include "profile/profile.h"
#include "runtime/memory.h"
#include "runtime/relaxed.h"
#include "runtime/thread.h"

#include <span>

// A packet in one block of memory, with room for the link to the next.
struct PacketBlock
{
    PacketBlock *mNext;
    ProfilePacketHeader mPacket; // and behind it what it carries
};
using OwnedPacket = std::unique_ptr<PacketBlock, PoolFree>;
// Null when there is no memory.
OwnedPacket allocatePacket(uint32_t size);

// Whole packets in their order.
class PacketList
{
public:
    PacketList() = default;
    ~PacketList() { clear(); }
    PacketList(const PacketList &) = delete;

    void pushBack(OwnedPacket packet);
    OwnedPacket popFront();
    void clear();
    // Null when it is empty.
    const ProfilePacketHeader *first() const { return mFirst ? &mFirst->mPacket : nullptr; }
    int count() const { return mCount; }
    uint64_t bytes() const { return mBytes; }

private:
    PacketBlock *mFirst = nullptr;
    PacketBlock **mEnd = &mFirst;
    int mCount = 0;
    uint64_t mBytes = 0;
};

// Packets between two threads. There is room when it is empty, or when all that waits stays small.
class PacketQueue
{
public:
    ZIRK_RESULT create() { return mLock.create(); }
    bool hasRoom(uint32_t size) const;
    // `wait` lasts until there is room. After close packets are dropped.
    void push(OwnedPacket packet, bool wait);
    // Null when it is empty; with `wait` only after close.
    OwnedPacket pop(bool wait);
    int count() const;
    // Whoever waits returns.
    void close();

private:
    bool fits(uint32_t size) const;
    void changed();

    OwnedCrit mLock; // held for moments only
    PacketList mPackets;
    bool mClosed = false;
    std::atomic<uint32_t> mChanges = 0; // what the threads wait for
};

class ProfileClient : public ListNode<ProfileClient>
{
public:
    explicit ProfileClient(Profile *profile) : mProfile(profile) {}
    // Waits for its threads.
    ~ProfileClient();
    // Takes the socket over, also when it fails.
    ZIRK_RESULT init(ZIRK_OS_SOCKET socket);

    // --- What the peer wants. The first request for a type counts.
    ZIRK_RESULT requestDataType(ProfileDataType type, uint32_t intervalMs);
    bool isDataTypeRequested(ProfileDataType type) const;
    // Has its interval passed?
    bool isReadyToSend(ProfileDataType type) const;

    // --- Packets.
    bool hasRoomFor(const ProfilePacketHeader &packet) const { return mSendQueue.hasRoom(packet.size); }
    // Sends a copy, or the packet itself. `wait` is for the connection's own thread.
    ZIRK_RESULT writePacket(const ProfilePacketHeader *packet, bool wait = false);
    ZIRK_RESULT writePacket(OwnedPacket packet, bool wait);
    int receivedPackets() const { return mReceiveQueue.count(); }
    OwnedPacket receivePacket() { return mReceiveQueue.pop(false); }

    // What a module that reads on the connection's thread keeps there. It goes with the connection.
    struct State
    {
        virtual ~State() = default;
    };
    Owned<State> mState;

    // --- Its end. Any thread.
    void markDead();
    bool isDead() const { return mDead; }
    // And nothing goes on any more.
    bool hasEnded() const { return mDead && mRunningThreads == 0; }

private:
    struct Request
    {
        ProfileDataType type;
        uint32_t intervalMs = 0;
        Relaxed<uint32_t> lastMs = 0; // 0: never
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
    OwnedCrit mLock; // for new requests and the end
    std::atomic<bool> mDead = false;
    Request mRequests[kMaxRequests];
    std::atomic<int> mNumRequests = 0; // they stay as they are, so that any thread can read them
    PacketQueue mSendQueue;
    PacketQueue mReceiveQueue;
    std::atomic<int> mRunningThreads = 0;
    Thread mReceiveThread;
    Thread mSendThread;
};
