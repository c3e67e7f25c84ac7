// The memory of all connections of one system. Connections are created and freed all the time, so the pool allocates
// memory for many of them together, as a block. It frees blocks that have no connection in use, except for one.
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
    ZIRK_RESULT init(SystemCore *system, int firstBlockSize, int laterBlockSize);
    ZIRK_RESULT close();

    // Gets a free connection. Enters CRIT_DSP_QUEUE if `takesLock` is true. Pass false if the caller already holds this
    // lock, or if no other thread can use the graph.
    ZIRK_RESULT alloc(DSPConnectionI **connection, bool takesLock);
    // Returns ZIRK_ERR_BAD_HANDLE for a connection that is not in use, or not from this pool.
    ZIRK_RESULT free(DSPConnectionI *connection, bool takesLock);

    ZIRK_RESULT getUsedCount(int *count) const;
    int getTotalCount() const { return mTotalCount; }

private:
    struct Block;

    ZIRK_RESULT grow(); // allocates one more block
    void freeBlock(Block *block);
    // Returns the block that contains the connection; null if the connection is not from this pool.
    Block *findBlock(const DSPConnectionI *connection) const;

    SystemCore *mSystem = nullptr;
    int mFirstBlockSize = 0; // number of connections
    int mLaterBlockSize = 0; // number of connections

    IntrusiveList<Block> mBlocks;
    // The free connections. They are linked like the inputs of a unit, which is possible because a free connection is
    // not an input of any unit.
    IntrusiveList<DSPConnectionI, InputConnections> mFreeConnections;
    int mTotalCount = 0; // number of connections in all blocks
    int mUsedCount = 0;  // number of connections in use
};
