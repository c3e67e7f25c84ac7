// What a runtime sends to monitoring tools: statistics, playing events, meters, its output and the host's commands. The
// tests decode these packets as a tool does.
#include "support/event_runtime.h"
#include "support/tool.h"
#include "support/wait_until.h"

#include <gtest/gtest.h>
#include <map>
#include <set>

namespace
{
constexpr uint8_t kMonitoring = 8; // type of the packets that these tests read
constexpr uint8_t kGroups = 7;     // type of the packets with the channel groups of the engine
// What a packet of the type kMonitoring contains.
enum Subtype : uint8_t
{
    SWITCH, // from the tool: switches one of the following subtypes on or off
    STATISTICS,
    HIERARCHY,
    OUTPUT = 4,
    COMMANDS,
    METERS
};
constexpr uint32_t kEvent = 100, kParameter = 200; // model numbers

// Reads the values of a packet one after another. By default, the reader begins after the header, which has 12 bytes.
struct PacketReader
{
    explicit PacketReader(const ToolPacket &packet, size_t offset = 12) : packet(packet), offset(offset) {}

    template <class T> T get()
    {
        const T value = packet.at<T>(offset);
        offset += sizeof value;
        return value;
    }
    // Reads a number of 15 bits. If bit 15 is set, a second word with higher bits follows.
    uint32_t compact()
    {
        const uint32_t low = get<uint16_t>();
        return low & 0x8000 ? (low & 0x7FFF) | uint32_t(get<uint16_t>()) << 15 : low;
    }
    // Reads a signed number in the same format.
    int compactSigned()
    {
        const uint16_t low = get<uint16_t>();
        return low & 0x8000 ? int((low & 0x7FFF) | uint32_t(get<uint16_t>()) << 15) : int(int16_t(low << 1)) >> 1;
    }
    // Reads a number of any length. Each byte has 7 bits of the number, the lowest ones first. If bit 7 is set, another
    // byte follows.
    uint32_t varint()
    {
        uint32_t value = 0;
        for (int shift = 0;; shift += 7)
        {
            const uint8_t byte = get<uint8_t>();
            value |= uint32_t(byte & 0x7F) << shift;
            if (!(byte & 0x80))
                return value;
        }
    }
    int count() { return int(varint() - 1); } // stored as the value plus 1
    uint32_t modelNumber() { return get<ZIRK_GUID>().Data1; }
    bool isAtEnd() const { return offset == packet.bytes.size(); }

    const ToolPacket &packet;
    size_t offset;
};

// The level of each channel; 1 is full scale.
struct Levels
{
    std::vector<float> peak, rms;

    static Levels read(PacketReader &in)
    {
        Levels levels;
        for (int channelsLeft = in.get<uint8_t>(); channelsLeft > 0; --channelsLeft)
        {
            levels.peak.push_back(float(in.get<uint16_t>()) / 65535 * 4);
            levels.rms.push_back(float(in.get<uint16_t>()) / 65535 * 4);
        }
        return levels;
    }
};

// The meters of one bus.
struct Meters
{
    struct Spectrum
    {
        float binHz, levelDb, centroidHz;
        std::vector<std::vector<uint8_t>> bins; // of each channel; 255 is 10 dB, 0 is -80 dB
    };

    std::vector<Levels> effects; // empty for effects that the tool has not selected
    Levels output;
    // The values of loudness meters and multiband compressors, by the index of the effect on the bus. The first value
    // of a loudness meter is the loudness of the last 400 ms in LUFS. A compressor has the gain of each band.
    std::map<uint32_t, std::vector<float>> loudness, responses;
    std::map<uint32_t, Spectrum> spectra; // also by the index of the effect
    uint32_t event = 0;                   // number of the event to which the bus belongs; 0 for a bus of the mixer
    int recordCount = 0;                  // how often the packet lists the bus

    // Returns the meters of all buses in a packet, by the numbers of the buses.
    static std::map<uint32_t, Meters> read(const ToolPacket &packet)
    {
        std::map<uint32_t, Meters> buses;
        PacketReader in(packet);
        EXPECT_EQ(in.get<uint32_t>(), 3u);
        in.get<uint64_t>();
        for (uint32_t remaining = in.get<uint32_t>(); remaining > 0; --remaining)
        {
            Meters &bus = buses[in.modelNumber()];
            bus.readBus(in);
        }
        EXPECT_TRUE(in.isAtEnd());
        return buses;
    }

private:
    // The flags say which fields follow. Fields that no test checks are skipped.
    void readBus(PacketReader &in)
    {
        ++recordCount;
        in.get<uint32_t>();
        const uint16_t flags = in.get<uint16_t>();
        in.varint(); // effects before the fader
        if (flags & 0x1)
            in.get<uint32_t>();
        if (flags & 0x2)
            in.compact(), in.compact();
        if (flags & 0x4)
            Levels::read(in);
        if (flags & 0x8)
            output = Levels::read(in);
        for (uint32_t remaining = flags & 0x10 ? in.get<uint32_t>() : 0; remaining > 0; --remaining)
        {
            in.modelNumber();
            effects.push_back(in.get<uint8_t>() ? Levels::read(in) : Levels());
            in.compact();
            in.varint();
        }
        const auto readNumbers = [&](int count, std::map<uint32_t, std::vector<float>> &numbersByEffect)
        {
            for (uint32_t remaining = in.get<uint32_t>(); remaining > 0; --remaining)
                for (std::vector<float> &numbers = numbersByEffect[in.varint()]; int(numbers.size()) < count;)
                    numbers.push_back(in.get<float>());
        };
        if (flags & 0x20)
            readNumbers(72, loudness);
        for (uint32_t remaining = flags & 0x200 ? in.get<uint32_t>() : 0; remaining > 0; --remaining)
        {
            Spectrum &spectrum = spectra[in.varint()];
            spectrum.bins.resize(size_t(in.count()));
            for (float *number : {&spectrum.binHz, &spectrum.levelDb, &spectrum.centroidHz})
                *number = in.get<float>();
            for (std::vector<uint8_t> &bins : spectrum.bins)
            {
                bins.resize(in.get<uint32_t>());
                for (uint8_t &bin : bins)
                    bin = in.get<uint8_t>();
            }
        }
        if (flags & 0x400)
            readNumbers(3, responses);
        if (flags & 0x40)
            in.compact(), in.compact();
        if (flags & 0x80)
            event = in.modelNumber();
        if (flags & 0x100)
            in.compactSigned(), in.compactSigned(), in.compactSigned();
    }
};

// An event instance in a packet of the subtype HIERARCHY.
struct PlayingInstance
{
    uint32_t handle, flags;
    uint32_t parentHandle = 0; // of the instance that plays this one

    // Returns the playing instances of all events.
    static std::vector<PlayingInstance> read(const ToolPacket &packet)
    {
        PacketReader in(packet, 24);
        for (uint32_t eventsLeft = in.get<uint32_t>(); eventsLeft > 0; --eventsLeft)
        {
            in.modelNumber(), in.compact(), in.count();
            if (in.count() > 0)
                in.count(), in.count(), in.count();
        }
        std::vector<PlayingInstance> instances(in.get<uint32_t>());
        for (PlayingInstance &instance : instances)
        {
            instance.handle = in.get<uint32_t>();
            instance.flags = in.compact();
            in.count(), in.count(), in.count(), in.count();
            if (instance.flags & 0x100)
                instance.parentHandle = in.get<uint32_t>(), in.modelNumber();
            in.compact(), in.compact(), in.compactSigned(), in.compactSigned();
        }
        return instances;
    }
};

// A runtime that plays a constant signal, and a tool that is connected to it.
struct MonitoredRuntime
{
    explicit MonitoredRuntime(uint32_t masterBusMode = ZIRK_SPEAKERMODE_DEFAULT)
    {
        EventBank bank;
        bank.masterBus({.output = 0, .speakerMode = masterBusMode});
        EventItem event{kEvent};
        event.parameters = {bank.parameter({.name = "size", .maximum = 10, .value = 3, .number = kParameter})};
        event.triggered = {
            {bank.instrument(bank.waveform(stereo(constant(0.5f, 480'000), constant(0.25f, 480'000))), event), 0,
             480'000}};
        bank.add(event);
        bank.names["event:/Tone"] = kEvent;
        runtime.load(bank);
        instance = runtime.create(kEvent);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(5);
    }

    // Requests packets of this subtype, or cancels the request.
    void sendSwitch(Tool &tool, Subtype subtype, bool on)
    {
        tool.send(kMonitoring, SWITCH, bytesOf(uint32_t(0), uint32_t(subtype), uint32_t(on)), 3);
    }
    // Switches a subtype on, and returns its first packet.
    ToolPacket switchOnAndReceive(Subtype subtype)
    {
        tool.subscribe(kMonitoring);
        sendSwitch(tool, subtype, true);
        return tool.next(kMonitoring, subtype);
    }

    const EngineSetup setup = setupWithProfiler();
    EventRuntime runtime{ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE, setup};
    const std::function<void()> update = [this] { runtime.renderBlocks(1); };
    Tool tool{setup.profilePort, update};
    ZIRK::Quorin::EventInstance *instance = nullptr;
};
} // namespace

TEST(Monitoring, ReportsTheStateOfTheRuntime)
{
    MonitoredRuntime monitored;
    const ToolPacket packet = monitored.switchOnAndReceive(STATISTICS);
    EXPECT_EQ(packet.version(), 3);
    PacketReader in(packet);
    EXPECT_EQ(in.get<uint32_t>(), 5u);
    EXPECT_EQ(in.get<uint64_t>() % 512, 0u);
    EXPECT_EQ(in.get<uint8_t>(), 1);
    EXPECT_EQ(in.get<ZIRK_3D_ATTRIBUTES>().up.y, 1);
    EXPECT_EQ(in.compact(), 0u); // left-handed
    EXPECT_GT(in.get<uint32_t>(), 1000u);
    EXPECT_EQ(in.compactSigned(), 10666); // 10.666 ms: 512 frames
    EXPECT_EQ(in.compactSigned(), 20000);
    EXPECT_GT(in.get<float>(), 0);
    in.offset += 6 * sizeof(float) + 3 * sizeof(uint64_t) + 3 * sizeof(uint32_t);
    EXPECT_TRUE(in.isAtEnd());
}

TEST(Monitoring, ListsPlayingEvents)
{
    MonitoredRuntime monitored;
    const ToolPacket packet = monitored.switchOnAndReceive(HIERARCHY);
    PacketReader in(packet);
    EXPECT_EQ(in.get<uint32_t>(), 6u);
    in.get<uint64_t>();

    ASSERT_EQ(in.get<uint32_t>(), 1u); // events
    EXPECT_EQ(in.modelNumber(), kEvent);
    EXPECT_EQ(in.compact(), 0u);
    EXPECT_EQ(in.count(), 1); // instances
    EXPECT_EQ(in.count(), 1); // playing instances
    EXPECT_EQ(in.count(), 0); // index of the first playing instance
    EXPECT_EQ(in.count(), 1); // parameters
    EXPECT_EQ(in.count(), 0);

    ASSERT_EQ(in.get<uint32_t>(), 1u); // instances
    EXPECT_EQ(in.get<uint32_t>(), uint32_t(uintptr_t(monitored.instance)));
    EXPECT_EQ(in.compact(), 0x1u | 0x10u); // flags: plays, is heard
    EXPECT_GT(in.count(), 0);              // ms
    EXPECT_EQ(in.count(), 1);              // channels
    EXPECT_EQ(in.count(), 1);
    EXPECT_EQ(in.count(), 0); // index of the first parameter value
    in.compact();
    in.compact();
    in.compactSigned();
    EXPECT_EQ(in.compactSigned(), 0); // no automated properties

    ASSERT_EQ(in.get<uint32_t>(), 1u);
    EXPECT_EQ(in.modelNumber(), kParameter);
    ASSERT_EQ(in.get<uint32_t>(), 1u);
    EXPECT_EQ(in.get<float>(), 3);
    for (int empty = 0; empty < 4; ++empty) // instruments, buses, properties, global parameters
        EXPECT_EQ(in.get<uint32_t>(), 0u);
    EXPECT_TRUE(in.isAtEnd());
}

// An event may have a property for the intensity of its snapshot. Tools get the intensity in any case.
TEST(Monitoring, ListsTheIntensityOfEachSnapshot)
{
    MonitoredRuntime monitored;
    EventBank bank;
    bank.bankID = 2;
    bank.section("snapshots");
    bank.add({.number = 300, .flags = 3, .inputBus = 0, .snapshot = bank.snapshot({.intensity = 80})});
    bank.add({.number = 301,
              .flags = 3,
              .inputBus = 0,
              .snapshot = bank.snapshot({.intensity = 60}),
              .properties = {{.index = 3}}});
    monitored.runtime.load(bank);
    for (const uint32_t event : {300, 301})
        EXPECT_EQ(monitored.runtime.create(event)->start(), ZIRK_OK);
    monitored.runtime.renderBlocks(5);
    const ToolPacket packet = monitored.switchOnAndReceive(HIERARCHY);
    PacketReader in(packet, packet.bytes.size() - 24); // the packet ends with the properties and one more number
    EXPECT_EQ(in.get<uint32_t>(), 2u);
    for (const float intensity : {80, 60})
    {
        EXPECT_EQ(in.get<uint32_t>(), 3u);
        EXPECT_EQ(in.get<float>(), intensity);
    }
}

TEST(Monitoring, TellsInnerInstancesApartAndReportsEachStartOnce)
{
    MonitoredRuntime monitored;
    EventBank bank;
    bank.bankID = 2;
    bank.section("outer event");
    EventItem outer{.number = 300};
    outer.triggered = {{bank.nested(kEvent, outer), 0, 480'000}, {bank.nested(kEvent, outer), 0, 480'000}};
    bank.add(outer);
    monitored.runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = monitored.runtime.create(outer.number);
    const uint32_t outerHandle = uint32_t(uintptr_t(instance));
    monitored.switchOnAndReceive(HIERARCHY);

    for (int start = 0; start < 3; ++start) // the second and the third call restart the event
    {
        EXPECT_EQ(instance->start(), ZIRK_OK);
        monitored.runtime.renderBlocks(10);
    }
    EXPECT_EQ(instance->setPaused(true), ZIRK_OK);

    // The tool may receive a packet long after the game has sent it. So it reads until a packet shows the pause.
    int startCount = 0;
    std::set<uint32_t> innerHandles;
    const auto showsPause = [&]
    {
        bool isPaused = false;
        innerHandles.clear();
        for (const PlayingInstance &each : PlayingInstance::read(monitored.tool.next(kMonitoring, HIERARCHY)))
        {
            startCount += each.handle == outerHandle && each.flags & 0x400;
            isPaused |= each.handle == outerHandle && each.flags & 0x4;
            if (each.parentHandle == outerHandle)
                innerHandles.insert(each.handle);
        }
        return isPaused;
    };
    EXPECT_TRUE(waitUntil(showsPause));
    EXPECT_EQ(startCount, 3);
    EXPECT_EQ(innerHandles.size(), 2u);
}

TEST(Monitoring, MetersBusesAndEvents)
{
    MonitoredRuntime monitored;
    monitored.switchOnAndReceive(METERS); // the first packet contains no levels yet, because the meters were off
    std::map<uint32_t, Meters> buses;
    const auto hasMasterBus = [&]
    {
        buses = Meters::read(monitored.tool.next(kMonitoring, METERS));
        return buses.size() > 1 && !buses[EventBank::kMasterBus].output.peak.empty();
    };
    ASSERT_TRUE(waitUntil(hasMasterBus));
    for (const uint32_t bus : {EventBank::kMasterBus, EventBank::kInputBus})
    {
        EXPECT_EQ(buses[bus].recordCount, 1) << bus;
        const Levels &output = buses[bus].output;
        ASSERT_EQ(output.peak.size(), 2u) << bus;
        EXPECT_NEAR(output.peak[0], 0.5f, 1e-4f);
        EXPECT_NEAR(output.rms[1], 0.25f, 1e-4f);
    }
}

// A sine, whose frequency is the middle of a bin of the spectrum, passes through one effect of each kind that measures.
TEST(Monitoring, SendsTheMeasurementsOfSelectedEffects)
{
    constexpr uint32_t kSpectrum = 201, kLoudness = 202, kCompressor = 203; // model numbers of the effects
    constexpr int kSpectrumFrames = 2048, kBin = 43;
    constexpr float kToneHz = float(kBin) * 48000 / kSpectrumFrames; // 1008
    const EngineSetup setup = setupWithProfiler();
    EventRuntime runtime(
        ZIRK_QUORIN_INIT_LIVE_UPDATE | ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE, setup);
    EventBank bank;
    EventItem event{kEvent};
    const Samples tone = sine(kToneHz, 48000, 480'000, 0.5f);
    event.triggered = {{bank.instrument(bank.waveform(stereo(tone, tone)), event), 0, 480'000}};
    event.effects = {bank.effect(29, {}, {.number = kSpectrum}), bank.effect(30, {}, {.number = kLoudness}),
                     bank.effect(37, {}, {.number = kCompressor}), bank.effect(3, {})};
    bank.add(event);
    runtime.load(bank);
    EXPECT_EQ(runtime.create(kEvent)->start(), ZIRK_OK);

    Tool tool(setup.profilePort, [&] { runtime.renderBlocks(1); });
    // Packets of type 6 are for live updates. The tool introduces itself as an authoring tool, and selects three
    // effects.
    tool.subscribe(6);
    tool.send(6, 1, bytesOf(3u, 2u, uint8_t(0), 0x00020312u, id(EventBank::kMasterBus), id(0)), 3);
    tool.next(6, 1);
    for (const uint32_t effect : {kSpectrum, kLoudness, kCompressor})
        tool.send(6, 2, bytesOf(2u, id(effect), uint8_t(1)));
    tool.subscribe(kMonitoring);
    tool.send(kMonitoring, SWITCH, bytesOf(0u, uint32_t(METERS), 1u), 3);
    Meters track;
    const auto hasAllMeasurements = [&]
    {
        runtime.renderBlocks(10);
        tool.dropAll();
        for (const auto &[bus, meters] : Meters::read(tool.next(kMonitoring, METERS)))
            if (meters.effects.size() == 4)
                track = meters;
        // Both values come late: the loudness is measured over 400 ms, and the levels only after the tool has selected
        // the effect.
        return !track.loudness.empty() && track.loudness.at(1)[0] > -6.2f && !track.effects[2].peak.empty();
    };
    ASSERT_TRUE(waitUntil(hasAllMeasurements));

    EXPECT_EQ(track.event, kEvent);
    for (const Levels &levels : {track.effects[0], track.effects[1]})
    {
        ASSERT_EQ(levels.peak.size(), 2u);
        EXPECT_NEAR(levels.peak[0], 0.5f, 1e-3f);
    }
    EXPECT_TRUE(track.effects[3].peak.empty()) << "the tool has not selected this effect";
    // BS.1770: a sine of about 1 kHz on both channels is as loud as its peak.
    EXPECT_NEAR(track.loudness.at(1)[0], -6.02f, 0.05f);

    const Meters::Spectrum &spectrum = track.spectra.at(0);
    EXPECT_EQ(spectrum.binHz, 48000.0f / kSpectrumFrames);
    ASSERT_EQ(spectrum.bins.size(), 2u);
    const std::vector<uint8_t> &bins = spectrum.bins[1];
    ASSERT_EQ(bins.size(), size_t(kSpectrumFrames / 2));
    EXPECT_EQ(std::max_element(bins.begin(), bins.end()) - bins.begin(), kBin);
    // With a Hamming window, the bins beside the peak have 0.23 / 0.54 of its amplitude, which is 7.41 dB less. A bin
    // has 255 steps for 90 dB.
    EXPECT_NEAR(bins[kBin] - bins[kBin - 1], 7.41 / 90 * 255, 1);
    EXPECT_NEAR(bins[kBin] - bins[kBin + 1], 7.41 / 90 * 255, 1);
    EXPECT_NEAR(spectrum.centroidHz, kToneHz, spectrum.binHz);

    EXPECT_EQ(track.responses.at(2), (std::vector<float>{1, 1, 1})) << "the compressor changes no band";
}

TEST(Monitoring, MeasuresTheUnitsOfAllEnginesOnceAGameAcceptsLiveUpdates)
{
    OfflineEngine engine;
    ZIRK::DSP *unit = nullptr;
    EXPECT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_ECHO, &unit), ZIRK_OK);
    {
        EventRuntime runtime(ZIRK_QUORIN_INIT_LIVE_UPDATE | ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE |
                                 ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                             setupWithProfiler());
    }
    unsigned microseconds = 0;
    EXPECT_EQ(unit->getCPUUsage(&microseconds, nullptr), ZIRK_OK);
    EXPECT_EQ(unit->release(), ZIRK_OK);
}

TEST(Monitoring, SendsTheOutput)
{
    MonitoredRuntime monitored;
    // The first packet contains a fade-in, because the unit that captures the output has just been connected.
    monitored.switchOnAndReceive(OUTPUT);
    ToolPacket packet = monitored.tool.next(kMonitoring, OUTPUT);
    for (int block = 0; block < 20; ++block)
    {
        const uint64_t clock = packet.at<uint64_t>(32);
        ASSERT_EQ(packet.bytes.size(), 56u + 512 * 2 * 2);
        EXPECT_EQ(packet.at<uint32_t>(12), 2u);
        EXPECT_EQ(packet.at<uint32_t>(40), 512u);
        EXPECT_EQ(packet.at<uint32_t>(44), 2u);
        // The peak of the block; the samples are stored relative to this level.
        EXPECT_NEAR(packet.at<float>(48), 0.5f, 1e-4f);
        EXPECT_EQ(packet.at<uint32_t>(52), 48000u);
        for (size_t frame = 0; frame < 512; ++frame)
        {
            ASSERT_EQ(packet.at<int16_t>(56 + frame * 4), 32767);
            ASSERT_NEAR(packet.at<int16_t>(58 + frame * 4), 16383, 1);
        }
        packet = monitored.tool.next(kMonitoring, OUTPUT);
        EXPECT_EQ(packet.at<uint64_t>(32), clock + 512) << "no block is missing";
    }
    EXPECT_EQ(peak(monitored.runtime.renderBlocks(1).left()), 0.5f) << "the capture does not change the output";
}

TEST(Monitoring, SendsEachBlockOfAMasterBusWithMoreChannelsThanTheOutput)
{
    MonitoredRuntime monitored(ZIRK_SPEAKERMODE_7POINT1);
    uint64_t clock = monitored.switchOnAndReceive(OUTPUT).at<uint64_t>(32);
    for (int block = 0; block < 100; ++block)
    {
        const ToolPacket packet = monitored.tool.next(kMonitoring, OUTPUT);
        EXPECT_EQ(packet.at<uint32_t>(44), 8u);
        EXPECT_EQ(packet.at<uint64_t>(32), clock += 512);
        EXPECT_NEAR(packet.at<float>(48), 0.5f, 1e-4f);
    }
}

TEST(Monitoring, SendsTheCommandsOfTheHost)
{
    MonitoredRuntime monitored;
    const ToolPacket firstPacket = monitored.switchOnAndReceive(COMMANDS);
    EXPECT_EQ(firstPacket.at<uint32_t>(12), 1u);
    EXPECT_EQ(monitored.instance->setPitch(0.5f), ZIRK_OK);
    const std::string line =
        "EventInstance::setPitch, " + std::to_string(uint32_t(uintptr_t(monitored.instance))) + ", 0.5\n";
    const auto hasLine = [&]
    {
        const std::string text = monitored.tool.next(kMonitoring, COMMANDS).bytes.substr(24);
        EXPECT_EQ(text.find('\0'), text.size() - 1);
        return text.find(line) != std::string::npos;
    };
    EXPECT_TRUE(waitUntil(hasLine));
}

TEST(Monitoring, NamesChannelsByTheirEvents)
{
    MonitoredRuntime monitored;
    monitored.tool.subscribe(kGroups);
    const ToolPacket packet = monitored.tool.next(kGroups);
    ASSERT_EQ((packet.bytes.size() - 12) % 296, 0u);
    // Each group has 296 bytes: its ID, the ID of its parent group, and from byte 36 on its name.
    std::map<std::string, uint64_t> groupIds, parentIds;
    for (size_t at = 12; at < packet.bytes.size(); at += 296)
    {
        const std::string name = packet.bytes.substr(at + 36, 256).c_str();
        groupIds[name] = packet.at<uint64_t>(at);
        parentIds[name] = packet.at<uint64_t>(at + 8);
    }
    EXPECT_TRUE(groupIds.contains("Global Master Bus"));
    EXPECT_TRUE(groupIds.contains("Master Bus: Tone"));
    EXPECT_TRUE(groupIds.contains("Event: Tone"));
    EXPECT_EQ(parentIds["Instrument"], groupIds["Event: Tone"]);

    monitored.tool.send(kGroups, 1, "show audibility");
    const auto showsAudibility = [&]
    { return monitored.tool.next(kGroups).bytes.find("Instrument [1.000]") != std::string::npos; };
    EXPECT_TRUE(waitUntil(showsAudibility));
}

TEST(Monitoring, DropsPacketsForAToolThatIsTooSlow)
{
    MonitoredRuntime monitored;
    monitored.switchOnAndReceive(OUTPUT);
    Tool secondTool(monitored.setup.profilePort, monitored.update);
    const int memoryBefore = memoryInUse();
    int highestMemory = 0;
    for (int i = 0; i < 5000; ++i) // 10 MB of output, which the tool does not read
    {
        monitored.runtime.renderBlocks(1);
        highestMemory = std::max(highestMemory, memoryInUse());
    }
    EXPECT_LT(highestMemory - memoryBefore, 3'000'000);

    monitored.tool.disconnect();
    secondTool.subscribe(kMonitoring);
    monitored.sendSwitch(secondTool, STATISTICS, true);
    secondTool.next(kMonitoring, STATISTICS);
    const auto hasOutputStopped = [&] // the game stops sending the output, because no connected tool wants it any more
    {
        while (secondTool.has(kMonitoring, OUTPUT))
            secondTool.next(kMonitoring, OUTPUT);
        monitored.runtime.renderBlocks(20);
        return !secondTool.has(kMonitoring, OUTPUT);
    };
    EXPECT_TRUE(waitUntil(hasOutputStopped));
}
