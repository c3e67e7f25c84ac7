// Compares each filter with the transfer function of its design.
#include "support/effect_rig.h"
#include "zirk_units.h"

#include <complex>
#include <functional>

using Complex = std::complex<double>;

static Complex oneSampleDelay(double frequency) // the transfer function z^-1 at 48 kHz
{
    return std::polar(1.0, -2 * M_PI * frequency / 48000);
}

// Returns the frequency `s` for the transfer function of an analogue filter, relative to the filter's cutoff. The units
// design analogue filters, and convert them with the bilinear transform.
static Complex analogueFrequency(double frequency, double cutoff)
{
    return Complex(0, std::tan(M_PI * frequency / 48000) / std::tan(M_PI * cutoff / 48000));
}

struct FilterCase
{
    const char *name;
    ZIRK_DSP_TYPE type;
    std::vector<float> parameters;      // from parameter 0 on
    std::function<double(double)> gain; // the expected gain at a frequency in Hz
};

class Filters : public testing::TestWithParam<FilterCase>
{
};

TEST_P(Filters, MatchTheirTransferFunctions)
{
    const FilterCase &test = GetParam();
    EffectRig rig(test.type);
    for (size_t i = 0; i < test.parameters.size(); ++i)
        ASSERT_EQ(rig->setParameterFloat(int(i), test.parameters[i]), ZIRK_OK);
    rig.process(silence(4096)); // until the new settings have taken effect
    const Samples response = rig.process(impulse(16384));
    for (double frequency : {50.0, 200.0, 500.0, 1000.0, 2000.0, 5000.0, 12000.0})
        EXPECT_NEAR(gainAt(response, frequency), test.gain(frequency), 2e-3 * std::max(1.0, test.gain(frequency)))
            << frequency << " Hz";
}

static double butterworth(double frequency, double cutoff, double resonance)
{
    const Complex s = analogueFrequency(frequency, cutoff);
    return std::abs(1.0 / ((s * s + 0.765367 / resonance * s + 1.0) * (s * s + 1.847759 / resonance * s + 1.0)));
}

static double resonantHighpass(double frequency, double cutoff, double resonance)
{
    const Complex s = analogueFrequency(frequency, cutoff);
    return std::abs(s * s / (s * s + s / resonance + 1.0));
}

// The feedback factor of a one-pole filter with the time constant 1 / (2 pi cutoff).
static double onePoleFactor(double cutoff)
{
    const double time = 1 / (2 * M_PI * cutoff);
    return time / (time + 1.0 / 48000);
}

static double peaking(double frequency, double centre, double octaves, double decibels)
{
    const double w = 2 * M_PI * centre / 48000, alpha = std::sin(w) * octaves / 2, a = std::pow(10, decibels / 20);
    const Complex z = oneSampleDelay(frequency);
    return std::abs((1 + alpha * a - 2 * std::cos(w) * z + (1 - alpha * a) * z * z) /
                    (1 + alpha / a - 2 * std::cos(w) * z + (1 - alpha / a) * z * z));
}

INSTANTIATE_TEST_SUITE_P(
    All, Filters,
    testing::Values(
        FilterCase{"Lowpass", ZIRK_DSP_TYPE_LOWPASS, {1000, 1}, [](double f) { return butterworth(f, 1000, 1); }},
        FilterCase{
            "LowpassResonant", ZIRK_DSP_TYPE_LOWPASS, {2000, 4}, [](double f) { return butterworth(f, 2000, 4); }},
        FilterCase{
            "Highpass", ZIRK_DSP_TYPE_HIGHPASS, {1000, 3}, [](double f) { return resonantHighpass(f, 1000, 3); }},
        FilterCase{"LowpassSimple",
                   ZIRK_DSP_TYPE_LOWPASS_SIMPLE,
                   {1000},
                   [](double f)
                   { return std::norm((1 - onePoleFactor(1000)) / (1.0 - onePoleFactor(1000) * oneSampleDelay(f))); }},
        FilterCase{"HighpassSimple",
                   ZIRK_DSP_TYPE_HIGHPASS_SIMPLE,
                   {1000},
                   [](double f)
                   {
                       return std::abs(onePoleFactor(1000) * (1.0 - oneSampleDelay(f)) /
                                       (1.0 - onePoleFactor(1000) * oneSampleDelay(f)));
                   }},
        FilterCase{"ParamEQ", ZIRK_DSP_TYPE_PARAMEQ, {2000, 1, 6}, [](double f) { return peaking(f, 2000, 1, 6); }}),
    [](const auto &test) { return test.param.name; });

TEST(LowpassFilter, PassesTheSoundUnchangedAtTheHighestCutoff)
{
    EffectRig rig(ZIRK_DSP_TYPE_LOWPASS, {.rate = 32000});
    ASSERT_EQ(rig->setParameterFloat(ZIRK_DSP_LOWPASS_CUTOFF_FREQ, 22000), ZIRK_OK); // above half the rate
    rig.process(silence(512));
    const Samples tone = sine(3000, 32000, 1024, 0.5f);
    EXPECT_EQ(difference(rig.process(tone), tone), 0);
}

// When the cutoff is far below the sample rate, the coefficients are so near to their limits that rounding errors
// change the level.
TEST(LowpassFilter, KeepsTheLevelBelowAVeryLowCutoff)
{
    const struct
    {
        int rate;
        float cutoff, resonance;
    } cases[] = {{96000, 10, 1}, {192000, 13, 1}, {192000, 10, 10}};
    for (const auto &each : cases)
    {
        EffectRig rig(ZIRK_DSP_TYPE_LOWPASS, {.rate = each.rate});
        rig->setParameterFloat(ZIRK_DSP_LOWPASS_CUTOFF_FREQ, each.cutoff);
        rig->setParameterFloat(ZIRK_DSP_LOWPASS_RESONANCE, each.resonance);
        EXPECT_NEAR(rig.process(constant(0.5f, each.rate * 6)).back(), 0.5f, 0.005f) << each.rate << " " << each.cutoff;
    }
}

TEST(ThreeBandEqualiser, IsFlatWithEqualGainsAndMutesABandAtTheLowestGain)
{
    for (int slope : {0, 1, 2})
    {
        EffectRig rig(ZIRK_DSP_TYPE_THREE_EQ);
        rig->setParameterInt(ZIRK_DSP_THREE_EQ_SLOPE, slope);
        Samples response = rig.process(impulse(16384));
        for (double frequency : {30.0, 200.0, 400.0, 1000.0, 4000.0, 10000.0, 19000.0})
            EXPECT_NEAR(20 * std::log10(gainAt(response, frequency)), 0, 0.25) << slope << " " << frequency;

        rig->setParameterFloat(ZIRK_DSP_THREE_EQ_HIGH_GAIN, -80);
        rig.process(silence(4096));
        response = rig.process(impulse(16384));
        EXPECT_NEAR(20 * std::log10(gainAt(response, 100)), 0, 0.25);
        const double gainTwoOctavesAboveCrossover =
            20 * std::log10(gainAt(response, 16000)); // the slope is 12, 24 or 48 dB per octave
        EXPECT_LT(gainTwoOctavesAboveCrossover, -20 * (1 << slope));
    }
}

static void setParameter(EffectRig &rig, int parameter, float value)
{
    if (rig->setParameterFloat(parameter, value) == ZIRK_OK)
        return;
    ASSERT_EQ(rig->setParameterInt(parameter, int(value)), ZIRK_OK);
}

using Setting = std::pair<int, float>;

// A filter's memory of a deep tone must not cause a burst when the cutoff jumps.
TEST(MovingFilters, AJumpOfTheCutoffCausesNoBurstInADeepTone)
{
    struct Case
    {
        ZIRK_DSP_TYPE type;
        std::vector<Setting> settings;
        int cutoffParameter;
    };
    std::vector<Case> cases = {{ZIRK_DSP_TYPE_HIGHPASS, {}, ZIRK_DSP_HIGHPASS_CUTOFF_FREQ},
                               {ZIRK_DSP_TYPE_LOWPASS, {}, ZIRK_DSP_LOWPASS_CUTOFF_FREQ}};
    for (int filter = 1; filter <= 14; ++filter)
        cases.push_back({ZIRK_DSP_TYPE_MULTIBAND_EQ,
                         {{ZIRK_DSP_MULTIBAND_EQ_A_FILTER, filter}},
                         ZIRK_DSP_MULTIBAND_EQ_A_FREQUENCY});
    for (int slope = 0; slope < 3; ++slope)
        for (int crossover : {ZIRK_DSP_THREE_EQ_LOW_CROSSOVER, ZIRK_DSP_THREE_EQ_HIGH_CROSSOVER})
            cases.push_back({ZIRK_DSP_TYPE_THREE_EQ, {{ZIRK_DSP_THREE_EQ_SLOPE, slope}}, crossover});
    for (int crossover : {ZIRK_DSP_MULTIBAND_DYNAMICS_LOWER_FREQUENCY, ZIRK_DSP_MULTIBAND_DYNAMICS_UPPER_FREQUENCY})
        cases.push_back({ZIRK_DSP_TYPE_MULTIBAND_DYNAMICS,
                         {{ZIRK_DSP_MULTIBAND_DYNAMICS_LOWER_FREQUENCY, 20}, // never above the upper frequency
                          {ZIRK_DSP_MULTIBAND_DYNAMICS_A_RATIO, 1},
                          {ZIRK_DSP_MULTIBAND_DYNAMICS_A_RATIO + 8, 1},
                          {ZIRK_DSP_MULTIBAND_DYNAMICS_A_RATIO + 16, 1}}, // a ratio of 1 doesn't change the gain
                         crossover});
    const Samples tone = sine(50, 48000, 512 * 200, 0.5f);
    for (const Case &each : cases)
    {
        EffectRig rig(each.type);
        for (const auto &[parameter, value] : each.settings)
            setParameter(rig, parameter, value);
        rig.play(stereo(tone, tone));
        for (float frequency : {5000, 20, 22000, 20, 200, 20, 10000})
        {
            setParameter(rig, each.cutoffParameter, frequency);
            EXPECT_LT(peak(rig.render(512 * 25).left()), 1.2f)
                << each.type << " " << (each.settings.empty() ? 0 : each.settings[0].second) << " "
                << each.cutoffParameter << " at " << frequency;
        }
    }
}

// Compares each filter type of the equalizer with the analogue filter from which it is designed.
TEST(MultibandEqualizer, MatchesItsAnaloguePrototypes)
{
    constexpr double kCentre = 1500, kQ = 0.9, kGainDb = 9;
    // `a` is the square root of the gain, `slope` the damping of the shelves, and `w` the centre frequency in radians
    // per sample.
    const double a = std::pow(10, kGainDb / 40), slope = std::sqrt(2 * a), w = 2 * M_PI * kCentre / 48000;
    const auto secondOrder = [](Complex s, double q) { return s * s + s / q + 1.0; };
    const auto lowpass = [&](Complex s, int sections)
    { return std::pow(1.0 / secondOrder(s, std::pow(kQ, 1.0 / sections)), sections); };
    // The transfer functions of the filter types from 1 on. `s` is the analogue frequency, and `z` a delay of one
    // sample.
    const std::function<Complex(Complex s, Complex z)> transferFunctions[] = {
        [&](Complex s, Complex) { return lowpass(s, 1); },
        [&](Complex s, Complex) { return lowpass(s, 2); },
        [&](Complex s, Complex) { return lowpass(s, 4); },
        [&](Complex s, Complex) { return s * s * lowpass(s, 1); },
        [&](Complex s, Complex) { return std::pow(s * s, 2) * lowpass(s, 2); },
        [&](Complex s, Complex) { return std::pow(s * s, 4) * lowpass(s, 4); },
        [&](Complex s, Complex) { return a * (s * s + slope * s + a) / (a * s * s + slope * s + 1.0); },
        [&](Complex s, Complex) { return a * (a * s * s + slope * s + 1.0) / (s * s + slope * s + a); },
        [&](Complex s, Complex) { return secondOrder(s, kQ / a) / secondOrder(s, kQ * a); },
        [&](Complex s, Complex) { return s / kQ / secondOrder(s, kQ); },
        [&](Complex s, Complex) { return (s * s + 1.0) / secondOrder(s, kQ); },
        [&](Complex, Complex) { return 1.0; },
        [&](Complex, Complex z) { return (1 - std::exp(-w)) / (1.0 - std::exp(-w) * z); },
        [&](Complex, Complex z) { return (1.0 - z) / (w + 1 + (w - 1) * z); }};
    for (size_t i = 0; i < std::size(transferFunctions); ++i)
    {
        EffectRig rig(ZIRK_DSP_TYPE_MULTIBAND_EQ);
        const int band = i % 5; // one of the five bands; the others are off
        rig->setParameterInt(ZIRK_DSP_MULTIBAND_EQ_A_FILTER, 0);
        rig->setParameterInt(band * 4 + ZIRK_DSP_MULTIBAND_EQ_A_FILTER, int(i) + 1);
        rig->setParameterFloat(band * 4 + ZIRK_DSP_MULTIBAND_EQ_A_FREQUENCY, kCentre);
        rig->setParameterFloat(band * 4 + ZIRK_DSP_MULTIBAND_EQ_A_Q, kQ);
        rig->setParameterFloat(band * 4 + ZIRK_DSP_MULTIBAND_EQ_A_GAIN, kGainDb);
        const Samples response = rig.process(impulse(16384));
        for (double frequency : {50.0, 400.0, 1000.0, 1500.0, 2000.0, 5000.0, 12000.0})
        {
            const double expected =
                std::abs(transferFunctions[i](analogueFrequency(frequency, kCentre), oneSampleDelay(frequency)));
            EXPECT_NEAR(gainAt(response, frequency), expected, 2e-3 * std::max(1.0, expected))
                << i + 1 << ", " << frequency;
        }
    }
}

TEST(MultibandEqualizer, TheLowestFrequencyIsAPartOfTheSampleRate)
{
    for (const int rate : {48000, 96000, 192000})
    {
        EffectRig rig(ZIRK_DSP_TYPE_MULTIBAND_EQ, {.rate = rate});
        rig->setParameterFloat(ZIRK_DSP_MULTIBAND_EQ_A_FREQUENCY, 20); // by default, band A is a 12 dB low-pass
        const float lowestFrequency = float(rate) * 0.0005f;
        const Samples out = rig.process(sine(4 * lowestFrequency, rate, rate, 0.5f)); // two octaves above the cutoff
        EXPECT_NEAR(20 * std::log10(rms(Samples(out.begin() + rate / 2, out.end())) / std::sqrt(0.125f)), -24, 1)
            << rate;
    }
}

TEST(MultibandEqualizer, FiltersAllChannelsAlikeAndSeparately)
{
    EffectRig stereoRig(ZIRK_DSP_TYPE_MULTIBAND_EQ);
    const Samples response = stereoRig.process(impulse(1024));
    EffectRig rig(ZIRK_DSP_TYPE_MULTIBAND_EQ, {.speakermode = ZIRK_SPEAKERMODE_5POINT1});
    for (int channel = 0; channel < 6; ++channel)
    {
        Signal in = {silence(1024 * 6), 6};
        in.samples[channel] = 1;
        const Signal out = rig.process(in);
        for (int outChannel = 0; outChannel < 6; ++outChannel)
            EXPECT_LT(difference(out.channel(outChannel), outChannel == channel ? response : silence(1024)), 1e-7f)
                << channel;
    }
}

// The gain moves in a straight line, without a step, however short the blocks are.
TEST(MultibandEqualizer, RampsQuicklyToNewSettings)
{
    for (unsigned int blockLength : {512, 64})
    {
        EffectRig rig(ZIRK_DSP_TYPE_MULTIBAND_EQ, {.blockLength = blockLength});
        rig->setParameterInt(ZIRK_DSP_MULTIBAND_EQ_A_FILTER, 7); // low shelf
        rig->setParameterFloat(ZIRK_DSP_MULTIBAND_EQ_A_GAIN, 0);
        const Samples in = constant(0.1f, 512 * 8);
        rig.play(stereo(in, in));
        rig.engine().renderBlocks(int(1024 / blockLength));
        rig->setParameterFloat(ZIRK_DSP_MULTIBAND_EQ_A_GAIN, 20);
        const Samples out = rig.engine().renderBlocks(int(1024 / blockLength)).left();
        EXPECT_NEAR(out[0], 0.1f, 1e-3f);
        EXPECT_NEAR(out[600], 1, 1e-3f);
        for (int i = 1; i < 1024; ++i)
            EXPECT_LT(std::abs(out[i] - out[i - 1]), 0.02f) << blockLength << ": " << i;
    }
}

// These settings apply from the next block on. The block starts with a crossfade, or with what the filter still
// contains.
TEST(MovingFilters, SomeSettingsJump)
{
    const struct
    {
        ZIRK_DSP_TYPE type;
        int parameter;
        float oldValue, newValue;
    } cases[] = {{ZIRK_DSP_TYPE_LOWPASS, ZIRK_DSP_LOWPASS_RESONANCE, 1, 4},
                 {ZIRK_DSP_TYPE_PARAMEQ, ZIRK_DSP_PARAMEQ_FREQUENCY_GAIN, -6, 6},
                 {ZIRK_DSP_TYPE_PARAMEQ, ZIRK_DSP_PARAMEQ_CENTER_FREQ, 3000, 8000},
                 {ZIRK_DSP_TYPE_MULTIBAND_EQ, ZIRK_DSP_MULTIBAND_EQ_A_FILTER, 1, 4},
                 {ZIRK_DSP_TYPE_MULTIBAND_EQ, ZIRK_DSP_MULTIBAND_EQ_A_FILTER, 0, 3},
                 {ZIRK_DSP_TYPE_MULTIBAND_EQ, ZIRK_DSP_MULTIBAND_EQ_A_FILTER, 1, 0}};
    const Samples tone = sine(5000, 48000, 512 * 8, 0.5f);
    for (const auto &test : cases)
    {
        const auto render = [&](float firstValue)
        {
            EffectRig rig(test.type);
            const auto set = [&](float value)
            {
                if (rig->setParameterFloat(test.parameter, value) != ZIRK_OK)
                    rig->setParameterInt(test.parameter, int(value));
            };
            set(firstValue);
            rig.play(stereo(tone, tone));
            rig.render(2048);
            set(test.newValue);
            return rig.render(512).left();
        };
        const Samples out = render(test.oldValue), expected = render(test.newValue);
        EXPECT_LT(difference(Samples(out.begin() + 128, out.end()), Samples(expected.begin() + 128, expected.end())),
                  5e-3f)
            << test.type << ", parameter " << test.parameter << " to " << test.newValue;
    }
}

// The high-pass silences a deep tone, and the filter that follows lets the tone through.
TEST(MovingFilters, AnEqualiserThatLetsASilencedToneThroughFadesItIn)
{
    for (const int newFilter : {0, 1}) // none, and a low-pass with 12 dB per octave
    {
        EffectRig rig(ZIRK_DSP_TYPE_MULTIBAND_EQ);
        rig->setParameterInt(ZIRK_DSP_MULTIBAND_EQ_A_FILTER, 6); // a high-pass with 48 dB per octave, at 8 kHz
        const Samples tone = sine(100, 48000, 512 * 20, 0.5f);
        rig.play(stereo(tone, tone));
        EXPECT_LT(std::abs(rig.render(512 * 11).left().back()), 1e-3f);
        rig->setParameterInt(ZIRK_DSP_MULTIBAND_EQ_A_FILTER, newFilter);
        const Samples out = rig.render(2048).left();
        EXPECT_LT(std::abs(out[0]), 0.01f) << newFilter;
        EXPECT_LT(largestStep(out, 1), 0.02f) << newFilter;
        EXPECT_GT(peak(out), 0.49f) << newFilter;
    }
}

// The crossover moves past the frequency of a tone, so the tone changes to a band with another gain. From one sample to
// the next, the slope of the output's waveform must not change more than that of the tone itself.
TEST(MovingFilters, MovingACrossoverIsSmoothInBlocksOfAnyLength)
{
    for (const unsigned int blockLength : {512, 64})
    {
        EffectRig rig(ZIRK_DSP_TYPE_MULTIBAND_DYNAMICS, {.blockLength = blockLength});
        rig->setParameterFloat(ZIRK_DSP_MULTIBAND_DYNAMICS_A_RATIO, 1);
        rig->setParameterFloat(ZIRK_DSP_MULTIBAND_DYNAMICS_A_GAIN_MAKE_UP, -30);
        rig->setParameterFloat(ZIRK_DSP_MULTIBAND_DYNAMICS_LOWER_FREQUENCY, 60);
        const Samples tone = sine(300, 48000, 48000);
        rig.play(stereo(tone, tone));
        rig.engine().renderBlocks(int(8192 / blockLength));
        rig->setParameterFloat(ZIRK_DSP_MULTIBAND_DYNAMICS_LOWER_FREQUENCY, 2000);
        const Samples out = rig.engine().renderBlocks(int(4096 / blockLength)).left();
        for (size_t i = 2; i < out.size(); ++i)
            ASSERT_LT(std::abs(out[i] - 2 * out[i - 1] + out[i - 2]), std::pow(2 * M_PI * 300 / 48000, 2)) << i;
    }
}

// While a filter moves from one frequency to another, its output must not be much louder than at the louder of these
// two frequencies.
TEST(MovingFilters, AreNoLouderThanAtTheEndsOfTheirMove)
{
    const struct
    {
        ZIRK_DSP_TYPE type;
        std::vector<Setting> settings;
        int frequencyParameter;
        float lowFrequency, highFrequency;
    } cases[] = {
        {ZIRK_DSP_TYPE_MULTIBAND_EQ,
         {{ZIRK_DSP_MULTIBAND_EQ_A_FILTER, 3}},
         ZIRK_DSP_MULTIBAND_EQ_A_FREQUENCY,
         200,
         22000}, // filter 3 is a low-pass with 48 dB per octave
        {ZIRK_DSP_TYPE_MULTIBAND_EQ,
         {{ZIRK_DSP_MULTIBAND_EQ_A_FILTER, 2}},
         ZIRK_DSP_MULTIBAND_EQ_A_FREQUENCY,
         200,
         22000},
        {ZIRK_DSP_TYPE_THREE_EQ, {{ZIRK_DSP_THREE_EQ_SLOPE, 1}}, ZIRK_DSP_THREE_EQ_HIGH_CROSSOVER, 400, 22000},
        {ZIRK_DSP_TYPE_THREE_EQ, {{ZIRK_DSP_THREE_EQ_SLOPE, 2}}, ZIRK_DSP_THREE_EQ_HIGH_CROSSOVER, 400, 22000},
        {ZIRK_DSP_TYPE_PARAMEQ, {{ZIRK_DSP_PARAMEQ_FREQUENCY_GAIN, 6}}, ZIRK_DSP_PARAMEQ_CENTER_FREQ, 100, 8000},
        {ZIRK_DSP_TYPE_PARAMEQ, {{ZIRK_DSP_PARAMEQ_FREQUENCY_GAIN, 12}}, ZIRK_DSP_PARAMEQ_CENTER_FREQ, 100, 8000},
        {ZIRK_DSP_TYPE_PARAMEQ, {{ZIRK_DSP_PARAMEQ_FREQUENCY_GAIN, -30}}, ZIRK_DSP_PARAMEQ_CENTER_FREQ, 100, 22000},
        {ZIRK_DSP_TYPE_LOWPASS, {{ZIRK_DSP_LOWPASS_RESONANCE, 1}}, ZIRK_DSP_LOWPASS_CUTOFF_FREQ, 100, 22000},
        {ZIRK_DSP_TYPE_LOWPASS, {{ZIRK_DSP_LOWPASS_RESONANCE, 10}}, ZIRK_DSP_LOWPASS_CUTOFF_FREQ, 100, 22000},
        {ZIRK_DSP_TYPE_ITLOWPASS, {{ZIRK_DSP_ITLOWPASS_RESONANCE, 1}}, ZIRK_DSP_ITLOWPASS_CUTOFF_FREQ, 100, 22000},
        {ZIRK_DSP_TYPE_ITLOWPASS, {{ZIRK_DSP_ITLOWPASS_RESONANCE, 60}}, ZIRK_DSP_ITLOWPASS_CUTOFF_FREQ, 100, 22000},
        {ZIRK_DSP_TYPE_ITLOWPASS, {{ZIRK_DSP_ITLOWPASS_RESONANCE, 127}}, ZIRK_DSP_ITLOWPASS_CUTOFF_FREQ, 100, 22000},
        {ZIRK_DSP_TYPE_HIGHPASS, {{ZIRK_DSP_HIGHPASS_RESONANCE, 8}}, ZIRK_DSP_HIGHPASS_CUTOFF_FREQ, 20, 5000}};
    Samples noise(512 * 400);
    uint32_t random = 1;
    for (float &sample : noise)
        sample = float(int32_t(random = random * 1664525 + 1013904223)) / 4294967296.0f;
    for (const auto &test : cases)
    {
        EffectRig rig(test.type);
        for (const auto &[parameter, value] : test.settings)
            setParameter(rig, parameter, value);
        setParameter(rig, test.frequencyParameter, test.highFrequency);
        rig.play(stereo(noise, noise));
        rig.render(512 * 40);
        const float peakAtHigh = peak(rig.render(512 * 60).left());
        setParameter(rig, test.frequencyParameter, test.lowFrequency);
        const float peakMovingDown = peak(rig.render(512 * 40).left());
        const float peakAtLow = peak(rig.render(512 * 100).left());
        setParameter(rig, test.frequencyParameter, test.highFrequency);
        const float peakMovingUp = peak(rig.render(512 * 40).left());
        EXPECT_LT(std::max(peakMovingDown, peakMovingUp), 1.5f * std::max(peakAtHigh, peakAtLow))
            << test.type << " " << test.settings[0].second << ": " << peakMovingDown << " down, " << peakMovingUp
            << " up";
    }
}

// Filters at low frequencies have coefficients near 2, where small errors make them unstable.
TEST(MovingFilters, StayStableAtLowFrequencies)
{
    constexpr int kSeconds = 8;
    const struct
    {
        ZIRK_DSP_TYPE type;
        std::vector<Setting> settings;
        int frequencyParameter;
        unsigned int blockLength;
        float maxPeak; // while nothing changes, the peak is 0.8, or 3.1 with the low shelf
    } cases[] = {{ZIRK_DSP_TYPE_THREE_EQ, {{ZIRK_DSP_THREE_EQ_SLOPE, 1}}, ZIRK_DSP_THREE_EQ_LOW_CROSSOVER, 512, 3},
                 {ZIRK_DSP_TYPE_THREE_EQ, {{ZIRK_DSP_THREE_EQ_SLOPE, 2}}, ZIRK_DSP_THREE_EQ_LOW_CROSSOVER, 512, 3},
                 {ZIRK_DSP_TYPE_MULTIBAND_EQ,
                  {{ZIRK_DSP_MULTIBAND_EQ_A_FILTER, 7}, {ZIRK_DSP_MULTIBAND_EQ_A_GAIN, 12}},
                  ZIRK_DSP_MULTIBAND_EQ_A_FREQUENCY,
                  1024,
                  4.5f},
                 {ZIRK_DSP_TYPE_MULTIBAND_EQ,
                  {{ZIRK_DSP_MULTIBAND_EQ_A_FILTER, 7}, {ZIRK_DSP_MULTIBAND_EQ_A_GAIN, 12}},
                  ZIRK_DSP_MULTIBAND_EQ_A_FREQUENCY,
                  4096,
                  4.5f},
                 {ZIRK_DSP_TYPE_MULTIBAND_DYNAMICS, {}, ZIRK_DSP_MULTIBAND_DYNAMICS_LOWER_FREQUENCY, 4096, 1.5f}};
    Samples in = sine(38, 48000, 48000 * kSeconds, 0.3f);
    for (float &sample : in)
        sample += 0.5f;
    for (const auto &test : cases)
    {
        EffectRig rig(test.type, {.blockLength = test.blockLength});
        for (const auto &[parameter, value] : test.settings)
            setParameter(rig, parameter, value);
        rig.play(stereo(in, in));
        uint32_t random = 1;
        for (uint32_t frame = 0; frame + 3 * test.blockLength < in.size(); frame += 3 * test.blockLength)
        {
            random = random * 1664525 + 1013904223;
            setParameter(rig, test.frequencyParameter, 24 + 120 * (random >> 8) / 16777216.0f);
            for (float sample : rig.engine().renderBlocks(3).left())
                ASSERT_LT(std::abs(sample), test.maxPeak) << test.type << ", blocks of " << test.blockLength;
        }
    }
}

// A tone far above the cutoff must be quiet, even at the highest resonance.
TEST(ITLowpass, StaysQuietFarAboveItsCutoff)
{
    EffectRig rig(ZIRK_DSP_TYPE_ITLOWPASS);
    rig->setParameterFloat(ZIRK_DSP_ITLOWPASS_CUTOFF_FREQ, 40);
    rig->setParameterFloat(ZIRK_DSP_ITLOWPASS_RESONANCE, 127);
    Samples in = sine(110, 48000, 48000 * 4, 0.5f);
    for (float &sample : in)
        sample += 0.01f;
    const Samples out = rig.process(in);
    EXPECT_LT(peak(out), 0.4f);
    // The tone's frequency is 2.75 times the cutoff, where the gain is 1 / (2.75^2 - 1). The constant part of the input
    // passes unchanged.
    EXPECT_NEAR(peak(Samples(out.end() - 48000, out.end())), 0.5f / (2.75f * 2.75f - 1) + 0.01f, 0.01f);
}

// A sound that suddenly is far away must lose its low frequencies without a click.
TEST(DistanceFilter, DoesNotClickWhenTheDistanceJumps)
{
    OfflineEngine engine({.flags = ZIRK_INIT_STREAM_FROM_UPDATE | ZIRK_INIT_CHANNEL_DISTANCEFILTER});
    ZIRK::Channel *channel = engine.playPaused(engine.sound(mono(sine(200, 48000, 512 * 40, 0.5f)), 48000, ZIRK_3D));
    channel->set3DDistanceFilter(true, 0.2f, 4000);
    channel->setPaused(false);
    Samples out = engine.renderBlocks(20).left();
    channel->set3DDistanceFilter(true, 1, 4000);
    const Samples farSound = engine.renderBlocks(10).left();
    out.insert(out.end(), farSound.begin(), farSound.end());
    for (size_t i = 512 * 19; i < out.size(); ++i) // a click would be a sudden change of the slope
        ASSERT_NEAR(out[i], 2 * out[i - 1] - out[i - 2], 0.002f) << i;
}
