// The fade points that a host sets on channels and groups, and the pool that they come from. CRIT_FADEPOINTS guards the
// points and the pool. The mixer may be waiting for this lock, so no thread may hold the lock for long. Thanks to the
// pool, no thread needs to allocate memory while it holds the lock.
#pragma once
#include "container/intrusivelist.h"

class SystemCore;

// A volume at a time on the clock of the group that the channel or group plays into. Between two points, the volume
// changes linearly.
struct FadePoint : ListNode<FadePoint>
{
    float mVolume = 0.0f;
    float mLoudest = 0.0f;        // the highest volume of this point and all later ones
    uint64_t mClock = UINT64_MAX; // samples, as fixed point with 20 fractional bits, as in DSPClock
};

class FadePointPool
{
public:
    ~FadePointPool() { close(); }

    // Makes sure that the pool has two free points. The caller holds the API lock, but must not hold CRIT_FADEPOINTS,
    // because this function may allocate memory.
    ZIRK_RESULT reserve(SystemCore *system);
    // Returns a free point. After each call of reserve(), at most two points can be taken.
    FadePoint *take();
    // Removes the point from its fader's list and returns it to the pool.
    void free(FadePoint *point);
    void close(); // frees the memory of all points

private:
    static constexpr int kBlockSize = 256; // number of points that are allocated at a time
    struct Block
    {
        Block *mNext = nullptr;
        FadePoint mPoints[kBlockSize];
    };

    IntrusiveList<FadePoint> mFree; // the points that no fader uses
    Block *mBlocks = nullptr;
};
