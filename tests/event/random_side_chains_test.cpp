// Plays tones through random mixers in which buses duck each other. Sidechains, before and after the faders, control
// compressors and modulators of volumes. The host starts events, mutes buses and changes their volumes. The output must
// have the level that the test computes.
#include "support/event_runtime.h"
#include "support/stress.h"

#include <random>

namespace
{
// The buses are numbered from 0, the return buses first.
constexpr int kReturnCount = 2, kGroupCount = 5, kBusCount = kReturnCount + kGroupCount, kNoBus = -1;
constexpr float kToneLevel = 0.1f;

double gainOf(double decibels)
{
    return std::pow(10, decibels / 20);
}

struct Compressor
{
    uint32_t number;
    float threshold, ratio;
    double sideChainLevel = 0; // of the sound that controls the compressor, in each speaker
    double gain() const
    {
        const double energy = 2 * sideChainLevel * sideChainLevel / gainOf(2 * threshold);
        return energy > 1 ? std::pow(energy, 0.5 / ratio - 0.5) : 1;
    }
};
// A modulator that changes the volume of its bus. For sidechain levels from -60 to -10 dB, the change grows from 0 to
// `amount` dB.
struct Ducker
{
    uint32_t number;
    float amount;
    double power = 0; // of the sidechain, in both speakers together
    double gain() const
    {
        return power > 0 ? gainOf(amount * std::clamp((10 * std::log10(power) + 60) / 50, 0.0, 1.0)) : 1;
    }
};
// A send to a return bus, or a sidechain that controls compressors and duckers. It only reaches buses with lower
// indices.
struct SendOrSideChain
{
    float level; // in decibels
    bool isBypassed;
    int returnBus = kNoBus;                          // index of the bus; kNoBus for a sidechain
    std::vector<int> compressors = {}, duckers = {}; // indices of their buses
};
// A return bus or a group bus, and its expected state.
struct BusModel
{
    uint32_t number;
    std::vector<SendOrSideChain> beforeFader = {}, afterFader = {};
    Compressor compressor = {};
    Ducker ducker = {};
    float volume = 1; // set by the host
    bool isMuted = false, isPlaying = false;
    double inputLevel = 0;
};

// All buses play into the master bus. A bus can only send to buses with lower indices, and only duck these.
struct Mixer
{
    EventBank bank;
    std::mt19937 random;
    std::vector<BusModel> buses;

    explicit Mixer(int seed) : random(uint32_t(seed))
    {
        const uint32_t tone = bank.waveform(constant(kToneLevel, 4800));
        for (int i = 0; i < kBusCount; ++i)
        {
            addBus(i);
            EventItem event{.number = uint32_t(1000 + 100 * i), .inputBus = uint32_t(500 + i)};
            bank.inputBus(event.inputBus, buses[size_t(i)].number);
            event.triggered = {{bank.instrument(tone, event, {.loopCount = -1})}};
            event.sustainPoints = {480}; // the timeline stops at this sustain point, and the tone continues
            bank.add(event);
        }
    }
    int randomBelow(int end) { return int(random() % uint32_t(end)); }
    float randomBetween(float minimum, float maximum)
    {
        return minimum + (maximum - minimum) * float(randomBelow(1001)) / 1000;
    }

    // Adds random sends and sidechains of a bus to its `effects`.
    std::vector<SendOrSideChain> addRandomSends(int busIndex, std::vector<uint32_t> &effects)
    {
        constexpr uint32_t kBypassed = 1;
        std::vector<SendOrSideChain> sends;
        for (int count = busIndex ? randomBelow(3) : 0; count > 0; --count)
        {
            SendOrSideChain send{randomBetween(-12, 0), randomBelow(4) == 0};
            const EffectItem item{.flags = send.isBypassed ? kBypassed : 0};
            if (randomBelow(2))
            {
                send.returnBus = randomBelow(std::min(busIndex, kReturnCount));
                effects.push_back(bank.send(buses[size_t(send.returnBus)].number, send.level, item));
            }
            else
            {
                std::vector<uint32_t> compressors, duckers;
                for (int i = 0; i < busIndex; ++i)
                    if (const int kind = randomBelow(4); kind == 0)
                        send.compressors.push_back(i), compressors.push_back(buses[size_t(i)].compressor.number);
                    else if (kind == 1)
                        send.duckers.push_back(i), duckers.push_back(buses[size_t(i)].ducker.number);
                effects.push_back(bank.sideChain(compressors, duckers, send.level, item));
            }
            sends.push_back(send);
        }
        return sends;
    }
    void addBus(int i)
    {
        constexpr uint32_t kVolume = 0, kCompressor = 18;
        const auto floatParameter = [](float value) { return bytes(0u, value); };
        BusModel bus{.number = bank.next()};
        bus.compressor = {0, randomBetween(-50, -20), randomBetween(1, 10)};
        bus.compressor.number =
            bank.effect(kCompressor,
                        {floatParameter(bus.compressor.threshold), floatParameter(bus.compressor.ratio),
                         floatParameter(1), floatParameter(10), floatParameter(0), bytes(3u, uint16_t(sizeof(int)), 1)},
                        {.hasSideChain = true});
        bus.ducker.amount = randomBetween(-20, 6);
        bus.ducker.number = bank.follower(bus.number, kVolume, bus.ducker.amount, -60, -10, 10, 10, true);
        BusItem item{.effects = {bus.compressor.number},
                     .properties = {{.index = kVolume, .modulators = {bus.ducker.number}}},
                     .number = bus.number};
        bus.beforeFader = addRandomSends(i, item.effects);
        bus.afterFader = addRandomSends(i, item.postEffects);
        const std::string path = "bus:/" + std::to_string(i);
        i < kReturnCount ? bank.returnBus(path, item) : bank.groupBus(path, item);
        buses.push_back(bus);
    }

    // Adds a sound of this level to the return buses, compressors and duckers that `sends` reach.
    void applySends(const std::vector<SendOrSideChain> &sends, double level)
    {
        for (const SendOrSideChain &send : sends)
        {
            const double sentLevel = send.isBypassed ? 0 : level * gainOf(send.level);
            if (send.returnBus != kNoBus)
                buses[size_t(send.returnBus)].inputLevel += sentLevel;
            for (const int i : send.compressors)
                buses[size_t(i)].compressor.sideChainLevel += sentLevel;
            for (const int i : send.duckers)
                buses[size_t(i)].ducker.power += 2 * sentLevel * sentLevel;
        }
    }
    // Returns the level that the output must have in each speaker.
    double calculateOutput()
    {
        for (BusModel &bus : buses)
        {
            const bool isReturn = &bus < &buses[kReturnCount];
            bus.inputLevel = bus.isPlaying && !isReturn ? kToneLevel * kSpeakerGain : 0;
            bus.compressor.sideChainLevel = bus.ducker.power = 0;
        }
        double sum = 0;
        for (size_t i = buses.size(); i-- > 0;)
            if (BusModel &bus = buses[i]; !bus.isMuted)
            {
                const double levelBeforeFader = bus.inputLevel * bus.compressor.gain();
                applySends(bus.beforeFader, levelBeforeFader);
                const double levelAfterFader = levelBeforeFader * bus.ducker.gain() * bus.volume;
                applySends(bus.afterFader, levelAfterFader);
                sum += levelAfterFader;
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
            for (int count = 1 + mixer.randomBelow(4); count > 0; --count)
            {
                const int busIndex = mixer.randomBelow(kBusCount);
                BusModel &bus = mixer.buses[size_t(busIndex)];
                ZIRK::Quorin::Bus *runtimeBus;
                ASSERT_EQ(runtime->getBus(("bus:/" + std::to_string(busIndex)).c_str(), &runtimeBus), ZIRK_OK);
                if (!bus.isPlaying && busIndex >= kReturnCount)
                {
                    EXPECT_EQ(runtime.create(uint32_t(1000 + 100 * busIndex))->start(), ZIRK_OK);
                    bus.isPlaying = true;
                }
                else if (mixer.randomBelow(3) == 0)
                    EXPECT_EQ(runtimeBus->setMute(bus.isMuted = !bus.isMuted), ZIRK_OK);
                else
                    EXPECT_EQ(runtimeBus->setVolume(bus.volume = mixer.randomBelow(2) ? 0 : mixer.randomBetween(0, 1)),
                              ZIRK_OK);
            }
            const double expected = mixer.calculateOutput();
            ASSERT_NEAR(runtime.renderBlocks(30).left().back(), expected, 1e-4 + 5e-3 * expected)
                << "seed " << seed << ", round " << round;
        }
    }
}
