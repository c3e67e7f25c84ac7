// Plays a sound in the way a host does: loads a WAV file, plays it on a channel, and writes the mix to another WAV
// file.
#include "support/wav_file.h"
#include "zirk.hpp"

#include <gtest/gtest.h>

#include <filesystem>
#include <unistd.h>

namespace
{
// Sends sounds through the engine from file to file and compares the result with the input. SetUp
// creates a system that writes its mix to a WAV file, and that mixes when the test calls
// mixBlocks. A test must end its output with finishAndReadOutput before it looks at samples,
// because the file is complete only after the release. TearDown then removes the folder with all
// files.
constexpr int kBlockFrames = 512;

class FirstSound : public testing::Test
{
protected:
    void SetUp() override
    {
        // The process id keeps test programs that run at the same time out of each other's
        // folders.
        mFolder = std::filesystem::temp_directory_path() / ("zirk_first_sound_" + std::to_string(getpid()));
        std::filesystem::create_directory(mFolder);
        mOutputPath = mFolder / "out.wav";
        ASSERT_EQ(ZIRK_System_Create(&mSystem, ZIRK_VERSION), ZIRK_OK);
        ASSERT_EQ(mSystem->setOutput(ZIRK_OUTPUTTYPE_WAVWRITER_NRT), ZIRK_OK);
        ASSERT_EQ(mSystem->setSoftwareFormat(48000, ZIRK_SPEAKERMODE_STEREO, 0), ZIRK_OK);
        ASSERT_EQ(mSystem->setDSPBufferSize(kBlockFrames, 4), ZIRK_OK);
        std::string output = mOutputPath;
        ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, output.data()), ZIRK_OK);
    }
    void TearDown() override
    {
        // finishAndReadOutput has already released the system and set the pointer to null. A
        // release through a null pointer must report a bad handle.
        EXPECT_EQ(mSystem->release(), mSystem ? ZIRK_OK : ZIRK_ERR_BAD_HANDLE);
        std::filesystem::remove_all(mFolder);
    }

    void mixBlocks(int blocks)
    {
        for (int i = 0; i < blocks; ++i)
            ASSERT_EQ(mSystem->update(), ZIRK_OK);
    }
    // Releases the system, which completes the output file, and reads that file.
    WavFile finishAndReadOutput()
    {
        EXPECT_EQ(mSystem->release(), ZIRK_OK);
        mSystem = nullptr;
        return readWav(mOutputPath);
    }

    std::filesystem::path mFolder;
    std::filesystem::path mOutputPath;
    ZIRK::System *mSystem = nullptr;
};

TEST_F(FirstSound, WritesSilenceWithTheRightLengthAndHeader)
{
    mixBlocks(10);
    const WavFile wav = finishAndReadOutput();
    EXPECT_TRUE(wav.complete);
    EXPECT_EQ(wav.format, 1);
    EXPECT_EQ(wav.bits, 16);
    EXPECT_EQ(wav.rate, 48000);
    EXPECT_EQ(wav.signal.channels, 2);
    EXPECT_GE(wav.signal.frames(), 10 * kBlockFrames); // closing mixes a few more blocks
    EXPECT_EQ(wav.signal.frames() % kBlockFrames, 0);
    EXPECT_EQ(peak(wav.signal.samples), 0.0f);
}

TEST_F(FirstSound, PlaysAWavFileFromDiskSampleForSample)
{
    // The output file must contain the same 16-bit values as the input file.
    Samples left, right;
    for (int i = 0; i < 3000; ++i)
    {
        // Multiples of 1/32768 are exact in a float and in 16 bits, so the test can compare for
        // equality. Left and right differ, which would reveal swapped channels.
        left.push_back(float((i * 37) % 20000 - 10000) / 32768.0f);
        right.push_back(float((i * 101) % 30000 - 15000) / 32768.0f);
    }
    const std::string inputPath = mFolder / "in.wav";
    const std::string bytes = makeWav(stereo(left, right), 48000);
    // The temporary stream closes the file at the end of this statement, so the file is complete
    // when the engine opens it.
    std::ofstream(inputPath, std::ios::binary).write(bytes.data(), bytes.size());

    ZIRK::Sound *sound = nullptr;
    ZIRK::Channel *channel = nullptr;
    ASSERT_EQ(mSystem->createSound(inputPath.c_str(), ZIRK_DEFAULT, nullptr, &sound), ZIRK_OK);
    ASSERT_EQ(mSystem->playSound(sound, nullptr, false, &channel), ZIRK_OK);
    bool playing = false;
    EXPECT_EQ(channel->isPlaying(&playing), ZIRK_OK);
    EXPECT_TRUE(playing);
    // Ten blocks are 5120 frames, more than the 3000 of the sound, so the channel ends and its
    // handle becomes invalid.
    mixBlocks(10);
    EXPECT_EQ(channel->isPlaying(&playing), ZIRK_ERR_BAD_HANDLE);
    EXPECT_FALSE(playing);
    EXPECT_EQ(sound->release(), ZIRK_OK);

    const WavFile wav = finishAndReadOutput();
    ASSERT_GE(wav.signal.frames(), 3000);
    EXPECT_EQ(wav.signal.left(0, 3000), left);
    EXPECT_EQ(wav.signal.right(0, 3000), right);
    EXPECT_EQ(peak(wav.signal.left(3000)), 0.0f);
}
} // namespace

// The engine writes a file many times faster than real time. The stream must still deliver all its frames in time.
TEST_F(FirstSound, AStreamHasNoGapsWhenAFileIsWritten)
{
    Samples samples;
    for (int i = 0; i < 48000 * 8; ++i)
        samples.push_back(float((i * 37) % 20000 - 10000) / 32768.0f);
    const std::filesystem::path inputPath = mFolder / "long.wav";
    std::ofstream(inputPath, std::ios::binary) << makeWav(stereo(samples, samples), 48000);
    ZIRK::Sound *sound = nullptr;
    ASSERT_EQ(mSystem->createStream(inputPath.c_str(), ZIRK_DEFAULT, nullptr, &sound), ZIRK_OK);
    ZIRK::Channel *channel = nullptr;
    ASSERT_EQ(mSystem->playSound(sound, nullptr, false, &channel), ZIRK_OK);
    int mixedBlocks = 0;
    // The limit ends the loop if the stream never stops.
    for (bool playing = true; playing && mixedBlocks < 2000; ++mixedBlocks)
    {
        mixBlocks(1);
        // The result is not checked, because the handle is invalid once the stream has ended;
        // `playing` is false then.
        channel->isPlaying(&playing);
    }
    sound->release();
    // 384000 frames in blocks of 512 are 750 blocks. Gaps would make the stream last longer.
    EXPECT_NEAR(mixedBlocks, 48000 * 8 / kBlockFrames, 5);
    EXPECT_EQ(difference(finishAndReadOutput().signal.left(0, 48000 * 8), samples), 0.0f);
}
