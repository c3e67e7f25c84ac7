// Parameters while they play. A ParameterInstance is the value of one parameter, in one event or in the whole runtime;
// a ParameterLayoutInstance leads it to the curves and instruments of an event.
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

// Receives every change of a parameter. An observer that is destroyed leaves the parameter's list by itself.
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
        Starting,
        Active // the value may move by itself, or is fixed if it is LockedWhileActive
    };

    // `event`: null for global parameters.
    ParameterInstance(PlaybackCore &core, const ParameterModel &model, InstanceFactory &factory, PlayingEvent *event);
    ~ParameterInstance() override;

    const ParameterModel &parameterModel() const { return mModel; }
    bool isGlobal() const { return !mEvent; }
    float value() const { return mValue; }              // as it was set
    float effectiveValue() const { return mEffective; } // what curves and modulators make of it

    // `resetSeek`: the value jumps, even if its speed is limited.
    ZIRK_RESULT setValue(bool resetSeek, float value);
    // Called before the event begins. Returns to the value that was set last: undoes what the value has moved by itself
    // since, and applies a value that was set while the parameter was held.
    ZIRK_RESULT restoreSetValue() { return mModel.isBuiltInKind() ? ZIRK_OK : setValue(true, mSetValue); }
    ZIRK_RESULT setState(State state);
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);
    ZIRK_RESULT update(float elapsedSeconds);
    ZIRK_RESULT updateBuiltInValue(const Event3DState &place, float minimumDistance, float maximumDistance);
    // For global parameters, which no event updates.
    ZIRK_RESULT updateFromListener();

    ZIRK_RESULT addObserver(ParameterObserver &observer) { return mObservers.pushBack(&observer); }
    void addLayout(ParameterLayoutInstance &layout); // the layout belongs to the parameter even while it doesn't play
    bool isUsed() const { return !mLayouts.isEmpty(); }
    // Follows a parameter of the parent event.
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
    float seekOrigin(float target) const override { return mLinkedParent ? float(mLinkedParent->mEffective) : target; }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime time, float value) override;
    InstanceFactory &instanceFactory() override { return mFactory; }
    ModulatorManager &modulatorManager() override;

private:
    bool isLocked() const { return mState == State::Active && mModel.mFlags & ParameterModel::LockedWhileActive; }
    ZIRK_RESULT store(bool resetSeek, float value);
    ZIRK_RESULT notifyValueChanged() { return resetProperty(PropertyIndex::Value); }
    float getValueForBuiltInParameter(const Event3DState &place, float minimumDistance, float maximumDistance) const;

    PlaybackCore &mCore;
    const ParameterModel &mModel;
    const ModelReference mModelReference{&mModel};
    InstanceFactory &mFactory;
    PlayingEvent *const mEvent;
    float mSetValue;
    Relaxed<float> mValue; // read by the host's threads
    Relaxed<float> mEffective;
    double mResidual = 0; // movement that is too small to show in the value yet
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
    // Null once the bank of the parameter was unloaded; the event plays on without it.
    ParameterInstance *parameter() const { return mParameter; }
    ZIRK_RESULT addController(Owned<ControllerInstance> controller);
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup, InstanceFactory &factory);

    // Called in this order when an event starts: the curves get the value first, then those instruments begin whose
    // conditions are met.
    ZIRK_RESULT refreshControllers();
    ZIRK_RESULT updateControllers();
    ZIRK_RESULT start(bool reevaluate);
    void stop();
    void attachParameter(ParameterInstance &parameter); // at creation, or when the parameter was loaded again
    void detachParameter();                             // the parameter is being destroyed

    ZIRK_RESULT onParameterValueChanged(ParameterInstance &parameter, float oldValue, float newValue) override;

private:
    ZIRK_RESULT setControllerInputs(ClockTime time, float value);
    ZIRK_RESULT reevaluateInstruments(bool atOnce);

    const ParameterLayoutModel &mModel;
    const ModelReference mModelReference{&mModel};
    ParameterInstance *mParameter = nullptr;
    PlayingEvent *const mEvent;
    IntrusiveList<ControllerInstance, InController> mControllers; // owned
    bool mIsStarted = false;
};
