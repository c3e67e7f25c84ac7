// The log: its levels, columns, files and callbacks. The debug flags in this file are: 0x1 error, 0x2 warning, 0x4 log,
// 0x100 memory, 0x800 trace, and the optional columns 0x10000 time, 0x20000 source line and 0x40000 thread.
#include "support/log_capture.h"

#include <cstring>
#include <fstream>
#include <gtest/gtest.h>
#include <sstream>

namespace
{
const std::string kLogFile = testing::TempDir() + "zirk_log_test.txt";

std::string contentOf(const std::string &name)
{
    std::stringstream text;
    text << std::ifstream(name).rdbuf();
    return text.str();
}

// Returns the text that one log call with `callFlags` writes to the file when the host has set `hostFlags`.
std::string textOfLogCall(ZIRK_DEBUG_FLAGS hostFlags, ZIRK_DEBUG_FLAGS callFlags, const char *className,
                          const std::string &message)
{
    EXPECT_EQ(ZIRK_Debug_Initialize(hostFlags, ZIRK_DEBUG_MODE_FILE, nullptr, kLogFile.c_str()), ZIRK_OK);
    gGlobal.mDebugLastTime = 0;
    Debug_Log(callFlags, "core_api/src/room/some_file.cpp", 42, className, "work", "%s", message.c_str());
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_LOG, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    return contentOf(kLogFile);
}

// Returns the text as a column of the log: filled with spaces up to `width`, and followed by the separator.
std::string column(std::string text, size_t width)
{
    text.resize(width, ' ');
    return text + " : ";
}
} // namespace

TEST(Log, WritesTheColumnsThatTheHostAskedFor)
{
    const std::string functionColumn = column("Room::work", 40);
    const std::string sourceColumn = column("some_file(42)", 60);
    EXPECT_EQ(textOfLogCall(0x4, 0x4, "Room", "hello\n"), "[LOG] " + functionColumn + "hello\n");
    EXPECT_EQ(textOfLogCall(0x2, 0x1, nullptr, "hello\n"), "[ERR] " + column("work", 40) + "hello\n");
    EXPECT_EQ(textOfLogCall(0x20002, 0x2, "Room", "hello\n"), sourceColumn + "[WRN] " + functionColumn + "hello\n");
    EXPECT_EQ(textOfLogCall(0x800, 0x800, nullptr, "trace\n"), sourceColumn + "[LOG] trace\n")
        << "a trace always has its source";
    EXPECT_EQ(textOfLogCall(0x100, 0x101, "Room", "memory\n"), "[ERR] " + functionColumn + "memory\n");
    // The thread's ID and the time are different in each run, so only the text around them is compared. The time has 8
    // characters.
    std::string line = textOfLogCall(0x70004, 0x4, "Room", "hello\n");
    const size_t threadOffset = sourceColumn.size() + strlen("TID ");
    const size_t timeOffset = line.find(" : ", threadOffset) + strlen(" : ");
    EXPECT_EQ(line.substr(0, threadOffset), sourceColumn + "TID ");
    EXPECT_EQ(line.substr(timeOffset + 8), " ms    +0 : [LOG] " + functionColumn + "hello\n");
}

TEST(Log, WritesNothingThatTheHostDidNotAskFor)
{
    EXPECT_EQ(textOfLogCall(0x4, 0x800, "Room", "trace\n"), "");
    EXPECT_EQ(textOfLogCall(0x1, 0x2, "Room", "warning\n"), "");
}

TEST(Log, CutsALongLineAt511Characters)
{
    // A message of 600 characters is too long by itself. The shorter messages are only too long together with the
    // columns before them.
    for (const int length : {400, 500, 600})
    {
        const std::string line = textOfLogCall(0x20004, 0x4, "Room", std::string(length, 'x') + "\n");
        EXPECT_EQ(line.size(), 511u);
        EXPECT_EQ(line.back(), 'x') << "the line break was cut off, too";
    }
}

TEST(Log, ALevelIncludesAllMoreSevereLevels)
{
    for (const auto &[hostFlags, storedFlags] : {std::pair{0x2, 0x3}, {0x4, 0x7}, {0x10001, 0x10001}, {0x800, 0x800}})
    {
        ZIRK_Debug_Initialize(hostFlags, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
        EXPECT_EQ(gGlobal.mDebugFlags, ZIRK_DEBUG_FLAGS(storedFlags));
    }
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_LOG, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
}

TEST(Log, RefusesAMissingFileOrCallback)
{
    const ZIRK_DEBUG_FLAGS flagsBefore = gGlobal.mDebugFlags;
    EXPECT_EQ(ZIRK_Debug_Initialize(0x1, ZIRK_DEBUG_MODE_FILE, nullptr, nullptr), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(ZIRK_Debug_Initialize(0x1, ZIRK_DEBUG_MODE_CALLBACK, nullptr, nullptr), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(gGlobal.mDebugFlags, flagsBefore) << "a refused call changes nothing";
    EXPECT_EQ(ZIRK_Debug_Initialize(0x4, ZIRK_DEBUG_MODE_FILE, nullptr, "/no/such/folder/log"), ZIRK_ERR_FILE_MISSING);
    EXPECT_EQ(gGlobal.mDebugMode, int(ZIRK_DEBUG_MODE_TTY));
}

TEST(Log, GivesTheCallbackAnIndentedMessageWithoutColumns)
{
    LogCapture log(0x70004);
    gGlobal.mDebugIndent += 4;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "Room", "work", "%d left\n", 3);
    gGlobal.mDebugIndent -= 4;
    EXPECT_EQ(log.text(), "Room::work:     3 left\n");
}

// These two functions use the macros that report failures.
static ZIRK_RESULT tryResult(ZIRK_RESULT result)
{
    ZIRK_TRY(result);
    return ZIRK_OK;
}

static ZIRK_RESULT needPositive(int count)
{
    ZIRK_ASSERT(count > 0, ZIRK_ERR_INTERNAL_FAULT);
    return ZIRK_OK;
}

TEST(Checks, LogAFailureAndReturnItsResult)
{
    LogCapture log(0x804);
    EXPECT_EQ(tryResult(ZIRK_ERR_FILE_MISSING), ZIRK_ERR_FILE_MISSING);
    EXPECT_EQ(needPositive(0), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_EQ(log.text(), "trace: ZIRK_RESULT = 18 -- File not found.\n"
                          "needPositive: assertion: 'count > 0' failed\n");
    log.clear();
    EXPECT_EQ(tryResult(ZIRK_OK), ZIRK_OK);
    EXPECT_EQ(needPositive(1), ZIRK_OK);
    EXPECT_EQ(log.text(), "");
}

TEST(Log, ContinuesInANewFile)
{
    const std::string nextFile = testing::TempDir() + "zirk_next_log_test.txt";
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_LOG, ZIRK_DEBUG_MODE_FILE, nullptr, kLogFile.c_str());
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, nullptr, "work", "first\n");
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_LOG, ZIRK_DEBUG_MODE_FILE, nullptr, nextFile.c_str());
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, nullptr, "work", "second\n");
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_LOG, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    EXPECT_EQ(contentOf(kLogFile), "[LOG] " + column("work", 40) + "first\n");
    EXPECT_EQ(contentOf(nextFile), "[LOG] " + column("work", 40) + "second\n");
}

TEST(DebugOutput, WritesEvenIfTheHostWantsNoLog)
{
    LogCapture log(0);
    testing::internal::CaptureStderr();
    ZIRK_OS_Debug_Output("%d%s", 42, std::string(600, 'x').c_str());
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "42" + std::string(509, 'x'));
}
