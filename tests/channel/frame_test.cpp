// A game makes three calls between two updates, in any order, on a sound in two nested groups. The level must go
// smoothly from the old value to the new one.
#include "support/offline_engine.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <gtest/gtest.h>

namespace
{
constexpr int kBlock = 128;

// What the host has set. Index 0 is the sound, 1 the inner group around it, 2 the outer group; 3 is the master group.
struct Scene
{
    float level[3] = {1, 1, 1}; // volumes
    bool paused[3] = {};
    int parents[3] = {1, 2, 3}; // index of the group that contains each of them

    float expectedLevel() const
    {
        float all = 1;
        for (int at = 0; at < 3; at = parents[at])
            all *= paused[at] ? 0 : level[at];
        return all;
    }
    bool isPaused() const
    {
        bool any = false;
        for (int at = 0; at < 3; at = parents[at])
            any |= paused[at];
        return any;
    }
};

struct CallsBetweenUpdates : testing::Test
{
    void startScene(int object, float level)
    {
        scene = {};
        scene.level[object] = level;
        for (int i : {1, 2})
            ASSERT_EQ(engine->createChannelGroup("", &groups[i]), ZIRK_OK);
        ASSERT_EQ(groups[2]->addGroup(groups[1]), ZIRK_OK);
        ASSERT_EQ(engine->playSound(ones, groups[1], true, &sound), ZIRK_OK);
        ASSERT_EQ(control(object)->setVolume(level), ZIRK_OK);
        ASSERT_EQ(sound->setPaused(false), ZIRK_OK);
        engine.renderBlocks(1);
    }
    void endScene()
    {
        EXPECT_EQ(sound->stop(), ZIRK_OK);
        for (int i : {1, 2})
            EXPECT_EQ(groups[i]->release(), ZIRK_OK);
        engine.renderBlocks(1);
    }
    ZIRK::ChannelControl *control(int object)
    {
        return object ? static_cast<ZIRK::ChannelControl *>(groups[object]) : sound;
    }
    void pause(int object, bool paused) { control(object)->setPaused(scene.paused[object] = paused); }
    void setLevel(int object, float level) { control(object)->setVolume(scene.level[object] = level); }
    void moveInto(int object, int group)
    {
        scene.parents[object] = group;
        object ? groups[group]->addGroup(groups[object]) : sound->setChannelGroup(groups[group]);
    }

    OfflineEngine engine{{.blockLength = kBlock}};
    ZIRK::Sound *ones = engine.sound(stereo(constant(1, 480), constant(1, 480)), 48000, ZIRK_LOOP_NORMAL);
    ZIRK::Channel *sound = nullptr;
    ZIRK::ChannelGroup *groups[4] = {};
    Scene scene;
};
} // namespace

TEST_F(CallsBetweenUpdates, AnyThreeLeaveNoClick)
{
    struct Call
    {
        const char *name;
        std::function<void()> make;
    };
    const Call calls[] = {{"the sound pauses", [&] { pause(0, true); }},
                          {"inner pauses", [&] { pause(1, true); }},
                          {"outer pauses", [&] { pause(2, true); }},
                          {"inner resumes", [&] { pause(1, false); }},
                          {"outer resumes", [&] { pause(2, false); }},
                          {"the sound to 0", [&] { setLevel(0, 0); }},
                          {"inner to 0", [&] { setLevel(1, 0); }},
                          {"outer to 0", [&] { setLevel(2, 0); }},
                          {"outer to 1", [&] { setLevel(2, 1); }},
                          {"the sound into outer", [&] { moveInto(0, 2); }},
                          {"the sound into master", [&] { moveInto(0, 3); }},
                          {"inner into master", [&] { moveInto(1, 3); }}};
    ASSERT_EQ(engine->getMasterChannelGroup(&groups[3]), ZIRK_OK);
    for (const auto &[object, level] : {std::pair(0, 1.0f), {1, 0.0f}, {2, 0.0f}, {2, 0.2f}})
        for (const Call &first : calls)
            for (const Call &second : calls)
                for (const Call &third : calls)
                {
                    startScene(object, level);
                    first.make();
                    second.make();
                    third.make();
                    const float after = scene.expectedLevel();
                    const Samples heard = engine.renderBlocks(2).left();
                    // A level is ramped in 64 samples, so by up to 1/64 per sample. Three ramps at the same time are
                    // steeper. A pause takes effect on an exact sample, so the first step doesn't count then.
                    float step = scene.isPaused() ? 0 : std::abs(heard[0] - level), overshoot = 0;
                    for (size_t i = 1; i < heard.size(); ++i)
                        step = std::max(step, std::abs(heard[i] - heard[i - 1]));
                    for (const float sample : heard)
                        overshoot =
                            std::max({overshoot, sample - std::max(level, after), std::min(level, after) - sample});
                    ASSERT_TRUE(step < 0.1f && overshoot < 0.42f && std::abs(heard.back() - after) < 1e-3f)
                        << object << " at " << level << ": " << first.name << ", " << second.name << ", " << third.name
                        << "; step " << step << ", overshoot " << overshoot << ", ends at " << heard.back();
                    endScene();
                }
}

TEST_F(CallsBetweenUpdates, ReleasingASilentGroupWhileItsSoundPausesStaysSilent)
{
    ASSERT_EQ(engine->getMasterChannelGroup(&groups[3]), ZIRK_OK);
    for (const int silent : {1, 2})
    {
        startScene(silent, 0);
        pause(0, true);
        EXPECT_EQ(groups[silent]->release(), ZIRK_OK);
        EXPECT_EQ(engine.renderBlocks(1).left(), silence(kBlock)) << silent;
        ASSERT_EQ(engine->createChannelGroup("", &groups[silent]), ZIRK_OK);
        endScene();
    }
}

TEST_F(CallsBetweenUpdates, LeavingAQuieterGroupRaisesTheLevelSteadily)
{
    ASSERT_EQ(engine->getMasterChannelGroup(&groups[3]), ZIRK_OK);
    const std::function<void()> leaves[] = {[&] { moveInto(0, 3); }, [&] { moveInto(1, 3); },
                                            [&] { groups[2]->release(); }};
    for (const auto &leave : leaves)
    {
        startScene(2, 0.9f);
        leave();
        const Samples heard = engine.renderBlocks(1).left();
        EXPECT_NEAR(heard.front(), 0.9f, 1e-5f) << &leave - leaves;
        EXPECT_TRUE(std::is_sorted(heard.begin(), heard.end())) << &leave - leaves;
        EXPECT_EQ(heard.back(), 1);
        if (&leave == &leaves[2])
        {
            ASSERT_EQ(engine->createChannelGroup("", &groups[2]), ZIRK_OK);
        }
        endScene();
    }
}

// If the raised and the muted level were ramped at the same time, the sound would be heard for a moment.
TEST_F(CallsBetweenUpdates, RaisingOneLevelAndMutingAnotherStaysSilent)
{
    ASSERT_EQ(engine->getMasterChannelGroup(&groups[3]), ZIRK_OK);
    const std::function<void()> ups[] = {[&] { setLevel(2, 1); }, [&] { moveInto(0, 3); }, [&] { moveInto(1, 3); }};
    for (const auto &up : ups)
        for (const int muted : {0, 1})
            for (const bool isFirst : {false, true})
            {
                startScene(2, 0);
                if (isFirst)
                    up();
                setLevel(muted, 0);
                if (!isFirst)
                    up();
                if (scene.expectedLevel() == 0)
                {
                    EXPECT_EQ(engine.renderBlocks(1).left(), silence(kBlock)) << &up - ups << muted << isFirst;
                }
                endScene();
            }
}

// The volume of the sound was 0 for so long that its group has no earlier output to ramp from.
TEST_F(CallsBetweenUpdates, RaisingTwoLevelsLeavesNoClick)
{
    ASSERT_EQ(engine->getMasterChannelGroup(&groups[3]), ZIRK_OK);
    const std::function<void()> ups[] = {[&] { setLevel(1, 1); }, [&] { moveInto(0, 3); }};
    for (const auto &up : ups)
    {
        startScene(0, 0);
        setLevel(1, 0);
        engine.renderBlocks(4);
        up();
        setLevel(0, 1);
        const Samples heard = engine.renderBlocks(1).left();
        EXPECT_LT(difference(Samples(heard.begin(), heard.end() - 1), Samples(heard.begin() + 1, heard.end())), 0.05f);
        EXPECT_LT(heard.front(), 0.05f);
        EXPECT_EQ(heard.back(), 1);
        endScene();
    }
}
