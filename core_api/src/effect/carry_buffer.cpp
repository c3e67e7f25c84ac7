#include "effect/carry_buffer.h"

#include "core/systemcore.h"

#include <cmath>
#include <functional>

ZIRK_RESULT Carrier::prepare(SystemCore *system)
{
    mLevel = make<DSPConnectionI>(system);
    return mLevel ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
}

bool Carrier::begin(CarryBuffer *to, const DSPClock &unit, float level, uint32_t frames)
{
    if (to && unit.mUnit->mIsBypassed) // so far it only fades there
        level = 0;
    const bool hasMissed = to && !hasBrought(to->turn(mLevel->mSystem->mMixerClock));
    if (hasMissed || !unit.mBlockLength) // or its time is over
        breakOff(to);
    else if (!frames) // its sound has ended by itself
        mLastFrame.mTick = 0;
    if (frames > 0) // at level 0 too: it rises from there while sound passes
    {
        // After a standstill, if the buffer has gone on with others, or a return gives what was sent before it.
        const uint32_t settling = unit.mUnit->settlingFrames(frames);
        const bool comesIn = (mLevel->goesOn(unit) && hasMissed) || settling > kRampSamples;
        mLevel->setMixInternal(kRampSamples, comesIn, level);
        if (comesIn)
            mLevel->mUnheard = settling;
        mLevel->beginBlock(unit.mTick, unit);
    }
    return to && (level != 0 || !mLevel->isSilent());
}

ZIRK_RESULT Carrier::mix(CarryBuffer &to, const DSPClock &unit, const float *in, int channels, uint32_t frames)
{
    bool overwrite = false;
    float *const samples = to.gather(mLevel->mSystem->mMixerClock, frames, &overwrite);
    if (!samples)
        return ZIRK_OK;
    uint32_t end = std::clamp(unit.mBlockOffset + unit.mBlockLength, 1u, frames);
    const auto isHeard = [](float sample) { return std::fabs(sample) >= kSilentGain; };
    if (end < frames && std::any_of(&in[end * channels], &in[(end + 1) * channels], isHeard))
        end = frames; // an effect below has more to say, and fades out by itself
    mLastFrame.mNumChannels = 0;
    if (!overwrite)
        mLastFrame.leaveOut(samples, to.channels(), end);
    ZIRK_TRY(mLevel->mix(samples, in, to.channels(), channels, frames, overwrite));
    mLastFrame.take(samples, to.channels(), end);
    mLastFrame.mTick = to.turn();
    if (!to.mSounding.isLinked(this))
        to.mSounding.pushBack(this);
    if (end < frames)
        endWithin(&samples[uint64_t(end) * to.channels()], frames - end);
    return ZIRK_OK;
}

// Where a fade has no room, the sound swings on, and fades out in the next block.
void Carrier::endWithin(float *samples, uint32_t frames)
{
    if (frames >= kRampSamples)
    {
        mLastFrame.fadeOut(samples, frames);
        mLastFrame.mTick = 0;
        return;
    }
    mLastFrame.goOn(samples, frames);
}

void Carrier::leave(CarryBuffer *from)
{
    breakOff(from);
    forget();
}

void Carrier::clear(CarryBuffer *to)
{
    if (to && hasBrought(to->turn())) // else it may be this block which wakes the unit
        to->turn(uint32_t(mLevel->mSystem->mMixerClock + 1), false);
    leave(to);
}

void Carrier::breakOff(CarryBuffer *to)
{
    const uint32_t last = std::exchange(mLastFrame.mTick, 0);
    float *const samples = to && last ? to->late(last + 1) : nullptr;
    if (!samples)
        return;
    SystemCore *const system = mLevel->mSystem;
    mLastFrame.convert(to->channels(), false); // a return may have another format now
    mLastFrame.fadeOut(samples, system->mDSPBlockSize);
}

void Carrier::forget()
{
    mLastFrame.mTick = 0;
    IntrusiveList<Carrier>::unlink(this);
    mLevel->setMixInternal(0, false, 0); // what passes in the next block, too, rises from there
}
