// What happens to the sound of a channel on its way to the group: filters, levels, the mix matrix and reverb sends.
//
//     voice -> chain with the fader -> mOutput -> group
//                          |
//                          +-> mReverbConnection -> reverbs
//
// The fader applies the volume, the 3D gains and the mix matrix. mOutput applies the occlusion. The reverb sends take
// the signal before mOutput, so a sound behind a wall can still be heard through a reverb. If the host has switched on
// the filters of the voice, occlusion and distance change these filters instead of the level of mOutput.
#include "channel/channelgroupi.h"
#include "channel/channeli.h"
#include "core/speakers.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/dsp_fader.h"
#include "runtime/give.h"
#include "sound/soundgroupi.h"
#include "sound/soundi.h"
#include "zirk_units.h"

#include <algorithm>
#include <limits>
#include <utility>

constexpr float kLowestCutoff = 10;     // Hz; at this cutoff, the high-pass filter removes nothing
constexpr float kHighestCutoff = 22050; // Hz; at this cutoff, the low-pass filter removes nothing

ZIRK_RESULT ChannelI::setVolume(bool force, float volume)
{
    ZIRK_REQUIRE(areFinite(volume), ZIRK_ERR_BAD_FLOAT);
    ZIRK_REQUIRE(mOwnVoice.mChannel, ZIRK_ERR_BAD_HANDLE);
    const bool changed = volume != mVolume;
    mVolume = volume;
    ZIRK_TRY(applyLevels());
    return changed || force ? updateOverallGain(force) : ZIRK_OK;
}

ZIRK_RESULT ChannelI::applyLevels()
{
    if (mOwnVoice.has(kVoiceStopped | kVoiceVirtual)) // sendMixToFader() sets the levels when the voice becomes real
        return ZIRK_OK;
    const bool isMuted = mOwnVoice.has(kVoiceGoingVirtual) || mFlags & kControlMuted;
    const float gain =
        (isMuted ? 0 : mVolume) * blend3D(mRolloffGain) * blend3D(mConeGain) * mSoundGroupGain * soundGroupVolume();
    if (mOwnVoice.mLowPass)
        ZIRK_TRY(updateFilters());
    else if (const float newGain = directGain(); newGain != mDirectGain)
    {
        mDirectGain = newGain;
        if (DSPConnectionI *const output = mOutput.get())
            ZIRK_TRY(output->setMix(mDirectGain, {.ramp = rampSamples()}));
    }
    ZIRK_TRY(mFader->setMix(gain, {.ramp = rampSamples(), .isFromSilence = bool(mFlags & kChannelMadeReal)}));
    return updateReverbLevels();
}

float ChannelI::soundGroupVolume() const
{
    const SoundI *sound = mRealChannel->mSound;
    return sound && sound->mSoundGroup ? sound->mSoundGroup->mVolume : 1;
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

// --- Filters.

// Occlusion closes the low-pass filter. The distance filter uses both filters: the greater the distance, the more of
// the high and of the low frequencies they remove.
ZIRK_RESULT ChannelI::updateFilters()
{
    float distanceRatio = 0; // 0 up to the minimum distance, 1 from the maximum distance on
    if (DSPI *const highPass = mOwnVoice.mHighPass)
    {
        if (mRealChannel->mMode & ZIRK_2D)
            distanceRatio = 0;
        else if (mFlags & kControlCustomDistanceFilter)
            distanceRatio = mDistanceFilterLevel;
        else if (mDistance > mMaxDistance)
            distanceRatio = 1;
        else if (mDistance > mMinDistance)
            distanceRatio = (mDistance - mMinDistance) / (mMaxDistance - mMinDistance);
        ZIRK_TRY(highPass->setBypass(distanceRatio <= 0));
        if (distanceRatio > 0)
            ZIRK_TRY(highPass->setParameterFloat(
                ZIRK_DSP_HIGHPASS_SIMPLE_CUTOFF_FREQ,
                std::lerp(kLowestCutoff, mDistanceFilterCenterFreq, distanceRatio * distanceRatio)));
    }
    const float lowPassGain = mLowPassGain * directGain();
    const float cutoffByDistance = distanceRatio > 0 ? std::lerp(mDistanceFilterCenterFreq, kHighestCutoff,
                                                                 (1 - distanceRatio) * (1 - distanceRatio))
                                                     : kHighestCutoff;
    return mOwnVoice.mLowPass->setParameterFloat(
        ZIRK_DSP_LOWPASS_SIMPLE_CUTOFF_FREQ, std::min(cutoffByDistance, lowPassGain * lowPassGain * kHighestCutoff));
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
    ZIRK_REQUIRE(mOwnVoice.mChannel, ZIRK_ERR_BAD_HANDLE);
    ZIRK_TRY(setReverbWet(instance, mOwnVoice.has(kVoiceStopped) ? 0 : mReverbWet[instance]));
    return markChanged(kControlAudibilityChanged); // the reverb may be the only way in which the channel is heard
}

// A reverb send takes the signal after the channel's fader, with the channel's own volume. But the signal hasn't run
// through the groups, so the send level must include their levels.
ZIRK_RESULT ChannelI::updateReverbLevel(int instance, DSPConnectionI &send)
{
    const float groupLevel = mChannelGroupParent->sendLevel();
    // The next update only sets the sends again if the group's level differs from mGroupSendLevel. By then, the group
    // may have returned to mGroupSendLevel, but this send would still have the present level. NaN differs from every
    // level, so the next update sets the sends in any case.
    if (groupLevel != mGroupSendLevel)
        mGroupSendLevel = std::numeric_limits<float>::quiet_NaN();
    const double level =
        double(reverbWet(instance)) * hostOcclusion().reverbGain() * mGeometryOcclusion.reverbGain() * groupLevel;
    return send.setMix(finiteLevel(level), {.ramp = rampSamples()});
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
