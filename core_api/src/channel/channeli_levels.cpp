// The levels of a channel: volume, reverb sends, occlusion and the mix matrix.
#include "channel/channelgroupi.h"
#include "channel/channeli.h"
#include "core/speakers.h"
#include "dsp/dsp_fader.h"
#include "runtime/give.h"
#include "sound/soundi.h"

#include <algorithm>

ZIRK_RESULT ChannelI::setVolume(bool force, float volume)
{
    ZIRK_REQUIRE(areFinite(volume), ZIRK_ERR_BAD_FLOAT);
    ZIRK_REQUIRE(mRealChannel && mFader, ZIRK_ERR_BAD_HANDLE);
    const bool changed = volume != mVolume;
    mVolume = volume;
    ZIRK_TRY(mRealChannel->setVolume(volume));
    return changed || force ? updateOverallGain(force) : ZIRK_OK;
}

ZIRK_RESULT ChannelI::sendMixToFader()
{
    mPannedInputs = 0; // makes updatePanning() compute the matrix again
    if (mRealChannel->mMode & ZIRK_3D)
        ZIRK_TRY(updatePanning(mRealChannel->mMode));
    else
        ZIRK_TRY(applyStoredMatrix());
    return setVolume(true, mVolume);
}

uint32_t ChannelI::rampSamples() const
{
    if (mFlags & kChannelMadeReal || mOwnVoice.has(kVoiceGoingVirtual)) // fades in or out in the middle of a sound
        return kRampSamples;
    const bool mustJump = mFlags & (kControlNoRamp | kChannelStarting | kControlFirst3DUpdate) ||
                          (mChannelGroupParent && mChannelGroupParent->isPausedInMixer());
    return mustJump ? 0 : kRampSamples;
}

ZIRK_RESULT ChannelI::setLowPassGain(float gain)
{
    ZIRK_REQUIRE(areFinite(gain), ZIRK_ERR_BAD_FLOAT);
    mLowPassGain = std::clamp(gain, 0.0f, 1.0f);
    return setVolume(false, mVolume);
}

ZIRK_RESULT ChannelI::getLowPassGain(float *gain)
{
    ZIRK_REQUIRE(gain, ZIRK_ERR_BAD_ARGUMENT);
    *gain = mLowPassGain;
    return ZIRK_OK;
}

// --- Reverb sends.

ZIRK_RESULT ChannelI::setReverbProperties(int instance, float wet)
{
    ZIRK_TRY(setReverbPropertiesInternal(instance, wet));
    return updateReverbConnection(instance);
}

ZIRK_RESULT ChannelI::updateReverbConnection(int instance)
{
    ZIRK_REQUIRE(mRealChannel, ZIRK_ERR_BAD_HANDLE);
    ZIRK_TRY(mRealChannel->setReverbWet(instance, mReverbWet[instance]));
    return markChanged(kControlAudibilityChanged); // the reverb may be the only way in which the channel is heard
}

// --- Occlusion.

ZIRK_RESULT ChannelI::set3DOcclusion(float direct, float reverb)
{
    ZIRK_REQUIRE(mRealChannel, ZIRK_ERR_BAD_HANDLE);
    ZIRK_REQUIRE(mRealChannel->mMode & ZIRK_3D, ZIRK_ERR_NOT_3D);
    ZIRK_REQUIRE(areFinite(direct, reverb), ZIRK_ERR_BAD_FLOAT);
    setHostOcclusion(direct, reverb);
    markChanged(kControlAudibilityChanged);
    return setVolume(false, mVolume);
}

ZIRK_RESULT ChannelI::set3DOcclusionInternal(bool setTarget, float direct, float reverb)
{
    ZIRK_REQUIRE(mRealChannel && mRealChannel->mMode & ZIRK_3D, ZIRK_ERR_NOT_3D);
    mGeometryOcclusion = {std::clamp(direct, 0.0f, 1.0f), std::clamp(reverb, 0.0f, 1.0f)};
    if (setTarget)
        mGeometryOcclusionTarget = mGeometryOcclusion;
    mFlags |= kControlAudibilityChanged;
    return ZIRK_OK;
}

ZIRK_RESULT ChannelI::get3DOcclusion(float *direct, float *reverb)
{
    ZIRK_REQUIRE(mRealChannel, ZIRK_ERR_BAD_HANDLE);
    ZIRK_REQUIRE(mRealChannel->mMode & ZIRK_3D, ZIRK_ERR_NOT_3D);
    give(direct, mOcclusion.direct);
    give(reverb, mOcclusion.reverb);
    return ZIRK_OK;
}

// --- The mix matrix.

ZIRK_SPEAKERMODE ChannelI::separateSignalMode() const
{
    const int order = mRealChannel->mSound ? mRealChannel->mSound->mChannelOrder : 0;
    return order == kOrderAllMono     ? ZIRK_SPEAKERMODE_MONO
           : order == kOrderAllStereo ? ZIRK_SPEAKERMODE_STEREO
                                      : ZIRK_SPEAKERMODE_DEFAULT;
}

ZIRK_RESULT ChannelI::getSourceChannels(int &channels)
{
    ZIRK_REQUIRE(mRealChannel, ZIRK_ERR_BAD_HANDLE);
    channels = speakerModeChannels(separateSignalMode());
    if (!channels)
        channels = mRealChannel->mSound ? mRealChannel->mSound->mChannels : mOwnVoice.resamplerChannels();
    return ZIRK_OK;
}

ZIRK_RESULT ChannelI::setMixLevelsOutput(float frontLeft, float frontRight, float center, float lfe, float surroundLeft,
                                         float surroundRight, float backLeft, float backRight)
{
    ZIRK_REQUIRE(areFinite(frontLeft, frontRight, center, lfe, surroundLeft, surroundRight, backLeft, backRight),
                 ZIRK_ERR_BAD_FLOAT);
    int inputs = 0;
    ZIRK_TRY(getSourceChannels(inputs));
    const bool usesOnlyFrontPair = !(center || lfe || surroundLeft || surroundRight || backLeft || backRight);
    // Separate mono signals are heard in the centre. But with levels for the front pair only, as setPan() sets them,
    // they are panned like a mono sound.
    const int channelOrder = mRealChannel->mSound && !usesOnlyFrontPair ? mRealChannel->mSound->mChannelOrder : 0;
    float matrix[kKernelSize] = {};
    int columns = 0;
    ZIRK_TRY(DSPI::calculateDefaultMixMatrix(mSpeakerMode, inputs, channelOrder, matrix, &columns, frontLeft,
                                             frontRight, center, lfe, surroundLeft, surroundRight, backLeft,
                                             backRight));
    if (columns == 0) // in ZIRK_SPEAKERMODE_RAW, the engine doesn't know where the speakers are
        return ZIRK_OK;
    const bool isStereo = mSpeakerMode == ZIRK_SPEAKERMODE_STEREO || mSpeakerMode == ZIRK_SPEAKERMODE_PLAIN_STEREO;
    return setMixMatrix(matrix, isStereo ? 2 : mSystem->mSpeakerModeChannels, inputs, columns, true);
}

// The matrix is diagonal: it only sets the level of each channel of the sound.
ZIRK_RESULT ChannelI::setMixLevelsInput(float *levels, int count)
{
    ZIRK_REQUIRE(levels && count > 0, ZIRK_ERR_BAD_ARGUMENT);
    int channels = 0;
    ZIRK_TRY(getSourceChannels(channels));
    channels = std::clamp(channels, 1, ZIRK_MAX_CHANNEL_WIDTH);
    float matrix[kKernelSize] = {};
    for (int channel = 0; channel < channels; ++channel)
        matrix[channel * kKernelStride + channel] = channel < count ? levels[channel] : 1;
    return setMixMatrix(matrix, channels, channels, kKernelStride, true);
}

ZIRK_RESULT ChannelI::setMixMatrix(float *matrix, int outChannels, int inChannels, int rowStride, bool store)
{
    ZIRK_REQUIRE(mRealChannel && mFader, ZIRK_ERR_BAD_HANDLE);
    ZIRK_TRY(setMixMatrixInternal(matrix, outChannels, inChannels, rowStride, store));
    // The matrix has an input for each channel of the sound. But the fader may get other channels: an effect may have
    // made the sound mono, or the host may have connected other units. So the fader converts all its inputs to the
    // channels of the sound. When applyStoredMatrix() passes a matrix with additional empty inputs, the format stays.
    int channels = 0;
    ZIRK_TRY(getSourceChannels(channels));
    const bool isForSource = matrix && inChannels == channels;
    if (store || !matrix || isForSource)
        ZIRK_TRY(mFader->setChannelFormat(0, isForSource ? channels : 0,
                                          isForSource ? ZIRK_SPEAKERMODE_DEFAULT : separateSignalMode()));
    // Don't send the matrix now: for a 3D channel, the next update computes it, and a virtual channel gets it when it
    // becomes real.
    if ((store && mRealChannel->mMode & ZIRK_3D) || mRealChannel->isVirtual())
        return ZIRK_OK;
    return mFader->setMixMatrix(matrix, outChannels, inChannels, rowStride, rampSamples(), true);
}
