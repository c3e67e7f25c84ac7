// The memory and log functions that all plugins can call: DSP units, codecs and outputs. `file` and `line` are the
// plugin's source position.
#pragma once
#include "zirk_common.h"

constexpr ZIRK_MEMORY_TYPE kPluginMemoryType = 16;

// Returns null when there is no memory.
void *pluginAlloc(unsigned int size, unsigned int alignment, const char *file, int line);
void pluginFree(void *memory, const char *file, int line);
void pluginLog(ZIRK_DEBUG_FLAGS level, const char *file, int line, const char *function, const char *format, ...);
