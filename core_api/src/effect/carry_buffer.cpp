#include "effect/carry_buffer.h"

#include "core/systemcore.h"

#include <cmath>
#include <functional>

ZIRK_RESULT CarryWriter::prepare(SystemCore *system)
{
    mLevel = make<DSPConnectionI>(system);
    return mLevel ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
}

bool CarryWriter::beginBlock(CarryBuffer *buffer, const DSPClock &unitClock, float level, uint32_t frames)
{
    if (buffer && unitClock.mUnit->mIsBypassed)
        level = 0; // the unit still runs while it fades into its bypass, and its sound in the buffer fades out
    const bool hasMissedTurn = buffer && !hasRecentlyWritten(buffer->updateTurn(mLevel->mSystem->mMixerBlockNumber));
    if (hasMissedTurn || !unitClock.mBlockLength) // the unit was paused, or its end time has passed
        addFadeOut(buffer);
    else if (!frames) // the sound has ended by itself and needs no fade-out
        mLastFrames.mTick = 0;
    if (frames > 0) // also at level 0, so that the level can ramp up from there during the sound
    {
        // After a pause, the level ramps up from 0 in two cases. Either other units have written to the buffer
        // meanwhile. Or the input of this unit comes from a return, which first plays the sound that was sent to it
        // before the pause.
        const uint32_t framesToSettle = unitClock.mUnit->settlingFrames(frames);
        const bool fadesIn = (mLevel->resumesWith(unitClock) && hasMissedTurn) || framesToSettle > kRampSamples;
        mLevel->setMixInternal(kRampSamples, fadesIn, level);
        if (fadesIn)
            mLevel->mMutedFrames = framesToSettle;
        mLevel->beginBlock(unitClock.mTick, unitClock);
    }
    return buffer && (level != 0 || !mLevel->isSilent());
}

ZIRK_RESULT CarryWriter::mix(CarryBuffer &buffer, const DSPClock &unitClock, const float *in, int channels,
                             uint32_t frames)
{
    bool overwrite = false;
    float *const samples = buffer.beginWrite(mLevel->mSystem->mMixerBlockNumber, frames, &overwrite);
    if (!samples)
        return ZIRK_OK;
    uint32_t end = std::clamp(unitClock.mBlockOffset + unitClock.mBlockLength, 1u, frames);
    const auto isHeard = [](float sample) { return std::fabs(sample) >= kSilentGain; };
    if (end < frames && std::any_of(&in[end * channels], &in[(end + 1) * channels], isHeard))
        end = frames; // the tail of an effect before this unit continues, and fades out by itself
    mLastFrames.mNumChannels = 0;
    if (!overwrite)
        mLastFrames.setNegated(samples, buffer.channels(), end);
    ZIRK_TRY(mLevel->mix(samples, in, buffer.channels(), channels, frames, overwrite));
    mLastFrames.addSamples(samples, buffer.channels(), end);
    mLastFrames.mTick = buffer.turn();
    if (!buffer.mRecentWriters.isLinked(this))
        buffer.mRecentWriters.pushBack(this);
    if (end < frames)
        fadeOutWithin(&samples[uint64_t(end) * buffer.channels()], frames - end);
    return ZIRK_OK;
}

// Fades out in the remaining frames of the block. If these are too few, they get an extrapolation of the sound, and the
// fade-out follows in the next block.
void CarryWriter::fadeOutWithin(float *samples, uint32_t frames)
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
    // fade-out. The mixer resets such a unit within a block when its bypass ends, and then the next turn must not start
    // yet.
    if (buffer && hasRecentlyWritten(buffer->turn()))
        buffer->updateTurn(uint32_t(mLevel->mSystem->mMixerBlockNumber + 1), false);
    endSoundInBlock(buffer);
}

void CarryWriter::addFadeOut(CarryBuffer *buffer)
{
    const uint32_t lastTurn = std::exchange(mLastFrames.mTick, 0);
    float *const samples = buffer && lastTurn ? buffer->samplesOfTurn(lastTurn + 1) : nullptr;
    if (!samples)
        return;
    SystemCore *const system = mLevel->mSystem;
    mLastFrames.convert(buffer->channels(), false); // the return may have another channel count by now
    mLastFrames.fadeOut(samples, system->mDSPBlockSize);
}

void CarryWriter::resetToSilence()
{
    mLastFrames.mTick = 0;
    IntrusiveList<CarryWriter>::unlink(this);
    mLevel->setMixInternal(0, false, 0); // the next sound ramps up from 0, even if it follows in the next block
}
