// Registers the objects that a system may free while a host still uses their handles: an ending event frees its units,
// for example. The system of an object is found without reading the object, so it can be locked before the object is
// touched.
#pragma once
#include "core/systemcore.h"
#include "core/threadsafe.h"
#include "runtime/global.h"
#include "runtime/hostcallbacks.h"
#include "runtime/live_objects.h"

class SystemObjects
{
public:
    bool add(const void *object, SystemCore *system)
    {
        mSystems[system->mSystemIndex] = system;
        return mObjects[system->mSystemIndex].add(object);
    }
    void remove(const void *object, const SystemCore *system) { mObjects[system->mSystemIndex].remove(object); }

    // Null for an address that is not registered.
    SystemCore *systemOf(const void *object) const
    {
        for (int i = 0; i < ZIRK_SYSTEMI_MAX; ++i)
            if (mObjects[i].contains(object))
                return mSystems[i];
        return nullptr;
    }
    bool contains(const void *object) const { return systemOf(object); }
    // Locks the object's system, if there is a scope for that. ZIRK_ERR_BAD_HANDLE when the object has been freed by
    // then.
    template <class Scope> ZIRK_RESULT lockSystemOf(const void *object, Scope *scope) const
    {
        SystemCore *const system = systemOf(object);
        ZIRK_REQUIRE(system, ZIRK_ERR_BAD_HANDLE);
        if (scope)
            ZIRK_TRY(scope->lockSystem(system));
        return systemOf(object) == system ? ZIRK_OK : ZIRK_ERR_BAD_HANDLE;
    }

private:
    LiveObjects mObjects[ZIRK_SYSTEMI_MAX];
    std::atomic<SystemCore *> mSystems[ZIRK_SYSTEMI_MAX] = {};
};

template <class Object> constinit inline SystemObjects gSystemObjects;

// The object behind a host's handle, with its system locked if there is a scope. Null for a stale handle.
template <class Object, class Scope> ZIRK_RESULT findObjectOf(const void *handle, Object **object, Scope *scope)
{
    ZIRK_REQUIRE(object, ZIRK_ERR_BAD_ARGUMENT);
    const ZIRK_RESULT result = gSystemObjects<Object>.lockSystemOf(handle, scope);
    *object = result == ZIRK_OK ? static_cast<Object *>(const_cast<void *>(handle)) : nullptr;
    return result;
}
