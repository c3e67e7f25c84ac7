// When the host changes the level of playing events, the level moves to its new value in a short ramp: without a click,
// without a gap, and without a moment in which a sound is heard twice.
#include "support/event_runtime.h"
#include "support/log_capture.h"

#include <atomic>
#include <cstdlib>
#include <functional>
#include <gtest/gtest.h>

namespace
{
// An event with an endless tone, on a bus with a VCA. The bus lets at most two events play. render() scales the output
// so that the tone has the level 1.
struct ToneOnBus
{
    EventRuntime runtime;
    ZIRK::Quorin::EventInstance *drone = nullptr;
    ZIRK::Quorin::Bus *bus = nullptr;
    ZIRK::Quorin::VCA *vca = nullptr;

    explicit ToneOnBus(float vcaVolume = 1)
    {
        EventBank bank;
        const uint32_t vcaOfBus = bank.vca("vca:/All");
        const uint32_t group = bank.groupBus(
            "bus:/Group",
            {.vcas = {vcaOfBus}, .maxPolyphony = 2, .stealingMode = 2, .properties = {{.index = 0, .type = 1}}});
        bank.inputBus(10, group);
        const uint32_t tone = bank.waveform(constant(0.5f, 4800));
        EventItem droneEvent{.number = 100, .maxInstances = 1, .stealingMode = 1, .inputBus = 10};
        droneEvent.triggered = {{bank.instrument(tone, droneEvent, {.loopCount = -1}), 0, 48000}};
        droneEvent.sustainPoints = {480};
        bank.add(droneEvent);
        EventItem silentEvent{.number = 200, .inputBus = 10}; // silent, but counts for the limit of the bus
        silentEvent.triggered = {
            {bank.instrument(bank.waveform(constant(0, 4800)), silentEvent, {.loopCount = -1}), 0, 48000}};
        silentEvent.sustainPoints = {480};
        bank.add(silentEvent);
        EventItem snapshotEvent{.number = 300, .flags = 3, .inputBus = 0}; // a snapshot that lowers the bus by 20 dB
        snapshotEvent.snapshot = bank.snapshot({.entries = {{group, 0, -20}}});
        bank.add(snapshotEvent);
        runtime.load(bank);
        EXPECT_EQ(runtime->getBus("bus:/Group", &bus), ZIRK_OK);
        EXPECT_EQ(runtime->getVCA("vca:/All", &vca), ZIRK_OK);
        EXPECT_EQ(vca->setVolume(vcaVolume), ZIRK_OK);
        drone = runtime.create(100);
        EXPECT_EQ(drone->start(), ZIRK_OK);
        render(8);
    }
    Samples render(int blocks)
    {
        Samples out = runtime.renderBlocks(blocks).left();
        for (float &sample : out)
            sample /= 0.5f * std::sqrt(0.5f);
        return out;
    }
    // Starts `count` new instances of the event with this number.
    void start(uint32_t number, int count = 1)
    {
        while (count-- > 0)
            EXPECT_EQ(runtime.create(number)->start(), ZIRK_OK);
    }
};
} // namespace

TEST(Levels, ChangesByTheHostDoNotClick)
{
    struct Step
    {
        std::function<ZIRK_RESULT(ToneOnBus &)> change;
        int blocks; // to render before the next step
    };
    const auto pause = [](bool paused) { return [=](ToneOnBus &tone) { return tone.drone->setPaused(paused); }; };
    const auto pauseBus = [](bool paused) { return [=](ToneOnBus &tone) { return tone.bus->setPaused(paused); }; };
    const auto stop = [](ToneOnBus &tone) { return tone.drone->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT); };
    // Starts a second instance. Only the loudest instance of this event is heard.
    const auto startQuieterInstance = [](ToneOnBus &tone)
    {
        ZIRK::Quorin::EventInstance *quieterInstance = tone.runtime.create(100);
        EXPECT_EQ(quieterInstance->setVolume(0.5f), ZIRK_OK);
        return quieterInstance->start();
    };
    const struct
    {
        const char *what;
        std::vector<Step> steps;
        float level; // after the last step
    } cases[] = {
        {"paused", {{pause(true), 8}}, 0},
        {"paused for a while", {{pause(true), 8}, {pause(false), 8}}, 1},
        {"paused and resumed within a block", {{pause(true), 0}, {pause(false), 8}}, 1},
        {"paused and resumed within two blocks", {{pause(true), 1}, {pause(false), 8}}, 1},
        {"paused, resumed, paused and resumed",
         {{pause(true), 1}, {pause(false), 0}, {pause(true), 0}, {pause(false), 8}},
         1},
        {"its bus paused", {{pauseBus(true), 8}}, 0},
        {"its bus paused for a while", {{pauseBus(true), 8}, {pauseBus(false), 8}}, 1},
        {"its bus paused and resumed in the next block", {{pauseBus(true), 1}, {pauseBus(false), 8}}, 1},
        {"its bus paused, resumed and paused", {{pauseBus(true), 1}, {pauseBus(false), 1}, {pauseBus(true), 8}}, 0},
        {"its bus paused, resumed, paused and resumed",
         {{pauseBus(true), 8}, {pauseBus(false), 1}, {pauseBus(true), 1}, {pauseBus(false), 8}},
         1},
        {"event and bus paused, and only the bus resumed",
         {{pause(true), 1}, {pauseBus(true), 8}, {pauseBus(false), 8}},
         0},
        {"muted", {{[](ToneOnBus &tone) { return tone.bus->setMute(true); }, 8}}, 0},
        {"volume lowered", {{[](ToneOnBus &tone) { return tone.drone->setVolume(0.25f); }, 8}}, 0.25f},
        {"volume of its VCA lowered", {{[](ToneOnBus &tone) { return tone.vca->setVolume(0.25f); }, 8}}, 0.25f},
        {"lowered by a snapshot", {{[](ToneOnBus &tone) { return tone.start(300), ZIRK_OK; }, 8}}, 0.1f},
        {"stopped", {{stop, 8}}, 0},
        {"stopped immediately", {{[](ToneOnBus &tone) { return tone.drone->stop(ZIRK_QUORIN_STOP_IMMEDIATE); }, 8}}, 0},
        {"stopped immediately and released",
         {{[](ToneOnBus &tone) { return tone.drone->stop(ZIRK_QUORIN_STOP_IMMEDIATE), tone.drone->release(); }, 8}},
         0},
        {"all events of its bus stopped immediately",
         {{[](ToneOnBus &tone) { return tone.bus->stopAllEvents(ZIRK_QUORIN_STOP_IMMEDIATE); }, 8}},
         0},
        {"stopped in slow motion", {{[](ToneOnBus &tone) { return tone.drone->setPitch(0.1f); }, 1}, {stop, 8}}, 0},
        {"stolen by two events on the same bus", {{[](ToneOnBus &tone) { return tone.start(200, 2), ZIRK_OK; }, 8}}, 0},
        {"beside a quieter instance, which is not heard", {{startQuieterInstance, 8}}, 1},
        {"stopped beside a quieter instance, which is heard from then on",
         {{startQuieterInstance, 8}, {stop, 8}},
         0.5f},
    };
    for (const auto &testCase : cases)
    {
        SCOPED_TRACE(testCase.what);
        ToneOnBus tone;
        Samples out = tone.render(1);
        for (const Step &step : testCase.steps)
        {
            EXPECT_EQ(step.change(tone), ZIRK_OK);
            const Samples newFrames = tone.render(step.blocks);
            out.insert(out.end(), newFrames.begin(), newFrames.end());
        }
        constexpr float kLargestStep = 3.0f / 64; // up to three fades of 64 samples at the same time
        for (size_t i = 1; i < out.size(); ++i)
        {
            ASSERT_LE(std::abs(out[i] - out[i - 1]), kLargestStep) << "at sample " << i;
            ASSERT_LE(out[i], 1.0001f) << "at sample " << i;
        }
        EXPECT_NEAR(out.front(), 1, 1e-4f);
        EXPECT_NEAR(out.back(), testCase.level, 1e-4f);
    }
}

TEST(Levels, AnEventStoppedAtPitch0StartsAgainWithoutAFadeIn)
{
    ToneOnBus tone;
    tone.render(2);
    EXPECT_EQ(tone.drone->setPitch(0), ZIRK_OK);
    tone.render(4);
    EXPECT_EQ(tone.drone->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
    EXPECT_EQ(tone.drone->setPitch(1), ZIRK_OK);
    tone.render(4);
    EXPECT_EQ(tone.drone->start(), ZIRK_OK);
    for (const float sample : tone.render(4))
        ASSERT_TRUE(sample == 0 || sample > 0.99f) << sample;
}

// The runtime creates the bus only when the first event starts.
TEST(Levels, AVCAVolumeSetBeforeTheFirstEventAppliesToThisEvent)
{
    ToneOnBus tone(0.25f);
    EXPECT_NEAR(tone.render(1).front(), 0.25f, 1e-4f);
}

// Without lookahead, the runtime does not schedule sounds ahead of time. So every sound begins a little late, as it
// would after the game has hung.
TEST(Levels, ALatePlaylistHasItsVolumeFromItsFirstSample)
{
    EventBank bank;
    constexpr uint32_t kWithoutLookahead = 4;
    EventItem event{.number = 100, .schedulingMode = kWithoutLookahead};
    const uint32_t entry = bank.instrument(bank.waveform(constant(0.5f, 9600)), event, {.isEntry = true});
    event.triggered = {{bank.multi({entry}, event, 0, {.volume = -12}), 1445, 48000}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    const Samples out = runtime.renderBlocks(12).left();
    const auto firstSound = std::find_if(out.begin(), out.end(), [](float sample) { return sample != 0; });
    ASSERT_NE(firstSound, out.end());
    for (auto sample = firstSound; sample != out.end(); ++sample)
        ASSERT_NEAR(*sample, 0.5f * std::sqrt(0.5f) * std::pow(10.0f, -12.0f / 20), 1e-4f) << sample - firstSound;
}

TEST(Levels, UpdatesSucceedWhenALevelOverflows)
{
    for (const float level : {1e30f, -1e30f}) // a negative level inverts the signal
    {
        ToneOnBus tone;
        EXPECT_EQ(tone.drone->setVolume(1e30f), ZIRK_OK);
        EXPECT_EQ(tone.bus->setVolume(level), ZIRK_OK);
        EXPECT_EQ(tone.vca->setVolume(1e30f), ZIRK_OK);
        tone.start(300);
        tone.render(2); // checks that the updates which apply the snapshot succeed
        EXPECT_EQ(tone.vca->setVolume(0), ZIRK_OK);
        tone.render(2);
        EXPECT_EQ(tone.render(1).back(), 0);
    }
}

// Sound designers draw short fades to avoid clicks. A fade of any length must follow the drawn line, without steps.
TEST(Levels, FadesDrawnOnTheTimelineHaveNoSteps)
{
    constexpr uint32_t kGainProperty = 4, kMultiplyCurves = 4, kClipStart = 9700, kClipLength = 24000;
    for (const std::string faded : {"a sound", "an inner event", "an entry of a faster playlist"})
        for (const int fadeFrames : {240, 960, 9600})
        {
            EventBank bank;
            EventItem event{.number = 100}, inner{.number = 200};
            const uint32_t instrument = bank.next(), tone = bank.waveform(constant(0.5f, 96000));
            const float begin = kClipStart, end = kClipStart + kClipLength, fadeLength = float(fadeFrames);
            event.curves = {bank.curve(instrument, kGainProperty,
                                       {{begin, 0}, {begin + fadeLength, 1}, {end - fadeLength, 1}, {end, 0}}, true)};
            const bool isEntry = faded == "an entry of a faster playlist";
            const InstrumentItem item{
                .isEntry = isEntry,
                .properties = {{.index = kGainProperty, .curves = event.curves, .method = kMultiplyCurves}},
                .number = instrument};
            inner.triggered = {{bank.instrument(tone, inner)}};
            bank.add(inner);
            faded == "an inner event" ? bank.nested(inner.number, event, item) : bank.instrument(tone, event, item);
            const uint32_t onTimeline = isEntry ? bank.multi({instrument}, event, 0, {.pitch = 12}) : instrument;
            event.timeLocked = {{onTimeline, kClipStart, kClipLength}};
            bank.add(event);
            EventRuntime runtime;
            runtime.load(bank);
            EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
            const Samples out = runtime.renderBlocks(75).left(kClipStart);
            float furthest = 0; // largest distance from the drawn line, in samples
            for (int i = 0; i < fadeFrames; ++i)
                for (const float sample : {out[size_t(i)], out[kClipLength - size_t(i)]})
                    furthest = std::max(furthest, std::abs(sample / (0.5f * std::sqrt(0.5f)) * fadeLength - float(i)));
            EXPECT_LT(furthest, 20) << "in " << fadeFrames << " samples of " << faded;
        }
}

// An envelope raises the volume a little in each update. The level must rise evenly. If the level only moved in a short
// ramp at the start of each update, the sound would flutter.
TEST(Levels, AnEnvelopeRaisesTheVolumeWithoutFlutter)
{
    EventBank bank;
    EventItem pad{.number = 100};
    const uint32_t instrument = bank.next(), envelope = bank.envelope(instrument, 0, -80, 0, 0, 500, 0, 0, 0, -80);
    bank.instrument(bank.waveform(constant(0.5f, 4800)), pad,
                    {.loopCount = -1, .properties = {{.index = 0, .modulators = {envelope}}}, .number = instrument});
    pad.triggered = {{instrument, 0, 48000}};
    bank.add(pad);
    EventRuntime runtime;
    runtime.load(bank);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    const Samples out = runtime.renderBlocks(40).left(9600);
    constexpr size_t kRampFrames = 64;
    const float evenRise = std::pow(10.0f, 80.0f / 20 * kRampFrames / 24000); // 80 dB in half a second
    for (size_t i = 0; i + kRampFrames < out.size(); ++i)
        ASSERT_LT(out[i + kRampFrames] / out[i], evenRise * 1.02f) << i;
}

// An envelope makes the event ten times softer. In each run, another request for memory fails while the event starts.
// Then the event may be silent, but it must never play without its envelope, which would be much too loud.
TEST(Levels, AnEventNeverPlaysWithoutItsEnvelopeWhenMemoryIsShort)
{
    static std::atomic<int> requestsUntilFailure;
    const auto allocate = [](unsigned size, ZIRK_MEMORY_TYPE, const char *)
    { return requestsUntilFailure-- == 0 ? nullptr : std::malloc(size); };
    const auto release = [](void *memory, ZIRK_MEMORY_TYPE, const char *) { std::free(memory); };
    const LogCapture quiet(ZIRK_DEBUG_LEVEL_NONE);
    ASSERT_EQ(ZIRK_Memory_Initialize(nullptr, 0, allocate, nullptr, release, ~0u), ZIRK_OK);
    EventBank bank;
    EventItem pad{.number = 100};
    const uint32_t instrument = bank.next(), envelope = bank.envelope(instrument, 0, -20, -20, -20, 0, 0, 0, 0, -20);
    bank.instrument(bank.waveform(constant(0.5f, 4800)), pad,
                    {.loopCount = -1, .properties = {{.index = 0, .modulators = {envelope}}}, .number = instrument});
    pad.triggered = {{instrument, 0, 48000}};
    bank.add(pad);
    const float expectedPeak = 0.05f * std::sqrt(0.5f);
    int failingRequest = 0, audibleRuns = 0;
    for (bool hasFailed = true; hasFailed; ++failingRequest)
    {
        requestsUntilFailure = -1;
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        requestsUntilFailure = failingRequest;
        instance->start();
        for (int i = 0; i < 10; ++i)
            runtime->update();
        hasFailed = requestsUntilFailure < 0;
        requestsUntilFailure = -1;
        const float level = peak(runtime.renderBlocks(10).left());
        audibleRuns += level > 0;
        EXPECT_NEAR(level, level > 0 ? expectedPeak : 0, 1e-4f) << "request " << failingRequest;
    }
    EXPECT_GT(failingRequest, 20);
    EXPECT_GT(audibleRuns, 0);
    EXPECT_EQ(ZIRK_Memory_Initialize(nullptr, 0, nullptr, nullptr, nullptr, ~0u), ZIRK_OK);
}

// A square wave changes the volume. Several update passes run between two edges of the wave, and they must not move the
// level.
TEST(Levels, ASquareTremoloChangesTheLevelOnlyAtItsEdges)
{
    EventBank bank;
    EventItem stutter{.number = 100};
    constexpr uint32_t kSquare = 1;
    const uint32_t instrument = bank.next(), squareWave = bank.oscillator(instrument, 0, kSquare, 15, 24);
    bank.instrument(bank.waveform(constant(0.5f, 4800)), stutter,
                    {.volume = -12,
                     .loopCount = -1,
                     .properties = {{.index = 0, .modulators = {squareWave}}},
                     .number = instrument});
    stutter.triggered = {{instrument, 0, 48000}};
    stutter.sustainPoints = {4800};
    bank.add(stutter);
    EventRuntime runtime;
    runtime.load(bank);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    const Samples out = runtime.renderBlocks(104).left(4800);
    const float low = *std::min_element(out.begin(), out.end()), high = *std::max_element(out.begin(), out.end());
    EXPECT_NEAR(low / high, std::pow(10.0f, -24 / 20.0f), 1e-3f);
    const auto framesBetween = std::count_if(
        out.begin(), out.end(), [&](float sample) { return sample > low * 1.01f && sample < high * 0.99f; });
    EXPECT_LE(framesBetween, 31 * 64); // one second has at most 31 edges, and each lasts 64 samples
}

// The oscillator moves from one random value to the next in half a cycle. Here, half a cycle lasts 15 blocks. The level
// is updated at the start of each block.
TEST(Levels, SmoothNoiseMovesTheLevelWithoutJumps)
{
    constexpr uint32_t kSmoothNoise = 6;
    constexpr float kAmount = 20, kMaxDbPerBlock = kAmount / 15;
    EventBank bank;
    EventItem wind{.number = 100};
    const uint32_t instrument = bank.next(), noise = bank.oscillator(instrument, 0, kSmoothNoise, 3.125f, kAmount);
    bank.instrument(
        bank.waveform(constant(0.5f, 4800)), wind,
        {.volume = -12, .loopCount = -1, .properties = {{.index = 0, .modulators = {noise}}}, .number = instrument});
    wind.triggered = {{instrument, 0, 48000}};
    wind.sustainPoints = {4800};
    bank.add(wind);
    EventRuntime runtime;
    runtime.load(bank);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    const Samples out = runtime.renderBlocks(600).left(4800);
    for (size_t i = 512; i < out.size(); i += 512)
        EXPECT_LE(std::fabs(20 * std::log10(out[i] / out[i - 512])), kMaxDbPerBlock + 0.01f) << "at frame " << i;
}
