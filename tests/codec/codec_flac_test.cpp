// FLAC is lossless, so the expected samples are those that were passed to libFLAC's encoder.
#include "codec/codec_flac.h"
#include "codec/codec_test_support.h"
#include "support/flac_file.h"
#include "support/log_capture.h"

#include <fstream>
#include <gtest/gtest.h>
#include <random>

namespace
{
// A tone at nearly full level, with some noise in the lowest bits.
std::vector<int32_t> someSamples(int channels, int bits, int frames)
{
    std::mt19937 random(7);
    std::vector<int32_t> samples;
    const double full = std::ldexp(1, bits - 1);
    for (int i = 0; i < frames; ++i)
        for (int channel = 0; channel < channels; ++channel)
            samples.push_back(int32_t(full * 0.98 * std::sin(i * 0.01 * (channel + 1))) ^ int32_t(random() % 4));
    return samples;
}
// The samples in the engine's format: the low bytes of each one.
std::string packed(const std::vector<int32_t> &samples, int bits)
{
    std::string bytes;
    for (const int32_t sample : samples)
        bytes.append(reinterpret_cast<const char *>(&sample), size_t(bits / 8));
    return bytes;
}
ZIRK_RESULT open(const std::string &file, ZIRK_MODE mode = 0)
{
    LogCapture quiet;
    return OpenCodec(file, CodecFLAC::getDescription(), mode).result;
}
} // namespace

TEST(CodecFLAC, ReturnsTheEncodedSamplesBitForBit)
{
    for (const FlacOptions &c :
         {FlacOptions{.channels = 1, .bits = 8, .rate = 8000}, FlacOptions{.channels = 2, .bits = 16},
          FlacOptions{.channels = 6, .bits = 24, .rate = 96000, .blockSize = 1152},
          FlacOptions{.channels = 8, .bits = 16, .blockSize = 16384}, FlacOptions{.channels = 1, .blockSize = 65535},
          FlacOptions{.channels = 2, .bits = 32, .rate = 192000}})
    {
        SCOPED_TRACE(testing::Message() << c.channels << " channels, " << c.bits << " bits, blocks " << c.blockSize);
        constexpr int kFrames = 100001;
        const std::string expected = packed(someSamples(c.channels, c.bits, kFrames), c.bits);
        OpenCodec codec(makeFlac(someSamples(c.channels, c.bits, kFrames), c), CodecFLAC::getDescription());
        ASSERT_EQ(codec.result, ZIRK_OK);
        EXPECT_EQ(codec.format.format, c.bits / 8);
        EXPECT_EQ(codec.format.channels, c.channels);
        EXPECT_EQ(codec.format.frequency, c.rate);
        EXPECT_EQ(codec.format.lengthpcm, uint32_t(kFrames));
        EXPECT_TRUE(codec.read(999) == expected);
        EXPECT_EQ(codec.readResult, ZIRK_ERR_FILE_EOF);
        const size_t frame = size_t(c.channels * c.bits / 8);
        for (const uint32_t target : {50000u, 0u, 65535u, 4095u, 100000u, 1u})
        {
            ASSERT_EQ(codec->setPosition(0, target, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            EXPECT_TRUE(codec.read(700, 9000) == expected.substr(target * frame, 9000 * frame)) << target;
        }
        EXPECT_EQ(codec->setPosition(0, kFrames + 10, ZIRK_TIMEUNIT_PCM), ZIRK_ERR_SEEK_FAILED);
        ASSERT_EQ(codec->setPosition(0, 3, ZIRK_TIMEUNIT_PCM), ZIRK_OK) << "after a seek that failed";
        EXPECT_EQ(codec.read(10, 10), expected.substr(3 * frame, 10 * frame));
    }
}

TEST(CodecFLAC, TurnsCommentsIntoTags)
{
    const std::string longName = "LYRICS=" + std::string(5000, 'x');
    OpenCodec codec(
        makeFlac(someSamples(1, 16, 100),
                 {.channels = 1, .comments = {"ARTIST=One", "ARTIST=Two", longName, "FORMULA=a=b", "EMPTY="}}),
        CodecFLAC::getDescription());
    ASSERT_EQ(codec.result, ZIRK_OK);
    ASSERT_TRUE(codec->mTags);
    int count = 0;
    codec->mTags->getNumTags(&count, nullptr);
    EXPECT_EQ(count, 4) << "the long comment is left out";
    const struct
    {
        const char *name;
        int index;
        const char *value;
    } expected[] = {{"ARTIST", 0, "One"}, {"ARTIST", 1, "Two"}, {"FORMULA", 0, "a=b"}, {"EMPTY", 0, ""}};
    for (const auto &e : expected)
    {
        ZIRK_TAG tag = {};
        ASSERT_EQ(codec->mTags->getTag(e.name, e.index, &tag), ZIRK_OK) << e.name;
        EXPECT_EQ(tag.type, ZIRK_TAGTYPE_VORBISCOMMENT);
        EXPECT_EQ(tag.datatype, ZIRK_TAGDATATYPE_UTF8);
        EXPECT_STREQ(static_cast<const char *>(tag.data), e.value);
    }
}

TEST(CodecFLAC, StreamsFilesOfUnknownLengthAndWithoutSeeks)
{
    const std::vector<int32_t> samples = someSamples(2, 16, 30000);
    const std::string piped = makeFlac(samples, {.knowsLength = false});
    LogCapture log;
    EXPECT_EQ(open(piped), ZIRK_ERR_FILE_LOAD);
    OpenCodec codec(piped, CodecFLAC::getDescription(), ZIRK_CREATESTREAM);
    ASSERT_EQ(codec.result, ZIRK_OK);
    EXPECT_EQ(codec.format.lengthpcm, kUnknownLength);
    EXPECT_TRUE(codec.read(1000) == packed(samples, 16)) << "with the last samples too";
    EXPECT_EQ(codec.readResult, ZIRK_ERR_FILE_EOF);

    const std::string path = testing::TempDir() + "stream.flac";
    std::ofstream(path, std::ios::binary) << makeFlac(samples);
    OpenCodec stream(path.c_str(), CodecFLAC::getDescription(), ZIRK_CREATESTREAM, false);
    ASSERT_EQ(stream.result, ZIRK_OK);
    EXPECT_EQ(stream->setPosition(0, 0, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_TRUE(stream.read(1000) == packed(samples, 16));
}

TEST(CodecFLAC, PlaysTheIntactPartsOfDamagedFiles)
{
    const std::vector<int32_t> samples = someSamples(2, 16, 40960);
    const std::string file = makeFlac(samples), expected = packed(samples, 16);
    EXPECT_EQ(open(""), ZIRK_ERR_FILE_EOF);
    EXPECT_EQ(open("fLaX" + file), ZIRK_ERR_FORMAT);
    // The engine has no format for samples of 12 bits. The codec reports no format, and the engine refuses the sound.
    OpenCodec unsupported(makeFlac(someSamples(1, 12, 100), {.channels = 1, .bits = 12}), CodecFLAC::getDescription());
    EXPECT_EQ(unsupported.format.format, ZIRK_SOUND_FORMAT_NONE);

    // Half of the file gives half of the sound.
    OpenCodec cut(file.substr(0, file.size() / 2), CodecFLAC::getDescription());
    ASSERT_EQ(cut.result, ZIRK_OK);
    const std::string half = cut.read(1000);
    EXPECT_GT(half.size(), expected.size() / 3);
    EXPECT_TRUE(half == expected.substr(0, half.size()));
    EXPECT_EQ(cut->setPosition(0, 40000, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(cut.read(10, 10), "") << "the file ends before this position";

    // If a block in the middle is damaged, at most this block and the one next to it may be lost.
    std::string damaged = file;
    for (size_t i = file.size() / 2; i < file.size() / 2 + 50; ++i)
        damaged[i] = char(damaged[i] ^ 0x5A);
    OpenCodec codec(damaged, CodecFLAC::getDescription());
    ASSERT_EQ(codec.result, ZIRK_OK);
    const std::string all = codec.read(1000);
    ASSERT_GE(all.size(), expected.size() - 2 * 4096 * 4);
    EXPECT_TRUE(all.substr(all.size() - 40000) == expected.substr(expected.size() - 40000));
    for (uint32_t target = 16000; target < 28000; target += 500) // a seek into the damaged block continues after it
    {
        ASSERT_EQ(codec->setPosition(0, target, ZIRK_TIMEUNIT_PCM), ZIRK_OK) << target;
        EXPECT_NE(expected.find(codec.read(100, 100), target * 4), std::string::npos) << target;
    }

    // A file that claims 2^36 - 1 samples must not make the codec allocate memory for them. The length is in bits 108
    // to 143 of the header.
    std::string tooLong = makeFlac(someSamples(1, 16, 100), {.channels = 1});
    tooLong[21] = char(tooLong[21] | 0x0F);
    for (int i = 22; i < 26; ++i)
        tooLong[i] = '\xFF';
    OpenCodec codecOfTooLong(tooLong, CodecFLAC::getDescription());
    ASSERT_EQ(codecOfTooLong.result, ZIRK_OK);
    EXPECT_LT(codecOfTooLong.format.lengthpcm, 100000000u);
    EXPECT_EQ(codecOfTooLong.read(64).size(), 200u);
}
