// Four threads of a host make random calls, also in their callbacks. Meanwhile another thread calls System::update, the
// mixer runs in its own thread, and devices are unplugged and plugged in again. The test does not check the output.
// Faults are found by the engine's own checks, by the count of allocated memory, and by the sanitizers if the build has
// them. After a deadlock, the test never ends.
#include "support/fake_audio.h"
#include "support/log_capture.h"
#include "support/offline_engine.h"
#include "support/stress.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <random>
#include <thread>

namespace
{
using Clock = std::chrono::steady_clock;

constexpr int kChannels = 12;
constexpr int kThreads = 4;

// An object of the engine that all threads share. Its users are counted, because a host must not release an object
// while another thread uses it.
template <class T> class SharedObject
{
public:
    // As long as a Use exists, no thread can release the object. A Use converts to a pointer to the object. The pointer
    // is null if the object does not exist, or if another thread is in useAlone().
    class Use
    {
    public:
        explicit Use(SharedObject *object) : mUsedObject(object && object->beginUse() ? object : nullptr) {}
        ~Use()
        {
            if (mUsedObject)
                --mUsedObject->mUserCount;
        }
        Use(const Use &) = delete;
        operator T *() const { return mUsedObject ? mUsedObject->mObject : nullptr; }
        T *operator->() const { return *this; }

    private:
        SharedObject *mUsedObject;
    };

    // Calls `change` with a reference to the pointer to the object, so that `change` can create or release the object.
    // Does nothing if another thread uses the object.
    template <class Change> void useAlone(Change change)
    {
        int expectedUserCount = 0;
        if (!mUserCount.compare_exchange_strong(expectedUserCount, kUsedAlone))
            return;
        change(mObject);
        mUserCount = 0;
    }

private:
    static constexpr int kUsedAlone = -1;

    // Adds a user. Returns false if another thread is in useAlone().
    bool beginUse()
    {
        int userCount = mUserCount;
        while (userCount != kUsedAlone && !mUserCount.compare_exchange_weak(userCount, userCount + 1))
            ;
        return userCount != kUsedAlone;
    }

    std::atomic<int> mUserCount = 0; // kUsedAlone while a thread is in useAlone()
    T *mObject = nullptr;            // null while the object does not exist
};

// What all threads of the test use together.
struct SharedState
{
    FakeAudio audio;
    FakeDevice *devices[2] = {&audio.plug({.id = "speakers", .format = {48000, 2}}),
                              &audio.plug({.id = "headphones", .format = {44100, 2}})};
    FakeDevice *microphone =
        &audio.plug({.id = "microphone", .format = {48000, 1}, .input = true, .signal = mono(constant(0.1f, 10))});
    ZIRK::System *system = nullptr;
    const Samples samples = sine(440, 48000, 50000, 0.1f); // streams read these samples while they play
    SharedObject<ZIRK::Sound> sounds[8];
    SharedObject<ZIRK::ChannelGroup> groups[6];
    SharedObject<ZIRK::DSP> units[12];
    SharedObject<ZIRK::SoundGroup> soundGroups[3];
    SharedObject<ZIRK::Geometry> walls[1];
    SharedObject<ZIRK::Reverb3D> zones[2];
    std::atomic<ZIRK::Channel *> channels[kChannels] = {}; // most of these channels have already ended
    std::atomic<int> callbackCount = 0;                    // number of callbacks that could make random calls

    auto &objectsOf(ZIRK::Sound *) { return sounds; }
    auto &objectsOf(ZIRK::ChannelGroup *) { return groups; }
    auto &objectsOf(ZIRK::DSP *) { return units; }
    auto &objectsOf(ZIRK::SoundGroup *) { return soundGroups; }
    auto &objectsOf(ZIRK::Geometry *) { return walls; }
    auto &objectsOf(ZIRK::Reverb3D *) { return zones; }
};

// Makes the random calls of one thread of the host. The callbacks that the engine calls in this thread make random
// calls, too.
class HostThread
{
public:
    HostThread(SharedState &shared, unsigned int seed) : mShared(shared), mRandom(seed)
    {
        sCurrentThread = this;
        for (auto &buffer : mScratchBuffers)
            buffer.resize(1 << 18);
    }
    ~HostThread() { sCurrentThread = nullptr; }

    void makeRandomCall();

private:
    int randomBelow(int end) { return int(mRandom() % unsigned(end)); }
    float randomFraction() { return float(randomBelow(1001)) / 1000; }
    ZIRK_VECTOR randomPosition()
    {
        return {randomFraction() * 20 - 10, randomFraction() * 4 - 2, randomFraction() * 20 - 10};
    }

    // Returns a random element of `all`.
    template <class T, size_t N> typename SharedObject<T>::Use pickAny(SharedObject<T> (&all)[N])
    {
        return typename SharedObject<T>::Use(&all[randomBelow(N)]);
    }
    // Picks a random element of `all`. Releases its object if it has one, and otherwise creates an object with `make`.
    template <class T, size_t N, class Make> void createOrRelease(SharedObject<T> (&all)[N], Make make)
    {
        all[randomBelow(N)].useAlone(
            [&](T *&object)
            {
                if (!object)
                    make(&object);
                else if (object->release() == ZIRK_OK) // release fails for a unit that is in use
                    object = nullptr;
            });
    }

    // A random argument for a parameter of type `Type`. This template makes numbers, its specialisations make pointers.
    template <class Type> struct Argument
    {
        explicit Argument(HostThread &thread) : value(thread.randomNumber<Type>()) {}
        Type value;
    };
    // A pointer to a scratch buffer, which the call may read or write.
    template <class T> struct Argument<T *>
    {
        explicit Argument(HostThread &thread)
        {
            std::vector<float> &buffer = thread.mScratchBuffers[thread.mNextScratchBuffer++ % kScratchBuffers];
            for (int i = 0; i < 32; ++i)
                buffer[i] = std::is_same_v<std::remove_const_t<T>, char> ? 0 : thread.randomNumber<float>();
            value = reinterpret_cast<T *>(buffer.data());
        }
        T *value;
    };
    // An output parameter that receives a pointer.
    template <class T> struct Argument<T **>
    {
        explicit Argument(HostThread &) {}
        T *received = nullptr;
        T **value = &received;
    };
    // A pointer to a random shared object, or null. No thread can release the object before the call has returned.
    template <class T>
    requires requires(SharedState &shared, T *object) { shared.objectsOf(object); }
    struct Argument<T *>
    {
        explicit Argument(HostThread &thread)
            : use(thread.pickAny(thread.mShared.objectsOf(static_cast<T *>(nullptr)))), value(use)
        {
        }
        typename SharedObject<T>::Use use;
        T *value;
    };

    template <class T> T randomNumber()
    {
        if constexpr (std::is_floating_point_v<T>)
            return T(randomBelow(1001)) / 500; // at most 2, because streams can't keep up with a very high pitch
        else
            // Below 8000, because a call may use the number as the length of a row, and write 32 rows into a scratch
            // buffer.
            return T(randomBelow(4) ? randomBelow(11) - 3 : randomBelow(2) ? 1 << randomBelow(13) : randomBelow(8000));
    }

    // Does nothing if `object` is null.
    template <class T, class... Types> void callWithRandomArguments(T *object, ZIRK_RESULT (T::*method)(Types...))
    {
        if (object)
            (object->*method)(Argument<Types>(*this).value...);
    }

    // A method of the API that the threads may call.
    struct Method
    {
        const char *name; // with its class, such as "Channel::setPan"
        void (*callOnRandomObject)(HostThread &thread);
    };
    // Calls `method` with random arguments on a random object of class T.
    template <auto method, class T> static void callOnRandomObject(HostThread &thread)
    {
        if constexpr (std::is_same_v<T, ZIRK::System>)
            thread.callWithRandomArguments(thread.mShared.system, method);
        else if constexpr (std::is_same_v<T, ZIRK::Channel>)
            thread.callWithRandomArguments(thread.mShared.channels[thread.randomBelow(kChannels)].load(), method);
        else if constexpr (std::is_same_v<T, ZIRK::ChannelControl>)
        {
            if (thread.randomBelow(2))
                thread.callWithRandomArguments<T>(thread.mShared.channels[thread.randomBelow(kChannels)].load(),
                                                  method);
            else
                thread.callWithRandomArguments<T>(Argument<ZIRK::ChannelGroup *>(thread).value, method);
        }
        else if constexpr (std::is_same_v<T, ZIRK::DSPConnection>)
        {
            ZIRK::DSP *input = nullptr;
            ZIRK::DSPConnection *connection = nullptr;
            const Argument<ZIRK::DSP *> unit(thread);
            if (unit.value && unit.value->getInput(0, &input, &connection) == ZIRK_OK)
                thread.callWithRandomArguments(connection, method);
        }
        else
            thread.callWithRandomArguments(Argument<T *>(thread).value, method);
    }
    void callRandomMethod();
    void callWithLockedMixer();
    void changeImpulseResponse();
    void changeDevice();

    void createSound(ZIRK::Sound **sound);
    void createUnit(ZIRK::DSP **unit);
    void playAnything();

    // Makes up to three random calls if the callback runs in a thread of the host. On the engine's own threads,
    // `sCurrentThread` is null.
    static void makeCallsInCallback()
    {
        if (!sCurrentThread)
            return;
        ++sCurrentThread->mShared.callbackCount;
        if (++sCurrentThread->mDepth < 3)
            for (int i = sCurrentThread->randomBelow(4); i > 0; --i)
                sCurrentThread->makeRandomCall();
        --sCurrentThread->mDepth;
    }
    static ZIRK_RESULT onChannelCallback(ZIRK_CHANNELCONTROL *, ZIRK_CHANNELCONTROL_TYPE,
                                         ZIRK_CHANNELCONTROL_CALLBACK_TYPE, void *, void *)
    {
        makeCallsInCallback();
        return ZIRK_OK;
    }
    static ZIRK_RESULT onUnitCallback(ZIRK_DSP *, ZIRK_DSP_CALLBACK_TYPE, void *)
    {
        makeCallsInCallback();
        return ZIRK_OK;
    }
    static float onRolloff(ZIRK_CHANNELCONTROL *, float distance)
    {
        makeCallsInCallback();
        return 1 / (1 + distance);
    }
    // The engine calls this function when a sound has opened. If the sound has the mode ZIRK_NONBLOCKING, the call
    // comes from a thread of the engine.
    static ZIRK_RESULT onOpen(ZIRK_SOUND *sound, ZIRK_RESULT)
    {
        ZIRK_SOUND_TYPE type = ZIRK_SOUND_TYPE_UNKNOWN;
        reinterpret_cast<ZIRK::Sound *>(sound)->getFormat(&type, nullptr, nullptr, nullptr);
        return ZIRK_OK;
    }

public:
    static ZIRK_RESULT onSystemCallback(ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *)
    {
        makeCallsInCallback();
        return ZIRK_OK;
    }

private:
    static thread_local HostThread *sCurrentThread;

    SharedState &mShared;
    std::mt19937 mRandom;
    int mDepth = 0; // how deep callbacks are nested
    static constexpr int kScratchBuffers = 10;
    std::vector<float> mScratchBuffers[kScratchBuffers]; // memory that calls read and write
    int mNextScratchBuffer = 0;
    std::vector<void (*)(HostThread &)> mMethods; // callRandomMethod() picks one of these
};
thread_local HostThread *HostThread::sCurrentThread = nullptr;

void HostThread::callRandomMethod()
{
    // clang-format off
    static const std::vector<Method> methods = []
    {
        // Some methods are removed from the list below: those that create or release objects, and those for custom
        // rolloff points, because the engine keeps reading the memory of these points.
        std::vector<Method> allMethods = {
#define CALL(type, method) {#type "::" #method, callOnRandomObject<&ZIRK::type::method, ZIRK::type>}
#include "support/every_call.h"
#undef CALL
        };
        // clang-format on
        std::erase_if(allMethods,
                      [](const Method &method)
                      {
                          const auto has = [&](const char *part) { return strstr(method.name, part); };
                          return has("::create") || has("::release") || has("CustomRolloff");
                      });
        return allMethods;
    }();
    // Each thread calls only 30 of the methods: it then makes the same calls more often in a row, and this finds more
    // faults.
    if (mMethods.empty())
        for (int i = 0; i < 30; ++i)
            mMethods.push_back(methods[randomBelow(int(methods.size()))].callOnRandomObject);
    mMethods[randomBelow(int(mMethods.size()))](*this);
}

// Creates a sound or stream from a random part of the shared samples.
void HostThread::createSound(ZIRK::Sound **sound)
{
    const int firstSample = randomBelow(10000);
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof info;
    info.length = unsigned(500 + randomBelow(39000)) / 2 * 2 * sizeof(float);
    info.numchannels = 1 + randomBelow(2);
    info.defaultfrequency = 24000 + randomBelow(40000);
    info.format = ZIRK_SOUND_FORMAT_PCMFLOAT;
    info.nonblockcallback = onOpen;
    const ZIRK_MODE mode = (randomBelow(2) ? ZIRK_CREATESTREAM : 0) | (randomBelow(2) ? ZIRK_3D : 0) |
                           (randomBelow(2) ? ZIRK_LOOP_NORMAL : 0) | (randomBelow(3) ? 0 : ZIRK_NONBLOCKING);
    EXPECT_EQ(mShared.system->createSound(reinterpret_cast<const char *>(&mShared.samples[firstSample]),
                                          mode | ZIRK_OPENMEMORY | ZIRK_OPENRAW, &info, sound),
              ZIRK_OK);
    ZIRK_SYNCPOINT *point = nullptr;
    if (*sound)
        (*sound)->addSyncPoint(randomBelow(400), ZIRK_TIMEUNIT_PCM, "", &point);
}

// Creates a built-in unit or a unit of the host.
void HostThread::createUnit(ZIRK::DSP **unit)
{
    static const ZIRK_DSP_DESCRIPTION hostUnit = []
    {
        ZIRK_DSP_DESCRIPTION description = {};
        description.sdkversion = ZIRK_DSP_SDK_VERSION;
        description.numinputbuffers = description.numoutputbuffers = 1;
        description.create = description.release = [](ZIRK_DSP_STATE *)
        {
            makeCallsInCallback();
            return ZIRK_OK;
        };
        description.read = [](ZIRK_DSP_STATE *, float *in, float *out, unsigned int length, int channels, int *)
        {
            std::copy_n(in, length * channels, out);
            return ZIRK_OK;
        };
        return description;
    }();
    const ZIRK_DSP_TYPE types[] = {ZIRK_DSP_TYPE_OSCILLATOR, ZIRK_DSP_TYPE_CONVOLUTIONREVERB,
                                   ZIRK_DSP_TYPE(randomBelow(ZIRK_DSP_TYPE_MAX)),
                                   ZIRK_DSP_TYPE(randomBelow(ZIRK_DSP_TYPE_MAX))};
    if (randomBelow(5) == 0)
        mShared.system->createDSP(&hostUnit, unit);
    else
        mShared.system->createDSPByType(types[randomBelow(4)], unit);
    if (*unit)
        (*unit)->setCallback(onUnitCallback);
}

void HostThread::playAnything()
{
    ZIRK::Channel *channel = nullptr;
    if (randomBelow(4))
        mShared.system->playSound(pickAny(mShared.sounds), pickAny(mShared.groups), randomBelow(2), &channel);
    else
        mShared.system->playDSP(pickAny(mShared.units), pickAny(mShared.groups), randomBelow(2), &channel);
    if (!channel)
        return;
    channel->setCallback(onChannelCallback);
    channel->setPriority(randomBelow(257));
    mShared.channels[randomBelow(kChannels)] = channel;
}

// Makes two calls while the mixer is locked, so that both take effect in the same block.
void HostThread::callWithLockedMixer()
{
    mShared.system->lockDSP();
    callRandomMethod();
    callRandomMethod();
    mShared.system->unlockDSP();
}

void HostThread::changeImpulseResponse()
{
    static short impulseResponse[3001] = {1, 9999, 5000, 2000}; // the number of channels, then the samples
    const auto unit = pickAny(mShared.units);
    ZIRK_DSP_TYPE type = ZIRK_DSP_TYPE_UNKNOWN;
    if (unit && unit->getType(&type) == ZIRK_OK && type == ZIRK_DSP_TYPE_CONVOLUTIONREVERB)
        unit->setParameterData(ZIRK_DSP_CONVOLUTIONREVERB_IMPULSE_RESPONSE, impulseResponse, sizeof impulseResponse);
}

// Unplugs a device, and plugs it in again with another format.
void HostThread::changeDevice()
{
    FakeDevice &device = *mShared.devices[randomBelow(2)];
    mShared.audio.unplug(device);
    mShared.audio.callLocked([&] { device.format = {randomBelow(2) ? 48000 : 44100, 1 + randomBelow(6)}; });
    mShared.audio.plugAgain(device);
}

void HostThread::makeRandomCall()
{
    // Calls that need certain arguments, or that belong together.
    static constexpr void (*preparedCalls[])(HostThread &) = {
        [](HostThread &h) { h.createOrRelease(h.mShared.sounds, [&](auto sound) { h.createSound(sound); }); },
        [](HostThread &h)
        { h.createOrRelease(h.mShared.groups, [&](auto group) { h.mShared.system->createChannelGroup("", group); }); },
        [](HostThread &h) {
            h.createOrRelease(h.mShared.soundGroups,
                              [&](auto group) { h.mShared.system->createSoundGroup("", group); });
        },
        [](HostThread &h) { h.createOrRelease(h.mShared.units, [&](auto unit) { h.createUnit(unit); }); },
        [](HostThread &h)
        { h.createOrRelease(h.mShared.walls, [&](auto walls) { h.mShared.system->createGeometry(50, 150, walls); }); },
        [](HostThread &h)
        { h.createOrRelease(h.mShared.zones, [&](auto zone) { h.mShared.system->createReverb3D(zone); }); },
        [](HostThread &h)
        {
            const ZIRK_VECTOR corners[] = {h.randomPosition(), h.randomPosition(), h.randomPosition()};
            if (const auto walls = h.pickAny(h.mShared.walls))
                walls->addPolygon(h.randomFraction(), h.randomFraction(), true, 3, corners, nullptr);
        },
        [](HostThread &h) { h.mShared.system->set3DRolloffCallback(h.randomBelow(4) ? nullptr : onRolloff); },
        [](HostThread &h)
        {
            constexpr ZIRK_OUTPUTTYPE kOutputs[] = {ZIRK_OUTPUTTYPE_NOSOUND, ZIRK_OUTPUTTYPE_WASAPI,
                                                    ZIRK_OUTPUTTYPE_WINSONIC}; // only the last output has ports
            h.mShared.system->setOutput(kOutputs[h.randomBelow(3)]);
        },
        [](HostThread &h) { h.changeDevice(); },
        [](HostThread &h)
        {
            h.mShared.system->attachChannelGroupToPort(ZIRK_PORT_TYPE_MUSIC, ZIRK_PORT_INDEX_NONE,
                                                       h.pickAny(h.mShared.groups), h.randomBelow(2));
        },
        [](HostThread &h) { h.mShared.system->detachChannelGroupFromPort(h.pickAny(h.mShared.groups)); },
        [](HostThread &h) { h.mShared.system->mixerSuspend(), h.mShared.system->mixerResume(); },
        [](HostThread &h) { h.callWithLockedMixer(); },
        [](HostThread &h)
        {
            if (ZIRK::Channel *channel = h.mShared.channels[h.randomBelow(kChannels)])
                channel->setFrequency(h.randomFraction() * 200000 - 100000);
        },
        [](HostThread &h) { h.changeImpulseResponse(); },
    };
    if (randomBelow(4) == 0)
        return playAnything();
    if (randomBelow(4))
        return callRandomMethod();
    preparedCalls[randomBelow(int(std::size(preparedCalls)))](*this);
}

template <class T, size_t N> void releaseAll(SharedObject<T> (&all)[N])
{
    for (SharedObject<T> &each : all)
        each.useAlone(
            [](T *&object)
            {
                EXPECT_EQ(object ? object->release() : ZIRK_OK, ZIRK_OK);
                object = nullptr;
            });
}

// Stops all channels, and checks that all objects can be released.
void stopAndReleaseAll(SharedState &shared)
{
    EXPECT_EQ(shared.system->setCallback(nullptr, 0), ZIRK_OK);
    EXPECT_EQ(shared.system->set3DRolloffCallback(nullptr), ZIRK_OK);
    for (int i = 0; i < 2 * kChannels; ++i) // first the callbacks are removed, then the sounds stopped
    {
        ZIRK::Channel *channel = nullptr;
        EXPECT_EQ(shared.system->getChannel(i % kChannels, &channel), ZIRK_OK);
        i < kChannels ? channel->setCallback(nullptr) : channel->stop();
    }
    int playing = -1;
    EXPECT_EQ(shared.system->getChannelsPlaying(&playing), ZIRK_OK);
    EXPECT_EQ(playing, 0);
    releaseAll(shared.groups);
    releaseAll(shared.units);
    releaseAll(shared.sounds);
    releaseAll(shared.soundGroups);
    releaseAll(shared.walls);
    releaseAll(shared.zones);
}

TEST(RandomThreads, FourHostThreadsMayRunInParallelWithUpdatesAndTheMixer)
{
    const LogCapture log(ZIRK_DEBUG_LEVEL_ERROR);
    for (const int seed : Seeds(5))
    {
        SCOPED_TRACE(seed);
        const int memoryBefore = memoryInUse();
        SharedState shared;
        ASSERT_EQ(ZIRK_System_Create(&shared.system, ZIRK_VERSION), ZIRK_OK);
        ASSERT_EQ(shared.system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
        ASSERT_EQ(shared.system->setDSPBufferSize(64, 2), ZIRK_OK);
        ASSERT_EQ(shared.system->setSoftwareChannels(4), ZIRK_OK);
        const ZIRK_INITFLAGS flags[] = {ZIRK_INIT_NORMAL, ZIRK_INIT_CHANNEL_LOWPASS | ZIRK_INIT_VOL0_VIRTUAL,
                                        ZIRK_INIT_CHANNEL_DISTANCEFILTER | ZIRK_INIT_STREAM_FROM_UPDATE,
                                        ZIRK_INIT_MEMORY_TRACKING | ZIRK_INIT_METER_ALL};
        ASSERT_EQ(shared.system->init(kChannels, flags[seed % 4], nullptr), ZIRK_OK);
        ASSERT_EQ(shared.system->setCallback(HostThread::onSystemCallback,
                                             ZIRK_SYSTEM_CALLBACK_PREUPDATE | ZIRK_SYSTEM_CALLBACK_POSTUPDATE |
                                                 ZIRK_SYSTEM_CALLBACK_ERROR | ZIRK_SYSTEM_CALLBACK_PREMIX),
                  ZIRK_OK);
        std::atomic<int> runningHostThreads = kThreads;
        std::atomic<bool> isOver = false;
        std::thread deviceClock(
            [&]
            {
                for (; !isOver; ZIRK_OS_Time_Sleep(1))
                    shared.audio.runFreely(100);
            });
        std::thread threads[kThreads];
        for (int i = 0; i < kThreads; ++i)
            threads[i] = std::thread(
                [&, i]
                {
                    HostThread hostThread(shared, unsigned(seed * (kThreads + 1) + i));
                    const Clock::time_point end = Clock::now() + std::chrono::milliseconds(200);
                    while (Clock::now() < end)
                        hostThread.makeRandomCall();
                    --runningHostThreads;
                });
        {
            // With a HostThread object, the callbacks in this thread make random calls, too.
            HostThread hostThread(shared, unsigned(seed * (kThreads + 1) + kThreads));
            while (runningHostThreads)
            {
                EXPECT_EQ(shared.system->update(), ZIRK_OK);
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
        }
        for (std::thread &thread : threads)
            thread.join();
        EXPECT_GT(shared.callbackCount, 0);
        stopAndReleaseAll(shared);
        EXPECT_EQ(shared.system->release(), ZIRK_OK);
        isOver = true;
        deviceClock.join();
        EXPECT_EQ(memoryInUse(), memoryBefore);
        EXPECT_FALSE(log.contains("node->count()")); // the engine logs this condition when a list node is in two lists
    }
}
} // namespace
