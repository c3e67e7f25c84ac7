#include "playback/modulator_seek.h"

#include <cmath>

ZIRK_RESULT SeekModulatorInstance::createProperties()
{
    return resetProperties({PropertyIndex::SeekSpeed, PropertyIndex::SeekSpeedDown});
}

ZIRK_RESULT SeekModulatorInstance::onPropertyChangedFloat(uint32_t index, ClockTime, float value)
{
    const bool hasSeparateSpeeds =
        modulatorAs<SeekModulatorModel>(mModel).mSeekOptions & SeekModulatorModel::SeparateSpeeds;
    ZIRK_ASSERT_TEXT(index == PropertyIndex::SeekSpeed || index == PropertyIndex::SeekSpeedDown, "false",
                     ZIRK_ERR_INTERNAL_FAULT);
    if (index == PropertyIndex::SeekSpeed)
        mUpSpeed = value;
    // Falling values use SeekSpeedDown if the author has set separate speeds, otherwise SeekSpeed.
    if ((index == PropertyIndex::SeekSpeedDown) == hasSeparateSpeeds)
        mDownSpeed = value;
    return ZIRK_OK;
}

void SeekModulatorInstance::reset()
{
    mLastUpdateTime = kNever;
    mIsSeeking = false;
}

// Called when the target has changed. Prevents a step in this update pass, so that the value takes its first step
// towards the new target in the next pass.
void SeekModulatorInstance::prepare()
{
    if (mLastUpdateTime != kNever)
        mLastUpdateTime = elapsedTime();
}

ZIRK_RESULT SeekModulatorInstance::update(ModulationAccumulator &accumulator)
{
    const float target = accumulator.result();
    if (!mContext.property.owner().isActive()) // the owner doesn't play, so the value jumps
        ZIRK_TRY(setValue(mContext.property.owner().valueWhileInactive(target)));
    else if (mLastUpdateTime == kNever)
        ZIRK_TRY(setValue(target));
    else
        ZIRK_TRY(moveTowards(target));
    mLastUpdateTime = elapsedTime();
    accumulator.replaceSum(mValue);
    return ZIRK_OK;
}

ZIRK_RESULT SeekModulatorInstance::moveTowards(float target)
{
    if (mValue == target || mLastUpdateTime == elapsedTime())
        return ZIRK_OK;
    const MappingModel *mapping = mContext.property.mapping();
    // While the value moves, mPosition is more exact than mValue.
    const double position = mIsSeeking ? mPosition : toSliderScale(mValue);
    const double distance = toSliderScale(target) - position;
    float speed = distance > 0 ? mUpSpeed : mDownSpeed;
    if (mapping)
        speed *= mapping->inputRange(); // the speed is stored in lengths of the slider
    const double step = double(deltaTime()) * speed;
    mIsSeeking = speed != 0 && step < std::fabs(distance);
    if (!mIsSeeking)
        return setValue(target);
    mPosition = position + std::copysign(step, distance);
    const float next = mapping ? mapping->transform(float(mPosition)) : float(mPosition);
    return setValue(mContext.property.isDiscrete() ? mValue + std::trunc(next - mValue) : next);
}
