// The connections of one system's graph. They are made and broken all the time, so they come in blocks. Of the blocks
// that have no connection in use, one stays.
#pragma once
#include "container/intrusivelist.h"

class DSPConnectionI;
class SystemCore;
struct InputConnections;

class ExpandingPool
{
public:
    ~ExpandingPool() { close(); }

    // `crit` is the system's lock that guards the pool, negative for none; `alignment` is a power of two.
    ZIRK_RESULT init(SystemCore *system, int firstBlockSize, int growSize, int crit, int alignment,
                     bool freeEmptyBlocks);
    ZIRK_RESULT close();

    // `lock` is false where the caller has the graph for itself.
    ZIRK_RESULT alloc(DSPConnectionI **connection, bool lock);
    // ZIRK_ERR_BAD_HANDLE for one that is not in use, or not of this pool.
    ZIRK_RESULT free(DSPConnectionI *connection, bool lock);

    ZIRK_RESULT getUsedCount(int *count) const;
    int getTotalCount() const { return mTotal; }

private:
    struct Block;

    ZIRK_RESULT grow();
    void freeBlock(Block *block);
    // The block that holds the connection; null when it is none of ours.
    Block *find(const DSPConnectionI *connection) const;

    SystemCore *mSystem = nullptr;
    int mCrit = -1;
    int mFirstBlockSize = 0;
    int mGrowSize = 0;
    int mAlignment = 1;
    bool mFreeEmptyBlocks = false;

    IntrusiveList<Block> mBlocks;
    IntrusiveList<DSPConnectionI, InputConnections> mFree; // unused ones are in no unit's list
    int mTotal = 0;
    int mUsed = 0;
};
