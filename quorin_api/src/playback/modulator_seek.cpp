#include "playback/modulator_seek.h"

#include <cmath>

ZIRK_RESULT SeekModulatorInstance::createProperties()
{
    return resetProperties({PropertyIndex::SeekSpeed, PropertyIndex::SeekSpeedDown});
}

ZIRK_RESULT SeekModulatorInstance::onPropertyChangedFloat(uint32_t index, ClockTime, float value)
{
    const bool isSeparate = modulatorAs<SeekModulatorModel>(mModel).mSeekOptions & SeekModulatorModel::SeparateSpeeds;
    ZIRK_ASSERT_TEXT(index == PropertyIndex::SeekSpeed || index == PropertyIndex::SeekSpeedDown, "false",
                     ZIRK_ERR_INTERNAL_FAULT);
    if (index == PropertyIndex::SeekSpeed)
        mUpSpeed = value;
    if ((index == PropertyIndex::SeekSpeedDown) == isSeparate)
        mDownSpeed = value;
    return ZIRK_OK;
}

void SeekModulatorInstance::reset()
{
    mLastUpdate = kNever;
    mResidual = 0;
}

void SeekModulatorInstance::prepare()
{
    if (mLastUpdate != kNever)
        mLastUpdate = elapsedTime();
}

ZIRK_RESULT SeekModulatorInstance::update(ModulationAccumulator &accumulator)
{
    const float target = accumulator.result();
    if (mLastUpdate != kNever && mContext.property.owner().isActive())
        ZIRK_TRY(moveTowards(target));
    else
        ZIRK_TRY(setValue(target));
    mLastUpdate = elapsedTime();
    accumulator.restart(mValue);
    return ZIRK_OK;
}

ZIRK_RESULT SeekModulatorInstance::moveTowards(float target)
{
    if (mValue == target || mLastUpdate == elapsedTime())
        return ZIRK_OK;
    const MappingModel *mapping = mContext.property.mapping();
    const float current = mValue + mResidual;
    const float from = unmapped(current);
    const float way = unmapped(target) - from;
    float speed = way > 0 ? mUpSpeed : mDownSpeed;
    if (mapping)
        speed *= mapping->inputRange();
    const float step = deltaTime() * speed;
    if (speed == 0 || step >= std::fabs(way))
    {
        mResidual = 0;
        return setValue(target);
    }
    float next = from + std::copysign(step, way);
    if (mapping)
        next = mapping->transform(next);
    if (mContext.property.isDiscrete())
    {
        const float whole = std::trunc(next - mValue);
        mResidual = next - mValue - whole;
        next = mValue + whole;
    }
    return setValue(next);
}
