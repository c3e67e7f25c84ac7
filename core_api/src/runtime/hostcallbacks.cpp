/*
 * Keeps one callback per system and numbers each registration, so that events of no single system
 * go to the latest one. A depth count per thread stops set() from waiting inside a callback.
 */
#include "runtime/hostcallbacks.h"

#include <algorithm>

static constinit thread_local int gCallbackDepth = 0; // nesting depth of system callbacks on this thread

void HostCallbacks::set(uint32_t system, ZIRK_SYSTEM_CALLBACK callback, ZIRK_SYSTEM_CALLBACK_TYPE mask, bool waits)
{
    mEntry[system].setOrder = ++mLastSetOrder;
    mEntry[system].callback.set(callback, mask, waits && gCallbackDepth == 0);
}

void HostCallbacks::remove(uint32_t system)
{
    set(system, nullptr, 0);
    // set() has just given this entry the highest number. With 0, the callback set before it is
    // the newest again.
    mEntry[system].setOrder = 0;
    setUserData(system, nullptr);
}

int HostCallbacks::findNewest(ZIRK_SYSTEM_CALLBACK_TYPE type) const
{
    const Entry *newest = std::max_element(std::begin(mEntry), std::end(mEntry),
                                           [](const Entry &a, const Entry &b) { return a.setOrder < b.setOrder; });
    // Older callbacks are not asked if the newest one doesn't want the type.
    return newest->callback.isWanted(type) ? int(newest - mEntry) : -1;
}

ZIRK_RESULT HostCallbacks::call(ZIRK_SYSTEM_CALLBACK_TYPE type, void *data1, void *data2)
{
    const int newestSystem = findNewest(type);
    return newestSystem < 0 ? ZIRK_OK : call(uint32_t(newestSystem), nullptr, type, data1, data2);
}

ZIRK_RESULT HostCallbacks::call(uint32_t system, ZIRK_SYSTEM *handle, ZIRK_SYSTEM_CALLBACK_TYPE type, void *data1,
                                void *data2)
{
    // A count, because callbacks can nest: after an inner one returns, the thread is still inside
    // the outer one.
    ++gCallbackDepth;
    const ZIRK_RESULT result = mEntry[system].callback.call(handle, type, data1, data2);
    --gCallbackDepth;
    return result;
}
