// A host changes outputs, drivers, ports and recordings at random, also inside its system callbacks, while devices
// come, go, stall, fail and change their format. At the end a sound must be heard again.
#include "core/speakers.h"
#include "support/fake_audio.h"
#include "support/log_capture.h"
#include "support/make_sound.h"
#include "support/offline_engine.h"
#include "support/stress.h"

#include <algorithm>
#include <filesystem>
#include <random>
#include <thread>

namespace
{
constexpr int kObjectsOfEachType = 5; // sounds, groups and units that the host has at the same time
constexpr int kMaxChannels = 12;      // channels of an output or port
constexpr int kMaxFrames = 4096;      // frames that an output reads in one call

// Each thread has its own random numbers.
std::atomic<unsigned> gNextSeed;
thread_local std::mt19937 gRandom{gNextSeed++};

int randomBelow(int end)
{
    return int(gRandom() % unsigned(end));
}
// True in one of 8 calls.
bool rarely()
{
    return randomBelow(8) == 0;
}
template <class T> T pickAny(std::initializer_list<T> values)
{
    return values.begin()[randomBelow(int(values.size()))];
}

// An output plugin of the host. It chooses its format at random, and fails at random.
class HostOutput
{
public:
    // The kinds differ in the thread that reads from the mixer.
    enum Kind
    {
        IN_UPDATE,        // the thread that calls System::update
        ON_ENGINE_THREAD, // a thread of the engine
        BUFFERED,      // a thread of the engine, which reads blocks that were mixed ahead; has ports and objects, too
        ON_OWN_THREAD, // a thread that the plugin starts
        KINDS          // number of kinds
    };
    static ZIRK_OUTPUT_DESCRIPTION describe(int kind)
    {
        ZIRK_OUTPUT_DESCRIPTION d = {};
        d.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION;
        d.name = "Random";
        d.init = init;
        d.close = [](ZIRK_OUTPUT_STATE *state)
        {
            EXPECT_TRUE(state->plugindata);
            delete of(state);
            state->plugindata = nullptr;
            return ZIRK_OK;
        };
        if (kind == IN_UPDATE)
            d.update = [](ZIRK_OUTPUT_STATE *state) { return of(state)->play(state); };
        if (kind == ON_ENGINE_THREAD || kind == BUFFERED)
            d.mixer = [](ZIRK_OUTPUT_STATE *state)
            {
                ZIRK_OS_Time_Sleep(1);
                return of(state)->play(state);
            };
        if (kind == ON_OWN_THREAD)
        {
            d.start = [](ZIRK_OUTPUT_STATE *state)
            {
                of(state)->mThread = std::thread(
                    [state]
                    {
                        while (!of(state)->mMustStop)
                            of(state)->play(state), ZIRK_OS_Time_Sleep(1);
                    });
                return ZIRK_OK;
            };
            d.stop = [](ZIRK_OUTPUT_STATE *state)
            {
                of(state)->mMustStop = true;
                if (of(state)->mThread.joinable())
                    of(state)->mThread.join();
                return ZIRK_OK;
            };
        }
        if (kind == BUFFERED)
        {
            d.method = ZIRK_OUTPUT_METHOD_BUFFERED;
            d.openport = openPort;
            d.closeport = [](ZIRK_OUTPUT_STATE *state, int id)
            {
                EXPECT_TRUE(of(state)->mIsPortOpen[id].exchange(false));
                return ZIRK_OK;
            };
            d.object3dgetinfo = [](ZIRK_OUTPUT_STATE *, int *count)
            {
                *count = 2;
                return ZIRK_OK;
            };
            d.object3dalloc = [](ZIRK_OUTPUT_STATE *, void **object)
            {
                *object = rarely() ? nullptr : new int(0);
                return ZIRK_OK;
            };
            d.object3dfree = [](ZIRK_OUTPUT_STATE *, void *object)
            {
                delete static_cast<int *>(object);
                return ZIRK_OK;
            };
            d.object3dupdate = [](ZIRK_OUTPUT_STATE *, void *object, const ZIRK_OUTPUT_OBJECT3DINFO *)
            {
                ++*static_cast<int *>(object);
                return ZIRK_OK;
            };
        }
        return d;
    }

private:
    static HostOutput *of(ZIRK_OUTPUT_STATE *state) { return static_cast<HostOutput *>(state->plugindata); }

    static ZIRK_RESULT init(ZIRK_OUTPUT_STATE *state, int, ZIRK_INITFLAGS, int *rate, ZIRK_SPEAKERMODE *mode,
                            int *channels, ZIRK_SOUND_FORMAT *format, int blockLength, int *, int *additionalBlocks,
                            void *)
    {
        EXPECT_FALSE(state->plugindata);
        state->plugindata = new HostOutput;
        of(state)->mBlockLength = blockLength;
        if (rarely())
            return pickAny({ZIRK_ERR_NO_DEVICE, ZIRK_ERR_DEVICE_INIT});
        *rate = pickAny({*rate, *rate, 44100, 96000});
        *channels = *channels && randomBelow(3) ? *channels : pickAny({1, 2, 6, 7});
        *mode = speakerModeFromChannels(*channels);
        *format = ZIRK_SOUND_FORMAT(1 + randomBelow(5));
        *additionalBlocks = randomBelow(3);
        return ZIRK_OK;
    }
    static ZIRK_RESULT openPort(ZIRK_OUTPUT_STATE *state, ZIRK_PORT_TYPE, uint64_t, int *id, int *rate, int *channels,
                                ZIRK_SOUND_FORMAT *format)
    {
        auto &isPortOpen = of(state)->mIsPortOpen;
        const auto closedPort = std::find(std::begin(isPortOpen), std::end(isPortOpen), false);
        if (closedPort == std::end(isPortOpen) || rarely())
            return ZIRK_ERR_DEVICE_IN_USE;
        *closedPort = true;
        *id = int(closedPort - isPortOpen);
        *rate = pickAny({48000, 44100, 24000});
        *channels = 1 + randomBelow(kMaxChannels);
        *format = ZIRK_SOUND_FORMAT(1 + randomBelow(5));
        return ZIRK_OK;
    }

    ZIRK_RESULT play(ZIRK_OUTPUT_STATE *state)
    {
        const ZIRK_RESULT result = state->readfrommixer(state, mBuffer, unsigned(mBlockLength));
        for (int port = 0; port < int(std::size(mIsPortOpen)); ++port)
            if (mIsPortOpen[port])
                state->copyport(state, port, mBuffer, unsigned(mBlockLength));
        if (rarely() && rarely())
            state->requestreset(state);
        return result;
    }

    alignas(16) float mBuffer[kMaxFrames * kMaxChannels];
    int mBlockLength = 0;
    std::atomic<bool> mIsPortOpen[3] = {};
    std::thread mThread;
    std::atomic<bool> mMustStop = false;
};

// Some objects of one type, which all threads use and replace. anyObject() returns null, or an object that another
// thread may release at any moment: the library must refuse a released object.
template <class T> class SharedObjects
{
public:
    T *anyObject() const { return mObjects[randomBelow(kObjectsOfEachType)]; }
    void replaceAny(T *created)
    {
        if (T *old = mObjects[randomBelow(kObjectsOfEachType)].exchange(created))
            old->release();
    }
    void clear()
    {
        for (auto &object : mObjects)
            if (T *released = object.exchange(nullptr))
                released->release();
    }

private:
    std::atomic<T *> mObjects[kObjectsOfEachType] = {};
};

class RandomHost
{
public:
    explicit RandomHost(int seed)
    {
        sHost = this;
        gNextSeed = unsigned(seed) * 1000;
        gRandom.seed(gNextSeed++);
        for (int i = 0; i < kDevices; ++i)
        {
            mDevices[i] = &mAudio.plug({.id = std::to_string(i), .format = {48000, 2}, .input = i >= 2});
            mDevices[i]->signal = stereo(count(5000), count(5000));
        }
        EXPECT_EQ(ZIRK_System_Create(&mSystem, ZIRK_VERSION), ZIRK_OK);
        start();
    }

    void run(int steps)
    {
        for (int i = 0; i < steps; ++i)
        {
            makeRandomCall();
            if (randomBelow(4) == 0)
                mSystem->update();
            if (randomBelow(150) == 0)
            {
                releaseAll();
                while (mSystem->close() != ZIRK_OK) // fails after a callback has suspended the mixer
                    mSystem->mixerResume();
                start();
            }
        }
    }

    void finish()
    {
        mMakesCallsInCallbacks = false;
        // setOutput also waits for the last callbacks on a mixer thread. It fails while the mixer is suspended.
        while (mSystem->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT) != ZIRK_OK)
            EXPECT_EQ(mSystem->mixerResume(), ZIRK_OK);
        EXPECT_EQ(mSystem->mixerResume(), ZIRK_OK);
        expectSound();
        releaseAll();
        EXPECT_EQ(mSystem->release(), ZIRK_OK);
    }
    ~RandomHost()
    {
        mMustStopClock = true;
        mDeviceClock.join();
    }

private:
    static constexpr int kDevices = 4; // two for playback, two for recording

    void releaseAll()
    {
        mSounds.clear();
        mGroups.clear();
        mUnits.clear();
    }

    // Whatever came before, a constant sound must now be heard on a device that works.
    void expectSound()
    {
        for (int i = 0; i < 4; ++i)
            EXPECT_EQ(mSystem->setReverbProperties(i, nullptr), ZIRK_OK);
        ZIRK::ChannelGroup *master = nullptr;
        EXPECT_EQ(mSystem->getMasterChannelGroup(&master), ZIRK_OK);
        EXPECT_EQ(master->stop(), ZIRK_OK);
        FakeDevice &speakers = mAudio.plug({.id = "good", .format = {48000, 2}});
        for (FakeDevice *device : mDevices)
            mAudio.unplug(*device);
        // This output plays on the default device, which is now `speakers`.
        EXPECT_EQ(mSystem->setOutput(ZIRK_OUTPUTTYPE_WASAPI), ZIRK_OK);

        ZIRK::Sound *const sound = makeSound(mSystem, mono(constant(0.5f, 4800)), ZIRK_LOOP_NORMAL);
        EXPECT_EQ(mSystem->playSound(sound, nullptr, false, nullptr), ZIRK_OK);
        Samples heard;
        EXPECT_TRUE(waitUntil(
            [&]
            {
                mSystem->update();
                mAudio.callLocked([&] { heard = speakers.signal.left(); });
                const auto [lowest, highest] = std::minmax_element(heard.begin(), heard.end());
                return !heard.empty() && *lowest > 0.1f && *highest < 1.01f * *lowest;
            }));
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }

    // Starts the system with random settings. Tries again until an output can be opened.
    void start()
    {
        for (int tries = 0;; ++tries)
        {
            const auto mode = ZIRK_SPEAKERMODE(randomBelow(ZIRK_SPEAKERMODE_MAX));
            EXPECT_EQ(mSystem->setSoftwareFormat(pickAny({48000, 48000, 48000, 44100, 8000}), mode,
                                                 1 + randomBelow(kMaxChannels)),
                      ZIRK_OK);
            EXPECT_EQ(mSystem->setDSPBufferSize(pickAny({64u, 100u, 480u, 512u, 1024u}), 2 + randomBelow(4)), ZIRK_OK);
            EXPECT_EQ(mSystem->setCallback(onSystemCallback, gRandom()), ZIRK_OK);
            for (int kind = 0; kind < HostOutput::KINDS; ++kind)
            {
                const ZIRK_OUTPUT_DESCRIPTION output = HostOutput::describe(kind);
                EXPECT_EQ(mSystem->registerOutput(&output, &mOutputPlugins[kind]), ZIRK_OK);
            }
            chooseOutput();
            const ZIRK_INITFLAGS flags =
                pickAny({ZIRK_INIT_NORMAL, ZIRK_INIT_STREAM_FROM_UPDATE, ZIRK_INIT_CLIP_OUTPUT});
            if (mSystem->init(1 + randomBelow(20), flags, mWavFile.data()) == ZIRK_OK)
                break;
            ASSERT_LT(tries, 1000);
            mSystem->setOutput(ZIRK_OUTPUTTYPE_AUTODETECT);
        }
        for (int i = 0; i < kObjectsOfEachType; ++i)
        {
            mSounds.replaceAny(createSound());
            mGroups.replaceAny(createGroup());
        }
    }

    void chooseOutput()
    {
        if (randomBelow(3) == 0)
            mSystem->setOutputByPlugin(
                pickAny({mOutputPlugins[0], mOutputPlugins[1], mOutputPlugins[2], mOutputPlugins[3]}));
        else
            mSystem->setOutput(
                pickAny({ZIRK_OUTPUTTYPE_AUTODETECT, ZIRK_OUTPUTTYPE_PLUGIN, ZIRK_OUTPUTTYPE_NOSOUND,
                         ZIRK_OUTPUTTYPE_WAVWRITER, ZIRK_OUTPUTTYPE_NOSOUND_NRT, ZIRK_OUTPUTTYPE_WAVWRITER_NRT,
                         ZIRK_OUTPUTTYPE_WASAPI, ZIRK_OUTPUTTYPE_WASAPI, ZIRK_OUTPUTTYPE_WASAPI,
                         ZIRK_OUTPUTTYPE_WINSONIC, ZIRK_OUTPUTTYPE_WINSONIC, ZIRK_OUTPUTTYPE_WINSONIC}));
    }

    // Sometimes makes a random call inside a callback, and inside the callbacks that this call causes. A callback must
    // never be able to close the system.
    static ZIRK_RESULT onSystemCallback(ZIRK_SYSTEM *system, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *)
    {
        static thread_local int callbackDepth = 0;
        if (system && sHost->mMakesCallsInCallbacks && callbackDepth < 2 && rarely())
        {
            ++callbackDepth;
            sHost->makeRandomCall();
            const ZIRK_RESULT closeResult = system->close();
            // If the system is being closed already, it is no longer initialised.
            EXPECT_TRUE(closeResult == ZIRK_ERR_WRONG_THREAD || closeResult == ZIRK_ERR_NOT_INITIALISED) << closeResult;
            --callbackDepth;
        }
        return ZIRK_OK;
    }

    static ZIRK_RESULT onChannelCallback(ZIRK_CHANNELCONTROL *, ZIRK_CHANNELCONTROL_TYPE,
                                         ZIRK_CHANNELCONTROL_CALLBACK_TYPE, void *, void *)
    {
        return onSystemCallback(sHost->mSystem, 0, nullptr, nullptr, nullptr);
    }

    void play(bool paused)
    {
        ZIRK::Channel *channel = nullptr;
        if (mSystem->playSound(mSounds.anyObject(), mGroups.anyObject(), paused, &channel) == ZIRK_OK)
            channel->setCallback(onChannelCallback);
    }

    void changeDevice()
    {
        FakeDevice &device = *mDevices[randomBelow(kDevices)];
        switch (randomBelow(8))
        {
        case 0:
            mAudio.callLocked([&] { device.openResult = pickAny({ZIRK_ERR_DEVICE_IN_USE, ZIRK_ERR_NO_DEVICE}); });
            break;
        case 1:
            mAudio.unplug(device);
            break;
        case 2:
            // The engine reacts one second after the last change. Pretend that the last change was 2000 ms ago.
            ZIRK_OS_DeviceListChanged(2000);
            break;
        default: // plug the device in again, perhaps with another format
            mAudio.unplug(device);
            mAudio.callLocked(
                [&]
                {
                    device.openResult = ZIRK_OK;
                    device.format = {pickAny({48000, 48000, 44100, 96000}), pickAny({2, 2, 1, 4, 6, 8})};
                });
            mAudio.plugAgain(device);
        }
    }

    ZIRK::Sound *createSound()
    {
        ZIRK_CREATESOUNDEXINFO info = {};
        info.cbsize = sizeof info;
        info.numchannels = 1 + randomBelow(3);
        info.format = pickAny({ZIRK_SOUND_FORMAT_PCM16, ZIRK_SOUND_FORMAT_PCMFLOAT, ZIRK_SOUND_FORMAT_PCM8});
        info.length = unsigned(4 * info.numchannels * (1 + randomBelow(20000)));
        info.defaultfrequency = pickAny({48000, 44100, 8000});
        ZIRK::Sound *sound = nullptr;
        mSystem->createSound(nullptr, ZIRK_OPENUSER | (randomBelow(2) ? ZIRK_LOOP_NORMAL : ZIRK_LOOP_OFF), &info,
                             &sound);
        return sound;
    }

    ZIRK::ChannelGroup *createGroup()
    {
        ZIRK::ChannelGroup *group = nullptr;
        mSystem->createChannelGroup("", &group);
        return group;
    }

    // Makes one call that changes or reads the outputs, or what plays on them.
    void makeRandomCall()
    {
        static constexpr void (*calls[])(RandomHost &, ZIRK::System &) = {
            [](RandomHost &h, ZIRK::System &) { h.chooseOutput(); },
            [](RandomHost &, ZIRK::System &s) { s.setDriver(randomBelow(6) - 1); },
            [](RandomHost &, ZIRK::System &s)
            {
                int count;
                char name[10];
                s.getNumDrivers(&count);
                s.getDriverInfo(randomBelow(4), name, sizeof name, nullptr, nullptr, nullptr, nullptr);
            },
            [](RandomHost &, ZIRK::System &s) { rarely() ? s.mixerSuspend() : s.mixerResume(); },
            [](RandomHost &h, ZIRK::System &) { h.changeDevice(); },
            [](RandomHost &h, ZIRK::System &) { h.changeDevice(); },
            [](RandomHost &h, ZIRK::System &s)
            { s.recordStart(randomBelow(2), h.mSounds.anyObject(), randomBelow(2)); },
            [](RandomHost &h, ZIRK::System &s)
            { s.recordStart(randomBelow(2), h.mSounds.anyObject(), randomBelow(2)); },
            [](RandomHost &, ZIRK::System &s) { s.recordStop(randomBelow(2)); },
            [](RandomHost &, ZIRK::System &s)
            {
                unsigned position;
                s.getRecordPosition(randomBelow(2), &position);
            },
            [](RandomHost &h, ZIRK::System &) { h.play(true); },
            [](RandomHost &h, ZIRK::System &) { h.play(false); },
            [](RandomHost &h, ZIRK::System &s)
            {
                s.attachChannelGroupToPort(pickAny({ZIRK_PORT_TYPE_MUSIC, ZIRK_PORT_TYPE_PASSTHROUGH}),
                                           ZIRK_PORT_INDEX_NONE, h.mGroups.anyObject(), randomBelow(2));
            },
            [](RandomHost &h, ZIRK::System &s) { s.detachChannelGroupFromPort(h.mGroups.anyObject()); },
            [](RandomHost &, ZIRK::System &s)
            {
                const ZIRK_REVERB_PROPERTIES hall = {2000, 7, 11, 5000, 100, 100, 100, 250, 0, 20000, 96, 0};
                s.setReverbProperties(randomBelow(4), randomBelow(3) ? &hall : nullptr);
            },
            // Only the main thread makes the last three calls, because they release objects of the host.
            [](RandomHost &h, ZIRK::System &) { h.mSounds.replaceAny(h.createSound()); },
            [](RandomHost &h, ZIRK::System &) { h.mGroups.replaceAny(h.createGroup()); },
            [](RandomHost &h, ZIRK::System &s)
            {
                ZIRK::DSP *unit = nullptr;
                s.createDSPByType(pickAny({ZIRK_DSP_TYPE_OBJECTPAN, ZIRK_DSP_TYPE_PAN, ZIRK_DSP_TYPE_ECHO}), &unit);
                if (ZIRK::ChannelGroup *group = h.mGroups.anyObject())
                    group->addDSP(0, unit);
                h.mUnits.replaceAny(unit);
            },
        };
        const bool isMain = std::this_thread::get_id() == mMainThread;
        calls[randomBelow(int(std::size(calls)) - (isMain ? 0 : 3))](*this, *mSystem);
    }

    static inline RandomHost *sHost = nullptr;

    const std::thread::id mMainThread = std::this_thread::get_id();
    std::string mWavFile = testing::TempDir() + "mix.wav"; // for outputs that write a file
    FakeAudio mAudio;
    FakeDevice *mDevices[kDevices];
    ZIRK::System *mSystem = nullptr;
    unsigned int mOutputPlugins[HostOutput::KINDS] = {}; // handles
    SharedObjects<ZIRK::Sound> mSounds;
    SharedObjects<ZIRK::ChannelGroup> mGroups;
    SharedObjects<ZIRK::DSP> mUnits;
    std::atomic<bool> mMakesCallsInCallbacks = true; // callbacks make random calls, too
    std::atomic<bool> mMustStopClock = false;
    // Lets the fake devices play and record.
    std::thread mDeviceClock{[this]
                             {
                                 for (; !mMustStopClock; ZIRK_OS_Time_Sleep(1))
                                     mAudio.runFreely(randomBelow(2000));
                             }};
};
} // namespace

TEST(Outputs, CanBeChangedAtAnyMoment)
{
    std::filesystem::current_path(testing::TempDir()); // some outputs write files that the host has not named
    for (const int seed : Seeds(10))
    {
        SCOPED_TRACE(seed);
        const LogCapture errorLog(ZIRK_DEBUG_LEVEL_ERROR);
        const int memoryBefore = memoryInUse();
        {
            RandomHost host(seed);
            host.run(300);
            host.finish();
        }
        EXPECT_EQ(memoryInUse(), memoryBefore);
        const auto countInLog = [log = errorLog.text()](const std::string &part)
        {
            int occurrences = 0;
            for (size_t position = 0; (position = log.find(part, position)) != std::string::npos; ++position)
                ++occurrences;
            return occurrences;
        };
        // The only assertion that may fail here is the one that refuses a callback inside another callback.
        EXPECT_EQ(countInLog("assertion"), countInLog("assertion: 'mUserCallbackThreadId == 0'")) << errorLog.text();
    }
}
