// More channels play than the mixer has voices. These tests check which channels are heard. The other channels are
// virtual: they are silent, but their positions advance and their callbacks are still called. A channel of priority 0
// is the most important one.
#include "bank_writer/bytes.h"
#include "output/scripted_device.h"
#include "support/log_capture.h"
#include "support/offline_engine.h"
#include "support/wav_file.h"

#include <atomic>
#include <climits>
#include <cstdlib>
#include <functional>
#include <gtest/gtest.h>

namespace
{
constexpr int kBlock = 512; // frames

ZIRK::ChannelGroup *groupOf(ZIRK::Channel *channel)
{
    ZIRK::ChannelGroup *group = nullptr;
    EXPECT_EQ(channel->getChannelGroup(&group), ZIRK_OK);
    return group;
}

class VirtualVoices : public testing::Test
{
protected:
    bool isVirtual(ZIRK::Channel *channel)
    {
        bool isVirtual = false;
        EXPECT_EQ(channel->isVirtual(&isVirtual), ZIRK_OK);
        return isVirtual;
    }
    unsigned int position(ZIRK::Channel *channel)
    {
        unsigned int frame = 0;
        EXPECT_EQ(channel->getPosition(&frame, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        return frame;
    }

    OfflineEngine engine{{.softwareChannels = 1}};
    // Each frame has its own value, so that the output shows the position.
    const Samples risingValues = count(100 * kBlock);
    ZIRK::Sound *sound = engine.sound(stereo(risingValues, risingValues));
};

TEST_F(VirtualVoices, AVirtualChannelResumesAtThePositionThatItWouldHaveReached)
{
    ZIRK::Channel *channel = engine.play(sound);
    engine.renderBlocks(2);
    ZIRK::Channel *moreImportant = engine.playPaused(sound);
    moreImportant->setPriority(0);
    moreImportant->setPaused(false);
    engine.renderBlocks(6);
    EXPECT_TRUE(isVirtual(channel));
    EXPECT_FALSE(isVirtual(moreImportant));
    EXPECT_EQ(position(channel), 8u * kBlock);

    moreImportant->stop();
    const Samples heard = engine.renderBlocks(1).left();
    EXPECT_FALSE(isVirtual(channel));
    // The channel fades in over 64 samples, from the position that it would have reached.
    for (int i = 64; i < kBlock; ++i)
        ASSERT_EQ(heard[i], risingValues[8 * kBlock + i]) << i;
    for (int i = 1; i < 64; ++i)
        ASSERT_LT(heard[i], risingValues[8 * kBlock + i]) << i;
}

TEST_F(VirtualVoices, AChannelFadesOutBeforeItBecomesVirtual)
{
    ZIRK::Sound *loudSound = engine.sound(mono(constant(1.0f, kBlock)), 48000, ZIRK_LOOP_NORMAL);
    // The channel must also fade out if it does not ramp the volume changes of the host.
    for (const bool rampsVolume : {true, false})
    {
        ZIRK::Channel *channel = engine.play(loudSound);
        EXPECT_EQ(channel->setVolumeRamp(rampsVolume), ZIRK_OK);
        engine.renderBlocks(2);
        ZIRK::Channel *moreImportant = engine.playPaused(engine.sound(mono(silence(40 * kBlock))));
        moreImportant->setPriority(0);
        moreImportant->setPaused(false);
        const Samples out = engine.renderBlocks(5).left();
        EXPECT_TRUE(isVirtual(channel));
        for (size_t i = 1; i < out.size(); ++i)
            ASSERT_LE(std::abs(out[i] - out[i - 1]), 1.0f / 64 + 1e-5f) << i;
        EXPECT_EQ(out.back(), 0);
        EXPECT_EQ(moreImportant->stop(), ZIRK_OK);
        EXPECT_EQ(channel->stop(), ZIRK_OK);
    }
}

// Type and data of each callback since the last call of gCallbacks.clear().
std::vector<std::pair<ZIRK_CHANNELCONTROL_CALLBACK_TYPE, intptr_t>> gCallbacks;
// Stores each callback. Also checks that a channel already reports its new state when it becomes real.
ZIRK_RESULT recordCallback(ZIRK_CHANNELCONTROL *control, ZIRK_CHANNELCONTROL_TYPE,
                           ZIRK_CHANNELCONTROL_CALLBACK_TYPE type, void *data, void *)
{
    gCallbacks.emplace_back(type, intptr_t(data));
    bool isVirtual = false;
    if (type == ZIRK_CHANNELCONTROL_CALLBACK_VIRTUALVOICE)
    {
        EXPECT_EQ(reinterpret_cast<ZIRK::Channel *>(control)->isVirtual(&isVirtual), ZIRK_OK);
        EXPECT_TRUE(data || !isVirtual);
    }
    return ZIRK_OK;
}

// This callback sets a loop when the channel gets a voice again, and plays the loop backwards at a quarter of the
// speed.
ZIRK_RESULT playLoopBackwardsWhenReal(ZIRK_CHANNELCONTROL *control, ZIRK_CHANNELCONTROL_TYPE,
                                      ZIRK_CHANNELCONTROL_CALLBACK_TYPE type, void *isVirtual, void *)
{
    if (type != ZIRK_CHANNELCONTROL_CALLBACK_VIRTUALVOICE || isVirtual)
        return ZIRK_OK;
    ZIRK::Channel *channel = reinterpret_cast<ZIRK::Channel *>(control);
    EXPECT_EQ(channel->setLoopPoints(4 * kBlock, ZIRK_TIMEUNIT_PCM, 8 * kBlock - 1, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    return channel->setFrequency(-12000);
}

TEST_F(VirtualVoices, LosingAVoiceMakesNoClickInAnEcho)
{
    ZIRK::Channel *channel = engine.play(engine.sound(mono(constant(0.5f, kBlock)), 48000, ZIRK_LOOP_NORMAL));
    ZIRK::DSP *echo = nullptr;
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_ECHO, &echo), ZIRK_OK);
    EXPECT_EQ(echo->setParameterFloat(ZIRK_DSP_ECHO_DELAY, 200), ZIRK_OK);
    EXPECT_EQ(echo->setParameterFloat(ZIRK_DSP_ECHO_FEEDBACK, 0), ZIRK_OK);
    EXPECT_EQ(channel->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, echo), ZIRK_OK);
    engine.renderBlocks(40);
    ZIRK::Channel *moreImportant = engine.playPaused(engine.sound(mono(silence(40 * kBlock))));
    EXPECT_EQ(moreImportant->setPriority(0), ZIRK_OK);
    EXPECT_EQ(moreImportant->setPaused(false), ZIRK_OK);
    engine.renderBlocks(10);
    EXPECT_TRUE(isVirtual(channel));
    EXPECT_EQ(moreImportant->stop(), ZIRK_OK);
    float lastSample = 0;
    for (const float sample : engine.renderBlocks(40).left())
        ASSERT_NEAR(sample, std::exchange(lastSample, sample), 0.03f);
    EXPECT_GT(lastSample, 0.5f);
}

TEST_F(VirtualVoices, ChangesInTheVirtualVoiceCallbackTakeEffect)
{
    ZIRK::Channel *channel = engine.play(sound);
    EXPECT_EQ(channel->setMode(ZIRK_LOOP_NORMAL), ZIRK_OK);
    EXPECT_EQ(channel->setCallback(playLoopBackwardsWhenReal), ZIRK_OK);
    ZIRK::Channel *moreImportant = engine.playPaused(sound);
    moreImportant->setPriority(0);
    moreImportant->setPaused(false);
    engine.renderBlocks(6);
    EXPECT_TRUE(isVirtual(channel));
    moreImportant->stop();
    engine.renderBlocks(2);
    EXPECT_FALSE(isVirtual(channel));
    const unsigned int positionBefore = position(channel);
    engine.renderBlocks(4);
    EXPECT_EQ(position(channel), positionBefore - kBlock); // backwards, at a quarter of the speed
    engine.renderBlocks(12);                               // one pass of the loop, with the 4 blocks above
    EXPECT_EQ(position(channel), positionBefore);
}

// When a new sound starts on the same channel, the channel's clock must start at 0 again. Otherwise the mixer would
// think that the sound already plays. A seek before the first block would then start the sound in the middle of a wave
// without a fade-in.
TEST(VirtualVoice, TheNextSoundOnTheSameChannelStartsAtClock0)
{
    OfflineEngine engine{{.flags = ZIRK_INIT_VOL0_VIRTUAL}};
    const Samples tone = constant(0.5f, 20 * kBlock);
    ZIRK::Sound *sound = engine.sound(stereo(tone, tone));
    ZIRK::Channel *channel = engine.play(sound);
    engine.renderBlocks(2);
    channel->setVolume(0);
    engine.renderBlocks(8);
    channel->stop();
    channel = engine.play(sound);
    uint64_t clock = 1;
    EXPECT_EQ(channel->getDSPClock(&clock, nullptr), ZIRK_OK);
    EXPECT_EQ(clock, 0u);
    EXPECT_EQ(channel->setPosition(5 * kBlock, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_LT(engine.renderBlocks(1).left()[0], 0.02f);
}

TEST_F(VirtualVoices, AVirtualChannelEndsOnTimeAndCallsItsEndCallback)
{
    ZIRK::Channel *moreImportant = engine.playPaused(sound);
    moreImportant->setPriority(0);
    moreImportant->setPaused(false);
    engine.renderBlocks(1);
    const Samples tenBlocks = constant(1.0f, 10 * kBlock);
    ZIRK::Channel *channel = engine.play(engine.sound(stereo(tenBlocks, tenBlocks)));
    gCallbacks.clear();
    channel->setCallback(recordCallback);
    EXPECT_TRUE(isVirtual(channel)); // no voice was free
    engine.renderBlocks(10);
    EXPECT_EQ(position(channel), 10u * kBlock);
    EXPECT_TRUE(gCallbacks.empty());
    engine.renderBlocks(3);
    ASSERT_EQ(gCallbacks.size(), 1u);
    EXPECT_EQ(gCallbacks[0].first, ZIRK_CHANNELCONTROL_CALLBACK_END);
}

// New sounds start while less important ones have all voices. Each new sound must be heard from its first sample to its
// last one.
class BusyVoices : public testing::Test
{
protected:
    static constexpr int kVoices = 4;
    static constexpr int kShortFrames = 3 * kBlock / 2; // length of shortSound

    ZIRK::Channel *playPausedWithPriority(ZIRK::Sound *sound, int priority)
    {
        ZIRK::Channel *channel = engine.playPaused(sound);
        channel->setPriority(priority);
        return channel;
    }
    // Plays silent loops with a low priority, which occupy the voices.
    void playSilentLoops(int count)
    {
        for (int i = 0; i < count; ++i)
            playPausedWithPriority(silentLoop, 200)->setPaused(false);
    }
    // Ends the pause of `channel`, which plays a short sound, and expects to hear nothing but the whole sound, at
    // `level`.
    void startAndExpectAllSamples(ZIRK::Channel *channel, const char *description, float level = 0.5f)
    {
        EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
        Samples expected = constant(level, kShortFrames);
        expected.resize(2 * kBlock);
        EXPECT_LE(difference(engine.renderBlocks(2).left(), expected), 1e-6f) << description;
    }

    OfflineEngine engine{{.maxChannels = 16, .softwareChannels = kVoices}};
    const Samples halfLevel = constant(0.5f, kShortFrames), silentSamples = silence(100 * kBlock);
    const Signal shortSignal = stereo(halfLevel, halfLevel); // a stream reads this memory while it plays
    ZIRK::Sound *silentLoop = engine.sound(stereo(silentSamples, silentSamples), 48000, ZIRK_LOOP_NORMAL);
    ZIRK::Sound *shortSound = engine.sound(shortSignal);
};

TEST_F(BusyVoices, AMoreImportantSoundIsHeardFromItsFirstSample)
{
    playSilentLoops(2 * kVoices);
    engine.renderBlocks(4);
    const struct
    {
        const char *what;
        ZIRK_MODE mode;
        float level;
    } soundKinds[] = {{"a sample", ZIRK_DEFAULT, 0.5f},
                      {"a stream", ZIRK_CREATESTREAM, 0.5f},
                      // A stereo sound in 3D, at the listener's position: each speaker plays the left and the right
                      // side, both at sqrt(0.5).
                      {"a 3D sound", ZIRK_3D, 0.5f * std::sqrt(2.0f)}};
    for (const auto &[what, mode, level] : soundKinds)
        for (int repetition = 0; repetition < 3; ++repetition)
            startAndExpectAllSamples(playPausedWithPriority(engine.sound(shortSignal, 48000, mode), 0), what, level);
    int realChannels = 0;
    engine.renderBlocks(4);
    EXPECT_EQ(engine->getChannelsPlaying(nullptr, &realChannels), ZIRK_OK);
    EXPECT_EQ(realChannels, kVoices);
}

// There are as many source units for samples as voices, so both are missing.
TEST_F(BusyVoices, TheLogTellsEachReasonWhyAChannelIsVirtual)
{
    const LogCapture log(ZIRK_DEBUG_LEVEL_LOG | ZIRK_DEBUG_TYPE_VIRTUAL);
    playSilentLoops(kVoices + 1);
    engine.renderBlocks(1);
    EXPECT_TRUE(log.contains("All codecs in use."));
    EXPECT_TRUE(log.contains("All softwareChannels in use."));
}

TEST_F(BusyVoices, APausedChannelTakesNoVoice)
{
    playSilentLoops(1);
    ZIRK::Channel *pausedChannels[3 * kVoices];
    for (ZIRK::Channel *&channel : pausedChannels)
        channel = playPausedWithPriority(shortSound, 128);
    engine.renderBlocks(4);
    for (ZIRK::Channel *channel : pausedChannels)
        startAndExpectAllSamples(channel, "paused until now");
}

// A sequencer schedules notes ahead. Each note starts when the previous one ends.
TEST_F(BusyVoices, AScheduledSoundTakesNoVoiceBeforeItBegins)
{
    constexpr uint64_t kSecondNoteStart = 6 * kBlock + 100, kEnd = 12 * kBlock;
    ZIRK::Sound *tone = engine.sound(stereo(halfLevel, halfLevel), 48000, ZIRK_LOOP_NORMAL);
    for (const auto &[start, end] : {std::pair{uint64_t(0), kSecondNoteStart}, {kSecondNoteStart, kEnd}})
        // Each note consists of kVoices channels, so it needs all voices.
        for (int i = 0; i < kVoices; ++i)
        {
            ZIRK::Channel *note = playPausedWithPriority(tone, start ? 100 : 200);
            EXPECT_EQ(note->setDelay(start, end), ZIRK_OK);
            EXPECT_EQ(note->setPaused(false), ZIRK_OK);
        }
    EXPECT_EQ(engine.renderBlocks(kEnd / kBlock).left(), constant(0.5f * kVoices, kEnd));
}

TEST_F(BusyVoices, AChannelThatBecomesAudibleHasItsVoiceInTheNextBlock)
{
    const struct
    {
        const char *what;
        // Makes the channel audible or inaudible.
        std::function<ZIRK_RESULT(ZIRK::Channel *, bool)> setAudible;
    } changes[] = {
        {"volume", [](ZIRK::Channel *c, bool isAudible) { return c->setVolume(isAudible); }},
        {"mute", [](ZIRK::Channel *c, bool isAudible) { return c->setMute(!isAudible); }},
        {"volume of its group", [](ZIRK::Channel *c, bool isAudible) { return groupOf(c)->setVolume(isAudible); }},
        {"volume of its sound's group",
         [](ZIRK::Channel *c, bool isAudible)
         {
             ZIRK::Sound *sound = nullptr;
             ZIRK::SoundGroup *group = nullptr;
             return c->getCurrentSound(&sound) == ZIRK_OK && sound->getSoundGroup(&group) == ZIRK_OK
                        ? group->setVolume(isAudible)
                        : ZIRK_ERR_BAD_HANDLE;
         }},
        {"priority", [](ZIRK::Channel *c, bool isAudible) { return c->setPriority(isAudible ? 100 : 256); }},
    };
    ZIRK::ChannelGroup *group = nullptr;
    ZIRK::SoundGroup *soundGroup = nullptr;
    ASSERT_EQ(engine->createChannelGroup("layers", &group), ZIRK_OK);
    ASSERT_EQ(engine->createSoundGroup("layers", &soundGroup), ZIRK_OK);
    ZIRK::Sound *layer = engine.sound(stereo(halfLevel, halfLevel), 48000, ZIRK_LOOP_NORMAL);
    ASSERT_EQ(layer->setSoundGroup(soundGroup), ZIRK_OK);
    playSilentLoops(kVoices);
    for (const auto &[what, setAudible] : changes)
    {
        ZIRK::Channel *channel = playPausedWithPriority(layer, 100);
        channel->setChannelGroup(group);
        channel->setPaused(false);
        engine.renderBlocks(1);
        EXPECT_EQ(setAudible(channel, false), ZIRK_OK);
        engine.renderBlocks(4);
        bool isVirtual = false;
        EXPECT_EQ(channel->isVirtual(&isVirtual), ZIRK_OK);
        EXPECT_TRUE(isVirtual) << what;
        EXPECT_EQ(setAudible(channel, true), ZIRK_OK);
        const Samples out = engine.renderBlocks(1).left();
        // The channel fades in over 64 samples.
        EXPECT_EQ(Samples(out.begin() + 64, out.end()), constant(0.5f, kBlock - 64)) << what;
        channel->stop();
    }
    EXPECT_EQ(group->release(), ZIRK_OK);
    EXPECT_EQ(soundGroup->release(), ZIRK_OK);
}

// Notes that are scheduled ahead need no voice until they begin. But each note must be heard from its first sample.
TEST_F(BusyVoices, AChannelThatWaitsForItsStartClockTakesNoVoice)
{
    constexpr int kNotes = 10, kFramesBetweenNotes = 12 * kBlock;
    const Samples hum = constant(0.25f, (kNotes + 3) * kFramesBetweenNotes);
    ZIRK::Channel *song = playPausedWithPriority(engine.sound(stereo(hum, hum)), 128);
    song->setPaused(false);
    engine.renderBlocks(1);
    uint64_t outputStart = 0; // time of the first frame of `expected`, on the clock of the master group
    ASSERT_EQ(song->getDSPClock(nullptr, &outputStart), ZIRK_OK);
    Samples expected(size_t(kNotes + 1) * kFramesBetweenNotes, 0.25f);
    // Two more notes play in this group, which starts after the other notes.
    ZIRK::ChannelGroup *delayedGroup = nullptr;
    ASSERT_EQ(engine->createChannelGroup("held", &delayedGroup), ZIRK_OK);
    const uint64_t groupStart = outputStart + kNotes * kFramesBetweenNotes;
    ASSERT_EQ(delayedGroup->setDelay(groupStart, 0, false), ZIRK_OK);
    for (int i = 1; i < kNotes; ++i)
    {
        ZIRK::Channel *note = playPausedWithPriority(shortSound, 100);
        EXPECT_EQ(note->setDelay(outputStart + uint64_t(i) * kFramesBetweenNotes, 0, false), ZIRK_OK);
        note->setPaused(false);
        std::fill_n(expected.begin() + i * kFramesBetweenNotes, kShortFrames, 0.75f);
    }
    for (int i = 0; i < 2; ++i)
    {
        ZIRK::Channel *note = playPausedWithPriority(shortSound, 100);
        EXPECT_EQ(note->setChannelGroup(delayedGroup), ZIRK_OK);
        note->setPaused(false);
    }
    std::fill_n(expected.begin() + kNotes * kFramesBetweenNotes, kShortFrames, 1.25f);
    EXPECT_LE(difference(engine.renderBlocks(int(expected.size()) / kBlock).left(), expected), 1e-6f);
    EXPECT_EQ(delayedGroup->release(), ZIRK_OK);
}

// Notes that begin soon already have their voices. A short sound must not wait for the next update, or it is over
// before anybody has heard it.
TEST_F(BusyVoices, ASoundIsHeardAtOnceWhileAllVoicesWaitForTheirStart)
{
    for (int i = 0; i < kVoices; ++i)
    {
        ZIRK::Channel *note = playPausedWithPriority(shortSound, 100);
        EXPECT_EQ(note->setDelay(8 * kBlock, 0, false), ZIRK_OK);
        EXPECT_EQ(note->setPaused(false), ZIRK_OK);
    }
    engine.renderBlocks(1);
    ZIRK::Channel *shot = playPausedWithPriority(shortSound, 128);
    EXPECT_EQ(shot->setPaused(false), ZIRK_OK);
    bool isVirtual = true;
    EXPECT_EQ(shot->isVirtual(&isVirtual), ZIRK_OK);
    EXPECT_FALSE(isVirtual);
}

// A group stops at the end of its delay window, and its channels lose their voices. When the host removes the delay
// window, the channels must get voices again in the next block, even if the host also changes the group's volume before
// the next update.
TEST_F(BusyVoices, ChannelsGetVoicesWhenTheDelayWindowOfTheirGroupIsRemoved)
{
    ZIRK::ChannelGroup *group = nullptr;
    uint64_t now = 0;
    ASSERT_EQ(engine->createChannelGroup("bus", &group), ZIRK_OK);
    ZIRK::Channel *channel =
        playPausedWithPriority(engine.sound(stereo(halfLevel, halfLevel), 48000, ZIRK_LOOP_NORMAL), 100);
    channel->setChannelGroup(group);
    channel->setPaused(false);
    engine.renderBlocks(1);
    ASSERT_EQ(group->getDSPClock(nullptr, &now), ZIRK_OK);
    EXPECT_EQ(group->setDelay(0, now + 100, false), ZIRK_OK);
    playSilentLoops(kVoices);
    engine.renderBlocks(6);
    bool isVirtual = false;
    EXPECT_EQ(channel->isVirtual(&isVirtual), ZIRK_OK);
    EXPECT_TRUE(isVirtual);

    EXPECT_EQ(group->setDelay(0, 0, false), ZIRK_OK);
    for (const float volume : {0.5f, 0.25f, 1.0f})
        EXPECT_EQ(group->setVolume(volume), ZIRK_OK);
    const Samples out = engine.renderBlocks(1).left();
    EXPECT_EQ(Samples(out.begin() + 64, out.end()), constant(0.5f, kBlock - 64));
    EXPECT_EQ(group->release(), ZIRK_OK);
}

TEST_F(BusyVoices, ASilentSoundHasAVoiceWhileASidechainUsesItsSignal)
{
    ZIRK::ChannelGroup *talkGroup = nullptr;
    ZIRK::DSP *sidechainSource = nullptr, *compressor = nullptr;
    ASSERT_EQ(engine->createChannelGroup("talk", &talkGroup), ZIRK_OK);
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_MIXER, &sidechainSource), ZIRK_OK);
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_COMPRESSOR, &compressor), ZIRK_OK);
    ASSERT_EQ(talkGroup->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, sidechainSource), ZIRK_OK);
    ASSERT_EQ(talkGroup->setVolume(0), ZIRK_OK);
    playSilentLoops(kVoices);
    ZIRK::Channel *channel = playPausedWithPriority(silentLoop, 100);
    channel->setChannelGroup(talkGroup);
    channel->setPaused(false);
    for (const bool usesSidechain : {false, true, false})
    {
        if (usesSidechain)
            EXPECT_EQ(compressor->addInput(sidechainSource, nullptr, ZIRK_DSPCONNECTION_TYPE_SIDECHAIN), ZIRK_OK);
        else
            EXPECT_EQ(compressor->disconnectAll(true, false), ZIRK_OK);
        engine.renderBlocks(6);
        bool isVirtual = usesSidechain;
        EXPECT_EQ(channel->isVirtual(&isVirtual), ZIRK_OK);
        EXPECT_EQ(isVirtual, !usesSidechain);
    }
    EXPECT_EQ(talkGroup->release(), ZIRK_OK);
    EXPECT_EQ(sidechainSource->release(), ZIRK_OK);
    EXPECT_EQ(compressor->release(), ZIRK_OK);
}

TEST_F(BusyVoices, EachUpdateReportsThatAChannelBecomesVirtualWhileItFadesOut)
{
    playSilentLoops(kVoices);
    ZIRK::Channel *channel = playPausedWithPriority(silentLoop, 100);
    channel->setCallback(recordCallback);
    channel->setPaused(false);
    for (const int silentBlocks : {1, 2, 3, 20})
    {
        engine.renderBlocks(4);
        gCallbacks.clear();
        channel->setVolume(0);
        engine.renderBlocks(silentBlocks);
        bool isVirtual = false;
        EXPECT_EQ(channel->isVirtual(&isVirtual), ZIRK_OK);
        EXPECT_EQ(isVirtual, silentBlocks >= 3);
        channel->setVolume(1);
        engine.renderBlocks(4);
        std::vector<std::pair<ZIRK_CHANNELCONTROL_CALLBACK_TYPE, intptr_t>> expected(
            size_t(std::min(silentBlocks, 3)), {ZIRK_CHANNELCONTROL_CALLBACK_VIRTUALVOICE, 1});
        expected.emplace_back(ZIRK_CHANNELCONTROL_CALLBACK_VIRTUALVOICE, 0);
        EXPECT_EQ(gCallbacks, expected) << silentBlocks;
    }
}

TEST_F(BusyVoices, ASoundThatStealsAChannelIsHeardFromItsFirstSample)
{
    playSilentLoops(16);
    engine.renderBlocks(4);
    for (int i = 0; i < 3; ++i)
        startAndExpectAllSamples(playPausedWithPriority(shortSound, 0), "all channels were in use");
}

// All sounds are equally important and last 1.5 blocks. New sounds start every two blocks.
TEST_F(BusyVoices, AVoiceIsFreeInTheBlockAfterItsSoundHasEnded)
{
    for (int repetition = 0; repetition < 3; ++repetition)
    {
        for (int i = 0; i < kVoices; ++i)
            engine.play(shortSound);
        EXPECT_EQ(engine.renderBlocks(2).left()[10], 0.5f * kVoices) << repetition;
    }
}

// During a pause all channels are silent, so their levels don't tell which channels should have the voices. After the
// pause the same channels must be heard as before.
TEST(VoicesAfterAPause, BelongToTheSameChannelsAsBefore)
{
    constexpr int kVoices = 4;
    const struct
    {
        const char *what;
        ZIRK_INITFLAGS flags;
        bool releasesGroup; // the inner group is released, not resumed
        bool pausesOuter;   // the outer group is paused, not the inner one
    } changes[] = {{"the group resumes", ZIRK_INIT_NORMAL, false, false},
                   {"the group resumes, and silent channels take no voice", ZIRK_INIT_VOL0_VIRTUAL, false, false},
                   {"the group is released", ZIRK_INIT_NORMAL, true, false},
                   {"the group is released inside a paused group", ZIRK_INIT_NORMAL, true, true}};
    for (const auto &[what, flags, releasesGroup, pausesOuter] : changes)
    {
        OfflineEngine engine{{.softwareChannels = kVoices, .flags = flags}};
        ZIRK::ChannelGroup *outerGroup = nullptr, *innerGroup = nullptr;
        EXPECT_EQ(engine->createChannelGroup("all", &outerGroup), ZIRK_OK);
        EXPECT_EQ(engine->createChannelGroup("game", &innerGroup), ZIRK_OK);
        EXPECT_EQ(outerGroup->addGroup(innerGroup), ZIRK_OK);
        ZIRK::Sound *hum = engine.sound(mono(constant(0.1f, kBlock)), 48000, ZIRK_LOOP_NORMAL);
        // The most important channels are silent. The others are audible, with falling volumes.
        for (int i = 0; i < 5 * kVoices; ++i)
        {
            ZIRK::Channel *channel = engine.playPaused(hum);
            channel->setChannelGroup(innerGroup);
            channel->setPriority(i < kVoices ? 0 : 200);
            channel->setVolume(i < kVoices ? 0 : 1 / float(i));
            channel->setPaused(false);
        }
        engine.renderBlocks(4);
        const Samples outputBefore = engine.renderBlocks(6).left();
        EXPECT_GT(outputBefore[0], 0.04f);
        EXPECT_EQ((pausesOuter ? outerGroup : innerGroup)->setPaused(true), ZIRK_OK);
        engine.renderBlocks(4);
        EXPECT_EQ(releasesGroup ? innerGroup->release() : innerGroup->setPaused(false), ZIRK_OK);
        for (const float sample : engine.renderBlocks(6).left())
            ASSERT_NEAR(sample, outputBefore[0], 1e-6f) << what;
    }
}

TEST(VoicesInABurst, TheLoudestSoundsAreHeard)
{
    constexpr int kVoices = 4, kSounds = 100;
    OfflineEngine engine{{.maxChannels = 2 * kSounds, .softwareChannels = kVoices}};
    ZIRK::Sound *sound = engine.sound(stereo(constant(0.1f, 40 * kBlock), constant(0.1f, 40 * kBlock)));
    float expectedLevel = 0;
    for (int i = 1; i <= kSounds; ++i) // each sound takes a voice from an earlier one
    {
        const float volume = float(i) / kSounds;
        ZIRK::Channel *channel = engine.playPaused(sound);
        channel->setVolume(volume);
        channel->setPaused(false);
        expectedLevel += i > kSounds - kVoices ? 0.1f * volume : 0;
    }
    for (const float level : engine.renderBlocks(4).left())
        ASSERT_NEAR(level, expectedLevel, 1e-5f);
}

TEST_F(BusyVoices, PausedChannelsGiveTheirVoicesToOthers)
{
    ZIRK::ChannelGroup *gameGroup = nullptr;
    EXPECT_EQ(engine->createChannelGroup("game", &gameGroup), ZIRK_OK);
    ZIRK::Sound *hum = engine.sound(mono(constant(0.1f, 40 * kBlock)), 48000, ZIRK_LOOP_NORMAL);
    ZIRK::Channel *gameChannels[kVoices];
    for (ZIRK::Channel *&channel : gameChannels)
    {
        channel = playPausedWithPriority(hum, 100);
        EXPECT_EQ(channel->setChannelGroup(gameGroup), ZIRK_OK);
        channel->setPaused(false);
    }
    const float levelBefore = engine.renderBlocks(4).left().back();
    gameGroup->setPaused(true);
    engine.renderBlocks(1);
    for (int i = 0; i < kVoices; ++i)
        startAndExpectAllSamples(playPausedWithPriority(shortSound, 128), "in a pause menu");
    ZIRK::Channel *menuChannel = playPausedWithPriority(silentLoop, 128);
    menuChannel->setPaused(false);
    engine.renderBlocks(4);

    gameGroup->setPaused(false);
    EXPECT_EQ(engine.renderBlocks(1).left().back(), levelBefore) << "all of them resume in the same block";
    EXPECT_EQ(gameGroup->release(), ZIRK_OK);
}

// When the pitch of a group becomes 0, its channels fade out. Such a channel must lose its voice without a click. When
// the pitch rises again, the channel must get a voice without a click, even if another channel moves to a different
// group at the same time.
TEST_F(BusyVoices, AChannelAtPitch0LosesAndRegainsItsVoiceWithoutAClick)
{
    ZIRK::ChannelGroup *masterGroup = nullptr, *gameGroup = nullptr, *menuGroup = nullptr;
    EXPECT_EQ(engine->getMasterChannelGroup(&masterGroup), ZIRK_OK);
    ZIRK::Sound *hum = engine.sound(mono(constant(0.5f, kBlock)), 48000, ZIRK_LOOP_NORMAL);
    for (const bool becomesImportant : {false, true})
    {
        EXPECT_EQ(engine->createChannelGroup("game", &gameGroup), ZIRK_OK);
        EXPECT_EQ(engine->createChannelGroup("menu", &menuGroup), ZIRK_OK);
        ZIRK::Channel *channel = playPausedWithPriority(hum, 200), *menuChannels[kVoices];
        channel->setChannelGroup(gameGroup);
        channel->setPaused(false);
        engine.renderBlocks(2);
        gameGroup->setPitch(0);
        for (ZIRK::Channel *&menuChannel : menuChannels)
            (menuChannel = playPausedWithPriority(hum, 100))->setPaused(false);
        float lastSample = engine.renderBlocks(6).left().back();
        bool isVirtual = false;
        EXPECT_EQ(channel->isVirtual(&isVirtual), ZIRK_OK);
        EXPECT_TRUE(isVirtual);

        gameGroup->setPitch(1);
        menuChannels[0]->setChannelGroup(menuGroup);
        if (becomesImportant)
            channel->setPriority(0);
        for (const float sample : engine.renderBlocks(4).left())
            ASSERT_NEAR(sample, std::exchange(lastSample, sample), 1.0f / 64) << becomesImportant;
        masterGroup->stop();
        EXPECT_EQ(gameGroup->release(), ZIRK_OK);
        EXPECT_EQ(menuGroup->release(), ZIRK_OK);
    }
}

TEST_F(BusyVoices, AResumedStreamIsHeardInTheNextBlock)
{
    const Samples risingValues = count(100 * kBlock);
    const Signal song = stereo(risingValues, risingValues);
    ZIRK::Channel *music = playPausedWithPriority(engine.sound(song, 48000, ZIRK_CREATESTREAM), 0);
    music->setPaused(false);
    engine.renderBlocks(40);
    music->setPaused(true);
    playSilentLoops(kVoices);
    engine.renderBlocks(4);
    bool isVirtual = false;
    EXPECT_EQ(music->isVirtual(&isVirtual), ZIRK_OK);
    EXPECT_TRUE(isVirtual);
    music->setPaused(false);
    const Samples out = engine.renderBlocks(1).left();
    EXPECT_EQ(Samples(out.begin() + 64, out.end()), song.left(40 * kBlock + 64, 41 * kBlock)) << "after a fade-in";
}

TEST(BusyDecoders, AMoreImportantSoundIsHeardFromItsFirstSample)
{
    constexpr int kDecoders = 32; // default number of decoders
    OfflineEngine engine{{.maxChannels = 2 * kDecoders}};
    ZIRK::Sound *sound = nullptr;
    ASSERT_EQ(engine->createSound(ZIRK_TEST_DATA "/ima_mono.wav", ZIRK_CREATECOMPRESSEDSAMPLE, nullptr, &sound),
              ZIRK_OK);
    ZIRK::Channel *onlyChannel = engine.play(sound);
    const Samples expected = engine.renderBlocks(2).left();
    EXPECT_GT(peak(expected), 0.1f);
    onlyChannel->stop();
    for (int i = 0; i < kDecoders; ++i)
    {
        ZIRK::Channel *channel = engine.playPaused(sound);
        channel->setMode(ZIRK_LOOP_NORMAL);
        channel->setVolume(0);
        channel->setPaused(false);
    }
    engine.renderBlocks(4);
    engine.play(sound);
    EXPECT_EQ(engine.renderBlocks(2).left(), expected);
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

// No voice was free, so a loop has become virtual. The loop must keep its loop count, even if the host reads the count
// before the next block is mixed.
TEST(TooFewVoices, AVirtualLoopKeepsItsLoopCount)
{
    OfflineEngine engine{{.softwareChannels = 1}};
    const auto makeLoop = [&] { return engine.sound(mono(constant(1, 100 * kBlock)), 48000, ZIRK_LOOP_NORMAL); };
    ZIRK::Channel *moreImportant = engine.play(makeLoop());
    moreImportant->setPriority(0);
    ZIRK::Channel *channel = engine.play(makeLoop());
    EXPECT_EQ(channel->setLoopCount(2), ZIRK_OK);
    engine.renderBlocks(6);
    channel->setPaused(true);
    engine.renderBlocks(1);
    moreImportant->stop();
    engine.renderBlocks(1);
    channel->setPaused(false);
    int loopCount = 0;
    EXPECT_EQ(channel->getLoopCount(&loopCount), ZIRK_OK);
    EXPECT_EQ(loopCount, 2);
}

TEST(TooFewVoices, AVirtualBidirectionalLoopSwitchedToNormalPlaysForwards)
{
    OfflineEngine engine{{.softwareChannels = 1}};
    const auto makeLoop = [&](int blocks)
    { return engine.sound(mono(constant(1, blocks * kBlock)), 48000, ZIRK_LOOP_BIDIRECTIONAL); };
    ZIRK::Channel *moreImportant = engine.play(makeLoop(100));
    moreImportant->setPriority(0);
    ZIRK::Channel *channel = engine.play(makeLoop(10));
    engine.renderBlocks(14);
    channel->setPaused(true);
    engine.renderBlocks(1);
    moreImportant->stop();
    engine.renderBlocks(1);
    unsigned int positionBefore = 0, positionAfter = 0;
    EXPECT_EQ(channel->getPosition(&positionBefore, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    channel->setPaused(false);
    EXPECT_EQ(channel->setMode(ZIRK_LOOP_NORMAL), ZIRK_OK);
    engine.renderBlocks(1);
    EXPECT_EQ(channel->getPosition(&positionAfter, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(positionAfter, positionBefore + kBlock) << "forwards";
}

// The sound plays backwards from frame 100, so it ends after about 100 samples of the group's clock. Its delay window
// ends a few samples later, or much later.
TEST(TooFewVoices, AVirtualSoundPlayedBackwardsEndsInItsDelayWindow)
{
    for (const unsigned windowLength : {110u, 100u * kBlock})
    {
        OfflineEngine engine{{.softwareChannels = 0}};
        ZIRK::Channel *channel = engine.playPaused(engine.sound(mono(constant(1, kBlock))));
        EXPECT_EQ(groupOf(channel)->setPitch(0.5f), ZIRK_OK);
        EXPECT_EQ(channel->setPosition(100, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(channel->setFrequency(-48000), ZIRK_OK);
        uint64_t clock = 0, groupClock = 0;
        EXPECT_EQ(channel->getDSPClock(&clock, &groupClock), ZIRK_OK);
        EXPECT_EQ(channel->setDelay(0, groupClock + windowLength), ZIRK_OK);
        channel->setPaused(false);
        engine.renderBlocks(2);
        bool isPlaying = true;
        channel->isPlaying(&isPlaying);
        EXPECT_FALSE(isPlaying) << windowLength;
    }
}

TEST(TooFewVoices, ASoundAdvancesSilentlyWithoutAnyVoice)
{
    OfflineEngine engine{{.softwareChannels = 0}};
    ZIRK::Channel *channel = engine.play(engine.sound(mono(constant(1, 4 * kBlock))));
    ASSERT_NE(channel, nullptr);
    EXPECT_EQ(peak(engine.renderBlocks(2).left()), 0);
    unsigned int position = 0;
    EXPECT_EQ(channel->getPosition(&position, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(position, 2u * kBlock);
}

TEST(SilentChannels, TakeNoVoiceFromOthers)
{
    OfflineEngine engine{{.softwareChannels = 2, .flags = ZIRK_INIT_STREAM_FROM_UPDATE | ZIRK_INIT_VOL0_VIRTUAL}};
    ZIRK::Sound *sound = engine.sound(mono(constant(1, 40 * kBlock)));
    // The index of a sound is its priority. The audible sound gets one of the two voices, and the more important one of
    // the silent sounds gets the other voice.
    const struct
    {
        float volume;
        bool isVirtual;
    } cases[] = {{0, false}, {0, true}, {1, false}};
    ZIRK::Channel *channels[std::size(cases)];
    for (size_t i = 0; i < std::size(cases); ++i)
    {
        channels[i] = engine.playPaused(sound);
        channels[i]->setPriority(int(i));
        channels[i]->setVolume(cases[i].volume);
        channels[i]->setPaused(false);
    }
    engine.renderBlocks(6);
    for (size_t i = 0; i < std::size(cases); ++i)
    {
        bool isVirtual = !cases[i].isVirtual;
        channels[i]->isVirtual(&isVirtual);
        EXPECT_EQ(isVirtual, cases[i].isVirtual) << i;
    }
}

TEST_F(VirtualVoices, AFadedOutChannelGetsNoVoice)
{
    const Samples ones = constant(1, 40 * kBlock);
    ZIRK::Channel *moreImportant = engine.playPaused(engine.sound(stereo(ones, ones)));
    moreImportant->setPriority(0);
    moreImportant->setPaused(false);
    ZIRK::Channel *fading = engine.play(engine.sound(stereo(ones, ones)));
    ZIRK::Channel *quieter = engine.play(engine.sound(stereo(ones, ones)));
    quieter->setVolume(0.5f);
    engine.renderBlocks(6);
    uint64_t now = 0;
    EXPECT_EQ(fading->getDSPClock(nullptr, &now), ZIRK_OK);
    fading->addFadePoint(now, 1);
    fading->addFadePoint(now + 4 * kBlock, 0);
    engine.renderBlocks(8);
    float audibility = 1;
    EXPECT_EQ(fading->getAudibility(&audibility), ZIRK_OK);
    EXPECT_EQ(audibility, 0);
    moreImportant->stop();
    EXPECT_EQ(engine.renderBlocks(1).left().back(), 0.5f);
}

TEST_F(VirtualVoices, AScheduledSoundThatStartsAtFrame1000GetsAVoice)
{
    const Samples ones = constant(1, 40 * kBlock), zeros = silence(60 * kBlock);
    engine.play(engine.sound(stereo(zeros, zeros)));
    ZIRK::Channel *previous = engine.playPaused(engine.sound(stereo(ones, ones)));
    previous->setPriority(0);
    previous->setPaused(false);
    engine.renderBlocks(4);
    previous->stop();
    engine.renderBlocks(4);
    // This sound uses the same channel as `previous`.
    ZIRK::Channel *scheduled = engine.playPaused(engine.sound(mono(ones), 48000, ZIRK_3D));
    uint64_t now = 0;
    EXPECT_EQ(scheduled->getDSPClock(nullptr, &now), ZIRK_OK);
    EXPECT_EQ(scheduled->setDelay(now + 20 * kBlock, 0), ZIRK_OK);
    EXPECT_EQ(scheduled->setPosition(1000, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(scheduled->setPriority(0), ZIRK_OK);
    EXPECT_EQ(scheduled->setPaused(false), ZIRK_OK);
    engine.renderBlocks(5);
    EXPECT_TRUE(isVirtual(scheduled));
    engine.renderBlocks(15);
    const Samples heard = engine.renderBlocks(1).left();
    EXPECT_GT(heard.back(), 0.5f);
    for (int i = 0; i < 64; ++i)
        ASSERT_NEAR(heard[i], heard.back() * float(i) / 64, 0.02f) << i;
}

// A wall occludes a 3D sound completely, so the sound must not keep a voice. That must also be true when the sound's 3D
// level is 0, which means that the sound isn't panned by its position.
TEST_F(VirtualVoices, AFullyOccludedSoundKeepsNoVoice)
{
    const Samples ones = constant(1, 40 * kBlock);
    ZIRK::ChannelGroup *house = nullptr;
    ASSERT_EQ(engine->createChannelGroup("house", &house), ZIRK_OK);
    EXPECT_EQ(house->setMode(ZIRK_3D), ZIRK_OK);
    ZIRK::Channel *radio = engine.playPaused(engine.sound(mono(ones), 48000, ZIRK_3D));
    EXPECT_EQ(radio->setPriority(0), ZIRK_OK);
    EXPECT_EQ(radio->setPaused(false), ZIRK_OK);
    ZIRK::Channel *other = engine.play(engine.sound(stereo(ones, ones)));
    // First the channel itself is occluded, then its group.
    for (ZIRK::ChannelControl *occluded : {static_cast<ZIRK::ChannelControl *>(radio), //
                                           static_cast<ZIRK::ChannelControl *>(house)})
    {
        engine.renderBlocks(4);
        EXPECT_TRUE(isVirtual(other));
        EXPECT_EQ(occluded->set3DLevel(0), ZIRK_OK);
        EXPECT_EQ(occluded->set3DOcclusion(1, 1), ZIRK_OK);
        EXPECT_EQ(engine.renderBlocks(6).left().back(), 1);
        EXPECT_EQ(occluded->set3DOcclusion(0, 0), ZIRK_OK);
        EXPECT_EQ(radio->setChannelGroup(house), ZIRK_OK);
    }
}

// A compressor uses the signal of a group as its sidechain. When the sounds in the group are completely occluded, the
// compressor gets only silence from them, so they need no voices.
TEST_F(VirtualVoices, AFullyOccludedSoundKeepsNoVoiceForASidechain)
{
    ZIRK::ChannelGroup *outerGroup = nullptr, *innerGroup = nullptr;
    ASSERT_EQ(engine->createChannelGroup("effects", &outerGroup), ZIRK_OK);
    ASSERT_EQ(engine->createChannelGroup("room", &innerGroup), ZIRK_OK);
    ASSERT_EQ(outerGroup->addGroup(innerGroup, true, nullptr), ZIRK_OK);
    const Samples ones = constant(1, 100 * kBlock);
    ZIRK::Channel *groupedChannel = engine.playPaused(engine.sound(mono(ones), 48000, ZIRK_3D));
    ASSERT_EQ(groupedChannel->setChannelGroup(innerGroup), ZIRK_OK);
    ASSERT_EQ(groupedChannel->setPriority(0), ZIRK_OK);
    ASSERT_EQ(groupedChannel->setPaused(false), ZIRK_OK);
    ZIRK::Channel *otherChannel = engine.play(engine.sound(stereo(ones, ones)));
    for (ZIRK::ChannelGroup *sidechainSource : {outerGroup, innerGroup})
    {
        ZIRK::DSP *compressor = nullptr, *head = nullptr;
        ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_COMPRESSOR, &compressor), ZIRK_OK);
        ASSERT_EQ(sidechainSource->getDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, &head), ZIRK_OK);
        ASSERT_EQ(compressor->addInput(head, nullptr, ZIRK_DSPCONNECTION_TYPE_SIDECHAIN), ZIRK_OK);
        // First the channel itself is occluded, then its group.
        for (ZIRK::ChannelControl *occluded : {static_cast<ZIRK::ChannelControl *>(groupedChannel), //
                                               static_cast<ZIRK::ChannelControl *>(innerGroup)})
        {
            engine.renderBlocks(6);
            EXPECT_TRUE(isVirtual(otherChannel));
            EXPECT_EQ(occluded->set3DOcclusion(1, 1), ZIRK_OK);
            engine.renderBlocks(6);
            EXPECT_FALSE(isVirtual(otherChannel));
            EXPECT_EQ(occluded->set3DOcclusion(0, 0), ZIRK_OK);
        }
        EXPECT_EQ(compressor->release(), ZIRK_OK);
    }
}

// A radio plays in a muted room, but the radio's fader also sends the signal to a unit of the host. So the radio needs
// its voice, unless its own volume is 0.
TEST(SilentChannels, AChannelInAMutedGroupKeepsItsVoiceForASendAfterTheFader)
{
    OfflineEngine engine{{.flags = ZIRK_INIT_STREAM_FROM_UPDATE | ZIRK_INIT_VOL0_VIRTUAL}};
    ZIRK::ChannelGroup *room = nullptr, *radio = nullptr;
    ZIRK::DSP *fader = nullptr, *hostUnit = nullptr;
    ASSERT_EQ(engine->createChannelGroup("room", &room), ZIRK_OK);
    ASSERT_EQ(engine->createChannelGroup("radio", &radio), ZIRK_OK);
    ASSERT_EQ(room->addGroup(radio, false, nullptr), ZIRK_OK);
    ASSERT_EQ(room->setMute(true), ZIRK_OK);
    ZIRK::Channel *channel = engine.playPaused(engine.sound(mono(constant(1, 100 * kBlock))));
    ASSERT_EQ(channel->setChannelGroup(radio), ZIRK_OK);
    ASSERT_EQ(channel->setPaused(false), ZIRK_OK);
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_MIXER, &hostUnit), ZIRK_OK);
    ASSERT_EQ(radio->getDSP(ZIRK_CHANNELCONTROL_DSP_FADER, &fader), ZIRK_OK);
    ASSERT_EQ(hostUnit->addInput(fader, nullptr, ZIRK_DSPCONNECTION_TYPE_SEND), ZIRK_OK);
    for (const float volume : {1.0f, 0.0f, 0.5f}) // volume of the radio
    {
        ASSERT_EQ(radio->setVolume(volume), ZIRK_OK);
        engine.renderBlocks(6);
        bool isVirtual = volume != 0;
        EXPECT_EQ(channel->isVirtual(&isVirtual), ZIRK_OK);
        EXPECT_EQ(isVirtual, volume == 0);
    }
    for (ZIRK::ChannelGroup *group : {radio, room})
        EXPECT_EQ(group->release(), ZIRK_OK);
    EXPECT_EQ(hostUnit->release(), ZIRK_OK);
}

// A machine is too far away to be heard directly. But before the fader of its group, the signal is also sent to a
// radio, and the radio is heard.
TEST(SilentChannels, ADistantGroupKeepsItsVoicesForASendBeforeTheFader)
{
    // First the send is before the group's fader, then after it. After the fader, the signal is silent.
    for (const int sendIndex : {ZIRK_CHANNELCONTROL_DSP_TAIL, ZIRK_CHANNELCONTROL_DSP_HEAD})
    {
        OfflineEngine engine{{.flags = ZIRK_INIT_STREAM_FROM_UPDATE | ZIRK_INIT_VOL0_VIRTUAL}};
        ZIRK::ChannelGroup *machine = nullptr, *radio = nullptr;
        ZIRK::DSP *send = nullptr, *returnUnit = nullptr;
        int returnId = 0;
        ASSERT_EQ(engine->createChannelGroup("machine", &machine), ZIRK_OK);
        ASSERT_EQ(engine->createChannelGroup("radio", &radio), ZIRK_OK);
        ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_RETURN, &returnUnit), ZIRK_OK);
        ASSERT_EQ(radio->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, returnUnit), ZIRK_OK);
        ASSERT_EQ(returnUnit->getParameterInt(ZIRK_DSP_RETURN_ID, &returnId, nullptr, 0), ZIRK_OK);
        ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_SEND, &send), ZIRK_OK);
        ASSERT_EQ(send->setParameterInt(ZIRK_DSP_SEND_RETURN_ID, returnId), ZIRK_OK);
        ASSERT_EQ(machine->addDSP(sendIndex, send), ZIRK_OK);
        const ZIRK_VECTOR farAway = {0, 0, 50};
        ASSERT_EQ(machine->setMode(ZIRK_3D | ZIRK_3D_ROLLOFF_LINEAR), ZIRK_OK);
        ASSERT_EQ(machine->set3DMinMaxDistance(1, 20), ZIRK_OK);
        ASSERT_EQ(machine->set3DAttributes(&farAway, nullptr), ZIRK_OK);

        ZIRK::Channel *channel = engine.playPaused(engine.sound(mono(constant(1, 512)), 48000, ZIRK_LOOP_NORMAL));
        ASSERT_EQ(channel->setChannelGroup(machine), ZIRK_OK);
        ASSERT_EQ(channel->setPaused(false), ZIRK_OK);
        const float level = engine.renderBlocks(10).left().back();
        const bool isHeard = sendIndex == ZIRK_CHANNELCONTROL_DSP_TAIL;
        EXPECT_NEAR(level, isHeard ? std::sqrt(0.5f) : 0, 1e-3f);
        bool isVirtual = isHeard;
        EXPECT_EQ(channel->isVirtual(&isVirtual), ZIRK_OK);
        EXPECT_EQ(isVirtual, !isHeard);
        for (ZIRK::DSP *unit : {send, returnUnit})
        {
            for (ZIRK::ChannelGroup *group : {machine, radio})
                group->removeDSP(unit);
            EXPECT_EQ(unit->release(), ZIRK_OK);
        }
        for (ZIRK::ChannelGroup *group : {machine, radio})
            EXPECT_EQ(group->release(), ZIRK_OK);
    }
}

// The sound group allows one audible sound. A new sound that is louder than the one which plays must be heard instead.
TEST(FullSoundGroup, ALouderSoundIsHeardFromItsFirstSample)
{
    for (const ZIRK_INITFLAGS flags : {0, ZIRK_INIT_VOL0_VIRTUAL})
    {
        OfflineEngine engine{{.softwareChannels = 1, .flags = ZIRK_INIT_STREAM_FROM_UPDATE | flags}};
        ZIRK::SoundGroup *shots = nullptr;
        ASSERT_EQ(engine->createSoundGroup("shots", &shots), ZIRK_OK);
        ASSERT_EQ(shots->setMaxAudible(1), ZIRK_OK);
        ASSERT_EQ(shots->setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR_MUTE), ZIRK_OK);
        const Samples ones = constant(1, 20 * kBlock), zeros = silence(20 * kBlock);
        ZIRK::Sound *silentShot = engine.sound(stereo(zeros, zeros)), *audibleShot = engine.sound(stereo(ones, ones));
        silentShot->setSoundGroup(shots);
        audibleShot->setSoundGroup(shots);
        engine.play(silentShot)->setVolume(0.5f);
        engine.renderBlocks(4);
        engine.play(audibleShot);
        EXPECT_EQ(engine.renderBlocks(4).left(), constant(1, 4 * kBlock)) << flags;
    }
}

// The sound group allows one audible sound. A sound that the host pauses before its first block must not count for this
// limit, even if it is more important than the sound that plays.
TEST(FullSoundGroup, APausedSoundDoesNotCountForTheLimit)
{
    for (const bool isGroupPaused : {false, true})
    {
        OfflineEngine engine;
        ZIRK::SoundGroup *shots = nullptr;
        ZIRK::ChannelGroup *gameGroup = nullptr;
        ASSERT_EQ(engine->createSoundGroup("shots", &shots), ZIRK_OK);
        ASSERT_EQ(engine->createChannelGroup("game", &gameGroup), ZIRK_OK);
        ASSERT_EQ(shots->setMaxAudible(1), ZIRK_OK);
        ASSERT_EQ(shots->setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR_MUTE), ZIRK_OK);
        const Samples ones = constant(1, 20 * kBlock);
        ZIRK::Sound *shot = engine.sound(stereo(ones, ones));
        shot->setSoundGroup(shots);
        engine.play(shot)->setPriority(200);
        ZIRK::Channel *pausedChannel = nullptr;
        ASSERT_EQ(engine->playSound(shot, gameGroup, false, &pausedChannel), ZIRK_OK);
        isGroupPaused ? gameGroup->setPaused(true) : pausedChannel->setPaused(true);
        EXPECT_EQ(engine.renderBlocks(4).left(), constant(1, 4 * kBlock)) << isGroupPaused;
    }
}

// The sound group allows one audible sound and mutes the quieter one. When the quieter sound resumes after a pause, it
// must be muted from its first sample, not fade out from its full level.
TEST(FullSoundGroup, AQuieterSoundThatResumesStaysMuted)
{
    OfflineEngine engine;
    ZIRK::SoundGroup *shots = nullptr;
    ASSERT_EQ(engine->createSoundGroup("shots", &shots), ZIRK_OK);
    ASSERT_EQ(shots->setMaxAudible(1), ZIRK_OK);
    ASSERT_EQ(shots->setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR_MUTE), ZIRK_OK);
    ASSERT_EQ(shots->setMuteFadeSpeed(0.03f), ZIRK_OK);
    const Samples ones = constant(1, 20 * kBlock);
    ZIRK::Sound *shot = engine.sound(stereo(ones, ones));
    shot->setSoundGroup(shots);
    ZIRK::Channel *quieter = engine.play(shot);
    EXPECT_EQ(quieter->setVolume(0.5f), ZIRK_OK);
    EXPECT_EQ(quieter->setPaused(true), ZIRK_OK);
    engine.renderBlocks(1);
    engine.play(shot);
    engine.renderBlocks(8);
    EXPECT_EQ(quieter->setPaused(false), ZIRK_OK);
    EXPECT_EQ(engine.renderBlocks(4).left(), constant(1, 4 * kBlock));
}

// A sound that becomes inaudible must immediately give its voice to a new sound. The next update would be too late,
// because the device plays more blocks before it.
TEST_F(VirtualVoices, ANewSoundTakesTheVoiceOfASilencedOneBeforeTheNextUpdate)
{
    ZIRK::ChannelGroup *gameGroup = nullptr;
    ASSERT_EQ(engine->createChannelGroup("game", &gameGroup), ZIRK_OK);
    ZIRK::Channel *channel = engine.play(sound);
    channel->setChannelGroup(gameGroup);
    const struct
    {
        const char *what;
        std::function<ZIRK_RESULT(ZIRK::ChannelControl *, bool)> setAudible;
    } changes[] = {
        {"pause", [](ZIRK::ChannelControl *c, bool isAudible) { return c->setPaused(!isAudible); }},
        {"mute", [](ZIRK::ChannelControl *c, bool isAudible) { return c->setMute(!isAudible); }},
        {"volume", [](ZIRK::ChannelControl *c, bool isAudible) { return c->setVolume(isAudible ? 1 : 0.1f); }}};
    for (const auto &[what, setAudible] : changes)
        for (ZIRK::ChannelControl *object : std::initializer_list<ZIRK::ChannelControl *>{channel, gameGroup})
        {
            engine.renderBlocks(4);
            EXPECT_FALSE(isVirtual(channel)) << what;
            EXPECT_EQ(setAudible(object, false), ZIRK_OK);
            ZIRK::Channel *newChannel = engine.play(sound);
            EXPECT_FALSE(isVirtual(newChannel)) << what;
            EXPECT_EQ(newChannel->stop(), ZIRK_OK);
            EXPECT_EQ(setAudible(object, true), ZIRK_OK);
        }
}

// With a device, the mixer renders several blocks between two updates. A new louder sound must be heard in these
// blocks, too.
TEST_F(DeviceTest, AFullSoundGroupPlaysALouderSoundBeforeTheNextUpdate)
{
    device.method = ZIRK_OUTPUT_METHOD_BUFFERED;
    start();
    ZIRK::SoundGroup *shots = nullptr;
    ASSERT_EQ(system->createSoundGroup("shots", &shots), ZIRK_OK);
    EXPECT_EQ(shots->setMaxAudible(1), ZIRK_OK);
    EXPECT_EQ(shots->setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR_MUTE), ZIRK_OK);
    // The last sound is the quietest, so the full group mutes it.
    for (const auto &[level, volume] : {std::pair{0.0f, 0.5f}, {1.0f, 1.0f}, {0.25f, 0.25f}})
    {
        const Samples shot = constant(level, 1000 * kBlock);
        ZIRK::Sound *shotSound = sound(stereo(shot, shot));
        ZIRK::Channel *channel = nullptr;
        EXPECT_EQ(shotSound->setSoundGroup(shots), ZIRK_OK);
        ASSERT_EQ(system->playSound(shotSound, nullptr, true, &channel), ZIRK_OK);
        EXPECT_EQ(channel->setVolume(volume), ZIRK_OK);
        EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
        waitForMixedFrames(8 * kBlock);
    }
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK); // stops the device
    const Samples heard = device.played.left();
    const auto firstAudible = std::find_if(heard.begin(), heard.end(), [](float sample) { return sample != 0; });
    ASSERT_GE(heard.end() - firstAudible, 12 * kBlock);
    EXPECT_EQ(Samples(firstAudible, firstAudible + 12 * kBlock), constant(1, 12 * kBlock));
    EXPECT_EQ(shots->release(), ZIRK_OK);
}

// Behind a wall, only the reverb of a sound is heard, and the sound needs a voice for it. But if the sound is muted or
// too far away, its reverb is silent as well, and the sound must not keep its voice.
TEST_F(VirtualVoices, AMutedSoundKeepsNoVoiceForItsReverb)
{
    const ZIRK_REVERB_PROPERTIES room = {1500, 7, 11, 5000, 83, 100, 100, 250, 0, 14500, 96, -8};
    ASSERT_EQ(engine->setReverbProperties(0, &room), ZIRK_OK);
    const Samples ones = constant(1, 40 * kBlock);
    ZIRK::SoundGroup *steps = nullptr;
    ASSERT_EQ(engine->createSoundGroup("steps", &steps), ZIRK_OK);
    ASSERT_EQ(steps->setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR_MUTE), ZIRK_OK);
    ZIRK::Sound *step = engine.sound(mono(ones), 48000, ZIRK_3D | ZIRK_3D_ROLLOFF_LINEAR);
    ASSERT_EQ(step->setSoundGroup(steps), ZIRK_OK);
    ZIRK::Channel *occluded = engine.playPaused(step);
    EXPECT_EQ(occluded->setPriority(0), ZIRK_OK);
    EXPECT_EQ(occluded->set3DOcclusion(1, 0), ZIRK_OK);
    EXPECT_EQ(occluded->setPaused(false), ZIRK_OK);
    ZIRK::Channel *other = engine.play(engine.sound(stereo(ones, ones)));
    const auto expectOtherIsVirtual = [&](bool expected, const char *when)
    {
        engine.renderBlocks(6);
        EXPECT_EQ(isVirtual(other), expected) << when;
    };
    expectOtherIsVirtual(true, "behind a wall");
    steps->setMaxAudible(0);
    expectOtherIsVirtual(false, "in a full sound group");
    steps->setMaxAudible(-1);
    expectOtherIsVirtual(true, "in a sound group without a limit");
    steps->setVolume(0);
    expectOtherIsVirtual(false, "in a silent sound group");
    steps->setVolume(1);
    const ZIRK_VECTOR far = {0, 0, 20000};
    occluded->set3DAttributes(&far, nullptr);
    expectOtherIsVirtual(false, "too far away");
}

// What a host can observe of a channel while it plays one sound. A virtual channel must give the same history as one
// that always has a voice.
struct ChannelHistory
{
    struct Event
    {
        int block;
        ZIRK_CHANNELCONTROL_CALLBACK_TYPE type;
        intptr_t data; // first data value of the callback, for example the index of a sync point
        bool operator==(const Event &) const = default;
    };
    // The position after each block, in frames; UINT32_MAX before the channel starts and after it ends.
    std::vector<unsigned int> positions;
    std::vector<Event> events;
    Samples heard; // output from the block kFirstComparedBlock on
};
constexpr int kFirstComparedBlock = 24; // from this block on, the channel has a voice in each case
constexpr int kCallBlock = 6;           // the host makes its call before this block

using ChannelCall = void (*)(ZIRK::Channel *);
// A test case: the mode of the sound, and what the host calls before the channel starts and while it plays.
struct HostCall
{
    const char *name;
    ZIRK_MODE mode;           // of the sound
    ChannelCall beforeStart;  // called before the channel starts
    ChannelCall whilePlaying; // called before the block kCallBlock
};

// The channel has no voice from the block `from` until the block `to`, because a more important channel plays.
struct VoiceLoss
{
    int from, to;
};

// Plays a sound in 39 blocks, numbered from -1. The channel starts in block 0. `kind` is ZIRK_CREATESAMPLE or
// ZIRK_CREATESTREAM.
ChannelHistory recordHistory(const HostCall &call, ZIRK_MODE kind, const VoiceLoss &loss)
{
    OfflineEngine engine({.softwareChannels = 1});
    const Samples risingValues = count(kind & ZIRK_CREATESTREAM ? 30000 : 15000), zeros = silence(100 * kBlock);
    const Signal signal = stereo(risingValues, risingValues); // a stream reads this memory while it plays
    ZIRK::Sound *silentSound = engine.sound(stereo(zeros, zeros));
    ZIRK::Sound *sound = engine.sound(signal, 48000, ZIRK_MODE(call.mode | kind));
    ZIRK_SYNCPOINT *syncPoint = nullptr;
    for (const unsigned int offset : {900, 5000, 5100})
        EXPECT_EQ(sound->addSyncPoint(offset, ZIRK_TIMEUNIT_PCM, "", &syncPoint), ZIRK_OK);

    ZIRK::Channel *channel = nullptr, *moreImportant = nullptr;
    ChannelHistory history;
    gCallbacks.clear();
    for (int block = -1; block < 38; ++block)
    {
        if (block == loss.from)
        {
            moreImportant = engine.playPaused(silentSound);
            moreImportant->setPriority(0);
            moreImportant->setPaused(false);
        }
        if (block == loss.to)
            moreImportant->stop();
        if (block == 0)
        {
            channel = engine.playPaused(sound);
            channel->setCallback(recordCallback);
            call.beforeStart(channel);
            channel->setPaused(false);
        }
        if (block == kCallBlock)
            call.whilePlaying(channel);

        const Samples out = engine.renderBlocks(1).left();
        if (block >= kFirstComparedBlock)
            history.heard.insert(history.heard.end(), out.begin(), out.end());
        unsigned int position = UINT32_MAX; // the value if the channel does not play
        if (channel)
            channel->getPosition(&position, ZIRK_TIMEUNIT_PCM);
        history.positions.push_back(position);
        for (const auto &[type, data] : gCallbacks)
            if (type != ZIRK_CHANNELCONTROL_CALLBACK_VIRTUALVOICE)
                history.events.push_back({block, type, data});
        gCallbacks.clear();
    }
    return history;
}

// Sets the delay window of a channel. `start` and `end` are in samples from now on; 0: none. At `end` the channel stops
// if `stops` is true, otherwise it pauses.
void setDelayWindow(ZIRK::Channel *channel, int start, int end, bool stops)
{
    uint64_t clock = 0, groupClock = 0;
    EXPECT_EQ(channel->getDSPClock(&clock, &groupClock), ZIRK_OK);
    EXPECT_EQ(channel->setDelay(start ? groupClock + start : 0, end ? groupClock + end : 0, stops), ZIRK_OK);
}
// Lets the channel loop the frames from `start` to `end` - 1.
void setLoop(ZIRK::Channel *channel, int start, int end)
{
    EXPECT_EQ(channel->setLoopPoints(start, ZIRK_TIMEUNIT_PCM, end - 1, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
}
void moveIn3D(ZIRK::Channel *channel)
{
    const ZIRK_VECTOR position = {3, 0, 2}, velocity = {30, 0, 0};
    EXPECT_EQ(channel->set3DAttributes(&position, &velocity), ZIRK_OK);
}

using Channel = ZIRK::Channel;
const ChannelCall kNoCall = [](Channel *) {};
const ChannelCall kSetLoop = [](Channel *c) { setLoop(c, 200, 1300); };
const HostCall kHostCalls[] = {
    {"plays", ZIRK_DEFAULT, kNoCall, kNoCall},
    {"ends", ZIRK_DEFAULT, [](Channel *c) { c->setPitch(2); }, kNoCall},
    {"loops", ZIRK_LOOP_NORMAL, kSetLoop, kNoCall},
    {"loops in both directions", ZIRK_LOOP_BIDIRECTIONAL, kSetLoop, kNoCall},
    {"loops twice", ZIRK_LOOP_NORMAL, kSetLoop, [](Channel *c) { c->setLoopCount(2); }},
    {"stops looping", ZIRK_LOOP_NORMAL, kSetLoop, [](Channel *c) { c->setMode(ZIRK_LOOP_OFF); }},
    {"gets new loop points", ZIRK_LOOP_NORMAL, kSetLoop, [](Channel *c) { setLoop(c, 4000, 5000); }},
    {"plays backwards to its start", ZIRK_DEFAULT, kNoCall, [](Channel *c) { c->setFrequency(-20000); }},
    {"slows down", ZIRK_DEFAULT, [](Channel *c) { c->setPitch(1.3f); }, [](Channel *c) { c->setFrequency(30000); }},
    {"follows its group's pitch", ZIRK_DEFAULT, kNoCall, [](Channel *c) { groupOf(c)->setPitch(1.25f); }},
    {"jumps", ZIRK_DEFAULT, kNoCall, [](Channel *c) { c->setPosition(100, ZIRK_TIMEUNIT_MS); }},
    {"jumps to its start", ZIRK_DEFAULT, kNoCall, [](Channel *c) { c->setPosition(0, ZIRK_TIMEUNIT_PCM); }},
    {"starts at a clock time", ZIRK_DEFAULT, [](Channel *c) { setDelayWindow(c, 700, 0, false); }, kNoCall},
    {"stops at a clock time", ZIRK_DEFAULT, [](Channel *c) { setDelayWindow(c, 0, 5000, true); }, kNoCall},
    {"pauses between two clock times", ZIRK_DEFAULT, [](Channel *c) { setDelayWindow(c, 0, 1500, false); },
     [](Channel *c) { setDelayWindow(c, 3000, 0, false); }},
    {"pauses", ZIRK_DEFAULT, kNoCall, [](Channel *c) { c->setPaused(true); }},
    {"gets quieter", ZIRK_DEFAULT, kNoCall, [](Channel *c) { c->setVolume(0.5f); }},
    {"moves to one side", ZIRK_DEFAULT, kNoCall, [](Channel *c) { c->setPan(-0.5f); }},
    {"is muted and then heard", ZIRK_DEFAULT, [](Channel *c) { c->setMute(true); },
     [](Channel *c) { c->setMute(false); }},
    {"moves in 3D", ZIRK_3D, kNoCall, moveIn3D},
    {"becomes 2D", ZIRK_3D, moveIn3D, [](Channel *c) { c->setMode(ZIRK_2D); }},
};

TEST(VirtualChannel, HasThePositionsAndEventsOfARealOne)
{
    // The voice is lost before, at and after the host's call, and is regained before or after it.
    constexpr VoiceLoss losses[] = {{-1, 20}, {2, 20}, {4, 20}, {5, 20}, {6, 20}, {7, 20}, {-1, 3},
                                    {-1, 4},  {-1, 5}, {-1, 6}, {-1, 7}, {2, 4},  {3, 5},  {4, 6}};
    for (const ZIRK_MODE kind : {ZIRK_CREATESAMPLE, ZIRK_CREATESTREAM})
        for (const HostCall &call : kHostCalls)
        {
            const ChannelHistory real = recordHistory(call, kind, {INT_MAX, INT_MAX});
            for (const VoiceLoss &loss : losses)
            {
                const ChannelHistory virtualized = recordHistory(call, kind, loss);
                const auto what = testing::Message()
                                  << (kind & ZIRK_CREATESTREAM ? "a stream " : "a sample ") << call.name
                                  << ", virtual from " << loss.from << " to " << loss.to;
                EXPECT_EQ(virtualized.positions, real.positions) << what;
                EXPECT_TRUE(virtualized.events == real.events) << what;
                EXPECT_EQ(virtualized.heard, real.heard) << what;
            }
        }
}

} // namespace

// With an offline output, a virtual stream that gets a voice must be heard as early as a virtual sample.
TEST(VirtualStream, IsHeardAgainInTheSameBlockAsASample)
{
    const std::string files[] = {makeWav(mono(sine(300, 48000, 96000, 0.5f)), 48000),
                                 makeWav(mono(sine(440, 48000, 96000, 0.5f)), 48000)};
    // The output after the second channel has got the voice: heard[0] with samples, heard[1] with streams.
    Samples heard[2];
    for (const ZIRK_MODE mode : {ZIRK_CREATESAMPLE, ZIRK_CREATESTREAM})
    {
        OfflineEngine engine({.softwareChannels = 1});
        ZIRK::Sound *sounds[2] = {};
        ZIRK::Channel *channels[2] = {};
        for (int i : {0, 1})
        {
            ZIRK_CREATESOUNDEXINFO info = {};
            info.cbsize = sizeof info;
            info.length = unsigned(files[i].size());
            ASSERT_EQ(engine->createSound(files[i].data(), ZIRK_OPENMEMORY | mode, &info, &sounds[i]), ZIRK_OK);
            channels[i] = engine.play(sounds[i]);
            EXPECT_EQ(channels[i]->setPriority(i), ZIRK_OK);
        }
        engine.renderBlocks(60);
        EXPECT_EQ(channels[0]->setPriority(2), ZIRK_OK);
        heard[mode == ZIRK_CREATESTREAM] = engine.renderBlocks(4).left();
        for (ZIRK::Sound *sound : sounds)
            EXPECT_EQ(sound->release(), ZIRK_OK);
    }
    EXPECT_GT(peak(heard[0]), 0.3f);
    EXPECT_LT(difference(heard[0], heard[1]), 1e-4f);
}

// Returns a silent WAV file with one block of IMA ADPCM data. Its decoder needs memory for the whole block.
std::string makeImaFile(int blockBytes)
{
    const int frames = (blockBytes - 4) * 2 + 1;
    return chunk("RIFF", std::string("WAVE"),
                 chunk("fmt ", int16_t(0x11), int16_t(1), 48000, 48000 / frames * blockBytes, int16_t(blockBytes),
                       int16_t(4), int16_t(2), int16_t(frames)),
                 chunk("data", std::string(size_t(blockBytes), '\0')));
}

// A virtual channel can't get a voice because the memory for its decoder is missing. Each update must try again.
TEST(VirtualVoice, IsHeardAgainWhenMemoryIsFree)
{
    static std::atomic<bool> isMemoryUsedUp;
    const auto allocate = [](unsigned size, ZIRK_MEMORY_TYPE, const char *)
    { return isMemoryUsedUp ? nullptr : std::malloc(size); };
    const auto release = [](void *memory, ZIRK_MEMORY_TYPE, const char *) { std::free(memory); };
    ASSERT_EQ(ZIRK_Memory_Initialize(nullptr, 0, allocate, nullptr, release, ~0u), ZIRK_OK);
    {
        const LogCapture log;
        OfflineEngine engine({.softwareChannels = 2});
        const std::string files[] = {makeImaFile(256), makeImaFile(8192)};
        // A silent loop, a sound with small ADPCM blocks, and the song, whose ADPCM blocks are large.
        ZIRK::Sound *sounds[3] = {engine.sound(mono(silence(kBlock)), 48000, ZIRK_LOOP_NORMAL)};
        for (int i : {0, 1})
        {
            ZIRK_CREATESOUNDEXINFO info = {};
            info.cbsize = sizeof info;
            info.length = unsigned(files[i].size());
            ASSERT_EQ(engine->createSound(files[i].data(),
                                          ZIRK_OPENMEMORY | ZIRK_CREATECOMPRESSEDSAMPLE | ZIRK_LOOP_NORMAL, &info,
                                          &sounds[i + 1]),
                      ZIRK_OK);
        }
        const auto playWithPriority0 = [&](ZIRK::Sound *sound)
        {
            ZIRK::Channel *channel = engine.play(sound);
            EXPECT_EQ(channel->setPriority(0), ZIRK_OK);
            return channel;
        };
        ZIRK::Channel *firstLoop = playWithPriority0(sounds[0]), *secondLoop = playWithPriority0(sounds[0]),
                      *song = engine.play(sounds[2]);
        const auto isVirtual = [&]
        {
            bool isSongVirtual = false;
            EXPECT_EQ(song->isVirtual(&isSongVirtual), ZIRK_OK);
            return isSongVirtual;
        };
        engine.renderBlocks(10);
        EXPECT_EQ(firstLoop->stop(), ZIRK_OK);
        // This sound takes over the decoder that the song had, so the song needs new memory for its next decoder.
        playWithPriority0(sounds[1]);
        engine.renderBlocks(10);
        isMemoryUsedUp = true;
        EXPECT_EQ(secondLoop->stop(), ZIRK_OK);
        engine.renderBlocks(100);
        EXPECT_TRUE(isVirtual());
        isMemoryUsedUp = false;
        engine.renderBlocks(10);
        EXPECT_FALSE(isVirtual());
        for (int i : {1, 2})
            EXPECT_EQ(sounds[i]->release(), ZIRK_OK);
    }
    EXPECT_EQ(ZIRK_Memory_Initialize(nullptr, 0, nullptr, nullptr, nullptr, ~0u), ZIRK_OK);
}
