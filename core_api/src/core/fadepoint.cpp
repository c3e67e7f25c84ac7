// The pool of fade points. reserve() allocates memory before the caller locks the points, so take() never has to.
#include "core/fadepoint.h"

#include "core/systemcore.h"

ZIRK_RESULT FadePointPool::reserve(SystemCore *system)
{
    {
        const SystemCrit lock(system, CRIT_FADEPOINTS);
        if (mFree.first() && mFree.first() != mFree.last())
            return ZIRK_OK;
    }
    Block *block = make<Block>().release();
    ZIRK_REQUIRE(block, ZIRK_ERR_NO_MEMORY);
    const SystemCrit lock(system, CRIT_FADEPOINTS);
    block->mNext = mBlocks;
    mBlocks = block;
    for (FadePoint &point : block->mPoints)
        mFree.pushBack(&point);
    return ZIRK_OK;
}

FadePoint *FadePointPool::take()
{
    FadePoint *point = mFree.first();
    IntrusiveList<FadePoint>::unlink(point);
    return point;
}

void FadePointPool::free(FadePoint *point)
{
    IntrusiveList<FadePoint>::unlink(point);
    mFree.pushFront(point);
}

void FadePointPool::close()
{
    while (mBlocks)
    {
        const Owned<Block> block(mBlocks);
        mBlocks = block->mNext;
    }
}
