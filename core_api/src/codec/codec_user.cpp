/*
 * Describes a sound by the format that the caller passes in `exinfo`: opening copies it to
 * `mWaveFormat`, and reading reports all requested frames as read without touching the buffer.
 */
#include "codec/codec_user.h"
#include "file/file.h"

#define CODEC_LOG(...) ZIRK_LOG(ZIRK_DEBUG_TYPE_CODEC, "CodecUser", __func__, __VA_ARGS__)

const ZIRK_CODEC_DESCRIPTION_EX *CodecUser::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description =
        describeCodec<CodecUser>("ZIRK User Reader Codec", ZIRK_SOUND_TYPE_USER, ZIRK_TIMEUNIT_PCM);
    return &description;
}

ZIRK_RESULT CodecUser::openInternal(ZIRK_MODE, ZIRK_CREATESOUNDEXINFO *exinfo)
{
    mType = ZIRK_SOUND_TYPE_USER;
    CODEC_LOG("attempting to open user codec..\n");
    // Without `exinfo` there is no format to copy. Formats for which bytesPerSample() returns 0
    // are refused too.
    ZIRK_REQUIRE(exinfo && bytesPerSample(exinfo->format), ZIRK_ERR_FORMAT);
    ZIRK_TRY(mFile->getSize(&mWaveFormat.lengthbytes));
    mWaveFormat.format = exinfo->format;
    mWaveFormat.channels = exinfo->numchannels;
    mWaveFormat.frequency = exinfo->defaultfrequency;
    // `mWaveFormat` is passed in here, so its format and channels must be set first.
    mWaveFormat.lengthpcm = framesInBytes(mWaveFormat, exinfo->length);
    waveformat = &mWaveFormat;
    CODEC_LOG("Done.  format = %d, channels %d, frequency %d, lengthpcm %d\n", mWaveFormat.format, mWaveFormat.channels,
              mWaveFormat.frequency, int(mWaveFormat.lengthpcm));
    return ZIRK_OK;
}

ZIRK_RESULT CodecUser::readInternal(void *, unsigned int frames, unsigned int *framesRead)
{
    *framesRead = frames;
    return ZIRK_OK;
}
