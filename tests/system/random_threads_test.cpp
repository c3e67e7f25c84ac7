// Four threads of a host make random calls, also in their callbacks. Meanwhile another thread updates, the mixer has
// its own thread, and devices are unplugged and plugged in again. The output isn't checked. Faults are found by the
// engine's own checks, its memory count and, where they are built in, the sanitizers. A deadlock shows as a test that
// never ends.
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

// An object that all threads share, with the number of calls that use it now. A host must not release an object that
// another thread uses.
template <class T> class Shared
{
public:
    // Keeps the object in use. Null if there is none, or if another thread owns it.
    class Use
    {
    public:
        explicit Use(Shared *shared) : mShared(shared && shared->enter() ? shared : nullptr) {}
        ~Use()
        {
            if (mShared)
                --mShared->mUsers;
        }
        Use(const Use &) = delete;
        operator T *() const { return mShared ? mShared->mObject : nullptr; }
        T *operator->() const { return *this; }

    private:
        Shared *mShared;
    };

    // Calls `change` with the object if no other thread uses it.
    template <class Change> void useAlone(Change change)
    {
        int nobody = 0;
        if (!mUsers.compare_exchange_strong(nobody, kOwned))
            return;
        change(mObject);
        mUsers = 0;
    }

private:
    static constexpr int kOwned = -1;

    bool enter()
    {
        int users = mUsers;
        while (users != kOwned && !mUsers.compare_exchange_weak(users, users + 1))
            ;
        return users != kOwned;
    }

    std::atomic<int> mUsers = 0;
    T *mObject = nullptr;
};

struct World
{
    FakeAudio audio;
    FakeDevice *devices[2] = {&audio.plug({.id = "speakers", .format = {48000, 2}}),
                              &audio.plug({.id = "headphones", .format = {44100, 2}})};
    FakeDevice *microphone =
        &audio.plug({.id = "microphone", .format = {48000, 1}, .input = true, .signal = mono(constant(0.1f, 10))});
    ZIRK::System *system = nullptr;
    const Samples samples = sine(440, 48000, 50000, 0.1f); // streams read them while they play
    Shared<ZIRK::Sound> sounds[8];
    Shared<ZIRK::ChannelGroup> groups[6];
    Shared<ZIRK::DSP> units[12];
    Shared<ZIRK::SoundGroup> soundGroups[3];
    Shared<ZIRK::Geometry> walls[1];
    Shared<ZIRK::Reverb3D> zones[2];
    std::atomic<ZIRK::Channel *> channels[kChannels] = {}; // most of these channels have ended
    std::atomic<int> callbacks = 0;

    auto &objectsOf(ZIRK::Sound *) { return sounds; }
    auto &objectsOf(ZIRK::ChannelGroup *) { return groups; }
    auto &objectsOf(ZIRK::DSP *) { return units; }
    auto &objectsOf(ZIRK::SoundGroup *) { return soundGroups; }
    auto &objectsOf(ZIRK::Geometry *) { return walls; }
    auto &objectsOf(ZIRK::Reverb3D *) { return zones; }
};

class Host
{
public:
    Host(World &world, unsigned int seed) : w(world), mRandom(seed)
    {
        sHost = this;
        for (auto &buffer : mScratchBuffers)
            buffer.resize(1 << 18);
    }
    ~Host() { sHost = nullptr; }

    void makeRandomCall();

private:
    int randomBelow(int end) { return int(mRandom() % unsigned(end)); }
    float randomFraction() { return float(randomBelow(1001)) / 1000; }
    ZIRK_VECTOR randomPosition()
    {
        return {randomFraction() * 20 - 10, randomFraction() * 4 - 2, randomFraction() * 20 - 10};
    }

    template <class T, size_t N> typename Shared<T>::Use pickAny(Shared<T> (&all)[N])
    {
        return typename Shared<T>::Use(&all[randomBelow(N)]);
    }
    // Creates an object in an empty place, and releases the one in a full place.
    template <class T, size_t N, class Make> void createOrRelease(Shared<T> (&all)[N], Make make)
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

    // A random argument of any type: a number, memory for an answer, or an object that is in use for the time of the
    // call.
    template <class Type> struct Argument
    {
        explicit Argument(Host &host) : value(host.randomNumber<Type>()) {}
        Type value;
    };
    template <class T> struct Argument<T *>
    {
        explicit Argument(Host &host)
        {
            std::vector<float> &buffer = host.mScratchBuffers[host.mNextScratchBuffer++ % kScratchBuffers];
            for (int i = 0; i < 32; ++i)
                buffer[i] = std::is_same_v<std::remove_const_t<T>, char> ? 0 : host.randomNumber<float>();
            value = reinterpret_cast<T *>(buffer.data());
        }
        T *value;
    };
    template <class T> struct Argument<T **>
    {
        explicit Argument(Host &) {}
        T *given = nullptr;
        T **value = &given;
    };
    template <class T>
    requires requires(World &world, T *object) { world.objectsOf(object); }
    struct Argument<T *>
    {
        explicit Argument(Host &host) : use(host.pickAny(host.w.objectsOf(static_cast<T *>(nullptr)))), value(use) {}
        typename Shared<T>::Use use;
        T *value;
    };

    template <class T> T randomNumber()
    {
        if constexpr (std::is_floating_point_v<T>)
            return T(randomBelow(1001)) / 500; // streams could not keep up with a pitch of thousands
        else
            // 32 rows of the greatest length still fit into the memory for an answer.
            return T(randomBelow(4) ? randomBelow(11) - 3 : randomBelow(2) ? 1 << randomBelow(13) : randomBelow(8000));
    }

    template <class T, class... Types> void call(T *object, ZIRK_RESULT (T::*method)(Types...))
    {
        if (object)
            (object->*method)(Argument<Types>(*this).value...);
    }

    struct Call
    {
        const char *name;
        void (*make)(Host &host);
    };
    template <auto method, class T> static void make(Host &host)
    {
        if constexpr (std::is_same_v<T, ZIRK::System>)
            host.call(host.w.system, method);
        else if constexpr (std::is_same_v<T, ZIRK::Channel>)
            host.call(host.w.channels[host.randomBelow(kChannels)].load(), method);
        else if constexpr (std::is_same_v<T, ZIRK::ChannelControl>)
        {
            if (host.randomBelow(2))
                host.call<T>(host.w.channels[host.randomBelow(kChannels)].load(), method);
            else
                host.call<T>(Argument<ZIRK::ChannelGroup *>(host).value, method);
        }
        else if constexpr (std::is_same_v<T, ZIRK::DSPConnection>)
        {
            ZIRK::DSP *input = nullptr;
            ZIRK::DSPConnection *connection = nullptr;
            const Argument<ZIRK::DSP *> unit(host);
            if (unit.value && unit.value->getInput(0, &input, &connection) == ZIRK_OK)
                host.call(connection, method);
        }
        else
            host.call(Argument<T *>(host).value, method);
    }
    void callAnything();
    void callWithLockedMixer();
    void changeImpulseResponse();
    void changeDevice();

    void createSound(ZIRK::Sound **sound);
    void createUnit(ZIRK::DSP **unit);
    void play();

    // `sHost` is null on the engine's threads.
    static void makeCallsInCallback()
    {
        if (!sHost)
            return;
        ++sHost->w.callbacks;
        if (++sHost->mDepth < 3)
            for (int i = sHost->randomBelow(4); i > 0; --i)
                sHost->makeRandomCall();
        --sHost->mDepth;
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
    static thread_local Host *sHost;

    World &w;
    std::mt19937 mRandom;
    int mDepth = 0; // how deep callbacks are nested
    static constexpr int kScratchBuffers = 10;
    std::vector<float> mScratchBuffers[kScratchBuffers]; // memory that calls read and write
    int mNextScratchBuffer = 0;
    std::vector<void (*)(Host &)> mCalls;
};
thread_local Host *Host::sHost = nullptr;

void Host::callAnything()
{
    // clang-format off
    static const std::vector<Call> calls = []
    {
        // Left out are calls that create or release objects, and rolloff points, which the engine keeps reading.
        std::vector<Call> all = {
#define CALL(type, method) {#type "::" #method, make<&ZIRK::type::method, ZIRK::type>}
#include "support/every_call.h"
#undef CALL
        };
        // clang-format on
        std::erase_if(all,
                      [](const Call &call)
                      {
                          const auto has = [&](const char *part) { return strstr(call.name, part); };
                          return has("::create") || has("::release") || has("CustomRolloff");
                      });
        return all;
    }();
    // Each host uses only some of the calls: a few together often find more than all of them.
    if (mCalls.empty())
        for (int i = 0; i < 30; ++i)
            mCalls.push_back(calls[randomBelow(int(calls.size()))].make);
    mCalls[randomBelow(int(mCalls.size()))](*this);
}

void Host::createSound(ZIRK::Sound **sound)
{
    const int start = randomBelow(10000);
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof info;
    info.length = unsigned(500 + randomBelow(39000)) / 2 * 2 * sizeof(float);
    info.numchannels = 1 + randomBelow(2);
    info.defaultfrequency = 24000 + randomBelow(40000);
    info.format = ZIRK_SOUND_FORMAT_PCMFLOAT;
    info.nonblockcallback = onOpen;
    const ZIRK_MODE kinds = (randomBelow(2) ? ZIRK_CREATESTREAM : 0) | (randomBelow(2) ? ZIRK_3D : 0) |
                            (randomBelow(2) ? ZIRK_LOOP_NORMAL : 0) | (randomBelow(3) ? 0 : ZIRK_NONBLOCKING);
    EXPECT_EQ(w.system->createSound(reinterpret_cast<const char *>(&w.samples[start]),
                                    kinds | ZIRK_OPENMEMORY | ZIRK_OPENRAW, &info, sound),
              ZIRK_OK);
    ZIRK_SYNCPOINT *point = nullptr;
    if (*sound)
        (*sound)->addSyncPoint(randomBelow(400), ZIRK_TIMEUNIT_PCM, "", &point);
}

void Host::createUnit(ZIRK::DSP **unit)
{
    static const ZIRK_DSP_DESCRIPTION own = []
    {
        ZIRK_DSP_DESCRIPTION d = {};
        d.sdkversion = ZIRK_DSP_SDK_VERSION;
        d.numinputbuffers = d.numoutputbuffers = 1;
        d.create = d.release = [](ZIRK_DSP_STATE *)
        {
            makeCallsInCallback();
            return ZIRK_OK;
        };
        d.read = [](ZIRK_DSP_STATE *, float *in, float *out, unsigned int length, int channels, int *)
        {
            std::copy_n(in, length * channels, out);
            return ZIRK_OK;
        };
        return d;
    }();
    const ZIRK_DSP_TYPE types[] = {ZIRK_DSP_TYPE_OSCILLATOR, ZIRK_DSP_TYPE_CONVOLUTIONREVERB,
                                   ZIRK_DSP_TYPE(randomBelow(ZIRK_DSP_TYPE_MAX)),
                                   ZIRK_DSP_TYPE(randomBelow(ZIRK_DSP_TYPE_MAX))};
    if (randomBelow(5) == 0)
        w.system->createDSP(&own, unit);
    else
        w.system->createDSPByType(types[randomBelow(4)], unit);
    if (*unit)
        (*unit)->setCallback(onUnitCallback);
}

void Host::play()
{
    ZIRK::Channel *channel = nullptr;
    if (randomBelow(4))
        w.system->playSound(pickAny(w.sounds), pickAny(w.groups), randomBelow(2), &channel);
    else
        w.system->playDSP(pickAny(w.units), pickAny(w.groups), randomBelow(2), &channel);
    if (!channel)
        return;
    channel->setCallback(onChannelCallback);
    channel->setPriority(randomBelow(257));
    w.channels[randomBelow(kChannels)] = channel;
}

// Several changes that must take effect in the same block.
void Host::callWithLockedMixer()
{
    w.system->lockDSP();
    callAnything();
    callAnything();
    w.system->unlockDSP();
}

void Host::changeImpulseResponse()
{
    static short room[3001] = {1, 9999, 5000, 2000};
    const auto unit = pickAny(w.units);
    ZIRK_DSP_TYPE type = ZIRK_DSP_TYPE_UNKNOWN;
    if (unit && unit->getType(&type) == ZIRK_OK && type == ZIRK_DSP_TYPE_CONVOLUTIONREVERB)
        unit->setParameterData(ZIRK_DSP_CONVOLUTIONREVERB_IMPULSE_RESPONSE, room, sizeof room);
}

void Host::changeDevice()
{
    FakeDevice &device = *w.devices[randomBelow(2)];
    w.audio.unplug(device);
    w.audio.callLocked([&] { device.format = {randomBelow(2) ? 48000 : 44100, 1 + randomBelow(6)}; });
    w.audio.plugAgain(device);
}

void Host::makeRandomCall()
{
    static constexpr void (*calls[])(Host &) = {
        [](Host &h) { h.createOrRelease(h.w.sounds, [&](auto sound) { h.createSound(sound); }); },
        [](Host &h) { h.createOrRelease(h.w.groups, [&](auto group) { h.w.system->createChannelGroup("", group); }); },
        [](Host &h)
        { h.createOrRelease(h.w.soundGroups, [&](auto group) { h.w.system->createSoundGroup("", group); }); },
        [](Host &h) { h.createOrRelease(h.w.units, [&](auto unit) { h.createUnit(unit); }); },
        [](Host &h) { h.createOrRelease(h.w.walls, [&](auto walls) { h.w.system->createGeometry(50, 150, walls); }); },
        [](Host &h) { h.createOrRelease(h.w.zones, [&](auto zone) { h.w.system->createReverb3D(zone); }); },
        [](Host &h)
        {
            const ZIRK_VECTOR corners[] = {h.randomPosition(), h.randomPosition(), h.randomPosition()};
            if (const auto walls = h.pickAny(h.w.walls))
                walls->addPolygon(h.randomFraction(), h.randomFraction(), true, 3, corners, nullptr);
        },
        [](Host &h) { h.w.system->set3DRolloffCallback(h.randomBelow(4) ? nullptr : onRolloff); },
        [](Host &h)
        {
            constexpr ZIRK_OUTPUTTYPE kOutputs[] = {ZIRK_OUTPUTTYPE_NOSOUND, ZIRK_OUTPUTTYPE_WASAPI,
                                                    ZIRK_OUTPUTTYPE_WINSONIC}; // this output has ports
            h.w.system->setOutput(kOutputs[h.randomBelow(3)]);
        },
        [](Host &h) { h.changeDevice(); },
        [](Host &h)
        {
            h.w.system->attachChannelGroupToPort(ZIRK_PORT_TYPE_MUSIC, ZIRK_PORT_INDEX_NONE, h.pickAny(h.w.groups),
                                                 h.randomBelow(2));
        },
        [](Host &h) { h.w.system->detachChannelGroupFromPort(h.pickAny(h.w.groups)); },
        [](Host &h) { h.w.system->mixerSuspend(), h.w.system->mixerResume(); },
        [](Host &h) { h.callWithLockedMixer(); },
        [](Host &h)
        {
            if (ZIRK::Channel *channel = h.w.channels[h.randomBelow(kChannels)])
                channel->setFrequency(h.randomFraction() * 200000 - 100000);
        },
        [](Host &h) { h.changeImpulseResponse(); },
    };
    if (randomBelow(4) == 0)
        return play();
    if (randomBelow(4))
        return callAnything();
    calls[randomBelow(int(std::size(calls)))](*this);
}

template <class T, size_t N> void releaseAll(Shared<T> (&all)[N])
{
    for (Shared<T> &each : all)
        each.useAlone(
            [](T *&object)
            {
                EXPECT_EQ(object ? object->release() : ZIRK_OK, ZIRK_OK);
                object = nullptr;
            });
}

// Checks that all created objects can be released.
void clearWorld(World &world)
{
    EXPECT_EQ(world.system->setCallback(nullptr, 0), ZIRK_OK);
    EXPECT_EQ(world.system->set3DRolloffCallback(nullptr), ZIRK_OK);
    for (int i = 0; i < 2 * kChannels; ++i) // first the callbacks are removed, then the sounds stopped
    {
        ZIRK::Channel *channel = nullptr;
        EXPECT_EQ(world.system->getChannel(i % kChannels, &channel), ZIRK_OK);
        i < kChannels ? channel->setCallback(nullptr) : channel->stop();
    }
    int playing = -1;
    EXPECT_EQ(world.system->getChannelsPlaying(&playing), ZIRK_OK);
    EXPECT_EQ(playing, 0);
    releaseAll(world.groups);
    releaseAll(world.units);
    releaseAll(world.sounds);
    releaseAll(world.soundGroups);
    releaseAll(world.walls);
    releaseAll(world.zones);
}

TEST(RandomThreads, OneHostAndTheMixerMayRunInParallel)
{
    const LogCapture log(ZIRK_DEBUG_LEVEL_ERROR);
    for (const int seed : Seeds(5))
    {
        SCOPED_TRACE(seed);
        const int before = memoryInUse();
        World world;
        ASSERT_EQ(ZIRK_System_Create(&world.system, ZIRK_VERSION), ZIRK_OK);
        ASSERT_EQ(world.system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
        ASSERT_EQ(world.system->setDSPBufferSize(64, 2), ZIRK_OK);
        ASSERT_EQ(world.system->setSoftwareChannels(4), ZIRK_OK);
        const ZIRK_INITFLAGS flags[] = {ZIRK_INIT_NORMAL, ZIRK_INIT_CHANNEL_LOWPASS | ZIRK_INIT_VOL0_VIRTUAL,
                                        ZIRK_INIT_CHANNEL_DISTANCEFILTER | ZIRK_INIT_STREAM_FROM_UPDATE,
                                        ZIRK_INIT_MEMORY_TRACKING | ZIRK_INIT_METER_ALL};
        ASSERT_EQ(world.system->init(kChannels, flags[seed % 4], nullptr), ZIRK_OK);
        ASSERT_EQ(world.system->setCallback(Host::onSystemCallback,
                                            ZIRK_SYSTEM_CALLBACK_PREUPDATE | ZIRK_SYSTEM_CALLBACK_POSTUPDATE |
                                                ZIRK_SYSTEM_CALLBACK_ERROR | ZIRK_SYSTEM_CALLBACK_PREMIX),
                  ZIRK_OK);
        std::atomic<int> working = kThreads;
        std::atomic<bool> isOver = false;
        std::thread clock(
            [&]
            {
                for (; !isOver; ZIRK_OS_Time_Sleep(1))
                    world.audio.runFreely(100);
            });
        std::thread threads[kThreads];
        for (int i = 0; i < kThreads; ++i)
            threads[i] = std::thread(
                [&, i]
                {
                    Host host(world, unsigned(seed * (kThreads + 1) + i));
                    const Clock::time_point end = Clock::now() + std::chrono::milliseconds(200);
                    while (Clock::now() < end)
                        host.makeRandomCall();
                    --working;
                });
        {
            Host host(world, unsigned(seed * (kThreads + 1) + kThreads));
            while (working)
            {
                EXPECT_EQ(world.system->update(), ZIRK_OK);
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
        }
        for (std::thread &thread : threads)
            thread.join();
        EXPECT_GT(world.callbacks, 0);
        clearWorld(world);
        EXPECT_EQ(world.system->release(), ZIRK_OK);
        isOver = true;
        clock.join();
        EXPECT_EQ(memoryInUse(), before);
        EXPECT_FALSE(log.contains("node->count()")); // the engine logs this condition when a list node is in two lists
    }
}
} // namespace
