// Tests what must hold for every mix: it allocates no memory, the same calls give the same samples, and changes of
// levels do not click.
#include "support/offline_engine.h"
#include "zirk.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <functional>
#include <thread>

namespace
{
constexpr int kBlockFrames = 512;

std::atomic<int> gMemoryCalls = 0; // calls of the host's memory functions

void *countingAlloc(unsigned int size, ZIRK_MEMORY_TYPE, const char *)
{
    ++gMemoryCalls;
    return malloc(size);
}
void countingFree(void *memory, ZIRK_MEMORY_TYPE, const char *)
{
    ++gMemoryCalls;
    free(memory);
}

// A busy scene: groups, an effect, a moving source, levels that change, sounds that start and stop.
class Scene
{
public:
    Scene()
    {
        for (int i = 0; i < 4; ++i)
        {
            EXPECT_EQ(mEngine->createChannelGroup("group", &mGroups[i]), ZIRK_OK);
            EXPECT_EQ(
                mEngine->createDSPByType(i % 2 ? ZIRK_DSP_TYPE_LOWPASS_SIMPLE : ZIRK_DSP_TYPE_CHORUS, &mEffects[i]),
                ZIRK_OK);
            EXPECT_EQ(mGroups[i]->addDSP(0, mEffects[i]), ZIRK_OK);
        }
        mLoopingSound = mEngine.sound(mono(sine(440, 44100, 4000, 0.1f)), 44100, ZIRK_LOOP_NORMAL | ZIRK_3D);
        mShortSound = mEngine.sound(stereo(sine(880, 48000, 1000, 0.1f), sine(220, 48000, 1000, 0.1f)));
        for (int i = 0; i < 8; ++i)
            EXPECT_EQ(mEngine->playSound(mLoopingSound, mGroups[i % 4], false, &mChannels[i]), ZIRK_OK);
    }
    ~Scene()
    {
        for (int i = 0; i < 4; ++i)
        {
            EXPECT_EQ(mGroups[i]->removeDSP(mEffects[i]), ZIRK_OK);
            EXPECT_EQ(mEffects[i]->release(), ZIRK_OK);
            EXPECT_EQ(mGroups[i]->release(), ZIRK_OK);
        }
    }

    Signal render(int blocks)
    {
        Signal mix;
        mix.samples.reserve(size_t(blocks) * kBlockFrames * 2);
        for (int i = 0; i < blocks; ++i, ++mBlockIndex)
        {
            const float angle = 0.1f * float(mBlockIndex);
            for (int c = 0; c < 8; ++c)
            {
                const ZIRK_VECTOR position = {5 * std::sin(angle + float(c)), 0, 5 * std::cos(angle + float(c))};
                EXPECT_EQ(mChannels[c]->set3DAttributes(&position, nullptr), ZIRK_OK);
                EXPECT_EQ(mChannels[c]->setVolume(0.5f + 0.4f * std::sin(angle)), ZIRK_OK);
            }
            ZIRK::Channel *shot = nullptr;
            if (mBlockIndex % 3 == 0)
            {
                EXPECT_EQ(mEngine->playSound(mShortSound, mGroups[mBlockIndex % 4], false, &shot), ZIRK_OK);
            }
            const Signal block = mEngine.renderBlocks(1);
            mix.samples.insert(mix.samples.end(), block.samples.begin(), block.samples.end());
        }
        return mix;
    }

private:
    // The engine has fewer voices than the scene has sounds. So channels become virtual, and real again.
    OfflineEngine mEngine{{.softwareChannels = 5}};
    ZIRK::ChannelGroup *mGroups[4] = {};
    ZIRK::DSP *mEffects[4] = {};
    ZIRK::Sound *mLoopingSound = nullptr, *mShortSound = nullptr;
    ZIRK::Channel *mChannels[8] = {};
    int mBlockIndex = 0;
};
} // namespace

TEST(Mixing, AllocatesNothingAfterTheFirstBlocks)
{
    ASSERT_EQ(ZIRK_Memory_Initialize(nullptr, 0, countingAlloc, nullptr, countingFree, ~0u), ZIRK_OK);
    {
        Scene scene;
        scene.render(100);
        const int callsBefore = gMemoryCalls;
        EXPECT_GT(callsBefore, 0);
        scene.render(400);
        EXPECT_EQ(gMemoryCalls - callsBefore, 0);
    }
    EXPECT_EQ(ZIRK_Memory_Initialize(nullptr, 0, nullptr, nullptr, nullptr, ~0u), ZIRK_OK);
}

// The samples must not change when other threads use all processors.
TEST(Mixing, GivesTheSameSamplesForTheSameCalls)
{
    const auto play = [] { return Scene().render(60).samples; };
    const std::vector<float> expected = play();
    EXPECT_GT(rms(expected), 0.001f);
    std::atomic<bool> done = false;
    std::vector<std::thread> busyThreads;
    for (unsigned i = 0; i < std::thread::hardware_concurrency(); ++i)
        busyThreads.emplace_back(
            [&]
            {
                while (!done)
                    ;
            });
    const std::vector<float> onABusyMachine = play();
    done = true;
    for (std::thread &thread : busyThreads)
        thread.join();
    ASSERT_EQ(onABusyMachine.size(), expected.size());
    EXPECT_EQ(std::memcmp(onABusyMachine.data(), expected.data(), expected.size() * sizeof(float)), 0);
}

TEST(Mixing, StartsASoundAtItsVolumeAndChangesLevelsWithoutAClick)
{
    OfflineEngine engine;
    ZIRK::Sound *sound = engine.sound(stereo(constant(1.0f, 20 * kBlockFrames), constant(1.0f, 20 * kBlockFrames)));
    ZIRK::Channel *channel = engine.playPaused(sound);
    EXPECT_EQ(channel->setVolume(0.25f), ZIRK_OK);
    EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
    const Samples start = engine.renderBlocks(2).left();
    const int silentFrames = firstAudibleFrame(start);
    ASSERT_LT(silentFrames, start.size());
    EXPECT_EQ(Samples(start.begin() + silentFrames, start.end()), constant(0.25f, int(start.size()) - silentFrames));

    ZIRK::ChannelGroup *group = nullptr;
    EXPECT_EQ(channel->getChannelGroup(&group), ZIRK_OK);
    struct Case
    {
        std::function<ZIRK_RESULT()> change;
        float expectedLeft;
    };
    float previousSample = 0.25f;
    for (const Case &c : {Case{[=] { return channel->setVolume(1.0f); }, 1.0f},
                          {[=] { return channel->setPan(0.5f); }, 0.5f}, // pan with equal power
                          {[=] { return channel->setPan(-1.0f); }, 1.0f},
                          {[=] { return group->setPan(1.0f); }, 0.0f},
                          {[=] { return group->setPan(-1.0f); }, 1.0f}})
    {
        EXPECT_EQ(c.change(), ZIRK_OK);
        const Samples out = engine.renderBlocks(2).left();
        for (const float sample : out)
        {
            // A gain changes by at most 1, in a ramp of 64 frames.
            ASSERT_LE(std::abs(sample - previousSample), 1.0f / 64 + 1e-6f);
            previousSample = sample;
        }
        EXPECT_NEAR(previousSample, c.expectedLeft, 1e-6f);
    }
}

// The sound has a constant level, so the output shows the gains. They must not jump, not even between two blocks.
TEST(Mixing, MovesASoundWithoutStepsInItsLevel)
{
    OfflineEngine engine;
    ZIRK::Sound *sound = engine.sound(mono(constant(1.0f, 4800)), 48000, ZIRK_LOOP_NORMAL | ZIRK_3D);
    ZIRK::Channel *channel = engine.playPaused(sound);
    Signal out;
    for (int i = 0; i < 100; ++i)
    {
        const float angle = 0.1f * float(i);
        const ZIRK_VECTOR position = {3 * std::sin(angle), 0, 3 * std::cos(angle)};
        const ZIRK_VECTOR velocity = {20 * std::cos(angle), 0, -20 * std::sin(angle)};
        EXPECT_EQ(channel->set3DAttributes(&position, &velocity), ZIRK_OK);
        EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
        const Signal block = engine.renderBlocks(1);
        out.samples.insert(out.samples.end(), block.samples.begin(), block.samples.end());
    }
    const float gain = 1.0f / 3; // rolloff at a distance of 3
    for (const Samples &side : {out.left(), out.right()})
        for (size_t i = 1; i < side.size(); ++i)
            // Each move turns the sound by 0.1 radians around the listener. This changes a gain by less than a tenth of
            // `gain`, in a ramp of 64 frames. The factor 1.5 is a tolerance.
            ASSERT_LE(std::abs(side[i] - side[i - 1]), gain * 0.1f / 64 * 1.5f) << "frame " << i;
}
