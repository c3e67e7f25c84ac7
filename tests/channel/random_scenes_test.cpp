// Random scenes are rendered twice, and both outputs must be equal. The second time, the blocks have another length,
// the scene starts later, the whole world is moved, or other calls of the API set the same volume or speed. No formula
// predicts the output, so a scene may contain any sounds and effects.
#include "support/offline_engine.h"
#include "support/stress.h"

#include <cmath>
#include <random>
#include <sstream>

namespace
{
// The game changes sounds once in each of its frames. A game frame lasts 2048 samples, which is a whole number of
// blocks for each block length in this test.
constexpr int kGameFrameSamples = 2048, kGameFrames = 30;

// An effect unit with one parameter that is not at its default value.
struct Effect
{
    ZIRK_DSP_TYPE type;
    int parameter;
    float value;
};
// Effects with an LFO are not used: the LFO starts with the block in which the sound begins, so the output would depend
// on the block length.
constexpr Effect kEffects[] = {{ZIRK_DSP_TYPE_LOWPASS, ZIRK_DSP_LOWPASS_CUTOFF_FREQ, 900},
                               {ZIRK_DSP_TYPE_HIGHPASS, ZIRK_DSP_HIGHPASS_CUTOFF_FREQ, 600},
                               {ZIRK_DSP_TYPE_ECHO, ZIRK_DSP_ECHO_DELAY, 130},
                               {ZIRK_DSP_TYPE_SFXREVERB, ZIRK_DSP_SFXREVERB_DECAY_TIME, 1200}};

// One sound of the scene, with its settings and one later change.
struct SceneSound
{
    int rate,       // sample rate of the sound
        length,     // of the sound, in samples
        loopCount;  // 0: the sound plays once; -1: without end
    int startFrame, // the game frame in which the sound starts
        delay;      // time from the beginning of this game frame until the sound is heard, in samples
    float volume, pitch, pan;
    int fadeInLength; // length of the fade-in, in samples; 0: no fade
    ZIRK_VECTOR position;
    bool is3D;
    const Effect *effect; // null: none
    enum
    {
        Nothing,
        Stop,
        Pause,
        Seek
    } action; // the change that happens in the game frame `actionFrame`
    int actionFrame;
};

std::ostream &operator<<(std::ostream &out, const SceneSound &sceneSound)
{
    out << "\n  " << sceneSound.length << " samples at " << sceneSound.rate << " Hz, " << sceneSound.loopCount
        << " loops, at " << sceneSound.startFrame << " + " << sceneSound.delay << ", volume " << sceneSound.volume
        << ", pitch " << sceneSound.pitch << ", fade " << sceneSound.fadeInLength << ", effect "
        << (sceneSound.effect ? sceneSound.effect->type : 0) << ", act " << sceneSound.action << " at "
        << sceneSound.actionFrame;
    return sceneSound.is3D ? out << ", placed at " << sceneSound.position.x << ", " << sceneSound.position.z
                           : out << ", pan " << sceneSound.pan;
}

// A way to render a scene. All variants must sound the same.
struct Variant
{
    const char *name;
    unsigned blockLength = 512;
    int silentFrames = 0;           // number of silent game frames before the scene starts
    float xOffset = 0;              // moves the listener and all sounds along the x axis
    bool setsVolumeOnGroup = false; // true: the volume is set on the group of the sound, not on its channel
    bool setsPitch = true;          // false: the channel's frequency is changed instead
};

std::vector<SceneSound> makeScene(uint32_t seed)
{
    std::mt19937 random{seed};
    const auto randomUpTo = [&](int maximum) { return int(random() % uint32_t(maximum + 1)); };
    const auto randomBetween = [&](float minimum, float maximum)
    { return minimum + (maximum - minimum) * float(randomUpTo(1000)) / 1000; };
    constexpr int kRates[] = {48000, 44100, 22050};
    std::vector<SceneSound> sceneSounds(size_t(1 + randomUpTo(3)));
    for (SceneSound &sceneSound : sceneSounds)
        sceneSound = {.rate = kRates[randomUpTo(2)],
                      .length = 3000 + randomUpTo(40000),
                      .loopCount = randomUpTo(3) - 1,
                      .startFrame = randomUpTo(8),
                      .delay = randomUpTo(1) * randomUpTo(9000),
                      .volume = randomBetween(0.2f, 1),
                      // The pitch is a multiple of 1/8. So rate * pitch, which one variant uses, is exact, too.
                      .pitch = randomUpTo(1) ? 1 : float(4 + randomUpTo(12)) / 8,
                      .pan = randomBetween(-1, 1),
                      .fadeInLength = randomUpTo(1) * randomUpTo(20000),
                      .position = {randomBetween(-10, 10), 0, randomBetween(-10, 10)},
                      .is3D = randomUpTo(2) == 0,
                      .effect = randomUpTo(1) ? &kEffects[randomUpTo(3)] : nullptr,
                      .action = decltype(SceneSound::action)(randomUpTo(3)),
                      .actionFrame = 14 + randomUpTo(10)};
    return sceneSounds;
}

ZIRK::Channel *startSound(OfflineEngine &engine, const SceneSound &sceneSound, const Variant &variant)
{
    const Samples tone = sine(220, sceneSound.rate, sceneSound.length, 0.2f);
    ZIRK::Sound *sound =
        engine.sound(mono(tone), sceneSound.rate,
                     (sceneSound.loopCount ? ZIRK_LOOP_NORMAL : ZIRK_LOOP_OFF) | (sceneSound.is3D ? ZIRK_3D : ZIRK_2D));
    ZIRK::Channel *channel = engine.playPaused(sound);
    // Each sound has its own group, so that the tail of the effect is heard after the sound has ended.
    ZIRK::ChannelGroup *group = nullptr;
    EXPECT_EQ(engine->createChannelGroup("own", &group), ZIRK_OK);
    EXPECT_EQ(channel->setChannelGroup(group), ZIRK_OK);
    EXPECT_EQ(variant.setsVolumeOnGroup ? group->setVolume(sceneSound.volume) : channel->setVolume(sceneSound.volume),
              ZIRK_OK);
    EXPECT_EQ(variant.setsPitch ? channel->setPitch(sceneSound.pitch)
                                : channel->setFrequency(float(sceneSound.rate) * sceneSound.pitch),
              ZIRK_OK);
    EXPECT_EQ(channel->setLoopCount(sceneSound.loopCount), ZIRK_OK);
    if (sceneSound.effect)
    {
        ZIRK::DSP *unit = nullptr;
        EXPECT_EQ(engine->createDSPByType(sceneSound.effect->type, &unit), ZIRK_OK);
        EXPECT_EQ(unit->setParameterFloat(sceneSound.effect->parameter, sceneSound.effect->value), ZIRK_OK);
        EXPECT_EQ(group->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, unit), ZIRK_OK);
    }
    const ZIRK_VECTOR position = {sceneSound.position.x + variant.xOffset, sceneSound.position.y,
                                  sceneSound.position.z};
    EXPECT_EQ(sceneSound.is3D ? channel->set3DAttributes(&position, nullptr) : channel->setPan(sceneSound.pan),
              ZIRK_OK);
    uint64_t now = 0;
    EXPECT_EQ(channel->getDSPClock(nullptr, &now), ZIRK_OK);
    const uint64_t start = now + uint64_t(sceneSound.delay);
    EXPECT_EQ(channel->setDelay(sceneSound.delay ? start : 0, 0, true), ZIRK_OK);
    if (sceneSound.fadeInLength)
    {
        EXPECT_EQ(channel->addFadePoint(start, 0), ZIRK_OK);
        EXPECT_EQ(channel->addFadePoint(start + uint64_t(sceneSound.fadeInLength), 1), ZIRK_OK);
    }
    EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
    return channel;
}

Signal renderScene(const std::vector<SceneSound> &sceneSounds, const Variant &variant)
{
    OfflineEngine engine({.blockLength = variant.blockLength});
    const int blocksPerGameFrame = kGameFrameSamples / int(variant.blockLength);
    const ZIRK_VECTOR listener = {variant.xOffset, 0, 0};
    EXPECT_EQ(engine->set3DListenerAttributes(0, &listener, nullptr, nullptr, nullptr), ZIRK_OK);
    engine.renderBlocks(variant.silentFrames * blocksPerGameFrame);
    std::vector<ZIRK::Channel *> channels(sceneSounds.size());
    Signal output{{}, 2};
    for (int gameFrame = 0; gameFrame < kGameFrames; ++gameFrame)
    {
        for (size_t i = 0; i < sceneSounds.size(); ++i)
        {
            const SceneSound &sceneSound = sceneSounds[i];
            if (sceneSound.startFrame == gameFrame)
                channels[i] = startSound(engine, sceneSound, variant);
            if (sceneSound.actionFrame != gameFrame || sceneSound.action == SceneSound::Nothing)
                continue;
            // The results are ignored, because the channel may have ended.
            sceneSound.action == SceneSound::Stop    ? channels[i]->stop()
            : sceneSound.action == SceneSound::Pause ? channels[i]->setPaused(true)
                                                     : channels[i]->setPosition(1000, ZIRK_TIMEUNIT_PCM);
        }
        const Signal frameOutput = engine.renderBlocks(blocksPerGameFrame);
        output.samples.insert(output.samples.end(), frameOutput.samples.begin(), frameOutput.samples.end());
    }
    return output;
}
} // namespace

TEST(RandomScenes, SoundTheSameInEquivalentSetups)
{
    constexpr Variant kVariants[] = {{.name = "in short blocks", .blockLength = 256},
                                     {.name = "in long blocks", .blockLength = 1024},
                                     {.name = "later", .silentFrames = 3},
                                     {.name = "elsewhere", .xOffset = 64},
                                     {.name = "with volumes of groups", .setsVolumeOnGroup = true},
                                     {.name = "with frequencies", .setsPitch = false}};
    for (const int seed : Seeds(10))
    {
        const std::vector<SceneSound> sceneSounds = makeScene(uint32_t(seed));
        std::ostringstream description;
        for (const SceneSound &sceneSound : sceneSounds)
            description << sceneSound;
        const Signal expected = renderScene(sceneSounds, {.name = "unchanged"});
        ASSERT_GT(peak(expected.samples), 0.001f) << description.str();
        for (const Variant &variant : kVariants)
        {
            const Signal heard = renderScene(sceneSounds, variant);
            for (size_t i = 0; i < expected.samples.size(); ++i)
                ASSERT_NEAR(heard.samples[i], expected.samples[i], 1e-3f)
                    << variant.name << ", sample " << i / 2 << ", seed " << seed << ":" << description.str();
        }
    }
}
