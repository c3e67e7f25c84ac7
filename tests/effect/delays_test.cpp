// Delay and echo units: how long they delay the sound, and that a change of the delay does not click.
#include "support/effect_rig.h"
#include "zirk_units.h"

TEST(Delay, DelaysEachChannelByItsOwnTime)
{
    EffectRig rig(ZIRK_DSP_TYPE_DELAY);
    rig->setParameterFloat(ZIRK_DSP_DELAY_MAX_DELAY, 100);
    rig->setParameterFloat(ZIRK_DSP_DELAY_DELAY_CH0, 10);      // 480 samples
    rig->setParameterFloat(ZIRK_DSP_DELAY_DELAY_CH0 + 1, 500); // longer than the delay line, so it is limited to 100 ms
    const Signal out = rig.process(stereo(impulse(8192), impulse(8192)));
    EXPECT_EQ(out.left()[480], 1);
    EXPECT_EQ(out.right()[4800], 1);
    float delay = 0;
    rig->getParameterFloat(ZIRK_DSP_DELAY_DELAY_CH0 + 1, &delay, nullptr, 0);
    EXPECT_EQ(delay, 100);

    rig->setParameterFloat(ZIRK_DSP_DELAY_MAX_DELAY, 1000); // the delay stays limited
    EXPECT_EQ(rig.process(stereo(impulse(30000), impulse(30000))).right()[4800], 1);
}

TEST(Delay, ANewMaximumEmptiesTheDelayLineWithoutAClick)
{
    EffectRig rig(ZIRK_DSP_TYPE_DELAY);
    rig->setParameterFloat(ZIRK_DSP_DELAY_DELAY_CH0, 5); // 240 samples
    const Samples tone = sine(100, 48000, 512 * 20, 0.5f);
    rig.play(stereo(tone, tone));
    rig.render(512 * 5);
    rig->setParameterFloat(ZIRK_DSP_DELAY_MAX_DELAY, 20);
    const Samples out = rig.render(2048).left();
    EXPECT_EQ(out[200], 0);
    EXPECT_EQ(out[1000], tone[512 * 5 + 1000 - 240]);
    EXPECT_LT(largestStep(out, 1), 0.02f);

    rig->setParameterFloat(ZIRK_DSP_DELAY_DELAY_CH0, 0); // without a delay, a new maximum changes nothing
    rig.render(512);
    rig->setParameterFloat(ZIRK_DSP_DELAY_MAX_DELAY, 50);
    EXPECT_EQ(rig.render(512).left(), Samples(tone.begin() + 512 * 10, tone.begin() + 512 * 11));
}

TEST(Echo, FeedbackSetsTheLevelOfEachRepeat)
{
    EffectRig rig(ZIRK_DSP_TYPE_ECHO);
    rig->setParameterFloat(ZIRK_DSP_ECHO_DELAY, 10); // 480 samples
    rig->setParameterFloat(ZIRK_DSP_ECHO_FEEDBACK, 50);
    const Samples out = rig.process(impulse(4096));
    EXPECT_EQ(out[0], 1);
    for (int echo = 1; echo < 5; ++echo)
        EXPECT_NEAR(out[echo * 480], std::pow(0.5f, echo - 1), 2e-4f) << echo;
}

// The host resets the unit in the middle of a tone, at its crest. The output must not jump, neither at the reset nor
// when the delayed tone is heard again.
TEST(Delays, DoNotClickAfterAReset)
{
    struct Case
    {
        ZIRK_DSP_TYPE type;
        std::vector<std::pair<int, float>> parameters;
    };
    const Case cases[] = {
        {ZIRK_DSP_TYPE_DELAY, {{ZIRK_DSP_DELAY_MAX_DELAY, 20}, {ZIRK_DSP_DELAY_DELAY_CH0, 20}}},
        {ZIRK_DSP_TYPE_ECHO, {{ZIRK_DSP_ECHO_DELAY, 20}}},
        {ZIRK_DSP_TYPE_ITECHO, {{ZIRK_DSP_ITECHO_LEFT_DELAY, 20}, {ZIRK_DSP_ITECHO_RIGHT_DELAY, 20}}},
        {ZIRK_DSP_TYPE_PITCHSHIFT, {}},
    };
    for (const Case &test : cases)
    {
        EffectRig rig(test.type);
        for (const auto &[index, value] : test.parameters)
            rig->setParameterFloat(index, value);
        const Samples tone = sine(48000.0f / 2048, 48000, 512 * 40, 0.5f); // one period lasts 4 blocks
        rig.play(stereo(tone, tone));
        rig.render(512 * 21);
        EXPECT_EQ(rig->reset(), ZIRK_OK);
        const Samples out = rig.render(512 * 10).left();
        EXPECT_LT(largestStep(out), 0.04f) << test.type; // the output falls to silence over 64 samples
    }
}

// When the delay changes, also to a value that needs a longer delay line, the old echoes are still heard and there is
// no click.
TEST(Echo, ContinuesWithoutAClickWhileTheDelayChanges)
{
    for (int changeMode : {0, 1}) // crossfade, glide
    {
        EffectRig rig(ZIRK_DSP_TYPE_ECHO);
        rig->setParameterInt(ZIRK_DSP_ECHO_DELAY_CHANGE_MODE, changeMode);
        rig->setParameterFloat(ZIRK_DSP_ECHO_DELAY, 20);
        rig->setParameterFloat(ZIRK_DSP_ECHO_DRY_LEVEL, -80); // only the echo is heard
        const Samples tone = sine(100, 48000, 512 * 80, 0.5f);
        rig.play(stereo(tone, tone));
        rig.render(512 * 20);
        rig->setParameterFloat(ZIRK_DSP_ECHO_DELAY, 300);
        const Samples out = rig.render(512 * 60).left();
        EXPECT_GT(rms(Samples(out.begin(), out.begin() + 512)), 0.1f);
        EXPECT_LT(largestStep(out), 0.05f)
            << "mode " << changeMode; // the tone changes by up to 0.0065 per sample, with its repeats by 0.013
    }
}

// The samples in a full delay line must still be heard after the line has grown twice.
TEST(Echo, KeepsItsContentWhenItsDelayLineGrows)
{
    EffectRig rig(ZIRK_DSP_TYPE_ECHO);
    rig->setParameterFloat(ZIRK_DSP_ECHO_FEEDBACK, 0);
    rig->setParameterFloat(ZIRK_DSP_ECHO_DRY_LEVEL, -80);     // only the echo is heard
    rig->setParameterInt(ZIRK_DSP_ECHO_DELAY_CHANGE_MODE, 2); // delays change immediately
    Samples clicks = silence(512 * 500);
    for (size_t i = 0; i < clicks.size(); i += 7000)
        clicks[i] = 0.5f;
    rig.play(stereo(clicks, clicks));
    constexpr int kGrowStart = 512 * 150, kFirstLineLength = 65536;
    const struct
    {
        // oldestKeptFrame: the first frame of the input that the delay line still contains
        int delayMs, startFrame, blocks, oldestKeptFrame;
    } cases[] = {{500, 0, 100, 0},
                 {900, 512 * 100, 50, 0},
                 {1600, kGrowStart, 20, kGrowStart - kFirstLineLength},
                 {3000, kGrowStart + 512 * 20, 300, kGrowStart - kFirstLineLength}};
    for (const auto &test : cases)
    {
        rig->setParameterFloat(ZIRK_DSP_ECHO_DELAY, float(test.delayMs));
        const Samples out = rig.render(512 * test.blocks).left();
        for (int i = 0; i < int(out.size()); ++i)
        {
            const int sourceFrame = test.startFrame + i - test.delayMs * 48;
            ASSERT_NEAR(out[i], sourceFrame >= test.oldestKeptFrame ? clicks[sourceFrame] : 0, 1e-4f)
                << test.delayMs << " ms, sample " << i;
        }
    }
}

TEST(Echo, HasItsNewDelayImmediatelyAfterAReset)
{
    EffectRig rig(ZIRK_DSP_TYPE_ECHO);
    rig->setParameterFloat(ZIRK_DSP_ECHO_DELAY, 10);
    rig->setParameterFloat(ZIRK_DSP_ECHO_FEEDBACK, 0);
    rig.process(constant(0.5f, 2048));
    rig->setParameterFloat(ZIRK_DSP_ECHO_DELAY, 30); // 1440 samples
    rig->reset();
    Samples out = rig.process(impulse(4096));
    EXPECT_EQ(out[0], 1);
    EXPECT_NEAR(out[1440], 1, 1e-4f);
    out[0] = out[1440] = 0;
    EXPECT_EQ(peak(out), 0);
}

// While the delay glides from 100 to 200 ms, the host sets a new delay with a crossfade. The crossfade must begin with
// the delay that was heard last, not with 200 ms.
TEST(Echo, ACrossfadeStartsFromTheCurrentDelayOfAGlide)
{
    EffectRig rig(ZIRK_DSP_TYPE_ECHO);
    rig->setParameterFloat(ZIRK_DSP_ECHO_DELAY, 100);
    rig->setParameterFloat(ZIRK_DSP_ECHO_FEEDBACK, 0);
    rig->setParameterFloat(ZIRK_DSP_ECHO_DRY_LEVEL, -80);     // only the echo is heard
    rig->setParameterInt(ZIRK_DSP_ECHO_DELAY_CHANGE_MODE, 1); // glide
    const Samples tone = sine(100, 48000, 512 * 60, 0.5f);
    rig.play(stereo(tone, tone));
    rig.render(512 * 20);
    rig->setParameterFloat(ZIRK_DSP_ECHO_DELAY, 200);
    Samples out = rig.render(512 * 11).left();
    rig->setParameterInt(ZIRK_DSP_ECHO_DELAY_CHANGE_MODE, 0); // crossfade
    rig->setParameterFloat(ZIRK_DSP_ECHO_DELAY, 50);
    const Samples rest = rig.render(512 * 10).left();
    out.insert(out.end(), rest.begin(), rest.end());
    for (size_t i = 1; i < out.size(); ++i)
        ASSERT_NEAR(out[i], out[i - 1], 0.03f) << i;
}

TEST(ITEcho, DelaysLeftAndRightSeparately)
{
    EffectRig rig(ZIRK_DSP_TYPE_ITECHO);
    rig->setParameterFloat(ZIRK_DSP_ITECHO_LEFT_DELAY, 10);
    rig->setParameterFloat(ZIRK_DSP_ITECHO_RIGHT_DELAY, 20);
    const Signal out = rig.process(stereo(impulse(4096), impulse(4096)));
    // By default, the dry signal and the first echo have half the level of the input. Each further echo has half the
    // level of the one before.
    EXPECT_NEAR(out.left()[0], 0.5f, 1e-6f);
    EXPECT_NEAR(out.left()[480], 0.5f, 1e-6f);
    EXPECT_NEAR(out.left()[960], 0.25f, 1e-6f);
    EXPECT_NEAR(out.right()[960], 0.5f, 1e-6f);
}

// The old echoes are gone immediately, and all that follows has the new delay.
TEST(ITEcho, ANewDelayAppliesToTheNextBlock)
{
    EffectRig rig(ZIRK_DSP_TYPE_ITECHO);
    rig->setParameterFloat(ZIRK_DSP_ITECHO_WET_DRY_MIX, 100);
    Samples in = impulse(8192);
    in[2048 + 3] = 1;
    rig.play(stereo(in, in));
    rig.render(2048);
    rig->setParameterFloat(ZIRK_DSP_ITECHO_LEFT_DELAY, 10);
    const Samples out = rig.render(4096).left();
    EXPECT_EQ(std::find(out.begin(), out.end(), 1.0f) - out.begin(), 483);
}
