// The library must export every function of its C interface. The engine's functions have two names each, with the
// prefixes ZIRK_ and ZIRK5_. The functions of the event runtime have one name.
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

enum class Interface
{
    Engine,
    Events,
    Plugins // the services for plugins in zirk_os.h
};

// Returns the names of an interface's functions from tests/data/exports.txt, without the prefix ZIRK_ or ZIRK5_.
static std::vector<std::string> readListedNames(Interface wantedInterface = Interface::Engine)
{
    std::vector<std::string> names;
    std::ifstream file(ZIRK_TEST_DATA "/exports.txt");
    for (std::string name; std::getline(file, name);)
        if (wantedInterface == (name.starts_with("Quorin_") ? Interface::Events
                                : name.starts_with("OS_")   ? Interface::Plugins
                                                            : Interface::Engine))
            names.push_back(name);
    return names;
}

// Returns whether a function has no handle as its first parameter.
static bool needsNoObject(const std::string &name)
{
    return name == "System_Create" || name.starts_with("Debug_") || name.starts_with("File_") ||
           name.starts_with("Memory_") || name.starts_with("Thread_");
}

TEST(Exports, EveryFunctionIsExportedUnderBothPrefixes)
{
    for (const std::string &name : readListedNames())
        for (const std::string prefix : {"ZIRK_", "ZIRK5_"})
            EXPECT_TRUE(dlsym(RTLD_DEFAULT, (prefix + name).c_str())) << prefix << name;
}

TEST(Exports, EveryEventFunctionRefusesNullArguments)
{
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    // Functions with fewer parameters ignore the additional arguments.
    using Function = ZIRK_RESULT (*)(void *handle, void *, void *, void *, void *, void *);
    for (const std::string &name : readListedNames(Interface::Events))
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

// A process can load two copies of the library, for example when two plugins of a host each contain one. The test uses
// a second copy in a child process. When this process exits, the copy's own exit handlers run first. Afterwards, the
// test releases the copy's system. This release must still work.
TEST(Exports, ASecondCopyOfTheLibraryWorksUntilTheProcessHasExited)
{
    Dl_info library;
    ASSERT_TRUE(dladdr(reinterpret_cast<void *>(&ZIRK_System_Create), &library));
    static const std::string copyPath = testing::TempDir() + "zirk_copy.so";
    std::filesystem::copy_file(library.dli_fname, copyPath, std::filesystem::copy_options::overwrite_existing);
    static void *secondLibrary;
    static ZIRK_SYSTEM *secondSystem;
    const auto useCopyUntilExit = []
    {
        atexit(
            []
            {
                const auto release =
                    reinterpret_cast<ZIRK_RESULT (*)(ZIRK_SYSTEM *)>(dlsym(secondLibrary, "ZIRK_System_Release"));
                _exit(release(secondSystem) == ZIRK_OK ? 0 : 1);
            });
        secondLibrary = dlopen(copyPath.c_str(), RTLD_NOW | RTLD_LOCAL);
        if (!secondLibrary)
            puts(dlerror());
        const auto create = reinterpret_cast<decltype(&ZIRK_System_Create)>(dlsym(secondLibrary, "ZIRK_System_Create"));
        const auto setOutput = reinterpret_cast<ZIRK_RESULT (*)(ZIRK_SYSTEM *, ZIRK_OUTPUTTYPE)>(
            dlsym(secondLibrary, "ZIRK_System_SetOutput"));
        const auto init = reinterpret_cast<ZIRK_RESULT (*)(ZIRK_SYSTEM *, int, ZIRK_INITFLAGS, void *)>(
            dlsym(secondLibrary, "ZIRK_System_Init"));
        if (create(&secondSystem, ZIRK_VERSION) == ZIRK_OK &&
            setOutput(secondSystem, ZIRK_OUTPUTTYPE_NOSOUND) == ZIRK_OK &&
            init(secondSystem, 16, ZIRK_INIT_NORMAL, nullptr) == ZIRK_OK)
            exit(0);
        _exit(2);
    };
    EXPECT_EXIT(useCopyUntilExit(), testing::ExitedWithCode(0), "");
}

// The library must export exactly the C functions in tests/data/exports.txt. Other names could clash with names of the
// host, or prevent the library from being unloaded. Add each new function to this file, because the other tests call
// all functions that this file lists.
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
        const bool isForOtherLibraries =
            name.starts_with("SoundI::setUserDataInternal(") || name.starts_with("SoundI::getUserDataInternal(") ||
            name.starts_with("SystemI::createDiskFile(") || name.starts_with("SystemI::createMemoryFile(") ||
            name.starts_with("SystemI::createClientProfile(");
        if (name.starts_with("ZIRK_") || name.starts_with("ZIRK5_"))
            exported.insert(name.substr(name.find('_') + 1));
        else
            EXPECT_TRUE(isForOtherLibraries || name.starts_with("ZIRK::")) << name;
    }
    EXPECT_EQ(pclose(symbols), 0);
    // Each function of the engine is exported under two prefixes, so its name is expected twice.
    std::multiset<std::string> listed;
    for (const Interface wantedInterface :
         {Interface::Engine, Interface::Engine, Interface::Events, Interface::Plugins})
        for (const std::string &name : readListedNames(wantedInterface))
            listed.insert(name);
    std::vector<std::string> different;
    std::set_symmetric_difference(exported.begin(), exported.end(), listed.begin(), listed.end(),
                                  std::back_inserter(different));
    EXPECT_EQ(different, std::vector<std::string>{});
}

TEST(Exports, ANullHandleIsRefusedBeforeAnythingElseIsRead)
{
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    // If the handle is invalid, functions ignore their other arguments. So the test can call each function with the
    // handle alone.
    using Function = ZIRK_RESULT (*)(void *handle);
    for (const std::string &name : readListedNames())
    {
        if (needsNoObject(name))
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
