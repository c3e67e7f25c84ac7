// A ParameterInstance has the present value of a parameter: for one event instance or, for a global parameter, for the
// whole runtime. A ParameterLayoutInstance connects this value to the curves and instruments of one event.
#pragma once
#include "container/sparsearray.h"
#include "model/parameter.h"
#include "playback/playingevent.h"
#include "playback/property.h"

class ControllerInstance;
class ParameterInstance;
class ParameterLayoutInstance;
struct InController;
struct InParameter;

// Is notified when a parameter's value changes. Its destructor removes it from the parameter's list.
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
        Inactive,
        Starting, // the event is about to play; new values still apply immediately, without a limited seek speed
        // The event plays. The value may change by itself, or can't change at all if the parameter is
        // LockedWhileActive.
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

    // Sets the value. With `resetSeek`, it jumps there even if a seek modulator limits its speed.
    ZIRK_RESULT setValue(bool resetSeek, float value);
    // Called before the event starts: sets the value to the last one that was set. The value may differ because it has
    // changed by itself (ParameterModel::mVelocity), or because it was locked when it was set.
    ZIRK_RESULT restoreLastSetValue() { return mModel.isBuiltInKind() ? ZIRK_OK : setValue(true, mLastSetValue); }
    ZIRK_RESULT setState(State state);
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);
    // Called in each update pass: changes the value by ParameterModel::mVelocity.
    ZIRK_RESULT update(float elapsedSeconds);
    // Calculates the value of a built-in parameter from the 3D position of the event.
    ZIRK_RESULT updateBuiltInValue(const Event3DState &event3D, float minimumDistance, float maximumDistance);
    // The same for global parameters, which depend only on the listener.
    ZIRK_RESULT updateFromListener();

    ZIRK_RESULT addObserver(ParameterObserver &observer) { return mObservers.pushBack(&observer); }
    // Called once for each layout that uses the parameter, also if its event doesn't play yet.
    void addLayout(ParameterLayoutInstance &layout);
    bool isUsed() const { return !mLayouts.isEmpty(); }
    // From now on, the parameter gets its value from a parameter of the parent event, which plays this event.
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
    float seekOrigin(float target) const override
    {
        return mLinkedParent ? float(mLinkedParent->mEffectiveValue) : target;
    }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime changeClock, float value) override;
    InstanceFactory &instanceFactory() override { return mFactory; }
    ModulatorManager &modulatorManager() override;

private:
    // LockedWhileActive: the value can't change now.
    bool isLocked() const { return mState == State::Active && mModel.mFlags & ParameterModel::LockedWhileActive; }
    // Sets mValue, without the checks of setValue. `value` must be in the parameter's range.
    ZIRK_RESULT storeValue(bool resetSeek, float value);
    ZIRK_RESULT notifyValueChanged() { return resetProperty(PropertyIndex::Value); }
    float getValueForBuiltInParameter(const Event3DState &event3D, float minimumDistance, float maximumDistance) const;

    PlaybackCore &mCore;
    const ParameterModel &mModel;
    const ModelReference mModelReference{&mModel};
    InstanceFactory &mFactory;
    PlayingEvent *const mEvent;
    float mLastSetValue;
    Relaxed<float> mValue; // the host's threads read both values
    Relaxed<float> mEffectiveValue;
    double mResidual = 0; // part of a slow change that is still too small for the float, or for the next whole number
    State mState = State::Inactive;
    ParameterInstance *mLinkedParent = nullptr;
    SparseArray<ParameterInstance> mLinkedChildren;
    IntrusiveList<ParameterObserver> mObservers;
    IntrusiveList<ParameterLayoutInstance, InParameter> mLayouts;
};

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
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup, InstanceFactory &factory);

    // An event calls these when it starts. refreshControllers activates the curves and gives them the parameter's
    // value; updateControllers only gives them the value again. Then `start` starts the instruments whose conditions
    // are met, if `startsInstruments` is true.
    ZIRK_RESULT refreshControllers();
    ZIRK_RESULT updateControllers();
    ZIRK_RESULT start(bool startsInstruments);
    void stop();
    // Called at creation, and when the parameter's bank was loaded again.
    void attachParameter(ParameterInstance &parameter);
    void detachParameter(); // called when the parameter is destroyed

    ZIRK_RESULT onParameterValueChanged(ParameterInstance &parameter, float oldValue, float newValue) override;

private:
    ZIRK_RESULT setControllerInputs(ClockTime changeClock, float value);
    ZIRK_RESULT reevaluateInstruments(bool immediately);

    const ParameterLayoutModel &mModel;
    const ModelReference mModelReference{&mModel};
    ParameterInstance *mParameter = nullptr;
    PlayingEvent *const mEvent;
    IntrusiveList<ControllerInstance, InController> mControllers; // owned
    bool mIsStarted = false;
};
