// A piece of sound as interleaved floats, with functions that make test signals and compare signals.
#pragma once
#include <cmath>
#include <vector>

using Samples = std::vector<float>; // of one channel

struct Signal
{
    Samples samples; // interleaved
    int channels = 2;

    int frames() const { return int(samples.size()) / channels; }
    // Returns the samples of one channel from frame `first` up to frame `end` - 1, or up to the last frame if `end` is
    // -1.
    Samples channel(int index, int first = 0, int end = -1) const
    {
        Samples out;
        for (int i = first; i < (end < 0 ? frames() : end); ++i)
            out.push_back(samples.at(i * channels + index));
        return out;
    }
    Samples left(int first = 0, int end = -1) const { return channel(0, first, end); }
    Samples right(int first = 0, int end = -1) const { return channel(1, first, end); }
};

inline Samples constant(float value, int count)
{
    return Samples(count, value);
}
inline Samples silence(int count)
{
    return constant(0.0f, count);
}
inline Samples sine(float frequency, float rate, int count, float level = 1.0f)
{
    Samples out;
    for (int i = 0; i < count; ++i)
        out.push_back(level * std::sin(2.0 * M_PI * frequency * i / rate));
    return out;
}

// Returns the number of periods of a tone: how often the signal rises through zero.
inline int periods(const Samples &samples)
{
    int rises = 0;
    for (size_t i = 1; i < samples.size(); ++i)
        rises += samples[i - 1] < 0 && samples[i] >= 0;
    return rises;
}

// Returns a rising ramp, in which a test can recognise each position: each sample is the number of its frame, divided
// by 2^18. More than 2^18 frames would exceed full scale.
inline Samples count(int frames)
{
    Samples out;
    for (int i = 0; i < frames; ++i)
        out.push_back(float(i) / 262144);
    return out;
}

inline Signal mono(const Samples &samples)
{
    return {samples, 1};
}
inline Signal stereo(const Samples &left, const Samples &right)
{
    Signal out;
    for (size_t i = 0; i < left.size(); ++i)
        out.samples.insert(out.samples.end(), {left[i], right.at(i)});
    return out;
}

// Returns the largest difference between a sample of `a` and the sample of `b` at the same position. Returns infinity
// if `a` and `b` have different lengths.
inline float difference(const Samples &a, const Samples &b)
{
    if (a.size() != b.size())
        return INFINITY;
    float largest = 0.0f;
    for (size_t i = 0; i < a.size(); ++i)
        largest = std::max(largest, std::isnan(a[i] - b[i]) ? INFINITY : std::abs(a[i] - b[i]));
    return largest;
}
// Returns the largest absolute value.
inline float peak(const Samples &samples)
{
    return difference(samples, silence(int(samples.size())));
}
// Returns the largest difference between two neighbouring samples. Ignores the samples before `from` - 1.
inline float largestStep(const Samples &samples, size_t from = 1)
{
    float largest = 0.0f;
    for (size_t i = from; i < samples.size(); ++i)
        largest = std::max(largest, std::abs(samples[i] - samples[i - 1]));
    return largest;
}
inline float rms(const Samples &samples)
{
    double sum = 0.0;
    for (float sample : samples)
        sum += double(sample) * sample;
    return samples.empty() ? 0.0f : float(std::sqrt(sum / samples.size()));
}

// Returns the index of the first sample whose level is above `threshold`. If there is none, returns the number of
// samples.
inline int firstAudibleFrame(const Samples &samples, float threshold = 0)
{
    int frame = 0;
    while (frame < int(samples.size()) && std::abs(samples[frame]) <= threshold)
        ++frame;
    return frame;
}
// Returns how much a signal differs at most from a sine of this frequency. In a sine, each sample follows from the two
// samples before it. So the difference is large where samples are missing or repeated.
inline float largestSineError(const Samples &samples, double frequency, int rate)
{
    const double factor = 2 * std::cos(2 * M_PI * frequency / rate);
    double largest = 0;
    for (size_t i = 2; i < samples.size(); ++i)
        largest = std::max(largest, std::abs(factor * samples[i - 1] - samples[i - 2] - samples[i]));
    return float(largest);
}
