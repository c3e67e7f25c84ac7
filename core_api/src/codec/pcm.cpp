/*
 * Reads and seeks samples directly in the codec's file. The file's position is the only state that
 * passes between calls: seekPCM() sets it, and readPCM() continues from it to work out how much
 * data is left. sanitiseSamples() needs neither and works in place.
 */
#include "codec/pcm.h"
#include "file/file.h"

#include <algorithm>

ZIRK_RESULT readPCM(Codec &codec, bool isUnsigned8, void *buffer, uint32_t frames, uint32_t *framesRead)
{
    *framesRead = 0;
    const uint32_t frameBytes = uint32_t(bytesPerFrame(*codec.waveformat));
    ZIRK_REQUIRE(frameBytes, ZIRK_ERR_PLUGIN_UNAVAILABLE);
    uint32_t position = 0;
    ZIRK_TRY(codec.mFile->tell(&position));
    const uint32_t length = codec.waveformat->lengthbytes;
    const uint64_t end = length == kUnknownLength ? UINT64_MAX : uint64_t(codec.mDataOffset) + length;
    // Only whole frames count: with 10 bytes left and 4 bytes per frame, 2 frames are read. The
    // comparison keeps the unsigned difference from wrapping when the position is past the end.
    const uint32_t framesToRead =
        uint32_t(std::min<uint64_t>(frames, position < end ? (end - position) / frameBytes : 0));
    ZIRK_REQUIRE(framesToRead, ZIRK_ERR_FILE_EOF);

    // File::read() converts elements of 2 and 4 bytes to the processor's byte order. 24-bit samples are read as single
    // bytes.
    const uint32_t sampleBytes = bytesPerSample(codec.waveformat->format);
    const uint32_t elementBytes = sampleBytes == 3 ? 1 : sampleBytes;
    uint32_t numElements = 0;
    const ZIRK_RESULT result =
        codec.mFile->read(buffer, elementBytes, framesToRead * (frameBytes / elementBytes), &numElements);
    *framesRead = numElements / (frameBytes / elementBytes);
    // Flipping the top bit subtracts 128: 0x80 becomes 0, and 0 becomes -128.
    if (sampleBytes == 1 && isUnsigned8)
        std::for_each_n(static_cast<uint8_t *>(buffer), numElements, [](uint8_t &sample) { sample ^= 0x80; });
    return result == ZIRK_OK && framesToRead < frames ? ZIRK_ERR_FILE_EOF : result;
}

ZIRK_RESULT seekPCM(Codec &codec, uint32_t position, ZIRK_TIMEUNIT unit)
{
    const uint64_t bytes = unit == ZIRK_TIMEUNIT_PCM ? position * bytesPerFrame(*codec.waveformat) : position;
    const uint64_t offset = codec.mDataOffset + std::min<uint64_t>(bytes, codec.waveformat->lengthbytes);
    ZIRK_REQUIRE(offset <= kLastPosition, ZIRK_ERR_BAD_POSITION);
    return codec.mFile->seek(int64_t(offset), SEEK_FROM_START);
}

void sanitiseSamples(float *samples, size_t count)
{
    constexpr float kLoudest = 8; // no real mix has peaks that are so far above full scale
    for (size_t i = 0; i < count; ++i)
    {
        // NaN is unequal to itself. It must be replaced first, because std::max() and std::min()
        // would pass it through here.
        const float finiteSample = samples[i] == samples[i] ? samples[i] : 0;
        samples[i] = std::min(std::max(finiteSample, -kLoudest), kLoudest);
    }
}
