// Distortion, chorus, flange, tremolo and oscillator.
#include "support/effect_rig.h"
#include "zirk_units.h"

#include <atomic>
#include <functional>
#include <thread>

TEST(Distortion, FollowsItsCurve)
{
    EffectRig rig(ZIRK_DSP_TYPE_DISTORTION);
    const struct
    {
        float level, in, out; // out = (1 + k) * in / (1 + k * |in|), with k = 2 * level / (1 - level)
    } cases[] = {{0, 0.3f, 0.3f}, {0.5f, 0.5f, 0.75f}, {0.5f, -0.5f, -0.75f}, {0.5f, 1, 1}, {0.8f, 0.1f, 0.5f}};
    for (const auto &test : cases)
    {
        ASSERT_EQ(rig->setParameterFloat(ZIRK_DSP_DISTORTION_LEVEL, test.level), ZIRK_OK);
        EXPECT_NEAR(rig.process(constant(test.in, 512))[100], test.out, 1e-5f) << test.level << " " << test.in;
    }
}

TEST(Chorus, TheMixAddsItsVoicesOneByOne)
{
    const Samples tone = sine(500, 48000, 2048, 0.5f);
    EffectRig rig(ZIRK_DSP_TYPE_CHORUS);
    rig->setParameterFloat(ZIRK_DSP_CHORUS_DEPTH, 0); // without depth the copies equal the signal, rounded to 16 bits
    rig->setParameterFloat(ZIRK_DSP_CHORUS_MIX, 0);
    EXPECT_EQ(difference(rig.process(tone), tone), 0);

    rig->setParameterFloat(ZIRK_DSP_CHORUS_MIX, 50); // adds the first voice, which only the left channel has
    const Signal outAtHalfMix = rig.process(stereo(tone, tone));
    // At this mix, the dry signal and the first voice have the level 0.8 each.
    for (int i = 1024; i < 2048; ++i)
    {
        ASSERT_NEAR(outAtHalfMix.left()[i], tone[i] * 1.6f, 1e-4f);
        ASSERT_NEAR(outAtHalfMix.right()[i], tone[i] * 0.8f, 1e-6f);
    }
}

TEST(Flange, PassesTheSignalUnchangedAtRate0)
{
    // At rate 0 the delay is 0, so that the copy equals the signal.
    const Samples tone = sine(500, 48000, 2048, 0.5f);
    EffectRig rig(ZIRK_DSP_TYPE_FLANGE);
    rig->setParameterFloat(ZIRK_DSP_FLANGE_RATE, 0);
    rig->setParameterFloat(ZIRK_DSP_FLANGE_MIX, 100);
    EXPECT_LT(difference(rig.process(tone), tone), 1e-4f);
}

// The signal rises by the same amount with each frame. So the difference between the signal and its delayed copy shows
// the delay.
TEST(Flange, DelaySwingsBetween0And20Ms)
{
    constexpr int kCycle = 48000; // frames, at a rate of 1 Hz
    Samples rising(kCycle);
    for (int i = 0; i < kCycle; ++i)
        rising[i] = float(i) / kCycle;
    EffectRig rig(ZIRK_DSP_TYPE_FLANGE);
    rig->setParameterFloat(ZIRK_DSP_FLANGE_RATE, 1);
    rig->setParameterFloat(ZIRK_DSP_FLANGE_MIX, 100);
    const Samples copy = rig.process(rising);
    for (int i = 1000; i < kCycle; i += 1000)
    {
        const double expectedDelay = 0.020 * 48000 * (0.5 - 0.5 * std::cos(2 * M_PI * i / kCycle));
        // The copy has 16 bits. The signal needs 3 frames to rise by one step of these 16 bits.
        EXPECT_NEAR((rising[i] - copy[i]) * kCycle, expectedDelay, 4) << i;
    }
}

// A first pan makes two channels of a mono sound. The sweep then starts again, with a delay of 0.
TEST(Flange, StartsAgainWithAnotherChannelCount)
{
    OfflineEngine engine;
    Samples slope(48000);
    for (size_t i = 0; i < slope.size(); ++i)
        slope[i] = float(i) / float(slope.size());
    ZIRK::Channel *const channel = engine.playPaused(engine.sound(mono(slope)));
    ZIRK::DSP *unit = nullptr;
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_FLANGE, &unit), ZIRK_OK);
    unit->setParameterFloat(ZIRK_DSP_FLANGE_RATE, 1);
    unit->setParameterFloat(ZIRK_DSP_FLANGE_MIX, 100);
    EXPECT_EQ(channel->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, unit), ZIRK_OK);
    channel->setPaused(false);
    // Each output sample tells which input sample is heard. A mono sound plays with -3 dB on both speakers.
    EXPECT_NEAR(engine.renderBlocks(47).left().back() * std::sqrt(2.0f), slope[47 * 512 - 960], 1e-3f);
    EXPECT_EQ(channel->setMixLevelsOutput(1, 1, 0, 0, 0, 0, 0, 0), ZIRK_OK);
    EXPECT_NEAR(engine.renderBlocks(2).left().back(), slope[49 * 512], 1e-3f);
    channel->stop();
    EXPECT_EQ(unit->release(), ZIRK_OK);
}

TEST(Tremolo, FollowsItsWaveAndSpreadsTheChannels)
{
    constexpr int kCycle = 9600; // 5 Hz
    const auto triangle = [](int frame) { return 1 - std::abs(frame % kCycle / (kCycle / 2.0f) - 1); };
    EffectRig rig(ZIRK_DSP_TYPE_TREMOLO);
    rig.play(stereo(constant(1, kCycle * 4), constant(1, kCycle * 4)));
    const Signal out = rig.render(kCycle * 2); // also a part of the next cycle, because whole blocks are rendered
    for (int i = 256; i < kCycle * 2; i += 300)
    {
        EXPECT_NEAR(out.left()[i], triangle(i), 2e-3f) << i;
        EXPECT_EQ(out.left()[i], out.right()[i]);
    }
    rig->setParameterFloat(ZIRK_DSP_TREMOLO_SPREAD, 1); // half a cycle between left and right; restarts the cycle
    const Signal spread = rig.render(kCycle);
    for (int i = 256; i < kCycle; i += 300)
    {
        EXPECT_NEAR(spread.left()[i], triangle(i + kCycle / 4), 2e-3f) << i;
        EXPECT_NEAR(spread.right()[i], triangle(i + kCycle * 3 / 4), 2e-3f) << i;
    }
}

// In its first 128 frames, the gain rises in a straight line to the curve.
TEST(Tremolo, RisesFromSilenceAfterAReset)
{
    constexpr int kGlide = 128, kRise = 1200; // frames; half a cycle of 20 Hz
    for (const auto &[depth, gainAfterGlide] : {std::pair(0.0f, 1.0f), std::pair(1.0f, float(kGlide) / kRise)})
    {
        EffectRig rig(ZIRK_DSP_TYPE_TREMOLO);
        rig->setParameterFloat(ZIRK_DSP_TREMOLO_FREQUENCY, 20);
        rig->setParameterFloat(ZIRK_DSP_TREMOLO_DEPTH, depth);
        const Samples out = rig.process(constant(1, 512));
        for (int i = 0; i <= kGlide; ++i)
            EXPECT_NEAR(out[i], gainAfterGlide * i / kGlide, 1e-4f) << depth << ", " << i;
    }
}

TEST(Oscillator, NamesTheWaveformThatIsHeard)
{
    OfflineEngine engine;
    ZIRK::DSP *oscillator = nullptr;
    ZIRK::Channel *channel = nullptr;
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_OSCILLATOR, &oscillator), ZIRK_OK);
    ASSERT_EQ(engine->playDSP(oscillator, nullptr, false, &channel), ZIRK_OK);
    EXPECT_EQ(oscillator->setParameterInt(ZIRK_DSP_OSCILLATOR_OSCILLATOR_TYPE, 4), ZIRK_OK);
    for (const char *name : {"Sine", "Triangle"})
    {
        int waveform = 0;
        char text[ZIRK_DSP_VALUESTR_LENGTH] = {};
        EXPECT_EQ(oscillator->getParameterInt(ZIRK_DSP_OSCILLATOR_OSCILLATOR_TYPE, &waveform, text, sizeof text),
                  ZIRK_OK);
        EXPECT_EQ(waveform, 4);
        EXPECT_STREQ(text, name);
        engine.renderBlocks(1);
    }
    channel->stop();
    EXPECT_EQ(oscillator->release(), ZIRK_OK);
}

TEST(Tremolo, DoesNotClickAtAnyDuty)
{
    for (float duty : {0.0f, 0.1f, 0.25f, 0.5f, 0.9f})
    {
        EffectRig rig(ZIRK_DSP_TYPE_TREMOLO);
        rig->setParameterFloat(ZIRK_DSP_TREMOLO_DUTY, duty);
        EXPECT_LT(largestStep(rig.process(constant(1, 9600 * 3)), 256), 0.01f) << duty;
    }
}

// The chorus's longest delay, 0.1 s, must fit into its memory together with a whole block.
TEST(Chorus, SweepsWithoutAClickInLongBlocks)
{
    EffectRig rig(ZIRK_DSP_TYPE_CHORUS, {.blockLength = 2048});
    rig->setParameterFloat(ZIRK_DSP_CHORUS_DEPTH, 100);
    const Samples tone = sine(100, 48000, 2048 * 60, 0.5f);
    rig.play(stereo(tone, tone));
    EXPECT_LT(largestStep(rig.engine().renderBlocks(59).left(), 1), 0.02f);
}

// The frequency is higher than the mixer's rate. Even then, no sample may exceed full scale.
TEST(Oscillator, NeverExceedsFullScaleWhenItsFrequencyIsAboveTheMixersRate)
{
    for (int waveform = 0; waveform < 5; ++waveform)
    {
        OfflineEngine engine({.rate = 8000});
        ZIRK::DSP *oscillator = nullptr;
        ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_OSCILLATOR, &oscillator), ZIRK_OK);
        oscillator->setParameterInt(ZIRK_DSP_OSCILLATOR_OSCILLATOR_TYPE, waveform);
        oscillator->setParameterFloat(ZIRK_DSP_OSCILLATOR_FREQUENCY, 22000);
        ZIRK::Channel *channel = nullptr;
        ASSERT_EQ(engine->playDSP(oscillator, nullptr, false, &channel), ZIRK_OK);
        EXPECT_LE(peak(engine.renderBlocks(20).left()), 1.0f) << waveform;
        channel->stop();
        EXPECT_EQ(oscillator->release(), ZIRK_OK);
    }
}

// After some seconds the phase must still be that of the formula: rounding errors must not add up.
TEST(Oscillator, KeepsItsFrequency)
{
    constexpr int kRate = 96000, kBlocks = 1200,
                  kComparedBlocks = 20; // compares the last blocks of six seconds
    const std::function<double(double cycles)> waves[] = {
        [](double cycles) { return std::sin(2 * M_PI * cycles); },
        [](double cycles) { return std::sin(M_PI * cycles) < 0 ? -1 : 1; },
        [](double cycles) { return 2 * (cycles - std::floor(cycles)) - 1; },
        [](double cycles) { return 1 - 2 * (cycles - std::floor(cycles)); },
        [](double cycles) { return std::asin(std::sin(M_PI * cycles)) * 2 / M_PI; }};
    for (size_t waveform = 0; waveform < std::size(waves); ++waveform)
        for (float frequency : {10.3f, 441.7f, 7001.3f})
        {
            OfflineEngine engine({.rate = kRate});
            ZIRK::DSP *oscillator = nullptr;
            ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_OSCILLATOR, &oscillator), ZIRK_OK);
            oscillator->setParameterInt(ZIRK_DSP_OSCILLATOR_OSCILLATOR_TYPE, int(waveform));
            oscillator->setParameterFloat(ZIRK_DSP_OSCILLATOR_FREQUENCY, frequency);
            ZIRK::Channel *channel = nullptr;
            ASSERT_EQ(engine->playDSP(oscillator, nullptr, false, &channel), ZIRK_OK);
            engine.renderBlocks(kBlocks);
            const Samples out = engine.renderBlocks(kComparedBlocks).left();
            double difference = 0;
            for (size_t i = 0; i < out.size(); ++i)
                difference += std::abs(out[i] * std::sqrt(2) - // undoes the gain of a mono signal on two speakers
                                       waves[waveform](double(kBlocks * 512 + i) * frequency / kRate));
            EXPECT_LT(difference / out.size(), 0.005) << waveform << " at " << frequency << " Hz";
            channel->stop();
            EXPECT_EQ(oscillator->release(), ZIRK_OK);
        }
}

// The new depth may arrive at any time, also in the middle of a block.
TEST(Tremolo, ADepthChangedByAnotherThreadIsRamped)
{
    EffectRig rig(ZIRK_DSP_TYPE_TREMOLO);
    rig->setParameterFloat(ZIRK_DSP_TREMOLO_DUTY, 0); // the tremolo stays at its lowest gain
    const Samples ones = constant(1, 512 * 400);
    rig.play(stereo(ones, ones));
    std::atomic<bool> mustStop = false;
    std::thread host(
        [&]
        {
            for (int i = 0; !mustStop; ++i)
                rig->setParameterFloat(ZIRK_DSP_TREMOLO_DEPTH, float(i % 2));
        });
    const Samples out = rig.render(512 * 399).left();
    mustStop = true;
    host.join();
    EXPECT_LT(largestStep(out), 0.01f); // a ramp from 0 to 1 in 128 frames has steps of 1 / 128
}
