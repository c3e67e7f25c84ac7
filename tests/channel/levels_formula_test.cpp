// Random calls move, mute, pan, pause and limit channels, groups and sound groups. Each speaker must then get the level
// that a simple formula gives, and only the channels with the highest priority are heard.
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
constexpr int kVoices = 5;                  // number of real voices
using StereoLevels = std::array<double, 2>; // of the left and the right speaker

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
            sound.amplitude = randomLevel();
            sound.soundObject =
                mEngine.sound(mono(constant(float(sound.amplitude), 1000)), 48000, ZIRK_2D | ZIRK_LOOP_NORMAL);
            sound.soundObject->setSoundGroup(mSoundGroups[0].control);
            sound.control = mEngine.play(sound.soundObject);
            setPriorityOf(sound, i);
        }
    }

    void makeRandomChange()
    {
        const int kind = randomBelow(11);
        if (kind == 0)
        {
            Sound &sound = mSounds[randomBelow(kSounds)];
            sound.group = randomBelow(kGroups);
            EXPECT_EQ(sound.control->setChannelGroup(mGroups[sound.group].control), ZIRK_OK);
        }
        else if (kind == 1)
        {
            const int child = 1 + randomBelow(kGroups - 1), parent = randomBelow(kGroups);
            const bool isInside = isInOrBelow(parent, child);
            EXPECT_EQ(mGroups[parent].control->addGroup(mGroups[child].control),
                      isInside ? ZIRK_ERR_BAD_ARGUMENT : ZIRK_OK);
            if (!isInside)
                mGroups[child].parent = parent;
        }
        else if (kind == 8)
        {
            Sound &first = mSounds[randomBelow(kSounds)], &second = mSounds[randomBelow(kSounds)];
            const int priority = first.priority;
            setPriorityOf(first, second.priority);
            setPriorityOf(second, priority);
        }
        else if (kind == 9)
        {
            Sound &sound = mSounds[randomBelow(kSounds)];
            sound.soundGroup = randomBelow(kSoundGroups);
            EXPECT_EQ(sound.soundObject->setSoundGroup(mSoundGroups[sound.soundGroup].control), ZIRK_OK);
        }
        else if (kind == 10)
            makeRandomChange(mSoundGroups[randomBelow(kSoundGroups)]);
        else if (randomBelow(2))
            makeRandomChange(mSounds[randomBelow(kSounds)], kind);
        else
            makeRandomChange(mGroups[1 + randomBelow(kGroups - 1)], kind);
    }

    StereoLevels renderLevels()
    {
        // In this time, stolen voices fade out and the next sounds start.
        const Signal out = mEngine.renderBlocks(8);
        return {out.left().back(), out.right().back()};
    }

    StereoLevels expectedLevels() const
    {
        StereoLevels sum = {};
        for (const Sound &sound : mSounds)
        {
            if (!hasVoice(sound) || isMutedBySoundGroup(sound))
                continue;
            const StereoLevels gains = panGains(sound.isPanned ? sound.pan : 0);
            const double level = sound.amplitude * mSoundGroups[sound.soundGroup].volume;
            StereoLevels signal = {level * gains[0], level * gains[1]};
            applyLevels(signal, sound, false);
            for (int group = sound.group; group > 0; group = mGroups[group].parent)
                applyLevels(signal, mGroups[group], mGroups[group].isPanned);
            for (int i = 0; i < 2; ++i)
                sum[i] += signal[i];
        }
        return sum;
    }

private:
    struct ControlState // what the host has set on a channel or channel group
    {
        double volume = 1;
        double pan = 0;
        bool isPanned = false;
        bool isMuted = false;
        bool isPaused = false;
    };
    struct Sound : ControlState
    {
        ZIRK::Sound *soundObject = nullptr;
        ZIRK::Channel *control = nullptr;
        double amplitude = 0;
        int priority = 0;   // different for each sound; 0 is the most important
        int group = 0;      // index in mGroups
        int soundGroup = 0; // index in mSoundGroups
    };
    struct Group : ControlState
    {
        ZIRK::ChannelGroup *control = nullptr;
        int parent = 0; // index in mGroups
    };
    struct SoundGroupState
    {
        ZIRK::SoundGroup *control = nullptr;
        double volume = 1;
        int maxAudible = kSounds; // number of its sounds that can be heard at the same time; -1: no limit
    };

    static EngineSetup setup(int seed)
    {
        const ZIRK_INITFLAGS flags = seed % 2 ? ZIRK_INIT_VOL0_VIRTUAL : 0;
        return {.softwareChannels = kVoices, .flags = ZIRK_INIT_STREAM_FROM_UPDATE | flags};
    }

    int randomBelow(int end) { return int(mRandom() % unsigned(end)); }
    double randomLevel() { return double(std::max(randomBelow(125) - 24, 0)) / 100; } // one volume of five is 0
    // Returns whether a group is `ancestor` itself, or inside `ancestor`.
    bool isInOrBelow(int group, int ancestor) const
    {
        for (; group != ancestor; group = mGroups[group].parent)
            if (group == 0)
                return false;
        return true;
    }

    static bool silences(const ControlState &state) { return state.isPaused || state.isMuted || state.volume == 0; }
    bool isSilent(const Sound &sound) const
    {
        bool silent = silences(sound) || mSoundGroups[sound.soundGroup].volume == 0 || isMutedBySoundGroup(sound);
        for (int group = sound.group; group > 0; group = mGroups[group].parent)
            silent |= silences(mGroups[group]);
        return silent;
    }
    // Returns whether a sound gets one of the real voices. Only audible sounds with a higher priority take a voice
    // away.
    bool hasVoice(const Sound &sound) const
    {
        return std::ranges::count_if(mSounds, [&](const Sound &other)
                                     { return other.priority < sound.priority && !isSilent(other); }) < kVoices;
    }

    // Returns whether the limit of its sound group mutes a sound, because too many sounds of this group have a higher
    // priority.
    bool isMutedBySoundGroup(const Sound &sound) const
    {
        const int maxAudible = mSoundGroups[sound.soundGroup].maxAudible;
        return maxAudible >= 0 && std::ranges::count_if(mSounds,
                                                        [&](const Sound &other) {
                                                            return other.soundGroup == sound.soundGroup &&
                                                                   other.priority < sound.priority;
                                                        }) >= maxAudible;
    }

    static void setPriorityOf(Sound &sound, int priority)
    {
        sound.priority = priority;
        EXPECT_EQ(sound.control->setPriority(priority), ZIRK_OK);
    }

    void makeRandomChange(SoundGroupState &soundGroup)
    {
        if (randomBelow(2))
            EXPECT_EQ(soundGroup.control->setVolume(float(soundGroup.volume = randomLevel())), ZIRK_OK);
        else
            EXPECT_EQ(soundGroup.control->setMaxAudible(soundGroup.maxAudible = randomBelow(6) - 1), ZIRK_OK);
    }
    // `kind` is 2 or 3 for a new volume, 4 or 5 for a pan, 6 for a mute, and 7 for a pause.
    template <class ChannelOrGroup> void makeRandomChange(ChannelOrGroup &channelOrGroup, int kind)
    {
        if (kind < 4)
            EXPECT_EQ(channelOrGroup.control->setVolume(float(channelOrGroup.volume = randomLevel())), ZIRK_OK);
        else if (kind < 6)
        {
            channelOrGroup.isPanned = true;
            EXPECT_EQ(channelOrGroup.control->setPan(float(channelOrGroup.pan = 2 * randomLevel() - 1)), ZIRK_OK);
        }
        else if (kind == 6)
            EXPECT_EQ(channelOrGroup.control->setMute(channelOrGroup.isMuted = !channelOrGroup.isMuted), ZIRK_OK);
        else
            EXPECT_EQ(channelOrGroup.control->setPaused(channelOrGroup.isPaused = !channelOrGroup.isPaused), ZIRK_OK);
    }

    static StereoLevels panGains(double pan) { return {std::sqrt((1 - pan) / 2), std::sqrt((1 + pan) / 2)}; }
    static void applyLevels(StereoLevels &signal, const ControlState &state, bool isPanned)
    {
        const double gain = state.isMuted || state.isPaused ? 0 : state.volume;
        const StereoLevels gains = isPanned ? panGains(state.pan) : StereoLevels{1, 1};
        for (int i = 0; i < 2; ++i)
            signal[i] *= gain * gains[i];
    }

    std::mt19937 mRandom;
    OfflineEngine mEngine;
    std::array<Group, kGroups> mGroups;
    std::array<SoundGroupState, kSoundGroups> mSoundGroups;
    std::array<Sound, kSounds> mSounds;
};
} // namespace

TEST(LevelsFormula, SpeakersMatchTheFormulaAfterRandomCalls)
{
    for (const int seed : Seeds(10))
    {
        SCOPED_TRACE(seed);
        RandomMix mix(seed);
        for (int step = 0; step < 200 && !HasFailure(); ++step)
        {
            mix.makeRandomChange();
            const StereoLevels heard = mix.renderLevels(), expected = mix.expectedLevels();
            for (int i = 0; i < 2; ++i)
                EXPECT_NEAR(heard[i], expected[i], 1e-4) << "step " << step;
        }
    }
}
