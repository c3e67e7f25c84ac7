// Decides before each block which units run, in which order, and in which part of the block each unit is heard.
//
// Each unit has its own clock (DSPClock). This clock runs at the speed of the clock above, times the pitch of the
// unit. The parent of a unit is the unit that it feeds. The list is built from the head, the unit whose output is the
// mix, down to the sources. The words tree, above and below are explained in dspi.h.
#include "dsp/dsp_joblist.h"

#include "dsp/dspi_declick.h"
#include "dsp/resample_kernels.h"
#include "runtime/errorcallback.h"

#include <algorithm>

ZIRK_RESULT DSPJobList::init(SystemCore *system, int capacity, int growBy)
{
    mSystem = system;
    mJobs = makeArray<DSPJob *>(capacity);
    ZIRK_REQUIRE(mJobs, ZIRK_ERR_NO_MEMORY);
    mCapacity = capacity;
    mGrowBy = growBy;
    mNumJobs = 0;
    markChanged();
    return ZIRK_OK;
}

ZIRK_RESULT DSPJobList::addJob(DSPJob *job)
{
    if (mNumJobs == mCapacity) // the list could not grow when its last place was taken
        ZIRK_REQUIRE_OK(grow());
    job->mListedInBuild = mBuildNumber;
    mJobs[mNumJobs++] = job;
    return mNumJobs == mCapacity ? grow() : ZIRK_OK;
}

ZIRK_RESULT DSPJobList::grow()
{
    ZIRK_REQUIRE(mGrowBy > 0, ZIRK_ERR_NO_MEMORY);
    const int capacity = mCapacity + mGrowBy;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "DSPJobList", "addJob",
             "DSP JobList expanding job from %d entries to %d entries.\n", mCapacity, capacity);
    OwnedArray<DSPJob *> jobs = makeArray<DSPJob *>(capacity);
    if (!jobs)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "DSPJobList", "addJob", "Failed expanding job list from %d to %d entries!.\n",
                 mCapacity, capacity);
        return ZIRK_ERR_NO_MEMORY;
    }
    std::copy_n(mJobs.get(), mNumJobs, jobs.get());
    mJobs = std::move(jobs);
    mCapacity = capacity;
    return ZIRK_OK;
}

// Advances a unit's clock and calculates the unit's window, the part of the block in which the unit is heard. `parent`
// is the job of the unit that this unit feeds. The unit's window is the parent's window, shortened by the unit's
// own delay.
//
// The head of the graph feeds no unit and is its own parent. The clock of the head also advances outside the window:
// otherwise the delay of the head would never end.
static void runClock(DSPJob &unit, DSPJob &parent, DSPJobList &jobs)
{
    const bool isHead = &unit == &parent;
    unit.mClock = unit.mClockNext;
    const uint64_t parentNow = parent.mClock; // the parent's clock at the start of the parent's window
    const uint32_t parentIncrement = isHead ? std::max(unit.mPitch, 1u) : uint32_t(parent.mClockIncrement);
    const bool wasHeardInLastBlock = unit.mBlockLength;
    uint32_t firstHeardFrame = parent.mBlockOffset;
    uint32_t heardFrames =
        parentIncrement && unit.is(DSP_ACTIVE) && !unit.mStopsClock ? uint32_t(parent.mBlockLength) : 0;

    unit.mParent = &parent;
    unit.mEnded = parent.mEnded;
    unit.mDelayEndIncrement = parent.mDelayEndIncrement;
    if (!parentIncrement)
        unit.mClockIncrement = 0;
    if (heardFrames)
    {
        unit.mClockIncrement = parent.clockIncrementOfInput(unit.mPitch);
        if (!unit.mClockIncrement && unit.mPitch)
            // The pitch is so low that the clock increment is rounded to 0, which stops the clocks of the units below.
            // If a unit above gets a higher pitch, the units below must run again. So the list is built again for each
            // block.
            jobs.markChanged();
        const uint64_t parentEnd = parentNow + uint64_t(heardFrames) * parentIncrement;
        uint32_t framesBeforeStart = 0;
        if (unit.mDelayStart > parentNow)
        {
            jobs.markChanged(); // this unit may start in the next block
            framesBeforeStart =
                uint32_t(std::min<uint64_t>((unit.mDelayStart - parentNow - 1) / parentIncrement + 1, heardFrames));
        }
        if (unit.mDelayEnd)
        {
            jobs.markChanged();
            if (unit.mDelayEnd < parentEnd + DSPClock::kUnity)
                unit.mDelayEndIncrement = parentIncrement;
            if (unit.mDelayEnd <= parentEnd)
            {
                // The number of frames until the parent's clock reaches the end.
                heardFrames = uint32_t(framesToCover(int64_t(unit.mDelayEnd - parentNow), parentIncrement));
                unit.mEnded |= unit.mStopAtEnd;
            }
        }
        firstHeardFrame += framesBeforeStart;
        heardFrames -= std::min(framesBeforeStart, heardFrames);
        unit.mSubsampleOffset = 0;
        if (isHead)
        {
            unit.mClock = parentNow + uint64_t(framesBeforeStart) * unit.mClockIncrement;
            unit.mClockNext = parentNow + uint64_t(parent.mBlockLength) * unit.mClockIncrement;
        }
        else
        {
            const uint64_t timeSinceStart =
                parentNow + uint64_t(framesBeforeStart) * parentIncrement - unit.mDelayStart;
            // The start was planned on a whole sample of the parent's clock. This moment may lie between two mixer
            // samples. If the parent's clock is slow, the moment may even lie several mixer samples before the first
            // frame that the unit plays. To make up for this delay, the unit skips the start of its sound.
            const bool beginsLate = unit.is(DSP_SUBSAMPLE_START) && !wasHeardInLastBlock &&
                                    timeSinceStart < std::max(parentIncrement, DSPClock::kUnity);
            if (const uint64_t lateness = beginsLate ? timeSinceStart : parent.mSubsampleOffset;
                lateness && heardFrames)
            {
                unit.mSubsampleOffset = uint32_t(lateness * unit.mPitch >> DSPClock::kFraction);
                unit.mClock = unit.mClock + unit.mSubsampleOffset;
            }
            unit.mClockNext = unit.mClock + uint64_t(heardFrames) * unit.mClockIncrement;
        }
    }
    unit.mBlockOffset = firstHeardFrame;
    unit.mBlockLength = heardFrames;
}

// Sends DSP_EVENT_CLOCK to the unit. If the event fails, the unit still runs.
static void runClockEvent(DSPI &unit)
{
    if (!(unit.mRegistration.mEventMask & DSP_EVENT_CLOCK))
        return;
    const auto memoryOwner = unit.setMemoryOwner();
    const ZIRK_RESULT result = unit.callEvent(DSP_EVENT_CLOCK);
    if (result != ZIRK_OK) [[unlikely]]
        unit.reportFailure(result, "runClockTree");
}

// Logs the failure of a callback, and reports it to the host's error callback.
void DSPI::reportFailure(ZIRK_RESULT result, const char *function)
{
    checkFailed("result == ZIRK_OK", __FILE__, __LINE__, function);
    trace(result, __FILE__, __LINE__);
    if (isErrorReportWanted())
        invokeErrorCallback(result, ZIRK_ERRORCALLBACK_INSTANCETYPE_DSP, this, "DSPI::RunJob", "");
}

// Does the unit feed the head through connections of the tree? In that case, only these connections decide on whose
// clock the unit runs.
static bool feedsThroughTree(const DSPI *head, const DSPI *unit)
{
    TreeWalk walk(unit);
    while (walk.moveUp())
        if (&*walk == head)
            return true;
    return false;
}

// Lists the units that the head needs for this block, and advances their clocks. The graph is walked depth first from
// the head, so that every unit is listed after its inputs. Each unit stores to which unit the walk returns. Recursion
// would be simpler, but a long chain could overflow the mixer's stack.
//
// A send does not make its source run. The walk still lists the source and its inputs, so that they come before the
// unit that receives the send. At the end, units that were reached only through sends are removed. If a host connects a
// channel or group to a second unit, such as a compressor's sidechain, the walk treats this connection like a send:
// only the place of the channel or group in the tree decides about its speed, window and end.
static void runJobList(DSPJobList &jobs, DSPI *head, uint32_t length, uint32_t tick)
{
    static std::atomic<uint32_t> buildCount = 0;
    jobs.mBuildNumber = ++buildCount;
    jobs.mNumJobs = 0;

    DSPJob &headJob = head->mJob;
    headJob.mBlockOffset = 0;
    headJob.mBlockLength = length;
    headJob.mClockIncrement = DSPClock::kUnity;

    // Starts the visit of a unit, which the walk reaches from `unitAbove`. `bySend`: the unit feeds `unitAbove` only
    // through a send. Returns false if the walk must neither visit the unit's inputs nor list the unit.
    const auto startVisit = [&](DSPJob &unit, DSPJob &unitAbove, bool bySend)
    {
        // The walk may reach the resampler that is running this graph: see DSP_RUNS_INPUTS.
        if (unit.mTick == tick || unit.is(DSP_RUNS_INPUTS) ||
            (bySend && (unit.mSendReachedInBuild == jobs.mBuildNumber || !unit.is(DSP_ACTIVE))))
            return false;
        if (bySend)
            unit.mSendReachedInBuild = jobs.mBuildNumber;
        else
        {
            runClock(unit, unitAbove, jobs);
            runClockEvent(*unit.mUnit);
            // Marks the unit if its clock does not advance in this block.
            if (unit.mStopsClock || !unitAbove.mClockIncrement)
                unit.markClockStopped();
            // A unit that is not heard does not run. But if the end of its sound was reached, its source must run once
            // more, to stop the channel.
            if (!unit.mBlockLength && !unit.mEnded)
                return false;
            unit.enterBlock(tick, unit.wasClockStopped() || (&unitAbove != &unit && unitAbove.isResuming()));
            if (unit.is(DSP_BUS))
                unit.mUnit->mGroup3DFormat = unit.mUnit->findGroup3DFormat();
        }
        unit.mIsReachedOnlyBySend = bySend;
        unit.mLastOutputFedBus = unitAbove.is(DSP_BUS);
        unit.mWalkedFrom = &unitAbove;
        unit.mNextInput = unit.mInputs.first();
        return true;
    };

    DSPJob *current = startVisit(headJob, headJob, false) ? &headJob : nullptr;
    while (current)
    {
        if (DSPConnectionI *connection = current->mNextInput)
        {
            current->mNextInput = current->mInputs.next(connection);
            DSPJob &input = connection->mInputUnit->mJob;
            const bool bySend =
                current->mIsReachedOnlyBySend || connection->mFlags & CONNECTION_SEND ||
                (input.is(DSP_IN_TREE) && !connection->isInTree() && feedsThroughTree(head, input.mUnit));
            DSPJob &unit = *current;
            if (startVisit(input, unit, bySend))
                current = &input;
            if (input.mTick != tick && (connection->wasMixedIn(unit.mUnit->previousTick(tick)) ||
                                        (!bySend && entersMidSound(*connection, tick))))
                unit.mMayMissInput = true;
            continue;
        }
        if (current->mListedInBuild != jobs.mBuildNumber)
            // If the list is full and can't grow, the unit is silent until the list is built again.
            jobs.addJob(current);
        current = current == &headJob ? nullptr : current->mWalkedFrom;
    }

    DSPJob **firstJob = jobs.mJobs.get(), **endOfJobs = firstJob + jobs.mNumJobs;
    jobs.mNumJobs =
        int(std::remove_if(firstJob, endOfJobs, [=](DSPJob *job) { return job->mTick != tick; }) - firstJob);
}

// Advances the clocks of the listed units by one block. Begins with the head, because each clock depends on the clock
// above.
static void runClockList(DSPJobList &jobs, uint32_t length, uint32_t tick)
{
    if (!jobs.mNumJobs)
        return;
    DSPJob &headJob = *jobs.mJobs[jobs.mNumJobs - 1];
    headJob.mBlockOffset = 0;
    headJob.mBlockLength = length;
    headJob.mClockIncrement = DSPClock::kUnity;
    for (int i = jobs.mNumJobs - 1; i >= 0; --i)
    {
        jobs.prefetch(i - 6, sizeof(DSPJob));
        DSPJob &unit = *jobs.mJobs[i];
        runClock(unit, *unit.mParent, jobs);
        runClockEvent(*unit.mUnit);
        unit.enterBlock(tick, false);
    }
}

void DSPJobList::prepare(DSPI *head, uint32_t length, uint32_t tick)
{
    mHead = head;
    // Changes of the graph are only reported to the mixer's own list. So all other lists are built for each block.
    mRebuilt = mChanged.exchange(false, std::memory_order_acquire) || this != mSystem->mDSPJobList;
    if (mRebuilt)
        runJobList(*this, head, length, tick);
    else
        runClockList(*this, length, tick);
    while (DSPI *unit = mUnitsWithLostInput.first())
    {
        mUnitsWithLostInput.unlink(unit);
        moveDeclickFramesUp(*unit, tick);
    }
}
