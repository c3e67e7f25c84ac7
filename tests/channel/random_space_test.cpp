// Random calls move and change sounds and nested groups, in 2D and 3D. Each speaker must get the level that a formula
// computes from positions and volumes.
#include "support/offline_engine.h"
#include "support/stress.h"

#include <array>
#include <cmath>
#include <random>

namespace
{
using Stereo = std::array<double, 2>;
constexpr int kGroups = 4; // the first is the master group
constexpr int kSounds = 4;
const double kHalfPowerGain = std::sqrt(0.5);

// An engine with sounds and groups that change at random, and a formula for the levels that the speakers must get.
class RandomSpace
{
public:
    explicit RandomSpace(int seed) : mRandom(unsigned(seed))
    {
        mEngine->getMasterChannelGroup(&mGroups[0].group);
        for (int i = 1; i < kGroups; ++i)
        {
            mEngine->createChannelGroup("", &mGroups[i].group);
            mGroups[i].control = mGroups[i].group;
        }
        for (Sound &sound : mSounds)
        {
            sound.channels = 1 + randomBelow(2);
            for (int i = 0; i < sound.channels; ++i)
                sound.amplitudes[i] = randomBetween(0.05f, 0.2f);
            Signal signal{{}, sound.channels};
            for (int i = 0; i < 1000 * sound.channels; ++i)
                signal.samples.push_back(sound.amplitudes[i % sound.channels]);
            sound.control = sound.channel = mEngine.play(mEngine.sound(signal, 48000, ZIRK_3D | ZIRK_LOOP_NORMAL));
            sound.is3D = true;
        }
    }

    void makeRandomCall()
    {
        const int groupIndex = 1 + randomBelow(kGroups - 1), parentIndex = randomBelow(kGroups);
        Sound &sound = mSounds[randomBelow(kSounds)];
        Emitter &emitter = randomBelow(2) ? static_cast<Emitter &>(sound) : mGroups[groupIndex];
        const ZIRK_VECTOR position = {randomBetween(-9, 9), 0, randomBetween(-9, 9)};
        switch (randomBelow(7))
        {
        case 0:
            EXPECT_EQ(emitter.control->setVolume(emitter.volume = randomBetween(0, 1)), ZIRK_OK);
            break;
        case 1:
            EXPECT_EQ(emitter.control->setMode(emitter.is3D ? ZIRK_2D : ZIRK_3D), ZIRK_OK);
            emitter.is3D = !emitter.is3D;
            break;
        case 2:
            EXPECT_EQ(emitter.control->set3DAttributes(&position, nullptr), emitter.is3D ? ZIRK_OK : ZIRK_ERR_NOT_3D);
            emitter.position = emitter.is3D ? position : emitter.position;
            break;
        case 3:
            if (emitter.is3D)
                emitter.level3D = randomBetween(0, 1);
            EXPECT_EQ(emitter.control->set3DLevel(emitter.level3D), emitter.is3D ? ZIRK_OK : ZIRK_ERR_NOT_3D);
            break;
        case 4:
            EXPECT_EQ(sound.channel->setChannelGroup(mGroups[parentIndex].group), ZIRK_OK);
            sound.parent = parentIndex;
            break;
        case 5:
            // The engine refuses addGroup if the group would then contain itself.
            if (mGroups[parentIndex].group->addGroup(mGroups[groupIndex].group) == ZIRK_OK)
                mGroups[groupIndex].parent = parentIndex;
            break;
        default:
            EXPECT_EQ(mEngine->set3DListenerAttributes(0, &(mListener = position), nullptr, nullptr, nullptr), ZIRK_OK);
        }
    }

    Stereo renderLevels()
    {
        const Signal out = mEngine.renderBlocks(4);
        return {out.left().back(), out.right().back()};
    }

    Stereo expectedLevels() const
    {
        Stereo sum = {};
        for (const Sound &sound : mSounds)
        {
            const double left = sound.amplitudes[0], right = sound.amplitudes[1],
                         share2D = sound.is3D ? 1 - sound.level3D : 1; // part of the sound that is not panned
            const bool isMono = sound.channels == 1;
            Stereo levels = panFrom(sound, (1 - share2D) * (left + right),
                                    {share2D * (isMono ? left * kHalfPowerGain : left),
                                     share2D * (isMono ? left * kHalfPowerGain : right)});
            // A 3D group mixes its input to mono and pans the result by its own position. The next 3D group above does
            // the same again. So only the last 3D group before the master group decides the direction of a sound.
            // `monoLevel` is the level of the mono signal.
            double monoLevel = gainOf(sound) * (left + right) * (1 - share2D + share2D * (isMono ? 1 : kHalfPowerGain));
            for (int i = sound.parent; i > 0; i = mGroups[i].parent)
            {
                const Group &group = mGroups[i];
                const double unpannedLevel = (1 - group.level3D) * monoLevel * kHalfPowerGain;
                levels = group.is3D ? panFrom(group, group.level3D * monoLevel, {unpannedLevel, unpannedLevel})
                                    : panFrom(group, 0, levels);
                monoLevel *= gainOf(group);
            }
            sum = {sum[0] + levels[0], sum[1] + levels[1]};
        }
        return sum;
    }

private:
    // A sound or a group, with the settings that the test has made.
    struct Emitter
    {
        ZIRK::ChannelControl *control = nullptr;
        int parent = 0; // index of the group that contains this emitter
        bool is3D = false;
        ZIRK_VECTOR position = {};
        float volume = 1, level3D = 1; // level3D: 0 plays as in 2D, 1 fully in 3D
    };
    struct Sound : Emitter
    {
        ZIRK::Channel *channel = nullptr;
        int channels = 1;
        float amplitudes[2] = {}; // constant level of each channel; 0 for a channel that a mono sound does not have
    };
    struct Group : Emitter
    {
        ZIRK::ChannelGroup *group = nullptr;
    };

    int randomBelow(int end) { return int(mRandom() % unsigned(end)); }
    float randomBetween(float least, float most) { return least + (most - least) * float(randomBelow(1001)) / 1000; }
    double distanceOf(const Emitter &emitter) const
    {
        return std::hypot(emitter.position.x - mListener.x, emitter.position.z - mListener.z);
    }
    double gainOf(const Emitter &emitter) const
    {
        const double rolloff = 1 / std::max(distanceOf(emitter), 1.0);
        return emitter.volume * (emitter.is3D ? rolloff * emitter.level3D + 1 - emitter.level3D : 1);
    }
    // Returns the level that each speaker gets from an emitter. `pannedLevel` is divided between the speakers by the
    // emitter's direction, with equal power. `unpannedLevels` are then added. The emitter's gain applies to the panned
    // and to the unpanned levels.
    Stereo panFrom(const Emitter &emitter, double pannedLevel, const Stereo &unpannedLevels) const
    {
        // `x` is -1 on the left and 1 on the right of the listener. The gains of the two speakers differ by `x` and add
        // up to `sum`. So the sum of their squares is always 1.
        const double distance = distanceOf(emitter), gain = gainOf(emitter);
        const double x = distance > 0 ? (emitter.position.x - mListener.x) / distance : 0, sum = std::sqrt(2 - x * x);
        return {gain * (pannedLevel * (sum - x) / 2 + unpannedLevels[0]),
                gain * (pannedLevel * (sum + x) / 2 + unpannedLevels[1])};
    }

    std::mt19937 mRandom;
    OfflineEngine mEngine;
    std::array<Group, kGroups> mGroups;
    std::array<Sound, kSounds> mSounds;
    ZIRK_VECTOR mListener = {};
};
} // namespace

TEST(RandomSpace, LevelsFollowFromPositionsAndVolumes)
{
    for (const int seed : Seeds(10))
    {
        SCOPED_TRACE(seed);
        RandomSpace space(seed);
        for (int step = 0; step < 200 && !testing::Test::HasFailure(); ++step)
        {
            space.makeRandomCall();
            const Stereo heard = space.renderLevels(), expected = space.expectedLevels();
            for (int i = 0; i < 2; ++i)
                EXPECT_NEAR(heard[i], expected[i], 1e-4) << "step " << step;
        }
    }
}
