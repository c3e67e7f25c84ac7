// The log: its levels, columns, files and callbacks.
#include "runtime/strings.h"
#include "support/log_capture.h"

#include <cstring>
#include <fstream>
#include <gtest/gtest.h>
#include <sstream>

namespace
{
const std::string kFile = testing::TempDir() + "zirk_log_test.txt";

std::string contents(const std::string &name)
{
    std::stringstream text;
    text << std::ifstream(name).rdbuf();
    return text.str();
}

// Returns the text that one log call writes to the file when the host has set the debug flags `wanted`.
std::string logged(ZIRK_DEBUG_FLAGS wanted, ZIRK_DEBUG_FLAGS flags, const char *className, const std::string &message)
{
    EXPECT_EQ(ZIRK_Debug_Initialize(wanted, ZIRK_DEBUG_MODE_FILE, nullptr, kFile.c_str()), ZIRK_OK);
    gGlobal.mDebugLastTime = 0;
    Debug_Log(flags, "core_api/src/room/some_file.cpp", 42, className, "work", "%s", message.c_str());
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_LOG, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    return contents(kFile);
}

std::string padded(std::string text, size_t width)
{
    text.resize(width, ' ');
    return text + " : ";
}
} // namespace

TEST(Log, WritesTheColumnsThatTheHostAskedFor)
{
    const std::string function = padded("Room::work", 40);
    const std::string source = padded("some_file(42)", 60);
    EXPECT_EQ(logged(0x4, 0x4, "Room", "hello\n"), "[LOG] " + function + "hello\n");
    EXPECT_EQ(logged(0x2, 0x1, nullptr, "hello\n"), "[ERR] " + padded("work", 40) + "hello\n");
    EXPECT_EQ(logged(0x20002, 0x2, "Room", "hello\n"), source + "[WRN] " + function + "hello\n");
    EXPECT_EQ(logged(0x800, 0x800, nullptr, "trace\n"), source + "[LOG] trace\n") << "a trace always has its source";
    EXPECT_EQ(logged(0x100, 0x101, "Room", "memory\n"), "[ERR] " + function + "memory\n");
    // The thread's ID and the clock differ from run to run, so only the text around them is compared.
    std::string all = logged(0x70004, 0x4, "Room", "hello\n");
    const size_t thread = source.size() + strlen("TID ");
    const size_t clock = all.find(" : ", thread) + strlen(" : ");
    EXPECT_EQ(all.substr(0, thread), source + "TID ");
    EXPECT_EQ(all.substr(clock + 8), " ms    +0 : [LOG] " + function + "hello\n");
}

TEST(Log, WritesNothingThatWasNotAskedFor)
{
    EXPECT_EQ(logged(0x4, 0x800, "Room", "trace\n"), "");
    EXPECT_EQ(logged(0x1, 0x2, "Room", "warning\n"), "");
}

TEST(Log, CutsALongLineAt511Characters)
{
    // At 600 the message alone is too long, else only with the columns in front.
    for (const int length : {400, 500, 600})
    {
        const std::string line = logged(0x20004, 0x4, "Room", std::string(length, 'x') + "\n");
        EXPECT_EQ(line.size(), 511u);
        EXPECT_EQ(line.substr(509), "x\n");
    }
    std::string umlauts;
    for (int i = 0; i < 300; ++i)
        umlauts += "ä";
    for (const std::string start : {"", "x"}) // never cut in the middle of a character
    {
        const std::string line = logged(0x4, 0x4, "Room", start + umlauts + "\n");
        EXPECT_TRUE(ZIRK_validate_utf8(line.c_str()));
        EXPECT_EQ(line.back(), '\n');
    }
}

TEST(Log, ALevelIncludesTheMoreSevereOnes)
{
    for (const auto &[given, stored] : {std::pair{0x2, 0x3}, {0x4, 0x7}, {0x10001, 0x10001}, {0x800, 0x800}})
    {
        ZIRK_Debug_Initialize(given, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
        EXPECT_EQ(gGlobal.mDebugFlags, ZIRK_DEBUG_FLAGS(stored));
    }
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_LOG, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
}

TEST(Log, RefusesAMissingFileOrCallback)
{
    const ZIRK_DEBUG_FLAGS before = gGlobal.mDebugFlags;
    EXPECT_EQ(ZIRK_Debug_Initialize(0x1, ZIRK_DEBUG_MODE_FILE, nullptr, nullptr), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(ZIRK_Debug_Initialize(0x1, ZIRK_DEBUG_MODE_CALLBACK, nullptr, nullptr), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(gGlobal.mDebugFlags, before) << "a refused call changes nothing";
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

TEST(Checks, LogTheFailureAndReturnIt)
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
    const std::string next = testing::TempDir() + "zirk_next_log_test.txt";
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_LOG, ZIRK_DEBUG_MODE_FILE, nullptr, kFile.c_str());
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, nullptr, "work", "first\n");
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_LOG, ZIRK_DEBUG_MODE_FILE, nullptr, next.c_str());
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, nullptr, "work", "second\n");
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_LOG, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    EXPECT_EQ(contents(kFile), "[LOG] " + padded("work", 40) + "first\n");
    EXPECT_EQ(contents(next), "[LOG] " + padded("work", 40) + "second\n");
}

TEST(DebugOutput, WritesImmediatelyWhateverTheSettings)
{
    LogCapture log(0);
    testing::internal::CaptureStderr();
    ZIRK_OS_Debug_Output("%d%s", 42, std::string(600, 'x').c_str());
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "42" + std::string(509, 'x'));
}
