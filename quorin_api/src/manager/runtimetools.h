// The link between a runtime and external tools, as the runtime sees it. It is implemented above the runtime, in
// monitor/.
#pragma once
#include "runtime/memory.h"

class Manager;

class RuntimeTools
{
public:
    virtual ~RuntimeTools() = default;
    // Called at the end of each pass.
    virtual void update() = 0;
};

// Null if the engine has no link to tools.
ZIRK_RESULT createRuntimeTools(Manager &manager, Owned<RuntimeTools> *tools);
