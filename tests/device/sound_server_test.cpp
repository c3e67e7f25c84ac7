// Output and recording through ALSA and a real PulseAudio server. On every operating system, the output to a normal
// device has the type ZIRK_OUTPUTTYPE_WASAPI, and the spatial output the type ZIRK_OUTPUTTYPE_WINSONIC.
#include "device/sound_server.h"
#include "support/log_capture.h"
#include "support/make_sound.h"
#include "support/mixer_ahead.h"
#include "support/offline_engine.h"
#include "zirk.hpp"
#include "zirk_units.h"

#include <algorithm>
#include <fstream>
#include <future>
#include <sys/stat.h>

namespace
{
using Clock = std::chrono::steady_clock;

double secondsSince(Clock::time_point start)
{
    return std::chrono::duration<double>(Clock::now() - start).count();
}

// An engine that plays on the speakers of the sound server, and that owns its sounds.
class Engine
{
public:
    explicit Engine(ZIRK_OUTPUTTYPE type = ZIRK_OUTPUTTYPE_AUTODETECT, ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE_DEFAULT,
                    int blocks = 4, int rawSpeakers = 0)
    {
        EXPECT_EQ(ZIRK_System_Create(&mSystem, ZIRK_VERSION), ZIRK_OK);
        EXPECT_EQ(mSystem->setOutput(type), ZIRK_OK);
        EXPECT_EQ(mSystem->setSoftwareFormat(48000, mode, rawSpeakers), ZIRK_OK);
        EXPECT_EQ(mSystem->setDSPBufferSize(512, blocks), ZIRK_OK);
        EXPECT_EQ(mSystem->init(16, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    }
    ~Engine()
    {
        for (ZIRK::Sound *sound : mSounds)
            EXPECT_EQ(sound->release(), ZIRK_OK);
        EXPECT_EQ(mSystem->release(), ZIRK_OK);
    }
    ZIRK::System *operator->() const { return mSystem; }

    // Makes a looping sound with the samples of `signal`.
    ZIRK::Sound *createLoop(const Signal &signal)
    {
        mSounds.push_back(makeSound(mSystem, signal, ZIRK_LOOP_NORMAL));
        return mSounds.back();
    }
    // Plays `signal` in a loop.
    void play(const Signal &signal)
    {
        ZIRK::Channel *channel = nullptr;
        EXPECT_EQ(mSystem->playSound(createLoop(signal), nullptr, false, &channel), ZIRK_OK);
    }
    // Returns what the speakers play in the next `seconds`. Updates the engine after every 10 ms of sound.
    Signal listen(const SoundServer &server, double seconds)
    {
        Signal heard;
        for (int i = 0; i < seconds * 100; ++i)
        {
            EXPECT_EQ(mSystem->update(), ZIRK_OK);
            EXPECT_TRUE(waitUntil([&] { return isMixerAhead(mSystem); }));
            const Signal next = server.recordSpeakers(480);
            heard.channels = next.channels;
            heard.samples.insert(heard.samples.end(), next.samples.begin(), next.samples.end());
        }
        return heard;
    }
    // Updates the engine until the type of its output is `type`. Returns false if that takes too long.
    bool waitForOutput(ZIRK_OUTPUTTYPE type)
    {
        return waitUntil(
            [&]
            {
                EXPECT_EQ(mSystem->update(), ZIRK_OK);
                return outputType() == type;
            });
    }
    ZIRK_OUTPUTTYPE outputType()
    {
        ZIRK_OUTPUTTYPE type = ZIRK_OUTPUTTYPE_AUTODETECT;
        EXPECT_EQ(mSystem->getOutput(&type), ZIRK_OK);
        return type;
    }

private:
    ZIRK::System *mSystem = nullptr;
    std::vector<ZIRK::Sound *> mSounds;
};

// Returns how often all threads of this process have woken up, except for the main thread, which runs the test.
int countWakeUps()
{
    int count = 0;
    for (const auto &thread : std::filesystem::directory_iterator("/proc/self/task"))
    {
        std::ifstream status(thread.path() / "status");
        const std::string label = "voluntary_ctxt_switches:";
        for (std::string word; thread.path().filename() != std::to_string(getpid()) && status >> word;)
            if (word == label && status >> word)
                count += std::stoi(word);
    }
    return count;
}
} // namespace

TEST(SoundServer, PlaysTenSecondsOfAToneWithoutAGap)
{
    SoundServer server;
    LogCapture log;
    Engine engine;
    engine.play(stereo(sine(1000, 48000, 48000, 0.5f), sine(400, 48000, 48000, 0.25f)));
    const Signal recorded = engine.listen(server, 10.5);
    const int start = firstAudibleFrame(recorded.left(), 0.001f) + 480; // skips the first 10 ms of the tone
    ASSERT_GT(recorded.frames(), start + 480000);
    const Samples left = recorded.left(start, start + 480000);
    const Samples right = recorded.right(start, start + 480000);
    EXPECT_LT(largestSineError(left, 1000, 48000), 1e-4f);
    EXPECT_LT(largestSineError(right, 400, 48000), 1e-4f);
    EXPECT_NEAR(rms(left), 0.5f / std::sqrt(2.0f), 1e-4f);
    EXPECT_NEAR(rms(right), 0.25f / std::sqrt(2.0f), 1e-4f);
    EXPECT_FALSE(log.contains("Starvation")) << log.text();
}

// Each wake-up costs battery power. A block needs two wake-ups: one thread mixes the block, and another thread sends it
// to the server.
TEST(SoundServer, PlaybackWakesTheProcessOnlyTwicePerBlock)
{
    SoundServer server;
    LogCapture log;
    Engine engine;
    engine.play(mono(sine(1000, 48000, 48000)));
    engine.listen(server, 0.5);
    const int wakeUpsBefore = countWakeUps();
    const Signal heard = engine.listen(server, 2);
    EXPECT_LT((countWakeUps() - wakeUpsBefore) / (heard.frames() / 512.0), 2.5);
}

// The sound rises steadily, so that the level of each sample shows its position in the sound.
TEST(SoundServer, ASuspendedMixerStopsWithoutAClickAndContinuesWhereItStopped)
{
    constexpr float kRisePerFrame = 1e-5f;
    SoundServer server;
    LogCapture log;
    Engine engine;
    Samples risingSamples(96000);
    for (size_t i = 0; i < risingSamples.size(); ++i)
        risingSamples[i] = float(i + 1) * kRisePerFrame;
    engine.play(stereo(risingSamples, risingSamples));
    Samples heard = engine.listen(server, 0.5).left();
    std::future<ZIRK_RESULT> suspendResult = std::async(std::launch::async, [&] { return engine->mixerSuspend(); });
    const Samples remaining = server.recordRemainingSound().left();
    EXPECT_EQ(suspendResult.get(), ZIRK_OK);
    heard.insert(heard.end(), remaining.begin(), remaining.end());
    const size_t framesBeforePause = heard.size();
    EXPECT_LT(std::abs(heard.back()), 0.01f);
    EXPECT_EQ(engine->mixerResume(), ZIRK_OK);
    const Samples afterPause = engine.listen(server, 0.5).left();
    heard.insert(heard.end(), afterPause.begin(), afterPause.end());

    for (size_t i = 1; i < heard.size(); ++i)
        ASSERT_LT(std::abs(heard[i] - heard[i - 1]), 0.01f) << i;
    const float levelBeforePause = *std::max_element(heard.begin(), heard.begin() + ptrdiff_t(framesBeforePause));
    const size_t restart = framesBeforePause + size_t(firstAudibleFrame(afterPause, 0.001f));
    const float levelAfterPause = heard[restart + 1000];
    // The tolerance allows for the first frames after the pause, which are inaudible because the sound fades in.
    EXPECT_NEAR(levelAfterPause - levelBeforePause, 1000 * kRisePerFrame, 150 * kRisePerFrame)
        << "from " << levelBeforePause << " to " << levelAfterPause;
}

TEST(SoundServer, PlaysEachChannelOnItsOwnSpeaker)
{
    SoundServer server(6, "front-left,front-right,front-center,lfe,rear-left,rear-right");
    LogCapture log;
    Engine engine(ZIRK_OUTPUTTYPE_AUTODETECT, ZIRK_SPEAKERMODE_5POINT1);
    Signal sixChannels{{}, 6};
    for (int i = 0; i < 4800; ++i)
        sixChannels.samples.insert(sixChannels.samples.end(), {0.1f, 0.2f, 0.3f, 0.4f, 0.5f, 0.6f});
    engine.play(sixChannels);
    const Signal recorded = engine.listen(server, 0.5);
    for (int channel = 0; channel < 6; ++channel)
        EXPECT_NEAR(recorded.channel(channel, recorded.frames() - 1)[0], 0.1f * float(channel + 1), 1e-5f) << channel;
}

// An exhibition has ten speakers, and its program decides what each of them plays.
TEST(SoundServer, PlaysEachRawChannelOnItsOwnOutput)
{
    constexpr int kChannels = 10;
    SoundServer server(kChannels, "front-left,front-right,rear-left,rear-right,front-center,lfe,side-left,side-right,"
                                  "aux0,aux1");
    LogCapture log;
    Engine engine(ZIRK_OUTPUTTYPE_AUTODETECT, ZIRK_SPEAKERMODE_RAW, 4, kChannels);
    Signal signal{Samples(4800 * kChannels), kChannels};
    for (size_t i = 0; i < signal.samples.size(); ++i)
        signal.samples[i] = 0.05f * float(i % kChannels + 1);
    engine.play(signal);
    const Signal recorded = engine.listen(server, 0.5);
    for (int channel = 0; channel < kChannels; ++channel)
        EXPECT_NEAR(recorded.channel(channel).back(), 0.05f * float(channel + 1), 1e-5f) << channel;
}

// A game mixes in 5.1. For other speakers, the engine converts the mix itself, because the server would change the
// levels of the sounds beside and behind the listener.
TEST(SoundServer, ASurroundMixIsConvertedForTheSpeakersThatTheDeviceHas)
{
    const struct
    {
        int speakers;
        const char *channelMap;
        ZIRK_SPEAKERMODE mode;
    } cases[] = {
        {2, "front-left,front-right", ZIRK_SPEAKERMODE_STEREO},
        {3, "front-left,front-right,lfe", ZIRK_SPEAKERMODE_STEREO}, // there is no speaker mode for 2.1
        {8, "front-left,front-right,front-center,lfe,side-left,side-right,rear-left,rear-right",
         ZIRK_SPEAKERMODE_7POINT1},
    };
    Signal sixChannels{{}, 6};
    for (int i = 0; i < 4800; ++i)
        sixChannels.samples.insert(sixChannels.samples.end(), {0.1f, 0.2f, 0.3f, 0.4f, 0.5f, 0.6f});
    for (const auto &c : cases)
    {
        SCOPED_TRACE(c.channelMap);
        OfflineEngine offline({.speakermode = ZIRK_SPEAKERMODE_5POINT1, .deviceMode = c.mode});
        offline.play(offline.sound(sixChannels));
        const Signal expected = offline.renderBlocks(3);

        SoundServer server(c.speakers, c.channelMap);
        LogCapture log;
        Engine engine(ZIRK_OUTPUTTYPE_AUTODETECT, ZIRK_SPEAKERMODE_5POINT1);
        engine.play(sixChannels);
        const Signal recorded = engine.listen(server, 0.5);
        for (int channel = 0; channel < expected.channels; ++channel)
            EXPECT_NEAR(recorded.channel(channel).back(), expected.channel(channel).back(), 1e-5f) << channel;
    }
}

// The server moves the stream when the default output changes. Only if the new device has another number of speakers,
// the engine must open a new stream.
TEST(SoundServer, ASurroundMixFitsTheNewSpeakersWhenTheDefaultOutputChanges)
{
    SoundServer server;
    server.plugInCable();
    LogCapture log;
    static int driverStarts;
    driverStarts = 0;
    const auto countStart = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *)
    {
        ++driverStarts;
        return ZIRK_OK;
    };
    Engine engine(ZIRK_OUTPUTTYPE_AUTODETECT, ZIRK_SPEAKERMODE_5POINT1);
    ASSERT_EQ(engine->setCallback(countStart, ZIRK_SYSTEM_CALLBACK_DRIVERSTARTED), ZIRK_OK);
    const auto waitForStream = [&](const std::string &device, int channels)
    {
        server.setDefaultOutput(device);
        return waitUntil(
            [&]
            {
                EXPECT_EQ(engine->update(), ZIRK_OK);
                return server.isPlaying(device, channels);
            });
    };
    EXPECT_TRUE(waitForStream("cable", 2));
    for (int i = 0; i < 30; ++i, ZIRK_OS_Time_Sleep(10)) // an unnecessary restart would happen within this time
        EXPECT_EQ(engine->update(), ZIRK_OK);
    EXPECT_EQ(driverStarts, 0);
    server.plugInSurroundSpeakers();
    EXPECT_TRUE(waitForStream("surround", 6));
    EXPECT_TRUE(waitForStream("speakers", 2));
}

// Without a sound server, the engine must adapt its output to the sound card. Each case simulates a card with a limit.
TEST(SoundServer, PlaysAToneOnSoundCardsWithLimits)
{
    const struct
    {
        const char *limit;
        int rate;         // the only sample rate of the card
        int blocks;       // size of the mixer's buffer
        const char *card; // in the syntax of ALSA's configuration
    } cases[] = {
        {"44100 Hz", 44100, 4, "type plug slave { pcm { type pulse } format FLOAT_LE rate 44100 channels 2 }"},
        {"two blocks", 48000, 2, "type plug slave { pcm { type pulse } format FLOAT_LE rate 48000 channels 2 }"},
        {"16-bit samples", 48000, 4,
         "type linear slave { pcm { type mmap_emul slave.pcm { type pulse } } format S16_LE }"},
    };
    for (const auto &c : cases)
    {
        SCOPED_TRACE(c.limit);
        SoundServer server;
        const std::string configuration = testing::TempDir() + "asound.conf";
        // The second line is copied from ALSA's own configuration. It defines the converter for devices.
        std::ofstream(configuration)
            << "pcm.default { " << c.card << " }\n"
            << "pcm.plug { @args [ SLAVE ] @args.SLAVE { type string } type plug slave.pcm $SLAVE }\n";
        setenv("ALSA_CONFIG_PATH", configuration.c_str(), 1);
        LogCapture log;
        Engine engine(ZIRK_OUTPUTTYPE_AUTODETECT, ZIRK_SPEAKERMODE_DEFAULT, c.blocks);
        unsetenv("ALSA_CONFIG_PATH");
        EXPECT_EQ(log.contains("Output requires a sample rate of 44100Hz"), c.rate == 44100) << log.text();
        engine.play(stereo(sine(1000, 48000, 48000, 0.5f), silence(48000)));
        engine.listen(server, 0.5);
        const Signal recorded = engine.listen(server, 1);
        const Samples left = recorded.left();
        EXPECT_NEAR(periods(left), 1000, 1);
        EXPECT_NEAR(rms(left), 0.5f / std::sqrt(2.0f), 0.005f);
        EXPECT_EQ(peak(recorded.right()), 0);
    }
}

TEST(SoundServer, ASpatialObjectOnTheRightPlaysOnlyOnTheRightSpeaker)
{
    SoundServer server;
    LogCapture log;
    Engine engine(ZIRK_OUTPUTTYPE_WINSONIC);
    ASSERT_EQ(engine.outputType(), ZIRK_OUTPUTTYPE_WINSONIC);
    ZIRK::DSP *unit = nullptr;
    ZIRK::Channel *channel = nullptr;
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_OBJECTPAN, &unit), ZIRK_OK);
    ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI attributes = {};
    attributes.numlisteners = 1;
    attributes.relative[0].position = {1, 0, 0};
    ASSERT_EQ(unit->setParameterData(ZIRK_DSP_OBJECTPAN_3D_POSITION, &attributes, sizeof attributes), ZIRK_OK);
    ASSERT_EQ(engine->playSound(engine.createLoop(mono(sine(1000, 48000, 48000, 0.5f))), nullptr, true, &channel),
              ZIRK_OK);
    ASSERT_EQ(channel->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, unit), ZIRK_OK);
    ASSERT_EQ(channel->setPaused(false), ZIRK_OK);
    engine.listen(server, 0.5);
    const Signal recorded = engine.listen(server, 1);
    const Samples right = recorded.right();
    EXPECT_LT(largestSineError(right, 1000, 48000), 1e-4f);
    EXPECT_NEAR(rms(right), 0.5f / std::sqrt(2.0f), 1e-3f);
    EXPECT_LT(peak(recorded.left()), 1e-4f);
    EXPECT_EQ(channel->removeDSP(unit), ZIRK_OK);
    EXPECT_EQ(unit->release(), ZIRK_OK);
}

TEST(SoundServer, TheLoopbackRecordsWhatTheEnginePlays)
{
    SoundServer server;
    LogCapture log;
    Engine engine;
    int drivers = 0, connected = 0;
    ASSERT_EQ(engine->getRecordNumDrivers(&drivers, &connected), ZIRK_OK);
    ASSERT_EQ(connected, 2) << "the default input, and a loopback of the output";
    char name[64];
    ASSERT_EQ(engine->getRecordDriverInfo(1, name, sizeof name, nullptr, nullptr, nullptr, nullptr, nullptr), ZIRK_OK);
    EXPECT_STREQ(name, "Default device [loopback]");

    engine.play(mono(sine(1000, 48000, 48000)));
    engine.listen(server, 0.5);
    ZIRK::Sound *target = engine.createLoop(mono(silence(96000)));
    ASSERT_EQ(engine->recordStart(1, target, false), ZIRK_OK);
    engine.listen(server, 2);
    for (bool recording = true; recording;) // until the sound is full
    {
        engine.listen(server, 0.1);
        ASSERT_EQ(engine->isRecording(1, &recording), ZIRK_OK);
    }

    const Samples recorded = mono(firstSamples(target, 96000)).left(4800);
    EXPECT_LT(largestSineError(recorded, 1000, 48000), 1e-4f);
    EXPECT_NEAR(rms(recorded), 0.5f, 1e-3f) << "a sine of level 1 in the middle of two speakers";
}

// If there is no microphone, the server offers its own output as the default input. The engine must not record this
// output. The microphone and the cable of this test deliver silence, so the recorded sound must stay silent.
TEST(SoundServer, RecordingNeedsAnInputThatIsPluggedIn)
{
    SoundServer server;
    LogCapture log;
    Engine engine;
    engine.play(mono(constant(0.5f, 4800)));
    engine.listen(server, 0.5);
    ZIRK::Sound *target = engine.createLoop(mono(silence(480000)));
    static int recordListChanges;
    const auto countChange = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *)
    {
        ++recordListChanges;
        return ZIRK_OK;
    };
    ASSERT_EQ(engine->setCallback(countChange, ZIRK_SYSTEM_CALLBACK_RECORDLISTCHANGED), ZIRK_OK);
    for (const bool isCable : {false, true})
    {
        SCOPED_TRACE(isCable);
        EXPECT_EQ(engine->recordStart(0, target, false), ZIRK_ERR_NO_DEVICE);
        engine.listen(server, 0.1);
        recordListChanges = 0;
        isCable ? server.plugInCable() : server.plugInMicrophone();
        EXPECT_TRUE(waitUntil(
            [&]
            {
                engine.listen(server, 0.1);
                return recordListChanges > 0;
            }))
            << "the host is told that the list of microphones has changed";
        ASSERT_EQ(engine->recordStart(0, target, false), ZIRK_OK);
        engine.listen(server, 0.1);
        bool recording = false;
        EXPECT_EQ(engine->isRecording(0, &recording), ZIRK_OK);
        EXPECT_TRUE(recording);
        isCable ? server.unplugCable() : server.unplugMicrophone();
        EXPECT_TRUE(waitUntil(
            [&]
            {
                engine.listen(server, 0.1);
                return engine->isRecording(0, &recording) == ZIRK_ERR_RECORD_LOST;
            }));
        EXPECT_FALSE(recording);
    }

    EXPECT_EQ(firstSamples(target, 480000), silence(480000));
}

TEST(SoundServer, TheDefaultDevicesAreUsedIfTheDevicesThatTheUserChoseDoNotExist)
{
    SoundServer server;
    server.plugInMicrophone();
    LogCapture log;
    // With these variables, a user chooses the output and the input.
    setenv("PULSE_SINK", "gone", 1);
    setenv("PULSE_SOURCE", "gone", 1);
    {
        Engine engine;
        engine.play(mono(constant(0.5f, 4800)));
        EXPECT_EQ(engine->recordStart(0, engine.createLoop(mono(silence(4800))), false), ZIRK_OK);
        const Signal recorded = engine.listen(server, 0.5);
        // A mono sound has 0.7071 times its level on each of two speakers.
        EXPECT_NEAR(recorded.left(recorded.frames() - 1)[0], 0.5f * std::sqrt(0.5f), 1e-5f);
    }
    unsetenv("PULSE_SINK");
    unsetenv("PULSE_SOURCE");
    server.unplugSpeakers();
    EXPECT_EQ(Engine().outputType(), ZIRK_OUTPUTTYPE_NOSOUND) << "there are no speakers";
}

// Restarts the server while the engine plays a constant signal of 0.5, and checks that the signal is heard again.
static void expectSoundAfterRestart(Engine &engine, SoundServer &server)
{
    server.stop();
    EXPECT_TRUE(engine.waitForOutput(ZIRK_OUTPUTTYPE_NOSOUND));
    server.start();
    EXPECT_TRUE(engine.waitForOutput(ZIRK_OUTPUTTYPE_WASAPI));
    const Signal recorded = engine.listen(server, 0.5);
    EXPECT_NEAR(recorded.left(recorded.frames() - 1)[0], 0.5f * std::sqrt(0.5f), 1e-5f);
}

TEST(SoundServer, TheEngineRecoversWhenTheServerHangsOrRestarts)
{
    SoundServer server;
    LogCapture log;
    Engine engine;
    engine.play(mono(constant(0.5f, 4800)));
    engine.listen(server, 0.5);

    server.freeze();
    auto start = Clock::now();
    for (int i = 0; i < 100; ++i)
        EXPECT_EQ(engine->update(), ZIRK_OK);
    EXPECT_LT(secondsSince(start), 20) << "updates must not wait for the server";
    start = Clock::now();
    EXPECT_EQ(engine->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    EXPECT_LT(secondsSince(start), 20) << "stopping the device must not wait for the server";
    server.thaw();

    EXPECT_EQ(engine->setOutput(ZIRK_OUTPUTTYPE_AUTODETECT), ZIRK_OK);
    EXPECT_EQ(engine.outputType(), ZIRK_OUTPUTTYPE_WASAPI);
    expectSoundAfterRestart(engine, server);
}

// While the server restarts, ALSA's plugin for it may accept sound that nobody ever hears. In this test, the plugin is
// ALSA's null device. The engine must not stay with the plugin when the server is back.
TEST(SoundServer, TheEngineReturnsToARestartedServerEvenIfAlsaPluginsStillWork)
{
    SoundServer server;
    const std::string configuration = testing::TempDir() + "asound.conf";
    std::ofstream(configuration) << "pcm_type.pulse { open _snd_pcm_null_open }\n"
                                    "pcm.default { type pulse }\n";
    setenv("ALSA_CONFIG_PATH", configuration.c_str(), 1);
    {
        LogCapture log;
        Engine engine;
        engine.play(mono(constant(0.5f, 4800)));
        engine.listen(server, 0.5);
        expectSoundAfterRestart(engine, server);
    }
    unsetenv("ALSA_CONFIG_PATH");
}

TEST(SoundServer, UpdatesDoNotWaitForAHangingServerWhenTheEngineLooksForDevices)
{
    SoundServer server;
    LogCapture log;
    Engine engine;
    engine.play(mono(constant(0.5f, 4800)));
    engine.listen(server, 0.5);
    server.freeze();
    server.triggerDeviceSearch();
    double longestUpdate = 0;
    for (const auto start = Clock::now(); secondsSince(start) < 4; ZIRK_OS_Time_Sleep(10))
    {
        const auto updateStart = Clock::now();
        EXPECT_EQ(engine->update(), ZIRK_OK);
        longestUpdate = std::max(longestUpdate, secondsSince(updateStart));
    }
    EXPECT_LT(longestUpdate, 0.5) << "an update must not wait for the server";
    EXPECT_EQ(engine.outputType(), ZIRK_OUTPUTTYPE_WASAPI);
    server.thaw();
    const Signal recorded = engine.listen(server, 0.5);
    EXPECT_NEAR(recorded.left(recorded.frames() - 1)[0], 0.5f * std::sqrt(0.5f), 1e-5f);
}

TEST(SoundServer, StartsToPlayWhenASlowServerResponds)
{
    SoundServer server;
    LogCapture log;
    server.freeze();
    Engine engine;
    EXPECT_EQ(engine.outputType(), ZIRK_OUTPUTTYPE_NOSOUND);
    server.thaw();
    EXPECT_TRUE(engine.waitForOutput(ZIRK_OUTPUTTYPE_WASAPI));
    engine.play(mono(constant(0.5f, 4800)));
    const Signal recorded = engine.listen(server, 0.5);
    EXPECT_NEAR(recorded.left(recorded.frames() - 1)[0], 0.5f * std::sqrt(0.5f), 1e-5f);
}

// Reading ALSA's configuration file can take forever, for example if the file is on a network drive that doesn't
// respond. In this test, the file is a pipe into which nobody writes.
TEST(SoundServer, AConfigurationThatCannotBeReadDoesNotBlockTheHost)
{
    const std::string configuration = testing::TempDir() + "asound.pipe";
    std::filesystem::remove(configuration);
    ASSERT_EQ(mkfifo(configuration.c_str(), 0600), 0);
    setenv("ALSA_CONFIG_PATH", configuration.c_str(), 1);
    LogCapture log;
    ZIRK::System *system = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
    std::future<int> drivers = std::async(std::launch::async,
                                          [&]
                                          {
                                              int count = -1;
                                              EXPECT_EQ(system->getNumDrivers(&count), ZIRK_OK);
                                              return count;
                                          });
    EXPECT_EQ(drivers.wait_for(std::chrono::seconds(20)), std::future_status::ready);
    std::ofstream(configuration) << "\n"; // lets the thread that still reads the pipe continue
    EXPECT_EQ(drivers.get(), 0);
    unsetenv("ALSA_CONFIG_PATH");
    EXPECT_EQ(system->release(), ZIRK_OK);
}

// On a machine without a sound card, the default device may be a "null" device. It accepts any number of samples
// without waiting, so the engine has to measure the time itself.
TEST(SystemSound, MixesInRealTimeForADeviceThatNeverWaits)
{
    const std::filesystem::path home =
        std::filesystem::temp_directory_path() / ("zirk_null_" + std::to_string(getpid()));
    std::filesystem::create_directories(home);
    std::ofstream(home / ".asoundrc") << "pcm.!default { type null }\n";
    setenv("HOME", home.c_str(), 1);
    LogCapture log;
    {
        Engine engine;
        const Clock::time_point start = Clock::now();
        while (secondsSince(start) < 2)
        {
            EXPECT_EQ(engine->update(), ZIRK_OK);
            ZIRK_OS_Time_Sleep(10);
        }
        ZIRK::ChannelGroup *master = nullptr;
        uint64_t clock = 0;
        ASSERT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
        ASSERT_EQ(master->getDSPClock(&clock, nullptr), ZIRK_OK);
        EXPECT_EQ(engine.outputType(), ZIRK_OUTPUTTYPE_WASAPI);
        EXPECT_GT(double(clock) / 48000, 1);
        EXPECT_LT(double(clock) / 48000, secondsSince(start) * 1.1 + 1.2) << "the mixer may be a second ahead";
        EXPECT_FALSE(log.contains("Starvation")) << log.text();
    }
    std::filesystem::remove_all(home);
}
