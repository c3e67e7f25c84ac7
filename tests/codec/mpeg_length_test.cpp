// MPEG files contain no reliable length and no index of their frames. The engine must find both.
#include "bank_writer/sample_bank.h"
#include "codec/codec_qpk5.h"
#include "codec/codec_test_support.h"
#include "codec/mpeg_files.h"
#include "codec/mpeg_frame.h"
#include "support/offline_engine.h"

// The first frames are large and the others are small, so a guess from the first frames gives half of the real length.
TEST(MPEGLength, IsExactWhateverTheFirstFrameSuggests)
{
    const std::string mpeg = lame("-t --cbr -b 320") + lame("-t --cbr -b 64 --resample 44.1", 2, 200'000);
    const std::vector<float> decoded = decodeIndependently(mpeg);
    const std::string path = testing::TempDir() + "length.mp3";
    std::ofstream(path, std::ios::binary) << mpeg;
    // A mixer block has 512 samples for each of the two channels, so 1024 values. The sound must be followed by
    // silence, so the test renders 20 more blocks.
    const int blocks = int(decoded.size() / 1024) + 20;
    Samples expected(decoded.begin(), decoded.end());
    expected.resize(size_t(blocks) * 1024);
    for (const ZIRK_MODE mode : {ZIRK_CREATESTREAM, ZIRK_CREATESAMPLE, ZIRK_CREATECOMPRESSEDSAMPLE})
    {
        OfflineEngine engine({.rate = 44100});
        ZIRK::Sound *sound = nullptr;
        ASSERT_EQ(engine->createSound(path.c_str(), mode, nullptr, &sound), ZIRK_OK);
        engine.play(sound);
        const Samples out = engine.renderBlocks(blocks).samples;
        for (size_t i = 0; i < out.size(); ++i)
            ASSERT_NEAR(out[i], expected[i], 2.0f / 32768) << mode << " at " << i << " of " << decoded.size();
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}

// A stream that doesn't loop only guesses its length from the first frames. Here the guess is half or twice the real
// length. When the host then turns the loop on, the stream must find the exact length.
TEST(MPEGLength, IsExactWhenALoopIsTurnedOnLate)
{
    const std::string largeFrames = lame("-t --cbr -b 320", 2, 90'000),
                      smallFrames = lame("-t --cbr -b 64 --resample 44.1", 2, 90'000);
    for (const std::string &mpeg : {largeFrames + smallFrames, smallFrames + largeFrames})
    {
        const std::vector<float> decoded = decodeIndependently(mpeg);
        const std::string path = testing::TempDir() + "loop.mp3";
        std::ofstream(path, std::ios::binary) << mpeg;
        OfflineEngine engine({.rate = 44100});
        ZIRK::Sound *sound = nullptr;
        ASSERT_EQ(engine->createSound(path.c_str(), ZIRK_CREATESTREAM, nullptr, &sound), ZIRK_OK);
        ASSERT_EQ(sound->setMode(ZIRK_LOOP_NORMAL), ZIRK_OK);
        engine.play(sound);
        const Samples out = engine.renderBlocks(int(decoded.size() / 1024) * 3).samples;
        for (size_t i = 0; i < out.size(); ++i)
            ASSERT_NEAR(out[i], decoded[i % decoded.size()], 2.0f / 32768) << i << " of " << decoded.size();
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}

// Returns the layer III frames of a file as sample banks store them: each frame is padded to a multiple of 4 bytes.
static std::string padFramesForBank(const std::string &mpeg)
{
    std::string data;
    MPEGHeader header;
    for (size_t offset = 0; offset + 4 < mpeg.size(); offset += header.frameBytes())
    {
        EXPECT_TRUE(header.read(reinterpret_cast<const uint8_t *>(&mpeg[offset]), false));
        data += mpeg.substr(offset, header.frameBytes());
        data.resize((data.size() + 3) / 4 * 4);
    }
    return data;
}

// Small frames need data from several frames before them, and frames with a variable bit rate differ in size. Seeks
// must still be exact.
TEST(MPEGSeek, ReachesTheExactSampleInAStreamFromABank)
{
    for (const char *options : {"-t -b 48 --resample 48", "-t -V 5", "-t -V 9 --resample 24", "-t --cbr -b 320"})
    {
        const std::string mpeg = lame(options, 1, 200'000);
        const uint32_t length = uint32_t(decodeIndependently(mpeg).size());
        SampleBank bank{SampleBank::MPEG};
        bank.sounds = {{1, 48000, length, padFramesForBank(mpeg)}};
        const std::string path = testing::TempDir() + "mpeg.bank";
        std::ofstream(path, std::ios::binary) << bank.bytes();
        OpenCodec codec(path.c_str(), CodecQPK5::getDescription());
        ASSERT_EQ(codec.result, ZIRK_OK);
        const auto readFrom = [&](uint32_t position, uint32_t count)
        {
            EXPECT_EQ(codec->reset(), ZIRK_OK);
            EXPECT_EQ(codec->setPosition(0, position, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            return codec.read(1000, count);
        };
        const std::string wholeSound = readFrom(0, UINT32_MAX);
        ASSERT_EQ(wholeSound.size(), 2 * length);
        for (uint32_t i = 1; i < 60; ++i)
        {
            // The order of the positions is mixed, so that the codec must also seek backwards.
            const uint32_t position = i * 7 % 60 * (length / 60) + i;
            EXPECT_TRUE(readFrom(position, 1500) == wholeSound.substr(2 * position, 3000))
                << options << ": " << position;
        }
    }
}
