// AIFF files. The expected samples are those that were written to the file, by the test itself or with SoX.
#include "codec/codec_aiff.h"
#include "codec/codec_test_support.h"
#include "support/log_capture.h"

#include <algorithm>
#include <fstream>
#include <gtest/gtest.h>

namespace
{
// The bytes of the value are copied in host order and then reversed, so the result is big-endian
// only on a little-endian host. The argument's type sets the width of the field, hence the casts
// at the calls: uint16_t(2) gives the bytes 00 02.
template <class T> std::string bigEndian(T value)
{
    std::string bytes(reinterpret_cast<const char *>(&value), sizeof(value));
    return {bytes.rbegin(), bytes.rend()};
}
// Returns a chunk, which consists of its identifier, its size and its body.
std::string chunk(const char *id, const std::string &body)
{
    // The size leaves out the padding byte that follows an odd body: "odd" is stored with size 3
    // but takes up four bytes.
    return id + bigEndian(uint32_t(body.size())) + body + std::string(body.size() % 2, '\0');
}
// Returns a whole file. `type` is "AIFF", or "AIFC" if the file names its compression.
std::string makeFile(const char *type, const std::string &chunks)
{
    // The size covers the four letters of the type and the chunks, but not "FORM" or the size
    // field itself.
    return "FORM" + bigEndian(uint32_t(4 + chunks.size())) + type + chunks;
}
// Nine bytes are written out, and the literal's terminating zero is the tenth. The exponent 0x400E
// minus the bias 16383 is 15, so the top 16 bits of the mantissa, 0xBB80, are the rate itself:
// 48000.
constexpr char kRate48000[] = "\x40\x0E\xBB\x80\0\0\0\0\0"; // as an 80-bit float
std::string formatChunk(int channels, int bits, const std::string &compression = "",
                        const std::string &rate = std::string(kRate48000, 10))
{
    // The number of frames is always written as 0, so a test that expects a length relies on the
    // codec taking it from the sound chunk.
    return chunk("COMM",
                 bigEndian(uint16_t(channels)) + bigEndian(0u) + bigEndian(uint16_t(bits)) + rate + compression);
}
// Returns the chunk with the samples. `offset`: number of unused bytes before the samples.
std::string soundChunk(const std::string &data, uint32_t offset = 0)
{
    return chunk("SSND", bigEndian(offset) + bigEndian(0u) + std::string(offset, 'x') + data);
}
// Reverses the bytes within each sample and keeps the order of the samples: with sampleBytes 2, 01
// 02 03 04 becomes 02 01 04 03. The size must be a multiple of sampleBytes, or the last reversal
// would run past the end.
std::string swapBytes(std::string samples, size_t sampleBytes)
{
    for (size_t i = 0; i < samples.size(); i += sampleBytes)
        std::reverse(samples.begin() + long(i), samples.begin() + long(i + sampleBytes));
    return samples;
}
ZIRK_RESULT open(const std::string &bytes)
{
    LogCapture quiet;
    return OpenCodec(bytes, CodecAIFF::getDescription()).result;
}
} // namespace

TEST(CodecAIFF, ReadsFilesFromSoXBitForBit)
{
    for (const char *type : {"aiff", "aiffc"})
        for (const int channels : {1, 2, 6})
            for (const int bits : {8, 16, 24, 32})
            {
                SCOPED_TRACE(testing::Message() << type << ", " << channels << " channels, " << bits << " bits");
                const size_t frameBytes = size_t(channels * bits / 8);
                // With one channel of 8 bits, the odd number of frames also gives a sound chunk of
                // odd size.
                const std::string samples = someBytes(int(3001 * frameBytes));
                const std::string rawPath = testing::TempDir() + "samples.raw",
                                  aiffPath = testing::TempDir() + "samples.aiff";
                // The temporary stream is closed at the end of this statement, so the file is
                // complete before SoX reads it.
                std::ofstream(rawPath, std::ios::binary) << samples;
                // -D turns off dithering, which could change samples. -L declares the raw input
                // little-endian, the byte order in which the codec has to return the samples.
                const std::string command = "sox -D -t raw -L -e signed -r 22050 -b " + std::to_string(bits) + " -c " +
                                            std::to_string(channels) + " " + rawPath + " -t " + type + " " + aiffPath;
                ASSERT_EQ(std::system(command.c_str()), 0) << command;

                OpenCodec codec(aiffPath.c_str(), CodecAIFF::getDescription());
                ASSERT_EQ(codec.result, ZIRK_OK);
                // This relies on the values of the PCM formats being equal to their bytes per
                // sample, 1 to 4.
                EXPECT_EQ(codec.format.format, bits / 8);
                EXPECT_EQ(codec.format.channels, channels);
                EXPECT_EQ(codec.format.frequency, 22050);
                EXPECT_EQ(codec.format.lengthpcm, 3001u);
                EXPECT_TRUE(codec.read(100) == samples);
                EXPECT_EQ(codec.readResult, ZIRK_ERR_FILE_EOF);
                // The codec stands at the end of the file here, so this seek goes backwards.
                ASSERT_EQ(codec->setPosition(0, 1234, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
                EXPECT_TRUE(codec.read(7, 500) == samples.substr(1234 * frameBytes, 500 * frameBytes));
            }
}

TEST(CodecAIFF, ReadsEveryUncompressedVariant)
{
    // 600 bytes are 150 stereo frames of 16 bits. Whatever the byte order in the file, the codec
    // has to return the little-endian version.
    const std::string littleEndianSamples = someBytes(600), bigEndianSamples = swapBytes(littleEndianSamples, 2);
    // Only the first sound chunk counts, and a size that reaches beyond the file is cut at the
    // file's end. In the last case the chunk announces 606 sample bytes, but the file stops after
    // the header (12), the format chunk (26), the start of the sound chunk (16) and 600 sample
    // bytes, so 150 frames remain, not 151.
    const std::pair<const char *, std::string> cases[] = {
        {"little-endian", makeFile("AIFC", formatChunk(2, 16, "sowt") + soundChunk(littleEndianSamples))},
        {"samples before the format", makeFile("AIFF", soundChunk(bigEndianSamples) + formatChunk(2, 16))},
        {"other chunks, one with an odd size",
         makeFile("AIFF", chunk("NAME", "odd") + formatChunk(2, 16) + chunk("INST", std::string(20, 'i')) +
                              soundChunk(bigEndianSamples))},
        {"a second chunk with samples",
         makeFile("AIFF", formatChunk(2, 16) + soundChunk(bigEndianSamples) + soundChunk(someBytes(9000)))},
        {"unused bytes before the samples", makeFile("AIFF", formatChunk(2, 16) + soundChunk(bigEndianSamples, 3))},
        {"unknown sizes", "FORM\x7F\xFF\xFF\xFF"
                          "AIFF" +
                              formatChunk(2, 16) + "SSND\x7F\xFF\xFF\xFF" + std::string(8, '\0') + bigEndianSamples},
        {"a file without its end",
         makeFile("AIFF", formatChunk(2, 16) + soundChunk(bigEndianSamples + "......")).substr(0, 12 + 26 + 16 + 600)},
    };
    for (const auto &[name, file] : cases)
    {
        OpenCodec codec(file, CodecAIFF::getDescription());
        ASSERT_EQ(codec.result, ZIRK_OK) << name;
        EXPECT_EQ(codec.format.frequency, 48000) << name;
        EXPECT_EQ(codec.format.lengthpcm, 150u) << name;
        EXPECT_TRUE(codec.read(64) == littleEndianSamples) << name;
    }
}

TEST(CodecAIFF, RefusesFilesThatCannotBePlayed)
{
    // This chunk is well formed, so a file that contains it is refused for the defect in its name
    // and not for its samples.
    const std::string data = soundChunk(someBytes(64));
    const struct
    {
        const char *name;
        std::string file;
        ZIRK_RESULT result;
    } cases[] = {
        {"empty", "", ZIRK_ERR_FILE_EOF},
        {"another kind of FORM", makeFile("8SVX", formatChunk(1, 16) + data), ZIRK_ERR_FORMAT},
        {"RIFF", "RIFF1234AIFF", ZIRK_ERR_FORMAT},
        {"compressed", makeFile("AIFC", formatChunk(1, 16, "ima4") + data), ZIRK_ERR_FORMAT},
        {"AIFF-C without compression type", makeFile("AIFC", formatChunk(1, 16) + data), ZIRK_ERR_FORMAT},
        {"12 bits", makeFile("AIFF", formatChunk(1, 12) + data), ZIRK_ERR_FORMAT},
        {"0 bits", makeFile("AIFF", formatChunk(1, 0) + data), ZIRK_ERR_FORMAT},
        {"no samples", makeFile("AIFF", formatChunk(1, 16)), ZIRK_ERR_FILE_LOAD},
        {"no format chunk", makeFile("AIFF", data), ZIRK_ERR_BAD_ARGUMENT},
        {"a sound chunk that is too short", makeFile("AIFF", formatChunk(1, 16) + chunk("SSND", "1234")),
         ZIRK_ERR_FILE_LOAD},
        {"samples that begin after the end of the file",
         makeFile("AIFF", formatChunk(1, 16) + chunk("SSND", "\xFF\xFF\xFF\xFF" + someBytes(64))), ZIRK_ERR_FILE_LOAD},
    };
    for (const auto &c : cases)
        EXPECT_EQ(open(c.file), c.result) << c.name;
}

TEST(CodecAIFF, ReadsTheSampleRate)
{
    // The explicit length 10 keeps the zero bytes, at which a plain literal would end. Fractions
    // are cut off, not rounded: 0xADDD1746 with exponent 14 is 22254.545 and must give 22254. A
    // rate that cannot be represented must give 0.
    const std::pair<std::string, int> cases[] = {
        {std::string("\x40\x0E\xAC\x44\0\0\0\0\0\0", 10), 44100},
        {std::string("\x40\x0D\xAD\xDD\x17\x46\0\0\0\0", 10), 22254}, // 22254.545
        {std::string("\x3F\xFF\x80\0\0\0\0\0\0\0", 10), 1},
        {std::string("\x7F\xFF\x80\0\0\0\0\0\0\0", 10), 0},   // infinite
        {std::string("\xC0\x0E\xAC\x44\0\0\0\0\0\0", 10), 0}, // negative
        {std::string("\x40\x3E\xFF\xFF\0\0\0\0\0\0", 10), 0}, // larger than any integer
    };
    for (const auto &[bytes, rate] : cases)
        EXPECT_EQ(
            OpenCodec(makeFile("AIFF", formatChunk(1, 16, "", bytes) + soundChunk("ab")), CodecAIFF::getDescription())
                .format.frequency,
            rate);
}
