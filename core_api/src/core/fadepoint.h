// The points of volume envelopes, and the pool that they come from. CRIT_FADEPOINTS guards all of them. The pool exists
// so that no thread allocates memory while it holds that lock: the mixer may be waiting for the lock.
#pragma once
#include "container/intrusivelist.h"

class SystemCore;

// A volume at a clock value; between two points the volume moves in a straight line.
struct FadePoint : ListNode<FadePoint>
{
    float mVolume = 0.0f;
    float mLoudest = 0.0f; // the highest volume of this point and all later ones
    uint64_t mClock = UINT64_MAX;
};

class FadePointPool
{
public:
    ~FadePointPool() { close(); }

    // Makes sure that two points are free. For host threads that hold the API lock but not CRIT_FADEPOINTS: the mixer
    // waits for the latter, and must not wait for an allocation.
    ZIRK_RESULT reserve(SystemCore *system);
    FadePoint *take(); // only after reserve()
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
