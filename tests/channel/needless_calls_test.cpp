// Two hosts make the same calls on a sound, but one of them also makes calls that must change nothing: it moves the
// sound through groups, adds a neutral unit, and sets values again. The output must be the same for both hosts.
#include "support/offline_engine.h"
#include "support/stress.h"

#include <array>
#include <cmath>
#include <random>

namespace
{
// One engine with a looping channel, three groups and two units, on which the steps of a test run.
// Each rendering makes its own host, so nothing that one run changes can reach the other.
struct Host
{
    explicit Host(const Signal &signal)
    {
        for (ZIRK::ChannelGroup *&group : groups)
            EXPECT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
        EXPECT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_MIXER, &neutralUnit), ZIRK_OK);
        EXPECT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_LOWPASS_SIMPLE, &filter), ZIRK_OK);
        filter->setParameterFloat(ZIRK_DSP_LOWPASS_SIMPLE_CUTOFF_FREQ, 500);
        channel = engine.play(engine.sound(signal, 48000, ZIRK_LOOP_NORMAL));
    }
    ~Host()
    {
        // Random calls may have left both units in the channel's chain, so the chain is dealt with
        // before the units are released.
        channel->removeDSP(nullptr);
        EXPECT_EQ(neutralUnit->release(), ZIRK_OK);
        EXPECT_EQ(filter->release(), ZIRK_OK);
    }
    // Returns the clock of the channel's group. Delays and fades are given as times on this clock.
    uint64_t parentClock() const
    {
        // The call gives two clocks, the channel's own and its parent's. Callers add their
        // argument to the second one, so a delay or fade point lies 0 to 4095 ticks after the
        // present time.
        uint64_t clock = 0, parent = 0;
        EXPECT_EQ(channel->getDSPClock(&clock, &parent), ZIRK_OK);
        return parent;
    }
    // Reads a value and writes it straight back. T is deduced from both member pointers, so the
    // getter and the setter must agree on the type, for example float for the volume.
    template <class T>
    void setToCurrentValue(ZIRK_RESULT (ZIRK::ChannelControl::*get)(T *), ZIRK_RESULT (ZIRK::ChannelControl::*set)(T))
    {
        T value;
        EXPECT_EQ((channel->*get)(&value), ZIRK_OK);
        EXPECT_EQ((channel->*set)(value), ZIRK_OK);
    }

    // Declared first and so destroyed last. The destructor above also runs before any member is
    // destroyed, so the engine still exists while the units are released.
    OfflineEngine engine;
    std::array<ZIRK::ChannelGroup *, 3> groups = {};
    ZIRK::DSP *neutralUnit = nullptr, *filter = nullptr;
    ZIRK::Channel *channel = nullptr;
};

// A call of the host. `argument` is a random number from 0 to 4095, from which the call makes its own arguments.
struct Call
{
    const char *name;
    // A plain function pointer, so the lambdas in the tables must not capture anything and get all
    // they need from the host and the argument.
    void (*make)(Host &host, unsigned argument);
};
// Both hosts make these calls. The remainders keep the values in range: argument 5 gives 5 % 3 =
// 2, thus volume 1 or pitch 1.5, and the pitch is never 0. "add filter" must stay the last entry,
// because the test recognises it by its place.
constexpr Call kEffectiveCalls[] = {
    {"volume", [](Host &h, unsigned argument) { h.channel->setVolume(float(argument % 3) / 2); }},
    {"mute", [](Host &h, unsigned argument) { h.channel->setMute(argument % 2); }},
    {"pause", [](Host &h, unsigned argument) { h.channel->setPaused(argument % 2); }},
    {"pitch", [](Host &h, unsigned argument) { h.channel->setPitch(float(argument % 3 + 1) / 2); }},
    {"position", [](Host &h, unsigned argument) { h.channel->setPosition(argument, ZIRK_TIMEUNIT_PCM); }},
    {"delay", [](Host &h, unsigned argument) { h.channel->setDelay(h.parentClock() + argument, 0, false); }},
    {"fade", [](Host &h, unsigned argument)
     { h.channel->setFadePointRamp(h.parentClock() + argument, float(argument % 3) / 2); }},
    {"add filter", [](Host &h, unsigned argument)
     { h.channel->addDSP(argument % 2 ? ZIRK_CHANNELCONTROL_DSP_HEAD : ZIRK_CHANNELCONTROL_DSP_TAIL, h.filter); }},
};
// Only one host makes these calls. One argument can supply several choices: for "group into
// group", 14 gives group 14 % 3 = 2, which is to take in group 14 / 3 % 3 = 1, with the flag 14 /
// 9 % 2 = 1. Both groups can be the same one, as with argument 0.
constexpr Call kNeedlessCalls[] = {
    {"into a group", [](Host &h, unsigned argument)
     { h.channel->setChannelGroup(argument % 4 < 3 ? h.groups[argument % 4] : nullptr); }},
    {"group into group", [](Host &h, unsigned argument)
     { h.groups[argument % 3]->addGroup(h.groups[argument / 3 % 3], argument / 9 % 2); }},
    {"add unit", [](Host &h, unsigned argument)
     { h.channel->addDSP(argument % 2 ? ZIRK_CHANNELCONTROL_DSP_HEAD : ZIRK_CHANNELCONTROL_DSP_TAIL, h.neutralUnit); }},
    {"remove unit", [](Host &h, unsigned) { h.channel->removeDSP(h.neutralUnit); }},
    {"new group",
     [](Host &h, unsigned argument)
     {
         // The channel may be in this group at the time. The new group takes the same slot, so
         // that later calls don't use the released pointer.
         EXPECT_EQ(h.groups[argument % 3]->release(), ZIRK_OK);
         EXPECT_EQ(h.engine->createChannelGroup("", &h.groups[argument % 3]), ZIRK_OK);
     }},
    {"same volume", [](Host &h, unsigned)
     { h.setToCurrentValue(&ZIRK::ChannelControl::getVolume, &ZIRK::ChannelControl::setVolume); }},
    {"same mute",
     [](Host &h, unsigned) { h.setToCurrentValue(&ZIRK::ChannelControl::getMute, &ZIRK::ChannelControl::setMute); }},
    {"same pause", [](Host &h, unsigned)
     { h.setToCurrentValue(&ZIRK::ChannelControl::getPaused, &ZIRK::ChannelControl::setPaused); }},
    {"same pitch",
     [](Host &h, unsigned) { h.setToCurrentValue(&ZIRK::ChannelControl::getPitch, &ZIRK::ChannelControl::setPitch); }},
    {"same mode",
     [](Host &h, unsigned) { h.setToCurrentValue(&ZIRK::ChannelControl::getMode, &ZIRK::ChannelControl::setMode); }},
    {"default matrix", [](Host &h, unsigned) { h.channel->setMixMatrix(nullptr, 0, 0); }},
};

bool isNeedless(const Call *call)
{
    return call >= std::begin(kNeedlessCalls) && call < std::end(kNeedlessCalls);
}
} // namespace

// All steps of a seed are drawn before anything is rendered. The two runs therefore share the same
// calls, arguments and block counts, and differ only in the needless calls.
TEST(NeedlessCalls, AreNotHeard)
{
    struct CallOrRender
    {
        const Call *call; // null: render `argument` blocks
        unsigned argument;
    };
    // The wave stays between 0.1 and 0.9 and never reaches 0, so a gap or a changed gain shows at
    // every point of it. Its 5000 samples also exceed the largest argument, 4095, which "position"
    // uses as a sample index.
    Samples wave;
    for (int i = 0; i < 5000; ++i)
        wave.push_back(0.5f + 0.4f * std::sin(float(i) * 0.01f));
    for (const int seed : Seeds(100))
    {
        std::mt19937 random{unsigned(seed)};
        std::vector<CallOrRender> steps;
        std::string callsMade;
        for (int i = 0; i < 100; ++i)
        {
            const unsigned kind = random() % 8, argument = random() % 4096;
            // Of the eight kinds, 0 and 1 make an effective call, 2 to 5 a needless one, and 6 and
            // 7 render blocks.
            const Call *const call = kind < 2   ? &kEffectiveCalls[random() % std::size(kEffectiveCalls)]
                                     : kind < 6 ? &kNeedlessCalls[random() % std::size(kNeedlessCalls)]
                                                : nullptr;
            // The new filter fades in. A needless move in the same block would change that fade. So one block is
            // rendered before the filter is added, and one afterwards.
            const bool addsFilter = call == std::end(kEffectiveCalls) - 1;
            if (addsFilter)
                steps.push_back({nullptr, 1});
            // A call keeps its whole argument, while a rendering step gets 1 to 3 blocks: argument
            // 4 becomes 4 % 3 + 1 = 2.
            steps.push_back({call, call ? argument : argument % 3 + 1});
            if (addsFilter)
                steps.push_back({nullptr, 1});
            callsMade += (call ? call->name : "blocks") + std::string(" ") +
                         std::to_string(call ? argument : argument % 3 + 1) + ", ";
        }
        // Plays the steps on a new host and returns all that was heard. Rendering steps are never
        // skipped, so both runs render the same number of blocks and their samples can be compared
        // one by one.
        const auto render = [&](bool makesNeedlessCalls)
        {
            Host host(mono(wave));
            Samples heard;
            for (const auto &[call, argument] : steps)
                if (!call)
                {
                    const Samples blocks = host.engine.renderBlocks(int(argument)).samples;
                    heard.insert(heard.end(), blocks.begin(), blocks.end());
                }
                else if (makesNeedlessCalls || !isNeedless(call))
                    call->make(host, argument);
            return heard;
        };
        ASSERT_LT(difference(render(true), render(false)), 1e-4f) << "seed " << seed << ": " << callsMade;
    }
}
