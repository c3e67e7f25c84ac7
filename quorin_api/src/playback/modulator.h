// A modulator, such as an envelope or an LFO, changes a property of an object while the object plays. ModulatorInstance
// is the base class; each kind of modulator has a file of its own. A ModulatorManager starts and stops all modulators
// of an event or instrument, and measures the time for them.
#pragma once
#include "model/modulator.h"
#include "playback/property.h"

class ModulatorInstance;
class PlayingEvent;

// Each event and each instrument (the owner) has a manager for its modulators. The manager measures time with the
// owner's clock, which runs faster at a higher pitch. The runtime has one more manager, the global one, for objects
// that belong to no event, such as the buses of the mixer. The global manager uses the global clock.
// ModulatorModel::TimeBase says which of the two clocks a modulator uses.
class ModulatorManager
{
public:
    // What the manager was last told to do. A release or stop can be scheduled ahead; isStopReached() says whether the
    // time for it has come.
    enum class State : uint8_t
    {
        Started, // before the first update pass after the start
        Running,
        Releasing, // after triggerRelease()
        Stopped    // before start() and after stop(); envelopes may still play their release
    };

    // `globalManager`: null for the global manager itself.
    ModulatorManager(uint32_t sampleRate, const ModulatorManager *globalManager)
        : mRate(sampleRate), mGlobalManager(globalManager)
    {
    }

    // Starts all modulators. With `appliesFirstValues`, also sends their first values to the properties that they
    // change.
    ZIRK_RESULT start(ClockTime clock, bool appliesFirstValues);
    // Moves the start to `clock`, for a sound that begins later. Until then, modulators keep their first values.
    void postponeStart(ClockTime clock);
    // At `clock`, envelopes that have a release time begin their release. All other modulators continue.
    ZIRK_RESULT triggerRelease(ClockTime clock);
    // At `clock`, all envelopes begin their release, and LFOs keep their last value. A release that is already planned
    // keeps its time.
    ZIRK_RESULT stop(ClockTime clock);
    // Cancels a stop that is scheduled for a time after `clock`. Returns false if no such stop is scheduled.
    bool cancelStop(ClockTime clock);
    // Called once in each update pass with the present time of the owner's clock. Must be called for the global manager
    // first, because all other managers convert their times to the global clock.
    void advance(ClockTime clock);

    bool allModulatorsFinished() const;
    bool anyModulatorHasRelease() const;
    State state() const { return mState; }

    // Times in seconds, measured with the owner's clock or the global one. Times since the start are doubles, because a
    // float would be too coarse after some hours.
    float deltaTime(bool onGlobalClock) const;        // time between the last two update passes
    double elapsedTime(bool onGlobalClock) const;     // time from the start to the last update pass
    double stopTimeElapsed(bool onGlobalClock) const; // time from the start to the release or stop
    // Whether the time of the release or stop has come.
    bool isStopReached() const { return mState >= State::Releasing && mStop <= mLatestClock; }
    // Whether the time of a `stop` has come. Stays false after `triggerRelease`.
    bool hasStopped() const { return mState == State::Stopped && isStopReached(); }

    IntrusiveList<ModulatorInstance> mModulators;

private:
    void setStopClock(ClockTime clock);             // sets mStop and mGlobalStop
    ClockTime toGlobalClock(ClockTime clock) const; // converts a time of the owner's clock to the global clock
    double secondsBetween(ClockTime from, ClockTime to) const { return to > from ? double(to - from) / mRate : 0; }

    const uint32_t mRate; // sample rate of the mixer, Hz
    const ModulatorManager *const mGlobalManager;
    State mState = State::Stopped;
    // Start of the modulators, and their release or stop, on the owner's clock. mStop is valid from State::Releasing
    // on.
    ClockTime mStart = 0, mStop = 0;
    // Readings of the owner's clock in the last two update passes.
    ClockTime mPreviousClock = 0, mLatestClock = 0;
    // mStart and mStop, converted to the global clock.
    ClockTime mGlobalStart = 0, mGlobalStop = 0;
};

// What each modulator gets at its creation.
struct ModulatorContext
{
    PlaybackCore &core;
    InstanceFactory &factory;
    ModulatorManager &manager;
    PlayingEvent *event;        // null for objects that belong to no event
    PlaybackProperty &property; // the property that the modulator changes
};

// The base class of all modulators. A modulator has properties of its own, such as the rate of an LFO, which curves and
// other modulators can change.
class ModulatorInstance : public PropertyModulator, public PlaybackPropertyOwner, public ListNode<ModulatorInstance>
{
public:
    ModulatorInstance(const ModulatorContext &context, const ModulatorModel &model) : mContext(context), mModel(model)
    {
    }

    // Adds the modulator to its manager, and starts it if the manager has already started.
    ZIRK_RESULT init();
    // The manager calls these functions. It calls stop() as soon as a stop is scheduled. The time of the stop has come
    // when the manager's isStopReached() returns true.
    virtual ZIRK_RESULT start() = 0;
    virtual ZIRK_RESULT stop() { return ZIRK_OK; }
    virtual void cancelStop() {}
    virtual bool hasRelease() const { return false; } // whether triggerRelease() stops the modulator
    // Whether the owner can end now. Only envelopes return false: the owner waits until their release is over.
    virtual bool isFinished() const { return true; }

    PlaybackProperty &modulatedProperty() const { return mContext.property; }
    const ModulatorModel &modulatorModel() const override { return mModel; }
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup) override;
    ZIRK_RESULT update(ModulationAccumulator &accumulator) override;
    void addValue(ModulationAccumulator &accumulator) const override;

    const PropertyOwner *model() const override { return &mModel; }
    InstanceFactory &instanceFactory() override { return mContext.factory; }
    ModulatorManager &modulatorManager() override { return mContext.manager; }

protected:
    // Called by update(): calculates mValue for the present time.
    virtual ZIRK_RESULT basicUpdate() = 0;
    // Calls onPropertyChangedFloat with the first value of each of the modulator's own properties, such as its rate.
    virtual ZIRK_RESULT createProperties() = 0;
    // Calls onPropertyChangedFloat with the modulator's amount, which says how strongly the modulator changes the
    // property.
    ZIRK_RESULT resetAmount();
    // Converts a value of the property to the slider scale of its mapping. Without a mapping, returns `value`.
    float toSliderScale(float value) const;
    // Sets mValue. If it has changed, the next update pass calculates the modulated property again.
    ZIRK_RESULT setValue(float value);

    // TimeBase::MixerClock means the mixer's clock, which is the global clock here.
    bool usesGlobalClock() const { return mModel.mTimeBase == ModulatorModel::TimeBase::MixerClock; }
    float deltaTime() const { return mContext.manager.deltaTime(usesGlobalClock()); }
    double elapsedTime() const { return mContext.manager.elapsedTime(usesGlobalClock()); }

    const ModulatorContext mContext;
    const ModulatorModel &mModel;
    const ModelReference mModelReference{&mModel}; // keeps mModel in memory if its bank is unloaded
    // What the modulator adds to the property, see ModulationAccumulator::add. For a seek modulator: the value of the
    // property itself.
    float mValue = 0;
};

// Creates a modulator of the class for the model's kind. Returns null when there is no memory.
Owned<ModulatorInstance> makeModulator(const ModulatorContext &context, const ModulatorModel &model);
