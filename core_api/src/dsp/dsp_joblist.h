// A list of all units that are needed for the output of one head unit, in an order in which each unit comes after its
// inputs. The mixer's list is kept from block to block, and built again only after a change of the graph.
//
//     jobs.prepare(head, blockLength, tick);                                   advances the units' clocks
//     ZIRK_TRY(DSPI::read(jobs, blockLength, mode, channels, tick, &output));  runs the units
#pragma once
#include "container/intrusivelist.h"
#include "dsp/lastframes.h"
#include "runtime/memory.h"
#include "runtime/prefetch.h"
#include "zirk_common.h"

class DSPI;
class SystemCore;
struct DSPClock;
struct UnitsWithLostInput;

// A job is the DSPClock of a unit (DSPI::mJob).
struct DSPJobList
{
    // Makes room for `capacity` units. When the last place is taken, the list grows by `growBy` units; 0: never.
    ZIRK_RESULT init(SystemCore *system, int capacity, int growBy);

    // If the graph has changed, builds the list again. Otherwise only advances the clocks of the listed units. Only the
    // mixer's own list is kept between blocks: other lists are built each time.
    void prepare(DSPI *head, uint32_t length, uint32_t tick);
    // Makes prepare() build the list again. Any thread may call this.
    void markChanged() { mChanged.store(true, std::memory_order_release); }

    ZIRK_RESULT addJob(DSPClock *job);
    // Makes another unit the head of the graph, with a crossfade in the next block.
    ZIRK_RESULT setHead(const DSPI *head);
    // Prefetches the first `bytes` bytes of a unit into the cache. `job` is the index of the unit in the list.
    void prefetch(int job, size_t bytes) const
    {
        if (uint32_t(job) < uint32_t(mNumJobs))
            ::prefetch(mJobs[job], bytes);
    }

    SystemCore *mSystem = nullptr;
    OwnedArray<DSPClock *> mJobs; // inputs first, the head last
    int mCapacity = 0;            // number of jobs for which mJobs has room
    int mGrowBy = 0;              // see init()
    int mNumJobs = 0;             // number of units in the list
    const DSPI *mHead = nullptr;
    LastFrames mDeclickFrames; // fade out in the output of read() after a change of the head
    IntrusiveList<DSPI, UnitsWithLostInput>
        mUnitsWithLostInput;     // see DSPI::moveDeclickFramesUp; guarded by CRIT_DSP_GRAPH
    uint32_t mBuildNumber = 0;   // identifies the last time that the list was built; unique among all lists
    bool mRebuilt = false;       // the list was built again in this block
    bool mRunsWithMixer = false; // the list runs once for each mixer block, at the mixer's rate
    std::atomic<bool> mChanged = true;

private:
    ZIRK_RESULT grow();
};
