#include "dsp/dsp_metering.h"
#include "support/graph_rig.h"

// All channels have levels of their own, however many lie side by side, and also behind the last whole vector.
TEST(Metering, KeepsChannelsApart)
{
    constexpr int kFrames = 101;
    for (const int channels : {1, 2, 3, 5, 6, 8, 12, 16, 32})
    {
        SCOPED_TRACE(channels);
        Samples samples(size_t(kFrames * channels));
        for (int i = 0; i < kFrames * channels; ++i)
            samples[size_t(i)] = float(i % channels + 1) * (i / channels % 2 ? -0.125f : 0.0625f);
        BlockLevels levels;
        levels.measure(samples.data(), channels, kFrames);
        for (int channel = 0; channel < channels; ++channel)
        {
            const float loud = float(channel + 1) * 0.125f; // 50 frames; the other 51 have half of it
            EXPECT_EQ(levels.peak[channel], loud) << channel;
            EXPECT_NEAR(levels.sumSquares[channel] / (loud * loud), 50 + 51 / 4.0f, 1e-3f) << channel;
        }
        samples[size_t(17 * channels)] = NAN;
        levels.measure(samples.data(), channels, kFrames);
        EXPECT_TRUE(std::isnan(levels.peak[0])) << "a sample that is no number has no level";
        EXPECT_EQ(channels > 1 && std::isnan(levels.peak[1]), false);
    }
}

TEST(Metering, MeasuresWhatPassesSinceTheLastUpdate)
{
    constexpr int kBlock = 480;
    GraphRig rig(kBlock);
    DSPI *head = rig.effect(), *unit = rig.effect();
    head->addInput(unit);
    unit->addInput(rig.source(stereo(sine(1000, 48000, 4 * kBlock, 0.5f), constant(-0.25f, 4 * kBlock))));
    ZIRK_DSP_METERING_INFO info = {};
    EXPECT_EQ(unit->getMeteringInfo(nullptr, &info), ZIRK_ERR_WRONG_TYPE);
    EXPECT_EQ(unit->setMeteringEnabled(false, true), ZIRK_OK);
    const auto update = [&]
    {
        SystemCrit lock(&rig, CRIT_METERING);
        for (DSPMeteringContext *context : rig.mMeteringList)
            DSPI::cacheAndResetMeteringInfo(context->mOutput, rig.mMixerClock);
    };

    rig.render(head, 3);
    update();
    EXPECT_EQ(unit->getMeteringInfo(nullptr, &info), ZIRK_OK);
    EXPECT_EQ(info.numchannels, 2);
    EXPECT_EQ(info.numsamples, 3 * kBlock);
    EXPECT_NEAR(info.peaklevel[0], 0.5f, 1e-3f);
    EXPECT_NEAR(info.rmslevel[0], 0.5f / std::sqrt(2.0f), 1e-4f);
    EXPECT_EQ(info.peaklevel[1], 0.25f);
    EXPECT_NEAR(info.rmslevel[1], 0.25f, 1e-6f);

    update(); // no block since: the levels stay
    EXPECT_EQ(unit->getMeteringInfo(nullptr, &info), ZIRK_OK);
    EXPECT_EQ(info.numsamples, 3 * kBlock);
    head->disconnectFrom(unit);
    rig.render(head, 4);
    update();
    EXPECT_EQ(unit->getMeteringInfo(nullptr, &info), ZIRK_OK);
    EXPECT_EQ(info.peaklevel[0], 0.0f) << "it does not run any more";
    EXPECT_EQ(unit->setMeteringEnabled(false, false), ZIRK_OK);
    EXPECT_TRUE(rig.mMeteringList.isEmpty());
    EXPECT_EQ(rig.mMeteringCount, 0);
}
