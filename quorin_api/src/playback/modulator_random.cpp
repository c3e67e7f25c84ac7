#include "playback/modulator_random.h"
#include "playback/playbackcore.h"

#include <cmath>

ZIRK_RESULT RandomModulatorInstance::start()
{
    mPositionInRange = mContext.core.random(0, 1);
    mHasStarted = true;
    return refresh();
}

ZIRK_RESULT RandomModulatorInstance::onPropertyChangedFloat(uint32_t index, ClockTime, float amount)
{
    ZIRK_ASSERT_TEXT(index == PropertyIndex::Amount || index == PropertyIndex::MappedAmount, "false",
                     ZIRK_ERR_INTERNAL_FAULT);
    if (index == PropertyIndex::MappedAmount)
    {
        // A mapped amount (ValueMode::Mapped) lowers the value: the range is from -amount to 0.
        mLow = toSliderScale(-amount);
        mHigh = toSliderScale(0);
    }
    else
    {
        mLow = -amount / 2;
        mHigh = amount / 2;
        // Discrete values are rounded down. So the range must be wider by 1, or the highest value would almost never be
        // chosen.
        const MappingModel *mapping = mContext.property.mapping();
        const float range = mapping ? mapping->outputRange() : 0;
        if (mContext.property.isDiscrete() && range > 0)
            mHigh = (range + 1) * amount / range - amount / 2;
    }
    return refresh();
}

ZIRK_RESULT RandomModulatorInstance::refresh()
{
    if (!mHasStarted)
        return ZIRK_OK;
    if (mContext.property.propertyModel().mIndex != PropertyIndex::Elevation)
        return setValue(mLow + (mHigh - mLow) * mPositionInRange);
    // For an elevation, all directions must be equally likely. Angles near the poles of a sphere cover less area, so
    // the sine of the angle is distributed evenly, not the angle itself. The property's value 100 stands for 180
    // degrees.
    constexpr float kRadiansPerUnit = 0.03141593f;
    const float low = std::sin(mLow * kRadiansPerUnit), high = std::sin(mHigh * kRadiansPerUnit);
    return setValue(std::asin(low + (high - low) * mPositionInRange) / kRadiansPerUnit);
}
