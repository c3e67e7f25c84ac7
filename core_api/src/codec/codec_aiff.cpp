// The layout of the file, with field sizes in bytes. All numbers are big-endian.
//
//     "FORM", size (4), "AIFF" or "AIFC", then chunks: id (4), size (4), data, and a pad byte if the size is odd
//     "COMM" chunk: channels (2), frames (4), bits per sample (2), sample rate (10, a float);
//                   in AIFF-C also the compression (4 characters)
//     "SSND" chunk: offset (4), block size (4), `offset` unused bytes, then the samples
#include "codec/codec_aiff.h"
#include "codec/bytes.h"
#include "codec/pcm.h"
#include "file/file.h"

#include <algorithm>

constexpr uint32_t kFormHeaderBytes = 12;      // "FORM", size, and "AIFF" or "AIFC"
constexpr uint32_t kCommChunkBytes = 18;       // without the compression
constexpr uint32_t kSoundChunkHeaderBytes = 8; // the two numbers at the start of the data of an "SSND" chunk

#define CODEC_LOG(level, ...) ZIRK_LOG(level, "CodecAIFF", __func__, __VA_ARGS__)

const ZIRK_CODEC_DESCRIPTION_EX *CodecAIFF::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description =
        describeCodec<CodecAIFF>("ZIRK AIFF Codec", ZIRK_SOUND_TYPE_AIFF, ZIRK_TIMEUNIT_PCM);
    return &description;
}

// Converts the sample rate to an integer. The file stores the rate as an 80-bit float: sign and exponent in 16 bits,
// then a mantissa of 64 bits. Returns 0 when the number can't be a sample rate.
static int readSampleRate(const uint8_t *bytes)
{
    const uint32_t exponent = uint32_t(bigEndian<2>(bytes));
    const uint32_t fractionBits = 16383 + 63 - exponent; // bits of the mantissa after the binary point
    return fractionBits > 32 && fractionBits < 64 ? int(bigEndian<8>(bytes + 2) >> fractionBits) : 0;
}

ZIRK_RESULT CodecAIFF::openInternal(ZIRK_MODE, ZIRK_CREATESOUNDEXINFO *)
{
    CODEC_LOG(ZIRK_DEBUG_TYPE_CODEC, "attempting to open as AIFF..\n");
    mType = ZIRK_SOUND_TYPE_AIFF;
    numsubsounds = 0;
    waveformat = &mWaveFormat;
    uint8_t form[kFormHeaderBytes];
    ZIRK_REQUIRE_OK(mFile->read(form, 1, sizeof(form), nullptr));
    ZIRK_REQUIRE(hasId(form, "FORM"), ZIRK_ERR_FORMAT);
    mIsAIFFC = hasId(form + 8, "AIFC");
    if (mIsAIFFC)
        CODEC_LOG(ZIRK_DEBUG_TYPE_CODEC, "This AIFF is an AIF-C variation.\n");
    else if (!hasId(form + 8, "AIFF"))
    {
        std::replace_if(
            form, std::end(form), [](uint8_t byte) { return byte < 1 || byte > 127; }, '?');
        CODEC_LOG(mFile->failureLogLevel(), "'FORM' or 'AIFF' ID check failed [%c%c%c%c] : [%c%c%c%c]\n", form[0],
                  form[1], form[2], form[3], form[8], form[9], form[10], form[11]);
        return ZIRK_ERR_FORMAT;
    }

    const ZIRK_RESULT result = readChunks(uint32_t(bigEndian<4>(form + 4)));
    ZIRK_REQUIRE(result == ZIRK_OK || result == ZIRK_ERR_FILE_EOF, result);
    if (!mDataOffset)
    {
        CODEC_LOG(mFile->failureLogLevel(), "couldn't find a data chunk\n");
        return ZIRK_ERR_FILE_LOAD;
    }
    ZIRK_REQUIRE(mWaveFormat.channels, ZIRK_ERR_BAD_ARGUMENT);
    mWaveFormat.lengthpcm = framesInBytes(mWaveFormat, mWaveFormat.lengthbytes);
    if (!mIsLittleEndian)
        mFile->set(File::BYTE_SWAP);
    return setPositionInternal(0, 0, ZIRK_TIMEUNIT_PCM);
}

// Reads the chunks up to the position `end`. Returns ZIRK_ERR_FILE_EOF when the file ends earlier. The caller then uses
// the chunks that were read.
ZIRK_RESULT CodecAIFF::readChunks(uint32_t end)
{
    uint64_t position = kFormHeaderBytes;
    do
    {
        uint8_t header[kChunkHeaderBytes];
        ZIRK_REQUIRE_OK(mFile->goTo(position));
        ZIRK_REQUIRE_OK(mFile->read(header, 1, sizeof(header), nullptr));
        const uint32_t size = uint32_t(bigEndian<4>(header + 4));
        CODEC_LOG(ZIRK_DEBUG_TYPE_CODEC, "chunk : id %c%c%c%c size %d\n", header[0], header[1], header[2], header[3],
                  int(size));
        if (hasId(header, "COMM"))
            ZIRK_REQUIRE_OK(readCommChunk(size));
        else if (hasId(header, "SSND") && !mDataOffset)
        {
            ZIRK_REQUIRE_OK(readSoundChunkHeader(size));
            if (!mFile->has(File::SEEKABLE))
                return ZIRK_OK; // an unseekable file can't return to its samples after the later chunks
        }
        position += kChunkHeaderBytes + uint64_t(size) + (size & 1);
        CODEC_LOG(ZIRK_DEBUG_TYPE_CODEC, "offset = %d / %d\n", int(position), int(end));
    } while (position < end && position <= kLastPosition);
    return ZIRK_OK;
}

ZIRK_RESULT CodecAIFF::readCommChunk(uint32_t size)
{
    uint8_t chunk[kCommChunkBytes + 4] = {};
    ZIRK_REQUIRE_OK(mFile->read(chunk, 1, std::min<uint32_t>(size, sizeof(chunk)), nullptr));
    if (mIsAIFFC)
    {
        mIsLittleEndian = hasId(chunk + kCommChunkBytes, "sowt");
        ZIRK_REQUIRE(mIsLittleEndian || hasId(chunk + kCommChunkBytes, "NONE"), ZIRK_ERR_FORMAT);
    }
    const int bits = int(bigEndian<2>(chunk + 6));
    ZIRK_REQUIRE(bits && bits % 8 == 0 && bits <= 32, ZIRK_ERR_FORMAT);
    mWaveFormat.format = ZIRK_SOUND_FORMAT(bits / 8); // PCM8 to PCM32
    mWaveFormat.channels = int(bigEndian<2>(chunk));
    mWaveFormat.frequency = readSampleRate(chunk + 8);
    mWaveFormat.channelorder = ZIRK_CHANNELORDER_WAV;
    CODEC_LOG(ZIRK_DEBUG_TYPE_CODEC, "channels %d samplesize %d\n", mWaveFormat.channels, bits);
    return ZIRK_OK;
}

ZIRK_RESULT CodecAIFF::readSoundChunkHeader(uint32_t size)
{
    uint8_t header[kSoundChunkHeaderBytes];
    uint32_t position = 0, fileSize = 0;
    ZIRK_REQUIRE_OK(mFile->read(header, 1, sizeof(header), nullptr));
    ZIRK_TRY(mFile->tell(&position));
    ZIRK_TRY(mFile->getSize(&fileSize));
    const uint64_t dataStart = position + bigEndian<4>(header);
    const uint64_t dataEnd = std::min<uint64_t>(uint64_t(position) + size - kSoundChunkHeaderBytes, fileSize);
    ZIRK_REQUIRE(size >= kSoundChunkHeaderBytes && dataStart <= dataEnd && dataStart <= kLastPosition,
                 ZIRK_ERR_FILE_LOAD);
    mDataOffset = uint32_t(dataStart);
    mWaveFormat.lengthbytes = uint32_t(dataEnd - dataStart);
    return ZIRK_OK;
}

// File::read() swaps the bytes of 16-bit and 32-bit samples (BYTE_SWAP). The bytes of 24-bit samples are swapped here.
ZIRK_RESULT CodecAIFF::readInternal(void *buffer, unsigned int samples, unsigned int *samplesRead)
{
    const ZIRK_RESULT result = readPCM(*this, false, buffer, samples, samplesRead);
    if (mWaveFormat.format == ZIRK_SOUND_FORMAT_PCM24 && !mIsLittleEndian)
    {
        uint8_t *sample = static_cast<uint8_t *>(buffer);
        for (uint64_t samplesLeft = uint64_t(*samplesRead) * uint32_t(mWaveFormat.channels); samplesLeft;
             --samplesLeft, sample += 3)
            std::swap(sample[0], sample[2]);
    }
    return result;
}

ZIRK_RESULT CodecAIFF::setPositionInternal(int, unsigned int position, ZIRK_TIMEUNIT unit)
{
    return seekPCM(*this, position, unit);
}
