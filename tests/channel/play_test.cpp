// Playing on channels: what is heard, when a sound ends, and which handles stay valid.
#include "support/log_capture.h"
#include "support/make_sound.h"
#include "support/offline_engine.h"
#include "zirk_units.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace
{
constexpr int kBlock = 512;

// Returns a stereo signal in which no two frames are equal (up to 777000 frames): the left side rises from 0 to 1 every
// 1000 frames, and the right side falls from 0 to -1 every 777 frames.
Signal sawtooths(int frames)
{
    Samples left, right;
    for (int i = 0; i < frames; ++i)
    {
        left.push_back(float(i % 1000) / 1000);
        right.push_back(-float(i % 777) / 777);
    }
    return stereo(left, right);
}

TEST(Play, ASampleIsHeardFromItsFirstToItsLastFrame)
{
    OfflineEngine engine;
    const Signal sound = sawtooths(1300);
    ZIRK::Channel *channel = engine.play(engine.sound(sound));
    const Signal out = engine.renderBlocks(5);
    EXPECT_EQ(out.left(0, 1300), sound.left());
    EXPECT_EQ(out.right(0, 1300), sound.right());
    EXPECT_EQ(out.left(1300), silence(5 * kBlock - 1300));
    bool isPlaying = true;
    EXPECT_EQ(channel->isPlaying(&isPlaying), ZIRK_ERR_BAD_HANDLE);
    EXPECT_FALSE(isPlaying);
}

TEST(Play, APauseKeepsThePositionInTheSound)
{
    OfflineEngine engine;
    const Signal sound = sawtooths(4 * kBlock);
    ZIRK::Channel *channel = engine.playPaused(engine.sound(sound));
    EXPECT_EQ(engine.renderBlocks(2).left(), silence(2 * kBlock));
    channel->setPaused(false);
    EXPECT_EQ(engine.renderBlocks(1).left(), sound.left(0, kBlock));
    channel->setPaused(true);
    EXPECT_EQ(engine.renderBlocks(3).left(), silence(3 * kBlock));
    channel->setPaused(false);
    EXPECT_EQ(engine.renderBlocks(1).left(), sound.left(kBlock, 2 * kBlock));
}

TEST(Play, AVolumeSetBeforeTheStartAppliesFromTheFirstFrameAndALaterVolumeIsRamped)
{
    OfflineEngine engine;
    const Samples fullScale = constant(1.0f, 8 * kBlock);
    ZIRK::Channel *channel = engine.playPaused(engine.sound(stereo(fullScale, fullScale)));
    channel->setVolume(0.5f);
    channel->setPaused(false);
    EXPECT_EQ(engine.renderBlocks(1).left(), constant(0.5f, kBlock));

    channel->setVolume(1.0f);
    const Samples rising = engine.renderBlocks(1).left();
    for (int i = 0; i < 64; ++i)
        EXPECT_NEAR(rising[i], 0.5f + 0.5f * i / 64, 1e-5f) << i;
    EXPECT_EQ(difference(Samples(rising.begin() + 64, rising.end()), constant(1.0f, kBlock - 64)), 0);

    channel->setMute(true);
    engine.renderBlocks(1);
    EXPECT_EQ(engine.renderBlocks(1).left(), silence(kBlock));
    float volume = 0;
    EXPECT_EQ(channel->getVolume(&volume), ZIRK_OK);
    EXPECT_EQ(volume, 1.0f);
}

TEST(Play, FrequencyAndPitchMultiplyAndANegativeFrequencyPlaysBackwards)
{
    OfflineEngine engine;
    const Signal sound = sawtooths(8 * kBlock);
    ZIRK::Channel *channel = engine.playPaused(engine.sound(sound));
    channel->setFrequency(96000);
    channel->setPitch(2);
    channel->setPaused(false);
    const Samples out = engine.renderBlocks(1).left();
    for (int i = 0; i < kBlock; ++i)
        // `samples` is interleaved stereo. For each output frame, the position in the sound moves by four frames.
        ASSERT_EQ(out[i], sound.samples[2 * 4 * i]) << i;

    channel->setPitch(1);
    channel->setFrequency(-48000);
    channel->setPosition(1000, ZIRK_TIMEUNIT_PCM);
    const Samples backwards = engine.renderBlocks(1).left();
    for (int i = 0; i < kBlock; ++i)
        ASSERT_EQ(backwards[i], sound.samples[2 * (1000 - i)]) << i;
}

// A channel uses the same fader and the same source unit for its next sound. So the settings that the host has changed
// on these units must be reset before the next sound starts.
TEST(Play, UnitSettingsOfAChannelAreResetForTheNextSound)
{
    OfflineEngine engine;
    ZIRK::Sound *sound = engine.sound(stereo(constant(0.5f, 50 * kBlock), constant(-0.25f, 50 * kBlock)));
    using ChangeSetting = ZIRK_RESULT (*)(ZIRK::DSP *);
    const ChangeSetting settingChanges[] = {[](ZIRK::DSP *unit) { return unit->setBypass(true); },
                                            [](ZIRK::DSP *unit) { return unit->setWetDryMix(1, 0.1f, 0); },
                                            [](ZIRK::DSP *unit) { return unit->setMeteringEnabled(true, true); }};
    const auto getFaderOrSource = [](ZIRK::Channel *channel, bool isSource)
    {
        ZIRK::DSP *fader = nullptr, *source = nullptr;
        EXPECT_EQ(channel->getDSP(ZIRK_CHANNELCONTROL_DSP_FADER, &fader), ZIRK_OK);
        EXPECT_EQ(fader->getInput(0, &source, nullptr), ZIRK_OK);
        return isSource ? source : fader;
    };
    for (const ChangeSetting changeSetting : settingChanges)
        for (const bool isSource : {false, true})
        {
            ZIRK::Channel *channel = engine.play(sound);
            EXPECT_EQ(changeSetting(getFaderOrSource(channel, isSource)), ZIRK_OK);
            engine.renderBlocks(2);
            channel->stop();
            engine.renderBlocks(2);

            ZIRK::Channel *nextChannel = engine.playPaused(sound);
            nextChannel->setVolume(0.5f);
            nextChannel->setPaused(false);
            const Signal heard = engine.renderBlocks(1);
            EXPECT_EQ(heard.left(), constant(0.25f, kBlock));
            EXPECT_EQ(heard.right(), constant(-0.125f, kBlock));
            bool metersInput = true, metersOutput = true;
            EXPECT_EQ(getFaderOrSource(nextChannel, isSource)->getMeteringEnabled(&metersInput, &metersOutput),
                      ZIRK_OK);
            EXPECT_FALSE(metersInput || metersOutput);
            nextChannel->stop();
        }
}

TEST(Play, AHandleOfAStoppedOrReusedChannelIsRefused)
{
    OfflineEngine engine({.maxChannels = 1});
    ZIRK::Sound *sound = engine.sound(sawtooths(9 * kBlock));
    ZIRK::Channel *firstHandle = engine.play(sound);
    float volume = 0;
    EXPECT_EQ(firstHandle->stop(), ZIRK_OK);
    EXPECT_EQ(firstHandle->getVolume(&volume), ZIRK_ERR_BAD_HANDLE);
    ZIRK::Channel *secondHandle = engine.play(sound);
    EXPECT_EQ(firstHandle->getVolume(&volume), ZIRK_ERR_CHANNEL_REUSED);
    EXPECT_EQ(secondHandle->getVolume(&volume), ZIRK_OK);
    ZIRK::Channel *thirdHandle = engine.play(sound); // steals the only channel
    EXPECT_EQ(secondHandle->getVolume(&volume), ZIRK_ERR_CHANNEL_REUSED);
    EXPECT_EQ(thirdHandle->getVolume(&volume), ZIRK_OK);
    ZIRK::Channel *currentHandle = nullptr;
    EXPECT_EQ(engine->getChannel(0, &currentHandle), ZIRK_OK);
    EXPECT_EQ(currentHandle->getVolume(&volume), ZIRK_OK);
}

TEST(Play, TheLeastImportantChannelIsStolenEvenIfItHasJustStarted)
{
    OfflineEngine engine({.maxChannels = 4});
    ZIRK::Sound *sound = engine.sound(sawtooths(9 * kBlock));
    // Plays the sound with a priority from 0 (most important) to 256 (least important).
    const auto play = [&](int priority, bool paused = false)
    {
        EXPECT_EQ(sound->setDefaults(48000, priority), ZIRK_OK);
        return engine.play(sound, paused);
    };
    for (int i = 0; i < 4; ++i)
        play(128);
    engine.renderBlocks(1);
    ZIRK::Channel *dialogueChannels[] = {play(0), play(0, true)};
    for (int i = 0; i < 3; ++i)
        play(200);
    for (ZIRK::Channel *channel : dialogueChannels)
    {
        bool isPlaying = false;
        channel->isPlaying(&isPlaying);
        EXPECT_TRUE(isPlaying);
    }
}

TEST(Play, TheDSPClockStartsAt0ForEachSound)
{
    OfflineEngine engine{{.maxChannels = 1}};
    ZIRK::Sound *sound = engine.sound(sawtooths(10 * kBlock));
    for (int i = 0; i < 2; ++i)
    {
        uint64_t clockAtStart = 1, clockAfterTwoBlocks = 0;
        ZIRK::Channel *channel = engine.play(sound);
        EXPECT_EQ(channel->getDSPClock(&clockAtStart, nullptr), ZIRK_OK);
        engine.renderBlocks(2);
        EXPECT_EQ(channel->getDSPClock(&clockAfterTwoBlocks, nullptr), ZIRK_OK);
        EXPECT_EQ(clockAtStart, 0);
        EXPECT_EQ(clockAfterTwoBlocks, 2 * kBlock);
        EXPECT_EQ(channel->stop(), ZIRK_OK);
        engine.renderBlocks(1);
    }
}

TEST(Play, ASoundIsReadyAgainSoonAfterItsLastChannelStopped)
{
    OfflineEngine engine;
    ZIRK::Sound *sound = engine.sound(sawtooths(8 * kBlock));
    const auto getState = [&]
    {
        ZIRK_OPENSTATE state;
        EXPECT_EQ(sound->getOpenState(&state, nullptr, nullptr, nullptr), ZIRK_OK);
        return state;
    };
    ZIRK::Channel *channel = engine.play(sound);
    engine.renderBlocks(2);
    EXPECT_EQ(getState(), ZIRK_OPENSTATE_PLAYING);
    channel->stop();
    EXPECT_EQ(getState(), ZIRK_OPENSTATE_PLAYING); // the mixer may still read the sound
    engine.renderBlocks(2);
    EXPECT_EQ(getState(), ZIRK_OPENSTATE_READY);
}

TEST(Play, AFailedStartFreesItsChannel)
{
    OfflineEngine engine({.maxChannels = 1});
    ZIRK::DSP *masterHead = nullptr;
    ZIRK::ChannelGroup *master = nullptr;
    engine->getMasterChannelGroup(&master);
    master->getDSP(0, &masterHead);
    ZIRK::Channel *channel = nullptr;
    for (int i = 0; i < 3; ++i)
        // All channels feed the head of the master group. If this unit played on a channel, it would feed itself.
        EXPECT_EQ(engine->playDSP(masterHead, nullptr, false, &channel), ZIRK_ERR_DSP_CONNECT);
    EXPECT_EQ(channel, nullptr);
    int playingCount = -1;
    engine->getChannelsPlaying(&playingCount);
    EXPECT_EQ(playingCount, 0);
    EXPECT_NE(engine.play(engine.sound(sawtooths(kBlock))), nullptr);
}

// Before a unit plays, the engine asks its process callback what the unit will do.
TEST(Play, AUnitWhoseProcessCallbackFailsDoesNotStart)
{
    LogCapture log;
    OfflineEngine engine;
    static ZIRK_RESULT answer;
    ZIRK_DSP_DESCRIPTION description = {.numoutputbuffers = 1};
    description.process = [](ZIRK_DSP_STATE *, unsigned int, const ZIRK_DSP_BUFFER_ARRAY *, ZIRK_DSP_BUFFER_ARRAY *,
                             bool, ZIRK_DSP_PROCESS_OPERATION) { return answer; };
    ZIRK::DSP *unit = nullptr;
    ASSERT_EQ(engine->createDSP(&description, &unit), ZIRK_OK);
    for (const auto &[answerToQuery, expected] : {std::pair{ZIRK_ERR_DSP_SILENCE, ZIRK_OK},
                                                  {ZIRK_ERR_DSP_DONTPROCESS, ZIRK_OK},
                                                  {ZIRK_ERR_NO_MEMORY, ZIRK_ERR_NO_MEMORY}})
    {
        answer = answerToQuery;
        EXPECT_EQ(engine->playDSP(unit, nullptr, true, nullptr), expected);
    }
    EXPECT_EQ(unit->release(), ZIRK_OK);
}

TEST(Play, AUnitStaysInItsChainWhenItIsAlsoPlayedAndStopped)
{
    OfflineEngine engine;
    ZIRK::ChannelGroup *group = nullptr;
    ZIRK::DSP *unit = nullptr;
    ZIRK::Channel *channel = nullptr;
    ASSERT_EQ(engine->createChannelGroup("hall", &group), ZIRK_OK);
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_TREMOLO, &unit), ZIRK_OK);
    unit->setBypass(true);
    EXPECT_EQ(group->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, unit), ZIRK_OK);
    const Samples fullScale = constant(1.0f, 20 * kBlock);
    engine->playSound(engine.sound(stereo(fullScale, fullScale)), group, false, nullptr);
    for (const bool paused : {false, true})
    {
        EXPECT_EQ(engine->playDSP(unit, group, paused, &channel), ZIRK_OK);
        engine.renderBlocks(1);
        EXPECT_EQ(channel->stop(), ZIRK_OK);
        EXPECT_EQ(engine.renderBlocks(2).left(kBlock), constant(1.0f, kBlock));
    }
    EXPECT_EQ(group->removeDSP(unit), ZIRK_OK);
    EXPECT_EQ(unit->release(), ZIRK_OK);
    EXPECT_EQ(group->release(), ZIRK_OK);
}

// Creates a generator unit that outputs 1, 2, 3, ... times 2^-18 on the left, and half of that on the right.
static ZIRK::DSP *createCountingGenerator(OfflineEngine &engine)
{
    ZIRK_DSP_DESCRIPTION description = {};
    description.sdkversion = ZIRK_DSP_SDK_VERSION;
    description.numoutputbuffers = 1;
    description.create = [](ZIRK_DSP_STATE *state)
    {
        state->plugindata = new int(0);
        return ZIRK_OK;
    };
    description.release = [](ZIRK_DSP_STATE *state)
    {
        delete static_cast<int *>(state->plugindata);
        return ZIRK_OK;
    };
    description.read = [](ZIRK_DSP_STATE *state, float *, float *out, unsigned int length, int, int *channels)
    {
        *channels = 2;
        for (unsigned int i = 0; i < length; ++i)
        {
            out[2 * i] = float(++*static_cast<int *>(state->plugindata)) / 262144;
            out[2 * i + 1] = out[2 * i] / 2;
        }
        return ZIRK_OK;
    };
    ZIRK::DSP *unit = nullptr;
    EXPECT_EQ(engine->createDSP(&description, &unit), ZIRK_OK);
    EXPECT_EQ(unit->setActive(true), ZIRK_OK);
    return unit;
}

// One generator feeds several units. Some of these units are played on channels, and another one may feed the master
// group directly. The generator must still run only once in each block.
TEST(Play, AGeneratorThatFeedsSeveralPlayedUnitsRunsOncePerBlock)
{
    for (const unsigned int blockLength : {512u, 4u})
        for (const int blocksBeforeStart : {0, 3})
            for (const int playedMixers : {1, 2})
                for (const bool feedsMasterGroup : {false, true})
                {
                    OfflineEngine engine({.blockLength = blockLength});
                    engine.renderBlocks(blocksBeforeStart);
                    ZIRK::DSP *generator = createCountingGenerator(engine), *mixers[3] = {}, *masterTail = nullptr;
                    ZIRK::ChannelGroup *master = nullptr;
                    engine->getMasterChannelGroup(&master);
                    master->getDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, &masterTail);
                    for (ZIRK::DSP *&mixer : mixers)
                    {
                        EXPECT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_MIXER, &mixer), ZIRK_OK);
                        EXPECT_EQ(mixer->addInput(generator), ZIRK_OK);
                    }
                    // The last mixer is not played on a channel. If `feedsMasterGroup` is true, this mixer feeds the
                    // master group directly.
                    EXPECT_EQ(mixers[2]->setActive(feedsMasterGroup), ZIRK_OK);
                    EXPECT_EQ(masterTail->addInput(mixers[2]), ZIRK_OK);
                    ZIRK::Channel *channels[2] = {};
                    for (int i = 0; i < playedMixers; ++i)
                        EXPECT_EQ(engine->playDSP(mixers[i], nullptr, false, &channels[i]), ZIRK_OK);
                    const Signal out = engine.renderBlocks(10);
                    const float copiesInOutput = float(playedMixers + feedsMasterGroup);
                    for (int i = 0; i < out.frames(); ++i)
                    {
                        ASSERT_EQ(out.left()[i], copiesInOutput * float(i + 1) / 262144)
                            << blockLength << blocksBeforeStart << playedMixers << feedsMasterGroup;
                        ASSERT_EQ(out.right()[i], out.left()[i] / 2);
                    }
                    for (int i = 0; i < playedMixers; ++i)
                        EXPECT_EQ(channels[i]->stop(), ZIRK_OK);
                    for (ZIRK::DSP *unit : {mixers[0], mixers[1], mixers[2], generator})
                        EXPECT_EQ(unit->release(), ZIRK_OK);
                }
}

TEST(Play, APlayedUnitHasALevelMeter)
{
    OfflineEngine engine;
    engine.renderBlocks(5);
    ZIRK::DSP *unit = createCountingGenerator(engine);
    ZIRK::Channel *channel = nullptr;
    EXPECT_EQ(unit->setMeteringEnabled(false, true), ZIRK_OK);
    EXPECT_EQ(engine->playDSP(unit, nullptr, false, &channel), ZIRK_OK);
    engine.renderBlocks(2);
    ZIRK_DSP_METERING_INFO info = {};
    EXPECT_EQ(unit->getMeteringInfo(nullptr, &info), ZIRK_OK);
    EXPECT_GE(info.numsamples, kBlock);
    EXPECT_GE(info.peaklevel[0], float(kBlock) / 262144);
    EXPECT_EQ(channel->stop(), ZIRK_OK);
    EXPECT_EQ(unit->release(), ZIRK_OK);
}

TEST(Play, APlayedUnitMayHaveItsOwnGroupAsInput)
{
    OfflineEngine engine;
    ZIRK::ChannelGroup *group = nullptr;
    ZIRK::DSP *unit = nullptr, *head = nullptr;
    ASSERT_EQ(engine->createChannelGroup("room", &group), ZIRK_OK);
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_MIXER, &unit), ZIRK_OK);
    EXPECT_EQ(group->getDSP(0, &head), ZIRK_OK);
    EXPECT_EQ(unit->addInput(head, nullptr), ZIRK_OK);
    EXPECT_EQ(engine->playDSP(unit, group, false, nullptr), ZIRK_OK);
    engine->playSound(engine.sound(mono(constant(0.5f, 20 * kBlock))), group, false, nullptr);
    // The unit feeds the group whose output it receives. In 20 blocks, this feedback must stay below 20 times the level
    // of the sound.
    EXPECT_LT(peak(engine.renderBlocks(20).samples), 10.0f);
    EXPECT_EQ(unit->release(), ZIRK_OK);
    EXPECT_EQ(group->release(), ZIRK_OK);
}

// While a unit plays on a channel, it runs in a graph of its own. The block numbers of that graph depend on how many
// units were played before. In the chain of a group, the unit must always sound the same, whatever these numbers are.
TEST(Play, AUnitInAGroupsChainSoundsTheSameHoweverOftenItWasPlayed)
{
    constexpr float kLevel = 0.125f;
    for (int earlierPlays = 0; earlierPlays < 6; ++earlierPlays)
    {
        OfflineEngine engine;
        ZIRK::ChannelGroup *group = nullptr;
        ZIRK::DSP *unit = nullptr;
        ZIRK::Channel *channel = nullptr;
        ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
        ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_MIXER, &unit), ZIRK_OK);
        for (int i = 0; i < earlierPlays; ++i)
        {
            EXPECT_EQ(engine->playDSP(unit, nullptr, false, &channel), ZIRK_OK);
            EXPECT_EQ(channel->stop(), ZIRK_OK);
        }
        engine->playSound(engine.sound(mono(constant(kLevel, 20 * kBlock))), group, false, nullptr);
        EXPECT_EQ(engine->playDSP(unit, group, false, &channel), ZIRK_OK);
        EXPECT_EQ(group->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, unit), ZIRK_OK);
        EXPECT_NEAR(engine.renderBlocks(4).left().back(), kLevel * std::sqrt(0.5f), 1e-4f) << earlierPlays;
        EXPECT_EQ(channel->stop(), ZIRK_OK);
        EXPECT_EQ(group->removeDSP(unit), ZIRK_OK);
        EXPECT_EQ(unit->release(), ZIRK_OK);
    }
}

// --- Callbacks that call the engine.

struct CallbackState
{
    ZIRK::System *system;
    ZIRK::Sound *soundToPlay;      // the callback plays this sound
    ZIRK::Channel *channelToStop;  // the callback stops this channel, if it isn't null
    ZIRK::Channel *startedChannel; // the channel that the callback has started; null: none yet
    int reportedEnds;              // number of calls that reported the end of a sound
} gState;

// An end callback. Its first call stops `channelToStop` and plays `soundToPlay`.
ZIRK_RESULT stopAndPlayAtEnd(ZIRK_CHANNELCONTROL *, ZIRK_CHANNELCONTROL_TYPE, ZIRK_CHANNELCONTROL_CALLBACK_TYPE type,
                             void *, void *)
{
    if (type != ZIRK_CHANNELCONTROL_CALLBACK_END)
        return ZIRK_OK;
    ++gState.reportedEnds;
    if (gState.channelToStop)
        gState.channelToStop->stop();
    gState.channelToStop = nullptr;
    return gState.startedChannel ? ZIRK_OK
                                 : gState.system->playSound(gState.soundToPlay, nullptr, false, &gState.startedChannel);
}

TEST(Play, AnEndCallbackMayPlayASoundOnTheChannelThatHasEnded)
{
    OfflineEngine engine({.maxChannels = 1});
    const Signal sound = sawtooths(kBlock);
    gState = {engine.system(), engine.sound(sound), nullptr, nullptr, 0};
    engine.play(gState.soundToPlay)->setCallback(stopAndPlayAtEnd);
    engine.renderBlocks(4);
    ASSERT_NE(gState.startedChannel, nullptr);
    EXPECT_EQ(gState.reportedEnds, 1);
    EXPECT_EQ(gState.startedChannel->setVolume(1), ZIRK_OK);
    engine.renderBlocks(4);
    EXPECT_EQ(gState.reportedEnds, 1); // the sound that the callback has started has no callback itself
}

TEST(Play, AnEndCallbackMayStopAnotherChannel)
{
    OfflineEngine engine;
    gState = {engine.system(), engine.sound(sawtooths(kBlock)), nullptr, nullptr, 0};
    std::vector<ZIRK::Channel *> channels;
    for (int i = 0; i < 8; ++i)
    {
        channels.push_back(engine.play(gState.soundToPlay));
        channels.back()->setCallback(stopAndPlayAtEnd);
    }
    gState.channelToStop = channels[1];
    engine.renderBlocks(4);
    EXPECT_EQ(gState.reportedEnds, 8); // including the channel that was stopped inside a callback
    engine.renderBlocks(4);
    int playingCount = -1;
    engine->getChannelsPlaying(&playingCount);
    EXPECT_EQ(playingCount, 0);
}

ZIRK_RESULT releaseSoundAtEnd(ZIRK_CHANNELCONTROL *channel, ZIRK_CHANNELCONTROL_TYPE,
                              ZIRK_CHANNELCONTROL_CALLBACK_TYPE type, void *, void *)
{
    if (type != ZIRK_CHANNELCONTROL_CALLBACK_END)
        return ZIRK_OK;
    EXPECT_EQ(gState.soundToPlay->release(), ZIRK_OK);
    EXPECT_EQ(channel->setPan(0), ZIRK_ERR_BAD_HANDLE); // setPan would need the released sound
    return ZIRK_OK;
}

TEST(Play, AnEndCallbackMayReleaseTheSoundThatHasEnded)
{
    for (const ZIRK_MODE soundMode : {ZIRK_DEFAULT, ZIRK_CREATESTREAM})
    {
        OfflineEngine engine;
        const Signal signal = sawtooths(kBlock);
        gState.soundToPlay = makeSound(engine.system(), signal, soundMode);
        engine.play(gState.soundToPlay)->setCallback(releaseSoundAtEnd);
        engine.renderBlocks(4);
        int playingCount = -1;
        engine->getChannelsPlaying(&playingCount);
        EXPECT_EQ(playingCount, 0);
    }
}

// The unit that playAgainAtEnd plays; null: playAgainAtEnd plays the sound `soundToPlay` instead.
ZIRK::DSP *gUnitToPlay;
ZIRK_RESULT playAgainAtEnd(ZIRK_CHANNELCONTROL *, ZIRK_CHANNELCONTROL_TYPE, ZIRK_CHANNELCONTROL_CALLBACK_TYPE type,
                           void *, void *)
{
    if (type != ZIRK_CHANNELCONTROL_CALLBACK_END)
        return ZIRK_OK;
    ++gState.reportedEnds;
    return gUnitToPlay ? gState.system->playDSP(gUnitToPlay, nullptr, false, &gState.startedChannel)
                       : gState.system->playSound(gState.soundToPlay, nullptr, false, &gState.startedChannel);
}

// A stream or a unit can only play on one channel at a time. When the host plays the same stream or unit again, the old
// channel stops and calls its end callback. In these tests, this callback plays the stream or unit once more.
class RestartInEndCallback : public testing::Test
{
protected:
    RestartInEndCallback() { gState = {engine.system(), nullptr, nullptr, nullptr, 0}; }
    ~RestartInEndCallback() override { gUnitToPlay = nullptr; }
    int renderAndCountPlayingChannels()
    {
        engine.renderBlocks(2);
        int count = -1;
        engine->getChannelsPlaying(&count);
        return count;
    }

    const Signal signal = sawtooths(60000);
    OfflineEngine engine;
};

TEST_F(RestartInEndCallback, AStreamRestartedInItsEndCallbackPlaysOnOneChannel)
{
    gState.soundToPlay = engine.sound(signal, 48000, ZIRK_CREATESTREAM);
    engine.play(gState.soundToPlay)->setCallback(playAgainAtEnd);
    ZIRK::Channel *channel = engine.play(gState.soundToPlay);
    EXPECT_EQ(gState.reportedEnds, 1);
    EXPECT_EQ(renderAndCountPlayingChannels(), 1);
    EXPECT_EQ(channel->stop(), ZIRK_OK);
    EXPECT_EQ(renderAndCountPlayingChannels(), 0);
}

TEST_F(RestartInEndCallback, AStreamAlsoStartedInTheEndCallbackOfTheStolenChannelPlaysOnOneChannel)
{
    ZIRK::SoundGroup *group = nullptr;
    ASSERT_EQ(engine->createSoundGroup("one", &group), ZIRK_OK);
    group->setMaxAudible(1);
    group->setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR_STEAL_LOWEST);
    gState.soundToPlay = engine.sound(signal, 48000, ZIRK_CREATESTREAM);
    ZIRK::Sound *otherSound = engine.sound(signal);
    gState.soundToPlay->setSoundGroup(group);
    otherSound->setSoundGroup(group);
    engine.play(otherSound)->setCallback(playAgainAtEnd);
    ZIRK::Channel *channel = engine.play(gState.soundToPlay);
    EXPECT_EQ(gState.reportedEnds, 1);
    EXPECT_EQ(renderAndCountPlayingChannels(), 1);
    EXPECT_EQ(channel->stop(), ZIRK_OK);
    EXPECT_EQ(renderAndCountPlayingChannels(), 0);
    EXPECT_EQ(group->release(), ZIRK_OK);
}

TEST_F(RestartInEndCallback, AUnitRestartedInItsEndCallbackPlaysOnOneChannel)
{
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_OSCILLATOR, &gUnitToPlay), ZIRK_OK);
    ZIRK::Channel *channel = nullptr;
    ASSERT_EQ(engine->playDSP(gUnitToPlay, nullptr, false, &channel), ZIRK_OK);
    channel->setCallback(playAgainAtEnd);
    ASSERT_EQ(engine->playDSP(gUnitToPlay, nullptr, false, &channel), ZIRK_OK);
    EXPECT_EQ(gState.reportedEnds, 1);
    EXPECT_EQ(renderAndCountPlayingChannels(), 1);
    // The host releases the unit while it plays. The end callback may then try to play the released unit again.
    channel->setCallback(playAgainAtEnd);
    EXPECT_EQ(gUnitToPlay->release(), ZIRK_OK);
    EXPECT_EQ(renderAndCountPlayingChannels(), 0);
}

// A rolloff callback, which pauses its channel. The engine also calls it while a 3D sound starts.
float pauseInRolloffCallback(ZIRK_CHANNELCONTROL *channel, float)
{
    ZIRK::Channel *startingChannel = reinterpret_cast<ZIRK::Channel *>(channel);
    bool isPaused = false;
    EXPECT_EQ(startingChannel->getPaused(&isPaused), ZIRK_OK);
    if (!isPaused)
        startingChannel->setPaused(true);
    return 1;
}

TEST(Play, ARolloffCallbackMayPauseTheSoundThatStarts)
{
    OfflineEngine engine;
    ASSERT_EQ(engine->set3DRolloffCallback(pauseInRolloffCallback), ZIRK_OK);
    ZIRK::Channel *channel = engine.play(engine.sound(sawtooths(9 * kBlock), 48000, ZIRK_3D));
    EXPECT_EQ(peak(engine.renderBlocks(2).left()), 0);
    engine->set3DRolloffCallback(nullptr);
    EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
    EXPECT_GT(peak(engine.renderBlocks(1).left()), 0);
}

// A rolloff callback that, at its first call, stops the channel that is starting and plays another sound on it.
float playAnotherInRolloffCallback(ZIRK_CHANNELCONTROL *channel, float)
{
    if (!gState.startedChannel)
    {
        EXPECT_EQ(reinterpret_cast<ZIRK::Channel *>(channel)->stop(), ZIRK_OK);
        EXPECT_EQ(gState.system->playSound(gState.soundToPlay, nullptr, false, &gState.startedChannel), ZIRK_OK);
    }
    return 1;
}

TEST(Play, AHandleIsInvalidIfItsChannelPlaysAnotherSoundAlready)
{
    OfflineEngine engine({.maxChannels = 1});
    gState = {engine.system(), engine.sound(sawtooths(9 * kBlock)), nullptr, nullptr, 0};
    ASSERT_EQ(engine->set3DRolloffCallback(playAnotherInRolloffCallback), ZIRK_OK);
    ZIRK::Channel *channel = engine.play(engine.sound(sawtooths(9 * kBlock), 48000, ZIRK_3D));
    // The callback has already replaced this sound before `play` returned.
    EXPECT_EQ(channel->setVolume(0), ZIRK_ERR_CHANNEL_REUSED);
    EXPECT_EQ(gState.startedChannel->setVolume(1), ZIRK_OK);
}

// A busy channel may start 70000 sounds within a week, which is more than a 16-bit number can count.
TEST(Play, AHandleOfAStoppedChannelStaysInvalidAfterAnyNumberOfPlays)
{
    OfflineEngine engine({.maxChannels = 1});
    ZIRK::Sound *sound = engine.sound(sawtooths(100));
    ZIRK::Channel *const firstHandle = engine.playPaused(sound);
    for (int i = 0; i < 70000; ++i)
        ASSERT_NE(engine.playPaused(sound), firstHandle) << "after " << i;
    EXPECT_EQ(firstHandle->setVolume(0), ZIRK_ERR_CHANNEL_REUSED);
}

// --- Positions, loops and sync points.

TEST(Play, PositionsConvertBetweenUnits)
{
    OfflineEngine engine;
    ZIRK::Sound *sound = engine.sound(sawtooths(24000), 24000);
    ZIRK::Channel *channel = engine.playPaused(sound);
    struct
    {
        unsigned int position;
        ZIRK_TIMEUNIT unit;
        ZIRK_RESULT result;
        unsigned int expectedFrame; // position in the sound after the call
    } const cases[] = {
        {500, ZIRK_TIMEUNIT_MS, ZIRK_OK, 12000},
        {8 * 777, ZIRK_TIMEUNIT_PCMBYTES, ZIRK_OK, 777}, // a frame has 8 bytes: two floats
        {23999, ZIRK_TIMEUNIT_PCM, ZIRK_OK, 23999},
        {24000, ZIRK_TIMEUNIT_PCM, ZIRK_ERR_BAD_POSITION, 23999},
        {0, ZIRK_TIMEUNIT_ROW, ZIRK_ERR_NOT_SUPPORTED, 23999},
    };
    for (const auto &c : cases)
    {
        EXPECT_EQ(channel->setPosition(c.position, c.unit), c.result) << c.position;
        unsigned int frame = 0;
        EXPECT_EQ(channel->getPosition(&frame, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(frame, c.expectedFrame) << c.position;
    }

    EXPECT_EQ(sound->setDefaults(-24000, 128), ZIRK_OK); // plays backwards; times still count from the sound's start
    unsigned int ms = 0;
    EXPECT_EQ(channel->setPosition(500, ZIRK_TIMEUNIT_MS), ZIRK_OK);
    EXPECT_EQ(channel->getPosition(&ms, ZIRK_TIMEUNIT_MS), ZIRK_OK);
    EXPECT_EQ(ms, 500u);
}

// The queue has no room for so many seeks. So now and then, a seek makes room by executing the earlier ones.
TEST(Play, APositionIsReturnedAsSoonAsItIsSet)
{
    constexpr unsigned int kSeeks = 10000;
    OfflineEngine engine;
    ZIRK::Channel *channel = engine.playPaused(engine.sound(mono(silence(kSeeks))));
    for (unsigned int frame = 0; frame < kSeeks; ++frame)
    {
        EXPECT_EQ(channel->setPosition(frame, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        unsigned int position = 0;
        EXPECT_EQ(channel->getPosition(&position, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        ASSERT_EQ(position, frame);
    }
}

TEST(Play, ALoopCountOfTwoPlaysTheLoopThreeTimesAndThenTheRest)
{
    OfflineEngine engine;
    const Signal sound = sawtooths(1000);
    ZIRK::Channel *channel = engine.playPaused(engine.sound(sound, 48000, ZIRK_LOOP_NORMAL));
    EXPECT_EQ(channel->setLoopPoints(100, ZIRK_TIMEUNIT_PCM, 100, ZIRK_TIMEUNIT_PCM), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(channel->setLoopPoints(100, ZIRK_TIMEUNIT_PCM, 399, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(channel->setLoopCount(-2), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(channel->setLoopCount(2), ZIRK_OK);
    channel->setPaused(false);
    Samples expected = sound.left(0, 400);
    for (int repetition = 0; repetition < 2; ++repetition)
        for (float sample : sound.left(100, 400))
            expected.push_back(sample);
    for (float sample : sound.left(400))
        expected.push_back(sample);
    expected.resize(4 * kBlock);
    EXPECT_EQ(engine.renderBlocks(4).left(), expected);
}

std::vector<int> gReportedPoints; // indexes of the sync points that onSyncPoint was called for, in this order
ZIRK_RESULT onSyncPoint(ZIRK_CHANNELCONTROL *, ZIRK_CHANNELCONTROL_TYPE, ZIRK_CHANNELCONTROL_CALLBACK_TYPE type,
                        void *index, void *)
{
    if (type == ZIRK_CHANNELCONTROL_CALLBACK_SYNCPOINT)
        gReportedPoints.push_back(int(intptr_t(index)));
    return ZIRK_OK;
}

TEST(Play, SyncPointsAreReportedOnceInTheOrderInWhichTheyArePassed)
{
    OfflineEngine engine;
    ZIRK::Sound *sound = engine.sound(sawtooths(4 * kBlock), 48000, ZIRK_LOOP_NORMAL);
    ZIRK_SYNCPOINT *point = nullptr;
    for (const unsigned int offset : {0, 100, 700, 1900})
        ASSERT_EQ(sound->addSyncPoint(offset, ZIRK_TIMEUNIT_PCM, "", &point), ZIRK_OK);
    gReportedPoints.clear();
    ZIRK::Channel *channel = engine.playPaused(sound);
    channel->setCallback(onSyncPoint);
    channel->setPaused(false);
    engine.renderBlocks(2); // the second update reports the sync points of the first block
    EXPECT_EQ(gReportedPoints, (std::vector{0, 1}));
    engine.renderBlocks(1);
    EXPECT_EQ(gReportedPoints, (std::vector{0, 1, 2}));
    engine.renderBlocks(3); // the sound passes the end of its loop
    EXPECT_EQ(gReportedPoints, (std::vector{0, 1, 2, 3, 0, 1}));
    // The sync points of the last block before a seek are still reported.
    channel->setPosition(1800, ZIRK_TIMEUNIT_PCM);
    engine.renderBlocks(2);
    EXPECT_EQ(gReportedPoints, (std::vector{0, 1, 2, 3, 0, 1, 2, 3, 0, 1}));
    channel->setFrequency(-48000); // the sound turns around at frame 776 and passes point 2, at frame 700, once more
    engine.renderBlocks(2);
    EXPECT_EQ(gReportedPoints, (std::vector{0, 1, 2, 3, 0, 1, 2, 3, 0, 1, 2, 2}));
}

TEST(Play, SyncPointsAreReportedInEveryLoopMode)
{
    constexpr int kBlocks = 20;
    for (const auto &[mode, direction, length] : {std::tuple{ZIRK_LOOP_NORMAL, 1, 700},
                                                  {ZIRK_LOOP_NORMAL, -1, 700},
                                                  {ZIRK_LOOP_BIDIRECTIONAL, 1, 700},
                                                  {ZIRK_LOOP_BIDIRECTIONAL, -1, 700},
                                                  // Here each update covers more than two loops.
                                                  {ZIRK_LOOP_NORMAL, 1, 200},
                                                  {ZIRK_LOOP_NORMAL, -1, 200},
                                                  {ZIRK_LOOP_BIDIRECTIONAL, 1, 200},
                                                  {ZIRK_LOOP_BIDIRECTIONAL, -1, 90},
                                                  // Here the loop changes its direction exactly at the end of a block.
                                                  {ZIRK_LOOP_BIDIRECTIONAL, 1, 2 * kBlock}})
    {
        SCOPED_TRACE(testing::Message() << mode * direction << ", " << length);
        const std::vector points{0, 1, length * 3 / 7, length - 50, length - 1};
        std::vector<int> expected;
        for (int i = 0, step = direction, frame = step > 0 ? 0 : length - 1; i < (kBlocks - 1) * kBlock; ++i)
        {
            if (const auto point = std::find(points.begin(), points.end(), frame); point != points.end())
                expected.push_back(int(point - points.begin()));
            frame += step;
            if (frame >= 0 && frame < length)
                continue;
            if (mode == ZIRK_LOOP_NORMAL)
                frame = step > 0 ? 0 : length - 1;
            else // the sound turns around at the position after the last frame, and at the first frame
            {
                frame = step > 0 ? length : 1;
                step = -step;
            }
        }

        OfflineEngine engine;
        ZIRK::Sound *sound = engine.sound(sawtooths(length), 48000, mode);
        for (const int offset : points)
            EXPECT_EQ(sound->addSyncPoint(offset, ZIRK_TIMEUNIT_PCM, nullptr, nullptr), ZIRK_OK);
        gReportedPoints.clear();
        ZIRK::Channel *channel = engine.playPaused(sound);
        channel->setCallback(onSyncPoint);
        channel->setFrequency(48000 * float(direction));
        channel->setPosition(direction > 0 ? 0 : length - 1, ZIRK_TIMEUNIT_PCM);
        channel->setPaused(false);
        engine.renderBlocks(kBlocks);
        EXPECT_EQ(gReportedPoints, expected);
    }
}

// The engine also sets the frequency itself, for example with each change of the Doppler effect.
TEST(Play, ABidirectionalLoopKeepsItsDirectionWhenItsFrequencyIsSetAgain)
{
    for (const float frequency : {48000.0f, -48000.0f})
    {
        Samples heard[2];
        for (const bool isSetAgain : {false, true})
        {
            OfflineEngine engine;
            ZIRK::Channel *channel = engine.playPaused(engine.sound(sawtooths(700), 48000, ZIRK_LOOP_BIDIRECTIONAL));
            EXPECT_EQ(channel->setFrequency(frequency), ZIRK_OK);
            EXPECT_EQ(channel->setPosition(350, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
            for (int block = 0; block < 8; ++block)
            {
                EXPECT_EQ(isSetAgain ? channel->setFrequency(frequency) : ZIRK_OK, ZIRK_OK);
                const Samples out = engine.renderBlocks(1).samples;
                heard[isSetAgain].insert(heard[isSetAgain].end(), out.begin(), out.end());
            }
        }
        EXPECT_EQ(heard[0], heard[1]) << frequency;
    }
}

// After a long frame of the game, a short sound may have played all its loops since the last update.
TEST(Play, SyncPointsOfAllLoopsAreReportedWhenTheSoundEndsWithinOneUpdate)
{
    // A stream of 700 frames is completely in its buffer, one of 40000 frames is not.
    for (const auto &[mode, length] :
         {std::pair{ZIRK_CREATESAMPLE, 700}, {ZIRK_CREATESTREAM, 700}, {ZIRK_CREATESTREAM, 40000}})
    {
        SCOPED_TRACE(testing::Message() << mode << ", " << length);
        const Signal signal = sawtooths(length); // a stream reads this memory while it plays
        const unsigned int start = unsigned(length) - 700;
        OfflineEngine engine({.blockLength = 4096});
        ZIRK::Sound *sound = engine.sound(signal, 48000, ZIRK_LOOP_NORMAL | ZIRK_MODE(mode));
        for (const unsigned int offset : {100, 600})
            EXPECT_EQ(sound->addSyncPoint(start + offset, ZIRK_TIMEUNIT_PCM, nullptr, nullptr), ZIRK_OK);
        gReportedPoints.clear();
        ZIRK::Channel *channel = engine.playPaused(sound);
        channel->setCallback(onSyncPoint);
        channel->setLoopPoints(start, ZIRK_TIMEUNIT_PCM, unsigned(length) - 1, ZIRK_TIMEUNIT_PCM);
        channel->setPosition(start, ZIRK_TIMEUNIT_PCM);
        channel->setLoopCount(2);
        channel->setPaused(false);
        engine.renderBlocks(3);
        EXPECT_EQ(gReportedPoints, (std::vector{0, 1, 0, 1, 0, 1}));
    }
}

TEST(Play, SyncPointsAreReportedWhenASoundEntersItsLoopBackwards)
{
    OfflineEngine engine;
    ZIRK::Sound *sound = engine.sound(sawtooths(2000), 48000, ZIRK_LOOP_NORMAL);
    for (const int offset : {100, 400, 1100, 1900})
        EXPECT_EQ(sound->addSyncPoint(offset, ZIRK_TIMEUNIT_PCM, nullptr, nullptr), ZIRK_OK);
    gReportedPoints.clear();
    ZIRK::Channel *channel = engine.playPaused(sound);
    channel->setCallback(onSyncPoint);
    channel->setLoopPoints(1000, ZIRK_TIMEUNIT_PCM, 1999, ZIRK_TIMEUNIT_PCM);
    channel->setPosition(300, ZIRK_TIMEUNIT_PCM);
    channel->setFrequency(-48000);
    channel->setPaused(false);
    engine.renderBlocks(2); // after frame 0, the sound continues at frame 1999
    EXPECT_EQ(gReportedPoints, (std::vector{0, 3}));
}

// A music game lets the player practise a part of a song in a loop. Then the game removes the loop, and the song
// continues. The sync points after the loop must not be reported before they are heard.
TEST(Play, SyncPointsAfterALoopAreNotReportedEarlyWhenTheLoopIsRemoved)
{
    OfflineEngine engine;
    ZIRK::Sound *sound = engine.sound(sawtooths(40 * kBlock), 48000, ZIRK_LOOP_NORMAL);
    for (const int offset : {0, 4 * kBlock + 10, 4 * kBlock + 690, 7 * kBlock, 30 * kBlock})
        EXPECT_EQ(sound->addSyncPoint(offset, ZIRK_TIMEUNIT_PCM, nullptr, nullptr), ZIRK_OK);
    gReportedPoints.clear();
    ZIRK::Channel *channel = engine.playPaused(sound);
    channel->setCallback(onSyncPoint);
    channel->setLoopPoints(4 * kBlock, ZIRK_TIMEUNIT_PCM, 4 * kBlock + 699, ZIRK_TIMEUNIT_PCM);
    channel->setPosition(4 * kBlock, ZIRK_TIMEUNIT_PCM);
    channel->setPaused(false);
    engine.renderBlocks(2); // the loop plays for the second time
    channel->setLoopPoints(0, ZIRK_TIMEUNIT_PCM, 40 * kBlock - 1, ZIRK_TIMEUNIT_PCM);
    engine.renderBlocks(2);
    EXPECT_EQ(gReportedPoints, (std::vector{1, 2, 1, 2}));
}

// If a sound has already passed the end of a new loop, it jumps back into the loop. The sync points that it skips must
// not be reported.
TEST(Play, SyncPointsAreReportedOnceWhenTheLoopChanges)
{
    struct Loop
    {
        ZIRK_MODE mode;
        int start, end; // in blocks
    };
    const struct
    {
        const char *name;
        Loop firstLoop, secondLoop; // the loop in the first ten blocks, and in the ten blocks after them
        std::vector<int> expected;  // indexes of the sync points that are reported in all of these blocks
    } cases[] = {
        {"the sound has passed the end of the new loop",
         {ZIRK_LOOP_OFF, 0, 40},
         {ZIRK_LOOP_NORMAL, 1, 8},
         {0, 1, 2, 1, 0, 1}},
        {"the sound has passed the end of the new bidirectional loop",
         {ZIRK_LOOP_OFF, 0, 40},
         {ZIRK_LOOP_BIDIRECTIONAL, 1, 9},
         {0, 1, 2, 1, 0, 0}},
        {"the sound plays backwards",
         {ZIRK_LOOP_BIDIRECTIONAL, 0, 9},
         {ZIRK_LOOP_NORMAL, 0, 9},
         {0, 1, 2, 2, 2, 0, 1, 2}},
    };
    for (const auto &c : cases)
    {
        SCOPED_TRACE(c.name);
        OfflineEngine engine;
        ZIRK::Sound *sound = engine.sound(sawtooths(40 * kBlock));
        for (const int block : {1, 4, 8})
            EXPECT_EQ(sound->addSyncPoint(block * kBlock + 100, ZIRK_TIMEUNIT_PCM, nullptr, nullptr), ZIRK_OK);
        gReportedPoints.clear();
        ZIRK::Channel *channel = engine.playPaused(sound);
        channel->setCallback(onSyncPoint);
        channel->setPaused(false);
        for (const Loop &loop : {c.firstLoop, c.secondLoop})
        {
            EXPECT_EQ(channel->setMode(loop.mode), ZIRK_OK);
            EXPECT_EQ(channel->setLoopPoints(loop.start * kBlock, ZIRK_TIMEUNIT_PCM, loop.end * kBlock - 1,
                                             ZIRK_TIMEUNIT_PCM),
                      ZIRK_OK);
            engine.renderBlocks(10);
        }
        engine.renderBlocks(1); // this update reports the sync points of the last block
        EXPECT_EQ(gReportedPoints, c.expected);
    }
}

// The engine's updates skip a virtual channel that has nothing to report. When the channel gets a callback or its sound
// gets a sync point, the updates must check the channel again.
TEST(Play, SyncPointsAreReportedFromTheMomentACallbackIsSet)
{
    for (const bool isVirtual : {false, true})
        for (const bool hasPointsBeforeCallback : {false, true})
        {
            SCOPED_TRACE(2 * isVirtual + hasPointsBeforeCallback);
            OfflineEngine engine({.softwareChannels = 1});
            // This sound takes the only voice if it is more important (priority 0) than the sound with the sync points.
            engine.play(engine.sound(sawtooths(40 * kBlock)))->setPriority(isVirtual ? 0 : 256);
            ZIRK::Sound *sound = engine.sound(sawtooths(40 * kBlock));
            ZIRK::Channel *channel = engine.play(sound);
            const auto addPoints = [&]
            {
                for (const int block : {1, 4, 12, 14})
                    EXPECT_EQ(sound->addSyncPoint(block * kBlock, ZIRK_TIMEUNIT_PCM, nullptr, nullptr), ZIRK_OK);
            };
            if (hasPointsBeforeCallback)
                addPoints();
            engine.renderBlocks(8);
            gReportedPoints.clear();
            EXPECT_EQ(channel->setCallback(onSyncPoint), ZIRK_OK);
            if (!hasPointsBeforeCallback)
                addPoints();
            engine.renderBlocks(6);
            EXPECT_EQ(gReportedPoints, std::vector{2}); // points 0 and 1 were passed before the callback was set
            engine.renderBlocks(2);
            EXPECT_EQ(gReportedPoints, (std::vector{2, 3}));
        }
}
} // namespace

// A unit that plays on a channel is also connected to a compressor: first as a standard input, then as a sidechain, and
// then as a send.
TEST(PlayedUnits, APlayedUnitMayAlsoFeedACompressor)
{
    for (const ZIRK_DSPCONNECTION_TYPE type :
         {ZIRK_DSPCONNECTION_TYPE_STANDARD, ZIRK_DSPCONNECTION_TYPE_SIDECHAIN, ZIRK_DSPCONNECTION_TYPE_SEND})
    {
        OfflineEngine engine;
        ZIRK::DSP *tone = nullptr, *compressor = nullptr;
        ZIRK::DSPConnection *connection = nullptr;
        ZIRK::Channel *channel = nullptr;
        ZIRK::ChannelGroup *group = nullptr;
        ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_OSCILLATOR, &tone), ZIRK_OK);
        ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_COMPRESSOR, &compressor), ZIRK_OK);
        ASSERT_EQ(engine->createChannelGroup("listener", &group), ZIRK_OK);
        ASSERT_EQ(group->addDSP(0, compressor), ZIRK_OK);
        // One block is exactly four periods of this frequency, so a tone that arrives one block later has the same
        // phase.
        tone->setParameterFloat(ZIRK_DSP_OSCILLATOR_FREQUENCY, 375);
        ASSERT_EQ(engine->playDSP(tone, nullptr, false, &channel), ZIRK_OK);
        const float channelLevel = rms(engine.renderBlocks(20).left(5120));
        EXPECT_GT(channelLevel, 0.3f);

        EXPECT_EQ(compressor->addInput(tone, &connection, type), ZIRK_OK);
        ZIRK_DSPCONNECTION_TYPE connectionType = ZIRK_DSPCONNECTION_TYPE_MAX;
        EXPECT_EQ(connection->getType(&connectionType), ZIRK_OK);
        EXPECT_EQ(connectionType, type);
        engine.renderBlocks(2);
        const float totalLevel = rms(engine.renderBlocks(20).left(5120));
        const bool isHeardThroughCompressor = type != ZIRK_DSPCONNECTION_TYPE_SIDECHAIN;
        EXPECT_NEAR(totalLevel, isHeardThroughCompressor ? 2 * channelLevel : channelLevel, 0.1f * channelLevel)
            << type;
        channel->stop();
        group->removeDSP(compressor);
        EXPECT_EQ(compressor->release(), ZIRK_OK);
        EXPECT_EQ(tone->release(), ZIRK_OK);
        EXPECT_EQ(group->release(), ZIRK_OK);
    }
}
