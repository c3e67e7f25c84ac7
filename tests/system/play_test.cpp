// Tests how sounds start and end on channels, and which sound is stopped or muted when there are too many.
#include "support/offline_engine.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

namespace
{
bool isPlaying(ZIRK::Channel *channel)
{
    bool playing = false;
    channel->isPlaying(&playing);
    return playing;
}

TEST(Playing, StartsOnTheFirstSampleAndEndsWithTheSound)
{
    OfflineEngine engine;
    const Samples left = sine(440, 48000, 700, 0.5f);
    const Samples right = sine(660, 48000, 700, 0.25f);
    ZIRK::Channel *channel = engine.playPaused(engine.sound(stereo(left, right)));
    EXPECT_EQ(peak(engine.renderBlocks(1).samples), 0.0f);
    EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
    const Signal out = engine.renderBlocks(2);
    EXPECT_EQ(out.left(0, 700), left);
    EXPECT_EQ(out.right(0, 700), right);
    EXPECT_EQ(peak(out.left(700)), 0.0f);
    engine.renderBlocks(1);
    EXPECT_FALSE(isPlaying(channel));
}

TEST(Playing, TheLeastImportantChannelIsStolen)
{
    OfflineEngine engine({.maxChannels = 2});
    ZIRK::Sound *sound = engine.sound(mono(silence(48000)));
    ZIRK::Channel *unimportant = engine.play(sound);
    ZIRK::Channel *important = engine.play(sound);
    EXPECT_EQ(unimportant->setPriority(200), ZIRK_OK);
    EXPECT_EQ(important->setPriority(10), ZIRK_OK);
    engine.renderBlocks(1); // this update sorts the channels; priority 0 is the most important
    ZIRK::Channel *third = engine.play(sound);
    EXPECT_TRUE(isPlaying(important));
    EXPECT_TRUE(isPlaying(third));
    EXPECT_EQ(unimportant->setVolume(1), ZIRK_ERR_CHANNEL_REUSED);
    int playing = 0;
    EXPECT_EQ(engine->getChannelsPlaying(&playing, nullptr), ZIRK_OK);
    EXPECT_EQ(playing, 2);
}

TEST(Playing, ASilentChannelIsStolenBeforeAFaintOne)
{
    OfflineEngine engine({.maxChannels = 2});
    ZIRK::Sound *sound = engine.sound(mono(constant(0.5f, 48000)));
    ZIRK::Channel *silent = engine.play(sound), *faint = engine.play(sound);
    EXPECT_EQ(silent->setVolume(0), ZIRK_OK);
    EXPECT_EQ(faint->setVolume(1e-4f), ZIRK_OK);
    engine.renderBlocks(1);
    engine.play(sound);
    EXPECT_TRUE(isPlaying(faint));
    EXPECT_FALSE(isPlaying(silent));
}

// A full sound group mutes or steals the sound with the lowest audibility. So a new sound must not keep the audibility
// of the sound that its channel played before.
TEST(Playing, AReusedChannelTakesTheAudibilityOfItsNewSound)
{
    OfflineEngine engine({.maxChannels = 1});
    ZIRK::Sound *sound = engine.sound(mono(constant(0.5f, 48000)));
    ZIRK::Channel *quiet = engine.play(sound);
    EXPECT_EQ(quiet->setVolume(0.125f), ZIRK_OK);
    engine.renderBlocks(1);
    EXPECT_EQ(quiet->stop(), ZIRK_OK);
    float audibility = 0;
    EXPECT_EQ(engine.play(sound)->getAudibility(&audibility), ZIRK_OK);
    EXPECT_EQ(audibility, 1);
}

TEST(Playing, WithoutChannelsNothingPlays)
{
    OfflineEngine engine({.maxChannels = 0});
    ZIRK::Channel *channel = reinterpret_cast<ZIRK::Channel *>(1);
    EXPECT_EQ(engine->playSound(engine.sound(mono(silence(10))), nullptr, false, &channel), ZIRK_ERR_NO_CHANNEL);
    EXPECT_EQ(channel, nullptr);
    EXPECT_EQ(engine->playSound(nullptr, nullptr, false, &channel), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(engine->getChannel(0, &channel), ZIRK_ERR_BAD_ARGUMENT);
}

TEST(Playing, FadesOutASoundThatLosesItsChannel)
{
    for (const bool isGroupFull : {false, true})
    {
        SCOPED_TRACE(isGroupFull);
        OfflineEngine engine({.maxChannels = isGroupFull ? 2 : 1});
        ZIRK::Sound *const tone = engine.sound(stereo(constant(1, 4800), constant(1, 4800)));
        ZIRK::Sound *const silentSound = engine.sound(mono(silence(4800)));
        ZIRK::SoundGroup *group = nullptr;
        ASSERT_EQ(engine->createSoundGroup("steps", &group), ZIRK_OK);
        EXPECT_EQ(group->setMaxAudible(1), ZIRK_OK);
        EXPECT_EQ(group->setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR_STEAL_LOWEST), ZIRK_OK);
        for (ZIRK::Sound *sound : {tone, silentSound})
            EXPECT_EQ(sound->setSoundGroup(isGroupFull ? group : nullptr), ZIRK_OK);
        engine.play(tone);
        engine.renderBlocks(2);
        engine.play(silentSound);
        const Samples out = engine.renderBlocks(1).left();
        for (int i = 0; i < 512; ++i)
        {
            const float x = float(std::max(63 - i, 0)) / 64; // fade curve that begins and ends with a slope of 0
            ASSERT_NEAR(out[size_t(i)], x * x * (3 - 2 * x), 1e-6f) << i;
        }
    }
}

// A new sound steals a channel, and the end callback of this channel plays another sound, which may get the stolen
// channel. Then the engine must steal the channel once more for the new sound.
ZIRK::Sound *gNextSound;
ZIRK::System *gSystem;
int gEndCount;
ZIRK_RESULT playOnFirstEnd(ZIRK_CHANNELCONTROL *, ZIRK_CHANNELCONTROL_TYPE, ZIRK_CHANNELCONTROL_CALLBACK_TYPE type,
                           void *, void *)
{
    const bool isFirstEnd = type == ZIRK_CHANNELCONTROL_CALLBACK_END && gEndCount++ == 0;
    return isFirstEnd ? gSystem->playSound(gNextSound, nullptr, false, nullptr) : ZIRK_OK;
}

TEST(Playing, AnEndCallbackMayPlayASoundOnTheStolenChannel)
{
    OfflineEngine engine({.maxChannels = 1});
    gSystem = engine.system();
    gNextSound = engine.sound(mono(silence(48000)));
    gEndCount = 0;
    ZIRK::Channel *first = engine.play(gNextSound);
    EXPECT_EQ(first->setCallback(playOnFirstEnd), ZIRK_OK);
    ZIRK::Channel *second = engine.play(gNextSound);
    EXPECT_TRUE(isPlaying(second));
    int playing = 0;
    EXPECT_EQ(engine->getChannelsPlaying(&playing, nullptr), ZIRK_OK);
    EXPECT_EQ(playing, 1);
    EXPECT_EQ(second->stop(), ZIRK_OK);
    EXPECT_EQ(engine->getChannelsPlaying(&playing, nullptr), ZIRK_OK);
    EXPECT_EQ(playing, 0);
}

TEST(Playing, AFullSoundGroupRefusesASoundOrMutesOrStealsTheQuietest)
{
    OfflineEngine engine;
    ZIRK::SoundGroup *group = nullptr;
    ASSERT_EQ(engine->createSoundGroup("steps", &group), ZIRK_OK);
    ZIRK::Sound *sound = engine.sound(mono(constant(0.5f, 48000)));
    EXPECT_EQ(sound->setSoundGroup(group), ZIRK_OK);
    EXPECT_EQ(group->setMaxAudible(2), ZIRK_OK);
    ZIRK::Channel *loud = engine.play(sound);
    ZIRK::Channel *quiet = engine.play(sound);
    EXPECT_EQ(quiet->setVolume(0.25f), ZIRK_OK);
    engine.renderBlocks(2);

    EXPECT_EQ(group->setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR_FAIL), ZIRK_OK);
    ZIRK::Channel *refused = nullptr;
    EXPECT_EQ(engine->playSound(sound, nullptr, false, &refused), ZIRK_ERR_GROUP_FULL);

    EXPECT_EQ(group->setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR_MUTE), ZIRK_OK);
    const float levelBefore = rms(engine.renderBlocks(1).left());
    ZIRK::Channel *muted = engine.playPaused(sound);
    EXPECT_EQ(muted->setVolume(0.125f), ZIRK_OK); // lower than the other two, so this sound is muted
    EXPECT_EQ(muted->setPaused(false), ZIRK_OK);
    EXPECT_NEAR(rms(engine.renderBlocks(2).left()), levelBefore, 1e-6f);
    EXPECT_EQ(quiet->stop(), ZIRK_OK); // makes room in the sound group
    engine.renderBlocks(2);
    const float loudAndMuted = 0.5f * (1 + 0.125f) * std::sqrt(0.5f); // a mono sound reaches each side at -3 dB
    EXPECT_NEAR(rms(engine.renderBlocks(1).left()), loudAndMuted, 1e-4f);

    EXPECT_EQ(group->setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR_STEAL_LOWEST), ZIRK_OK);
    engine.play(sound);
    EXPECT_TRUE(isPlaying(loud));
    EXPECT_FALSE(isPlaying(muted));
    EXPECT_EQ(group->release(), ZIRK_OK);
}

// A sound that has ended must free its place immediately, not only with the next update. A sound that plays one at a
// time frees its place when it starts again.
TEST(Playing, AnEndedOrReplacedSoundFreesItsPlaceInAFullSoundGroup)
{
    constexpr int kBlockFrames = 512;
    for (const ZIRK_SOUNDGROUP_BEHAVIOR behavior :
         {ZIRK_SOUNDGROUP_BEHAVIOR_FAIL, ZIRK_SOUNDGROUP_BEHAVIOR_MUTE, ZIRK_SOUNDGROUP_BEHAVIOR_STEAL_LOWEST})
    {
        OfflineEngine engine;
        ZIRK::SoundGroup *group = nullptr;
        ASSERT_EQ(engine->createSoundGroup("steps", &group), ZIRK_OK);
        EXPECT_EQ(group->setMaxAudible(2), ZIRK_OK);
        EXPECT_EQ(group->setMaxAudibleBehavior(behavior), ZIRK_OK);
        ZIRK::Sound *rain = engine.sound(stereo(constant(0.25f, 48000), constant(0.25f, 48000)));
        ZIRK::Sound *step = engine.sound(stereo(constant(0.5f, 700), constant(0.5f, 700)));
        for (ZIRK::Sound *sound : {rain, step})
            EXPECT_EQ(sound->setSoundGroup(group), ZIRK_OK);
        engine.play(rain);
        engine.play(step);
        engine.renderBlocks(2);
        engine.play(step);
        EXPECT_EQ(engine.renderBlocks(1).left(), constant(0.75f, kBlockFrames)) << behavior;
        EXPECT_EQ(rain->setMode(ZIRK_ONE_AT_A_TIME), ZIRK_OK);
        engine.play(rain);
        EXPECT_EQ(engine.renderBlocks(1).left().back(), 0.25f) << behavior; // the step has ended in this block
    }
}

// An open hi-hat plays, and a closed one has a delayed start. The open one must be heard until the closed one starts.
TEST(Playing, ASoundGroupMutesNothingForASoundThatHasNotBegun)
{
    constexpr int kBlockFrames = 512, kDelayFrames = 8 * kBlockFrames;
    OfflineEngine engine;
    ZIRK::SoundGroup *group = nullptr;
    ASSERT_EQ(engine->createSoundGroup("hi-hats", &group), ZIRK_OK);
    EXPECT_EQ(group->setMaxAudible(1), ZIRK_OK);
    EXPECT_EQ(group->setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR_MUTE), ZIRK_OK);
    ZIRK::Sound *openHiHat = engine.sound(stereo(constant(0.5f, 48000), constant(0.5f, 48000)));
    ZIRK::Sound *closedHiHat = engine.sound(stereo(constant(0.25f, 48000), constant(0.25f, 48000)));
    for (ZIRK::Sound *sound : {openHiHat, closedHiHat})
        EXPECT_EQ(sound->setSoundGroup(group), ZIRK_OK);
    engine.play(openHiHat);
    ZIRK::Channel *closedHiHatChannel = engine.playPaused(closedHiHat);
    EXPECT_EQ(closedHiHatChannel->setPriority(0), ZIRK_OK);
    EXPECT_EQ(closedHiHatChannel->setDelay(kDelayFrames, 0), ZIRK_OK);
    EXPECT_EQ(closedHiHatChannel->setPaused(false), ZIRK_OK);
    EXPECT_EQ(engine.renderBlocks(kDelayFrames / kBlockFrames).left(), constant(0.5f, kDelayFrames));
    engine.renderBlocks(2);
    EXPECT_EQ(engine.renderBlocks(1).left(), constant(0.25f, kBlockFrames));
}

// One channel plays and another one waits for its start. Changes of the sound group must reach both channels, also if
// the group changes before the second channel exists.
TEST(Playing, SoundGroupChangesReachPlayingAndWaitingChannels)
{
    using GroupChange = void (*)(ZIRK::SoundGroup *);
    const GroupChange allowOneSound = [](ZIRK::SoundGroup *group)
    {
        group->setMaxAudible(1);
        group->setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR_MUTE);
    };
    const GroupChange lowerVolume = [](ZIRK::SoundGroup *group) { group->setVolume(0.25f); };
    const struct
    {
        const char *name;
        GroupChange firstChange; // between the starts of the two channels
        GroupChange secondChange;
        float expectedLevel;
    } cases[] = {
        {"a volume", [](ZIRK::SoundGroup *) {}, lowerVolume, 0.5f},
        {"no group any more", lowerVolume, [](ZIRK::SoundGroup *group) { group->release(); }, 2},
        {"a limit", [](ZIRK::SoundGroup *) {}, allowOneSound, 1},
        {"no limit any more", allowOneSound, [](ZIRK::SoundGroup *group) { group->setMaxAudible(-1); }, 2},
        {"another behavior", allowOneSound,
         [](ZIRK::SoundGroup *group) { group->setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR_FAIL); }, 2},
    };
    for (const auto &c : cases)
    {
        SCOPED_TRACE(c.name);
        OfflineEngine engine;
        ZIRK::SoundGroup *group = nullptr;
        ASSERT_EQ(engine->createSoundGroup("steps", &group), ZIRK_OK);
        ZIRK::Sound *sound = engine.sound(stereo(constant(1, 48000), constant(1, 48000)));
        sound->setSoundGroup(group);
        engine.play(sound);
        c.firstChange(group);
        ZIRK::Channel *waiting = engine.playPaused(sound);
        engine.renderBlocks(2);
        c.secondChange(group);
        waiting->setPaused(false);
        EXPECT_EQ(engine.renderBlocks(3).left().back(), c.expectedLevel);
    }
}

TEST(Playing, AUnitPlaysOnOneChannelAtMost)
{
    OfflineEngine engine;
    ZIRK::DSP *unit = nullptr;
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_OSCILLATOR, &unit), ZIRK_OK);
    ZIRK::Channel *first = nullptr, *second = nullptr;
    EXPECT_EQ(engine->playDSP(unit, nullptr, false, &first), ZIRK_OK);
    EXPECT_GT(rms(engine.renderBlocks(4).left()), 0.1f);
    EXPECT_EQ(engine->playDSP(unit, nullptr, false, &second), ZIRK_OK);
    EXPECT_FALSE(isPlaying(first));
    EXPECT_TRUE(isPlaying(second));
    EXPECT_EQ(second->stop(), ZIRK_OK);
    EXPECT_EQ(unit->release(), ZIRK_OK);
}

TEST(Playing, APlayedMixerUnitPlaysItsInputs)
{
    OfflineEngine engine;
    ZIRK::DSP *mixer = nullptr, *tones[2] = {};
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_MIXER, &mixer), ZIRK_OK);
    for (ZIRK::DSP *&tone : tones)
    {
        ZIRK::DSPConnection *connection = nullptr;
        ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_OSCILLATOR, &tone), ZIRK_OK);
        EXPECT_EQ(tone->setActive(true), ZIRK_OK);
        EXPECT_EQ(mixer->addInput(tone, &connection), ZIRK_OK);
        EXPECT_EQ(connection->setMix(0.25f), ZIRK_OK);
    }
    ZIRK::Channel *channel = nullptr;
    EXPECT_EQ(engine->playDSP(mixer, nullptr, false, &channel), ZIRK_OK);
    engine.renderBlocks(1);
    // Two equal sines, panned to the middle.
    EXPECT_NEAR(peak(engine.renderBlocks(4).left()), 2 * 0.25f * std::sqrt(0.5f), 1e-3f);
    EXPECT_EQ(channel->stop(), ZIRK_OK);
    for (ZIRK::DSP *unit : {mixer, tones[0], tones[1]})
        EXPECT_EQ(unit->release(), ZIRK_OK);
}

// Records the end of each channel. The end callback must be able to get the user data and the sound of the channel,
// also if another callback has ended the channel.
struct EndRecorder
{
    std::vector<std::pair<void *, ZIRK::Sound *>> ends; // user data and sound of each ended channel
    int runningCallbacks = 0;
    std::function<void()> onNextCallback; // called once, in the next callback
} gRecorder;
ZIRK_RESULT recordEnd(ZIRK_CHANNELCONTROL *control, ZIRK_CHANNELCONTROL_TYPE, ZIRK_CHANNELCONTROL_CALLBACK_TYPE type,
                      void *, void *)
{
    EXPECT_EQ(gRecorder.runningCallbacks++, 0);
    ZIRK::Channel *channel = reinterpret_cast<ZIRK::Channel *>(control);
    void *userData = nullptr;
    ZIRK::Sound *sound = nullptr;
    EXPECT_EQ(channel->getUserData(&userData), ZIRK_OK);
    EXPECT_EQ(channel->getCurrentSound(&sound), ZIRK_OK);
    if (type == ZIRK_CHANNELCONTROL_CALLBACK_END)
        gRecorder.ends.emplace_back(userData, sound);
    if (const auto action = std::exchange(gRecorder.onNextCallback, nullptr))
        action();
    --gRecorder.runningCallbacks;
    return ZIRK_OK;
}

TEST(Playing, EndsCausedByACallbackAreReported)
{
    OfflineEngine engine({.maxChannels = 4});
    ZIRK::Sound *sounds[4] = {}, *otherSound = engine.sound(mono(silence(48000)));
    ZIRK::Channel *channels[4] = {};
    for (int i = 0; i < 4; ++i)
        sounds[i] = engine.sound(mono(silence(48000)));
    const auto play = [&](int i)
    {
        channels[i] = engine.play(sounds[i]);
        EXPECT_EQ(channels[i]->setCallback(recordEnd), ZIRK_OK);
        EXPECT_EQ(channels[i]->setUserData(&sounds[i]), ZIRK_OK);
    };
    const auto playAll = [&]
    {
        gRecorder = {};
        for (int i = 0; i < 4; ++i)
            play(i);
    };
    const auto expectAllEnds = [&](const char *what)
    {
        std::sort(gRecorder.ends.begin(), gRecorder.ends.end());
        ASSERT_EQ(gRecorder.ends.size(), 4u) << what;
        for (int i = 0; i < 4; ++i)
            EXPECT_EQ(gRecorder.ends[i], std::pair(static_cast<void *>(&sounds[i]), sounds[i])) << what;
    };

    playAll();
    gRecorder.onNextCallback = [&]
    {
        for (int i = 1; i < 4; ++i)
            EXPECT_EQ(channels[i]->stop(), ZIRK_OK);
    };
    EXPECT_EQ(channels[0]->stop(), ZIRK_OK);
    expectAllEnds("stopped");

    for (int i = 0; i < 3; ++i)
        engine.play(otherSound);
    gRecorder = {};
    play(0);
    gRecorder.onNextCallback = [&]
    {
        for (int i = 1; i < 4; ++i) // each start steals the channel of the previous sound
            play(i);
        engine.play(otherSound);
    };
    EXPECT_EQ(channels[0]->stop(), ZIRK_OK);
    expectAllEnds("stolen");
    int playing = 0;
    EXPECT_EQ(engine->getChannelsPlaying(&playing, nullptr), ZIRK_OK);
    EXPECT_EQ(playing, 4);
    ZIRK::ChannelGroup *masterGroup = nullptr;
    EXPECT_EQ(engine->getMasterChannelGroup(&masterGroup), ZIRK_OK);
    EXPECT_EQ(masterGroup->stop(), ZIRK_OK);

    // Each end callback stops the next channel. Such callbacks must not call each other without limit, so the engine
    // reports the last two ends in its updates.
    playAll();
    int lastStopped = 0;
    std::function<void()> stopNext = [&]
    {
        EXPECT_EQ(channels[++lastStopped]->stop(), ZIRK_OK);
        if (lastStopped < 3)
            gRecorder.onNextCallback = stopNext;
    };
    gRecorder.onNextCallback = stopNext;
    EXPECT_EQ(channels[0]->stop(), ZIRK_OK);
    EXPECT_EQ(gRecorder.ends.size(), 2u);
    engine.renderBlocks(2);
    expectAllEnds("one by one");
}

TEST(Playing, AHandleFromBeforeACloseStaysInvalid)
{
    ZIRK::System *system = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
    ZIRK::Channel *previousChannel = nullptr;
    for (int run = 0; run < 3; ++run)
    {
        ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK);
        ASSERT_EQ(system->init(1, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
        ZIRK::DSP *tone = nullptr;
        ZIRK::Channel *channel = nullptr;
        EXPECT_EQ(system->createDSPByType(ZIRK_DSP_TYPE_OSCILLATOR, &tone), ZIRK_OK);
        EXPECT_EQ(system->playDSP(tone, nullptr, false, &channel), ZIRK_OK);
        EXPECT_TRUE(!previousChannel || previousChannel->stop() == ZIRK_ERR_BAD_HANDLE);
        EXPECT_TRUE(isPlaying(channel));
        previousChannel = channel;
        if (run == 1) // the next system gets the same entry in the table of all systems
        {
            EXPECT_EQ(system->release(), ZIRK_OK);
            ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
        }
        else
            EXPECT_EQ(system->close(), ZIRK_OK);
    }
    EXPECT_EQ(system->release(), ZIRK_OK);
}
} // namespace
