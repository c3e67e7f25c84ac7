// Each filter against the transfer function that its design names.
#include "support/effect_rig.h"

#include <complex>
#include <functional>

using Complex = std::complex<double>;

static Complex unit(double frequency) // z^-1 at 48 kHz
{
    return std::polar(1.0, -2 * M_PI * frequency / 48000);
}

// The bilinear transform brings the analogue frequency tan(pi f / fs) to f.
static Complex analogue(double frequency, double cutoff)
{
    return Complex(0, std::tan(M_PI * frequency / 48000) / std::tan(M_PI * cutoff / 48000));
}

struct FilterCase
{
    const char *name;
    ZIRK_DSP_TYPE type;
    std::vector<float> parameters;
    std::function<double(double)> gain;
};

class Filters : public testing::TestWithParam<FilterCase>
{
};

TEST_P(Filters, PassEachFrequencyAsTheirFormulaSays)
{
    const FilterCase &test = GetParam();
    EffectRig rig(test.type);
    for (size_t i = 0; i < test.parameters.size(); i++)
        ASSERT_EQ(rig->setParameterFloat(int(i), test.parameters[i]), ZIRK_OK);
    rig.process(silence(4096)); // until the settings have arrived
    const Samples response = rig.process(impulse(16384));
    for (double frequency : {50.0, 200.0, 500.0, 1000.0, 2000.0, 5000.0, 12000.0})
        EXPECT_NEAR(gainAt(response, frequency), test.gain(frequency), 2e-3 * std::max(1.0, test.gain(frequency)))
            << frequency << " Hz";
}

static double butterworth(double frequency, double cutoff, double resonance)
{
    const Complex s = analogue(frequency, cutoff);
    return std::abs(1.0 / ((s * s + 0.765367 / resonance * s + 1.0) * (s * s + 1.847759 / resonance * s + 1.0)));
}

static double resonantHighpass(double frequency, double cutoff, double resonance)
{
    const Complex s = analogue(frequency, cutoff);
    return std::abs(s * s / (s * s + s / resonance + 1.0));
}

// The factor of a one-pole filter with the time constant of its cutoff.
static double pole(double cutoff)
{
    const double time = 1 / (2 * M_PI * cutoff);
    return time / (time + 1.0 / 48000);
}

static double peaking(double frequency, double centre, double octaves, double decibels)
{
    const double w = 2 * M_PI * centre / 48000, alpha = std::sin(w) * octaves / 2, a = std::pow(10, decibels / 20);
    const Complex z = unit(frequency);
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
                   [](double f) { return std::norm((1 - pole(1000)) / (1.0 - pole(1000) * unit(f))); }},
        FilterCase{"HighpassSimple",
                   ZIRK_DSP_TYPE_HIGHPASS_SIMPLE,
                   {1000},
                   [](double f) { return std::abs(pole(1000) * (1.0 - unit(f)) / (1.0 - pole(1000) * unit(f))); }},
        FilterCase{"ParamEQ", ZIRK_DSP_TYPE_PARAMEQ, {2000, 1, 6}, [](double f) { return peaking(f, 2000, 1, 6); }}),
    [](const auto &test) { return test.param.name; });

TEST(LowpassFilter, IsTransparentWhenItIsOpen)
{
    EffectRig rig(ZIRK_DSP_TYPE_LOWPASS, 32000);
    ASSERT_EQ(rig->setParameterFloat(0, 22000), ZIRK_OK); // above half the rate
    rig.process(silence(512));
    const Samples tone = sine(3000, 32000, 1024, 0.5f);
    EXPECT_EQ(difference(rig.process(tone), tone), 0);
}

// Bands at the same level add up to the signal; a band that is shut is gone.
TEST(ThreeBandEqualiser, IsFlatUntilABandIsShut)
{
    for (int slope : {0, 1, 2})
    {
        EffectRig rig(ZIRK_DSP_TYPE_THREE_EQ);
        rig->setParameterInt(5, slope);
        Samples response = rig.process(impulse(16384));
        for (double frequency : {30.0, 200.0, 400.0, 1000.0, 4000.0, 10000.0, 19000.0})
            EXPECT_NEAR(20 * std::log10(gainAt(response, frequency)), 0, 0.25) << slope << " " << frequency;

        rig->setParameterFloat(2, -80);
        rig.process(silence(4096));
        response = rig.process(impulse(16384));
        EXPECT_NEAR(20 * std::log10(gainAt(response, 100)), 0, 0.25);
        const double twoOctavesUp = 20 * std::log10(gainAt(response, 16000)); // 12, 24 or 48 dB for each
        EXPECT_LT(twoOctavesUp, -20 * (1 << slope));
    }
}
