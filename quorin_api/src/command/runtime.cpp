#include "command/runtime.h"

#include "runtime/errorcallback.h"
#include "runtime/os.h"

std::atomic<Runtime *> gRuntimes[kMaxRuntimes];
constinit RuntimeScope::Gate RuntimeScope::gGates[kMaxRuntimes];

void reportFailure(ZIRK_RESULT result, Kind kind, uint32_t object, const char *method, const char *arguments)
{
    // The error callback's instance types are in the order of Kind.
    constexpr uint32_t kTypeOffset = ZIRK_ERRORCALLBACK_INSTANCETYPE_QUORIN_SYSTEM - uint32_t(Kind::System);
    invokeErrorCallback(result, kTypeOffset + uint32_t(kind), hostPointerOf<void>(object), method, arguments);
}

bool RuntimeScope::close(int runtimeIndex)
{
    Gate &gate = gGates[runtimeIndex];
    if (gate.isClosed.exchange(true))
        return false;
    while (gate.calls > 1) // the call that releases the runtime counts as one
        ZIRK_OS_Time_Sleep(1);
    return true;
}
