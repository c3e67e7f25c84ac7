// Continues the waveform of a sound from its last frames, so that the sound can fade out after it was cut off.
#include "dsp/lastframes.h"

#include "dsp/dsp_connectioni.h"
#include "runtime/lanes.h"

#include <algorithm>
#include <cmath>
#include <functional>

void LastFrames::copyLastFrames(const float *samples, uint32_t length)
{
    const float *lastSample = samples + uint64_t(length - 1) * uint32_t(mNumChannels); // in the first channel
    if (mNumChannels == 2 && length >= kMaxFrames) // stereo is the most common format besides mono
    {
        // Each of these vectors contains two frames.
        const Float4 firstHalf = loadLanes<Float4>(lastSample - 6), lastHalf = loadLanes<Float4>(lastSample - 2);
        storeLanes<Float4>(mSamples, __builtin_shufflevector(firstHalf, lastHalf, 0, 2, 4, 6));
        storeLanes<Float4>(mSamples + kMaxFrames, __builtin_shufflevector(firstHalf, lastHalf, 1, 3, 5, 7));
        return;
    }
    if (frames() == 1)
    {
        std::copy_n(lastSample, mNumChannels, mSamples);
        return;
    }
    // If the block is shorter than kMaxFrames, its last frame is stored several times.
    const int64_t stride = length < kMaxFrames ? 0 : mNumChannels; // between the frames that are read
    for (int channel = 0; channel < mNumChannels; ++channel, ++lastSample)
        storeLanes(&mSamples[channel * kMaxFrames],
                   Float4{lastSample[-3 * stride], lastSample[-2 * stride], lastSample[-stride], *lastSample});
}

void LastFrames::setNegated(const float *mixBefore, int channels, uint32_t length)
{
    set(mixBefore, channels, length);
    scale(-1);
}

void LastFrames::addSamples(const float *mixAfter, int channels, uint32_t length)
{
    const LastFrames negatedBefore = *this;
    set(mixAfter, channels, length);
    std::transform(mSamples, mSamples + negatedBefore.size(), negatedBefore.mSamples, mSamples, std::plus());
}

ZIRK_RESULT LastFrames::add(const SystemCore &system, LastFrames other, uint32_t tick, float sign)
{
    if (std::exchange(mTick, tick) != tick)
        mNumChannels = 0;
    if (mNumChannels && other.mNumChannels && mNumChannels != other.mNumChannels)
        for (LastFrames *each : {this, &other}) // converts both to the mixer's format
            ZIRK_TRY(each->convert(system.mSpeakerModeChannels, system.mSpeakerMode == ZIRK_SPEAKERMODE_RAW));
    std::fill(mSamples + size(), std::end(mSamples), 0.0f);
    mNumChannels = std::max(mNumChannels, other.mNumChannels);
    for (int i = 0; i < other.size(); ++i)
        mSamples[i] += sign * other.mSamples[i];
    return ZIRK_OK;
}

static bool isInaudible(float sample)
{
    return std::fabs(sample) < kSilentGain;
}

bool LastFrames::isSilent() const
{
    return std::all_of(mSamples, mSamples + size(), isInaudible);
}

bool LastFrames::endsSilent() const
{
    for (int channel = 0; channel < mNumChannels; ++channel)
        if (!isInaudible(at(channel)))
            return false;
    return true;
}

void LastFrames::mix(const LastFrames &source, const float *gains, int channels)
{
    mNumChannels = channels;
    for (int channel = 0; channel < channels; ++channel)
        for (int back = 0; back < frames(); ++back)
        {
            float sum = 0;
            for (int in = 0; in < source.mNumChannels; ++in)
                sum += gains[channel * kKernelStride + in] * source.at(in, back);
            at(channel, back) = sum;
        }
}

ZIRK_RESULT LastFrames::convert(int channels, bool isRaw)
{
    const LastFrames before = *this;
    float gains[kKernelSize] = {};
    ZIRK_TRY(buildDefaultMixMatrix(gains, isRaw, channels, before.mNumChannels, 1));
    mix(before, gains, channels);
    return ZIRK_OK;
}

// Continues the waveform of one channel by linear prediction: next = lastWeight * last + beforeWeight * before. The two
// weights are calculated from the last four samples: a, b, c and d (the very last). A sine tone continues exactly.
struct Predictor
{
    Predictor(const LastFrames &sound, int channel) : last(sound.at(channel)), before(sound.at(channel, 1))
    {
        const double a = sound.at(channel, 3), b = sound.at(channel, 2), c = before, d = last;
        const double innerEnergy = b * b + c * c, totalEnergy = a * a + innerEnergy + d * d;
        if (innerEnergy == 0)
            return;

        // In a sine tone, the sum of a sample's two neighbours is always the sample times the same factor, 2 cos(w),
        // where w is the phase step per sample. If that holds for b and c, the samples continue as a sine tone. But a
        // nearly straight line also fits, as a part of a very loud tone. So the amplitude of the tone must not be much
        // higher than that of the four samples.
        const double neighboursOfB = a + c, neighboursOfC = b + d;
        const double neighbourProducts = neighboursOfB * b + neighboursOfC * c;
        const double twoCos = neighbourProducts / innerEnergy, sinSquared = 1 - twoCos * twoCos / 4;
        const double error = square(neighboursOfB - twoCos * b) + square(neighboursOfC - twoCos * c);
        if (error <= 1e-5 * (neighboursOfB * neighboursOfB + neighboursOfC * neighboursOfC) &&
            c * c + d * d - twoCos * c * d <= 10 * totalEnergy * sinSquared)
        {
            lastWeight = float(twoCos);
            beforeWeight = -1;
            return;
        }

        // For other sounds, takes the weights that predict c and d, and also b and a backwards in time, with the
        // smallest squared error. The weights solve these two equations:
        //     lastLast * lastWeight + lastBefore * beforeWeight = lastNext
        //     lastBefore * lastWeight + beforeBefore * beforeWeight = beforeNext
        // For instance, lastNext is the sum of the products last * next in these four predictions.
        // `bias` moves the result towards lastWeight = 1 and beforeWeight = 0, which repeats the last sample. Four
        // samples are too few for good weights: without the bias, the predicted sound might become louder, or ring.
        const double bias = 0.1 * (2 * innerEnergy + totalEnergy);
        const double lastLast = 2 * innerEnergy + bias, beforeBefore = totalEnergy + bias,
                     lastBefore = neighbourProducts, lastNext = neighbourProducts + bias,
                     beforeNext = 2 * (a * c + b * d);
        const double scale = 1 / (lastLast * beforeBefore - lastBefore * lastBefore);
        beforeWeight = float(std::clamp((beforeNext * lastLast - lastNext * lastBefore) * scale, -1.0, 1.0));
        const float maxLastWeight = 1 - beforeWeight; // a larger weight would make the sound louder and louder
        lastWeight = std::clamp(float((lastNext * beforeBefore - beforeNext * lastBefore) * scale), -maxLastWeight,
                                maxLastWeight);
    }
    static double square(double value) { return value * value; }
    float next()
    {
        const float predicted = lastWeight * last + beforeWeight * before;
        before = std::exchange(last, predicted);
        return predicted;
    }

    float last, before; // the last sample, and the one before it
    float lastWeight = 1, beforeWeight = 0;
};

// The gain of frame `i` in a fade-out of `fadeFrames` frames.
static float fadeOutGain(uint32_t i, uint32_t fadeFrames)
{
    const float x = float(fadeFrames - 1 - i) / float(fadeFrames);
    return x * x * (3 - 2 * x);
}

void LastFrames::fadeIn(float *samples, int channels, uint32_t length)
{
    const uint32_t fadeFrames = std::min(length, kRampSamples);
    for (uint32_t i = 0; i < fadeFrames; ++i)
        for (int channel = 0; channel < channels; ++channel)
            *samples++ *= 1 - fadeOutGain(i, fadeFrames);
}

void LastFrames::fadeOut(float *samples, uint32_t length) const
{
    const uint32_t fadeFrames = std::min(length, kRampSamples);
    for (int channel = 0; channel < mNumChannels; ++channel)
    {
        Predictor predictor(*this, channel);
        for (uint32_t i = 0; i < fadeFrames; ++i)
            samples[i * mNumChannels + channel] += predictor.next() * fadeOutGain(i, fadeFrames);
    }
}

void LastFrames::extrapolate(float *samples, uint32_t length)
{
    for (int channel = 0; channel < mNumChannels; ++channel)
    {
        Predictor predictor(*this, channel);
        for (uint32_t i = 0; i < length; ++i)
        {
            for (int back = frames() - 1; back > 0; --back)
                at(channel, back) = at(channel, back - 1);
            at(channel) = predictor.next();
            samples[i * mNumChannels + channel] += at(channel);
        }
    }
}

ZIRK_RESULT LastFrames::fadeInto(DSPBufferHandle &buffer, uint32_t length) const
{
    LastFrames converted = *this;
    ZIRK_TRY(converted.convert(buffer.mNumChannels, buffer.mSpeakerMode == ZIRK_SPEAKERMODE_RAW));
    ZIRK_TRY(buffer.unshare());
    converted.fadeOut(buffer.get(), length);
    return ZIRK_OK;
}
