// Random graphs of units, changed at random. The output must be what a formula says: the sum of each unit's inputs
// times their gains, converted to its channel format, and processed by the unit.
#include "support/graph_rig.h"
#include "support/stress.h"

#include <algorithm>
#include <array>
#include <random>

namespace
{
constexpr int kBlock = 64;
constexpr int kMixers = 9; // the first is the head
constexpr int kUnits = 13; // units from kMixers on play a constant in each channel
constexpr int kSteps = 150;
// Enough for all ramps to end and for the last samples to pass through every unit.
constexpr int kBlocksPerStep = kUnits;

// The constant that a unit outputs in each channel; no channels while it is idle.
struct Sound
{
    int channels = 0;
    std::array<double, 6> level = {};
};

struct Connection
{
    int to, from;
    ZIRK_DSPCONNECTION_TYPE type;
    int size; // rows and columns of the matrix, if the host sets one
    float volume = 1;
    std::vector<float> matrix = {};
    DSPConnectionI *dsp = nullptr;

    bool isSend() const
    {
        return type == ZIRK_DSPCONNECTION_TYPE_SEND || type == ZIRK_DSPCONNECTION_TYPE_SEND_SIDECHAIN;
    }
    bool isSidechain() const
    {
        return type == ZIRK_DSPCONNECTION_TYPE_SIDECHAIN || type == ZIRK_DSPCONNECTION_TYPE_SEND_SIDECHAIN;
    }
};

void mix(Sound &to, const Sound &from, float volume = 1, const std::vector<float> &matrix = {}, int size = 0)
{
    float gains[kKernelSize] = {};
    if (matrix.empty())
        buildDefaultMixMatrix(gains, false, to.channels, from.channels, volume);
    for (int i = 0; i < int(matrix.size()); ++i)
        gains[i / size * kKernelStride + i % size] = volume * matrix[i];
    for (int out = 0; out < to.channels; ++out)
        for (int in = 0; in < from.channels; ++in)
            to.level[out] += gains[out * kKernelStride + in] * from.level[in];
}

enum Kind
{
    PASSES,
    DOUBLES,
    TIMES_SIDECHAIN, // its input times its sidechain
    PLAYS
};

class RandomGraph
{
public:
    explicit RandomGraph(int seed) : mRandom(unsigned(seed))
    {
        for (int i = 0; i < kUnits; ++i)
        {
            Unit &unit = mUnits[i];
            unit.kind = i < kMixers ? Kind(randomBelow(PLAYS)) : PLAYS;
            if (unit.kind == PLAYS)
            {
                unit.played.channels = randomChannelCount();
                std::generate_n(unit.played.level.begin(), unit.played.channels, [this] { return randomFraction(); });
                unit.dsp = mRig.source(endless(unit.played));
            }
            else
                unit.dsp = unit.kind == PASSES ? mRig.effect() : mRig.unit(description(unit.kind));
        }
    }

    void change()
    {
        const int kind = randomBelow(10);
        if (kind < 3 || mConnections.empty())
            return connect();
        const int index = randomBelow(int(mConnections.size()));
        Connection &connection = mConnections[index];
        Unit &unit = mUnits[1 + randomBelow(kMixers - 1)];
        if (kind == 3)
        {
            EXPECT_EQ(mUnits[connection.to].dsp->disconnectFrom(mUnits[connection.from].dsp, connection.dsp), ZIRK_OK);
            mConnections.erase(mConnections.begin() + index);
        }
        else if (kind == 4)
            EXPECT_EQ(connection.dsp->setMix(connection.volume = randomFraction()), ZIRK_OK);
        else if (kind == 5)
        {
            connection.matrix.resize(connection.size * connection.size);
            std::generate(connection.matrix.begin(), connection.matrix.end(), [this] { return randomFraction(); });
            EXPECT_EQ(connection.dsp->setMixMatrix(connection.matrix.data(), connection.size, connection.size, 0),
                      ZIRK_OK);
        }
        else if (kind == 6)
            EXPECT_EQ(unit.dsp->setActive(unit.active = !unit.active), ZIRK_OK);
        else if (kind == 7)
            EXPECT_EQ(unit.dsp->setBypass(unit.bypass = !unit.bypass), ZIRK_OK);
        else if (kind == 8)
            EXPECT_EQ(unit.dsp->setWetDryMix(unit.pre = randomFraction(), unit.post = randomFraction(),
                                             unit.dry = randomFraction()),
                      ZIRK_OK);
        else
        {
            unit.channels = randomBelow(2) ? randomChannelCount() : 0;
            const auto mode = unit.channels ? speakerModeFromChannels(unit.channels) : ZIRK_SPEAKERMODE_DEFAULT;
            EXPECT_EQ(unit.dsp->setChannelFormat(0, unit.channels, mode), ZIRK_OK);
        }
    }

    Signal renderStep() { return mRig.render(mUnits[0].dsp, kBlocksPerStep); }

    Sound expectedOutput()
    {
        for (Unit &unit : mUnits)
            unit.runs = false;
        markRunning(0);
        Sound output = {2};
        mix(output, soundOf(0));
        return output;
    }

private:
    struct Unit
    {
        DSPI *dsp = nullptr;
        Kind kind = PASSES;
        Sound played = {};
        int channels = 0; // 0: the same as its input
        float pre = 1, post = 1, dry = 0;
        bool active = true, bypass = false, runs = false;
    };

    int randomBelow(int end) { return int(mRandom() % unsigned(end)); }
    float randomFraction() { return float(randomBelow(101)) / 100; }
    int randomChannelCount() { return std::array{1, 2, 6}[randomBelow(3)]; }

    static Signal endless(const Sound &sound)
    {
        Signal signal{{}, sound.channels};
        for (int frame = 0; frame < (kSteps + 1) * kBlocksPerStep * kBlock; ++frame)
            signal.samples.insert(signal.samples.end(), sound.level.begin(), sound.level.begin() + sound.channels);
        return signal;
    }

    static const ZIRK_DSP_DESCRIPTION *description(Kind kind)
    {
        static ZIRK_DSP_PARAMETER_DESC sidechain = {.type = ZIRK_DSP_PARAMETER_TYPE_DATA,
                                                    .datadesc = {ZIRK_DSP_PARAMETER_DATA_TYPE_SIDECHAIN}};
        static ZIRK_DSP_PARAMETER_DESC *parameters[] = {&sidechain};
        static ZIRK_DSP_DESCRIPTION doubles = GraphRig::describe("doubles"),
                                    timesSidechain = GraphRig::describe("times sidechain");
        doubles.processquery = timesSidechain.processquery = DSPI::defaultProcessQuery;
        doubles.read = [](ZIRK_DSP_STATE *, float *in, float *out, unsigned int length, int channels, int *)
        {
            std::transform(in, in + length * channels, out, [](float sample) { return 2 * sample; });
            return ZIRK_OK;
        };
        timesSidechain.numparameters = 1;
        timesSidechain.paramdesc = parameters;
        timesSidechain.read = [](ZIRK_DSP_STATE *state, float *in, float *out, unsigned int length, int channels, int *)
        {
            EXPECT_EQ(state->sidechainchannels, channels);
            std::transform(in, in + length * channels, state->sidechaindata, out, std::multiplies<float>());
            return ZIRK_OK;
        };
        return kind == DOUBLES ? &doubles : &timesSidechain;
    }

    void connect()
    {
        const int to = randomBelow(kMixers);
        const auto type = ZIRK_DSPCONNECTION_TYPE(randomBelow(ZIRK_DSPCONNECTION_TYPE_SEND_SIDECHAIN + 1));
        Connection connection = {to, to + 1 + randomBelow(kUnits - to - 1), type, randomChannelCount()};
        // The channel format of two sidechains would depend on which of them runs first.
        for (const Connection &other : mConnections)
            if (other.to == to && other.isSidechain() && connection.isSidechain())
                return;
        EXPECT_EQ(mUnits[to].dsp->addInput(mUnits[connection.from].dsp, &connection.dsp, type), ZIRK_OK);
        mConnections.push_back(connection);
    }

    // A send doesn't make its source run.
    void markRunning(int index)
    {
        mUnits[index].runs = mUnits[index].active;
        for (const Connection &connection : mConnections)
            if (connection.to == index && !connection.isSend() && mUnits[index].active && !mUnits[connection.from].runs)
                markRunning(connection.from);
    }

    Sound soundOf(int index) const
    {
        const Unit &unit = mUnits[index];
        if (!unit.runs || unit.kind == PLAYS)
            return unit.runs ? unit.played : Sound{};
        int inputs = 0;
        for (const Connection &connection : mConnections)
            inputs += connection.to == index && !connection.isSidechain();

        Sound input, sidechain;
        for (const Connection &connection : mConnections)
        {
            const Sound from = connection.to == index ? soundOf(connection.from) : Sound{};
            if (!from.channels)
                continue;
            Sound &to = connection.isSidechain() ? sidechain : input;
            if (!to.channels) // several inputs are mixed in the mixer's format, stereo
                to.channels = unit.channels                     ? unit.channels
                              : inputs > 1 && &to != &sidechain ? 2
                              : connection.matrix.empty()       ? from.channels
                                                                : connection.size;
            mix(to, from, connection.volume, connection.matrix, connection.size);
        }
        Sound factors = {input.channels};
        mix(factors, sidechain);
        for (int i = 0; i < input.channels && !unit.bypass; ++i)
        {
            const double wet = unit.pre * unit.post *
                               (unit.kind == DOUBLES           ? 2
                                : unit.kind == TIMES_SIDECHAIN ? factors.level[i]
                                                               : 1);
            input.level[i] *= wet + unit.dry;
        }
        return input;
    }

    std::mt19937 mRandom;
    GraphRig mRig{kBlock};
    std::array<Unit, kUnits> mUnits;
    std::vector<Connection> mConnections;
};
} // namespace

TEST(GraphFormula, OutputMatchesItAfterRandomChanges)
{
    for (const int seed : Seeds(20))
    {
        SCOPED_TRACE(seed);
        RandomGraph graph(seed);
        for (int step = 0; step < kSteps && !HasFailure(); ++step)
        {
            graph.change();
            const Signal heard = graph.renderStep();
            const Sound expected = graph.expectedOutput();
            for (int i = 0; i < 2; ++i)
                EXPECT_NEAR(heard.channel(i).back(), expected.level[i], 1e-4 * (1 + expected.level[i]))
                    << "step " << step;
        }
    }
}
