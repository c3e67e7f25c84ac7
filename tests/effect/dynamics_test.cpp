#include "support/effect_rig.h"

TEST(Limiter, HoldsPeaksAtTheCeilingAndLiftsTheRest)
{
    EffectRig rig(ZIRK_DSP_TYPE_LIMITER);
    rig->setParameterFloat(0, 1);  // release in ms
    rig->setParameterFloat(1, -6); // ceiling
    rig->setParameterFloat(2, 12); // maximizer
    const float ceiling = std::pow(10.0f, -0.3f), most = std::pow(10.0f, 0.6f);
    EXPECT_LE(peak(rig.process(sine(1000, 48000, 4096, 0.9f))), ceiling * 1.00001f);
    const Samples quiet = sine(1000, 48000, 4096, 0.05f);
    EXPECT_NEAR(peak(rig.process(quiet)), 0.05f * most, 1e-4f);
}

TEST(Normalize, ReachesItsGainInTheFadeTime)
{
    EffectRig rig(ZIRK_DSP_TYPE_NORMALIZE);
    rig->setParameterFloat(0, 100);    // falls by 1 in 100 ms
    const int quarter = 48 * 75 / 512; // from 1 to 0.25
    const Samples out = rig.process(constant(0.25f, 512 * 20));
    EXPECT_NEAR(out[0], 0.25f, 1e-3f);
    EXPECT_LT(out[512 * quarter], 0.99f);
    EXPECT_NEAR(out[512 * (quarter + 2)], 1, 1e-5f);
}

// The static curve: every decibel above the threshold comes out as 1 / ratio.
TEST(Compressor, FollowsItsRatioAboveTheThreshold)
{
    const struct
    {
        float inputDb, outputDb;
    } cases[] = {{-40, -40}, {-20, -20}, {-12, -18}, {-4, -16}}; // -20 dB, 4 : 1
    EffectRig rig(ZIRK_DSP_TYPE_COMPRESSOR);
    rig->setParameterFloat(0, -20);
    rig->setParameterFloat(1, 4);
    rig->setParameterFloat(2, 1);
    rig->setParameterFloat(3, 10);
    rig->setParameterBool(6, false);
    for (const auto &test : cases)
    {
        const float level = std::pow(10.0f, test.inputDb / 20);
        const Samples out = rig.process(constant(level, 512 * 40));
        EXPECT_NEAR(20 * std::log10(out.back()), test.outputDb, 0.05f) << test.inputDb << " dB";
    }
}
