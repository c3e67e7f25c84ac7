// Reports a failed call to the host, with the call's name and arguments, if the host has asked for such reports.
#pragma once
#include "runtime/global.h"

// True when the host wants error reports. Otherwise the text of the arguments need not be built.
inline bool errorCallbackArmed()
{
    return gGlobal.mHostCallbacks.isWanted(ZIRK_SYSTEM_CALLBACK_ERROR);
}

// `functionname` is class and method: "System::playSound". Calls that fail while the host's error callback is running
// are not reported.
ZIRK_RESULT invokeErrorCallback(ZIRK_RESULT result, uint32_t instanceType, void *instance, const char *functionname,
                                const char *functionparams);
