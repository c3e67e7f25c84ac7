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
// Returns a tone for each channel, at nearly full level and with some noise in the lowest two bits.
std::vector<int32_t> someSamples(int channels, int bits, int frames)
{
    std::mt19937 random(7);
    std::vector<int32_t> samples;
    const double fullScale = std::ldexp(1, bits - 1);
    for (int i = 0; i < frames; ++i)
        for (int channel = 0; channel < channels; ++channel)
            samples.push_back(int32_t(fullScale * 0.98 * std::sin(i * 0.01 * (channel + 1))) ^ int32_t(random() % 4));
    return samples;
}
// Returns the samples as the engine stores them: little-endian, with bits / 8 bytes for each sample.
std::string toBytes(const std::vector<int32_t> &samples, int bits)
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
    for (const FlacOptions &options :
         {FlacOptions{.channels = 1, .bits = 8, .rate = 8000}, FlacOptions{.channels = 2, .bits = 16},
          FlacOptions{.channels = 6, .bits = 24, .rate = 96000, .blockSize = 1152},
          FlacOptions{.channels = 8, .bits = 16, .blockSize = 16384}, FlacOptions{.channels = 1, .blockSize = 65535},
          FlacOptions{.channels = 2, .bits = 32, .rate = 192000}})
    {
        SCOPED_TRACE(testing::Message() << options.channels << " channels, " << options.bits << " bits, blocks "
                                        << options.blockSize);
        constexpr int kFrames = 100001;
        const std::string expected = toBytes(someSamples(options.channels, options.bits, kFrames), options.bits);
        OpenCodec codec(makeFlac(someSamples(options.channels, options.bits, kFrames), options),
                        CodecFLAC::getDescription());
        ASSERT_EQ(codec.result, ZIRK_OK);
        EXPECT_EQ(codec.format.format, options.bits / 8);
        EXPECT_EQ(codec.format.channels, options.channels);
        EXPECT_EQ(codec.format.frequency, options.rate);
        EXPECT_EQ(codec.format.lengthpcm, uint32_t(kFrames));
        EXPECT_TRUE(codec.read(999) == expected);
        EXPECT_EQ(codec.readResult, ZIRK_ERR_FILE_EOF);
        const size_t frameBytes = size_t(options.channels * options.bits / 8);
        for (const uint32_t position : {50000u, 0u, 65535u, 4095u, 100000u, 1u})
        {
            ASSERT_EQ(codec->setPosition(0, position, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            EXPECT_TRUE(codec.read(700, 9000) == expected.substr(position * frameBytes, 9000 * frameBytes)) << position;
        }
        EXPECT_EQ(codec->setPosition(0, kFrames + 10, ZIRK_TIMEUNIT_PCM), ZIRK_ERR_SEEK_FAILED);
        ASSERT_EQ(codec->setPosition(0, 3, ZIRK_TIMEUNIT_PCM), ZIRK_OK) << "after a seek that failed";
        EXPECT_EQ(codec.read(10, 10), expected.substr(3 * frameBytes, 10 * frameBytes));
    }
}

TEST(CodecFLAC, TurnsCommentsIntoTags)
{
    const std::string longComment = "LYRICS=" + std::string(5000, 'x');
    OpenCodec codec(
        makeFlac(someSamples(1, 16, 100),
                 {.channels = 1, .comments = {"ARTIST=One", "ARTIST=Two", longComment, "FORMULA=a=b", "EMPTY="}}),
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

TEST(CodecFLAC, StreamsFilesOfUnknownLengthAndFilesThatCannotSeek)
{
    const std::vector<int32_t> samples = someSamples(2, 16, 30000);
    const std::string fileOfUnknownLength = makeFlac(samples, {.knowsLength = false});
    LogCapture log;
    EXPECT_EQ(open(fileOfUnknownLength), ZIRK_ERR_FILE_LOAD);
    OpenCodec codec(fileOfUnknownLength, CodecFLAC::getDescription(), ZIRK_CREATESTREAM);
    ASSERT_EQ(codec.result, ZIRK_OK);
    EXPECT_EQ(codec.format.lengthpcm, kUnknownLength);
    EXPECT_TRUE(codec.read(1000) == toBytes(samples, 16)) << "with the last samples too";
    EXPECT_EQ(codec.readResult, ZIRK_ERR_FILE_EOF);

    const std::string path = testing::TempDir() + "stream.flac";
    std::ofstream(path, std::ios::binary) << makeFlac(samples);
    OpenCodec unseekable(path.c_str(), CodecFLAC::getDescription(), ZIRK_CREATESTREAM, false);
    ASSERT_EQ(unseekable.result, ZIRK_OK);
    EXPECT_EQ(unseekable->setPosition(0, 0, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_TRUE(unseekable.read(1000) == toBytes(samples, 16));
}

TEST(CodecFLAC, PlaysTheIntactPartsOfDamagedFiles)
{
    const std::vector<int32_t> samples = someSamples(2, 16, 40960);
    const std::string file = makeFlac(samples), expected = toBytes(samples, 16);
    EXPECT_EQ(open(""), ZIRK_ERR_FILE_EOF);
    EXPECT_EQ(open("fLaX" + file), ZIRK_ERR_FORMAT);
    // The engine has no format for samples of 12 bits. The codec reports no format, and the engine refuses the sound.
    OpenCodec unsupported(makeFlac(someSamples(1, 12, 100), {.channels = 1, .bits = 12}), CodecFLAC::getDescription());
    EXPECT_EQ(unsupported.format.format, ZIRK_SOUND_FORMAT_NONE);

    // Half of the file gives about half of the sound.
    OpenCodec halfFile(file.substr(0, file.size() / 2), CodecFLAC::getDescription());
    ASSERT_EQ(halfFile.result, ZIRK_OK);
    const std::string firstHalf = halfFile.read(1000);
    EXPECT_GT(firstHalf.size(), expected.size() / 3);
    EXPECT_TRUE(firstHalf == expected.substr(0, firstHalf.size()));
    EXPECT_EQ(halfFile->setPosition(0, 40000, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(halfFile.read(10, 10), "") << "the file ends before this position";

    // If a block in the middle is damaged, at most this block and the one next to it may be lost.
    std::string damaged = file;
    for (size_t i = file.size() / 2; i < file.size() / 2 + 50; ++i)
        damaged[i] = char(damaged[i] ^ 0x5A);
    OpenCodec codecOfDamaged(damaged, CodecFLAC::getDescription());
    ASSERT_EQ(codecOfDamaged.result, ZIRK_OK);
    const std::string decoded = codecOfDamaged.read(1000);
    ASSERT_GE(decoded.size(), expected.size() - 2 * 4096 * 4);
    EXPECT_TRUE(decoded.substr(decoded.size() - 40000) == expected.substr(expected.size() - 40000));
    // After a seek into the damaged block, the sound continues after this block.
    for (uint32_t position = 16000; position < 28000; position += 500)
    {
        ASSERT_EQ(codecOfDamaged->setPosition(0, position, ZIRK_TIMEUNIT_PCM), ZIRK_OK) << position;
        EXPECT_NE(expected.find(codecOfDamaged.read(100, 100), position * 4), std::string::npos) << position;
    }

    // A file that claims 2^36 - 1 samples must not make the codec allocate memory for them. The file stores this number
    // in the lowest 4 bits of byte 21 and in the next 4 bytes.
    std::string fileOfTooLongSound = makeFlac(someSamples(1, 16, 100), {.channels = 1});
    fileOfTooLongSound[21] = char(fileOfTooLongSound[21] | 0x0F);
    for (int i = 22; i < 26; ++i)
        fileOfTooLongSound[i] = '\xFF';
    OpenCodec codecOfTooLong(fileOfTooLongSound, CodecFLAC::getDescription());
    ASSERT_EQ(codecOfTooLong.result, ZIRK_OK);
    EXPECT_LT(codecOfTooLong.format.lengthpcm, 100000000u);
    EXPECT_EQ(codecOfTooLong.read(64).size(), 200u);
}
