// Ten sounds play, but the mixer has voices for three. Random calls change the volume, mute, pause, priority and fades
// of the sounds. The output must always be the sum of the three most important ones.
#include "support/offline_engine.h"
#include "support/stress.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <random>
#include <sstream>

namespace
{
constexpr int kBlock = 512, kVoices = 3, kSounds = 10;
constexpr float kLevel = 0.05f; // of each sound at full volume

// After each random call, `kBlocksPerCall` blocks are rendered. A fade lasts `kFadeBlocks` blocks.
constexpr int kBlocksPerCall = 6, kFadeBlocks = 2 * kBlocksPerCall;

// A playing sound, with the settings that the test has made.
struct Sound
{
    ZIRK::Channel *channel;
    int priority = 128;
    float volume = 1;
    bool isMuted = false, isPaused = false;
    float fadeStartVolume = 1, fadeEndVolume = 1; // volumes at the start and at the end of the fade
    int fadedBlocks = kFadeBlocks;                // blocks since the start of the fade

    // Each function below returns a value for the time `blocks` blocks from now. fadeVolumeAfter returns the volume of
    // the fade.
    float fadeVolumeAfter(int blocks) const
    {
        return std::lerp(fadeStartVolume, fadeEndVolume,
                         float(std::min(fadedBlocks + blocks, kFadeBlocks)) / kFadeBlocks);
    }
    float levelAfter(int blocks) const { return isMuted || isPaused ? 0 : volume * fadeVolumeAfter(blocks); }
    // Of two sounds with the same priority, the one with the higher audibility gets a voice. While a sound fades in,
    // its audibility is already that of the end of the fade.
    float audibilityAfter(int blocks) const
    {
        return isMuted || isPaused ? 0 : volume * std::max(fadeVolumeAfter(blocks), fadeEndVolume);
    }
};

// Returns the expected output level `kBlocksPerCall` blocks from now, if the mixer chooses the sounds for its voices
// `blocksUntilChoice` blocks from now. `fadeWeight` multiplies the audibility of fading sounds. If a slightly different
// weight changes the result, two sounds are almost equally important, and the test can't know which one the mixer
// chooses.
float expectedLevel(std::vector<Sound> sounds, int blocksUntilChoice, float fadeWeight)
{
    const auto sortKey = [&](const Sound &sound)
    {
        return std::pair(sound.priority, -sound.audibilityAfter(blocksUntilChoice) *
                                             (sound.fadedBlocks < kFadeBlocks ? fadeWeight : 1));
    };
    std::erase_if(sounds, [&](const Sound &sound) { return sound.audibilityAfter(blocksUntilChoice) == 0; });
    std::ranges::sort(sounds, {}, sortKey);
    float sum = 0;
    for (size_t i = 0; i < std::min<size_t>(sounds.size(), kVoices); ++i)
        sum += kLevel * sounds[i].levelAfter(kBlocksPerCall);
    return sum;
}
} // namespace

TEST(RandomVoices, TheMostImportantSoundsAreHeard)
{
    for (const int seed : Seeds(20))
    {
        std::mt19937 random{uint32_t(seed)};
        const auto randomBelow = [&](int end) { return int(random() % uint32_t(end)); };
        const auto randomVolume = [&] { return float(randomBelow(100)) / 100; };
        OfflineEngine engine({.softwareChannels = kVoices});
        ZIRK::Sound *hum =
            engine.sound(stereo(constant(kLevel, kBlock), constant(kLevel, kBlock)), 48000, ZIRK_LOOP_NORMAL);
        std::vector<Sound> sounds(kSounds);
        for (Sound &sound : sounds)
            sound.channel = engine.play(hum);
        std::ostringstream callsMade;
        for (int call = 0; call < 60; ++call)
        {
            const int soundIndex = randomBelow(kSounds), callKind = randomBelow(5);
            Sound &sound = sounds[size_t(soundIndex)];
            callsMade << "\n  " << soundIndex << ": " << callKind;
            if (callKind == 0)
                sound.channel->setVolume(sound.volume = randomVolume());
            if (callKind == 1)
                sound.channel->setMute(sound.isMuted = !sound.isMuted);
            if (callKind == 2)
                sound.channel->setPaused(sound.isPaused = !sound.isPaused);
            if (callKind == 3)
                sound.channel->setPriority(sound.priority = 100 * randomBelow(3));
            if (callKind == 4)
            {
                uint64_t clock = 0, parentClock = 0;
                sound.channel->getDSPClock(&clock, &parentClock);
                sound.channel->removeFadePoints(parentClock, UINT64_MAX);
                sound.fadeStartVolume = sound.fadeVolumeAfter(0);
                sound.fadeEndVolume = randomBelow(2) ? randomVolume() : 0;
                sound.fadedBlocks = 0;
                sound.channel->addFadePoint(parentClock, sound.fadeStartVolume);
                sound.channel->addFadePoint(parentClock + kFadeBlocks * kBlock, sound.fadeEndVolume);
            }
            const float heard = engine.renderBlocks(kBlocksPerCall).left().back();

            const float expected = expectedLevel(sounds, kBlocksPerCall - 1, 1.01f);
            // The expected level is only sure if it stays the same with a slightly different weight, and also if the
            // mixer chooses the sounds earlier.
            const bool isExpectedLevelSure =
                std::abs(expected - expectedLevel(sounds, kBlocksPerCall - 1, 0.99f)) < 1e-6f &&
                std::abs(expected - expectedLevel(sounds, 2, 1)) < 1e-6f;
            for (Sound &other : sounds)
                other.fadedBlocks += kBlocksPerCall;
            if (isExpectedLevelSure)
            {
                ASSERT_NEAR(heard, expected, kLevel * 0.003f) << "seed " << seed << callsMade.str();
            }
        }
    }
}
