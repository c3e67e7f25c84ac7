// Eight threads ask the event runtime for anything, in any order and with any values, also from inside its callbacks,
// while banks come and go and until it has been released.
#include "event_host.h"
#include "support/host_bank.h"
#include "support/stress.h"

#include <atomic>
#include <cmath>
#include <filesystem>
#include <memory>
#include <random>
#include <thread>
#include <unistd.h>

namespace
{
thread_local std::mt19937 gRandom;
thread_local int gDepth = 0; // of callbacks

template <class T, size_t N> T pick(const T (&values)[N])
{
    return values[gRandom() % N];
}

// What calls have given, gone ones too.
template <class T> std::atomic<T *> gObjects[32];
template <class T> [[gnu::noinline]] void keep(T *object)
{
    if (object)
        gObjects<T>[gRandom() % 32] = object;
}
template <class T> [[gnu::noinline]] T *object()
{
    if (gRandom() % 64 == 0) // another kind
        return reinterpret_cast<T *>(gObjects<ZIRK_QUORIN_BANK>[gRandom() % 32].load());
    return gObjects<T>[gRandom() % 32];
}
template <class T>
constexpr bool isObject = std::is_same_v<T, ZIRK_QUORIN_SYSTEM> || std::is_same_v<T, ZIRK_QUORIN_EVENTDESCRIPTION> ||
                          std::is_same_v<T, ZIRK_QUORIN_EVENTINSTANCE> || std::is_same_v<T, ZIRK_QUORIN_BUS> ||
                          std::is_same_v<T, ZIRK_QUORIN_VCA> || std::is_same_v<T, ZIRK_QUORIN_BANK> ||
                          std::is_same_v<T, ZIRK_QUORIN_COMMANDREPLAY>;

// Room for every answer, however much of it is asked for.
[[gnu::noinline]] void *room() // for the compiler's sake: hundreds of calls are made here
{
    constexpr size_t kSize = 1 << 19;
    thread_local const std::unique_ptr<char[]> rooms(new char[8 * kSize]());
    thread_local int next = 0;
    char *place = rooms.get() + kSize * size_t(next++ % 8);
    for (int i = 0; i < 16; ++i)
        reinterpret_cast<float *>(place)[i] = float(gRandom() % 3) - 1;
    return place;
}

template <class T> [[gnu::noinline]] T number()
{
    if constexpr (std::is_enum_v<T>)
        return T(gRandom() % 8);
    else if constexpr (std::is_floating_point_v<T>)
        return gRandom() % 8 ? T(gRandom() % 1001) / 500 : pick<T>({0, -1, 1e30f, 1e-40f, NAN, INFINITY});
    else
        return gRandom() % 4 ? T(gRandom() % 4) : pick<T>({T(-1), T(8), T(32), T(33), T(100), T(4096)});
}

ZIRK_RESULT onEvent(ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *, void *);
ZIRK_RESULT onSystem(ZIRK_QUORIN_SYSTEM *, ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE, void *, void *);

template <class T> struct Argument
{
    T value = number<T>();
};
template <class T> struct Argument<T *>
{
    Argument()
    {
        if constexpr (isObject<T>)
            value = object<T>();
        else if constexpr (!std::is_function_v<T>)
            value = gRandom() % 16 ? static_cast<T *>(room()) : nullptr;
    }
    T *value = nullptr;
};
template <class T> struct Argument<T **>
{
    Argument() { *value = nullptr; }
    ~Argument()
    {
        if constexpr (isObject<T>)
            keep(*value);
    }
    T **value = static_cast<T **>(room());
};
constexpr const char *kNames[] = {"event:/Bell", "bus:/",  "bus:/Music", "vca:/All", "Wind",
                                  "Season",      "Winter", "Weather",    "",         nullptr};
template <> struct Argument<const char *>
{
    const char *value = pick(kNames);
};
template <> struct Argument<const ZIRK_GUID *>
{
    ZIRK_GUID id = guid(pick<uint32_t>({World::kBell, World::kDrone, World::kTower, 1, 2, 3, 9, 10000}));
    const ZIRK_GUID *value = &id;
};
template <> struct Argument<const ZIRK_3D_ATTRIBUTES *>
{
    ZIRK_3D_ATTRIBUTES at = {{number<float>(), 0, 1}, {}, {0, 0, 1}, {0, 1, 0}};
    const ZIRK_3D_ATTRIBUTES *value = &at;
};
template <> struct Argument<ZIRK_QUORIN_PARAMETER_ID>
{
    static const World &world()
    {
        static const World world;
        return world;
    }
    ZIRK_QUORIN_PARAMETER_ID value = world().parameterID(pick({world().wind, world().season, world().weather}));
};
template <> struct Argument<ZIRK_QUORIN_EVENT_CALLBACK>
{
    ZIRK_QUORIN_EVENT_CALLBACK value = gRandom() % 4 ? onEvent : nullptr;
};
template <> struct Argument<ZIRK_QUORIN_SYSTEM_CALLBACK>
{
    ZIRK_QUORIN_SYSTEM_CALLBACK value = gRandom() % 4 ? onSystem : nullptr;
};

template <class Result, class... Types> int call(Result (*function)(Types...))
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
#name, [] { return call(ZIRK_Quorin_##name); }                                                                 \
    }
const Call kCalls[] = {
#include "support/every_event_call.h"
};

void callAnything()
{
    const Call &call = pick(kCalls);
    const int result = call.make();
    if (result < ZIRK_OK || result > ZIRK_ERR_TOO_LONG)
        ADD_FAILURE() << call.name << ": " << result;
}

void play(ZIRK_QUORIN_SYSTEM *system)
{
    ZIRK_QUORIN_EVENTDESCRIPTION *event = nullptr;
    ZIRK_QUORIN_EVENTINSTANCE *instance = nullptr;
    const ZIRK_GUID id = guid(pick<uint32_t>({World::kBell, World::kDrone, World::kTower}));
    if (ZIRK_Quorin_System_GetEventByID(system, &id, &event) != ZIRK_OK)
        return;
    keep(event);
    if (ZIRK_Quorin_EventDescription_CreateInstance(event, &instance) != ZIRK_OK)
        return;
    keep(instance);
    ZIRK_Quorin_EventInstance_SetCallback(instance, onEvent, ZIRK_QUORIN_EVENT_CALLBACK_ALL);
    ZIRK_Quorin_EventInstance_Start(instance);
    if (gRandom() % 4)
        ZIRK_Quorin_EventInstance_Release(instance);
}

void load(ZIRK_QUORIN_SYSTEM *system)
{
    static const std::string bytes = World(1).bytes();
    static const HostBank whole(bytes), twin(World(9).bytes()), broken(bytes.substr(0, bytes.size() / 2));
    ZIRK_QUORIN_BANK *bank = nullptr;
    pick({&whole, &whole, &twin, &twin, &broken})
        ->load(system, gRandom() % HostBank::kWays,
               gRandom() % 4 ? ZIRK_QUORIN_LOAD_BANK_NONBLOCKING : ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank);
    keep(bank);
}

void doAnything(ZIRK_QUORIN_SYSTEM *system)
{
    switch (gRandom() % 32)
    {
    case 0:
        return load(system);
    case 1:
    case 2:
        return play(system);
    default:
        return callAnything();
    }
}

void inCallback()
{
    if (gDepth < 2 && gRandom() % 4 == 0)
    {
        ++gDepth;
        if (ZIRK_QUORIN_SYSTEM *system = gObjects<ZIRK_QUORIN_SYSTEM>[0])
            doAnything(system);
        --gDepth;
    }
}
ZIRK_RESULT onEvent(ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *, void *)
{
    inCallback();
    return ZIRK_OK;
}
ZIRK_RESULT onSystem(ZIRK_QUORIN_SYSTEM *, ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE, void *, void *)
{
    inCallback();
    return ZIRK_OK;
}

// Captures are written to files of any name, and some are played again.
class RandomEvents : public testing::TestWithParam<ZIRK_QUORIN_INITFLAGS>
{
protected:
    void SetUp() override
    {
        std::filesystem::create_directory(mFolder);
        std::filesystem::current_path(mFolder);
    }
    void TearDown() override
    {
        std::filesystem::current_path(mBefore);
        std::filesystem::remove_all(mFolder);
    }

private:
    const std::filesystem::path mBefore = std::filesystem::current_path();
    const std::string mFolder = testing::TempDir() + "zirk_random_" + std::to_string(getpid());
};
} // namespace

TEST_P(RandomEvents, AreAllAnsweredUntilTheEnd)
{
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    HostFile::failing = 100;
    for (const int seed : Seeds(3))
    {
        SCOPED_TRACE(seed);
        ZIRK_QUORIN_SYSTEM *const system = createRuntime(GetParam());
        for (auto &each : gObjects<ZIRK_QUORIN_SYSTEM>)
            each = system;
        std::atomic<bool> isOver = false;
        std::vector<std::thread> threads;
        for (int i = 0; i < 8; ++i)
            threads.emplace_back(
                [&, i]
                {
                    gRandom.seed(unsigned(seed * 8 + i));
                    while (!isOver)
                        doAnything(system);
                });
        for (int i = 0; i < 100; ++i)
        {
            ZIRK_Quorin_System_Update(system);
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        EXPECT_EQ(ZIRK_Quorin_System_Release(system), ZIRK_OK);
        EXPECT_FALSE(ZIRK_Quorin_System_IsValid(system));
        isOver = true;
        for (std::thread &thread : threads)
            thread.join();
        EXPECT_EQ(allocatedBytes(), 0);
    }
}
INSTANTIATE_TEST_SUITE_P(Modes, RandomEvents, testing::Values(0x0, 0x8, 0x14, 0x1C));
