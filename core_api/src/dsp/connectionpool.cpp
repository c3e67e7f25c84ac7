/*
 * Hands out connections from memory blocks and takes them back, with one free list across all
 * blocks. After init() has set the system, alloc() takes the head of that list, calling grow()
 * when it is empty, and registers the connection in gSystemObjects; free() reverses this. Both
 * find the connection's block by address to keep its use count, which decides when a block's
 * memory is returned.
 */
#include "dsp/connectionpool.h"

#include "core/systemcore.h"
#include "core/systemobjects.h"
#include "dsp/dsp_connectioni.h"

#include <algorithm>

constexpr uint32_t kMemoryTypeConnections = 0x200000; // a ZIRK_MEMORY_TYPE, for the host's memory callbacks

// A block of memory with many connections. This is its header; the connections follow in memory.
struct alignas(std::max(alignof(DSPConnectionI), size_t(16))) ConnectionPool::Block : ListNode<Block>
{
    explicit Block(int count) : mCount(count) {}

    // `this + 1` is the first address after the header. The header's alignment is at least that of
    // a connection, so the first connection is aligned too.
    DSPConnectionI *at(int index) { return reinterpret_cast<DSPConnectionI *>(this + 1) + index; }

    int mCount;         // number of connections
    int mUsedCount = 0; // number of connections in use
};

ZIRK_RESULT ConnectionPool::init(SystemCore *system, int firstBlockSize, int laterBlockSize)
{
    ZIRK_REQUIRE(firstBlockSize >= 0 && laterBlockSize >= 0, ZIRK_ERR_BAD_ARGUMENT);
    mSystem = system;
    mFirstBlockSize = firstBlockSize;
    mLaterBlockSize = laterBlockSize;
    return ZIRK_OK;
}

// Also ends connections that are still in use. The system stays set, and the next grow() starts
// again with the first block size.
ZIRK_RESULT ConnectionPool::close()
{
    while (Block *block = mBlocks.first())
        freeBlock(block);
    mUsedCount = 0;
    return ZIRK_OK;
}

ZIRK_RESULT ConnectionPool::grow()
{
    const int count = mBlocks.isEmpty() ? mFirstBlockSize : mLaterBlockSize;
    // A size of 0 passes init() but makes growth fail here. With sizes 0 and 64, no block is ever
    // allocated.
    ZIRK_REQUIRE(count > 0, ZIRK_ERR_NO_MEMORY);
    const uint64_t bytes = sizeof(Block) + sizeof(DSPConnectionI) * uint64_t(count);
    void *memory = MemPool::global().allocAligned(bytes, alignof(Block), kMemoryTypeConnections);
    ZIRK_REQUIRE(memory, ZIRK_ERR_NO_MEMORY);

    Block *block = new (memory) Block(count);
    mBlocks.pushBack(block);
    mTotalCount += count;
    for (int i = 0; i < count; ++i)
        mFreeConnections.pushBack(new (block->at(i)) DSPConnectionI(mSystem));
    return ZIRK_OK;
}

void ConnectionPool::freeBlock(Block *block)
{
    // Covers free connections too, because grow() constructed an object in every place.
    for (int i = 0; i < block->mCount; ++i)
    {
        gSystemObjects<DSPConnectionI>.remove(block->at(i), mSystem);
        block->at(i)->~DSPConnectionI();
    }
    mTotalCount -= block->mCount;
    block->~Block();
    MemPool::global().freeAligned(block);
}

ConnectionPool::Block *ConnectionPool::findBlock(const DSPConnectionI *connection) const
{
    for (Block *block : mBlocks)
    {
        // In bytes from the first connection of the block; a huge number if the address is lower.
        const uint64_t offset = uintptr_t(connection) - uintptr_t(block->at(0));
        // With connections of 100 bytes and a count of 3, offset 200 is the third connection, 250
        // points inside one and gives null, and 300 is past this block.
        if (offset < sizeof(DSPConnectionI) * block->mCount)
            return offset % sizeof(DSPConnectionI) == 0 ? block : nullptr;
    }
    return nullptr;
}

ZIRK_RESULT ConnectionPool::alloc(DSPConnectionI **connection, bool takesLock)
{
    ZIRK_REQUIRE(mSystem, ZIRK_ERR_NOT_INITIALISED);
    ZIRK_REQUIRE(connection, ZIRK_ERR_BAD_ARGUMENT);
    SystemCrit scope(mSystem, CRIT_DSP_QUEUE, takesLock);
    if (mFreeConnections.isEmpty())
        ZIRK_TRY(grow());
    DSPConnectionI *newConnection = mFreeConnections.first();
    // Registered before it leaves the free list, so that a failure here loses no connection.
    ZIRK_REQUIRE(gSystemObjects<DSPConnectionI>.add(newConnection, mSystem), ZIRK_ERR_NO_MEMORY);
    mFreeConnections.unlink(newConnection);
    *connection = new (newConnection) DSPConnectionI(mSystem);
    ++findBlock(newConnection)->mUsedCount;
    ++mUsedCount;
    return ZIRK_OK;
}

ZIRK_RESULT ConnectionPool::free(DSPConnectionI *connection, bool takesLock)
{
    ZIRK_REQUIRE(connection, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(mSystem, ZIRK_ERR_NOT_INITIALISED);
    SystemCrit scope(mSystem, CRIT_DSP_QUEUE, takesLock);
    Block *block = findBlock(connection);
    // A connection that was already freed still lies in a block, but is no longer registered.
    ZIRK_REQUIRE(block && gSystemObjects<DSPConnectionI>.contains(connection), ZIRK_ERR_BAD_HANDLE);
    // If this fails, the connection stays registered and counted as in use.
    ZIRK_TRY(connection->release());
    gSystemObjects<DSPConnectionI>.remove(connection, mSystem);
    mFreeConnections.pushFront(connection);
    --mUsedCount;
    if (--block->mUsedCount > 0)
        return ZIRK_OK;
    // No connection of this block is in use now. One such block stays for the next connections. If there was already
    // another one, frees that one.
    for (Block *other : mBlocks)
        if (other != block && other->mUsedCount == 0)
        {
            // The loop must end after this, since its current block no longer exists.
            freeBlock(other);
            break;
        }
    return ZIRK_OK;
}

ZIRK_RESULT ConnectionPool::getUsedCount(int *count) const
{
    ZIRK_REQUIRE(count, ZIRK_ERR_BAD_ARGUMENT);
    *count = mUsedCount;
    return ZIRK_OK;
}
