// The header of the WAV files that the engine writes.
#include "output/wavheader.h"

#include <fstream>
#include <gtest/gtest.h>
#include <sstream>

static std::string headerOf(ZIRK_SOUND_FORMAT format, int channels, int rate, uint64_t dataBytes)
{
    const std::string name = testing::TempDir() + "zirk_header_test.wav";
    ZIRK_OS_FILE *file = nullptr;
    unsigned int fileSize;
    EXPECT_EQ(ZIRK_OS_File_Open(name.c_str(), ZIRK_OS_FILE_WRITE, &fileSize, &file), ZIRK_OK);
    EXPECT_EQ(WriteWavHeader(file, format, channels, rate, dataBytes), ZIRK_OK);
    ZIRK_OS_File_Close(file);
    std::stringstream content;
    content << std::ifstream(name).rdbuf();
    return content.str();
}

// The expected bytes are the fields that the WAVE format defines.
TEST(WavHeader, DescribesPlainAndExtensibleFormats)
{
    using namespace std::string_literals;
    EXPECT_EQ(headerOf(ZIRK_SOUND_FORMAT_PCM16, 2, 48000, 1000),
              "RIFF\x0E\x04\0\0WAVEfmt \x12\0\0\0"s + // sizes of the rest of the file (1038) and of "fmt " (18)
                  "\x01\0\x02\0\x80\xBB\0\0\0\xEE\x02\0\x04\0\x10\0\0\0"s + // integers, 192000 bytes per second
                  "data\xE8\x03\0\0"s);
    EXPECT_EQ(headerOf(ZIRK_SOUND_FORMAT_PCMFLOAT, 6, 48000, 0),
              "RIFF\x3C\0\0\0WAVEfmt \x28\0\0\0"s +
                  "\xFE\xFF\x06\0\x80\xBB\0\0\0\x94\x11\0\x18\0\x20\0\x16\0"s +       // "extensible"
                  "\x20\0\x3F\0\0\0\x03\0\0\0\0\0\x10\0\x80\0\0\xAA\0\x38\x9B\x71"s + // 5.1 speakers, floats
                  "data\0\0\0\0"s);
}

// The speaker mask has one bit for each speaker: front left, front right, centre, low frequencies, two at the back, two
// at the sides, and four above the listener.
TEST(WavHeader, NamesTheSpeakersOf7Point1WithHeights)
{
    EXPECT_EQ(headerOf(ZIRK_SOUND_FORMAT_PCM16, 12, 48000, 0).substr(40, 4), std::string("\x3F\xD6\x02\0", 4));
}

// The sizes in the header have 32 bits. If the data are longer, the header contains the largest possible size.
TEST(WavHeader, WritesTheLargestSizeIfTheDataNeedsMoreThan32Bits)
{
    const std::string header = headerOf(ZIRK_SOUND_FORMAT_PCM16, 1, 8000, 5'000'000'000);
    EXPECT_EQ(header.substr(4, 4), "\xFF\xFF\xFF\xFF");
    EXPECT_EQ(header.substr(header.size() - 4), "\xFF\xFF\xFF\xFF");
}
