// Snapshots: events that hold values for properties of the mixer and blend them in while they play. Snapshots of higher
// priority are applied last. Snapshots of the same priority may be averaged.
#pragma once
#include "container/map.h"
#include "model/snapshot.h"
#include "playback/playingevent.h"
#include "playback/property.h"

class SnapshotInstance final : public PlaybackPropertyOwner, public ListNode<SnapshotInstance>
{
public:
    SnapshotInstance(SnapshotManager &manager, const SnapshotModel &model, PlayingEvent &event)
        : mManager(manager), mModel(model), mEvent(event)
    {
    }
    ~SnapshotInstance() override;

    ZIRK_RESULT setActive(bool active);
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);
    ZIRK_RESULT setIntensity(float percent); // set by the instrument that plays the event
    const SnapshotModel &snapshotModel() const { return mModel; }
    const PlayingEvent &event() const { return mEvent; }
    float effectiveIntensity() const { return mIntensityProperty * mIntensity * 0.01f; }
    float entryValue(const SnapshotEntry &entry) const;

    const PropertyOwner *model() const override { return &mModel; }
    bool isActive() const override { return mIsActive; }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime time, float value) override;
    InstanceFactory &instanceFactory() override { return mEvent.eventInstanceFactory(); }
    ModulatorManager &modulatorManager() override { return mEvent.eventModulators(); }

private:
    struct AutomatedValue // of an entry that curves or modulators move
    {
        uint32_t index;
        float value;
    };

    SnapshotManager &mManager;
    const SnapshotModel &mModel;
    const ModelReference mModelReference{&mModel};
    PlayingEvent &mEvent;
    DynamicArray<AutomatedValue> mAutomatedValues;
    float mIntensity = 100;         // percent, like the next one
    float mIntensityProperty = 100; // the value of the model's own intensity property
    bool mIsActive = false;
};

class SnapshotManager
{
public:
    ZIRK_RESULT createSnapshotInstance(const SnapshotModel &model, PlayingEvent &event,
                                       Owned<SnapshotInstance> *instance);

    // For properties of the mixer. After a change, the next update applies the snapshots.
    ZIRK_RESULT addProperty(PlaybackProperty &property);
    void removeProperty(PlaybackProperty &property);
    void markPropertyDirty(PlaybackProperty &property);
    ZIRK_RESULT recalculateProperty(PlaybackProperty &property); // at once

    ZIRK_RESULT activate(SnapshotInstance &snapshot);
    void deactivate(SnapshotInstance &snapshot);
    void markEntriesDirty(const SnapshotModel &model);
    void sortByPriority(); // called when a priority has changed; snapshots of the same priority stay in their order

    // Once in each pass.
    ZIRK_RESULT update();

private:
    struct Target
    {
        ZIRK_GUID owner;
        uint32_t index;
        bool operator==(const Target &) const = default;
        friend uint32_t keyHash(const Target &target) { return ::keyHash(target.owner) ^ target.index; }
    };
    static Target targetOf(const PlaybackProperty &property);

    static void reset(PlaybackProperty &property);
    static ZIRK_RESULT blendIn(PlaybackProperty &property, const SnapshotInstance &snapshot,
                               const SnapshotEntry &entry);
    static void closeGroup(PlaybackProperty &property);
    static ZIRK_RESULT finish(PlaybackProperty &property);

    Map<Target, PlaybackProperty *> mTargets;
    IntrusiveList<PlaybackProperty, InSnapshots> mDirtyProperties;
    IntrusiveList<SnapshotInstance> mNewSnapshots; // since the last update
    IntrusiveList<SnapshotInstance> mSnapshots;    // by priority, and by their start
};
