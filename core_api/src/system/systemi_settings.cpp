// The settings of the host, before and after init, and statistics about the engine's work.
#include "file/net.h"
#include "runtime/give.h"
#include "runtime/global.h"
#include "system/systemi.h"

#include <cmath>
#include <cstddef>
#include <cstring>

constexpr int kMinMixerRate = 8000;
constexpr int kMaxMixerRate = 192000;
constexpr int kMaxCodecs = 65535; // limit for each kind of codec
constexpr uint32_t kMaxDecodeBufferMs = 30000;
// Size of ZIRK_ADVANCEDSETTINGS in its first version.
constexpr int kFirstVersionSize = offsetof(ZIRK_ADVANCEDSETTINGS, randomSeed);

// ------------------------------------------------------------------------------------------ advanced settings

static ZIRK_RESULT checkAdvancedSettingsSize(const char *function, int cbSize, int minSize)
{
    if (cbSize >= minSize && cbSize <= int(sizeof(ZIRK_ADVANCEDSETTINGS)) && cbSize % 4 == 0)
        return ZIRK_OK;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "SystemI", function,
             "Advanced settings has invalid cbSize = %d. Must be set to sizeof(ZIRK_ADVANCEDSETTINGS).\n", cbSize);
    return ZIRK_ERR_BAD_ARGUMENT;
}

static bool isWithin(int value, int lowest, int highest)
{
    return value >= lowest && value <= highest;
}

static ZIRK_RESULT checkAdvancedSettingsRanges(const ZIRK_ADVANCEDSETTINGS &s)
{
    for (int count :
         {s.maxMPEGCodecs, s.maxADPCMCodecs, s.maxXMACodecs, s.maxVorbisCodecs, s.maxAT9Codecs, s.maxZADPCMCodecs})
        ZIRK_REQUIRE(isWithin(count, 0, kMaxCodecs), ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(s.maxOpusCodecs >= 0, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(isWithin(s.maxSpatialObjects, -1, 65535), ZIRK_ERR_BAD_ARGUMENT);
    if (!std::isfinite(s.vol0virtualvol))
        ZIRK_TRY(ZIRK_ERR_BAD_FLOAT);
    ZIRK_REQUIRE(s.distanceFilterCenterFreq >= 10.0f && s.distanceFilterCenterFreq <= 22050.0f, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(s.vol0virtualvol == -1.0f || (s.vol0virtualvol >= 0.0f && s.vol0virtualvol <= 1.0f),
                 ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(isWithin(s.ASIONumChannels, 0, ZIRK_MAX_CHANNEL_WIDTH), ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(isWithin(s.DSPBufferPoolSize, 1, 65535), ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(isWithin(s.resamplerMethod, 1, 4), ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(isWithin(s.reverb3Dinstance, 0, ZIRK_REVERB_MAXINSTANCES - 1), ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(isWithin(s.maxConvolutionThreads, 1, 3), ZIRK_ERR_BAD_ARGUMENT);
    return ZIRK_OK;
}

static void logSettings(const ZIRK_ADVANCEDSETTINGS &s)
{
#define LOG_FIELD(field, format)                                                                                       \
    if (s.field != 0)                                                                                                  \
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "SystemI", "setAdvancedSettings", "mAdvancedSettings.%-24s = " format "\n", #field, \
             s.field)
    LOG_FIELD(cbSize, "%d");
    LOG_FIELD(maxMPEGCodecs, "%d");
    LOG_FIELD(maxADPCMCodecs, "%d");
    LOG_FIELD(maxXMACodecs, "%d");
    LOG_FIELD(maxVorbisCodecs, "%d");
    LOG_FIELD(maxAT9Codecs, "%d");
    LOG_FIELD(maxZADPCMCodecs, "%d");
    LOG_FIELD(ASIONumChannels, "%d");
    for (int i = 0; s.ASIOSpeakerList && i < s.ASIONumChannels; ++i)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "SystemI", "setAdvancedSettings",
                 "mAdvancedSettings.ASIOSpeakerList[%d]       = %d\n", i, s.ASIOSpeakerList[i]);
    LOG_FIELD(vol0virtualvol, "%f");
    LOG_FIELD(defaultDecodeBufferSize, "%u");
    LOG_FIELD(profilePort, "%hu");
    LOG_FIELD(geometryMaxFadeTime, "%u");
    LOG_FIELD(distanceFilterCenterFreq, "%f");
    LOG_FIELD(reverb3Dinstance, "%d");
    LOG_FIELD(DSPBufferPoolSize, "%d");
    LOG_FIELD(resamplerMethod, "%d");
    LOG_FIELD(randomSeed, "%u");
    LOG_FIELD(maxConvolutionThreads, "%d");
    LOG_FIELD(maxOpusCodecs, "%d");
    LOG_FIELD(maxSpatialObjects, "%d");
#undef LOG_FIELD
}

// Sets the advanced settings. Only reads and writes the fields within `cbSize`, because the host may have been built
// with a shorter version of the struct.
ZIRK_RESULT SystemI::setAdvancedSettings(ZIRK_ADVANCEDSETTINGS *settings)
{
    ZIRK_REQUIRE(settings, ZIRK_ERR_BAD_ARGUMENT);
    const int size = settings->cbSize;
    ZIRK_TRY(checkAdvancedSettingsSize("setAdvancedSettings", size, kFirstVersionSize));

    ZIRK_ADVANCEDSETTINGS newSettings = mAdvancedSettings;
    memcpy(&newSettings, settings, size);
    // If one of the following fields is 0, or the decode buffer is too long, the current setting stays.
    if (newSettings.distanceFilterCenterFreq < 0.0001f)
        newSettings.distanceFilterCenterFreq = mAdvancedSettings.distanceFilterCenterFreq;
    if (newSettings.defaultDecodeBufferSize == 0 || newSettings.defaultDecodeBufferSize > kMaxDecodeBufferMs)
        newSettings.defaultDecodeBufferSize = mAdvancedSettings.defaultDecodeBufferSize;
    for (auto field : {&ZIRK_ADVANCEDSETTINGS::DSPBufferPoolSize, &ZIRK_ADVANCEDSETTINGS::resamplerMethod,
                       &ZIRK_ADVANCEDSETTINGS::maxConvolutionThreads})
        if (newSettings.*field == 0)
            newSettings.*field = mAdvancedSettings.*field;
    ZIRK_TRY(checkAdvancedSettingsRanges(newSettings));

    memcpy(settings, &newSettings, size);
    mAdvancedSettings = newSettings;
    logSettings(newSettings);
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::getAdvancedSettings(ZIRK_ADVANCEDSETTINGS *settings)
{
    ZIRK_REQUIRE(settings, ZIRK_ERR_BAD_ARGUMENT);
    const int size = settings->cbSize;
    // The struct must at least contain the fields up to the speaker list. The pointer to this list stays as it is,
    // because the memory of the list belongs to the caller.
    ZIRK_TRY(checkAdvancedSettingsSize("getAdvancedSettings", size, offsetof(ZIRK_ADVANCEDSETTINGS, vol0virtualvol)));
    ZIRK_REQUIRE(isWithin(settings->ASIONumChannels, 0, ZIRK_MAX_CHANNEL_WIDTH), ZIRK_ERR_BAD_ARGUMENT);
    int *speakerList = settings->ASIOSpeakerList;
    memcpy(settings, &mAdvancedSettings, size);
    settings->cbSize = size;
    settings->ASIOSpeakerList = speakerList;
    return ZIRK_OK;
}

// ------------------------------------------------------------------------------------------------- the mixer

ZIRK_RESULT SystemI::setDSPBufferSize(unsigned int bufferlength, int numbuffers)
{
    ZIRK_REQUIRE(!mInitialized && !mReconfigureThread, ZIRK_ERR_AFTER_INIT);
    ZIRK_REQUIRE(bufferlength > 0 && numbuffers >= 2, ZIRK_ERR_BAD_ARGUMENT);
    const uint64_t roundedLength = (uint64_t(bufferlength) + 3) & ~uint64_t(3);
    ZIRK_REQUIRE(roundedLength * uint64_t(numbuffers) < 0x80000000, ZIRK_ERR_BAD_ARGUMENT);
    if (roundedLength != bufferlength)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "SystemI", "setDSPBufferSize",
                 "Requested DSP buffer size %d is not a multiple of 4, using buffer size %d instead.\n",
                 int(bufferlength), int(roundedLength));
    mDSPBlockSize = uint32_t(roundedLength);
    mDSPBufferLength = uint32_t(roundedLength) * uint32_t(numbuffers);
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::setSoftwareFormat(int samplerate, ZIRK_SPEAKERMODE speakermode, int numrawspeakers)
{
    ZIRK_REQUIRE(!mInitialized && !mReconfigureThread, ZIRK_ERR_AFTER_INIT);
    ZIRK_REQUIRE(samplerate == 0 || isWithin(samplerate, kMinMixerRate, kMaxMixerRate), ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(speakermode >= ZIRK_SPEAKERMODE_DEFAULT && speakermode < ZIRK_SPEAKERMODE_MAX, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(speakermode != ZIRK_SPEAKERMODE_RAW || numrawspeakers > 0, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(numrawspeakers <= ZIRK_MAX_CHANNEL_WIDTH, ZIRK_ERR_CHANNEL_LIMIT);
    if (samplerate)
        mDSPSampleRate = samplerate;
    mSpeakerMode = speakermode;
    mSpeakerModeChannels = speakermode == ZIRK_SPEAKERMODE_RAW ? numrawspeakers : speakerModeChannels(speakermode);
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::getSoftwareFormat(int *samplerate, ZIRK_SPEAKERMODE *speakermode, int *numrawspeakers)
{
    give(samplerate, mDSPSampleRate);
    give(speakermode, mSpeakerMode);
    give(numrawspeakers, mSpeakerModeChannels);
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::setSoftwareChannels(int numsoftwarechannels)
{
    ZIRK_REQUIRE(numsoftwarechannels >= 0, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(!mInitialized, ZIRK_ERR_AFTER_INIT);
    mSoftwareChannels = numsoftwarechannels;
    return ZIRK_OK;
}

// -------------------------------------------------------------------------------------------- streams and files

ZIRK_RESULT SystemI::setStreamBufferSize(unsigned int size, unsigned int unit)
{
    ZIRK_REQUIRE(size > 0, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(unit == ZIRK_TIMEUNIT_MS || unit == ZIRK_TIMEUNIT_PCM || unit == ZIRK_TIMEUNIT_PCMBYTES ||
                     unit == ZIRK_TIMEUNIT_RAWBYTES,
                 ZIRK_ERR_BAD_ARGUMENT);
    // Other threads read both values when they open sounds, so they must not see a new size with the old unit. Before
    // init, no other thread reads the values, and no lock is needed.
    SystemCrit lock{this, CRIT_STREAM_LIST, mInitialized};
    mStreamBufferSize = size;
    mStreamBufferUnit = unit;
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::getStreamBufferSize(unsigned int *size, unsigned int *unit)
{
    SystemCrit lock{this, CRIT_STREAM_LIST, mInitialized};
    give(size, mStreamBufferSize);
    give(unit, mStreamBufferUnit);
    return ZIRK_OK;
}

// Sets the callbacks with which the engine reads files. If necessary ones are missing, the engine reads files from the
// disk itself.
ZIRK_RESULT SystemI::setFileSystem(ZIRK_FILE_OPEN_CALLBACK useropen, ZIRK_FILE_CLOSE_CALLBACK userclose,
                                   ZIRK_FILE_READ_CALLBACK userread, ZIRK_FILE_SEEK_CALLBACK userseek,
                                   ZIRK_FILE_ASYNCREAD_CALLBACK userasyncread,
                                   ZIRK_FILE_ASYNCCANCEL_CALLBACK userasynccancel, int blockalign)
{
    const FileCallbacks callbacks = {useropen, userclose, userread, userseek, userasyncread, userasynccancel};
    const SystemCrit lock(this, CRIT_SETTINGS);
    mHostFileSystem.callbacks = callbacks.isComplete() ? callbacks : FileCallbacks();
    if (blockalign >= 0)
        mHostFileSystem.blockSize = uint32_t(blockalign);
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::attachFileSystem(ZIRK_FILE_OPEN_CALLBACK useropen, ZIRK_FILE_CLOSE_CALLBACK userclose,
                                      ZIRK_FILE_READ_CALLBACK userread, ZIRK_FILE_SEEK_CALLBACK userseek)
{
    const SystemCrit lock(this, CRIT_SETTINGS);
    // The engine reads files itself, and calls these callbacks afterwards.
    mHostFileSystem.observer = {useropen, userclose, userread, userseek};
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::setNetworkProxy(const char *proxy)
{
    return ZIRK_Net_SetProxy(proxy);
}

ZIRK_RESULT SystemI::getNetworkProxy(char *proxy, int proxylen)
{
    return ZIRK_Net_GetProxy(proxy, proxylen);
}

ZIRK_RESULT SystemI::setNetworkTimeout(int timeout)
{
    return ZIRK_Net_SetTimeout(timeout);
}

ZIRK_RESULT SystemI::getNetworkTimeout(int *timeout)
{
    return ZIRK_Net_GetTimeout(timeout);
}

// ------------------------------------------------------------------------------------------------ the host

// Sets the callback, and waits until running calls of the old callback have returned. Afterwards the host may free the
// data of the old callback. This function does not wait if it is called inside another call of the engine, because that
// call may hold a lock that the callback needs.
ZIRK_RESULT SystemI::setCallback(ZIRK_SYSTEM_CALLBACK callback, ZIRK_SYSTEM_CALLBACK_TYPE callbackmask)
{
    gGlobal.mHostCallbacks.set(mSystemIndex, callback, callbackmask, /*waits*/ !isInsideCall());
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::setUserData(void *userdata)
{
    gGlobal.mHostCallbacks.setUserData(mSystemIndex, userdata);
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::getUserData(void *&userdata)
{
    userdata = gGlobal.mHostCallbacks.userData(mSystemIndex);
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::getCPUUsage(ZIRK_CPU_USAGE &usage)
{
    mMixerMeter.getCPUUsage(&usage.dsp);
    mStreamMeter.getCPUUsage(&usage.stream);
    if (!mHasStreams)
        usage.stream = 0;
    mGeometryMeter.getCPUUsage(&usage.geometry);
    mUpdateMeter.getCPUUsage(&usage.update);
    mConvolutionMeter[0].getCPUUsage(&usage.convolution1);
    mConvolutionMeter[1].getCPUUsage(&usage.convolution2);
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::getFileUsage(int64_t *sampleBytesRead, int64_t *streamBytesRead, int64_t *otherBytesRead)
{
    int64_t *const out[] = {sampleBytesRead, streamBytesRead, otherBytesRead};
    for (int category = 0; category < ZIRK_FILE_CATEGORY_MAX; ++category)
        if (out[category])
            *out[category] = int64_t(mFileBytesRead[category].load(std::memory_order_relaxed));
    return ZIRK_OK;
}
