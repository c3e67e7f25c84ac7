// The fader at the end of each channel and group: its volume, and fade points at exact clock times.
#include "dsp/dsp_fader.h"
#include "support/graph_rig.h"
#include "zirk_units.h"

namespace
{
constexpr int kBlock = 64;

// Returns the clock time of a sample. The unit of clock times is 2^-20 samples.
uint64_t clockOf(int sample)
{
    return uint64_t(sample) << 20;
}

// A fader whose input is the constant 1, so its output is its gain.
struct FaderRig : GraphRig
{
    FaderRig() : GraphRig(kBlock, ZIRK_SPEAKERMODE_MONO), fader(builtIn<DSPFader>())
    {
        fader->addInput(source(mono(constant(1.0f, 100 * kBlock))));
    }

    Samples renderGains(int blocks = 1) { return render(fader, blocks).left(); }

    DSPFader *fader;
};

void expectNear(const Samples &gains, const Samples &expected)
{
    ASSERT_EQ(gains.size(), expected.size());
    for (size_t i = 0; i < gains.size(); ++i)
        ASSERT_NEAR(gains[i], expected[i], 1e-5) << "frame " << i;
}
} // namespace

TEST(Fader, StartsAtItsLevelAndRampsToANewLevel)
{
    FaderRig rig;
    rig.fader->setMix(0.25f);
    EXPECT_EQ(rig.renderGains(), constant(0.25f, kBlock));

    rig.fader->setMix(1.0f);
    Samples gains = rig.renderGains(2);
    gains.insert(gains.begin(), 0.25f);
    for (size_t i = 1; i < gains.size(); ++i)
        ASSERT_NEAR(gains[i], gains[i - 1], 0.75f / kRampSamples + 1e-5f) << "frame " << i;
    EXPECT_EQ(gains.back(), 1.0f);

    // At a gain of 1, the fader doesn't copy the samples, but outputs the buffer of its input. A ramp that starts at
    // this gain must be smooth, too.
    EXPECT_EQ(rig.renderGains(), constant(1.0f, kBlock));
    rig.fader->setMix(0.0f);
    gains = rig.renderGains(2);
    EXPECT_NEAR(gains[kBlock / 2], 0.5f, 0.02f);
    EXPECT_EQ(gains.back(), 0.0f);
}

TEST(Fader, FollowsFadePointsOnTheExactSample)
{
    FaderRig rig;
    rig.fader->addFadePoint(clockOf(300), 0.5f);
    rig.fader->addFadePoint(clockOf(100), 1.0f); // points can be added in any order
    rig.fader->addFadePoint(clockOf(110), 0.0f);
    rig.fader->addFadePoint(clockOf(260), 0.3f); // replaced by the next line
    rig.fader->addFadePoint(clockOf(260), 0.0f);
    Samples expected;
    for (int i = 0; i < 6 * kBlock; ++i)
        expected.push_back(i < 100   ? 1.0f
                           : i < 110 ? 1.0f - float(i - 100) / 10
                           : i < 260 ? 0.0f
                           : i < 300 ? float(i - 260) / 40 * 0.5f
                                     : 0.5f);
    expectNear(rig.renderGains(6), expected);
    EXPECT_EQ(rig.fader->mFadeGain, 0.5f);
    EXPECT_EQ(rig.fader->highestVolumeFrom(clockOf(6 * kBlock)), 0.5f);

    rig.fader->removeFadePoints(0, kLastWholeSample);
    EXPECT_NEAR(rig.renderGains()[0], 0.5f, 0.01f) << "the gain rises over 64 samples";
    EXPECT_EQ(rig.renderGains(), constant(1.0f, kBlock));
}

TEST(Fader, FadesOverMoreThanADay)
{
    FaderRig rig;
    rig.fader->addFadePoint(0, 1.0f);
    rig.fader->addFadePoint((uint64_t(1) << 32 | 10) << 20, 0.0f); // 2^32 samples are 25 hours
    expectNear(rig.renderGains(2), constant(1.0f, 2 * kBlock));
}

TEST(Fader, AFadePointRampRemovesLaterFadePoints)
{
    FaderRig rig;
    rig.fader->addFadePoint(clockOf(500), 0.1f);
    rig.fader->setFadePointRamp(clockOf(100), 0.5f, 0);
    uint32_t count = 8;
    uint64_t clocks[8];
    float volumes[8];
    EXPECT_EQ(rig.fader->getFadePoints(&count, clocks, volumes), ZIRK_OK);
    ASSERT_EQ(count, 2u);
    EXPECT_EQ(clocks[0], clockOf(36)); // the ramp has 64 samples
    EXPECT_EQ(clocks[1], clockOf(100));
    EXPECT_EQ(volumes[0], 1.0f);

    Samples expected;
    for (int i = 0; i < 2 * kBlock; ++i)
        expected.push_back(i < 36 ? 1.0f : i < 100 ? 1.0f - float(i - 36) / 64 * 0.5f : 0.5f);
    expectNear(rig.renderGains(2), expected);

    rig.fader->setFadePointRamp(clockOf(10), 0.0f, 0); // too close to the start for a whole ramp
    EXPECT_EQ(rig.fader->getFadePoints(&count, clocks, nullptr), ZIRK_OK);
    EXPECT_EQ(clocks[0], 0u);
}

TEST(Fader, AFadeThatIsAddedAfterItsEndTakesEffectWithARamp)
{
    FaderRig rig;
    rig.renderGains(4);
    rig.fader->addFadePoint(clockOf(100), 1.0f);
    rig.fader->addFadePoint(clockOf(120), 0.0f);
    const Samples gains = rig.renderGains(2);
    EXPECT_NEAR(gains[0], 1.0f, 0.02f);
    EXPECT_NEAR(gains[kBlock / 2], 0.5f, 0.02f);
    EXPECT_EQ(gains.back(), 0.0f);
}

TEST(Fader, HasAGainParameterInDecibels)
{
    FaderRig rig;
    for (const auto &[gainDb, linear] : {std::pair{-6.0206f, 0.5f}, {6.0206f, 2.0f}, {-80.0f, 0.0f}, {0.0f, 1.0f}})
    {
        EXPECT_EQ(rig.fader->setParameterFloat(ZIRK_DSP_FADER_GAIN, gainDb), ZIRK_OK);
        EXPECT_NEAR(rig.renderGains(2).back(), linear, 1e-4f);
        void *data = nullptr;
        EXPECT_EQ(rig.fader->getParameterData(ZIRK_DSP_FADER_OVERALL_GAIN, &data), ZIRK_OK);
        EXPECT_NEAR(static_cast<ZIRK_DSP_PARAMETER_OVERALLGAIN *>(data)->linear_gain, linear, 1e-4f);
    }
}

TEST(Fader, IsResetForItsNextChannel)
{
    FaderRig rig;
    const float swappedMatrix[] = {0, 1, 1, 0};
    rig.fader->setMix(0.5f);
    rig.fader->setMixMatrix(swappedMatrix, 2, 2, 0, 0, true);
    rig.fader->addFadePoint(clockOf(0), 0.25f);
    rig.renderGains(2);
    EXPECT_EQ(rig.fader->init(), ZIRK_OK);
    EXPECT_EQ(rig.renderGains(), constant(1.0f, kBlock));
    rig.fader->setMix(0.5f); // must take effect, although the fader had the same value before init()
    EXPECT_EQ(rig.renderGains(2).back(), 0.5f);
}

// To be faster, the mixer applies the gains of faders while it adds their inputs to the group. The result must be the
// same as if each fader first calculated its own output.
TEST(Fader, MixesManyChannelsIntoOneGroup)
{
    GraphRig rig(kBlock);
    DSPI *group = rig.effect("group");
    std::vector<DSPFader *> faders;
    for (int i = 0; i < 4; ++i)
    {
        faders.push_back(rig.builtIn<DSPFader>());
        faders.back()->addInput(rig.source(mono(constant(1.0f, 10 * kBlock))));
        group->addInput(faders.back());
        const float gains[] = {0.1f * float(i + 1), 0.01f * float(i + 1)};
        faders.back()->setMixMatrix(gains, 2, 1, 0, kRampSamples, true);
    }
    const auto expectLevels = [&](float left, float right)
    {
        const Signal out = rig.render(group);
        expectNear(out.left(), constant(left, kBlock));
        expectNear(out.right(), constant(right, kBlock));
    };
    expectLevels(1.0f, 0.1f); // the sums of the four gains
    faders[3]->setMix(0.5f);
    const Samples ramp = rig.render(group).left();
    for (int i = 0; i < kBlock; ++i)
        ASSERT_NEAR(ramp[i], 1.0f - 0.2f * float(i) / kRampSamples, 1e-5) << "frame " << i;
    expectLevels(0.8f, 0.08f);
    // A bypassed fader has no effect. The mono source is then heard on both speakers, at its default gain of 0.7071.
    faders[0]->mJob.set(DSP_BYPASS);
    rig.render(group, 2); // crossfades to the bypassed sound
    expectLevels(0.7f + 0.7071f, 0.07f + 0.7071f);
}
