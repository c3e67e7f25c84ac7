#include "runtime/plugin_services.h"

#include "runtime/debug.h"
#include "runtime/memory.h"

void *pluginAlloc(unsigned int size, unsigned int alignment, const char *file, int line)
{
    const bool isValidAlignment = alignment <= 0x10000 && (alignment & (alignment - 1)) == 0;
    return isValidAlignment ? MemPool::global().allocAligned(size, int(alignment), kPluginMemoryType, file, line)
                            : nullptr;
}

void pluginFree(void *memory, const char *file, int line)
{
    MemPool::global().freeAligned(memory, file, line);
}

void pluginLog(ZIRK_DEBUG_FLAGS level, const char *file, int line, const char *function, const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    Debug_LogV(level, file ? file : "", line, nullptr, function ? function : "", format, arguments);
    va_end(arguments);
}
