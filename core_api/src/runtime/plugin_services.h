// The memory and log functions that the engine offers to all plugins: DSP units, codecs and outputs. `file` and `line`
// state where the plugin calls them.
#pragma once
#include "zirk_common.h"

constexpr ZIRK_MEMORY_TYPE kPluginMemory = 16;

// Null when there is no memory.
void *pluginAlloc(unsigned int size, unsigned int align, const char *file, int line);
void pluginFree(void *memory, const char *file, int line);
void pluginLog(ZIRK_DEBUG_FLAGS level, const char *file, int line, const char *function, const char *format, ...);
