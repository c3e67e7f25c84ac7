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
