// Scopes that hold a lock of an engine system until the end of an exported method. A validate() function enters the
// lock when it checks the host's handle.
//
//     SystemLockScope scope;
//     SystemI *system;
//     ZIRK_TRY(SystemI::validate(handle, &system, &scope));   // from here on the API lock is held
#pragma once
#include "zirk_common.h"

class SystemCore;

// Holds the API lock after lockSystem(), until unlock() or the end of the scope.
class SystemLockScope
{
public:
    SystemLockScope() = default;
    ~SystemLockScope();
    SystemLockScope(const SystemLockScope &) = delete;
    SystemLockScope &operator=(const SystemLockScope &) = delete;

    // Enters the API lock of `system`. A scope can lock only one system.
    ZIRK_RESULT lockSystem(SystemCore *system);
    ZIRK_RESULT unlock();

private:
    SystemCore *mSystem = nullptr;
};

// Like SystemLockScope, but for the sound lock (CRIT_SOUND).
class SoundLockScope
{
public:
    SoundLockScope() = default;
    ~SoundLockScope();
    SoundLockScope(const SoundLockScope &) = delete;
    SoundLockScope &operator=(const SoundLockScope &) = delete;

    ZIRK_RESULT lockSystem(SystemCore *system);

private:
    SystemCore *mSystem = nullptr;
};
