// Channels, groups and sound groups are moved, turned down, panned, paused and limited at random. Each speaker must get
// the level of the formula, from the most important channels alone.
#include "support/offline_engine.h"
#include "support/stress.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <gtest/gtest.h>
#include <random>

namespace
{
constexpr int kGroups = 6; // the first is the master group
constexpr int kSoundGroups = 3;
constexpr int kSounds = 8;
constexpr int kHeard = 5; // number of real voices
using Stereo = std::array<double, 2>;

class RandomMix
{
public:
    explicit RandomMix(int seed) : mRandom(unsigned(seed)), mEngine{setup(seed)}
    {
        for (SoundGroupState &soundGroup : mSoundGroups)
        {
            mEngine->createSoundGroup("", &soundGroup.control);
            soundGroup.control->setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR_MUTE);
        }
        for (Group &group : mGroups)
            if (&group == mGroups.data())
                mEngine->getMasterChannelGroup(&group.control);
            else
                mEngine->createChannelGroup("", &group.control);
        for (int i = 0; i < kSounds; ++i)
        {
            Sound &sound = mSounds[i];
            sound.amplitude = part();
            sound.source =
                mEngine.sound(mono(constant(float(sound.amplitude), 1000)), 48000, ZIRK_2D | ZIRK_LOOP_NORMAL);
            sound.source->setSoundGroup(mSoundGroups[0].control);
            sound.control = mEngine.play(sound.source);
            prioritize(sound, i);
        }
    }

    void change()
    {
        const int kind = below(11);
        if (kind == 0)
        {
            Sound &sound = mSounds[below(kSounds)];
            sound.group = below(kGroups);
            EXPECT_EQ(sound.control->setChannelGroup(mGroups[sound.group].control), ZIRK_OK);
        }
        else if (kind == 1)
        {
            const int child = 1 + below(kGroups - 1), parent = below(kGroups);
            const bool loops = isBelow(parent, child);
            EXPECT_EQ(mGroups[parent].control->addGroup(mGroups[child].control),
                      loops ? ZIRK_ERR_BAD_ARGUMENT : ZIRK_OK);
            if (!loops)
                mGroups[child].parent = parent;
        }
        else if (kind == 8)
        {
            Sound &one = mSounds[below(kSounds)], &other = mSounds[below(kSounds)];
            const int priority = one.priority;
            prioritize(one, other.priority);
            prioritize(other, priority);
        }
        else if (kind == 9)
        {
            Sound &sound = mSounds[below(kSounds)];
            sound.soundGroup = below(kSoundGroups);
            EXPECT_EQ(sound.source->setSoundGroup(mSoundGroups[sound.soundGroup].control), ZIRK_OK);
        }
        else if (kind == 10)
            change(mSoundGroups[below(kSoundGroups)]);
        else if (below(2))
            change(mSounds[below(kSounds)], kind);
        else
            change(mGroups[1 + below(kGroups - 1)], kind);
    }

    Stereo heard()
    {
        const Signal out = mEngine.renderBlocks(8); // a voice that is taken away fades out before the next one begins
        return {out.left().back(), out.right().back()};
    }

    Stereo expected() const
    {
        Stereo sum = {};
        for (const Sound &sound : mSounds)
        {
            if (!hasVoice(sound) || isMutedBySoundGroup(sound))
                continue;
            const Stereo place = panned(sound.isPanned ? sound.pan : 0);
            const double level = sound.amplitude * mSoundGroups[sound.soundGroup].volume;
            Stereo signal = {level * place[0], level * place[1]};
            pass(signal, sound, false);
            for (int group = sound.group; group > 0; group = mGroups[group].parent)
                pass(signal, mGroups[group], mGroups[group].isPanned);
            for (int i = 0; i < 2; ++i)
                sum[i] += signal[i];
        }
        return sum;
    }

private:
    struct Levels
    {
        double volume = 1;
        double pan = 0;
        bool isPanned = false;
        bool isMuted = false;
        bool isPaused = false;
    };
    struct Sound : Levels
    {
        ZIRK::Sound *source = nullptr;
        ZIRK::Channel *control = nullptr;
        double amplitude = 0;
        int priority = 0; // each sound has another priority
        int group = 0;
        int soundGroup = 0;
    };
    struct Group : Levels
    {
        ZIRK::ChannelGroup *control = nullptr;
        int parent = 0;
    };
    struct SoundGroupState
    {
        ZIRK::SoundGroup *control = nullptr;
        double volume = 1;
        int limit = kSounds;
    };

    static EngineSetup setup(int seed)
    {
        const ZIRK_INITFLAGS flags = seed % 2 ? ZIRK_INIT_VOL0_VIRTUAL : 0;
        return {.softwareChannels = kHeard, .flags = ZIRK_INIT_STREAM_FROM_UPDATE | flags};
    }

    int below(int end) { return int(mRandom() % unsigned(end)); }
    double part() { return double(std::max(below(125) - 24, 0)) / 100; } // one volume of five is 0
    bool isBelow(int group, int above) const
    {
        for (; group != above; group = mGroups[group].parent)
            if (group == 0)
                return false;
        return true;
    }

    static bool isOff(const Levels &levels) { return levels.isPaused || levels.isMuted || levels.volume == 0; }
    bool isSilent(const Sound &sound) const
    {
        bool silent = isOff(sound) || mSoundGroups[sound.soundGroup].volume == 0 || isMutedBySoundGroup(sound);
        for (int group = sound.group; group > 0; group = mGroups[group].parent)
            silent |= isOff(mGroups[group]);
        return silent;
    }
    // A silent sound needs no voice.
    bool hasVoice(const Sound &sound) const
    {
        return std::ranges::count_if(mSounds, [&](const Sound &other)
                                     { return other.priority < sound.priority && !isSilent(other); }) < kHeard;
    }

    bool isMutedBySoundGroup(const Sound &sound) const
    {
        const int limit = mSoundGroups[sound.soundGroup].limit;
        return limit >= 0 && std::ranges::count_if(mSounds,
                                                   [&](const Sound &other) {
                                                       return other.soundGroup == sound.soundGroup &&
                                                              other.priority < sound.priority;
                                                   }) >= limit;
    }

    static void prioritize(Sound &sound, int priority)
    {
        sound.priority = priority;
        EXPECT_EQ(sound.control->setPriority(priority), ZIRK_OK);
    }

    void change(SoundGroupState &soundGroup)
    {
        if (below(2))
            EXPECT_EQ(soundGroup.control->setVolume(float(soundGroup.volume = part())), ZIRK_OK);
        else
            EXPECT_EQ(soundGroup.control->setMaxAudible(soundGroup.limit = below(6) - 1), ZIRK_OK);
    }
    template <class Owner> void change(Owner &owner, int kind)
    {
        if (kind < 4)
            EXPECT_EQ(owner.control->setVolume(float(owner.volume = part())), ZIRK_OK);
        else if (kind < 6)
        {
            owner.isPanned = true;
            EXPECT_EQ(owner.control->setPan(float(owner.pan = 2 * part() - 1)), ZIRK_OK);
        }
        else if (kind == 6)
            EXPECT_EQ(owner.control->setMute(owner.isMuted = !owner.isMuted), ZIRK_OK);
        else
            EXPECT_EQ(owner.control->setPaused(owner.isPaused = !owner.isPaused), ZIRK_OK);
    }

    static Stereo panned(double pan) { return {std::sqrt((1 - pan) / 2), std::sqrt((1 + pan) / 2)}; }
    static void pass(Stereo &signal, const Levels &levels, bool isPanned)
    {
        const double gain = levels.isMuted || levels.isPaused ? 0 : levels.volume;
        const Stereo place = isPanned ? panned(levels.pan) : Stereo{1, 1};
        for (int i = 0; i < 2; ++i)
            signal[i] *= gain * place[i];
    }

    std::mt19937 mRandom;
    OfflineEngine mEngine;
    std::array<Group, kGroups> mGroups;
    std::array<SoundGroupState, kSoundGroups> mSoundGroups;
    std::array<Sound, kSounds> mSounds;
};
} // namespace

TEST(LevelsFormula, HoldsWhateverChanges)
{
    for (const int seed : Seeds(10))
    {
        SCOPED_TRACE(seed);
        RandomMix mix(seed);
        for (int step = 0; step < 200 && !HasFailure(); ++step)
        {
            mix.change();
            const Stereo heard = mix.heard(), expected = mix.expected();
            for (int i = 0; i < 2; ++i)
                EXPECT_NEAR(heard[i], expected[i], 1e-4) << "step " << step;
        }
    }
}
