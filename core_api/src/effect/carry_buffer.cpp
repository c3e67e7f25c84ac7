#include "effect/carry_buffer.h"

#include "core/systemcore.h"

#include <cmath>
#include <functional>

ZIRK_RESULT CarryWriter::prepare(SystemCore *system)
{
    mLevel = make<DSPConnectionI>(system);
    return mLevel ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
}

bool CarryWriter::beginBlock(CarryBuffer *to, const DSPClock &unit, float level, uint32_t frames)
{
    if (to && unit.mUnit->mIsBypassed) // while the unit fades into its bypass it still runs, and the send fades with it
        level = 0;
    const bool hasMissedTurn = to && !hasRecentlyWritten(to->updateTurn(mLevel->mSystem->mMixerClock));
    if (hasMissedTurn || !unit.mBlockLength) // a turn was missed, or the unit's end time has passed
        addFadeOut(to);
    else if (!frames) // the sound has ended by itself: no fade-out
        mLastFrame.mTick = 0;
    if (frames > 0) // at level 0, too: the level ramps up from there if it rises during the sound
    {
        // After a pause the level ramps up from 0 in two cases: other units have written to the buffer meanwhile, or
        // this unit follows a return, which first plays what was sent to it before the pause.
        const uint32_t settling = unit.mUnit->settlingFrames(frames);
        const bool fadesIn = (mLevel->goesOn(unit) && hasMissedTurn) || settling > kRampSamples;
        mLevel->setMixInternal(kRampSamples, fadesIn, level);
        if (fadesIn)
            mLevel->mUnheard = settling;
        mLevel->beginBlock(unit.mTick, unit);
    }
    return to && (level != 0 || !mLevel->isSilent());
}

ZIRK_RESULT CarryWriter::mix(CarryBuffer &to, const DSPClock &unit, const float *in, int channels, uint32_t frames)
{
    bool overwrite = false;
    float *const samples = to.beginWrite(mLevel->mSystem->mMixerClock, frames, &overwrite);
    if (!samples)
        return ZIRK_OK;
    uint32_t end = std::clamp(unit.mBlockOffset + unit.mBlockLength, 1u, frames);
    const auto isHeard = [](float sample) { return std::fabs(sample) >= kSilentGain; };
    if (end < frames && std::any_of(&in[end * channels], &in[(end + 1) * channels], isHeard))
        end = frames; // an effect before the unit still has a tail, and fades out by itself
    mLastFrame.mNumChannels = 0;
    if (!overwrite)
        mLastFrame.setNegated(samples, to.channels(), end);
    ZIRK_TRY(mLevel->mix(samples, in, to.channels(), channels, frames, overwrite));
    mLastFrame.addSamples(samples, to.channels(), end);
    mLastFrame.mTick = to.turn();
    if (!to.mRecentWriters.isLinked(this))
        to.mRecentWriters.pushBack(this);
    if (end < frames)
        fadeOutWithin(&samples[uint64_t(end) * to.channels()], frames - end);
    return ZIRK_OK;
}

// Fades out in the frames that are left of the block. Where these are too few, the sound is extrapolated for now, and
// fades out in the next block.
void CarryWriter::fadeOutWithin(float *samples, uint32_t frames)
{
    if (frames >= kRampSamples)
    {
        mLastFrame.fadeOut(samples, frames);
        mLastFrame.mTick = 0;
        return;
    }
    mLastFrame.extrapolate(samples, frames);
}

void CarryWriter::endSoundInBlock(CarryBuffer *from)
{
    addFadeOut(from);
    resetToSilence();
}

void CarryWriter::endSoundBetweenBlocks(CarryBuffer *to)
{
    // The fade-out belongs to the next block. A unit that has written nothing lately needs none. It may be cleared
    // within a block, when its bypass ends: then the buffer must not move on to the next block yet.
    if (to && hasRecentlyWritten(to->turn()))
        to->updateTurn(uint32_t(mLevel->mSystem->mMixerClock + 1), false);
    endSoundInBlock(to);
}

void CarryWriter::addFadeOut(CarryBuffer *to)
{
    const uint32_t last = std::exchange(mLastFrame.mTick, 0);
    float *const samples = to && last ? to->samplesOfTurn(last + 1) : nullptr;
    if (!samples)
        return;
    SystemCore *const system = mLevel->mSystem;
    mLastFrame.convert(to->channels(), false); // the return may have another format by now
    mLastFrame.fadeOut(samples, system->mDSPBlockSize);
}

void CarryWriter::resetToSilence()
{
    mLastFrame.mTick = 0;
    IntrusiveList<CarryWriter>::unlink(this);
    mLevel->setMixInternal(0, false, 0); // the next sound ramps up from 0, even if it follows in the next block
}
