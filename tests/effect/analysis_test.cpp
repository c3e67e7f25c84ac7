// The units that analyse a sound: the spectrum (FFT) and the loudness meter.
#include "support/effect_rig.h"
#include "zirk_units.h"

#include <algorithm>
#include <atomic>
#include <thread>

static ZIRK_DSP_PARAMETER_FFT readSpectrum(EffectRig &rig)
{
    void *data = nullptr;
    unsigned int length = 0;
    EXPECT_EQ(rig->getParameterData(ZIRK_DSP_FFT_SPECTRUM_DATA, &data, &length, nullptr, 0), ZIRK_OK);
    EXPECT_EQ(length, sizeof(ZIRK_DSP_PARAMETER_FFT));
    return *static_cast<ZIRK_DSP_PARAMETER_FFT *>(data);
}
static float readFloat(EffectRig &rig, int index)
{
    float value = -1;
    EXPECT_EQ(rig->getParameterFloat(index, &value, nullptr, 0), ZIRK_OK);
    return value;
}

// Plays a sine whose frequency is exactly that of one bin. With every window function, this bin must show the amplitude
// of the sine. The RMS level of a sine is its amplitude divided by the square root of two.
TEST(FFTUnit, ShowsTheAmplitudeOfASineAtItsFrequency)
{
    constexpr int kSize = 1024, kBin = 40;
    constexpr float kFrequency = kBin * 48000.0f / kSize;
    for (int windowShape = 0; windowShape < 6; ++windowShape)
    {
        EffectRig rig(ZIRK_DSP_TYPE_FFT);
        rig->setParameterInt(ZIRK_DSP_FFT_SIZE, kSize);
        rig->setParameterInt(ZIRK_DSP_FFT_TYPE, windowShape);
        const Signal in = stereo(sine(kFrequency, 48000, 4096, 0.5f), silence(4096));
        EXPECT_EQ(difference(rig.process(in).samples, in.samples), 0);

        const ZIRK_DSP_PARAMETER_FFT fft = readSpectrum(rig);
        ASSERT_EQ(fft.length, kSize);
        ASSERT_EQ(fft.numchannels, 2);
        EXPECT_NEAR(fft.spectrum[0][kBin], 0.5f, 1e-4f) << windowShape;
        EXPECT_NEAR(fft.spectrum[0][kBin * 3], 0, 1e-4f) << windowShape;
        EXPECT_EQ(fft.spectrum[1][kBin], 0) << windowShape;
        EXPECT_NEAR(readFloat(rig, ZIRK_DSP_FFT_RMS), 0.5f / std::sqrt(2.0f), 1e-4f) << windowShape;
        EXPECT_NEAR(readFloat(rig, ZIRK_DSP_FFT_CENTROID), kFrequency, 1) << windowShape;
    }
}

TEST(FFTUnit, MeasuresOnlyTheChosenBandAndChannel)
{
    const Samples low = sine(375, 48000, 4096, 0.25f), high = sine(6000, 48000, 4096, 0.5f);
    const float kMixGain = std::sqrt(0.5f); // of each channel in the mono mix, which keeps the power
    const struct
    {
        float bandStart, bandStop; // Hz
        int channel, downmix;      // channel -1: all; downmix 1: a mono mix is measured
        float amplitude;           // of the sine that is measured; 0 if none is
    } cases[] = {
        {0, 1000, -1, 0, 0.25f},
        {1000, 22000, -1, 0, 0.5f},
        {1000, 22000, 0, 0, 0},
        {0, 22000, 1, 0, 0.5f},
        {0, 22000, 3, 0, 0}, // channel 3 doesn't exist
        {0, 1000, -1, 1, 0.25f * kMixGain},
        {1000, 22000, -1, 1, 0.5f * kMixGain},
        {1000, 22000, 0, 1, 0.5f * kMixGain},
    };
    for (const auto &test : cases)
    {
        EffectRig rig(ZIRK_DSP_TYPE_FFT);
        rig->setParameterFloat(ZIRK_DSP_FFT_BAND_START_FREQ, test.bandStart);
        rig->setParameterFloat(ZIRK_DSP_FFT_BAND_STOP_FREQ, test.bandStop);
        rig->setParameterInt(ZIRK_DSP_FFT_CHANNEL, test.channel);
        rig->setParameterInt(ZIRK_DSP_FFT_DOWNMIX_MODE, test.downmix);
        rig.process(stereo(low, high));
        EXPECT_NEAR(readFloat(rig, ZIRK_DSP_FFT_RMS), test.amplitude / std::sqrt(2.0f), 1e-3f)
            << test.bandStart << " " << test.channel;
    }
}

TEST(FFTUnit, MeasuresABlockOneBlockLaterExceptInImmediateMode)
{
    for (bool immediate : {false, true})
    {
        EffectRig rig(ZIRK_DSP_TYPE_FFT);
        rig->setParameterInt(ZIRK_DSP_FFT_SIZE, 512);
        rig->setParameterBool(ZIRK_DSP_FFT_IMMEDIATE_MODE, immediate);
        rig.play(mono(constant(0.5f, 4096)));
        rig.render(512);
        EXPECT_EQ(readFloat(rig, ZIRK_DSP_FFT_RMS) > 0.1f, immediate);
        rig.render(512);
        EXPECT_GT(readFloat(rig, ZIRK_DSP_FFT_RMS), 0.1f);
    }
}

TEST(FFTUnit, RefusesASizeThatIsNoPowerOfTwo)
{
    EffectRig rig(ZIRK_DSP_TYPE_FFT);
    EXPECT_EQ(rig->setParameterInt(ZIRK_DSP_FFT_SIZE, 3000), ZIRK_ERR_BAD_ARGUMENT);
    int size = 0;
    rig->getParameterInt(ZIRK_DSP_FFT_SIZE, &size, nullptr, 0);
    EXPECT_EQ(size, 2048);
}

static ZIRK_DSP_LOUDNESS_METER_INFO_TYPE readLoudness(EffectRig &rig)
{
    void *data = nullptr;
    unsigned int length = 0;
    EXPECT_EQ(rig->getParameterData(ZIRK_DSP_LOUDNESS_METER_LOUDNESS, &data, &length, nullptr, 0), ZIRK_OK);
    EXPECT_EQ(length, sizeof(ZIRK_DSP_LOUDNESS_METER_INFO_TYPE));
    return *static_cast<ZIRK_DSP_LOUDNESS_METER_INFO_TYPE *>(data);
}
static float fromDecibels(float level)
{
    return std::pow(10.0f, level / 20);
}

// The minimum requirements of EBU Tech 3341, cases 1 to 5: a stereo sine of 1 kHz at levels in dBFS.
TEST(LoudnessMeter, PassesTheStandardsTestsOfIntegratedLoudness)
{
    const struct
    {
        std::vector<std::pair<float, float>> tones; // dBFS, seconds
        float loudness;                             // LUFS
    } cases[] = {{{{-23, 20}}, -23},
                 {{{-33, 20}}, -33},
                 {{{-36, 10}, {-23, 60}, {-36, 10}}, -23},
                 {{{-72, 10}, {-36, 10}, {-23, 60}, {-36, 10}, {-72, 10}}, -23},
                 {{{-26, 20}, {-20, 20.1f}, {-26, 20}}, -23}};
    for (const auto &test : cases)
    {
        Samples tone;
        for (const auto &[level, seconds] : test.tones)
        {
            const Samples part = sine(1000, 48000, int(seconds * 48000), fromDecibels(level));
            tone.insert(tone.end(), part.begin(), part.end());
        }
        EffectRig rig(ZIRK_DSP_TYPE_LOUDNESS_METER);
        rig.process(stereo(tone, tone));
        const ZIRK_DSP_LOUDNESS_METER_INFO_TYPE info = readLoudness(rig);
        EXPECT_NEAR(info.integratedloudness, test.loudness, 0.1f);
        if (test.tones.size() == 1)
        {
            EXPECT_NEAR(info.momentaryloudness, test.loudness, 0.1f);
            EXPECT_NEAR(info.shorttermloudness, test.loudness, 0.1f);
            EXPECT_NEAR(info.loudness95thpercentile, test.loudness, 0.1f);
        }
    }
}

// The minimum requirements of EBU Tech 3342, cases 1 to 4: each tone lasts 20 seconds. The loudness range is the
// difference between the 95th and the 10th percentile of the short-term loudness.
TEST(LoudnessMeter, PassesTheStandardsTestsOfLoudnessRange)
{
    const struct
    {
        std::vector<float> levels; // dBFS
        float range;               // LU
    } cases[] = {{{-20, -30}, 10}, {{-20, -15}, 5}, {{-40, -20}, 20}, {{-50, -35, -20, -35, -50}, 15}};
    for (const auto &test : cases)
    {
        Samples tone;
        for (const float level : test.levels)
        {
            const Samples part = sine(1000, 48000, 20 * 48000, fromDecibels(level));
            tone.insert(tone.end(), part.begin(), part.end());
        }
        EffectRig rig(ZIRK_DSP_TYPE_LOUDNESS_METER);
        rig.process(stereo(tone, tone));
        const ZIRK_DSP_LOUDNESS_METER_INFO_TYPE info = readLoudness(rig);
        EXPECT_NEAR(info.loudness95thpercentile - info.loudness10thpercentile, test.range, 1);
    }
}

// The gate only concerns the integrated loudness.
TEST(LoudnessMeter, MeasuresVeryQuietSounds)
{
    EffectRig rig(ZIRK_DSP_TYPE_LOUDNESS_METER);
    const Samples tone = sine(1000, 48000, 48000, fromDecibels(-95));
    rig.process(stereo(tone, tone));
    EXPECT_NEAR(readLoudness(rig).momentaryloudness, -95, 0.1f);
    EXPECT_EQ(readLoudness(rig).integratedloudness, -80);
}

// The unit has the same filters and blocks at each rate. So it also reads the same for the same samples.
TEST(LoudnessMeter, UsesTheFiltersFor48kHzAtEverySampleRate)
{
    for (const int rate : {32000, 44100, 96000, 192000})
    {
        EffectRig rig(ZIRK_DSP_TYPE_LOUDNESS_METER, {.rate = rate});
        const Samples tone = sine(1000, 48000, 48000 * 5, fromDecibels(-23));
        rig.process(stereo(tone, tone));
        EXPECT_NEAR(readLoudness(rig).integratedloudness, -23, 0.1f) << rate;
    }
}

// Both channels play the same sound. If the host could read a spectrum while the mixer still writes it, the two
// channels would show different values.
TEST(FFTUnit, NeverShowsAHalfWrittenSpectrum)
{
    EffectRig rig(ZIRK_DSP_TYPE_FFT);
    const Samples risingTone = [](Samples samples)
    {
        for (size_t i = 0; i < samples.size(); ++i)
            samples[i] *= float(i) / float(samples.size());
        return samples;
    }(sine(750, 48000, 48000 * 20, 1));
    rig.play(stereo(risingTone, risingTone));
    std::atomic<bool> isMixerDone = false;
    std::thread mixer(
        [&]
        {
            rig.render(48000 * 20);
            isMixerDone = true;
        });
    int differentBins = 0;
    float highestMagnitude = 0;
    while (!isMixerDone)
    {
        const ZIRK_DSP_PARAMETER_FFT fft = readSpectrum(rig);
        for (int bin = 0; fft.numchannels == 2 && bin <= fft.length / 2; ++bin)
        {
            differentBins += fft.spectrum[0][bin] != fft.spectrum[1][bin];
            highestMagnitude = std::max(highestMagnitude, fft.spectrum[0][bin]);
        }
    }
    mixer.join();
    EXPECT_EQ(differentBins, 0);
    EXPECT_GT(highestMagnitude, 0.5f);
}

// When the group's sound ends or the group is paused, the analysers must soon show silence, and continue to do so.
TEST(Analysers, ShowSilenceWhenTheSoundEndsOrPauses)
{
    for (const bool paused : {false, true})
    {
        OfflineEngine engine;
        ZIRK::ChannelGroup *group = nullptr;
        ZIRK::DSP *meter = nullptr, *spectrum = nullptr;
        ASSERT_EQ(engine->getMasterChannelGroup(&group), ZIRK_OK);
        ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_LOUDNESS_METER, &meter), ZIRK_OK);
        ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_FFT, &spectrum), ZIRK_OK);
        group->addDSP(0, meter);
        group->addDSP(0, spectrum);
        struct Readings
        {
            float momentary, shortTerm, rms, binMagnitude;
        };
        const auto readMeters = [&]
        {
            void *info = nullptr, *fft = nullptr;
            float rms = -1;
            meter->getParameterData(ZIRK_DSP_LOUDNESS_METER_LOUDNESS, &info, nullptr, nullptr, 0);
            spectrum->getParameterData(ZIRK_DSP_FFT_SPECTRUM_DATA, &fft, nullptr, nullptr, 0);
            spectrum->getParameterFloat(ZIRK_DSP_FFT_RMS, &rms, nullptr, 0);
            const auto &loudness = *static_cast<ZIRK_DSP_LOUDNESS_METER_INFO_TYPE *>(info);
            return Readings{loudness.momentaryloudness, loudness.shorttermloudness, rms,
                            static_cast<ZIRK_DSP_PARAMETER_FFT *>(fft)->spectrum[0][32]};
        };
        const Samples loud = sine(750, 48000, 48000 * 4, 0.5f), quiet = sine(750, 48000, 48000 * 4, 0.005f);
        ZIRK::Channel *channel = engine.play(engine.sound(stereo(loud, loud)));
        engine.renderBlocks(330); // 3.5 s: more than the 3 s of the short-term loudness
        const Readings heard = readMeters();
        EXPECT_GT(heard.momentary, -10);
        EXPECT_GT(heard.shortTerm, -10);
        EXPECT_NEAR(heard.rms, 0.5f, 0.01f); // the powers of both channels are added: sqrt(0.125 + 0.125)
        EXPECT_NEAR(heard.binMagnitude, 0.5f, 0.01f);

        EXPECT_EQ(paused ? group->setPaused(true) : channel->stop(), ZIRK_OK);
        engine.renderBlocks(8); // the length of the window, the fade, and a block of latency
        EXPECT_EQ(readMeters().rms, 0);
        EXPECT_EQ(readMeters().binMagnitude, 0);
        engine.renderBlocks(392); // 4.2 s
        const Readings silence = readMeters();
        EXPECT_LT(silence.momentary, -79);
        EXPECT_LT(silence.shortTerm, -79);
        EXPECT_EQ(silence.rms, 0);
        EXPECT_EQ(silence.binMagnitude, 0);

        channel->stop();
        group->setPaused(false);
        engine.play(engine.sound(stereo(quiet, quiet)));
        engine.renderBlocks(94); // 1 s: the loud sound from before must no longer count
        EXPECT_LT(readMeters().shortTerm, -45);
        EXPECT_GT(readMeters().momentary, -50);
        for (ZIRK::DSP *unit : {meter, spectrum})
        {
            group->removeDSP(unit);
            EXPECT_EQ(unit->release(), ZIRK_OK);
        }
    }
}

// After a pause, the spectrum must continue as if there had been no pause. Otherwise everything that the host controls
// by the centroid would jump.
TEST(Spectrum, ContinuesAfterAPause)
{
    OfflineEngine engine;
    ZIRK::ChannelGroup *group = nullptr;
    ZIRK::DSP *spectrum = nullptr;
    ASSERT_EQ(engine->getMasterChannelGroup(&group), ZIRK_OK);
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_FFT, &spectrum), ZIRK_OK);
    group->addDSP(0, spectrum);
    const Samples tone = sine(1100, 48000, 48000 * 4, 0.5f);
    engine.play(engine.sound(stereo(tone, tone)));
    engine.renderBlocks(20);
    const auto readParameter = [&](int parameter)
    {
        float value = 0;
        spectrum->getParameterFloat(parameter, &value, nullptr, 0);
        return value;
    };
    const float level = readParameter(ZIRK_DSP_FFT_RMS), centroid = readParameter(ZIRK_DSP_FFT_CENTROID);
    EXPECT_NEAR(centroid, 1100, 20);
    group->setPaused(true);
    engine.renderBlocks(20);
    group->setPaused(false);
    // The unit measures each block one block later. So the first check below sees the first block after the pause.
    engine.renderBlocks(1);
    for (int block = 0; block < 8; ++block)
    {
        engine.renderBlocks(1);
        EXPECT_NEAR(readParameter(ZIRK_DSP_FFT_RMS), level, 0.01f * level) << block;
        EXPECT_NEAR(readParameter(ZIRK_DSP_FFT_CENTROID), centroid, 0.01f * centroid) << block;
    }
    group->removeDSP(spectrum);
    EXPECT_EQ(spectrum->release(), ZIRK_OK);
}

// Cases 15 to 18 of EBU Tech 3341: sines whose peaks lie between two samples. The true peak must be -6 dB, with a
// tolerance of +0.2 and -0.4 dB.
TEST(LoudnessMeter, FindsPeaksBetweenSamples)
{
    const struct
    {
        int period;  // in samples
        float phase; // in degrees
    } cases[] = {{4, 0}, {4, 45}, {6, 60}, {8, 67.5f}};
    for (const auto &test : cases)
    {
        Samples tone;
        for (int i = 0; i < 9600; ++i)
        {
            const float fade = std::min({i / 2400.0f, (9600 - i) / 2400.0f, 1.0f});
            tone.push_back(0.5f * fade *
                           std::sin(2 * float(M_PI) * (float(i % test.period) / test.period + test.phase / 360)));
        }
        EffectRig rig(ZIRK_DSP_TYPE_LOUDNESS_METER);
        rig.process(stereo(tone, silence(9600)));
        EXPECT_GT(readLoudness(rig).maxtruepeak, -6.4f) << test.phase;
        EXPECT_LT(readLoudness(rig).maxtruepeak, -5.8f) << test.phase;
    }
}

TEST(LoudnessMeter, CanBePausedAndResetAndAppliesChannelWeights)
{
    EffectRig rig(ZIRK_DSP_TYPE_LOUDNESS_METER);
    const Samples tone = sine(997, 48000, 48000 * 4, 1), quiet = sine(997, 48000, 48000 * 4, 0.1f);
    rig.play(stereo(tone, silence(int(tone.size()))));
    rig.render(4800 * 4);
    // The meter measures in steps of 100 ms. Four steps are too few for the integrated loudness.
    EXPECT_EQ(readLoudness(rig).integratedloudness, -80);
    rig.render(48000);
    // The loudness that the standard defines for a full-scale sine on one channel.
    EXPECT_NEAR(readLoudness(rig).integratedloudness, -3.01f, 0.05f);

    // 0 pauses the measurement, and -1 resets it.
    rig->setParameterInt(ZIRK_DSP_LOUDNESS_METER_STATE, 0);
    rig->setParameterInt(ZIRK_DSP_LOUDNESS_METER_STATE, -1);
    int state = -1;
    char text[32];
    rig->getParameterInt(ZIRK_DSP_LOUDNESS_METER_STATE, &state, text, sizeof text);
    EXPECT_EQ(state, 0);
    EXPECT_STREQ(text, "Paused");
    rig.render(48000);
    EXPECT_EQ(readLoudness(rig).integratedloudness, -80);
    EXPECT_EQ(readLoudness(rig).maxtruepeak, -80);
    EXPECT_NEAR(readLoudness(rig).momentaryloudness, -3.01f, 0.05f);

    rig->setParameterInt(ZIRK_DSP_LOUDNESS_METER_STATE, 1);
    float weights[32] = {0, 0.5f};
    // 64 bytes are too few for the weights of 32 channels.
    EXPECT_EQ(rig->setParameterData(ZIRK_DSP_LOUDNESS_METER_WEIGHTS, weights, 64), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(rig->setParameterData(ZIRK_DSP_LOUDNESS_METER_WEIGHTS, weights, sizeof weights), ZIRK_OK);
    rig.process(stereo(tone, quiet));
    // Only the right channel counts. Its level is a tenth (-20 dB), and its weight halves the power (-3 dB).
    EXPECT_NEAR(readLoudness(rig).integratedloudness, -26.02f, 0.05f);
}
