// A snapshot holds values for properties of other models, and blends them in while it plays.
#pragma once
#include "model/propertyowner.h"

struct SnapshotEntry
{
    uint32_t index = UINT32_MAX; // property index of `value`, which may be automated
    Ref<PropertyOwner> target;
    uint32_t targetProperty = UINT32_MAX;
    float value = 0; // at full intensity, in units of that property

    void serialize(BankStream &s) { s.serialize(index, target, targetProperty, value); }
};

class SnapshotModel final : public PropertyOwner
{
public:
    SnapshotModel() : PropertyOwner(ModelType::Snapshot) {}
    static constexpr TypeSet kTypes = {ModelType::Snapshot};
    static constexpr const char *kName = "SnapshotModel";

    void serialize(BankStream &s) override;

    // The entry for a property of another model, or null.
    const SnapshotEntry *findProperty(const ZIRK_GUID &target, uint32_t targetProperty) const;
    using PropertyOwner::findProperty;

    DynamicArray<SnapshotEntry> mEntries;
    float mIntensity = 100; // percent
    uint32_t mPriority = 0;
    bool mScalesVolumes = false;                 // entries for volumes scale the volume instead of replacing it
    uint32_t mBlendMethod = Resolution_Override; // or Resolution_Average: the mean of all snapshots of its priority

private:
    float *findValue(uint32_t index) override;
};
