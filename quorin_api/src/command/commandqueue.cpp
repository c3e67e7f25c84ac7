/*
 * Keeps queued commands in a chain of rings and hands them on in order. The writer calls makeRoom,
 * then add for a command of that size, then commit, and the reader doesn't see the new bytes
 * before commit. The reader calls beginRead, then next until it returns null, then endRead, which
 * gives the space back to makeRoom.
 */
#include "command/commandqueue.h"

#include "runtime/debug.h"
#include "runtime/timestamp.h"

#include <cstring>

CommandQueue::~CommandQueue()
{
    while (Ring *ring = mOldest)
    {
        mOldest = ring->newer;
        MemPool::global().freeAligned(ring);
    }
}

CommandQueue::Ring *CommandQueue::makeRing(uint32_t size)
{
    static_assert(sizeof(Ring) % 8 == 0);
    Ring *ring = static_cast<Ring *>(MemPool::global().allocAligned(sizeof(Ring) + size, int(kAlignment)));
    if (ring)
        *ring = {nullptr, size, 0, 0};
    return ring;
}

ZIRK_RESULT CommandQueue::init(uint32_t size)
{
    // offsetOf masks a byte count with size - 1, which gives a position in the ring only for a
    // power of two.
    if (size < 1024 || (size & (size - 1)))
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "AsyncCommandBuffer", "init", "Command buffer size must be power of 2\n");
        return ZIRK_ERR_BAD_ARGUMENT;
    }
    mOldest = mNewest = mCommittedRing = makeRing(size);
    ZIRK_ASSERT_TEXT(mOldest, "mData", ZIRK_ERR_NO_MEMORY);
    return ZIRK_OK;
}

// Returns whether a command of `size` bytes fits into the newest ring. A command is never split: if the space before
// the end of the ring is too small, the command is written at the start of the ring.
bool CommandQueue::hasRoom(uint32_t size) const
{
    const uint32_t offset = mNewest->offsetOf(mNewest->written);
    // Example: in a ring of 1024 bytes with 1008 written and 512 read, a command of 48 bytes would
    // end at 1056, so it needs 16 bytes of padding. 496 + 16 + 48 = 560 bytes fit.
    const uint32_t padding = offset + size > mNewest->size ? mNewest->size - offset : 0;
    return uint64_t(mNewest->written - mNewest->read) + padding + size <= mNewest->size;
}

ZIRK_RESULT CommandQueue::makeRoom(uint32_t size, ZIRK_QUORIN_BUFFER_INFO *usage)
{
    size = roundUp(size);
    if (hasRoom(size))
        return ZIRK_OK;
    const uint32_t startMicroseconds = TimeStamp::clock();
    // One doubling is enough: the new ring is empty and has at least 2048 bytes, while Queued
    // limits a command to kMaxCommandSize.
    const ZIRK_RESULT result = grow();
    ++usage->stallcount;
    usage->stalltime += float(TimeStamp::clock() - startMicroseconds) * 1e-6f;
    return result;
}

ZIRK_RESULT CommandQueue::grow()
{
    const uint32_t size = mNewest->size * 2;
    if (size > kMaxSize)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "AsyncCommandBuffer", "growBuffer",
                 "Command buffer overflow detected. Is Quorin::System::update() being called?\n");
        return ZIRK_ERR_NO_MEMORY;
    }
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "AsyncCommandBuffer", "growBuffer",
             "Growing command buffer to %d bytes. Initial command buffer size can be tuned to avoid dynamic growth "
             "using Quorin::System::setAdvancedSettings()\n",
             int(size));
    Ring *ring = makeRing(size);
    ZIRK_ASSERT_TEXT(ring, "newData", ZIRK_ERR_NO_MEMORY);
    mNewest->newer = ring;
    mNewest = ring;
    return ZIRK_OK;
}

void CommandQueue::add(const QueuedCommand &command)
{
    const uint32_t size = roundUp(command.size);
    uint32_t offset = mNewest->offsetOf(mNewest->written);
    if (offset + size > mNewest->size)
    {
        // Sizes are multiples of 16, so at least 16 bytes are left here, enough for this header.
        const uint32_t padding = mNewest->size - offset; // a command without a type fills the end of the ring
        *reinterpret_cast<QueuedCommand *>(mNewest->data() + offset) = {nullptr, padding, 0};
        mNewest->written += padding;
        offset = 0;
    }
    std::memcpy(mNewest->data() + offset, &command, command.size);
    mNewest->written += size;
}

void CommandQueue::commit()
{
    mCommittedRing = mNewest;
    mCommitted = mNewest->written;
}

uint32_t CommandQueue::beginRead()
{
    mReadRing = mOldest;
    mReadBytes = mOldest->read;
    mReadEndRing = mCommittedRing;
    mReadEndBytes = mCommitted;
    // Example: with 4096 bytes written and 3072 read in the old ring, and 512 committed in the new
    // one, the result is 512 + 4096 - 3072 = 1536, padding included.
    uint32_t bytes = mReadEndBytes;
    for (const Ring *ring = mOldest; ring != mReadEndRing; ring = ring->newer)
        bytes += ring->written;
    return bytes - mReadBytes;
}

// Works without the lock because beginRead has fixed the end, and a ring before the end ring gets
// no more writes. The returned pointer leads into the ring, so it is valid only until endRead.
QueuedCommand *CommandQueue::next()
{
    for (;;)
    {
        // At the end of a ring, the next command is in the newer ring.
        if (mReadRing == mReadEndRing ? mReadBytes == mReadEndBytes : mReadBytes == mReadRing->written)
        {
            if (mReadRing == mReadEndRing)
                return nullptr;
            mReadRing = mReadRing->newer;
            mReadBytes = mReadRing->read;
            continue;
        }
        auto *command = reinterpret_cast<QueuedCommand *>(mReadRing->data() + mReadRing->offsetOf(mReadBytes));
        mReadBytes += roundUp(command->size);
        if (command->type) // null for padding
            return command;
    }
}

void CommandQueue::endRead()
{
    while (mOldest != mReadRing)
    {
        Ring *ring = mOldest;
        mOldest = ring->newer;
        MemPool::global().freeAligned(ring);
    }
    // Only now does hasRoom count these bytes as free. Commands that next hasn't reached stay for
    // the following pass.
    mOldest->read = mReadBytes;
}
