// The interface through which a runtime updates its connections to external tools, such as a profiler or an authoring
// tool. Implemented in monitor/.
#pragma once
#include "runtime/memory.h"

class Manager;

class RuntimeTools
{
public:
    virtual ~RuntimeTools() = default;
    // Called at the end of each update pass.
    virtual void update() = 0;
    // Called when an authoring tool has sent content of another project than the one whose banks are loaded. Ignores
    // what the tool sends from then on.
    virtual void ignoreLiveUpdates() = 0;
};

// Returns null if the engine was initialised without connections to tools.
ZIRK_RESULT createRuntimeTools(Manager &manager, Owned<RuntimeTools> *tools);
