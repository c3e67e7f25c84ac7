// Everything that plays has properties: numbered values, such as volume and pitch, that many things may move.
//
//     authored value -> curves -> modulators -> snapshots -> onPropertyChangedFloat
//
// An owner has a PlaybackProperty for each one that its model lets something move. All others keep their authored
// value, which `resetProperty` delivers.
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

// Which of its lists an element is in.
struct InDistributor;
struct InModulatedProperties;
struct InProperty;
struct InSnapshots;

// A moment on a timeline, as curves want to know it.
struct TimelinePoint
{
    const TransitionRegion *region = nullptr; // whose transition plays, or null
    Ticks transitionPosition = 0;
    Ticks destination = 0; // on the timeline proper, where the transition will have ended
    Ticks position = 0;    // on the timeline proper

    bool operator==(const TimelinePoint &) const = default;
};

class PlaybackPropertyOwner
{
public:
    PlaybackPropertyOwner() = default;
    virtual ~PlaybackPropertyOwner() = default;
    PlaybackPropertyOwner(const PlaybackPropertyOwner &) = delete;

    virtual const PropertyOwner *model() const = 0;
    // While it runs, its modulators advance with each pass. Else they are asked once.
    virtual bool isActive() const = 0;
    // Takes a value, in the units of the model. `time` is the clock at which it is to be heard, 0 at once.
    virtual ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime time, float value) = 0;
    // Those that belong to its event, or to the runtime.
    virtual InstanceFactory &instanceFactory() = 0;
    virtual ModulatorManager &modulatorManager() = 0;

    virtual bool isPropertyDiscrete(const PlaybackProperty &) const { return false; }
    // Where a value that will move slowly begins. One that follows another, which may be on its way, begins beside it.
    virtual float seekOrigin(float target) const { return target; }
    virtual float defaultValue(uint32_t index) const;
    // The moment for which timeline curves are read; null: where the timeline is now.
    virtual const TimelinePoint *automationContext() const { return nullptr; }
    virtual bool isSnapshotTarget() const { return false; }
    virtual ZIRK_RESULT addProperty(Owned<PlaybackProperty> property);

    PlaybackProperty *findProperty(uint32_t index) const;
    // Delivers what the property is now: at the start of things, and when the model has changed.
    ZIRK_RESULT resetProperty(uint32_t index);
    ZIRK_RESULT resetProperties(std::initializer_list<uint32_t> indices); // the first failure is the result
    ZIRK_RESULT reapplyProperty(uint32_t index);                          // even when the owner has it already
    // Before the owner's own members go: properties ask it for its model to the end.
    void releaseProperties() { mProperties.clear(); }

    LocalArray<Owned<PlaybackProperty>, 2> mProperties;
};

// What a property asks of each of its modulators.
class PropertyModulator : public ListNode<PropertyModulator, InProperty>
{
public:
    virtual ~PropertyModulator() = default;
    virtual const ModulatorModel &modulatorModel() const = 0;
    // Starts anew from the present value: somebody has set it by hand.
    virtual void reset() {}
    // The property was at rest, and will be asked again from now on.
    virtual void prepare() {}
    // Advances, and adds what it has to say.
    virtual ZIRK_RESULT update(ModulationAccumulator &accumulator) = 0;
    virtual bool isStillActive(float) { return true; }
    virtual ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup) = 0;
};

// What the modulators of one property add up to.
class ModulationAccumulator
{
public:
    ModulationAccumulator(const PropertyModel &model, const MappingModel *mapping, float value);
    // An envelope scales the property where curves scale it, too.
    void add(bool isEnvelope, float value);
    float result() const;
    void restart(float value); // from here on only this and what comes after it counts

private:
    const PropertyModel &mModel;
    const MappingModel *const mMapping;
    float mSum;
    float mScale = 1;
};

// Snapshots of one priority that are averaged, while they are gathered for a property.
struct SnapshotGroup
{
    uint32_t priority = 0;
    bool scales = false;
    float sum = 0;
    float weight = 0;    // 0: nothing is open
    float intensity = 0; // the largest of them, percent
};

class PlaybackProperty : public ListNode<PlaybackProperty, InDistributor>,
                         public ListNode<PlaybackProperty, InSnapshots>,
                         public ListNode<PlaybackProperty, InModulatedProperties>
{
public:
    PlaybackProperty(PlaybackCore &core, PlaybackPropertyOwner &owner, const PropertyModel &model, bool exists,
                     const MappingModel *mapping);
    ~PlaybackProperty();

    PlaybackPropertyOwner &owner() const { return mOwner; }
    const PropertyModel &propertyModel() const { return *mModel; }
    const MappingModel *mapping() const { return mMapping; }
    float value() const { return mValue; } // as the owner has it
    bool isDiscrete() const { return mExists && mOwner.isPropertyDiscrete(*this); }
    bool hasModulators() const { return !mModulators.isEmpty(); }
    // Does anything but the author's value count now?
    bool isMoved() const { return hasActiveInputs() || (mIsAddedForSnapshots && mValue != mUnsnapshottedValue); }
    bool isBeingModulated() const { return IntrusiveList<PlaybackProperty, InModulatedProperties>::isLinked(this); }

    // For the factory, when a live update has changed them.
    void setModel(const PropertyModel &model, const MappingModel *mapping);
    IntrusiveList<PropertyModulator, InProperty> &modulators() { return mModulators; }

    ZIRK_RESULT addModulator(Owned<PropertyModulator> modulator);
    void setAutomationDistributor(AutomationDistributor *distributor);
    ZIRK_RESULT updateAutomation(ClockTime time);
    // What its curves say at some place of the timeline, or without one where it is now.
    ZIRK_RESULT automationAt(const TimelinePoint *place, float *value) const;
    // Once for each pass while modulators move it; `stillActive` says whether they will.
    ZIRK_RESULT applyModulators(ClockTime time, bool *stillActive);
    ZIRK_RESULT scheduleModulationUpdate();
    ZIRK_RESULT refresh();            // all steps, at once
    ZIRK_RESULT deliverUnmodulated(); // until its modulators are asked again
    void forgetDelivery() { mIsDelivered = false; }
    // True when the property has one of that kind.
    bool resetModulatorsOfKind(uint32_t kind);

private:
    friend class SnapshotManager;

    ZIRK_RESULT setAutomationValue(float value, ClockTime time);
    ZIRK_RESULT setModulatedValue(float value, ClockTime time);
    ZIRK_RESULT setValue(float value, ClockTime time);
    bool hasActiveInputs() const;
    bool isKnown(float value, float known, ClockTime time) const;

    PlaybackCore &mCore;
    PlaybackPropertyOwner &mOwner;
    const PropertyModel *mModel;
    Held<const MappingModel> mMapping;
    IntrusiveList<PropertyModulator, InProperty> mModulators; // in the order of the model; owned
    AutomationDistributor *mDistributor = nullptr;
    float mValue = 0;
    float mAutomationValue = 0;
    const bool mExists; // else its model doesn't know it, and nothing is delivered
    bool mIsDelivered = false;

public: // for the snapshot manager
    float mUnsnapshottedValue = 0;
    float mSnapshotValue;
    SnapshotGroup mSnapshotGroup;
    bool mIsAddedForSnapshots = false;
};

// -80 dB and below are silence, +10 dB is the most.
float decibelsToLevel(float decibels);
// Of sums: what is silent, at -80 dB or below, silences all the others.
float addDecibels(float sum, float decibels);
// Hosts may set levels whose product no float holds.
inline float multiplyLevels(float a, float b)
{
    return float(std::clamp(double(a) * double(b), -double(FLT_MAX), double(FLT_MAX)));
}
// Four octaves down or up are the most.
float semitonesToPitch(float semitones);
