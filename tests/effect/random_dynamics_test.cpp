// The multiband dynamics with random settings, on tones, hits and noise with pauses. Each sample must match a formula.
#include "support/effect_rig.h"
#include "support/stress.h"

#include <algorithm>
#include <array>
#include <random>

namespace
{
double linear(double decibels)
{
    return decibels <= -80 ? 0 : std::pow(10, decibels / 20);
}
// The part of the distance to its target that each stage of an envelope covers in a frame. After `ms` milliseconds,
// both stages together have covered 82 % of a step.
double envelopeStep(double ms, double hz)
{
    return 1 - std::exp(-3.11127 / (ms * 0.001 * hz));
}

struct Envelope
{
    double first = 0, second = 0;
    void update(double energy, double step)
    {
        first += (energy - first) * step;
        second += (first - second) * step;
    }
};

// A second-order filter of the crossover, damped so that low and high side add up to the input.
struct Section
{
    Section(bool isLow, double cutoff, double hz)
    {
        const double w = 2 * M_PI * std::min(cutoff, 0.49 * hz) / hz, k = 1 / (1 + std::sin(w));
        side = isLow ? 1 : -1;
        gain = (1 - side * std::cos(w)) * k / 2;
        a1 = -2 * std::cos(w) * k;
        a2 = (1 - std::sin(w)) * k;
    }
    double filter(double x)
    {
        const double w = x - a1 * last - a2 * before, y = gain * (w + side * 2 * last + before);
        before = std::exchange(last, w);
        return y;
    }
    double side, gain, a1, a2, last = 0, before = 0;
};

struct Band
{
    int mode;
    double gain, threshold, ratio, attack, release, makeUp;
    std::array<Envelope, 2> envelopes = {};

    bool actsAboveThreshold() const { return mode == 2 || mode == 3; }
    double gainFor(double x, int channel, double hz)
    {
        Envelope &envelope = envelopes[size_t(channel)];
        const double energy = std::pow(linear(gain) * x, 2), thresholdLevel = linear(threshold);
        const bool attacks = actsAboveThreshold() ? energy > envelope.second : energy < envelope.second;
        if (mode != 1 || energy >= 1e-12) // upward compression doesn't follow silence
            envelope.update(energy, envelopeStep(attacks ? attack : release, hz));
        const double level = envelope.second, exponent = mode < 3 ? (1 - ratio) * 0.02 : (1 - ratio) / (ratio - 51);
        const bool isActive = mode != 0 && (actsAboveThreshold() ? level > thresholdLevel : level < thresholdLevel);
        return isActive ? std::min(std::pow(level / thresholdLevel, exponent), 10000.0) : 1;
    }
};

struct RandomValues
{
    std::mt19937 random;
    int below(int end) { return int(random() % uint32_t(end)); }
    float between(float least, float most) { return least + (most - least) * float(below(10001)) / 10000; }
    // A random value on a logarithmic scale.
    float logBetween(float least, float most) { return least * std::pow(most / least, between(0, 1)); }

    Samples sound(int frames)
    {
        Samples out = silence(frames);
        for (int frame = 0; frame < frames; frame += below(2) ? 0 : below(9000))
        {
            const int length = 2000 + below(12000);
            const float level = logBetween(0.01f, 1), pitch = logBetween(0.01f, 1),
                        decay = below(2) ? 1e9f : logBetween(800, 7000);
            const bool isNoise = below(4) == 0;
            for (int i = 0; i < length && frame < frames; ++i, ++frame)
                out[size_t(frame)] = level * std::min(float(i) / 48, 1.0f) * std::exp(-float(i) / decay) *
                                     (isNoise ? between(-1, 1) : std::sin(pitch * float(i)));
        }
        return out;
    }
};

constexpr int kFrames = 512 * 50;
} // namespace

TEST(RandomDynamics, FollowTheirFormula)
{
    for (const int seed : Seeds(30))
    {
        RandomValues values{std::mt19937(unsigned(seed))};
        const int hz = values.below(2) ? 48000 : 44100;
        const bool isLinked = values.below(2);
        const float lower = values.logBetween(30, 2000), upper = values.logBetween(2100, 20000);
        EffectRig rig(ZIRK_DSP_TYPE_MULTIBAND_DYNAMICS, {.rate = hz});
        rig->setParameterFloat(ZIRK_DSP_MULTIBAND_DYNAMICS_LOWER_FREQUENCY, lower);
        rig->setParameterFloat(ZIRK_DSP_MULTIBAND_DYNAMICS_UPPER_FREQUENCY, upper);
        rig->setParameterBool(ZIRK_DSP_MULTIBAND_DYNAMICS_LINKED, isLinked);
        std::vector<Band> bands;
        for (int mode = ZIRK_DSP_MULTIBAND_DYNAMICS_A_MODE; mode < ZIRK_DSP_MULTIBAND_DYNAMICS_NUM_PARAMETERS;
             mode += 8)
        {
            const float settings[] = {values.between(-30, 30),     values.between(-79, 0),
                                      values.between(1, 40),       values.logBetween(0.1f, 1000),
                                      values.logBetween(10, 5000), values.between(-30, 30)};
            const int kind = bands.empty() ? 1 + values.below(4) : values.below(5); // at least one band must be on
            Band band = {kind, settings[0], settings[1], settings[2], settings[3], settings[4], settings[5]};
            rig->setParameterInt(mode, band.mode);
            for (int i = 0; i < 6; ++i)
                rig->setParameterFloat(mode + 1 + i, settings[i]);
            if (band.mode == 1) // in this mode the envelope starts at the threshold
                band.envelopes.fill({linear(band.threshold), linear(band.threshold)});
            bands.push_back(band);
        }
        const Signal in = stereo(values.sound(kFrames), values.sound(kFrames));
        const std::array sections = {Section(true, lower, hz), Section(false, lower, hz), Section(true, upper, hz),
                                     Section(false, upper, hz)};
        std::array splits = {sections, sections};
        Samples expected;
        for (size_t frame = 0; frame < in.samples.size(); frame += 2)
        {
            double parts[2][3], gains[3];
            for (size_t channel = 0; channel < 2; ++channel)
            {
                auto &[low, middle, middleTop, high] = splits[channel];
                const double x = in.samples[frame + channel];
                parts[channel][0] = low.filter(x);
                parts[channel][1] = -middleTop.filter(middle.filter(x));
                parts[channel][2] = high.filter(x);
            }
            for (int channel = 0; channel < 2; ++channel)
            {
                double sum = 0;
                for (int i = 0; i < 3; ++i)
                {
                    Band &band = bands[size_t(i)];
                    const double detectorInput = isLinked ? parts[0][i] + parts[1][i] : parts[channel][i];
                    if (!isLinked || channel == 0)
                        gains[i] = band.gainFor(detectorInput, channel, hz) * (band.mode ? linear(band.makeUp) : 1);
                    sum += parts[channel][i] * gains[i];
                }
                expected.push_back(float(std::clamp(sum, -2.0, 2.0)));
            }
        }
        const Signal heard = rig.process(in);
        int differing = 0; // samples that differ, where rounding decides between attack and release
        for (size_t i = 0; i < expected.size(); ++i)
            differing += !(std::abs(heard.samples[i] - expected[i]) < 0.01f * std::abs(expected[i]) + 1e-3f);
        EXPECT_LT(differing, 2 * kFrames / 50) << "seed " << seed;
    }
}
