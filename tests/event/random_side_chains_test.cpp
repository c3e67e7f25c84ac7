// Random mixers in which buses duck each other. Side chains, before and after the faders, lead to compressors and to
// modulators of volumes. The output must have the level that the test computes, whatever the host starts, mutes or
// turns down.
#include "support/event_runtime.h"
#include "support/stress.h"

#include <random>

namespace
{
// The return buses have the first indices.
constexpr int kReturns = 2, kGroups = 5, kStrips = kReturns + kGroups, kNone = -1;
constexpr float kTone = 0.1f;
constexpr float kCentre = 0.70710678f; // gain of a mono sound in each stereo speaker

double gainOf(double decibels)
{
    return std::pow(10, decibels / 20);
}

struct Compressor
{
    uint32_t number;
    float threshold, ratio;
    double sideChainLevel = 0; // in each speaker
    double gain() const
    {
        const double energy = 2 * sideChainLevel * sideChainLevel / gainOf(2 * threshold);
        return energy > 1 ? std::pow(energy, 0.5 / ratio - 0.5) : 1;
    }
};
struct Ducker // a modulator that changes the volume by up to `amount` dB, for levels from -60 to -10 dB
{
    uint32_t number;
    float amount;
    double power = 0;
    double gain() const
    {
        return power > 0 ? gainOf(amount * std::clamp((10 * std::log10(power) + 60) / 50, 0.0, 1.0)) : 1;
    }
};
struct Feed // a send or a side chain, which leads to strips with lower indices
{
    float level;
    bool isBypassed;
    int send = kNone;
    std::vector<int> compressors = {}, duckers = {};
};
struct Strip // a return bus or a group bus
{
    uint32_t number;
    std::vector<Feed> before = {}, after = {}; // before and after the fader
    Compressor compressor = {};
    Ducker ducker = {};
    float volume = 1; // set by the host
    bool isMuted = false, isPlaying = false;
    double inputLevel = 0;
};

// All strips play into the master bus. Sends and side chains lead from strips with higher indices to strips with lower
// ones.
struct Mixer
{
    EventBank bank;
    std::mt19937 random;
    std::vector<Strip> buses;

    explicit Mixer(int seed) : random(uint32_t(seed))
    {
        const uint32_t tone = bank.waveform(constant(kTone, 4800));
        for (int i = 0; i < kStrips; ++i)
        {
            addStrip(i);
            EventItem event{.number = uint32_t(1000 + 100 * i), .inputBus = uint32_t(500 + i)};
            bank.inputBus(event.inputBus, buses[size_t(i)].number);
            event.triggered = {{bank.instrument(tone, event, {.loopCount = -1})}};
            event.sustainPoints = {480}; // the timeline waits here
            bank.add(event);
        }
    }
    int below(int end) { return int(random() % uint32_t(end)); }
    float between(float least, float most) { return least + (most - least) * float(below(1001)) / 1000; }

    std::vector<Feed> feeds(int strip, std::vector<uint32_t> &effects)
    {
        constexpr uint32_t kBypassed = 1;
        std::vector<Feed> feeds;
        for (int count = strip ? below(3) : 0; count > 0; --count)
        {
            Feed feed{between(-12, 0), below(4) == 0};
            const EffectItem item{.flags = feed.isBypassed ? kBypassed : 0};
            if (below(2))
            {
                feed.send = below(std::min(strip, kReturns));
                effects.push_back(bank.send(buses[size_t(feed.send)].number, feed.level, item));
            }
            else
            {
                std::vector<uint32_t> compressors, duckers;
                for (int i = 0; i < strip; ++i)
                    if (const int kind = below(4); kind == 0)
                        feed.compressors.push_back(i), compressors.push_back(buses[size_t(i)].compressor.number);
                    else if (kind == 1)
                        feed.duckers.push_back(i), duckers.push_back(buses[size_t(i)].ducker.number);
                effects.push_back(bank.sideChain(compressors, duckers, feed.level, item));
            }
            feeds.push_back(feed);
        }
        return feeds;
    }
    void addStrip(int i)
    {
        constexpr uint32_t kVolume = 0, kCompressor = 18;
        const auto number = [](float value) { return bytes(0u, value); };
        Strip strip{.number = bank.next()};
        strip.compressor = {0, between(-50, -20), between(1, 10)};
        strip.compressor.number = bank.effect(kCompressor,
                                              {number(strip.compressor.threshold), number(strip.compressor.ratio),
                                               number(1), number(10), number(0), bytes(3u, uint16_t(sizeof(int)), 1)},
                                              {.hasSideChain = true});
        strip.ducker.amount = between(-20, 6);
        strip.ducker.number = bank.follower(strip.number, kVolume, strip.ducker.amount, -60, -10, 10, 10, true);
        BusItem item{.effects = {strip.compressor.number},
                     .properties = {{.index = kVolume, .modulators = {strip.ducker.number}}},
                     .number = strip.number};
        strip.before = feeds(i, item.effects);
        strip.after = feeds(i, item.postEffects);
        const std::string path = "bus:/" + std::to_string(i);
        i < kReturns ? bank.returnBus(path, item) : bank.groupBus(path, item);
        buses.push_back(strip);
    }

    void feed(const std::vector<Feed> &feeds, double level)
    {
        for (const Feed &feed : feeds)
        {
            const double fed = feed.isBypassed ? 0 : level * gainOf(feed.level);
            if (feed.send != kNone)
                buses[size_t(feed.send)].inputLevel += fed;
            for (const int i : feed.compressors)
                buses[size_t(i)].compressor.sideChainLevel += fed;
            for (const int i : feed.duckers)
                buses[size_t(i)].ducker.power += 2 * fed * fed;
        }
    }
    double level()
    {
        for (Strip &strip : buses)
        {
            const bool isReturn = &strip < &buses[kReturns];
            strip.inputLevel = strip.isPlaying && !isReturn ? kTone * kCentre : 0;
            strip.compressor.sideChainLevel = strip.ducker.power = 0;
        }
        double sum = 0;
        for (size_t i = buses.size(); i-- > 0;)
            if (Strip &strip = buses[i]; !strip.isMuted)
            {
                const double level = strip.inputLevel * strip.compressor.gain();
                feed(strip.before, level);
                const double faded = level * strip.ducker.gain() * strip.volume;
                feed(strip.after, faded);
                sum += faded;
            }
        return sum;
    }
};
} // namespace

TEST(RandomSideChains, DuckByTheComputedAmount)
{
    for (const int seed : Seeds(60))
    {
        Mixer mixer(seed);
        EventRuntime runtime;
        runtime.load(mixer.bank);
        for (int round = 0; round < 8; ++round)
        {
            for (int count = 1 + mixer.below(4); count > 0; --count)
            {
                const int number = mixer.below(kStrips);
                Strip &strip = mixer.buses[size_t(number)];
                ZIRK::Quorin::Bus *bus;
                ASSERT_EQ(runtime->getBus(("bus:/" + std::to_string(number)).c_str(), &bus), ZIRK_OK);
                if (!strip.isPlaying && number >= kReturns)
                {
                    EXPECT_EQ(runtime.create(uint32_t(1000 + 100 * number))->start(), ZIRK_OK);
                    strip.isPlaying = true;
                }
                else if (mixer.below(3) == 0)
                    EXPECT_EQ(bus->setMute(strip.isMuted = !strip.isMuted), ZIRK_OK);
                else
                    EXPECT_EQ(bus->setVolume(strip.volume = mixer.below(2) ? 0 : mixer.between(0, 1)), ZIRK_OK);
            }
            const double expected = mixer.level();
            ASSERT_NEAR(runtime.renderBlocks(30).left().back(), expected, 1e-4 + 5e-3 * expected)
                << "seed " << seed << ", round " << round;
        }
    }
}
