// Objects that play have properties: values such as volume and pitch, which curves, modulators and snapshots can
// change. A property's value passes through these steps before its owner, for example a bus, gets it:
//
//     authored value -> curves -> modulators -> snapshots -> onPropertyChangedFloat
//
// An owner has a PlaybackProperty only for properties that have curves, modulators or snapshots. For all others, the
// owner gets the authored value.
#pragma once
#include "container/array.h"
#include "container/intrusivelist.h"
#include "model/propertyowner.h"
#include "playback/clock.h"
#include "runtime/memory.h"

#include <cfloat>
#include <initializer_list>

class AutomationDistributor;
class HotSwapLookup;
class InstanceFactory;
class MappingModel;
class ModulationAccumulator;
class ModulatorManager;
class ModulatorModel;
class PlaybackCore;
class PlaybackProperty;
class SnapshotManager;
class TransitionRegion;

// Tags of lists.
struct InDistributor; // the properties that one AutomationDistributor updates when the input of their curves changes
struct InModulatedProperties; // PlaybackCore::mModulatedProperties
struct InProperty;            // the modulators of a property
struct InSnapshots;           // the properties that a SnapshotManager knows

// A position of the playhead, as the input of curves.
struct TimelinePoint
{
    const TransitionRegion *region = nullptr; // the region whose transition timeline plays now, or null
    Ticks transitionPosition = 0;             // position on the transition timeline
    Ticks destination = 0;                    // where the playhead arrives on the event's timeline after the transition
    Ticks position = 0; // position on the event's timeline; during a transition: where the transition began

    bool operator==(const TimelinePoint &) const = default;
};

// The base class of all objects with properties: buses, effects, instruments, parameters, modulators, and others.
class PlaybackPropertyOwner
{
public:
    PlaybackPropertyOwner() = default;
    virtual ~PlaybackPropertyOwner() = default;
    PlaybackPropertyOwner(const PlaybackPropertyOwner &) = delete;

    virtual const PropertyOwner *model() const = 0;
    // Whether the owner plays. The modulators of an active owner are updated in each pass, those of an inactive owner
    // only when their input changes.
    virtual bool isActive() const = 0;
    // For buses of the mixer and their effects: whether the clock of the bus is stopped, see BusInstance.
    virtual bool isClockStopped() const { return false; }
    // Gets the new value of a property. `index`: a PropertyIndex. `changeClock`: the clock at which the change must be
    // heard; 0: immediately.
    virtual ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime changeClock, float value) = 0;
    // The factory and modulators of the owner's event or instrument; those of the runtime if the owner belongs to no
    // event.
    virtual InstanceFactory &instanceFactory() = 0;
    virtual ModulatorManager &modulatorManager() = 0;

    // Whether the property only takes whole numbers.
    virtual bool isPropertyDiscrete(const PlaybackProperty &) const { return false; }
    // Returns the value to which a seek modulator jumps while the owner isn't active: normally `target`. A parameter
    // that is linked to a parameter of the parent event returns the value of that parameter. (While the owner is
    // active, a seek modulator moves to `target` with a limited speed.)
    virtual float valueWhileInactive(float target) const { return target; }
    // The property's value before curves, modulators and snapshots: the authored one or, for a parameter, the one that
    // was set last.
    virtual float defaultValue(uint32_t index) const;
    // Returns the position on the timeline for which curves are evaluated; null: the present position. An instrument
    // that is scheduled ahead returns the position of its start.
    virtual const TimelinePoint *automationContext() const { return nullptr; }
    // Whether snapshots can change the owner's properties.
    virtual bool isSnapshotTarget() const { return false; }
    ZIRK_RESULT addProperty(Owned<PlaybackProperty> property);

    // Returns null for a property without curves, modulators and snapshots.
    PlaybackProperty *findProperty(uint32_t index) const;
    // Calculates a property again and gives the value to the owner. Called when the owner starts, and when the owner's
    // model has changed.
    ZIRK_RESULT resetProperty(uint32_t index);
    // Calls resetProperty for each of the properties, also after a failure. Returns the first failure.
    ZIRK_RESULT resetProperties(std::initializer_list<uint32_t> indices);
    // Like resetProperty, but calls onPropertyChangedFloat even if the value hasn't changed.
    ZIRK_RESULT reapplyProperty(uint32_t index);
    // Called by the destructors of derived classes, because the destructor of a property can call model(), which the
    // derived class implements.
    void releaseProperties() { mProperties.clear(); }

    LocalArray<Owned<PlaybackProperty>, 2> mProperties;
};

// The interface of a modulator for the property that it changes.
class PropertyModulator : public ListNode<PropertyModulator, InProperty>
{
public:
    virtual ~PropertyModulator() = default;
    virtual const ModulatorModel &modulatorModel() const = 0;
    // Only for seek modulators: lets the property jump to its next value, instead of moving there with a limited speed.
    virtual void reset() {}
    // Called when the property's value begins to change, before the first update.
    virtual void prepare() {}
    // Calculates the modulator's present value and adds it to `accumulator`.
    virtual ZIRK_RESULT update(ModulationAccumulator &accumulator) = 0;
    // Adds the value that the last update has calculated.
    virtual void addValue(ModulationAccumulator &accumulator) const = 0;
    virtual bool followsSideChain() const { return false; } // whether the value depends on the level of a sidechain
    // Whether the modulator must be updated in the next pass, too. The argument is the property's value before this
    // modulator.
    virtual bool isStillActive(float) { return true; }
    // Adapts the modulator to its model after a live update.
    virtual ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup) = 0;
};

// Adds up the values of a property's modulators.
class ModulationAccumulator
{
public:
    // `value`: the property's value without modulators.
    ModulationAccumulator(const PropertyModel &model, const MappingModel *mapping, float value);
    // Adds the value of a modulator to the property's value. Exception: if curves multiply the property's value, an
    // envelope also multiplies the property's value.
    void add(bool isEnvelope, float value);
    float result() const;
    void replaceSum(float value); // for seek modulators: `value` replaces the result of all modulators so far

private:
    const PropertyModel &mModel;
    const MappingModel *const mMapping;
    float mSum;       // the property's value and all modulators that are added to it
    float mScale = 1; // the product of the envelopes that are multiplied
};

// The snapshots of one priority, while they are applied to a property: of these snapshots, only the average is applied.
struct SnapshotGroup
{
    uint32_t priority = UINT32_MAX; // UINT32_MAX: no snapshot was added
    bool scalesVolumes = false;     // the setting of the first snapshot; see SnapshotModel::mScalesVolumes
    float sum = 0;                  // sum of the values, each multiplied with its intensity
    float weight = 0;               // sum of the intensities
    float intensity = 0;            // the largest intensity, percent
};

// A property of an object that plays. Calculates the property's value, and gives it to the object, its owner.
class PlaybackProperty : public ListNode<PlaybackProperty, InDistributor>,
                         public ListNode<PlaybackProperty, InSnapshots>,
                         public ListNode<PlaybackProperty, InModulatedProperties>
{
public:
    PlaybackProperty(PlaybackCore &core, PlaybackPropertyOwner &owner, const PropertyModel &model,
                     bool hasAuthoredValue, const MappingModel *mapping);
    ~PlaybackProperty();

    PlaybackPropertyOwner &owner() const { return mOwner; }
    const PropertyModel &propertyModel() const { return *mModel; }
    const MappingModel *mapping() const { return mMapping; }
    float value() const { return mValue; } // the last value that the owner has got
    bool isDiscrete() const { return mHasAuthoredValue && mOwner.isPropertyDiscrete(*this); }
    bool hasModulators() const { return !mModulators.isEmpty(); }
    // Whether curves, modulators or snapshots change the authored value now.
    bool isModified() const { return hasActiveInputs() || (mIsKnownToSnapshots && mValue != mValueWithoutSnapshots); }
    // Whether modulators update the property in each pass.
    bool isBeingModulated() const { return IntrusiveList<PlaybackProperty, InModulatedProperties>::isLinked(this); }

    // Called by the factory after a live update.
    void setModel(const PropertyModel &model, const MappingModel *mapping);
    IntrusiveList<PropertyModulator, InProperty> &modulators() { return mModulators; }

    ZIRK_RESULT addModulator(Owned<PropertyModulator> modulator);
    // The distributor knows the property's curves, and calls updateAutomation() when their input changes. Null: the
    // property has no curves.
    void setAutomationDistributor(AutomationDistributor *distributor);
    // Calculates the value of the curves again and, if it has changed, all later steps.
    ZIRK_RESULT updateAutomation(ClockTime changeClock);
    // Calculates the value with all curves, but without modulators. `position`: the position on the timeline for which
    // the curves are evaluated; null: the present position.
    ZIRK_RESULT automationAt(const TimelinePoint *position, float *value) const;
    // Called in each update pass while modulators change the property. `stillActive` becomes false when modulators no
    // longer change it.
    ZIRK_RESULT applyModulators(ClockTime changeClock, bool *stillActive);
    // Lets modulators update the property from the next pass on.
    ZIRK_RESULT scheduleModulationUpdate();
    ZIRK_RESULT refresh(); // calculates all steps immediately
    // Gives the owner the value without modulators. The next update of the modulators changes it again.
    ZIRK_RESULT deliverUnmodulated();
    // Returns the present value without the modulators that follow a sidechain, and without snapshots.
    float valueWithoutSideChains() const;
    // Makes the property give its next value to the owner even if the value hasn't changed.
    void markUndelivered() { mIsDelivered = false; }
    // Calls `reset` for all modulators of this kind, a ModulatorModel::Kind. Returns whether the property has any.
    bool resetModulatorsOfKind(uint32_t kind);

private:
    friend class SnapshotManager;

    // Each of these functions gets the result of one step and continues with the next step: setAutomationValue gets the
    // value with curves, setModulatedValue the value with curves and modulators, and setValue the final value.
    ZIRK_RESULT setAutomationValue(float value, ClockTime changeClock);
    ZIRK_RESULT setModulatedValue(float value, ClockTime changeClock);
    ZIRK_RESULT setValue(float value, ClockTime changeClock);
    bool hasActiveInputs() const; // whether modulators or curves change the property now
    bool isAlreadyDelivered(float value, float deliveredValue, ClockTime changeClock) const;

    PlaybackCore &mCore;
    PlaybackPropertyOwner &mOwner;
    const PropertyModel *mModel;
    SharedPtr<const MappingModel> mMapping;
    IntrusiveList<PropertyModulator, InProperty> mModulators; // in the order of the model; the property owns them
    AutomationDistributor *mDistributor = nullptr;            // see setAutomationDistributor()
    float mValue = 0;                                         // the final value
    float mAutomationValue = 0; // the value with curves, but without modulators and snapshots
    // False if the model has no authored value for the property, for example because a plugin is missing. The owner
    // then gets no value.
    const bool mHasAuthoredValue;
    bool mIsDelivered = false; // whether the owner has got mValue

public: // used by SnapshotManager
    float mValueWithoutSnapshots = 0;
    float mSnapshotValue; // the value with the snapshots that were applied so far
    SnapshotGroup mSnapshotGroup;
    bool mIsKnownToSnapshots = false; // true if snapshots can change the property
};

// Converts decibels to a linear factor: 0 for -80 dB and below. Levels above +10 dB are limited to +10 dB.
float decibelsToLevel(float decibels);
// Adds two levels in decibels. If one of them is silent (-80 dB or below), so is the sum.
float addDecibels(float sum, float decibels);
// Multiplies two linear levels. Hosts can set any level, so the product is limited to the range of a float.
inline float multiplyLevels(float a, float b)
{
    return float(std::clamp(double(a) * double(b), -double(FLT_MAX), double(FLT_MAX)));
}
// Converts semitones to a factor. Limited to four octaves down or up.
float semitonesToPitch(float semitones);
