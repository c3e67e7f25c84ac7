#include "playback/vca.h"
#include "playback/bus.h"
#include "playback/instancefactory.h"
#include "runtime/firstfailure.h"

ZIRK_RESULT VCAInstance::init()
{
    ZIRK_TRY(acquireParents());
    ZIRK_TRY(mCore.mInstanceFactory->createPropertyInstances(*this));
    return resetProperty(PropertyIndex::Volume);
}

ZIRK_RESULT VCAInstance::acquireParents()
{
    const int oldParentCount = mControllingVCAs.count();
    FirstFailure result;
    for (const Ref<VCAModel> &id : mModel.mVCAs)
    {
        const auto hasThisID = [&](const VCAInstance *parent) { return parent->mModel.mID == id; };
        if (std::none_of(mControllingVCAs.begin(), mControllingVCAs.end(), hasThisID))
            result.note(addParent(id));
    }
    if (mControllingVCAs.count() != oldParentCount) // otherwise, the gain of an unloaded parent still applies
        result.note(updateParentGain());
    return result;
}

ZIRK_RESULT VCAInstance::addParent(const Ref<VCAModel> &id)
{
    VCAInstance *parent;
    ZIRK_TRY(mCore.acquireVCAInstance(id, &parent));
    if (!parent)
        return ZIRK_OK;
    // In a damaged bank, VCAs can control each other in a circle. The gains of such VCAs could never be calculated. So
    // the VCA gets no parent that would close a circle.
    if (parent == this || parent->isControlledBy(*this) || mControllingVCAs.pushBack(parent) != ZIRK_OK)
    {
        mCore.relinquishVCAInstance(parent);
        return ZIRK_OK;
    }
    return parent->mControlledVCAs.pushBack(this);
}

// What the VCA has controlled keeps its volume until something else changes this volume. So nothing becomes louder when
// a bank is unloaded.
VCAInstance::~VCAInstance()
{
    if (VCAShadow *shadow = static_cast<VCAShadow *>(mModel.mPlayingShadow))
        shadow->mFinalVolume = 1.0f; // what hosts get while the VCA controls nothing
    for (BusInstance *bus : mControlledBuses)
        bus->mVCAs.remove(this);
    for (VCAInstance *child : mControlledVCAs)
        child->mControllingVCAs.remove(this);
    while (!mControllingVCAs.isEmpty())
    {
        VCAInstance *parent = mControllingVCAs.last();
        mControllingVCAs.removeAt(mControllingVCAs.count() - 1);
        if (parent->mControlledVCAs.contains(this))
            parent->mControlledVCAs.remove(this);
        mCore.relinquishVCAInstance(parent);
    }
    releaseProperties();
}

bool VCAInstance::isControlledBy(const VCAInstance &other) const
{
    for (const VCAInstance *parent : mControllingVCAs)
        if (parent == &other || parent->isControlledBy(other))
            return true;
    return false;
}

ZIRK_RESULT VCAInstance::onPropertyChangedFloat(uint32_t index, ClockTime, float value)
{
    if (index == PropertyIndex::Pitch) // a VCA has this property, but nothing uses it
        return ZIRK_OK;
    ZIRK_ASSERT_TEXT(index == PropertyIndex::Volume, "false", ZIRK_ERR_INTERNAL_FAULT);
    mAutomationVolume = decibelsToLevel(value);
    return updateVolume();
}

ZIRK_RESULT VCAInstance::updateVolume()
{
    if (VCAShadow *shadow = static_cast<VCAShadow *>(mModel.mPlayingShadow))
        shadow->mFinalVolume = getVolume();
    for (BusInstance *bus : mControlledBuses)
        ZIRK_TRY(bus->applyVolume());
    for (VCAInstance *child : mControlledVCAs)
        ZIRK_TRY(child->updateParentGain());
    return ZIRK_OK;
}

ZIRK_RESULT VCAInstance::updateParentGain()
{
    float gain = 1;
    for (const VCAInstance *parent : mControllingVCAs)
        gain = multiplyLevels(gain, parent->getVolume());
    return std::exchange(mParentGain, gain) == gain ? ZIRK_OK : updateVolume();
}

ZIRK_RESULT VCAInstance::addControlledBus(BusInstance &bus)
{
    ZIRK_TRY(mControlledBuses.pushBack(&bus));
    const ZIRK_RESULT result = bus.mVCAs.pushBack(this);
    if (result != ZIRK_OK)
        mControlledBuses.remove(&bus);
    return result;
}

void VCAInstance::removeControlledBus(BusInstance &bus)
{
    bus.mVCAs.remove(this);
    if (mControlledBuses.contains(&bus))
        mControlledBuses.remove(&bus);
}
