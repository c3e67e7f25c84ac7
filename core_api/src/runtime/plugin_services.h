// The memory and log functions that all plugins can call: DSP units, codecs and outputs. `file` and `line` are the
// plugin's source position.
#pragma once
#include "zirk_common.h"

constexpr ZIRK_MEMORY_TYPE kPluginMemoryType = 16; // tells the host's allocator that the memory is for a plugin

// Returns null when there is no memory, or when `alignment` is neither 0 nor a power of two up to 65536.
void *pluginAlloc(unsigned int size, unsigned int alignment, const char *file, int line);
void pluginFree(void *memory, const char *file, int line);
void pluginLog(ZIRK_DEBUG_FLAGS level, const char *file, int line, const char *function, const char *format, ...);
