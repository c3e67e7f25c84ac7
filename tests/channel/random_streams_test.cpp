// Random calls move and change 3D sounds. The output must be the same for streams and for sounds in memory.
#include "support/offline_engine.h"
#include "support/stress.h"

#include <cmath>
#include <random>

namespace
{
constexpr int kSounds = 3;

// Returns a tone that is higher for a greater `number`. No two of its periods are equal, so a wrong position in the
// tone changes the output.
Samples tone(int number, int frames)
{
    Samples out;
    for (int i = 0; i < frames; ++i)
        out.push_back(0.3f * float(std::sin(0.02 * (number + 1) * i + std::sin(i * 1e-4))));
    return out;
}

// An engine whose 3D sounds are moved and changed at random. Two worlds with the same seed make the same calls, even if
// one plays streams and the other one plays sounds in memory.
class World
{
public:
    World(int seed, ZIRK_MODE soundMode)
        : mRandom(uint32_t(seed)),
          mEngine({.speakermode = randomBelow(2) ? ZIRK_SPEAKERMODE_STEREO : ZIRK_SPEAKERMODE_5POINT1,
                   .blockLength = randomBelow(2) ? 64u : 1024u,
                   .flags = ZIRK_INIT_STREAM_FROM_UPDATE | ZIRK_INIT_CHANNEL_DISTANCEFILTER | ZIRK_INIT_VOL0_VIRTUAL})
    {
        mEngine->set3DNumListeners(1 + randomBelow(2));
        for (int i = 0; i < kSounds; ++i)
        {
            const int frames = randomBelow(3) ? 40000 + randomBelow(40000) : 3000 + randomBelow(9000),
                      rate = randomBelow(2) ? 48000 : 24000;
            mTones[i] = mono(tone(i, frames)); // a stream reads this memory while it plays
            mSounds[i] = mEngine.sound(mTones[i], rate, soundMode | ZIRK_3D | ZIRK_LOOP_NORMAL);
            mChannels[i] = mEngine.play(mSounds[i]);
        }
    }
    Samples makeCallsAndRender()
    {
        for (int calls = randomBelow(4); calls > 0; --calls)
            makeRandomCall(randomBelow(kSounds));
        return mEngine.renderBlocks(1 + randomBelow(8)).samples;
    }

private:
    int randomBelow(int end) { return int(mRandom() % uint32_t(end)); }
    float randomBetween(float least, float most) { return least + (most - least) * float(randomBelow(1001)) / 1000; }

    void makeRandomCall(int soundIndex)
    {
        ZIRK::Channel *&channel = mChannels[soundIndex];
        const float x = randomBetween(-30, 30), z = randomBetween(-30, 30), value = randomBetween(0, 1);
        const ZIRK_VECTOR position = {x, 0, z}, velocity = {z, 0, x};
        const int randomNumber = randomBelow(3000), callKind = randomBelow(12);
        if (callKind < 4)
            EXPECT_EQ(channel->set3DAttributes(&position, &velocity), ZIRK_OK);
        else if (callKind == 4)
            EXPECT_EQ(mEngine->set3DListenerAttributes(0, &position, &velocity, nullptr, nullptr), ZIRK_OK);
        else if (callKind == 5)
            EXPECT_EQ(channel->set3DOcclusion(value, 0), ZIRK_OK);
        else if (callKind == 6)
            EXPECT_EQ(channel->setPaused(randomNumber % 2), ZIRK_OK);
        else if (callKind == 7)
            EXPECT_EQ(channel->setPosition(unsigned(randomNumber), ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        else if (callKind == 8) // a silent channel is virtual
            EXPECT_EQ(channel->setVolume(randomNumber % 2 ? 0 : value), ZIRK_OK);
        else if (callKind == 9)
            EXPECT_EQ(channel->set3DMinMaxDistance(1 + 3 * value, 25), ZIRK_OK);
        else if (callKind == 10)
            EXPECT_EQ(channel->setPitch(0.5f + value), ZIRK_OK);
        else
        {
            EXPECT_EQ(channel->stop(), ZIRK_OK);
            channel = mEngine.play(mSounds[soundIndex]);
        }
    }

    std::mt19937 mRandom;
    Signal mTones[kSounds];
    OfflineEngine mEngine;
    ZIRK::Sound *mSounds[kSounds];
    ZIRK::Channel *mChannels[kSounds];
};
} // namespace

TEST(RandomStreams, SoundLikeSamplesIn3D)
{
    for (const int seed : Seeds(30))
    {
        World sampleWorld(seed, ZIRK_CREATESAMPLE), streamWorld(seed, ZIRK_CREATESTREAM);
        for (int gameFrame = 0; gameFrame < 60; ++gameFrame)
        {
            const Samples expected = sampleWorld.makeCallsAndRender(), heard = streamWorld.makeCallsAndRender();
            ASSERT_EQ(heard.size(), expected.size());
            for (size_t i = 0; i < heard.size(); ++i)
                ASSERT_NEAR(heard[i], expected[i], 1e-3f)
                    << "seed " << seed << ", frame " << gameFrame << ", sample " << i;
        }
    }
}
