// Finds global parameters by their ID or name. Stays fast with thousands of parameters.
#pragma once
#include "container/map.h"
#include "playback/parameter.h"
#include "runtime/strings.h"

#include <algorithm>

class ParameterIndex
{
public:
    ZIRK_RESULT add(ParameterInstance &parameter)
    {
        ZIRK_TRY(mByName.insertAt(int(findEntry(nameOf(&parameter), true) - mByName.begin()), &parameter));
        const ZIRK_RESULT result = mByID.forceInsert(keyOf(parameter.parameterModel().mID), &parameter);
        if (result != ZIRK_OK)
            mByName.remove(&parameter);
        return result;
    }
    void remove(ParameterInstance &parameter)
    {
        mByID.remove(keyOf(parameter.parameterModel().mID));
        mByName.remove(&parameter);
    }
    void clear()
    {
        mByID.removeAll();
        mByName.removeAll();
    }

    ParameterInstance *find(const ZIRK_GUID &model) const { return mByID.get(keyOf(model)); }
    ParameterInstance *find(ParameterModel::PublicID id) const { return mByID.get(keyOf(id)); }
    // Upper and lower case count as equal. If several parameters have the same name, returns the one that was added
    // first.
    ParameterInstance *find(const char *name) const
    {
        ParameterInstance *const *entry = findEntry(name, false);
        return entry != mByName.end() && ZIRK_stricmp(nameOf(*entry), name) == 0 ? *entry : nullptr;
    }

private:
    static const char *nameOf(const ParameterInstance *parameter) { return parameter->parameterModel().mName.text(); }
    // Keys of mByID: the public ID of a parameter as one number.
    static uint64_t keyOf(ParameterModel::PublicID id) { return uint64_t(id.data1) << 32 | id.data2; }
    static uint64_t keyOf(const ZIRK_GUID &model) { return keyOf(ParameterModel::publicIDOf(model)); }
    // Returns the position in mByName where `name` belongs: before all entries with an equal name or, with
    // `skipsEqualNames`, after them. A result of ZIRK_stricmp is below 0 for a smaller name, and 0 for an equal one.
    ParameterInstance *const *findEntry(const char *name, bool skipsEqualNames) const
    {
        return std::partition_point(mByName.begin(), mByName.end(),
                                    [&](const ParameterInstance *each)
                                    { return ZIRK_stricmp(nameOf(each), name) < int(skipsEqualNames); });
    }

    Map<uint64_t, ParameterInstance *> mByID;  // see keyOf()
    DynamicArray<ParameterInstance *> mByName; // sorted by name
};
