#include "command/runtime.h"

#include "runtime/os.h"

std::atomic<Runtime *> gRuntimes[kMaxRuntimes];
constinit RuntimeScope::Gate RuntimeScope::gGates[kMaxRuntimes];

bool RuntimeScope::close(int runtime)
{
    Gate &gate = gGates[runtime];
    if (gate.isClosed.exchange(true))
        return false;
    while (gate.calls > 1) // the one that asks for it stays
        ZIRK_OS_Time_Sleep(1);
    return true;
}
