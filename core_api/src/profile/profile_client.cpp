// A connection is dead when it has ended, but its threads may still run.
#include "profile/profile_client.h"
#include "runtime/debug.h"

#include <algorithm>
#include <cstring>

// Memory that is allocated for a packet before any of its data have arrived.
constexpr uint32_t kInitialPacketBytes = 0x10000;

// The memory for a PacketBlock with a packet of `packetSize` bytes.
static uint64_t packetBlockBytes(uint32_t packetSize)
{
    // The sum is 64-bit, so it can't wrap. The lower limit keeps a whole PacketBlock in the memory
    // even for the smallest packet: with 8-byte pointers, a bare header needs 8 + 12 = 20 bytes,
    // but the padded struct has 24.
    return std::max(offsetof(PacketBlock, mPacket) + uint64_t(packetSize), uint64_t(sizeof(PacketBlock)));
}

OwnedPacket allocatePacket(uint32_t size)
{
    return OwnedPacket(static_cast<PacketBlock *>(MemPool::global().alloc(packetBlockBytes(size))));
}

// --- Queues

void PacketList::pushBack(OwnedPacket packet)
{
    // popFront() recognizes the end of the list by this null.
    packet->mNext = nullptr;
    ++mCount;
    mBytes += packet->mPacket.size;
    *mEnd = packet.release();
    // mEnd points to mFirst or to the mNext of the last packet, so adding to an empty list needs
    // no special case.
    mEnd = &(*mEnd)->mNext;
}

OwnedPacket PacketList::popFront()
{
    OwnedPacket packet(mFirst);
    if (!packet)
        return packet;
    mFirst = packet->mNext;
    // mEnd still points into the packet that is being removed. Without this reset, the next
    // pushBack() would write into freed memory.
    if (!mFirst)
        mEnd = &mFirst;
    --mCount;
    mBytes -= packet->mPacket.size;
    return packet;
}

void PacketList::clear()
{
    while (popFront())
        ;
}

bool PacketQueue::fits(uint32_t size) const
{
    // An empty queue takes a packet of any size. Otherwise push() would wait forever with a packet
    // above kQueueBytes (131072). With 100000 bytes queued, a packet of 31072 bytes still fits,
    // and one of 31073 does not.
    return !mPackets.count() || mPackets.bytes() + size <= ProfileClient::kQueueBytes;
}

bool PacketQueue::hasRoom(uint32_t size) const
{
    CritScope lock(mLock);
    return fits(size);
}

void PacketQueue::push(OwnedPacket packet, bool wait)
{
    for (;;)
    {
        // Read before the queue is checked. If the queue changes after the check, mChanges.wait() returns immediately.
        const uint32_t changesBefore = mChanges;
        CritScope lock(mLock);
        if (mIsClosed)
            return;
        if (!wait || fits(packet->mPacket.size))
        {
            mPackets.pushBack(std::move(packet));
            break;
        }
        // The lock must be free during the wait, or pop() could never make room.
        lock.leave();
        mChanges.wait(changesBefore);
    }
    wakeThreads();
}

OwnedPacket PacketQueue::pop(bool wait)
{
    OwnedPacket packet;
    for (;;)
    {
        const uint32_t changesBefore = mChanges;
        CritScope lock(mLock);
        // A waiting caller gives up the packets that are left in a closed queue. A caller that
        // doesn't wait can still take them.
        if (mIsClosed && wait)
            return nullptr;
        packet = mPackets.popFront();
        if (packet)
            break;
        if (!wait)
            return nullptr;
        lock.leave();
        mChanges.wait(changesBefore);
    }
    // The removed packet may have made room for a push() that is waiting.
    wakeThreads();
    return packet;
}

int PacketQueue::count() const
{
    CritScope lock(mLock);
    return mPackets.count();
}

void PacketQueue::close()
{
    {
        CritScope lock(mLock);
        mIsClosed = true;
    }
    // The counter must change after mIsClosed is set. In the other order, a thread could read the
    // new counter, find the queue still open, and then sleep with nothing left to wake it.
    wakeThreads();
}

void PacketQueue::wakeThreads()
{
    // A wait() ends only when the value differs from the one the thread has read, so notifying
    // without this change would wake nobody for good.
    ++mChanges;
    mChanges.notify_all();
}

// --- Creation and release

ZIRK_RESULT ProfileClient::init(ZIRK_OS_SOCKET socket)
{
    mSocket = socket;
    ZIRK_TRY(mLock.create());
    ZIRK_TRY(mSendQueue.create());
    ZIRK_TRY(mReceiveQueue.create());
    const auto startThread = [this](Thread &thread, const char *name, Thread::Function function)
    {
        // Counted before the start, because the new thread lowers the count itself when it ends,
        // which may be before initThread() returns.
        ++mRunningThreads;
        const ZIRK_RESULT result =
            thread.initThread(name, function, this, ZIRK_THREAD_TYPE_PROFILER, /*waitsForWakeup*/ false, /*sleepMs*/ 0,
                              nullptr, /*looping*/ false);
        // A thread that did not start can't lower the count, and hasEnded() would never become
        // true.
        if (result != ZIRK_OK)
            --mRunningThreads;
        return result;
    };
    ZIRK_TRY(startThread(mReceiveThread, "ZIRK profiler thread (recv)", receiveThread));
    ZIRK_TRY(startThread(mSendThread, "ZIRK profiler thread (send)", sendThread));
    return ZIRK_OK;
}

ProfileClient::~ProfileClient()
{
    // Ends the waits of both threads, so that they can finish. The socket, the queues and
    // mModuleState go only after that, since the threads use them.
    markDead();
    mReceiveThread.closeThread();
    mSendThread.closeThread();
    ZIRK_OS_Net_Close(mSocket);
}

// Disconnects the socket, but does not close it before the threads have ended. Otherwise a new connection could get a
// socket with the same number, and the threads would use the new socket.
void ProfileClient::markDead()
{
    {
        // The lock puts this in order with requestDataType(): a request is either stored before
        // and stopped here, or it finds mDead set and is ignored.
        CritScope lock(mLock);
        // Both threads and the destructor come here, but only the first caller does the work. A
        // later caller may return before the queues are closed.
        if (mDead.exchange(true))
            return;
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "ProfileClient", __func__, "Closing client connection\n");
        for (const Request &request : requests())
            mProfile->clientStopRequestingDataAsync(this, request.type);
    }
    mSendQueue.close();
    mReceiveQueue.close();
    // A thread may be blocked in a network call instead of a queue, and closing the queues does
    // not end that.
    ZIRK_OS_Net_Disconnect(mSocket);
}

// --- Requests

// Stores a request of the peer: from now on, modules send it such packets.
ZIRK_RESULT ProfileClient::requestDataType(ProfileDataType type, uint32_t intervalMs)
{
    CritScope lock(mLock);
    const std::span<const Request> knownRequests = requests();
    const auto requestsSameType = [&](const Request &request) { return request.type == type; };
    // Compares type and subtype exactly, so a request for all subtypes and one for a single
    // subtype are stored side by side. A repeated request keeps the first interval.
    if (mDead || std::any_of(knownRequests.begin(), knownRequests.end(), requestsSameType))
        return ZIRK_OK;
    ZIRK_ASSERT_TEXT(knownRequests.size() < kMaxRequests, "0", ZIRK_ERR_INTERNAL_FAULT);
    Request &request = mRequests[knownRequests.size()];
    request.type = type;
    request.intervalMs = intervalMs;
    // Raised only when the entry is complete, because other threads read the entries below this
    // count without the lock.
    ++mNumRequests;
    // When the module fails here, the request stays stored, so markDead() still reports its end.
    ZIRK_TRY(mProfile->clientStartRequestingDataAsync(this, type));
    return ZIRK_OK;
}

bool ProfileClient::isDataTypeRequested(ProfileDataType type) const
{
    const std::span<const Request> knownRequests = requests();
    return !mDead && std::any_of(knownRequests.begin(), knownRequests.end(),
                                 [&](const Request &request) { return request.type.includes(type); });
}

bool ProfileClient::isReadyToSend(ProfileDataType type) const
{
    const std::span<const Request> knownRequests = requests();
    const uint32_t now = nowMs();
    const auto isDue = [&](const Request &request)
    {
        // With an interval of 100 and a last packet at 5000, the type is due from 5101 on. The
        // unsigned difference stays right when the clock wraps. kNoInterval needs its own test, as
        // no difference can be greater than it.
        return request.type.includes(type) && (request.intervalMs == kNoInterval || request.lastSentMs == 0 ||
                                               now - request.lastSentMs > request.intervalMs);
    };
    return !mDead && std::any_of(knownRequests.begin(), knownRequests.end(), isDue);
}

// --- Sending

ZIRK_RESULT ProfileClient::writePacket(const ProfilePacketHeader *packet, bool wait)
{
    ZIRK_ASSERT(packet, ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_ASSERT(packet->size <= MAX_ALLOWED_PACKET_SIZE, ZIRK_ERR_INTERNAL_FAULT);
    OwnedPacket copy = allocatePacket(packet->size);
    ZIRK_REQUIRE(copy, ZIRK_ERR_NO_MEMORY);
    memcpy(&copy->mPacket, packet, packet->size);
    return writePacket(std::move(copy), wait);
}

ZIRK_RESULT ProfileClient::writePacket(OwnedPacket packet, bool wait)
{
    ProfilePacketHeader &header = packet->mPacket;
    ZIRK_ASSERT(header.size <= MAX_ALLOWED_PACKET_SIZE, ZIRK_ERR_INTERNAL_FAULT);
    header.timestamp = nowMs();
    for (Request &request : std::span(mRequests, size_t(mNumRequests.load())))
        if (request.type == ProfileDataType{header.type, header.subtype})
            request.lastSentMs = header.timestamp;
    // The header must be finished by now: the send thread may write and free the packet as soon as
    // it is queued. A closed queue drops the packet, and the result is still ZIRK_OK.
    mSendQueue.push(std::move(packet), wait);
    return ZIRK_OK;
}

ZIRK_RESULT ProfileClient::sendThread(void *client)
{
    ProfileClient *const self = static_cast<ProfileClient *>(client);
    ZIRK_RESULT result = ZIRK_OK;
    uint32_t bytesWritten;
    // A failed write makes the condition null, which ends the loop like a closed queue does. Each
    // packet is freed at the end of its round.
    while (const OwnedPacket packet = result == ZIRK_OK ? self->mSendQueue.pop(/*wait*/ true) : nullptr)
        result = ZIRK_OS_Net_Write(self->mSocket, &packet->mPacket, packet->mPacket.size, &bytesWritten);
    // Once the connection is dead, its socket gets disconnected, so a failed write is expected
    // then and not logged.
    if (result != ZIRK_OK && !self->mDead)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "ProfileClient", __func__, "Send thread loop returned %d\n", result);
    self->markDead();
    // Comes after markDead(), so that hasEnded() can't be true while this thread still works on
    // the connection.
    --self->mRunningThreads;
    return result;
}

// --- Receiving

ZIRK_RESULT ProfileClient::receiveThread(void *client)
{
    ProfileClient *const self = static_cast<ProfileClient *>(client);
    ZIRK_RESULT result = ZIRK_OK;
    while (result == ZIRK_OK && !self->mDead)
        result = self->receiveNextPacket();
    if (result == ZIRK_ERR_FILE_EOF)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "ProfileClient", __func__, "Socket disconnected\n");
    else if (result != ZIRK_OK)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "ProfileClient", __func__, "Recv thread loop returned %d\n", result);
    self->markDead();
    --self->mRunningThreads;
    return result;
}

// Receives one packet. Packets that nobody has requested are skipped.
ZIRK_RESULT ProfileClient::receiveNextPacket()
{
    ProfilePacketHeader header;
    uint32_t bytesRead;
    const ZIRK_RESULT result = ZIRK_OS_Net_Read(mSocket, &header, sizeof header, &bytesRead);
    ZIRK_REQUIRE(result == ZIRK_OK, result);
    // Guards the subtractions below: a size of 8 minus the 12 bytes of the header would wrap to
    // about 4 billion bytes to skip. A failed check ends the receive loop and with it the
    // connection.
    ZIRK_ASSERT(header.size >= sizeof(ProfilePacketHeader), ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_ASSERT(header.size <= MAX_ALLOWED_PACKET_SIZE, ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_ASSERT(header.type < ZIRK_PROFILE_DATATYPE_MAX, ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_ASSERT(header.flags == 0, ZIRK_ERR_INTERNAL_FAULT);
    if (header.type == ZIRK_PROFILE_DATATYPE_CONTROL && header.subtype == 0)
        return receiveRequest(header);

    ProfileModule *const module = mProfile->findAsyncReadModule(header.type);
    // Packets for such a module are limited in size but need no request. Other packets that are
    // not requested must still be read to their end, or the next header would be read from the
    // middle of their data.
    if (module)
        ZIRK_ASSERT(header.size <= module->asyncPacketLimit(), ZIRK_ERR_INTERNAL_FAULT);
    else if (!isDataTypeRequested({header.type, header.subtype}))
        return skipBytes(header.size - sizeof header);
    OwnedPacket packet;
    const ZIRK_RESULT receiveResult = receivePayload(header, packet);
    ZIRK_REQUIRE(receiveResult == ZIRK_OK, receiveResult);
    if (module) // this module handles its packets in this thread, not in the update
        return module->readPacketAsync(&packet->mPacket, this);
    // While the queue is full, this thread stops reading from the socket, which limits the memory
    // for packets that the update has not taken yet. markDead() ends the wait.
    mReceiveQueue.push(std::move(packet), /*wait*/ true);
    return ZIRK_OK;
}

// A request for data, after the header:
//
//   12  u8   data type
//   13  u8   subtype, 255 for all
//   14  u32  shortest time between two packets, in milliseconds
ZIRK_RESULT ProfileClient::receiveRequest(const ProfilePacketHeader &header)
{
    uint8_t bytes[6];
    uint32_t bytesRead;
    ZIRK_ASSERT(header.size >= sizeof header + sizeof bytes, ZIRK_ERR_INTERNAL_FAULT);
    const ZIRK_RESULT result = ZIRK_OS_Net_Read(mSocket, bytes, sizeof bytes, &bytesRead);
    ZIRK_REQUIRE(result == ZIRK_OK, result);
    uint32_t intervalMs;
    // The number starts at an odd place in a byte array, so it is copied and not read through a
    // pointer that might be misaligned.
    memcpy(&intervalMs, bytes + 2, sizeof intervalMs);
    ZIRK_TRY(requestDataType({bytes[0], bytes[1]}, intervalMs));
    // A longer request is accepted: with a size of 20, the 2 bytes after the known fields are
    // dropped.
    return skipBytes(header.size - sizeof header - sizeof bytes);
}

// Receives the rest of a packet. Allocates more memory only after more data have arrived. So a peer can't use up the
// game's memory with a header that states a large size.
ZIRK_RESULT ProfileClient::receivePayload(const ProfilePacketHeader &header, OwnedPacket &packet)
{
    for (uint32_t receivedBytes = sizeof header, allocatedBytes = 0; allocatedBytes < header.size;)
    {
        // The block doubles up to the packet's size. For 200000 bytes it grows to 65536, 131072
        // and 200000, and the reads ask for 65524, 65536 and 68928 bytes.
        allocatedBytes = std::min(header.size, std::max(kInitialPacketBytes, allocatedBytes * 2));
        void *const grownBlock = MemPool::global().realloc(packet.get(), packetBlockBytes(allocatedBytes));
        ZIRK_REQUIRE(grownBlock, ZIRK_ERR_NO_MEMORY);
        // The old block now belongs to realloc(), so it is released without being freed. Until
        // realloc() has succeeded, `packet` keeps it, and a failure doesn't leak it.
        static_cast<void>(packet.release());
        packet.reset(static_cast<PacketBlock *>(grownBlock));
        packet->mPacket = header;
        uint32_t bytesRead;
        const ZIRK_RESULT result =
            ZIRK_OS_Net_Read(mSocket, reinterpret_cast<uint8_t *>(&packet->mPacket) + receivedBytes,
                             allocatedBytes - receivedBytes, &bytesRead);
        ZIRK_REQUIRE(result == ZIRK_OK, result);
        receivedBytes = allocatedBytes;
    }
    return ZIRK_OK;
}

// Receives `bytes` bytes and drops them.
ZIRK_RESULT ProfileClient::skipBytes(uint32_t bytes)
{
    uint8_t dropped[4096];
    uint32_t bytesRead;
    for (; bytes; bytes -= bytesRead)
    {
        // Never asks for more than the rest of this packet, so the next header stays unread: 5000
        // bytes are read as 4096 and 904 when each read is complete.
        const ZIRK_RESULT result =
            ZIRK_OS_Net_Read(mSocket, dropped, std::min(bytes, uint32_t(sizeof dropped)), &bytesRead);
        ZIRK_REQUIRE(result == ZIRK_OK, result);
    }
    return ZIRK_OK;
}
