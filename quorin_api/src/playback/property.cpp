#include "playback/property.h"
#include "dsp/decibels.h"
#include "model/curve.h"
#include "model/modulator.h"
#include "playback/automation.h"
#include "playback/playbackcore.h"
#include "playback/snapshot.h"
#include "runtime/firstfailure.h"

#include <cfloat>
#include <cmath>

float decibelsToLevel(float decibels)
{
    return decibelsToLinear(std::min(decibels, 10.0f));
}

float addDecibels(float sum, float decibels)
{
    // -FLT_MAX stands for silence.
    return sum == -FLT_MAX || decibels <= kSilenceDb ? -FLT_MAX : sum + decibels;
}

float semitonesToPitch(float semitones)
{
    return std::exp2(std::clamp(semitones, -48.0f, 48.0f) / 12);
}

// --- The owner.

float PlaybackPropertyOwner::defaultValue(uint32_t index) const
{
    float value = 0;
    ZIRK_CHECK_TEXT(model()->getDefaultValue(index, &value) == ZIRK_OK,
                    "model()->getDefaultValue(index, &defaultValue) == ZIRK_OK");
    return value;
}

ZIRK_RESULT PlaybackPropertyOwner::addProperty(Owned<PlaybackProperty> property)
{
    ZIRK_TRY(mProperties.pushBack());
    mProperties.last() = std::move(property);
    return ZIRK_OK;
}

PlaybackProperty *PlaybackPropertyOwner::findProperty(uint32_t index) const
{
    for (const Owned<PlaybackProperty> &property : mProperties)
        if (property->propertyModel().mIndex == index)
            return property.get();
    return nullptr;
}

ZIRK_RESULT PlaybackPropertyOwner::resetProperty(uint32_t index)
{
    if (PlaybackProperty *property = findProperty(index))
        return property->refresh(); // calculates all steps, and gives the value to the owner
    return onPropertyChangedFloat(index, 0, defaultValue(index));
}

ZIRK_RESULT PlaybackPropertyOwner::resetProperties(std::initializer_list<uint32_t> indices)
{
    FirstFailure failure;
    for (const uint32_t index : indices)
        failure.note(resetProperty(index));
    return failure;
}

ZIRK_RESULT PlaybackPropertyOwner::reapplyProperty(uint32_t index)
{
    if (PlaybackProperty *property = findProperty(index))
        property->markUndelivered();
    return resetProperty(index);
}

// --- The property.

PlaybackProperty::PlaybackProperty(PlaybackCore &core, PlaybackPropertyOwner &owner, const PropertyModel &model,
                                   bool hasAuthoredValue, const MappingModel *mapping)
    : mCore(core),
      mOwner(owner),
      mModel(&model),
      mMapping(mapping),
      mHasAuthoredValue(hasAuthoredValue),
      mSnapshotValue(hasAuthoredValue ? owner.defaultValue(model.mIndex) : 0)
{
}

PlaybackProperty::~PlaybackProperty()
{
    if (mIsKnownToSnapshots)
        mCore.mSnapshotManager->removeProperty(*this);
    setAutomationDistributor(nullptr);
    while (PropertyModulator *modulator = mModulators.first())
        PoolDelete()(modulator);
}

void PlaybackProperty::setModel(const PropertyModel &model, const MappingModel *mapping)
{
    mModel = &model;
    mMapping = mapping;
}

ZIRK_RESULT PlaybackProperty::addModulator(Owned<PropertyModulator> modulator)
{
    ZIRK_TRY(mModulators.pushBack(modulator.get()));
    modulator.release();
    return ZIRK_OK;
}

void PlaybackProperty::setAutomationDistributor(AutomationDistributor *distributor)
{
    if (distributor == mDistributor)
        return;
    if (AutomationDistributor *previous = std::exchange(mDistributor, nullptr))
        previous->removeProperty(*this);
    if (distributor && distributor->addProperty(*this) == ZIRK_OK)
        mDistributor = distributor;
}

bool PlaybackProperty::hasActiveInputs() const
{
    if (!mModulators.isEmpty())
        return true;
    if (mDistributor)
        for (const AutomationInput *controller : mDistributor->mControllers)
            if (controller->hasOutput())
                return true;
    return false;
}

// Returns whether the owner has already got this value, so that it needn't get it again. Always false for a change that
// is scheduled for a certain time, and for a property that neither curves nor modulators nor snapshots can change.
bool PlaybackProperty::isAlreadyDelivered(float value, float deliveredValue, ClockTime changeClock) const
{
    return value == deliveredValue && mIsDelivered && changeClock == 0 &&
           (mOwner.isSnapshotTarget() || hasActiveInputs());
}

ZIRK_RESULT PlaybackProperty::automationAt(const TimelinePoint *position, float *value) const
{
    *value = mOwner.defaultValue(mModel->mIndex);
    return mDistributor ? resolveAutomation(*mDistributor, *mModel, mMapping, position, *value, value) : ZIRK_OK;
}

ZIRK_RESULT PlaybackProperty::updateAutomation(ClockTime changeClock)
{
    // The model may have no value for the property, for example because a plugin is missing.
    if (!mHasAuthoredValue)
        return ZIRK_OK;
    float value;
    ZIRK_TRY(automationAt(mOwner.automationContext(), &value));
    return setAutomationValue(value, changeClock);
}

ZIRK_RESULT PlaybackProperty::setAutomationValue(float value, ClockTime changeClock)
{
    if (isAlreadyDelivered(value, mAutomationValue, changeClock))
        return ZIRK_OK;
    mAutomationValue = value;
    if (mModulators.isEmpty())
        return setModulatedValue(value, changeClock);
    // A seek modulator moves the property's value at a limited speed, and is not active once it has reached `value`.
    if (!mModulators.first()->isStillActive(value))
        return ZIRK_OK;
    if (!isBeingModulated()) // seek modulators begin to move towards the value now
        for (PropertyModulator *modulator : mModulators)
            modulator->prepare();
    if (!mOwner.isActive())
    {
        // The owner doesn't play. It only needs further updates while a seek modulator moves the value.
        bool stillActive = false;
        ZIRK_TRY(applyModulators(changeClock, &stillActive));
        if (!stillActive)
            return ZIRK_OK;
    }
    return scheduleModulationUpdate();
}

ZIRK_RESULT PlaybackProperty::applyModulators(ClockTime changeClock, bool *stillActive)
{
    *stillActive = false;
    if (!mHasAuthoredValue)
        return ZIRK_OK;
    ModulationAccumulator accumulator(*mModel, mMapping, mAutomationValue);
    for (PropertyModulator *modulator : mModulators)
    {
        const float valueBefore = accumulator.result();
        ZIRK_TRY(modulator->update(accumulator));
        *stillActive = *stillActive || modulator->isStillActive(valueBefore);
    }
    return setModulatedValue(accumulator.result(), changeClock);
}

ZIRK_RESULT PlaybackProperty::scheduleModulationUpdate()
{
    return isBeingModulated() ? ZIRK_OK : mCore.mModulatedProperties.pushBack(this);
}

ZIRK_RESULT PlaybackProperty::refresh()
{
    bool stillActive;
    ZIRK_TRY(updateAutomation(0));
    ZIRK_TRY(applyModulators(0, &stillActive));
    if (mIsKnownToSnapshots)
        ZIRK_TRY(mCore.mSnapshotManager->recalculateProperty(*this));
    return ZIRK_OK;
}

ZIRK_RESULT PlaybackProperty::deliverUnmodulated()
{
    ZIRK_TRY(updateAutomation(0));
    return setModulatedValue(mAutomationValue, 0);
}

float PlaybackProperty::valueWithoutSideChains() const
{
    ModulationAccumulator accumulator(*mModel, mMapping, mAutomationValue);
    for (const PropertyModulator *modulator : mModulators)
        if (!modulator->followsSideChain())
            modulator->addValue(accumulator);
    return accumulator.result();
}

bool PlaybackProperty::resetModulatorsOfKind(uint32_t kind)
{
    bool found = false;
    for (PropertyModulator *modulator : mModulators)
        if (uint32_t(modulator->modulatorModel().mKind) == kind)
        {
            modulator->reset();
            found = true;
        }
    mIsDelivered = false;
    return found;
}

ZIRK_RESULT PlaybackProperty::setModulatedValue(float value, ClockTime changeClock)
{
    if (!mIsKnownToSnapshots)
        return setValue(value, changeClock);
    mValueWithoutSnapshots = value;
    mCore.mSnapshotManager->markPropertyDirty(*this);
    return ZIRK_OK;
}

ZIRK_RESULT PlaybackProperty::setValue(float value, ClockTime changeClock)
{
    if (!mHasAuthoredValue || isAlreadyDelivered(value, mValue, changeClock))
        return ZIRK_OK;
    mValue = value;
    mIsDelivered = true;
    return mOwner.onPropertyChangedFloat(mModel->mIndex, changeClock, value);
}

// --- Modulation. A ModulationAccumulator adds up the values of all modulators: mSum contains the property's value and
// what is added to it, and mScale is the product of the envelopes that multiply this sum. If the property has a mapping
// (see MappingModel), modulators don't change the value itself, but the position of the property's slider: an amount of
// 100 moves the slider by its whole length.

ModulationAccumulator::ModulationAccumulator(const PropertyModel &model, const MappingModel *mapping, float value)
    : mModel(model), mMapping(mapping)
{
    replaceSum(value);
}

void ModulationAccumulator::replaceSum(float value)
{
    mSum = mMapping && mModel.mType == PropertyType_Normal ? mMapping->inverseTransform(value) : value;
    mScale = 1;
}

void ModulationAccumulator::add(bool isEnvelope, float value)
{
    if (mModel.mType == PropertyType_Volume)
    {
        mSum = addDecibels(mSum, mMapping ? mMapping->transform(value) : value);
    }
    else if (mModel.mType == PropertyType_Normal)
    {
        if (mMapping)
            value *= mMapping->inputRange() * 0.01f;
        // If the property's curves multiply its value, its envelopes do so, too.
        if (isEnvelope && mModel.mMethod == Resolution_Multiply)
            mScale *= value;
        else
            mSum += value;
    }
}

float ModulationAccumulator::result() const
{
    const float value = mScale * mSum;
    return mMapping && mModel.mType == PropertyType_Normal ? mMapping->transform(value) : value;
}
