// A snapshot holds values for properties of others, which it blends in while it plays.
#pragma once
#include "model/propertyowner.h"

struct SnapshotEntry
{
    uint32_t index = UINT32_MAX; // the entry is a property of the snapshot, too, and may be moved
    Ref<PropertyOwner> target;
    uint32_t targetProperty = UINT32_MAX;
    float value = 0; // at full intensity, in units of that property

    void serialize(BankStream &s) { s.values(index, target, targetProperty, value); }
};

class SnapshotModel final : public PropertyOwner
{
public:
    SnapshotModel() : PropertyOwner(ModelType::Snapshot) {}
    static constexpr TypeSet kTypes = {ModelType::Snapshot};
    static constexpr const char *kName = "SnapshotModel";

    void serialize(BankStream &s) override;

    // What it has for a property of another model, or null.
    const SnapshotEntry *findProperty(const ZIRK_GUID &target, uint32_t targetProperty) const;
    using PropertyOwner::findProperty;

    DynamicArray<SnapshotEntry> mEntries;
    float mIntensity = 100; // percent
    uint32_t mPriority = 0;
    bool mScalesVolumes = false;                 // entries for volumes scale them
    uint32_t mBlendMethod = Resolution_Override; // or Resolution_Average, with others of its priority

private:
    float *findValue(uint32_t index) override;
};
