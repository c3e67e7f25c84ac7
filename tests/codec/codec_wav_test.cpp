// WAV files. The expected samples are those that the test wrote. SoX made the compressed files, and decoded them:
//     sox in.wav -e ima-adpcm ima_mono.wav; sox ima_mono.wav -t raw -e signed -b 16 ima_mono.s16
#include "codec/codec_test_support.h"
#include "codec/codec_wav.h"
#include "codec/syncpoint.h"
#include "support/log_capture.h"

#include <cmath>
#include <fstream>
#include <gtest/gtest.h>
#include <limits>

namespace
{
template <class T> std::string bytesOf(T value)
{
    return std::string(reinterpret_cast<const char *>(&value), sizeof(value));
}
// Returns the bytes of all values, one after the other.
template <class... T> std::string joinBytes(T... values)
{
    return (bytesOf(values) + ...);
}
// Returns a chunk, which consists of its identifier, its size and its body.
std::string chunk(const char *id, const std::string &body)
{
    return id + joinBytes(uint32_t(body.size())) + body + (body.size() % 2 ? std::string(1, '\0') : std::string());
}
std::string makeFile(const std::string &chunks)
{
    return "RIFF" + joinBytes(uint32_t(4 + chunks.size())) + "WAVE" + chunks;
}
// Returns a format chunk. `tag`: 1 for integer samples, 3 for floats.
std::string formatChunk(int tag, int channels, int rate, int bits)
{
    const int frameBytes = channels * bits / 8;
    return chunk("fmt ", joinBytes(uint16_t(tag), uint16_t(channels), rate, rate * frameBytes, uint16_t(frameBytes),
                                   uint16_t(bits)));
}
// Returns a format chunk whose tag is in its second part, as `subTag`. If `lastByte` isn't 0x71, the format is unknown.
std::string extensibleFormatChunk(int subTag, int channels, int rate, int bits, uint8_t lastByte = 0x71)
{
    const int frameBytes = channels * bits / 8;
    return chunk("fmt ", joinBytes(uint16_t(0xFFFE), uint16_t(channels), rate, rate * frameBytes, uint16_t(frameBytes),
                                   uint16_t(bits), uint16_t(22), uint16_t(bits), uint32_t(3), uint32_t(subTag),
                                   uint16_t(0), uint16_t(0x10)) +
                             std::string("\x80\0\0\xaa\0\x38\x9b", 7) + char(lastByte));
}
std::string readTestFile(const char *name)
{
    std::ifstream file(std::string(ZIRK_TEST_DATA "/") + name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}
ZIRK_RESULT open(const std::string &bytes, ZIRK_MODE mode = 0)
{
    LogCapture quiet;
    return OpenCodec(bytes, CodecWav::getDescription(), mode).result;
}

// Receives the sync points that a codec adds to a sound, and lists them in `text` as "offset=name".
struct SyncPointRecorder : SyncPointOwner
{
    ZIRK_RESULT addSyncPoint(uint32_t offset, ZIRK_TIMEUNIT, const char *name, ZIRK_SYNCPOINT **, int, bool) override
    {
        text += std::to_string(offset) + (name ? "=" + std::string(name) : "") + " ";
        return ZIRK_OK;
    }
    std::string text;
};
} // namespace

TEST(CodecWav, ReturnsUncompressedSamplesBitForBit)
{
    struct Case
    {
        std::string header; // format chunk
        ZIRK_SOUND_FORMAT format;
        int frameBytes;
    };
    std::string data;
    for (int i = 0; i < 6 * 100; ++i)
        data += bytesOf(7 * std::sin(float(i))); // arbitrary bytes for the integer formats
    data += '1';                                 // an incomplete frame at the end
    for (const Case &c : {Case{formatChunk(1, 1, 8000, 8), ZIRK_SOUND_FORMAT_PCM8, 1},
                          Case{formatChunk(1, 2, 44100, 16), ZIRK_SOUND_FORMAT_PCM16, 4},
                          Case{formatChunk(1, 6, 48000, 16), ZIRK_SOUND_FORMAT_PCM16, 12},
                          Case{formatChunk(1, 1, 96000, 24), ZIRK_SOUND_FORMAT_PCM24, 3},
                          Case{formatChunk(1, 2, 48000, 32), ZIRK_SOUND_FORMAT_PCM32, 8},
                          Case{formatChunk(3, 2, 48000, 32), ZIRK_SOUND_FORMAT_PCMFLOAT, 8},
                          Case{extensibleFormatChunk(1, 2, 48000, 24), ZIRK_SOUND_FORMAT_PCM24, 6},
                          Case{extensibleFormatChunk(3, 1, 48000, 32), ZIRK_SOUND_FORMAT_PCMFLOAT, 4}})
    {
        SCOPED_TRACE(testing::Message() << "format " << c.format << " frame " << c.frameBytes);
        std::string expected = data.substr(0, data.size() / c.frameBytes * c.frameBytes);
        if (c.format == ZIRK_SOUND_FORMAT_PCM8)
            for (char &sample : expected)
                sample ^= char(0x80); // WAV files store 8-bit samples unsigned
        // The chunks may come in any order.
        for (const std::string &file :
             {makeFile(c.header + chunk("data", data)), makeFile(chunk("data", data) + c.header)})
        {
            OpenCodec codec(file, CodecWav::getDescription());
            ASSERT_EQ(codec.result, ZIRK_OK);
            EXPECT_EQ(codec.format.format, c.format);
            EXPECT_EQ(codec.format.lengthpcm, expected.size() / c.frameBytes);
            EXPECT_EQ(codec.read(7), expected);
            EXPECT_EQ(codec.readResult, ZIRK_ERR_FILE_EOF);
            ASSERT_EQ(codec->setPosition(0, 50, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            EXPECT_EQ(codec.read(11, 30), expected.substr(50 * c.frameBytes, 30 * c.frameBytes));
            uint32_t position = 0;
            EXPECT_EQ(codec->getPosition(&position, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            EXPECT_EQ(position, 80u);
        }
    }
}

TEST(CodecWav, ReplacesNaNAndLimitsHugeFloats)
{
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    const std::string data = joinBytes(std::nanf(""), kInfinity, -kInfinity, 1e30f, -30000.0f, 7.5f, -0.25f);
    OpenCodec codec(makeFile(formatChunk(3, 1, 48000, 32) + chunk("data", data)), CodecWav::getDescription());
    ASSERT_EQ(codec.result, ZIRK_OK);
    EXPECT_EQ(codec.read(3), joinBytes(0.0f, 8.0f, -8.0f, 8.0f, -8.0f, 7.5f, -0.25f));
}

TEST(CodecWav, SeeksInEveryTimeUnit)
{
    OpenCodec codec(makeFile(formatChunk(1, 2, 48000, 16) + chunk("data", someBytes(40000))),
                    CodecWav::getDescription());
    ASSERT_EQ(codec.result, ZIRK_OK);
    // A position in `unit`, and the frame that it stands for.
    struct Case
    {
        uint32_t position;
        ZIRK_TIMEUNIT unit;
        uint32_t frame;
    };
    for (const Case &c : {Case{2, ZIRK_TIMEUNIT_MS, 96}, Case{4000, ZIRK_TIMEUNIT_PCMBYTES, 1000},
                          Case{4000, ZIRK_TIMEUNIT_RAWBYTES, 1000}, Case{123, ZIRK_TIMEUNIT_PCM, 123}})
    {
        ASSERT_EQ(codec->setPosition(0, c.position, c.unit), ZIRK_OK) << c.unit;
        EXPECT_EQ(codec.read(5, 5), someBytes(40000).substr(c.frame * 4, 20)) << c.unit;
    }
    EXPECT_EQ(codec->setPosition(0, 1, ZIRK_TIMEUNIT_ROW), ZIRK_ERR_FORMAT);
    uint32_t length = 0;
    EXPECT_EQ(codec->getLength(&length, ZIRK_TIMEUNIT_RAWBYTES), ZIRK_OK);
    EXPECT_EQ(length, 40000u);
}

TEST(CodecWav, SeeksBeyondTwoGigabytes)
{
    const std::string path = testing::TempDir() + "large.wav";
    const std::string header = makeFile(formatChunk(1, 2, 48000, 16) + "data" + joinBytes(0xB0000000u));
    // The data chunk has 0xB0000000 bytes. Only the last 400 bytes are written, so the file needs little space on the
    // disk.
    std::ofstream file(path, std::ios::binary);
    file << header;
    file.seekp(std::streamoff(header.size()) + 0xB0000000u - 400);
    file << someBytes(400);
    file.close();
    OpenCodec codec(path.c_str(), CodecWav::getDescription());
    ASSERT_EQ(codec.result, ZIRK_OK);
    ASSERT_EQ(codec->setPosition(0, 0xB0000000u / 4 - 90, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(codec.read(100), someBytes(400).substr(40));
    std::remove(path.c_str());
}

TEST(CodecWav, DecodesImaAdpcmAsAnotherDecoderDoes)
{
    for (const char *name : {"ima_mono", "ima_stereo"})
    {
        SCOPED_TRACE(name);
        std::string expected = readTestFile((name + std::string(".s16")).c_str());
        OpenCodec codec(readTestFile((name + std::string(".wav")).c_str()), CodecWav::getDescription());
        ASSERT_EQ(codec.result, ZIRK_OK);
        const size_t frameBytes = 2 * codec.format.channels;
        // The file contains the last block in full, and SoX decodes the whole block. But the file's header says how
        // many samples are valid.
        ASSERT_EQ(codec.format.lengthpcm, 1800u);
        expected.resize(1800 * frameBytes);
        for (const uint32_t framesPerRead : {1u, 100u, 505u, 5000u})
        {
            ASSERT_EQ(codec->setPosition(0, 0, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            EXPECT_EQ(codec.read(framesPerRead), expected) << framesPerRead << " at once";
        }
        for (const uint32_t position : {1u, 504u, 505u, 506u, 1700u})
        {
            ASSERT_EQ(codec->setPosition(0, position, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            EXPECT_EQ(codec.read(13, 60), expected.substr(position * frameBytes, 60 * frameBytes))
                << "from " << position;
        }
    }
}

TEST(CodecWav, ReadsLoopAndSyncPoints)
{
    // The loop is from frame 10 to frame 89.
    const std::string loopData = std::string(28, '\0') + joinBytes(1u, 0u) + joinBytes(0u, 0u, 10u, 89u, 0u, 0u);
    // Each cue point has a number and an offset in frames. The offset of point 9 is too large, so the codec changes it
    // to 0.
    const std::string cuePoints = joinBytes(3u) + joinBytes(7u, 0u, 0u, 0u, 0u, 50u) +
                                  joinBytes(2u, 0u, 0u, 0u, 0u, 20u) + joinBytes(9u, 0u, 0u, 0u, 0u, 0x80000000u);
    // The last label belongs to a cue point that does not exist.
    const std::string labels = "adtl" + chunk("labl", joinBytes(7u) + std::string("chorus\0", 7)) +
                               chunk("labl", joinBytes(2u) + std::string(400, 'x')) +
                               chunk("labl", joinBytes(5u) + "nobody");
    const std::string file = makeFile(formatChunk(1, 1, 8000, 16) + chunk("smpl", loopData) + chunk("cue ", cuePoints) +
                                      chunk("LIST", labels) + chunk("data", someBytes(200)));
    OpenCodec codec(file, CodecWav::getDescription());
    ASSERT_EQ(codec.result, ZIRK_OK);
    EXPECT_EQ(codec.format.loopstart, 10u);
    EXPECT_EQ(codec.format.loopend, 89u);
    EXPECT_EQ(codec.format.mode, ZIRK_MODE(ZIRK_LOOP_NORMAL));
    SyncPointRecorder points;
    EXPECT_EQ(codec->mDescription.soundcreate(codec.operator->(), 0, reinterpret_cast<ZIRK_SOUND *>(&points)), ZIRK_OK);
    EXPECT_EQ(points.text, "20=" + std::string(255, 'x') + " 50=chorus 0 ");
}

// Some programs write loop points that belong to another sound. The codec must ignore such a loop. But it must accept a
// loop that ends one frame after the last frame of the sound.
TEST(CodecWav, IgnoresALoopOutsideTheSound)
{
    struct Case
    {
        uint32_t start, end;
        bool expectsLoop;
    };
    for (const Case &c : {Case{0, 99, true}, Case{0, 100, true}, Case{50, 101, false}, Case{130, 180, false}})
    {
        const std::string loopData =
            std::string(28, '\0') + joinBytes(1u, 0u) + joinBytes(0u, 0u, c.start, c.end, 0u, 0u);
        OpenCodec codec(makeFile(formatChunk(1, 1, 8000, 16) + chunk("smpl", loopData) + chunk("data", someBytes(200))),
                        CodecWav::getDescription());
        ASSERT_EQ(codec.result, ZIRK_OK);
        EXPECT_EQ(codec.format.mode == ZIRK_LOOP_NORMAL, c.expectsLoop) << c.start << " to " << c.end;
    }
}

TEST(CodecWav, RefusesFilesThatCannotBePlayed)
{
    const std::string data = chunk("data", someBytes(64));
    // Returns an IMA ADPCM file. `extraBytes` is the stated size of the format chunk's extension; 2 is right.
    const auto makeAdpcmFile = [&](int channels, int blockBytes, int extraBytes, int samplesPerBlock)
    {
        return makeFile(chunk("fmt ", joinBytes(uint16_t(17), uint16_t(channels), 8000, 4000, uint16_t(blockBytes),
                                                uint16_t(4), uint16_t(extraBytes), uint16_t(samplesPerBlock))) +
                        data);
    };
    const std::pair<const char *, std::string> cases[] = {
        {"empty", ""},
        {"another kind of RIFF file", "RIFF\x20\0\0\0AVI LIST"},
        {"no format chunk", makeFile(data)},
        {"no data chunk", makeFile(formatChunk(1, 1, 8000, 16))},
        {"MPEG in a WAV file", makeFile(formatChunk(85, 1, 8000, 16) + data)},
        {"unknown format tag", makeFile(formatChunk(2, 1, 8000, 16) + data)},
        {"12 bits", makeFile(formatChunk(1, 1, 8000, 12) + data)},
        {"64-bit float", makeFile(formatChunk(3, 1, 8000, 64) + data)},
        {"unknown subtype", makeFile(extensibleFormatChunk(1, 1, 8000, 16, 0) + data)},
        {"a format chunk that is too short", makeFile(chunk("fmt ", joinBytes(uint16_t(1), uint16_t(1))) + data)},
        {"ADPCM with blocks of 0 bytes", makeAdpcmFile(1, 0, 2, 505)},
        {"ADPCM of 3 channels", makeAdpcmFile(3, 36, 2, 17)},
        {"ADPCM with too many samples", makeAdpcmFile(1, 36, 2, 66)},
        {"ADPCM of no samples", makeAdpcmFile(1, 36, 2, 0)},
        {"ADPCM with a wrong size of the extension", makeAdpcmFile(1, 36, 4, 65)},
    };
    for (const auto &[name, file] : cases)
        EXPECT_EQ(open(file), ZIRK_ERR_FORMAT) << name;
    // If a block is damaged, the sound must end with an error. The codec must not play the block as noise.
    std::string damaged = makeAdpcmFile(1, 36, 2, 65);
    damaged[damaged.size() - 62] = 89; // the block's step index, which is at most 88
    OpenCodec codec(damaged, CodecWav::getDescription());
    ASSERT_EQ(codec.result, ZIRK_OK);
    codec.read(65);
    EXPECT_EQ(codec.readResult, ZIRK_ERR_FILE_LOAD);
}

TEST(CodecWav, PlaysFilesWithWrongChunkSizes)
{
    const std::string header = formatChunk(1, 1, 8000, 16);
    const std::string data = chunk("data", someBytes(64));
    std::string nestedLists = "x";
    for (int i = 0; i < 1000; ++i)
        nestedLists = chunk("LIST", "adtl" + nestedLists);
    const auto makeChunkOfWrongSize = [](const char *id, uint32_t size, const std::string &body)
    { return id + joinBytes(size) + body; };
    const std::pair<const char *, std::string> cases[] = {
        {"a size that leads back to the same chunk", makeChunkOfWrongSize("junk", 0xFFFFFFF8, "")},
        {"1000 nested lists", nestedLists},
        {"more cue points than the file has bytes for", chunk("cue ", joinBytes(0xFFFFFFFFu) + std::string(24, '\0'))},
        {"a label that is too short",
         chunk("cue ", joinBytes(1u) + std::string(24, '\0')) + chunk("LIST", "adtl" + chunk("labl", "ab"))},
        {"a list larger than its parent", makeChunkOfWrongSize("LIST", 0xFFFFFFFF, "adtl")},
    };
    for (const auto &[name, extraChunk] : cases)
        EXPECT_EQ(open(makeFile(header + data + extraChunk)), ZIRK_OK) << name;
    // The codec searches a list for cue points. The search must end where the list ends. Otherwise the codec would read
    // the rest of the file for each list.
    const std::string list =
        chunk("LIST", "adtl" + makeChunkOfWrongSize("cue ", 0x7FFFFFF0, joinBytes(5u) + std::string(24, '\0')));
    OpenCodec codecOfList(makeFile(header + data + list + chunk("junk", std::string(96, '\1'))),
                          CodecWav::getDescription());
    SyncPointRecorder points;
    codecOfList->mDescription.soundcreate(codecOfList.operator->(), 0, reinterpret_cast<ZIRK_SOUND *>(&points));
    EXPECT_EQ(points.text, "0 ");
    // When the end of a file is missing, the codec must play the data that the file still contains.
    OpenCodec codecOfCutFile(makeFile(header + makeChunkOfWrongSize("data", 0xFFFFFFFF, someBytes(20))),
                             CodecWav::getDescription());
    ASSERT_EQ(codecOfCutFile.result, ZIRK_OK);
    EXPECT_EQ(codecOfCutFile.read(100), someBytes(20));
}

// Tests the file functions that the engine offers to the host's codecs, here with the engine's own codec for WAV files.
TEST(CodecServices, CountPositionsFromTheStartOfTheData)
{
    OpenCodec codec(makeFile(formatChunk(1, 1, 8000, 16) + chunk("data", someBytes(400))), CodecWav::getDescription());
    ASSERT_EQ(codec.result, ZIRK_OK);
    ZIRK_CODEC_STATE *const state = codec.operator->();
    const auto position = [&]
    {
        unsigned offset = 0;
        EXPECT_EQ(state->functions->tell(state, &offset), ZIRK_OK);
        return offset;
    };
    EXPECT_EQ(state->functions->seek(state, 100, ZIRK_CODEC_SEEK_METHOD_SET), ZIRK_OK);
    EXPECT_EQ(position(), 100u);
    EXPECT_EQ(state->functions->seek(state, 0xFFFFFFFF, ZIRK_CODEC_SEEK_METHOD_SET), ZIRK_ERR_BAD_POSITION);
    EXPECT_EQ(position(), 100u);
    EXPECT_EQ(state->functions->seek(state, unsigned(-30), ZIRK_CODEC_SEEK_METHOD_CURRENT), ZIRK_OK);
    EXPECT_EQ(position(), 70u);
}
