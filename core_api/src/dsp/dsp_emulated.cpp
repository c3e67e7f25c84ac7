// DSPEmulated takes the place of the real source while a voice is virtual. It advances the play position, but makes no
// sound.
#include "dsp/dsp_emulated.h"

#include "dsp/builtin_unit.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/dsp_fader.h"

#include <algorithm>

// Advances the play position by the time of `frames` mixer frames. At a loop point or at the end of the sound, does the
// same as a real source.
void DSPEmulated::advance(uint32_t frames, uint32_t clockIncrement)
{
    const uint64_t distance = step(clockIncrement) * frames, nextPosition = mPosition + distance;
    const LoopPoints loop = mLoopPoints;
    const uint64_t endOrLoopPoint =
        positionOf(uint32_t(std::min<uint64_t>(uint64_t(loop.start) + loop.length, mLength)));
    // Without a sound, the voice plays a unit of the host, which has no end. While a sound plays forwards, mDirection
    // is 0.
    if (!mSound || (nextPosition < endOrLoopPoint && !mDirection)) [[likely]]
    {
        // The relaxed memory order is enough: this unit reads no frames, so a stream may overwrite them at any time.
        mPosition.store(nextPosition, std::memory_order_relaxed);
        mDistancePlayed = mDistancePlayed + distance;
        return;
    }
    mJob.mClockIncrement = clockIncrement;
    perform(nullptr, frames);
}

// Does all work in the query, and answers that the unit is silent. So the mixer allocates no buffer for the unit.
// While no voice uses the unit, isAvailable() is true, and there is nothing to do.
ZIRK_RESULT DSPEmulated::process(ZIRK_DSP_STATE *state, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *,
                                 ZIRK_DSP_BUFFER_ARRAY *, bool, ZIRK_DSP_PROCESS_OPERATION operation)
{
    DSPEmulated &unit = *static_cast<DSPEmulated *>(DSPI::from(state));
    if (operation != ZIRK_DSP_PROCESS_QUERY || unit.isAvailable())
        return ZIRK_ERR_DSP_SILENCE;
    if (!unit.stopIfEndReached(length) && length > 0)
        unit.advance(length, unit.mJob.mClockIncrement);
    return ZIRK_ERR_DSP_SILENCE;
}

const DSPRegistration *DSPEmulated::getDescription()
{
    static constexpr ZIRK_DSP_DESCRIPTION description = {
        .sdkversion = ZIRK_DSP_SDK_VERSION,
        .name = "ZIRK Emulated Unit",
        .version = 0x00020000,
        .numoutputbuffers = 1,
        .create = [](ZIRK_DSP_STATE *state) { return static_cast<DSPEmulated *>(DSPI::from(state))->initSource(); },
        .process = process,
    };
    static constexpr DSPRegistration registration = {
        .mDescription = &description,
        .mInstanceSize = sizeof(DSPEmulated),
        .mType = DSP_TYPE_EMULATED,
        .mConstruct = constructUnit<DSPEmulated>,
    };
    return &registration;
}

// --- Sleeping voices.

ZIRK_RESULT SleepingVoices::init(int capacity)
{
    mVoices = makeArray<DSPEmulated *>(capacity);
    return mVoices ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
}

// Returns the unit that the first output of `unit` feeds; null if there is none.
static DSPI *firstUnitAbove(const DSPI *unit)
{
    const DSPConnectionI *output = unit->mOutputs.first();
    return output ? output->mOutputUnit : nullptr;
}

// Is the unit silent, and will it stay silent until something is changed? A unit whose delay has not ended at
// `parentClock` will make sound later. Delays are measured on the clock of the parent, which is the unit that `unit`
// feeds. With a `parentClock` of 0, the result is false for each unit that has a delay.
static bool isSilentUntilChanged(const DSPI &unit, uint64_t parentClock)
{
    const DSPJob &job = unit.mJob;
    return job.is(DSP_ACTIVE) && job.is(DSP_IDLE) && job.mDelayStart <= parentClock && !job.mDelayEnd && !job.mEnded;
}

void SleepingVoices::putToSleep(DSPEmulated &source, DSPFader &head)
{
    const DSPClock *parent = head.mJob.mParent;
    if (source.isAsleep() || source.isAvailable() || !parent || !head.mFadePointData.mSettled)
        return;
    // Each unit must have one input and one output. Only the source has no input.
    for (const DSPI *unit = &source; unit != &head; unit = firstUnitAbove(unit))
        if (!unit || !isSilentUntilChanged(*unit, 0) || unit->mNumInputs != (unit != &source) || unit->mNumOutputs != 1)
            return;
    if (!isSilentUntilChanged(head, parent->mClockNext) || head.mNumInputs != 1)
        return;

    head.wakeAndMarkGraphChanged(); // the mixer must build its job list again, now without the units of this voice
    source.mSleepHead = &head;
    source.mSleepParent = parent;
    source.mSleepClock = head.mJob.mClockNext;
    source.mSleepPitch = head.mJob.mPitch;
    source.mSleepIndex = mCount;
    mVoices[mCount++] = &source;
    head.mJob.mSleepingVoice = &source;
    for (DSPI *unit = &source; unit != &head; unit = firstUnitAbove(unit))
        unit->mJob.mSleepingVoice = &source;
    for (DSPConnectionI *output : head.mOutputs)
    {
        DSPJob &unitAbove = output->mOutputUnit->mJob;
        unitAbove.mInputs.unlink(output);
        unitAbove.mSleepingInputs.pushBack(output);
    }
}

void SleepingVoices::stopAdvancing(DSPEmulated &source)
{
    if (source.mSleepIndex < 0)
        return;
    DSPEmulated *last = mVoices[--mCount];
    last->mSleepIndex = source.mSleepIndex;
    mVoices[source.mSleepIndex] = last;
    source.mSleepIndex = -1;
    if (source.mIsInWokenList.exchange(true))
        return;
    source.mNextWoken = mWoken;
    while (!mWoken.compare_exchange_weak(source.mNextWoken, &source))
        ;
}

void SleepingVoices::wake(DSPEmulated &source)
{
    DSPI *head = source.mSleepHead;
    stopAdvancing(source);
    head->mJob.mClock = head->mJob.mClockNext = source.sleepClock();
    head->mJob.mSleepingVoice = nullptr;
    for (DSPI *unit = &source; unit != head; unit = firstUnitAbove(unit))
        unit->mJob.mSleepingVoice = nullptr;
    for (DSPConnectionI *output : head->mOutputs)
    {
        DSPJob &unitAbove = output->mOutputUnit->mJob;
        unitAbove.mSleepingInputs.unlink(output);
        unitAbove.mInputs.pushBack(output);
    }
}

void SleepingVoices::advance(uint32_t tick)
{
    // Voices are not neighbours in memory. So each voice is prefetched into the cache this many voices before its turn.
    constexpr int kVoicesAhead = 24;
    for (int i = mCount - 1; i >= 0; --i)
    {
        if (i >= kVoicesAhead)
            prefetch(&mVoices[i - kVoicesAhead]->mLoopPoints, 128);
        DSPEmulated &voice = *mVoices[i];
        const DSPClock &parent = *voice.mSleepParent;
        if (parent.mTick != tick) // the group does not run in this block
            continue;
        const uint32_t increment = parent.clockIncrementOfInput(voice.mSleepPitch);
        voice.mSleepClock = voice.mSleepClock + uint64_t(parent.mBlockLength) * increment;
        voice.advance(parent.mBlockLength, increment);
        voice.mJob.mEnded = parent.mEnded;
        voice.stopIfEndReached(parent.mBlockLength);
        if (voice.hasEnded()) // the next update reports the end to the host
            stopAdvancing(voice);
    }
}
