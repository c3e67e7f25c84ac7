// What a runtime has of the room above it that shows it to tools.
#pragma once
#include "runtime/memory.h"

class Manager;

class RuntimeTools
{
public:
    virtual ~RuntimeTools() = default;
    // At the end of each pass.
    virtual void update() = 0;
};

// Null when the engine has no link to tools. `monitor/` has it.
ZIRK_RESULT createRuntimeTools(Manager &manager, Owned<RuntimeTools> *tools);
