#include "playback/parameter.h"
#include "playback/controller.h"
#include "playback/modulator.h"
#include "playback/playbackcore.h"
#include "runtime/firstfailure.h"
#include "zirk_quorin_common.h"

#include <cfloat>
#include <cmath>

ParameterInstance::ParameterInstance(PlaybackCore &core, const ParameterModel &model, InstanceFactory &factory,
                                     PlayingEvent *event)
    : mCore(core),
      mModel(model),
      mFactory(factory),
      mEvent(event),
      mLastSetValue(model.defaultValue()),
      mValue(mLastSetValue),
      mEffectiveValue(mValue)
{
}

ParameterInstance::~ParameterInstance()
{
    clearLinkedParent();
    mLinkedChildren.each([](ParameterInstance *child) { child->mLinkedParent = nullptr; });
    while (ParameterLayoutInstance *layout = mLayouts.first())
        layout->detachParameter();
    releaseProperties();
}

void ParameterInstance::addLayout(ParameterLayoutInstance &layout)
{
    ZIRK_CHECK(mLayouts.pushBack(&layout) == ZIRK_OK);
}

ModulatorManager &ParameterInstance::modulatorManager()
{
    return mEvent ? mEvent->modulatorManager() : *mCore.mModulators;
}

// --- Values.

// After its first line, this function uses mLastSetValue instead of `value`: a change can lead to a callback in which
// the host sets a newer value, and mLastSetValue then contains this newer value.
ZIRK_RESULT ParameterInstance::setValue(bool ignoreSeekSpeed, float value)
{
    mLastSetValue = value;
    FirstFailure result;
    mLinkedChildren.each([&](ParameterInstance *child)
                         { result.note(child->setValue(ignoreSeekSpeed, mLastSetValue)); });
    if (isLocked() || mModel.mFlags & ParameterModel::ReadOnly)
        return result;
    const float rounded = mModel.mFlags & ParameterModel::Discrete ? std::floor(mLastSetValue) : mLastSetValue;
    result.note(storeValue(ignoreSeekSpeed, mModel.clampValue(rounded)));
    return result;
}

ZIRK_RESULT ParameterInstance::storeValue(bool ignoreSeekSpeed, float value)
{
    PlaybackProperty *property = ignoreSeekSpeed ? findProperty(PropertyIndex::Value) : nullptr;
    const bool jumps = property && property->resetModulatorsOfKind(uint32_t(ModulatorModel::Kind::Seek));
    if (std::exchange(mValue, value) == value && !jumps)
        return ZIRK_OK;
    return refreshEffectiveValue();
}

float ParameterInstance::roundIfDiscrete(float value) const
{
    return mModel.mFlags & ParameterModel::Discrete ? std::min(mModel.mMaximum, std::floor(value)) : value;
}

float ParameterInstance::valueAt(const TimelinePoint &point) const
{
    // A modulator may limit how fast the value follows the curves.
    const PlaybackProperty *property = isLocked() ? nullptr : findProperty(PropertyIndex::Value);
    float value;
    return property && !property->hasModulators() && property->automationAt(&point, &value) == ZIRK_OK
               ? roundIfDiscrete(value)
               : float(mEffectiveValue);
}

bool ParametersAhead::getParameterValue(const Ref<ParameterModel> &parameter, float &value) const
{
    const ParameterInstance *found = mEvent.findParameterByModel(parameter);
    if (found)
        value = found->valueAt(mPoint);
    return found;
}

ZIRK_RESULT ParameterInstance::onPropertyChangedFloat(uint32_t index, ClockTime, float value)
{
    ZIRK_ASSERT(index == PropertyIndex::Value, ZIRK_ERR_INTERNAL_FAULT);
    if (isLocked())
        return ZIRK_OK;
    const float previousValue = mEffectiveValue;
    mEffectiveValue = roundIfDiscrete(value);
    if (mEffectiveValue == previousValue)
        return ZIRK_OK;
    FirstFailure result;
    // An observer can delete other observers, which each() allows. An observer can also change the value again; then
    // the remaining observers get the newer value.
    mObservers.each([&](ParameterObserver *each)
                    { result.note(each->onParameterValueChanged(*this, previousValue, mEffectiveValue)); });
    return result;
}

ZIRK_RESULT ParameterInstance::setState(State state)
{
    if (state == mState)
        return ZIRK_OK;
    if (mState == State::Inactive)
    {
        // A locked value ignores later changes. So the observers must get the present value now, even if it hasn't
        // changed.
        mUnappliedChange = 0;
        if (PlaybackProperty *property = findProperty(PropertyIndex::Value);
            property && mModel.mFlags & ParameterModel::LockedWhileActive)
            property->markUndelivered();
        ZIRK_TRY(refreshEffectiveValue());
    }
    mState = state;
    return ZIRK_OK;
}

ZIRK_RESULT ParameterInstance::update(float elapsedSeconds)
{
    ZIRK_ASSERT(mState == State::Active, ZIRK_ERR_INTERNAL_FAULT);
    const PlaybackProperty *property = findProperty(PropertyIndex::Value);
    if (mModel.isBuiltInKind() || (property && property->isBeingModulated()))
        return ZIRK_OK;
    const double step = double(mModel.mVelocity) * elapsedSeconds;
    if (!(step > 0 && mValue < mModel.mMaximum) && !(step < 0 && mValue > mModel.mMinimum))
        return ZIRK_OK;
    // If the step is too small to change the value, mUnappliedChange saves it for the next pass.
    const bool isDiscrete = mModel.mFlags & ParameterModel::Discrete;
    mUnappliedChange += step;
    const float next = isDiscrete ? mValue + float(std::trunc(mUnappliedChange)) : float(mValue + mUnappliedChange);
    mUnappliedChange -= double(next) - mValue;
    // true: a seek modulator does not slow down this change.
    return isLocked() ? ZIRK_OK : storeValue(true, mModel.clampValue(next));
}

// --- Built-in parameters, which are computed from 3D positions.

ZIRK_RESULT ParameterInstance::updateBuiltInValue(const Event3DState &event3D, float minimumDistance,
                                                  float maximumDistance)
{
    if (!mModel.isBuiltInKind() || isLocked())
        return ZIRK_OK;
    const float value = mModel.clampValue(getValueForBuiltInParameter(event3D, minimumDistance, maximumDistance));
    return std::exchange(mValue, value) == value ? ZIRK_OK : refreshEffectiveValue();
}

// Updates the listener's heading, the only built-in parameter that doesn't depend on an event. If the game has several
// listeners, only the first listener counts.
ZIRK_RESULT ParameterInstance::updateFromListener()
{
    if (mModel.mKind != ZIRK_QUORIN_PARAMETER_TYPE_LISTENER_HEADING)
        return ZIRK_OK;
    Event3DState listener3D;
    listener3D.attributes = mCore.mListeners[0].attributes;
    return updateBuiltInValue(listener3D, 0, 0);
}

// Returns the angle between a direction and the axis `forward`, in degrees; 0 if both values are 0. `sideways` is the
// direction's component at a right angle to that axis: for an elevation, the height.
static float angleOf(float sideways, float forward)
{
    return sideways != 0 || forward != 0 ? std::atan2(sideways, forward) * kDegreesPerRadian : 0;
}

// Returns the value for one listener. getValueForBuiltInParameter() combines the values of all listeners.
static float builtInValueFor(const PlaybackListener &listener, const ZIRK_3D_ATTRIBUTES &event, uint32_t kind,
                             bool rightHanded)
{
    const float zSign = rightHanded ? -1.0f : 1.0f; // in right-handed coordinates, the z axis points backwards
    const ZIRK_3D_ATTRIBUTES &listenerAttributes = listener.attributes;
    switch (kind)
    {
    case ZIRK_QUORIN_PARAMETER_TYPE_FACING:
    {
        const ZIRK_VECTOR toListener = calculateRelativePosition(event, listenerAttributes.position, rightHanded);
        return angleOf(std::sqrt(toListener.x * toListener.x + toListener.y * toListener.y), zSign * toListener.z);
    }
    case ZIRK_QUORIN_PARAMETER_TYPE_HEADING:
    {
        const ZIRK_VECTOR eventForward = calculateRelativeAttributes(listener, event, rightHanded).forward;
        return angleOf(eventForward.x, zSign * eventForward.z);
    }
    case ZIRK_QUORIN_PARAMETER_TYPE_AZIMUTH:
    {
        const ZIRK_VECTOR eventPosition = calculateRelativeAttributes(listener, event, rightHanded).position;
        return angleOf(eventPosition.x, zSign * eventPosition.z);
    }
    case ZIRK_QUORIN_PARAMETER_TYPE_ELEVATION:
    {
        const ZIRK_VECTOR eventPosition = calculateRelativeAttributes(listener, event, rightHanded).position;
        return angleOf(eventPosition.y,
                       std::sqrt(eventPosition.z * eventPosition.z + eventPosition.x * eventPosition.x));
    }
    case ZIRK_QUORIN_PARAMETER_TYPE_LISTENER_HEADING:
        return angleOf(listenerAttributes.forward.x, zSign * listenerAttributes.forward.z);
    case ZIRK_QUORIN_PARAMETER_TYPE_RELATIVE_SPEED:
        return length(event.velocity - listenerAttributes.velocity);
    case ZIRK_QUORIN_PARAMETER_TYPE_SPEED:
        return length(event.velocity);
    }
    ZIRK_CHECK_TEXT(false, "0"); // an unknown kind of built-in parameter
    return 0;
}

float ParameterInstance::getValueForBuiltInParameter(const Event3DState &event3D, float minimumDistance,
                                                     float maximumDistance) const
{
    const Listeners &listeners = mCore.mListeners;
    if (mModel.mKind == ZIRK_QUORIN_PARAMETER_TYPE_DISTANCE)
        return listeners.calculateListenerDistance(event3D);
    if (mModel.mKind == ZIRK_QUORIN_PARAMETER_TYPE_DISTANCE_RATIO)
    {
        const float range = std::max(maximumDistance - minimumDistance, FLT_EPSILON);
        return std::clamp((listeners.calculateListenerDistance(event3D) - minimumDistance) / range, 0.0f, 1.0f);
    }
    const ListenerWeights weights = listeners.getClosestListenerInfo(event3D);
    float value = 0;
    for (int i = 0; i < listeners.count(); ++i)
        if (weights.weights[i] > 0)
            value += weights.weights[i] *
                     builtInValueFor(listeners[i], event3D.attributes, mModel.mKind, mCore.mRightHanded);
    return value;
}

// --- Links to the same parameter in nested events.

ZIRK_RESULT ParameterInstance::setLinkedParent(ParameterInstance &parent)
{
    ZIRK_ASSERT(!mLinkedParent, ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_TRY(parent.mLinkedChildren.add(this));
    mLinkedParent = &parent;
    return setValue(false, parent.mValue); // false: a seek modulator can limit the speed of the change
}

void ParameterInstance::clearLinkedParent()
{
    if (ParameterInstance *parent = std::exchange(mLinkedParent, nullptr))
        parent->mLinkedChildren.remove(this);
}

// --- The layout.

ParameterLayoutInstance::ParameterLayoutInstance(const ParameterLayoutModel &model, ParameterInstance &parameter,
                                                 PlayingEvent *event)
    : mModel(model), mEvent(event)
{
    attachParameter(parameter);
}

ParameterLayoutInstance::~ParameterLayoutInstance()
{
    while (ControllerInstance *controller = mControllers.first())
        PoolDelete()(controller);
}

ZIRK_RESULT ParameterLayoutInstance::addController(Owned<ControllerInstance> controller)
{
    ZIRK_TRY(mControllers.pushBack(controller.get()));
    controller.release();
    return ZIRK_OK;
}

ZIRK_RESULT ParameterLayoutInstance::setControllerInputs(ClockTime changeClock, float value)
{
    for (ControllerInstance *controller : mControllers)
        ZIRK_TRY(controller->setParameterInput(changeClock, value));
    return ZIRK_OK;
}

ZIRK_RESULT ParameterLayoutInstance::startControllers()
{
    if (!mParameter)
        return ZIRK_OK;
    ZIRK_TRY(setControllerInputs(0, mParameter->effectiveValue()));
    for (ControllerInstance *controller : mControllers)
        ZIRK_TRY(controller->setActive(true));
    return IntrusiveList<ParameterObserver>::isLinked(this) ? ZIRK_OK : mParameter->addObserver(*this);
}

ZIRK_RESULT ParameterLayoutInstance::start(bool startsInstruments)
{
    if (startsInstruments)
        ZIRK_TRY(reevaluateInstruments(/*immediately*/ true));
    mIsStarted = true;
    return ZIRK_OK;
}

ZIRK_RESULT ParameterLayoutInstance::reevaluateInstruments(bool immediately)
{
    for (const Ref<InstrumentModel> &instrument : mModel.mInstruments)
        ZIRK_TRY(mEvent->reevaluateInstrument(instrument, immediately ? 0 : mEvent->earliestStop()));
    return ZIRK_OK;
}

void ParameterLayoutInstance::stop()
{
    IntrusiveList<ParameterObserver>::unlink(this);
    for (ControllerInstance *controller : mControllers)
        controller->clearInput();
    mIsStarted = false;
}

ZIRK_RESULT ParameterLayoutInstance::onParameterValueChanged(ParameterInstance &, float, float newValue)
{
    if (!mIsStarted)
        return setControllerInputs(0, newValue);
    ZIRK_TRY(setControllerInputs(mEvent->clock() + mEvent->scheduleDelay(), newValue));
    return mEvent->isTimelineActive() ? reevaluateInstruments(/*immediately*/ false) : ZIRK_OK;
}

void ParameterLayoutInstance::attachParameter(ParameterInstance &parameter)
{
    mParameter = &parameter;
    parameter.addLayout(*this);
}

void ParameterLayoutInstance::detachParameter()
{
    stop();
    IntrusiveList<ParameterLayoutInstance, InParameter>::unlink(this);
    mParameter = nullptr;
}
