#include "dsp/lastframe.h"

#include "dsp/dsp_connectioni.h"
#include "runtime/lanes.h"

#include <algorithm>
#include <cmath>
#include <functional>

void LastFrame::gather(const float *samples, uint32_t length)
{
    const float *last = samples + uint64_t(length - 1) * uint32_t(mNumChannels);
    if (mNumChannels == 2 && length >= kMostFrames) // the most common format besides mono
    {
        const Float4 first = loadLanes<Float4>(last - 6), second = loadLanes<Float4>(last - 2);
        storeLanes<Float4>(mSamples, __builtin_shufflevector(first, second, 0, 2, 4, 6));
        storeLanes<Float4>(mSamples + kMostFrames, __builtin_shufflevector(first, second, 1, 3, 5, 7));
        return;
    }
    if (frames() == 1)
    {
        std::copy_n(last, mNumChannels, mSamples);
        return;
    }
    const int64_t step = length < kMostFrames ? 0 : mNumChannels; // a shorter block repeats its last frame
    for (int channel = 0; channel < mNumChannels; ++channel, ++last)
        storeLanes(&mSamples[channel * kMostFrames], Float4{last[-3 * step], last[-2 * step], last[-step], *last});
}

void LastFrame::setNegated(const float *others, int channels, uint32_t length)
{
    set(others, channels, length);
    scale(-1);
}

void LastFrame::addSamples(const float *mixed, int channels, uint32_t length)
{
    const LastFrame before = *this;
    set(mixed, channels, length);
    std::transform(mSamples, mSamples + before.size(), before.mSamples, mSamples, std::plus());
}

ZIRK_RESULT LastFrame::add(const SystemCore &system, LastFrame other, uint32_t tick, float sign)
{
    if (std::exchange(mTick, tick) != tick)
        mNumChannels = 0;
    if (mNumChannels && other.mNumChannels && mNumChannels != other.mNumChannels)
        for (LastFrame *each : {this, &other}) // both take the system's format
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

bool LastFrame::isSilent() const
{
    return std::all_of(mSamples, mSamples + size(), isInaudible);
}

bool LastFrame::endsSilent() const
{
    for (int channel = 0; channel < mNumChannels; ++channel)
        if (!isInaudible(at(channel)))
            return false;
    return true;
}

void LastFrame::mix(const LastFrame &from, const float *gains, int channels)
{
    mNumChannels = channels;
    for (int channel = 0; channel < channels; ++channel)
        for (int back = 0; back < frames(); ++back)
        {
            float sum = 0;
            for (int in = 0; in < from.mNumChannels; ++in)
                sum += gains[channel * kKernelStride + in] * from.at(in, back);
            at(channel, back) = sum;
        }
}

ZIRK_RESULT LastFrame::convert(int channels, bool raw)
{
    const LastFrame before = *this;
    float gains[kKernelSize] = {};
    ZIRK_TRY(buildDefaultMixMatrix(gains, raw, channels, before.mNumChannels, 1));
    mix(before, gains, channels);
    return ZIRK_OK;
}

// Continues the waveform of one channel by linear prediction: each sample follows from the two before it. This
// continues a tone exactly. Four samples say too little about other sounds, so the coefficients that fit best are
// pulled towards repeating the last sample: otherwise noise might grow, and a low sound ring.
struct Predictor
{
    Predictor(const LastFrame &sound, int channel) : last(sound.at(channel)), before(sound.at(channel, 1))
    {
        const double a = sound.at(channel, 3), b = sound.at(channel, 2), c = before, d = last;
        const double inner = b * b + c * c, all = a * a + inner + d * d;
        if (inner == 0)
            return;

        // In a tone, the two neighbours of each sample add up to the same multiple of it. A straight line does so too,
        // and would continue as a tone that is far louder than these samples.
        const double atB = a + c, atC = b + d, sides = atB * b + atC * c;
        const double multiple = sides / inner, steepness = 1 - multiple * multiple / 4;
        const double error = square(atB - multiple * b) + square(atC - multiple * c);
        if (error <= 1e-5 * (atB * atB + atC * atC) && c * c + d * d - multiple * c * d <= 10 * all * steepness)
        {
            ofLast = float(multiple);
            ofBefore = -1;
            return;
        }

        // Other sounds: the least squares, forwards and backwards in time.
        const double pull = 0.1 * (2 * inner + all);
        const double byLast = 2 * inner + pull, byBefore = all + pull, wanted = sides + pull,
                     ends = 2 * (a * c + b * d);
        const double scale = 1 / (byLast * byBefore - sides * sides);
        ofBefore = float(std::clamp((ends * byLast - wanted * sides) * scale, -1.0, 1.0));
        const float most = 1 - ofBefore; // or the sound would grow
        ofLast = std::clamp(float((wanted * byBefore - ends * sides) * scale), -most, most);
    }
    static double square(double value) { return value * value; }
    float next()
    {
        const float now = ofLast * last + ofBefore * before;
        before = std::exchange(last, now);
        return now;
    }

    float last, before;             // the last two samples
    float ofLast = 1, ofBefore = 0; // their coefficients
};

void LastFrame::extrapolateBackwards(const float *samples, int channels, uint32_t length)
{
    mNumChannels = channels;
    for (int channel = 0; channel < channels; ++channel)
    {
        for (int ahead = 0; ahead < frames(); ++ahead) // time runs backwards
            at(channel, ahead) =
                samples[std::min(uint32_t(ahead), length - 1) * uint32_t(channels) + uint32_t(channel)];
        Predictor swing(*this, channel);
        for (int back = 0; back < frames(); ++back)
            at(channel, back) = swing.next();
    }
}

void LastFrame::fadeOut(float *samples, uint32_t length) const
{
    const uint32_t ramp = std::min(length, kRampSamples);
    for (int channel = 0; channel < mNumChannels; ++channel)
    {
        Predictor swing(*this, channel);
        for (uint32_t i = 0; i < ramp; ++i)
        {
            const float x = float(ramp - 1 - i) / float(ramp), gain = x * x * (3 - 2 * x);
            samples[i * mNumChannels + channel] += swing.next() * gain;
        }
    }
}

void LastFrame::extrapolate(float *samples, uint32_t length)
{
    for (int channel = 0; channel < mNumChannels; ++channel)
    {
        Predictor swing(*this, channel);
        for (uint32_t i = 0; i < length; ++i)
        {
            for (int back = frames() - 1; back > 0; --back)
                at(channel, back) = at(channel, back - 1);
            at(channel) = swing.next();
            samples[i * mNumChannels + channel] += at(channel);
        }
    }
}

ZIRK_RESULT LastFrame::fadeInto(DSPBufferHandle &buffer, uint32_t length) const
{
    LastFrame frame = *this;
    ZIRK_TRY(frame.convert(buffer.mNumChannels, buffer.mSpeakerMode == ZIRK_SPEAKERMODE_RAW));
    ZIRK_TRY(buffer.unshare());
    frame.fadeOut(buffer.get(), length);
    return ZIRK_OK;
}
