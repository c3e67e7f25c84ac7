// Makes random changes to random graphs of units, and compares the output with a formula: each unit adds its inputs
// with their gains, in the unit's channel format, and processes the sum.
#include "support/graph_rig.h"
#include "support/stress.h"

#include <algorithm>
#include <array>
#include <random>

namespace
{
constexpr int kBlock = 64;
constexpr int kUnitsWithInputs = 9; // unit 0 is the head of the graph
constexpr int kUnitCount = 13;      // the other units are sources: they play a constant in each channel
constexpr int kChangesPerGraph = 150;
// Enough blocks for all ramps to end, and for a change to pass through every unit.
constexpr int kBlocksPerChange = kUnitCount;

// What a unit outputs: a constant in each channel. A unit that outputs nothing has 0 channels.
struct ConstantSound
{
    int channels = 0;
    std::array<double, 6> levels = {};
};

// A connection, with the values that the test has set.
struct Connection
{
    int to, from; // indices of units
    ZIRK_DSPCONNECTION_TYPE type;
    int size; // rows and columns of the matrix, if the host sets one
    float volume = 1;
    std::vector<float> matrix = {};
    DSPConnectionI *engineConnection = nullptr;

    bool isSend() const
    {
        return type == ZIRK_DSPCONNECTION_TYPE_SEND || type == ZIRK_DSPCONNECTION_TYPE_SEND_SIDECHAIN;
    }
    bool isSidechain() const
    {
        return type == ZIRK_DSPCONNECTION_TYPE_SIDECHAIN || type == ZIRK_DSPCONNECTION_TYPE_SEND_SIDECHAIN;
    }
};

// Adds `from` to `to` as a connection does. An empty matrix means the default gains. `size` is the number of rows and
// columns.
void mix(ConstantSound &to, const ConstantSound &from, float volume = 1, const std::vector<float> &matrix = {},
         int size = 0)
{
    float gains[kKernelSize] = {};
    if (matrix.empty())
        buildDefaultMixMatrix(gains, false, to.channels, from.channels, volume);
    for (int i = 0; i < int(matrix.size()); ++i)
        gains[i / size * kKernelStride + i % size] = volume * matrix[i];
    for (int out = 0; out < to.channels; ++out)
        for (int in = 0; in < from.channels; ++in)
            to.levels[out] += gains[out * kKernelStride + in] * from.levels[in];
}

// What a unit does with its input.
enum UnitKind
{
    PASSES,
    DOUBLES,
    TIMES_SIDECHAIN, // multiplies the input by the sidechain
    PLAYS            // a source without an input
};

class RandomGraph
{
public:
    explicit RandomGraph(int seed) : mRandom(unsigned(seed))
    {
        for (int i = 0; i < kUnitCount; ++i)
        {
            Unit &unit = mUnits[i];
            unit.kind = i < kUnitsWithInputs ? UnitKind(randomBelow(PLAYS)) : PLAYS;
            if (unit.kind == PLAYS)
            {
                unit.ownSound.channels = randomChannelCount();
                std::generate_n(unit.ownSound.levels.begin(), unit.ownSound.channels,
                                [this] { return randomFraction(); });
                unit.engineUnit = mRig.source(repeatForWholeTest(unit.ownSound));
            }
            else
                unit.engineUnit = unit.kind == PASSES ? mRig.effect() : mRig.unit(descriptionOf(unit.kind));
        }
    }

    void makeRandomChange()
    {
        const int change = randomBelow(10);
        if (change < 3 || mConnections.empty())
            return addRandomConnection();
        const int index = randomBelow(int(mConnections.size()));
        Connection &connection = mConnections[index];
        Unit &unit = mUnits[1 + randomBelow(kUnitsWithInputs - 1)];
        if (change == 3)
        {
            EXPECT_EQ(mUnits[connection.to].engineUnit->disconnectFrom(mUnits[connection.from].engineUnit,
                                                                       connection.engineConnection),
                      ZIRK_OK);
            mConnections.erase(mConnections.begin() + index);
        }
        else if (change == 4)
            EXPECT_EQ(connection.engineConnection->setMix(connection.volume = randomFraction()), ZIRK_OK);
        else if (change == 5)
        {
            connection.matrix.resize(connection.size * connection.size);
            std::generate(connection.matrix.begin(), connection.matrix.end(), [this] { return randomFraction(); });
            EXPECT_EQ(connection.engineConnection->setMixMatrix(connection.matrix.data(), connection.size,
                                                                connection.size, 0),
                      ZIRK_OK);
        }
        else if (change == 6)
            EXPECT_EQ(unit.engineUnit->setActive(unit.isActive = !unit.isActive), ZIRK_OK);
        else if (change == 7)
            EXPECT_EQ(unit.engineUnit->setBypass(unit.isBypassed = !unit.isBypassed), ZIRK_OK);
        else if (change == 8)
            EXPECT_EQ(unit.engineUnit->setWetDryMix(unit.preWet = randomFraction(), unit.postWet = randomFraction(),
                                                    unit.dry = randomFraction()),
                      ZIRK_OK);
        else
        {
            unit.channels = randomBelow(2) ? randomChannelCount() : 0;
            const auto mode = unit.channels ? speakerModeFromChannels(unit.channels) : ZIRK_SPEAKERMODE_DEFAULT;
            EXPECT_EQ(unit.engineUnit->setChannelFormat(0, unit.channels, mode), ZIRK_OK);
        }
    }

    Signal renderAfterChange() { return mRig.render(mUnits[0].engineUnit, kBlocksPerChange); }

    // Returns what the head must output according to the formula, in stereo.
    ConstantSound expectedOutput()
    {
        for (Unit &unit : mUnits)
            unit.isRunning = false;
        markUnitsThatRun(0);
        ConstantSound output = {2};
        mix(output, expectedOutputOf(0));
        return output;
    }

private:
    // A unit, with the values that the test has set.
    struct Unit
    {
        DSPI *engineUnit = nullptr;
        UnitKind kind = PASSES;
        ConstantSound ownSound = {};            // only for PLAYS
        int channels = 0;                       // set by the host; 0: as many as the input has
        float preWet = 1, postWet = 1, dry = 0; // gains of the input, of the output, and of the unprocessed signal
        bool isActive = true, isBypassed = false, isRunning = false; // running: see markUnitsThatRun()
    };

    int randomBelow(int end) { return int(mRandom() % unsigned(end)); }
    float randomFraction() { return float(randomBelow(101)) / 100; }
    int randomChannelCount() { return std::array{1, 2, 6}[randomBelow(3)]; }

    // Returns the sound, long enough for all changes of the test.
    static Signal repeatForWholeTest(const ConstantSound &sound)
    {
        Signal signal{{}, sound.channels};
        for (int frame = 0; frame < (kChangesPerGraph + 1) * kBlocksPerChange * kBlock; ++frame)
            signal.samples.insert(signal.samples.end(), sound.levels.begin(), sound.levels.begin() + sound.channels);
        return signal;
    }

    static const ZIRK_DSP_DESCRIPTION *descriptionOf(UnitKind kind)
    {
        static ZIRK_DSP_PARAMETER_DESC sidechain = {.type = ZIRK_DSP_PARAMETER_TYPE_DATA,
                                                    .datadesc = {ZIRK_DSP_PARAMETER_DATA_TYPE_SIDECHAIN}};
        static ZIRK_DSP_PARAMETER_DESC *parameters[] = {&sidechain};
        static ZIRK_DSP_DESCRIPTION doubles = GraphRig::describe("doubles"),
                                    timesSidechain = GraphRig::describe("times sidechain");
        doubles.processquery = timesSidechain.processquery = GraphRig::runOneMoreBlock;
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

    // Connections always lead from a higher index to a lower one, so the graph has no circles.
    void addRandomConnection()
    {
        const int to = randomBelow(kUnitsWithInputs);
        const auto type = ZIRK_DSPCONNECTION_TYPE(randomBelow(ZIRK_DSPCONNECTION_TYPE_SEND_SIDECHAIN + 1));
        Connection connection = {to, to + 1 + randomBelow(kUnitCount - to - 1), type, randomChannelCount()};
        // A unit gets only one sidechain: with two, the channel format would depend on which of them runs first.
        for (const Connection &other : mConnections)
            if (other.to == to && other.isSidechain() && connection.isSidechain())
                return;
        EXPECT_EQ(
            mUnits[to].engineUnit->addInput(mUnits[connection.from].engineUnit, &connection.engineConnection, type),
            ZIRK_OK);
        mConnections.push_back(connection);
    }

    // Marks the unit and all units that must run for it. A send does not make its source run.
    void markUnitsThatRun(int index)
    {
        mUnits[index].isRunning = mUnits[index].isActive;
        for (const Connection &connection : mConnections)
            if (connection.to == index && !connection.isSend() && mUnits[index].isActive &&
                !mUnits[connection.from].isRunning)
                markUnitsThatRun(connection.from);
    }

    // The formula: calculates the output of a unit from the outputs of its inputs.
    ConstantSound expectedOutputOf(int index) const
    {
        const Unit &unit = mUnits[index];
        if (!unit.isRunning || unit.kind == PLAYS)
            return unit.isRunning ? unit.ownSound : ConstantSound{};
        int inputCount = 0;
        for (const Connection &connection : mConnections)
            inputCount += connection.to == index && !connection.isSidechain();

        ConstantSound input, sidechain;
        for (const Connection &connection : mConnections)
        {
            const ConstantSound from = connection.to == index ? expectedOutputOf(connection.from) : ConstantSound{};
            if (!from.channels)
                continue;
            ConstantSound &to = connection.isSidechain() ? sidechain : input;
            if (!to.channels) // several inputs are mixed in the mixer's format: stereo
                to.channels = unit.channels                         ? unit.channels
                              : inputCount > 1 && &to != &sidechain ? 2
                              : connection.matrix.empty()           ? from.channels
                                                                    : connection.size;
            mix(to, from, connection.volume, connection.matrix, connection.size);
        }
        ConstantSound sidechainFactors = {input.channels};
        mix(sidechainFactors, sidechain);
        for (int i = 0; i < input.channels && !unit.isBypassed; ++i)
        {
            const double wet = unit.preWet * unit.postWet *
                               (unit.kind == DOUBLES           ? 2
                                : unit.kind == TIMES_SIDECHAIN ? sidechainFactors.levels[i]
                                                               : 1);
            input.levels[i] *= wet + unit.dry;
        }
        return input;
    }

    std::mt19937 mRandom;
    GraphRig mRig{kBlock};
    std::array<Unit, kUnitCount> mUnits;
    std::vector<Connection> mConnections;
};
} // namespace

TEST(GraphFormula, OutputMatchesTheFormulaAfterRandomChanges)
{
    for (const int seed : Seeds(20))
    {
        SCOPED_TRACE(seed);
        RandomGraph graph(seed);
        for (int step = 0; step < kChangesPerGraph && !HasFailure(); ++step)
        {
            graph.makeRandomChange();
            const Signal heard = graph.renderAfterChange();
            const ConstantSound expected = graph.expectedOutput();
            for (int i = 0; i < 2; ++i)
                EXPECT_NEAR(heard.channel(i).back(), expected.levels[i], 1e-4 * (1 + expected.levels[i]))
                    << "step " << step;
        }
    }
}
