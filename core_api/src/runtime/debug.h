// The log, and macros that check conditions and results:
//
//     ZIRK_REQUIRE(count >= -1, ZIRK_ERR_BAD_ARGUMENT);   returns the result without a log line
//     ZIRK_REQUIRE_OK(readAt(position, tag, 128));        for expected failures: returns them without a log line
//     ZIRK_ASSERT(mCodec, ZIRK_ERR_INTERNAL_FAULT);       for bugs, broken banks, no memory: also logs the condition
//     ZIRK_TRY(mCodec->reset());                          for other failures: also logs the line if tracing is on
#pragma once
#include "zirk_common.h"

#include <cstdarg>

// Writes one line to the log. `file` may be a path: the log only shows the name, without folder and extension.
void Debug_Log(ZIRK_DEBUG_FLAGS flags, const char *file, int line, const char *className, const char *function,
               const char *format, ...) __attribute__((format(printf, 6, 7)));
void Debug_LogV(ZIRK_DEBUG_FLAGS flags, const char *file, int line, const char *className, const char *function,
                const char *format, va_list arguments);

// Logs that a function returns a failure to its caller. These lines have the type ZIRK_DEBUG_TYPE_TRACE.
void trace(ZIRK_RESULT result, const char *file, int line);

// Logs "assertion: 'text' failed". Calls breakEnabled(), where a developer can set a breakpoint. Never stops the
// program.
[[gnu::cold, gnu::noinline]] void assertionFailed(const char *text, const char *file, int line, const char *function);
// Like assertionFailed(), but doesn't call breakEnabled(). Always returns false, so that it can be used in a condition.
[[gnu::cold, gnu::noinline]] bool checkFailed(const char *text, const char *file, int line, const char *function);

// The text for a result code; never null.
const char *resultMessage(ZIRK_RESULT result);

// Exported for other libraries that belong to the engine: when an assertion fails there, they may stop the program if
// breakEnabled() is true. disableAssert() makes it false until the matching call of enableAssert(). The engine itself
// never stops the program.
namespace ZIRK
{
ZIRK_EXPORT bool breakEnabled();
ZIRK_EXPORT void disableAssert();
ZIRK_EXPORT void enableAssert();
} // namespace ZIRK

// Writes a line to the log: ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "SystemI", "init", "%d left.\n", count);
#define ZIRK_LOG(flags, className, function, ...) Debug_Log(flags, __FILE__, __LINE__, className, function, __VA_ARGS__)

#define ZIRK_REQUIRE(condition, result)                                                                                \
    do                                                                                                                 \
    {                                                                                                                  \
        if (!(condition)) [[unlikely]]                                                                                 \
            return result;                                                                                             \
    } while (0)

#define ZIRK_REQUIRE_OK(expression)                                                                                    \
    do                                                                                                                 \
    {                                                                                                                  \
        if (const ZIRK_RESULT zirkResult_ = (expression); zirkResult_ != ZIRK_OK) [[unlikely]]                         \
            return zirkResult_;                                                                                        \
    } while (0)

// ZIRK_ASSERT_TEXT logs `text` instead of the condition. Log texts are fixed, so `text` may contain names that the code
// doesn't have.
#define ZIRK_ASSERT_TEXT(condition, text, result)                                                                      \
    do                                                                                                                 \
    {                                                                                                                  \
        if (!(condition)) [[unlikely]]                                                                                 \
        {                                                                                                              \
            assertionFailed(text, __FILE__, __LINE__, __func__);                                                       \
            return result;                                                                                             \
        }                                                                                                              \
    } while (0)
#define ZIRK_ASSERT(condition, result) ZIRK_ASSERT_TEXT(condition, #condition, result)

// Logs a failed condition and continues. The value of the expression is the condition.
#define ZIRK_CHECK_TEXT(condition, text) ((condition) ? true : checkFailed(text, __FILE__, __LINE__, __func__))
#define ZIRK_CHECK(condition) ZIRK_CHECK_TEXT(condition, #condition)

#define ZIRK_TRY(expression)                                                                                           \
    do                                                                                                                 \
    {                                                                                                                  \
        if (const ZIRK_RESULT zirkResult_ = (expression); zirkResult_ != ZIRK_OK) [[unlikely]]                         \
        {                                                                                                              \
            trace(zirkResult_, __FILE__, __LINE__);                                                                    \
            return zirkResult_;                                                                                        \
        }                                                                                                              \
    } while (0)
