// The host's system callbacks. Each system has its own callback with its own user data. Some events belong to no single
// system: failed calls, failed allocations, threads that all systems share. They are only reported to the callback that
// was set last, if it wants this type of event. `system` is always an index of Global::mSystem.
#pragma once
#include "runtime/systemcallback.h"
#include "zirk_common.h"

constexpr int ZIRK_SYSTEMI_MAX = 8;

class HostCallbacks
{
public:
    // Sets the callback of a system for all types in `mask`. If `waits` is true, then waits until no other thread is
    // inside the previous callback. Never waits inside a callback, because the calling thread would wait for itself.
    void set(uint32_t system, ZIRK_SYSTEM_CALLBACK callback, ZIRK_SYSTEM_CALLBACK_TYPE mask, bool waits = true);
    void setUserData(uint32_t system, void *userData) { mEntry[system].callback.setUserData(userData); }
    void *userData(uint32_t system) const { return mEntry[system].callback.userData(); }
    // Removes the callback and its user data. Waits until no other thread is inside the callback.
    void remove(uint32_t system);

    bool isWanted(ZIRK_SYSTEM_CALLBACK_TYPE type) const { return findNewest(type) >= 0; }
    bool isWanted(uint32_t system, ZIRK_SYSTEM_CALLBACK_TYPE type) const
    {
        return mEntry[system].callback.isWanted(type);
    }
    // The first function reports an event that belongs to no single system, the second one an event of `system`. They
    // return the callback's result, or ZIRK_OK when no callback wants this type.
    ZIRK_RESULT call(ZIRK_SYSTEM_CALLBACK_TYPE type, void *data1, void *data2);
    ZIRK_RESULT call(uint32_t system, ZIRK_SYSTEM *handle, ZIRK_SYSTEM_CALLBACK_TYPE type, void *data1, void *data2);

private:
    struct Entry
    {
        SystemCallback<ZIRK_SYSTEM_CALLBACK> callback;
        // Numbers the calls of set(): the newest callback has the highest number. 0 before set() and after remove().
        std::atomic<uint32_t> setOrder = 0;
    };
    // The system whose callback was set last; -1 if there is none, or if it doesn't want this type of event.
    int findNewest(ZIRK_SYSTEM_CALLBACK_TYPE type) const;

    Entry mEntry[ZIRK_SYSTEMI_MAX];
    std::atomic<uint32_t> mLastSetOrder = 0;
};
