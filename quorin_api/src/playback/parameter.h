// A ParameterInstance has the present value of a parameter: for one event instance or, for a global parameter, for the
// whole runtime. A ParameterLayoutInstance connects this value to the curves and instruments of one event instance.
#pragma once
#include "container/sparsearray.h"
#include "model/parameter.h"
#include "playback/playingevent.h"
#include "playback/property.h"

class ControllerInstance;
class ParameterInstance;
class ParameterLayoutInstance;

// Tags of lists.
struct InController;
struct InParameter;

// An object that is notified when a parameter's value changes. The destructor of an observer removes the observer from
// the parameter's list.
class ParameterObserver : public ListNode<ParameterObserver>
{
public:
    virtual ZIRK_RESULT onParameterValueChanged(ParameterInstance &parameter, float oldValue, float newValue) = 0;

protected:
    ~ParameterObserver() = default;
};

class ParameterInstance final : public PlaybackPropertyOwner, public ListNode<ParameterInstance>, public SparseItem
{
public:
    enum class State : uint8_t
    {
        Inactive, // the event doesn't play
        Starting, // the event is about to play; new values still apply immediately, without a limited seek speed
        // The event plays, or the parameter is global. New values apply at the seek speed, and
        // ParameterModel::mVelocity changes the value. If the parameter is LockedWhileActive, its value stays constant.
        Active
    };

    // `event` is null for global parameters.
    ParameterInstance(PlaybackCore &core, const ParameterModel &model, InstanceFactory &factory, PlayingEvent *event);
    ~ParameterInstance() override;

    const ParameterModel &parameterModel() const { return mModel; }
    bool isGlobal() const { return !mEvent; }
    float value() const { return mValue; } // without curves and modulators
    // The value with curves and modulators, which the event uses.
    float effectiveValue() const { return mEffectiveValue; }
    // The effective value that curves on the event's timeline give the parameter at `point`.
    float valueAt(const TimelinePoint &point) const;

    // Sets the value. With `ignoreSeekSpeed`, the parameter jumps to `value`, even if it has a seek modulator.
    ZIRK_RESULT setValue(bool ignoreSeekSpeed, float value);
    // Called before the event starts: sets the value that the host has set last. The present value can be different
    // because ParameterModel::mVelocity has changed it, or because the parameter was locked when the host set the
    // value.
    ZIRK_RESULT restoreLastSetValue() { return mModel.isBuiltInKind() ? ZIRK_OK : setValue(true, mLastSetValue); }
    ZIRK_RESULT setState(State state);
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);
    // Called in each update pass: changes the value by ParameterModel::mVelocity.
    ZIRK_RESULT update(float elapsedSeconds);
    // Calculates the value of a built-in parameter from the 3D position of the event.
    ZIRK_RESULT updateBuiltInValue(const Event3DState &event3D, float minimumDistance, float maximumDistance);
    // Calculates the value of a global built-in parameter from the listener's direction. Does nothing for all other
    // parameters.
    ZIRK_RESULT updateFromListener();

    ZIRK_RESULT addObserver(ParameterObserver &observer) { return mObservers.pushBack(&observer); }
    // Called when the layout is created, before its event plays. A parameter that is destroyed detaches itself from
    // its layouts.
    void addLayout(ParameterLayoutInstance &layout);
    bool isUsed() const { return !mLayouts.isEmpty(); } // whether any layout depends on the parameter
    // For a parameter of a nested event: from now on, a call of parent.setValue() also sets this parameter. `parent` is
    // the same parameter in the event that plays the nested one.
    ZIRK_RESULT setLinkedParent(ParameterInstance &parent);
    void clearLinkedParent();
    bool isLinked() const { return mLinkedParent; }

    const PropertyOwner *model() const override { return &mModel; }
    bool isActive() const override { return mState == State::Active; }
    bool isPropertyDiscrete(const PlaybackProperty &) const override
    {
        return mModel.mFlags & ParameterModel::Discrete;
    }
    float defaultValue(uint32_t) const override { return mValue; }
    float valueWhileInactive(float target) const override
    {
        return mLinkedParent ? float(mLinkedParent->mEffectiveValue) : target;
    }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime changeClock, float value) override;
    InstanceFactory &instanceFactory() override { return mFactory; }
    ModulatorManager &modulatorManager() override;

private:
    float roundIfDiscrete(float value) const;
    // Whether the value can't change now, because the model has the flag LockedWhileActive.
    bool isLocked() const { return mState == State::Active && mModel.mFlags & ParameterModel::LockedWhileActive; }
    // Sets mValue, without the checks of setValue. `value` must be in the parameter's range.
    ZIRK_RESULT storeValue(bool ignoreSeekSpeed, float value);
    // Applies curves and modulators to mValue. If mEffectiveValue changes, notifies the observers.
    ZIRK_RESULT refreshEffectiveValue() { return resetProperty(PropertyIndex::Value); }
    float getValueForBuiltInParameter(const Event3DState &event3D, float minimumDistance, float maximumDistance) const;

    PlaybackCore &mCore;
    const ParameterModel &mModel;
    const ModelReference mModelReference{&mModel}; // keeps mModel in memory if its bank is unloaded
    InstanceFactory &mFactory;
    PlayingEvent *const mEvent; // null for a global parameter
    float mLastSetValue;        // last argument of setValue(), which can lie outside of the parameter's range
    // The host's threads read mValue and mEffectiveValue.
    Relaxed<float> mValue;
    Relaxed<float> mEffectiveValue;
    // The change that update() has not yet added to mValue, because a float can't store such a small step. For a
    // discrete parameter: because the change is smaller than 1.
    double mUnappliedChange = 0;
    State mState = State::Inactive;
    ParameterInstance *mLinkedParent = nullptr;     // see setLinkedParent()
    SparseArray<ParameterInstance> mLinkedChildren; // the parameters whose mLinkedParent is this one
    IntrusiveList<ParameterObserver> mObservers;
    IntrusiveList<ParameterLayoutInstance, InParameter> mLayouts;
};

// For conditions that are evaluated before the timeline reaches the point for which they decide: the event's
// parameters, with the values that they have at that point.
class ParametersAhead final : public EvaluatorInput
{
public:
    ParametersAhead(PlayingEvent &event, const TimelinePoint &point) : mEvent(event), mPoint(point) {}
    bool isStoppingByConditions() const override { return mEvent.isStoppingByConditions(); }
    bool getParameterValue(const Ref<ParameterModel> &parameter, float &value) const override;

private:
    PlayingEvent &mEvent;
    const TimelinePoint mPoint;
};

// Passes a parameter's value on to what it changes in one event instance: the curves, and the conditions of
// instruments. A layout without an event passes the value of a global parameter on to curves outside of events, such as
// the curves of buses.
class ParameterLayoutInstance final : public ParameterObserver,
                                      public ListNode<ParameterLayoutInstance>,
                                      public ListNode<ParameterLayoutInstance, InParameter>
{
public:
    ParameterLayoutInstance(const ParameterLayoutModel &model, ParameterInstance &parameter, PlayingEvent *event);
    ~ParameterLayoutInstance();

    const ParameterLayoutModel &layoutModel() const { return mModel; }
    // Null after the parameter's bank was unloaded. The event continues without the parameter.
    ParameterInstance *parameter() const { return mParameter; }
    ZIRK_RESULT addController(Owned<ControllerInstance> controller);
    // Adapts the layout to its model after a live update. `factory` creates the curves that are new in the model.
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup, InstanceFactory &factory);

    // Activates the curves. From now on, they follow the parameter's value.
    ZIRK_RESULT startControllers();
    // Called when the event begins to play, after startControllers(). From now on, changes of the parameter also reach
    // the instruments. With `startsInstruments`, starts all instruments whose conditions are met.
    ZIRK_RESULT start(bool startsInstruments);
    void stop(); // removes the input of the curves
    // Called at creation, and when the parameter's bank was loaded again.
    void attachParameter(ParameterInstance &parameter);
    void detachParameter(); // called when the parameter is destroyed

    ZIRK_RESULT onParameterValueChanged(ParameterInstance &parameter, float oldValue, float newValue) override;

private:
    ZIRK_RESULT setControllerInputs(ClockTime changeClock, float value);
    // Evaluates the conditions of all instruments that depend on the parameter, and starts or stops these instruments.
    // Without `immediately`, they stop a little later, so that they can fade out before.
    ZIRK_RESULT reevaluateInstruments(bool immediately);

    const ParameterLayoutModel &mModel;
    const ModelReference mModelReference{&mModel}; // keeps mModel in memory if its bank is unloaded
    ParameterInstance *mParameter = nullptr;
    PlayingEvent *const mEvent;                                   // null for a layout without an event
    IntrusiveList<ControllerInstance, InController> mControllers; // owned by the layout
    bool mIsStarted = false;
};
