#include "model/snapshot.h"

float *SnapshotModel::findPropertyField(uint32_t index)
{
    if (index == PropertyIndex::Intensity)
        return &mIntensity;
    // The value of each entry is a property of the snapshot, too, because curves and modulators can change it.
    for (SnapshotEntry &entry : mEntries)
        if (entry.index == index)
            return &entry.value;
    return nullptr;
}

// The function of the base class with the same name finds the properties of the snapshot itself.
const SnapshotEntry *SnapshotModel::findProperty(const ZIRK_GUID &target, uint32_t targetProperty) const
{
    for (const SnapshotEntry &entry : mEntries)
        if (entry.targetProperty == targetProperty && entry.target == target)
            return &entry;
    return nullptr;
}

void SnapshotModel::serialize(BankStream &s)
{
    const BankScope item{s, "LIST", "SNAP"};
    if (const BankScope body{s, "SNAB"})
    {
        s.serialize(mID, mPriority, mEntries, mScalesVolumes, mBlendMethod);
        s.check(mBlendMethod < Resolution_Max, "value >= 0 && value < range");
        s.serializeSince(51, mIntensity);
    }
    // Playback needs a PropertyModel for each entry, even if no curve or modulator changes the entry's value.
    for (const SnapshotEntry &entry : mEntries)
    {
        PropertyModel *property;
        if (s.mResult == ZIRK_OK)
            s.require(findOrCreateProperty(entry.index, &property) == ZIRK_OK);
    }
    serializeProperties(s);
}
