#include "model/propertyowner.h"

// Far more than any model needs. The time to add n properties grows with n * n, so a damaged bank could block the
// loader without this limit.
constexpr int kMaxProperties = 16384;

bool PropertyOwner::getPropertyInfo(uint32_t index, float &value) const
{
    const float *authoredValue = const_cast<PropertyOwner *>(this)->findPropertyField(index);
    return authoredValue && (value = *authoredValue, true);
}

ZIRK_RESULT PropertyOwner::setProperty(uint32_t index, float value)
{
    float *authoredValue = findPropertyField(index);
    ZIRK_REQUIRE(authoredValue, ZIRK_ERR_BAD_ARGUMENT);
    *authoredValue = value;
    return ZIRK_OK;
}

// Returns the index in `properties` of the property with this PropertyIndex, or where it must be inserted.
static int findPosition(const DynamicArray<Owned<PropertyModel>> &properties, uint32_t index)
{
    const auto isBefore = [](const Owned<PropertyModel> &property, uint32_t wanted)
    { return property->mIndex < wanted; };
    return int(std::lower_bound(properties.begin(), properties.end(), index, isBefore) - properties.begin());
}

// Returns null if the property has no PropertyModel.
PropertyModel *PropertyOwner::findMutableProperty(uint32_t index)
{
    const int position = findPosition(mProperties, index);
    return position < mProperties.count() && mProperties[position]->mIndex == index ? mProperties[position].get()
                                                                                    : nullptr;
}

ZIRK_RESULT PropertyOwner::findOrCreateProperty(uint32_t index, PropertyModel **property)
{
    ZIRK_ASSERT(property, ZIRK_ERR_BAD_ARGUMENT);
    *property = findMutableProperty(index);
    if (*property)
        return ZIRK_OK;
    ZIRK_REQUIRE(mProperties.count() < kMaxProperties, ZIRK_ERR_FILE_LOAD);
    Owned<PropertyModel> created = make<PropertyModel>();
    ZIRK_ASSERT_TEXT(created, "_memory", ZIRK_ERR_NO_MEMORY);
    created->mIndex = index;
    const int position = findPosition(mProperties, index);
    ZIRK_TRY(mProperties.resize(mProperties.count() + 1));
    std::move_backward(mProperties.begin() + position, mProperties.end() - 1, mProperties.end());
    *property = created.get();
    mProperties[position] = std::move(created);
    return ZIRK_OK;
}

ZIRK_RESULT PropertyOwner::removeProperty(uint32_t index)
{
    if (findMutableProperty(index))
        ZIRK_TRY(mProperties.removeAt(findPosition(mProperties, index)));
    return ZIRK_OK;
}

bool PropertyOwner::hasAutomation(uint32_t index) const
{
    const PropertyModel *property = findProperty(index);
    return property && !property->mAutomations.isEmpty();
}

bool PropertyOwner::hasCurvesOrModulators(uint32_t index) const
{
    const PropertyModel *property = findProperty(index);
    return property && !(property->mAutomations.isEmpty() && property->mModulators.isEmpty());
}

ZIRK_RESULT PropertyOwner::getDefaultValue(uint32_t index, float *value) const
{
    ZIRK_ASSERT_TEXT(value, "defaultValue", ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_ASSERT_TEXT(getPropertyInfo(index, *value), "exists", ZIRK_ERR_INTERNAL_FAULT);
    return ZIRK_OK;
}

void PropertyOwner::serializeProperties(BankStream &s)
{
    const BankScope list{s, "LIST", "PRPS"};
    // A property that the loader has created (mFromBank is false) isn't written, unless a curve or modulator changes
    // it.
    const auto belongsInBank = [](const Owned<PropertyModel> &each)
    { return each->mFromBank || !each->mAutomations.isEmpty() || !each->mModulators.isEmpty(); };
    uint32_t remainingCount = uint32_t(std::count_if(mProperties.begin(), mProperties.end(), belongsInBank));
    s.serializeCount(remainingCount);
    for (int i = 0; remainingCount && s.mResult == ZIRK_OK; ++i)
    {
        if (!s.isReading() && !belongsInBank(mProperties[i]))
            continue;
        --remainingCount;
        const BankScope chunk{s, "PROP"};
        uint32_t index = s.isReading() ? 0 : mProperties[i]->mIndex;
        s.serialize(index);
        PropertyModel *property = nullptr;
        const ZIRK_RESULT result = findOrCreateProperty(index, &property);
        s.require(result == ZIRK_OK, result);
        if (property)
            s.serialize(*property);
    }
}

void PropertyModel::serialize(BankStream &s)
{
    s.serialize(mMethod, mType, mMapping, mAutomations, mModulators);
    mFromBank = true;
}
