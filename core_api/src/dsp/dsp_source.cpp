#include "dsp/dsp_source.h"

#include "dsp/dsp_codecpool.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/pooled_unit.h"

#include <algorithm>
#include <cmath>

// --- The sound, its position and its direction.

ZIRK_RESULT DSPSource::initSource()
{
    resetPlaybackState();
    mFrequency = 0.0f;
    mOutputFrequency = float(mSystem->mDSPSampleRate);
    mResamplerMethod = mSystem->mAdvancedSettings.resamplerMethod;
    return ZIRK_OK;
}

// The unit counts as in use afterwards.
void DSPSource::resetPlaybackState()
{
    mSound = nullptr;
    mMode = 0;
    mLength = UINT32_MAX;
    mLoopPoints = LoopPoints();
    mLoopCount = 0;
    mLoopCountApplied = mLoopCountSerial.load();
    mPosition = 0;
    mLoopsPlayed = 0;
    mDistancePlayed = 0;
    mDirection = 0;
    mHasPlannedEndPassed = false;
    mFreeFromTick = -1;
}

ZIRK_RESULT DSPSource::setSound(SoundData *sound)
{
    ZIRK_TRY(setActive(false));
    ZIRK_TRY(resetHostSettings(*this));
    resetPlaybackState();
    mSound = sound;
    mMode = sound->mMode;
    mLength = sound->mLength;
    mLoopPoints = sound->mLoopPoints;
    mLoopCount = sound->mLoopCount;
    ZIRK_TRY(setChannelFormat(0, sound->mChannels, ZIRK_SPEAKERMODE_DEFAULT));
    return ZIRK_OK;
}

ZIRK_RESULT DSPSource::clearSound(int channels)
{
    ZIRK_TRY(setActive(false));
    ZIRK_TRY(resetHostSettings(*this));
    resetPlaybackState();
    ZIRK_TRY(setChannelFormat(0, channels, ZIRK_SPEAKERMODE_DEFAULT));
    return ZIRK_OK;
}

ZIRK_RESULT DSPSource::setPositionInternal(uint64_t position)
{
    mPosition = std::min(position, positionOf(mLength));
    return ZIRK_OK;
}

ZIRK_RESULT DSPSource::getPositionInternal(uint64_t *position)
{
    ZIRK_REQUIRE(position, ZIRK_ERR_BAD_ARGUMENT);
    *position = mPosition;
    return ZIRK_OK;
}

void DSPSource::setFrequency(float hz)
{
    if (hz < 0)
        mDirection = 1;
    else if (!(mMode & ZIRK_LOOP_BIDIRECTIONAL)) // in a bidirectional loop, the unit itself changes the direction
        mDirection = 0;
    mFrequency = std::fabs(hz);
}

float DSPSource::getFrequency() const
{
    const float frequency = mFrequency;
    return mDirection ? -frequency : frequency;
}

// --- Use by one sound after the other: a unit is free when its sound has ended, and the pool can then use it again.

void DSPSource::markFreeAfterBlock()
{
    if (mFreeFromTick <= 0)
        mFreeFromTick = mJob.is(DSP_OUTSIDE_GRAPH) ? 0 : int64_t(mSystem->mMixerBlockNumber + 1);
}

void DSPSource::markFree()
{
    const SystemCrit graphLock(mSystem, CRIT_DSP_GRAPH, mSystem);
    markFreeLocked();
}

bool DSPSource::isAvailable() const
{
    const uint64_t currentTick = mJob.is(DSP_OUTSIDE_GRAPH) ? 0 : mSystem->mMixerBlockNumber.load();
    return currentTick >= uint64_t(mFreeFromTick.load()) &&
           !(mJob.mFlags.load(std::memory_order_acquire) & DSP_DISCONNECT_QUEUED);
}

void DSPSource::releasePoolSlot()
{
    if (mPool)
        mPool->release(this);
}

// --- Loop count. A host thread posts a new count, and the mixer applies it at the start of its next block. The count
// is still pending while the serial of the last posted count differs from the serial of the last applied one.

void DSPSource::postLoopCount(int count)
{
    mPendingLoopCount = count;
    mLoopCountSerial.fetch_add(1, std::memory_order_release);
}

int DSPSource::getLoopCount() const
{
    return mLoopCountSerial.load() != mLoopCountApplied.load() ? mPendingLoopCount : mLoopCount;
}

void DSPSource::applyLoopCount()
{
    const uint32_t serial = mLoopCountSerial.load(std::memory_order_acquire);
    if (serial == mLoopCountApplied.load(std::memory_order_relaxed))
        return;
    mLoopCount = mPendingLoopCount;
    mLoopCountApplied.store(serial, std::memory_order_release);
}

// --- The end of a sound, and changes of its source.

bool DSPSource::stopIfEndReached(uint32_t length)
{
    // In the block in which the end is reached, the unit still plays the frames before the end, and stops in the next
    // block. If `length` is 0, no frame before the end is left, and the unit stops now.
    const bool hasEndPassed = std::exchange(mHasPlannedEndPassed, mJob.mEnded);
    if (!hasEndPassed && (length || !mJob.mEnded))
        return false;
    mJob.mEnded = false;
    markFreeAfterBlock();
    return true;
}

// Has the host inserted a unit between the source and the fader? `unit` is the first unit above the source. When the
// source is replaced, such a unit would get an abrupt start or end. All other units are above the fader, and the fader
// fades the sound.
static bool hasHostUnitBelowFader(const DSPI *unit)
{
    TreeWalk walk(unit);
    while (!walk->isChannelOrGroupFader() && !walk->mJob.is(DSP_FROM_HOST))
        if (!walk.moveUp())
            return false;
    return walk->mJob.is(DSP_FROM_HOST);
}

ZIRK_RESULT DSPSource::replaceInput(DSPSource *next, bool active)
{
    DSPConnectionI *const connection = mOutputs.first();
    ZIRK_REQUIRE(connection, ZIRK_ERR_DSP_UNIT_MISSING);
    DSPI *const unitAbove = connection->mOutputUnit;
    uint64_t position = 0;
    ZIRK_TRY(getPosition(&position));
    // A host's unit below the fader, such as an echo, would repeat an abrupt change.
    const bool needsFade = hasHostUnitBelowFader(unitAbove) && (position || mLoopsPlayed);
    if (!needsFade)
        connection->clearSoundHistory(); // no ramp here: the fader fades the sound, or nothing has been played yet
    ZIRK_TRY(unitAbove->disconnectFromInternal(this, connection, false));
    if (needsFade)
        connection->setMixInternal(kRampSamples, true, connection->mVolume);
    ZIRK_TRY(unitAbove->addInputInternal(next, nullptr, ZIRK_DSPCONNECTION_TYPE_STANDARD, connection));

    next->mLoopCount = getLoopCount();
    next->mLoopsPlayed = mLoopsPlayed.load();
    next->mDistancePlayed = mDistancePlayed;
    // Without a bidirectional loop, `next` already has the direction that the host has set.
    if (mMode & next->mMode & ZIRK_LOOP_BIDIRECTIONAL)
        next->mDirection = mDirection;
    next->setPositionInternal(position);
    next->mHasPlannedEndPassed = mHasPlannedEndPassed;
    if (const int64_t freeFrom = mFreeFromTick; freeFrom >= 0) // the sound of this unit has just ended
        next->mFreeFromTick = freeFrom;

    ZIRK_TRY(next->setActiveInternal(active));
    ZIRK_TRY(setActiveInternal(false));
    ZIRK_TRY(disconnectAllInternal(false, true, false));
    markFreeLocked();
    return ZIRK_OK;
}
