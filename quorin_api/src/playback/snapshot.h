// A snapshot is an event that changes properties of the mixer while it plays, such as the volumes of buses. The
// SnapshotManager applies all active snapshots in the order of their priorities, the highest one last. For snapshots of
// the same priority, it can apply the average instead (SnapshotModel::mBlendMethod).
#pragma once
#include "container/map.h"
#include "model/snapshot.h"
#include "playback/playingevent.h"
#include "playback/property.h"

// The snapshot of one event instance.
class SnapshotInstance final : public PlaybackPropertyOwner, public ListNode<SnapshotInstance>
{
public:
    SnapshotInstance(SnapshotManager &manager, const SnapshotModel &model, PlayingEvent &event)
        : mManager(manager), mModel(model), mEvent(event)
    {
    }
    ~SnapshotInstance() override;

    // Sets whether the snapshot changes its target properties now.
    ZIRK_RESULT setActive(bool active);
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);
    ZIRK_RESULT setIntensity(float percent); // called by the event instrument that plays the snapshot in another event
    const SnapshotModel &snapshotModel() const { return mModel; }
    const PlayingEvent &event() const { return mEvent; }
    // Returns the product of the snapshot's own intensity and that of its event instrument, in percent.
    float effectiveIntensity() const { return mIntensityProperty * mInstrumentIntensity * 0.01f; }
    // Returns the entry's present value if curves or modulators change this value, otherwise the authored value.
    float entryValue(const SnapshotEntry &entry) const;

    const PropertyOwner *model() const override { return &mModel; }
    bool isActive() const override { return mIsActive; }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime changeClock, float value) override;
    InstanceFactory &instanceFactory() override { return mEvent.instanceFactory(); }
    ModulatorManager &modulatorManager() override { return mEvent.modulatorManager(); }

private:
    struct AutomatedValue // the present value of an entry that curves or modulators change
    {
        uint32_t index; // SnapshotEntry::index
        float value;
    };

    SnapshotManager &mManager;
    const SnapshotModel &mModel;
    const ModelReference mModelReference{&mModel}; // keeps mModel in memory if its bank is unloaded
    PlayingEvent &mEvent;
    DynamicArray<AutomatedValue> mAutomatedValues;
    float mInstrumentIntensity = 100; // percent; set by the event instrument that plays the snapshot
    float mIntensityProperty = 100;   // percent; the snapshot's own property, which curves and modulators can change
    bool mIsActive = false;
};

// The runtime has one SnapshotManager for all snapshots that play, and for the properties that snapshots can change.
class SnapshotManager
{
public:
    ZIRK_RESULT createSnapshotInstance(const SnapshotModel &model, PlayingEvent &event,
                                       Owned<SnapshotInstance> *instance);

    // Adds a property that snapshots can change.
    ZIRK_RESULT addProperty(PlaybackProperty &property);
    void removeProperty(PlaybackProperty &property);
    void markPropertyDirty(PlaybackProperty &property);          // the next update applies the snapshots to it again
    ZIRK_RESULT recalculateProperty(PlaybackProperty &property); // applies the snapshots immediately

    // Called by SnapshotInstance::setActive. The next update applies the snapshot, or no longer applies it.
    ZIRK_RESULT activate(SnapshotInstance &snapshot);
    void deactivate(SnapshotInstance &snapshot);
    // Calls markPropertyDirty for all properties that the snapshot changes.
    void markTargetsDirty(const SnapshotModel &model);
    void sortByPriority(); // called when a priority has changed; snapshots of the same priority keep their order

    // Called once in each update pass.
    ZIRK_RESULT update();

private:
    // Identifies a property that snapshots can change.
    struct Target
    {
        ZIRK_GUID owner; // ID of the owner's model
        uint32_t index;  // a PropertyIndex
        bool operator==(const Target &) const = default;
        friend uint32_t keyHash(const Target &target) { return ::keyHash(target.owner) ^ target.index; }
    };
    static Target getTarget(const PlaybackProperty &property);

    // The steps in which snapshots are applied to a property. `reset` sets mSnapshotValue to the value without
    // snapshots, blendIn applies one snapshot, and `finishBlending` gives the result to the property's owner.
    // applyGroup applies the average of snapshots with the same priority.
    static void reset(PlaybackProperty &property);
    static ZIRK_RESULT blendIn(PlaybackProperty &property, const SnapshotInstance &snapshot,
                               const SnapshotEntry &entry);
    static void applyGroup(PlaybackProperty &property);
    static ZIRK_RESULT finishBlending(PlaybackProperty &property);

    Map<Target, PlaybackProperty *> mTargets; // all properties that snapshots can change
    IntrusiveList<PlaybackProperty, InSnapshots> mDirtyProperties;
    IntrusiveList<SnapshotInstance> mNewSnapshots; // activated since the last update
    IntrusiveList<SnapshotInstance> mSnapshots;    // sorted by priority, then by the order of their starts
};
