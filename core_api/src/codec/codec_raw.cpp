#include "codec/codec_raw.h"
#include "codec/pcm.h"
#include "file/file.h"

constexpr uint32_t kRawBlockFrames = 256; // number of frames that a decoder reads in one step

const ZIRK_CODEC_DESCRIPTION_EX *CodecRaw::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description =
        describeCodec<CodecRaw>("ZIRK Raw Codec", ZIRK_SOUND_TYPE_RAW, ZIRK_TIMEUNIT_PCM | ZIRK_TIMEUNIT_RAWBYTES);
    return &description;
}

ZIRK_RESULT CodecRaw::openInternal(ZIRK_MODE, ZIRK_CREATESOUNDEXINFO *exinfo)
{
    mType = ZIRK_SOUND_TYPE_RAW;
    ZIRK_LOG(ZIRK_DEBUG_TYPE_CODEC, "CodecRaw", __func__, "attempting to open as RAW..\n");
    ZIRK_REQUIRE(exinfo, ZIRK_ERR_FORMAT);
    ZIRK_TRY(mFile->getSize(&mWaveFormat.lengthbytes));
    if (!bytesPerSample(exinfo->format))
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "CodecRaw", __func__, "ERROR - only PCM data allowed.\n");
        return ZIRK_ERR_FORMAT;
    }
    mWaveFormat.format = exinfo->format;
    mWaveFormat.channels = exinfo->numchannels;
    mWaveFormat.frequency = exinfo->defaultfrequency;
    mWaveFormat.lengthpcm = framesInBytes(mWaveFormat, mWaveFormat.lengthbytes);
    waveformat = &mWaveFormat;
    return ZIRK_OK;
}

ZIRK_RESULT CodecRaw::readInternal(void *buffer, unsigned int frames, unsigned int *framesRead)
{
    return readPCM(*this, !has(POOLED), buffer, frames, framesRead);
}

ZIRK_RESULT CodecRaw::setPositionInternal(int, unsigned int position, ZIRK_TIMEUNIT unit)
{
    return seekPCM(*this, position, unit);
}

ZIRK_RESULT CodecRaw::canPointInternal()
{
    if (mWaveFormat.format != ZIRK_SOUND_FORMAT_PCM8)
        return ZIRK_OK;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "CodecRaw", __func__,
             "Cannot ZIRK_OPENMEMORY_POINT PCM8 data because it requires converting from unsigned to signed.\n");
    return ZIRK_ERR_POINT_NEEDS_PCM;
}

ZIRK_RESULT CodecRaw::getContextInfo(ZIRK_CODEC_STATE *, int, CodecContextInfo *info)
{
    info->size = 0;
    info->blockLength = kRawBlockFrames;
    return ZIRK_OK;
}
