#include "playback/modulator_ahdsr.h"

ZIRK_RESULT AHDSRModulatorInstance::createProperties()
{
    const bool isMapped = mModel.mValueMode == ModulatorModel::ValueMode::Mapped;
    if (isMapped || mModel.mValueMode == ModulatorModel::ValueMode::Plain)
        for (uint32_t i = 0; i < kLevels; ++i)
            ZIRK_TRY(resetProperty((isMapped ? PropertyIndex::FirstMappedLevel : PropertyIndex::FirstLevel) + i));
    for (uint32_t i = 0; i < kTimes; ++i)
        ZIRK_TRY(resetProperty(PropertyIndex::FirstTime + i));
    return ZIRK_OK;
}

ZIRK_RESULT AHDSRModulatorInstance::onPropertyChangedFloat(uint32_t index, ClockTime, float value)
{
    if (index >= PropertyIndex::FirstLevel && index < PropertyIndex::FirstLevel + kLevels)
        mLevels[index - PropertyIndex::FirstLevel] = value;
    else if (index >= PropertyIndex::FirstMappedLevel && index < PropertyIndex::FirstMappedLevel + kLevels)
        mLevels[index - PropertyIndex::FirstMappedLevel] = unmapped(value);
    else
    {
        ZIRK_ASSERT_TEXT(index >= PropertyIndex::FirstTime && index < PropertyIndex::FirstTime + kTimes, "false",
                         ZIRK_ERR_INTERNAL_FAULT);
        mTimes[index - PropertyIndex::FirstTime] = value * 0.001f;
    }
    return refresh();
}

ZIRK_RESULT AHDSRModulatorInstance::start()
{
    mOrigin = elapsedTime();
    mTime = 0;
    mState = State::Active;
    return setValue(levelAt(0));
}

ZIRK_RESULT AHDSRModulatorInstance::stop()
{
    if (mState == State::Active)
        mState = State::Releasing;
    return ZIRK_OK;
}

ZIRK_RESULT AHDSRModulatorInstance::basicUpdate()
{
    const float time = elapsedTime() - mOrigin;
    return std::exchange(mTime, time) == time ? ZIRK_OK : refresh();
}

float AHDSRModulatorInstance::levelAt(float time) const
{
    if (time < mTimes[Attack])
        return mLevels[Initial] +
               (mLevels[Peak] - mLevels[Initial]) * shape().warpT(AHDSRModulatorModel::Attack, time / mTimes[Attack]);
    time -= std::max(mTimes[Attack], 0.0f);
    if (time < mTimes[Hold])
        return mLevels[Peak];
    time -= std::max(mTimes[Hold], 0.0f);
    if (time < mTimes[Decay])
        return mLevels[Peak] +
               (mLevels[Sustain] - mLevels[Peak]) * shape().warpT(AHDSRModulatorModel::Decay, time / mTimes[Decay]);
    return mLevels[Sustain];
}

ZIRK_RESULT AHDSRModulatorInstance::refresh()
{
    if (mState == State::Idle)
        return ZIRK_OK;
    if (mState != State::Releasing || !mContext.manager.isStopReached())
        return setValue(levelAt(mTime));

    // The release begins at the level that it found.
    const float stopTime = std::max(mContext.manager.stopTimeElapsed(usesGlobalClock()) - mOrigin, 0.0f);
    const float time = std::max(mTime - stopTime, 0.0f);
    if (time >= mTimes[Release])
    {
        mState = State::Idle;
        return setValue(mLevels[Final]);
    }
    const float level = levelAt(stopTime);
    return setValue(level +
                    (mLevels[Final] - level) * shape().warpT(AHDSRModulatorModel::Release, time / mTimes[Release]));
}
