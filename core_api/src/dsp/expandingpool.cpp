#include "dsp/expandingpool.h"

#include "core/systemcore.h"
#include "dsp/dsp_connectioni.h"
#include "runtime/live_objects.h"

#include <algorithm>

constexpr uint32_t kMemoryTypeConnections = 0x200000;

// Connections follow the header, `mStride` bytes apart.
struct ExpandingPool::Block : ListNode<Block>
{
    Block(char *first, uint64_t stride, int count) : mFirst(first), mStride(stride), mCount(count) {}

    DSPConnectionI *at(int index) const { return reinterpret_cast<DSPConnectionI *>(mFirst + index * mStride); }

    char *mFirst;
    uint64_t mStride;
    int mCount;
    int mUsed = 0;
};

ZIRK_RESULT ExpandingPool::init(SystemCore *system, int firstBlockSize, int growSize, int crit, int alignment,
                                bool freeEmptyBlocks)
{
    ZIRK_REQUIRE(firstBlockSize >= 0 && growSize >= 0 && alignment >= 1, ZIRK_ERR_BAD_ARGUMENT);
    mSystem = system;
    mFirstBlockSize = firstBlockSize;
    mGrowSize = growSize;
    mCrit = crit;
    mAlignment = std::max<int>(alignment, alignof(DSPConnectionI));
    mFreeEmptyBlocks = freeEmptyBlocks;
    return ZIRK_OK;
}

ZIRK_RESULT ExpandingPool::close()
{
    while (Block *block = mBlocks.first())
        freeBlock(block);
    mUsed = 0;
    return ZIRK_OK;
}

ZIRK_RESULT ExpandingPool::grow()
{
    const int count = mBlocks.isEmpty() ? mFirstBlockSize : mGrowSize;
    ZIRK_REQUIRE(count > 0, ZIRK_ERR_NO_MEMORY);
    const auto aligned = [this](uint64_t bytes) { return (bytes + mAlignment - 1) / mAlignment * mAlignment; };
    const uint64_t stride = aligned(sizeof(DSPConnectionI));
    const uint64_t header = aligned(sizeof(Block));
    void *memory = MemPool::global().allocAligned(header + stride * count, mAlignment, kMemoryTypeConnections);
    ZIRK_REQUIRE(memory, ZIRK_ERR_NO_MEMORY);

    Block *block = new (memory) Block(static_cast<char *>(memory) + header, stride, count);
    mBlocks.pushBack(block);
    mTotal += count;
    for (int i = 0; i < count; ++i)
        mFree.pushBack(new (block->at(i)) DSPConnectionI(mSystem));
    return ZIRK_OK;
}

void ExpandingPool::freeBlock(Block *block)
{
    for (int i = 0; i < block->mCount; ++i)
    {
        gLiveObjects<DSPConnectionI>.remove(block->at(i));
        block->at(i)->~DSPConnectionI();
    }
    mTotal -= block->mCount;
    block->~Block();
    MemPool::global().freeAligned(block);
}

ExpandingPool::Block *ExpandingPool::find(const DSPConnectionI *connection) const
{
    for (Block *block : mBlocks)
    {
        const uint64_t offset = uintptr_t(connection) - uintptr_t(block->mFirst);
        if (offset < block->mStride * block->mCount)
            return offset % block->mStride == 0 ? block : nullptr;
    }
    return nullptr;
}

ZIRK_RESULT ExpandingPool::alloc(DSPConnectionI **connection, bool lock)
{
    ZIRK_REQUIRE(mSystem, ZIRK_ERR_NOT_INITIALISED);
    ZIRK_REQUIRE(connection, ZIRK_ERR_BAD_ARGUMENT);
    SystemCrit scope(mSystem, mCrit, lock && mCrit >= 0);
    if (mFree.isEmpty())
        ZIRK_TRY(grow());
    DSPConnectionI *taken = mFree.first();
    ZIRK_REQUIRE(gLiveObjects<DSPConnectionI>.add(taken), ZIRK_ERR_NO_MEMORY);
    mFree.unlink(taken);
    *connection = new (taken) DSPConnectionI(mSystem);
    ++find(taken)->mUsed;
    ++mUsed;
    return ZIRK_OK;
}

ZIRK_RESULT ExpandingPool::free(DSPConnectionI *connection, bool lock)
{
    ZIRK_REQUIRE(connection, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(mSystem, ZIRK_ERR_NOT_INITIALISED);
    SystemCrit scope(mSystem, mCrit, lock && mCrit >= 0);
    Block *block = find(connection);
    ZIRK_REQUIRE(block && gLiveObjects<DSPConnectionI>.contains(connection), ZIRK_ERR_BAD_HANDLE);
    ZIRK_TRY(connection->release());
    gLiveObjects<DSPConnectionI>.remove(connection);
    mFree.pushFront(connection);
    --mUsed;
    if (--block->mUsed > 0 || !mFreeEmptyBlocks)
        return ZIRK_OK;
    // One empty block stays, for what is connected next.
    for (Block *other : mBlocks)
        if (other != block && other->mUsed == 0)
        {
            freeBlock(other);
            break;
        }
    return ZIRK_OK;
}

ZIRK_RESULT ExpandingPool::getUsedCount(int *count) const
{
    ZIRK_REQUIRE(count, ZIRK_ERR_BAD_ARGUMENT);
    *count = mUsed;
    return ZIRK_OK;
}
