/*
 * Sends a failed call to the host's newest system callback, one report at a time in the whole
 * process, and marks per thread when the runtime itself is working.
 */
#include "runtime/errorcallback.h"

#include <utility>

ZIRK_RESULT invokeErrorCallback(ZIRK_RESULT result, uint32_t instanceType, void *instance, const char *functionname,
                                const char *functionparams)
{
    uint32_t expectedDepth = 0; // calls that fail inside the callback are not reported
    // Only one thread can change 0 to 1. A failure on another thread during the callback is
    // dropped, not queued.
    if (!isErrorReportWanted() || !gGlobal.mErrorCallbackDepth.compare_exchange_strong(expectedDepth, 1))
        return ZIRK_OK;
    ZIRK_ERROR_REPORT report = {result, static_cast<ZIRK_ERRORCALLBACK_INSTANCETYPE>(instanceType), instance,
                                functionname, functionparams};
    const ZIRK_RESULT callbackResult = gGlobal.mHostCallbacks.call(ZIRK_SYSTEM_CALLBACK_ERROR, &report, nullptr);
    gGlobal.mErrorCallbackDepth = 0;
    return callbackResult;
}

[[gnu::tls_model("initial-exec")]] static constinit thread_local bool gIsRuntimeWork = false;

// Keeps the previous value, so the end of a nested scope leaves the outer one active.
RuntimeWorkScope::RuntimeWorkScope() : mWasActive(std::exchange(gIsRuntimeWork, true)) {}

RuntimeWorkScope::~RuntimeWorkScope()
{
    gIsRuntimeWork = mWasActive;
}

bool RuntimeWorkScope::isActive()
{
    return gIsRuntimeWork;
}
