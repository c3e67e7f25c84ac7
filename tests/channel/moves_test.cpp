// Channels, groups and units are moved at random while tones play. The output must have no steps: each sound that
// starts or ends because of a move is ramped over 64 samples.
#include "support/offline_engine.h"
#include "support/stress.h"

#include "zirk_units.h"

#include <cmath>
#include <random>

namespace
{
constexpr float kLevel = 0.2f;
constexpr int kFrames = 40; // updates of the game for each seed

struct Host
{
    Host()
    {
        Samples wave;
        for (int i = 0; i < 48000; ++i)
            wave.push_back(kLevel * float(std::cos(2 * M_PI * 50 * i / 48000)));
        ZIRK::Sound *const sound = engine.sound(stereo(wave, wave), 48000, ZIRK_LOOP_NORMAL);
        EXPECT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
        for (int i = 0; i < 3; ++i)
        {
            EXPECT_EQ(engine->createChannelGroup("", &groups[i]), ZIRK_OK);
            EXPECT_EQ(groups[i]->setVolume(1.0f / float(i + 1)), ZIRK_OK);
            EXPECT_EQ(engine->playSound(sound, groups[i], false, &channels[i]), ZIRK_OK);
        }
        for (int i = 0; i < 4; ++i)
            EXPECT_EQ(engine->createDSPByType(kTypes[i], &units[i]), ZIRK_OK);
        units[1]->setParameterFloat(ZIRK_DSP_FADER_GAIN, -6);
        units[2]->setParameterFloat(ZIRK_DSP_LOWPASS_CUTOFF_FREQ, 300);
    }
    ~Host()
    {
        for (ZIRK::DSP *unit : units)
        {
            removeFromAllChains(unit);
            EXPECT_EQ(unit->release(), ZIRK_OK);
        }
    }
    // Makes a random call and returns its description. Some calls fail, for example if they move a group into itself.
    std::string makeRandomCall(std::mt19937 &random)
    {
        const auto randomBelow = [&](int count) { return int(random() % unsigned(count)); };
        // `first` and `second` choose a channel or group. `value` is an argument of the call.
        const int kind = randomBelow(8), first = randomBelow(3), second = randomBelow(3), unitIndex = randomBelow(4),
                  value = randomBelow(3);
        ZIRK::ChannelControl *const controls[] = {channels[first], groups[first], master};
        ZIRK::DSP *const unit = units[unitIndex];
        switch (kind)
        {
        case 0:
            channels[first]->setChannelGroup(groups[second]);
            break;
        case 1:
            groups[first]->addGroup(groups[second]);
            break;
        case 2:
            controls[second]->addDSP(value - 2, unit);
            break;
        case 3:
            removeFromAllChains(unit);
            break;
        case 4:
            controls[second]->setDSPIndex(unit, value % 2);
            break;
        case 5:
            EXPECT_EQ(groups[first]->release(), ZIRK_OK);
            EXPECT_EQ(engine->createChannelGroup("", &groups[first]), ZIRK_OK);
            break;
        case 6:
            unit->setBypass(value % 2);
            break;
        case 7:
            groups[first]->setPitch(float(value) / 2); // 0 stops the clock of the group and of all that is in it
            break;
        }
        constexpr const char *kNames[] = {"channel into group", "group into group", "unit added",    "unit removed",
                                          "unit moves",         "new group",        "unit bypassed", "group's pitch"};
        return std::string(kNames[kind]) + " " + std::to_string(first) + std::to_string(second) +
               std::to_string(unitIndex) + std::to_string(value) + ", ";
    }
    void removeFromAllChains(ZIRK::DSP *unit)
    {
        for (int i = 0; i < 3; ++i)
        {
            channels[i]->removeDSP(unit);
            groups[i]->removeDSP(unit);
        }
        master->removeDSP(unit);
    }

    static constexpr ZIRK_DSP_TYPE kTypes[] = {ZIRK_DSP_TYPE_MIXER, ZIRK_DSP_TYPE_FADER, ZIRK_DSP_TYPE_LOWPASS,
                                               ZIRK_DSP_TYPE_ECHO};
    OfflineEngine engine;
    ZIRK::ChannelGroup *master = nullptr, *groups[3] = {};
    ZIRK::Channel *channels[3] = {};
    ZIRK::DSP *units[4] = {};
};
} // namespace

TEST(Moves, RandomMovesDoNotClick)
{
    for (const int seed : Seeds(20))
    {
        std::mt19937 random{unsigned(seed)};
        Host host;
        float lastSample = host.engine.renderBlocks(10).left().back();
        for (int frame = 0; frame < kFrames; ++frame)
        {
            std::string callsMade;
            const int calls = int(random() % 4);
            for (int i = 0; i < calls; ++i)
                callsMade += host.makeRandomCall(random);
            // The tones themselves change by less than 0.01 from one sample to the next. Each call can start a ramp
            // over 64 samples. In the worst case, such a ramp inverts the sum of the three tones.
            const float maxStep = 0.01f + 2 * 3 * kLevel * float(calls + 1) / 64;
            for (const float sample : host.engine.renderBlocks(2).left())
                ASSERT_LT(std::abs(sample - std::exchange(lastSample, sample)), maxStep)
                    << seed << " " << frame << " " << callsMade;
        }
    }
}
