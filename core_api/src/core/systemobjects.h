// Finds the engine system that an object belongs to, without reading the object. A system may free an object while the
// host still uses its handle; an event that ends frees its units, for example. So the system must be locked before the
// object is read.
#pragma once
#include "core/systemcore.h"
#include "core/threadsafe.h"
#include "runtime/global.h"
#include "runtime/hostcallbacks.h"
#include "runtime/live_objects.h"

// The objects of one class, in all systems of the process.
class SystemObjects
{
public:
    // Returns false when there is no memory.
    bool add(const void *object, SystemCore *system)
    {
        mSystems[system->mSystemIndex] = system;
        return mObjects[system->mSystemIndex].add(object);
    }
    void remove(const void *object, const SystemCore *system) { mObjects[system->mSystemIndex].remove(object); }

    // Returns the system that the object belongs to; null if the address is not registered.
    SystemCore *systemOf(const void *object) const
    {
        for (int i = 0; i < ZIRK_SYSTEMI_MAX; ++i)
            if (mObjects[i].contains(object))
                return mSystems[i];
        return nullptr;
    }
    bool contains(const void *object) const { return systemOf(object); }
    // Locks the object's system, if `scope` isn't null. Returns ZIRK_ERR_BAD_HANDLE when the object has been freed.
    ZIRK_RESULT lockSystemOf(const void *object, SystemLockScope *scope) const
    {
        SystemCore *const system = systemOf(object);
        ZIRK_REQUIRE(system, ZIRK_ERR_BAD_HANDLE);
        if (!scope)
            return ZIRK_OK;
        ZIRK_TRY(scope->lockSystem(system));
        return systemOf(object) == system ? ZIRK_OK : ZIRK_ERR_BAD_HANDLE; // it may have been freed before the lock
    }

private:
    LiveObjects mObjects[ZIRK_SYSTEMI_MAX];
    // The system at each index. Stays set after the system was released.
    std::atomic<SystemCore *> mSystems[ZIRK_SYSTEMI_MAX] = {};
};

// All objects of the class Object that exist.
template <class Object> constinit inline SystemObjects gSystemObjects;

// Gets the object of a host's handle, and locks the object's system if `scope` isn't null. Returns ZIRK_ERR_BAD_HANDLE,
// and a null object, when the object has been freed.
template <class Object> ZIRK_RESULT findObjectOf(const void *handle, Object **object, SystemLockScope *scope)
{
    ZIRK_REQUIRE(object, ZIRK_ERR_BAD_ARGUMENT);
    const ZIRK_RESULT result = gSystemObjects<Object>.lockSystemOf(handle, scope);
    *object = result == ZIRK_OK ? static_cast<Object *>(const_cast<void *>(handle)) : nullptr;
    return result;
}
