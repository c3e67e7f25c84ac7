// A game makes three calls between two updates, in any order, on a sound in two nested groups. The level must go
// smoothly from the old value to the new one.
#include "support/offline_engine.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <gtest/gtest.h>

namespace
{
constexpr int kBlock = 128; // frames in a mixer block

// What the host has set for each object: 0 is the sound, 1 the inner group, 2 the outer group. 3 is the master group.
struct HostSettings
{
    float level[3] = {1, 1, 1}; // volume of each object
    bool paused[3] = {};
    int parents[3] = {1, 2, 3}; // for each object, the number of the group that contains it

    float expectedLevel() const
    {
        float product = 1;
        for (int object = 0; object < 3; object = parents[object])
            product *= paused[object] ? 0 : level[object];
        return product;
    }
    // Returns whether the sound or any group that contains it is paused.
    bool isPaused() const
    {
        bool isAnyPaused = false;
        for (int object = 0; object < 3; object = parents[object])
            isAnyPaused |= paused[object];
        return isAnyPaused;
    }
};

struct CallsBetweenUpdates : testing::Test
{
    // Creates the two groups, and plays the sound in them for one block. `object` has the volume `level`, the others 1.
    void startSound(int object, float level)
    {
        settings = {};
        settings.level[object] = level;
        for (int i : {1, 2})
            ASSERT_EQ(engine->createChannelGroup("", &groups[i]), ZIRK_OK);
        ASSERT_EQ(groups[2]->addGroup(groups[1]), ZIRK_OK);
        ASSERT_EQ(engine->playSound(ones, groups[1], true, &sound), ZIRK_OK);
        ASSERT_EQ(control(object)->setVolume(level), ZIRK_OK);
        ASSERT_EQ(sound->setPaused(false), ZIRK_OK);
        engine.renderBlocks(1);
    }
    // Stops the sound, and releases the groups.
    void stopSound()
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
    void setPaused(int object, bool isPaused) { control(object)->setPaused(settings.paused[object] = isPaused); }
    void setLevel(int object, float level) { control(object)->setVolume(settings.level[object] = level); }
    void moveInto(int object, int group)
    {
        settings.parents[object] = group;
        object ? groups[group]->addGroup(groups[object]) : sound->setChannelGroup(groups[group]);
    }

    OfflineEngine engine{{.blockLength = kBlock}};
    ZIRK::Sound *ones = engine.sound(stereo(constant(1, 480), constant(1, 480)), 48000, ZIRK_LOOP_NORMAL);
    ZIRK::Channel *sound = nullptr;
    ZIRK::ChannelGroup *groups[4] = {};
    HostSettings settings;
};
} // namespace

TEST_F(CallsBetweenUpdates, AnyThreeCallsChangeTheLevelWithoutAClick)
{
    struct Call
    {
        const char *name;
        std::function<void()> make;
    };
    const Call calls[] = {{"the sound pauses", [&] { setPaused(0, true); }},
                          {"inner pauses", [&] { setPaused(1, true); }},
                          {"outer pauses", [&] { setPaused(2, true); }},
                          {"inner resumes", [&] { setPaused(1, false); }},
                          {"outer resumes", [&] { setPaused(2, false); }},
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
                    startSound(object, level);
                    first.make();
                    second.make();
                    third.make();
                    const float levelAfter = settings.expectedLevel();
                    const Samples heard = engine.renderBlocks(2).left();
                    // A level is ramped in 64 samples, so by up to 1/64 per sample. Three ramps at the same time are
                    // steeper. A pause takes effect on an exact sample, so the first step doesn't count if the sound is
                    // paused. `overshoot` is how far the level is above or below both the old and the new one during
                    // the ramps.
                    float maxStep = settings.isPaused() ? 0 : std::abs(heard[0] - level), overshoot = 0;
                    for (size_t i = 1; i < heard.size(); ++i)
                        maxStep = std::max(maxStep, std::abs(heard[i] - heard[i - 1]));
                    for (const float sample : heard)
                        overshoot = std::max(
                            {overshoot, sample - std::max(level, levelAfter), std::min(level, levelAfter) - sample});
                    ASSERT_TRUE(maxStep < 0.1f && overshoot < 0.42f && std::abs(heard.back() - levelAfter) < 1e-3f)
                        << object << " at " << level << ": " << first.name << ", " << second.name << ", " << third.name
                        << "; step " << maxStep << ", overshoot " << overshoot << ", ends at " << heard.back();
                    stopSound();
                }
}

TEST_F(CallsBetweenUpdates, ReleasingASilentGroupWhoseSoundPausesIsNotHeard)
{
    ASSERT_EQ(engine->getMasterChannelGroup(&groups[3]), ZIRK_OK);
    for (const int silentGroup : {1, 2})
    {
        startSound(silentGroup, 0);
        setPaused(0, true);
        EXPECT_EQ(groups[silentGroup]->release(), ZIRK_OK);
        EXPECT_EQ(engine.renderBlocks(1).left(), silence(kBlock)) << silentGroup;
        ASSERT_EQ(engine->createChannelGroup("", &groups[silentGroup]), ZIRK_OK);
        stopSound();
    }
}

TEST_F(CallsBetweenUpdates, MovingOutOfAQuieterGroupRaisesTheLevelSteadily)
{
    ASSERT_EQ(engine->getMasterChannelGroup(&groups[3]), ZIRK_OK);
    const std::function<void()> calls[] = {[&] { moveInto(0, 3); }, [&] { moveInto(1, 3); },
                                           [&] { groups[2]->release(); }};
    for (const auto &call : calls)
    {
        startSound(2, 0.9f);
        call();
        const Samples heard = engine.renderBlocks(1).left();
        EXPECT_NEAR(heard.front(), 0.9f, 1e-5f) << &call - calls;
        EXPECT_TRUE(std::is_sorted(heard.begin(), heard.end())) << &call - calls;
        EXPECT_EQ(heard.back(), 1);
        if (&call == &calls[2])
        {
            ASSERT_EQ(engine->createChannelGroup("", &groups[2]), ZIRK_OK);
        }
        stopSound();
    }
}

// A sound is silent, because its outer group has the volume 0. In the same update, the host raises the sound's level
// and mutes the sound or its inner group. If both changes were ramped at the same time, the sound would be heard for a
// moment.
TEST_F(CallsBetweenUpdates, RaisingOneLevelAndMutingAnotherIsNotHeard)
{
    ASSERT_EQ(engine->getMasterChannelGroup(&groups[3]), ZIRK_OK);
    const std::function<void()> raisingCalls[] = {[&] { setLevel(2, 1); }, [&] { moveInto(0, 3); },
                                                  [&] { moveInto(1, 3); }};
    for (const auto &raiseLevel : raisingCalls)
        for (const int mutedObject : {0, 1})
            for (const bool raisesFirst : {false, true})
            {
                startSound(2, 0);
                if (raisesFirst)
                    raiseLevel();
                setLevel(mutedObject, 0);
                if (!raisesFirst)
                    raiseLevel();
                if (settings.expectedLevel() == 0) // false if the sound has moved out of the muted group
                {
                    EXPECT_EQ(engine.renderBlocks(1).left(), silence(kBlock))
                        << &raiseLevel - raisingCalls << mutedObject << raisesFirst;
                }
                stopSound();
            }
}

// The sound and its group had the volume 0 for several blocks. So the group has no recent output from which the mixer
// could ramp to the new level.
TEST_F(CallsBetweenUpdates, RaisingTwoLevelsDoesNotClick)
{
    ASSERT_EQ(engine->getMasterChannelGroup(&groups[3]), ZIRK_OK);
    const std::function<void()> raisingCalls[] = {[&] { setLevel(1, 1); }, [&] { moveInto(0, 3); }};
    for (const auto &raiseLevel : raisingCalls)
    {
        startSound(0, 0);
        setLevel(1, 0);
        engine.renderBlocks(4);
        raiseLevel();
        setLevel(0, 1);
        const Samples heard = engine.renderBlocks(1).left();
        EXPECT_LT(difference(Samples(heard.begin(), heard.end() - 1), Samples(heard.begin() + 1, heard.end())), 0.05f);
        EXPECT_LT(heard.front(), 0.05f);
        EXPECT_EQ(heard.back(), 1);
        stopSound();
    }
}
