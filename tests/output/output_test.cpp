// How mixed blocks reach an output, and the outputs that need no device. A direct output reads one block at a time from
// the mixer. A buffered output reads any number of frames from a ring buffer.
#include "output/blockoutput.h"
#include "output/scripted_device.h"
#include "support/log_capture.h"
#include "support/wait_until.h"
#include "support/wav_file.h"

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <sys/resource.h>

namespace
{
// A sound in which each frame has another value, exact in floats.
Signal ramp(int frames)
{
    Samples values;
    for (int i = 1; i <= frames; ++i)
        values.push_back(float(i) / (1 << 20));
    return stereo(values, values);
}

// Expects that `played` contains the first `frames` frames of the ramp without a gap. There may be silence before them.
void expectRamp(const Samples &played, int frames)
{
    const auto firstAudible = played.begin() + firstAudibleFrame(played);
    ASSERT_GE(played.end() - firstAudible, frames);
    EXPECT_EQ(Samples(firstAudible, firstAudible + frames), ramp(frames).left());
}

// The amplitude of a signal at one frequency, and the amplitude of the rest of the signal.
struct Tone
{
    float level;
    float rest;
};
Tone measureTone(double frequency, double rate, const Samples &samples)
{
    double sineSum = 0, cosineSum = 0, power = 0;
    for (size_t i = 0; i < samples.size(); ++i)
    {
        sineSum += samples[i] * std::sin(2 * M_PI * frequency * double(i) / rate);
        cosineSum += samples[i] * std::cos(2 * M_PI * frequency * double(i) / rate);
        power += double(samples[i]) * samples[i];
    }
    const double count = double(samples.size());
    const double level = 2 * std::hypot(sineSum, cosineSum) / count;
    return {float(level), float(std::sqrt(std::max(2 * power / count - level * level, 0.0)))};
}
} // namespace

TEST_F(DeviceTest, ADirectOutputGetsANewBlockAtEachRead)
{
    LogCapture log;
    start();
    play(ramp(2000));
    update(5);
    EXPECT_EQ(device.played.left(0, 2000), ramp(2000).left());
    EXPECT_EQ(device.played.left(2000), silence(560));
}

TEST_F(DeviceTest, ADirectOutputMustReadExactlyOneBlock)
{
    LogCapture log;
    device.framesPerRead = 300;
    device.expectedResult = ZIRK_ERR_INTERNAL_FAULT;
    start();
    update(1);
    EXPECT_TRUE(log.contains("Output::mix: Error during mix.  ZIRK_RESULT = 28 -- ")) << log.text();
    EXPECT_TRUE(log.contains("assertion: 'length == blockSize' failed\n"));
}

TEST_F(DeviceTest, ABufferedOutputReadsAnyLengthWithoutAGap)
{
    LogCapture log;
    device.method = ZIRK_OUTPUT_METHOD_BUFFERED;
    device.framesPerRead = 300;
    start();
    play(ramp(20000));
    waitForMixedFrames(24000);
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK); // stops the device
    expectRamp(device.played.left(), 20000);
    EXPECT_FALSE(log.contains("starvation")) << log.text();
}

TEST_F(DeviceTest, ARestartedBufferedOutputContinuesWithoutAGap)
{
    LogCapture log;
    device.method = ZIRK_OUTPUT_METHOD_BUFFERED;
    device.framesPerRead = 300;
    start();
    play(ramp(20000));
    waitForMixedFrames(8000);
    core->mOutput->mRestartRequested = true;
    update(1);
    EXPECT_FALSE(core->mOutput->mRestartRequested);
    waitForMixedFrames(24000);
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK); // stops the device
    expectRamp(device.played.left(), 20000);
}

// The host's callback for the start of an update suspends the mixer. In the first round of the test, this happens in
// the update that restarts the output. In the second round, it happens in another update that runs during the restart,
// before the output has stopped.
TEST_F(DeviceTest, TheOutputStaysStoppedIfACallbackSuspendsTheMixerDuringARestart)
{
    static int updatesLeft = 0; // how many updates start before the one that suspends the mixer
    device.method = ZIRK_OUTPUT_METHOD_BUFFERED;
    start();
    const auto suspend = [](ZIRK_SYSTEM *system, ZIRK_SYSTEM_CALLBACK_TYPE type, void *, void *, void *device)
    {
        if (type == ZIRK_SYSTEM_CALLBACK_POSTMIX)
            static_cast<ScriptedDevice *>(device)->mixedFrames += 512;
        else if (updatesLeft-- == 0)
        {
            EXPECT_EQ(reinterpret_cast<ZIRK::System *>(system)->mixerSuspend(), ZIRK_OK);
        }
        return ZIRK_OK;
    };
    ASSERT_EQ(system->setCallback(suspend, ZIRK_SYSTEM_CALLBACK_POSTMIX | ZIRK_SYSTEM_CALLBACK_PREUPDATE), ZIRK_OK);
    for (const int earlierUpdates : {0, 1})
    {
        updatesLeft = earlierUpdates;
        core->mOutput->mRestartRequested = true;
        update(1);
        const int framesBefore = device.mixedFrames;
        ZIRK_OS_Time_Sleep(20);
        EXPECT_EQ(device.mixedFrames, framesBefore) << earlierUpdates;
        EXPECT_EQ(system->mixerResume(), ZIRK_OK);
        waitForMixedFrames(4096);
    }
}

// The device reads almost the whole ring buffer while the mixer thread is in a callback of the host. Then the mixer is
// suspended, before the thread has mixed new blocks. The device only reads when enough frames are ready. So after the
// restart, the mixer must fill the ring buffer without being asked.
TEST_F(DeviceTest, TheMixerRefillsTheRingBufferAfterARestart)
{
    LogCapture log;
    static std::atomic<bool> isMixerHeld, hasDeviceStopped;
    isMixerHeld = hasDeviceStopped = false;
    device.method = ZIRK_OUTPUT_METHOD_BUFFERED;
    device.framesPerRead = 480; // less than a block, so that the ring buffer is sometimes still full after a read
    start();
    const auto holdMixer = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE type, void *, void *, void *device)
    {
        if (type == ZIRK_SYSTEM_CALLBACK_POSTMIX)
            static_cast<ScriptedDevice *>(device)->mixedFrames += 512;
        else if (type == ZIRK_SYSTEM_CALLBACK_THREADDESTROYED)
            hasDeviceStopped = true; // the thread that drives the device ends first
        else if (!isMixerHeld.exchange(true))
        {
            EXPECT_TRUE(waitUntil([] { return hasDeviceStopped.load(); }));
            ZIRK_OS_Time_Sleep(20); // until the mixer thread has been asked to end
        }
        return ZIRK_OK;
    };
    ASSERT_EQ(system->setCallback(holdMixer, ZIRK_SYSTEM_CALLBACK_POSTMIX | ZIRK_SYSTEM_CALLBACK_BUFFERFULL |
                                                 ZIRK_SYSTEM_CALLBACK_THREADDESTROYED),
              ZIRK_OK);
    ASSERT_TRUE(waitUntil([] { return isMixerHeld.load(); }));
    ASSERT_TRUE(waitUntil([&] { return device.mixedFrames < device.readFrames + device.framesPerRead; }));
    EXPECT_EQ(system->mixerSuspend(), ZIRK_OK);
    const int framesBefore = device.mixedFrames;
    EXPECT_EQ(system->mixerResume(), ZIRK_OK);
    EXPECT_TRUE(waitUntil([&] { return device.mixedFrames > framesBefore; }));
}

TEST_F(DeviceTest, ADeviceWithAnotherRateGetsTheSamePitch)
{
    LogCapture log;
    device.rate = 44100;
    start();
    const Samples tone = sine(1000, 48000, 48000, 0.5f);
    play(stereo(tone, tone));
    update(60);
    const Tone heard = measureTone(1000, 44100, device.played.left(4410, 4410 + 22050));
    EXPECT_NEAR(heard.level, 0.5f, 0.005f);
    EXPECT_LT(heard.rest, 0.005f);
}

TEST_F(DeviceTest, ASlowBufferedDeviceGetsAllItsFrames)
{
    LogCapture log;
    device.method = ZIRK_OUTPUT_METHOD_BUFFERED;
    device.rate = 8000;
    device.framesPerRead = 500;   // 3000 frames of the mixer
    device.mixedFrames = 6 * 512; // for this device, the ring buffer has 7 blocks: see ScriptedDevice::mixedFrames
    start();
    EXPECT_TRUE(waitUntil([&] { return device.mixedFrames > 20000; }));
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK);
    EXPECT_FALSE(log.contains("starvation")) << log.text();
}

TEST_F(DeviceTest, ADeviceWithMoreSpeakersGetsStereoInFront)
{
    LogCapture log;
    device.channels = 6;
    start();
    play(stereo(constant(0.25f, 2048), constant(-0.5f, 2048)));
    update(3);
    const float expected[6] = {0.25f, -0.5f, 0, 0, 0, 0};
    for (int channel = 0; channel < 6; ++channel)
        EXPECT_EQ(device.played.channel(channel, 512, 1024), constant(expected[channel], 512)) << channel;
}

// The engine can't pan sounds to an odd number of speakers.
TEST_F(DeviceTest, ADeviceWithAnOddNumberOfChannelsGetsStereo)
{
    LogCapture log;
    device.channels = 3;
    start(ZIRK_SPEAKERMODE_DEFAULT);
    play(mono(constant(1.0f, 2048)));
    update(3);
    const float expected[3] = {std::sqrt(0.5f), std::sqrt(0.5f), 0};
    for (int channel = 0; channel < 3; ++channel)
        EXPECT_NEAR(device.played.channel(channel, 512, 1024)[0], expected[channel], 1e-5f) << channel;
}

// Two plugins have a `mixstage` callback, and the callback of the first plugin fails. The callback of the second plugin
// must still be called, and the mix must be heard.
TEST_F(DeviceTest, AFailingMixStageCallbackDoesNotSilenceTheMix)
{
    LogCapture log;
    start();
    static std::string calls;
    calls.clear();
    ZIRK_DSP_DESCRIPTION unit = {};
    unit.sdkversion = ZIRK_DSP_SDK_VERSION;
    unit.numinputbuffers = unit.numoutputbuffers = 1;
    unit.read = [](ZIRK_DSP_STATE *, float *, float *, unsigned int, int, int *) -> ZIRK_RESULT { return ZIRK_OK; };
    unit.mixstage = [](ZIRK_DSP_STATE *, ZIRK_DSP_MIXSTAGE) -> ZIRK_RESULT
    {
        calls += 'a';
        return ZIRK_ERR_INTERNAL_FAULT;
    };
    unsigned int handle = 0;
    ASSERT_EQ(system->registerDSP(&unit, &handle), ZIRK_OK);
    unit.name[0] = 'b';
    unit.mixstage = [](ZIRK_DSP_STATE *, ZIRK_DSP_MIXSTAGE) -> ZIRK_RESULT
    {
        calls += 'b';
        return ZIRK_OK;
    };
    ASSERT_EQ(system->registerDSP(&unit, &handle), ZIRK_OK);
    play(ramp(2000));
    update(4);
    EXPECT_EQ(device.played.left(0, 2000), ramp(2000).left());
    EXPECT_EQ(std::count(calls.begin(), calls.end(), 'a'), 12) << "three times in each block";
    EXPECT_EQ(std::count(calls.begin(), calls.end(), 'b'), 12);
    EXPECT_TRUE(log.contains("Error during mix.  ZIRK_RESULT = 28")) << log.text();
}

// The device gets no blocks until the host resumes the mixer. Then the sound must continue without a gap.
TEST_F(DeviceTest, NothingIsMixedWhileTheHostHasSuspendedTheMixer)
{
    LogCapture log;
    start();
    play(ramp(4000));
    update(2);
    ASSERT_EQ(system->mixerSuspend(), ZIRK_OK);
    update(3);
    EXPECT_EQ(device.played.frames(), 1024);
    ASSERT_EQ(system->mixerResume(), ZIRK_OK);
    update(6);
    EXPECT_EQ(device.played.left(0, 4000), ramp(4000).left());
}

// When the host suspends the mixer, its thread holds locks while it waits for the output's thread. The calls that the
// output's thread makes must not wait for these locks.
TEST(HostOutput, CanCallTheEngineBetweenTwoBlocks)
{
    LogCapture log;
    static ZIRK::System *system;
    ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
    ZIRK_OUTPUT_DESCRIPTION description = {.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION, .name = "Curious output"};
    description.init = [](ZIRK_OUTPUT_STATE *, int, ZIRK_INITFLAGS, int *, ZIRK_SPEAKERMODE *mode, int *channels,
                          ZIRK_SOUND_FORMAT *, int, int *, int *, void *)
    {
        *mode = ZIRK_SPEAKERMODE_STEREO;
        *channels = 2;
        return ZIRK_OK;
    };
    description.mixer = [](ZIRK_OUTPUT_STATE *)
    {
        int playing = 0;
        for (int i = 0; i < 1000; ++i)
            system->getChannelsPlaying(&playing, nullptr);
        return ZIRK_OK;
    };
    unsigned int handle = 0;
    ASSERT_EQ(system->registerOutput(&description, &handle), ZIRK_OK);
    ASSERT_EQ(system->setOutputByPlugin(handle), ZIRK_OK);
    ASSERT_EQ(system->init(16, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    for (int i = 0; i < 20; ++i)
    {
        EXPECT_EQ(system->mixerSuspend(), ZIRK_OK);
        EXPECT_EQ(system->mixerResume(), ZIRK_OK);
    }
    EXPECT_EQ(system->release(), ZIRK_OK);
}

TEST_F(DeviceTest, PremixAndPostmixAreCalledForEachBlock)
{
    LogCapture log;
    start();
    static std::string calls;
    calls.clear();
    system->setCallback(
        [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE type, void *, void *, void *)
        {
            calls += type == ZIRK_SYSTEM_CALLBACK_PREMIX ? "<" : ">";
            return ZIRK_OK;
        },
        ZIRK_SYSTEM_CALLBACK_PREMIX | ZIRK_SYSTEM_CALLBACK_POSTMIX);
    update(3);
    EXPECT_EQ(calls, "<><><>");
    system->setCallback(nullptr, 0);
}

// The WAV writer has one driver for each sample format. The expected bytes are one frame of a WAV file, with 0.5 on the
// left and -0.5 on the right.
TEST(WavWriter, WritesEachFormat)
{
    const struct
    {
        int driver;
        std::string frameBytes;
    } cases[] = {
        {0, std::string("\x00\x40\x00\xC0", 4)},
        {1, std::string("\xC0\x40", 2)}, // unsigned, with 0x80 as zero
        {2, std::string("\x00\x00\x40\x00\x00\xC0", 6)},
        {3, std::string("\x00\x00\x00\x40\x00\x00\x00\xC0", 8)},
        {4, std::string("\x00\x00\x00\x3F\x00\x00\x00\xBF", 8)},
    };
    for (const auto &c : cases)
    {
        LogCapture log;
        std::string name = testing::TempDir() + "zirk_format_test.wav";
        ZIRK::System *system = nullptr;
        ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
        ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_WAVWRITER_NRT), ZIRK_OK);
        ASSERT_EQ(system->setDriver(c.driver), ZIRK_OK);
        ASSERT_EQ(system->setSoftwareFormat(48000, ZIRK_SPEAKERMODE_STEREO, 0), ZIRK_OK);
        ASSERT_EQ(system->init(4, ZIRK_INIT_NORMAL, name.data()), ZIRK_OK);
        const Signal signal = stereo(constant(0.5f, 1024), constant(-0.5f, 1024));
        ZIRK::Sound *const sound = makeSound(system, signal, ZIRK_DEFAULT);
        ASSERT_EQ(system->playSound(sound, nullptr, false, nullptr), ZIRK_OK);
        ASSERT_EQ(system->update(), ZIRK_OK);
        ASSERT_EQ(sound->release(), ZIRK_OK);
        ASSERT_EQ(system->release(), ZIRK_OK);

        std::stringstream file;
        file << std::ifstream(name).rdbuf();
        const std::string bytes = file.str();
        const size_t dataOffset = bytes.find("data") + 8;
        std::string expected;
        for (int i = 0; i < 512; ++i)
            expected += c.frameBytes;
        EXPECT_TRUE(bytes.substr(dataOffset, expected.size()) == expected) << "driver " << c.driver;
        uint32_t length;
        memcpy(&length, &bytes[dataOffset - 4], 4);
        EXPECT_EQ(dataOffset + length, bytes.size());
    }
}

// While the disk is full, no frames can be written, and the file gets silence at their positions. All other frames of
// the sound must be at the right positions in the file. In this test, the disk becomes full in the middle of a block.
TEST(WavWriter, ContinuesAtTheRightFrameAfterTheDiskWasFull)
{
    LogCapture log;
    std::string name = testing::TempDir() + "zirk_full_test.wav";
    ZIRK::System *system = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_WAVWRITER_NRT), ZIRK_OK);
    ASSERT_EQ(system->setDriver(4), ZIRK_OK);
    ASSERT_EQ(system->setSoftwareFormat(48000, ZIRK_SPEAKERMODE_STEREO, 0), ZIRK_OK);
    ASSERT_EQ(system->init(4, ZIRK_INIT_NORMAL, name.data()), ZIRK_OK);
    ZIRK::Sound *const sound = makeSound(system, ramp(20 * 512), ZIRK_DEFAULT);
    ASSERT_EQ(system->playSound(sound, nullptr, false, nullptr), ZIRK_OK);
    rlimit oldLimit;
    getrlimit(RLIMIT_FSIZE, &oldLimit);
    const auto previousHandler = std::signal(SIGXFSZ, SIG_IGN);
    for (int block = 0; block < 20; ++block)
    {
        // The limit for the size of files acts like a full disk.
        const bool isFull = block >= 5 && block < 9;
        const rlimit limit = {isFull ? 5 * 512 * 8 + 1001 : oldLimit.rlim_cur, oldLimit.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
        EXPECT_EQ(system->update(), isFull ? ZIRK_ERR_FILE_LOAD : ZIRK_OK) << block;
    }
    std::signal(SIGXFSZ, previousHandler);
    ASSERT_EQ(sound->release(), ZIRK_OK);
    ASSERT_EQ(system->release(), ZIRK_OK);

    const WavFile file = readWav(name);
    EXPECT_TRUE(file.complete);
    const Samples written = file.signal.left(), wholeRamp = ramp(20 * 512).left();
    ASSERT_GE(written.size(), wholeRamp.size()); // the engine mixes some more blocks while it is released
    EXPECT_TRUE(std::equal(wholeRamp.begin(), wholeRamp.begin() + 5 * 512, written.begin()));
    EXPECT_TRUE(std::equal(wholeRamp.begin() + 9 * 512, wholeRamp.end(), written.begin() + 9 * 512));
    EXPECT_EQ(peak(Samples(written.begin() + 6 * 512, written.begin() + 9 * 512)), 0);
}

// Only init has a file name. What the host chooses later writes to the default file.
TEST(WavWriter, AnotherDriverDoesNotOverwriteTheFileOfInit)
{
    const LogCapture log;
    const std::string folder = testing::TempDir() + "zirk.takes/";
    std::filesystem::create_directory(folder);
    const std::filesystem::path previousFolder = std::filesystem::current_path();
    std::filesystem::current_path(folder);
    ZIRK::System *system = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_WAVWRITER_NRT), ZIRK_OK);
    char name[] = "take.wav";
    ASSERT_EQ(system->init(4, ZIRK_INIT_NORMAL, name), ZIRK_OK);
    for (int i = 0; i < 10; ++i)
        EXPECT_EQ(system->update(), ZIRK_OK);
    EXPECT_EQ(system->setDriver(4), ZIRK_OK);
    EXPECT_EQ(system->update(), ZIRK_OK);
    EXPECT_EQ(system->release(), ZIRK_OK);
    std::filesystem::current_path(previousFolder);

    const WavFile take = readWav(folder + "take.wav");
    EXPECT_TRUE(take.complete);
    EXPECT_GE(take.signal.frames(), 10 * 512);
    std::ifstream file(folder + "zirkoutput.wav");
    std::string header(22, 0);
    file.read(header.data(), 22);
    EXPECT_EQ(header[20], 3) << "floats";
    std::filesystem::remove_all(folder);
}

TEST(WavWriter, RefusesAnUnknownDriver)
{
    LogCapture log;
    const OutputDescription *writer = getWavWriterNRTOutputDescription();
    char name[256];
    EXPECT_EQ(writer->getdriverinfo(nullptr, 4, name, sizeof name, nullptr, nullptr, nullptr, nullptr), ZIRK_OK);
    EXPECT_STREQ(name, "32 bit Float PCM wave writer (default filename = zirkoutput.wav)");
    EXPECT_EQ(writer->getdriverinfo(nullptr, 5, name, sizeof name, nullptr, nullptr, nullptr, nullptr),
              ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_TRUE(log.contains("assertion: 'id < ZIRK_COUNTOF(gDriverInfo)' failed\n"));
}

TEST(NoSound, MixesInRealTime)
{
    LogCapture log;
    ZIRK::System *system = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    ASSERT_EQ(system->setSoftwareFormat(48000, ZIRK_SPEAKERMODE_STEREO, 0), ZIRK_OK);
    ASSERT_EQ(system->setDSPBufferSize(480, 4), ZIRK_OK);
    static std::atomic<int> blocks;
    blocks = 0;
    system->setCallback(
        [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *)
        {
            ++blocks;
            return ZIRK_OK;
        },
        ZIRK_SYSTEM_CALLBACK_POSTMIX);
    unsigned int start, end;
    ZIRK_OS_Time_GetMs(&start);
    ASSERT_EQ(system->init(4, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    EXPECT_TRUE(waitUntil([] { return blocks >= 50; }));
    ASSERT_EQ(system->release(), ZIRK_OK);
    ZIRK_OS_Time_GetMs(&end);
    EXPECT_LE(blocks, int(end - start) / 10 + 1) << "the mixer must not run ahead of the clock";
}

// A millisecond is 44.1, 22.05 or 11.025 frames. The clock must add up the fractions.
TEST(NoSound, StaysOnTimeWhenAMillisecondIsNotAWholeNumberOfFrames)
{
    for (const int outputRate : {44100, 22050, 11025})
    {
        ZIRK_OUTPUT_STATE state = {};
        int rate = outputRate, channels = 2;
        ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE_STEREO;
        ZIRK_SOUND_FORMAT format = ZIRK_SOUND_FORMAT_PCM16;
        const OutputDescription &output = *getNoSoundOutputDescription();
        ASSERT_EQ(output.init(&state, 0, 0, &rate, &mode, &channels, &format, rate / 25, nullptr, nullptr, nullptr),
                  ZIRK_OK);
        auto &device = *static_cast<BlockOutput *>(state.plugindata);
        device.startClock(1);
        int blocks = 0;
        for (uint32_t ms = 2; ms <= 100'001; ++ms)
            blocks += device.isBlockDue(ms);
        EXPECT_EQ(blocks, 2500) << "of 40 ms in 100 seconds";
        EXPECT_EQ(output.close(&state), ZIRK_OK);
    }
}

TEST(NoSound, SkipsTheBlocksOfALongStall)
{
    LogCapture log;
    ZIRK_OUTPUT_STATE state = {};
    int rate = 48000, channels = 2;
    ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE_STEREO;
    ZIRK_SOUND_FORMAT format = ZIRK_SOUND_FORMAT_PCM16;
    const OutputDescription &output = *getNoSoundOutputDescription();
    ASSERT_EQ(output.init(&state, 0, 0, &rate, &mode, &channels, &format, 480, nullptr, nullptr, nullptr), ZIRK_OK);
    auto &device = *static_cast<BlockOutput *>(state.plugindata);
    uint32_t nowMs = UINT32_MAX - 2000; // wraps around during the test
    // Asks the output `checkCount` times whether the next block is due, and counts the blocks.
    const auto countDueBlocks = [&](int checkCount, uint32_t msBetweenChecks)
    {
        int blocks = 0;
        for (int i = 0; i < checkCount; ++i)
            blocks += device.isBlockDue(nowMs += msBetweenChecks);
        return blocks;
    };
    device.startClock(nowMs);
    EXPECT_EQ(countDueBlocks(1000, 3), 300) << "a block lasts 10 ms";
    EXPECT_EQ(countDueBlocks(1, 1000), 1) << "at most one block for each check";
    EXPECT_EQ(countDueBlocks(200, 0), 99) << "the missed blocks follow one by one";
    EXPECT_EQ(log.text(), "");
    EXPECT_EQ(countDueBlocks(200, 0) + countDueBlocks(1, 1001) + countDueBlocks(200, 0), 0);
    EXPECT_TRUE(log.contains("NoSound_MixerThread: Stall detected, 1001ms since last mix")) << log.text();
    EXPECT_EQ(countDueBlocks(1000, 3), 300);
    EXPECT_EQ(output.close(&state), ZIRK_OK);
    EXPECT_EQ(state.plugindata, nullptr);
}
