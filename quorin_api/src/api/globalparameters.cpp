// The functions for global parameters, which have one value for the whole runtime. The exported methods at the end of
// this file run the commands and getters above them, see api/call.h. The commands that set parameters are in
// parametercommands.h.
#include "api/initialstate.h"
#include "api/listcommands.h"
#include "api/parametercommands.h"

#include <cmath>

namespace
{
// Returns the ID by which the host knows the parameter.
ZIRK_QUORIN_PARAMETER_ID publicID(const ParameterModel &model)
{
    const ParameterModel::PublicID id = model.calculatePublicID();
    return {id.data1, id.data2};
}

ParameterInstance *findGlobalParameter(Manager &manager, ZIRK_QUORIN_PARAMETER_ID id)
{
    return manager.mPlayback->findGlobalParameter(ParameterModel::PublicID{id.data1, id.data2});
}

// Finds a parameter by its name, or by its path if `name` begins with "parameter:".
ParameterInstance *findGlobalParameter(Manager &manager, const char *name)
{
    constexpr const char kPathPrefix[] = "parameter:";
    if (strncasecmp(name, kPathPrefix, sizeof(kPathPrefix) - 1) != 0)
        return manager.mPlayback->findGlobalParameter(name);
    ZIRK_GUID id;
    return manager.lookupID(name, &id) == ZIRK_OK ? manager.mPlayback->findGlobalParameter(id) : nullptr;
}

// The model is writable here, because it stores the value that the host has set.
ParameterModel &modelOf(const ParameterInstance &parameter)
{
    return const_cast<ParameterModel &>(parameter.parameterModel());
}

// `Key` is ByID or ByName, which are defined below.
template <class Key> ZIRK_RESULT getParameter(Manager &manager, Key key, float *value, float *finalValue)
{
    const ParameterInstance *parameter = findGlobalParameter(manager, key);
    ZIRK_REQUIRE(parameter, ZIRK_ERR_NOT_FOUND);
    return writeBothResults(parameter->parameterModel().apiValue(), parameter->effectiveValue(), value, finalValue);
}

// What the commands of parametercommands.h need to know of global parameters.
struct GlobalParameters
{
    using Owner = Manager;
    using ID = ZIRK_QUORIN_PARAMETER_ID;

    static uint32_t handleOf(const Manager &manager) { return manager.handle(); }
    static ZIRK_RESULT findID(Manager &manager, const char *name, ID *id)
    {
        const ParameterInstance *parameter = findGlobalParameter(manager, name);
        ZIRK_REQUIRE(parameter, ZIRK_ERR_NOT_FOUND);
        *id = publicID(parameter->parameterModel());
        return ZIRK_OK;
    }
    static ZIRK_RESULT getLabelValue(Manager &manager, ID id, const char *label, float *value)
    {
        const ParameterInstance *parameter = findGlobalParameter(manager, id);
        return parameter ? parameter->parameterModel().getLabelIndex(label, value) : ZIRK_ERR_NOT_FOUND;
    }
    static ZIRK_RESULT checkValue(Manager &manager, ID id, float value, const char *commandName)
    {
        ZIRK_REQUIRE(std::isfinite(value), ZIRK_ERR_BAD_FLOAT);
        const ParameterInstance *parameter = findGlobalParameter(manager, id);
        ZIRK_REQUIRE(parameter, ZIRK_ERR_NOT_FOUND);
        if (!parameter->parameterModel().isReadOnly(false))
            return ZIRK_OK;
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, CommandLogName(commandName).text, "executeShadow",
                 "Parameter '%s' is readonly\n", parameter->parameterModel().mName.text());
        return ZIRK_ERR_BAD_ARGUMENT;
    }
    static ZIRK_RESULT storeValue(Manager &manager, ID id, float &value, const char *commandName)
    {
        ZIRK_TRY(checkValue(manager, id, value, commandName));
        ParameterModel &model = modelOf(*findGlobalParameter(manager, id));
        model.mAPIValue = value = model.clampValue(value);
        return ZIRK_OK;
    }
    static ZIRK_RESULT applyInUpdatePass(Manager &manager, ID id, float value, bool ignoreSeekSpeed)
    {
        ParameterInstance *parameter = findGlobalParameter(manager, id);
        return parameter ? parameter->setValue(ignoreSeekSpeed, value) : ZIRK_OK;
    }
};
using SetByID = SetParameterByID<"System::setParameterByID", GlobalParameters>;
using SetByIDWithLabel = SetParameterByIDWithLabel<"System::setParameterByIDWithLabel", GlobalParameters>;
using SetByIDs = SetParametersByIDs<"System::setParametersByIDs", GlobalParameters>;
using SetByName = SetParameterByName<"System::setParameterByName", GlobalParameters>;
using SetByNameWithLabel = SetParameterByNameWithLabel<"System::setParameterByNameWithLabel", GlobalParameters>;

ZIRK_RESULT describeGlobalParameter(const ParameterInstance *parameter, ZIRK_QUORIN_PARAMETER_DESCRIPTION &description)
{
    ZIRK_REQUIRE(parameter, ZIRK_ERR_NOT_FOUND);
    // `true`: the host can set global parameters with the methods of System.
    return describeParameter(parameter->parameterModel(), publicID(parameter->parameterModel()), true, description);
}

template <class Key>
ZIRK_RESULT getParameterDescription(Manager &manager, Key key, ZIRK_QUORIN_PARAMETER_DESCRIPTION &parameter)
{
    return describeGlobalParameter(findGlobalParameter(manager, key), parameter);
}

using GetParameterDescriptionCount = CountCommand<"System::getParameterDescriptionCount">;
using GetParameterDescriptionList = ListCommand<"System::getParameterDescriptionList">;

ZIRK_RESULT getParameterDescriptionCount(Manager &manager, int &count)
{
    count = manager.mPlayback->mGlobalParameters.count();
    return addToCaptures<GetParameterDescriptionCount>(manager.handle(), count);
}

ZIRK_RESULT getParameterDescriptionList(Manager &manager, ZIRK_QUORIN_PARAMETER_DESCRIPTION *array, int capacity,
                                        int &count)
{
    ZIRK_ASSERT(array, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(capacity > 0, ZIRK_ERR_BAD_ARGUMENT);
    // `count` is 0 here: CALL clears each result before it calls a getter.
    for (const ParameterInstance *parameter : manager.mPlayback->mGlobalParameters)
        if (count < capacity)
            ZIRK_TRY(describeGlobalParameter(parameter, array[count++]));
    return addToCaptures<GetParameterDescriptionList>(manager.handle(), capacity, count);
}

template <class Key>
ZIRK_RESULT getParameterLabel(Manager &manager, Key key, int labelIndex, char *label, int size, int *retrieved)
{
    ZIRK_TRY(checkLabelBuffer(label, size));
    const ParameterInstance *parameter = findGlobalParameter(manager, key);
    ZIRK_REQUIRE(parameter, ZIRK_ERR_NOT_FOUND);
    return parameter->parameterModel().getLabel(labelIndex, label, size, retrieved);
}

// How the host identifies a parameter.
using ByID = ZIRK_QUORIN_PARAMETER_ID;
using ByName = const char *;
} // namespace

void printGlobalParameters(CommandPrinter &printer, const Manager &manager)
{
    for (const ParameterInstance *parameter : manager.mPlayback->mGlobalParameters)
    {
        const ParameterModel &model = parameter->parameterModel();
        if (!model.isReadOnly(false) && model.apiValue() != model.defaultValue())
            print<SetByName>(printer, manager.handle(), model.mName.text(), model.apiValue(), false);
    }
}

ZIRK_RESULT Quorin::System::getParameterByID(ZIRK_QUORIN_PARAMETER_ID id, float *value, float *finalvalue)
{
    return CALL(getParameter<ByID>, id, value, finalvalue);
}
ZIRK_RESULT Quorin::System::setParameterByID(ZIRK_QUORIN_PARAMETER_ID id, float value, bool ignoreseekspeed)
{
    return CALL(SetByID, id, value, ignoreseekspeed);
}
ZIRK_RESULT Quorin::System::setParameterByIDWithLabel(ZIRK_QUORIN_PARAMETER_ID id, const char *label,
                                                      bool ignoreseekspeed)
{
    return CALL(SetByIDWithLabel, id, label, ignoreseekspeed);
}
ZIRK_RESULT Quorin::System::setParametersByIDs(const ZIRK_QUORIN_PARAMETER_ID *ids, float *values, int count,
                                               bool ignoreseekspeed)
{
    const float *constValues = values; // without `const`, the call would treat `values` as a result and clear it
    return call<SetByIDs::set>(HOST_CALL(ids, values, count, ignoreseekspeed), ids, constValues, count,
                               ignoreseekspeed);
}
ZIRK_RESULT Quorin::System::getParameterByName(const char *name, float *value, float *finalvalue)
{
    return CALL(getParameter<ByName>, name, value, finalvalue);
}
ZIRK_RESULT Quorin::System::setParameterByName(const char *name, float value, bool ignoreseekspeed)
{
    return CALL(SetByName, name, value, ignoreseekspeed);
}
ZIRK_RESULT Quorin::System::setParameterByNameWithLabel(const char *name, const char *label, bool ignoreseekspeed)
{
    return CALL(SetByNameWithLabel, name, label, ignoreseekspeed);
}
ZIRK_RESULT Quorin::System::getParameterDescriptionByName(const char *name,
                                                          ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter)
{
    return CALL(getParameterDescription<ByName>, name, parameter);
}
ZIRK_RESULT Quorin::System::getParameterDescriptionByID(ZIRK_QUORIN_PARAMETER_ID id,
                                                        ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter)
{
    return CALL(getParameterDescription<ByID>, id, parameter);
}
ZIRK_RESULT Quorin::System::getParameterDescriptionCount(int *count)
{
    return CALL(::getParameterDescriptionCount, count);
}
ZIRK_RESULT Quorin::System::getParameterDescriptionList(ZIRK_QUORIN_PARAMETER_DESCRIPTION *array, int capacity,
                                                        int *count)
{
    return CALL(::getParameterDescriptionList, array, capacity, count);
}
ZIRK_RESULT Quorin::System::getParameterLabelByName(const char *name, int labelindex, char *label, int size,
                                                    int *retrieved)
{
    return CALL(getParameterLabel<ByName>, name, labelindex, label, size, retrieved);
}
ZIRK_RESULT Quorin::System::getParameterLabelByID(ZIRK_QUORIN_PARAMETER_ID id, int labelindex, char *label, int size,
                                                  int *retrieved)
{
    return CALL(getParameterLabel<ByID>, id, labelindex, label, size, retrieved);
}
