// MPEG audio against libmpg123, as the reference decoder. The files come from the encoders LAME and TwoLAME.
#include "codec/codec_mpeg.h"
#include "codec/codec_test_support.h"
#include "codec/mpeg_files.h"
#include "codec/mpeg_random_frames.h"
#include "support/log_capture.h"

#include <algorithm>
#include <cstring>

namespace
{
using Samples = std::vector<int16_t>;

Samples decode(OpenCodec &codec, uint32_t frameCount = UINT32_MAX)
{
    const std::string bytes = codec.read(1500, frameCount);
    Samples samples(bytes.size() / sizeof(int16_t));
    std::memcpy(samples.data(), bytes.data(), bytes.size());
    return samples;
}
Samples decode(const std::string &file, ZIRK_MODE mode = 0)
{
    OpenCodec codec(file, CodecMPEG::getDescription(), mode);
    EXPECT_EQ(codec.result, ZIRK_OK);
    return decode(codec);
}
ZIRK_RESULT open(const std::string &file, ZIRK_MODE mode = 0)
{
    LogCapture quiet;
    return OpenCodec(file, CodecMPEG::getDescription(), mode).result;
}

// Returns the largest difference between two signals, in steps of a 16-bit sample.
int largestDifference(const Samples &samples, const std::vector<float> &expected)
{
    int largest = 0;
    for (size_t i = 0; i < samples.size(); ++i)
        largest = std::max(largest, std::abs(samples[i] - int(std::clamp(expected[i] * 32767, -32768.0f, 32767.0f))));
    return largest;
}
} // namespace

TEST(CodecMPEG, AgreesWithAnIndependentDecoder)
{
    std::vector<std::string> files;
    for (const char *rate : {"44.1", "48", "32", "22.05", "24", "16", "11.025", "12", "8"})
        for (const char *options :
             {"-m j --cbr -b 32 -t", "-m j --cbr -b 64 -t", "-m s -p --cbr -b 128 -t", "-m d --cbr -b 96 -t"})
            files.push_back(lame(std::string(options) + " --resample " + rate));
    files.push_back(lame("--cbr -b 320 -t"));
    files.push_back(lame("--cbr -b 48 -t --resample 24", 1));
    for (const char *rate : {"44100", "48000", "32000", "22050", "24000", "16000"})
        for (const char *options : {"-m j -b 64", "-m j -b 128 -p", "-m s -b 160", "-m d -b 96"})
            files.push_back(twolame(std::string(options) + " -s " + rate));
    for (const char *options : {"-b 384", "-b 48 -s 24000", "-b 48 -s 32000", "-b 192"})
        files.push_back(twolame(options, std::strstr(options, "384") ? 2 : 1));

    for (size_t i = 0; i < files.size(); ++i)
    {
        SCOPED_TRACE(testing::Message() << "file " << i);
        const std::vector<float> expected = decodeIndependently(files[i]);
        const Samples samples = decode(files[i]);
        ASSERT_EQ(samples.size(), expected.size());
        ASSERT_GT(samples.size(), 5000u);
        EXPECT_LE(largestDifference(samples, expected), 1);
    }
}

TEST(CodecMPEG, AgreesWithAnIndependentDecoderOnRareFeatures)
{
    // The numbers are those of the frame header: see RandomFrames::Kind. Block type 4 stands for mixed blocks here.
    for (const int version : {3, 2, 0})
        for (int rate = 0; rate < 3; ++rate)
            for (const int modeExtension : {-1, 0, 1, 2, 3})
                for (int blockType = 0; blockType < 5; ++blockType)
                {
                    const bool hasMixedBlocks = blockType == 4;
                    if (hasMixedBlocks && version == 0 && rate == 2)
                        continue; // no standard defines the frequency bands of mixed blocks at this rate
                    if (hasMixedBlocks && version != 3 && modeExtension > 0 && modeExtension & 1)
                        // Libmpg123 is no reference here: it takes the intensity positions of the wrong bands, as if
                        // the block had eight long bands, not six.
                        continue;
                    SCOPED_TRACE(testing::Message() << "version " << version << " rate " << rate << " mode extension "
                                                    << modeExtension << " block type " << blockType);
                    const std::string file = RandomFrames::make(
                        {version, rate, modeExtension, hasMixedBlocks ? 2 : blockType, hasMixedBlocks}, 12, 5);
                    const std::vector<float> expected = decodeIndependently(file);
                    const Samples samples = decode(file);
                    ASSERT_EQ(samples.size(), expected.size());
                    EXPECT_LE(largestDifference(samples, expected), 1);
                    EXPECT_GT(*std::max_element(samples.begin(), samples.end()), 1000);
                }
}

TEST(CodecMPEG, SeeksToTheExactSample)
{
    const struct
    {
        const char *name;
        std::string file;
        bool isOnDisk;
        ZIRK_MODE mode;
    } cases[] = {
        {"variable bit rate, in memory", lame("-V 4", 2, 150000), false, 0},
        {"variable bit rate, streamed", lame("-V 4", 2, 150000), true, ZIRK_CREATESTREAM},
        {"variable bit rate, streamed, without an index", lame("-V 4 -t", 2, 150000), true, ZIRK_CREATESTREAM},
        {"variable bit rate, exact length", lame("-V 4 --resample 24", 1, 150000), true, ZIRK_ACCURATE_LENGTH},
        {"small frames", lame("-V 9 --resample 24 --scale 0.003", 1, 300000), true, ZIRK_ACCURATE_LENGTH},
        {"constant bit rate", lame("--cbr -b 128 -t", 2, 150000), true, ZIRK_CREATESTREAM},
        {"constant bit rate, low sample rate", lame("--cbr -b 64 -t --resample 22.05", 2, 300000), true,
         ZIRK_CREATESTREAM},
        {"layer II", twolame("-s 44100 -b 192 -d", 2, 150000), true, ZIRK_CREATESTREAM},
    };
    for (const auto &c : cases)
    {
        SCOPED_TRACE(c.name);
        const std::string path = testing::TempDir() + "seek.mp3";
        std::ofstream(path, std::ios::binary) << c.file;
        const Samples wholeSound = decode(c.file, c.mode);
        const auto expectExactSeeks = [&](OpenCodec codec)
        {
            const uint32_t channels = uint32_t(codec.format.channels);
            const uint32_t length = uint32_t(wholeSound.size()) / channels;
            // Without an index, the codec must first read some frames to notice that their sizes differ.
            decode(codec, 20000);
            std::vector<uint32_t> positions = {length / 2, 1, 1152, 0, 5000, length / 3 + 7, length - 3000, 20000};
            for (uint32_t i = 1; i < 50; ++i)
                positions.push_back(i * (length - 2000) / 50);
            for (const uint32_t position : positions)
            {
                ASSERT_EQ(codec->reset(), ZIRK_OK);
                ASSERT_EQ(codec->setPosition(0, position, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
                const Samples part = decode(codec, 2000);
                const size_t start = size_t(position) * channels;
                EXPECT_EQ(part, Samples(wholeSound.begin() + start, wholeSound.begin() + start + 2000 * channels))
                    << position;
            }
        };
        if (c.isOnDisk)
            expectExactSeeks(OpenCodec(path.c_str(), CodecMPEG::getDescription(), c.mode));
        else
            expectExactSeeks(OpenCodec(c.file, CodecMPEG::getDescription(), c.mode));
    }
}

TEST(CodecMPEG, ReportsTheLengthOfTheFile)
{
    const std::string constantRateFile = lame("--cbr -b 128 -t", 2, 150000), variableRateFile = lame("-V 4");
    // An MPEG frame has 1152 samples for each channel.
    const uint32_t frameCount = uint32_t(decodeIndependently(constantRateFile).size()) / 2 / 1152;
    const auto reportedLength = [](const std::string &file, ZIRK_MODE mode)
    {
        const std::string path = testing::TempDir() + "length.mp3";
        std::ofstream(path, std::ios::binary) << file;
        OpenCodec codec(path.c_str(), CodecMPEG::getDescription(), mode);
        EXPECT_EQ(codec->has(Codec::LENGTH_EXACT), mode != ZIRK_CREATESTREAM || file.find("Xing") != std::string::npos);
        return codec.format.lengthpcm;
    };
    EXPECT_EQ(reportedLength(constantRateFile, ZIRK_ACCURATE_LENGTH), frameCount * 1152);
    EXPECT_EQ(reportedLength(constantRateFile, 0), frameCount * 1152) << "a sample is decoded to its end";
    EXPECT_EQ(reportedLength(constantRateFile, ZIRK_CREATESTREAM | ZIRK_LOOP_NORMAL), frameCount * 1152)
        << "a loop needs the exact length";
    EXPECT_NEAR(reportedLength(constantRateFile, ZIRK_CREATESTREAM) / 1152.0, frameCount, 2);
    // The first frame of a file with a variable bit rate contains an index instead of sound, so it doesn't count for
    // the length.
    EXPECT_EQ(reportedLength(variableRateFile, 0), decode(variableRateFile).size() / 2);
    EXPECT_EQ(reportedLength(variableRateFile, ZIRK_ACCURATE_LENGTH), decode(variableRateFile).size() / 2);
    EXPECT_EQ(decode(variableRateFile).size(), decodeIndependently(variableRateFile).size() - 2 * 1152);
}

TEST(CodecMPEG, FindsTheMPEGFramesAmongOtherBytes)
{
    const std::string file = lame("--cbr -b 128 -t");
    const Samples samples = decode(file);
    const std::string id3v1Tag = "TAG" + std::string(125, '\xFF'), junk(5000, '\x55');
    EXPECT_EQ(decode(junk.substr(0, 4000) + file), samples);
    EXPECT_EQ(open(junk + file), ZIRK_ERR_FORMAT);
    EXPECT_EQ(decode(junk + file, ZIRK_MPEG_SEARCH), samples);
    EXPECT_EQ(decode(file + id3v1Tag), samples);
    EXPECT_EQ(decode(file + id3v1Tag + file).size(), 2 * samples.size());
    EXPECT_EQ(decode(file.substr(0, 417)).size(), 2 * 1152u) << "one frame is enough";
    // There can also be a tag between two frames, as in the recording of a radio station.
    const std::string id3v2Tag = std::string("ID3\x03\0\0\0\0\0\x19TIT2\0\0\0\x0F\0\0\0", 21) + "A station says";
    const size_t frameOffset = file.find("\xFF\xFB", 8000);
    EXPECT_EQ(decode(file.substr(0, frameOffset) + id3v2Tag + file.substr(frameOffset)), samples);

    // The codec accepts WAV files whose format tag stands for layer III (0x55) or for layers I and II (0x50), but not
    // for PCM samples (1).
    EXPECT_EQ(decode(wrapInWav(0x55, file, '\xFF')), samples);
    EXPECT_EQ(decode(wrapInWav(0x50, file, '\xFF')), samples);
    EXPECT_EQ(open(wrapInWav(1, file, '\xFF')), ZIRK_ERR_FORMAT);

    std::string layerOneFile = file;
    for (size_t i = 0; i + 1 < layerOneFile.size(); ++i)
        if (layerOneFile[i] == '\xFF' && layerOneFile[i + 1] == '\xFB')
            layerOneFile[i + 1] = '\xFF'; // now the frame headers claim to be layer I
    EXPECT_EQ(open(layerOneFile), ZIRK_ERR_FORMAT);
}

// To open a file, the engine tries one codec after another. So this codec must not search a whole file of another
// format.
TEST(CodecMPEG, SearchesForTheFirstFrameOnlyNearTheStart)
{
    LogCapture quiet;
    OpenCodec codec(std::string(1 << 20, 'a'), CodecMPEG::getDescription());
    EXPECT_EQ(codec.result, ZIRK_ERR_FORMAT);
    uint32_t position = 0;
    EXPECT_EQ(codec->mFile->tell(&position), ZIRK_OK);
    EXPECT_LT(position, 8192u);
}

// Pooled decoders run in the mixer thread, which has no time to search through megabytes.
TEST(CodecMPEG, APooledDecoderSearchesOnlyBrieflyForTheNextFrame)
{
    const std::string file = lame("--cbr -b 128 -t");
    const size_t sampleCount = decode(file).size();
    for (const bool isPooled : {false, true})
    {
        OpenCodec codec(file + std::string(20000, '\xFF') + file, CodecMPEG::getDescription());
        if (isPooled)
            codec->mFlags |= Codec::POOLED;
        EXPECT_EQ(decode(codec).size(), isPooled ? sampleCount : 2 * sampleCount);
    }
}

TEST(CodecMPEG, FollowsAndReportsAChangeOfTheSampleRate)
{
    const std::string fileAt44100 = lame("--cbr -b 128 -t"), fileAt48000 = lame("--cbr -b 128 -t --resample 48");
    OpenCodec codec(fileAt44100 + fileAt48000, CodecMPEG::getDescription());
    EXPECT_EQ(decode(codec).size(), decode(fileAt44100).size() + decode(fileAt48000).size());
    ZIRK_TAG tag = {};
    ASSERT_TRUE(codec->mTags);
    ASSERT_EQ(codec->mTags->getTag("Sample Rate Change", 0, &tag), ZIRK_OK);
    EXPECT_EQ(tag.type, ZIRK_TAGTYPE_ENGINE);
    EXPECT_EQ(*static_cast<float *>(tag.data), 48000);
}

// The file behaves like a network stream: only the bytes that were read last can be read again.
TEST(CodecMPEG, PlaysFilesThatCannotSeek)
{
    for (const char *options : {"--cbr -b 320 -t", "-V 4"})
    {
        const std::string file = lame(options), path = testing::TempDir() + "stream.mp3";
        std::ofstream(path, std::ios::binary) << std::string(1000, '\x55') << file;
        OpenCodec codec(path.c_str(), CodecMPEG::getDescription(), ZIRK_ACCURATE_LENGTH, false);
        ASSERT_EQ(codec.result, ZIRK_OK);
        EXPECT_EQ(decode(codec), decode(file));
    }
}

TEST(CodecMPEG, DamagedFramesAreSilentAndKeepTheirLength)
{
    const std::string file = lame("--cbr -b 128 -t");
    const Samples wholeSound = decode(file);
    // Returns whether `samples` are right from their index `from` on. They must be equal to the part of the whole sound
    // that begins at the index `offset`.
    const auto isEqualFrom = [&](const Samples &samples, size_t offset, size_t from)
    { return std::equal(samples.begin() + from, samples.end(), wholeSound.begin() + offset + from, wholeSound.end()); };

    // This file lacks the first frames of the original. The next frames need data from the missing ones, so the first
    // four frames are not compared.
    const size_t restOffset = file.find("\xFF\xFB", 4000);
    const Samples samplesOfRest = decode(file.substr(restOffset));
    const size_t missingSamples = wholeSound.size() - samplesOfRest.size();
    EXPECT_EQ(missingSamples % (2 * 1152), 0u);
    EXPECT_TRUE(isEqualFrom(samplesOfRest, missingSamples, 4 * 2 * 1152));

    // Damages one frame. The sound must keep its length, and must be right again after at most four frames.
    std::string damaged = file;
    for (size_t i = restOffset + 36; i < restOffset + 200; ++i)
        damaged[i] = char(i * 77);
    const Samples samples = decode(damaged);
    EXPECT_EQ(samples.size(), wholeSound.size());
    EXPECT_TRUE(isEqualFrom(samples, 0, missingSamples + 4 * 2 * 1152));

    // A gap in the file removes data that the frames after the gap need. If the codec used the data before the gap
    // instead, the result would be loud noise.
    const auto loudest = [](const Samples &samples)
    { return std::abs(*std::ranges::max_element(samples, {}, [](int16_t sample) { return std::abs(sample); })); };
    const std::string song = lame("-V 4 -t");
    for (const size_t gap : {1000, 2000, 3333, 5000})
        EXPECT_LT(loudest(decode(song.substr(0, 6000) + song.substr(6000 + gap))), loudest(decode(song)) + 500) << gap;
}

// A sample bank stores a sound with three channels as two kinds of MPEG frames in turn: a stereo frame for the first
// two channels, and a mono frame for the third one. The size of each frame is a multiple of 16 bytes.
TEST(CodecMPEG, DecodesTheChannelsOfBanksInPairs)
{
    const std::string stereo = twolame("-b 192 -s 48000"), mono = twolame("-b 96 -s 48000", 1);
    const size_t stereoFrameBytes = 576, monoFrameBytes = 288;
    std::string file;
    for (size_t i = 0; (i + 1) * stereoFrameBytes <= stereo.size(); ++i)
        file += stereo.substr(i * stereoFrameBytes, stereoFrameBytes) + mono.substr(i * monoFrameBytes, monoFrameBytes);
    const Samples expected[] = {decode(stereo), decode(mono)};

    MemoryFile memory;
    memory.init(nullptr, 0, 0);
    ASSERT_EQ(memory.open(file.data(), uint32_t(file.size()), 0, nullptr), ZIRK_OK);
    Codec *codec = nullptr, *bankCodec = nullptr;
    ASSERT_EQ(Codec::create(*CodecMPEG::getDescription(), nullptr, &codec), ZIRK_OK);
    ASSERT_EQ(Codec::create(*CodecMPEG::getDescription(), nullptr, &bankCodec), ZIRK_OK);
    bankCodec->mType = codec->mType = ZIRK_SOUND_TYPE_QPK;
    codec->mFlags = Codec::BANK_DATA | Codec::LENGTH_EXACT;
    codec->waveformat = &codec->mWaveFormat;
    codec->mWaveFormat = {.format = ZIRK_SOUND_FORMAT_PCM16,
                          .channels = 3,
                          .frequency = 48000,
                          .lengthbytes = uint32_t(file.size()),
                          .lengthpcm = uint32_t(expected[1].size()),
                          .pcmblocksize = 1152};
    codec->mFile = &memory;
    CodecContextInfo contextInfo;
    ASSERT_EQ(codec->mDescription.getcontextinfo(codec, 3, &contextInfo), ZIRK_OK);
    ASSERT_EQ(codec->allocateContext(contextInfo.size), ZIRK_OK);
    ASSERT_EQ(codec->allocateStaging(contextInfo.blockLength, 3, ZIRK_SOUND_FORMAT_PCM16), ZIRK_OK);
    ASSERT_EQ(codec->bind(bankCodec, 3, 48000, 0), ZIRK_OK);
    for (const uint32_t start : {0u, 12345u})
    {
        ASSERT_EQ(codec->setPosition(0, start, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        int16_t samples[5000][3];
        uint32_t framesRead = 0;
        EXPECT_EQ(codec->read(samples, 5000, &framesRead), ZIRK_OK);
        ASSERT_EQ(framesRead, 5000u);
        for (uint32_t i = 0; i < framesRead; ++i)
        {
            ASSERT_EQ(samples[i][0], expected[0][2 * (start + i)]) << i;
            ASSERT_EQ(samples[i][1], expected[0][2 * (start + i) + 1]) << i;
            ASSERT_EQ(samples[i][2], expected[1][start + i]) << i;
        }
    }
    codec->mFile = nullptr;
    codec->release();
    bankCodec->release();
}
