// Defines a C function that calls a method of an exported class, and the same function under the name ZIRK5_..., in one
// line:
//
//     C_FUNCTION(System, SetDriver, setDriver, (int driver), driver)
//
// If the handle is null, the function returns an error without a report. The method does all other checks. In C,
// booleans are ints. A boolean result is only written if the method succeeds.
#pragma once
#include "zirk.h"
#include "zirk.hpp"

#include <type_traits>

// Converts an argument of the C function to that of the method.
template <class Parameter, class CArgument> struct ConvertedArgument
{
    CArgument value;

    operator Parameter() { return value; }
    void afterSuccess() {}
};
template <> struct ConvertedArgument<bool, ZIRK_BOOL>
{
    ZIRK_BOOL value;

    operator bool() { return value != 0; }
    void afterSuccess() {}
};
template <> struct ConvertedArgument<bool *, ZIRK_BOOL *>
{
    ZIRK_BOOL *hostFlag;
    bool flag = false;

    operator bool *() { return &flag; }
    void afterSuccess()
    {
        if (hostFlag)
            *hostFlag = flag;
    }
};

// Calls a method with converted arguments. `P` are the types of the method's parameters.
template <class Class, class... P, class Handle, class... Args>
ZIRK_RESULT callMethod(ZIRK_RESULT (Class::*method)(P...), Handle *handle, Args... args)
{
    if (!handle)
        return ZIRK_ERR_BAD_ARGUMENT;
    if constexpr ((std::is_same_v<P, bool *> || ...))
        return [&](ConvertedArgument<P, Args>... converted)
        {
            const ZIRK_RESULT result = (handle->*method)(converted...);
            if (result == ZIRK_OK)
                (converted.afterSuccess(), ...);
            return result;
        }(ConvertedArgument<P, Args>{args}...);
    else
        return (handle->*method)(ConvertedArgument<P, Args>{args}...);
}

// The parameters after the handle, with a comma before them if there are any.
#define C_PARAMETERS(...) __VA_OPT__(, ) __VA_ARGS__
// Exports the function ZIRK_<name> also as ZIRK5_<name>.
#define C_ALIAS(name, ...) ZIRK_API ZIRK_RESULT ZIRK5_##name(__VA_ARGS__) __attribute__((alias("ZIRK_" #name)));

#define C_FUNCTION(Class, Name, method, parameters, ...)                                                               \
    ZIRK_RESULT ZIRK_##Class##_##Name(ZIRK::Class *self C_PARAMETERS parameters)                                       \
    {                                                                                                                  \
        return callMethod(&ZIRK::Class::method, self __VA_OPT__(, ) __VA_ARGS__);                                      \
    }                                                                                                                  \
    C_ALIAS(Class##_##Name, ZIRK::Class *self C_PARAMETERS parameters)

// The methods of ChannelControl exist as C functions for channels and for channel groups.
#define C_CONTROL_FUNCTION(Name, method, parameters, ...)                                                              \
    C_FUNCTION(Channel, Name, method, parameters __VA_OPT__(, ) __VA_ARGS__)                                           \
    C_FUNCTION(ChannelGroup, Name, method, parameters __VA_OPT__(, ) __VA_ARGS__)
