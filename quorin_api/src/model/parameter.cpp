// Limits the values of parameters, finds their labels and IDs, and reads and writes parameters in bank files.
#include "model/parameter.h"

#include "model/curve.h"
#include "runtime/debug.h"
#include "runtime/formatarg.h"
#include "runtime/give.h"
#include "runtime/hash.h"
#include "runtime/strings.h"

#include <cmath>

bool ParameterModel::getPropertyInfo(uint32_t index, float &value) const
{
    return index == PropertyIndex::Value && (value = defaultValue(), true);
}

float *ParameterModel::findPropertyField(uint32_t index)
{
    return index == PropertyIndex::Value ? &mDefaultValue : nullptr;
}

bool ParameterModel::usesFixedValue() const
{
    // The host can't set a read-only parameter. But the runtime computes the value of a built-in kind, and curves may
    // change the value, too.
    return (mFlags & ReadOnly) && mDefaultValue != kNoValue && !isBuiltInKind() && !hasValueAutomation();
}

float ParameterModel::clampValue(float value) const
{
    if (usesFixedValue())
        return mDefaultValue;
    ZIRK_CHECK_TEXT(!(mMinimum > mMaximum), "min <= max");
    return value < mMinimum ? mMinimum : value > mMaximum ? mMaximum : value;
}

ParameterModel::PublicID ParameterModel::publicIDOf(const ZIRK_GUID &parameter)
{
    PublicID id = {};
    hashlittle2(&parameter.Data1, sizeof(parameter.Data1), &id.data1, &id.data2);
    hashlittle2(&parameter.Data2, sizeof(parameter.Data2), &id.data1, &id.data2);
    hashlittle2(&parameter.Data3, sizeof(parameter.Data3), &id.data1, &id.data2);
    hashlittle2(&parameter.Data4, sizeof(parameter.Data4), &id.data1, &id.data2);
    if (id == PublicID{})
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "ParameterModel", "calculatePublicID",
                 "Parameter ID %s produced an invalid handle value: { %08x, %08x }\n", IDText(parameter).text, id.data1,
                 id.data2);
    return id;
}

ZIRK_RESULT ParameterModel::getLabel(int index, char *buffer, int size, int *retrieved) const
{
    ZIRK_ASSERT_TEXT(index >= 0 && index < mLabels.count(), "index < mLabels.count()", ZIRK_ERR_BAD_ARGUMENT);
    const String &label = mLabels[index];
    const int copied = size > 0 ? std::min(label.length(), size - 1) : label.length();
    give(retrieved, copied + 1); // with the terminating zero
    if (size <= 0)
        return ZIRK_OK;
    std::memcpy(buffer, label.text(), size_t(copied));
    buffer[copied] = 0;
    return copied < label.length() ? ZIRK_ERR_TEXT_CUT : ZIRK_OK;
}

ZIRK_RESULT ParameterModel::getLabelIndex(const char *label, float *value) const
{
    const String *found = std::find(mLabels.begin(), mLabels.end(), label);
    ZIRK_REQUIRE(found != mLabels.end(), ZIRK_ERR_NOT_FOUND);
    const float index = float(found - mLabels.begin());
    ZIRK_ASSERT_TEXT(mMinimum <= index && index <= mMaximum,
                     "parameter->minimum() <= value && value <= parameter->maximum()", ZIRK_ERR_INTERNAL_FAULT);
    *value = index;
    return ZIRK_OK;
}

void ParameterModel::serialize(BankStream &s)
{
    const BankScope item{s, "LIST", "PARM"};
    if (const BankScope body{s, "PRMB"})
    {
        s.serialize(mID);
        if (s.mVersion < 112)
            s.serializeFlag(mFlags, Global);
        s.serializeSince(112, mFlags);
        s.serialize(mKind);
        s.check(mKind < kKindCount, "value >= 0 && value < range");
        // For discrete parameters, banks before version 135 store a maximum that is 1 too high.
        const float storedExcess = s.mVersion < 135 && (mFlags & Discrete) ? 1.0f : 0.0f;
        float storedMaximum = mMaximum + storedExcess;
        s.serialize(mName, mMinimum, storedMaximum, mDefaultValue, mVelocity);
        mMaximum = storedMaximum - storedExcess;
        s.serializeBefore(143, mSeekSpeed);
        if (s.mVersion < 112)
            s.serializeFlag(mFlags, LockedWhileActive);
        if (s.mVersion < 96)
            s.skipObsoleteArray();
        if (s.mVersion >= 82)
            s.serializeBefore(143, mSeekSpeedDown);
        if (s.mVersion >= 82 && s.mVersion < 112)
            s.serializeFlag(mFlags, SeparateSeekSpeeds);
        s.serializeSince(139, mLabels);
    }
    serializeProperties(s);
}

void ParameterLayoutModel::serialize(BankStream &s)
{
    const BankScope item{s, "LIST", "PMLO"};
    if (const BankScope body{s, "PMLB"})
    {
        s.serialize(mID, mParameter);
        if (s.mVersion < 109)
            s.skipObsolete(sizeof(ZIRK_GUID));
        s.serializeSince(130, mInstruments);
        if (s.mVersion < 130)
            serializeLegacyRegions(s);
        s.serializeSince(113, mFlags);
    }
    serializeControllers(s, mControllers);
}

void ParameterLayoutModel::serializeLegacyRegions(BankStream &s)
{
    struct OldRegion // in banks before version 106
    {
        Ref<InstrumentModel> instrument;
        float start = 0, length = 0;
        void serialize(BankStream &s) { s.serialize(instrument, start, length); }
    };
    if (s.mVersion >= 106)
        s.serialize(mLegacyRegions);
    else
    {
        DynamicArray<OldRegion> regions;
        s.serialize(regions);
        s.require(mLegacyRegions.resize(regions.count()) == ZIRK_OK, ZIRK_ERR_NO_MEMORY);
        for (int i = 0; i < mLegacyRegions.count(); ++i)
            mLegacyRegions[i] = {regions[i].instrument, regions[i].start, regions[i].start + regions[i].length};
    }
    if (!s.isReading())
        return;
    s.require(mInstruments.resize(mLegacyRegions.count()) == ZIRK_OK, ZIRK_ERR_NO_MEMORY);
    for (int i = 0; i < mInstruments.count(); ++i)
        mInstruments[i] = mLegacyRegions[i].instrument;
}
