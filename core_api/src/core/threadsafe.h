// Scopes that hold a lock of an engine system until the end of an exported method. A validate() function enters the
// lock when it checks the host's handle.
//
//     SystemLockScope scope;
//     SystemI *system;
//     ZIRK_TRY(SystemI::validate(handle, &system, &scope));   // from here on the API lock is held
#pragma once
#include "core/locks.h"
#include "runtime/debug.h"

#include <type_traits>

class SystemCore;

// Holds the API lock after lockSystem(), until unlock() or the end of the scope.
class SystemLockScope
{
public:
    SystemLockScope() = default;
    ~SystemLockScope();
    SystemLockScope(const SystemLockScope &) = delete;
    SystemLockScope &operator=(const SystemLockScope &) = delete;

    // Enters the lock of `system`. A scope can lock only one system.
    ZIRK_RESULT lockSystem(SystemCore *system);
    ZIRK_RESULT unlock();

protected:
    explicit SystemLockScope(int crit) : mCrit(crit) {}

private:
    SystemCore *mSystem = nullptr;
    const int mCrit = CRIT_API;
};

// Like SystemLockScope, but for the sound lock.
class SoundLockScope : public SystemLockScope
{
public:
    SoundLockScope() : SystemLockScope(CRIT_SOUND) {}
};

// Calls a method of the object behind a handle, under the API lock. The event runtime does this where the exported
// classes don't offer enough:
//
//     ZIRK_TRY(callLocked(&ChannelGroupI::setClockStopped, group, true));
template <class Object, class Result, class... P, class... Args>
ZIRK_RESULT callLocked(Result (Object::*method)(P...), const void *handle, Args... args)
{
    SystemLockScope scope;
    Object *object;
    ZIRK_REQUIRE_OK(Object::validate(handle, &object, &scope));
    if constexpr (std::is_void_v<Result>)
        return (object->*method)(args...), ZIRK_OK;
    else
        return (object->*method)(args...);
}
