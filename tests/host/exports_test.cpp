// Every function that a host may look up is there, under both prefixes.
#include <gtest/gtest.h>

#include "zirk.h"

#include <dlfcn.h>
#include <fstream>
#include <string>

static std::vector<std::string> names()
{
    std::vector<std::string> all;
    std::ifstream file(ZIRK_TEST_DATA "/exports.txt");
    for (std::string name; std::getline(file, name);)
        all.push_back(name);
    return all;
}

static bool isLibraryService(const std::string &name)
{
    return name == "System_Create" || name.starts_with("Debug_") || name.starts_with("File_") ||
           name.starts_with("Memory_") || name.starts_with("Thread_");
}

TEST(Exports, EveryFunctionExistsTwice)
{
    ASSERT_EQ(names().size(), 385u);
    for (const std::string &name : names())
        for (const std::string prefix : {"ZIRK_", "ZIRK5_"})
            EXPECT_TRUE(dlsym(RTLD_DEFAULT, (prefix + name).c_str())) << prefix << name;
}

TEST(Exports, ANullHandleIsRefusedBeforeAnythingElseIsRead)
{
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    // The arguments behind the handle are not looked at, so each function can be called as if it had none.
    using Function = ZIRK_RESULT (*)(void *handle);
    for (const std::string &name : names())
    {
        if (isLibraryService(name))
            continue;
        const ZIRK_RESULT expected = name == "System_Release" ? ZIRK_ERR_BAD_HANDLE : ZIRK_ERR_BAD_ARGUMENT;
        for (const std::string prefix : {"ZIRK_", "ZIRK5_"})
        {
            void *function = dlsym(RTLD_DEFAULT, (prefix + name).c_str());
            ASSERT_TRUE(function) << prefix << name;
            EXPECT_EQ(reinterpret_cast<Function>(function)(nullptr), expected) << prefix << name;
        }
    }
}
