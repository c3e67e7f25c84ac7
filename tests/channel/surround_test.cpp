// Sounds of any width in 2D and 3D groups, while effects come and go and the host changes levels. That changes the
// number of channels in parts of the signal path, which must not be heard.
#include "support/offline_engine.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

namespace
{
constexpr int kBlock = 512;

// A slow tone that is never below 0, so that its channels can't cancel each other. Each channel is a little softer than
// the one before.
Signal wave(int channels)
{
    Signal out{{}, channels};
    for (int i = 0; i < 4800; ++i)
        for (int channel = 0; channel < channels; ++channel)
            out.samples.push_back((0.2f - 0.2f * float(std::cos(2 * M_PI * i / 480))) * (1 - 0.05f * float(channel)));
    return out;
}

// The largest bend between three samples, relative to the highest sample. The engine's fades take 64 samples.
float largestBend(const Signal &signal)
{
    float bend = 0, top = 0;
    const Samples &samples = signal.samples;
    const size_t frame = size_t(signal.channels);
    for (size_t i = 2 * frame; i < samples.size(); ++i)
    {
        bend = std::max(bend, std::fabs(samples[i] - 2 * samples[i - frame] + samples[i - 2 * frame]));
        top = std::max(top, samples[i]);
    }
    EXPECT_GT(top, 0.01f);
    return bend / top;
}

struct Place
{
    const char *name;
    bool isOuter3D, hasInner, isInner3D;
};
constexpr Place kPlaces[] = {{"a 2D group", false, false, false},
                             {"a 3D group", true, false, false},
                             {"a 2D group in a 3D group", true, true, false},
                             {"a 3D group in a 3D group", true, true, true}};

// A sound that plays in groups as `place` describes.
struct Scene
{
    Scene(ZIRK_SPEAKERMODE mode, const Place &place, int channels, bool is3D) : engine({.speakermode = mode})
    {
        constexpr ZIRK_VECTOR kThere = {0.5f, 0, 0.3f};
        const auto make = [&](bool isIn3D)
        {
            ZIRK::ChannelGroup *made = nullptr;
            EXPECT_EQ(engine->createChannelGroup("", &made), ZIRK_OK);
            EXPECT_EQ(made->setMode(isIn3D ? ZIRK_3D : ZIRK_2D), ZIRK_OK);
            EXPECT_EQ(made->set3DAttributes(&kThere, nullptr), isIn3D ? ZIRK_OK : ZIRK_ERR_NOT_3D);
            return made;
        };
        group = make(place.isOuter3D);
        if (place.hasInner)
        {
            ZIRK::ChannelGroup *const outer = std::exchange(group, make(place.isInner3D));
            EXPECT_EQ(outer->addGroup(group), ZIRK_OK);
        }
        ZIRK::Sound *sound = engine.sound(wave(channels), 48000, ZIRK_LOOP_NORMAL | (is3D ? ZIRK_3D : ZIRK_2D));
        EXPECT_EQ(engine->playSound(sound, group, true, &channel), ZIRK_OK);
        EXPECT_EQ(channel->set3DAttributes(&kThere, nullptr), is3D ? ZIRK_OK : ZIRK_ERR_NOT_3D);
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
    void add(ZIRK_DSP_TYPE type, bool isGroup, int place)
    {
        ASSERT_EQ(engine->createDSPByType(type, &unit), ZIRK_OK);
        EXPECT_EQ(control(isGroup)->addDSP(place, unit), ZIRK_OK);
    }
    // The largest bend when `change` is made after some blocks.
    float bendOf(const std::function<void()> &change)
    {
        Signal out = engine.renderBlocks(4);
        change();
        const Signal after = engine.renderBlocks(4);
        out.samples.insert(out.samples.end(), after.samples.begin(), after.samples.end());
        return largestBend(out);
    }

    OfflineEngine engine;
    ZIRK::ChannelGroup *group = nullptr;
    ZIRK::Channel *channel = nullptr;
    ZIRK::DSP *unit = nullptr;
};

constexpr ZIRK_SPEAKERMODE kModes[] = {ZIRK_SPEAKERMODE_STEREO, ZIRK_SPEAKERMODE_5POINT1};
constexpr int kWidths[] = {1, 2, 6};
constexpr float kStep = 0.05f;
} // namespace

TEST(SurroundScene, EffectsComeAndGoWithoutAStep)
{
    for (const ZIRK_SPEAKERMODE mode : kModes)
        for (const Place &place : kPlaces)
            for (const int width : kWidths)
                for (const bool is3D : {false, true})
                    for (const bool isGroup : {false, true})
                        for (const int end : {ZIRK_CHANNELCONTROL_DSP_HEAD, ZIRK_CHANNELCONTROL_DSP_TAIL})
                        {
                            SCOPED_TRACE(testing::Message() << "mode " << mode << ", " << width << " channels in "
                                                            << (is3D ? "3D in " : "2D in ") << place.name << ", unit "
                                                            << end << (isGroup ? " of the group" : " of the channel"));
                            Scene scene(mode, place, width, is3D);
                            EXPECT_LT(scene.bendOf([&] { scene.add(ZIRK_DSP_TYPE_FADER, isGroup, end); }), kStep);
                            EXPECT_LT(scene.bendOf([&] { scene.control(isGroup)->removeDSP(scene.unit); }), kStep);
                        }
}

// Without an effect, and with one that has a memory, before and after the fader.
TEST(SurroundScene, LevelsMoveWithoutAStep)
{
    using Control = ZIRK::ChannelControl;
    constexpr ZIRK_RESULT (*kLevels[])(Control *) = {
        [](Control *control) { return control->setMixMatrix(nullptr, 0, 0); },
        [](Control *control) { return control->setPan(-0.6f); },
        [](Control *control) { return control->setMixLevelsOutput(0.9f, 0.3f, 0.5f, 0.1f, 0.6f, 0.4f, 0.7f, 0.2f); }};
    for (const ZIRK_SPEAKERMODE mode : kModes)
        for (const Place &place : kPlaces)
            for (const int width : kWidths)
                for (const int effect : {0, ZIRK_CHANNELCONTROL_DSP_HEAD, ZIRK_CHANNELCONTROL_DSP_TAIL})
                    for (const auto &from : kLevels)
                        for (const auto &to : kLevels)
                        {
                            Scene scene(mode, place, width, false);
                            if (effect)
                                scene.add(ZIRK_DSP_TYPE_THREE_EQ, false, effect);
                            EXPECT_EQ(from(scene.channel), ZIRK_OK);
                            EXPECT_LT(scene.bendOf([&] { to(scene.channel); }), kStep)
                                << "mode " << mode << ", " << width << " channels in " << place.name << ", effect "
                                << effect << ", levels " << &from - kLevels << " to " << &to - kLevels;
                        }
}

// The position of the group alone decides where its sounds come from.
TEST(SurroundScene, A3DGroupKeepsTheLoudnessOfA3DSoundThatWalksRound)
{
    for (const ZIRK_SPEAKERMODE mode : kModes)
        for (const Place &place : kPlaces)
            for (const int width : kWidths)
                for (const float angle : {0.0f, 1.0f, 2.5f, 4.0f})
                {
                    Scene scene(mode, place, width, true);
                    const ZIRK_VECTOR there = {0.9f * std::sin(angle), 0, 0.9f * std::cos(angle)};
                    EXPECT_EQ(scene.channel->set3DAttributes(&there, nullptr), ZIRK_OK);
                    scene.engine.renderBlocks(1);
                    const Signal heard = scene.engine.renderBlocks(15); // whole periods of the wave
                    const float power = rms(heard.samples) * std::sqrt(float(heard.channels));
                    // Sum over the channels of the wave.
                    const float all = float(width) * (1 - 0.025f * float(width - 1));
                    EXPECT_NEAR(power, all * rms(wave(1).samples), 1e-4f * all)
                        << mode << " " << place.name << " " << width << " channels " << angle;
                }
}

// Reverb sends go past the group. When the group becomes 3D, it takes its sounds in another number of channels.
TEST(SurroundScene, ReverbSendsHaveNoStepWhenTheirGroupBecomes3D)
{
    for (const ZIRK_SPEAKERMODE mode : kModes)
        for (const int width : kWidths)
            for (const bool is3D : {false, true})
            {
                Scene scene(mode, kPlaces[0], width, is3D);
                ZIRK::ChannelGroup *master = nullptr;
                ZIRK::DSP *fader = nullptr;
                ASSERT_EQ(scene.engine->getMasterChannelGroup(&master), ZIRK_OK);
                ASSERT_EQ(scene.channel->getDSP(ZIRK_CHANNELCONTROL_DSP_FADER, &fader), ZIRK_OK);
                ASSERT_EQ(scene.engine->createDSPByType(ZIRK_DSP_TYPE_FADER, &scene.unit), ZIRK_OK);
                EXPECT_EQ(master->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, scene.unit), ZIRK_OK);
                EXPECT_EQ(scene.unit->addInput(fader, nullptr, ZIRK_DSPCONNECTION_TYPE_SEND), ZIRK_OK);
                for (const ZIRK_MODE now : {ZIRK_3D, ZIRK_2D})
                {
                    scene.engine.renderBlocks(3); // until the wave is loud
                    EXPECT_LT(scene.bendOf([&] { scene.group->setMode(now); }), kStep)
                        << mode << " " << width << " channels " << is3D << " to " << now;
                }
                EXPECT_EQ(master->removeDSP(scene.unit), ZIRK_OK);
            }
}
