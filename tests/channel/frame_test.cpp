// Three calls in one frame, in any order, on a sound in two groups. The level must go smoothly from the old value to
// the new one.
#include "support/offline_engine.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <gtest/gtest.h>

namespace
{
constexpr int kBlock = 128;

// What the host has set on the sound and on the groups around it.
struct Scene
{
    float level[3] = {1, 1, 1}; // volume of the sound, the inner and the outer group
    bool paused[3] = {};
    int parents[3] = {1, 2, 3}; // index of the group that each is in; 3: the master group

    float heard() const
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

struct Frames : testing::Test
{
    void begin(int object, float level)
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
    void end()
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
    void set(int object, float level) { control(object)->setVolume(scene.level[object] = level); }
    void move(int object, int group)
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

TEST_F(Frames, AnyThreeCallsInOneFrameLeaveNoClick)
{
    struct Call
    {
        const char *name;
        std::function<void()> make;
    };
    const Call calls[] = {{"the sound pauses", [&] { pause(0, true); }},
                          {"inner pauses", [&] { pause(1, true); }},
                          {"outer pauses", [&] { pause(2, true); }},
                          {"inner goes on", [&] { pause(1, false); }},
                          {"outer goes on", [&] { pause(2, false); }},
                          {"the sound to 0", [&] { set(0, 0); }},
                          {"inner to 0", [&] { set(1, 0); }},
                          {"outer to 0", [&] { set(2, 0); }},
                          {"outer to 1", [&] { set(2, 1); }},
                          {"the sound into outer", [&] { move(0, 2); }},
                          {"the sound into master", [&] { move(0, 3); }},
                          {"inner into master", [&] { move(1, 3); }}};
    ASSERT_EQ(engine->getMasterChannelGroup(&groups[3]), ZIRK_OK);
    for (const auto &[object, level] : {std::pair(0, 1.0f), {1, 0.0f}, {2, 0.0f}, {2, 0.2f}})
        for (const Call &first : calls)
            for (const Call &second : calls)
                for (const Call &third : calls)
                {
                    begin(object, level);
                    first.make();
                    second.make();
                    third.make();
                    const float after = scene.heard();
                    const Samples heard = engine.renderBlocks(2).left();
                    // Three ramps at once are steeper than one. A pause ends the sound exactly on its sample.
                    float step = scene.isPaused() ? 0 : std::abs(heard[0] - level), most = 0;
                    for (size_t i = 1; i < heard.size(); ++i)
                        step = std::max(step, std::abs(heard[i] - heard[i - 1]));
                    for (const float sample : heard)
                        most = std::max({most, sample - std::max(level, after), std::min(level, after) - sample});
                    ASSERT_TRUE(step < 0.1f && most < 0.42f && std::abs(heard.back() - after) < 1e-3f)
                        << object << " at " << level << ": " << first.name << ", " << second.name << ", " << third.name
                        << "; step " << step << ", off by " << most << ", ends at " << heard.back();
                    end();
                }
}

TEST_F(Frames, ReleasingASilentGroupAsItsSoundPausesStaysSilent)
{
    ASSERT_EQ(engine->getMasterChannelGroup(&groups[3]), ZIRK_OK);
    for (const int silent : {1, 2})
    {
        begin(silent, 0);
        pause(0, true);
        EXPECT_EQ(groups[silent]->release(), ZIRK_OK);
        EXPECT_EQ(engine.renderBlocks(1).left(), silence(kBlock)) << silent;
        ASSERT_EQ(engine->createChannelGroup("", &groups[silent]), ZIRK_OK);
        end();
    }
}

TEST_F(Frames, LeavingASofterGroupRaisesTheLevelSteadily)
{
    ASSERT_EQ(engine->getMasterChannelGroup(&groups[3]), ZIRK_OK);
    const std::function<void()> ways[] = {[&] { move(0, 3); }, [&] { move(1, 3); }, [&] { groups[2]->release(); }};
    for (const auto &way : ways)
    {
        begin(2, 0.9f);
        way();
        const Samples heard = engine.renderBlocks(1).left();
        EXPECT_NEAR(heard.front(), 0.9f, 1e-5f) << &way - ways;
        EXPECT_TRUE(std::is_sorted(heard.begin(), heard.end())) << &way - ways;
        EXPECT_EQ(heard.back(), 1);
        if (&way == &ways[2])
        {
            ASSERT_EQ(engine->createChannelGroup("", &groups[2]), ZIRK_OK);
        }
        end();
    }
}

// If both levels were ramped at the same time, the sound would be heard for a moment.
TEST_F(Frames, RaisingOneLevelAndMutingAnotherStaysSilent)
{
    ASSERT_EQ(engine->getMasterChannelGroup(&groups[3]), ZIRK_OK);
    const std::function<void()> ups[] = {[&] { set(2, 1); }, [&] { move(0, 3); }, [&] { move(1, 3); }};
    for (const auto &up : ups)
        for (const int muted : {0, 1})
            for (const bool isFirst : {false, true})
            {
                begin(2, 0);
                if (isFirst)
                    up();
                set(muted, 0);
                if (!isFirst)
                    up();
                if (scene.heard() == 0)
                {
                    EXPECT_EQ(engine.renderBlocks(1).left(), silence(kBlock)) << &up - ups << muted << isFirst;
                }
                end();
            }
}

// The volume of the sound was 0 for so long that its group has no sound from before to ramp.
TEST_F(Frames, RaisingTwoLevelsLeavesNoClick)
{
    ASSERT_EQ(engine->getMasterChannelGroup(&groups[3]), ZIRK_OK);
    const std::function<void()> ups[] = {[&] { set(1, 1); }, [&] { move(0, 3); }};
    for (const auto &up : ups)
    {
        begin(0, 0);
        set(1, 0);
        engine.renderBlocks(4);
        up();
        set(0, 1);
        const Samples heard = engine.renderBlocks(1).left();
        EXPECT_LT(difference(Samples(heard.begin(), heard.end() - 1), Samples(heard.begin() + 1, heard.end())), 0.05f);
        EXPECT_LT(heard.front(), 0.05f);
        EXPECT_EQ(heard.back(), 1);
        end();
    }
}
