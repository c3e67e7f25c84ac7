#include "sound/sample.h"
#include "runtime/give.h"
#include "runtime/latefree.h"

#include <algorithm>
#include <cstring>

constexpr int kAlignment = 16; // bytes

ZIRK_RESULT Sample::allocate(uint32_t mode, const ZIRK_CODEC_WAVEFORMAT &format)
{
    const bool isCompressed = mode & ZIRK_CREATECOMPRESSEDSAMPLE;
    const uint64_t frameBytes = uint64_t(std::max(bytesPerSample(format.format), 1u)) * uint32_t(format.channels);
    const uint64_t bytes = isCompressed ? format.lengthbytes : format.lengthpcm * frameBytes;
    ZIRK_REQUIRE(bytes <= INT32_MAX, ZIRK_ERR_NO_MEMORY);
    const uint64_t paddingBytes = (kPaddingFrames * frameBytes + kAlignment - 1) / kAlignment * kAlignment;
    mMemory.reset();
    mData = nullptr;
    if (!(mode & ZIRK_OPENMEMORY_POINT))
    {
        mMemory = makeAlignedArray<uint8_t>(bytes + 2 * paddingBytes,
                                            mode & ZIRK_CREATESTREAM ? MEMORY_STREAM_BUFFER : MEMORY_SAMPLE_DATA);
        ZIRK_REQUIRE(mMemory, ZIRK_ERR_NO_MEMORY);
        mData = mMemory.get() + paddingBytes;
    }
    mDataBytes = uint32_t(bytes);
    mFormat = format.format;
    mChannels = format.channels;
    mLength = format.lengthpcm;
    return ZIRK_OK;
}

ZIRK_RESULT Sample::resize(uint32_t length)
{
    const ZIRK_CODEC_WAVEFORMAT format = {.format = mFormat, .channels = mChannels, .lengthpcm = length};
    const AlignedArray<uint8_t> oldMemory = std::move(mMemory);
    const void *const oldData = mData;
    const uint32_t oldBytes = mDataBytes;
    ZIRK_TRY(allocate(mMode, format));
    std::memcpy(data(), oldData, std::min(oldBytes, mDataBytes));
    return ZIRK_OK;
}

void Sample::setLengthAndFormat(uint32_t length, ZIRK_SOUND_FORMAT format, int channels, int channelOrder)
{
    mLength = length;
    mFormat = format;
    mChannels = channels;
    mChannelOrder = channelOrder;
    mDataBytes = length * bytesPerFrame();
    setLoop(0, length - 1);
    std::memset(data() + mDataBytes, 0, kPaddingFrames * bytesPerFrame()); // the padding after the new end
}

void Sample::releaseData()
{
    mMemory.reset();
    mData = nullptr;
    mDataBytes = 0;
}

void Sample::moveDataTo(LateFree &memory)
{
    for (int i = 0; i < mNumSubSounds; ++i)
        if (mSubSound[i])
            static_cast<Sample *>(mSubSound[i])->moveDataTo(memory);
    memory.add(std::move(mMemory), mDataBytes);
}

ZIRK_RESULT Sample::copyDataFromHost()
{
    for (int i = 0; i < mNumSubSounds; ++i)
        if (mSubSound[i])
            ZIRK_TRY(mSubSound[i]->copyDataFromHost());
    if (mData && !mMemory)
    {
        AlignedArray<uint8_t> copy = makeAlignedArray<uint8_t>(mDataBytes, MEMORY_SAMPLE_DATA);
        ZIRK_REQUIRE(copy, ZIRK_ERR_NO_MEMORY);
        std::memcpy(copy.get(), mData, mDataBytes);
        ZIRK_TRY(mSystem->lockDSPGraph()); // the mixer may be reading mData
        mMemory = std::move(copy);
        mData = mMemory.get();
        ZIRK_TRY(mSystem->unlockDSPGraph());
    }
    mHostData = nullptr; // the sound no longer needs the host's memory
    return ZIRK_OK;
}

ZIRK_RESULT Sample::lock(uint32_t offset, uint32_t length, void **part1, void **part2, uint32_t *length1,
                         uint32_t *length2)
{
    ZIRK_REQUIRE(part1, ZIRK_ERR_BAD_ARGUMENT);
    *part1 = nullptr;
    give(part2, nullptr); // does nothing if part2 is null
    for (uint32_t *each : {length1, length2})
        if (each)
            *each = 0;
    ZIRK_REQUIRE(mData, ZIRK_ERR_SUBSOUND_MISMATCH);
    ZIRK_REQUIRE(offset < mDataBytes && length <= mDataBytes, ZIRK_ERR_BAD_ARGUMENT);
    const uint32_t firstPartBytes = std::min(length, mDataBytes - offset);
    *part1 = data() + offset;
    give(length1, firstPartBytes);
    if (firstPartBytes < length && part2 && length2)
    {
        *part2 = data();
        *length2 = length - firstPartBytes;
    }
    return ZIRK_OK;
}

ZIRK_RESULT Sample::unlock(void *part1, void *, uint32_t length1, uint32_t)
{
    return part1 && length1 ? ZIRK_OK : ZIRK_ERR_BAD_ARGUMENT;
}

// From here on, offsets and lengths are in steps: see bytesPerStep().

ZIRK_RESULT Sample::findAddress(uint32_t offset, uint32_t length, uint8_t **address, uint32_t *stepsAvailable) const
{
    const uint64_t totalSteps = bytesPerStep() ? mDataBytes / bytesPerStep() : 0;
    if (!mMemory || offset >= totalSteps)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "SoundI", "read", "Lock error.  len1 was 0 and len2 was 0.\n");
        return ZIRK_ERR_FILE_LOAD;
    }
    *address = data() + uint64_t(offset) * bytesPerStep();
    *stepsAvailable = uint32_t(std::min<uint64_t>(length, totalSteps - offset));
    return ZIRK_OK;
}

ZIRK_RESULT Sample::read(uint32_t offset, uint32_t length, uint32_t *read)
{
    *read = 0;
    uint8_t *address = nullptr;
    ZIRK_TRY(findAddress(offset, length, &address, &length));
    const ZIRK_RESULT result = decode(address, length, read);
    mDataWriteCount.fetch_add(1, std::memory_order_release);
    return result;
}

// Writes each sample with a single atomic store, because the mixer may be reading the same samples now. The mixer
// itself reads without atomics, which the thread sanitizer would report as a race.
template <class SampleBits>
__attribute__((no_sanitize("thread"))) static void storeSamples(uint8_t *destination, const uint8_t *source,
                                                                uint32_t bytes)
{
    auto *const destinationSamples = reinterpret_cast<SampleBits *>(destination);
    auto *const sourceSamples = reinterpret_cast<const SampleBits *>(source);
    for (uint32_t i = 0; i < bytes / sizeof(SampleBits); ++i)
        __atomic_store_n(&destinationSamples[i], sourceSamples ? sourceSamples[i] : SampleBits(0), __ATOMIC_RELAXED);
}

void Sample::storeAtomically(uint8_t *destination, const uint8_t *source, uint32_t bytes) const
{
    const uint32_t sampleBytes = bytesPerSample(mFormat);
    (sampleBytes == 4   ? storeSamples<uint32_t>
     : sampleBytes == 2 ? storeSamples<uint16_t>
                        : storeSamples<uint8_t>)(destination, source, bytes);
}

// Decodes in small pieces through a buffer on the stack. A buffer for all samples would have to be allocated, and if
// there was no memory for it, the stream would end.
ZIRK_RESULT Sample::readWhilePlaying(uint32_t offset, uint32_t length, uint32_t *read)
{
    *read = 0;
    uint8_t *address = nullptr;
    ZIRK_TRY(findAddress(offset, length, &address, &length));
    alignas(16) uint8_t pieceBuffer[4096];
    const uint32_t stepsPerPiece = uint32_t(sizeof pieceBuffer) / bytesPerStep();
    ZIRK_RESULT result = ZIRK_OK;
    // The loop ends when the codec delivers no more data. The start value 1 only makes the first step run.
    for (uint32_t stepsDecoded = 1; stepsDecoded && result == ZIRK_OK && *read < length; *read += stepsDecoded)
    {
        const uint32_t stepsWanted = std::min(stepsPerPiece, length - *read);
        stepsDecoded = 0;
        result = decode(pieceBuffer, stepsWanted, &stepsDecoded);
        stepsDecoded = std::min(stepsDecoded, stepsWanted);
        storeAtomically(address + uint64_t(*read) * bytesPerStep(), pieceBuffer, stepsDecoded * bytesPerStep());
    }
    mDataWriteCount.fetch_add(1, std::memory_order_release);
    return result;
}

void Sample::repeatPrevious(uint32_t offset, uint32_t length)
{
    uint32_t sourceOffset = (offset + mLength - length) % mLength;
    while (length)
    {
        const uint32_t count = std::min({length, mLength - offset, mLength - sourceOffset});
        storeAtomically(data() + uint64_t(offset) * bytesPerStep(), data() + uint64_t(sourceOffset) * bytesPerStep(),
                        count * bytesPerStep());
        offset = (offset + count) % mLength;
        sourceOffset = (sourceOffset + count) % mLength;
        length -= count;
    }
    mDataWriteCount.fetch_add(1, std::memory_order_release);
}

void Sample::clear(uint32_t offset, uint32_t length)
{
    const uint64_t startByte = uint64_t(offset) * bytesPerStep();
    if (mMemory && startByte < mDataBytes)
        storeAtomically(data() + startByte, nullptr,
                        std::min<uint64_t>(uint64_t(length) * bytesPerStep(), mDataBytes - startByte));
    mDataWriteCount.fetch_add(1, std::memory_order_release);
}
