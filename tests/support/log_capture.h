// While a LogCapture exists, it collects all log messages as "function: message", and none are written to standard
// error.
#pragma once
#include "runtime/debug.h"
#include "runtime/global.h"
#include "zirk.h"

#include <mutex>
#include <string>

// Writes only warnings and errors to standard error, as all test programs do.
inline void logWarningsOnly()
{
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_WARNING, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
}

class LogCapture
{
public:
    explicit LogCapture(ZIRK_DEBUG_FLAGS flags = ZIRK_DEBUG_LEVEL_LOG)
    {
        clear();
        ZIRK_Debug_Initialize(flags, ZIRK_DEBUG_MODE_CALLBACK, collect, nullptr);
    }
    ~LogCapture() { logWarningsOnly(); }

    // All messages since the last clear().
    std::string text() const
    {
        std::lock_guard lock(mutex());
        return collectedText();
    }
    bool contains(const std::string &part) const { return text().find(part) != std::string::npos; }
    void clear()
    {
        std::lock_guard lock(mutex());
        collectedText().clear();
    }

private:
    static std::string &collectedText()
    {
        static std::string all;
        return all;
    }
    static std::mutex &mutex()
    {
        static std::mutex textMutex;
        return textMutex;
    }
    static ZIRK_RESULT collect(ZIRK_DEBUG_FLAGS, const char *, int, const char *function, const char *message)
    {
        std::lock_guard lock(mutex());
        collectedText() += std::string(function) + ": " + message;
        return ZIRK_OK;
    }
};
