#include "runtime/hostcallbacks.h"
#include "runtime/os.h"

static constinit thread_local int gDepth = 0; // nesting depth of system callbacks on this thread

ZIRK_SYSTEM_CALLBACK HostCallbacks::set(uint32_t system, ZIRK_SYSTEM_CALLBACK callback, ZIRK_SYSTEM_CALLBACK_TYPE mask)
{
    Entry &entry = mEntry[system];
    entry.order = ++mOrder;
    entry.mask = callback ? mask : 0;
    return entry.callback.exchange(callback);
}

void HostCallbacks::waitForCalls(uint32_t system) const
{
    while (gDepth == 0 && mEntry[system].calls)
        ZIRK_OS_Time_Sleep(1);
}

void HostCallbacks::remove(uint32_t system)
{
    set(system, nullptr, 0);
    waitForCalls(system);
    setUserData(system, nullptr);
}

int HostCallbacks::find(ZIRK_SYSTEM_CALLBACK_TYPE type) const
{
    int last = -1;
    for (int i = 0; i < ZIRK_SYSTEMI_MAX; ++i)
        if (mEntry[i].mask.load(std::memory_order_relaxed) & type &&
            (last < 0 || int32_t(mEntry[i].order - mEntry[last].order) > 0))
            last = i;
    return last;
}

ZIRK_RESULT HostCallbacks::call(ZIRK_SYSTEM_CALLBACK_TYPE type, void *data1, void *data2)
{
    const int last = find(type);
    return last < 0 ? ZIRK_OK : call(uint32_t(last), nullptr, type, data1, data2);
}

ZIRK_RESULT HostCallbacks::call(uint32_t system, ZIRK_SYSTEM *handle, ZIRK_SYSTEM_CALLBACK_TYPE type, void *data1,
                                void *data2)
{
    if (!isWanted(system, type))
        return ZIRK_OK;
    Entry &entry = mEntry[system];
    // Must be raised before the callback is read: remove() first changes the callback, then checks the count.
    ++entry.calls;
    ++gDepth;
    const ZIRK_SYSTEM_CALLBACK callback = entry.callback;
    const ZIRK_RESULT answer = callback ? callback(handle, type, data1, data2, entry.userData) : ZIRK_OK;
    --gDepth;
    --entry.calls;
    return answer;
}
