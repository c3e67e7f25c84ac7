// A snapshot changes properties of other models while it plays, such as the volumes of buses. Each of its entries is
// the value for one property. The intensity says how far the properties move towards these values.
#pragma once
#include "model/propertyowner.h"

struct SnapshotEntry
{
    // The PropertyIndex of `value`. Curves and modulators that change `value` refer to it by this number.
    uint32_t index = UINT32_MAX;
    // The property that the entry changes.
    Ref<PropertyOwner> target;
    uint32_t targetProperty = UINT32_MAX;
    float value = 0; // the property's value at full intensity

    void serialize(BankStream &s) { s.serialize(index, target, targetProperty, value); }
};

// All entries of a snapshot, and how the snapshot is combined with others.
class SnapshotModel final : public PropertyOwner
{
public:
    SnapshotModel() : PropertyOwner(ModelType::Snapshot) {}
    static constexpr TypeSet kTypes = {ModelType::Snapshot};
    static constexpr const char *kName = "SnapshotModel";

    void serialize(BankStream &s) override;

    // Returns the entry that changes this property of the model `target`, or null.
    const SnapshotEntry *findProperty(const ZIRK_GUID &target, uint32_t targetProperty) const;
    using PropertyOwner::findProperty;

    DynamicArray<SnapshotEntry> mEntries;
    float mIntensity = 100; // percent
    // Snapshots are applied in the order of their priorities, the highest one last.
    uint32_t mPriority = 0;
    // Whether an entry for a volume is multiplied with the volume, instead of replacing the volume.
    bool mScalesVolumes = false;
    // Resolution_Override: the snapshot is applied on its own. Resolution_Average: the mean of all snapshots with the
    // same priority is applied.
    uint32_t mBlendMethod = Resolution_Override;

private:
    float *findPropertyField(uint32_t index) override;
};
