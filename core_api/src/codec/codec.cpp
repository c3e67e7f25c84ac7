// Some codecs can only decode whole blocks. They decode a block into the staging buffer, from which read() copies as
// many frames as the caller wants.
#include "codec/codec.h"
#include "core/systemcore.h"
#include "file/file.h"
#include "runtime/give.h"

#include <algorithm>
#include <cstring>

constexpr uint32_t kMinimumObjectBytes = 384; // plugins may rely on an object of at least this size

#define CODEC_LOG(...) ZIRK_LOG(ZIRK_DEBUG_TYPE_CODEC, "Codec", __func__, __VA_ARGS__)

uint32_t Codec::objectSize(const ZIRK_CODEC_DESCRIPTION_EX &description)
{
    return std::max({description.mSize, uint32_t(sizeof(Codec)), kMinimumObjectBytes});
}

Codec *Codec::construct(void *memory, const ZIRK_CODEC_DESCRIPTION_EX &description, SystemCore *system)
{
    Codec *const codec =
        description.mObjectFunctions ? description.mObjectFunctions->construct(memory) : new (memory) Codec();
    codec->mDescription = description;
    if (!description.getwaveformat)
        codec->mDescription.getwaveformat = defaultGetWaveFormat;
    codec->mSystem = system;
    codec->functions = &kCodecServices;
    return codec;
}

ZIRK_RESULT Codec::create(const ZIRK_CODEC_DESCRIPTION_EX &description, SystemCore *system, Codec **codec)
{
    void *const memory = MemPool::global().calloc(objectSize(description));
    ZIRK_REQUIRE(memory, ZIRK_ERR_NO_MEMORY);
    *codec = construct(memory, description, system);
    return ZIRK_OK;
}

void Codec::releaseBuffers()
{
    if (mDecoder)
    {
        if (mDecoder->mFile == mFile) // release() must not close the file of this codec
            mDecoder->mFile = nullptr;
        mDecoder->release();
        mDecoder = nullptr;
    }
    unbind();
    if (mStaging)
        CODEC_LOG("Free PCM Buffer\n");
    mStaging.reset();
    mContext.reset();
}

ZIRK_RESULT Codec::copyHostMemory()
{
    ZIRK_CODEC_WAVEFORMAT format;
    ZIRK_TRY(getWaveFormat(std::max(mSubSoundIndex, 0), &format));
    return mFile ? mFile->copyHostMemory(mDecoder ? mDecoder->mDataOffset : mDataOffset, format.lengthbytes) : ZIRK_OK;
}

ZIRK_RESULT Codec::release()
{
    releaseBuffers();
    const ZIRK_RESULT result = mDescription.close ? mDescription.close(this) : ZIRK_OK;
    if (mFile)
    {
        CODEC_LOG("Close file (mFile = %p)\n", static_cast<void *>(mFile));
        mFile->close();
        PoolDelete()(std::exchange(mFile, nullptr));
    }
    const CodecObjectFunctions *const object = mDescription.mObjectFunctions;
    void *memory = this;
    if (object)
        memory = object->destroy(this);
    else
        this->~Codec();
    MemPool::global().free(memory);
    CODEC_LOG("done\n");
    ZIRK_TRY(result);
    return ZIRK_OK;
}

ZIRK_RESULT Codec::defaultGetWaveFormat(ZIRK_CODEC_STATE *state, int index, ZIRK_CODEC_WAVEFORMAT *format)
{
    const Codec *const codec = static_cast<Codec *>(state);
    ZIRK_REQUIRE(index >= 0 && index < std::max(codec->numsubsounds, 1), ZIRK_ERR_BAD_ARGUMENT);
    if (!codec->waveformat)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "Codec", __func__,
                 "CODEC ERROR : Plugin (%s) does not have a valid waveformat.\n", codec->mDescription.name);
        return ZIRK_ERR_PLUGIN_OTHER;
    }
    *format = codec->waveformat[index];
    return ZIRK_OK;
}

ZIRK_RESULT Codec::getWaveFormat(int index, ZIRK_CODEC_WAVEFORMAT *format)
{
    *format = {};
    return mDescription.getwaveformat(this, index, format);
}

void Codec::logWrongId(const char *codec, const char *id, const char *idSuffix, const uint8_t *found) const
{
    const auto toPrintable = [&](int i) { return found[i] && found[i] < 0x80 ? found[i] : '?'; };
    ZIRK_LOG(mFile->failureLogLevel(), codec, "openInternal", "'%s'%s ID check failed [%c%c%c%c]\n", id, idSuffix,
             toPrintable(0), toPrintable(1), toPrintable(2), toPrintable(3));
}

ZIRK_RESULT Codec::allocateContext(uint32_t bytes)
{
    if (!bytes)
        return ZIRK_OK;
    mContext = makeAlignedArray<uint8_t>(bytes);
    return mContext ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
}

ZIRK_RESULT Codec::allocateStaging(uint32_t samples, int channels, ZIRK_SOUND_FORMAT format)
{
    const uint64_t bytes = uint64_t(samples) * uint32_t(channels) * std::max(bytesPerSample(format), 1u);
    if (bytes > mStagingBytes || !mStaging)
    {
        mStaging = makeAlignedArray<uint8_t>(bytes);
        ZIRK_REQUIRE(mStaging, ZIRK_ERR_NO_MEMORY);
        mStagingBytes = bytes;
    }
    mStagingBlockFrames = samples;
    clearStaging();
    return ZIRK_OK;
}

// When the caller wants whole blocks, the codec writes them directly into the caller's buffer, not into the staging
// buffer.
ZIRK_RESULT Codec::read(void *buffer, uint32_t samples, uint32_t *samplesRead)
{
    ZIRK_CODEC_WAVEFORMAT format;
    ZIRK_TRY(getWaveFormat(mSubSoundIndex, &format));
    const uint32_t frameBytes = uint32_t(format.channels) * std::max(bytesPerSample(format.format), 1u);

    mHasBeenRead = true;
    uint8_t *const out = static_cast<uint8_t *>(buffer);
    uint32_t totalRead = 0;
    ZIRK_RESULT result = ZIRK_OK;
    while (totalRead < samples && result == ZIRK_OK)
    {
        if (mFile)
            // Reads fail after the next kMaxUnplayableBytes, if the file can't seek. Without this limit, a radio
            // station that sends data without a single frame would keep the codec busy for ever.
            mFile->limitUnplayableBytes();
        const uint32_t framesLeft = samples - totalRead;
        uint8_t *const destination = out ? out + uint64_t(totalRead) * frameBytes : nullptr;
        uint32_t framesRead = 0;
        if (mStaging && (framesLeft < mStagingBlockFrames || mStagingReadFrames < mStagingDecodedFrames || !out))
        {
            if (mStagingReadFrames == mStagingDecodedFrames)
            {
                clearStaging();
                result = mDescription.read(this, mStaging.get(), mStagingBlockFrames, &mStagingDecodedFrames);
                mStagingDecodedFrames = std::min(mStagingDecodedFrames, mStagingBlockFrames);
            }
            framesRead = std::min(framesLeft, mStagingDecodedFrames - mStagingReadFrames);
            if (destination)
                std::memcpy(destination, mStaging.get() + uint64_t(mStagingReadFrames) * frameBytes,
                            uint64_t(framesRead) * frameBytes);
            mStagingReadFrames += framesRead;
            // The last block may still have frames: return ZIRK_ERR_FILE_EOF only after all of them were read.
            if (result == ZIRK_ERR_FILE_EOF && framesRead)
                result = ZIRK_OK;
        }
        else
        {
            const uint32_t framesToRead =
                mStaging ? framesLeft / mStagingBlockFrames * mStagingBlockFrames : framesLeft;
            result = mDescription.read(this, destination, framesToRead, &framesRead);
            framesRead = std::min(framesRead, framesToRead);
        }
        totalRead += framesRead;
        if (!framesRead)
            break;
    }

    if (totalRead && mFile)
        getMetadataFromFile();
    give(samplesRead, totalRead);
    return result;
}

// Converts `position` from `unit` to one of `seekUnits`, the time units in which the codec can seek. If the codec can
// only seek to whole milliseconds, the new position may lie before the target: `framesToSkip` gets the number of frames
// between them. PCMBYTES can only be converted for uncompressed samples.
static ZIRK_RESULT convertPosition(const ZIRK_CODEC_WAVEFORMAT &format, ZIRK_TIMEUNIT seekUnits, uint32_t *position,
                                   ZIRK_TIMEUNIT *unit, uint32_t *framesToSkip)
{
    if (*unit & seekUnits)
        return ZIRK_OK;
    const uint64_t frameBytes = bytesPerFrame(format);
    uint64_t newPosition = *position;
    if (*unit == ZIRK_TIMEUNIT_MS)
        newPosition = uint64_t(*position) * uint32_t(format.frequency) / 1000;
    else if (*unit == ZIRK_TIMEUNIT_PCMBYTES && frameBytes)
        newPosition = *position / frameBytes;
    else if (*unit != ZIRK_TIMEUNIT_PCM)
        return ZIRK_ERR_FORMAT;

    if (seekUnits & ZIRK_TIMEUNIT_PCM)
        *unit = ZIRK_TIMEUNIT_PCM;
    else if (seekUnits & ZIRK_TIMEUNIT_PCMBYTES && frameBytes)
    {
        newPosition *= frameBytes;
        *unit = ZIRK_TIMEUNIT_PCMBYTES;
    }
    else if (seekUnits & ZIRK_TIMEUNIT_MS && format.frequency > 0)
    {
        const uint32_t frequency = uint32_t(format.frequency);
        const uint64_t ms =
            ((newPosition + 1) * 1000 - 1) / frequency; // the last ms that begins at or before the target
        *framesToSkip = uint32_t(newPosition - ms * frequency / 1000);
        newPosition = ms;
        *unit = ZIRK_TIMEUNIT_MS;
    }
    else
        return ZIRK_ERR_FORMAT;
    *position = uint32_t(std::min<uint64_t>(newPosition, UINT32_MAX));
    return ZIRK_OK;
}

ZIRK_RESULT Codec::setPosition(int subsound, uint32_t position, ZIRK_TIMEUNIT unit)
{
    ZIRK_REQUIRE(!numsubsounds || subsound < numsubsounds, ZIRK_ERR_BAD_POSITION);
    if (!mDescription.setposition) // a codec that can't seek is still at the start, if nothing was read yet
        return subsound <= 0 && !position && !mHasBeenRead ? ZIRK_OK : ZIRK_ERR_NOT_SUPPORTED;
    if (subsound < 0)
        subsound = std::max(mSubSoundIndex, 0);
    ZIRK_CODEC_WAVEFORMAT format;
    ZIRK_TRY(getWaveFormat(numsubsounds ? subsound : 0, &format));
    if (mDecoder && subsound != mSubSoundIndex)
    {
        // Detaches mDecoder from the old subsound, and attaches it to the new one. Until this has succeeded, there is
        // no current subsound. Otherwise this codec and mDecoder could have different formats after a failure.
        mSubSoundIndex = -1;
        ZIRK_TRY(mDecoder->unbind());
        *mDecoder->waveformat = format;
        ZIRK_TRY(mDecoder->bind(this, format.channels, format.frequency, subsound));
        mSubSoundIndex = subsound;
    }

    // Some codecs can only seek to the start of a millisecond or of a block. `framesToSkip` is the number of frames
    // from this start to the target.
    uint32_t framesToSkip = 0;
    ZIRK_TRY(convertPosition(format, mDescription.timeunits, &position, &unit, &framesToSkip));
    if (unit == ZIRK_TIMEUNIT_PCM && mStaging && format.pcmblocksize)
    {
        framesToSkip = position % format.pcmblocksize;
        position -= framesToSkip;
    }
    clearStaging();
    const ZIRK_RESULT result = mDescription.setposition(this, subsound, position, unit);
    ZIRK_REQUIRE(result == ZIRK_OK || result == ZIRK_ERR_FILE_EOF, result);
    mSubSoundIndex = subsound;
    while (framesToSkip)
    {
        uint32_t skippedFrames = 0;
        const ZIRK_RESULT skipResult = read(nullptr, framesToSkip, &skippedFrames);
        ZIRK_REQUIRE(skipResult == ZIRK_OK || skipResult == ZIRK_ERR_FILE_EOF, skipResult);
        if (!skippedFrames)
            break;
        framesToSkip -= skippedFrames;
    }
    return ZIRK_OK;
}

ZIRK_RESULT Codec::getLength(uint32_t *length, ZIRK_TIMEUNIT unit)
{
    *length = 0;
    if (unit == ZIRK_TIMEUNIT_RAWBYTES)
    {
        ZIRK_CODEC_WAVEFORMAT format;
        ZIRK_TRY(getWaveFormat(std::max(mSubSoundIndex, 0), &format));
        *length = format.lengthbytes;
        return ZIRK_OK;
    }
    ZIRK_REQUIRE(mDescription.getlength, ZIRK_ERR_NOT_SUPPORTED);
    return mDescription.getlength(this, length, unit);
}

ZIRK_RESULT Codec::getPosition(uint32_t *position, ZIRK_TIMEUNIT unit)
{
    *position = 0;
    if (unit == ZIRK_TIMEUNIT_RAWBYTES && mFile)
    {
        ZIRK_TRY(mFile->tell(position));
        // Positions count from the start of the sound's data; in a container, from the start of the current subsound's
        // data.
        *position -= std::min(*position, mDecoder ? mDecoder->mDataOffset : mDataOffset);
        return ZIRK_OK;
    }
    ZIRK_REQUIRE(mDescription.getposition && mDescription.timeunits & unit, ZIRK_ERR_NOT_SUPPORTED);
    return mDescription.getposition(this, position, unit);
}

ZIRK_RESULT Codec::reset()
{
    clearStaging();
    return mDescription.reset ? mDescription.reset(this) : ZIRK_OK;
}

ZIRK_RESULT Codec::bind(Codec *source, int channels, int frequency, int subsound)
{
    if (!mDescription.bind)
        return ZIRK_OK;
    ZIRK_TRY(mDescription.bind(this, channels, frequency, subsound, mContext.get(), source));
    mFlags |= BOUND;
    return ZIRK_OK;
}

ZIRK_RESULT Codec::unbind()
{
    if (!has(BOUND))
        return ZIRK_OK;
    mFlags &= ~BOUND;
    return mDescription.unbind ? mDescription.unbind(this) : ZIRK_OK;
}

// Adds the tag under a lock, because the host may read the tags while a stream receives new ones.
ZIRK_RESULT Codec::metaData(ZIRK_TAGTYPE type, const char *name, const void *data, uint32_t length,
                            ZIRK_TAGDATATYPE dataType, bool isUnique)
{
    SystemCrit lock{mSystem, CRIT_NET_METADATA, mSystem && mSystem->mInitialized};
    if (!mTags)
        mTags = make<Metadata>();
    ZIRK_REQUIRE(mTags, ZIRK_ERR_NO_MEMORY);
    return mTags->addTag(type, name, data, length, dataType, isUnique);
}

ZIRK_RESULT Codec::getMetadataFromFile()
{
    Metadata *receivedTags = nullptr;
    const ZIRK_RESULT result = mFile ? mFile->getMetadata(&receivedTags) : ZIRK_ERR_TAG_MISSING;
    if (result == ZIRK_ERR_TAG_MISSING)
        return ZIRK_OK;
    ZIRK_TRY(result);
    Owned<Metadata> tags(receivedTags);
    SystemCrit lock{mSystem, CRIT_NET_METADATA};
    if (mTags)
        return mTags->add(*tags);
    mTags = std::move(tags);
    return ZIRK_OK;
}
