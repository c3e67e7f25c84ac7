#include "dsp/lastframe.h"

#include "dsp/dsp_connectioni.h"

#include <algorithm>
#include <cmath>
#include <functional>

void LastFrame::leaveOut(const float *others, int channels, uint32_t length)
{
    const float *frame = others + uint64_t(length - 1) * channels;
    std::transform(frame, frame + channels, mSamples, std::negate());
    mNumChannels = channels;
}

void LastFrame::take(const float *mixed, int channels, uint32_t length)
{
    const float *frame = mixed + uint64_t(length - 1) * channels;
    std::fill(mSamples + mNumChannels, mSamples + channels, 0.0f);
    std::transform(frame, frame + channels, mSamples, mSamples, std::plus());
    mNumChannels = channels;
}

void LastFrame::scale(float gain)
{
    for (int channel = 0; channel < mNumChannels; ++channel)
        mSamples[channel] *= gain;
}

ZIRK_RESULT LastFrame::add(SystemCore *system, LastFrame other, uint32_t tick, float sign)
{
    if (std::exchange(mTick, tick) != tick)
        mNumChannels = 0;
    if (mNumChannels && other.mNumChannels && mNumChannels != other.mNumChannels)
        for (LastFrame *each : {this, &other}) // they meet where both are heard
            ZIRK_TRY(each->convert(system, system->mSpeakerModeChannels, system->mSpeakerMode == ZIRK_SPEAKERMODE_RAW));
    std::fill(mSamples + mNumChannels, std::end(mSamples), 0.0f);
    mNumChannels = std::max(mNumChannels, other.mNumChannels);
    for (int channel = 0; channel < other.mNumChannels; ++channel)
        mSamples[channel] += sign * other.mSamples[channel];
    return ZIRK_OK;
}

bool LastFrame::isSilent() const
{
    return std::all_of(mSamples, mSamples + mNumChannels, [](float sample) { return std::fabs(sample) < kSilentGain; });
}

ZIRK_RESULT LastFrame::convert(SystemCore *system, int channels, bool raw)
{
    float before[ZIRK_MAX_CHANNEL_WIDTH];
    std::copy_n(mSamples, mNumChannels, before);
    const int inputs = std::exchange(mNumChannels, channels);
    return DSPConnectionI(system).mix(mSamples, before, raw, channels, inputs, 1, true);
}

void LastFrame::fadeOut(const float *frame, float *samples, int channels, uint32_t length)
{
    const uint32_t ramp = std::min(length, kRampSamples);
    for (uint32_t left = ramp; left-- > 0;)
    {
        const float x = float(left) / float(ramp), gain = x * x * (3 - 2 * x);
        for (int channel = 0; channel < channels; ++channel)
            *samples++ += frame[channel] * gain;
    }
}

ZIRK_RESULT LastFrame::fadeInto(SystemCore *system, DSPBufferHandle &buffer, uint32_t length) const
{
    LastFrame frame = *this;
    ZIRK_TRY(frame.convert(system, buffer.mNumChannels, buffer.mSpeakerMode == ZIRK_SPEAKERMODE_RAW));
    ZIRK_TRY(buffer.unshare());
    fadeOut(frame.mSamples, buffer.get(), buffer.mNumChannels, length);
    return ZIRK_OK;
}
