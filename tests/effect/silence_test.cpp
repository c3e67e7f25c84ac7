// Units remember a part of each sound, for example in a delay line. This part must not be heard when the next sound
// starts.
#include "support/effect_rig.h"
#include "zirk_units.h"

#include <algorithm>

// A unit at the head of the master group, which stays there while sounds come and go.
class GroupRig
{
public:
    explicit GroupRig(ZIRK_DSP_TYPE type, unsigned int blockLength = 512)
        : mEngine({.blockLength = blockLength}), mBlockLength(blockLength)
    {
        EXPECT_EQ(mEngine->createDSPByType(type, &mUnit), ZIRK_OK);
        EXPECT_EQ(mEngine->getMasterChannelGroup(&mGroup), ZIRK_OK);
        EXPECT_EQ(mGroup->addDSP(0, mUnit), ZIRK_OK);
    }
    ~GroupRig()
    {
        mGroup->removeDSP(mUnit);
        EXPECT_EQ(mUnit->release(), ZIRK_OK);
    }
    ZIRK::DSP *operator->() const { return mUnit; }

    void set(int parameter, float value)
    {
        if (mUnit->setParameterFloat(parameter, value) == ZIRK_OK)
            return;
        EXPECT_EQ(mUnit->setParameterInt(parameter, int(value)), ZIRK_OK);
    }
    void play(const Samples &sound) { mEngine.play(mEngine.sound(stereo(sound, sound))); }
    Samples render(float seconds) { return mEngine.renderBlocks(int(seconds * 48000 / mBlockLength)).left(); }

    // Plays a new, inaudible sound, so that the unit runs. Returns the level of old sounds that are still heard.
    float renderOldSounds()
    {
        play(constant(1e-5f, 48000));
        return peak(render(0.9f));
    }

private:
    OfflineEngine mEngine;
    unsigned int mBlockLength;
    ZIRK::DSP *mUnit = nullptr;
    ZIRK::ChannelGroup *mGroup = nullptr;
};

TEST(AfterASound, UnitsPlayTheirTailButNotInTheNextSound)
{
    const struct
    {
        ZIRK_DSP_TYPE type;
        std::vector<std::pair<int, float>> settings;
        unsigned int blockLength = 512;
    } cases[] = {
        {ZIRK_DSP_TYPE_PITCHSHIFT, {}},
        {ZIRK_DSP_TYPE_PITCHSHIFT, {{ZIRK_DSP_PITCHSHIFT_FFT_SIZE, 4096}}},
        {ZIRK_DSP_TYPE_LOWPASS, {{ZIRK_DSP_LOWPASS_CUTOFF_FREQ, 100}, {ZIRK_DSP_LOWPASS_RESONANCE, 10}}},
        {ZIRK_DSP_TYPE_LOWPASS_SIMPLE, {{ZIRK_DSP_LOWPASS_SIMPLE_CUTOFF_FREQ, 50}}},
        {ZIRK_DSP_TYPE_ITLOWPASS, {{ZIRK_DSP_ITLOWPASS_CUTOFF_FREQ, 100}, {ZIRK_DSP_ITLOWPASS_RESONANCE, 100}}},
        {ZIRK_DSP_TYPE_HIGHPASS, {{ZIRK_DSP_HIGHPASS_CUTOFF_FREQ, 100}, {ZIRK_DSP_HIGHPASS_RESONANCE, 10}}},
        {ZIRK_DSP_TYPE_PARAMEQ, {{ZIRK_DSP_PARAMEQ_CENTER_FREQ, 100}, {ZIRK_DSP_PARAMEQ_FREQUENCY_GAIN, 12}}},
        {ZIRK_DSP_TYPE_THREE_EQ, {{ZIRK_DSP_THREE_EQ_LOW_CROSSOVER, 50}}},
        {ZIRK_DSP_TYPE_MULTIBAND_EQ, {{ZIRK_DSP_MULTIBAND_EQ_A_FILTER, 1}, {ZIRK_DSP_MULTIBAND_EQ_A_FREQUENCY, 100}}},
        {ZIRK_DSP_TYPE_MULTIBAND_DYNAMICS, {{ZIRK_DSP_MULTIBAND_DYNAMICS_LOWER_FREQUENCY, 30}}},
        {ZIRK_DSP_TYPE_CHORUS, {{ZIRK_DSP_CHORUS_DEPTH, 50}}, 256},
        {ZIRK_DSP_TYPE_FLANGE, {{ZIRK_DSP_FLANGE_DEPTH, 1}}, 256},
        {ZIRK_DSP_TYPE_SFXREVERB,
         {{ZIRK_DSP_SFXREVERB_DECAY_TIME, 100},
          {ZIRK_DSP_SFXREVERB_EARLY_DELAY, 300},
          {ZIRK_DSP_SFXREVERB_LATE_DELAY, 100}}}};
    for (const auto &test : cases)
    {
        GroupRig rig(test.type, test.blockLength);
        for (const auto &[parameter, value] : test.settings)
            rig.set(parameter, value);
        rig.play(sine(110, 48000, 48000, 0.5f));
        rig.render(0.9f);
        const Samples tail = rig.render(4);
        const auto lastAudibleSample =
            std::find_if(tail.rbegin(), tail.rend(), [](float sample) { return sample != 0; });
        ASSERT_NE(lastAudibleSample, tail.rend()) << test.type;
        EXPECT_NE(lastAudibleSample, tail.rbegin()) << test.type << " never ends";
        // The limit is above 0.007, which is the last sample of the tone itself.
        EXPECT_LT(std::abs(*lastAudibleSample), 0.01f) << test.type << " is cut off";
        EXPECT_LT(rig.renderOldSounds(), 1e-3f) << test.type;
    }
}

TEST(AfterASound, FiltersBecomeIdleSoon)
{
    // Returns after how many blocks a unit of this type is idle.
    const auto countBlocks = [](ZIRK_DSP_TYPE type)
    {
        GroupRig rig(type);
        if (type == ZIRK_DSP_TYPE_MULTIBAND_EQ)
            rig.set(ZIRK_DSP_MULTIBAND_EQ_A_FREQUENCY, 20); // rings for long
        else if (type != ZIRK_DSP_TYPE_COMPRESSOR && type != ZIRK_DSP_TYPE_FFT)
            rig.set(0, 20);
        rig.play(sine(110, 48000, 512 * 8, 0.5f));
        int blocks = 0;
        for (bool isIdle = false; !isIdle && blocks < 100; ++blocks)
        {
            rig.render(512.5f / 48000); // one block
            EXPECT_EQ(rig->getIdle(&isIdle), ZIRK_OK);
        }
        return blocks;
    };
    const int blocksWithoutTail = countBlocks(ZIRK_DSP_TYPE_COMPRESSOR);
    EXPECT_EQ(countBlocks(ZIRK_DSP_TYPE_MULTIBAND_EQ), blocksWithoutTail);
    for (const ZIRK_DSP_TYPE type : {ZIRK_DSP_TYPE_LOWPASS, ZIRK_DSP_TYPE_HIGHPASS_SIMPLE, ZIRK_DSP_TYPE_PARAMEQ})
        EXPECT_EQ(countBlocks(type), blocksWithoutTail + 1) << type;
    EXPECT_EQ(countBlocks(ZIRK_DSP_TYPE_FFT), blocksWithoutTail + 2048 / 512); // the length of its window
}

// While a tail plays, the host changes how fast it decays: for example, the listener enters a larger room, or an
// endless echo gets less feedback. The tail must last as long as the new setting says.
TEST(AfterASound, ItsTailFollowsNewSettings)
{
    const struct
    {
        ZIRK_DSP_TYPE type;
        int parameter;
        float oldValue, newValue;
    } cases[] = {{ZIRK_DSP_TYPE_SFXREVERB, ZIRK_DSP_SFXREVERB_DECAY_TIME, 500, 4000},
                 {ZIRK_DSP_TYPE_ECHO, ZIRK_DSP_ECHO_FEEDBACK, 100, 50},
                 {ZIRK_DSP_TYPE_ITECHO, ZIRK_DSP_ITECHO_FEEDBACK, 20, 70}};
    for (const auto &test : cases)
    {
        GroupRig rig(test.type);
        rig.set(test.parameter, test.oldValue);
        rig.play(sine(110, 48000, 24000, 0.5f));
        rig.render(0.7f);
        rig.set(test.parameter, test.newValue);
        rig.render(4);
        EXPECT_GT(peak(rig.render(1)), 0) << test.type << " is cut off";
        rig.render(20);
        EXPECT_EQ(peak(rig.render(1)), 0) << test.type << " never ends";
    }
}

// The wet level is applied to the sound that enters the reverb, so the tail that already plays does not change.
TEST(AfterASound, AReverbPlaysItsTailEvenIfTheWetLevelFalls)
{
    GroupRig reverb(ZIRK_DSP_TYPE_SFXREVERB);
    reverb.play(sine(110, 48000, 24000, 0.5f));
    reverb.render(0.7f);
    reverb.set(ZIRK_DSP_SFXREVERB_WET_LEVEL, -80);
    reverb.render(1);
    EXPECT_GT(peak(reverb.render(0.1f)), 0);
}

TEST(AfterASound, AMutedReverbKeepsNoOldTail)
{
    GroupRig reverb(ZIRK_DSP_TYPE_SFXREVERB);
    reverb.set(ZIRK_DSP_SFXREVERB_DECAY_TIME, 100);
    reverb.play(sine(110, 48000, 48000 * 2, 0.5f));
    reverb.render(0.5f);
    reverb.set(ZIRK_DSP_SFXREVERB_WET_LEVEL, -80);
    reverb.render(3);
    reverb.set(ZIRK_DSP_SFXREVERB_WET_LEVEL, 0);
    EXPECT_LT(reverb.renderOldSounds(), 1e-3f);

    GroupRig convolution(ZIRK_DSP_TYPE_CONVOLUTIONREVERB);
    std::vector<int16_t> response(1 + 2 * 24000, 300);
    response[0] = 2;
    ASSERT_EQ(convolution->setParameterData(ZIRK_DSP_CONVOLUTIONREVERB_IMPULSE_RESPONSE, response.data(),
                                            (unsigned int)(response.size() * 2)),
              ZIRK_OK);
    convolution.set(ZIRK_DSP_CONVOLUTIONREVERB_DRY_LEVEL, 0);
    convolution.play(constant(0.5f, 48000));
    convolution.render(1.1f);
    convolution.set(ZIRK_DSP_CONVOLUTIONREVERB_WET_LEVEL, -80);
    convolution.render(2);
    convolution.set(ZIRK_DSP_CONVOLUTIONREVERB_WET_LEVEL, 0);
    EXPECT_EQ(peak(convolution.render(1)), 0);
    EXPECT_LT(convolution.renderOldSounds(), 0.02f); // the response amplifies the quiet new sound
}
