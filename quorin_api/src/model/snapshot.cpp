#include "model/snapshot.h"

bool SnapshotModel::getPropertyInfo(uint32_t index, float &value) const
{
    if (index == PropertyIndex::Intensity)
        return value = mIntensity, true;
    for (const SnapshotEntry &entry : mEntries)
        if (entry.index == index)
            return value = entry.value, true;
    return false;
}

ZIRK_RESULT SnapshotModel::setProperty(uint32_t index, float value)
{
    if (index == PropertyIndex::Intensity)
        return mIntensity = value, ZIRK_OK;
    for (SnapshotEntry &entry : mEntries)
        if (entry.index == index)
            return entry.value = value, ZIRK_OK;
    return ZIRK_ERR_BAD_ARGUMENT;
}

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
        s.values(mID, mPriority, mEntries, mScalesVolumes, mBlendMethod);
        s.check(mBlendMethod < Resolution_Max, "value >= 0 && value < range");
        s.since(51, mIntensity);
    }
    for (const SnapshotEntry &entry : mEntries)
    {
        PropertyModel *property;
        if (s.mResult == ZIRK_OK)
            s.require(findOrCreateProperty(entry.index, &property) == ZIRK_OK);
    }
    serializeProperties(s);
}
