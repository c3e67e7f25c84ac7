// Layout of the header, with little-endian numbers:
//     "RIFF", size, "WAVE"
//     "fmt ", size, format: 18 bytes, or 40 bytes in the extensible form, which also names the speakers
//     "data", size
#include "output/wavheader.h"
#include "codec/codec.h"
#include "runtime/debug.h"

#include <algorithm>
#include <cstring>
#include <iterator>

constexpr uint16_t kTagPCM = 1;
constexpr uint16_t kTagFloat = 3;
constexpr uint16_t kTagExtensible = 0xFFFE;
// The speakers for each channel count, one bit for each speaker. From 7 channels on, they include the side pair.
constexpr uint32_t kSpeakerMasks[] = {0, 0x1, 0x3, 0x7, 0x33, 0x37, 0x3F, 0x637, 0x63F};
constexpr uint32_t k7Point1Point4Mask = 0x2D63F;

namespace
{
// Collects the bytes of the header. The array is large enough for all formats.
class HeaderBytes
{
public:
    void appendText(const char *fourLetters) { append(fourLetters, 4); }
    void appendU16(uint32_t value) { appendNumber(value, 2); }
    // Larger values become UINT32_MAX.
    void appendU32(uint64_t value) { appendNumber(std::min<uint64_t>(value, UINT32_MAX), 4); }
    void append(const void *data, size_t size)
    {
        memcpy(mData + mSize, data, size);
        mSize += uint32_t(size);
    }

    const void *data() const { return mData; }
    uint32_t size() const { return mSize; }

private:
    void appendNumber(uint64_t value, int byteCount)
    {
        for (int i = 0; i < byteCount; ++i)
            mData[mSize++] = uint8_t(value >> (8 * i));
    }

    uint8_t mData[80];
    uint32_t mSize = 0;
};
} // namespace

static uint32_t formatRecordSize(ZIRK_SOUND_FORMAT format, int channels)
{
    const bool isExtensible = channels > 2 || (bytesPerSample(format) > 2 && format != ZIRK_SOUND_FORMAT_PCMFLOAT);
    return isExtensible ? 40 : 18;
}

uint32_t WavHeaderSize(ZIRK_SOUND_FORMAT format, int channels)
{
    return 20 + formatRecordSize(format, channels) + 8;
}

ZIRK_RESULT WriteWavHeader(ZIRK_OS_FILE *file, ZIRK_SOUND_FORMAT format, int channels, int rate, uint64_t dataLength)
{
    ZIRK_ASSERT(file, ZIRK_ERR_BAD_ARGUMENT);
    const bool isFloat = format == ZIRK_SOUND_FORMAT_PCMFLOAT;
    const uint32_t sampleBytes = uint32_t(bytesPerSample(format));
    const uint32_t frameBytes = sampleBytes * uint32_t(channels);
    const uint16_t formatTag = isFloat ? kTagFloat : kTagPCM;
    const uint32_t formatSize = formatRecordSize(format, channels);
    const bool isExtensible = formatSize > 18;

    HeaderBytes header;
    header.appendText("RIFF");
    header.appendU32(formatSize + dataLength + 20);
    header.appendText("WAVE");
    header.appendText("fmt ");
    header.appendU32(formatSize);
    header.appendU16(isExtensible ? kTagExtensible : formatTag);
    header.appendU16(uint32_t(channels));
    header.appendU32(uint32_t(rate));
    header.appendU32(uint64_t(frameBytes) * uint32_t(rate));
    header.appendU16(frameBytes);
    header.appendU16(sampleBytes * 8);
    header.appendU16(isExtensible ? 22 : 0); // size of the extension that follows
    if (isExtensible)
    {
        // The extensible form names the sample format by a GUID: 4 bytes with the tag, then always these 12 bytes.
        constexpr uint8_t subFormatTail[12] = {0, 0, 0x10, 0, 0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71};
        header.appendU16(sampleBytes * 8); // how many bits of each sample are used: all
        header.appendU32(channels < int(std::size(kSpeakerMasks)) ? kSpeakerMasks[channels]
                         : channels == 12                         ? k7Point1Point4Mask
                                                                  : UINT32_MAX);
        header.appendU32(formatTag);
        header.append(subFormatTail, sizeof subFormatTail);
    }
    header.appendText("data");
    header.appendU32(dataLength);

    ZIRK_TRY(ZIRK_OS_File_Seek(file, 0));
    ZIRK_TRY(ZIRK_OS_File_Write(file, header.data(), header.size(), /*flush*/ false));
    return ZIRK_OK;
}
