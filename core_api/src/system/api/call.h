// What every exported method does: checks the handle, takes the lock, calls the method of the implementation, and
// traces and reports a failure.
//
//     ZIRK_RESULT System::playSound(Sound *sound, ChannelGroup *channelgroup, bool paused, Channel **channel)
//     { return call<&SystemI::playSound>(this, sound, channelgroup, paused, channel); }
//
// If a parameter of the implementation is a reference, the call fails when the host passes null for it. A getter for a
// plain member needs no method in the implementation:
//
//     ZIRK_RESULT SoundGroup::getVolume(float *volume)
//     { return call<getMember<&SoundGroupI::mVolume>>(this, volume); }
//
// Handles among the arguments are converted to pointers to the engine's objects. Handles of released objects are
// refused. Some arguments are wrapped in a struct that converts or prints them in its own way: hidden(0), for example,
// passes 0 to the method, but is not printed in error reports. If such a struct has a method afterSuccess(), this
// method is called when the exported method has succeeded.
#pragma once
#include "channel/channelgroupi.h"
#include "channel/channeli.h"
#include "dsp/dsp_connectioni.h"
#include "runtime/errorcallback.h"
#include "runtime/formatarg.h"
#include "runtime/member.h"
#include "sound/soundgroupi.h"
#include "sound/soundi.h"
#include "system/systemi.h"
#include "zirk.hpp"

#include <functional>

// The handle that the host has passed, and the exported method that it has called, with file and line.
struct CallSite
{
    CallSite(const void *handle, const char *method = __builtin_FUNCTION(), const char *file = __builtin_FILE(),
             int line = __builtin_LINE())
        : handle(handle), method(method), file(file), line(line)
    {
    }

    const void *handle;
    const char *method;
    const char *file;
    int line;
};

// The exported class that belongs to an implementation, for error reports.
struct ExportedClass
{
    const char *name;
    ZIRK_ERRORCALLBACK_INSTANCETYPE type;
};
template <class Object> constexpr ExportedClass kExportedClass = {};
template <> inline constexpr ExportedClass kExportedClass<SystemI> = {"System", ZIRK_ERRORCALLBACK_INSTANCETYPE_SYSTEM};
template <>
inline constexpr ExportedClass kExportedClass<ChannelI> = {"Channel", ZIRK_ERRORCALLBACK_INSTANCETYPE_CHANNEL};
template <>
inline constexpr ExportedClass kExportedClass<ChannelGroupI> = {"ChannelGroup",
                                                                ZIRK_ERRORCALLBACK_INSTANCETYPE_CHANNELGROUP};
template <>
inline constexpr ExportedClass kExportedClass<ChannelControlI> = {"ChannelControl",
                                                                  ZIRK_ERRORCALLBACK_INSTANCETYPE_CHANNELCONTROL};
template <> inline constexpr ExportedClass kExportedClass<SoundI> = {"Sound", ZIRK_ERRORCALLBACK_INSTANCETYPE_SOUND};
template <>
inline constexpr ExportedClass kExportedClass<SoundGroupI> = {"SoundGroup", ZIRK_ERRORCALLBACK_INSTANCETYPE_SOUNDGROUP};
template <> inline constexpr ExportedClass kExportedClass<DSPI> = {"DSP", ZIRK_ERRORCALLBACK_INSTANCETYPE_DSP};
template <>
inline constexpr ExportedClass kExportedClass<DSPConnectionI> = {"DSPConnection",
                                                                 ZIRK_ERRORCALLBACK_INSTANCETYPE_DSPCONNECTION};
template <>
inline constexpr ExportedClass kExportedClass<ReverbI> = {"Reverb3D", ZIRK_ERRORCALLBACK_INSTANCETYPE_REVERB3D};

// The class of the object on which a method is called. For methods that SystemI inherits, this is SystemI.
template <class Method> struct ObjectOf;
template <class Object, class... P> struct ObjectOf<ZIRK_RESULT (Object::*)(P...)>
{
    using Type = std::conditional_t<std::is_base_of_v<Object, SystemI>, SystemI, Object>;
};
template <class Object, class... P>
struct ObjectOf<ZIRK_RESULT (*)(Object &, P...)> : ObjectOf<ZIRK_RESULT (Object::*)(P...)>
{
};

// --- Arguments.

// An argument that is passed to the method, but not printed in error reports.
template <class T> struct Hidden
{
    T value;
    T methodArgument() const { return value; }
    void printTo(ArgumentText &) const {}
};
template <class T> Hidden<T> hidden(T value)
{
    return {value};
}

// Sets the result of a getter to 0 before the call, so that the result is 0 if the call fails.
template <class T> T *cleared(T *out)
{
    if (out)
        *out = {};
    return out;
}

// An argument in a struct that converts and prints it, such as Hidden.
template <class Argument>
concept WrappedArgument = requires(const Argument &argument)
{
    argument.methodArgument();
};

inline SystemCore *systemOf(SystemI *system)
{
    return system;
}
template <class Object> SystemCore *systemOf(Object *object)
{
    return object->mSystem;
}

// Checks a handle among the arguments. Accepts null, because the method itself checks whether null is valid. Refuses
// objects that belong to another system than `target`.
template <class Object, class Target, class Handle> ZIRK_RESULT checkHandle(Target *target, Handle *handle)
{
    if (!handle)
        return ZIRK_OK;
    Object *object;
    const ZIRK_RESULT result = Object::validate(handle, &object, nullptr);
    ZIRK_REQUIRE(result == ZIRK_OK, result);
    return systemOf(object) == systemOf(target) ? ZIRK_OK : ZIRK_ERR_BAD_ARGUMENT;
}
// Checks an argument if it is a handle. All other arguments are accepted here.
template <class Target, class Argument> ZIRK_RESULT checkArgument(Target *, const Argument &)
{
    return ZIRK_OK;
}
template <class Target> ZIRK_RESULT checkArgument(Target *target, ZIRK::Sound *const &sound)
{
    return checkHandle<SoundI>(target, sound);
}
template <class Target> ZIRK_RESULT checkArgument(Target *target, ZIRK::SoundGroup *const &group)
{
    return checkHandle<SoundGroupI>(target, group);
}
template <class Target> ZIRK_RESULT checkArgument(Target *target, ZIRK::ChannelGroup *const &group)
{
    return checkHandle<ChannelGroupI>(target, group);
}
template <class Target> ZIRK_RESULT checkArgument(Target *target, ZIRK::DSP *const &dsp)
{
    return checkHandle<DSPI>(target, dsp);
}
template <class Target> ZIRK_RESULT checkArgument(Target *target, ZIRK::DSPConnection *const &connection)
{
    return checkHandle<DSPConnectionI>(target, connection);
}

// A pointer to an exported class has the same value as the pointer to its implementation, so it only needs a cast.
template <class T> constexpr bool kIsHandle = false;
template <class T> constexpr bool kIsHandle<T *> = kIsHandle<T>;
template <> inline constexpr bool kIsHandle<ZIRK::System> = true;
template <> inline constexpr bool kIsHandle<ZIRK::Sound> = true;
template <> inline constexpr bool kIsHandle<ZIRK::SoundGroup> = true;
template <> inline constexpr bool kIsHandle<ZIRK::Channel> = true;
template <> inline constexpr bool kIsHandle<ZIRK::ChannelGroup> = true;
template <> inline constexpr bool kIsHandle<ZIRK::DSP> = true;
template <> inline constexpr bool kIsHandle<ZIRK::DSPConnection> = true;
template <> inline constexpr bool kIsHandle<ZIRK::Geometry> = true;
template <> inline constexpr bool kIsHandle<ZIRK::Reverb3D> = true;

// False if the method's parameter is a reference, but the host has passed null for it.
template <class Parameter, class Argument> bool isRequiredPointerSet(const Argument &argument)
{
    if constexpr (WrappedArgument<Argument>)
        return isRequiredPointerSet<Parameter>(argument.methodArgument());
    else if constexpr (std::is_reference_v<Parameter>)
        return argument != nullptr;
    else
        return true;
}

// Converts an argument of the host to the type of the method's parameter.
template <class Parameter, class Argument> Parameter convertTo(const Argument &argument)
{
    if constexpr (WrappedArgument<Argument>)
        return convertTo<Parameter>(argument.methodArgument());
    else if constexpr (std::is_reference_v<Parameter>)
        return *convertTo<std::remove_reference_t<Parameter> *>(argument);
    else if constexpr (kIsHandle<Argument> && !std::is_convertible_v<Argument, Parameter>)
        return reinterpret_cast<Parameter>(argument);
    else
        return argument;
}

template <class Argument> void afterSuccess(const Argument &argument)
{
    if constexpr (requires { argument.afterSuccess(); })
        argument.afterSuccess();
}

// Checks and converts the arguments, and calls the method. `P` are the types of the method's parameters.
template <class... P, class Object, class Method, class... Args>
ZIRK_RESULT checkAndInvoke(Object *object, Method method, const Args &...args)
{
    ZIRK_RESULT result = ZIRK_OK;
    ((result = result == ZIRK_OK ? checkArgument(object, args) : result), ...);
    if (result == ZIRK_OK)
        result = (isRequiredPointerSet<P>(args) && ...) ? std::invoke(method, *object, convertTo<P>(args)...)
                                                        : ZIRK_ERR_BAD_ARGUMENT;
    if (result == ZIRK_OK)
        (afterSuccess(args), ...);
    return result;
}
// Calls checkAndInvoke() with the parameter types of `method`, which is a method or a function whose first parameter is
// the object.
template <class Object, class Base, class... P, class... Args>
ZIRK_RESULT invokeMethod(Object *object, ZIRK_RESULT (Base::*method)(P...), const Args &...args)
{
    return checkAndInvoke<P...>(object, method, args...);
}
template <class Object, class Base, class... P, class... Args>
ZIRK_RESULT invokeMethod(Object *object, ZIRK_RESULT (*function)(Base &, P...), const Args &...args)
{
    return checkAndInvoke<P...>(object, function, args...);
}

// --- Failures.

void callErrorCallback(ZIRK_RESULT result, const CallSite &site, const ExportedClass &exported,
                       const ArgumentText &arguments);

// Logs a failure, reports it to the host's error callback, and returns `result`.
template <class Object, class... Args>
[[gnu::noinline, gnu::cold]] ZIRK_RESULT reportFailure(ZIRK_RESULT result, const CallSite &site, const Args &...args)
{
    trace(result, site.file, site.line);
    if (isErrorReportWanted())
        callErrorCallback(result, site, kExportedClass<Object>, ArgumentText(args...));
    return result;
}

// --- Calling a method.

// Whether the event runtime calls a channel, and not the host. Only the handles of channels are odd numbers.
inline bool isChannelOfRuntime(const void *handle)
{
    return uintptr_t(handle) & 1 && RuntimeWorkScope::isActive();
}

// Finds the object that belongs to a handle. Some classes have no lock, so their validate() has no `scope`.
template <class Object, class Scope> ZIRK_RESULT resolveHandle(const void *handle, Object **object, Scope scope)
{
    if constexpr (requires { Object::validate(handle, object, scope); })
        return Object::validate(handle, object, scope);
    else
        return Object::validate(handle, object);
}

// Finds the object, calls the method, and reports a failure. `scope` takes the API lock; if it is null, no lock is
// taken.
template <auto Method, class... Args>
ZIRK_RESULT callWithScope(SystemLockScope *scope, const CallSite &site, const Args &...args)
{
    using Object = typename ObjectOf<decltype(Method)>::Type;
    Object *object = nullptr;
    ZIRK_RESULT result = resolveHandle(site.handle, &object, scope);
    if (result != ZIRK_OK && isChannelOfRuntime(site.handle)) // the channel has ended: see RuntimeWorkScope
    {
        trace(result, site.file, site.line);
        return result;
    }
    if (result == ZIRK_OK)
        result = invokeMethod(object, Method, args...);
    return result == ZIRK_OK ? ZIRK_OK : reportFailure<Object>(result, site, args...);
}

// Calls a method under the API lock. The lock is held until a failure has been reported.
template <auto Method, class... Args> ZIRK_RESULT call(CallSite site, Args... args)
{
    SystemLockScope scope;
    return callWithScope<Method>(&scope, site, args...);
}

// Calls a method without the API lock.
template <auto Method, class... Args> ZIRK_RESULT callUnlocked(CallSite site, Args... args)
{
    return callWithScope<Method>(nullptr, site, args...);
}

// Calls a method without the API lock, and neither logs nor reports a failure.
template <auto Method, class... Args> ZIRK_RESULT callSilently(const void *handle, Args... args)
{
    typename ObjectOf<decltype(Method)>::Type *object = nullptr;
    const ZIRK_RESULT result = resolveHandle(handle, &object, nullptr);
    return result == ZIRK_OK ? invokeMethod(object, Method, args...) : result;
}

// Selects one of several methods of the same name: overload<ZIRK_RESULT(int)>(&SystemI::method).
template <class Signature, class Object> constexpr auto overload(Signature Object::*method)
{
    return method;
}
