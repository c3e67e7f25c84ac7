// The multiband dynamics with random settings, on tones, hits and noise with pauses. Each sample must match a formula.
#include "support/effect_rig.h"
#include "support/stress.h"

#include <algorithm>
#include <array>
#include <random>

namespace
{
double decibelsToGain(double decibels)
{
    return decibels <= -80 ? 0 : std::pow(10, decibels / 20);
}
// Returns the smoothing factor of an envelope's stages: in each frame, a stage moves by this part of the distance
// towards its input. When the input jumps, the envelope has covered 82 % of the jump after `ms` milliseconds.
double envelopeStep(double ms, double sampleRate)
{
    return 1 - std::exp(-3.11127 / (ms * 0.001 * sampleRate));
}

// Follows the energy of a band with two smoothing stages in series.
struct Envelope
{
    double first = 0, second = 0;
    void update(double energy, double step)
    {
        first += (energy - first) * step;
        second += (first - second) * step;
    }
};

// A second-order low-pass or high-pass filter of the crossover. Its damping is such that a low-pass minus the high-pass
// with the same cutoff has the same level at all frequencies.
struct CrossoverFilter
{
    CrossoverFilter(bool isLow, double cutoff, double sampleRate)
    {
        const double w = 2 * M_PI * std::min(cutoff, 0.49 * sampleRate) / sampleRate, k = 1 / (1 + std::sin(w));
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
    // `side` is 1 for a low-pass and -1 for a high-pass. `last` and `before` are the filter's state, `a1` and `a2` its
    // feedback coefficients.
    double side, gain, a1, a2, last = 0, before = 0;
};

// The settings and the level detectors of one of the three bands.
struct Band
{
    int mode; // 0 = off, 1 = compress up, 2 = compress down, 3 = expand up, 4 = expand down
    // gain, threshold and makeUp in dB, attack and release in ms
    double gain, threshold, ratio, attack, release, makeUp;
    std::array<Envelope, 2> envelopes = {}; // of both channels; linked channels share the first one

    bool actsAboveThreshold() const { return mode == 2 || mode == 3; }
    // Updates the envelope with the next sample of the band, and returns the gain of the band without its make-up gain.
    double gainFor(double x, int channel, double sampleRate)
    {
        Envelope &envelope = envelopes[size_t(channel)];
        const double energy = std::pow(decibelsToGain(gain) * x, 2), thresholdLevel = decibelsToGain(threshold);
        const bool attacks = actsAboveThreshold() ? energy > envelope.second : energy < envelope.second;
        if (mode != 1 || energy >= 1e-12) // upward compression doesn't follow silence
            envelope.update(energy, envelopeStep(attacks ? attack : release, sampleRate));
        const double level = envelope.second, exponent = mode < 3 ? (1 - ratio) * 0.02 : (1 - ratio) / (ratio - 51);
        const bool isActive = mode != 0 && (actsAboveThreshold() ? level > thresholdLevel : level < thresholdLevel);
        return isActive ? std::min(std::pow(level / thresholdLevel, exponent), 10000.0) : 1;
    }
};

struct RandomValues
{
    std::mt19937 random;
    int randomBelow(int end) { return int(random() % uint32_t(end)); }
    float randomBetween(float lowest, float highest)
    {
        return lowest + (highest - lowest) * float(randomBelow(10001)) / 10000;
    }
    // A random value on a logarithmic scale.
    float randomLogBetween(float lowest, float highest)
    {
        return lowest * std::pow(highest / lowest, randomBetween(0, 1));
    }

    // Tones and noise of random length, some with a decay and some with pauses between them.
    Samples randomSound(int frames)
    {
        Samples out = silence(frames);
        for (int frame = 0; frame < frames; frame += randomBelow(2) ? 0 : randomBelow(9000))
        {
            const int length = 2000 + randomBelow(12000);
            const float level = randomLogBetween(0.01f, 1), pitch = randomLogBetween(0.01f, 1),
                        decay = randomBelow(2) ? 1e9f : randomLogBetween(800, 7000);
            const bool isNoise = randomBelow(4) == 0;
            for (int i = 0; i < length && frame < frames; ++i, ++frame)
                out[size_t(frame)] = level * std::min(float(i) / 48, 1.0f) * std::exp(-float(i) / decay) *
                                     (isNoise ? randomBetween(-1, 1) : std::sin(pitch * float(i)));
        }
        return out;
    }
};

constexpr int kFrames = 512 * 50;
} // namespace

TEST(RandomDynamics, MatchTheFormula)
{
    for (const int seed : Seeds(30))
    {
        RandomValues values{std::mt19937(unsigned(seed))};
        const int sampleRate = values.randomBelow(2) ? 48000 : 44100;
        const bool isLinked = values.randomBelow(2);
        const float lower = values.randomLogBetween(30, 2000), upper = values.randomLogBetween(2100, 20000);
        EffectRig rig(ZIRK_DSP_TYPE_MULTIBAND_DYNAMICS, {.rate = sampleRate});
        rig->setParameterFloat(ZIRK_DSP_MULTIBAND_DYNAMICS_LOWER_FREQUENCY, lower);
        rig->setParameterFloat(ZIRK_DSP_MULTIBAND_DYNAMICS_UPPER_FREQUENCY, upper);
        rig->setParameterBool(ZIRK_DSP_MULTIBAND_DYNAMICS_LINKED, isLinked);
        std::vector<Band> bands;
        for (int modeParameter = ZIRK_DSP_MULTIBAND_DYNAMICS_A_MODE;
             modeParameter < ZIRK_DSP_MULTIBAND_DYNAMICS_NUM_PARAMETERS; modeParameter += 8)
        {
            const float settings[] = {values.randomBetween(-30, 30),     values.randomBetween(-79, 0),
                                      values.randomBetween(1, 40),       values.randomLogBetween(0.1f, 1000),
                                      values.randomLogBetween(10, 5000), values.randomBetween(-30, 30)};
            const int mode =
                bands.empty() ? 1 + values.randomBelow(4) : values.randomBelow(5); // at least one band must be on
            Band band = {mode, settings[0], settings[1], settings[2], settings[3], settings[4], settings[5]};
            rig->setParameterInt(modeParameter, band.mode);
            for (int i = 0; i < 6; ++i)
                rig->setParameterFloat(modeParameter + 1 + i, settings[i]);
            if (band.mode == 1) // in this mode the envelope starts at the threshold
                band.envelopes.fill({decibelsToGain(band.threshold), decibelsToGain(band.threshold)});
            bands.push_back(band);
        }
        const Signal in = stereo(values.randomSound(kFrames), values.randomSound(kFrames));
        const std::array crossoverFilters = {
            CrossoverFilter(true, lower, sampleRate), CrossoverFilter(false, lower, sampleRate),
            CrossoverFilter(true, upper, sampleRate), CrossoverFilter(false, upper, sampleRate)};
        // The middle band passes two filters: the high-pass at its lower end, and the low-pass at its upper end.
        std::array channelFilters = {crossoverFilters, crossoverFilters};
        Samples expected;
        for (size_t frame = 0; frame < in.samples.size(); frame += 2)
        {
            double bandSamples[2][3], gains[3];
            for (size_t channel = 0; channel < 2; ++channel)
            {
                auto &[low, middleLowerEnd, middleUpperEnd, high] = channelFilters[channel];
                const double x = in.samples[frame + channel];
                bandSamples[channel][0] = low.filter(x);
                bandSamples[channel][1] = -middleUpperEnd.filter(middleLowerEnd.filter(x));
                bandSamples[channel][2] = high.filter(x);
            }
            for (int channel = 0; channel < 2; ++channel)
            {
                double sum = 0;
                for (int i = 0; i < 3; ++i)
                {
                    Band &band = bands[size_t(i)];
                    const double detectorInput =
                        isLinked ? bandSamples[0][i] + bandSamples[1][i] : bandSamples[channel][i];
                    if (!isLinked || channel == 0)
                        gains[i] = band.gainFor(detectorInput, channel, sampleRate) *
                                   (band.mode ? decibelsToGain(band.makeUp) : 1);
                    sum += bandSamples[channel][i] * gains[i];
                }
                expected.push_back(float(std::clamp(sum, -2.0, 2.0)));
            }
        }
        const Signal heard = rig.process(in);
        // Counts the samples that differ. A few may differ, because rounding can decide between attack and release.
        int differentSamples = 0;
        for (size_t i = 0; i < expected.size(); ++i)
            differentSamples += !(std::abs(heard.samples[i] - expected[i]) < 0.01f * std::abs(expected[i]) + 1e-3f);
        EXPECT_LT(differentSamples, 2 * kFrames / 50) << "seed " << seed;
    }
}
