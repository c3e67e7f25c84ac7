// Locks a system for a call of the host, after a check that the system still exists.
#include "core/threadsafe.h"

#include "core/systemcore.h"
#include "runtime/live_objects.h"

// Whether the host has released the system. The host may still use an object of such a system.
static bool isReleased(const SystemCore *system)
{
    return !gLiveObjects<SystemCore>.contains(system);
}

ZIRK_RESULT SystemLockScope::lockSystem(SystemCore *system)
{
    ZIRK_ASSERT_TEXT(!mSystem && system, "mSystem == 0 && system != 0", ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_REQUIRE(!isReleased(system), ZIRK_ERR_BAD_HANDLE);
    ZIRK_TRY(mCrit == CRIT_API ? system->enterMainUpdateLock() : system->enterCrit(mCrit));
    mSystem = system;
    return ZIRK_OK;
}

ZIRK_RESULT SystemLockScope::unlock()
{
    if (mSystem)
        ZIRK_TRY(mCrit == CRIT_API ? mSystem->leaveMainUpdateLock() : mSystem->leaveCrit(mCrit));
    mSystem = nullptr;
    return ZIRK_OK;
}

SystemLockScope::~SystemLockScope()
{
    const ZIRK_RESULT result = unlock();
    ZIRK_CHECK(result == ZIRK_OK);
}
