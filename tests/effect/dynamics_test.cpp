// Limiter, normalizer, compressor and multiband dynamics.
#include "support/effect_rig.h"
#include "zirk_units.h"

#include <complex>

TEST(Limiter, KeepsPeaksBelowTheCeilingAndRaisesQuietSounds)
{
    EffectRig rig(ZIRK_DSP_TYPE_LIMITER);
    rig->setParameterFloat(ZIRK_DSP_LIMITER_RELEASE_TIME, 1);    // in ms
    rig->setParameterFloat(ZIRK_DSP_LIMITER_CEILING, -6);        // in dB
    rig->setParameterFloat(ZIRK_DSP_LIMITER_MAXIMIZER_GAIN, 12); // in dB
    const float ceiling = std::pow(10.0f, -0.3f), maximizerGain = std::pow(10.0f, 0.6f);
    EXPECT_LE(peak(rig.process(sine(1000, 48000, 4096, 0.9f))), ceiling * 1.00001f);
    const Samples quiet = sine(1000, 48000, 4096, 0.05f);
    EXPECT_NEAR(peak(rig.process(quiet)), 0.05f * maximizerGain, 1e-4f);
}

// A new limiter, and one that was reset, has an envelope at full scale, which falls to the level of the sound within
// the release time.
TEST(Limiter, RaisesItsFirstSoundGradually)
{
    EffectRig rig(ZIRK_DSP_TYPE_LIMITER);
    rig->setParameterFloat(ZIRK_DSP_LIMITER_MAXIMIZER_GAIN, 12); // a factor of 3.98
    for (int i = 0; i < 2; ++i)
    {
        const Samples out = rig.process(constant(0.1f, 4096)); // play() also resets the unit
        EXPECT_NEAR(out[0], 0.1f, 1e-3f);
        EXPECT_NEAR(out[480], 0.1f * std::exp(1.0f), 2e-3f); // after the release time of 10 ms
        EXPECT_NEAR(out[1000], 0.398f, 1e-3f);
    }
}

// After a reset, the old output fades out while the new one starts. So their sum may exceed the ceiling a little: up to
// 0.5 dB are allowed.
TEST(Limiter, StaysNearTheCeilingWhenResetDuringALoudSound)
{
    EffectRig rig(ZIRK_DSP_TYPE_LIMITER);
    rig->setParameterFloat(ZIRK_DSP_LIMITER_CEILING, -6);
    const Samples tone = sine(1000, 48000, 512 * 24, 0.9f);
    rig.play(stereo(tone, tone));
    for (int i = 0; i < 10; ++i)
    {
        EXPECT_LE(peak(rig.render(1024).left()), std::pow(10.0f, -0.3f + 0.5f / 20)) << i;
        EXPECT_EQ(rig->reset(), ZIRK_OK);
    }
}

TEST(Normalize, ReachesItsFullGainWithinTheFadeInTime)
{
    EffectRig rig(ZIRK_DSP_TYPE_NORMALIZE);
    rig->setParameterFloat(ZIRK_DSP_NORMALIZE_FADE_IN_TIME, 100); // the measured peak falls by 1 in 100 ms
    const int fallBlocks = 48 * 75 / 512; // blocks in which the measured peak falls from 1 to 0.25
    const Samples out = rig.process(constant(0.25f, 512 * 20));
    EXPECT_NEAR(out[0], 0.25f, 1e-3f);
    EXPECT_LT(out[512 * fallBlocks], 0.99f);
    EXPECT_NEAR(out[512 * (fallBlocks + 2)], 1, 1e-5f);
}

// Above the threshold of -20 dB, a ratio of 4 : 1 lets the output rise by 1 dB when the input rises by 4 dB.
TEST(Compressor, FollowsItsRatioAboveTheThreshold)
{
    const struct
    {
        float inputDb, outputDb;
    } cases[] = {{-40, -40}, {-20, -20}, {-12, -18}, {-4, -16}}; // steady levels
    EffectRig rig(ZIRK_DSP_TYPE_COMPRESSOR);
    rig->setParameterFloat(ZIRK_DSP_COMPRESSOR_THRESHOLD, -20);
    rig->setParameterFloat(ZIRK_DSP_COMPRESSOR_RATIO, 4);
    rig->setParameterFloat(ZIRK_DSP_COMPRESSOR_ATTACK, 1);
    rig->setParameterFloat(ZIRK_DSP_COMPRESSOR_RELEASE, 10);
    rig->setParameterBool(ZIRK_DSP_COMPRESSOR_LINKED, false);
    for (const auto &test : cases)
    {
        const float level = std::pow(10.0f, test.inputDb / 20);
        const Samples out = rig.process(constant(level, 512 * 40));
        EXPECT_NEAR(20 * std::log10(out.back()), test.outputDb, 0.05f) << test.inputDb << " dB";
    }
}

// While the channels are linked, they share one gain. When the host unlinks them, each channel must continue from this
// gain.
TEST(Dynamics, UnlinkingTheChannelsDoesNotClick)
{
    const struct
    {
        ZIRK_DSP_TYPE type;
        int linkedParameter, thresholdParameter;
        float lowThreshold;
    } units[] = {{ZIRK_DSP_TYPE_LIMITER, ZIRK_DSP_LIMITER_LINKED_MODE, ZIRK_DSP_LIMITER_CEILING, -12},
                 {ZIRK_DSP_TYPE_COMPRESSOR, ZIRK_DSP_COMPRESSOR_LINKED, ZIRK_DSP_COMPRESSOR_THRESHOLD, -40},
                 {ZIRK_DSP_TYPE_MULTIBAND_DYNAMICS, ZIRK_DSP_MULTIBAND_DYNAMICS_LINKED,
                  ZIRK_DSP_MULTIBAND_DYNAMICS_A_THRESHOLD, -60}};
    const Samples tone = sine(100, 48000, 512 * 70, 0.9f);
    for (const auto &unit : units)
    {
        EffectRig rig(unit.type);
        rig->setParameterFloat(unit.thresholdParameter, unit.lowThreshold);
        rig->setParameterBool(unit.linkedParameter, true);
        rig.play(stereo(tone, tone));
        Samples out = rig.render(512 * 64).right(); // up to a crest of the tone
        rig->setParameterBool(unit.linkedParameter, false);
        EXPECT_NEAR(rig.render(512).right()[0], out.back(), 0.02f) << unit.type;
    }
}

// A constant signal has no frequency above 0 Hz, so only band A contains it. The unit compares the energy of the
// signal, which is its squared value, with the threshold as an amplitude: -20 dB is 0.1.
TEST(MultibandDynamics, CompressesAndExpandsUpwardsAndDownwards)
{
    enum
    {
        OFF,
        COMPRESS_UP,
        COMPRESS_DOWN,
        EXPAND_UP,
        EXPAND_DOWN
    };
    const struct
    {
        int mode;
        float in, out; // constant values of the signal
    } cases[] = {{OFF, 0.5f, 0.5f},
                 // At a ratio of 26 : 1, a compressor has the gain sqrt(threshold / energy).
                 {COMPRESS_DOWN, 0.5f, 0.5f / std::sqrt(2.5f)},
                 {COMPRESS_DOWN, 0.1f, 0.1f},
                 {COMPRESS_UP, 0.1f, 0.1f * std::sqrt(10.0f)},
                 {COMPRESS_UP, 0.5f, 0.5f},
                 {EXPAND_UP, 0.5f, 0.5f * 2.5f}, // an expander has the gain energy / threshold
                 {EXPAND_UP, 0.1f, 0.1f},
                 {EXPAND_DOWN, 0.1f, 0.1f / 10},
                 {EXPAND_DOWN, 0.5f, 0.5f}};
    for (const auto &test : cases)
        for (bool linked : {false, true})
        {
            EffectRig rig(ZIRK_DSP_TYPE_MULTIBAND_DYNAMICS);
            rig->setParameterBool(ZIRK_DSP_MULTIBAND_DYNAMICS_LINKED, linked);
            rig->setParameterInt(ZIRK_DSP_MULTIBAND_DYNAMICS_A_MODE, test.mode);
            rig->setParameterFloat(ZIRK_DSP_MULTIBAND_DYNAMICS_A_THRESHOLD, -20);
            rig->setParameterFloat(ZIRK_DSP_MULTIBAND_DYNAMICS_A_RATIO, 26);
            rig->setParameterFloat(ZIRK_DSP_MULTIBAND_DYNAMICS_A_ATTACK, 1);
            rig->setParameterFloat(ZIRK_DSP_MULTIBAND_DYNAMICS_A_RELEASE, 10);
            const Signal out = rig.process(stereo(constant(test.in, 512 * 60), silence(512 * 60)));
            EXPECT_NEAR(out.left().back(), test.out, 2e-4f) << test.mode << " " << test.in;

            void *response = nullptr;
            rig->getParameterData(ZIRK_DSP_MULTIBAND_DYNAMICS_A_RESPONSE, &response, nullptr, nullptr, 0);
            EXPECT_NEAR(static_cast<ZIRK_DSP_PARAMETER_DYNAMIC_RESPONSE *>(response)->rms[0], test.out / test.in,
                        1e-3f);
        }
}

TEST(MultibandDynamics, ReportsAGainOf1BeforeItsFirstSound)
{
    EffectRig rig(ZIRK_DSP_TYPE_MULTIBAND_DYNAMICS);
    void *data = nullptr;
    EXPECT_EQ(rig->getParameterData(ZIRK_DSP_MULTIBAND_DYNAMICS_A_RESPONSE, &data, nullptr, nullptr, 0), ZIRK_OK);
    const auto &response = *static_cast<ZIRK_DSP_PARAMETER_DYNAMIC_RESPONSE *>(data);
    EXPECT_EQ(response.numchannels, 32);
    EXPECT_EQ(std::count(response.rms, response.rms + 32, 1.0f), 32);
}

TEST(MultibandDynamics, SwitchesOffWithoutAClick)
{
    EffectRig rig(ZIRK_DSP_TYPE_MULTIBAND_DYNAMICS);
    const Samples tone = sine(1000, 48000, 512 * 12, 0.5f);
    rig.play(stereo(tone, tone));
    rig.render(512 * 8);
    for (const int mode :
         {ZIRK_DSP_MULTIBAND_DYNAMICS_A_MODE, ZIRK_DSP_MULTIBAND_DYNAMICS_B_MODE, ZIRK_DSP_MULTIBAND_DYNAMICS_C_MODE})
        rig->setParameterInt(mode, 0);
    const Samples out = rig.render(512 * 4).left();
    for (size_t i = 2; i < out.size(); ++i) // the curvature of the tone itself is 0.0086
        ASSERT_LT(std::abs(out[i] - 2 * out[i - 1] + out[i - 2]), 0.02f) << i;
    EXPECT_NEAR(out[512], tone[512 * 9], 1e-6f); // unchanged
}

// Band A compresses upwards. The level of a loud sound must not change: neither at the first sound, nor after a pause,
// nor when the host switches the band on. A quiet sound must be raised within the attack time.
TEST(MultibandDynamics, RaisesOnlyQuietSounds)
{
    for (const char *const scenario : {"from the first sound on", "switched on", "with a pause"})
        for (const float level : {0.5f, 0.1f})
        {
            EffectRig rig(ZIRK_DSP_TYPE_MULTIBAND_DYNAMICS);
            const bool isSwitchedOn = scenario == std::string("switched on");
            rig->setParameterInt(ZIRK_DSP_MULTIBAND_DYNAMICS_A_MODE, isSwitchedOn ? 0 : 1); // 0 = off, 1 = compress up
            rig->setParameterInt(ZIRK_DSP_MULTIBAND_DYNAMICS_B_MODE, 0);
            rig->setParameterInt(ZIRK_DSP_MULTIBAND_DYNAMICS_C_MODE, 0);
            rig->setParameterFloat(ZIRK_DSP_MULTIBAND_DYNAMICS_A_THRESHOLD, -20);
            rig->setParameterFloat(ZIRK_DSP_MULTIBAND_DYNAMICS_A_RATIO, 26);
            Samples sound = constant(level, 512 * 80);
            if (scenario == std::string("with a pause"))
                std::fill_n(sound.begin() + 512 * 30, 512 * 20, 0.0f);
            rig.play(stereo(sound, silence(512 * 80)));
            if (isSwitchedOn)
                rig.render(512 * 4);
            rig->setParameterInt(ZIRK_DSP_MULTIBAND_DYNAMICS_A_MODE, 1);
            const float expected = level < 0.4f ? level * std::sqrt(10.0f) : level;
            const Samples out = rig.render(512 * 70).left();
            EXPECT_LT(peak(out), expected * 2) << level << " " << scenario;
            EXPECT_NEAR(out.back(), expected, 0.01f) << level << " " << scenario;
        }
}

// The bands come from second-order crossovers, whose lowpass and highpass meet at -6 dB. If a crossover is at an end of
// its range, or the lower one is not below the upper one, a band is empty. If the lower one is set above the upper one,
// it gets the frequency of the upper one, but a new upper frequency doesn't move it.
TEST(MultibandDynamics, SplitsTheSignalAtItsCrossovers)
{
    const struct
    {
        float lower, upper;
        bool hasBand[3]; // A, B, C
    } cases[] = {{400, 4000, {true, true, true}},  {20, 4000, {false, true, true}},   {400, 22000, {true, true, false}},
                 {3000, 800, {true, false, true}}, {20, 22000, {false, true, false}}, {20, 20, {false, false, true}}};
    for (int i = 0; i < int(2 * std::size(cases)); ++i)
    {
        const auto &test = cases[i / 2];
        const bool isLowerSetLast = i % 2;
        EffectRig rig(ZIRK_DSP_TYPE_MULTIBAND_DYNAMICS);
        rig->setParameterFloat(ZIRK_DSP_MULTIBAND_DYNAMICS_LOWER_FREQUENCY, isLowerSetLast ? 500 : test.lower);
        rig->setParameterFloat(ZIRK_DSP_MULTIBAND_DYNAMICS_UPPER_FREQUENCY, 10000);
        Samples in = silence(2048 + 16384);
        in[2048] = 1;
        rig.play(stereo(in, in));
        rig.render(1024);
        rig->setParameterFloat(ZIRK_DSP_MULTIBAND_DYNAMICS_UPPER_FREQUENCY, test.upper);
        rig->setParameterFloat(ZIRK_DSP_MULTIBAND_DYNAMICS_LOWER_FREQUENCY, test.lower);
        for (int band = 0; band < 3; ++band)
            // A ratio of 1 doesn't change the gain.
            rig->setParameterFloat(ZIRK_DSP_MULTIBAND_DYNAMICS_A_RATIO + band * 8, 1);
        rig.render(1024);
        const Samples response = rig.render(16384).left();
        for (double frequency : {100.0, 400.0, 1000.0, 4000.0, 12000.0})
        {
            // The frequency that the filters of a crossover see: the imaginary unit times the frequency, divided by
            // that of the crossover.
            const auto normalizedFrequency = [&](float crossover)
            {
                const double s = std::tan(M_PI * frequency / 48000) / std::tan(M_PI * crossover / 48000);
                return std::complex<double>(0, s);
            };
            const auto lowpass = [&](float crossover)
            { return std::pow(1.0 / (normalizedFrequency(crossover) + 1.0), 2); };
            const auto highpass = [&](float crossover)
            { return std::pow(normalizedFrequency(crossover) / (normalizedFrequency(crossover) + 1.0), 2); };
            const float lower = isLowerSetLast ? std::min(test.lower, test.upper) : test.lower;
            const auto [a, b, c] = test.hasBand;
            std::complex<double> expected = 0;
            if (a)
                expected += lowpass(lower);
            if (b)
                expected -= (a ? highpass(lower) : 1.0) * (c ? lowpass(test.upper) : 1.0);
            if (c)
                expected += a || b ? highpass(test.upper) : 1.0;
            EXPECT_NEAR(gainAt(response, frequency), std::abs(expected), 3e-3)
                << test.lower << " " << frequency << " " << isLowerSetLast;
        }
    }
}

TEST(MultibandDynamics, FollowsItsSidechain)
{
    EffectRig rig(ZIRK_DSP_TYPE_MULTIBAND_DYNAMICS);
    rig->setParameterFloat(ZIRK_DSP_MULTIBAND_DYNAMICS_A_THRESHOLD, -60);
    rig->setParameterFloat(ZIRK_DSP_MULTIBAND_DYNAMICS_A_RATIO, 50);
    ZIRK_DSP_PARAMETER_SIDECHAIN enabled = {1};
    EXPECT_EQ(rig->setParameterData(ZIRK_DSP_MULTIBAND_DYNAMICS_SIDECHAIN, &enabled, 2),
              ZIRK_ERR_BAD_ARGUMENT); // 2 bytes are too few
    EXPECT_EQ(rig->setParameterData(ZIRK_DSP_MULTIBAND_DYNAMICS_SIDECHAIN, &enabled, sizeof enabled), ZIRK_OK);
    const Samples in = constant(0.5f, 512 * 40);
    EXPECT_NEAR(rig.process(in).back(), 0.5f, 1e-4f); // the sidechain has no input yet

    ZIRK::DSP *sidechainSource = nullptr;
    ASSERT_EQ(rig.engine()->createDSPByType(ZIRK_DSP_TYPE_OSCILLATOR, &sidechainSource), ZIRK_OK);
    sidechainSource->setParameterFloat(ZIRK_DSP_OSCILLATOR_FREQUENCY, 100);
    rig.play(stereo(in, in));
    ASSERT_EQ(rig->addInput(sidechainSource, nullptr, ZIRK_DSPCONNECTION_TYPE_SIDECHAIN), ZIRK_OK);
    sidechainSource->setActive(true);
    EXPECT_LT(rig.render(512 * 40).left().back(), 0.1f);
    EXPECT_EQ(sidechainSource->release(), ZIRK_OK);
}
