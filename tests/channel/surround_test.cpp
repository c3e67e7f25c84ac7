// Sounds with one, two or six channels play in 2D and 3D groups, while effects are added and removed and levels change.
// Each of these changes can alter the number of channels in a part of the signal path. This must not cause a click.
#include "support/offline_engine.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

namespace
{
// Returns a slow tone that is never below 0, so that its channels can't cancel each other. The levels of the channels
// are 1, 0.95, 0.9 and so on.
Signal wave(int channels)
{
    Signal out{{}, channels};
    for (int i = 0; i < 4800; ++i)
        for (int channel = 0; channel < channels; ++channel)
            out.samples.push_back((0.2f - 0.2f * float(std::cos(2 * M_PI * i / 480))) * (1 - 0.05f * float(channel)));
    return out;
}

// Returns the largest change of the slope between successive samples, relative to the highest sample. A click makes
// this value large. The engine's fades over 64 samples keep it small.
float largestSlopeChange(const Signal &signal)
{
    float slopeChange = 0, highest = 0;
    const Samples &samples = signal.samples;
    const size_t samplesPerFrame = size_t(signal.channels);
    for (size_t i = 2 * samplesPerFrame; i < samples.size(); ++i)
    {
        slopeChange = std::max(
            slopeChange, std::fabs(samples[i] - 2 * samples[i - samplesPerFrame] + samples[i - 2 * samplesPerFrame]));
        highest = std::max(highest, samples[i]);
    }
    EXPECT_GT(highest, 0.01f);
    return slopeChange / highest;
}

// The groups in which the sound plays: an outer group, and maybe an inner group in it.
struct GroupLayout
{
    const char *name;
    bool isOuterGroup3D, hasInnerGroup, isInnerGroup3D;
};
constexpr GroupLayout kLayouts[] = {{"a 2D group", false, false, false},
                                    {"a 3D group", true, false, false},
                                    {"a 2D group in a 3D group", true, true, false},
                                    {"a 3D group in a 3D group", true, true, true}};

// An engine with a sound that has `channels` channels and plays in the groups of `layout`.
struct Scene
{
    Scene(ZIRK_SPEAKERMODE speakerMode, const GroupLayout &layout, int channels, bool isSound3D)
        : engine({.speakermode = speakerMode})
    {
        constexpr ZIRK_VECTOR kPosition = {0.5f, 0, 0.3f};
        const auto createGroup = [&](bool isGroup3D)
        {
            ZIRK::ChannelGroup *newGroup = nullptr;
            EXPECT_EQ(engine->createChannelGroup("", &newGroup), ZIRK_OK);
            EXPECT_EQ(newGroup->setMode(isGroup3D ? ZIRK_3D : ZIRK_2D), ZIRK_OK);
            EXPECT_EQ(newGroup->set3DAttributes(&kPosition, nullptr), isGroup3D ? ZIRK_OK : ZIRK_ERR_NOT_3D);
            return newGroup;
        };
        group = createGroup(layout.isOuterGroup3D);
        if (layout.hasInnerGroup)
        {
            ZIRK::ChannelGroup *const outerGroup = std::exchange(group, createGroup(layout.isInnerGroup3D));
            EXPECT_EQ(outerGroup->addGroup(group), ZIRK_OK);
        }
        ZIRK::Sound *sound = engine.sound(wave(channels), 48000, ZIRK_LOOP_NORMAL | (isSound3D ? ZIRK_3D : ZIRK_2D));
        EXPECT_EQ(engine->playSound(sound, group, true, &channel), ZIRK_OK);
        EXPECT_EQ(channel->set3DAttributes(&kPosition, nullptr), isSound3D ? ZIRK_OK : ZIRK_ERR_NOT_3D);
        EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
    }
    ~Scene()
    {
        for (ZIRK::ChannelControl *control : {static_cast<ZIRK::ChannelControl *>(channel), groupControl()})
            EXPECT_EQ(control->removeDSP(nullptr), ZIRK_OK);
        EXPECT_TRUE(!unit || unit->release() == ZIRK_OK);
    }
    ZIRK::ChannelControl *groupControl() const { return group; }
    ZIRK::ChannelControl *control(bool isGroup) const { return isGroup ? groupControl() : channel; }
    void addEffect(ZIRK_DSP_TYPE type, bool isGroup, int unitIndex)
    {
        ASSERT_EQ(engine->createDSPByType(type, &unit), ZIRK_OK);
        EXPECT_EQ(control(isGroup)->addDSP(unitIndex, unit), ZIRK_OK);
    }
    // Renders four blocks before and four blocks after `makeChange`, and returns the largest change of the slope in
    // these blocks.
    float largestSlopeChangeAround(const std::function<void()> &makeChange)
    {
        Signal out = engine.renderBlocks(4);
        makeChange();
        const Signal secondHalf = engine.renderBlocks(4);
        out.samples.insert(out.samples.end(), secondHalf.samples.begin(), secondHalf.samples.end());
        return largestSlopeChange(out);
    }

    OfflineEngine engine;
    ZIRK::ChannelGroup *group = nullptr; // the innermost group
    ZIRK::Channel *channel = nullptr;
    ZIRK::DSP *unit = nullptr; // the effect that a test has added; null: none
};

constexpr ZIRK_SPEAKERMODE kModes[] = {ZIRK_SPEAKERMODE_STEREO, ZIRK_SPEAKERMODE_5POINT1};
constexpr int kChannelCounts[] = {1, 2, 6};
constexpr float kMaxSlopeChange = 0.05f;
} // namespace

TEST(SurroundScene, AddingAndRemovingEffectsDoesNotClick)
{
    for (const ZIRK_SPEAKERMODE mode : kModes)
        for (const GroupLayout &layout : kLayouts)
            for (const int channels : kChannelCounts)
                for (const bool is3D : {false, true})
                    for (const bool isGroup : {false, true})
                        for (const int unitIndex : {ZIRK_CHANNELCONTROL_DSP_HEAD, ZIRK_CHANNELCONTROL_DSP_TAIL})
                        {
                            SCOPED_TRACE(testing::Message()
                                         << "mode " << mode << ", " << channels << " channels in "
                                         << (is3D ? "3D in " : "2D in ") << layout.name << ", unit " << unitIndex
                                         << (isGroup ? " of the group" : " of the channel"));
                            Scene scene(mode, layout, channels, is3D);
                            EXPECT_LT(scene.largestSlopeChangeAround(
                                          [&] { scene.addEffect(ZIRK_DSP_TYPE_FADER, isGroup, unitIndex); }),
                                      kMaxSlopeChange);
                            EXPECT_LT(
                                scene.largestSlopeChangeAround([&] { scene.control(isGroup)->removeDSP(scene.unit); }),
                                kMaxSlopeChange);
                        }
}

// The group mixes all its sounds to mono for the effect. Without the effect, it has a channel for each speaker again.
TEST(SurroundScene, RemovingAMonoEffectFromAGroupDoesNotClick)
{
    for (const ZIRK_SPEAKERMODE mode : kModes)
        for (const int channels : kChannelCounts)
            for (const bool is3D : {false, true})
            {
                Scene scene(mode, kLayouts[0], channels, is3D);
                EXPECT_EQ(is3D ? ZIRK_OK : scene.channel->setPan(0.4f), ZIRK_OK);
                scene.addEffect(ZIRK_DSP_TYPE_PARAMEQ, true, ZIRK_CHANNELCONTROL_DSP_TAIL);
                EXPECT_EQ(scene.unit->setChannelFormat(0, 1, ZIRK_SPEAKERMODE_MONO), ZIRK_OK);
                scene.engine.renderBlocks(4);
                EXPECT_LT(scene.largestSlopeChangeAround([&] { scene.group->removeDSP(scene.unit); }), kMaxSlopeChange)
                    << "mode " << mode << ", " << channels << " channels, 3D " << is3D;
            }
}

// The channel has no effect, or an equaliser before or after its fader.
TEST(SurroundScene, ChangingLevelsDoesNotClick)
{
    using Control = ZIRK::ChannelControl;
    constexpr ZIRK_RESULT (*kLevelSetters[])(Control *) = {
        [](Control *control) { return control->setMixMatrix(nullptr, 0, 0); },
        [](Control *control) { return control->setPan(-0.6f); },
        [](Control *control) { return control->setMixLevelsOutput(0.9f, 0.3f, 0.5f, 0.1f, 0.6f, 0.4f, 0.7f, 0.2f); }};
    for (const ZIRK_SPEAKERMODE mode : {ZIRK_SPEAKERMODE_STEREO, ZIRK_SPEAKERMODE_5POINT1, ZIRK_SPEAKERMODE_7POINT1})
        for (const GroupLayout &layout : kLayouts)
            for (const int channels : {1, 2, 4, 6})
                // 0: no effect
                for (const int effectIndex : {0, ZIRK_CHANNELCONTROL_DSP_HEAD, ZIRK_CHANNELCONTROL_DSP_TAIL})
                    for (const auto &setOldLevels : kLevelSetters)
                        for (const auto &setNewLevels : kLevelSetters)
                        {
                            Scene scene(mode, layout, channels, false);
                            if (effectIndex)
                                scene.addEffect(ZIRK_DSP_TYPE_THREE_EQ, false, effectIndex);
                            EXPECT_EQ(setOldLevels(scene.channel), ZIRK_OK);
                            EXPECT_LT(scene.largestSlopeChangeAround([&] { setNewLevels(scene.channel); }),
                                      kMaxSlopeChange)
                                << "mode " << mode << ", " << channels << " channels in " << layout.name << ", effect "
                                << effectIndex << ", levels " << &setOldLevels - kLevelSetters << " to "
                                << &setNewLevels - kLevelSetters;
                        }
}

// The channel's fader may output another number of channels with a matrix than without. The delay line still contains
// the sound with its old channels and levels.
TEST(SurroundScene, SettingAndRemovingTheMatrixOfASoundWithADelayDoesNotClick)
{
    for (const ZIRK_SPEAKERMODE mode : {ZIRK_SPEAKERMODE_STEREO, ZIRK_SPEAKERMODE_5POINT1, ZIRK_SPEAKERMODE_7POINT1})
        for (const int channels : {1, 2, 4, 6, 8})
            for (const ZIRK_DSP_TYPE type : {ZIRK_DSP_TYPE_ECHO, ZIRK_DSP_TYPE_CHORUS, ZIRK_DSP_TYPE_FLANGE})
            {
                SCOPED_TRACE(testing::Message() << "mode " << mode << ", " << channels << " channels, effect " << type);
                Scene scene(mode, kLayouts[0], channels, false);
                scene.addEffect(type, false, ZIRK_CHANNELCONTROL_DSP_HEAD);
                if (type == ZIRK_DSP_TYPE_ECHO)
                {
                    EXPECT_EQ(scene.unit->setParameterFloat(ZIRK_DSP_ECHO_DELAY, 10), ZIRK_OK);
                    EXPECT_EQ(scene.unit->setParameterFloat(ZIRK_DSP_ECHO_FEEDBACK, 0), ZIRK_OK); // no clipping
                }
                scene.engine.renderBlocks(2);
                EXPECT_LT(scene.largestSlopeChangeAround(
                              [&]
                              { scene.channel->setMixLevelsOutput(0.9f, 0.3f, 0.5f, 0.1f, 0.6f, 0.4f, 0.7f, 0.2f); }),
                          kMaxSlopeChange);
                scene.engine.renderBlocks(8); // until the wave is loud
                EXPECT_LT(scene.largestSlopeChangeAround([&] { scene.channel->setMixMatrix(nullptr, 0, 0); }),
                          kMaxSlopeChange);
            }
}

// An effect that works in mono converts all that it gets, so the sound must be as loud as before.
TEST(SurroundScene, ASoundWithAMonoEffectIsAsLoudAfterAPanAsBefore)
{
    Scene scene(ZIRK_SPEAKERMODE_5POINT1, kLayouts[0], 1, false);
    scene.addEffect(ZIRK_DSP_TYPE_PARAMEQ, false, ZIRK_CHANNELCONTROL_DSP_HEAD);
    EXPECT_EQ(scene.unit->setChannelFormat(0, 1, ZIRK_SPEAKERMODE_MONO), ZIRK_OK);
    scene.engine.renderBlocks(5);
    const float before = rms(scene.engine.renderBlocks(15).samples); // whole periods of the wave
    EXPECT_EQ(scene.channel->setMixLevelsOutput(0.9f, 0.3f, 0.5f, 0.1f, 0.6f, 0.4f, 0.7f, 0.2f), ZIRK_OK);
    scene.engine.renderBlocks(5);
    EXPECT_EQ(scene.channel->setMixMatrix(nullptr, 0, 0), ZIRK_OK);
    scene.engine.renderBlocks(5);
    EXPECT_NEAR(rms(scene.engine.renderBlocks(15).samples), before, 1e-5f);
}

// The effect gets the sound before or after the channel's fader pans it.
TEST(SurroundScene, AnEffectWithAFormatOfItsOwnDoesNotClick)
{
    for (const ZIRK_SPEAKERMODE mode : {ZIRK_SPEAKERMODE_STEREO, ZIRK_SPEAKERMODE_QUAD, ZIRK_SPEAKERMODE_5POINT1})
        for (const ZIRK_SPEAKERMODE effectMode :
             {ZIRK_SPEAKERMODE_MONO, ZIRK_SPEAKERMODE_QUAD, ZIRK_SPEAKERMODE_7POINT1})
            for (const int channels : {1, 2, 6, 8})
                for (const int unitIndex : {ZIRK_CHANNELCONTROL_DSP_HEAD, ZIRK_CHANNELCONTROL_DSP_TAIL})
                {
                    SCOPED_TRACE(testing::Message() << "mode " << mode << ", effect in mode " << effectMode << " at "
                                                    << unitIndex << ", " << channels << " channels");
                    Scene scene(mode, kLayouts[0], channels, false);
                    ASSERT_EQ(scene.engine->createDSPByType(ZIRK_DSP_TYPE_PARAMEQ, &scene.unit), ZIRK_OK);
                    EXPECT_EQ(scene.unit->setChannelFormat(0, 0, effectMode), ZIRK_OK);
                    const std::function<void()> changes[] = {
                        [&] { scene.channel->addDSP(unitIndex, scene.unit); },
                        [&] { scene.channel->setPan(0.4f); },
                        [&] { scene.unit->setBypass(true); },
                        [&] { scene.unit->setBypass(false); },
                        [&] { scene.channel->setMixMatrix(nullptr, 0, 0); },
                        [&] { scene.channel->setMixLevelsOutput(0.9f, 0.3f, 0.5f, 0.1f, 0.6f, 0.4f, 0.7f, 0.2f); },
                        [&] { scene.channel->removeDSP(scene.unit); },
                        [&] { scene.channel->addDSP(unitIndex, scene.unit); }};
                    for (const auto &change : changes)
                        EXPECT_LT(scene.largestSlopeChangeAround(change), kMaxSlopeChange)
                            << "change " << &change - changes;
                }
}

// The effect plays the same on both sides. Its input is the sum of all speakers but the subwoofer: the more of them
// there are, the lower is the gain of each one.
TEST(SurroundScene, AMonoEffectSumsTheSpeakersOfAPannedSound)
{
    for (const auto &[mode, summedSpeakers] :
         {std::pair(ZIRK_SPEAKERMODE_STEREO, 2.0f), {ZIRK_SPEAKERMODE_5POINT1, 5.0f}})
        for (const int channels : kChannelCounts)
        {
            Scene scene(mode, kLayouts[0], channels, false);
            EXPECT_EQ(scene.channel->setPan(0), ZIRK_OK);
            scene.engine.renderBlocks(5);
            const Signal without = scene.engine.renderBlocks(15); // whole periods of the wave
            scene.addEffect(ZIRK_DSP_TYPE_PARAMEQ, false, ZIRK_CHANNELCONTROL_DSP_HEAD);
            EXPECT_EQ(scene.unit->setChannelFormat(0, 1, ZIRK_SPEAKERMODE_MONO), ZIRK_OK);
            scene.engine.renderBlocks(15);
            const Signal with = scene.engine.renderBlocks(15);
            EXPECT_NEAR(rms(with.left()), (rms(without.left()) + rms(without.right())) / std::sqrt(2 * summedSpeakers),
                        1e-4f)
                << "mode " << mode << ", " << channels << " channels";
        }
}

// A 3D group mixes its sounds to mono, so the channel continues with another number of channels.
TEST(SurroundScene, MovingASoundOutOfA3DGroupAndBackDoesNotClick)
{
    for (const ZIRK_SPEAKERMODE mode : kModes)
        for (const int channels : kChannelCounts)
            for (const bool is3D : {false, true})
            {
                SCOPED_TRACE(testing::Message() << "mode " << mode << ", " << channels << " channels, 3D " << is3D);
                Scene scene(mode, kLayouts[1], channels, is3D);
                EXPECT_EQ(is3D ? ZIRK_OK : scene.channel->setPan(0.6f), ZIRK_OK);
                scene.addEffect(ZIRK_DSP_TYPE_FADER, false, ZIRK_CHANNELCONTROL_DSP_HEAD);
                ZIRK::ChannelGroup *master = nullptr;
                EXPECT_EQ(scene.engine->getMasterChannelGroup(&master), ZIRK_OK);
                for (ZIRK::ChannelGroup *newGroup : {master, scene.group})
                    EXPECT_LT(scene.largestSlopeChangeAround([&] { scene.channel->setChannelGroup(newGroup); }),
                              kMaxSlopeChange);
            }
}

// The power must be the same for each position of the sound around the listener. In a 3D group, only the position of
// the group decides from which direction the sound is heard.
TEST(SurroundScene, A3DSoundIsEquallyLoudInAllDirections)
{
    for (const ZIRK_SPEAKERMODE mode : kModes)
        for (const GroupLayout &layout : kLayouts)
            for (const int channels : kChannelCounts)
                for (const float angle : {0.0f, 1.0f, 2.5f, 4.0f})
                {
                    Scene scene(mode, layout, channels, true);
                    const ZIRK_VECTOR position = {0.9f * std::sin(angle), 0, 0.9f * std::cos(angle)};
                    EXPECT_EQ(scene.channel->set3DAttributes(&position, nullptr), ZIRK_OK);
                    scene.engine.renderBlocks(1);
                    const Signal heard = scene.engine.renderBlocks(15); // whole periods of the wave
                    const float power = rms(heard.samples) * std::sqrt(float(heard.channels));
                    // The sum of the levels of all channels in the wave.
                    const float sumOfLevels = float(channels) * (1 - 0.025f * float(channels - 1));
                    EXPECT_NEAR(power, sumOfLevels * rms(wave(1).samples), 1e-4f * sumOfLevels)
                        << mode << " " << layout.name << " " << channels << " channels " << angle;
                }
}

// A reverb send gets the signal of a sound directly from the channel, not from the group. When the group becomes 3D,
// the number of channels of this signal changes, also in the send.
TEST(SurroundScene, ReverbSendsDoNotClickWhenTheGroupBecomes3D)
{
    for (const ZIRK_SPEAKERMODE mode : kModes)
        for (const int channels : kChannelCounts)
            for (const bool is3D : {false, true})
            {
                Scene scene(mode, kLayouts[0], channels, is3D);
                ZIRK::ChannelGroup *master = nullptr;
                ZIRK::DSP *fader = nullptr;
                ASSERT_EQ(scene.engine->getMasterChannelGroup(&master), ZIRK_OK);
                ASSERT_EQ(scene.channel->getDSP(ZIRK_CHANNELCONTROL_DSP_FADER, &fader), ZIRK_OK);
                ASSERT_EQ(scene.engine->createDSPByType(ZIRK_DSP_TYPE_FADER, &scene.unit), ZIRK_OK);
                EXPECT_EQ(master->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, scene.unit), ZIRK_OK);
                EXPECT_EQ(scene.unit->addInput(fader, nullptr, ZIRK_DSPCONNECTION_TYPE_SEND), ZIRK_OK);
                for (const ZIRK_MODE newMode : {ZIRK_3D, ZIRK_2D})
                {
                    scene.engine.renderBlocks(3); // until the wave is loud
                    EXPECT_LT(scene.largestSlopeChangeAround([&] { scene.group->setMode(newMode); }), kMaxSlopeChange)
                        << mode << " " << channels << " channels " << is3D << " to " << newMode;
                }
                EXPECT_EQ(master->removeDSP(scene.unit), ZIRK_OK);
            }
}
