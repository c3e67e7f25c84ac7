// All connections of one system's graph. As they are made and broken all the time, memory is taken for whole blocks of
// them. Of the blocks that have no connection in use, only one is kept.
#pragma once
#include "container/intrusivelist.h"

class DSPConnectionI;
class SystemCore;
struct InputConnections;

class ConnectionPool
{
public:
    ~ConnectionPool() { close(); }

    // The numbers of connections in the first block and in each later one.
    ZIRK_RESULT init(SystemCore *system, int firstBlockSize, int growSize);
    ZIRK_RESULT close();

    // Guarded by CRIT_DSP_QUEUE; `lock` is false where the caller has the graph for itself.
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
    int mFirstBlockSize = 0;
    int mGrowSize = 0;

    IntrusiveList<Block> mBlocks;
    IntrusiveList<DSPConnectionI, InputConnections> mFree; // unused ones are in no unit's list
    int mTotal = 0;
    int mUsed = 0;
};
