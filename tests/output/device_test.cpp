// The default output (ZIRK_OUTPUTTYPE_WASAPI) and the spatial output (ZIRK_OUTPUTTYPE_WINSONIC), on devices that are
// plugged in and pulled out.
#include "runtime/os.h"
#include "support/fake_audio.h"
#include "support/log_capture.h"
#include "support/make_sound.h"
#include "zirk.hpp"
#include "zirk_units.h"

#include <functional>
#include <thread>

namespace
{
// An engine that plays on fake devices. The time of these devices only passes in audio.run().
class SoundDevice : public testing::Test
{
protected:
    void SetUp() override
    {
        ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
        audio.engine = system;
    }
    void TearDown() override
    {
        for (ZIRK::Sound *each : sounds)
            EXPECT_EQ(each->release(), ZIRK_OK);
        EXPECT_EQ(system->release(), ZIRK_OK);
    }

    void init() { ASSERT_EQ(system->init(16, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK); }

    // Makes a sound that TearDown() releases.
    ZIRK::Sound *addSound(const Signal &signal, ZIRK_MODE mode = ZIRK_LOOP_NORMAL)
    {
        sounds.push_back(makeSound(system, signal, mode));
        return sounds.back();
    }
    void playLooped(const Signal &signal)
    {
        ZIRK::Channel *channel = nullptr;
        ASSERT_EQ(system->playSound(addSound(signal), nullptr, false, &channel), ZIRK_OK);
    }

    ZIRK_OUTPUTTYPE currentOutput()
    {
        ZIRK_OUTPUTTYPE type = ZIRK_OUTPUTTYPE_AUTODETECT;
        EXPECT_EQ(system->getOutput(&type), ZIRK_OK);
        return type;
    }
    // Updates the engine until it plays on `device`. An open stream is no proof of that, because the search for devices
    // also opens each device for a moment.
    bool waitUntilEnginePlaysOn(const FakeDevice &device)
    {
        return waitUntil(
            [&]
            {
                EXPECT_EQ(system->update(), ZIRK_OK);
                bool plays = false;
                audio.callLocked([&] { plays = device.stream && device.stream->queuedFrames() > 0; });
                return plays;
            });
    }
    // Waits until the engine has handled changes of the device list. The engine does so when the list has not changed
    // for a second.
    void waitForDeviceList()
    {
        ZIRK_OS_Time_Sleep(1100);
        // The search for devices runs on another thread and needs some time.
        for (int i = 0; i < 20; ++i, ZIRK_OS_Time_Sleep(10))
            EXPECT_EQ(system->update(), ZIRK_OK);
    }

    LogCapture log;
    FakeAudio audio;
    ZIRK::System *system = nullptr;
    std::vector<ZIRK::Sound *> sounds;
};

// The peak of the last 100 frames that the device has played on this channel.
float latestPeak(const FakeDevice &device, int channel)
{
    return peak(device.signal.channel(channel, device.signal.frames() - 100));
}
} // namespace

TEST_F(SoundDevice, PlaysAtItsOwnRateWithTheLatencyOfTheBufferSettings)
{
    FakeDevice &speakers = audio.plug({.id = "speakers", .format = {44100, 2}});
    ASSERT_EQ(system->setDSPBufferSize(512, 3), ZIRK_OK);
    init();
    playLooped(mono(sine(480, 48000, 4800)));
    audio.run(4410);
    speakers.signal.samples.clear();
    audio.run(44100);
    const Samples left = speakers.signal.left();
    EXPECT_NEAR(periods(left), 480, 1);
    EXPECT_NEAR(rms(left), 0.5f, 0.005f) << "a sine of level 1 in the middle of two speakers";
    EXPECT_EQ(speakers.request.blockFrames * speakers.request.blocks, 3u * 512);
    EXPECT_LE(speakers.stream->queuedFrames(), 3u * 470) << "512 frames of the mixer are 470 of the device";
    EXPECT_GT(speakers.stream->queuedFrames(), 2u * 470);
}

TEST_F(SoundDevice, PlaysEachChannelOnItsOwnSpeaker)
{
    FakeDevice &speakers = audio.plug({.id = "speakers", .format = {48000, 8}});
    Signal allChannels{{0.1f, 0.2f, 0.3f, 0.4f, 0.5f, 0.6f, 0.7f, 0.8f}, 8};
    for (int i = 0; i < 9; ++i) // each time, the length doubles
        allChannels.samples.insert(allChannels.samples.end(), allChannels.samples.begin(), allChannels.samples.end());
    const struct
    {
        ZIRK_SPEAKERMODE mode;
        Samples levels; // expected on each channel of the device
    } cases[] = {
        // In the device's channel order, the back pair comes before the side pair.
        {ZIRK_SPEAKERMODE_7POINT1, {0.1f, 0.2f, 0.3f, 0.4f, 0.7f, 0.8f, 0.5f, 0.6f}},
        {ZIRK_SPEAKERMODE_RAW, {0.1f, 0.2f, 0.3f, 0.4f, 0.5f, 0.6f, 0.7f, 0.8f}},
    };
    for (const auto &c : cases)
    {
        ASSERT_EQ(system->setSoftwareFormat(48000, c.mode, 8), ZIRK_OK);
        init();
        playLooped(allChannels);
        audio.run(4000);
        for (int channel = 0; channel < 8; ++channel)
            EXPECT_NEAR(latestPeak(speakers, channel), c.levels[size_t(channel)], 1e-5f) << c.mode << ' ' << channel;
        ASSERT_EQ(system->close(), ZIRK_OK);
    }
}

TEST_F(SoundDevice, MovesToTheNextDeviceThenToSilenceAndBack)
{
    FakeDevice &headset = audio.plug({.id = "headset", .format = {48000, 2}});
    FakeDevice &screen = audio.plug({.id = "screen", .format = {48000, 2}});
    init();
    playLooped(stereo(constant(0.25f, 480), constant(0.5f, 480)));
    audio.run(3000);
    EXPECT_EQ(latestPeak(headset, 0), 0.25f);

    audio.unplug(headset);
    EXPECT_TRUE(waitUntilEnginePlaysOn(screen));
    audio.run(3000);
    EXPECT_EQ(latestPeak(screen, 1), 0.5f);

    audio.unplug(screen);
    while (currentOutput() != ZIRK_OUTPUTTYPE_NOSOUND)
        ASSERT_EQ(system->update(), ZIRK_OK);
    waitForDeviceList();
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_NOSOUND);

    headset.signal.samples.clear();
    audio.plugAgain(headset);
    waitForDeviceList();
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_WASAPI);
    audio.run(3000);
    EXPECT_EQ(latestPeak(headset, 0), 0.25f) << "the sound has continued without a device";
}

TEST_F(SoundDevice, LosingTheLastDeviceDoesNotBlockUpdates)
{
    constexpr uint32_t kMaxUpdateMs = 50;
    uint32_t shortestDelayMs = UINT32_MAX; // the longest update of the best attempt, because the machine may be busy
    for (int i = 0; i < 30 && shortestDelayMs >= kMaxUpdateMs; ++i)
    {
        FakeDevice &speakers = audio.plug({.id = "speakers", .format = {48000, 2}});
        init();
        audio.run(3000);
        audio.unplug(speakers);
        ZIRK_OS_Time_Sleep(16); // until the game's next frame
        uint32_t longestUpdateMs = 0;
        while (currentOutput() != ZIRK_OUTPUTTYPE_NOSOUND)
        {
            const uint32_t startMs = nowMs();
            ASSERT_EQ(system->update(), ZIRK_OK);
            longestUpdateMs = std::max(longestUpdateMs, nowMs() - startMs);
        }
        shortestDelayMs = std::min(shortestDelayMs, longestUpdateMs);
        ASSERT_EQ(system->close(), ZIRK_OK);
    }
    EXPECT_LT(shortestDelayMs, kMaxUpdateMs);
}

TEST_F(SoundDevice, TheEngineStartsSilentlyWithoutADeviceAndReportsABusyOne)
{
    init();
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_NOSOUND);
    ASSERT_EQ(system->close(), ZIRK_OK);

    audio.plug({.id = "busy", .format = {48000, 2}, .openResult = ZIRK_ERR_DEVICE_IN_USE});
    EXPECT_EQ(system->init(16, ZIRK_INIT_NORMAL, nullptr), ZIRK_ERR_DEVICE_IN_USE)
        << "a missing device is no error, but a busy one is";
}

// A sound server that starts slowly, or hangs for a moment, sends no notification when it is ready.
TEST_F(SoundDevice, AServerThatAnswersLateIsFoundWithoutANotification)
{
    FakeDevice &speakers = audio.plug({.id = "speakers", .format = {48000, 2}});
    audio.listsDevices = false;
    init();
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_NOSOUND);
    waitForDeviceList();
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_NOSOUND);
    audio.listsDevices = true;
    EXPECT_TRUE(waitUntilEnginePlaysOn(speakers));
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_WASAPI);

    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    audio.unplug(speakers);
    audio.plugAgain(speakers);
    waitForDeviceList();
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_NOSOUND) << "the host has chosen this output";
}

TEST_F(SoundDevice, ContinuesToPlayWhileTheSearchForDevicesHangs)
{
    FakeDevice &speakers = audio.plug({.id = "speakers", .format = {48000, 2}});
    init();
    playLooped(stereo(constant(0.25f, 480), constant(0.5f, 480)));
    audio.isListingBlocked = true;
    ZIRK_OS_DeviceListChanged();
    waitForDeviceList(); // a search for devices on the host's thread would hang here
    audio.run(3000);
    EXPECT_EQ(latestPeak(speakers, 0), 0.25f);
    EXPECT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK) << "the host must not wait for the search";
    audio.isListingBlocked = false;
    EXPECT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_AUTODETECT), ZIRK_OK);
    waitForDeviceList();
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_WASAPI);
    EXPECT_NE(speakers.stream, nullptr);
}

// A sound server has moved the stream to a device with other speakers. There, the stream plays until the engine has
// opened a new one.
TEST_F(SoundDevice, ContinuesToPlayUntilAStreamForOtherSpeakersIsOpen)
{
    FakeDevice &speakers = audio.plug({.id = "speakers", .format = {48000, 2}});
    init();
    playLooped(stereo(constant(0.25f, 480), constant(0.5f, 480)));
    audio.run(3000);
    audio.isListingBlocked = true;
    speakers.stream->mustReopen = true;
    for (int i = 0; i < 30; ++i, ZIRK_OS_Time_Sleep(10))
    {
        EXPECT_EQ(system->update(), ZIRK_OK);
        ASSERT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_WASAPI);
        audio.run(480);
        EXPECT_EQ(latestPeak(speakers, 0), 0.25f);
    }
    audio.isListingBlocked = false;
}

// The host asks for microphones directly after the start. At that time, the sound server may still be too busy to
// answer.
TEST_F(SoundDevice, MicrophonesAreListedWhenABusyServerAnswersLate)
{
    audio.plug({.id = "speakers", .format = {48000, 2}});
    audio.plug({.id = "microphone", .format = {48000, 1}, .input = true});
    audio.inputsTimeOut = true;
    init();
    waitForDeviceList();
    int count = -1;
    EXPECT_EQ(system->getRecordNumDrivers(&count, nullptr), ZIRK_OK);
    EXPECT_EQ(count, 0);
    audio.inputsTimeOut = false;
    EXPECT_TRUE(waitUntil(
        [&]
        {
            EXPECT_EQ(system->update(), ZIRK_OK);
            EXPECT_EQ(system->getRecordNumDrivers(&count, nullptr), ZIRK_OK);
            return count == 1;
        }));
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_WASAPI);
}

// The callback only tells the host that the list of devices has changed. The engine must still find the new device by
// itself.
TEST_F(SoundDevice, TheEngineFindsANewDeviceEvenIfTheHostHasADeviceListCallback)
{
    FakeDevice &speakers = audio.plug({.id = "speakers", .format = {48000, 2}});
    static int notifications;
    notifications = 0;
    const auto countNotifications = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *)
    {
        ++notifications;
        return ZIRK_OK;
    };
    ASSERT_EQ(system->setCallback(countNotifications, ZIRK_SYSTEM_CALLBACK_DEVICELISTCHANGED), ZIRK_OK);
    init();
    audio.unplug(speakers);
    EXPECT_TRUE(waitUntil(
        [&]
        {
            EXPECT_EQ(system->update(), ZIRK_OK);
            return currentOutput() == ZIRK_OUTPUTTYPE_NOSOUND;
        }));
    waitForDeviceList();
    audio.plugAgain(speakers);
    EXPECT_TRUE(waitUntilEnginePlaysOn(speakers));
    waitForDeviceList();
    EXPECT_EQ(notifications, 2);

    audio.isListingBlocked = true;
    audio.plug({.id = "headset", .format = {48000, 2}});
    waitForDeviceList();
    EXPECT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    audio.isListingBlocked = false;
    EXPECT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_AUTODETECT), ZIRK_OK);
    waitForDeviceList();
    EXPECT_EQ(notifications, 3) << "the host is notified although it chose another output during the search";
}

TEST_F(SoundDevice, IsClosedWhileTheHostSuspendsTheMixer)
{
    FakeDevice &speakers = audio.plug({.id = "speakers", .format = {48000, 2}});
    init();
    playLooped(stereo(constant(0.25f, 480), constant(0.5f, 480)));
    audio.run(3000);
    ASSERT_EQ(system->mixerSuspend(), ZIRK_OK);
    EXPECT_EQ(speakers.stream, nullptr);
    ASSERT_EQ(system->lockDSP(), ZIRK_OK);
    EXPECT_EQ(system->mixerResume(), ZIRK_ERR_WRONG_THREAD)
        << "the call would wait for the mixer, which this thread has locked";
    ASSERT_EQ(system->unlockDSP(), ZIRK_OK);
    ASSERT_EQ(system->mixerResume(), ZIRK_OK);
    speakers.signal.samples.clear();
    audio.run(3000);
    EXPECT_EQ(latestPeak(speakers, 0), 0.25f);
}

TEST_F(SoundDevice, IsNotChangedWhileTheHostSuspendsTheMixer)
{
    audio.plug({.id = "speakers", .format = {48000, 2}});
    FakeDevice &headset = audio.plug({.id = "headset", .format = {48000, 2}});
    init();
    ASSERT_EQ(system->mixerSuspend(), ZIRK_OK);
    EXPECT_EQ(system->setDriver(1), ZIRK_ERR_DEVICE_INIT)
        << "the new device would start although the mixer is suspended";
    EXPECT_EQ(headset.stream, nullptr);
    ASSERT_EQ(system->mixerResume(), ZIRK_OK);
    EXPECT_EQ(system->setDriver(1), ZIRK_OK);
    EXPECT_NE(headset.stream, nullptr);
}

// The test never calls audio.run(), so the device never plays what the engine sends.
TEST_F(SoundDevice, AStalledDeviceDoesNotBlockUpdateOrClose)
{
    audio.plug({.id = "speakers", .format = {48000, 2}});
    init();
    unsigned int startMs, endMs;
    ZIRK_OS_Time_GetMs(&startMs);
    playLooped(mono(constant(1, 480)));
    for (int i = 0; i < 10; ++i)
        EXPECT_EQ(system->update(), ZIRK_OK);
    EXPECT_EQ(system->close(), ZIRK_OK);
    ZIRK_OS_Time_GetMs(&endMs);
    EXPECT_LT(endMs - startMs, 20'000u);
}

TEST_F(SoundDevice, BufferStarvationIsReported)
{
    FakeDevice &speakers = audio.plug({.id = "speakers", .format = {48000, 2}});
    static std::atomic<int> notifications;
    notifications = 0;
    const auto countNotifications = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *)
    {
        ++notifications;
        return ZIRK_OK;
    };
    ASSERT_EQ(system->setCallback(countNotifications, ZIRK_SYSTEM_CALLBACK_BUFFERSTARVED), ZIRK_OK);
    init();
    audio.run(3000);
    EXPECT_EQ(notifications, 0);
    speakers.stream->hadUnderrun = true;
    audio.run(3000);
    EXPECT_EQ(notifications, 1);
}

// The device reads faster than the mixer can mix, for example because the machine is overloaded. So the test calls
// audio.runFreely(), which does not wait for the mixer as audio.run() does.
TEST_F(SoundDevice, CloseReturnsWhileTheMixerIsTooSlowForTheDevice)
{
    audio.plug({.id = "speakers", .format = {48000, 2}});
    const auto slowDown = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *)
    { return ZIRK_OS_Time_Sleep(2); };
    ASSERT_EQ(system->setCallback(slowDown, ZIRK_SYSTEM_CALLBACK_PREMIX), ZIRK_OK);
    init();
    std::atomic<bool> mustStop = false;
    std::thread deviceClock(
        [&]
        {
            while (!mustStop)
                audio.runFreely(4800);
        });
    ZIRK_OS_Time_Sleep(20);
    EXPECT_EQ(system->close(), ZIRK_OK);
    mustStop = true;
    deviceClock.join();
}

// While a sound server hangs, a search for devices does not end. Only calls that need the result of this search may
// wait for its end.
TEST_F(SoundDevice, ASearchForDevicesBlocksOnlyCallsThatNeedItsResult)
{
    const FakeDevice &speakers = audio.plug({.id = "speakers", .format = {48000, 2}});
    audio.plug({.id = "microphone", .format = {48000, 1}, .input = true});
    init();
    const std::pair<const char *, std::function<ZIRK_RESULT()>> cases[] = {
        {"listing the microphones", [&] { return system->getRecordNumDrivers(nullptr, nullptr); }},
        {"resuming the mixer", [&] { return system->mixerResume(); }},
    };
    for (const auto &[what, call] : cases)
    {
        SCOPED_TRACE(what);
        audio.isListingBlocked = true;
        std::thread caller([&, call = call] { EXPECT_EQ(call(), ZIRK_OK); });
        ZIRK_OS_Time_Sleep(150);
        EXPECT_EQ(system->update(), ZIRK_OK);
        audio.isListingBlocked = false;
        caller.join();
        EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_WASAPI);
        EXPECT_TRUE(waitUntilEnginePlaysOn(speakers));
        EXPECT_EQ(system->mixerSuspend(), ZIRK_OK);
    }
    EXPECT_EQ(system->mixerResume(), ZIRK_OK);
    int count = 0;
    EXPECT_EQ(system->getRecordNumDrivers(&count, nullptr), ZIRK_OK);
    EXPECT_EQ(count, 1);
}

// While one thread waits in setDriver() for a device to open, another thread makes a call.
TEST_F(SoundDevice, OpeningSpeakersBlocksNoOtherThread)
{
    FakeDevice &speakers = audio.plug({.id = "speakers", .format = {48000, 2}});
    FakeDevice &headset = audio.plug({.id = "headset", .format = {48000, 2}});
    init();
    const struct
    {
        const char *otherCall;
        std::function<ZIRK_RESULT()> call;
        ZIRK_RESULT setDriverResult; // what setDriver() returns after the other call
    } cases[] = {
        {"an update", [&] { return system->update(); }, ZIRK_OK},
        {"suspending the mixer", [&] { return system->mixerSuspend(); }, ZIRK_ERR_DEVICE_INIT},
        {"closing the engine", [&] { return system->close(); }, ZIRK_ERR_NOT_INITIALISED},
    };
    for (const auto &[otherCall, call, setDriverResult] : cases)
    {
        SCOPED_TRACE(otherCall);
        audio.isOpeningBlocked = true;
        std::thread driverSetter([&, setDriverResult = setDriverResult]
                                 { EXPECT_EQ(system->setDriver(1), setDriverResult); });
        EXPECT_TRUE(waitUntil([&] { return audio.openingThreadCount > 0; }));
        EXPECT_NE(speakers.stream, nullptr) << "the old device still plays";
        std::atomic<bool> hasReturned = false;
        std::thread caller(
            [&, &call = call]
            {
                EXPECT_EQ(call(), ZIRK_OK);
                hasReturned = true;
            });
        // close() returns only after setDriver(), but meanwhile the engine refuses all other calls.
        int driver = 0;
        EXPECT_TRUE(waitUntil([&] { return hasReturned || system->getDriver(&driver) == ZIRK_ERR_NOT_INITIALISED; }));
        audio.isOpeningBlocked = false;
        caller.join();
        driverSetter.join();
        EXPECT_EQ(headset.stream != nullptr, setDriverResult == ZIRK_OK);
        EXPECT_EQ(system->mixerResume(), ZIRK_OK);
        if (setDriverResult != ZIRK_ERR_NOT_INITIALISED)
        {
            EXPECT_EQ(system->setDriver(0), ZIRK_OK);
        }
    }
}

// The engine lists the microphones at most once a second, so their numbers may be older than the devices.
TEST_F(SoundDevice, RecordsOnlyFromTheChosenMicrophoneAfterAnotherOneWasPulledOut)
{
    audio.plug({.id = "speakers", .format = {48000, 2}});
    const Signal recorded = mono(constant(0.5f, 10));
    FakeDevice &headset = audio.plug({.id = "headset", .format = {48000, 1}, .input = true, .signal = recorded});
    FakeDevice &microphone = audio.plug({.id = "microphone", .format = {48000, 1}, .input = true, .signal = recorded});
    init();
    int count = 0;
    ASSERT_EQ(system->getRecordNumDrivers(&count, nullptr), ZIRK_OK);
    ASSERT_EQ(count, 2);
    audio.unplug(headset);
    ZIRK_OS_DeviceListChanged(2000); // the engine reacts to changes that are older than a second
    ASSERT_EQ(system->getNumDrivers(&count), ZIRK_OK);

    ZIRK::Sound *target = addSound(mono(silence(48000)));
    EXPECT_EQ(system->recordStart(0, target, true), ZIRK_ERR_RECORD_LOST);
    EXPECT_EQ(microphone.stream, nullptr) << "the host has chosen the headset";
    EXPECT_EQ(system->recordStart(1, target, true), ZIRK_OK);
    EXPECT_NE(microphone.stream, nullptr);
}

// While one thread waits for a microphone to open, other threads may make any call. Such a call has the same effect as
// a call after the start of the recording.
TEST_F(SoundDevice, OpeningAMicrophoneBlocksNoOtherThread)
{
    audio.plug({.id = "speakers", .format = {48000, 2}});
    FakeDevice &microphone =
        audio.plug({.id = "microphone", .format = {48000, 1}, .input = true, .signal = mono(constant(0.5f, 10))});
    init();
    ZIRK::Sound *recordedSound = nullptr;
    const struct
    {
        const char *otherCall;
        std::function<ZIRK_RESULT()> call;
        bool isRecordingAfterwards;
    } cases[] = {
        {"an update", [&] { return system->update(); }, true},
        {"stopping the recording", [&] { return system->recordStop(0); }, false},
        {"releasing the sound", [&] { return std::exchange(recordedSound, nullptr)->release(); }, false},
        {"another output for the same devices", [&] { return system->setOutput(ZIRK_OUTPUTTYPE_WINSONIC); }, true},
        {"suspending the mixer", [&] { return system->mixerSuspend(); }, false},
        {"an output without devices", [&] { return system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND); }, false},
    };
    for (const auto &[otherCall, call, isRecordingAfterwards] : cases)
    {
        SCOPED_TRACE(otherCall);
        recordedSound = makeSound(system, mono(silence(48000)), ZIRK_LOOP_NORMAL);
        audio.isOpeningBlocked = true;
        std::thread starter([&, sound = recordedSound] { EXPECT_EQ(system->recordStart(0, sound, true), ZIRK_OK); });
        EXPECT_TRUE(waitUntil([&] { return audio.openingThreadCount > 0; }));
        std::thread caller([&call = call] { EXPECT_EQ(call(), ZIRK_OK); });
        ZIRK_OS_Time_Sleep(50);
        audio.isOpeningBlocked = false;
        caller.join();
        starter.join();
        EXPECT_EQ(microphone.stream != nullptr, isRecordingAfterwards);
        EXPECT_EQ(system->mixerResume(), ZIRK_OK);
        if (recordedSound)
        {
            EXPECT_EQ(recordedSound->release(), ZIRK_OK);
        }
        EXPECT_EQ(microphone.stream, nullptr);
    }
}

// The callback of a channel waits for new recorded data, and then for the mixer. The recording and the mixer must both
// continue while this callback runs.
TEST_F(SoundDevice, RecordsWhileACallbackOfTheHostWaitsForTheMixer)
{
    audio.plug({.id = "speakers", .format = {48000, 2}});
    audio.plug({.id = "microphone", .format = {48000, 1}, .input = true, .signal = mono(constant(0.5f, 10))});
    static std::atomic<int> recordedCallbacks;
    recordedCallbacks = 0;
    const auto onRecorded = [](ZIRK_SYSTEM *system, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *)
    {
        ++recordedCallbacks;
        EXPECT_EQ(system->update(), ZIRK_ERR_WRONG_THREAD);
        return ZIRK_OK;
    };
    ASSERT_EQ(system->setCallback(onRecorded, ZIRK_SYSTEM_CALLBACK_RECORDED), ZIRK_OK);
    init();
    ASSERT_EQ(system->recordStart(0, addSound(mono(silence(48000))), true), ZIRK_OK);
    ZIRK::Channel *channel = nullptr;
    ASSERT_EQ(system->playSound(addSound(mono(silence(48000))), nullptr, false, &channel), ZIRK_OK);
    static FakeAudio *devices; // for the callback, which can't capture variables
    devices = &audio;
    channel->setCallback(
        [](ZIRK_CHANNELCONTROL *channel, ZIRK_CHANNELCONTROL_TYPE, ZIRK_CHANNELCONTROL_CALLBACK_TYPE, void *, void *)
        {
            ZIRK::System *system = nullptr;
            EXPECT_EQ(channel->getSystemObject(&system), ZIRK_OK);
            const int callbacksBefore = recordedCallbacks;
            EXPECT_TRUE(waitUntil(
                [&]
                {
                    devices->runFreely(480);
                    return recordedCallbacks > callbacksBefore;
                }));
            EXPECT_EQ(system->lockDSP(), ZIRK_OK);
            return system->unlockDSP();
        });
    EXPECT_EQ(channel->stop(), ZIRK_OK);
}

TEST_F(SoundDevice, RecordsIntoASoundThatIsPlaying)
{
    FakeDevice &speakers = audio.plug({.id = "speakers", .format = {48000, 2}});
    FakeDevice &microphone = audio.plug({.id = "microphone", .format = {48000, 1}, .input = true});
    for (int i = 1; i <= 48000; ++i)
        microphone.signal.samples.push_back(float(i) / 65536);
    microphone.signal.channels = 1;
    init();

    int drivers = 0, connected = 0;
    ASSERT_EQ(system->getRecordNumDrivers(&drivers, &connected), ZIRK_OK);
    ASSERT_EQ(connected, 1);
    ZIRK::Sound *target = addSound(mono(silence(30000)));
    ASSERT_EQ(system->recordStart(0, target, false), ZIRK_OK);
    for (int i = 0; i < 20; ++i)
        audio.run(480);
    ZIRK::Channel *channel = nullptr;
    ASSERT_EQ(system->playSound(target, nullptr, false, &channel), ZIRK_OK);
    for (int i = 0; i < 60; ++i)
        audio.run(480);
    EXPECT_EQ(system->update(), ZIRK_OK);
    bool recording = true;
    EXPECT_EQ(system->isRecording(0, &recording), ZIRK_OK);
    EXPECT_FALSE(recording) << "the sound is full";

    EXPECT_EQ(firstSamples(target, 30000), microphone.signal.left(0, 30000))
        << "the device's buffer has wrapped several times";

    // The speakers play what the microphone has recorded, panned to the middle.
    const Samples played = speakers.signal.left(speakers.signal.frames() - 1000);
    EXPECT_NEAR((played[999] - played[0]) / 999, std::sqrt(0.5f) / 65536, 1e-7f);
}

TEST_F(SoundDevice, ContinuesToRecordWhenTheSpeakersArePulledOut)
{
    FakeDevice &headset = audio.plug({.id = "headset", .format = {48000, 2}});
    FakeDevice &screen = audio.plug({.id = "screen", .format = {48000, 2}});
    audio.plug({.id = "camera", .format = {48000, 1}, .input = true, .signal = mono(constant(0.25f, 10))});
    audio.plug({.id = "microphone", .format = {48000, 1}, .input = true, .signal = mono(constant(0.5f, 10))});
    init();
    ASSERT_EQ(system->recordStart(1, addSound(mono(silence(48000))), false), ZIRK_OK);
    for (int i = 0; i < 10; ++i)
        audio.run(480);
    audio.isListingBlocked = true;
    audio.unplug(headset);
    for (int i = 0; i < 20; ++i, ZIRK_OS_Time_Sleep(10))
        EXPECT_EQ(system->update(), ZIRK_OK);
    audio.isListingBlocked = false;
    EXPECT_TRUE(waitUntilEnginePlaysOn(screen));
    for (int i = 0; i < 10; ++i)
        audio.run(480);

    unsigned int position = 0;
    EXPECT_EQ(system->getRecordPosition(1, &position), ZIRK_OK);
    EXPECT_GT(position, 7000u) << "of 9600 frames; the last ones before each stop are lost";
    EXPECT_EQ(firstSamples(sounds[0], int(position)), constant(0.5f, int(position)))
        << "from the same microphone, without a hole";
}

TEST_F(SoundDevice, ContinuesToPlayWhenARecordingHeadsetIsPulledOut)
{
    FakeDevice &headset = audio.plug({.id = "headset", .format = {48000, 2}});
    FakeDevice &screen = audio.plug({.id = "screen", .format = {48000, 2}});
    FakeDevice &microphone =
        audio.plug({.id = "microphone", .format = {48000, 1}, .input = true, .signal = mono(constant(0.5f, 10))});
    init();
    playLooped(mono(constant(1, 480)));
    ASSERT_EQ(system->recordStart(0, addSound(mono(silence(48000))), false), ZIRK_OK);
    audio.run(3000);
    audio.unplug(headset);
    audio.unplug(microphone);
    EXPECT_TRUE(waitUntilEnginePlaysOn(screen));
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_WASAPI);
    audio.run(3000);
    EXPECT_GT(latestPeak(screen, 0), 0.5f);
    bool recording = true;
    EXPECT_EQ(system->isRecording(0, &recording), ZIRK_ERR_RECORD_LOST);
    EXPECT_FALSE(recording);
}

TEST_F(SoundDevice, EndsRecordingsWhileTheMixerIsSuspended)
{
    audio.plug({.id = "speakers", .format = {48000, 2}});
    audio.plug({.id = "camera", .format = {48000, 1}, .input = true, .signal = mono(constant(0.25f, 10))});
    audio.plug({.id = "microphone", .format = {48000, 1}, .input = true, .signal = mono(constant(0.5f, 10))});
    init();
    ASSERT_EQ(system->recordStart(0, addSound(mono(silence(1000))), false), ZIRK_OK);
    ASSERT_EQ(system->recordStart(1, addSound(mono(silence(48000))), false), ZIRK_OK);
    for (int i = 0; i < 10; ++i)
        audio.run(480);
    ASSERT_EQ(system->mixerSuspend(), ZIRK_OK);
    EXPECT_EQ(system->update(), ZIRK_OK) << "the sound of the first recording is full";
    EXPECT_EQ(sounds.back()->release(), ZIRK_OK) << "while the second recording still uses it";
    sounds.pop_back();
    ASSERT_EQ(system->mixerResume(), ZIRK_OK);
    for (int id : {0, 1})
    {
        bool recording = true;
        EXPECT_EQ(system->isRecording(id, &recording), ZIRK_OK);
        EXPECT_FALSE(recording) << id;
    }
}

TEST_F(SoundDevice, AMicrophoneThatIsPulledOutEndsItsRecording)
{
    audio.plug({.id = "speakers", .format = {48000, 2}});
    FakeDevice &microphone =
        audio.plug({.id = "microphone", .format = {44100, 1}, .input = true, .signal = mono(constant(1, 10))});
    init();
    ASSERT_EQ(system->recordStart(0, addSound(mono(silence(30000))), false), ZIRK_OK);
    audio.run(4000);
    audio.unplug(microphone);
    audio.run(4000);
    waitForDeviceList();
    bool recording = true;
    EXPECT_EQ(system->isRecording(0, &recording), ZIRK_ERR_RECORD_LOST);
    EXPECT_FALSE(recording);
}

namespace
{
class SpatialDevice : public SoundDevice
{
protected:
    void SetUp() override
    {
        SoundDevice::SetUp();
        speakers = &audio.plug({.id = "speakers", .format = {48000, 2}});
        ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_WINSONIC), ZIRK_OK);
    }
    // Plays a constant sound that the output places in 3D.
    void playObject(const ZIRK_VECTOR &position)
    {
        ASSERT_EQ(system->createDSPByType(ZIRK_DSP_TYPE_OBJECTPAN, &objectPan), ZIRK_OK);
        moveObject(position);
        ASSERT_EQ(system->playSound(addSound(mono(constant(1, 4800))), nullptr, true, &channel), ZIRK_OK);
        ASSERT_EQ(channel->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, objectPan), ZIRK_OK);
        ASSERT_EQ(channel->setPaused(false), ZIRK_OK);
    }

    void moveObject(const ZIRK_VECTOR &position)
    {
        ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI attributes = {};
        attributes.numlisteners = 1;
        attributes.relative[0].position = position;
        ASSERT_EQ(objectPan->setParameterData(ZIRK_DSP_OBJECTPAN_3D_POSITION, &attributes, sizeof attributes), ZIRK_OK);
    }
    void TearDown() override
    {
        if (objectPan)
        {
            EXPECT_EQ(channel->removeDSP(objectPan), ZIRK_OK);
            EXPECT_EQ(objectPan->release(), ZIRK_OK);
        }
        SoundDevice::TearDown();
    }

    FakeDevice *speakers = nullptr;
    ZIRK::DSP *objectPan = nullptr;
    ZIRK::Channel *channel = nullptr;
};
} // namespace

TEST_F(SpatialDevice, SoundsArePannedToTheAvailableSpeakers)
{
    const struct
    {
        int channels;
        ZIRK_VECTOR position;
        int loudSpeaker, silentSpeaker; // channels of the device
    } cases[] = {
        {2, {-1, 0, 0}, 0, 1}, {2, {1, 0, 0}, 1, 0}, {4, {1, 0, -1}, 3, 0}, {6, {0, 0, 1}, 2, 0}, {12, {1, 1, 1}, 9, 0},
    };
    init();
    playObject({0, 0, 0});
    for (const auto &c : cases)
    {
        ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
        speakers->format.channels = c.channels;
        speakers->signal.samples.clear();
        ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_WINSONIC), ZIRK_OK);
        moveObject(c.position);
        audio.run(9600);
        EXPECT_GT(latestPeak(*speakers, c.loudSpeaker), 0.5f) << c.channels;
        EXPECT_LT(latestPeak(*speakers, c.silentSpeaker), 0.001f) << c.channels;
    }
}

TEST_F(SpatialDevice, CanHaveLongerBlocksThanTheMixer)
{
    ASSERT_EQ(system->setDSPBufferSize(64, 2), ZIRK_OK);
    init();
    playObject({1, 0, 0});
    audio.run(9600);
    EXPECT_GT(latestPeak(*speakers, 1), 0.5f);
}

// A group that is attached to a port is not part of the main mix: the output plays it separately.
TEST_F(SpatialDevice, PlaysTheMainMixAndPorts)
{
    init();
    playLooped(stereo(constant(0.25f, 480), constant(0.0f, 480)));
    audio.run(4800);
    EXPECT_NEAR(latestPeak(*speakers, 0), 0.25f, 1e-5f);
    EXPECT_NEAR(latestPeak(*speakers, 1), 0, 1e-5f);

    ZIRK::ChannelGroup *music = nullptr;
    ASSERT_EQ(system->createChannelGroup("music", &music), ZIRK_OK);
    EXPECT_EQ(system->attachChannelGroupToPort(ZIRK_PORT_TYPE_VOICE, ZIRK_PORT_INDEX_NONE, music, false),
              ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_TRUE(log.contains("ZIRK_PORT_TYPE_VOICE is not supported on this platform.\n"));
    ASSERT_EQ(system->attachChannelGroupToPort(ZIRK_PORT_TYPE_MUSIC, ZIRK_PORT_INDEX_NONE, music, false), ZIRK_OK);
    ASSERT_EQ(system->playSound(addSound(stereo(constant(0, 480), constant(0.5f, 480))), music, false, &channel),
              ZIRK_OK);
    audio.run(9600);
    EXPECT_NEAR(latestPeak(*speakers, 0), 0.25f, 1e-5f);
    EXPECT_NEAR(latestPeak(*speakers, 1), 0.5f, 1e-5f);
    EXPECT_EQ(music->release(), ZIRK_OK);
}

TEST_F(SpatialDevice, GroupsKeepTheirPortsOnAnotherDevice)
{
    FakeDevice &secondDevice = audio.plug({.id = "others", .format = {48000, 2}});
    init();
    ZIRK::ChannelGroup *music = nullptr, *speech = nullptr;
    ASSERT_EQ(system->createChannelGroup("music", &music), ZIRK_OK);
    ASSERT_EQ(system->createChannelGroup("speech", &speech), ZIRK_OK);
    const auto attach = [&](ZIRK::ChannelGroup *group, ZIRK_PORT_TYPE type)
    { return system->attachChannelGroupToPort(type, ZIRK_PORT_INDEX_NONE, group, false); };
    ASSERT_EQ(attach(music, ZIRK_PORT_TYPE_MUSIC), ZIRK_OK);
    ASSERT_EQ(attach(speech, ZIRK_PORT_TYPE_PASSTHROUGH), ZIRK_OK);
    ASSERT_EQ(system->detachChannelGroupFromPort(music), ZIRK_OK);
    // The new device numbers its ports from 0 again. So the port of `speech` now has the number that the port of
    // `music` had before.
    ASSERT_EQ(system->setDriver(1), ZIRK_OK);

    ASSERT_EQ(attach(music, ZIRK_PORT_TYPE_MUSIC), ZIRK_OK);
    ASSERT_EQ(system->playSound(addSound(stereo(constant(0, 480), constant(0.5f, 480))), music, false, &channel),
              ZIRK_OK);
    EXPECT_EQ(system->detachChannelGroupFromPort(speech), ZIRK_OK);
    audio.run(9600);
    EXPECT_NEAR(latestPeak(secondDevice, 1), 0.5f, 1e-5f);
}

TEST_F(SpatialDevice, NeedsAMixerAt48000Hz)
{
    ASSERT_EQ(system->setSoftwareFormat(44100, ZIRK_SPEAKERMODE_STEREO, 0), ZIRK_OK);
    EXPECT_EQ(system->init(16, ZIRK_INIT_NORMAL, nullptr), ZIRK_ERR_PLUGIN_OTHER);
    EXPECT_TRUE(log.contains("DSP sample rate must be 48000.\n"));
}
