// A host makes random calls, in any order and with any values. Each call must return, and the library must continue to
// work.
#include "host.h"
#include "support/stress.h"

#include <atomic>
#include <cmath>
#include <random>

namespace
{
std::mt19937 gRandom;

// The host's memory functions, which sometimes refuse a request.
std::atomic<bool> gRefusesMemory;
void *allocateOrRefuse(unsigned int size, ZIRK_MEMORY_TYPE, const char *)
{
    static std::atomic<unsigned> requests;
    // Refuses one request in 128.
    return gRefusesMemory && ++requests * 2654435769u >> 25 == 0 ? nullptr : std::malloc(size);
}
void release(void *memory, ZIRK_MEMORY_TYPE, const char *)
{
    std::free(memory);
}

class RandomCalls : public Host
{
protected:
    void SetUp() override
    {
        ASSERT_EQ(ZIRK_Memory_Initialize(nullptr, 0, allocateOrRefuse, nullptr, ::release, 0xFFFFFFFF), ZIRK_OK);
        Host::SetUp();
    }
    void TearDown() override
    {
        Host::TearDown();
        EXPECT_EQ(ZIRK_Memory_Initialize(nullptr, 0, nullptr, nullptr, nullptr, 0xFFFFFFFF), ZIRK_OK);
    }
    void makeRandomCallsFromInitToClose(bool refusesMemory);
};

template <class T, size_t N> T pickAny(const T (&values)[N])
{
    return values[gRandom() % N];
}

// All objects of class T that calls have returned. Some of these objects may already be released.
template <class T> std::vector<T *> gObjects;

// Memory for pointer arguments. The largest array that a method reads or writes here is a mix matrix with 32 rows,
// which begin 4096 floats apart.
using ScratchBuffer = float[1 << 18];
ScratchBuffer gScratchBuffers[12];
size_t gNextScratchBuffer;

template <class T> T randomNumber()
{
    if constexpr (std::is_same_v<T, bool>)
        return gRandom() % 2;
    else if constexpr (std::is_floating_point_v<T>)
        return gRandom() % 4 ? T(gRandom() % 1001) / 500
                             : pickAny<T>({0, 1, -1, 90, 360, 1000, 48000, -1e30f, 1e30f, 1e-40f, NAN, INFINITY});
    else
        return gRandom() % 4 ? T(gRandom() % 8) : pickAny<T>({T(-1), T(8), T(31), T(32), T(33), T(100), T(4096)});
}

template <class T> constexpr bool isObject = false;
template <> constexpr bool isObject<ZIRK::Sound> = true;
template <> constexpr bool isObject<ZIRK::Channel> = true;
template <> constexpr bool isObject<ZIRK::ChannelGroup> = true;
template <> constexpr bool isObject<ZIRK::SoundGroup> = true;
template <> constexpr bool isObject<ZIRK::DSP> = true;
template <> constexpr bool isObject<ZIRK::DSPConnection> = true;
template <> constexpr bool isObject<ZIRK::Geometry> = true;
template <> constexpr bool isObject<ZIRK::Reverb3D> = true;

template <class T> T *randomObject() // usually one of the newest
{
    const std::vector<T *> &objects = gObjects<T>;
    const size_t firstIndex = gRandom() % 8 && objects.size() > 32 ? objects.size() - 32 : 0;
    return objects.empty() ? nullptr : objects[firstIndex + gRandom() % (objects.size() - firstIndex)];
}
template <> ZIRK::ChannelControl *randomObject()
{
    return gRandom() % 2 ? static_cast<ZIRK::ChannelControl *>(randomObject<ZIRK::Channel>())
                         : randomObject<ZIRK::ChannelGroup>();
}

// A random argument of any type. Objects that a call returns are stored in gObjects.
template <class T> struct Argument
{
    T value = randomNumber<T>();
};
template <class T> struct Argument<T *>
{
    Argument()
    {
        if constexpr (isObject<T>)
            value = gRandom() % 16 ? randomObject<T>() : nullptr;
        else if (gRandom() % 16)
        {
            ScratchBuffer &buffer = gScratchBuffers[gNextScratchBuffer++ % std::size(gScratchBuffers)];
            for (int i = 0; i < 64; ++i)
                buffer[i] = std::is_same_v<std::remove_const_t<T>, char> ? 0 : randomNumber<float>();
            value = reinterpret_cast<T *>(buffer);
        }
    }
    T *value = nullptr;
};
template <class T> struct Argument<T **>
{
    ~Argument()
    {
        if constexpr (isObject<T>)
            if (returned)
                gObjects<T>.push_back(returned);
    }
    T *returned = nullptr;
    T **value = &returned;
};

// Calls a method of `object` with random arguments.
template <class T, class... Types> ZIRK_RESULT callWithRandomArguments(T *object, ZIRK_RESULT (T::*method)(Types...))
{
    return std::apply([&](const auto &...arguments) { return (object->*method)(arguments.value...); },
                      std::tuple<Argument<Types>...>());
}

// A method that the test can call. `callMethod` calls it for a random object of its class.
struct ApiMethod
{
    const char *name;
    ZIRK_RESULT (*callMethod)(ZIRK::System *system);
};

template <auto method, class T> ZIRK_RESULT callMethod(ZIRK::System *system)
{
    if constexpr (std::is_same_v<T, ZIRK::System>)
        return callWithRandomArguments(system, method);
    else
        return callWithRandomArguments(randomObject<T>(), method);
}

// clang-format off
#define CALL(type, method) {#type "::" #method, callMethod<&ZIRK::type::method, ZIRK::type>}
const ApiMethod kApiMethods[] = {
#include "support/every_call.h"
};
// clang-format on
} // namespace

static void makeRandomCalls(ZIRK::System *system, int count)
{
    for (int i = 0; i < count; ++i)
    {
        const ApiMethod &method = pickAny(kApiMethods);
        const ZIRK_RESULT result = method.callMethod(system);
        ASSERT_TRUE(result >= ZIRK_OK && result <= ZIRK_ERR_TOO_LONG) << method.name;
    }
}

template <class T> static void releaseAll()
{
    for (T *object : gObjects<T>)
    {
        const ZIRK_RESULT result = object->release();
        EXPECT_TRUE(result == ZIRK_OK || result == ZIRK_ERR_BAD_HANDLE || result == ZIRK_ERR_DSP_SYSTEM_OWNED)
            << result;
    }
    // Keeps the newest 100 pointers. The calls after the next init must refuse these released objects.
    const size_t removedCount = gObjects<T>.size() - std::min<size_t>(gObjects<T>.size(), 100);
    gObjects<T>.erase(gObjects<T>.begin(), gObjects<T>.begin() + removedCount);
}

// Makes random calls before and after init, releases everything, and closes the system.
void RandomCalls::makeRandomCallsFromInitToClose(bool refusesMemory)
{
    reports.clear();
    makeRandomCalls(system, 300); // before init, with objects that were released before the previous close
    initSystem();
    for (int i = 0; i < 100; ++i)
    {
        gObjects<ZIRK::Sound>.push_back(
            createConstantSound(4800, 16384, pickAny<ZIRK_MODE>({ZIRK_2D, ZIRK_3D, ZIRK_LOOP_NORMAL})));
        gRefusesMemory = refusesMemory;
        makeRandomCalls(system, 50);
        gRefusesMemory = false;
    }
    for (ZIRK::ChannelGroup *group : gObjects<ZIRK::ChannelGroup>)
        group->removeDSP(nullptr);
    for (ZIRK::Channel *channel : gObjects<ZIRK::Channel>)
        channel->stop();
    releaseAll<ZIRK::ChannelGroup>();
    releaseAll<ZIRK::SoundGroup>();
    releaseAll<ZIRK::Sound>();
    releaseAll<ZIRK::DSP>();
    releaseAll<ZIRK::Geometry>();
    releaseAll<ZIRK::Reverb3D>();
    ASSERT_EQ(system->update(), ZIRK_OK);
    ASSERT_EQ(system->close(), ZIRK_OK);
}

TEST_F(RandomCalls, EachCallReturns)
{
    for (const int seed : Seeds(10))
    {
        SCOPED_TRACE(seed);
        gRandom.seed(unsigned(seed));
        makeRandomCallsFromInitToClose(false);
    }
}

TEST_F(RandomCalls, EachCallReturnsAlsoWhenAllocationsFail)
{
    for (const int seed : Seeds(10))
    {
        SCOPED_TRACE(seed);
        gRandom.seed(unsigned(seed));
        makeRandomCallsFromInitToClose(true);
    }
}
