// All connections of one system's graph. Connections are made and cut all the time, so the pool allocates memory for
// many at once, as a block. Blocks without a connection in use are freed, except one.
#pragma once
#include "container/intrusivelist.h"

class DSPConnectionI;
class SystemCore;
struct InputConnections;

class ConnectionPool
{
public:
    ~ConnectionPool() { close(); }

    // Sets the number of connections in the first block and in each later one.
    ZIRK_RESULT init(SystemCore *system, int firstBlockSize, int growSize);
    ZIRK_RESULT close();

    // The call takes CRIT_DSP_QUEUE if `lock` is set. A caller that has the graph for itself passes false.
    ZIRK_RESULT alloc(DSPConnectionI **connection, bool lock);
    // ZIRK_ERR_BAD_HANDLE for a connection that is not in use, or not from this pool.
    ZIRK_RESULT free(DSPConnectionI *connection, bool lock);

    ZIRK_RESULT getUsedCount(int *count) const;
    int getTotalCount() const { return mTotal; }

private:
    struct Block;

    ZIRK_RESULT grow();
    void freeBlock(Block *block);
    // The block that holds the connection; null if the connection is not from this pool.
    Block *find(const DSPConnectionI *connection) const;

    SystemCore *mSystem = nullptr;
    int mFirstBlockSize = 0;
    int mGrowSize = 0;

    IntrusiveList<Block> mBlocks;
    // An unused connection is in no list of a unit, so this list can use the same links.
    IntrusiveList<DSPConnectionI, InputConnections> mFree;
    int mTotal = 0;
    int mUsed = 0;
};
