// What changes the level of a sound on its way to the mix: pan, matrices, mute, filters and the sends to reverbs.
#include "core/speakers.h"
#include "support/offline_engine.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <utility>

namespace
{
constexpr int kBlock = 512;               // frames in a mixer block
constexpr float kHalfPower = 0.70710678f; // level of a mono sound in each of two speakers

class Levels : public testing::Test
{
protected:
    ZIRK::Channel *play(const Signal &signal, ZIRK_CHANNELORDER order = ZIRK_CHANNELORDER_DEFAULT)
    {
        return channel = engine.play(engine.sound(signal, 48000, ZIRK_DEFAULT, order));
    }
    // Renders until all ramps are over, and compares the levels.
    void expectLevels(float left, float right, const char *what)
    {
        engine.renderBlocks(2);
        const Signal out = engine.renderBlocks(1);
        EXPECT_NEAR(out.left().back(), left, 1e-5f) << what;
        EXPECT_NEAR(out.right().back(), right, 1e-5f) << what;
    }

    OfflineEngine engine;
    const Samples ones = constant(1.0f, 200 * kBlock), halves = constant(0.5f, 200 * kBlock);
    ZIRK::Channel *channel = nullptr;
};

TEST_F(Levels, PanKeepsThePower)
{
    play(mono(ones));
    // The total power stays the same: left^2 + right^2 = 1. A pan outside of -1 to 1 is clamped.
    const struct
    {
        float pan, left, right;
    } cases[] = {{-1, 1, 0}, {0, kHalfPower, kHalfPower}, {0.5f, 0.5f, 0.8660254f}, {1, 0, 1}, {-7, 1, 0}, {7, 0, 1}};
    for (const auto &c : cases)
    {
        EXPECT_EQ(channel->setPan(c.pan), ZIRK_OK);
        expectLevels(c.left, c.right, testing::PrintToString(c.pan).c_str());
    }
    EXPECT_EQ(channel->setPan(NAN), ZIRK_ERR_BAD_FLOAT);
    expectLevels(0, 1, "the invalid pan changes nothing");
    float halfLevel[] = {0.5f};
    EXPECT_EQ(channel->setMixLevelsInput(halfLevel, 1), ZIRK_OK);
    expectLevels(kHalfPower / 2, kHalfPower / 2, "input level 0.5, at the centre");
}

// The pan of a stereo sound sets a gain for each of its two channels.
TEST_F(Levels, PanMovesAStereoSoundThatAnEffectMakesMono)
{
    ZIRK::DSP *effect = nullptr;
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_MIXER, &effect), ZIRK_OK);
    EXPECT_EQ(effect->setChannelFormat(0, 1, ZIRK_SPEAKERMODE_MONO), ZIRK_OK);
    play(stereo(ones, ones));
    EXPECT_EQ(channel->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, effect), ZIRK_OK);
    const struct
    {
        float pan, left, right;
    } cases[] = {{-1, 1, 0}, {0, kHalfPower, kHalfPower}, {1, 0, 1}};
    for (const auto &c : cases)
    {
        EXPECT_EQ(channel->setPan(c.pan), ZIRK_OK);
        expectLevels(c.left, c.right, testing::PrintToString(c.pan).c_str());
    }
    EXPECT_EQ(channel->removeDSP(effect), ZIRK_OK);
    EXPECT_EQ(effect->release(), ZIRK_OK);
}

// Sounds from WAV, FLAC and Ogg files have the channel order of WAV files.
TEST_F(Levels, PanKeepsAllChannelsOfASurroundSound)
{
    constexpr int kChannels = 6, kLowFrequencyChannel = 3;
    for (const ZIRK_CHANNELORDER order : {ZIRK_CHANNELORDER_DEFAULT, ZIRK_CHANNELORDER_WAV})
        for (int filledChannel = 0; filledChannel < kChannels; ++filledChannel)
        {
            if (filledChannel == kLowFrequencyChannel) // a stereo mix doesn't contain the low frequency channel
                continue;
            // a surround sound of which only one channel is not silent
            Signal surround{Samples(size_t(20 * kBlock * kChannels)), kChannels};
            for (size_t i = filledChannel; i < surround.samples.size(); i += kChannels)
                surround.samples[i] = 1;
            play(surround, order);
            const Signal unpanned = engine.renderBlocks(2);
            EXPECT_EQ(channel->setPan(0), ZIRK_OK);
            expectLevels(unpanned.left().back() * kHalfPower, unpanned.right().back() * kHalfPower,
                         testing::PrintToString(filledChannel).c_str());
            channel->stop();
        }
}

// The channels of some sounds in banks are separate signals. They are heard as one mono sound.
TEST_F(Levels, PanMovesSoundsWithSeparateMonoSignals)
{
    play(stereo(ones, halves), kOrderAllMono);
    constexpr float kSum = 1.5f * kHalfPower;
    expectLevels(kSum * kHalfPower, kSum * kHalfPower, "without a pan");
    EXPECT_EQ(channel->setPan(0), ZIRK_OK);
    expectLevels(kSum * kHalfPower, kSum * kHalfPower, "in the middle");
    EXPECT_EQ(channel->setPan(1), ZIRK_OK);
    expectLevels(0, kSum, "right");
    float halfLevels[] = {0.5f, 0.5f};
    EXPECT_EQ(channel->setMixLevelsInput(halfLevels, 2), ZIRK_OK);
    expectLevels(kSum * kHalfPower / 2, kSum * kHalfPower / 2, "input levels 0.5");
}

// A 3D group mixes the sound to mono. The level must not depend on an earlier pan.
TEST(SurroundLevels, InputLevelsReplaceAPan)
{
    for (const bool wasPanned : {false, true})
    {
        OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_5POINT1});
        ZIRK::ChannelGroup *group = nullptr;
        ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
        EXPECT_EQ(group->setMode(ZIRK_3D), ZIRK_OK);
        constexpr ZIRK_VECTOR kInFront = {0, 0, 0.5f};
        EXPECT_EQ(group->set3DAttributes(&kInFront, nullptr), ZIRK_OK);
        const Samples ones = constant(1.0f, 10 * kBlock);
        ZIRK::Channel *channel = engine.playPaused(engine.sound(stereo(ones, ones)));
        EXPECT_EQ(channel->setChannelGroup(group), ZIRK_OK);
        EXPECT_EQ(wasPanned ? channel->setPan(0.5f) : ZIRK_OK, ZIRK_OK);
        float halfLevels[] = {0.5f, 0.5f};
        EXPECT_EQ(channel->setMixLevelsInput(halfLevels, 2), ZIRK_OK);
        EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
        EXPECT_NEAR(engine.renderBlocks(3).channel(ZIRK_SPEAKER_FRONT_CENTER).back(), kHalfPower, 1e-5f) << wasPanned;
    }
}

// After a pan, or with a matrix for two channels, only two speakers play the sound. The other speakers must fade out.
TEST(SurroundLevels, AFirstPanFadesTheOtherSpeakersOut)
{
    constexpr int kChannels = 6;
    const auto pan = [](ZIRK::ChannelControl *control) { return control->setPan(0.5f); };
    const auto setMatrix = [](ZIRK::ChannelControl *control)
    {
        float halfGains[] = {0.5f, 0, 0, 0.5f};
        return control->setMixMatrix(halfGains, 2, 2);
    };
    const struct
    {
        const char *what;
        bool isGroup;
        ZIRK_RESULT (*change)(ZIRK::ChannelControl *);
        int speakers = kChannels;
    } cases[] = {{"pan of a channel", false, pan},
                 {"pan of a group", true, pan},
                 {"matrix of a channel", false, setMatrix},
                 {"matrix of a group", true, setMatrix},
                 {"matrix of a channel in stereo", false, setMatrix, 2}};
    for (const auto &[what, isGroup, change, speakers] : cases)
    {
        OfflineEngine engine({.speakermode = speakers == 2 ? ZIRK_SPEAKERMODE_STEREO : ZIRK_SPEAKERMODE_5POINT1});
        const Signal surround{Samples(size_t(20 * kBlock * kChannels), 0.5f), kChannels};
        ZIRK::Channel *channel = engine.play(engine.sound(surround));
        ZIRK::ChannelGroup *group = nullptr;
        EXPECT_EQ(engine->getMasterChannelGroup(&group), ZIRK_OK);
        const Signal before = engine.renderBlocks(2);
        EXPECT_EQ(change(isGroup ? static_cast<ZIRK::ChannelControl *>(group) : channel), ZIRK_OK);
        const Signal after = engine.renderBlocks(2);
        for (int speaker = 0; speaker < speakers; ++speaker)
        {
            float lastSample = before.channel(speaker).back();
            EXPECT_GT(lastSample, 0.4f);
            for (const float sample : after.channel(speaker))
                ASSERT_NEAR(sample, std::exchange(lastSample, sample), 0.02f) << speaker << ", " << what;
            EXPECT_EQ(lastSample > 0, speaker < 2);
        }
    }
}

// An echo clears its delay line when the number of its channels changes. So a new pan must not change that number.
TEST(SurroundLevels, AnEchoKeepsItsContentWhileThePanChanges)
{
    constexpr float kLevel = 0.3f;
    for (const int channels : {1, 2, 6})
        for (const bool isGroup : {false, true})
        {
            SCOPED_TRACE(testing::Message() << channels << " channels of a " << (isGroup ? "group" : "channel"));
            OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_5POINT1});
            // Only the first channel is not silent.
            Signal signal{Samples(size_t(60 * kBlock * channels)), channels};
            for (size_t i = 0; i < signal.samples.size(); i += channels)
                signal.samples[i] = kLevel;
            ZIRK::Channel *channel = engine.play(engine.sound(signal));
            ZIRK::ChannelGroup *group = nullptr;
            EXPECT_EQ(engine->getMasterChannelGroup(&group), ZIRK_OK);
            ZIRK::ChannelControl *control = isGroup ? static_cast<ZIRK::ChannelControl *>(group) : channel;
            ZIRK::DSP *echo = nullptr;
            ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_ECHO, &echo), ZIRK_OK);
            EXPECT_EQ(echo->setParameterFloat(ZIRK_DSP_ECHO_DELAY, 50), ZIRK_OK);
            EXPECT_EQ(echo->setParameterFloat(ZIRK_DSP_ECHO_FEEDBACK, 0), ZIRK_OK);
            EXPECT_EQ(control->addDSP(0, echo), ZIRK_OK);
            // In each frame of the game, the engine mixes two blocks.
            for (int gameFrame = 0; gameFrame < 25; ++gameFrame)
            {
                EXPECT_EQ(control->setPan(-1 + 0.0001f * float(gameFrame)), ZIRK_OK);
                const float left = engine.renderBlocks(2).left().back();
                if (gameFrame > 5) // from now on, the sound and its echo are heard
                {
                    ASSERT_NEAR(left, 2 * kLevel * (isGroup && channels == 1 ? kHalfPower : 1), 0.01f) << gameFrame;
                }
            }
        }
}

// The host sets several pans and matrices on a sound with six channels, one after the other. Only the last one must
// have an effect: the sound must have the same level as in a new engine in which the host sets only this pan or matrix.
TEST(SurroundLevels, OnlyTheLastMatrixAppliesAndAChangeDoesNotClick)
{
    constexpr int kChannels = 6;
    float halfGains[] = {0.5f, 0, 0, 0.5f};
    const std::function<ZIRK_RESULT(ZIRK::Channel *)> changes[] = {
        [](ZIRK::Channel *channel) { return channel->setPan(0.5f); },
        [&](ZIRK::Channel *channel) { return channel->setMixMatrix(halfGains, 1, 1); },
        [&](ZIRK::Channel *channel) { return channel->setMixMatrix(halfGains, 2, 2); },
        [](ZIRK::Channel *channel) { return channel->setMixMatrix(nullptr, 0, 0); }};
    struct Host
    {
        Host(ZIRK_SPEAKERMODE mode, bool isIn3D) : engine({.speakermode = mode})
        {
            ZIRK::ChannelGroup *group = nullptr;
            EXPECT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
            EXPECT_EQ(group->setMode(isIn3D ? ZIRK_3D : ZIRK_2D), ZIRK_OK);
            const Signal surround{Samples(size_t(30 * kBlock * kChannels), 0.2f), kChannels};
            EXPECT_EQ(engine->playSound(engine.sound(surround), group, false, &channel), ZIRK_OK);
            lastSample = engine.renderBlocks(4).left().back();
        }
        OfflineEngine engine;
        ZIRK::Channel *channel = nullptr;
        float lastSample = 0;
    };
    for (const ZIRK_SPEAKERMODE mode : {ZIRK_SPEAKERMODE_MONO, ZIRK_SPEAKERMODE_STEREO, ZIRK_SPEAKERMODE_5POINT1})
        for (const bool isIn3D : {false, true})
        {
            Host host(mode, isIn3D);
            for (const auto &change : changes)
            {
                SCOPED_TRACE(testing::Message()
                             << "mode " << mode << (isIn3D ? " in 3D, " : ", ") << &change - changes);
                EXPECT_EQ(change(host.channel), ZIRK_OK);
                for (const float sample : host.engine.renderBlocks(3).left())
                    ASSERT_NEAR(sample, std::exchange(host.lastSample, sample), 0.02f);
                Host freshHost(mode, isIn3D);
                EXPECT_EQ(change(freshHost.channel), ZIRK_OK);
                EXPECT_NEAR(freshHost.engine.renderBlocks(3).left().back(), host.lastSample, 1e-5f);
            }
        }
}

TEST_F(Levels, ConnectingAnotherInputDoesNotChangeAMonoSound)
{
    for (const ZIRK_MODE mode : {ZIRK_2D, ZIRK_3D})
    {
        channel = engine.play(engine.sound(mono(halves), 48000, mode));
        EXPECT_EQ(mode == ZIRK_2D ? channel->setPan(0) : ZIRK_OK, ZIRK_OK);
        ZIRK::DSP *head = nullptr, *silentInput = nullptr;
        ASSERT_EQ(channel->getDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, &head), ZIRK_OK);
        ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_MIXER, &silentInput), ZIRK_OK);
        const float levelBefore = engine.renderBlocks(3).left().back();
        for (const auto change : {+[](ZIRK::DSP *unit, ZIRK::DSP *input) { return unit->addInput(input); },
                                  +[](ZIRK::DSP *unit, ZIRK::DSP *input) { return unit->disconnectFrom(input); }})
        {
            EXPECT_EQ(change(head, silentInput), ZIRK_OK);
            for (const float sample : engine.renderBlocks(2).left())
                ASSERT_NEAR(sample, levelBefore, 1e-5f) << mode;
        }
        channel->stop();
        EXPECT_EQ(silentInput->release(), ZIRK_OK);
    }
}

// When a mono sound is panned for the first time, its signal changes from one channel to two. Filters continue, but
// delay lines start again from silence. Neither may click.
TEST_F(Levels, AFirstPanDoesNotClickInFiltersAndDelays)
{
    for (const ZIRK_DSP_TYPE type : {ZIRK_DSP_TYPE_ECHO, ZIRK_DSP_TYPE_DELAY, ZIRK_DSP_TYPE_MULTIBAND_EQ})
    {
        play(mono(halves));
        ZIRK::DSP *unit = nullptr;
        ASSERT_EQ(engine->createDSPByType(type, &unit), ZIRK_OK);
        // The delay unit has a delay time for each of the two channels, the echo has one for all channels, and the
        // equaliser has none.
        const int delayParameterCount = type == ZIRK_DSP_TYPE_DELAY ? 2 : type == ZIRK_DSP_TYPE_ECHO;
        for (int parameter = 0; parameter < delayParameterCount; ++parameter)
            EXPECT_EQ(unit->setParameterFloat(parameter, 100), ZIRK_OK);
        EXPECT_EQ(channel->addDSP(0, unit), ZIRK_OK);
        // After this time, the next echoes are too quiet to matter.
        const float levelBefore = engine.renderBlocks(150).left().back();
        EXPECT_EQ(channel->setPan(0), ZIRK_OK);
        float lastSample = levelBefore, lowestSample = levelBefore;
        for (const float sample : engine.renderBlocks(20).left())
        {
            ASSERT_NEAR(sample, std::exchange(lastSample, sample), 0.02f) << type;
            lowestSample = std::min(lowestSample, sample);
        }
        EXPECT_EQ(lowestSample < 0.5f * levelBefore, type != ZIRK_DSP_TYPE_MULTIBAND_EQ) << type;
        channel->stop();
        EXPECT_EQ(unit->release(), ZIRK_OK);
    }
}

TEST_F(Levels, RemovingASilencingMatrixFadesTheSoundIn)
{
    ZIRK::Channel *const channel = engine.play(engine.sound(mono(constant(1.0f, 40 * 512))));
    float gains[2] = {}, lastSample = 0;
    EXPECT_EQ(channel->setMixMatrix(gains, 2, 1), ZIRK_OK);
    engine.renderBlocks(2);
    EXPECT_EQ(channel->setMixMatrix(nullptr, 0, 0), ZIRK_OK);
    for (const float sample : engine.renderBlocks(1).left())
        ASSERT_LE(std::abs(sample - std::exchange(lastSample, sample)), 1.0f / 64);
    EXPECT_NEAR(lastSample, std::sqrt(0.5f), 1e-5f);
}

TEST_F(Levels, AMixMatrixRoutesInputsToOutputs)
{
    play(stereo(ones, halves));
    expectLevels(1, 0.5f, "no matrix");
    float crossed[] = {0, 1, 0.25f, 0}; // one row for each output
    EXPECT_EQ(channel->setMixMatrix(crossed, 2, 2), ZIRK_OK);
    expectLevels(0.5f, 0.25f, "crossed");
    float mixed[] = {0.5f, 0.5f, 9, -0.5f, 0.5f, 9}; // rows of three values, of which the first two are used
    EXPECT_EQ(channel->setMixMatrix(mixed, 2, 2, 3), ZIRK_OK);
    expectLevels(0.75f, -0.25f, "three values in each row");

    float matrix[4] = {};
    int outputs = 0, inputs = 0;
    EXPECT_EQ(channel->getMixMatrix(matrix, &outputs, &inputs), ZIRK_OK);
    EXPECT_EQ(outputs, 2);
    EXPECT_EQ(inputs, 2);
    EXPECT_EQ(std::vector<float>(matrix, matrix + 4), (std::vector<float>{0.5f, 0.5f, -0.5f, 0.5f}));
    crossed[1] = NAN;
    EXPECT_EQ(channel->setMixMatrix(crossed, 2, 2), ZIRK_ERR_BAD_FLOAT);
    EXPECT_EQ(channel->setMixMatrix(crossed, 0, 2), ZIRK_ERR_BAD_ARGUMENT);
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
    EXPECT_EQ(channel->setChannelGroup(group), ZIRK_OK); // the channel keeps its matrix
    EXPECT_EQ(group->release(), ZIRK_OK);
    expectLevels(0.75f, -0.25f, "the refused matrices change nothing");
}

// In the raw speaker mode, the host decides what each speaker is for: for example, one for each room of an exhibition.
TEST(RawSpeakers, AMatrixOnOneSoundDoesNotChangeAnother)
{
    for (const int speakers : {3, 8, 16})
        for (const bool firstHasMatrix : {false, true}) // false: the second sound has the matrix
        {
            SCOPED_TRACE(testing::Message() << speakers << " speakers, matrix on the first sound: " << firstHasMatrix);
            OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_RAW, .rawSpeakers = speakers});
            ZIRK::Sound *const sound = engine.sound(mono(constant(0.5f, 40 * 512)));
            ZIRK::Channel *const channels[] = {engine.play(sound), engine.play(sound)};
            Samples gains(speakers);
            gains.back() = 0.5f;
            EXPECT_EQ(channels[!firstHasMatrix]->setMixMatrix(gains.data(), speakers, 1), ZIRK_OK);
            const Signal out = engine.renderBlocks(3);
            for (int speaker = 0; speaker < speakers; ++speaker)
                EXPECT_EQ(out.channel(speaker).back(), speaker == 0 ? 0.5f : gains[speaker] / 2) << speaker;
        }
}

TEST(RawSpeakers, APanChangesNothing)
{
    OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_RAW, .rawSpeakers = 3});
    ZIRK::Channel *const channel = engine.play(engine.sound(mono(constant(1.0f, 40 * 512))));
    ZIRK::ChannelGroup *masterGroup = nullptr;
    EXPECT_EQ(engine->getMasterChannelGroup(&masterGroup), ZIRK_OK);
    float gains[] = {0.25f, 0.5f, 1};
    EXPECT_EQ(channel->setMixMatrix(gains, 3, 1), ZIRK_OK);
    EXPECT_EQ(channel->setPan(1), ZIRK_OK);
    EXPECT_EQ(masterGroup->setPan(1), ZIRK_OK);
    const Signal out = engine.renderBlocks(3);
    for (int speaker = 0; speaker < 3; ++speaker)
        EXPECT_EQ(out.channel(speaker).back(), gains[speaker]) << speaker;
}

// A 3D group mixes its input to mono. So it must not matter to which output a sound's matrix sends the signal.
TEST(RawSpeakers, A3DGroupAddsAllRowsOfAMatrix)
{
    float levels[3] = {};
    for (int row = 0; row < 3; ++row)
    {
        OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_RAW, .rawSpeakers = 3});
        ZIRK::ChannelGroup *group = nullptr;
        ZIRK::Channel *const channel = engine.play(engine.sound(mono(constant(1.0f, 40 * 512))));
        ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
        EXPECT_EQ(group->setMode(ZIRK_3D), ZIRK_OK);
        EXPECT_EQ(channel->setChannelGroup(group), ZIRK_OK);
        float lastSample = engine.renderBlocks(2).channel(0).back(), gains[3] = {};
        gains[row] = 1;
        EXPECT_EQ(channel->setMixMatrix(gains, 3, 1), ZIRK_OK);
        for (const float sample : engine.renderBlocks(2).channel(0))
            ASSERT_LE(std::abs(sample - std::exchange(lastSample, sample)), 1.0f / 64) << row;
        levels[row] = lastSample;
    }
    EXPECT_GT(levels[0], 0.1f);
    EXPECT_EQ(levels[1], levels[0]);
    EXPECT_EQ(levels[2], levels[0]);
}

TEST(RawSpeakers, AFirstMatrixDoesNotClick)
{
    OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_RAW, .rawSpeakers = 3});
    ZIRK::Channel *const channel = engine.play(engine.sound(mono(constant(1.0f, 40 * 512))));
    engine.renderBlocks(2);
    float gains[] = {0, 0, 1}, lastSamples[] = {1, 0, 0};
    EXPECT_EQ(channel->setMixMatrix(gains, 3, 1), ZIRK_OK);
    const Signal out = engine.renderBlocks(1);
    for (int speaker = 0; speaker < 3; ++speaker)
        for (const float sample : out.channel(speaker))
            ASSERT_LE(std::abs(sample - std::exchange(lastSamples[speaker], sample)), 1.5f / 64) << speaker;
}

// A unit moves from a group to a playing sound. The unit's signal keeps the number of channels that it had in the
// group. The other sounds must not change.
TEST(RawSpeakers, MovingAUnitFromAGroupToAChannelKeepsTheOtherSounds)
{
    OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_RAW, .rawSpeakers = 3});
    ZIRK::Sound *const sound = engine.sound(mono(constant(1.0f, 40 * 512)));
    ZIRK::Channel *const silentChannel = engine.play(sound); // a unit with the output 0 silences this channel below
    engine.play(sound);
    ZIRK_DSP_DESCRIPTION copyInput = {.sdkversion = ZIRK_DSP_SDK_VERSION, .name = "copies"};
    copyInput.read = [](ZIRK_DSP_STATE *, float *in, float *out, unsigned int length, int channels, int *)
    {
        std::copy_n(in, length * channels, out);
        return ZIRK_OK;
    };
    ZIRK::DSP *units[2] = {};
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
    for (ZIRK::DSP *&unit : units)
        ASSERT_EQ(engine->createDSP(&copyInput, &unit), ZIRK_OK);
    EXPECT_EQ(group->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, units[0]), ZIRK_OK);
    EXPECT_EQ(units[1]->setWetDryMix(0, 0, 0), ZIRK_OK);
    EXPECT_EQ(silentChannel->addDSP(0, units[1]), ZIRK_OK);
    engine.renderBlocks(2);
    EXPECT_EQ(silentChannel->addDSP(0, units[0]), ZIRK_OK);
    const Signal out = engine.renderBlocks(2);
    for (int speaker = 0; speaker < 3; ++speaker)
        EXPECT_EQ(out.channel(speaker).back(), speaker == 0) << speaker;
    for (ZIRK::DSP *unit : units)
    {
        EXPECT_EQ(silentChannel->removeDSP(unit), ZIRK_OK);
        EXPECT_EQ(unit->release(), ZIRK_OK);
    }
}

TEST_F(Levels, AMuteKeepsTheVolume)
{
    play(stereo(ones, ones));
    channel->setVolume(0.5f);
    expectLevels(0.5f, 0.5f, "heard");
    channel->setMute(true);
    expectLevels(0, 0, "muted");
    channel->setVolume(0.25f);
    expectLevels(0, 0, "still muted");
    channel->setMute(false);
    expectLevels(0.25f, 0.25f, "heard again");
}

TEST(Filters, EachFilterOfAChannelCutsItsFrequencies)
{
    OfflineEngine engine(
        {.flags = ZIRK_INIT_STREAM_FROM_UPDATE | ZIRK_INIT_CHANNEL_LOWPASS | ZIRK_INIT_CHANNEL_DISTANCEFILTER});
    const auto levelOfTone = [&](float frequency, auto prepare)
    {
        ZIRK::Sound *sound = engine.sound(mono(sine(frequency, 48000, 20 * kBlock)), 48000, ZIRK_3D);
        ZIRK::Channel *channel = engine.playPaused(sound);
        prepare(channel);
        channel->setPaused(false);
        engine.renderBlocks(6);
        const float level = rms(engine.renderBlocks(8).left());
        channel->stop();
        return level;
    };
    const auto changeNothing = [](ZIRK::Channel *) {};
    const auto setLowPass = [](ZIRK::Channel *channel) { EXPECT_EQ(channel->setLowPassGain(0.2f), ZIRK_OK); };
    const auto occlude = [](ZIRK::Channel *channel) { EXPECT_EQ(channel->set3DOcclusion(0.8f, 0), ZIRK_OK); };
    const auto setDistanceFilter = [](ZIRK::Channel *channel)
    { EXPECT_EQ(channel->set3DDistanceFilter(true, 1, 1500), ZIRK_OK); };
    const float levelAt94Hz = levelOfTone(94, changeNothing), levelAt12kHz = levelOfTone(12000, changeNothing);
    // A sine with amplitude 1 has an RMS level of 0.707, and each speaker gets 0.707 of this level.
    EXPECT_NEAR(levelAt94Hz, 0.5f, 0.01f);
    EXPECT_NEAR(levelAt12kHz, 0.5f, 0.01f);
    // Both filters cut at 882 Hz.
    for (const auto &prepare : {std::function<void(ZIRK::Channel *)>(setLowPass), {occlude}})
    {
        EXPECT_GT(levelOfTone(94, prepare), 0.95f * levelAt94Hz);
        EXPECT_LT(levelOfTone(12000, prepare), 0.15f * levelAt12kHz);
    }
    // A distant sound loses both low and high frequencies.
    EXPECT_LT(levelOfTone(94, setDistanceFilter), 0.15f * levelAt94Hz);
    EXPECT_LT(levelOfTone(12000, setDistanceFilter), 0.25f * levelAt12kHz);

    // A sound at the listener, and one that is no longer 3D, has all frequencies.
    const auto switchTo2D = [&](ZIRK::Channel *channel)
    {
        setDistanceFilter(channel);
        EXPECT_EQ(channel->setMode(ZIRK_2D), ZIRK_OK);
    };
    const auto removeDistances = [](ZIRK::Channel *channel) { EXPECT_EQ(channel->set3DMinMaxDistance(0, 0), ZIRK_OK); };
    EXPECT_NEAR(levelOfTone(94, switchTo2D), levelAt94Hz, 0.01f);
    // The sound is at the listener's position. So the filter must treat the sound as near, even if its minimum and
    // maximum distance are 0.
    EXPECT_NEAR(levelOfTone(94, removeDistances), levelAt94Hz, 0.01f);
}

TEST(Sends, TheReverbIsProportionalToWetLevelAndVolume)
{
    OfflineEngine engine;
    const ZIRK_REVERB_PROPERTIES hall = {2000, 10, 20, 5000, 100, 100, 100, 250, 0, 20000, 50, 0};
    EXPECT_EQ(engine->setReverbProperties(1, &hall), ZIRK_OK);
    ZIRK::Sound *click = engine.sound(mono(constant(1.0f, kBlock)), 48000, ZIRK_3D);
    const auto renderTailLevel = [&](float wet, float volume = 1, float directOcclusion = 0, float reverbOcclusion = 0)
    {
        ZIRK::Channel *channel = engine.playPaused(click);
        const ZIRK_VECTOR position = {0, 0, 1};
        EXPECT_EQ(channel->set3DAttributes(&position, nullptr), ZIRK_OK);
        channel->setVolume(volume);
        EXPECT_EQ(channel->set3DOcclusion(directOcclusion, reverbOcclusion), ZIRK_OK);
        EXPECT_EQ(channel->setReverbProperties(1, wet), ZIRK_OK);
        channel->setPaused(false);
        engine.renderBlocks(3);
        const float level = rms(engine.renderBlocks(20).left());
        engine.renderBlocks(600); // until the reverb's tail is over
        return level;
    };
    renderTailLevel(1); // during this time, the reverb ramps to its new settings
    const float fullLevel = renderTailLevel(1);
    EXPECT_GT(fullLevel, 0.001f);
    EXPECT_NEAR(renderTailLevel(0.5f), fullLevel / 2, fullLevel / 100);
    EXPECT_NEAR(renderTailLevel(1, 0.5f), fullLevel / 2, fullLevel / 100); // a quieter sound in the same reverb
    // A wall that only occludes the direct sound doesn't change the reverb.
    EXPECT_NEAR(renderTailLevel(1, 1, 1, 0), fullLevel, fullLevel / 100);
    EXPECT_NEAR(renderTailLevel(1, 1, 0, 0.5f), fullLevel / 2, fullLevel / 100);
    // The same for a wall that is a Geometry object.
    ZIRK::Geometry *geometry = nullptr;
    const ZIRK_VECTOR corners[] = {{-1, -1, 0.5f}, {1, -1, 0.5f}, {1, 1, 0.5f}, {-1, 1, 0.5f}};
    ASSERT_EQ(engine->createGeometry(1, 4, &geometry), ZIRK_OK);
    EXPECT_EQ(geometry->addPolygon(0, 0.5f, true, 4, corners, nullptr), ZIRK_OK);
    EXPECT_NEAR(renderTailLevel(1), fullLevel / 2, fullLevel / 100);
    EXPECT_EQ(geometry->release(), ZIRK_OK);
    EXPECT_LT(renderTailLevel(0), fullLevel / 1000);
    ZIRK::Channel *channel = engine.play(click);
    float wet = 0;
    EXPECT_EQ(channel->getReverbProperties(1, &wet), ZIRK_OK);
    EXPECT_EQ(wet, 1);
    EXPECT_EQ(channel->setReverbProperties(4, 1), ZIRK_ERR_REVERB_BAD_INSTANCE);
}

TEST(Sends, PausingTheMasterGroupDoesNotChangeTheReverb)
{
    const ZIRK_REVERB_PROPERTIES hall = {2000, 10, 20, 5000, 100, 100, 100, 250, 0, 20000, 50, 0};
    const auto renderAfterPause = [&](int pausedBlocks)
    {
        OfflineEngine engine;
        EXPECT_EQ(engine->setReverbProperties(0, &hall), ZIRK_OK);
        ZIRK::ChannelGroup *master = nullptr;
        EXPECT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
        engine.play(engine.sound(mono(constant(0.5f, 100 * kBlock))));
        engine.renderBlocks(20);
        EXPECT_EQ(master->setPaused(pausedBlocks > 0), ZIRK_OK);
        engine.renderBlocks(pausedBlocks);
        EXPECT_EQ(master->setPaused(false), ZIRK_OK);
        return engine.renderBlocks(20).left();
    };
    const auto heardWithoutPause = renderAfterPause(0), heardAfterPause = renderAfterPause(5);
    for (size_t i = 0; i < heardWithoutPause.size(); ++i)
        ASSERT_NEAR(heardAfterPause[i], heardWithoutPause[i], 1e-5f) << i;
}

// A wall occludes the direct sound fully. The sounds still need voices, because they are heard through the reverb.
TEST(Sends, ReverbOcclusionOfAParentGroupLowersTheSend)
{
    OfflineEngine engine({.flags = ZIRK_INIT_STREAM_FROM_UPDATE | ZIRK_INIT_VOL0_VIRTUAL});
    const ZIRK_REVERB_PROPERTIES room = {200, 7, 11, 5000, 100, 100, 100, 250, 0, 20000, 50, 0};
    ASSERT_EQ(engine->setReverbProperties(0, &room), ZIRK_OK);
    ZIRK::ChannelGroup *parent = nullptr, *child = nullptr;
    ASSERT_EQ(engine->createChannelGroup("above", &parent), ZIRK_OK);
    ASSERT_EQ(engine->createChannelGroup("below", &child), ZIRK_OK);
    ASSERT_EQ(parent->addGroup(child), ZIRK_OK);
    ZIRK::Sound *shortSound = engine.sound(mono(Samples(512, 0.5f)));
    for (const bool groupSends : {false, true})
    {
        float unoccludedLevel = 0;
        for (const float occlusion : {0.0f, 0.75f, 1.0f})
        {
            ASSERT_EQ(parent->set3DOcclusion(1, occlusion), ZIRK_OK); // only the reverb is heard
            engine.renderBlocks(100);                                 // until the last reverb tail is over
            ZIRK::Channel *channel = nullptr;
            ASSERT_EQ(engine->playSound(shortSound, child, true, &channel), ZIRK_OK);
            ASSERT_EQ(child->setReverbProperties(0, groupSends ? 1 : 0), ZIRK_OK);
            ASSERT_EQ(channel->setReverbProperties(0, groupSends ? 0 : 1), ZIRK_OK);
            ASSERT_EQ(channel->setPaused(false), ZIRK_OK);
            const float level = rms(engine.renderBlocks(20).left());
            unoccludedLevel = occlusion == 0 ? level : unoccludedLevel;
            EXPECT_GT(unoccludedLevel, 1e-3f);
            EXPECT_NEAR(level / unoccludedLevel, 1 - occlusion, 0.01f) << (groupSends ? "group" : "channel");
        }
    }
}

TEST(Sends, AGroupSilencedDuringAPauseSendsNothing)
{
    using Group = ZIRK::ChannelGroup;
    const struct
    {
        const char *what;
        void (*silence)(Group &group, Group &parent);
    } cases[] = {{"volume", [](Group &group, Group &) { group.setVolume(0); }},
                 {"volume, with a unit that sends elsewhere",
                  [](Group &group, Group &)
                  {
                      ZIRK::System *system = nullptr;
                      ZIRK::DSP *unit = nullptr;
                      group.getSystemObject(&system);
                      system->createDSPByType(ZIRK_DSP_TYPE_TRANSCEIVER, &unit);
                      unit->setParameterBool(ZIRK_DSP_TRANSCEIVER_TRANSMIT_MODE, true);
                      EXPECT_EQ(group.addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, unit), ZIRK_OK);
                      group.setVolume(0);
                  }},
                 {"group and parent muted, then only the group unmuted", [](Group &group, Group &parent)
                  {
                      group.setMute(true);
                      parent.setMute(true);
                      group.setMute(false); // the parent's mute must still silence the group
                  }}};
    const ZIRK_REVERB_PROPERTIES hall = {300, 10, 20, 5000, 100, 100, 100, 250, 0, 20000, 50, 0};
    for (const auto &[what, silence] : cases)
    {
        OfflineEngine engine;
        Group *parent = nullptr, *group = nullptr;
        EXPECT_EQ(engine->createChannelGroup("", &parent), ZIRK_OK);
        EXPECT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
        EXPECT_EQ(parent->addGroup(group), ZIRK_OK);
        EXPECT_EQ(engine->setReverbProperties(0, &hall), ZIRK_OK);
        EXPECT_EQ(group->setReverbProperties(0, 1), ZIRK_OK);
        engine.play(engine.sound(mono(sine(480, 48000, 48000)), 48000, ZIRK_LOOP_NORMAL))->setChannelGroup(group);
        EXPECT_GT(peak(engine.renderBlocks(10).left()), 0.1f);
        group->setPaused(true);
        engine.renderBlocks(2);
        silence(*group, *parent);
        group->setPaused(false);
        engine.renderBlocks(100);
        EXPECT_LT(peak(engine.renderBlocks(1).left()), 1e-4f) << what;
    }
}

TEST(Sends, SetReverbPropertiesRestoresASendThatTheHostRemoved)
{
    OfflineEngine engine;
    const ZIRK_REVERB_PROPERTIES hall = {2000, 10, 20, 5000, 100, 100, 100, 250, 0, 20000, 50, 0};
    EXPECT_EQ(engine->setReverbProperties(0, &hall), ZIRK_OK);
    ZIRK::ChannelGroup *group = nullptr;
    EXPECT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
    ZIRK::Channel *channel = engine.play(engine.sound(mono(constant(1.0f, 10 * kBlock))));
    for (ZIRK::ChannelControl *control :
         {static_cast<ZIRK::ChannelControl *>(group), static_cast<ZIRK::ChannelControl *>(channel)})
    {
        EXPECT_EQ(control->setReverbProperties(0, 0.5f), ZIRK_OK);
        ZIRK::DSP *fader = nullptr, *reverb = nullptr;
        ZIRK::DSPConnection *send = nullptr;
        EXPECT_EQ(control->getDSP(ZIRK_CHANNELCONTROL_DSP_FADER, &fader), ZIRK_OK);
        ASSERT_EQ(fader->getOutput(1, &reverb, &send), ZIRK_OK);
        EXPECT_EQ(reverb->disconnectFrom(fader, send), ZIRK_OK);
        EXPECT_EQ(fader->getOutput(1, nullptr, nullptr), ZIRK_ERR_DSP_UNIT_MISSING);
        EXPECT_EQ(control->setVolume(0.5f), ZIRK_OK);
        EXPECT_EQ(control->setReverbProperties(0, 0.25f), ZIRK_OK);
        EXPECT_EQ(fader->getOutput(1, nullptr, nullptr), ZIRK_OK);
    }
    EXPECT_EQ(group->release(), ZIRK_OK);
}

// Plays a sound, and then removes all outputs of its channel. The next sounds get the memory of these connections.
static ZIRK::Channel *playAndRemoveOutputs(OfflineEngine &engine, ZIRK::Sound *sound)
{
    ZIRK::Channel *channel = engine.play(sound);
    engine.renderBlocks(1);
    ZIRK::DSP *head = nullptr;
    EXPECT_EQ(channel->getDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, &head), ZIRK_OK);
    EXPECT_EQ(head->disconnectAll(false, true), ZIRK_OK);
    engine.renderBlocks(1);
    return channel;
}

TEST(Sends, ASendThatTheHostRemovedIsNoneOfAnotherSound)
{
    OfflineEngine engine;
    const ZIRK_REVERB_PROPERTIES silentHall = {2000, 10, 20, 5000, 100, 100, 100, 250, 0, 20000, 50, -80};
    EXPECT_EQ(engine->setReverbProperties(0, &silentHall), ZIRK_OK);
    ZIRK::Sound *sound = engine.sound(mono(constant(0.1f, kBlock)), 48000, ZIRK_LOOP_NORMAL);
    ZIRK::Channel *channel = playAndRemoveOutputs(engine, sound);
    for (int i = 0; i < 4; ++i)
        engine.play(sound);
    engine.renderBlocks(1);
    const float level = engine.renderBlocks(1).left().back();
    EXPECT_EQ(channel->setReverbProperties(0, 0.5f), ZIRK_OK);
    EXPECT_EQ(channel->setReverbProperties(0, 0), ZIRK_OK);
    engine.renderBlocks(1);
    EXPECT_FLOAT_EQ(engine.renderBlocks(1).left().back(), level);
}

TEST(Occlusion, OfASoundWhoseOutputsTheHostRemovedLeavesOtherSoundsAlone)
{
    OfflineEngine engine;
    ZIRK::Sound *sound = engine.sound(mono(constant(0.1f, kBlock)), 48000, ZIRK_LOOP_NORMAL | ZIRK_3D);
    ZIRK::Channel *channel = playAndRemoveOutputs(engine, sound);
    engine.play(sound);
    engine.renderBlocks(1);
    const float level = engine.renderBlocks(1).left().back();
    EXPECT_EQ(channel->set3DOcclusion(1, 1), ZIRK_OK);
    engine.renderBlocks(1);
    EXPECT_GT(level, 0);
    EXPECT_FLOAT_EQ(engine.renderBlocks(1).left().back(), level);
}

// The mixer crossfades a new input with one that ends in the same block. But two sends belong to different sounds.
TEST(Sends, AWeakSendBeginsAsSoftlyWhileThatOfAnotherSoundEnds)
{
    const ZIRK_REVERB_PROPERTIES room = {1000, 7, 11, 5000, 100, 100, 100, 250, 0, 20000, 0, 0};
    for (const bool isGroup : {false, true})
    {
        Samples heard[2];
        for (const bool otherEnds : {false, true})
        {
            OfflineEngine engine;
            EXPECT_EQ(engine->setReverbProperties(0, &room), ZIRK_OK);
            ZIRK::ChannelGroup *group = nullptr;
            ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
            ZIRK::Channel *channel = engine.playPaused(engine.sound(mono(sine(2000, 48000, 20 * kBlock))));
            EXPECT_EQ(channel->setChannelGroup(group), ZIRK_OK);
            EXPECT_EQ(channel->setReverbProperties(0, 0), ZIRK_OK);
            EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
            ZIRK::Channel *other = engine.play(engine.sound(mono(constant(1e-6f, 20 * kBlock))));
            engine.renderBlocks(5);
            EXPECT_EQ(other->setReverbProperties(0, otherEnds ? 0 : 1), ZIRK_OK);
            ZIRK::ChannelControl *const control = isGroup ? static_cast<ZIRK::ChannelControl *>(group) : channel;
            EXPECT_EQ(control->setReverbProperties(0, 0.02f), ZIRK_OK);
            heard[otherEnds] = engine.renderBlocks(2).left();
            EXPECT_EQ(group->release(), ZIRK_OK);
        }
        EXPECT_LT(difference(heard[false], heard[true]), 1e-4f) << (isGroup ? "group" : "channel");
    }
}

TEST(Sends, ALevelOf0RemovesOnlyTheSendToThatReverb)
{
    OfflineEngine engine;
    const ZIRK_REVERB_PROPERTIES hall = {2000, 10, 20, 5000, 100, 100, 100, 250, 0, 20000, 50, 0};
    ZIRK::ChannelGroup *group = nullptr;
    EXPECT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
    ZIRK::Channel *channel = engine.play(engine.sound(mono(constant(1.0f, 10 * kBlock))));
    for (const int reverb : {0, 1})
    {
        EXPECT_EQ(engine->setReverbProperties(reverb, &hall), ZIRK_OK);
        EXPECT_EQ(group->setReverbProperties(reverb, 1), ZIRK_OK);
    }
    for (ZIRK::ChannelControl *control :
         {static_cast<ZIRK::ChannelControl *>(group), static_cast<ZIRK::ChannelControl *>(channel)})
    {
        ZIRK::DSP *fader = nullptr;
        int outputs = 0;
        EXPECT_EQ(control->getDSP(ZIRK_CHANNELCONTROL_DSP_FADER, &fader), ZIRK_OK);
        EXPECT_EQ(fader->getNumOutputs(&outputs), ZIRK_OK);
        EXPECT_EQ(outputs, 3); // the group above, and two reverbs
        EXPECT_EQ(control->setReverbProperties(0, 0), ZIRK_OK);
        EXPECT_EQ(fader->getNumOutputs(&outputs), ZIRK_OK);
        EXPECT_EQ(outputs, 2);
    }
    EXPECT_EQ(group->release(), ZIRK_OK);
}

// The reverb of a sound has the same level, however many groups are between the sound and the master group.
TEST(Sends, TheReverbLevelDoesNotDependOnTheDepthOfGroups)
{
    OfflineEngine engine;
    ZIRK::ChannelGroup *groups[5] = {};
    engine->getMasterChannelGroup(&groups[0]);
    for (int i = 1; i < 5; ++i)
    {
        EXPECT_EQ(engine->createChannelGroup("", &groups[i]), ZIRK_OK);
        EXPECT_EQ(groups[i - 1]->addGroup(groups[i]), ZIRK_OK);
    }
    const ZIRK_REVERB_PROPERTIES hall = {2000, 10, 20, 5000, 100, 100, 100, 250, 0, 20000, 50, 0};
    EXPECT_EQ(engine->setReverbProperties(0, &hall), ZIRK_OK);
    ZIRK::Sound *click = engine.sound(mono(constant(1.0f, kBlock)));
    const auto renderTailLevel = [&](ZIRK::ChannelGroup *group)
    {
        EXPECT_EQ(engine->playSound(click, group, false, nullptr), ZIRK_OK);
        engine.renderBlocks(3);
        const float level = rms(engine.renderBlocks(20).left());
        engine.renderBlocks(600);
        return level;
    };
    renderTailLevel(groups[0]); // during this time, the reverb ramps to its new settings
    const float fullLevel = renderTailLevel(groups[0]);
    EXPECT_NEAR(renderTailLevel(groups[4]), fullLevel, fullLevel / 100);
    float wet = 1;
    EXPECT_EQ(groups[1]->getReverbProperties(0, &wet), ZIRK_OK);
    EXPECT_EQ(wet, 0);
    EXPECT_EQ(groups[1]->setReverbProperties(0, 1), ZIRK_OK);
    // The group's own send adds the same level again.
    EXPECT_NEAR(renderTailLevel(groups[4]), 2 * fullLevel, fullLevel / 50);
    uint64_t now = 0;
    EXPECT_EQ(groups[2]->getDSPClock(nullptr, &now), ZIRK_OK);
    EXPECT_EQ(groups[2]->addFadePoint(now, 0), ZIRK_OK);
    EXPECT_EQ(groups[2]->addFadePoint(now + 480000, 1), ZIRK_OK);
    EXPECT_LT(renderTailLevel(groups[4]), fullLevel / 50); // the fade-in has only just begun
    for (int i = 4; i > 0; --i)
        EXPECT_EQ(groups[i]->release(), ZIRK_OK);
}

TEST(Sends, ReverbOcclusionOfAGroupSilencesItsSend)
{
    OfflineEngine engine;
    ZIRK::ChannelGroup *room = nullptr;
    ASSERT_EQ(engine->createChannelGroup("room", &room), ZIRK_OK);
    const ZIRK_REVERB_PROPERTIES hall = {300, 10, 20, 5000, 100, 100, 100, 250, 0, 20000, 50, 0};
    EXPECT_EQ(engine->setReverbProperties(0, &hall), ZIRK_OK);
    engine->playSound(engine.sound(mono(sine(480, 48000, 48000)), 48000, ZIRK_LOOP_NORMAL), room, false, nullptr);
    const auto levelWithOcclusion = [&](float direct, float reverb)
    {
        EXPECT_EQ(room->set3DOcclusion(direct, reverb), ZIRK_OK);
        engine.renderBlocks(100);
        return rms(engine.renderBlocks(10).left());
    };
    EXPECT_GT(levelWithOcclusion(1, 0), 0.01f);
    EXPECT_LT(levelWithOcclusion(1, 1), 0.0001f);
    EXPECT_GT(levelWithOcclusion(1, 0), 0.01f);
}

// The second sound uses the same channel as the first. The channel's filter must be cleared between the two sounds, so
// that nothing of the first sound is heard in the second.
TEST(LowPass, GainChangesDoNotClickAndTheNextSoundStartsWithAClearedFilter)
{
    OfflineEngine engine({.maxChannels = 1, .flags = ZIRK_INIT_STREAM_FROM_UPDATE | ZIRK_INIT_CHANNEL_LOWPASS});
    ZIRK::Sound *tone = engine.sound(mono(sine(100, 48000, 200 * kBlock)));
    ZIRK::Channel *channel = engine.play(tone);
    Samples out = engine.renderBlocks(3).left();
    for (const float gain : {0.5f, 1.0f, 0.1f, 0.9f, 0.2f, 1.0f, 0.99f, 1.0f})
    {
        EXPECT_EQ(channel->setLowPassGain(gain), ZIRK_OK);
        const Samples more = engine.renderBlocks(3).left();
        out.insert(out.end(), more.begin(), more.end());
    }
    // A click is a sudden change of the slope between samples. The tone itself changes its slope by 0.00012 at most
    // from one sample to the next: 0.7 * (2 pi 100 / 48000)^2. The filter delays the tone, and a change of this delay
    // adds a little.
    float slopeChange = 0;
    for (size_t i = 2; i < out.size(); ++i)
        slopeChange = std::max(slopeChange, std::abs(out[i] - 2 * out[i - 1] + out[i - 2]));
    EXPECT_LT(slopeChange, 0.001f);

    EXPECT_EQ(channel->setLowPassGain(0.1f), ZIRK_OK);
    engine.renderBlocks(3);
    EXPECT_EQ(channel->stop(), ZIRK_OK);
    channel = engine.playPaused(engine.sound(mono(silence(10 * kBlock))));
    EXPECT_EQ(channel->setLowPassGain(0.1f), ZIRK_OK);
    EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
    EXPECT_LT(peak(engine.renderBlocks(3).left()), 1e-6f);
}

TEST(Sends, SwitchingSendsAndReverbDoesNotClick)
{
    OfflineEngine engine;
    const ZIRK_REVERB_PROPERTIES hall = {1500, 7, 11, 5000, 83, 100, 100, 250, 0, 14500, 96, -8};
    ZIRK::Channel *channel = engine.play(engine.sound(mono(sine(100, 48000, 200 * kBlock, 0.5f))));
    Samples out = engine.renderBlocks(3).left();
    EXPECT_EQ(engine->setReverbProperties(0, &hall), ZIRK_OK);
    const auto render = [&]
    {
        const Samples more = engine.renderBlocks(20).left();
        out.insert(out.end(), more.begin(), more.end());
    };
    render();
    for (const float wet : {0.0f, 1.0f, 0.0f, 1.0f})
    {
        EXPECT_EQ(channel->setReverbProperties(0, wet), ZIRK_OK);
        render();
    }
    EXPECT_EQ(engine->setReverbProperties(0, nullptr), ZIRK_OK);
    render();
    float slopeChange = 0; // the tone alone would give 0.00006
    for (size_t i = 2; i < out.size(); ++i)
        slopeChange = std::max(slopeChange, std::abs(out[i] - 2 * out[i - 1] + out[i - 2]));
    EXPECT_LT(slopeChange, 0.01f);
}
} // namespace
