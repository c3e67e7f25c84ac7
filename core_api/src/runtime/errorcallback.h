// Reports a failed API call to the host's system callback, with the name and arguments of the call.
#pragma once
#include "runtime/global.h"

// Whether the host wants error reports. If not, callers can save the time to format the arguments.
inline bool isErrorReportWanted()
{
    return gGlobal.mHostCallbacks.isWanted(ZIRK_SYSTEM_CALLBACK_ERROR);
}

// `functionname` has the form "System::playSound". Calls that fail while the host's error callback is running are not
// reported.
ZIRK_RESULT invokeErrorCallback(ZIRK_RESULT result, uint32_t instanceType, void *instance, const char *functionname,
                                const char *functionparams);

// Exists while the calling thread does the work of an event runtime. The runtime still calls its channels when their
// sounds may have ended. The host has not made these calls, so they are not reported when they fail.
class RuntimeWorkScope
{
public:
    RuntimeWorkScope();
    ~RuntimeWorkScope();
    RuntimeWorkScope(const RuntimeWorkScope &) = delete;
    RuntimeWorkScope &operator=(const RuntimeWorkScope &) = delete;

    static bool isActive(); // for the calling thread

private:
    const bool mWasActive;
};
