// Level meters of units: peak and RMS per channel, over all blocks since the last update.
#include "dsp/dsp_fader.h"
#include "dsp/dsp_metering.h"
#include "support/graph_rig.h"

// Each channel has its own level. Some counts of channels and frames aren't multiples of the processor's vector size.
TEST(Metering, MeasuresEachChannelSeparately)
{
    constexpr int kFrames = 101;
    for (const int channels : {1, 2, 3, 5, 6, 8, 12, 16, 32})
    {
        SCOPED_TRACE(channels);
        Samples samples(size_t(kFrames * channels));
        for (int i = 0; i < kFrames * channels; ++i)
            samples[size_t(i)] = float(i % channels + 1) * (i / channels % 2 ? -0.125f : 0.0625f);
        BlockLevels block;
        block.measure(samples.data(), channels, kFrames);
        for (int channel = 0; channel < channels; ++channel)
        {
            // 50 frames have this level, and 51 have half of it.
            const float highestLevel = float(channel + 1) * 0.125f;
            // `peak` and `sum` are calculated from the squares of the samples.
            EXPECT_EQ(block.levels[channel].peak, highestLevel * highestLevel) << channel;
            EXPECT_NEAR(block.levels[channel].sum / (highestLevel * highestLevel), 50 + 51 / 4.0f, 1e-3f) << channel;
        }
        samples[size_t(17 * channels)] = NAN;
        block.measure(samples.data(), channels, kFrames);
        EXPECT_TRUE(std::isnan(block.levels[0].sum));
        EXPECT_EQ(channels > 1 && std::isnan(block.levels[1].sum), false);
    }
}

// Updates the meters as System::update does.
static void updateMeters(GraphRig &rig)
{
    SystemCrit lock(&rig, CRIT_METERING);
    for (DSPMeteringContext *context : rig.mMeteringList)
        for (DSPMeter *meter : {&context->mInput, &context->mOutput})
            DSPI::cacheAndResetMeteringInfo(*meter, rig.mMixerBlockNumber);
}

TEST(Metering, CoversAllBlocksSinceTheLastUpdate)
{
    constexpr int kBlock = 480;
    GraphRig rig(kBlock);
    DSPI *head = rig.effect(), *unit = rig.effect();
    head->addInput(unit);
    unit->addInput(rig.source(stereo(sine(1000, 48000, 4 * kBlock, 0.5f), constant(-0.25f, 4 * kBlock))));
    ZIRK_DSP_METERING_INFO info = {};
    EXPECT_EQ(unit->getMeteringInfo(nullptr, &info), ZIRK_ERR_WRONG_TYPE);
    EXPECT_EQ(unit->setMeteringEnabled(false, true), ZIRK_OK);
    const auto update = [&] { updateMeters(rig); };

    rig.render(head, 3);
    update();
    EXPECT_EQ(unit->getMeteringInfo(nullptr, &info), ZIRK_OK);
    EXPECT_EQ(info.numchannels, 2);
    EXPECT_EQ(info.numsamples, 3 * kBlock);
    EXPECT_NEAR(info.peaklevel[0], 0.5f, 1e-3f);
    EXPECT_NEAR(info.rmslevel[0], 0.5f / std::sqrt(2.0f), 1e-4f);
    EXPECT_EQ(info.peaklevel[1], 0.25f);
    EXPECT_NEAR(info.rmslevel[1], 0.25f, 1e-6f);

    // The source has ended after four blocks: silence counts, too.
    rig.render(head, 10);
    update();
    EXPECT_EQ(unit->getMeteringInfo(nullptr, &info), ZIRK_OK);
    EXPECT_EQ(info.numsamples, 10 * kBlock);

    update(); // no block since the last update: the levels stay
    EXPECT_EQ(unit->getMeteringInfo(nullptr, &info), ZIRK_OK);
    EXPECT_EQ(info.numsamples, 10 * kBlock);
    head->disconnectFrom(unit);
    rig.render(head, 4);
    update();
    EXPECT_EQ(unit->getMeteringInfo(nullptr, &info), ZIRK_OK);
    EXPECT_EQ(info.peaklevel[0], 0.0f) << "a disconnected unit doesn't run";
    EXPECT_EQ(unit->setMeteringEnabled(false, false), ZIRK_OK);
    EXPECT_TRUE(rig.mMeteringList.isEmpty());
    EXPECT_EQ(rig.mMeteringCount, 0);
}

// The host enables the meters while the unit processes a block. The meters must then start with the next block.
TEST(Metering, BeginsWithAWholeBlock)
{
    GraphRig rig;
    ZIRK_DSP_DESCRIPTION description = GraphRig::describe("busy");
    description.read = [](ZIRK_DSP_STATE *state, float *in, float *out, unsigned int frames, int channels, int *)
    {
        std::copy_n(in, frames * unsigned(channels), out);
        return DSPI::from(state)->setMeteringEnabled(true, true);
    };
    DSPI *head = rig.effect(), *unit = rig.unit(&description);
    head->addInput(unit);
    unit->addInput(rig.source({constant(0.5f, 512), 2}));
    for (const int expectedFrames : {0, 64})
    {
        rig.render(head);
        updateMeters(rig);
        ZIRK_DSP_METERING_INFO input = {}, output = {};
        EXPECT_EQ(unit->getMeteringInfo(&input, &output), ZIRK_OK);
        EXPECT_EQ(input.numsamples, expectedFrames);
        EXPECT_EQ(output.numsamples, expectedFrames);
        EXPECT_EQ(input.peaklevel[0], expectedFrames ? 0.5f : 0);
    }
    EXPECT_EQ(unit->setMeteringEnabled(false, false), ZIRK_OK);
}

// While a fader's gain ramps, the fader itself applies the gain. A steady gain is applied later, when the head adds its
// two inputs. The fader's meter must show the gain in both cases.
TEST(Metering, ShowsAFadersGainInItsOutput)
{
    constexpr int kBlock = 480;
    for (const bool isInputMetered : {false, true})
    {
        SCOPED_TRACE(isInputMetered);
        GraphRig rig(kBlock);
        DSPI *head = rig.effect();
        DSPFader *fader = rig.builtIn<DSPFader>();
        head->addInput(fader);
        head->addInput(rig.source(stereo(constant(1.0f, 6 * kBlock), constant(1.0f, 6 * kBlock))));
        fader->addInput(rig.source(stereo(constant(0.5f, 6 * kBlock), constant(-0.125f, 6 * kBlock))));
        fader->setMeteringEnabled(isInputMetered, true);
        // `peak` and `rms` are relative to the level of the fader's input.
        const auto expectGain = [&](float peak, float rms, const char *when)
        {
            updateMeters(rig);
            ZIRK_DSP_METERING_INFO input = {}, output = {};
            EXPECT_EQ(fader->getMeteringInfo(isInputMetered ? &input : nullptr, &output), ZIRK_OK);
            for (const int channel : {0, 1})
            {
                const float level = channel ? 0.125f : 0.5f;
                EXPECT_NEAR(output.peaklevel[channel] / level, peak, 1e-6f) << when;
                // The ramp has steps, so its RMS isn't exact.
                EXPECT_NEAR(output.rmslevel[channel] / level, rms, 1e-3f) << when;
                EXPECT_EQ(input.peaklevel[channel], isInputMetered ? level : 0) << when;
            }
        };
        // A negative gain inverts the signal. The meter shows the level without a sign.
        fader->setMix(-0.25f);
        rig.render(head, 2);
        expectGain(0.25f, 0.25f, "steady");
        fader->setMix(0.75f);
        rig.render(head);
        // The mean square of a straight line from a to b is (a * a + a * b + b * b) / 3.
        const float rampMeanSquare = (0.0625f - 0.1875f + 0.5625f) / 3, rampShare = float(kRampSamples) / kBlock;
        expectGain(0.75f, std::sqrt(rampMeanSquare * rampShare + 0.5625f * (1 - rampShare)), "during the ramp");
        rig.render(head);
        expectGain(0.75f, 0.75f, "after the ramp");
    }
}

TEST(Metering, ALoudOrInvalidSampleCountsOnlyUntilTheNextUpdate)
{
    constexpr int kBlock = 64;
    GraphRig rig(kBlock);
    DSPI *unit = rig.effect();
    unit->setMeteringEnabled(false, true);
    const auto play = [&](const Signal &signal)
    {
        DSPI *source = rig.source(signal);
        unit->addInputInTree(source);
        rig.render(unit);
        source->disconnectWithoutFade(false, true);
    };
    const auto updateAndGetLevels = [&]
    {
        updateMeters(rig);
        ZIRK_DSP_METERING_INFO info = {};
        EXPECT_EQ(unit->getMeteringInfo(nullptr, &info), ZIRK_OK);
        return info;
    };
    const Samples quiet = constant(0.125f, kBlock), loud = constant(1.0f, kBlock);
    Samples quietWithNaN = quiet;
    quietWithNaN[17] = NAN;
    play(stereo(loud, loud));
    play(mono(quiet));
    EXPECT_EQ(updateAndGetLevels().numchannels, 1);
    play(stereo(quietWithNaN, quiet));
    const ZIRK_DSP_METERING_INFO levelsWithNaN = updateAndGetLevels();
    EXPECT_TRUE(std::isnan(levelsWithNaN.peaklevel[0])) << "a sample that is no number has no level";
    EXPECT_EQ(levelsWithNaN.peaklevel[1], 0.125f);
    play(stereo(quiet, quiet));
    EXPECT_EQ(updateAndGetLevels().peaklevel[0], 0.125f);
}
