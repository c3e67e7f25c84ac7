// Ports: groups that play on another output of the device, such as a controller's speaker.
#include "output/scripted_device.h"
#include "support/log_capture.h"

#include <algorithm>
#include <thread>

namespace
{
class PortTest : public DeviceTest
{
protected:
    // Plays a constant sound in a group that is attached to the device's port. If `isPassThrough` is set, the group is
    // also heard in the main mix.
    void playOnPort(bool isPassThrough)
    {
        device.port.channels = 2;
        start();
        ASSERT_EQ(system->createChannelGroup("port", &group), ZIRK_OK);
        ASSERT_EQ(system->attachChannelGroupToPort(ZIRK_PORT_TYPE_CONTROLLER, 3, group, isPassThrough), ZIRK_OK);
        play(stereo(constant(0.5f, 48000), constant(0.25f, 48000)), group);
    }

    // Returns what the port has played, without the silence before the sound.
    Samples heardOnPort() const
    {
        const Samples played = device.port.left();
        return {played.begin() + firstAudibleFrame(played, 0.01f), played.end()};
    }
    // Plays a sound in the main mix and on the port of a buffered device, both at `rate`. Checks that the sound starts
    // at the same time in both.
    void expectPortInSync(int rate)
    {
        LogCapture log;
        device.method = ZIRK_OUTPUT_METHOD_BUFFERED;
        device.rate = device.portRate = rate;
        playOnPort(true);
        waitForMixedFrames(8000);
        ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK);
        ASSERT_LT(firstAudibleFrame(device.played.left()), device.played.frames());
        EXPECT_EQ(device.portStart + firstAudibleFrame(device.port.left()), firstAudibleFrame(device.played.left()));
        EXPECT_FALSE(log.contains("starvation")) << log.text();
    }

    // The sample rates of the main mix and of the port, and how many frames the device reads from each at a time. If
    // `mixRate` is 0, the device uses the rate of the mixer.
    struct ReadSettings
    {
        int mixRate, mixFramesPerRead, portRate, portFramesPerRead;
    };
    void startWithReadSettings(const ReadSettings &settings)
    {
        device.rate = settings.mixRate;
        device.framesPerRead = settings.mixFramesPerRead;
        device.port.channels = 1;
        device.portRate = settings.portRate;
        device.portFramesPerRead = settings.portFramesPerRead;
        start();
        ASSERT_EQ(system->createChannelGroup("port", &group), ZIRK_OK);
    }

    ZIRK::ChannelGroup *group = nullptr;
};
} // namespace

TEST_F(PortTest, AGroupIsHeardOnlyOnItsPort)
{
    LogCapture log;
    playOnPort(false);
    update(10);
    EXPECT_EQ(device.port.left(2560), constant(0.5f, 2560));
    EXPECT_EQ(device.port.right(2560), constant(0.25f, 2560));
    EXPECT_EQ(device.played.left(2560), silence(2560));

    EXPECT_EQ(system->attachChannelGroupToPort(ZIRK_PORT_TYPE_CONTROLLER, 3, group, false), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(system->detachChannelGroupFromPort(group), ZIRK_OK);
    EXPECT_FALSE(device.isPortOpen);
    device.played.samples.clear();
    update(4);
    EXPECT_EQ(device.played.left(1024), constant(0.5f, 1024)) << "back in the main mix";
}

TEST_F(PortTest, AGroupIsHeardOnlyOnItsPortAfterAChangeOfItsParent)
{
    LogCapture log;
    playOnPort(false);
    ZIRK::ChannelGroup *parent = nullptr;
    ASSERT_EQ(system->createChannelGroup("parent", &parent), ZIRK_OK);
    ASSERT_EQ(parent->addGroup(group, false, nullptr), ZIRK_OK);
    update(10);
    EXPECT_EQ(device.port.left(2560), constant(0.5f, 2560));
    EXPECT_EQ(device.played.left(2560), silence(2560));
    EXPECT_EQ(system->detachChannelGroupFromPort(group), ZIRK_OK);
    device.played.samples.clear();
    update(4);
    EXPECT_EQ(device.played.left(1024), constant(0.5f, 1024)) << "back in the main mix";
}

TEST_F(PortTest, APortWithAnInvalidFormatIsClosedAgain)
{
    LogCapture log;
    start();
    ASSERT_EQ(system->createChannelGroup("port", &group), ZIRK_OK);
    const struct
    {
        int channels, rate;
    } cases[] = {{ZIRK_MAX_CHANNEL_WIDTH + 1, 48000}, {0, 48000}, {2, 0}};
    for (const auto &c : cases)
    {
        device.port.channels = c.channels;
        device.portRate = c.rate;
        EXPECT_EQ(system->attachChannelGroupToPort(ZIRK_PORT_TYPE_CONTROLLER, 3, group, false), ZIRK_ERR_BAD_ARGUMENT);
        EXPECT_FALSE(device.isPortOpen);
    }
}

// After the failure, the test attaches the group to the port again. If the old connection still existed, the port would
// get the sound twice.
TEST_F(PortTest, APortIsDisconnectedEvenIfTheDeviceFailsToCloseIt)
{
    LogCapture log;
    device.portRate = 24000; // not the mixer's rate, so that the port has a resampler
    playOnPort(false);
    device.portCloseResult = ZIRK_ERR_PLUGIN_OTHER;
    EXPECT_EQ(system->detachChannelGroupFromPort(group), ZIRK_ERR_PLUGIN_OTHER);
    device.portCloseResult = ZIRK_OK;
    EXPECT_EQ(system->attachChannelGroupToPort(ZIRK_PORT_TYPE_CONTROLLER, 3, group, false), ZIRK_OK);
    update(10);
    device.port.samples.clear();
    update(1);
    EXPECT_EQ(peak(device.port.right()), 0.25f) << "a second copy would double the level";
}

TEST_F(PortTest, AGroupStaysOnItsPortWhenUnitsAtItsHeadChange)
{
    ZIRK::DSP *unit = nullptr;
    ZIRK::ChannelGroup *master = nullptr;
    device.port.channels = 2;
    start();
    ASSERT_EQ(system->createDSPByType(ZIRK_DSP_TYPE_MIXER, &unit), ZIRK_OK);
    ASSERT_EQ(system->getMasterChannelGroup(&master), ZIRK_OK);
    ASSERT_EQ(master->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, unit), ZIRK_OK);
    ASSERT_EQ(system->createChannelGroup("port", &group), ZIRK_OK);
    ASSERT_EQ(system->attachChannelGroupToPort(ZIRK_PORT_TYPE_CONTROLLER, 3, group, false), ZIRK_OK);
    play(stereo(constant(0.5f, 48000), constant(0.25f, 48000)), group);
    const auto expectSound = [&](const char *when)
    {
        update(4);
        device.port.samples.clear();
        update(4);
        EXPECT_EQ(device.port.left(), constant(0.5f, 2048)) << when;
    };
    expectSound("a unit is the master group's head");
    EXPECT_EQ(master->removeDSP(unit), ZIRK_OK);
    expectSound("the unit has been removed from the master group");
    EXPECT_EQ(group->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, unit), ZIRK_OK);
    expectSound("the unit is the group's head");
    EXPECT_EQ(group->removeDSP(unit), ZIRK_OK);
    expectSound("the unit has been removed from the group");
    EXPECT_EQ(unit->release(), ZIRK_OK);
}

// For example, the player picks up a radio. The sound of the radio must crossfade from the main mix to the controller's
// speaker. A sound that starts later must not fade in, because the fade would damage its attack.
TEST_F(PortTest, OnlySoundsThatAlreadyPlayFadeInOnAPort)
{
    start();
    const Samples sound = constant(0.5f, 48000);
    ZIRK::ChannelGroup *secondGroup = nullptr;
    ASSERT_EQ(system->createChannelGroup("port", &group), ZIRK_OK);
    ASSERT_EQ(system->createChannelGroup("second", &secondGroup), ZIRK_OK);
    play(stereo(sound, sound), group);
    update(2);
    device.port.channels = 2;
    // Returns what the port plays in the next `frames` frames.
    const auto readPort = [&](int frames)
    {
        device.port.samples.clear();
        update(frames / 512);
        return device.port.left();
    };
    ASSERT_EQ(system->attachChannelGroupToPort(ZIRK_PORT_TYPE_CONTROLLER, 3, group, false), ZIRK_OK);
    Samples heard = readPort(1024);
    EXPECT_LE(heard.front(), 0.5f / 64);
    EXPECT_LE(largestStep(heard), 0.75f / 64);
    EXPECT_EQ(heard.back(), 0.5f);

    ASSERT_EQ(system->attachChannelGroupToPort(ZIRK_PORT_TYPE_CONTROLLER, 3, secondGroup, false), ZIRK_OK);
    readPort(1024);
    play(stereo(sound, sound), secondGroup);
    EXPECT_EQ(readPort(1024), constant(1.0f, 1024)) << "a new sound in a silent group starts without a fade";

    ASSERT_EQ(system->detachChannelGroupFromPort(group), ZIRK_OK);
    heard = readPort(1024);
    EXPECT_GE(heard.front(), 1.0f - 0.5f / 64);
    EXPECT_LE(largestStep(heard), 0.75f / 64);
    EXPECT_EQ(heard.back(), 0.5f) << "the second group still plays";
}

TEST_F(PortTest, APassThroughGroupIsHeardInTheMainMixToo)
{
    LogCapture log;
    playOnPort(true);
    update(10);
    EXPECT_EQ(device.port.left(2560), constant(0.5f, 2560));
    EXPECT_EQ(device.played.left(2560), constant(0.5f, 2560));
}

TEST_F(PortTest, ThePortOfABufferedDeviceStaysInSync)
{
    expectPortInSync(48000);
}

TEST_F(PortTest, ThePortOfABufferedDeviceStaysInSyncWhenTheRingBufferCanGrow)
{
    device.additionalBlocks = 3;
    device.mixedFrames += 3 * 512; // at first, the ring buffer is full of silence, including its additional blocks
    expectPortInSync(48000);
}

TEST_F(PortTest, ThePortOfABufferedDeviceStaysInSyncAtAnotherRate)
{
    expectPortInSync(44100);
}

// The mixer first writes each block for the port, and then the block for the main mix. The test delays the mixer
// between these two steps. So the device reads too early, and gets silence instead of the main mix. The port must then
// play the same silence.
TEST_F(PortTest, ThePortOfABufferedDeviceStaysInSyncWhenTheMixerIsLate)
{
    LogCapture log;
    device.method = ZIRK_OUTPUT_METHOD_BUFFERED;
    device.framesPerRead = 480;
    device.port.channels = 2;
    start();
    ASSERT_EQ(system->createChannelGroup("port", &group), ZIRK_OK);
    ASSERT_EQ(system->attachChannelGroupToPort(ZIRK_PORT_TYPE_CONTROLLER, 3, group, true), ZIRK_OK);
    Samples rising(48000);
    for (size_t i = 0; i < rising.size(); ++i)
        rising[i] = float(i + 1) / 65536;
    play(stereo(rising, rising), group);
    waitForMixedFrames(8000);
    static std::atomic<bool> isMixerLate = false;
    isMixerLate = true;
    const auto delayMixer = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *data)
    {
        auto &device = *static_cast<ScriptedDevice *>(data);
        device.mixedFrames += 512;
        if (isMixerLate.exchange(false))
        {
            device.mixedFrames += device.framesPerRead; // lets the device read one block too early
            while (device.mixedFrames >= device.readFrames + device.framesPerRead)
                ZIRK_OS_Time_Sleep(1);
            device.mixedFrames -= device.framesPerRead;
        }
        return ZIRK_OK;
    };
    ASSERT_EQ(system->setCallback(delayMixer, ZIRK_SYSTEM_CALLBACK_POSTMIX), ZIRK_OK);
    waitForMixedFrames(8000);
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK);
    EXPECT_TRUE(log.contains("starvation"));
    const Samples main = device.played.left(), port = device.port.left();
    ASSERT_GT(*std::max_element(port.begin(), port.end()), 0.2f);
    EXPECT_EQ(port, Samples(main.begin() + device.portStart, main.begin() + device.portStart + port.size()));
}

TEST_F(PortTest, APortWithAnotherRatePlaysTheSamePitchWithoutGaps)
{
    const struct
    {
        ZIRK_OUTPUT_METHOD method;
        int mixRate, mixFramesPerRead, portRate, portFramesPerRead; // as in ReadSettings
    } cases[] = {
        {ZIRK_OUTPUT_METHOD_DIRECT, 0, 512, 24000, 256},       {ZIRK_OUTPUT_METHOD_DIRECT, 0, 512, 96000, 1024},
        {ZIRK_OUTPUT_METHOD_BUFFERED, 44100, 441, 48000, 480}, {ZIRK_OUTPUT_METHOD_BUFFERED, 24000, 240, 16000, 160},
        {ZIRK_OUTPUT_METHOD_BUFFERED, 0, 480, 44100, 441},
    };
    for (const auto &c : cases)
    {
        LogCapture log;
        device.~ScriptedDevice();
        new (&device) ScriptedDevice; // sets all fields back to their defaults
        device.method = c.method;
        startWithReadSettings({c.mixRate, c.mixFramesPerRead, c.portRate, c.portFramesPerRead});
        // The sound loops, so that it still plays when the group is attached to the port. A buffered device may have
        // played many frames by then, because it doesn't wait for this thread.
        sounds.push_back(makeSound(system, mono(sine(200, 48000, 96000, 0.5f)), ZIRK_LOOP_NORMAL));
        ASSERT_EQ(system->playSound(sounds.back(), group, false, nullptr), ZIRK_OK);
        if (c.method == ZIRK_OUTPUT_METHOD_DIRECT)
            update(3);
        ASSERT_EQ(system->attachChannelGroupToPort(ZIRK_PORT_TYPE_CONTROLLER, 3, group, false), ZIRK_OK);
        if (c.method == ZIRK_OUTPUT_METHOD_DIRECT)
            update(80);
        else
            waitForMixedFrames(48000);
        ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK);
        const Samples heard = heardOnPort();
        constexpr int kFadeFrames = 132; // length of the fade-in on the port
        ASSERT_GT(heard.size(), c.portRate / 2 + kFadeFrames);
        const Samples afterFadeIn(heard.begin() + kFadeFrames, heard.begin() + kFadeFrames + c.portRate / 2);
        EXPECT_NEAR(periods(afterFadeIn), 100, 1) << "in half a second";
        EXPECT_LT(largestSineError(afterFadeIn, 200, c.portRate), 0.01f) << c.mixRate << " and " << c.portRate;
        EXPECT_FALSE(log.contains("starvation")) << log.text();
        if (&c != std::end(cases) - 1)
        {
            for (ZIRK::Sound *sound : std::exchange(sounds, {}))
                EXPECT_EQ(sound->release(), ZIRK_OK);
            EXPECT_EQ(system->release(), ZIRK_OK);
        }
    }
}

// The group is attached after the device has read the main mix, and before it reads the port. At that point, the device
// may have played only a part of the current block.
TEST_F(PortTest, AGroupAttachedInTheMiddleOfABlockHasNoGap)
{
    const ReadSettings cases[] = {
        {44100, 441, 48000, 480},
        {12000, 300, 48000, 1200}, // one read may take up to three blocks of the mixer
        {22050, 235, 44100, 470}}; // when a new block is due, the port needs it before the main mix
    for (const ReadSettings &c : cases)
    {
        LogCapture log;
        startWithReadSettings(c);
        sounds.push_back(makeSound(system, mono(sine(200, 48000, 48000, 0.5f)), ZIRK_LOOP_NORMAL));
        ASSERT_EQ(system->playSound(sounds.back(), group, false, nullptr), ZIRK_OK);
        // At each attempt, the group is attached at another position in the current block.
        for (int attempt = 0; attempt < 20; ++attempt)
        {
            device.beforePortIsRead = [&]
            {
                device.beforePortIsRead = nullptr;
                EXPECT_EQ(system->attachChannelGroupToPort(ZIRK_PORT_TYPE_CONTROLLER, 3, group, false), ZIRK_OK);
            };
            device.port.samples.clear();
            update(1);
            EXPECT_TRUE(log.contains("starvation")) << "nothing was mixed for the port yet";
            log.clear();
            update(19);
            EXPECT_FALSE(log.contains("starvation")) << log.text();
            const Samples heard = heardOnPort();
            EXPECT_GT(heard.size(), 16 * c.portFramesPerRead);
            EXPECT_LT(largestSineError(heard, 200, c.portRate), 0.02f) << c.mixRate << ", " << attempt;
            EXPECT_EQ(system->detachChannelGroupFromPort(group), ZIRK_OK);
            update(1);
        }
        if (&c == std::end(cases) - 1)
            break;
        EXPECT_EQ(std::exchange(sounds, {}).front()->release(), ZIRK_OK);
        EXPECT_EQ(system->release(), ZIRK_OK);
    }
}

TEST_F(PortTest, ADetachedPortFadesOut)
{
    device.method = ZIRK_OUTPUT_METHOD_BUFFERED;
    device.readsPortToItsEnd = true;
    device.port.channels = 1;
    start();
    ASSERT_EQ(system->createChannelGroup("port", &group), ZIRK_OK);
    ASSERT_EQ(system->attachChannelGroupToPort(ZIRK_PORT_TYPE_CONTROLLER, 3, group, false), ZIRK_OK);
    sounds.push_back(makeSound(system, mono(sine(100, 48000, 48000, 0.5f)), ZIRK_LOOP_NORMAL));
    ASSERT_EQ(system->playSound(sounds.back(), group, false, nullptr), ZIRK_OK);
    waitForMixedFrames(8000);
    EXPECT_EQ(system->detachChannelGroupFromPort(group), ZIRK_OK);
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK);
    const Samples heard = device.port.left();
    EXPECT_GT(peak(heard), 0.45f);
    EXPECT_LE(largestStep(heard), 0.02f);
    EXPECT_EQ(heard.back(), 0);
}

// A controller may need some time to open its port. Until the port is open, the scripted device plays 20 blocks of the
// main mix, and reports a failure if the main mix stops.
TEST_F(PortTest, TheMainMixContinuesWhileAPortOpens)
{
    device.method = ZIRK_OUTPUT_METHOD_BUFFERED;
    device.framesWhilePortOpens = 20 * 512;
    playOnPort(true);
}

// A thread of the device reads the first port as soon as this port is open. The second port opens while that thread
// still waits for the data.
TEST_F(PortTest, ASecondPortCanOpenWhileTheFirstOneIsRead)
{
    device.port.channels = 2;
    start();
    ZIRK::ChannelGroup *secondGroup = nullptr;
    ASSERT_EQ(system->createChannelGroup("port", &group), ZIRK_OK);
    ASSERT_EQ(system->createChannelGroup("second", &secondGroup), ZIRK_OK);
    for (int attempt = 0; attempt < 20; ++attempt)
    {
        std::thread reader;
        std::atomic<bool> isRead = false;
        device.whilePortOpens = [&](ZIRK_OUTPUT_STATE *state, int id)
        {
            if (id == 8) // the second port
            {
                EXPECT_TRUE(waitUntil([&] { return isRead.load(); }));
                return;
            }
            reader = std::thread(
                [&, state, id]
                {
                    alignas(16) float buffer[2 * 64];
                    EXPECT_EQ(state->copyport(state, id, buffer, 64), ZIRK_OK);
                    isRead = true;
                });
            ZIRK_OS_Time_Sleep(5);
        };
        EXPECT_EQ(system->attachChannelGroupToPort(ZIRK_PORT_TYPE_CONTROLLER, 3, group, false), ZIRK_OK);
        EXPECT_EQ(system->attachChannelGroupToPort(ZIRK_PORT_TYPE_CONTROLLER, 4, secondGroup, false), ZIRK_OK);
        reader.join();
        EXPECT_EQ(system->detachChannelGroupFromPort(group), ZIRK_OK);
        EXPECT_EQ(system->detachChannelGroupFromPort(secondGroup), ZIRK_OK);
        if (HasFailure())
            break;
    }
}

// For example, the computer goes to sleep while a controller plays, and wakes again.
TEST_F(PortTest, APortContinuesWithoutAGapAfterTheMixerWasSuspended)
{
    const struct
    {
        ZIRK_OUTPUT_METHOD method;
        int portRate;
    } cases[] = {{ZIRK_OUTPUT_METHOD_DIRECT, 48000},
                 {ZIRK_OUTPUT_METHOD_DIRECT, 24000},
                 {ZIRK_OUTPUT_METHOD_BUFFERED, 48000},
                 {ZIRK_OUTPUT_METHOD_BUFFERED, 24000}};
    for (const auto &c : cases)
    {
        SCOPED_TRACE(&c - cases);
        device.~ScriptedDevice();
        new (&device) ScriptedDevice;
        device.method = c.method;
        device.port.channels = 1;
        device.portRate = c.portRate;
        device.portFramesPerRead = 512 * c.portRate / 48000;
        start();
        ASSERT_EQ(system->createChannelGroup("port", &group), ZIRK_OK);
        ASSERT_EQ(system->attachChannelGroupToPort(ZIRK_PORT_TYPE_CONTROLLER, 3, group, false), ZIRK_OK);
        sounds.push_back(makeSound(system, mono(sine(200, 48000, 48000, 0.5f)), ZIRK_LOOP_NORMAL));
        ASSERT_EQ(system->playSound(sounds.back(), group, false, nullptr), ZIRK_OK);
        const auto continueFor = [&](int blocks)
        { c.method == ZIRK_OUTPUT_METHOD_DIRECT ? update(blocks) : waitForMixedFrames(blocks * 512); };
        continueFor(20);
        EXPECT_EQ(system->mixerSuspend(), ZIRK_OK);
        EXPECT_FALSE(device.isPortOpen);
        EXPECT_EQ(system->mixerResume(), ZIRK_OK);
        continueFor(20);
        ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK);
        const Samples heard = heardOnPort();
        ASSERT_GT(heard.size(), 30 * device.portFramesPerRead);
        EXPECT_LT(largestSineError(heard, 200, c.portRate), 0.01f);
        for (ZIRK::Sound *sound : std::exchange(sounds, {}))
            EXPECT_EQ(sound->release(), ZIRK_OK);
        if (&c != std::end(cases) - 1)
        {
            EXPECT_EQ(system->release(), ZIRK_OK);
        }
    }
}

// The computer sleeps and wakes twice. When it wakes for the first time, the controller is off, so the port can't open.
// When it wakes for the second time, the port opens again. The port must not play the sound from before the first
// sleep.
TEST_F(PortTest, AReopenedPortPlaysNoOldSound)
{
    device.method = ZIRK_OUTPUT_METHOD_BUFFERED;
    playOnPort(false);
    waitForMixedFrames(20 * 512);
    for (const ZIRK_RESULT openResult : {ZIRK_ERR_PLUGIN_OTHER, ZIRK_OK})
    {
        EXPECT_EQ(system->mixerSuspend(), ZIRK_OK);
        device.portOpenResult = openResult;
        device.port.samples.clear();
        EXPECT_EQ(system->mixerResume(), ZIRK_OK);
        EXPECT_EQ(group->stop(), ZIRK_OK);
        waitForMixedFrames(20 * 512);
    }
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK);
    EXPECT_GT(device.port.frames(), 10 * 512);
    EXPECT_EQ(peak(device.port.left()), 0);
}

// A controller has one speaker. It plays all channels but the low-frequency one, each with the same part of the power.
// So the level of a sound does not depend on what else plays.
TEST_F(PortTest, APortWithOneSpeakerPlaysAllChannelsEqually)
{
    const Samples tone = sine(50, 48000, 48000, 0.5f);
    const struct
    {
        ZIRK_SPEAKERMODE mode;
        int channels, fullRangeChannels; // `fullRangeChannels`: without the low-frequency channel
    } cases[] = {{ZIRK_SPEAKERMODE_STEREO, 2, 2}, {ZIRK_SPEAKERMODE_5POINT1, 6, 5}, {ZIRK_SPEAKERMODE_7POINT1, 8, 7}};
    for (const auto &c : cases)
        for (const bool usesAllSpeakers : {false, true})
        {
            SCOPED_TRACE(testing::Message() << c.channels << " channels, " << (usesAllSpeakers ? "all" : "one"));
            device.port = {.channels = 1};
            device.played.samples.clear();
            start(c.mode);
            ASSERT_EQ(system->createChannelGroup("port", &group), ZIRK_OK);
            ASSERT_EQ(system->attachChannelGroupToPort(ZIRK_PORT_TYPE_CONTROLLER, 3, group, false), ZIRK_OK);
            Signal signal = {.channels = c.channels};
            for (const float sample : tone)
                for (int channel = 0; channel < c.channels; ++channel)
                {
                    const float gain = channel == 3 ? 0.0f : 1 / std::sqrt(float(c.fullRangeChannels));
                    signal.samples.push_back(sample * (usesAllSpeakers ? gain : float(channel == 1)));
                }
            play(signal, group);
            update(20);
            const Samples heard = device.port.left();
            ASSERT_GE(heard.size(), 512u * 20);
            const float gain = usesAllSpeakers ? 1 : 1 / std::sqrt(float(c.fullRangeChannels));
            for (int i = 0; i < 512 * 20; ++i)
                ASSERT_NEAR(heard[i], tone[i] * gain, 1e-4f) << i;
            for (ZIRK::Sound *sound : sounds)
                EXPECT_EQ(sound->release(), ZIRK_OK);
            sounds.clear();
            EXPECT_EQ(system->release(), ZIRK_OK);
        }
    start(); // because TearDown() needs a running engine
}
