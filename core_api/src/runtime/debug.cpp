// The log. Each line is built on the stack and written with one call. This code must not enter a lock or allocate
// memory, because the memory pool writes to the log, too.
#include "runtime/debug.h"
#include "runtime/global.h"
#include "runtime/strings.h"
#include "zirk.h"

#include <cstring>

static std::atomic<int32_t> gDisableAssertCount = 0; // calls of disableAssert() without their enableAssert()

// Returns "codec_wav" for "core_api/src/codec/codec_wav.cpp".
static const char *sourceName(char (&name)[128], const char *file)
{
    const char *slash = strrchr(file, '/');
    ZIRK_strcpy_safe(name, slash ? slash + 1 : file, sizeof name);
    if (char *dot = strrchr(name, '.'))
        *dot = 0;
    return name;
}

void Debug_LogV(ZIRK_DEBUG_FLAGS flags, const char *file, int line, const char *className, const char *function,
                const char *format, va_list arguments)
{
    const ZIRK_DEBUG_FLAGS wantedFlags = gGlobal.mDebugFlags.load(std::memory_order_relaxed);
    if (!(wantedFlags & flags))
        return;

    const bool isTrace = flags == ZIRK_DEBUG_TYPE_TRACE;
    char source[128] = "";
    char sourceColumn[128] = "";
    sourceName(source, file);
    if (wantedFlags & ZIRK_DEBUG_DISPLAY_LINENUMBERS || isTrace)
    {
        char location[128];
        ZIRK_snprintf(location, sizeof location, "%s(%d)", source, line);
        ZIRK_snprintf(sourceColumn, sizeof sourceColumn, "%-60s : ", location);
    }

    char threadColumn[32] = "";
    if (wantedFlags & ZIRK_DEBUG_DISPLAY_THREAD)
    {
        uint64_t id;
        ZIRK_OS_Thread_GetCurrentID(&id);
        ZIRK_snprintf(threadColumn, sizeof threadColumn, "TID %5d : ", int(id));
    }

    char timeColumn[32] = "";
    if (wantedFlags & ZIRK_DEBUG_DISPLAY_TIMESTAMPS)
    {
        const uint32_t now = nowMs();
        const uint32_t previous = gGlobal.mDebugLastTime.exchange(now, std::memory_order_relaxed);
        ZIRK_snprintf(timeColumn, sizeof timeColumn, "%8u ms %+5d : ", now, previous ? int(now - previous) : 0);
    }

    char functionText[128];
    if (className)
        ZIRK_snprintf(functionText, sizeof functionText, "%s::%s", className, function);
    else
        ZIRK_strcpy_safe(functionText, function, sizeof functionText);
    char functionColumn[128] = "";
    if (!isTrace)
        ZIRK_snprintf(functionColumn, sizeof functionColumn, "%-40s : ", functionText);

    char text[512];
    char message[512];
    ZIRK_vsnprintf(text, sizeof text, format, arguments);
    ZIRK_snprintf(message, sizeof message, "%*s%s", int(gGlobal.mDebugIndent.load(std::memory_order_relaxed)), "",
                  text);

    const int mode = gGlobal.mDebugMode.load(std::memory_order_acquire);
    if (mode == ZIRK_DEBUG_MODE_CALLBACK)
    {
        if (const ZIRK_DEBUG_CALLBACK callback = gGlobal.mDebugCallback.load(std::memory_order_relaxed))
            callback(flags, source, line, functionText, message);
        return;
    }
    const char *levelTag = flags & ZIRK_DEBUG_LEVEL_ERROR     ? "[ERR] "
                           : flags & ZIRK_DEBUG_LEVEL_WARNING ? "[WRN] "
                                                              : "[LOG] ";
    ZIRK_snprintf(text, sizeof text, "%s%s%s%s%s%s", sourceColumn, threadColumn, timeColumn, levelTag, functionColumn,
                  message);
    if (mode == ZIRK_DEBUG_MODE_TTY)
        ZIRK_OS_Debug_Write(text);
    else if (mode == ZIRK_DEBUG_MODE_FILE)
        ZIRK_OS_LogFile_Write(text);
}

void Debug_Log(ZIRK_DEBUG_FLAGS flags, const char *file, int line, const char *className, const char *function,
               const char *format, ...)
{
    if (!(gGlobal.mDebugFlags.load(std::memory_order_relaxed) & flags))
        return;
    va_list arguments;
    va_start(arguments, format);
    Debug_LogV(flags, file, line, className, function, format, arguments);
    va_end(arguments);
}

void trace(ZIRK_RESULT result, const char *file, int line)
{
    Debug_Log(ZIRK_DEBUG_TYPE_TRACE, file, line, nullptr, __func__, "ZIRK_RESULT = %2d -- %s\n", result,
              resultMessage(result));
}

bool checkFailed(const char *text, const char *file, int line, const char *function)
{
    Debug_Log(ZIRK_DEBUG_LEVEL_ERROR, file, line, nullptr, function, "assertion: '%s' failed\n", text);
    return false;
}

void assertionFailed(const char *text, const char *file, int line, const char *function)
{
    checkFailed(text, file, line, function);
    ZIRK::breakEnabled(); // a place for a breakpoint; the program continues in any case
}

bool ZIRK::breakEnabled()
{
    return gDisableAssertCount == 0;
}

void ZIRK::disableAssert()
{
    ++gDisableAssertCount;
}

void ZIRK::enableAssert()
{
    --gDisableAssertCount;
}

// Changes mDebugMode last, when the callback or the file is ready, because other threads may write to the log
// meanwhile.
ZIRK_RESULT ZIRK_Debug_Initialize(ZIRK_DEBUG_FLAGS flags, ZIRK_DEBUG_MODE mode, ZIRK_DEBUG_CALLBACK callback,
                                  const char *filename)
{
    ZIRK_REQUIRE(mode != ZIRK_DEBUG_MODE_FILE || filename, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(mode != ZIRK_DEBUG_MODE_CALLBACK || callback, ZIRK_ERR_BAD_ARGUMENT);
    if (flags & ZIRK_DEBUG_LEVEL_LOG)
        flags |= ZIRK_DEBUG_LEVEL_WARNING;
    if (flags & ZIRK_DEBUG_LEVEL_WARNING)
        flags |= ZIRK_DEBUG_LEVEL_ERROR;
    gGlobal.mDebugFlags = flags;
    gGlobal.mDebugCallback = callback;
    if (mode == ZIRK_DEBUG_MODE_FILE)
    {
        ZIRK_strcpy_safe(gGlobal.mDebugFileName, filename, sizeof gGlobal.mDebugFileName);
        if (!ZIRK_OS_LogFile_Open(filename))
        {
            gGlobal.mDebugMode = ZIRK_DEBUG_MODE_TTY;
            return ZIRK_ERR_FILE_MISSING;
        }
    }
    gGlobal.mDebugMode = mode;
    return ZIRK_OK;
}

ZIRK_API ZIRK_RESULT ZIRK5_Debug_Initialize(ZIRK_DEBUG_FLAGS, ZIRK_DEBUG_MODE, ZIRK_DEBUG_CALLBACK, const char *)
    __attribute__((alias("ZIRK_Debug_Initialize")));
