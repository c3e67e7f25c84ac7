// A sound starts, and a wall, the listener and the sound's group move, in any order. All of this happens between two
// updates, or during some blocks before a delayed start. The first sample of the sound must already have the right
// level: lower if the wall separates the sound or its 3D group from the listener.
#include "support/offline_engine.h"
#include "support/stress.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <random>

namespace
{
constexpr float kWallGain = 0.25f; // gain of a sound that is heard through the wall

// An engine with a large wall across the x axis. The listener, the group and the sounds are all on this axis.
class RandomWall
{
public:
    explicit RandomWall(int seed)
        : mRandom(unsigned(seed)),
          mBlockLength(64u << randomBelow(5)),
          mEngine({.blockLength = mBlockLength}),
          mSound(mEngine.sound(mono(constant(1, 512)), 48000, ZIRK_3D | ZIRK_LOOP_NORMAL))
    {
        const ZIRK_VECTOR corners[4] = {{0, -1e4f, -1e4f}, {0, 1e4f, -1e4f}, {0, 1e4f, 1e4f}, {0, -1e4f, 1e4f}};
        EXPECT_EQ(mEngine->createGeometry(1, 4, &mWall), ZIRK_OK);
        EXPECT_EQ(mWall->addPolygon(1 - kWallGain, 0, true, 4, corners, nullptr), ZIRK_OK);
        EXPECT_EQ(mEngine->createChannelGroup("", &mGroup), ZIRK_OK);
        ZIRK::Channel *pausedChannel = nullptr; // another sound in the group, which is paused and not heard
        EXPECT_EQ(mEngine->playSound(mSound, mGroup, false, &pausedChannel), ZIRK_OK);
        mEngine.renderBlocks(1);
        EXPECT_EQ(pausedChannel->setPaused(true), ZIRK_OK);
        mEngine.renderBlocks(1);
    }
    ~RandomWall()
    {
        mGroup->release();
        mWall->release();
    }

    void startAndCheckOcclusion()
    {
        const bool isGroup3D = randomBelow(2), startsPaused = randomBelow(2), isDelayed = randomBelow(2);
        int blocksUntilStart = isDelayed ? 5 : 0;
        ZIRK::Channel *channel = nullptr;
        EXPECT_EQ(mGroup->setMode(isGroup3D ? ZIRK_3D : ZIRK_2D), ZIRK_OK);
        // Step 0 starts the sound, 1 moves the listener, 2 moves the wall, and 3 moves the group if it is in 3D.
        std::array<int, 4> steps = {0, 1, 2, 3};
        std::shuffle(steps.begin(), steps.end(), mRandom);
        float wallX = 0, listenerX = 0, groupX = 0, soundX = 0;
        for (const int step : steps)
        {
            const ZIRK_VECTOR position = {float(randomBelow(2000) - 1000) + 0.5f, 0, 0};
            if (step == 0)
            {
                EXPECT_EQ(mEngine->playSound(mSound, mGroup, startsPaused, &channel), ZIRK_OK);
                EXPECT_EQ(channel->set3DMinMaxDistance(1e4f, 1e5f), ZIRK_OK); // full level up to a distance of 10000
                EXPECT_EQ(channel->set3DAttributes(&position, nullptr), ZIRK_OK);
                soundX = position.x;
                uint64_t clock = 0;
                EXPECT_EQ(channel->getDSPClock(nullptr, &clock), ZIRK_OK);
                if (isDelayed)
                {
                    EXPECT_EQ(channel->setDelay(clock + 5 * mBlockLength, 0, false), ZIRK_OK);
                }
            }
            else if (step == 1)
            {
                EXPECT_EQ(mEngine->set3DListenerAttributes(0, &position, nullptr, nullptr, nullptr), ZIRK_OK);
                listenerX = position.x;
            }
            else if (step == 2)
            {
                const ZIRK_VECTOR wallPosition = {std::round(position.x), 0, 0};
                EXPECT_EQ(mWall->setPosition(&wallPosition), ZIRK_OK);
                wallX = wallPosition.x;
            }
            else if (isGroup3D)
            {
                EXPECT_EQ(mGroup->set3DMinMaxDistance(1e4f, 1e5f), ZIRK_OK);
                EXPECT_EQ(mGroup->set3DAttributes(&position, nullptr), ZIRK_OK);
                groupX = position.x;
            }
            // A delayed sound leaves time for some blocks between the steps.
            if (isDelayed && channel && randomBelow(2))
            {
                mEngine.renderBlocks(1);
                --blocksUntilStart;
            }
        }
        EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
        mEngine.renderBlocks(blocksUntilStart);
        const auto gainFrom = [&](float sourceX) { return (sourceX < wallX) == (listenerX < wallX) ? 1 : kWallGain; };
        const float expected = gainFrom(soundX) * (isGroup3D ? gainFrom(groupX) : 1);
        const Signal out = mEngine.renderBlocks(2);
        const Samples left = out.left(), right = out.right();
        EXPECT_NEAR(std::hypot(left.front(), right.front()), expected, 1e-3f);
        EXPECT_NEAR(std::hypot(left.back(), right.back()), expected, 1e-3f);
        EXPECT_EQ(channel->stop(), ZIRK_OK);
        mEngine.renderBlocks(1 + randomBelow(3));
    }

private:
    int randomBelow(int end) { return int(mRandom() % unsigned(end)); }

    std::mt19937 mRandom;
    const unsigned mBlockLength;
    OfflineEngine mEngine;
    ZIRK::Sound *mSound;
    ZIRK::Geometry *mWall = nullptr;
    ZIRK::ChannelGroup *mGroup = nullptr;
};
} // namespace

TEST(RandomWalls, ASoundIsOccludedFromItsFirstSample)
{
    for (const int seed : Seeds(10))
    {
        SCOPED_TRACE(seed);
        RandomWall wall(seed);
        for (int round = 0; round < 50 && !testing::Test::HasFailure(); ++round)
            wall.startAndCheckOcclusion();
    }
}
