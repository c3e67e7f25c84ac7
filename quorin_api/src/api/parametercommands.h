// The commands that set parameters. They serve both the parameters of an event instance and the global ones. The
// template argument `Parameters` is a struct with the functions that differ:
//
//     using Owner = Manager; // the object that has the parameters
//     static uint32_t handleOf(const Owner &);
//     // Finds the ID of the parameter with this name.
//     static ZIRK_RESULT findID(Owner &, const char *name, ID *id);
//     // Returns the value that has this label.
//     static ZIRK_RESULT getLabelValue(Owner &, ID, const char *label, float *value);
//     // Fails if the host must not set the parameter, or if `value` is not a finite number. `commandName` is for the
//     // log.
//     static ZIRK_RESULT checkValue(Owner &, ID, float value, const char *commandName);
//     // Clamps the value, and stores it for getters. Fails like checkValue.
//     static ZIRK_RESULT storeValue(Owner &, ID, float &value, const char *commandName);
//     // Sets the value that playing events use.
//     static ZIRK_RESULT applyInUpdatePass(Owner &, ID, float value, bool ignoreSeekSpeed);
//
// Names and labels are looked up in the host's call. The update pass only uses the ID and the value.
#pragma once
#include "command/command.h"

#include <cmath>
#include <cstring>

// The name of a command as warnings show it, such as "AsyncCommand_system_setParameterByID".
struct CommandLogName
{
    explicit CommandLogName(const char *commandName) // such as "System::setParameterByID"
    {
        const char *method = std::strstr(commandName, "::") + 2;
        ZIRK_snprintf(text, sizeof(text), "AsyncCommand_%c%.*s_%s", commandName[0] - 'A' + 'a',
                      int(method - commandName - 3), commandName + 1, method);
    }
    char text[96];
};

template <CommandName Name, class Parameters> struct SetParameterByID : Command<Name>
{
    ZIRK_QUORIN_PARAMETER_ID id;
    float value;
    bool ignoreSeekSpeed;

    ZIRK_RESULT onCall(typename Parameters::Owner &owner)
    {
        return Parameters::storeValue(owner, id, value, Name.text);
    }
    ZIRK_RESULT onUpdate(typename Parameters::Owner &owner)
    {
        return Parameters::applyInUpdatePass(owner, id, value, ignoreSeekSpeed);
    }
};

// Stores the value that has this label, and returns it in `value`.
template <class Parameters>
ZIRK_RESULT storeLabel(typename Parameters::Owner &owner, ZIRK_QUORIN_PARAMETER_ID id, const char *label, float *value,
                       const char *commandName)
{
    ZIRK_TRY(Parameters::checkValue(owner, id, 0, commandName)); // refuses a read-only parameter, whatever the label
    ZIRK_TRY(Parameters::getLabelValue(owner, id, label, value));
    return Parameters::storeValue(owner, id, *value, commandName);
}

template <CommandName Name, class Parameters> struct SetParameterByIDWithLabel : Command<Name>
{
    ZIRK_QUORIN_PARAMETER_ID id;
    float value;
    bool ignoreSeekSpeed;
    Text<128> label;

    auto arguments() { return std::tie(id, label, ignoreSeekSpeed); }
    ZIRK_RESULT onCall(typename Parameters::Owner &owner)
    {
        return storeLabel<Parameters>(owner, id, label, &value, Name.text);
    }
    ZIRK_RESULT onUpdate(typename Parameters::Owner &owner)
    {
        return Parameters::applyInUpdatePass(owner, id, value, ignoreSeekSpeed);
    }
};

template <CommandName Name, class Parameters> struct SetParameterByName : Command<Name>
{
    ZIRK_QUORIN_PARAMETER_ID id;
    float value;
    bool ignoreSeekSpeed;
    Text<128> name;

    auto arguments() { return std::tie(name, value, ignoreSeekSpeed); }
    // For an event instance, captures contain `ignoreSeekSpeed` only since version 1.11.
    bool hasArgument(int argument, uint32_t version) const
    {
        return argument < 2 || Command<Name>::kKind == Kind::System || version >= 0x00011100;
    }
    ZIRK_RESULT onCall(typename Parameters::Owner &owner)
    {
        ZIRK_REQUIRE(std::isfinite(value), ZIRK_ERR_BAD_FLOAT); // whether or not the parameter exists
        ZIRK_TRY(Parameters::findID(owner, name, &id));
        return Parameters::storeValue(owner, id, value, Name.text);
    }
    ZIRK_RESULT onUpdate(typename Parameters::Owner &owner)
    {
        return Parameters::applyInUpdatePass(owner, id, value, ignoreSeekSpeed);
    }
};

template <CommandName Name, class Parameters> struct SetParameterByNameWithLabel : Command<Name>
{
    ZIRK_QUORIN_PARAMETER_ID id;
    float value;
    bool ignoreSeekSpeed;
    Text<128> name;
    Text<128> label;

    auto arguments() { return std::tie(name, label, ignoreSeekSpeed); }
    ZIRK_RESULT onCall(typename Parameters::Owner &owner)
    {
        ZIRK_TRY(Parameters::findID(owner, name, &id));
        return storeLabel<Parameters>(owner, id, label, &value, Name.text);
    }
    ZIRK_RESULT onUpdate(typename Parameters::Owner &owner)
    {
        return Parameters::applyInUpdatePass(owner, id, value, ignoreSeekSpeed);
    }
};

// Sets several parameters. If one of them can't be set, none of them changes.
template <CommandName Name, class Parameters> struct SetParametersByIDs : Command<Name>
{
    using Owner = typename Parameters::Owner;
    bool ignoreSeekSpeed;
    ParameterList<ZIRK_QUORIN_PARAMETER_ID> parameters;

    auto arguments() { return std::tie(parameters, ignoreSeekSpeed); }
    ZIRK_RESULT onCall(Owner &owner)
    {
        // The first round only checks all parameters, and the second one stores their values.
        for (const bool isStoring : {false, true})
            for (auto &[id, value] : parameters)
                if (id.data1 != 0 || id.data2 != 0) // an ID of zeros means: skip this value
                    ZIRK_TRY(isStoring ? Parameters::storeValue(owner, id, value, Name.text)
                                       : Parameters::checkValue(owner, id, value, Name.text));
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(Owner &owner)
    {
        for (const auto &[id, value] : parameters)
            ZIRK_TRY(Parameters::applyInUpdatePass(owner, id, value, ignoreSeekSpeed));
        return ZIRK_OK;
    }

    // Makes a command from the host's arrays, and runs it. Called by the exported method.
    static ZIRK_RESULT set(Owner &owner, const ZIRK_QUORIN_PARAMETER_ID *ids, const float *values, int count,
                           bool ignoreSeekSpeed)
    {
        ParameterList<ZIRK_QUORIN_PARAMETER_ID> list;
        if (count > 32)
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "setParametersByIDs",
                     "assertion: 'count <= %s::maximumBatchSize' failed\n", CommandLogName(Name.text).text);
        ZIRK_REQUIRE(list.set(ids, values, count), ZIRK_ERR_BAD_ARGUMENT);
        return run<SetParametersByIDs>(Parameters::handleOf(owner), list, ignoreSeekSpeed);
    }
};
