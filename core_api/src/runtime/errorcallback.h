// Tells the host of a failed call, with the call's name and arguments, when it asked for that.
#pragma once
#include "runtime/global.h"

// True when the host wants error reports. Otherwise the text of the arguments need not be built.
inline bool errorCallbackArmed()
{
    return gGlobal.mHostCallbacks.isWanted(ZIRK_SYSTEM_CALLBACK_ERROR);
}

// `functionname` is class and method: "System::playSound". A call that the host makes from inside the callback and
// that fails is not reported.
ZIRK_RESULT invokeErrorCallback(ZIRK_RESULT result, uint32_t instanceType, void *instance, const char *functionname,
                                const char *functionparams);
