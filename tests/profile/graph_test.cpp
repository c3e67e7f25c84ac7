// What profiling tools get from the engine: snapshots of the DSP graph, and performance figures. Also what tools can
// change in the graph.
#include "support/tool.h"
#include "support/wait_until.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace
{
// Types of packets.
constexpr uint8_t kGraph = 1;
constexpr uint8_t kStatistics = 9;
// Bytes in a packet with a snapshot of the graph: those before the first node, and those of each node.
constexpr size_t kNodesOffset = 20;
constexpr size_t kNodeSize = 94;

// What a snapshot says about one unit.
struct Node
{
    // Handles of the unit, of its channel or group, and, if the unit is a send, of the return unit that the send feeds.
    uint64_t unit, owner, returnUnit;
    // Flags: 1: active, 2: bypassed, 4: feeds the node above through a send, 8: feeds the sidechain of the node above.
    int inputCount, flags;
    std::vector<int> peaksDb; // peak level of each channel
    std::string name;
};

std::vector<Node> readNodes(const ToolPacket &snapshot)
{
    std::vector<Node> nodes;
    EXPECT_EQ((snapshot.bytes.size() - kNodesOffset) % kNodeSize, 0u);
    for (size_t at = kNodesOffset; at < snapshot.bytes.size(); at += kNodeSize)
    {
        nodes.push_back({snapshot.at<uint64_t>(at), snapshot.at<uint64_t>(at + 8), snapshot.at<uint64_t>(at + 16),
                         snapshot.at<int16_t>(at + 24), snapshot.at<uint8_t>(at + 28)});
        for (int channel = 0; channel < snapshot.at<uint8_t>(at + 29); ++channel)
            nodes.back().peaksDb.push_back(snapshot.at<int8_t>(at + 30 + channel));
        nodes.back().name = snapshot.bytes.substr(at + 62, 32).c_str();
    }
    return nodes;
}

// Returns the nodes of one unit. A unit that feeds several other units has a node below each of these.
std::vector<Node> nodesOfUnit(ZIRK::DSP *unit, const std::vector<Node> &all)
{
    std::vector<Node> found;
    std::copy_if(all.begin(), all.end(), std::back_inserter(found),
                 [&](const Node &node) { return node.unit == uint64_t(unit); });
    return found;
}
} // namespace

TEST(ProfileGraph, ShowsEachUnitBelowTheOneThatItFeeds)
{
    OfflineEngine engine(setupWithProfiler(ZIRK_INIT_METER_ALL));
    Tool tool(engine.system());
    ZIRK::ChannelGroup *master = nullptr, *group = nullptr;
    ZIRK::DSP *head = nullptr, *shared = nullptr, *upper = nullptr, *lower = nullptr, *source = nullptr;
    EXPECT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
    EXPECT_EQ(engine->createChannelGroup("group", &group), ZIRK_OK);
    EXPECT_EQ(master->getDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, &head), ZIRK_OK);
    for (ZIRK::DSP **unit : {&upper, &lower, &shared})
        EXPECT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_MIXER, unit), ZIRK_OK);
    EXPECT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_OSCILLATOR, &source), ZIRK_OK);
    EXPECT_EQ(group->addDSP(0, upper), ZIRK_OK);
    EXPECT_EQ(upper->addInput(lower), ZIRK_OK);
    EXPECT_EQ(lower->addInput(shared), ZIRK_OK);
    EXPECT_EQ(upper->addInput(shared, nullptr, ZIRK_DSPCONNECTION_TYPE_SEND_SIDECHAIN), ZIRK_OK);
    EXPECT_EQ(shared->addInput(source), ZIRK_OK);
    for (ZIRK::DSP *unit : {upper, lower, shared, source})
        EXPECT_EQ(unit->setActive(true), ZIRK_OK);
    EXPECT_EQ(lower->setBypass(true), ZIRK_OK);
    engine.renderBlocks(4);

    tool.subscribe(kGraph);
    const ToolPacket snapshot = tool.next(kGraph);
    EXPECT_EQ(snapshot.version(), 6);
    EXPECT_EQ(snapshot.at<uint32_t>(12), 48000u); // sample rate
    EXPECT_EQ(snapshot.at<uint32_t>(16), 512u);   // block length
    const std::vector<Node> nodes = readNodes(snapshot);
    ASSERT_FALSE(nodes.empty());
    EXPECT_EQ(nodes[0].unit, uint64_t(head));
    EXPECT_EQ(nodes[0].owner, uint64_t(master));
    EXPECT_EQ(nodes[0].flags, 1);

    EXPECT_EQ(nodesOfUnit(upper, nodes).at(0).owner, uint64_t(group));
    EXPECT_EQ(nodesOfUnit(lower, nodes).at(0).flags, 1 | 2);
    const std::vector<Node> sharedNodes = nodesOfUnit(shared, nodes); // the unit appears below each unit that it feeds
    ASSERT_EQ(sharedNodes.size(), 2u);
    EXPECT_EQ(sharedNodes[0].flags, 1);
    EXPECT_EQ(sharedNodes[1].flags, 1 | 4 | 8);
    EXPECT_EQ(sharedNodes[0].inputCount, 1);
    EXPECT_EQ(nodesOfUnit(source, nodes).size(), 1u)
        << "the inputs of a unit are listed only where the unit appears first";
    EXPECT_EQ(nodesOfUnit(source, nodes)[0].name, "ZIRK Oscillator");

    for (ZIRK::DSP *unit : {source, shared, lower})
        EXPECT_EQ(unit->release(), ZIRK_OK);
    EXPECT_EQ(group->removeDSP(upper), ZIRK_OK);
    EXPECT_EQ(upper->release(), ZIRK_OK);
    EXPECT_EQ(group->release(), ZIRK_OK);
}

TEST(ProfileGraph, ReportsLevelsInWholeDecibels)
{
    OfflineEngine engine(setupWithProfiler(ZIRK_INIT_METER_ALL));
    Tool tool(engine.system());
    tool.subscribe(kGraph);
    ZIRK::ChannelGroup *master = nullptr;
    ZIRK::DSP *head = nullptr;
    EXPECT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
    EXPECT_EQ(master->getDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, &head), ZIRK_OK);
    // A peak of 2 is 6.02 dB, and 0.5 is -6.02 dB: the fraction is cut off. A peak of 10 is 20 dB, but tools get at
    // most 10 dB.
    for (const auto &[peak, peakDb] : {std::pair(2.0f, 6), {0.5f, -6}, {10.0f, 10}})
    {
        ZIRK::Channel *channel =
            engine.play(engine.sound(stereo(constant(peak, 480), silence(480)), 48000, ZIRK_LOOP_NORMAL));
        engine.renderBlocks(8);
        const auto showsPeak = [&, peakDb = peakDb]
        {
            const std::vector<Node> nodes = nodesOfUnit(head, readNodes(tool.next(kGraph)));
            return nodes.size() == 1 && nodes[0].peaksDb == std::vector<int>{peakDb, -80};
        };
        EXPECT_TRUE(waitUntil(showsPeak)) << peak;
        channel->stop();
    }
}

TEST(ProfileGraph, FollowsValidCommandsOfTools)
{
    OfflineEngine engine(setupWithProfiler());
    Tool tool(engine.system());
    tool.subscribe(kGraph);
    ZIRK::ChannelGroup *master = nullptr;
    ZIRK::DSP *head = nullptr;
    EXPECT_EQ(engine->getMasterChannelGroup(&master), ZIRK_OK);
    EXPECT_EQ(master->getDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, &head), ZIRK_OK);
    const auto isBypassed = [&]
    {
        bool bypassed = false;
        EXPECT_EQ(head->getBypass(&bypassed), ZIRK_OK);
        return bypassed;
    };
    const auto waitUntilNameContains = [&](const char *part)
    { return waitUntil([&] { return readNodes(tool.next(kGraph)).at(0).name.find(part) != std::string::npos; }); };

    // Subtype 3 sets the bypass of a unit, and subtype 1 chooses what is shown beside the names of the units. The last
    // argument is the packet's version. The first three commands are invalid, so they must have no effect. The fourth
    // command is valid. When the test sees its effect, the game has already handled the invalid commands.
    tool.send(kGraph, 3, bytesOf(uint64_t(head)), 6);             // has no value
    tool.send(kGraph, 3, bytesOf(uint64_t(123), uint8_t(1)), 6);  // no unit has this handle
    tool.send(kGraph, 3, bytesOf(uint64_t(head), uint8_t(1)), 4); // an old version
    tool.send(kGraph, 1, "show DELAYS", 6);
    EXPECT_TRUE(waitUntilNameContains(" [0 0]"));
    EXPECT_FALSE(isBypassed());
    tool.send(kGraph, 3, bytesOf(uint64_t(head), uint8_t(1)), 6);
    EXPECT_TRUE(waitUntil([&] { return engine->update(), isBypassed(); }));
    tool.send(kGraph, 1, bytesOf("Show None", uint8_t(0)), 6);
    EXPECT_TRUE(waitUntil([&] { return readNodes(tool.next(kGraph)).at(0).name.find('[') == std::string::npos; }));
}

TEST(ProfileGraph, SendsASnapshotOfEachBlockUnlessTheToolWantsFewer)
{
    OfflineEngine engine(setupWithProfiler());
    Tool tool(engine.system());
    tool.subscribe(kGraph);
    tool.next(kGraph);
    for (int block = 0; block < 20; ++block)
    {
        tool.dropAll();
        engine.renderBlocks(1);
        ASSERT_TRUE(waitUntil([&] { return tool.has(kGraph); })) << block;
    }
}

TEST(ProfileGraph, ReportsAnyNumberOfUnits)
{
    constexpr int kUnits = 1000;
    OfflineEngine engine(setupWithProfiler());
    Tool tool(engine.system());
    ZIRK::ChannelGroup *groups[kUnits];
    for (ZIRK::ChannelGroup *&group : groups)
        EXPECT_EQ(engine->createChannelGroup("one", &group), ZIRK_OK);
    engine.renderBlocks(1);
    tool.subscribe(kGraph);
    EXPECT_GT(readNodes(tool.next(kGraph)).size(), size_t(kUnits));
    for (ZIRK::ChannelGroup *group : groups)
        EXPECT_EQ(group->release(), ZIRK_OK);
}

TEST(ProfileStats, ReportsPlayingChannels)
{
    EngineSetup setup = setupWithProfiler();
    setup.maxChannels = 20;
    setup.softwareChannels = 2;
    OfflineEngine engine(setup);
    Tool tool(engine.system());
    for (int i = 0; i < 5; ++i)
        engine.play(engine.sound(mono(constant(0.1f, 100)), 48000, ZIRK_LOOP_NORMAL));
    engine.renderBlocks(2);
    tool.subscribe(kStatistics);
    const ToolPacket statistics = tool.next(kStatistics);
    EXPECT_EQ(statistics.bytes.size(), 72u);
    EXPECT_GT(statistics.at<float>(12), 0);        // processor time of the mixer
    EXPECT_EQ(statistics.at<int16_t>(28), 2);      // channels with a real voice
    EXPECT_EQ(statistics.at<int16_t>(30), 2);      // maximum number of real voices (setSoftwareChannels)
    EXPECT_EQ(statistics.at<int16_t>(32), 3);      // virtual channels
    EXPECT_EQ(statistics.at<int16_t>(34), 20);     // maximum number of channels
    EXPECT_EQ(statistics.at<uint32_t>(36), 0u);    // no ADPCM decoders
    EXPECT_EQ(statistics.at<int16_t>(62), 2);      // sources that play uncompressed samples
    EXPECT_GT(statistics.at<uint32_t>(64), 1000u); // bytes of memory in use
    EXPECT_GE(statistics.at<uint32_t>(68), statistics.at<uint32_t>(64)); // largest number of bytes so far
}
