// A ModulatorInstance changes a property while it plays, as an envelope or an LFO does. This is the base class; each
// kind has a file of its own. A ModulatorManager starts and stops all modulators of an event or instrument, and counts
// their time.
#pragma once
#include "model/modulator.h"
#include "playback/property.h"

class ModulatorInstance;
class PlayingEvent;

// Each event and each instrument has a manager for its modulators, with its own clock, which runs faster at a higher
// pitch. The runtime has a manager for objects that belong to no event, such as the buses of the mixer. Its clock is
// the global clock. Each modulator uses one of the two, see ModulatorModel::TimeBase.
class ModulatorManager
{
public:
    enum class State : uint8_t
    {
        Started, // before the first update pass after the start
        Running,
        Releasing, // envelopes play their release; modulators without a release continue
        Stopped
    };

    ModulatorManager(uint32_t sampleRate, const ModulatorManager *globalManager)
        : mRate(sampleRate), mGlobalManager(globalManager)
    {
    }

    // Starts all modulators. With `deliversValues`, also sends their first values to the properties that they change.
    ZIRK_RESULT start(ClockTime clock, bool deliversValues);
    // Moves the start to `clock`, for a sound that begins later. Until then, modulators keep their first values.
    void postpone(ClockTime clock);
    ZIRK_RESULT triggerRelease(ClockTime clock); // starts the release of envelopes; all other modulators continue
    ZIRK_RESULT stop(ClockTime clock);           // stops all modulators at `clock`; envelopes play their release
    // Cancels a stop that is scheduled for after `clock`; returns false if there is none.
    bool cancelStop(ClockTime clock);
    // Called once in each update pass with the present time; first for the global clock.
    void advance(ClockTime clock);

    bool allModulatorsFinished() const;
    bool anyModulatorHasRelease() const;
    State state() const { return mState; }

    // Times in seconds, measured with the owner's clock or the global one. Elapsed times are doubles, because a float
    // would be too coarse after some hours.
    float deltaTime(bool onGlobalClock) const; // time between the last two update passes
    double elapsedTime(bool onGlobalClock) const;
    double stopTimeElapsed(bool onGlobalClock) const; // time from the start to the stop
    // A release or stop may be scheduled ahead. Returns whether its time has come.
    bool isStopReached() const { return mState >= State::Releasing && mStop <= mLatestUpdate; }
    // The same, but only for `stop`, not for `triggerRelease`.
    bool hasStopped() const { return mState == State::Stopped && isStopReached(); }

    IntrusiveList<ModulatorInstance> mModulators;

private:
    void setStopClock(ClockTime clock);
    ClockTime toGlobal(ClockTime clock) const;
    double secondsBetween(ClockTime from, ClockTime to) const { return to > from ? double(to - from) / mRate : 0; }

    const uint32_t mRate;
    const ModulatorManager *const mGlobalManager;
    State mState = State::Stopped;
    // Times on the owner's clock.
    ClockTime mStart = 0, mStop = 0;
    // Readings of the owner's clock in the last two update passes.
    ClockTime mPreviousUpdate = 0, mLatestUpdate = 0;
    // mStart and mStop, converted to the global clock.
    ClockTime mGlobalStart = 0, mGlobalStop = 0;
};

// What each modulator gets at its creation.
struct ModulatorContext
{
    PlaybackCore &core;
    InstanceFactory &factory;
    ModulatorManager &manager;
    PlayingEvent *event; // null for objects that belong to no event
    PlaybackProperty &property;
};

class ModulatorInstance : public PropertyModulator, public PlaybackPropertyOwner, public ListNode<ModulatorInstance>
{
public:
    ModulatorInstance(const ModulatorContext &context, const ModulatorModel &model) : mContext(context), mModel(model)
    {
    }

    ZIRK_RESULT init();
    virtual ZIRK_RESULT start() = 0;
    virtual ZIRK_RESULT stop() { return ZIRK_OK; }
    virtual void cancelStop() {}
    virtual bool hasRelease() const { return false; }
    virtual bool isFinished() const { return true; }

    PlaybackProperty &modulatedProperty() const { return mContext.property; }
    const ModulatorModel &modulatorModel() const override { return mModel; }
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup) override;
    ZIRK_RESULT update(ModulationAccumulator &accumulator) override;

    const PropertyOwner *model() const override { return &mModel; }
    InstanceFactory &instanceFactory() override { return mContext.factory; }
    ModulatorManager &modulatorManager() override { return mContext.manager; }

protected:
    // Calculates mValue for the present time.
    virtual ZIRK_RESULT basicUpdate() = 0;
    // Reads the modulator's own properties, such as its rate: calls onPropertyChangedFloat for each.
    virtual ZIRK_RESULT createProperties() = 0;
    ZIRK_RESULT applyAmount();
    // Converts a value of the property to the slider scale of its mapping. Without a mapping, returns `value`.
    float toSliderScale(float value) const;
    ZIRK_RESULT setValue(float value);

    // TimeBase::Parent means the mixer's clock, which is the global clock here.
    bool usesGlobalClock() const { return mModel.mTimeBase == ModulatorModel::TimeBase::Parent; }
    float deltaTime() const { return mContext.manager.deltaTime(usesGlobalClock()); }
    double elapsedTime() const { return mContext.manager.elapsedTime(usesGlobalClock()); }

    const ModulatorContext mContext;
    const ModulatorModel &mModel;
    const ModelReference mModelReference{&mModel};
    float mValue = 0;
};

// Creates a modulator of the class for the model's kind. Null if the kind is unknown.
Owned<ModulatorInstance> makeModulator(const ModulatorContext &context, const ModulatorModel &model);
