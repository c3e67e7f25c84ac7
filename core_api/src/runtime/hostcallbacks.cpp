#include "runtime/hostcallbacks.h"
#include "runtime/os.h"

#include <algorithm>

static constinit thread_local int gCallbackDepth = 0; // nesting depth of system callbacks on this thread

ZIRK_SYSTEM_CALLBACK HostCallbacks::set(uint32_t system, ZIRK_SYSTEM_CALLBACK callback, ZIRK_SYSTEM_CALLBACK_TYPE mask)
{
    Entry &entry = mEntry[system];
    entry.setOrder = ++mLastSetOrder;
    entry.mask = callback ? mask : 0;
    return entry.callback.exchange(callback);
}

void HostCallbacks::waitForCalls(uint32_t system) const
{
    while (gCallbackDepth == 0 && mEntry[system].threadsInside)
        ZIRK_OS_Time_Sleep(1);
}

void HostCallbacks::remove(uint32_t system)
{
    set(system, nullptr, 0);
    mEntry[system].setOrder = 0;
    waitForCalls(system);
    setUserData(system, nullptr);
}

int HostCallbacks::findNewest(ZIRK_SYSTEM_CALLBACK_TYPE type) const
{
    const Entry *newest = std::max_element(std::begin(mEntry), std::end(mEntry),
                                           [](const Entry &a, const Entry &b) { return a.setOrder < b.setOrder; });
    return newest->mask & type ? int(newest - mEntry) : -1;
}

ZIRK_RESULT HostCallbacks::call(ZIRK_SYSTEM_CALLBACK_TYPE type, void *data1, void *data2)
{
    const int newestSystem = findNewest(type);
    return newestSystem < 0 ? ZIRK_OK : call(uint32_t(newestSystem), nullptr, type, data1, data2);
}

ZIRK_RESULT HostCallbacks::call(uint32_t system, ZIRK_SYSTEM *handle, ZIRK_SYSTEM_CALLBACK_TYPE type, void *data1,
                                void *data2)
{
    if (!isWanted(system, type))
        return ZIRK_OK;
    Entry &entry = mEntry[system];
    // Must be raised before the callback is read: remove() first changes the callback, then checks the count.
    ++entry.threadsInside;
    ++gCallbackDepth;
    const ZIRK_SYSTEM_CALLBACK callback = entry.callback;
    const ZIRK_RESULT result = callback ? callback(handle, type, data1, data2, entry.userData) : ZIRK_OK;
    --gCallbackDepth;
    --entry.threadsInside;
    return result;
}
