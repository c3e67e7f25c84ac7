// Opens sample banks.
#include "codec/codec_qpk5.h"
#include "codec/bytes.h"
#include "core/systemcore.h"
#include "file/file.h"
#include "runtime/guid.h"
#include "runtime/memory_tracking.h"

#include <algorithm>

#define CODEC_LOG(...) ZIRK_LOG(ZIRK_DEBUG_TYPE_CODEC, "CodecQPK5", __func__, __VA_ARGS__)
#define CODEC_ERROR(...) ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "CodecQPK5", __func__, __VA_ARGS__)

const ZIRK_CODEC_DESCRIPTION_EX *CodecQPK5::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description = []
    {
        ZIRK_CODEC_DESCRIPTION_EX d =
            describeCodec<CodecQPK5>("ZIRK QPK Codec", ZIRK_SOUND_TYPE_QPK, ZIRK_TIMEUNIT_PCM | ZIRK_TIMEUNIT_RAWBYTES);
        d.version = 0x20000;
        return d;
    }();
    return &description;
}

// --- Opening

ZIRK_RESULT CodecQPK5::readHeader(QPK5Header *header)
{
    ZIRK_REQUIRE_OK(mFile->read(header, 1, sizeof(*header), nullptr));
    if (hasId(header->magic, "QPK4"))
    {
        CODEC_ERROR("Header check failed. QPK4 deprecated\n");
        return ZIRK_ERR_FILE_VERSION;
    }
    if (!hasId(header->magic, "QPK5"))
    {
        CODEC_LOG("Header check failed. Not an QPK5\n");
        return ZIRK_ERR_FORMAT;
    }
    if (header->subVersion != 1)
    {
        CODEC_ERROR("Header check failed. QPK5 sub-version %d is %s\n", int(header->subVersion),
                    header->subVersion ? "unknown" : "deprecated");
        return ZIRK_ERR_FILE_VERSION;
    }
    ZIRK_ASSERT(header->numSubSounds > 0, ZIRK_ERR_FILE_LOAD);
    ZIRK_ASSERT(header->headerChunkSizeBytes > 0, ZIRK_ERR_FILE_LOAD);
    ZIRK_ASSERT(header->dataChunkSizeBytes > 0, ZIRK_ERR_FILE_LOAD);
    if (header->format == QPK5_FORMAT_VORBIS && header->dataVersion != 1)
    {
        CODEC_ERROR("Header check failed. QPK5 data version %d is unsupported\n", int(header->dataVersion));
        return ZIRK_ERR_FILE_VERSION;
    }
    if (header->flags & QPK5Header::NOT_INTERLEAVED)
    {
        CODEC_ERROR("Header check failed. Cannot open legacy non interleaved QPK data.\n");
        return ZIRK_ERR_FILE_VERSION;
    }
    switch (header->format)
    {
    case QPK5_FORMAT_PCM16:
    case QPK5_FORMAT_ADPCM:
    case QPK5_FORMAT_MPEG:
    case QPK5_FORMAT_VORBIS:
    case QPK5_FORMAT_ZADPCM:
        return ZIRK_OK;
    case 1:
    case 3:
    case 4:
    case 5:
    case 6:
    case 8:
    case 9:
    case 12:
    case 14:
        CODEC_ERROR("Header check failed. Cannot open legacy compression format %d.\n", int(header->format));
        return ZIRK_ERR_FILE_VERSION;
    default:
        CODEC_ERROR("Header check failed. Cannot open compression format %d on this platform.\n", int(header->format));
        return ZIRK_ERR_NOT_SUPPORTED;
    }
}

ZIRK_RESULT CodecQPK5::openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo)
{
    CODEC_LOG("attempting to open as QPK5..\n");
    mType = ZIRK_SOUND_TYPE_QPK;
    numsubsounds = 0;
    ZIRK_GUID *const guid = exinfo ? exinfo->samplebankguid : nullptr;
    // If the host passes the GUID of a bank that is already open, the headers are in the cache.
    if (guid)
        mCache = cacheFetch(*guid);
    if (!mCache)
        ZIRK_REQUIRE_OK(readBankHeaders(!(mode & ZIRK_NO_NAME)));
    // Returns the bank's GUID to the host. An equal GUID is not written again, because other threads may read it.
    if (guid && !(*guid == mCache->mGUID))
        *guid = mCache->mGUID;
    numsubsounds = mCache->mNumSubSounds;
    ZIRK_TRY(applyInclusionList(exinfo));

    if (mCache->mBigEndian)
        mFile->set(File::BYTE_SWAP);
    mDescription.mKind = mCache->mFormat == QPK5_FORMAT_ADPCM    ? CODEC_KIND_ADPCM
                         : mCache->mFormat == QPK5_FORMAT_MPEG   ? CODEC_KIND_MPEG
                         : mCache->mFormat == QPK5_FORMAT_VORBIS ? CODEC_KIND_VORBIS
                         : mCache->mFormat == QPK5_FORMAT_ZADPCM ? CODEC_KIND_ZADPCM
                                                                 : CODEC_KIND_PCM;
    mFlags |= BANK_DATA;
    mDataOffset = mCache->mDataOffset;
    return ZIRK_OK;
}

// All sounds of the bank share the headers, so memory tracking must not count them for a single sound.
ZIRK_RESULT CodecQPK5::readBankHeaders(bool withNames)
{
    const MemoryTracking::ThreadOwnerScope shared(nullptr);
    QPK5Header header;
    ZIRK_REQUIRE_OK(readHeader(&header));
    mCache = cacheFetch(header.guid);
    if (mCache)
        return ZIRK_OK;

    Owned<QPK5CacheEntry> entry = make<QPK5CacheEntry>();
    ZIRK_REQUIRE(entry, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(entry->read(mFile, header, withNames));
    ZIRK_TRY(cacheAdd(entry.get()));
    mCache = entry.release();
    return ZIRK_OK;
}

// With an inclusion list, only the sounds on this list become subsounds. This function also removes the list from
// `exinfo`, because the engine would otherwise apply the list a second time. If `numsubsounds` differs from the length
// of the list, this function does nothing: then the engine applies the list.
ZIRK_RESULT CodecQPK5::applyInclusionList(ZIRK_CREATESOUNDEXINFO *exinfo)
{
    if (!exinfo || !exinfo->inclusionlist || exinfo->inclusionlistnum <= 0 ||
        exinfo->numsubsounds != exinfo->inclusionlistnum)
        return ZIRK_OK;
    const int count = exinfo->inclusionlistnum;
    for (int i = 0; i < count; ++i)
        if (exinfo->inclusionlist[i] < 0 || exinfo->inclusionlist[i] >= mCache->mNumSubSounds)
        {
            CODEC_ERROR("Invalid inclusion list, index %d outside range of 0 to %d.\n", exinfo->inclusionlist[i],
                        mCache->mNumSubSounds);
            return ZIRK_ERR_BAD_ARGUMENT;
        }
    mInclusion = makeArray<int>(uint32_t(count));
    ZIRK_REQUIRE(mInclusion, ZIRK_ERR_NO_MEMORY);
    std::copy_n(exinfo->inclusionlist, count, mInclusion.get());
    numsubsounds = count;
    exinfo->inclusionlist = nullptr;
    exinfo->inclusionlistnum = 0;
    return ZIRK_OK;
}

ZIRK_RESULT CodecQPK5::closeInternal()
{
    if (mCache && cacheRemove(mCache))
        PoolDelete()(mCache);
    mCache = nullptr;
    return ZIRK_OK;
}

// --- The cache of bank headers, shared by all sounds of a system. Each sound holds a reference to the entry of its
// bank.

QPK5CacheEntry *CodecQPK5::cacheFetch(const ZIRK_GUID &guid)
{
    constexpr ZIRK_GUID kNoGuid = {};
    if (!mSystem || guid == kNoGuid)
        return nullptr;
    SystemCrit lock(mSystem, CRIT_SAMPLEBANK);
    for (QPK5CacheEntry *entry : mSystem->mQPK5CacheList)
        if (entry->mGUID == guid)
        {
            ++entry->mRefCount;
            return entry;
        }
    return nullptr;
}

ZIRK_RESULT CodecQPK5::cacheAdd(QPK5CacheEntry *cache)
{
    ZIRK_CHECK(cache->mRefCount == 0);
    SystemCrit lock(mSystem, CRIT_SAMPLEBANK, mSystem);
    if (mSystem)
        ZIRK_TRY(mSystem->mQPK5CacheList.pushFront(cache));
    cache->mRefCount = 1;
    return ZIRK_OK;
}

bool CodecQPK5::cacheRemove(QPK5CacheEntry *cache)
{
    SystemCrit lock(mSystem, CRIT_SAMPLEBANK, mSystem && mSystem->mInitialized);
    ZIRK_CHECK(cache->mRefCount != 0);
    if (--cache->mRefCount)
        return false;
    IntrusiveList<QPK5CacheEntry>::unlink(cache);
    return true;
}

// --- Information about the subsounds

ZIRK_RESULT CodecQPK5::getWaveFormatInternal(int subsound, ZIRK_CODEC_WAVEFORMAT *format)
{
    ZIRK_ASSERT_TEXT(hasSubSound(subsound), "index < mCache->mNumSubSounds", ZIRK_ERR_BAD_ARGUMENT);
    *format = mCache->getWaveFormat(indexInBank(subsound));
    return ZIRK_OK;
}

ZIRK_RESULT CodecQPK5::soundCreateInternal(int subsound, ZIRK_SOUND *soundI)
{
    ZIRK_ASSERT_TEXT(hasSubSound(subsound), "index < mCache->mNumSubSounds", ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(soundI, ZIRK_ERR_BAD_ARGUMENT);
    return mCache->addSyncPoints(indexInBank(subsound), soundI, subsound);
}

ZIRK_RESULT CodecQPK5::getMetaDataInternal(int subsound, const void **data, uint32_t *length)
{
    ZIRK_ASSERT_TEXT(hasSubSound(subsound), "index < mCache->mNumSubSounds", ZIRK_ERR_BAD_ARGUMENT);
    const std::span<const uint8_t> codecData = mCache->getCodecData(indexInBank(subsound));
    if (!codecData.empty())
    {
        *data = codecData.data();
        *length = uint32_t(codecData.size());
    }
    return ZIRK_OK;
}

ZIRK_RESULT CodecQPK5::canPointInternal()
{
    if (mCache->mFormat != QPK5_FORMAT_PCM16)
    {
        CODEC_ERROR("Cannot ZIRK_OPENMEMORY_POINT non-PCM data.\n");
        return ZIRK_ERR_POINT_NEEDS_PCM;
    }
    if (mCache->mBigEndian)
    {
        CODEC_ERROR("Cannot ZIRK_OPENMEMORY_POINT big endian PCM data on little endian platform or vice versa.\n");
        return ZIRK_ERR_POINT_NEEDS_PCM;
    }
    return ZIRK_OK;
}

// --- Reading

ZIRK_RESULT CodecQPK5::readInternal(void *buffer, unsigned int frames, unsigned int *framesRead)
{
    *framesRead = 0;
    ZIRK_ASSERT(mDecoder, ZIRK_ERR_INTERNAL_FAULT);
    // Stops at the end of the sound, because the data of the next sound follow directly.
    const uint32_t framesToRead = std::min(frames, mSamplesLeft);
    ZIRK_REQUIRE(framesToRead, ZIRK_ERR_FILE_EOF);
    const ZIRK_RESULT result = mDecoder->read(buffer, framesToRead, framesRead);
    mSamplesLeft -= *framesRead;
    return result;
}

ZIRK_RESULT CodecQPK5::setPositionInternal(int subsound, unsigned int position, ZIRK_TIMEUNIT positionType)
{
    ZIRK_ASSERT_TEXT(hasSubSound(subsound), "index < mCache->mNumSubSounds", ZIRK_ERR_BAD_ARGUMENT);
    const uint64_t dataOffset = mCache->getDataOffset(indexInBank(subsound));
    if (mDecoder)
    {
        ZIRK_REQUIRE(dataOffset <= INT32_MAX, ZIRK_ERR_BAD_POSITION);
        const ZIRK_CODEC_WAVEFORMAT format = mCache->getWaveFormat(indexInBank(subsound));
        const uint32_t startFrame = positionType == ZIRK_TIMEUNIT_PCM ? position : framesInBytes(format, position);
        mSamplesLeft = format.lengthpcm - std::min(startFrame, format.lengthpcm);
        mDecoder->mDataOffset = uint32_t(dataOffset);
        return mDecoder->setPosition(0, position, positionType);
    }
    ZIRK_CHECK(positionType == ZIRK_TIMEUNIT_RAWBYTES);
    ZIRK_REQUIRE(dataOffset + position <= INT32_MAX, ZIRK_ERR_BAD_POSITION);
    return mFile->seek(int64_t(dataOffset + position), SEEK_FROM_START);
}

ZIRK_RESULT CodecQPK5::resetInternal()
{
    return mDecoder ? mDecoder->reset() : ZIRK_OK;
}
