// All units that are needed for the output of one head unit, ordered so that each comes after its inputs. The list is
// kept from block to block and built again only after a change of the graph.
//
//     jobs.prepare(head, blockLength, tick);                                   clocks and windows of this block
//     ZIRK_TRY(DSPI::read(jobs, blockLength, mode, channels, tick, &output));  the sound itself
#pragma once
#include "container/intrusivelist.h"
#include "dsp/lastframe.h"
#include "runtime/memory.h"
#include "runtime/prefetch.h"
#include "zirk_common.h"

class DSPI;
class SystemCore;
struct DSPClock;
struct LeftBySound;

struct DSPJobList
{
    // Room for `capacity` units; with `growBy` 0 that is all there will ever be.
    ZIRK_RESULT init(SystemCore *system, int capacity, int growBy);

    // Builds the list again when the graph has changed, else moves the clocks of the same units on. Only the system's
    // own list is kept between blocks: lists with another head are built each time.
    void prepare(DSPI *head, uint32_t length, uint32_t tick);
    // Any thread.
    void markChanged() { mChanged.store(true, std::memory_order_release); }

    ZIRK_RESULT addJob(DSPClock *job);
    // Makes another unit the head. The step between the last frames of both fades out in the next block.
    ZIRK_RESULT setHead(const DSPI *head);
    // Prefetches the first bytes of a unit into the cache.
    void prefetch(int job, size_t bytes) const
    {
        if (uint32_t(job) < uint32_t(mNumJobs))
            ::prefetch(mJobs[job], bytes);
    }

    SystemCore *mSystem = nullptr;
    OwnedArray<DSPClock *> mJobs;
    int mCapacity = 0;
    int mGrowBy = 0;
    int mNumJobs = 0;
    const DSPI *mHead = nullptr;
    LastFrame mSeam;                             // the step when the head changes; fades out in the list's output
    IntrusiveList<DSPI, LeftBySound> mLeftUnits; // CRIT_DSP_GRAPH
    uint32_t mBuild = 0;                         // number of the last rebuild, unique among all lists
    bool mRebuilt = false;                       // in this block
    bool mIsInStep = false;                      // runs once for each mixer block, at the mixer's rate
    std::atomic<bool> mChanged = true;
};
