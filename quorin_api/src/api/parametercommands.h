// The commands that set parameters. They serve both the parameters of an event instance and the global ones. The
// template argument `Parameters` is a struct with the functions that differ:
//
//     using Owner = Manager; // the object that has the parameters
//     static uint32_t handleOf(const Owner &);
//     // Finds the ID of the parameter with this name.
//     static ZIRK_RESULT findID(Owner &, const char *name, ID *id);
//     // Returns the value that has this label.
//     static ZIRK_RESULT getLabelValue(Owner &, ID, const char *label, float *value);
//     // Fails if the host must not set the parameter, or if `value` is not a finite number.
//     static ZIRK_RESULT checkValue(Owner &, ID, float value);
//     // Clamps the value, and stores it for getters.
//     static ZIRK_RESULT storeValue(Owner &, ID, float &value);
//     // Sets the value that playing events use.
//     static ZIRK_RESULT applyInUpdatePass(Owner &, ID, float value, bool ignoreSeekSpeed);
//
// Names and labels are looked up in the host's call. The update pass only uses the ID and the value.
#pragma once
#include "command/command.h"

template <CommandName Name, class Parameters> struct SetParameterByID : Command<Name>
{
    ZIRK_QUORIN_PARAMETER_ID id;
    float value;
    bool ignoreSeekSpeed;

    ZIRK_RESULT onCall(typename Parameters::Owner &owner) { return Parameters::storeValue(owner, id, value); }
    ZIRK_RESULT onUpdate(typename Parameters::Owner &owner)
    {
        return Parameters::applyInUpdatePass(owner, id, value, ignoreSeekSpeed);
    }
};

// Stores the value that has this label, and returns it in `value`.
template <class Parameters>
ZIRK_RESULT storeLabel(typename Parameters::Owner &owner, ZIRK_QUORIN_PARAMETER_ID id, const char *label, float *value)
{
    ZIRK_TRY(Parameters::checkValue(owner, id, 0)); // refuses a read-only parameter, whatever the label
    ZIRK_TRY(Parameters::getLabelValue(owner, id, label, value));
    return Parameters::storeValue(owner, id, *value);
}

template <CommandName Name, class Parameters> struct SetParameterByIDWithLabel : Command<Name>
{
    ZIRK_QUORIN_PARAMETER_ID id;
    float value;
    bool ignoreSeekSpeed;
    Text<128> label;

    auto arguments() { return std::tie(id, label, ignoreSeekSpeed); }
    ZIRK_RESULT onCall(typename Parameters::Owner &owner) { return storeLabel<Parameters>(owner, id, label, &value); }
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
        ZIRK_TRY(Parameters::findID(owner, name, &id));
        return Parameters::storeValue(owner, id, value);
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
        return storeLabel<Parameters>(owner, id, label, &value);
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
                    ZIRK_TRY(isStoring ? Parameters::storeValue(owner, id, value)
                                       : Parameters::checkValue(owner, id, value));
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
        ZIRK_REQUIRE(list.set(ids, values, count), ZIRK_ERR_BAD_ARGUMENT);
        return run<SetParametersByIDs>(Parameters::handleOf(owner), list, ignoreSeekSpeed);
    }
};
