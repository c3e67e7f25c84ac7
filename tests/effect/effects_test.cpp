// What every built-in unit must do. Each test with TEST_P runs once for each unit.
#include "effect/units.h"
#include "support/effect_rig.h"
#include "zirk_units.h"

#include <algorithm>
#include <atomic>
#include <random>
#include <thread>

static Signal noise(int frames, std::mt19937 &random)
{
    std::uniform_real_distribution<float> sample(-1, 1);
    Signal out;
    for (int i = 0; i < frames * 2; ++i)
        out.samples.push_back(sample(random));
    return out;
}

class EveryEffect : public testing::TestWithParam<const BuiltInUnit *>
{
protected:
    ZIRK_DSP_TYPE type() const { return ZIRK_DSP_TYPE(GetParam()->mType); }
    const ZIRK_DSP_DESCRIPTION &description() const { return *GetParam()->mDescription; }

    // Sets each parameter to a random value in its range, often to one of the ends.
    void setRandomParameters(EffectRig &rig, std::mt19937 &random) const
    {
        for (int i = 0; i < description().numparameters; ++i)
        {
            const ZIRK_DSP_PARAMETER_DESC &parameter = *description().paramdesc[i];
            const float unlimitedFraction = std::uniform_real_distribution<float>(-0.3f, 1.3f)(random);
            const float fraction = std::min(std::max(unlimitedFraction, 0.0f), 1.0f);
            if (parameter.type == ZIRK_DSP_PARAMETER_TYPE_FLOAT)
                rig->setParameterFloat(i, parameter.floatdesc.min +
                                              (parameter.floatdesc.max - parameter.floatdesc.min) * fraction);
            else if (parameter.type == ZIRK_DSP_PARAMETER_TYPE_INT)
                rig->setParameterInt(i, parameter.intdesc.min +
                                            int((parameter.intdesc.max - parameter.intdesc.min) * double(fraction)));
            else if (parameter.type == ZIRK_DSP_PARAMETER_TYPE_BOOL)
                rig->setParameterBool(i, fraction > 0.5f);
            else if (parameter.datadesc.datatype == ZIRK_DSP_PARAMETER_DATA_TYPE_SIDECHAIN)
            {
                ZIRK_DSP_PARAMETER_SIDECHAIN sidechain = {fraction > 0.5f};
                rig->setParameterData(i, &sidechain, sizeof sidechain);
            }
            else if (parameter.datadesc.datatype == ZIRK_DSP_PARAMETER_DATA_TYPE_3DATTRIBUTES_MULTI)
            {
                ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI attributes = {.numlisteners = 1};
                attributes.relative[0].position = {fraction, 0, 10};
                rig->setParameterData(i, &attributes, sizeof attributes);
            }
        }
    }
};

TEST_P(EveryEffect, StartsWithTheDefaultValuesOfItsParameters)
{
    EffectRig rig(type());
    rig.process(silence(512));
    for (int i = 0; i < description().numparameters; ++i)
    {
        const ZIRK_DSP_PARAMETER_DESC &parameter = *description().paramdesc[i];
        float floatValue;
        int intValue;
        bool boolValue;
        if (parameter.type == ZIRK_DSP_PARAMETER_TYPE_FLOAT)
        {
            EXPECT_EQ(rig->getParameterFloat(i, &floatValue, nullptr, 0), ZIRK_OK);
            EXPECT_EQ(floatValue, parameter.floatdesc.defaultvalue) << parameter.name;
        }
        if (parameter.type == ZIRK_DSP_PARAMETER_TYPE_INT)
        {
            EXPECT_EQ(rig->getParameterInt(i, &intValue, nullptr, 0), ZIRK_OK);
            const bool isReadOnly = rig->setParameterInt(i, intValue) == ZIRK_ERR_NOT_SUPPORTED;
            EXPECT_TRUE(isReadOnly || intValue == parameter.intdesc.defaultvalue) << parameter.name;
        }
        if (parameter.type == ZIRK_DSP_PARAMETER_TYPE_BOOL)
        {
            EXPECT_EQ(rig->getParameterBool(i, &boolValue, nullptr, 0), ZIRK_OK);
            EXPECT_EQ(boolValue, parameter.booldesc.defaultvalue) << parameter.name;
        }
    }
}

// The host may set any value at any time, for example by automation.
TEST_P(EveryEffect, OutputStaysFiniteWithAnyParameters)
{
    EffectRig rig(type());
    std::mt19937 random(3);
    for (int round = 0; round < 60; ++round)
    {
        setRandomParameters(rig, random);
        const Signal out = rig.process(round % 3 ? noise(1024, random) : Signal{silence(2048)});
        ASSERT_TRUE(std::isfinite(peak(out.samples))) << "round " << round;
    }
}

// The mixer must not allocate memory: a setter allocates all that the new setting needs before the mixer sees that
// setting.
TEST_P(EveryEffect, AllocatesNoMemoryInTheMixer)
{
    static int bytesBefore, mixedBlocks, allocations;
    mixedBlocks = allocations = 0;
    const auto checkMemory = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE callbackType, void *, void *, void *)
    {
        int bytesNow = 0;
        EXPECT_EQ(ZIRK_Memory_GetStats(&bytesNow, nullptr, false), ZIRK_OK);
        if (callbackType == ZIRK_SYSTEM_CALLBACK_PREMIX)
            bytesBefore = bytesNow;
        else if (++mixedBlocks)
            allocations += bytesNow != bytesBefore;
        return ZIRK_OK;
    };
    EffectRig rig(type());
    std::mt19937 random(3);
    rig.engine()->setCallback(checkMemory, ZIRK_SYSTEM_CALLBACK_PREMIX | ZIRK_SYSTEM_CALLBACK_POSTMIX);
    rig.play(noise(512 * 200, random));
    for (int round = 0; round < 60; ++round)
    {
        rig.render(512 * 3);
        EXPECT_EQ(allocations, 0) << "round " << round;
        EXPECT_EQ(mixedBlocks, 3 * (round + 1));
        setRandomParameters(rig, random);
    }
    rig.engine()->setCallback(nullptr, 0);
}

// The setters take no lock, although the mixer reads the parameters at the same time. The thread sanitizer finds data
// races here.
TEST_P(EveryEffect, HostCanSetParametersWhileItPlays)
{
    EffectRig rig(type());
    std::atomic<bool> isDone = false;
    std::thread host(
        [&]
        {
            for (std::mt19937 random(5); !isDone;)
                setRandomParameters(rig, random);
        });
    std::mt19937 random(3);
    for (int round = 0; round < 10; ++round)
        EXPECT_TRUE(std::isfinite(peak(rig.process(noise(4096, random)).samples))) << "round " << round;
    isDone = true;
    host.join();
}

// --- Each parameter at each end of its range, with the others at their defaults.

struct Setting
{
    int index;
    float value;
};

static void setParameter(EffectRig &rig, const Setting &setting)
{
    if (rig->setParameterFloat(setting.index, setting.value) != ZIRK_OK &&
        rig->setParameterInt(setting.index, int(setting.value)) != ZIRK_OK)
        rig->setParameterBool(setting.index, setting.value != 0);
}

// Returns the lowest and the highest value of each parameter. Parameters that are data structures are left out.
static std::vector<std::pair<Setting, Setting>> parameterRanges(const ZIRK_DSP_DESCRIPTION &unit)
{
    std::vector<std::pair<Setting, Setting>> ranges;
    for (int i = 0; i < unit.numparameters; ++i)
    {
        const ZIRK_DSP_PARAMETER_DESC &parameter = *unit.paramdesc[i];
        if (parameter.type == ZIRK_DSP_PARAMETER_TYPE_FLOAT)
            ranges.push_back({{i, parameter.floatdesc.min}, {i, parameter.floatdesc.max}});
        else if (parameter.type == ZIRK_DSP_PARAMETER_TYPE_INT)
            ranges.push_back({{i, float(parameter.intdesc.min)}, {i, float(parameter.intdesc.max)}});
        else if (parameter.type == ZIRK_DSP_PARAMETER_TYPE_BOOL)
            ranges.push_back({{i, 0}, {i, 1}});
    }
    return ranges;
}

// In a game, each event has its own effects, so many sounds are the first that an effect plays. Their attack must be
// the same as that of later sounds. Two units are different: the gain of a new tremolo rises from 0, and a new limiter
// starts as if it had just played a sound at full scale.
TEST_P(EveryEffect, PlaysItsFirstSoundLikeAnyOther)
{
    // These settings stop the units' oscillators, or let them complete a whole number of cycles during kSilenceFrames.
    // Otherwise, a later sound would meet another phase than the first one.
    static const std::pair<ZIRK_DSP_TYPE, Setting> kFixedSettings[] = {
        {ZIRK_DSP_TYPE_CHORUS, {ZIRK_DSP_CHORUS_RATE, 0}},
        {ZIRK_DSP_TYPE_FLANGE, {ZIRK_DSP_FLANGE_RATE, 0}},
        {ZIRK_DSP_TYPE_TREMOLO, {ZIRK_DSP_TREMOLO_FREQUENCY, 5}},
        {ZIRK_DSP_TYPE_NORMALIZE, {ZIRK_DSP_NORMALIZE_FADE_IN_TIME, 0}}};
    if (description().numinputbuffers == 0 || type() == ZIRK_DSP_TYPE_TREMOLO || type() == ZIRK_DSP_TYPE_LIMITER)
        return;
    Samples attack = sine(1000, 48000, 4096 + 12, 0.25f);
    attack.erase(attack.begin(), attack.begin() + 12); // the sound begins at a crest
    constexpr int kSilenceFrames = 76800;              // a whole number of blocks, and 8 cycles of the tremolo
    Samples silenceAndAttack = silence(kSilenceFrames);
    silenceAndAttack.insert(silenceAndAttack.end(), attack.begin(), attack.end());
    for (const auto &[low, high] : parameterRanges(description()))
        for (const Setting &setting : {low, high})
        {
            const auto render = [&](const Samples &sound)
            {
                EffectRig rig(type());
                setParameter(rig, setting);
                for (const auto &[unit, fixedSetting] : kFixedSettings)
                    if (unit == type())
                        setParameter(rig, fixedSetting);
                rig.engine().renderBlocks(1); // some settings take effect with an update
                const Samples out = rig.process(sound);
                return Samples(out.end() - 4096, out.end());
            };
            EXPECT_LT(difference(render(attack), render(silenceAndAttack)), 2e-3f)
                << description().paramdesc[setting.index]->name << " at " << setting.value;
        }
}

// A unit that has played a sound with other settings is reset. Then it must play the next sound like a new unit,
// whether it gets the new settings immediately before this sound or one block earlier.
TEST_P(EveryEffect, SoundsLikeANewUnitAfterAReset)
{
    if (description().numinputbuffers == 0)
        return;
    for (unsigned seed = 0; seed < 8; ++seed)
    {
        const auto render = [&](bool hasPlayed, int blocksBeforeSound)
        {
            EffectRig rig(type());
            std::mt19937 random(seed);
            const Signal oldSound = noise(512 * 20, random), sound = noise(512 * 20, random);
            rig.process(hasPlayed ? oldSound : Signal{silence(512 * 20 * 2)});
            rig.engine().renderBlocks(3 - blocksBeforeSound);
            EXPECT_EQ(rig->reset(), ZIRK_OK);
            setRandomParameters(rig, random);
            rig.engine().renderBlocks(blocksBeforeSound);
            return rig.process(sound).samples;
        };
        const Samples outputOfNewUnit = render(false, 1);
        for (const int blocksBeforeSound : {0, 1})
            EXPECT_LT(difference(render(true, blocksBeforeSound), outputOfNewUnit),
                      1e-4f * std::max(peak(outputOfNewUnit), 1.0f))
                << "seed " << seed << ", set " << blocksBeforeSound << " blocks before";
    }
}

// The host resets the unit in the middle of a sound. The output must crossfade to that of a new unit, wherever the unit
// is in the graph.
TEST_P(EveryEffect, AResetWhileItPlaysFadesToTheOutputOfANewUnit)
{
    if (description().numinputbuffers == 0)
        return;
    // Where the unit is in the graph.
    enum Place
    {
        GROUP,
        MASTER_GROUP,
        CONNECTED_TO_THE_MIX,
        PLAYED_ON_A_CHANNEL
    };
    const auto render = [&](Place place, float frequency, int blocksBeforeReset)
    {
        OfflineEngine engine;
        ZIRK::ChannelGroup *master = nullptr, *group = nullptr;
        ZIRK::DSP *unit = nullptr, *source = nullptr, *mix = nullptr;
        EXPECT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
        EXPECT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
        EXPECT_EQ(engine->createDSPByType(type(), &unit), ZIRK_OK);
        EXPECT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_OSCILLATOR, &source), ZIRK_OK);
        EXPECT_EQ(source->setParameterFloat(ZIRK_DSP_OSCILLATOR_FREQUENCY, frequency), ZIRK_OK);
        if (place == GROUP || place == MASTER_GROUP)
        {
            EXPECT_EQ((place == GROUP ? group : master)->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, unit), ZIRK_OK);
            EXPECT_EQ(engine->playDSP(source, group, false, nullptr), ZIRK_OK);
        }
        else
        {
            EXPECT_EQ(unit->addInput(source), ZIRK_OK);
            EXPECT_EQ(source->setActive(true), ZIRK_OK);
            if (place == PLAYED_ON_A_CHANNEL)
            {
                EXPECT_EQ(engine->playDSP(unit, group, false, nullptr), ZIRK_OK);
            }
            else
            {
                EXPECT_EQ(master->getDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, &mix), ZIRK_OK);
                EXPECT_EQ(mix->addInput(unit), ZIRK_OK);
                EXPECT_EQ(unit->setActive(true), ZIRK_OK);
            }
        }
        Samples out = engine.renderBlocks(blocksBeforeReset).left();
        EXPECT_EQ(unit->reset(), ZIRK_OK);
        const Samples outAfterReset = engine.renderBlocks(4).left();
        out.insert(out.end(), outAfterReset.begin(), outAfterReset.end());
        EXPECT_EQ(group->release(), ZIRK_OK);
        return out;
    };
    // The state of these units depends on how the sound began, so their output after the reset differs a little more.
    const bool dependsOnStart = type() == ZIRK_DSP_TYPE_PITCHSHIFT || type() == ZIRK_DSP_TYPE_SFXREVERB;
    for (const Place place : {GROUP, MASTER_GROUP, CONNECTED_TO_THE_MIX, PLAYED_ON_A_CHANNEL})
    {
        Samples out = render(place, 375, 4); // each block contains four whole periods, so all blocks are equal
        EXPECT_LT(difference(Samples(out.begin() + 128, out.begin() + 2048), Samples(out.begin() + 2176, out.end())),
                  dependsOnStart ? 0.04f : 1e-3f)
            << place;
        out = render(place, 48000.0f / 2048, 5); // the reset happens at a crest of the tone
        float largestStep = 0;
        for (size_t i = 5 * 512; i < 5 * 512 + 128; ++i)
            largestStep = std::max(largestStep, std::abs(out[i] - out[i - 1]));
        EXPECT_LT(largestStep, 0.05f) << place;
    }
}

// A block with NaN or infinity, from a host's own unit or a feedback loop, must not stay in any unit's memory.
TEST_P(EveryEffect, RecoversFromABlockWithNaNOrInfinity)
{
    const auto render = [&](const Samples &sound) { return EffectRig(type()).process(sound); };
    const Samples validSound = sine(1000, 48000, 512 * 200, 0.25f), expected = render(validSound);
    for (const float invalidSample : {NAN, INFINITY, 3e38f})
    {
        Samples damagedSound = validSound;
        std::fill_n(damagedSound.begin() + 512 * 10, 512, invalidSample);
        const Samples out = render(damagedSound);
        EXPECT_LT(difference(Samples(out.end() - 512, out.end()), Samples(expected.end() - 512, expected.end())), 0.01f)
            << invalidSample;
        for (size_t i = 512 * 16; i < out.size(); ++i)
            ASSERT_TRUE(std::isfinite(out[i])) << invalidSample << ", " << i;
    }
}

TEST_P(EveryEffect, MovesToNewSettingsWithoutAClick)
{
    // These parameters jump to a new value, and may click. They change the kind of filter or the mode, or belong to
    // simple units. For most of them, zirk_units.h warns of the click.
    static const std::pair<ZIRK_DSP_TYPE, int> kJumpingParameters[] = {
        {ZIRK_DSP_TYPE_ITLOWPASS, ZIRK_DSP_ITLOWPASS_CUTOFF_FREQ},
        {ZIRK_DSP_TYPE_LOWPASS_SIMPLE, ZIRK_DSP_LOWPASS_SIMPLE_CUTOFF_FREQ},
        {ZIRK_DSP_TYPE_HIGHPASS_SIMPLE, ZIRK_DSP_HIGHPASS_SIMPLE_CUTOFF_FREQ},
        {ZIRK_DSP_TYPE_PARAMEQ, ZIRK_DSP_PARAMEQ_FREQUENCY_GAIN},
        {ZIRK_DSP_TYPE_PITCHSHIFT, ZIRK_DSP_PITCHSHIFT_FFT_SIZE},
        {ZIRK_DSP_TYPE_PITCHSHIFT, ZIRK_DSP_PITCHSHIFT_MAX_CHANNELS},
        {ZIRK_DSP_TYPE_THREE_EQ, ZIRK_DSP_THREE_EQ_SLOPE},
        {ZIRK_DSP_TYPE_NORMALIZE, ZIRK_DSP_NORMALIZE_FADE_IN_TIME},
        {ZIRK_DSP_TYPE_TRANSCEIVER, ZIRK_DSP_TRANSCEIVER_TRANSMIT_MODE}};
    const Samples tone = sine(100, 48000, 512 * 400, 0.5f);
    for (const auto &[low, high] : parameterRanges(description()))
    {
        if (std::count(std::begin(kJumpingParameters), std::end(kJumpingParameters), std::pair(type(), low.index)))
            continue;
        for (const auto &[from, to] : {std::pair(low, high), std::pair(high, low)})
        {
            EffectRig rig(type());
            setParameter(rig, from);
            rig.play(stereo(tone, tone));
            Samples out = rig.render(512 * 64).left(); // up to a crest of the tone
            setParameter(rig, to);
            const Samples rest = rig.render(512 * 300).left();
            out.insert(out.end(), rest.begin(), rest.end());
            // The largest difference between two successive samples in these blocks.
            const auto largestStep = [&](int firstBlock, int endBlock)
            {
                float largestStep = 0;
                for (int i = 512 * firstBlock; i < 512 * endBlock; ++i)
                    largestStep = std::max(largestStep, std::abs(out[i] - out[i - 1]));
                return largestStep;
            };
            // Compares the steps during the change with those of both settings: blocks 54 to 63 still play the old
            // setting, and blocks 350 to 363 the new one.
            EXPECT_LT(largestStep(64, 300), 3 * std::max(largestStep(54, 64), largestStep(350, 364)) + 0.02f)
                << description().paramdesc[from.index]->name << " from " << from.value << " to " << to.value;
        }
    }
}

INSTANTIATE_TEST_SUITE_P(All, EveryEffect, testing::ValuesIn(kBuiltInUnits),
                         [](const auto &test)
                         {
                             std::string name = test.param->mDescription->name;
                             std::erase_if(name, [](char c) { return !std::isalnum(c); });
                             return name;
                         });

TEST(Effects, ChangeTheirLevelsWithoutAClick)
{
    struct Setting
    {
        int index;
        float value;
    };
    const struct
    {
        ZIRK_DSP_TYPE type;
        Setting oldSetting;
        float newValue;
        std::vector<Setting> otherSettings;
    } cases[] = {
        {ZIRK_DSP_TYPE_COMPRESSOR, {ZIRK_DSP_COMPRESSOR_MAKE_UP_GAIN, 0}, 12, {}},
        {ZIRK_DSP_TYPE_ECHO, {ZIRK_DSP_ECHO_DRY_LEVEL, 0}, -80, {{ZIRK_DSP_ECHO_WET_LEVEL, -80}}},
        {ZIRK_DSP_TYPE_ECHO, {ZIRK_DSP_ECHO_WET_LEVEL, 0}, -80, {{ZIRK_DSP_ECHO_DRY_LEVEL, -80}}},
        {ZIRK_DSP_TYPE_ITECHO,
         {ZIRK_DSP_ITECHO_WET_DRY_MIX, 0},
         100,
         {{ZIRK_DSP_ITECHO_FEEDBACK, 0}, {ZIRK_DSP_ITECHO_LEFT_DELAY, 105}, {ZIRK_DSP_ITECHO_RIGHT_DELAY, 105}}},
        {ZIRK_DSP_TYPE_FLANGE, {ZIRK_DSP_FLANGE_MIX, 0}, 100, {{ZIRK_DSP_FLANGE_RATE, 1}}},
        {ZIRK_DSP_TYPE_CHORUS, {ZIRK_DSP_CHORUS_MIX, 0}, 100, {{ZIRK_DSP_CHORUS_DEPTH, 50}}},
        {ZIRK_DSP_TYPE_DISTORTION, {ZIRK_DSP_DISTORTION_LEVEL, 0}, 0.6f, {}},
        {ZIRK_DSP_TYPE_LIMITER, {ZIRK_DSP_LIMITER_CEILING, 0}, -12, {}},
        {ZIRK_DSP_TYPE_LIMITER, {ZIRK_DSP_LIMITER_MAXIMIZER_GAIN, 0}, 12, {}},
        {ZIRK_DSP_TYPE_NORMALIZE, {ZIRK_DSP_NORMALIZE_MAXIMUM_AMP, 2}, 1, {{ZIRK_DSP_NORMALIZE_FADE_IN_TIME, 0}}},
        {ZIRK_DSP_TYPE_SFXREVERB, {ZIRK_DSP_SFXREVERB_DRY_LEVEL, 0}, -80, {{ZIRK_DSP_SFXREVERB_WET_LEVEL, -80}}},
        {ZIRK_DSP_TYPE_SFXREVERB, {ZIRK_DSP_SFXREVERB_DRY_LEVEL, 0}, -80, {{ZIRK_DSP_SFXREVERB_WET_LEVEL, -40}}},
        {ZIRK_DSP_TYPE_SFXREVERB,
         {ZIRK_DSP_SFXREVERB_LOW_SHELF_GAIN, 12},
         -48,
         {{ZIRK_DSP_SFXREVERB_DRY_LEVEL, -80},
          {ZIRK_DSP_SFXREVERB_WET_LEVEL, -12},
          {ZIRK_DSP_SFXREVERB_EARLY_DELAY, 0},
          {ZIRK_DSP_SFXREVERB_EARLY_LATE_MIX, 0}}},
    };
    const Samples tone = sine(100, 48000, 512 * 70, 0.5f);
    for (const auto &each : cases)
    {
        EffectRig rig(each.type);
        for (const Setting &other : each.otherSettings)
            rig->setParameterFloat(other.index, other.value);
        rig->setParameterFloat(each.oldSetting.index, each.oldSetting.value);
        rig.play(stereo(tone, tone));
        Samples out = rig.render(512 * 64).left(); // up to a crest of the tone
        const size_t firstNewFrame = out.size();
        rig->setParameterFloat(each.oldSetting.index, each.newValue);
        const Samples rest = rig.render(512 * 2).left();
        out.insert(out.end(), rest.begin(), rest.end());
        EXPECT_LT(largestStep(out, firstNewFrame), 0.06f)
            << "type " << each.type << ", parameter " << each.oldSetting.index;
    }
}

TEST(Effects, ReturnTheNamesOfTheirValues)
{
    const struct
    {
        ZIRK_DSP_TYPE type;
        int index;
        float value;
        const char *name;
    } cases[] = {
        {ZIRK_DSP_TYPE_ITECHO, ZIRK_DSP_ITECHO_PAN_DELAY, 0, "off"},
        {ZIRK_DSP_TYPE_ITECHO, ZIRK_DSP_ITECHO_PAN_DELAY, 1, "on"},
        {ZIRK_DSP_TYPE_THREE_EQ, ZIRK_DSP_THREE_EQ_SLOPE, 0, "12dB"},
        {ZIRK_DSP_TYPE_THREE_EQ, ZIRK_DSP_THREE_EQ_SLOPE, 2, "48dB"},
        {ZIRK_DSP_TYPE_CHANNELMIX, ZIRK_DSP_CHANNELMIX_OUTPUT_FORMAT, 0, "Default"},
        {ZIRK_DSP_TYPE_CHANNELMIX, ZIRK_DSP_CHANNELMIX_OUTPUT_FORMAT, 7, "All 7.1.4"},
        {ZIRK_DSP_TYPE_CHANNELMIX, ZIRK_DSP_CHANNELMIX_CHANNEL_MAPPING, 7, "7"},
    };
    for (const auto &test : cases)
    {
        EffectRig rig(test.type);
        char text[ZIRK_DSP_VALUESTR_LENGTH] = {};
        float floatValue = 0;
        int intValue = 0;
        if (rig->setParameterFloat(test.index, test.value) == ZIRK_OK)
            rig->getParameterFloat(test.index, &floatValue, text, sizeof text);
        else
        {
            rig->setParameterInt(test.index, int(test.value));
            rig->getParameterInt(test.index, &intValue, text, sizeof text);
        }
        EXPECT_STREQ(text, test.name);
    }
}
