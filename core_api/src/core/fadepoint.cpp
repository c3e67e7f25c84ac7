#include "core/fadepoint.h"

#include "runtime/memory.h"

ZIRK_RESULT FadePointPool::alloc(FadePoint **point)
{
    if (mFree.isEmpty())
        ZIRK_TRY(grow());
    *point = mFree.first();
    IntrusiveList<FadePoint>::unlink(*point);
    return ZIRK_OK;
}

void FadePointPool::free(FadePoint *point)
{
    IntrusiveList<FadePoint>::unlink(point);
    mFree.pushFront(point);
}

ZIRK_RESULT FadePointPool::grow()
{
    Block *block = make<Block>().release();
    ZIRK_REQUIRE(block, ZIRK_ERR_NO_MEMORY);
    block->mNext = mBlocks;
    mBlocks = block;
    for (FadePoint &point : block->mPoints)
        mFree.pushBack(&point);
    return ZIRK_OK;
}

void FadePointPool::close()
{
    while (mBlocks)
    {
        const Owned<Block> block(mBlocks);
        mBlocks = block->mNext;
    }
}
