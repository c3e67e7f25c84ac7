// The common part of all exported methods. A call finds the runtime and the object that belong to the handle, and does
// its work under the API lock. If the work fails, the call releases the lock, and then logs and reports the failure.
//
//     // A getter calls a method of the object, or a function whose first parameter is the object. If the method has a
//     // parameter that is a reference or a `const char *`, the call fails when the host passes null for it.
//     ZIRK_RESULT Quorin::Bus::getMute(bool *mute) { return CALL(&ShadowBus::getMute, mute); }
//     // A value that is only stored needs no method of its own.
//     ZIRK_RESULT Quorin::Bank::getUserData(void **data) { return CALL(getMember<&ShadowBank::mUserData>, data); }
//     // Whatever changes something is a command (command/command.h).
//     ZIRK_RESULT Quorin::Bus::setMute(bool mute) { return CALL(SetMute, mute); }
#pragma once
#include "command/command.h"
#include "manager/manager.h"
#include "runtime/errorcallback.h"
#include "runtime/give.h"
#include "runtime/member.h"
#include "zirk_quorin.hpp"

#include <functional>

namespace Quorin = ZIRK::Quorin;

// Describes the host's call, for error reports.
struct HostCall
{
    uint32_t handle;           // of the object whose method the host has called
    const char *argumentNames; // such as "name, value"
    const char *method = __builtin_FUNCTION();
    const char *file = __builtin_FILE();
    int line = __builtin_LINE();
};

// Returns the runtime to which a handle belongs.
inline Manager &managerOf(uint32_t handle)
{
    return *findObject<Manager>(handle);
}

// Describes the exported method in which the macro is used. The macro's arguments are those of the method.
#define HOST_CALL(...)                                                                                                 \
    HostCall                                                                                                           \
    {                                                                                                                  \
        handleOf(this), #__VA_ARGS__                                                                                   \
    }
// Runs `work` for the host. `work` is a getter or a command, as shown at the top of this file.
#define CALL(work, ...) call<work>(HOST_CALL(__VA_ARGS__) __VA_OPT__(, ) __VA_ARGS__)
// Like CALL, but without the API lock: for calls that are allowed before System::initialize, and for long ones, which
// must not block other calls.
#define CALL_UNLOCKED(work, ...) callUnlocked<work>(HOST_CALL(__VA_ARGS__) __VA_OPT__(, ) __VA_ARGS__)

// Runs `work` under the API lock. Fails if the runtime isn't initialised.
template <class Work> ZIRK_RESULT withAPILock(uint32_t handle, Work work)
{
    const RuntimeScope scope(handle);
    Runtime *runtime = scope.isInside() ? runtimeOf(handle) : nullptr;
    ZIRK_REQUIRE(runtime, ZIRK_ERR_BAD_HANDLE);
    ZIRK_REQUIRE(runtime->isInitialized(), ZIRK_ERR_RUNTIME_NOT_READY);
    APILockScope lock;
    const ZIRK_RESULT result = lock.enterLock(*runtime);
    return result == ZIRK_OK ? work() : result;
}

// Runs `work` without the API lock. No other thread can delete the runtime until `work` returns.
template <class Work> ZIRK_RESULT withoutAPILock(uint32_t handle, Work work)
{
    const RuntimeScope scope(handle);
    return scope.isInside() ? work() : ZIRK_ERR_BAD_HANDLE;
}
// Returns whether the handle belongs to an existing object of this class.
template <class Object> bool isValidHandle(const void *object)
{
    const RuntimeScope scope(handleOf(object));
    return scope.isInside() && findObject<Object>(handleOf(object));
}

// Gives the host the runtime to which an object belongs.
template <class Object> ZIRK_RESULT getSystemOf(Object &object, Quorin::System *&system)
{
    system = hostPointerOf<Quorin::System>(managerOf(object.mHandle).handle());
    return ZIRK_OK;
}

// Does the work of System::flushCommands, which other calls of the host need, too.
ZIRK_RESULT flushCommands(Manager &manager);

// --- Failures

// Logs the name of an argument that is missing, and returns ZIRK_ERR_BAD_ARGUMENT. `commandName` is only given for a
// text that is too long for this command.
ZIRK_RESULT refuseArgument(const HostCall &hostCall, int argumentIndex, const char *commandName = nullptr);
// Passes a failure to the host's error callback.
void report(ZIRK_RESULT result, Kind kind, const HostCall &hostCall, const char *argumentValues);

// Logs a failed call, reports it to the host's error callback if there is one, and returns `result`.
template <class... Args>
[[gnu::noinline, gnu::cold]] ZIRK_RESULT fail(ZIRK_RESULT result, Kind kind, const HostCall &hostCall,
                                              const Args &...args)
{
    trace(result, hostCall.file, hostCall.line);
    if (isErrorReportWanted())
        report(result, kind, hostCall, ArgumentText(args...).text());
    return result;
}

// --- Calls without a command

// If the argument is an address for a result, sets that result to 0, in case the call fails. Returns false if the
// argument is null but must not be.
template <class Parameter, class Argument> bool clearResult(const Argument &argument)
{
    if constexpr (std::is_pointer_v<Argument>)
    {
        using Value = std::remove_pointer_t<Argument>;
        constexpr bool isNeeded = std::is_reference_v<Parameter> || std::is_same_v<Value, const char>;
        constexpr bool isNumber = std::is_arithmetic_v<Value> && !std::is_same_v<Value, char>;
        if (!argument)
            return !isNeeded;
        if constexpr (!std::is_const_v<Value> && (isNeeded || isNumber))
            *argument = {};
    }
    return true;
}
// Empties a text buffer or a list of the host, in case the call fails.
inline void clearArray() {}
template <class... Rest> void clearArray(char *const &buffer, const int &size, const Rest &...)
{
    if (buffer && size > 0)
        *buffer = 0;
}
template <class Handle> void clearArray(Handle **const &array, const int &capacity, int *const &count)
{
    if (array && capacity > 0 && !count) // without `count`, null pointers tell the host where the list ends
        std::fill_n(array, capacity, nullptr);
}
template <class Argument, class... Rest> void clearArray(const Argument &, const Rest &...rest)
{
    clearArray(rest...);
}
// For getters whose result must not be 0 after a failure: sets the result to `value` instead, and returns the failure.
template <class Value> ZIRK_RESULT setIfFailed(ZIRK_RESULT callResult, Value *result, std::type_identity_t<Value> value)
{
    if (callResult != ZIRK_OK)
        give(result, value);
    return callResult;
}
// Writes two results. The host may pass null for one that it doesn't need.
inline ZIRK_RESULT writeBothResults(float first, float second, float *toFirst, float *toSecond)
{
    give(toFirst, first);
    give(toSecond, second);
    return ZIRK_OK;
}
// Checks a text buffer of the host. If the size is 0, the buffer may be null: the host then only wants to know the
// length of the text. `rule` is what the log shows if the buffer is missing.
ZIRK_RESULT checkBuffer(const char *buffer, int size, const char *rule = "path != 0 || size == 0");
inline ZIRK_RESULT checkLabelBuffer(const char *label, int size)
{
    return checkBuffer(label, size, "label != 0 || size == 0");
}

// Dereferences the host's pointer if the method takes a reference.
template <class Parameter, class Argument> Parameter convertArgument(const Argument &argument)
{
    if constexpr (std::is_reference_v<Parameter>)
        return *argument;
    else
        return argument;
}

// Returns the index of the host's first missing argument, or -1. `isGiven` has one value for each argument of the host:
// what clearResult() or setField() has returned for that argument. C++ evaluates all of these calls before this
// function begins. So every result is cleared, even if an earlier argument is missing.
template <class... Given> int findMissingArgument(Given... isGiven)
{
    int index = 0, missingIndex = -1;
    (..., (missingIndex = missingIndex < 0 && !isGiven ? index : missingIndex, ++index));
    return missingIndex;
}

// Calls a method of the object to which the host's handle belongs. `P` are the types of the method's parameters, and
// `args` are the arguments of the host.
template <class Object, class... P, class Method, class... Args>
ZIRK_RESULT callObject(bool usesAPILock, Method method, const HostCall &hostCall, const Args &...args)
{
    const int missingIndex = findMissingArgument(clearResult<P>(args)...);
    clearArray(args...);
    const auto work = [&]
    {
        Object *object = findObject<Object>(hostCall.handle);
        return object ? std::invoke(method, *object, convertArgument<P>(args)...) : ZIRK_ERR_BAD_HANDLE;
    };
    ZIRK_RESULT result;
    if (missingIndex >= 0)
        result = refuseArgument(hostCall, missingIndex);
    else if (usesAPILock)
        result = withAPILock(hostCall.handle, work);
    else
        result = withoutAPILock(hostCall.handle, work);
    return result == ZIRK_OK ? ZIRK_OK : fail(result, Object::kKind, hostCall, args...);
}
// These overloads deduce the class of the object and the parameter types of the method.
template <class Object, class... P, class... Args>
ZIRK_RESULT callMethodOrFunction(bool usesAPILock, ZIRK_RESULT (Object::*method)(P...), const HostCall &hostCall,
                                 const Args &...args)
{
    return callObject<Object, P...>(usesAPILock, method, hostCall, args...);
}
template <class Object, class... P, class... Args>
ZIRK_RESULT callMethodOrFunction(bool usesAPILock, ZIRK_RESULT (Object::*method)(P...) const, const HostCall &hostCall,
                                 const Args &...args)
{
    return callObject<Object, P...>(usesAPILock, method, hostCall, args...);
}
template <class Object, class... P, class... Args>
ZIRK_RESULT callMethodOrFunction(bool usesAPILock, ZIRK_RESULT (*function)(Object &, P...), const HostCall &hostCall,
                                 const Args &...args)
{
    return callObject<Object, P...>(usesAPILock, function, hostCall, args...);
}
// These two functions run a getter for the host: with the API lock, and without it.
template <auto Method, class... Args> ZIRK_RESULT call(const HostCall &hostCall, const Args &...args)
{
    return callMethodOrFunction(true, Method, hostCall, args...);
}
template <auto Method, class... Args> ZIRK_RESULT callUnlocked(const HostCall &hostCall, const Args &...args)
{
    return callMethodOrFunction(false, Method, hostCall, args...);
}

// --- Commands

// Copies an argument of the host to a field of the command. For a struct, the host passes a pointer. Returns false if
// the argument is missing or invalid.
template <class Field, class Argument> bool setField(Field &field, const Argument &argument)
{
    if constexpr (requires { field.set(argument); })
        return field.set(argument);
    else if constexpr (std::is_same_v<Argument, const Field *>)
        return argument && (field = *argument, true);
    else
        return field = Field(argument), true;
}
// This overload is for a command that returns an object. `returned` is the host's address for the object: it receives
// null now, and the object after the command has succeeded (returnHandle).
template <class T> bool setField(uint32_t &handle, T **const &returned)
{
    return returned && (*returned = nullptr, handle = 0, true);
}
// Returns whether the host has passed a text. If setField has refused it, it is too long.
inline bool isText(const char *const &text)
{
    return text;
}
template <class Argument> bool isText(const Argument &)
{
    return false;
}
// Gives the host the object that the command has returned. For all other arguments, the first overload does nothing.
template <class Field, class Argument> void returnHandle(const Field &, const Argument &) {}
template <class T> void returnHandle(uint32_t handle, T **returned)
{
    *returned = hostPointerOf<T>(handle);
}

// Runs a command for the host. A command may define beforeCall() for preparations that take long. This function runs
// without the API lock, so that other threads aren't blocked. If the command fails afterwards, undoBeforeCall() is
// called.
template <class C, class... Args> ZIRK_RESULT call(const HostCall &hostCall, const Args &...args)
{
    constexpr bool hasBeforeCall = requires(C fields)
    {
        fields.beforeCall();
    };
    Queued<C> command(hostCall.handle);
    const auto fields = argumentsOf(command.fields);
    const int missingIndex =
        std::apply([&](auto &...each) { return findMissingArgument(setField(each, args)...); }, fields);
    const auto work = [&] { return runCommand(command.trim()); }; // trim: without the unused bytes of a text or list
    ZIRK_RESULT result = ZIRK_OK;
    if (missingIndex >= 0)
    {
        const bool areTexts[] = {isText(args)..., false};
        result = refuseArgument(hostCall, missingIndex, areTexts[missingIndex] ? C::kName : nullptr);
    }
    if constexpr (hasBeforeCall)
    {
        if (result == ZIRK_OK) // fails early if the runtime isn't ready
            result = withAPILock(hostCall.handle, [] { return ZIRK_OK; });
        if (result == ZIRK_OK)
            result = command.fields.beforeCall();
        if (result == ZIRK_OK)
        {
            result = withAPILock(hostCall.handle, work);
            if (result != ZIRK_OK)
                command.fields.undoBeforeCall();
        }
    }
    else if (result == ZIRK_OK)
        result = withAPILock(hostCall.handle, work);
    if (result != ZIRK_OK)
        return fail(result, C::kKind, hostCall, args...);
    std::apply([&](auto &...each) { (returnHandle(each, args), ...); }, fields);
    return ZIRK_OK;
}
