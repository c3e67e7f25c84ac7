#include "effect/carry_buffer.h"

#include "dsp/dspi_declick.h"

#include <cmath>
#include <functional>

ZIRK_RESULT CarryWriter::prepare(SystemCore *system)
{
    mLevelConnection = make<DSPConnectionI>(system);
    return mLevelConnection ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
}

bool CarryWriter::beginBlock(CarryBuffer *buffer, const DSPI &unit, float level, uint32_t frames)
{
    // A bypassed unit still runs during its fade into the bypass. Its sound in the buffer must fade out, too.
    if (buffer && unit.mWetDry.mIsBypassed)
        level = 0;
    const bool hasMissedTurn =
        buffer && !hasRecentlyWritten(buffer->updateTurn(mLevelConnection->mSystem->mMixerBlockNumber));
    if (hasMissedTurn || !unit.mJob.mBlockLength) // the unit was paused, or its end time has passed
        addFadeOut(buffer);
    else if (!frames) // the sound has ended by itself and needs no fade-out
        mLastFrames.mTick = 0;
    if (frames > 0) // also at level 0, so that the level can ramp up from 0 during the sound
    {
        // After a pause, the level ramps up from 0 in two cases. In the first case, the buffer was used by other units
        // during the pause. In the second case, the input of this unit comes from a return, which first plays the sound
        // that was sent to it before the pause.
        const uint32_t framesToSettle = settlingFrames(unit, frames);
        const bool fadesIn =
            (mLevelConnection->continuesAfterClockStop(unit.mJob) && hasMissedTurn) || framesToSettle > kRampSamples;
        mLevelConnection->setMixInternal(kRampSamples, fadesIn, level);
        if (fadesIn)
            mLevelConnection->mMutedFrames = framesToSettle;
        mLevelConnection->beginBlock(unit.mJob.mTick, unit.mJob);
    }
    return buffer && (level != 0 || !mLevelConnection->isSilent());
}

ZIRK_RESULT CarryWriter::mix(CarryBuffer &buffer, const DSPI &unit, const float *in, int channels, uint32_t frames)
{
    bool overwrite = false;
    float *const samples = buffer.beginWrite(mLevelConnection->mSystem->mMixerBlockNumber, frames, &overwrite);
    if (!samples)
        return ZIRK_OK;
    // The frame after the last one in which the unit is heard.
    uint32_t soundEnd = std::clamp(unit.mJob.mBlockOffset + unit.mJob.mBlockLength, 1u, frames);
    const auto isHeard = [](float sample) { return std::fabs(sample) >= kSilentGain; };
    if (soundEnd < frames && std::any_of(&in[soundEnd * channels], &in[(soundEnd + 1) * channels], isHeard))
        soundEnd = frames; // an effect that feeds this unit still plays its tail, which fades out by itself
    // Other writers may have added their sound to the buffer before. The last frames of this unit alone are the
    // difference between the buffer before mix() and after it.
    mLastFrames.mNumChannels = 0;
    if (!overwrite)
        mLastFrames.setNegated(samples, buffer.channels(), soundEnd);
    ZIRK_TRY(mLevelConnection->mix(samples, in, buffer.channels(), channels, frames, overwrite));
    mLastFrames.addSamples(samples, buffer.channels(), soundEnd);
    mLastFrames.mTick = buffer.turn();
    if (!buffer.mRecentWriters.isLinked(this))
        buffer.mRecentWriters.pushBack(this);
    if (soundEnd < frames)
        fadeOutInRemainingFrames(&samples[uint64_t(soundEnd) * buffer.channels()], frames - soundEnd);
    return ZIRK_OK;
}

// Fades out the sound in `samples`, the remaining `frames` frames of the block. If these are too few for a fade-out,
// the sound continues in them by extrapolation, and the fade-out follows in the next block.
void CarryWriter::fadeOutInRemainingFrames(float *samples, uint32_t frames)
{
    if (frames >= kRampSamples)
    {
        mLastFrames.fadeOut(samples, frames);
        mLastFrames.mTick = 0;
        return;
    }
    mLastFrames.extrapolate(samples, frames);
}

void CarryWriter::endSoundInBlock(CarryBuffer *buffer)
{
    addFadeOut(buffer);
    resetToSilence();
}

void CarryWriter::endSoundBetweenBlocks(CarryBuffer *buffer)
{
    // The fade-out belongs to the next block, so the next turn starts here. A unit that has not written lately needs no
    // fade-out, and must not start the next turn: the mixer resets such a unit in the middle of a block when its bypass
    // ends.
    if (buffer && hasRecentlyWritten(buffer->turn()))
        buffer->updateTurn(uint32_t(mLevelConnection->mSystem->mMixerBlockNumber + 1), /*unitRuns*/ false);
    endSoundInBlock(buffer);
}

void CarryWriter::addFadeOut(CarryBuffer *buffer)
{
    const uint32_t lastTurn = std::exchange(mLastFrames.mTick, 0);
    float *const samples = buffer && lastTurn ? buffer->samplesOfTurn(lastTurn + 1) : nullptr;
    if (!samples)
        return;
    SystemCore *const system = mLevelConnection->mSystem;
    mLastFrames.convert(buffer->channels(), /*isRaw*/ false); // the return may have another channel count by now
    mLastFrames.fadeOut(samples, system->mDSPBlockSize);
}

void CarryWriter::resetToSilence()
{
    mLastFrames.mTick = 0;
    IntrusiveList<CarryWriter>::unlink(this);
    // The next sound ramps up from 0, even if it follows in the next block.
    mLevelConnection->setMixInternal(0, /*fromSilence*/ false, 0);
}
