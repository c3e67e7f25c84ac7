// The base class reads and resamples the sample (perform()). This file applies the volume and the pan: a gain for the
// left and one for the right side. When they change, they reach their new values in a short ramp.
#include "music/music_source.h"

#include "dsp/mix_kernels.h"
#include "dsp/mixmatrix.h"

#include <algorithm>
#include <cmath>

MusicSource::MusicSource(const SystemCore *system)
{
    mJob.mUnit = this;
    mJob.set(DSP_OUTSIDE_GRAPH);
    mOutputFrequency = system ? float(system->mDSPSampleRate) : 48000.0f;
    mResamplerMethod = system ? system->mAdvancedSettings.resamplerMethod : 0;
    stop();
}

void MusicSource::start(SoundData &sound, uint32_t offset)
{
    setSound(&sound);
    setPositionInternal(positionOf(offset));
    mIsNew = true;
    mIsFadingOut = false;
}

void MusicSource::setLevel(float volume, float pan)
{
    if (mIsFadingOut)
        return;
    pan = std::clamp(pan, -1.0f, 1.0f);
    mTargetGains = {volume * std::sqrt((1 - pan) * 0.5f), volume * std::sqrt((1 + pan) * 0.5f)};
    if (mIsNew)
        mGains = mTargetGains;
    mRampFramesLeft =
        mIsNew || (mGains.left == mTargetGains.left && mGains.right == mTargetGains.right) ? 0 : kRampFrames;
    mIsNew = false;
}

void MusicSource::fadeOut()
{
    setLevel(0, 0);
    mIsFadingOut = true;
    if (!mRampFramesLeft)
        stop();
}

void MusicSource::play(float *out, uint32_t frames)
{
    perform(out, frames);
    if (out) // add() applies the level, and advances the ramp
        return;
    if (mIsFadingOut)
        stop();
    const uint32_t rampFrames = std::min(frames, mRampFramesLeft);
    if (rampFrames)
    {
        const float rampFraction = float(rampFrames) / float(mRampFramesLeft);
        mGains.left += (mTargetGains.left - mGains.left) * rampFraction;
        mGains.right += (mTargetGains.right - mGains.right) * rampFraction;
        mRampFramesLeft -= rampFrames;
    }
}

template <int channels> void MusicSource::addRamp(const float *soundSamples, float *sum, uint32_t frames)
{
    const Gains gainStep = {(mTargetGains.left - mGains.left) / float(mRampFramesLeft),
                            (mTargetGains.right - mGains.right) / float(mRampFramesLeft)};
    for (uint32_t i = 0; i < frames; ++i)
    {
        mGains.left += gainStep.left;
        mGains.right += gainStep.right;
        sum[2 * i] += soundSamples[channels * i] * mGains.left;
        sum[2 * i + 1] += soundSamples[channels * i + channels - 1] * mGains.right;
    }
    mRampFramesLeft -= frames;
    if (!mRampFramesLeft)
        mGains = mTargetGains;
}

template <int channels>
void MusicSource::addAtConstantLevel(const float *soundSamples, float *sum, uint32_t frames) const
{
    // A kernel matrix has a row for each output channel, with the gain of each input channel.
    float matrix[kKernelStride + channels] = {mGains.left};
    matrix[kKernelStride + channels - 1] = mGains.right;
    gMixKernels[channels == 1 ? kMixMonoToStereo : kMixStereoToStereo](soundSamples, sum, frames, matrix, channels, 2,
                                                                       false);
}

template <int channels> void MusicSource::addSound(const float *soundSamples, float *sum, uint32_t frames)
{
    const uint32_t rampFrames = std::min(frames, mRampFramesLeft);
    if (rampFrames)
        addRamp<channels>(soundSamples, sum, rampFrames);
    if (mIsFadingOut && !mRampFramesLeft)
        stop();
    else if (mGains.left != 0 || mGains.right != 0)
        addAtConstantLevel<channels>(soundSamples + channels * rampFrames, sum + 2 * rampFrames, frames - rampFrames);
}

void MusicSource::add(const float *soundSamples, float *sum, uint32_t frames)
{
    if (mSound->mChannels == 1)
        addSound<1>(soundSamples, sum, frames);
    else
        addSound<2>(soundSamples, sum, frames);
}

void MusicSource::mix(float *sum, float *scratch, uint32_t frames)
{
    if (mIsFadingOut)
        frames = std::min(frames, mRampFramesLeft);
    play(scratch, frames);
    add(scratch, sum, frames);
}
