#include "runtime/plugin_services.h"

#include "runtime/debug.h"
#include "runtime/memory.h"

void *pluginAlloc(unsigned int size, unsigned int align, const char *file, int line)
{
    const bool isPower = align <= 0x10000 && (align & (align - 1)) == 0;
    return isPower ? MemPool::global().allocAligned(size, int(align), kPluginMemory, file, line) : nullptr;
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
