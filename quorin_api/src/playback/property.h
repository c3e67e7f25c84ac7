// Everything that plays has properties: numbered values, such as volume and pitch, that many things may move.
//
//     authored value -> curves -> modulators -> snapshots -> onPropertyChangedFloat
//
// An owner has a PlaybackProperty only for those properties that curves, modulators or snapshots can change. All others
// keep their authored value, which `resetProperty` delivers.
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

// Tags of IntrusiveList: they say which of its lists an element is in.
struct InDistributor;
struct InModulatedProperties;
struct InProperty;
struct InSnapshots;

// A position on a timeline, with all that curves need to know of it.
struct TimelinePoint
{
    const TransitionRegion *region = nullptr; // the region whose transition plays, or null
    Ticks transitionPosition = 0;
    Ticks destination = 0; // position on the timeline itself where the transition will end
    Ticks position = 0;    // on the timeline itself

    bool operator==(const TimelinePoint &) const = default;
};

class PlaybackPropertyOwner
{
public:
    PlaybackPropertyOwner() = default;
    virtual ~PlaybackPropertyOwner() = default;
    PlaybackPropertyOwner(const PlaybackPropertyOwner &) = delete;

    virtual const PropertyOwner *model() const = 0;
    // While this is true, the owner's modulators advance with each pass. Else they are evaluated once.
    virtual bool isActive() const = 0;
    // Receives a value, in the units of the model. `time`: the clock at which the change is to be heard; 0: at once.
    virtual ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime time, float value) = 0;
    // Those of the owner's event or instrument, or of the runtime.
    virtual InstanceFactory &instanceFactory() = 0;
    virtual ModulatorManager &modulatorManager() = 0;

    virtual bool isPropertyDiscrete(const PlaybackProperty &) const { return false; }
    // Where a value with a limited speed begins. A linked value begins at that of its parent, which may still be
    // moving.
    virtual float seekOrigin(float target) const { return target; }
    virtual float defaultValue(uint32_t index) const;
    // The position for which curves of the timeline are read; null: where the timeline is now.
    virtual const TimelinePoint *automationContext() const { return nullptr; }
    virtual bool isSnapshotTarget() const { return false; }
    virtual ZIRK_RESULT addProperty(Owned<PlaybackProperty> property);

    PlaybackProperty *findProperty(uint32_t index) const;
    // Delivers the present value to the owner: when that starts, and when the model has changed.
    ZIRK_RESULT resetProperty(uint32_t index);
    ZIRK_RESULT resetProperties(std::initializer_list<uint32_t> indices); // the first failure is the result
    ZIRK_RESULT reapplyProperty(uint32_t index);                          // also if the owner has the value already
    // For destructors of owners, as properties need the owner's model to the end.
    void releaseProperties() { mProperties.clear(); }

    LocalArray<Owned<PlaybackProperty>, 2> mProperties;
};

// What a property needs of each of its modulators.
class PropertyModulator : public ListNode<PropertyModulator, InProperty>
{
public:
    virtual ~PropertyModulator() = default;
    virtual const ModulatorModel &modulatorModel() const = 0;
    // The property was set directly: the next value is taken at once, not at a limited speed.
    virtual void reset() {}
    // The property was at rest, and will be updated in each pass from now on.
    virtual void prepare() {}
    // Advances the modulator, and adds its value.
    virtual ZIRK_RESULT update(ModulationAccumulator &accumulator) = 0;
    virtual bool isStillActive(float) { return true; }
    virtual ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup) = 0;
};

// The sum of all modulators of one property.
class ModulationAccumulator
{
public:
    ModulationAccumulator(const PropertyModel &model, const MappingModel *mapping, float value);
    // Adds the value of a modulator. But an envelope multiplies the property if curves multiply it, too.
    void add(bool isEnvelope, float value);
    float result() const;
    void restart(float value); // discards what was added before

private:
    const PropertyModel &mModel;
    const MappingModel *const mMapping;
    float mSum;
    float mScale = 1;
};

// Snapshots of one priority, which are averaged. Used while a property collects its snapshots.
struct SnapshotGroup
{
    uint32_t priority = 0;
    bool scales = false;
    float sum = 0;
    float weight = 0;    // 0: no group is open
    float intensity = 0; // the largest in the group, percent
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
    float value() const { return mValue; } // as the owner has received it
    bool isDiscrete() const { return mIsInModel && mOwner.isPropertyDiscrete(*this); }
    bool hasModulators() const { return !mModulators.isEmpty(); }
    // Whether anything moves the property away from the author's value.
    bool isModified() const { return hasActiveInputs() || (mIsAddedForSnapshots && mValue != mUnsnapshottedValue); }
    bool isBeingModulated() const { return IntrusiveList<PlaybackProperty, InModulatedProperties>::isLinked(this); }

    // Called by the factory after a live update.
    void setModel(const PropertyModel &model, const MappingModel *mapping);
    IntrusiveList<PropertyModulator, InProperty> &modulators() { return mModulators; }

    ZIRK_RESULT addModulator(Owned<PropertyModulator> modulator);
    void setAutomationDistributor(AutomationDistributor *distributor);
    ZIRK_RESULT updateAutomation(ClockTime time);
    // The value that the curves have at a position of the timeline. Null: at the timeline's present position.
    ZIRK_RESULT automationAt(const TimelinePoint *place, float *value) const;
    // Called once in each pass while modulators move the property. `stillActive`: whether they are still moving it.
    ZIRK_RESULT applyModulators(ClockTime time, bool *stillActive);
    ZIRK_RESULT scheduleModulationUpdate();
    ZIRK_RESULT refresh();            // all steps, at once
    ZIRK_RESULT deliverUnmodulated(); // without modulators, until they are updated again
    void markUndelivered() { mIsDelivered = false; }
    // Returns true if the property has a modulator of that kind.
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
    SharedPtr<const MappingModel> mMapping;
    IntrusiveList<PropertyModulator, InProperty> mModulators; // in the order of the model; owned
    AutomationDistributor *mDistributor = nullptr;
    float mValue = 0;
    float mAutomationValue = 0;
    const bool mIsInModel; // false: the model doesn't know the property, so nothing is delivered
    bool mIsDelivered = false;

public: // for the snapshot manager
    float mUnsnapshottedValue = 0;
    float mSnapshotValue;
    SnapshotGroup mSnapshotGroup;
    bool mIsAddedForSnapshots = false;
};

// Levels of -80 dB and below are silent. Levels above +10 dB are limited to +10 dB.
float decibelsToLevel(float decibels);
// Adds levels. If one is silent, at -80 dB or below, so is the sum.
float addDecibels(float sum, float decibels);
// The product is clamped, because hosts may set levels whose product is too large for a float.
inline float multiplyLevels(float a, float b)
{
    return float(std::clamp(double(a) * double(b), -double(FLT_MAX), double(FLT_MAX)));
}
// Limited to four octaves down or up.
float semitonesToPitch(float semitones);
