// Sounds and groups inside each other, in 2D and 3D, change at random. Each speaker must get the level that follows
// from positions, distances and volumes alone.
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
const double kHalfPower = std::sqrt(0.5);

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
            sound.channels = 1 + below(2);
            for (int i = 0; i < sound.channels; ++i)
                sound.values[i] = between(0.05f, 0.2f);
            Signal signal{{}, sound.channels};
            for (int i = 0; i < 1000 * sound.channels; ++i)
                signal.samples.push_back(sound.values[i % sound.channels]);
            sound.control = sound.channel = mEngine.play(mEngine.sound(signal, 48000, ZIRK_3D | ZIRK_LOOP_NORMAL));
            sound.is3D = true;
        }
    }

    void change()
    {
        const int group = 1 + below(kGroups - 1), parent = below(kGroups);
        Sound &sound = mSounds[below(kSounds)];
        Place &place = below(2) ? static_cast<Place &>(sound) : mGroups[group];
        const ZIRK_VECTOR at = {between(-9, 9), 0, between(-9, 9)};
        switch (below(7))
        {
        case 0:
            EXPECT_EQ(place.control->setVolume(place.volume = between(0, 1)), ZIRK_OK);
            break;
        case 1:
            EXPECT_EQ(place.control->setMode(place.is3D ? ZIRK_2D : ZIRK_3D), ZIRK_OK);
            place.is3D = !place.is3D;
            break;
        case 2:
            EXPECT_EQ(place.control->set3DAttributes(&at, nullptr), place.is3D ? ZIRK_OK : ZIRK_ERR_NOT_3D);
            place.at = place.is3D ? at : place.at;
            break;
        case 3:
            if (place.is3D)
                place.level = between(0, 1);
            EXPECT_EQ(place.control->set3DLevel(place.level), place.is3D ? ZIRK_OK : ZIRK_ERR_NOT_3D);
            break;
        case 4:
            EXPECT_EQ(sound.channel->setChannelGroup(mGroups[parent].group), ZIRK_OK);
            sound.parent = parent;
            break;
        case 5:
            // Refused if the group would contain itself.
            if (mGroups[parent].group->addGroup(mGroups[group].group) == ZIRK_OK)
                mGroups[group].parent = parent;
            break;
        default:
            EXPECT_EQ(mEngine->set3DListenerAttributes(0, &(mListener = at), nullptr, nullptr, nullptr), ZIRK_OK);
        }
    }

    Stereo heard()
    {
        const Signal out = mEngine.renderBlocks(4);
        return {out.left().back(), out.right().back()};
    }

    Stereo expected() const
    {
        Stereo sum = {};
        for (const Sound &sound : mSounds)
        {
            const double left = sound.values[0], right = sound.values[1], flat = sound.is3D ? 1 - sound.level : 1;
            const bool isMono = sound.channels == 1;
            Stereo now =
                heardFrom(sound, (1 - flat) * (left + right),
                          {flat * (isMono ? left * kHalfPower : left), flat * (isMono ? left * kHalfPower : right)});
            // A 3D group takes a mono signal. The outermost 3D group decides where it comes from.
            double one = gainOf(sound) * (left + right) * (1 - flat + flat * (isMono ? 1 : kHalfPower));
            for (int i = sound.parent; i > 0; i = mGroups[i].parent)
            {
                const Group &group = mGroups[i];
                const double rest = (1 - group.level) * one * kHalfPower;
                now = group.is3D ? heardFrom(group, group.level * one, {rest, rest}) : heardFrom(group, 0, now);
                one *= gainOf(group);
            }
            sum = {sum[0] + now[0], sum[1] + now[1]};
        }
        return sum;
    }

private:
    struct Place
    {
        ZIRK::ChannelControl *control = nullptr;
        int parent = 0;
        bool is3D = false;
        ZIRK_VECTOR at = {};
        float volume = 1, level = 1;
    };
    struct Sound : Place
    {
        ZIRK::Channel *channel = nullptr;
        int channels = 1;
        float values[2] = {};
    };
    struct Group : Place
    {
        ZIRK::ChannelGroup *group = nullptr;
    };

    int below(int end) { return int(mRandom() % unsigned(end)); }
    float between(float least, float most) { return least + (most - least) * float(below(1001)) / 1000; }
    double distanceOf(const Place &place) const
    {
        return std::hypot(place.at.x - mListener.x, place.at.z - mListener.z);
    }
    double gainOf(const Place &place) const
    {
        const double rolloff = 1 / std::max(distanceOf(place), 1.0);
        return place.volume * (place.is3D ? rolloff * place.level + 1 - place.level : 1);
    }
    // A mono signal, panned between two speakers with equal power, plus the part that is not 3D.
    Stereo heardFrom(const Place &place, double signal, const Stereo &flat) const
    {
        const double distance = distanceOf(place), gain = gainOf(place);
        const double x = distance > 0 ? (place.at.x - mListener.x) / distance : 0, both = std::sqrt(2 - x * x);
        return {gain * (signal * (both - x) / 2 + flat[0]), gain * (signal * (both + x) / 2 + flat[1])};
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
            space.change();
            const Stereo heard = space.heard(), expected = space.expected();
            for (int i = 0; i < 2; ++i)
                EXPECT_NEAR(heard[i], expected[i], 1e-4) << "step " << step;
        }
    }
}
