// The chain of DSP units in channels and groups: how units are added, moved and removed while sound plays.
//
// A change of the chain must not click: the engine fades the difference out over 64 samples. This fade is at most 1.5
// times as steep as a straight line, so a difference of 1 adds steps of up to 1.5 / 64 from sample to sample.
#include "support/offline_engine.h"

#include "zirk_units.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

namespace
{
constexpr int kBlock = 512; // frames in a mixer block

// The settings of a test unit, which multiplies each sample by `factor` and then adds `offset`. When two such units
// change places, the output changes.
struct MultiplyAdd
{
    float factor;
    float offset;
};

ZIRK_RESULT multiplyAndAdd(ZIRK_DSP_STATE *state, float *in, float *out, unsigned int length, int inchannels,
                           int *outchannels)
{
    void *user = nullptr;
    state->functions->getuserdata(state, &user);
    const MultiplyAdd &values = *static_cast<MultiplyAdd *>(user);
    *outchannels = inchannels;
    for (unsigned int i = 0; i < length * inchannels; ++i)
        out[i] = in[i] * values.factor + values.offset;
    return ZIRK_OK;
}

class Chain : public testing::Test
{
protected:
    ZIRK::DSP *createUnit(MultiplyAdd &values)
    {
        ZIRK_DSP_DESCRIPTION description = {};
        description.sdkversion = ZIRK_DSP_SDK_VERSION;
        description.numinputbuffers = description.numoutputbuffers = 1;
        description.read = multiplyAndAdd;
        description.userdata = &values;
        ZIRK::DSP *dsp = nullptr;
        EXPECT_EQ(engine->createDSP(&description, &dsp), ZIRK_OK);
        units.push_back(dsp);
        return dsp;
    }
    void SetUp() override
    {
        const Samples one = constant(1.0f, 40 * kBlock);
        channel = engine.play(engine.sound(stereo(one, one)));
    }
    void TearDown() override
    {
        channel->stop();
        for (ZIRK::DSP *dsp : units)
            EXPECT_EQ(dsp->release(), ZIRK_OK);
    }
    // Renders until all ramps are over, and returns the level.
    float renderLevel()
    {
        engine.renderBlocks(1);
        return engine.renderBlocks(1).left().back();
    }

    OfflineEngine engine;
    std::vector<ZIRK::DSP *> units;
    ZIRK::Channel *channel = nullptr; // plays a constant signal of 1
};

TEST_F(Chain, TheSignalPassesFromTheTailToTheHead)
{
    MultiplyAdd twice = {2, 0}, plusThree = {1, 3};
    ZIRK::DSP *doubler = createUnit(twice), *adder = createUnit(plusThree);
    EXPECT_EQ(channel->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, doubler), ZIRK_OK);
    EXPECT_EQ(channel->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, adder), ZIRK_OK);
    EXPECT_EQ(renderLevel(), (1 + 3) * 2);
    EXPECT_EQ(channel->setDSPIndex(adder, 0), ZIRK_OK);
    EXPECT_EQ(renderLevel(), 1 * 2 + 3);
    channel->setVolume(0.5f); // the fader is now at the tail, so the signal passes it first
    EXPECT_EQ(renderLevel(), 0.5f * 2 + 3);
    EXPECT_EQ(channel->setDSPIndex(adder, ZIRK_CHANNELCONTROL_DSP_TAIL), ZIRK_OK);
    EXPECT_EQ(renderLevel(), (1 + 3) * 0.5f * 2);
    int index = -1;
    EXPECT_EQ(channel->getDSPIndex(doubler, &index), ZIRK_OK);
    EXPECT_EQ(index, 0);
    EXPECT_EQ(channel->removeDSP(doubler), ZIRK_OK);
    EXPECT_EQ(renderLevel(), (1 + 3) * 0.5f);
    EXPECT_EQ(channel->removeDSP(nullptr), ZIRK_OK);
    EXPECT_EQ(renderLevel(), 0.5f);
}

TEST_F(Chain, AddingUnitsWhileSoundPlaysDoesNotClick)
{
    ZIRK::ChannelGroup *master = nullptr;
    ASSERT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
    MultiplyAdd half = {0.5f, 0};
    float levelBefore = renderLevel();
    for (ZIRK::ChannelControl *control :
         {static_cast<ZIRK::ChannelControl *>(channel), static_cast<ZIRK::ChannelControl *>(master)})
        for (const int unitIndex : {ZIRK_CHANNELCONTROL_DSP_HEAD, ZIRK_CHANNELCONTROL_DSP_TAIL})
            for (const int unitCount : {1, 3})
            {
                std::vector<ZIRK::DSP *> addedUnits;
                for (int i = 0; i < unitCount; ++i)
                {
                    addedUnits.push_back(createUnit(half));
                    EXPECT_EQ(control->addDSP(unitIndex, addedUnits.back()), ZIRK_OK);
                }
                const Samples out = engine.renderBlocks(1).left();
                EXPECT_NEAR(out.back(), levelBefore * std::pow(0.5f, float(unitCount)), 1e-6f);
                // Each unit halves the level over 64 samples.
                for (int i = 0; i < kBlock; ++i)
                    ASSERT_LE(std::abs(out[i] - (i ? out[i - 1] : levelBefore)),
                              levelBefore * float(unitCount) / 2 / 64 + 1e-6f)
                        << i;
                for (ZIRK::DSP *each : addedUnits)
                    EXPECT_EQ(control->removeDSP(each), ZIRK_OK);
                levelBefore = renderLevel();
            }
}

// A host loads saved settings: it adds a bypassed unit, at the start of a sound or while the sound plays, and then sets
// the unit's wet/dry mix. This must not be heard while the unit is bypassed.
TEST_F(Chain, TheWetDryMixOfABypassedUnitIsNotHeard)
{
    MultiplyAdd mute = {0, 0};
    for (const bool startsNewSound : {false, true})
    {
        ZIRK::DSP *bypassed = createUnit(mute);
        EXPECT_EQ(bypassed->setBypass(true), ZIRK_OK);
        if (startsNewSound)
            channel->stop();
        engine.renderBlocks(1);
        if (startsNewSound)
            SetUp();
        EXPECT_EQ(channel->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, bypassed), ZIRK_OK);
        engine.renderBlocks(2);
        EXPECT_EQ(bypassed->setWetDryMix(0.9f, 0.8f, 0.1f), ZIRK_OK);
        EXPECT_EQ(engine.renderBlocks(1).left(), constant(1.0f, kBlock)) << startsNewSound;
    }
}

TEST_F(Chain, TheWetDryMixOfABypassedSendIsNotHeard)
{
    ZIRK::ChannelGroup *hall = nullptr;
    ZIRK::DSP *send = nullptr, *returnUnit = nullptr;
    EXPECT_EQ(engine->createChannelGroup("hall", &hall), ZIRK_OK);
    EXPECT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_SEND, &send), ZIRK_OK);
    EXPECT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_RETURN, &returnUnit), ZIRK_OK);
    units = {send, returnUnit};
    int id = 0;
    EXPECT_EQ(returnUnit->getParameterInt(ZIRK_DSP_RETURN_ID, &id, nullptr, 0), ZIRK_OK);
    EXPECT_EQ(send->setParameterInt(ZIRK_DSP_SEND_RETURN_ID, id), ZIRK_OK);
    EXPECT_EQ(hall->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, returnUnit), ZIRK_OK);
    EXPECT_EQ(channel->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, send), ZIRK_OK);
    EXPECT_EQ(renderLevel(), 2.0f); // the sound and its copy through the send
    EXPECT_EQ(send->setBypass(true), ZIRK_OK);
    engine.renderBlocks(2); // what was sent is heard one block later
    EXPECT_EQ(renderLevel(), 1.0f);
    EXPECT_EQ(send->setWetDryMix(1.0f, 0.5f, 0.5f), ZIRK_OK);
    EXPECT_EQ(engine.renderBlocks(3).left(), constant(1.0f, 3 * kBlock));
    EXPECT_EQ(channel->removeDSP(send), ZIRK_OK);
    EXPECT_EQ(hall->removeDSP(returnUnit), ZIRK_OK);
    EXPECT_EQ(hall->release(), ZIRK_OK);
}

// While a constant signal plays, the host adds a unit that delays the signal, or a unit that adds a constant to it.
// There must be no click when the unit is added, and none when the delayed signal arrives. This must also hold if the
// host resets the new unit before the next block.
TEST(ChainInsertion, AddingAnEffectDoesNotClick)
{
    constexpr int kAddsConstant = -1; // instead of a type: the host's unit that adds a constant
    for (const int type : {kAddsConstant, int(ZIRK_DSP_TYPE_ECHO), int(ZIRK_DSP_TYPE_DELAY), int(ZIRK_DSP_TYPE_ITECHO),
                           int(ZIRK_DSP_TYPE_PITCHSHIFT), int(ZIRK_DSP_TYPE_CHORUS), int(ZIRK_DSP_TYPE_FLANGE),
                           int(ZIRK_DSP_TYPE_SFXREVERB)})
        for (const char *const scenario :
             {"added", "added in mono", "added and reset", "added while the clock is stopped", "bypass ended"})
        {
            SCOPED_TRACE(testing::Message() << "type " << type << ", " << scenario);
            const bool isBypassed = scenario == std::string("bypass ended"),
                       isMono = scenario == std::string("added in mono");
            const int unitIndex = isMono ? ZIRK_CHANNELCONTROL_DSP_HEAD : ZIRK_CHANNELCONTROL_DSP_TAIL;
            OfflineEngine engine;
            ZIRK::ChannelGroup *master = nullptr, *group = nullptr;
            ASSERT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
            ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
            MultiplyAdd addsConstant = {1, 0.5f};
            ZIRK_DSP_DESCRIPTION description = {};
            description.sdkversion = ZIRK_DSP_SDK_VERSION;
            description.numinputbuffers = description.numoutputbuffers = 1;
            description.read = multiplyAndAdd;
            description.userdata = &addsConstant;
            ZIRK::DSP *unit = nullptr;
            ASSERT_EQ(type == kAddsConstant ? engine->createDSP(&description, &unit)
                                            : engine->createDSPByType(ZIRK_DSP_TYPE(type), &unit),
                      ZIRK_OK);
            if (isBypassed)
            {
                EXPECT_EQ(unit->setBypass(true), ZIRK_OK);
                EXPECT_EQ(group->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, unit), ZIRK_OK);
            }
            if (isMono)
            {
                EXPECT_EQ(unit->setChannelFormat(0, 1, ZIRK_SPEAKERMODE_MONO), ZIRK_OK);
            }
            const Samples constantSignal = constant(0.5f, 60 * kBlock);
            engine.play(engine.sound(stereo(constantSignal, silence(60 * kBlock))))->setChannelGroup(group);
            engine.renderBlocks(4);
            master->setPitch(scenario != std::string("added while the clock is stopped")); // pitch 0 stops the clock
            float lastSample = engine.renderBlocks(2).left().back(), maxStep = 0;
            EXPECT_EQ(isBypassed ? unit->setBypass(false) : group->addDSP(unitIndex, unit), ZIRK_OK);
            if (scenario == std::string("added and reset"))
            {
                EXPECT_EQ(unit->reset(), ZIRK_OK);
            }
            master->setPitch(1);
            for (const float sample : engine.renderBlocks(50).left())
                maxStep = std::max(maxStep, std::abs(sample - std::exchange(lastSample, sample)));
            EXPECT_LE(maxStep, 0.5f * 2 / 64);
            EXPECT_EQ(group->release(), ZIRK_OK);
            EXPECT_EQ(unit->release(), ZIRK_OK);
        }
}

// A unit that changes nothing is added. The tone is so high that a repeated or lost frame would be a large difference.
TEST(ChainInsertion, AddingANeutralUnitIsNotHeard)
{
    for (const int channels : {1, 2})
        for (const int unitIndex : {ZIRK_CHANNELCONTROL_DSP_HEAD, ZIRK_CHANNELCONTROL_DSP_TAIL})
        {
            Samples expected;
            for (const bool hasUnit : {false, true})
            {
                OfflineEngine engine;
                engine.play(engine.sound(mono(constant(0.1f, 10 * kBlock))));
                const Samples tone = sine(9000, 48000, 10 * kBlock);
                ZIRK::Channel *channel = engine.play(engine.sound(channels == 1 ? mono(tone) : stereo(tone, tone)));
                EXPECT_EQ(channel->setVolume(0.5f), ZIRK_OK);
                engine.renderBlocks(3);
                ZIRK::DSP *unit = nullptr;
                ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_PARAMEQ, &unit), ZIRK_OK);
                if (hasUnit)
                {
                    EXPECT_EQ(channel->addDSP(unitIndex, unit), ZIRK_OK);
                }
                const Samples heard = engine.renderBlocks(3).samples;
                if (hasUnit)
                {
                    EXPECT_LT(difference(heard, expected), 1e-4f) << channels << " channels, at " << unitIndex;
                }
                expected = heard;
                channel->stop();
                EXPECT_EQ(unit->release(), ZIRK_OK);
            }
        }
}

// While no sound plays, a change of the wet/dry mix can't click. So the next sound must begin with the new mix, without
// a ramp from the old one. The unit is added either in the same block in which the sound starts, or two blocks earlier.
TEST(ChainStart, AWetDryMixSetWhenASoundStartsAppliesFromItsFirstSample)
{
    for (const bool isUnitAddedWithSound : {true, false})
    {
        OfflineEngine engine;
        ZIRK::ChannelGroup *group = nullptr;
        ZIRK::DSP *unit = nullptr;
        EXPECT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
        EXPECT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_MIXER, &unit), ZIRK_OK);
        if (isUnitAddedWithSound)
            engine.renderBlocks(2);
        EXPECT_EQ(group->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, unit), ZIRK_OK);
        if (!isUnitAddedWithSound)
            engine.renderBlocks(2);
        engine.play(engine.sound(stereo(constant(1, 4800), constant(1, 4800))))->setChannelGroup(group);
        EXPECT_EQ(unit->setWetDryMix(1, 0.25f, 0), ZIRK_OK);
        EXPECT_EQ(engine.renderBlocks(1).left(), constant(0.25f, 512)) << isUnitAddedWithSound;
        EXPECT_EQ(group->release(), ZIRK_OK);
        EXPECT_EQ(unit->release(), ZIRK_OK);
    }
}

// The host switches the bypass of a unit when a sound starts. The sound must begin with the new state, without a ramp.
// The test uses a built-in unit, and a host's unit. The host's unit has no query callback, so the mixer also runs that
// unit while nothing plays.
TEST(ChainStart, ABypassSetWhenASoundStartsAppliesFromItsFirstSample)
{
    MultiplyAdd neutral = {1, 0};
    ZIRK_DSP_DESCRIPTION description = {
        .sdkversion = ZIRK_DSP_SDK_VERSION, .read = multiplyAndAdd, .userdata = &neutral};
    for (const auto &[isHostUnit, bypassesSecondSound] :
         {std::pair{false, false}, {false, true}, {true, false}, {true, true}})
    {
        OfflineEngine engine;
        ZIRK::ChannelGroup *group = nullptr;
        ZIRK::DSP *unit = nullptr;
        EXPECT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
        EXPECT_EQ(isHostUnit ? engine->createDSP(&description, &unit)
                             : engine->createDSPByType(ZIRK_DSP_TYPE_MIXER, &unit),
                  ZIRK_OK);
        EXPECT_EQ(unit->setWetDryMix(1, 0.25f, 0), ZIRK_OK);
        EXPECT_EQ(group->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, unit), ZIRK_OK);
        const Samples ones = constant(1, 2 * kBlock);
        for (const bool bypass : {!bypassesSecondSound, bypassesSecondSound})
        {
            EXPECT_EQ(unit->setBypass(bypass), ZIRK_OK);
            engine.play(engine.sound(stereo(ones, ones)))->setChannelGroup(group);
            EXPECT_EQ(engine.renderBlocks(2).left(), constant(bypass ? 1 : 0.25f, 2 * kBlock)) << bypass;
            engine.renderBlocks(4);
        }
        EXPECT_EQ(group->release(), ZIRK_OK);
        EXPECT_EQ(unit->release(), ZIRK_OK);
    }
}

// A new unit has a sidechain, in which a sound already plays when the first sound of the unit's group starts. The
// wet/dry mix must still apply to the group's sound from its first sample, without a ramp.
TEST(ChainStart, TheWetDryMixOfANewUnitWithASidechainAppliesFromTheFirstSample)
{
    OfflineEngine engine;
    ZIRK::ChannelGroup *group = nullptr;
    ZIRK::DSP *unit = nullptr, *sidechainSource = nullptr;
    const Samples ones = constant(1, 8 * kBlock);
    ZIRK::Channel *const sidechainChannel = engine.play(engine.sound(stereo(ones, ones)));
    EXPECT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
    EXPECT_EQ(group->setVolume(0.5f), ZIRK_OK);
    EXPECT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_MIXER, &unit), ZIRK_OK);
    EXPECT_EQ(unit->setWetDryMix(1, 0.25f, 0), ZIRK_OK);
    engine.renderBlocks(2);
    EXPECT_EQ(sidechainChannel->getDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, &sidechainSource), ZIRK_OK);
    EXPECT_EQ(unit->addInput(sidechainSource, nullptr, ZIRK_DSPCONNECTION_TYPE_SIDECHAIN), ZIRK_OK);
    EXPECT_EQ(group->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, unit), ZIRK_OK);
    engine.play(engine.sound(stereo(ones, ones)))->setChannelGroup(group);
    // 1 is the level of the sidechain's sound, which is also heard directly. The group's sound has the group's volume
    // and the gain of the wet signal.
    EXPECT_EQ(engine.renderBlocks(1).left(), constant(1 + 0.5f * 0.25f, kBlock));
    EXPECT_EQ(group->removeDSP(unit), ZIRK_OK);
    EXPECT_EQ(group->release(), ZIRK_OK);
    EXPECT_EQ(unit->release(), ZIRK_OK);
}

// A tone with amplitude 0.5 must continue without a click when a unit is removed from its chain. This must not depend
// on what the host does with the unit afterwards.
//
// From one sample to the next, the tone changes by 2 pi 200 / 48000 * 0.5 = 0.0131 at most. The output of the units
// differs from the tone by 1 at most. The engine fades that difference out over 64 samples, once when the unit is
// removed, and once when it is added again.
TEST(ChainRemoval, RemovingAnEffectDoesNotClick)
{
    struct UnitKind
    {
        const char *name;
        ZIRK_DSP_TYPE type;
        void (*setParameters)(ZIRK::DSP &unit);
        // The unit converts the signal to other speakers. Adding such a unit while a sound plays clicks.
        bool clicksWhenAdded = false;
    };
    const UnitKind kinds[] = {
        {"low-pass", ZIRK_DSP_TYPE_LOWPASS,
         [](ZIRK::DSP &unit) { unit.setParameterFloat(ZIRK_DSP_LOWPASS_CUTOFF_FREQ, 100); }},
        {"silence", ZIRK_DSP_TYPE_FADER, [](ZIRK::DSP &unit) { unit.setParameterFloat(ZIRK_DSP_FADER_GAIN, -80); }},
        {"echo", ZIRK_DSP_TYPE_ECHO, [](ZIRK::DSP &unit) { unit.setParameterFloat(ZIRK_DSP_ECHO_DELAY, 12); }},
        {"reverb", ZIRK_DSP_TYPE_SFXREVERB, [](ZIRK::DSP &) {}},
        {"to 5.1", ZIRK_DSP_TYPE_CHANNELMIX,
         [](ZIRK::DSP &unit) { unit.setParameterInt(ZIRK_DSP_CHANNELMIX_OUTPUT_FORMAT, 4); }, true},
        {"to mono", ZIRK_DSP_TYPE_CHANNELMIX,
         [](ZIRK::DSP &unit) { unit.setParameterInt(ZIRK_DSP_CHANNELMIX_OUTPUT_FORMAT, 1); }}};
    struct Treatment // what the host does with the unit
    {
        const char *name;
        int fades; // number of fades that the mixer makes for each unit
        void (*apply)(ZIRK::DSP &unit, ZIRK::ChannelControl &chain, int unitIndex, ZIRK::ChannelGroup &otherGroup);
    };
    const Treatment treatments[] = {
        {"released", 1,
         [](ZIRK::DSP &unit, ZIRK::ChannelControl &chain, int, ZIRK::ChannelGroup &)
         {
             EXPECT_EQ(chain.removeDSP(&unit), ZIRK_OK);
             EXPECT_EQ(unit.release(), ZIRK_OK);
         }},
        {"put back", 2,
         [](ZIRK::DSP &unit, ZIRK::ChannelControl &chain, int unitIndex, ZIRK::ChannelGroup &)
         {
             for (const int newIndex : {int(ZIRK_CHANNELCONTROL_DSP_TAIL), unitIndex})
             {
                 EXPECT_EQ(chain.removeDSP(&unit), ZIRK_OK);
                 EXPECT_EQ(chain.addDSP(newIndex, &unit), ZIRK_OK);
             }
         }},
        {"moved", 2, [](ZIRK::DSP &unit, ZIRK::ChannelControl &, int, ZIRK::ChannelGroup &otherGroup) {
             EXPECT_EQ(otherGroup.addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, &unit), ZIRK_OK);
         }}};

    for (const UnitKind &kind : kinds)
        for (const Treatment &treatment : treatments)
            for (int controlIndex = 0; controlIndex < 3; ++controlIndex) // the channel, its group, the master group
                // The chain also has a fader and two neutral units. The tested unit can have any position among them.
                for (int unitIndex = 0; unitIndex < 4; ++unitIndex)
                    for (const int unitCount : {1, 2})
                    {
                        if (kind.clicksWhenAdded && treatment.fades > 1)
                            continue;
                        SCOPED_TRACE(testing::Message()
                                     << kind.name << " " << treatment.name << ", chain " << controlIndex << ", place "
                                     << unitIndex << ", units " << unitCount);
                        OfflineEngine engine;
                        ZIRK::ChannelGroup *master = nullptr, *group = nullptr, *otherGroup = nullptr;
                        ASSERT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
                        ASSERT_EQ(engine->createChannelGroup("group", &group), ZIRK_OK);
                        ASSERT_EQ(engine->createChannelGroup("elsewhere", &otherGroup), ZIRK_OK);
                        ZIRK::Channel *channel = engine.play(engine.sound(mono(sine(200, 48000, 48000, 0.5f))));
                        ASSERT_EQ(channel->setChannelGroup(group), ZIRK_OK);
                        ZIRK::ChannelControl *const controls[] = {channel, group, master};
                        std::vector<ZIRK::DSP *> chainUnits(2 + unitCount); // two neutral units, then the tested ones
                        for (size_t i = 0; i < chainUnits.size(); ++i)
                        {
                            ASSERT_EQ(engine->createDSPByType(i < 2 ? ZIRK_DSP_TYPE_MIXER : kind.type, &chainUnits[i]),
                                      ZIRK_OK);
                            if (i >= 2)
                                kind.setParameters(*chainUnits[i]);
                            ASSERT_EQ(controls[controlIndex]->addDSP(i < 2 ? 0 : unitIndex, chainUnits[i]), ZIRK_OK);
                        }

                        float lastSample = engine.renderBlocks(4 + unitIndex).left().back(), maxStep = 0;
                        for (int i = 0; i < unitCount; ++i)
                            treatment.apply(*chainUnits[2 + i], *controls[controlIndex], unitIndex, *otherGroup);
                        for (const float sample : engine.renderBlocks(3).left())
                            maxStep = std::max(maxStep, std::abs(sample - std::exchange(lastSample, sample)));
                        EXPECT_LE(maxStep, 0.0132f + float(treatment.fades * unitCount) / 64);
                    }
}

// A unit that changes nothing is removed from the chain. The sound must stay the same, also if the mixer has fewer
// speakers than the sound has channels.
TEST(ChainRemoval, RemovingANeutralUnitIsNotHeard)
{
    for (const ZIRK_SPEAKERMODE mode : {ZIRK_SPEAKERMODE_MONO, ZIRK_SPEAKERMODE_STEREO, ZIRK_SPEAKERMODE_QUAD})
        for (const int channels : {1, 2, 4, 6})
        {
            SCOPED_TRACE(testing::Message() << channels << " channels in mode " << mode);
            OfflineEngine engine({.speakermode = mode});
            ZIRK::Channel *channel = engine.play(engine.sound({constant(0.2f, 10 * kBlock * channels), channels}));
            ZIRK::DSP *unit = nullptr;
            ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_MIXER, &unit), ZIRK_OK);
            ASSERT_EQ(channel->addDSP(0, unit), ZIRK_OK);
            const Samples before = engine.renderBlocks(2).samples;
            EXPECT_EQ(channel->removeDSP(unit), ZIRK_OK);
            EXPECT_LT(difference(engine.renderBlocks(2).samples, before), 1e-5f);
            EXPECT_EQ(unit->release(), ZIRK_OK);
        }
}

// The host stops a sound that has a filter, and immediately starts a silent sound, perhaps on the same channel. From
// then on, nothing must be heard of the stopped sound.
TEST(ChainEnd, NothingOfAStoppedSoundIsHeardInTheNextSound)
{
    OfflineEngine engine;
    ZIRK::DSP *filter = nullptr;
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_LOWPASS_SIMPLE, &filter), ZIRK_OK);
    const Samples ones = constant(1, 10 * kBlock);
    ZIRK::Channel *music = engine.play(engine.sound(stereo(ones, ones)));
    ASSERT_EQ(music->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, filter), ZIRK_OK);
    engine.renderBlocks(4);
    EXPECT_EQ(music->stop(), ZIRK_OK);
    engine.play(engine.sound(stereo(silence(kBlock), silence(kBlock))));
    EXPECT_EQ(engine.renderBlocks(1).left(), silence(kBlock));
    EXPECT_EQ(filter->release(), ZIRK_OK);
}

// A loud sound ended a few blocks ago. Now a unit is added at the head of the master group, and removed again. Neither
// change must be heard.
TEST(ChainRemoval, AnEndedSoundIsNotHeardAgain)
{
    OfflineEngine engine;
    ZIRK::ChannelGroup *master = nullptr;
    ZIRK::DSP *filter = nullptr;
    ASSERT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_LOWPASS, &filter), ZIRK_OK);
    engine.play(engine.sound(stereo(constant(1, 2 * kBlock + 100), constant(1, 2 * kBlock + 100))));
    engine.renderBlocks(5);
    EXPECT_EQ(master->addDSP(0, filter), ZIRK_OK);
    EXPECT_EQ(engine.renderBlocks(2).left(), silence(2 * kBlock));
    EXPECT_EQ(master->removeDSP(filter), ZIRK_OK);
    EXPECT_EQ(engine.renderBlocks(2).left(), silence(2 * kBlock));
    EXPECT_EQ(filter->release(), ZIRK_OK);
}

// Renders blocks, and returns the largest difference between two successive samples of the left speaker. `lastSample`
// must be the sample before these blocks. The function sets it to the last sample of these blocks.
static float largestStep(OfflineEngine &engine, int blocks, float &lastSample)
{
    float maxStep = 0;
    for (const float sample : engine.renderBlocks(blocks).left())
        maxStep = std::max(maxStep, std::abs(sample - std::exchange(lastSample, sample)));
    return maxStep;
}

// When a mono sound is panned for the first time, the input of the effect after the fader changes from one channel to
// two. When a unit that mixes down to mono is bypassed, the units after that one get two channels, too. Neither change
// must click. A tone with amplitude 0.5 changes by 0.0131 at most from one sample to the next. Up to three ramps over
// 64 samples are added to that: the ramps of the level, of the effect's input, and of the effect's output.
TEST(ChainFormat, AFirstPanOrADownmixToMonoDoesNotClick)
{
    for (const ZIRK_DSP_TYPE type : {ZIRK_DSP_TYPE_THREE_EQ, ZIRK_DSP_TYPE_ECHO, ZIRK_DSP_TYPE_CHANNELMIX})
    {
        SCOPED_TRACE(type);
        const bool isDownmix = type == ZIRK_DSP_TYPE_CHANNELMIX;
        OfflineEngine engine;
        const Samples tone = sine(200, 48000, 48000, 0.5f);
        ZIRK::Channel *channel = engine.play(engine.sound(isDownmix ? stereo(tone, silence(48000)) : mono(tone)));
        ZIRK::DSP *unit = nullptr;
        ASSERT_EQ(engine->createDSPByType(type, &unit), ZIRK_OK);
        if (isDownmix)
            unit->setParameterInt(ZIRK_DSP_CHANNELMIX_OUTPUT_FORMAT, 1);
        EXPECT_EQ(channel->addDSP(0, unit), ZIRK_OK);
        float lastSample = engine.renderBlocks(8).left().back();
        for (const bool isPannedOrBypassed : {true, false})
        {
            EXPECT_EQ(isDownmix            ? unit->setBypass(isPannedOrBypassed)
                      : isPannedOrBypassed ? channel->setPan(0.3f)
                                           : channel->setPan(0),
                      ZIRK_OK);
            EXPECT_LT(largestStep(engine, 8, lastSample), 0.0132f + 3 * 0.5f * 1.5f / 64) << isPannedOrBypassed;
        }
        EXPECT_EQ(channel->removeDSP(unit), ZIRK_OK);
        EXPECT_EQ(unit->release(), ZIRK_OK);
    }
}

// The unit silences the sound at each of these places.
TEST_F(Chain, AUnitThatMovesSeveralTimesBetweenTwoBlocksNeverLetsTheSoundPass)
{
    MultiplyAdd silence = {0, 0};
    ZIRK::DSP *const silencer = createUnit(silence);
    ZIRK::ChannelGroup *group = nullptr, *master = nullptr;
    ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
    ASSERT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
    EXPECT_EQ(channel->setChannelGroup(group), ZIRK_OK);
    EXPECT_EQ(group->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, silencer), ZIRK_OK);
    EXPECT_EQ(renderLevel(), 0);
    EXPECT_EQ(channel->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, silencer), ZIRK_OK);
    EXPECT_EQ(master->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, silencer), ZIRK_OK);
    EXPECT_EQ(master->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, silencer), ZIRK_OK);
    EXPECT_EQ(peak(engine.renderBlocks(1).left()), 0);
    EXPECT_EQ(master->removeDSP(silencer), ZIRK_OK);
    EXPECT_EQ(group->release(), ZIRK_OK);
}

// The fader pans the sound, so a unit that moves past the fader gets another signal, with another number of channels.
TEST(ChainMove, MovingAUnitPastAPannedFaderDoesNotClick)
{
    for (const ZIRK_DSP_TYPE type : {ZIRK_DSP_TYPE_FADER, ZIRK_DSP_TYPE_ECHO, ZIRK_DSP_TYPE_FFT})
        for (const bool is3D : {false, true})
        {
            SCOPED_TRACE(testing::Message() << "type " << type << (is3D ? " in 3D" : " with a pan"));
            constexpr ZIRK_VECTOR kPosition = {0.5f, 0, 0.3f};
            OfflineEngine engine;
            const Samples tone = sine(100, 48000, 48000, 0.5f);
            ZIRK::Channel *channel = engine.play(engine.sound(mono(tone), 48000, is3D ? ZIRK_3D : ZIRK_2D));
            EXPECT_EQ(is3D ? channel->set3DAttributes(&kPosition, nullptr) : channel->setPan(0.3f), ZIRK_OK);
            ZIRK::DSP *unit = nullptr;
            ASSERT_EQ(engine->createDSPByType(type, &unit), ZIRK_OK);
            EXPECT_EQ(channel->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, unit), ZIRK_OK);
            float lastSample = engine.renderBlocks(8).left().back();
            for (const int unitIndex : {ZIRK_CHANNELCONTROL_DSP_TAIL, ZIRK_CHANNELCONTROL_DSP_HEAD})
            {
                EXPECT_EQ(channel->setDSPIndex(unit, unitIndex), ZIRK_OK);
                // The tone itself changes by 0.0066 at most.
                EXPECT_LT(largestStep(engine, 8, lastSample), 0.0066f + 0.5f * 1.5f / 64) << unitIndex;
            }
            EXPECT_EQ(channel->removeDSP(unit), ZIRK_OK);
            EXPECT_EQ(unit->release(), ZIRK_OK);
        }
}

// The host has connected an oscillator to a mixer unit. The oscillator's tone must continue without a click while the
// host moves the mixer unit in the chain.
TEST(ChainMove, MovingAMixerUnitThatAHostFeedsDoesNotClick)
{
    OfflineEngine engine;
    ZIRK::ChannelGroup *group = nullptr;
    ZIRK::DSP *mixer = nullptr, *tone = nullptr;
    ASSERT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_MIXER, &mixer), ZIRK_OK);
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_OSCILLATOR, &tone), ZIRK_OK);
    EXPECT_EQ(tone->setParameterFloat(ZIRK_DSP_OSCILLATOR_FREQUENCY, 100), ZIRK_OK);
    EXPECT_EQ(tone->setActive(true), ZIRK_OK);
    EXPECT_EQ(mixer->addInput(tone), ZIRK_OK);
    EXPECT_EQ(group->addDSP(0, mixer), ZIRK_OK);
    float lastSample = engine.renderBlocks(8).left().back();
    for (int i = 1; i < 9; ++i)
    {
        EXPECT_EQ(group->setDSPIndex(mixer, i % 2), ZIRK_OK);
        EXPECT_LT(largestStep(engine, 3, lastSample), 0.0132f + 1.5f / 64) << i;
    }
    EXPECT_EQ(group->release(), ZIRK_OK);
    EXPECT_EQ(mixer->release(), ZIRK_OK);
    EXPECT_EQ(tone->release(), ZIRK_OK);
}

// For players who hear with one ear, a game can mix everything down to mono, in a group or in the master group.
TEST(ChainFormat, SwitchingTheMixToMonoDoesNotClick)
{
    for (const bool isMaster : {true, false})
    {
        OfflineEngine engine;
        ZIRK::ChannelGroup *group = nullptr;
        ZIRK::DSP *unit = nullptr;
        EXPECT_EQ(isMaster ? engine->getMasterChannelGroup(&group) : engine->createChannelGroup("", &group), ZIRK_OK);
        ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_CHANNELMIX, &unit), ZIRK_OK);
        ZIRK::Channel *channel = engine.play(engine.sound(stereo(constant(0.2f, 48000), constant(0.4f, 48000))));
        EXPECT_EQ(channel->setChannelGroup(group), ZIRK_OK);
        EXPECT_EQ(group->addDSP(0, unit), ZIRK_OK);
        float lastSample = engine.renderBlocks(8).left().back();
        for (const auto change :
             {+[](ZIRK::DSP *dsp) { return dsp->setParameterInt(0, 1); }, // output format: mono
              +[](ZIRK::DSP *dsp) { return dsp->setBypass(true); },
              +[](ZIRK::DSP *dsp) { return dsp->setBypass(false); },
              +[](ZIRK::DSP *dsp) { return dsp->setParameterInt(0, 0); }}) // output format: as the input
        {
            EXPECT_EQ(change(unit), ZIRK_OK);
            EXPECT_LT(largestStep(engine, 8, lastSample), 0.3f * 1.5f / 64) << isMaster;
        }
        EXPECT_NEAR(lastSample, 0.2f, 1e-6f);
        EXPECT_EQ(group->removeDSP(unit), ZIRK_OK);
        EXPECT_EQ(unit->release(), ZIRK_OK);
    }
}

// A mono sound plays in a group with effects, which is inside a 3D group. When the inner group is panned for the first
// time, its output changes from one channel to six. This must not click.
TEST(ChainFormat, AFirstPanInA3DGroupDoesNotClick)
{
    for (const size_t unitCount : {1, 2})
    {
        OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_5POINT1});
        ZIRK::ChannelGroup *world = nullptr, *innerGroup = nullptr;
        const ZIRK_VECTOR left = {-1, 0, 0.5f};
        EXPECT_EQ(engine->createChannelGroup("", &world), ZIRK_OK);
        EXPECT_EQ(engine->createChannelGroup("", &innerGroup), ZIRK_OK);
        EXPECT_EQ(world->addGroup(innerGroup), ZIRK_OK);
        EXPECT_EQ(world->setMode(ZIRK_3D), ZIRK_OK);
        EXPECT_EQ(world->set3DAttributes(&left, nullptr), ZIRK_OK);
        ZIRK::Channel *channel = engine.play(engine.sound(mono(sine(200, 48000, 48000, 0.5f))));
        EXPECT_EQ(channel->setChannelGroup(innerGroup), ZIRK_OK);
        std::vector<ZIRK::DSP *> units(unitCount);
        for (ZIRK::DSP *&unit : units)
        {
            ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_THREE_EQ, &unit), ZIRK_OK);
            EXPECT_EQ(innerGroup->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, unit), ZIRK_OK);
        }
        engine.renderBlocks(8);
        float lastSample = engine.renderBlocks(1).left().back();
        EXPECT_EQ(innerGroup->setPan(-0.6f), ZIRK_OK);
        EXPECT_LT(largestStep(engine, 8, lastSample), 0.0132f + 0.5f * 1.5f / 64) << unitCount;
        for (ZIRK::DSP *unit : units)
        {
            EXPECT_EQ(innerGroup->removeDSP(unit), ZIRK_OK);
            EXPECT_EQ(unit->release(), ZIRK_OK);
        }
    }
}

// A thump is a click with low frequencies. The test finds it in the mean of eight samples. Eight samples are one period
// of the tone. So their mean is 0 while the level is constant, and at most 0.01 while the level is ramped over 64
// samples.
TEST(ChainFormat, AFirstPanOfABrightToneDoesNotThump)
{
    for (const ZIRK_DSP_TYPE type : {ZIRK_DSP_TYPE_LOWPASS, ZIRK_DSP_TYPE_MULTIBAND_EQ, ZIRK_DSP_TYPE_COMPRESSOR,
                                     ZIRK_DSP_TYPE_CHORUS, ZIRK_DSP_TYPE_FLANGE})
        for (const int skippedFrames : {0, 1, 2, 3})
        {
            OfflineEngine engine;
            Samples tone = sine(6000, 48000, 48000, 0.5f);
            tone.erase(tone.begin(), tone.begin() + skippedFrames);
            ZIRK::Channel *channel = engine.play(engine.sound(mono(tone)));
            ZIRK::DSP *unit = nullptr;
            ASSERT_EQ(engine->createDSPByType(type, &unit), ZIRK_OK);
            EXPECT_EQ(channel->addDSP(0, unit), ZIRK_OK);
            engine.renderBlocks(8);
            EXPECT_EQ(channel->setPan(0.3f), ZIRK_OK);
            const Samples heard = engine.renderBlocks(2).left();
            for (size_t i = 8; i <= heard.size(); ++i)
                ASSERT_NEAR(std::accumulate(heard.data() + i - 8, heard.data() + i, 0.0f) / 8, 0, 0.02f)
                    << type << ", " << skippedFrames;
            EXPECT_EQ(channel->removeDSP(unit), ZIRK_OK);
            EXPECT_EQ(unit->release(), ZIRK_OK);
        }
}

// Another sound takes the tone's channel, or the host moves the tone to a silent group. The tone must then fade out as
// a tone: the mean of eight samples, which are one period, stays near 0. If the engine faded out a constant with the
// value of the last sample, the mean would be up to 0.5.
TEST(ChainEnd, CuttingOffABrightToneDoesNotThump)
{
    using Format = std::pair<int, ZIRK_SPEAKERMODE>;
    for (const auto &[channels, speakers] :
         {Format{1, ZIRK_SPEAKERMODE_STEREO}, Format{2, ZIRK_SPEAKERMODE_STEREO}, Format{6, ZIRK_SPEAKERMODE_STEREO},
          Format{2, ZIRK_SPEAKERMODE_7POINT1POINT4}})
        for (const bool isChannelStolen : {true, false})
            for (const int skippedFrames : {0, 1, 2, 3})
            {
                OfflineEngine engine({.speakermode = speakers, .maxChannels = 1});
                const Samples left = sine(6000, 48000, 10 * kBlock, 0.5f);
                Signal tone{Samples(left.size() * size_t(channels)), channels};
                for (size_t i = size_t(skippedFrames); i < left.size(); ++i)
                    tone.samples[(i - size_t(skippedFrames)) * size_t(channels)] = left[i];
                ZIRK::Channel *channel = engine.play(engine.sound(tone));
                engine.renderBlocks(4);
                ZIRK::ChannelGroup *silentGroup = nullptr;
                EXPECT_EQ(engine->createChannelGroup("", &silentGroup), ZIRK_OK);
                EXPECT_EQ(silentGroup->setVolume(0), ZIRK_OK);
                if (isChannelStolen)
                    engine.play(engine.sound(mono(silence(kBlock))));
                else
                    EXPECT_EQ(channel->setChannelGroup(silentGroup), ZIRK_OK);
                const Samples heard = engine.renderBlocks(2).left();
                EXPECT_GT(std::abs(heard[1]) + std::abs(heard[2]), 0.1f); // the tone fades out
                for (size_t i = 8; i <= heard.size(); ++i)
                    ASSERT_NEAR(std::accumulate(heard.data() + i - 8, heard.data() + i, 0.0f) / 8, 0, 0.1f)
                        << channels << ", " << speakers << ", " << isChannelStolen << ", " << skippedFrames;
                EXPECT_EQ(silentGroup->release(), ZIRK_OK);
            }
}

// A tone that is cut off must continue as the same tone while it fades out. The test cuts it off at different phases.
TEST(ChainEnd, TheFadeOutOfAToneContinuesItsWave)
{
    for (const int frequency : {1000, 2000, 3000, 6000})
        for (const size_t skippedFrames : {0, 3, 6, 9, 12, 15, 18, 21})
        {
            OfflineEngine engine;
            Samples tone = sine(frequency, 48000, 10 * kBlock, 0.5f);
            tone.erase(tone.begin(), tone.begin() + long(skippedFrames));
            ZIRK::Channel *channel = engine.play(engine.sound(stereo(tone, tone)));
            engine.renderBlocks(4);
            ZIRK::ChannelGroup *silentGroup = nullptr;
            EXPECT_EQ(engine->createChannelGroup("", &silentGroup), ZIRK_OK);
            EXPECT_EQ(silentGroup->setVolume(0), ZIRK_OK);
            EXPECT_EQ(channel->setChannelGroup(silentGroup), ZIRK_OK);
            const Samples heard = engine.renderBlocks(1).left();
            for (size_t i = 0; i < heard.size(); ++i)
            {
                const float remaining = std::max(63 - float(i), 0.0f) / 64,
                            gain = remaining * remaining * (3 - 2 * remaining);
                ASSERT_NEAR(heard[i], tone[4 * kBlock + i] * gain, 0.001f)
                    << frequency << ", " << skippedFrames << ", " << i;
            }
            EXPECT_EQ(silentGroup->release(), ZIRK_OK);
        }
}

// A sound ends without a click, because its samples end at 0 or because the host fades it out. After this end, a
// low-pass in the sound's channel still outputs a tail. The tail must not be cut off.
TEST(ChainEnd, AFilterRingsOutAfterItsSound)
{
    Samples tone;
    for (int i = 0; i < 400 * 10; ++i)
        tone.push_back(0.4f - 0.4f * std::cos(float(i) * 2 * std::numbers::pi_v<float> / 400));
    for (const bool isFadedByHost : {false, true})
        // in samples, so that the sound ends at different positions in a block
        for (const int delay : {0, 100, 200, 300, 400, 500})
        {
            SCOPED_TRACE(testing::Message() << isFadedByHost << " " << delay);
            OfflineEngine engine;
            ZIRK::Channel *channel = engine.playPaused(engine.sound(mono(tone)));
            ZIRK::DSP *filter = nullptr;
            ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_LOWPASS, &filter), ZIRK_OK);
            filter->setParameterFloat(ZIRK_DSP_LOWPASS_CUTOFF_FREQ, 200);
            EXPECT_EQ(channel->addDSP(0, filter), ZIRK_OK);
            uint64_t now = 0;
            EXPECT_EQ(channel->getDSPClock(nullptr, &now), ZIRK_OK);
            const uint64_t start = now + 512 + uint64_t(delay), end = start + 2000;
            if (isFadedByHost)
            {
                channel->setFadePointRamp(end, 0);
            }
            EXPECT_EQ(channel->setDelay(start, isFadedByHost ? end : 0), ZIRK_OK);
            EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
            float lastSample = 0;
            // The tone itself changes by 0.4 * 2 pi / 400 = 0.0063 at most from one sample to the next.
            EXPECT_LT(largestStep(engine, 14, lastSample), 0.0063f + 0.8f * 1.5f / 64);
            EXPECT_EQ(lastSample, 0);
            EXPECT_EQ(filter->release(), ZIRK_OK);
        }
}

// A sound ends one sample before the end of a block, and the host stops its channel in the next update. The tail of the
// filter must still fade out without a click.
TEST(ChainEnd, AFilterRingsOutAfterAStop)
{
    OfflineEngine engine;
    ZIRK::Channel *channel = engine.playPaused(engine.sound(mono(constant(0.5f, 2 * kBlock - 1))));
    ZIRK::DSP *filter = nullptr;
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_LOWPASS, &filter), ZIRK_OK);
    filter->setParameterFloat(ZIRK_DSP_LOWPASS_CUTOFF_FREQ, 200);
    EXPECT_EQ(channel->addDSP(0, filter), ZIRK_OK);
    EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
    float lastSample = engine.renderBlocks(2).left().back();
    EXPECT_EQ(channel->stop(), ZIRK_OK);
    EXPECT_LT(largestStep(engine, 2, lastSample), 0.5f * 1.5f / 64);
    EXPECT_EQ(filter->release(), ZIRK_OK);
}

TEST_F(Chain, InvalidPositionsAndSystemUnitsAreRefused)
{
    MultiplyAdd neutral = {1, 0};
    ZIRK::DSP *unit = createUnit(neutral), *fader = nullptr, *found = nullptr;
    // At first, the chain only has the fader. So all these indices must find the fader.
    for (const int index :
         {0, ZIRK_CHANNELCONTROL_DSP_HEAD, ZIRK_CHANNELCONTROL_DSP_FADER, ZIRK_CHANNELCONTROL_DSP_TAIL})
    {
        EXPECT_EQ(channel->getDSP(index, &found), ZIRK_OK);
        EXPECT_TRUE(!fader || found == fader);
        fader = found;
    }
    EXPECT_EQ(channel->getDSP(1, &found), ZIRK_ERR_DSP_UNIT_MISSING);
    EXPECT_EQ(channel->addDSP(2, unit), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(channel->addDSP(0, fader), ZIRK_ERR_DSP_SYSTEM_OWNED);
    EXPECT_EQ(channel->removeDSP(unit), ZIRK_OK); // removes nothing, because the unit is not in the chain
    EXPECT_EQ(channel->addDSP(0, unit), ZIRK_OK);
    EXPECT_EQ(channel->removeDSP(fader), ZIRK_ERR_DSP_SYSTEM_OWNED);
    EXPECT_EQ(unit->release(), ZIRK_ERR_DSP_STILL_LINKED);
    int count = 0;
    EXPECT_EQ(channel->getNumDSPs(&count), ZIRK_OK);
    EXPECT_EQ(count, 2);
}

TEST_F(Chain, AUnitThatIsAddedElsewhereIsRemovedFromItsOldChain)
{
    MultiplyAdd twice = {2, 0};
    ZIRK::DSP *unit = createUnit(twice);
    ZIRK::ChannelGroup *master = nullptr;
    engine->getMasterChannelGroup(&master);
    EXPECT_EQ(channel->addDSP(0, unit), ZIRK_OK);
    EXPECT_EQ(master->addDSP(2, unit), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(renderLevel(), 2); // the unit stays in the channel when the group refuses it
    EXPECT_EQ(master->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, unit), ZIRK_OK);
    int count = 0;
    EXPECT_EQ(channel->getNumDSPs(&count), ZIRK_OK);
    EXPECT_EQ(count, 1);
    EXPECT_EQ(renderLevel(), 2);
    EXPECT_EQ(master->removeDSP(unit), ZIRK_OK);
}

TEST_F(Chain, AUnitCanDeclareAnOverallGainWithoutReturningOne)
{
    ZIRK_DSP_PARAMETER_DESC gain = {.type = ZIRK_DSP_PARAMETER_TYPE_DATA,
                                    .datadesc = {ZIRK_DSP_PARAMETER_DATA_TYPE_OVERALLGAIN}};
    ZIRK_DSP_PARAMETER_DESC *parameters[] = {&gain};
    ZIRK_DSP_DESCRIPTION description = {};
    description.sdkversion = ZIRK_DSP_SDK_VERSION;
    description.numparameters = 1;
    description.paramdesc = parameters;
    ZIRK::DSP *dsp = nullptr;
    EXPECT_EQ(engine->createDSP(&description, &dsp), ZIRK_OK);
    units.push_back(dsp);
    EXPECT_EQ(channel->setPaused(true), ZIRK_OK);
    EXPECT_EQ(channel->addDSP(0, dsp), ZIRK_OK);
    EXPECT_EQ(channel->setVolume(0.5f), ZIRK_OK);
    EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
    EXPECT_EQ(renderLevel(), 0.5f);
}

TEST_F(Chain, TheMasterGroupsFaderCanMove)
{
    MultiplyAdd twice = {2, 1};
    ZIRK::DSP *unit = createUnit(twice), *fader = nullptr, *head = nullptr;
    ZIRK::ChannelGroup *master = nullptr;
    engine->getMasterChannelGroup(&master);
    EXPECT_EQ(master->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, unit), ZIRK_OK);
    EXPECT_EQ(master->getDSP(ZIRK_CHANNELCONTROL_DSP_FADER, &fader), ZIRK_OK);
    master->setVolume(0.5f);
    EXPECT_EQ(renderLevel(), (1 * 2 + 1) * 0.5f);
    EXPECT_EQ(master->setDSPIndex(fader, ZIRK_CHANNELCONTROL_DSP_TAIL), ZIRK_OK);
    EXPECT_EQ(master->getDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, &head), ZIRK_OK);
    EXPECT_EQ(head, unit);
    EXPECT_EQ(renderLevel(), 1 * 0.5f * 2 + 1);
    EXPECT_EQ(master->removeDSP(unit), ZIRK_OK);
}

TEST_F(Chain, ReleasingAGroupRemovesTheHostsUnits)
{
    MultiplyAdd twice = {2, 0};
    ZIRK::DSP *unit = createUnit(twice);
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(engine->createChannelGroup("short", &group), ZIRK_OK);
    EXPECT_EQ(group->addDSP(0, unit), ZIRK_OK);
    EXPECT_EQ(group->release(), ZIRK_OK);
    // TearDown checks that the unit can be released.
}

// A unit is removed from the tail of a group's chain, or moves from there to the head. Afterwards, occlusion must still
// be able to mute the channels in the group.
TEST_F(Chain, OcclusionStillMutesAChannelAfterItsGroupsUnitsChange)
{
    MultiplyAdd neutral = {1, 0};
    for (const bool isRemoved : {true, false})
    {
        SCOPED_TRACE(isRemoved);
        ZIRK::ChannelGroup *group = nullptr;
        ZIRK::Channel *occluded = nullptr;
        ASSERT_EQ(engine->createChannelGroup("world", &group), ZIRK_OK);
        ZIRK::DSP *effect = createUnit(neutral);
        EXPECT_EQ(group->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, effect), ZIRK_OK);
        ZIRK::Sound *sound = engine.sound(mono(constant(1, 100 * kBlock)), 48000, ZIRK_3D);
        ASSERT_EQ(engine->playSound(sound, group, false, &occluded), ZIRK_OK);
        const float levelOfBoth = renderLevel();
        EXPECT_EQ(isRemoved ? group->removeDSP(effect) : group->setDSPIndex(effect, 0), ZIRK_OK);
        EXPECT_EQ(renderLevel(), levelOfBoth);
        EXPECT_EQ(occluded->set3DOcclusion(1, 1), ZIRK_OK);
        EXPECT_EQ(renderLevel(), 1); // only the sound that SetUp has started is still heard
        EXPECT_EQ(occluded->stop(), ZIRK_OK);
        EXPECT_EQ(group->release(), ZIRK_OK);
    }
}

TEST_F(Chain, AddingAUnitKeepsTheDSPClock)
{
    MultiplyAdd neutral = {1, 0};
    ZIRK::ChannelGroup *master = nullptr;
    engine->getMasterChannelGroup(&master);
    for (ZIRK::ChannelControl *control : std::initializer_list<ZIRK::ChannelControl *>{channel, master})
    {
        uint64_t before = 0, after = 0;
        engine.renderBlocks(3);
        control->getDSPClock(&before, nullptr);
        EXPECT_EQ(control->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, createUnit(neutral)), ZIRK_OK);
        control->getDSPClock(&after,
                             nullptr); // must not change, so that sounds start at the times that the host has planned
        EXPECT_EQ(after, before);
        EXPECT_EQ(control->removeDSP(nullptr), ZIRK_OK);
    }
}

TEST_F(Chain, APlannedEndStaysExactWhenAUnitIsAddedAtTheHead)
{
    MultiplyAdd neutral = {1, 0};
    uint64_t clock = 0, parent = 0;
    channel->getDSPClock(&clock, &parent);
    channel->setDelay(0, parent + 700, false);
    EXPECT_EQ(channel->addDSP(0, createUnit(neutral)), ZIRK_OK);
    const Samples out = engine.renderBlocks(2).left();
    EXPECT_EQ(Samples(out.begin(), out.begin() + 700), constant(1, 700));
    EXPECT_EQ(Samples(out.begin() + 700, out.end()), silence(2 * kBlock - 700));
}
} // namespace

// Units without a query callback run all the time, also while nothing plays and the number of channels is not known
// yet. The first sound must still begin with its full attack.
TEST(FirstSound, KeepsItsAttackWithUnitsThatRunAllTheTime)
{
    static const auto halve = [](const float *in, float *out, unsigned int length, int channels)
    { std::transform(in, in + length * unsigned(channels), out, [](float sample) { return sample / 2; }); };
    ZIRK_DSP_DESCRIPTION descriptions[2] = {};
    descriptions[0].read = [](ZIRK_DSP_STATE *, float *in, float *out, unsigned int length, int channels, int *)
    {
        halve(in, out, length, channels);
        return ZIRK_OK;
    };
    descriptions[1].numinputbuffers = descriptions[1].numoutputbuffers = 1;
    descriptions[1].process = [](ZIRK_DSP_STATE *, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *in,
                                 ZIRK_DSP_BUFFER_ARRAY *out, bool, ZIRK_DSP_PROCESS_OPERATION operation)
    {
        if (operation == ZIRK_DSP_PROCESS_PERFORM)
            halve(in->buffers[0], out->buffers[0], length, in->buffernumchannels[0]);
        return ZIRK_OK;
    };
    for (const ZIRK_DSP_DESCRIPTION &description : descriptions)
    {
        OfflineEngine engine;
        ZIRK::ChannelGroup *master = nullptr;
        ZIRK::DSP *units[3] = {};
        ASSERT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
        for (ZIRK::DSP *&unit : units)
        {
            engine.renderBlocks(1); // the last unit is added right before the sound starts
            EXPECT_EQ(engine->createDSP(&description, &unit), ZIRK_OK);
            EXPECT_EQ(
                master->addDSP(&unit == units ? ZIRK_CHANNELCONTROL_DSP_TAIL : ZIRK_CHANNELCONTROL_DSP_HEAD, unit),
                ZIRK_OK);
        }
        const Samples ones = constant(1, 2 * kBlock);
        engine.play(engine.sound(stereo(ones, ones)));
        const Signal out = engine.renderBlocks(1);
        EXPECT_EQ(out.left(), constant(0.125f, kBlock));
        EXPECT_EQ(out.right(), constant(0.125f, kBlock));
        engine.renderBlocks(4); // the sound has ended
        EXPECT_EQ(master->setVolume(0.5f), ZIRK_OK);
        engine.play(engine.sound(stereo(ones, ones)));
        EXPECT_EQ(engine.renderBlocks(1).left(), constant(0.0625f, kBlock));
        for (ZIRK::DSP *unit : units)
        {
            EXPECT_EQ(master->removeDSP(unit), ZIRK_OK);
            EXPECT_EQ(unit->release(), ZIRK_OK);
        }
    }
}
