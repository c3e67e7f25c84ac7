// Modulators while they play, and the clock that drives those of one owner. There is one class for each kind, in files
// of their own.
#pragma once
#include "model/modulator.h"
#include "playback/property.h"

class ModulatorInstance;
class PlayingEvent;

// Each event and each instrument has a manager for its modulators. The runtime has one for objects that belong to no
// event. The clock of that manager is the global clock. Modulators may use the global clock, so that the pitch of an
// event or instrument doesn't change their speed.
class ModulatorManager
{
public:
    enum class State : uint8_t
    {
        Started, // time has not moved yet
        Running,
        Releasing,
        Stopped
    };

    ModulatorManager(uint32_t sampleRate, const ModulatorManager *global) : mRate(sampleRate), mGlobal(global) {}

    // With `deliver`, the owner gets all values at once. Without, the owner has to ask for them.
    ZIRK_RESULT start(ClockTime time, bool deliver);
    // The sound begins only at `time`. Until then, modulators keep their first values.
    void postpone(ClockTime time);
    ZIRK_RESULT triggerRelease(ClockTime time); // modulators without a release continue
    ZIRK_RESULT stop(ClockTime time);
    bool cancelStop(ClockTime time); // cancels a stop that is planned after that clock; false if there is none
    // Called once in each pass, for the global clock first.
    void advance(ClockTime time);

    bool allModulatorsFinished() const;
    bool anyModulatorHasRelease() const;
    State state() const { return mState; }

    // In seconds, by the owner's clock or the global one. Double, as events may play for weeks.
    float deltaTime(bool global) const; // of the last pass
    double elapsedTime(bool global) const;
    double stopTimeElapsed(bool global) const; // from the start to the stop
    bool isStopReached() const { return mState >= State::Releasing && mStop <= mCurrent; }
    // Modulators without a release have stopped, too.
    bool hasStopped() const { return mState == State::Stopped && isStopReached(); }

    IntrusiveList<ModulatorInstance> mModulators;

private:
    void beginRelease(ClockTime time);
    ClockTime toGlobal(ClockTime time) const;
    double secondsBetween(ClockTime from, ClockTime to) const { return to > from ? double(to - from) / mRate : 0; }

    const uint32_t mRate;
    const ModulatorManager *const mGlobal;
    State mState = State::Stopped;
    ClockTime mStart = 0, mStop = 0;
    ClockTime mPrevious = 0, mCurrent = 0;
    ClockTime mGlobalStart = 0, mGlobalStop = 0;
};

// What modulators of all kinds need.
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
    // Updates everything that depends on time.
    virtual ZIRK_RESULT basicUpdate() = 0;
    // Delivers the properties that this kind of modulator has.
    virtual ZIRK_RESULT createProperties() = 0;
    ZIRK_RESULT deliverAmount();
    // Converts an amount from the units that the author saw to those of the property.
    float toUnmapped(float value) const;
    ZIRK_RESULT setValue(float value);

    bool usesGlobalClock() const { return mModel.mTimeBase == ModulatorModel::TimeBase::Parent; }
    float deltaTime() const { return mContext.manager.deltaTime(usesGlobalClock()); }
    double elapsedTime() const { return mContext.manager.elapsedTime(usesGlobalClock()); }

    const ModulatorContext mContext;
    const ModulatorModel &mModel;
    const ModelReference mModelReference{&mModel};
    float mValue = 0;
};

// Null for an unknown kind.
Owned<ModulatorInstance> makeModulator(const ModulatorContext &context, const ModulatorModel &model);
