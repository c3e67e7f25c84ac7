// Decodes the Vorbis sounds of sample banks.
#include "codec/codec_qpkvorbis.h"
#include "codec/bytes.h"
#include "codec/pcm.h"
#include "codec/vorbis_setups.h"
#include "container/intrusivelist.h"
#include "file/file.h"
#include "runtime/global.h"
#include "runtime/lock.h"
#include "runtime/memory_tracking.h"

#include <algorithm>
#include <cstring>

constexpr uint32_t kPacketLengthBytes = 2; // size of the length before each packet
constexpr uint32_t kUnusedBytes = 96;      // unused part at the start of mContext; the memory of VorbisDecoder follows
constexpr uint32_t kPacketStartBytes = 4;  // first bytes of a packet, enough to read its block size
constexpr uint32_t kSeekTableOffset = 8;   // where the seek table begins in the sound's codec data

#define CODEC_ERROR(function, ...) ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "CodecVorbis", function, __VA_ARGS__)

const ZIRK_CODEC_DESCRIPTION_EX *CodecVorbis::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description = []
    {
        ZIRK_CODEC_DESCRIPTION_EX d =
            describeCodec<CodecVorbis>("ZIRK Vorbis Codec", ZIRK_SOUND_TYPE_VORBIS, ZIRK_TIMEUNIT_PCM);
        d.mKind = CODEC_KIND_VORBIS;
        return d;
    }();
    return &description;
}

// --- Setups

namespace
{
// A setup that is ready for decoding, shared by all sounds with the same hash.
struct CodecSetup : ListNode<CodecSetup>
{
    uint32_t hash = 0;
    uint32_t refCount = 1;
    AlignedArray<uint8_t> memory;
    VorbisSetup *setup = nullptr; // stored in `memory`
};
} // namespace

static IntrusiveList<CodecSetup> gCodecSetups; // guarded by gGlobal.mAsyncCrit

static CodecSetup *findCodecSetup(uint32_t hash)
{
    for (CodecSetup *each : gCodecSetups)
        if (each->hash == hash)
            return each;
    return nullptr;
}

// Unpacks a built-in setup into `newSetup`. Many built-in setups are stored as a patch: only the bytes that differ from
// another setup. In that case, this function first assembles the whole setup from the two.
static ZIRK_RESULT unpackCodecSetup(const PackedCodecSetup &packed, int channels, CodecSetup *newSetup)
{
    OwnedArray<uint8_t> assembledSetup;
    const void *packet = packed.data;
    if (packed.base)
    {
        assembledSetup = makeArray<uint8_t>(packed.length);
        ZIRK_REQUIRE(assembledSetup, ZIRK_ERR_NO_MEMORY);
        std::memcpy(assembledSetup.get(), packed.base, packed.length);
        std::memcpy(assembledSetup.get() + packed.patchOffset, packed.data, packed.patchLength);
        packet = assembledSetup.get();
    }
    uint64_t size = 0;
    ZIRK_RESULT result = vorbisSetupSize(packet, packed.length, channels, &size);
    ZIRK_REQUIRE(result != ZIRK_ERR_NO_MEMORY, result);
    if (result != ZIRK_OK)
    {
        CODEC_ERROR("addCodecSetup", "Error getting memory required for unpacking codec setup.\n");
        return ZIRK_ERR_INTERNAL_FAULT;
    }
    newSetup->memory = makeAlignedArray<uint8_t>(size);
    ZIRK_REQUIRE(newSetup->memory, ZIRK_ERR_NO_MEMORY);
    result = vorbisSetupUnpack(packet, packed.length, channels, newSetup->memory.get(), &newSetup->setup);
    ZIRK_REQUIRE(result != ZIRK_ERR_NO_MEMORY, result);
    if (result != ZIRK_OK)
    {
        CODEC_ERROR("addCodecSetup", "Error unpacking codec setup.\n");
        return ZIRK_ERR_INTERNAL_FAULT;
    }
    return ZIRK_OK;
}

ZIRK_RESULT CodecVorbis::addCodecSetup(int channels, int, uint32_t hash)
{
    const CritScope lock(gGlobal.mAsyncCrit);
    if (CodecSetup *const existingSetup = findCodecSetup(hash))
    {
        ++existingSetup->refCount;
        return ZIRK_OK;
    }
    const MemoryTracking::UnownedMemoryScope shared;
    Owned<CodecSetup> newSetup = make<CodecSetup>();
    ZIRK_REQUIRE(newSetup, ZIRK_ERR_NO_MEMORY);
    const auto packed = std::find_if(gPackedCodecSetups.begin(), gPackedCodecSetups.end(),
                                     [=](const PackedCodecSetup &each) { return each.hash == hash; });
    if (packed == gPackedCodecSetups.end())
    {
        CODEC_ERROR(__func__, "Packed codec setup with hash 0x%08x not found.\n", hash);
        return ZIRK_ERR_FILE_VERSION;
    }
    newSetup->hash = hash;
    ZIRK_TRY(unpackCodecSetup(*packed, channels, newSetup.get()));
    ZIRK_TRY(gCodecSetups.pushBack(newSetup.get()));
    newSetup.release();
    return ZIRK_OK;
}

ZIRK_RESULT CodecVorbis::releaseCodecSetup(uint32_t hash)
{
    const CritScope lock(gGlobal.mAsyncCrit);
    CodecSetup *const setup = findCodecSetup(hash);
    if (!setup)
    {
        CODEC_ERROR(__func__, "Attempted to release codec setup with hash 0x%08x that hasn't been allocated.\n", hash);
        return ZIRK_ERR_INTERNAL_FAULT;
    }
    if (--setup->refCount == 0)
        PoolDelete()(setup);
    return ZIRK_OK;
}

// --- Decoding

ZIRK_RESULT CodecVorbis::getContextInfo(ZIRK_CODEC_STATE *, int channels, CodecContextInfo *info)
{
    info->size = kUnusedBytes + VorbisDecoder::memorySize(channels);
    info->blockLength = 0;
    info->format = ZIRK_SOUND_FORMAT_PCMFLOAT;
    return ZIRK_OK;
}

// Attaches this codec to a sound of the bank that `source` has opened. `memory` has the size from getContextInfo().
ZIRK_RESULT CodecVorbis::bindInternal(int channels, int frequency, int subsound, void *memory, Codec *source)
{
    const void *codecData = nullptr;
    uint32_t codecDataBytes = 0;
    ZIRK_REQUIRE(source->mDescription.getmetadata, ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_TRY(source->mDescription.getmetadata(source, subsound, &codecData, &codecDataBytes));
    ZIRK_REQUIRE(codecDataBytes >= 4, ZIRK_ERR_FILE_LOAD);
    const uint32_t hash = load<uint32_t>(codecData);
    mFrequency = uint32_t(std::max(frequency, 0));
    mSeekTable = static_cast<const uint8_t *>(codecData) + kSeekTableOffset;
    mNumSeekEntries =
        codecDataBytes > kSeekTableOffset ? uint32_t((codecDataBytes - kSeekTableOffset) / sizeof(SeekEntry)) : 0;
    {
        const CritScope lock(gGlobal.mAsyncCrit);
        const CodecSetup *const codecSetup = findCodecSetup(hash);
        if (!codecSetup)
        {
            CODEC_ERROR(__func__, "Codec setup with hash 0x%08x hasn't been allocated.\n", hash);
            return ZIRK_ERR_INTERNAL_FAULT;
        }
        mSetup = codecSetup->setup;
    }
    ZIRK_REQUIRE(!mSetup->channels || mSetup->channels == channels, ZIRK_ERR_FILE_LOAD);
    uint8_t *const decoderMemory = static_cast<uint8_t *>(memory) + kUnusedBytes;
    std::memset(decoderMemory, 0, VorbisDecoder::memorySize(channels));
    mVorbis.init(mSetup, channels, reinterpret_cast<float *>(decoderMemory));
    return ZIRK_OK;
}

// This function must not be inlined into the loop that calls it, because the stack memory for a packet is only freed on
// return.
[[gnu::noinline]] ZIRK_RESULT CodecVorbis::readPacket()
{
    uint16_t packetLength = 0;
    ZIRK_REQUIRE_OK(mFile->read(&packetLength, 1, sizeof(packetLength), nullptr));
    const void *packet = nullptr;
    ZIRK_REQUIRE_OK(mFile->getMemoryPointer(&packet, packetLength));
    if (!packet)
    {
        void *const copy = __builtin_alloca(packetLength);
        ZIRK_REQUIRE_OK(mFile->read(copy, 1, packetLength, nullptr));
        packet = copy;
    }
    return mVorbis.decode(packet, packetLength) ? ZIRK_OK : ZIRK_ERR_FILE_LOAD;
}

ZIRK_RESULT CodecVorbis::readInternal(void *buffer, unsigned int frames, unsigned int *framesRead)
{
    float *output = static_cast<float *>(buffer);
    *framesRead = 0;
    while (true)
    {
        const uint32_t newFrames = std::min(mVorbis.available(), frames - *framesRead);
        mVorbis.readFrames(output, newFrames);
        *framesRead += newFrames;
        if (output)
        {
            const size_t newSamples = size_t(newFrames) * uint32_t(waveformat->channels);
            sanitiseSamples(output, newSamples);
            output += newSamples;
        }
        if (*framesRead == frames)
            return ZIRK_OK;
        ZIRK_REQUIRE_OK(readPacket());
    }
}

// --- Seeking

// Seeks to the packet with which decoding must start. Each sample is the sum of two overlapping blocks, so the packet
// before the one that completes the sample at `position` must be decoded, too. `firstSample` gets the position of the
// first sample that decoding returns. Earlier packets are not decoded: only their block sizes are read.
ZIRK_RESULT CodecVorbis::seekToPacket(uint32_t position, uint32_t *firstSample)
{
    SeekEntry seekEntry = {0, 0};
    const bool isAfterFirstSecond = mFrequency && position > mFrequency; // earlier positions have no entry
    const uint32_t second = isAfterFirstSecond ? std::min(position / mFrequency, mNumSeekEntries) : 0;
    if (second)
        seekEntry = load<SeekEntry>(mSeekTable + size_t(second - 1) * sizeof(SeekEntry));
    ZIRK_REQUIRE(seekEntry.position <= position, ZIRK_ERR_BAD_POSITION);
    ZIRK_REQUIRE(uint64_t(mDataOffset) + seekEntry.offset <= kLastPosition, ZIRK_ERR_BAD_POSITION);
    ZIRK_TRY(mFile->seek(mDataOffset + seekEntry.offset, SEEK_FROM_START));

    uint64_t nextSample = seekEntry.position; // position of the first sample that the next packet gives
    uint32_t previousBlockSize = 0;           // size of the previous block; 0 at the first one
    while (true)
    {
        uint16_t packetLength = 0;
        uint8_t packetStart[kPacketStartBytes] = {};
        ZIRK_TRY(mFile->read(&packetLength, 1, sizeof(packetLength), nullptr));
        const uint32_t startBytes = std::min<uint32_t>(packetLength, kPacketStartBytes);
        ZIRK_TRY(mFile->read(packetStart, 1, startBytes, nullptr));
        const uint32_t blockSize = VorbisDecoder::blockSize(*mSetup, packetStart, startBytes);
        // A damaged packet ends the seek: the search for the next packet would take the mixer thread too long.
        ZIRK_REQUIRE(blockSize, ZIRK_ERR_FILE_LOAD);
        const uint32_t newFrames = previousBlockSize ? (previousBlockSize + blockSize) / 4 : 0;
        // The next packet may reach `position`, if its block is large. Its block overlaps the block of this packet, so
        // decoding must start here.
        if (nextSample + newFrames + (kVorbisLargestBlock + blockSize) / 4 >= position)
        {
            *firstSample = uint32_t(nextSample);
            return mFile->seek(-int(startBytes + kPacketLengthBytes), SEEK_FROM_HERE);
        }
        mVorbis.skip(blockSize);
        previousBlockSize = blockSize;
        nextSample += newFrames;
        ZIRK_TRY(mFile->seek(int(packetLength - startBytes), SEEK_FROM_HERE));
    }
}

ZIRK_RESULT CodecVorbis::setPositionInternal(int, unsigned int position, ZIRK_TIMEUNIT)
{
    ZIRK_REQUIRE(mSetup, ZIRK_ERR_INTERNAL_FAULT);
    mVorbis.restart();
    uint32_t currentSample = 0;
    ZIRK_TRY(seekToPacket(position, &currentSample));
    mVorbis.readFrames(nullptr, mVorbis.available()); // the skipped packets were not decoded, so drop their samples
    while (currentSample < position)
    {
        const uint32_t skippedFrames = std::min(mVorbis.available(), position - currentSample);
        mVorbis.readFrames(nullptr, skippedFrames);
        currentSample += skippedFrames;
        if (currentSample < position)
            ZIRK_TRY(readPacket());
    }
    return ZIRK_OK;
}
