// Hosts make random calls in any order and with any values, also inside callbacks. Meanwhile banks are loaded, unloaded
// and changed by live updates. The runtime must not crash, and no memory may leak.
#include "event/random_bank.h"
#include "manager/manager.h"
#include "support/event_runtime.h"
#include "support/host_bank.h"
#include "support/stress.h"
#include "zirk_quorin.h"

#include <cmath>
#include <filesystem>
#include <fstream>
#include <memory>
#include <thread>
#include <unistd.h>

namespace
{
thread_local std::mt19937 gRandom;
thread_local int gCallbackDepth = 0; // how deep callbacks are nested

// Returns a random element.
template <class T, size_t N> T pickAny(const T (&values)[N])
{
    return values[gRandom() % N];
}
// Returns true in one of `count` calls on average.
bool happensOnceIn(uint32_t count)
{
    return gRandom() % count == 0;
}

// --- Random values.

// Handles that calls have returned. Their objects may already be destroyed.
constexpr int kHandleCount = 24;
template <class T> std::atomic<T *> gHandles[kHandleCount];
template <class T> [[gnu::noinline]] void storeHandle(T *object)
{
    if (object)
        gHandles<T>[gRandom() % kHandleCount] = object;
}
template <class T> [[gnu::noinline]] T *randomHandle()
{
    if (happensOnceIn(64)) // a handle of another type
        return reinterpret_cast<T *>(gHandles<ZIRK_QUORIN_BANK>[gRandom() % kHandleCount].load());
    return gHandles<T>[gRandom() % kHandleCount];
}
template <class... T> void clearHandles()
{
    (std::fill(std::begin(gHandles<T>), std::end(gHandles<T>), nullptr), ...);
}
template <class T>
constexpr bool isHandle = std::is_same_v<T, ZIRK_QUORIN_SYSTEM> || std::is_same_v<T, ZIRK_QUORIN_EVENTDESCRIPTION> ||
                          std::is_same_v<T, ZIRK_QUORIN_EVENTINSTANCE> || std::is_same_v<T, ZIRK_QUORIN_BUS> ||
                          std::is_same_v<T, ZIRK_QUORIN_VCA> || std::is_same_v<T, ZIRK_QUORIN_BANK> ||
                          std::is_same_v<T, ZIRK_QUORIN_COMMANDREPLAY>;

// Returns memory for an output argument. There is room for 4096 elements, the largest valid size that randomNumber()
// returns.
[[gnu::noinline]] void *scratchBuffer() // not inlined: otherwise hundreds of copies would take long to compile
{
    constexpr size_t kSize = 1 << 19;
    thread_local const std::unique_ptr<char[]> buffers(new char[8 * kSize]());
    thread_local int next = 0;
    char *buffer = buffers.get() + kSize * size_t(next++ % 8);
    for (int i = 0; i < 16; ++i)
        reinterpret_cast<float *>(buffer)[i] = float(gRandom() % 3) - 1;
    return buffer;
}

template <class T> [[gnu::noinline]] T randomNumber()
{
    if constexpr (std::is_enum_v<T>)
        return T(gRandom() % 8);
    else if constexpr (std::is_floating_point_v<T>)
        return gRandom() % 8 ? T(gRandom() % 1001) / 500 : pickAny<T>({0, -1, 1e30f, 1e-40f, NAN, INFINITY});
    else
        return gRandom() % 4 ? T(gRandom() % 4) : pickAny<T>({T(-1), T(8), T(32), T(33), T(100), T(4096)});
}

ZIRK_RESULT onEvent(ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *, void *);
ZIRK_RESULT onSystem(ZIRK_QUORIN_SYSTEM *, ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE, void *, void *);

// A random argument for a call. This general version is for numbers. The versions below are for handles and buffers,
// handles that the call returns, names, IDs, positions and callbacks.
template <class T> struct Argument
{
    T value = randomNumber<T>();
};
template <class T> struct Argument<T *>
{
    Argument()
    {
        if constexpr (isHandle<T>)
            value = randomHandle<T>();
        else if constexpr (!std::is_function_v<T>)
            value = gRandom() % 16 ? static_cast<T *>(scratchBuffer()) : nullptr;
    }
    T *value = nullptr;
};
template <class T> struct Argument<T **>
{
    Argument() { *value = nullptr; }
    ~Argument()
    {
        if constexpr (isHandle<T>)
            storeHandle(*value);
    }
    T **value = static_cast<T **>(scratchBuffer());
};
constexpr const char *kNames[] = {"event:/Loop", "event:/Mix", "bus:/",  "bus:/Group", "bus:/Other", "vca:/All",
                                  "vca:/Some",   "Power",      "Season", "Winter",     "Night",      nullptr};
template <> struct Argument<const char *>
{
    const char *value = pickAny(kNames);
};
template <> struct Argument<const ZIRK_GUID *>
{
    // IDs of events, buses and a VCA, and some that no model has.
    ZIRK_GUID id = guid(pickAny<uint32_t>({200, 300, 400, 1001, 1002, 1003, 1, 2, 3, 9, 10000}));
    const ZIRK_GUID *value = &id;
};
template <> struct Argument<const ZIRK_3D_ATTRIBUTES *>
{
    ZIRK_3D_ATTRIBUTES attributes = {{randomNumber<float>(), 0, 1}, {}, {0, 0, 1}, {0, 1, 0}};
    const ZIRK_3D_ATTRIBUTES *value = &attributes;
};
template <> struct Argument<ZIRK_QUORIN_PARAMETER_ID>
{
    static ZIRK_QUORIN_PARAMETER_ID idOf(uint32_t parameter)
    {
        ZIRK_QUORIN_PARAMETER_ID id;
        std::memcpy(&id, EventBank::publicId(parameter).data(), sizeof(id));
        return id;
    }
    ZIRK_QUORIN_PARAMETER_ID value = idOf(pickAny({kPower, kSeason, kNight}));
};
template <> struct Argument<ZIRK_QUORIN_EVENT_CALLBACK>
{
    ZIRK_QUORIN_EVENT_CALLBACK value = gRandom() % 4 ? onEvent : nullptr;
};
template <> struct Argument<ZIRK_QUORIN_SYSTEM_CALLBACK>
{
    ZIRK_QUORIN_SYSTEM_CALLBACK value = gRandom() % 4 ? onSystem : nullptr;
};

// --- Random calls.

// Calls `function` and returns its result.
template <class Result, class... Types> int callWithRandomArguments(Result (*function)(Types...))
{
    return std::apply([&](const auto &...arguments) { return int(function(arguments.value...)); },
                      std::tuple<Argument<Types>...>());
}

struct Call
{
    const char *name;
    int (*make)();
};
#define CALL(name)                                                                                                     \
    {                                                                                                                  \
#name, [] { return callWithRandomArguments(ZIRK_Quorin_##name); }                                              \
    }
constexpr Call kCalls[] = {
#include "support/every_event_call.h"
};
// Calls that games make often. A call that is listed twice is made twice as often.
constexpr Call kUsualCalls[] = {
    CALL(EventInstance_Start),
    CALL(EventInstance_Start),
    CALL(EventInstance_Stop),
    CALL(EventInstance_Release),
    CALL(EventInstance_SetPaused),
    CALL(EventInstance_SetPaused),
    CALL(EventInstance_SetTimelinePosition),
    CALL(EventInstance_KeyOff),
    CALL(EventInstance_SetPitch),
    CALL(EventInstance_SetParameterByName),
    CALL(EventInstance_Set3DAttributes),
    CALL(System_SetParameterByName),
    CALL(Bus_SetPaused),
    CALL(Bus_SetMute),
    CALL(Bus_SetVolume),
    CALL(Bus_StopAllEvents),
    CALL(VCA_SetVolume),
    CALL(System_GetBus),
    CALL(System_GetVCA),
    CALL(EventDescription_LoadSampleData),
    CALL(EventDescription_UnloadSampleData),
};

template <size_t N> void callOneOf(const Call (&calls)[N])
{
    const Call &chosenCall = pickAny(calls);
    const int result = chosenCall.make();
    if (result < ZIRK_OK || result > ZIRK_ERR_TOO_LONG)
        ADD_FAILURE() << chosenCall.name << ": " << result;
}

void startRandomEvent(ZIRK_QUORIN_SYSTEM *system)
{
    ZIRK_QUORIN_EVENTDESCRIPTION *event = nullptr;
    ZIRK_QUORIN_EVENTINSTANCE *instance = nullptr;
    const ZIRK_GUID id = guid(pickAny<uint32_t>({200, 300, 400, 1001, 1002, 1003}));
    if (ZIRK_Quorin_System_GetEventByID(system, &id, &event) != ZIRK_OK)
        return;
    storeHandle(event);
    if (ZIRK_Quorin_EventDescription_CreateInstance(event, &instance) != ZIRK_OK)
        return;
    ZIRK_Quorin_EventInstance_SetCallback(instance, onEvent, ZIRK_QUORIN_EVENT_CALLBACK_ALL);
    ZIRK_Quorin_EventInstance_Start(instance);
    // The handle of the new instance replaces the handle of another instance. That instance is stopped here, because it
    // might otherwise play for ever.
    ZIRK_QUORIN_EVENTINSTANCE *replaced =
        gHandles<ZIRK_QUORIN_EVENTINSTANCE>[gRandom() % kHandleCount].exchange(instance);
    ZIRK_Quorin_EventInstance_Stop(replaced, ZIRK_QUORIN_STOP_ALLOWFADEOUT);
    ZIRK_Quorin_EventInstance_Release(replaced);
}

void loadRandomBank(ZIRK_QUORIN_SYSTEM *system)
{
    static const std::string newBank = someBank(1).bytes(), oldBank = someBank(3, 0, 100).bytes();
    // The third bank has an old version. The last one is cut off in the middle, and can't be loaded.
    static const HostBank banks[] = {HostBank(newBank), HostBank(someBank(2).bytes()), HostBank(oldBank),
                                     HostBank(newBank.substr(0, newBank.size() / 2))};
    if (happensOnceIn(3))
        ZIRK_Quorin_Bank_Unload(randomHandle<ZIRK_QUORIN_BANK>());
    ZIRK_QUORIN_BANK *bank = nullptr;
    banks[happensOnceIn(16) ? 3 : gRandom() % 3].load(
        system, gRandom() % HostBank::kWays,
        gRandom() % 4 ? ZIRK_QUORIN_LOAD_BANK_NONBLOCKING : ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank);
    storeHandle(bank);
}

// Paths of the banks that a test may load as live updates.
std::vector<std::string> gLiveUpdatePaths;

void receiveRandomUpdate(ZIRK_QUORIN_SYSTEM *system)
{
    if (Manager *manager = findObject<Manager>(uint32_t(reinterpret_cast<uintptr_t>(system))))
        manager->receiveLiveUpdateBank(gLiveUpdatePaths[gRandom() % gLiveUpdatePaths.size()].c_str());
}

bool gMakesUnusualCalls = true;       // false: only the calls that games make often
bool gAvoidsCallsInCallbacks = false; // true: callbacks make no calls

void makeRandomCall(ZIRK_QUORIN_SYSTEM *system)
{
    const uint32_t kind = gRandom() % 32;
    if (kind == 0)
        loadRandomBank(system);
    else if (kind == 1 && !gLiveUpdatePaths.empty() && gCallbackDepth == 0) // live updates never come in a callback
        receiveRandomUpdate(system);
    else if (kind < 6)
        startRandomEvent(system);
    else if (kind < 20 || !gMakesUnusualCalls)
        callOneOf(kUsualCalls);
    else
        callOneOf(kCalls);
}

void callInCallback()
{
    ZIRK_QUORIN_SYSTEM *const system = gHandles<ZIRK_QUORIN_SYSTEM>[0];
    if (!system || gAvoidsCallsInCallbacks || gCallbackDepth > 1 || !happensOnceIn(4))
        return;
    ++gCallbackDepth;
    makeRandomCall(system);
    --gCallbackDepth;
}
ZIRK_RESULT onEvent(ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *instance, void *)
{
    if (happensOnceIn(12))
        ZIRK_Quorin_EventInstance_Release(instance);
    callInCallback();
    return ZIRK_OK;
}
ZIRK_RESULT onSystem(ZIRK_QUORIN_SYSTEM *, ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE, void *, void *)
{
    callInCallback();
    return ZIRK_OK;
}

// With odd seeds, banks and samples are loaded in updates; with even seeds, on separate threads.
ZIRK_QUORIN_INITFLAGS chooseInitFlags(int seed)
{
    return ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | (seed % 2 ? ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE : 0);
}

class RandomEvents : public testing::Test
{
protected:
    void SetUp() override
    {
        ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
        std::filesystem::create_directory(mFolder); // for the files that random calls write, such as captures
        std::filesystem::current_path(mFolder);
        HostFile::failureInterval = 100; // each 100th read fails
    }
    void TearDown() override
    {
        gLiveUpdatePaths.clear();
        gMakesUnusualCalls = true;
        HostFile::failureInterval = 0;
        std::filesystem::current_path(mFolderBefore);
        std::filesystem::remove_all(mFolder);
    }

    static void seedAndClearHandles(EventRuntime &runtime, uint32_t seed)
    {
        gRandom.seed(seed);
        clearHandles<ZIRK_QUORIN_EVENTDESCRIPTION, ZIRK_QUORIN_EVENTINSTANCE, ZIRK_QUORIN_BUS, ZIRK_QUORIN_VCA,
                     ZIRK_QUORIN_BANK, ZIRK_QUORIN_COMMANDREPLAY>();
        for (auto &each : gHandles<ZIRK_QUORIN_SYSTEM>)
            each = reinterpret_cast<ZIRK_QUORIN_SYSTEM *>(runtime.system());
    }
    static void makeRandomCalls(int maximum)
    {
        for (uint32_t i = gRandom() % uint32_t(maximum + 1); i > 0; --i)
            makeRandomCall(gHandles<ZIRK_QUORIN_SYSTEM>[0]);
    }

private:
    const std::filesystem::path mFolderBefore = std::filesystem::current_path();
    const std::string mFolder = testing::TempDir() + "zirk_random_" + std::to_string(getpid());
};
} // namespace

TEST_F(RandomEvents, DoNotCrashOrLeakInOneThread)
{
    for (const int seed : Seeds(12))
    {
        SCOPED_TRACE(seed);
        EventRuntime runtime(chooseInitFlags(seed));
        seedAndClearHandles(runtime, uint32_t(seed));
        for (int block = 0; block < 400; ++block)
        {
            makeRandomCalls(3);
            runtime.renderBlocks(1);
        }
    }
}

TEST_F(RandomEvents, DoNotCrashOrLeakDuringLiveUpdates)
{
    for (uint32_t seed = 1; seed <= 40; ++seed)
    {
        gLiveUpdatePaths.push_back("update" + std::to_string(seed));
        std::ofstream(gLiveUpdatePaths.back(), std::ios::binary) << someBank(1 + seed % 2, seed).bytes();
    }
    for (const int seed : Seeds(12))
    {
        SCOPED_TRACE(seed);
        EventRuntime runtime(chooseInitFlags(seed));
        seedAndClearHandles(runtime, uint32_t(seed));
        for (int block = 0; block < 400; ++block)
        {
            makeRandomCalls(3);
            runtime->update(); // may return an error: random live updates do not always fit the models that play
        }
    }
}

// The threads still make calls while the runtime is being released.
TEST_F(RandomEvents, DoNotCrashOrLeakWhenSeveralThreadsMakeCalls)
{
    for (const int seed : Seeds(2))
        for (const ZIRK_QUORIN_INITFLAGS mode :
             {ZIRK_QUORIN_INIT_NORMAL, ZIRK_QUORIN_INIT_DEFERRED_CALLBACKS,
              ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE})
        {
            SCOPED_TRACE(std::to_string(seed) + " in mode " + std::to_string(mode));
            std::vector<std::thread> hosts;
            std::atomic<bool> isOver = false;
            {
                EventRuntime runtime(mode, {.isRealTime = true});
                seedAndClearHandles(runtime, uint32_t(seed));
                for (int i = 0; i < 8; ++i)
                    hosts.emplace_back(
                        [&, i]
                        {
                            gRandom.seed(uint32_t(seed * 8 + i));
                            while (!isOver)
                                makeRandomCalls(1);
                        });
                for (int i = 0; i < 100; ++i)
                {
                    runtime->update();
                    std::this_thread::sleep_for(std::chrono::milliseconds(2));
                }
            }
            isOver = true;
            for (std::thread &host : hosts)
                host.join();
        }
}

// A game plays for hours, and unloads everything whenever a new level begins.
TEST_F(RandomEvents, DoNotNeedMoreAndMoreMemory)
{
    gMakesUnusualCalls = false; // unusual calls may need more memory, and this would not be a fault
    EventRuntime runtime;
    seedAndClearHandles(runtime, 1);
    int highestMemoryUse = 0, gameLevels = 0;
    for (const int seed : Seeds(12))
    {
        SCOPED_TRACE(seed);
        gRandom.seed(uint32_t(seed));
        for (int block = 0; block < 1000; ++block)
        {
            makeRandomCalls(3);
            runtime.renderBlocks(1);
        }
        gAvoidsCallsInCallbacks = true;
        EXPECT_EQ(runtime->unloadAll(), ZIRK_OK);
        EXPECT_EQ(runtime->flushCommands(), ZIRK_OK);
        runtime.renderBlocks(4);
        gAvoidsCallsInCallbacks = false;
        if (++gameLevels < 6) // after five levels, pools and lists have reached their final size
            highestMemoryUse = std::max(highestMemoryUse, memoryInUse());
        else
            EXPECT_LE(memoryInUse(), highestMemoryUse + highestMemoryUse / 4);
    }
}
