// A channel group works like the bus of a mixing desk. What the group does to one sound does not depend on the other
// sounds that play in the group. The group's mix matrix and meter have one channel for each speaker.
#include "support/offline_engine.h"

#include <gtest/gtest.h>

namespace
{
constexpr int kBlock = 512; // frames in a mixer block

class Bus : public testing::Test
{
protected:
    void SetUp() override { ASSERT_EQ(engine->createChannelGroup("bus", &group), ZIRK_OK); }
    ZIRK::Channel *play(const Signal &signal)
    {
        ZIRK::Channel *channel = nullptr;
        EXPECT_EQ(engine->playSound(engine.sound(signal), group, false, &channel), ZIRK_OK);
        return channel;
    }

    OfflineEngine engine;
    ZIRK::ChannelGroup *group = nullptr;
};

// Plays a tone in a group with an effect, and returns what is heard. With `hasOtherSound`, a second, silent sound also
// plays in the group for a while. This must change nothing.
Signal renderToneThrough(ZIRK_DSP_TYPE type, int effectIndex, bool hasOtherSound)
{
    OfflineEngine engine;
    ZIRK::ChannelGroup *group = nullptr;
    ZIRK::DSP *effect = nullptr, *secondUnit = nullptr;
    EXPECT_EQ(engine->createChannelGroup("bus", &group), ZIRK_OK);
    EXPECT_EQ(engine->createDSPByType(type, &effect), ZIRK_OK);
    EXPECT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_MIXER, &secondUnit), ZIRK_OK);
    EXPECT_EQ(group->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, secondUnit), ZIRK_OK);
    EXPECT_EQ(group->addDSP(effectIndex, effect), ZIRK_OK);
    engine->playSound(engine.sound(mono(sine(200, 48000, 10 * kBlock, 0.5f))), group, false, nullptr);
    Signal heard = engine.renderBlocks(4);
    const auto renderMore = [&](int blocks)
    {
        const Signal more = engine.renderBlocks(blocks);
        heard.samples.insert(heard.samples.end(), more.samples.begin(), more.samples.end());
    };
    if (hasOtherSound)
        engine->playSound(engine.sound(mono(silence(4 * kBlock))), group, false, nullptr);
    renderMore(4);
    // If this unit was the last one in the group's chain, the sounds now enter the chain at another unit.
    EXPECT_EQ(group->removeDSP(secondUnit), ZIRK_OK);
    renderMore(40);
    EXPECT_EQ(group->removeDSP(effect), ZIRK_OK);
    EXPECT_EQ(effect->release(), ZIRK_OK);
    EXPECT_EQ(secondUnit->release(), ZIRK_OK);
    return heard;
}
} // namespace

TEST_F(Bus, EffectsDoNotDependOnTheNumberOfSounds)
{
    for (const ZIRK_DSP_TYPE type : {ZIRK_DSP_TYPE_ECHO, ZIRK_DSP_TYPE_LOWPASS, ZIRK_DSP_TYPE_SFXREVERB,
                                     ZIRK_DSP_TYPE_COMPRESSOR, ZIRK_DSP_TYPE_PITCHSHIFT})
        for (const int effectIndex : {ZIRK_CHANNELCONTROL_DSP_HEAD, ZIRK_CHANNELCONTROL_DSP_TAIL})
        {
            const Signal alone = renderToneThrough(type, effectIndex, false);
            EXPECT_GT(peak(alone.right()), 0.1f);
            EXPECT_EQ(difference(alone.samples, renderToneThrough(type, effectIndex, true).samples), 0)
                << type << " at " << effectIndex;
        }
}

TEST_F(Bus, TheMatrixAndTheMeterHaveOneChannelPerSpeaker)
{
    constexpr float kHalfPower = 0.7071f; // level of a mono sound in each of two speakers
    ZIRK::DSP *head = nullptr;
    ZIRK::ChannelGroup *master = nullptr;
    EXPECT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
    EXPECT_EQ(master->getDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, &head), ZIRK_OK);
    EXPECT_EQ(head->setMeteringEnabled(false, true), ZIRK_OK);
    float toRight[] = {0, 0, 0, 1}; // only the right channel passes
    EXPECT_EQ(group->setMixMatrix(toRight, 2, 2), ZIRK_OK);
    play(mono(constant(1.0f, 10 * kBlock)));
    const Signal out = engine.renderBlocks(4);
    EXPECT_EQ(out.left().back(), 0);
    EXPECT_NEAR(out.right().back(), kHalfPower, 1e-6f);
    ZIRK_DSP_METERING_INFO info = {};
    EXPECT_EQ(head->getMeteringInfo(nullptr, &info), ZIRK_OK);
    EXPECT_EQ(info.numchannels, 2);
    EXPECT_EQ(info.peaklevel[0], 0);
    EXPECT_NEAR(info.peaklevel[1], kHalfPower, 1e-6f);
}

// The host first makes the group mono, and then sets a matrix for one input. The event runtime does the same for
// playlists with a mono output.
TEST_F(Bus, AMatrixKeepsTheChannelFormatThatTheHostHasSet)
{
    ZIRK::DSP *tail = nullptr;
    EXPECT_EQ(group->getDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, &tail), ZIRK_OK);
    EXPECT_EQ(group->setPan(0.5f), ZIRK_OK); // gives the group the format of the speakers
    EXPECT_EQ(tail->setChannelFormat(0, 1, ZIRK_SPEAKERMODE_DEFAULT), ZIRK_OK);
    float gains[] = {0.5f, 0.25f};
    EXPECT_EQ(group->setMixMatrix(gains, 2, 1), ZIRK_OK);
    play(mono(constant(1.0f, 10 * kBlock)));
    const Signal out = engine.renderBlocks(4);
    EXPECT_NEAR(out.left().back(), 0.5f, 1e-6f);
    EXPECT_NEAR(out.right().back(), 0.25f, 1e-6f);
}

// A compressor on the music has the speech as its sidechain. When the music is slowed down, ends or is paused, the
// speech must continue to play at the speed of its own group.
TEST(Sidechain, TheSidechainSignalKeepsTheSpeedOfItsOwnGroup)
{
    struct Case
    {
        const char *name;
        void (*change)(ZIRK::ChannelGroup *music, ZIRK::ChannelGroup *speechParent);
        float speed; // speed at which the speech plays
    };
    for (const Case &c :
         {Case{"the music is slower", [](auto *music, auto *) { music->setPitch(0.5f); }, 1},
          {"the music ends", [](auto *music, auto *) { music->setDelay(0, 700, true); }, 1},
          {"the music is paused", [](auto *music, auto *) { music->setPaused(true); }, 1},
          {"the speech is slower", [](auto *, auto *speechParent) { speechParent->setPitch(0.5f); }, 0.5f},
          {"the speech is paused", [](auto *, auto *speechParent) { speechParent->setPaused(true); }, 0}})
    {
        OfflineEngine engine;
        ZIRK::ChannelGroup *music = nullptr, *speechParent = nullptr, *speech = nullptr;
        ZIRK::DSP *compressor = nullptr, *head = nullptr;
        ZIRK::Channel *speechChannel = nullptr;
        ASSERT_EQ(engine->createChannelGroup("music", &music), ZIRK_OK);
        ASSERT_EQ(engine->createChannelGroup("parent", &speechParent), ZIRK_OK);
        ASSERT_EQ(engine->createChannelGroup("speech", &speech), ZIRK_OK);
        ASSERT_EQ(speechParent->addGroup(speech), ZIRK_OK);
        ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_COMPRESSOR, &compressor), ZIRK_OK);
        EXPECT_EQ(speech->getDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, &head), ZIRK_OK);
        EXPECT_EQ(compressor->addInput(head, nullptr, ZIRK_DSPCONNECTION_TYPE_SIDECHAIN), ZIRK_OK);
        EXPECT_EQ(music->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, compressor), ZIRK_OK);
        engine->playSound(engine.sound(mono(constant(0.1f, 20 * kBlock))), music, false, nullptr);
        engine->playSound(engine.sound(mono(count(20 * kBlock))), speech, false, &speechChannel);
        engine.renderBlocks(1);
        c.change(music, speechParent);
        engine.renderBlocks(8);
        unsigned int position = 0;
        EXPECT_EQ(speechChannel->getPosition(&position, ZIRK_TIMEUNIT_PCM), ZIRK_OK) << c.name;
        EXPECT_NEAR(position, kBlock + 8 * kBlock * c.speed, 1) << c.name;
        EXPECT_EQ(music->removeDSP(compressor), ZIRK_OK);
        EXPECT_EQ(compressor->release(), ZIRK_OK);
    }
}

TEST(Sidechain, MusicThatStartsDuringSpeechIsDuckedFromItsFirstSample)
{
    OfflineEngine engine;
    ZIRK::ChannelGroup *music = nullptr, *speech = nullptr;
    ZIRK::DSP *compressor = nullptr, *head = nullptr;
    ASSERT_EQ(engine->createChannelGroup("music", &music), ZIRK_OK);
    ASSERT_EQ(engine->createChannelGroup("speech", &speech), ZIRK_OK);
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_COMPRESSOR, &compressor), ZIRK_OK);
    ZIRK_DSP_PARAMETER_SIDECHAIN useSidechain = {true};
    EXPECT_EQ(compressor->setParameterData(ZIRK_DSP_COMPRESSOR_USE_SIDECHAIN, &useSidechain, sizeof useSidechain),
              ZIRK_OK);
    EXPECT_EQ(compressor->setParameterFloat(ZIRK_DSP_COMPRESSOR_THRESHOLD, -40), ZIRK_OK);
    EXPECT_EQ(compressor->setParameterFloat(ZIRK_DSP_COMPRESSOR_ATTACK, 100), ZIRK_OK);
    EXPECT_EQ(speech->getDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, &head), ZIRK_OK);
    EXPECT_EQ(compressor->addInput(head, nullptr, ZIRK_DSPCONNECTION_TYPE_SIDECHAIN), ZIRK_OK);
    EXPECT_EQ(music->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, compressor), ZIRK_OK);
    const Samples speechSamples = constant(0.5f, 200 * kBlock), musicSamples = constant(0.25f, 100 * kBlock);
    ZIRK::Channel *speechChannel = engine.play(engine.sound(stereo(speechSamples, speechSamples)));
    EXPECT_EQ(speechChannel->setChannelGroup(speech), ZIRK_OK);
    const float speechLevel = engine.renderBlocks(100).left().back();
    EXPECT_EQ(engine->playSound(engine.sound(stereo(musicSamples, musicSamples)), music, false, nullptr), ZIRK_OK);
    const Samples out = engine.renderBlocks(50).left();
    // Without the compressor, the music would add 0.25.
    EXPECT_GT(out.back() - speechLevel, 0.001f);
    EXPECT_LT(out.back() - speechLevel, 0.1f);
    EXPECT_NEAR(out.front() - speechLevel, out.back() - speechLevel, 0.001f);
    EXPECT_EQ(music->removeDSP(compressor), ZIRK_OK);
    EXPECT_EQ(compressor->release(), ZIRK_OK);
}

// First, the host switches the bypass of an effect while a sound plays. Then the sound ends while the effect is
// bypassed. When that bypass ends, the effect must not output anything of the sound.
TEST_F(Bus, AnEffectDoesNotClickOrPlayOldSoundWhenItsBypassEnds)
{
    for (const ZIRK_DSP_TYPE type : {ZIRK_DSP_TYPE_ECHO, ZIRK_DSP_TYPE_SFXREVERB, ZIRK_DSP_TYPE_LOWPASS})
    {
        ZIRK::DSP *effect = nullptr;
        ASSERT_EQ(engine->createDSPByType(type, &effect), ZIRK_OK);
        EXPECT_EQ(group->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, effect), ZIRK_OK);
        ZIRK::Channel *channel = play(mono(constant(0.5f, 100 * kBlock)));
        Samples out = {engine.renderBlocks(40).left().back()};
        for (const bool bypass : {true, false, true})
        {
            effect->setBypass(bypass);
            const Samples more = engine.renderBlocks(2).left();
            out.insert(out.end(), more.begin(), more.end());
        }
        // The steps of a reverb are larger than those of its input, because the reverb can be louder.
        EXPECT_LT(largestStep(out), 0.06f) << type;
        channel->stop();
        engine.renderBlocks(10);
        effect->setBypass(false);
        EXPECT_LT(peak(engine.renderBlocks(100).samples), 1e-4f) << type;
        EXPECT_EQ(group->removeDSP(effect), ZIRK_OK);
        EXPECT_EQ(effect->release(), ZIRK_OK);
    }
}

TEST(BusOnAnySpeakers, MatrixChangesOfABusAndItsSoundsDoNotClick)
{
    struct Case
    {
        const char *name;
        void (*prepare)(ZIRK::Channel *, ZIRK::ChannelGroup *);
        void (*change)(ZIRK::Channel *, ZIRK::ChannelGroup *);
    };
    constexpr auto keepDefaults = [](ZIRK::Channel *, ZIRK::ChannelGroup *) {};
    const Case cases[] = {
        {"pan to default matrix", [](auto *channel, auto *) { channel->setPan(0.5f); },
         [](auto *channel, auto *) { channel->setMixMatrix(nullptr, 0, 0, 0); }},
        {"matrix for four speakers to default matrix",
         [](auto *channel, auto *)
         {
             float gains[] = {0.3f, 0.4f, 0.5f, 0.6f};
             channel->setMixMatrix(gains, 4, 1);
         },
         [](auto *channel, auto *) { channel->setMixMatrix(nullptr, 0, 0, 0); }},
        {"3D to 2D", [](auto *channel, auto *) { channel->setMode(ZIRK_3D); },
         [](auto *channel, auto *) { channel->setMode(ZIRK_2D); }},
        {"levels, then pan",
         [](auto *channel, auto *)
         {
             float level = 0.5f;
             channel->setMixLevelsInput(&level, 1);
         },
         [](auto *channel, auto *) { channel->setPan(0.5f); }},
        {"pan, then levels", [](auto *channel, auto *) { channel->setPan(0.5f); },
         [](auto *channel, auto *)
         {
             float levels[] = {0.9f, 0.9f};
             channel->setMixLevelsInput(levels, 2);
         }},
        {"panned group to 3D", [](auto *, auto *group) { group->setPan(-0.7f); },
         [](auto *, auto *group) { group->setMode(ZIRK_3D); }},
        {"panned group to 2D",
         [](auto *, auto *group)
         {
             group->setPan(-0.7f);
             group->setMode(ZIRK_3D);
         },
         [](auto *, auto *group) { group->setMode(ZIRK_2D); }},
        {"group to 3D", keepDefaults, [](auto *, auto *group) { group->setMode(ZIRK_3D); }},
        {"group to 2D", [](auto *, auto *group) { group->setMode(ZIRK_3D); },
         [](auto *, auto *group) { group->setMode(ZIRK_2D); }},
    };
    for (const ZIRK_SPEAKERMODE mode : {ZIRK_SPEAKERMODE_STEREO, ZIRK_SPEAKERMODE_5POINT1, ZIRK_SPEAKERMODE_7POINT1})
        for (const Case &c : cases)
            for (const bool isStereo : {false, true})
            {
                OfflineEngine engine({.speakermode = mode});
                ZIRK::ChannelGroup *group = nullptr;
                ASSERT_EQ(engine->createChannelGroup("bus", &group), ZIRK_OK);
                const Samples one = constant(1.0f, 40 * kBlock);
                ZIRK::Channel *channel = nullptr;
                engine->playSound(engine.sound(isStereo ? stereo(one, one) : mono(one)), group, false, &channel);
                c.prepare(channel, group);
                const Signal before = engine.renderBlocks(6);
                c.change(channel, group);
                const Signal after = engine.renderBlocks(6);
                for (int speaker = 0; speaker < after.channels; ++speaker)
                {
                    Samples heard = {before.channel(speaker).back()};
                    const Samples samplesAfter = after.channel(speaker);
                    heard.insert(heard.end(), samplesAfter.begin(), samplesAfter.end());
                    EXPECT_LT(largestStep(heard), 0.03f)
                        << c.name << " stereo " << isStereo << " mode " << mode << speaker;
                }
            }
}
