// Every function that a host may look up is exported: those of the engine under two prefixes, those of the event
// runtime under one.
#include <gtest/gtest.h>

#include "zirk.h"

#include <algorithm>
#include <cstdio>
#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <set>
#include <string>
#include <unistd.h>

enum class Of
{
    Engine,
    Events,
    Plugins // the services of zirk_os.h for plugins
};

static std::vector<std::string> names(Of wanted = Of::Engine)
{
    std::vector<std::string> all;
    std::ifstream file(ZIRK_TEST_DATA "/exports.txt");
    for (std::string name; std::getline(file, name);)
        if (wanted == (name.starts_with("Quorin_") ? Of::Events : name.starts_with("OS_") ? Of::Plugins : Of::Engine))
            all.push_back(name);
    return all;
}

static bool isLibraryService(const std::string &name)
{
    return name == "System_Create" || name.starts_with("Debug_") || name.starts_with("File_") ||
           name.starts_with("Memory_") || name.starts_with("Thread_");
}

TEST(Exports, EveryFunctionIsExportedUnderBothPrefixes)
{
    for (const std::string &name : names())
        for (const std::string prefix : {"ZIRK_", "ZIRK5_"})
            EXPECT_TRUE(dlsym(RTLD_DEFAULT, (prefix + name).c_str())) << prefix << name;
}

TEST(Exports, EveryEventFunctionReturnsWithoutAnObject)
{
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    // Functions with fewer parameters ignore the additional arguments.
    using Function = ZIRK_RESULT (*)(void *handle, void *, void *, void *, void *, void *);
    for (const std::string &name : names(Of::Events))
    {
        void *function = dlsym(RTLD_DEFAULT, ("ZIRK_" + name).c_str());
        ASSERT_TRUE(function) << name;
        const ZIRK_RESULT result =
            reinterpret_cast<Function>(function)(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
        if (name.ends_with("_IsValid"))
            EXPECT_EQ(int(result), 0) << name;
        else
            EXPECT_TRUE(result == ZIRK_ERR_BAD_HANDLE || result == ZIRK_ERR_BAD_ARGUMENT ||
                        result == ZIRK_ERR_NOT_BUILT)
                << name << ": " << result;
    }
}

// A copy of the library gives the process a second engine, as two plugins of one host have. In the child process the
// copy's system is released only after the copy's own exit handlers have run.
TEST(Exports, ASecondCopyOfTheLibraryWorksUntilTheProcessHasExited)
{
    Dl_info library;
    ASSERT_TRUE(dladdr(reinterpret_cast<void *>(&ZIRK_System_Create), &library));
    static const std::string copy = testing::TempDir() + "zirk_copy.so";
    std::filesystem::copy_file(library.dli_fname, copy, std::filesystem::copy_options::overwrite_existing);
    static void *loaded;
    static ZIRK_SYSTEM *system;
    const auto live = []
    {
        atexit(
            []
            {
                const auto release =
                    reinterpret_cast<ZIRK_RESULT (*)(ZIRK_SYSTEM *)>(dlsym(loaded, "ZIRK_System_Release"));
                _exit(release(system) == ZIRK_OK ? 0 : 1);
            });
        loaded = dlopen(copy.c_str(), RTLD_NOW | RTLD_LOCAL);
        if (!loaded)
            puts(dlerror());
        const auto create = reinterpret_cast<decltype(&ZIRK_System_Create)>(dlsym(loaded, "ZIRK_System_Create"));
        const auto setOutput =
            reinterpret_cast<ZIRK_RESULT (*)(ZIRK_SYSTEM *, ZIRK_OUTPUTTYPE)>(dlsym(loaded, "ZIRK_System_SetOutput"));
        const auto init = reinterpret_cast<ZIRK_RESULT (*)(ZIRK_SYSTEM *, int, ZIRK_INITFLAGS, void *)>(
            dlsym(loaded, "ZIRK_System_Init"));
        if (create(&system, ZIRK_VERSION) == ZIRK_OK && setOutput(system, ZIRK_OUTPUTTYPE_NOSOUND) == ZIRK_OK &&
            init(system, 16, ZIRK_INIT_NORMAL, nullptr) == ZIRK_OK)
            exit(0);
        _exit(2);
    };
    EXPECT_EXIT(live(), testing::ExitedWithCode(0), "");
}

// Other names could clash with those of the host, or keep the library from being unloaded. A new function must be added
// to the list, whose functions the other tests call.
TEST(Exports, OnlyTheListedFunctionsAreExported)
{
    Dl_info library;
    ASSERT_TRUE(dladdr(reinterpret_cast<void *>(&ZIRK_System_Create), &library));
    FILE *symbols = popen((std::string("nm -DC --defined-only ") + library.dli_fname).c_str(), "r");
    ASSERT_TRUE(symbols);
    std::multiset<std::string> exported;
    for (char line[1024]; fgets(line, sizeof line, symbols);)
    {
        std::string name = std::string(line).substr(19); // without the address and the kind of symbol
        name.pop_back();                                 // without the line break
        const bool forCompanions =
            name.starts_with("SoundI::setUserDataInternal(") || name.starts_with("SoundI::getUserDataInternal(") ||
            name.starts_with("SystemI::createDiskFile(") || name.starts_with("SystemI::createMemoryFile(") ||
            name.starts_with("SystemI::createClientProfile(");
        if (name.starts_with("ZIRK_") || name.starts_with("ZIRK5_"))
            exported.insert(name.substr(name.find('_') + 1));
        else
            EXPECT_TRUE(forCompanions || name.starts_with("ZIRK::")) << name;
    }
    EXPECT_EQ(pclose(symbols), 0);
    // The engine's functions have two names each.
    std::multiset<std::string> listed;
    for (const Of wanted : {Of::Engine, Of::Engine, Of::Events, Of::Plugins})
        for (const std::string &name : names(wanted))
            listed.insert(name);
    std::vector<std::string> different;
    std::set_symmetric_difference(exported.begin(), exported.end(), listed.begin(), listed.end(),
                                  std::back_inserter(different));
    EXPECT_EQ(different, std::vector<std::string>{});
}

TEST(Exports, ANullHandleIsRefusedBeforeAnythingElseIsRead)
{
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    // With an invalid handle the other arguments are ignored, so that each function can be called without them.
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
