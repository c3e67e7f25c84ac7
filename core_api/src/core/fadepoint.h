// The points of volume envelopes, and the pool that they come from, so that neither a host's thread nor the mixer asks
// for memory to fade a sound. CRIT_FADEPOINTS guards all of them.
#pragma once
#include "container/intrusivelist.h"

class SystemCore;

// A volume at a clock value; between two points the volume moves in a straight line.
struct FadePoint : ListNode<FadePoint>
{
    float mVolume = 0.0f;
    float mLoudest = 0.0f; // of this point and all behind it
    uint64_t mClock = UINT64_MAX;
};

class FadePointPool
{
public:
    ~FadePointPool() { close(); }

    // Makes sure of two free points. Host threads, under the API lock alone: the mixer waits for CRIT_FADEPOINTS, but
    // must not wait for memory.
    ZIRK_RESULT reserve(SystemCore *system);
    FadePoint *take(); // after that
    // Takes the point out of the list that it is in.
    void free(FadePoint *point);
    void close();

private:
    static constexpr int kBlockSize = 256;
    struct Block
    {
        Block *mNext = nullptr;
        FadePoint mPoints[kBlockSize];
    };

    IntrusiveList<FadePoint> mFree;
    Block *mBlocks = nullptr;
};
