// Any graph, changed at random, gives what its formula says: each unit is the sum of its inputs times their gains.
#include "support/graph_rig.h"
#include "support/stress.h"

#include <array>
#include <random>

namespace
{
constexpr int kBlock = 64;
constexpr int kMixers = 8; // the first is the head
constexpr int kUnits = 12; // the others play a constant
constexpr int kSteps = 200;
using Stereo = std::array<double, 2>;

class RandomGraph
{
public:
    explicit RandomGraph(int seed) : mRandom(unsigned(seed))
    {
        for (int i = 0; i < kUnits; ++i)
        {
            Unit &unit = mUnits[i];
            if (i >= kMixers)
                unit.played = {part(), part()};
            const auto endless = [](double value) { return constant(float(value), 4 * kSteps * kBlock); };
            unit.dsp =
                i < kMixers ? mRig.effect() : mRig.source(stereo(endless(unit.played[0]), endless(unit.played[1])));
        }
    }

    void change()
    {
        const int kind = below(6);
        if (kind < 2 || mConnections.empty())
            return connect();
        const int index = below(int(mConnections.size()));
        Connection &connection = mConnections[index];
        if (kind == 2)
        {
            EXPECT_EQ(mUnits[connection.to].dsp->disconnectFrom(mUnits[connection.from].dsp, connection.dsp), ZIRK_OK);
            mConnections.erase(mConnections.begin() + index);
        }
        else if (kind == 3)
            EXPECT_EQ(connection.dsp->setMix(connection.volume = part()), ZIRK_OK);
        else if (kind == 4)
        {
            for (float &gain : connection.matrix)
                gain = part();
            EXPECT_EQ(connection.dsp->setMixMatrix(connection.matrix.data(), 2, 2, 0), ZIRK_OK);
        }
        else
        {
            Unit &unit = mUnits[1 + below(kUnits - 1)];
            unit.active = !unit.active;
            EXPECT_EQ(unit.dsp->setActive(unit.active), ZIRK_OK);
        }
    }

    // When all ramps are over.
    Stereo heard()
    {
        const Signal out = mRig.render(mUnits[0].dsp, 3);
        return {out.left().back(), out.right().back()};
    }

    Stereo expected()
    {
        for (Unit &unit : mUnits)
            unit.runs = false;
        run(0);
        return value(0);
    }

private:
    struct Unit
    {
        DSPI *dsp;
        Stereo played = {};
        bool active = true;
        bool runs = false;
    };
    struct Connection
    {
        int to, from;
        bool isSend;
        float volume = 1;
        std::array<float, 4> matrix = {1, 0, 0, 1};
        DSPConnectionI *dsp = nullptr;
    };

    int below(int end) { return int(mRandom() % unsigned(end)); }
    float part() { return float(below(101)) / 100; }

    void connect()
    {
        const int to = below(kMixers);
        Connection connection = {to, to + 1 + below(kUnits - to - 1), below(4) == 0};
        const auto type = connection.isSend ? ZIRK_DSPCONNECTION_TYPE_SEND : ZIRK_DSPCONNECTION_TYPE_STANDARD;
        EXPECT_EQ(mUnits[to].dsp->addInput(mUnits[connection.from].dsp, &connection.dsp, type), ZIRK_OK);
        mConnections.push_back(connection);
    }

    // A send does not make its source run.
    void run(int index)
    {
        mUnits[index].runs = mUnits[index].active;
        for (const Connection &connection : mConnections)
            if (connection.to == index && !connection.isSend && mUnits[index].active && !mUnits[connection.from].runs)
                run(connection.from);
    }

    Stereo value(int index) const
    {
        if (!mUnits[index].runs)
            return {};
        Stereo sum = mUnits[index].played;
        for (const Connection &connection : mConnections)
            if (connection.to == index)
            {
                const Stereo in = value(connection.from);
                for (int i = 0; i < 2; ++i)
                    sum[i] +=
                        connection.volume * (connection.matrix[2 * i] * in[0] + connection.matrix[2 * i + 1] * in[1]);
            }
        return sum;
    }

    std::mt19937 mRandom;
    GraphRig mRig{kBlock};
    std::array<Unit, kUnits> mUnits;
    std::vector<Connection> mConnections;
};
} // namespace

TEST(GraphFormula, HoldsWhateverChanges)
{
    for (const int seed : Seeds(10))
    {
        SCOPED_TRACE(seed);
        RandomGraph graph(seed);
        for (int step = 0; step < kSteps && !HasFailure(); ++step)
        {
            graph.change();
            const Stereo heard = graph.heard(), expected = graph.expected();
            for (int i = 0; i < 2; ++i)
                EXPECT_NEAR(heard[i], expected[i], 1e-4 * (1 + expected[i])) << "step " << step;
        }
    }
}
