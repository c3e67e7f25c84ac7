// The pitch shifter: pitch, level, stereo image and attacks of the shifted sound.
#include "support/effect_rig.h"
#include "zirk_units.h"

#include <random>

// At a pitch of 1, the output is the input, delayed by the length of a window and 1.5 times as loud. The reason for the
// gain are four overlapping Hann windows: each is applied twice, and their squares add up to 1.5.
TEST(PitchShifter, APitchOf1OnlyDelaysAndAmplifiesTheSound)
{
    for (int size : {256, 1024, 4096})
    {
        Samples in = sine(1000, 48000, 32768, 0.3f);
        const Samples high = sine(7300, 48000, 32768, 0.2f);
        for (size_t i = 0; i < in.size(); ++i)
            in[i] += high[i];
        EffectRig rig(ZIRK_DSP_TYPE_PITCHSHIFT);
        rig->setParameterFloat(ZIRK_DSP_PITCHSHIFT_FFT_SIZE, float(size));
        const Samples out = rig.process(in);
        float error = 0;
        for (int i = size * 2; i < 32768; ++i)
            error = std::max(error, std::abs(out[i] - in[i - size] * 1.5f));
        EXPECT_LT(error, 1e-3f) << size;
    }
}

TEST(PitchShifter, ShiftsASineByItsFactor)
{
    for (float pitch : {0.5f, 0.75f, 1.26f, 2.0f})
    {
        EffectRig rig(ZIRK_DSP_TYPE_PITCHSHIFT);
        rig->setParameterFloat(ZIRK_DSP_PITCHSHIFT_PITCH, pitch);
        const Samples out = rig.process(sine(1000, 48000, 48000, 0.5f));
        const Samples steady(out.begin() + 8000, out.begin() + 8000 + 38400);
        const auto level = [&](float frequency) { return gainAt(steady, frequency) * 2 / steady.size(); };
        const float shiftedLevel = level(1000 * pitch);
        EXPECT_NEAR(shiftedLevel, 0.5f * 1.5f, 0.07f) << pitch;
        for (float frequency : {990.0f * pitch, 1010.0f * pitch, 1000.0f, 2000.0f * pitch})
            if (frequency != 1000 * pitch)
            {
                EXPECT_LT(level(frequency), shiftedLevel * 0.03f) << pitch << " " << frequency;
            }
    }
}

// The note has a vibrato, which moves its frequency from one bin of the spectrum to the next. The level of the shifted
// note must hardly change.
TEST(PitchShifter, KeepsTheLevelOfASungNote)
{
    for (const int size : {1024, 2048, 4096})
        for (const float pitch : {0.8f, 1.06f})
        {
            EffectRig rig(ZIRK_DSP_TYPE_PITCHSHIFT);
            rig->setParameterFloat(ZIRK_DSP_PITCHSHIFT_FFT_SIZE, float(size));
            rig->setParameterFloat(ZIRK_DSP_PITCHSHIFT_PITCH, pitch);
            Samples note(48000 * 2);
            double phase = 0;
            for (size_t i = 0; i < note.size(); ++i)
            {
                note[i] = 0.3f * float(std::sin(phase));
                const double vibrato = 1 + 0.03 * std::sin(2 * M_PI * 5 * i / 48000);
                phase += 2 * M_PI * 300 * vibrato / 48000;
            }
            const Samples out = rig.process(note);
            float quietest = 1, loudest = 0;
            for (auto part = out.begin() + 24000; part + 480 < out.end(); part += 480)
            {
                const float level = peak(Samples(part, part + 480));
                quietest = std::min(quietest, level);
                loudest = std::max(loudest, level);
            }
            EXPECT_GT(quietest, 0.85f * loudest) << size << " x " << pitch;
        }
}

// The left and the right channel have the same melody, and each has a little noise of its own. The melody must stay in
// the centre.
TEST(PitchShifter, KeepsTheCentreOfTheStereoImage)
{
    const auto correlation = [](const Signal &signal)
    {
        double commonEnergy = 0, leftEnergy = 0, rightEnergy = 0;
        for (size_t i = signal.samples.size() / 4; i < signal.samples.size(); i += 2)
        {
            const double l = signal.samples[i], r = signal.samples[i + 1];
            commonEnergy += l * r;
            leftEnergy += l * l;
            rightEnergy += r * r;
        }
        return commonEnergy / std::sqrt(leftEnergy * rightEnergy);
    };
    std::mt19937 random(1);
    std::normal_distribution<float> ambience(0, 0.005f);
    Samples left, right;
    for (int i = 0; i < 96000; ++i)
    {
        const int note = i / 12000;
        const double phase = 2 * M_PI * (200 + 37 * note) * (i % 12000) / 48000;
        const float melody = float(0.1 * std::exp(-(i % 12000) / 6000.0) * (std::sin(phase) + std::sin(3 * phase) / 3));
        left.push_back(melody + ambience(random));
        right.push_back(melody + ambience(random));
    }
    EffectRig rig(ZIRK_DSP_TYPE_PITCHSHIFT);
    rig->setParameterFloat(ZIRK_DSP_PITCHSHIFT_PITCH, 0.8f);
    const Signal in = stereo(left, right);
    EXPECT_GT(correlation(rig.process(in)), correlation(in) - 0.05);
}

TEST(PitchShifter, PlaysEachHitOfADrumAlike)
{
    Samples drum(512 * 60);
    for (int i = 0; i < 12000; ++i)
        for (int partial : {1, 3, 7, 12})
            drum[i] += 0.1f * float(std::exp(-i / 2000.0) * std::cos(2 * M_PI * 180 * partial * i / 48000));
    Samples hits;
    for (int i = 0; i < 4; ++i)
        hits.insert(hits.end(), drum.begin(), drum.end());
    for (const int size : {1024, 4096})
    {
        EffectRig rig(ZIRK_DSP_TYPE_PITCHSHIFT);
        rig->setParameterFloat(ZIRK_DSP_PITCHSHIFT_FFT_SIZE, float(size));
        rig->setParameterFloat(ZIRK_DSP_PITCHSHIFT_PITCH, 0.8f);
        const Samples out = rig.process(hits);
        for (size_t i = drum.size(); i < out.size(); ++i)
            ASSERT_NEAR(out[i], out[i % drum.size()], 1e-3f) << size << " " << i;
    }
}

// There is rain on the left, and a quiet note on the right. The rain often contains the frequency of the note, too, but
// must not disturb the note.
TEST(PitchShifter, KeepsANoteBesideNoiseOnTheOtherSide)
{
    std::mt19937 random(1);
    std::uniform_real_distribution<float> noise(-0.5f, 0.5f);
    Samples rain(48000);
    for (float &sample : rain)
        sample = noise(random);
    for (const float pitch : {0.5f, 0.8f, 1.2f, 2.0f})
    {
        EffectRig rig(ZIRK_DSP_TYPE_PITCHSHIFT);
        rig->setParameterFloat(ZIRK_DSP_PITCHSHIFT_PITCH, pitch);
        const Samples out = rig.process(stereo(rain, sine(440, 48000, 48000, 0.02f))).right();
        const Samples middlePart(out.begin() + 9600, out.begin() + 9600 + 36000);
        const float noteLevel = gainAt(middlePart, 440 * pitch) * 2 / middlePart.size();
        double energy = 0;
        for (const float sample : middlePart)
            energy += sample * sample;
        EXPECT_GT(noteLevel * noteLevel / 2 * middlePart.size(), 0.7 * energy)
            << pitch; // the note has most of the energy on the right
    }
}

TEST(PitchShifter, RoundsItsSettingsAndPassesSoundsWithTooManyChannels)
{
    EffectRig rig(ZIRK_DSP_TYPE_PITCHSHIFT);
    const struct
    {
        int index;
        float newValue, roundedValue;
        const char *text;
    } cases[] = {{ZIRK_DSP_PITCHSHIFT_FFT_SIZE, 300, 512, "512"},
                 {ZIRK_DSP_PITCHSHIFT_FFT_SIZE, 5000, 4096, "4096"},
                 {ZIRK_DSP_PITCHSHIFT_OVERLAP, 8, 4, "4"},
                 {ZIRK_DSP_PITCHSHIFT_MAX_CHANNELS, 1.9f, 1, "1"}};
    for (const auto &test : cases)
    {
        float value = 0;
        char text[32];
        EXPECT_EQ(rig->setParameterFloat(test.index, test.newValue), ZIRK_OK);
        rig->getParameterFloat(test.index, &value, text, sizeof text);
        EXPECT_EQ(value, test.roundedValue);
        EXPECT_STREQ(text, test.text);
    }
    // The last case has set the maximum to one channel. So a stereo sound must pass unchanged.
    const Signal in = stereo(sine(500, 48000, 2048), silence(2048));
    EXPECT_EQ(difference(rig.process(in).samples, in.samples), 0);
}
