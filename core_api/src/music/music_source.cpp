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
    mTarget = {volume * std::sqrt((1 - pan) * 0.5f), volume * std::sqrt((1 + pan) * 0.5f)};
    if (mIsNew)
        mGains = mTarget;
    mRampLeft = mIsNew || (mGains.left == mTarget.left && mGains.right == mTarget.right) ? 0 : kRampFrames;
    mIsNew = false;
}

void MusicSource::fadeOut()
{
    setLevel(0, 0);
    mIsFadingOut = true;
    if (!mRampLeft)
        stop();
}

void MusicSource::play(float *out, uint32_t frames)
{
    perform(out, frames);
    if (out)
        return;
    if (mIsFadingOut)
        stop();
    const uint32_t ramped = std::min(frames, mRampLeft);
    if (ramped)
    {
        const float fraction = float(ramped) / float(mRampLeft);
        mGains.left += (mTarget.left - mGains.left) * fraction;
        mGains.right += (mTarget.right - mGains.right) * fraction;
        mRampLeft -= ramped;
    }
}

template <int channels> void MusicSource::addRamp(const float *played, float *sum, uint32_t frames)
{
    const Gains step = {(mTarget.left - mGains.left) / float(mRampLeft),
                        (mTarget.right - mGains.right) / float(mRampLeft)};
    for (uint32_t i = 0; i < frames; ++i)
    {
        mGains.left += step.left;
        mGains.right += step.right;
        sum[2 * i] += played[channels * i] * mGains.left;
        sum[2 * i + 1] += played[channels * i + channels - 1] * mGains.right;
    }
    mRampLeft -= frames;
    if (!mRampLeft)
        mGains = mTarget;
}

template <int channels> void MusicSource::addAtConstantLevel(const float *played, float *sum, uint32_t frames) const
{
    float matrix[kKernelStride + channels] = {mGains.left};
    matrix[kKernelStride + channels - 1] = mGains.right;
    gMixKernels[channels == 1 ? kMixMonoToStereo : kMixStereoToStereo](played, sum, frames, matrix, channels, 2, false);
}

template <int channels> void MusicSource::addSound(const float *played, float *sum, uint32_t frames)
{
    const uint32_t ramped = std::min(frames, mRampLeft);
    if (ramped)
        addRamp<channels>(played, sum, ramped);
    if (mIsFadingOut && !mRampLeft)
        stop();
    else if (mGains.left != 0 || mGains.right != 0)
        addAtConstantLevel<channels>(played + channels * ramped, sum + 2 * ramped, frames - ramped);
}

void MusicSource::add(const float *played, float *sum, uint32_t frames)
{
    if (mSound->mChannels == 1)
        addSound<1>(played, sum, frames);
    else
        addSound<2>(played, sum, frames);
}

void MusicSource::mix(float *sum, float *scratch, uint32_t frames)
{
    if (mIsFadingOut)
        frames = std::min(frames, mRampLeft);
    play(scratch, frames);
    add(scratch, sum, frames);
}
