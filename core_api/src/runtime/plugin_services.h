// What the state records of units, codecs and outputs offer alike. `file` says who asks.
#pragma once
#include "zirk_common.h"

constexpr ZIRK_MEMORY_TYPE kPluginMemory = 16;

// Null when there is no room.
void *pluginAlloc(unsigned int size, unsigned int align, const char *file, int line);
void pluginFree(void *memory, const char *file, int line);
void pluginLog(ZIRK_DEBUG_FLAGS level, const char *file, int line, const char *function, const char *format, ...);
