// An LFO has a phase, which moves in each update pass. From the waveform's value at this phase, the depth and the
// offset, refresh() calculates what is added to the property.
#include "playback/modulator_lfo.h"
#include "playback/playbackcore.h"
#include "playback/playingevent.h"

#include <cmath>
#include <numbers>

constexpr float kPi = std::numbers::pi_v<float>;
constexpr float kFullTurn = 2 * kPi;

float sampleLFO(uint32_t shape, float phase)
{
    const auto wrapNegative = [](float value, float range) { return value < 0 ? value + range : value; };
    switch (shape)
    {
    case LFOModulatorModel::Sine:
        return std::sin(phase);
    case LFOModulatorModel::Square:
        return std::sin(phase) < 0 ? -1 : 1;
    case LFOModulatorModel::Triangle:
        return 1 - std::fabs(wrapNegative(std::fmod(phase + kPi / 2, kFullTurn), kFullTurn) - kPi) * 2 / kPi;
    case LFOModulatorModel::SawUp:
        return wrapNegative(std::fmod(phase / kPi + 1, 2.0f), 2) - 1;
    case LFOModulatorModel::SawDown:
        return -sampleLFO(LFOModulatorModel::SawUp, phase);
    default:
        return 0;
    }
}

ZIRK_RESULT LFOModulatorInstance::createProperties()
{
    ZIRK_TRY(resetAmount());
    return resetProperties({PropertyIndex::Rate, PropertyIndex::Phase, PropertyIndex::Offset});
}

ZIRK_RESULT LFOModulatorInstance::onPropertyChangedFloat(uint32_t index, ClockTime, float value)
{
    switch (index)
    {
    case PropertyIndex::Phase:
        mInitialPhase = value;
        break;
    case PropertyIndex::Amount:
        mDepth = value;
        break;
    case PropertyIndex::MappedAmount:
        mDepth = -toSliderScale(-value); // the property's value is lowered by this amount, for example in dB
        break;
    case PropertyIndex::Rate:
        mRate = value;
        break;
    case PropertyIndex::Offset:
        mOffset = value;
        break;
    default:
        ZIRK_ASSERT_TEXT(false, "false", ZIRK_ERR_INTERNAL_FAULT);
    }
    return refresh();
}

double LFOModulatorInstance::cyclesPerSecond() const
{
    if (!isTempoSynced())
        return mRate;
    // mRate is the length of a cycle in beats.
    const double tempo = mContext.event ? mContext.event->tempo() : 120;
    return mRate > 0 ? tempo / mRate / 60 : 0; // a cycle of 0 beats would be infinitely fast, so the LFO doesn't move
}

float LFOModulatorInstance::phaseInRadians() const
{
    return float(mPhase * 2 * std::numbers::pi);
}

ZIRK_RESULT LFOModulatorInstance::start()
{
    mIsRunning = false;
    // Reads the initial phase again, because it can have modulators of its own, which have just started.
    ZIRK_TRY(resetProperty(PropertyIndex::Phase));
    mPhase = double(mInitialPhase) / 360;
    if (isTempoSynced() && mContext.event)
    {
        // Instruments are scheduled ahead, so their first position on the timeline can be later than the present one.
        const TimelinePoint *start = mContext.property.owner().automationContext();
        const Ticks position = start ? start->position : mContext.event->timelinePosition();
        mPhase += cyclesPerSecond() * position / kTicksPerSecond;
    }
    mPhase = std::fmod(mPhase, 1);
    mLastUpdateTime = elapsedTime();
    mHalfCycle = std::floor(mPhase * 2);
    if (lfoModel().mShape == LFOModulatorModel::Noise || lfoModel().mShape == LFOModulatorModel::SmoothNoise)
        mPreviousNoise = mContext.core.random(-1, 1);
    mIsRunning = true;
    return refresh();
}

ZIRK_RESULT LFOModulatorInstance::basicUpdate()
{
    // A stop can be scheduled ahead. When the time of the stop has come, the LFO keeps its last value.
    mIsRunning &= !mContext.manager.hasStopped();
    const double time = elapsedTime();
    mPhase = std::fmod(mPhase + cyclesPerSecond() * (time - mLastUpdateTime), 1);
    mLastUpdateTime = time;
    return refresh();
}

// Noise gets a new random value in each half of a cycle. Smooth noise moves in a straight line from one random value to
// the next.
float LFOModulatorInstance::sampleNoise()
{
    const double phaseInHalfCycles = mPhase * 2, halfCycle = std::floor(phaseInHalfCycles);
    if (std::exchange(mHalfCycle, halfCycle) != halfCycle)
        mPreviousNoise = std::exchange(mNextNoise, mContext.core.random(-1, 1));
    if (lfoModel().mShape == LFOModulatorModel::Noise)
        return mPreviousNoise;
    return mPreviousNoise + (mNextNoise - mPreviousNoise) * float(phaseInHalfCycles - halfCycle);
}

ZIRK_RESULT LFOModulatorInstance::refresh()
{
    if (!mIsRunning)
        return ZIRK_OK;
    const uint32_t shape = lfoModel().mShape;
    const bool isNoise = shape == LFOModulatorModel::Noise || shape == LFOModulatorModel::SmoothNoise;
    const float sample = isNoise ? sampleNoise() : sampleLFO(shape, phaseInRadians());
    // `sample` goes from -1 to 1, so half of mDepth is its amplitude. mOffset is in percent of this half.
    return setValue((sample + mOffset * 0.01f) * mDepth * 0.5f);
}
