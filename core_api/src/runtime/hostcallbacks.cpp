#include "runtime/hostcallbacks.h"
#include "runtime/os.h"

#include <algorithm>

static constinit thread_local int gCallbackDepth = 0; // nesting depth of system callbacks on this thread

// Returns immediately when the calling thread itself is inside a callback, because it would wait for itself.
void HostCallbacks::Callback::waitForCalls() const
{
    while (gCallbackDepth == 0 && threadsInside)
        ZIRK_OS_Time_Sleep(1);
}

void HostCallbacks::set(uint32_t system, ZIRK_SYSTEM_CALLBACK callback, ZIRK_SYSTEM_CALLBACK_TYPE mask, bool waits)
{
    Entry &entry = mEntry[system];
    const int previousIndex = entry.current;
    Callback &previous = entry.callbacks[previousIndex];
    Callback &next = entry.callbacks[1 - previousIndex];
    if (waits)
        next.waitForCalls(); // the last call of set() may not have waited
    next.function = callback;
    entry.setOrder = ++mLastSetOrder;
    entry.mask = callback ? mask : 0;
    entry.current = 1 - previousIndex;
    if (waits)
        previous.waitForCalls();
}

void HostCallbacks::remove(uint32_t system)
{
    set(system, nullptr, 0);
    mEntry[system].setOrder = 0;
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

HostCallbacks::Callback &HostCallbacks::enterCurrent(Entry &entry)
{
    for (;;)
    {
        const int current = entry.current;
        Callback &callback = entry.callbacks[current];
        ++callback.threadsInside;
        // set() first changes the current callback, then reads the count. So if the callback is still current here,
        // set() will wait for this thread.
        if (entry.current == current)
            return callback;
        --callback.threadsInside;
    }
}

ZIRK_RESULT HostCallbacks::call(uint32_t system, ZIRK_SYSTEM *handle, ZIRK_SYSTEM_CALLBACK_TYPE type, void *data1,
                                void *data2)
{
    if (!isWanted(system, type))
        return ZIRK_OK;
    Entry &entry = mEntry[system];
    Callback &callback = enterCurrent(entry);
    ++gCallbackDepth;
    const ZIRK_SYSTEM_CALLBACK function = callback.function;
    const ZIRK_RESULT result = function ? function(handle, type, data1, data2, entry.userData) : ZIRK_OK;
    --gCallbackDepth;
    --callback.threadsInside;
    return result;
}
