// The pan unit: placement of mono, stereo and surround sources, distances, and several listeners.
#include "support/offline_engine.h"

#include <gtest/gtest.h>

#include <utility>

namespace
{
// The numbers of the pan unit's parameters. zirk_units.h explains each of them, for example MIN_DISTANCE as
// ZIRK_DSP_PAN_3D_MIN_DISTANCE.
enum
{
    PANNING_MODE = 0,
    STEREO_POSITION = 1,
    DIRECTION = 2,
    EXTENT = 3,
    LFE_LEVEL = 5,
    STEREO_MODE = 6,
    SEPARATION = 7,
    AXIS = 8,
    ENABLED_SPEAKERS = 9,
    POSITION_3D = 10,
    ROLLOFF = 11,
    MIN_DISTANCE = 12,
    MAX_DISTANCE = 13,
    EXTENT_MODE = 14,
    PAN_BLEND = 17,
    LFE_UPMIX = 18,
    OVERALL_GAIN = 19,
    RANGE = 22,
    OVERRIDE_RANGE = 23
};
constexpr int kLinearRolloff = 1; // value of ROLLOFF
constexpr int kPointExtent = 2;   // value of EXTENT_MODE

// Plays a constant signal with the value 1 through a pan unit, so that the output shows the unit's gains.
class PanRig
{
public:
    explicit PanRig(ZIRK_SPEAKERMODE mode, const Signal &signal = mono(constant(1, 512 * 40)))
        : mEngine({.speakermode = mode})
    {
        EXPECT_EQ(mEngine->createDSPByType(ZIRK_DSP_TYPE_PAN, &mUnit), ZIRK_OK);
        mChannel = mEngine.playPaused(mEngine.sound(signal));
        EXPECT_EQ(mChannel->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, mUnit), ZIRK_OK);
        EXPECT_EQ(mChannel->setPaused(false), ZIRK_OK);
    }
    ~PanRig()
    {
        mChannel->removeDSP(mUnit);
        EXPECT_EQ(mUnit->release(), ZIRK_OK);
    }
    ZIRK::DSP *operator->() const { return mUnit; }
    ZIRK::System *system() const { return mEngine.system(); }
    ZIRK::Channel *channel() const { return mChannel; }

    Signal render(int blocks) { return mEngine.renderBlocks(blocks); }
    // Renders until all ramps are over, and returns the gains.
    Samples renderGains()
    {
        const Signal out = render(3);
        return {out.samples.end() - out.channels, out.samples.end()};
    }
    void expectGains(const Samples &expected, const char *description)
    {
        const Samples gains = renderGains();
        ASSERT_EQ(gains.size(), expected.size());
        for (size_t i = 0; i < gains.size(); ++i)
            EXPECT_NEAR(gains[i], expected[i], 2e-4) << description << ", channel " << i;
    }
    // Renders two blocks. They must continue from the old gains without a jump.
    void expectSmoothChange(const Samples &gainsBefore)
    {
        const Signal out = render(2);
        for (int speaker = 0; speaker < out.channels; ++speaker)
        {
            float last = gainsBefore[speaker];
            for (const float sample : out.channel(speaker))
                EXPECT_LT(std::fabs(std::exchange(last, sample) - sample), 0.05f) << "speaker " << speaker;
        }
    }

private:
    OfflineEngine mEngine;
    ZIRK::DSP *mUnit = nullptr;
    ZIRK::Channel *mChannel = nullptr;
};

// `listeners` contains for each listener the position of the source relative to this listener, and the weight of the
// listener.
ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI makeAttributes(std::initializer_list<std::pair<ZIRK_VECTOR, float>> listeners)
{
    ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI attributes = {};
    for (const auto &[position, weight] : listeners)
    {
        attributes.relative[attributes.numlisteners].position = position;
        attributes.relative[attributes.numlisteners].forward = {0, 0, 1};
        attributes.weight[attributes.numlisteners++] = weight;
    }
    return attributes;
}
const float kHalfPower = std::sqrt(0.5f);
} // namespace

TEST(PanUnit, PassesSoundUnchangedByDefault)
{
    const Signal signal = stereo(sine(440, 48000, 2048, 0.5f), sine(300, 48000, 2048, 0.25f));
    PanRig rig(ZIRK_SPEAKERMODE_STEREO, signal);
    const Signal out = rig.render(4);
    EXPECT_EQ(difference(out.left(), signal.left()), 0);
    EXPECT_EQ(difference(out.right(), signal.right()), 0);
}

// Only the left channel has a sound, so the source is a point. Its direction depends on the axis and the separation.
TEST(PanUnit, PlacesAStereoSourceByItsAxisAndSeparation)
{
    PanRig rig(ZIRK_SPEAKERMODE_STEREO, stereo(constant(1, 512 * 40), silence(512 * 40)));
    rig->setParameterFloat(SEPARATION, 0);
    rig.expectGains({kHalfPower, kHalfPower}, "in the middle");
    rig->setParameterFloat(SEPARATION, 60);
    rig->setParameterFloat(AXIS, 90);
    const Samples right = rig.renderGains();
    EXPECT_GT(right[1], 0.98f);
    EXPECT_NEAR(std::hypot(right[0], right[1]), 1, 1e-3);
    rig->setParameterFloat(AXIS, 0);
    rig->setParameterFloat(LFE_LEVEL, -6);
    rig.expectGains({1, 0}, "no speaker for low frequencies");
}

// No speaker mode has any of these channel counts. Still, each channel of the source must be heard.
TEST(PanUnit, PlaysEachChannelWithAnyChannelCount)
{
    for (int channels : {3, 7, 9, 13})
        for (int channel = 0; channel < channels; ++channel)
        {
            Signal signal{silence(512 * 8 * channels), channels};
            for (size_t i = channel; i < signal.samples.size(); i += channels)
                signal.samples[i] = 1;
            PanRig rig(ZIRK_SPEAKERMODE_STEREO, signal);
            rig->setParameterFloat(DIRECTION, 30);
            rig->setParameterFloat(EXTENT, 90);
            const Samples gains = rig.renderGains();
            EXPECT_GT(std::hypot(gains[0], gains[1]), 0.3f) << channel << " of " << channels;
        }
}

TEST(PanUnit, TurnsAMonoSourceAroundTheListener)
{
    PanRig rig(ZIRK_SPEAKERMODE_5POINT1);
    rig->setParameterFloat(EXTENT, 0);
    rig->setParameterFloat(DIRECTION, 110);
    rig.expectGains({0, 0, 0, 0, 0, 1}, "on the right surround speaker");
    rig->setParameterFloat(DIRECTION, 180);
    rig.expectGains({0, 0, 0, 0, kHalfPower, kHalfPower}, "behind");
    rig->setParameterFloat(DIRECTION, 0);
    rig->setParameterInt(ENABLED_SPEAKERS, ~(1 << ZIRK_SPEAKER_FRONT_CENTER) & 0xFFF);
    rig.expectGains({kHalfPower, kHalfPower, 0, 0, 0, 0}, "in front without a centre speaker");
    rig->setParameterInt(LFE_UPMIX, 1);
    rig->setParameterFloat(LFE_LEVEL, -6.0206f);
    rig.expectGains({kHalfPower, kHalfPower, 0, 0.5f, 0, 0}, "with low frequencies");
}

TEST(PanUnit, MovesASourceWithoutAClick)
{
    PanRig rig(ZIRK_SPEAKERMODE_STEREO, stereo(constant(1, 512 * 20), constant(1, 512 * 20)));
    rig->setParameterInt(PANNING_MODE, 1); // stereo
    rig.render(2);
    rig->setParameterFloat(STEREO_POSITION, -100);
    const Samples out = rig.render(3).right();
    for (size_t i = 1; i < out.size(); ++i)
        ASSERT_NEAR(out[i], out[i - 1], 1.0 / 64 + 1e-4) << "frame " << i; // the gain ramps from 1 to 0 in 64 frames
    EXPECT_NEAR(out.front(), 1, 0.02);
    EXPECT_NEAR(out.back(), 0, 1e-5);
}

// When the host first pans a mono sound, the unit gets a channel for each speaker instead of one. It then places the
// sound at the front, and no longer on all speakers.
TEST(PanUnit, CrossfadesWhenItsInputGetsOtherChannels)
{
    PanRig rig(ZIRK_SPEAKERMODE_5POINT1);
    const float spread = 1 / std::sqrt(5.0f);
    rig.expectGains({spread, spread, spread, 0, spread, spread}, "mono");
    rig.channel()->setPan(0);
    rig.expectSmoothChange({spread, spread, spread, 0, spread, spread});
    rig.expectGains({kHalfPower, kHalfPower, 0, 0, 0, 0}, "panned");
}

// A game may change the panning mode when the player chooses other speakers in its menu.
TEST(PanUnit, CrossfadesWhenItsOutputGetsOtherChannels)
{
    PanRig rig(ZIRK_SPEAKERMODE_5POINT1, {Samples(512 * 16 * 6, 0.2f), 6});
    rig->setParameterFloat(EXTENT, 0);
    rig->setParameterInt(PANNING_MODE, 1);
    const Samples stereoGains = rig.renderGains();
    EXPECT_GT(stereoGains[0], 0.2f);
    rig->setParameterInt(PANNING_MODE, 2);
    rig.expectSmoothChange(stereoGains);
    rig.expectGains({0, 0, 1, 0.2f, 0, 0}, "all channels in front");
}

TEST(PanUnit, FadesWithTheDistanceOfTheNearestListener)
{
    PanRig rig(ZIRK_SPEAKERMODE_STEREO);
    // The nearest listener has a weight of 0, so it does not count.
    auto attributes = makeAttributes({{{0, 0, 15}, 1}, {{6, 0, 0}, 0.5f}, {{0, 0, 1}, 0}});
    EXPECT_EQ(rig->setParameterData(POSITION_3D, &attributes, sizeof(attributes)), ZIRK_OK);
    rig->setParameterInt(ROLLOFF, kLinearRolloff);
    rig->setParameterFloat(MAX_DISTANCE, 11);
    const auto overallGain = [&]
    {
        void *data = nullptr;
        unsigned int length = 0;
        EXPECT_EQ(rig->getParameterData(OVERALL_GAIN, &data, &length, nullptr, 0), ZIRK_OK);
        return static_cast<ZIRK_DSP_PARAMETER_OVERALLGAIN *>(data)->linear_gain;
    };
    EXPECT_NEAR(overallGain(), 1, 1e-6) << "without 3D";
    rig->setParameterFloat(PAN_BLEND, 1);
    EXPECT_NEAR(overallGain(), 0.5f, 1e-6) << "at 6, halfway from 1 to 11";
    ZIRK_DSP_PARAMETER_ATTENUATION_RANGE range = {0, 8};
    rig->setParameterData(RANGE, &range, sizeof(range));
    EXPECT_NEAR(overallGain(), 0.5f, 1e-6) << "the unit's own distances apply";
    rig->setParameterBool(OVERRIDE_RANGE, false);
    EXPECT_NEAR(overallGain(), 0.25f, 1e-6) << "the event's distances apply";
    attributes = makeAttributes({{{0, 0, 1}, 0}, {{0, 0, 1}, 0}});
    EXPECT_EQ(rig->setParameterData(POSITION_3D, &attributes, sizeof(attributes)), ZIRK_OK);
    EXPECT_EQ(overallGain(), 0) << "no listener has a weight";
}

// If a speaker is disabled, the other speakers must play the sound, with the same gains as for a 3D channel.
TEST(PanUnit, DoesNotUseDisabledSpeakers)
{
    const struct
    {
        ZIRK_SPEAKERMODE mode;
        ZIRK_SPEAKER disabledSpeaker;
        ZIRK_VECTOR position;
        Samples expectedGains;
    } cases[] = {{ZIRK_SPEAKERMODE_5POINT1, ZIRK_SPEAKER_FRONT_CENTER, {0, 0, 1}, {kHalfPower, kHalfPower, 0, 0, 0, 0}},
                 {ZIRK_SPEAKERMODE_SURROUND, ZIRK_SPEAKER_FRONT_CENTER, {0, 0, 1}, {kHalfPower, kHalfPower, 0, 0, 0}},
                 {ZIRK_SPEAKERMODE_QUAD, ZIRK_SPEAKER_SURROUND_RIGHT, {1, 0, -1}, {0, kHalfPower, kHalfPower, 0}},
                 {ZIRK_SPEAKERMODE_STEREO, ZIRK_SPEAKER_FRONT_LEFT, {-1, 0, 0}, {0, 1}}};
    for (const auto &[mode, disabledSpeaker, position, expectedGains] : cases)
    {
        PanRig rig(mode);
        rig->setParameterFloat(PAN_BLEND, 1);
        rig->setParameterInt(EXTENT_MODE, kPointExtent);
        rig->setParameterFloat(MIN_DISTANCE, 2);
        auto attributes = makeAttributes({{position, 1}});
        EXPECT_EQ(rig->setParameterData(POSITION_3D, &attributes, sizeof(attributes)), ZIRK_OK);
        rig.renderGains();
        EXPECT_EQ(rig.system()->setSpeakerPosition(disabledSpeaker, 0, 1, false),
                  ZIRK_OK); // the unit must notice the disabled speaker, although the source doesn't move
        rig.expectGains(expectedGains, std::to_string(mode).c_str());
    }
}

// The sound has the 12 channels of 7.1.4. In every speaker mode and at any position, the unit must keep the power of
// each channel. The exception is mono: the only speaker plays each channel at a seventh of its power.
TEST(PanUnit, KeepsThePowerOfHeightChannels)
{
    for (const ZIRK_SPEAKERMODE mode :
         {ZIRK_SPEAKERMODE_MONO, ZIRK_SPEAKERMODE_STEREO, ZIRK_SPEAKERMODE_7POINT1, ZIRK_SPEAKERMODE_7POINT1POINT4})
        for (const float blend : {0.0f, 1.0f})
            for (const int channel : {0, 8, 11})
            {
                Signal signal{silence(512 * 8 * 12), 12};
                for (size_t i = size_t(channel); i < signal.samples.size(); i += 12)
                    signal.samples[i] = 1;
                PanRig rig(mode, signal);
                rig->setParameterFloat(PAN_BLEND, blend);
                rig->setParameterFloat(EXTENT, 90); // otherwise the unit passes the signal on unchanged
                auto attributes = makeAttributes({{{0.5f, 0, 0.5f}, 1}});
                EXPECT_EQ(rig->setParameterData(POSITION_3D, &attributes, sizeof(attributes)), ZIRK_OK);
                double power = 0;
                for (const float gain : rig.renderGains())
                    power += gain * gain;
                EXPECT_NEAR(power, mode == ZIRK_SPEAKERMODE_MONO ? 1 / 7.0 : 1, 1e-3)
                    << "mode " << mode << ", blend " << blend << ", channel " << channel;
            }
}

TEST(PanUnit, RawSpeakersFadeWithDistanceToo)
{
    OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_RAW, .rawSpeakers = 4});
    ZIRK::DSP *unit = nullptr;
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_PAN, &unit), ZIRK_OK);
    unit->setParameterFloat(PAN_BLEND, 1);
    unit->setParameterInt(ROLLOFF, kLinearRolloff);
    unit->setParameterFloat(MAX_DISTANCE, 11);
    auto attributes = makeAttributes({{{0, 0, 6}, 1}});
    EXPECT_EQ(unit->setParameterData(POSITION_3D, &attributes, sizeof(attributes)), ZIRK_OK);
    ZIRK::Channel *channel = engine.playPaused(engine.sound(mono(constant(1, 512 * 8))));
    EXPECT_EQ(channel->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, unit), ZIRK_OK);
    EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
    EXPECT_EQ(engine.renderBlocks(2).channel(0, 0, 1024), constant(0.5f, 1024)) << "at 6, halfway from 1 to 11";
    attributes = makeAttributes({{{0, 0, 1}, 0.25f}, {{0, 0, 6}, 0.5f}});
    EXPECT_EQ(unit->setParameterData(POSITION_3D, &attributes, sizeof(attributes)), ZIRK_OK);
    EXPECT_EQ(engine.renderBlocks(3).channel(0, 1024, 1536), constant(0.5f, 512)) << "0.25 * 1 + 0.5 * 0.5";
    EXPECT_EQ(channel->removeDSP(unit), ZIRK_OK);
    EXPECT_EQ(unit->release(), ZIRK_OK);
}

// The position is set and the sound starts without an update in between, as on a device that plays continuously.
TEST(PanUnit, ANewPositionAppliesFromTheStartOfTheNextSound)
{
    OfflineEngine engine;
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("steps", &group), ZIRK_OK);
    ZIRK::DSP *unit = nullptr;
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_PAN, &unit), ZIRK_OK);
    ASSERT_EQ(group->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, unit), ZIRK_OK);
    unit->setParameterInt(PANNING_MODE, 1); // stereo
    ZIRK::Sound *pulse = engine.sound(mono(constant(1, 400)));
    for (const float position : {-100.0f, 100.0f, 100.0f, -100.0f})
    {
        unit->setParameterFloat(STEREO_POSITION, position);
        ASSERT_EQ(engine->playSound(pulse, group, false, nullptr), ZIRK_OK);
        const Signal out = engine.renderBlocks(1);
        EXPECT_NEAR(peak(position < 0 ? out.left() : out.right()), 1, 1e-5) << position;
        EXPECT_NEAR(peak(position < 0 ? out.right() : out.left()), 0, 1e-5) << position;
        engine.renderBlocks(2);
    }
    EXPECT_EQ(group->removeDSP(unit), ZIRK_OK);
    EXPECT_EQ(unit->release(), ZIRK_OK);
    EXPECT_EQ(group->release(), ZIRK_OK);
}

TEST(PanUnit, SharesASourceBetweenListeners)
{
    PanRig rig(ZIRK_SPEAKERMODE_QUAD);
    rig->setParameterFloat(PAN_BLEND, 1);
    rig->setParameterInt(ROLLOFF, kLinearRolloff);
    rig->setParameterFloat(MIN_DISTANCE, 0);
    rig->setParameterFloat(MAX_DISTANCE, 10);
    rig->setParameterInt(EXTENT_MODE, kPointExtent);
    auto oneListener = makeAttributes({{{5, 0, 5}, 1}});
    rig->setParameterData(POSITION_3D, &oneListener, sizeof(oneListener));
    rig.expectGains({0, 1 - kHalfPower, 0, 0}, "one listener: 7.07 of 10 away, front right");

    // The first listener has no weight. The second listener is 5 away from the source, half of the maximum distance, so
    // the gain is 0.5. Its weight of 0.8 reduces the gain to 0.4.
    auto twoListeners = makeAttributes({{{3, 0, -3}, 0.0f}, {{-5 * kHalfPower, 0, 5 * kHalfPower}, 0.8f}});
    rig->setParameterData(POSITION_3D, &twoListeners, sizeof(twoListeners));
    rig.expectGains({0.4f, 0, 0, 0}, "two listeners");
}

// For one listener, each channel of the source has the power of one speaker. For several listeners, all channels
// together have this power.
TEST(PanUnit, SharesTheLevelBetweenTheChannelsOfASourceThatSeveralListenersHear)
{
    for (ZIRK_SPEAKERMODE mode : {ZIRK_SPEAKERMODE_STEREO, ZIRK_SPEAKERMODE_5POINT1})
        for (int channels : {1, 2, 6})
        {
            Signal signal{silence(512 * 16 * channels), channels};
            for (size_t i = 0; i < signal.samples.size(); ++i)
                signal.samples[i] = 0.1f * float(i % channels + 1);
            PanRig rig(mode, signal);
            rig->setParameterFloat(PAN_BLEND, 1);
            rig->setParameterFloat(LFE_LEVEL, -6);
            auto oneListener = makeAttributes({{{3, 0, 5}, 1}});
            rig->setParameterData(POSITION_3D, &oneListener, sizeof oneListener);
            Samples gains = rig.renderGains();
            EXPECT_GT(peak(gains), 0.05f);
            const float lfeGain = std::pow(10.0f, -6 / 20.0f), power = channels < 6 ? channels : 5 + lfeGain * lfeGain;
            for (float &gain : gains)
                gain /= std::sqrt(power);
            auto twoListeners = makeAttributes({{{3, 0, 5}, 0.5f}, {{3, 0, 5}, 0.5f}});
            rig->setParameterData(POSITION_3D, &twoListeners, sizeof twoListeners);
            rig.expectGains(gains, channels == 1 ? "mono" : channels == 2 ? "stereo" : "5.1");
        }
}

TEST(PanUnit, RefusesInvalidStructures)
{
    PanRig rig(ZIRK_SPEAKERMODE_STEREO);
    auto attributes = makeAttributes({{{1, 0, 0}, 1}});
    EXPECT_EQ(rig->setParameterData(POSITION_3D, &attributes, sizeof(attributes) - 4), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(rig->setParameterData(RANGE, &attributes, sizeof(attributes)), ZIRK_ERR_BAD_ARGUMENT);
    attributes.numlisteners = 9;
    EXPECT_EQ(rig->setParameterData(POSITION_3D, &attributes, sizeof(attributes)), ZIRK_ERR_BAD_ARGUMENT);
}

// A single NaN in the sound would silence a reverb after the unit for ever.
TEST(PanUnit, NaNNeverReachesTheOutput)
{
    PanRig rig(ZIRK_SPEAKERMODE_STEREO);
    rig->setParameterFloat(PAN_BLEND, 1);
    rig->setParameterInt(ROLLOFF, kLinearRolloff);
    rig->setParameterBool(OVERRIDE_RANGE, false);
    ZIRK_DSP_PARAMETER_ATTENUATION_RANGE range = {1, 20};
    EXPECT_EQ(rig->setParameterData(RANGE, &range, sizeof(range)), ZIRK_OK);
    range.max = NAN;
    EXPECT_EQ(rig->setParameterData(RANGE, &range, sizeof(range)), ZIRK_ERR_BAD_FLOAT);
    auto attributes = makeAttributes({{{0, 0, 1}, 1}, {{0, 0, 2}, NAN}});
    attributes.relative[0].forward.x = NAN;
    EXPECT_EQ(rig->setParameterData(POSITION_3D, &attributes, sizeof(attributes)), ZIRK_OK);
    rig.expectGains({kHalfPower, kHalfPower}, "the first listener alone counts");
    attributes.relative[1].position.y = NAN;
    EXPECT_EQ(rig->setParameterData(POSITION_3D, &attributes, sizeof(attributes)), ZIRK_ERR_BAD_FLOAT);
    rig.expectGains({kHalfPower, kHalfPower}, "unchanged by the invalid position");
}
