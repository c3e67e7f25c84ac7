// The reverb unit: decay time, levels and pre-delay.
#include "support/effect_rig.h"

#include <algorithm>
#include <numeric>

// The numbers of the reverb's parameters. zirk_units.h explains each of them, for example DECAY_TIME as
// ZIRK_DSP_SFXREVERB_DECAY_TIME.
enum
{
    DECAY_TIME = 0,
    EARLY_DELAY = 1,
    HF_DECAY_RATIO = 4,
    EARLY_LATE_MIX = 10,
    WET_LEVEL = 11,
    DRY_LEVEL = 12
};

// Returns the time in which the remaining energy of the response falls by 60 dB. The function measures the time for the
// 30 dB between -5 and -35 dB, and doubles it.
static float decayTime(const Samples &response, float rate)
{
    std::vector<double> remainingEnergy(response.size());
    double sum = 0;
    for (size_t i = response.size(); i-- > 0;)
        remainingEnergy[i] = sum += double(response[i]) * response[i];
    const auto frameAt = [&](double decibels)
    {
        const double level = remainingEnergy[0] * std::pow(10, decibels / 10);
        return std::partition_point(remainingEnergy.begin(), remainingEnergy.end(),
                                    [&](double rest) { return rest > level; }) -
               remainingEnergy.begin();
    };
    return 2 * float(frameAt(-35) - frameAt(-5)) / rate;
}

TEST(Reverb, FallsBy60DecibelsInItsDecayTime)
{
    for (float seconds : {0.8f, 2.0f})
    {
        EffectRig rig(ZIRK_DSP_TYPE_SFXREVERB);
        rig->setParameterFloat(DECAY_TIME, seconds * 1000);
        rig->setParameterFloat(HF_DECAY_RATIO, 100); // all frequencies decay alike
        rig->setParameterFloat(EARLY_LATE_MIX, 100);
        rig->setParameterFloat(DRY_LEVEL, -80);
        rig.process(constant(1e-6f, 1024)); // until the new settings have taken effect
        const Samples response = rig.process(impulse(int(48000 * seconds * 1.5f)));
        EXPECT_NEAR(decayTime(response, 48000), seconds, seconds * 0.1f);
    }
}

TEST(Reverb, ReadsBackOldValuesUntilTheMixerHasAppliedNewOnes)
{
    EffectRig rig(ZIRK_DSP_TYPE_SFXREVERB);
    const auto decayTime = [&]
    {
        float value = 0;
        EXPECT_EQ(rig->getParameterFloat(ZIRK_DSP_SFXREVERB_DECAY_TIME, &value, nullptr, 0), ZIRK_OK);
        return value;
    };
    EXPECT_EQ(rig->setParameterFloat(ZIRK_DSP_SFXREVERB_DECAY_TIME, 3000), ZIRK_OK);
    EXPECT_EQ(decayTime(), 1500);
    rig.engine().renderBlocks(1); // the unit plays nothing
    EXPECT_EQ(decayTime(), 3000);
}

TEST(Reverb, PassesTheSoundUnchangedWithoutWetLevel)
{
    const Samples tone = sine(500, 48000, 2048, 0.5f);
    EffectRig rig(ZIRK_DSP_TYPE_SFXREVERB);
    rig->setParameterFloat(WET_LEVEL, -80);
    EXPECT_EQ(difference(rig.process(tone), tone), 0);
}

// At low sample rates the high cut lies above half the rate, and must not remove anything.
TEST(Reverb, IsEquallyLoudAtLowSampleRates)
{
    const auto energy = [](int rate)
    {
        EffectRig rig(ZIRK_DSP_TYPE_SFXREVERB, {.rate = rate});
        rig->setParameterFloat(DRY_LEVEL, -80);
        rig.process(constant(1e-6f, 1024));
        const Samples response = rig.process(impulse(rate * 2));
        return std::inner_product(response.begin(), response.end(), response.begin(), 0.0f);
    };
    const float reference = energy(48000);
    for (int rate : {20000, 22050, 24000, 32000})
        EXPECT_NEAR(energy(rate) / reference, 1, 0.25) << rate;
}

TEST(Reverb, IsSilentUntilThePreDelayIsOver)
{
    for (int delayMs : {20, 100})
    {
        EffectRig rig(ZIRK_DSP_TYPE_SFXREVERB);
        rig->setParameterFloat(DRY_LEVEL, -80);
        rig->setParameterFloat(EARLY_DELAY, float(delayMs));
        Samples click = silence(8192);
        click[256] = 1;
        const Samples out = rig.process(click);
        EXPECT_LT(peak(Samples(out.begin(), out.begin() + 256 + delayMs * 48 - 2)), 1e-9f) << delayMs;
        EXPECT_GT(peak(out), 0.01f);
    }
}

// The host shortens the decay time right after a short sound, for example because the listener leaves a cave. The first
// reflections of the sound are still to come, and must be heard.
TEST(Reverb, AShorterDecayTimeKeepsTheReflectionsOfEarlierSounds)
{
    OfflineEngine engine;
    ZIRK::ChannelGroup *group = nullptr;
    ZIRK::DSP *reverb = nullptr;
    EXPECT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
    EXPECT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_SFXREVERB, &reverb), ZIRK_OK);
    EXPECT_EQ(reverb->setParameterFloat(EARLY_DELAY, 300), ZIRK_OK);
    EXPECT_EQ(group->addDSP(0, reverb), ZIRK_OK);
    const Samples hit = constant(0.5f, 512);
    engine.play(engine.sound(stereo(hit, hit)))->setChannelGroup(group);
    engine.renderBlocks(2);
    EXPECT_EQ(reverb->setParameterFloat(DECAY_TIME, 100), ZIRK_OK);
    const Samples rest = engine.renderBlocks(40).left();
    EXPECT_GT(peak(Samples(rest.begin() + 48 * 280, rest.end())), 0.05f);
    EXPECT_EQ(group->release(), ZIRK_OK);
    EXPECT_EQ(reverb->release(), ZIRK_OK);
}
