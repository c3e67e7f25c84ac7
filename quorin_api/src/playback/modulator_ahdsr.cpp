#include "playback/modulator_ahdsr.h"

ZIRK_RESULT AHDSRModulatorInstance::createProperties()
{
    // Mapped levels are in the unit of the property, all other levels are positions on the property's slider scale.
    const bool isMapped = mModel.mValueMode == ModulatorModel::ValueMode::Mapped;
    if (isMapped || mModel.mValueMode == ModulatorModel::ValueMode::SliderScale)
        for (uint32_t i = 0; i < kLevelCount; ++i)
            ZIRK_TRY(resetProperty((isMapped ? PropertyIndex::FirstMappedLevel : PropertyIndex::FirstLevel) + i));
    for (uint32_t i = 0; i < kTimeCount; ++i)
        ZIRK_TRY(resetProperty(PropertyIndex::FirstTime + i));
    return ZIRK_OK;
}

ZIRK_RESULT AHDSRModulatorInstance::onPropertyChangedFloat(uint32_t index, ClockTime, float value)
{
    if (index >= PropertyIndex::FirstLevel && index < PropertyIndex::FirstLevel + kLevelCount)
        mLevels[index - PropertyIndex::FirstLevel] = value;
    else if (index >= PropertyIndex::FirstMappedLevel && index < PropertyIndex::FirstMappedLevel + kLevelCount)
        mLevels[index - PropertyIndex::FirstMappedLevel] = toSliderScale(value);
    else
    {
        ZIRK_ASSERT_TEXT(index >= PropertyIndex::FirstTime && index < PropertyIndex::FirstTime + kTimeCount, "false",
                         ZIRK_ERR_INTERNAL_FAULT);
        mDurations[index - PropertyIndex::FirstTime] = value * 0.001f;
    }
    return refresh();
}

ZIRK_RESULT AHDSRModulatorInstance::start()
{
    mState = State::Idle;
    // Reads the attack time again, because it can have modulators of its own, which have just started.
    ZIRK_TRY(resetProperty(PropertyIndex::FirstTime));
    mStartTime = elapsedTime();
    mElapsed = 0;
    mSegment = {Segment::Attack, 0, mDurations[Attack]};
    mState = State::Active;
    return setValue(levelAt(0, mSegment));
}

ZIRK_RESULT AHDSRModulatorInstance::stop()
{
    if (mState == State::Active)
        mState = State::Releasing;
    return ZIRK_OK;
}

void AHDSRModulatorInstance::cancelStop()
{
    if (mState == State::Releasing)
        mState = State::Active;
}

ZIRK_RESULT AHDSRModulatorInstance::basicUpdate()
{
    const double time = elapsedTime() - mStartTime;
    return std::exchange(mElapsed, time) == time ? ZIRK_OK : refresh();
}

float AHDSRModulatorInstance::levelAt(double time, Segment &segment) const
{
    while (segment.kind < Segment::Sustain)
    {
        const float segmentTime = std::max(float(time - segment.start), 0.0f);
        if (segmentTime >= segment.duration)
        {
            const auto next = Segment::Kind(segment.kind + 1);
            segment = {next, segment.start + std::max(segment.duration, 0.0f),
                       next < Segment::Sustain ? mDurations[next] : 0.0f};
            continue;
        }
        // warpT() bends the straight line between the two levels, by as much as the author has set.
        const auto interpolate = [&](Level from, Level to, int curve)
        {
            return mLevels[from] +
                   (mLevels[to] - mLevels[from]) * envelopeModel().warpT(curve, segmentTime / segment.duration);
        };
        if (segment.kind == Segment::Attack)
            return interpolate(Initial, Peak, AHDSRModulatorModel::Attack);
        return segment.kind == Segment::Hold ? mLevels[Peak] : interpolate(Peak, Sustain, AHDSRModulatorModel::Decay);
    }
    return mLevels[Sustain];
}

ZIRK_RESULT AHDSRModulatorInstance::refresh()
{
    if (mState == State::Idle)
        return ZIRK_OK;
    if (mState != State::Releasing || !mContext.manager.isStopReached())
        return setValue(levelAt(mElapsed, mSegment));

    if (mSegment.kind != Segment::Release) // the release begins now
    {
        const double stopTime = std::max(mContext.manager.stopTimeElapsed(usesGlobalClock()) - mStartTime, 0.0);
        mReleaseStartLevel = levelAt(stopTime, mSegment);
        mSegment = {Segment::Release, stopTime, mDurations[Release]};
    }
    const float segmentTime = std::max(float(mElapsed - mSegment.start), 0.0f);
    if (segmentTime >= mSegment.duration)
    {
        mState = State::Idle;
        return setValue(mLevels[Final]);
    }
    return setValue(mReleaseStartLevel +
                    (mLevels[Final] - mReleaseStartLevel) *
                        envelopeModel().warpT(AHDSRModulatorModel::Release, segmentTime / mSegment.duration));
}
