// A small 3D scene, built only with the public interface, as a game would do it. The output writes a WAV file, which
// the tests check.
#include "support/wav_file.h"
#include "zirk.hpp"
#include "zirk_units.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <unistd.h>

constexpr int kRate = 48000;
constexpr int kBlockFrames = 512;

class Scene : public testing::Test
{
protected:
    void SetUp() override
    {
        ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_ERROR, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
        ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
        ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_WAVWRITER_NRT), ZIRK_OK);
        ASSERT_EQ(system->setSoftwareFormat(kRate, ZIRK_SPEAKERMODE_STEREO, 0), ZIRK_OK);
        ASSERT_EQ(system->setDSPBufferSize(kBlockFrames, 2), ZIRK_OK);
        ASSERT_EQ(system->init(32, ZIRK_INIT_NORMAL, path.data()), ZIRK_OK);

        ASSERT_EQ(system->createDSPByType(ZIRK_DSP_TYPE_OSCILLATOR, &oscillator), ZIRK_OK);
        ASSERT_EQ(oscillator->setParameterFloat(ZIRK_DSP_OSCILLATOR_FREQUENCY, 500), ZIRK_OK);
        ASSERT_EQ(system->playDSP(oscillator, nullptr, true, &channel), ZIRK_OK);
        ASSERT_EQ(channel->setMode(ZIRK_3D), ZIRK_OK);
        ASSERT_EQ(channel->setVolume(0.5f), ZIRK_OK);
    }
    void TearDown() override { std::filesystem::remove(path); }

    void moveSound(float x, float z)
    {
        const ZIRK_VECTOR position = {x, 0, z};
        ASSERT_EQ(channel->set3DAttributes(&position, nullptr), ZIRK_OK);
    }
    void renderBlocks(int blocks)
    {
        for (int i = 0; i < blocks; ++i, ++renderedBlocks)
            ASSERT_EQ(system->update(), ZIRK_OK);
    }
    // Releases the scene, and returns what was heard.
    Signal releaseAndReadOutput()
    {
        channel->stop();
        EXPECT_EQ(oscillator->release(), ZIRK_OK);
        EXPECT_EQ(system->release(), ZIRK_OK);
        int bytes = 0;
        ZIRK_Memory_GetStats(&bytes, nullptr, 0);
        EXPECT_EQ(bytes, 0);
        return readWav(path).signal;
    }

    std::string path = testing::TempDir() + "zirk_scene_" + std::to_string(getpid()) + ".wav";
    ZIRK::System *system = nullptr;
    ZIRK::DSP *oscillator = nullptr;
    ZIRK::Channel *channel = nullptr;
    int renderedBlocks = 0;
};

TEST_F(Scene, ASoundMovesAroundTheListener)
{
    constexpr int kSteps = 400; // positions of the sound, one for each mixer block
    moveSound(0, 1);
    channel->setPaused(false);
    for (int i = 0; i < kSteps; ++i) // one round, clockwise
    {
        const float angle = 2 * float(M_PI) * i / kSteps;
        moveSound(std::sin(angle), std::cos(angle));
        renderBlocks(1);
    }
    const Signal output = releaseAndReadOutput();
    // Returns the level of the left (`side` 0) or right speaker (1) while the sound is in front of the listener
    // (`direction` 0), on the right (1) or on the left (3).
    const auto level = [&](int direction, int side)
    {
        const int firstFrame = (direction * kSteps / 4 + 3) * kBlockFrames;
        return rms(output.channel(side, firstFrame, firstFrame + 4 * kBlockFrames));
    };
    const float fullLevel = 0.5f * std::sqrt(0.5f);               // RMS level of the sine if only one speaker plays it
    EXPECT_NEAR(level(0, 0), fullLevel * std::sqrt(0.5f), 0.02f); // in front: both speakers have the same level
    EXPECT_NEAR(level(0, 1), fullLevel * std::sqrt(0.5f), 0.02f);
    EXPECT_NEAR(level(1, 1), fullLevel, 0.02f);
    EXPECT_LT(level(1, 0), 0.05f);
    EXPECT_NEAR(level(3, 0), fullLevel, 0.02f);
    EXPECT_LT(level(3, 1), 0.05f);

    // There is no click between two blocks: at this volume, a sine of 500 Hz changes by at most 0.033 from one sample
    // to the next.
    for (int side : {0, 1})
        EXPECT_LT(largestStep(output.channel(side, kBlockFrames, kSteps * kBlockFrames)), 0.036f);
}

TEST_F(Scene, AWallMakesASoundQuieterAndAReverbZoneAddsATail)
{
    ZIRK::Geometry *wall = nullptr;
    const ZIRK_VECTOR corners[] = {{-2, -2, 0.5f}, {2, -2, 0.5f}, {2, 2, 0.5f}, {-2, 2, 0.5f}};
    ASSERT_EQ(system->createGeometry(1, 4, &wall), ZIRK_OK);
    ASSERT_EQ(wall->addPolygon(0.8f, 0, true, 4, corners, nullptr), ZIRK_OK);
    ASSERT_EQ(wall->setActive(false), ZIRK_OK);
    moveSound(0, 1);
    channel->setPaused(false);
    renderBlocks(20);
    const int blockWithoutWall = renderedBlocks;
    ASSERT_EQ(wall->setActive(true), ZIRK_OK);
    renderBlocks(54); // the occlusion fades in during half a second of output
    const int blockWithWall = renderedBlocks;

    ZIRK::Reverb3D *hall = nullptr;
    const ZIRK_VECTOR centre = {0, 0, 0};
    const ZIRK_REVERB_PROPERTIES hallProperties = {4000, 7, 11, 5000, 80, 100, 100, 250, 0, 12000, 90, -3};
    ASSERT_EQ(system->createReverb3D(&hall), ZIRK_OK);
    ASSERT_EQ(hall->set3DAttributes(&centre, 10, 20), ZIRK_OK);
    ASSERT_EQ(hall->setProperties(&hallProperties), ZIRK_OK);
    renderBlocks(100);
    ASSERT_EQ(channel->stop(), ZIRK_OK);
    renderBlocks(5);
    const int blockAfterStop = renderedBlocks;
    renderBlocks(40);
    EXPECT_EQ(hall->release(), ZIRK_OK);
    EXPECT_EQ(wall->release(), ZIRK_OK);

    const Signal output = releaseAndReadOutput();
    // Returns the level of the four blocks before `block`.
    const auto level = [&](int block) { return rms(output.left((block - 4) * kBlockFrames, block * kBlockFrames)); };
    EXPECT_NEAR(level(blockWithWall) / level(blockWithoutWall), 0.2f, 0.01f); // the wall absorbs 80 %
    EXPECT_GT(level(blockAfterStop + 10), 1e-3f);                             // the reverb continues after the sound
    EXPECT_LT(level(blockAfterStop + 40), level(blockAfterStop + 5));
}
