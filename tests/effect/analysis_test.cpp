#include "support/effect_rig.h"
#include "zirk_units.h"

static ZIRK_DSP_PARAMETER_FFT spectrum(EffectRig &rig)
{
    void *data = nullptr;
    unsigned int length = 0;
    EXPECT_EQ(rig->getParameterData(ZIRK_DSP_FFT_SPECTRUM_DATA, &data, &length, nullptr, 0), ZIRK_OK);
    EXPECT_EQ(length, sizeof(ZIRK_DSP_PARAMETER_FFT));
    return *static_cast<ZIRK_DSP_PARAMETER_FFT *>(data);
}
static float read(EffectRig &rig, int index)
{
    float value = -1;
    EXPECT_EQ(rig->getParameterFloat(index, &value, nullptr, 0), ZIRK_OK);
    return value;
}

// A sine on a bin is one line in the spectrum, as high as its amplitude, whatever the window; its level is that over the
// square root of two.
TEST(FFTUnit, ShowsASineAsItsAmplitudeAtItsFrequency)
{
    constexpr int kSize = 1024, kBin = 40;
    constexpr float kFrequency = kBin * 48000.0f / kSize;
    for (int window = 0; window < 6; window++)
    {
        EffectRig rig(ZIRK_DSP_TYPE_FFT);
        rig->setParameterInt(ZIRK_DSP_FFT_SIZE, kSize);
        rig->setParameterInt(ZIRK_DSP_FFT_TYPE, window);
        const Signal in = stereo(sine(kFrequency, 48000, 4096, 0.5f), silence(4096));
        EXPECT_EQ(difference(rig.process(in).samples, in.samples), 0);

        const ZIRK_DSP_PARAMETER_FFT shown = spectrum(rig);
        ASSERT_EQ(shown.length, kSize);
        ASSERT_EQ(shown.numchannels, 2);
        EXPECT_NEAR(shown.spectrum[0][kBin], 0.5f, 1e-4f) << window;
        EXPECT_NEAR(shown.spectrum[0][kBin * 3], 0, 1e-4f) << window;
        EXPECT_EQ(shown.spectrum[1][kBin], 0) << window;
        EXPECT_NEAR(read(rig, ZIRK_DSP_FFT_RMS), 0.5f / std::sqrt(2.0f), 1e-4f) << window;
        EXPECT_NEAR(read(rig, ZIRK_DSP_FFT_CENTROID), kFrequency, 1) << window;
    }
}

TEST(FFTUnit, MeasuresItsBandAndItsChannelAlone)
{
    const Samples low = sine(375, 48000, 4096, 0.25f), high = sine(6000, 48000, 4096, 0.5f);
    const struct
    {
        float start, stop;
        int channel, downmix;
        float rms;
    } cases[] = {
        {0, 1000, -1, 0, 0.25f}, {1000, 22000, -1, 0, 0.5f}, {1000, 22000, 0, 0, 0},
        {0, 22000, 1, 0, 0.5f},  {0, 22000, 3, 0, 0}, // no such channel
    };
    for (const auto &test : cases)
    {
        EffectRig rig(ZIRK_DSP_TYPE_FFT);
        rig->setParameterFloat(ZIRK_DSP_FFT_BAND_START_FREQ, test.start);
        rig->setParameterFloat(ZIRK_DSP_FFT_BAND_STOP_FREQ, test.stop);
        rig->setParameterInt(ZIRK_DSP_FFT_CHANNEL, test.channel);
        rig.process(stereo(low, high));
        EXPECT_NEAR(read(rig, ZIRK_DSP_FFT_RMS), test.rms / std::sqrt(2.0f), 1e-3f) << test.start << " " << test.channel;
    }
}

TEST(FFTUnit, AnswersOneBlockLaterUnlessItIsImmediate)
{
    for (bool immediate : {false, true})
    {
        EffectRig rig(ZIRK_DSP_TYPE_FFT);
        rig->setParameterInt(ZIRK_DSP_FFT_SIZE, 512);
        rig->setParameterBool(ZIRK_DSP_FFT_IMMEDIATE_MODE, immediate);
        rig.play(mono(constant(0.5f, 4096)));
        rig.render(512);
        EXPECT_EQ(read(rig, ZIRK_DSP_FFT_RMS) > 0.1f, immediate);
        rig.render(512);
        EXPECT_GT(read(rig, ZIRK_DSP_FFT_RMS), 0.1f);
    }
}

TEST(FFTUnit, KeepsItsSizeWhenAnotherIsNoPowerOfTwo)
{
    EffectRig rig(ZIRK_DSP_TYPE_FFT);
    EXPECT_EQ(rig->setParameterInt(ZIRK_DSP_FFT_SIZE, 3000), ZIRK_ERR_BAD_ARGUMENT);
    int size = 0;
    rig->getParameterInt(ZIRK_DSP_FFT_SIZE, &size, nullptr, 0);
    EXPECT_EQ(size, 2048);
}
