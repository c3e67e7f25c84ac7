// A list of all units that are needed for the output of one head unit, in an order in which each unit comes after its
// inputs. The mixer's list is kept from block to block, and built again only after a change of the graph.
//
//     jobs.prepare(head, blockLength, tick);                                   advances the units' clocks
//     ZIRK_TRY(DSPI::read(jobs, blockLength, mode, channels, tick, &output));  runs the units
//
// The list contains the job (DSPJob) of each unit: its clock, its flags and its inputs. Units, and the words head,
// tree, chain, above and below, are explained in dspi.h.
#pragma once
#include "container/intrusivelist.h"
#include "dsp/lastframes.h"
#include "runtime/memory.h"
#include "runtime/prefetch.h"
#include "runtime/relaxed.h"
#include "zirk_common.h"

#include <algorithm>
#include <atomic>

class DSPConnectionI;
class DSPEmulated;
class DSPI;
class SystemCore;
struct DSPJob;

struct InputConnections;   // list of a unit's inputs
struct UnitsWithLostInput; // list of the units from which a playing input was disconnected since the last block

// Bits of DSPJob::mFlags.
enum DSPFlag : uint32_t
{
    DSP_BYPASS = 0x1,               // the host has bypassed the unit
    DSP_OWNS_DESCRIPTION = 0x2,     // the description is a copy, which is freed with the unit
    DSP_FROM_PLUGIN = 0x4,          // created from a plugin, which can't be unloaded before its last unit is freed
    DSP_READS_SIDECHAIN = 0x8,      // has a parameter for a sidechain
    DSP_SYSTEM_OWNED = 0x20,        // the host must not release it
    DSP_IN_CHAIN = 0x40,            // in the chain of a channel or group: must be removed there before its release
    DSP_ACTIVE_USER = 0x80,         // DSP_ACTIVE as the host last set it
    DSP_OUTSIDE_GRAPH = 0x100,      // not in a running graph: changes apply immediately, without a command
    DSP_OWNER_FREES = 0x200,        // a pool or port owns the unit's memory
    DSP_RELEASING = 0x400,          // released by the host: its handle is invalid, but the mixer may still use the unit
    DSP_POSITION_QUEUED = 0x800,    // a seek is queued: getPosition returns the target of the seek
    DSP_DISCONNECT_QUEUED = 0x1000, // a command to disconnect the unit is queued
    DSP_REPLACE_QUEUED = 0x2000,    // a command to replace another source with this one is queued
    DSP_ACTIVE = 0x4000,            // the mixer runs only active units
    DSP_IDLE = 0x8000,              // had no output in the last block
    DSP_FROM_HOST = 0x10000,        // the host has created it, and may release it
    // Set on a resampler while it runs the units below it. If the graph leads back to the resampler, the resampler must
    // not run a second time.
    DSP_RUNS_INPUTS = 0x20000,
    DSP_BUS = 0x40000,             // the bus of a group; its input has a fixed format
    DSP_IN_TREE = 0x80000,         // feeds another unit of the tree
    DSP_MONITORED = 0x100000,      // its level or spectrum is being read, so the channels below need real voices
    DSP_SUBSAMPLE_START = 0x200000 // starts exactly at its planned clock, even between two samples
};

// The clock of a unit, and its window: the part of the current block in which the unit is heard. A clock counts
// samples, as fixed point with 20 fractional bits, and runs faster or slower with the pitch.
//
// Unless a comment says otherwise, the fields of a clock and of a job belong to the mixer, or to the caller while the
// unit is outside the graph.
struct DSPClock
{
    static constexpr int kFraction = 20;                // bits
    static constexpr uint32_t kUnity = 1u << kFraction; // one sample

    // Called while the clock is stopped, so that the unit resumes from its last block as soon as it runs again.
    void markClockStopped() { mPreviousTick = mTick; }
    // Has the clock been stopped since the last block in which the unit ran?
    bool wasClockStopped() const { return mPreviousTick == mTick; }
    // Is this the first block of the unit after its clock was stopped?
    bool isResuming() const { return mPreviousTick + 1 != mTick; }
    // Called when the unit runs in the block `tick`. `resumes`: the unit's clock was stopped before this block.
    void enterBlock(uint32_t tick, bool resumes)
    {
        mPreviousTick = resumes ? uint32_t(mTick) : tick - 1;
        mTick = tick;
    }
    // Returns the clock increment for a unit that feeds this one and has the pitch `pitch` (see mPitch).
    uint32_t clockIncrementOfInput(uint32_t pitch) const
    {
        return uint32_t(std::min<uint64_t>(uint64_t(pitch) * mClockIncrement >> kFraction, UINT32_MAX));
    }

    Relaxed<uint64_t> mClock;     // clock at the start of the current block; any thread may read it
    Relaxed<uint64_t> mClockNext; // clock at the end of the current block; any thread may read it
    Relaxed<DSPJob *> mParent;    // the unit that this one feeds, on whose clock it runs; any thread may read it
    uint64_t mDelayStart = 0;     // parent's clock at which the unit starts to be heard; 0: no delay
    uint64_t mDelayEnd = 0;       // parent's clock at which the unit stops being heard; 0: never
    uint32_t mPitch = kUnity;     // pitch of this unit alone, as fixed point with 20 fractional bits
    // Advance of the clock per output sample. It includes the pitches of all units above. Any thread may read it.
    Relaxed<uint32_t> mClockIncrement = kUnity;
    // 0, unless the unit's sound reaches its planned end in this block, or less than one sample after this block. Then
    // it is the increment of the clock on which the end was planned: mDelayEnd of this unit or of a unit above.
    uint32_t mDelayEndIncrement = 0;
    uint32_t mBlockOffset = 0; // first frame of the current block in which the unit is heard
    uint32_t mBlockLength = 0; // number of frames in which the unit is heard; 0 while it is not heard
    Relaxed<uint32_t> mTick;   // the last mixer block in which the unit ran
    // The last block before mTick in which the unit ran, usually mTick - 1. While the clock of a group is stopped, or a
    // unit has pitch 0, none of the units below run, not even effects. Later they resume as if no time had passed: in
    // the first block after the stop, mPreviousTick is the last block before the stop. While the clock is stopped,
    // mPreviousTick equals mTick.
    uint32_t mPreviousTick = UINT32_MAX;
    // 0, unless the unit starts in this block, and its planned start lies between two samples. Then it is the time from
    // the planned start to the first sample, on the unit's own clock.
    uint32_t mSubsampleOffset = 0;
    bool mStopAtEnd = false; // the channel is to stop at mDelayEnd
    bool mEnded = false;     // mDelayEnd of this unit, or of a unit above, has been reached, and the channel is to stop
    // DSPI::setClockStopped has stopped the clocks of this unit and of all units below. Only the head of a group's
    // chain has this flag.
    bool mStopsClock = false;
};

// The job of a unit (DSPI::mJob) is the unit's place in the graph: its clock, its flags and its inputs.
struct DSPJob : DSPClock
{
    bool is(uint32_t flags) const { return mFlags.load(std::memory_order_relaxed) & flags; }
    // Sets the flags, or clears them if `on` is false. Any thread may do so. If the flags already have this value,
    // nothing is written. A thread that reads a changed flag with acquire also sees everything that was written before
    // the change.
    void set(uint32_t flags, bool on = true)
    {
        const uint32_t now = mFlags.load(std::memory_order_relaxed);
        if (on && ~now & flags)
            mFlags.fetch_or(flags, std::memory_order_release);
        else if (!on && now & flags)
            mFlags.fetch_and(~flags, std::memory_order_release);
    }

    std::atomic<uint32_t> mFlags = 0; // DSPFlag; any thread
    // Set if perhaps one of the inputs does not run in this block, although its sound has not ended.
    // fadeOutMissingInputs() then finds and handles that input.
    bool mMayMissInput = false;
    // The unit's last output was mixed into the bus of a group: the unit was the head of its chain.
    bool mLastOutputFedBus = false;

    // Temporary data of prepare(), which walks the graph depth first to build a list.
    bool mIsReachedOnlyBySend = false;    // the current walk has reached the unit only through a send
    uint32_t mListedInBuild = 0;          // DSPJobList::mBuildNumber when the unit was last added to a list
    uint32_t mSendReachedInBuild = 0;     // DSPJobList::mBuildNumber when the walk last reached the unit through a send
    DSPJob *mWalkedFrom = nullptr;        // the unit to which the walk returns
    DSPConnectionI *mNextInput = nullptr; // the input that the walk visits next

    DSPI *mUnit = nullptr; // the unit whose mJob this is
    IntrusiveList<DSPConnectionI, InputConnections> mInputs;
    // Inputs from sleeping virtual voices, which the mixer skips: see dsp_emulated.h.
    IntrusiveList<DSPConnectionI, InputConnections> mSleepingInputs;
    // While the unit belongs to a sleeping virtual voice: the source of that voice. Otherwise null. Any thread may read
    // it.
    std::atomic<DSPEmulated *> mSleepingVoice = nullptr;

    // The delay as the host last set it. Guarded by the API lock.
    uint64_t mDelayStartUser = 0;
    uint64_t mDelayEndUser = 0;
    bool mStopAtEndUser = false;
};

struct DSPJobList
{
    // Makes room for `capacity` units. When the last place is taken, the list grows by `growBy` units; 0: never.
    ZIRK_RESULT init(SystemCore *system, int capacity, int growBy);

    // If the graph has changed, builds the list again. Otherwise only advances the clocks of the listed units. Only the
    // mixer's own list is kept between blocks: other lists are built each time.
    void prepare(DSPI *head, uint32_t length, uint32_t tick);
    // Makes prepare() build the list again. Any thread may call this.
    void markChanged() { mChanged.store(true, std::memory_order_release); }

    ZIRK_RESULT addJob(DSPJob *job);
    // Makes another unit the head of the graph, with a crossfade in the next block.
    ZIRK_RESULT setHead(const DSPI *head);
    // Prefetches the first `bytes` bytes of a unit into the cache. `job` is the index of the unit in the list.
    void prefetch(int job, size_t bytes) const
    {
        if (uint32_t(job) < uint32_t(mNumJobs))
            ::prefetch(mJobs[job], bytes);
    }

    SystemCore *mSystem = nullptr;
    OwnedArray<DSPJob *> mJobs; // inputs first, the head last
    int mCapacity = 0;          // number of jobs for which mJobs has room
    int mGrowBy = 0;            // see init()
    int mNumJobs = 0;           // number of units in the list
    const DSPI *mHead = nullptr;
    LastFrames mDeclickFrames; // fade out in the output of read() after a change of the head
    IntrusiveList<DSPI, UnitsWithLostInput> mUnitsWithLostInput; // see moveDeclickFramesUp(); guarded by CRIT_DSP_GRAPH
    uint32_t mBuildNumber = 0;   // identifies the last time that the list was built; unique among all lists
    bool mRebuilt = false;       // the list was built again in this block
    bool mRunsWithMixer = false; // the list runs once for each mixer block, at the mixer's rate
    std::atomic<bool> mChanged = true;

private:
    ZIRK_RESULT grow();
};
