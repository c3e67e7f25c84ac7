// Instruments, jumps and halts of a timeline that depend on conditions, such as the value of a parameter.
//
// Many events here are loops: the transition {51, 50, end, end} has the number 51 and jumps from the position `end`
// back to the marker with the number 50.
#include "event/spans.h"
#include "support/event_runtime.h"
#include "support/make_sound.h"

#include <gtest/gtest.h>

#include <climits>

static constexpr int kBlock = 512;

// Adds an instrument to the event that sounds while the parameter "Danger" is at least 0.5, and returns its number.
static uint32_t addDangerLayer(EventBank &bank, EventItem &event, uint32_t waveform,
                               InstrumentItem item = {.loopCount = -1})
{
    const uint32_t danger = bank.parameterOf(bank.parameter({.name = "Danger"}));
    item.conditions = EventBank::within(danger, 0.5f, 1);
    const uint32_t layer = bank.instrument(waveform, event, item);
    event.parameters = {bank.use(danger, {}, {layer})};
    return layer;
}

TEST(Timeline, ATransitionRegionJumpsAtTheNextBarAfterItsConditionBecomesTrue)
{
    EventBank bank;
    EventItem event{.number = 100};
    const uint32_t danger = bank.parameter({.name = "Danger"});
    constexpr uint32_t kBarUnit = 1;
    event.parameters = {danger};
    event.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 480)), event), 400000, 480}};
    event.markers = {{50, 400000, "fight"}};
    event.tempos = {{0, 130, 3, 4}};
    event.transitions = {{.number = 51,
                          .destination = 50,
                          .start = 0,
                          .end = 380000,
                          .conditions = EventBank::within(bank.parameterOf(danger), 0.5f, 1),
                          .quantizationUnit = kBarUnit,
                          .quantizationCount = 1}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = start(runtime);
    const int kBlocksBeforeChange = 150;
    EXPECT_EQ(peak(runtime.renderBlocks(kBlocksBeforeChange).left()), 0);
    EXPECT_EQ(instance->setParameterByName("Danger", 1), ZIRK_OK);
    const std::vector<Span> spans = spansIn(runtime.renderBlocks(200).left());
    // In samples. The condition becomes true after 76800 samples, in the second bar. So the jump comes after this bar.
    const int secondBarEnd = int(2 * 3 * 60.0 * 48000 / 130 + 0.5);
    ASSERT_FALSE(spans.empty());
    EXPECT_EQ(spans[0].first, secondBarEnd - kBlocksBeforeChange * kBlock);
}

// The timeline is scheduled about 100 ms ahead. In each case, a condition changes 41 ms before a clip begins or ends.
// The change must still apply to the sound of this clip.
TEST(Timeline, ConditionsStillApplyToScheduledSounds)
{
    // In frames: when the condition changes, where the clip begins or ends, and the length of the sound.
    constexpr int kChangeFrame = 43 * kBlock, kClipEdge = 24000, kSoundFrames = 24000;
    constexpr int kFadeFrames = 64;
    const struct
    {
        const char *name;
        bool isTimeLocked;
        TriggerItem clip;
        float valueBefore, valueAfter; // value of the parameter; the condition is true for 1
        Span expectedSpan;
    } cases[] = {
        {"becomes true before a clip", false, {0, kClipEdge, 9600}, 0, 1, {kClipEdge, kClipEdge + kSoundFrames}},
        {"becomes true before a time-locked clip", true, {0, kClipEdge, 9600}, 0, 1, {kClipEdge, kClipEdge + 9600}},
        {"becomes true before the end of a clip",
         false,
         {0, 0, kClipEdge},
         0,
         1,
         {kChangeFrame, kChangeFrame + kSoundFrames}},
        {"becomes true before the end of a time-locked clip", true, {0, 0, kClipEdge}, 0, 1, {kChangeFrame, kClipEdge}},
        {"becomes false before a short clip", false, {0, kClipEdge, 1200}, 1, 0, {}},
        {"becomes false before a short time-locked clip", true, {0, kClipEdge, 1200}, 1, 0, {}},
        {"becomes false before the end of a time-locked clip",
         true,
         {0, 0, kClipEdge},
         1,
         0,
         {0, kChangeFrame + kFadeFrames}},
    };
    for (const auto &testCase : cases)
        for (const float release : {0.0f, 10.0f}) // of a volume envelope, in ms; 0: no envelope
        {
            EventBank bank;
            EventItem event{.number = 100};
            const uint32_t danger = bank.parameterOf(bank.parameter({.name = "Danger"}));
            InstrumentItem item{.conditions = EventBank::within(danger, 0.5f, 1), .number = bank.next()};
            if (release > 0)
                item.properties = {
                    {.index = 0, .modulators = {bank.envelope(item.number, 0, 0, 0, 0, 0, 0, 0, release, -80)}}};
            TriggerItem clip = testCase.clip;
            clip.instrument = bank.instrument(bank.waveform(constant(0.5f, kSoundFrames)), event, item);
            (testCase.isTimeLocked ? event.timeLocked : event.triggered) = {clip};
            event.parameters = {bank.use(danger, {}, {clip.instrument})};
            bank.add(event);
            EventRuntime runtime;
            runtime.load(bank);
            ZIRK::Quorin::EventInstance *instance = runtime.create(100);
            EXPECT_EQ(instance->setParameterByName("Danger", testCase.valueBefore), ZIRK_OK);
            EXPECT_EQ(instance->start(), ZIRK_OK);
            Samples heard = runtime.renderBlocks(kChangeFrame / kBlock).left();
            EXPECT_EQ(instance->setParameterByName("Danger", testCase.valueAfter), ZIRK_OK);
            const Samples heardAfterChange = runtime.renderBlocks(80).left();
            heard.insert(heard.end(), heardAfterChange.begin(), heardAfterChange.end());
            const std::vector<Span> spans = spansIn(heard);
            const Span heardSpan = spans.empty() ? Span{} : Span{spans.front().first, spans.back().second};
            EXPECT_NEAR(heardSpan.first, testCase.expectedSpan.first, 2) << testCase.name << ", release " << release;
            // The release of the envelope begins where it was planned: at the end of the clip.
            const int clipEnd = int(clip.position + clip.length);
            const int end = release > 0 && !spans.empty() ? clipEnd : testCase.expectedSpan.second;
            EXPECT_NEAR(heardSpan.second, end, release > 0 ? 480 + 2 * kBlock : 2)
                << testCase.name << ", release " << release;
        }
}

// A curve on the timeline sets the parameter from 0 to 1 exactly where a sound begins. The condition is that of a jump
// or halt at this position, or that of the sound itself. All of them are decided about 100 ms earlier.
TEST(Timeline, ConditionsApplyToTheValueThatTheTimelineSetsAtTheirPosition)
{
    constexpr uint32_t kStep = 24000, kValue = 2, kConstant = 3; // a property of parameters, and a kind of curve
    const struct
    {
        const char *condition;
        float value; // with which the condition is true
        bool isHeard;
    } cases[] = {{"jump", 0, true},  {"jump", 1, false},  {"halt", 0, true},
                 {"halt", 1, false}, {"sound", 0, false}, {"sound", 1, true}};
    for (const auto &[condition, value, isHeard] : cases)
    {
        EventBank bank;
        EventItem event{.number = 100, .markers = {{50, 240000, "silence"}}};
        const uint32_t part = bank.next();
        const std::string program = EventBank::within(part, value, value);
        event.curves = {bank.curve(part, kValue, {{0, 0, 0, kConstant}, {kStep, 1}}, /*isTimeline*/ true)};
        const bool isSound = condition == std::string("sound");
        const uint32_t sound =
            bank.instrument(bank.waveform(constant(0.5f, 4800)), event, {.conditions = isSound ? program : bytes(0u)});
        event.parameters = {bank.parameter(
            {.name = "Part", .properties = {{.index = kValue, .curves = event.curves}}, .number = part}, {}, {sound})};
        event.triggered = {{sound, kStep}};
        if (condition == std::string("jump"))
            event.transitions = {{51, 50, kStep, kStep, program}};
        if (condition == std::string("halt"))
            event.sustainPoints = {{kStep, program}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        start(runtime);
        const std::vector<Span> spans = spansIn(runtime.renderBlocks(80).left());
        ASSERT_EQ(spans.size(), size_t(isHeard)) << condition << " if " << value;
        if (isHeard)
        {
            EXPECT_EQ(spans[0].first, int(kStep)) << condition;
        }
    }
}

// A curve on the timeline changes the parameter 83 ms before the end of a loop, and back at the start of the loop. When
// the parameter changes, the next repetition is already scheduled. Its sound must begin with the loop or stay silent,
// as the value at the start of the loop says.
TEST(Timeline, ConditionsInALoopApplyToTheValueAtItsStart)
{
    constexpr uint32_t kValue = 2, kConstant = 3; // a property of parameters, and a kind of curve
    constexpr int kStep = 20000, kLoop = 24000;
    for (const float valueAtStart : {0, 1})
    {
        EventBank bank;
        EventItem event{.number = 100, .transitions = {{51, 50, kLoop, kLoop}}, .markers = {{50, 0, "start"}}};
        const uint32_t part = bank.next();
        event.curves = {bank.curve(part, kValue, {{0, valueAtStart, 0, kConstant}, {kStep, 1 - valueAtStart}},
                                   /*isTimeline*/ true)};
        const uint32_t sound =
            bank.instrument(bank.waveform(constant(0.5f, kLoop)), event, {.conditions = EventBank::within(part, 1, 1)});
        event.parameters = {bank.parameter(
            {.name = "Part", .properties = {{.index = kValue, .curves = event.curves}}, .number = part}, {}, {sound})};
        event.timeLocked = {{sound, 0, kLoop}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        start(runtime);
        const std::vector<Span> spans = spansIn(runtime.renderBlocks(90).left());
        // When the parameter changes within the clip, the sound begins or ends up to three blocks later.
        ASSERT_EQ(spans.size(), 2) << valueAtStart;
        EXPECT_EQ(valueAtStart == 1 ? spans[1].first : spans[0].second, kLoop) << valueAtStart;
    }
}

// Event 100 repeats its first `loop` samples. In them, a sound plays while a parameter is 1. The timeline sets this
// parameter: each step has a position and the value from there on.
static EventBank makeLoopWithCondition(uint32_t loop, const std::vector<std::pair<float, float>> &steps,
                                       bool isTimeLocked, int maxPolyphony = INT_MAX)
{
    constexpr uint32_t kValue = 2, kConstant = 3; // a property of parameters, and a kind of curve
    std::vector<CurvePointItem> points;
    for (const auto &[position, value] : steps)
        points.push_back({position, value, 0, kConstant});
    EventBank bank;
    EventItem event{.number = 100, .transitions = {{51, 50, loop, loop}}, .markers = {{50, 0, "start"}}};
    const uint32_t part = bank.next();
    event.curves = {bank.curve(part, kValue, points, /*isTimeline*/ true)};
    const uint32_t sound =
        bank.instrument(bank.waveform(constant(0.5f, 480)), event,
                        {.loopCount = -1, .conditions = EventBank::within(part, 1, 1), .maxPolyphony = maxPolyphony});
    event.parameters = {bank.parameter(
        {.name = "Part", .properties = {{.index = kValue, .curves = event.curves}}, .number = part}, {}, {sound})};
    (isTimeLocked ? event.timeLocked : event.triggered) = {{sound, 0, loop}};
    bank.add(event);
    return bank;
}

// The condition becomes true 83 ms before the end of a loop, and stays true at the start of the loop. At that time, the
// sound is already scheduled to begin with the loop. But it must also be heard in the rest of this repetition.
TEST(Timeline, ASoundPlaysInTheRestOfALoopInWhichItsConditionBecomesTrue)
{
    constexpr int kOff = 8000, kOn = 20000, kLoop = 24000, kLatest = kOn + 4 * kBlock;
    for (const auto &[isTimeLocked, maxPolyphony] : {std::pair{true, INT_MAX}, {true, 1}, {false, INT_MAX}})
    {
        EventRuntime runtime;
        runtime.load(makeLoopWithCondition(kLoop, {{0, 1}, {kOff, 0}, {kOn, 1}}, isTimeLocked, maxPolyphony));
        start(runtime);
        const Samples out = runtime.renderBlocks(90).left();
        const std::pair<int, float> expected[] = {
            {kOn - 100, 0}, {kLatest, 0.5f}, {kLoop - 100, 0.5f}, {kLoop + 4800, 0.5f}, {kLoop + kOn - 100, 0}};
        for (const auto &[frame, level] : expected)
            EXPECT_NEAR(out[frame], level * kSpeakerGain, 1e-3f)
                << frame << (isTimeLocked ? ", time-locked, " : ", ") << maxPolyphony;
    }
}

// Event 100 repeats its first half second. In it, a sound plays while the parameter "Danger" is high. The timeline
// halts at `halt`.
static EventBank makeLayerInALoopWithAHalt(uint32_t halt)
{
    constexpr uint32_t kLoop = 24000;
    EventBank bank;
    EventItem event{.number = 100, .transitions = {{51, 50, kLoop, kLoop}}, .markers = {{50, 0, "start"}}};
    const uint32_t layer = addDangerLayer(bank, event, bank.waveform(constant(0.5f, 480)));
    event.timeLocked = {{layer, 0, kLoop}};
    event.sustainPoints = {halt};
    bank.add(event);
    return bank;
}

// The host changes the parameter 59 ms before a loop restarts. At that time, it is already scheduled that the timeline
// halts shortly after the start of the loop. But the sound must be heard in the rest of this repetition.
TEST(Timeline, ASoundWhoseConditionBecomesTrueShortlyBeforeAHaltIsHeard)
{
    constexpr int kStartMs = 100, kChangeBlock = 32;
    EventRuntime runtime;
    runtime.load(makeLayerInALoopWithAHalt(500));
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->setTimelinePosition(kStartMs), ZIRK_OK); // the timeline begins after the halt
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(kChangeBlock);
    EXPECT_EQ(instance->setParameterByName("Danger", 1), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_NEAR(runtime.renderBlocks(1).left()[0], 0.5f * kSpeakerGain, 1e-3f);
}

// The timeline was to halt just before its loop restarts, but a key-off came in time. So the sound still belongs to the
// present repetition of the loop, and must be heard in the rest of it.
TEST(Timeline, ASoundWhoseConditionBecomesTrueAfterACancelledHaltIsHeardAtOnce)
{
    constexpr int kKeyOffBlock = 40;
    EventRuntime runtime;
    runtime.load(makeLayerInALoopWithAHalt(23900));
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(kKeyOffBlock);
    EXPECT_EQ(instance->keyOff(), ZIRK_OK);
    runtime.renderBlocks(1);
    EXPECT_EQ(instance->setParameterByName("Danger", 1), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_NEAR(runtime.renderBlocks(1).left()[0], 0.5f * kSpeakerGain, 1e-3f);
}

// The condition is true at the start of the loop, and the sound is already scheduled to begin there. But then the host
// seeks to a position where the condition is false. The sound must begin only where the condition becomes true again.
TEST(Timeline, ASeekJustBeforeALoopRestartsCancelsASoundWhoseConditionIsFalseThere)
{
    constexpr int kOff = 9600, kTarget = 12000, kOn = 24000, kLoop = 48000, kSeekDelay = 2 * kBlock;
    for (const bool isTimeLocked : {true, false})
        for (const int seekBlock : {90, 92}) // the seek is heard just before the loop restarts, or just after
        {
            SCOPED_TRACE(testing::Message() << seekBlock << (isTimeLocked ? ", time-locked" : ""));
            EventRuntime runtime;
            runtime.load(makeLoopWithCondition(kLoop, {{0, 1}, {kOff, 0}, {kOn, 1}, {kOn + 9600, 0}}, isTimeLocked));
            ZIRK::Quorin::EventInstance *instance = runtime.create(100);
            EXPECT_EQ(instance->start(), ZIRK_OK);
            runtime.renderBlocks(seekBlock);
            EXPECT_EQ(instance->setTimelinePosition(kTarget / 48), ZIRK_OK);
            const Samples out = runtime.renderBlocks(50).left();
            const std::pair<int, float> expected[] = {{kTarget + 200, 0}, {kOn - 100, 0}, {kOn + 4 * kBlock, 0.5f}};
            for (const auto &[position, level] : expected)
                EXPECT_NEAR(out[position - kTarget + kSeekDelay], level * kSpeakerGain, 1e-3f) << position;
        }
}

// A curve on the timeline changes the parameter 2 ms after the start of the loop. At the end of the loop, the parameter
// has the same value as after this change. So no update pass sees the value that it has at the start of the clip.
TEST(Timeline, ASoundFollowsAConditionThatChangesJustAfterALoopRestarts)
{
    constexpr int kStep = 100, kLoop = 23600; // the step is in the same block as the start of the loop
    for (const bool isTimeLocked : {true, false})
        for (const float valueAfterStep : {0, 1})
        {
            EventRuntime runtime;
            runtime.load(
                makeLoopWithCondition(kLoop, {{0, 1 - valueAfterStep}, {kStep, valueAfterStep}}, isTimeLocked));
            start(runtime);
            const Samples out = runtime.renderBlocks(90).left();
            for (const int frame : {5 * kBlock, kLoop - 100, kLoop + 5 * kBlock, 2 * kLoop - 2000})
                EXPECT_NEAR(out[frame], valueAfterStep * 0.5f * kSpeakerGain, 1e-3f)
                    << frame << (isTimeLocked ? ", time-locked" : "");
        }
}

// The host seeks from the end of a loop into its middle, and the condition is true at both positions. But before the
// seek is heard, the loop restarts, and the condition is false there.
TEST(Timeline, ASeekJustBeforeALoopRestartsKeepsASoundWhoseConditionIsTrue)
{
    constexpr int kOn = 9600, kTarget = 12000, kLoop = 48000, kSeekBlock = 92, kSeekDelay = 2 * kBlock;
    for (const bool isTimeLocked : {true, false})
    {
        EventRuntime runtime;
        runtime.load(makeLoopWithCondition(kLoop, {{0, 0}, {kOn, 1}}, isTimeLocked));
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(kSeekBlock);
        EXPECT_EQ(instance->setTimelinePosition(kTarget / 48), ZIRK_OK);
        const Samples out = runtime.renderBlocks(20).left();
        EXPECT_NEAR(out[kSeekDelay + 200], 0.5f * kSpeakerGain, 1e-3f) << isTimeLocked;
        EXPECT_NEAR(out[kSeekDelay + 9600 - 2 * kBlock], 0.5f * kSpeakerGain, 1e-3f) << isTimeLocked;
    }
}

// A parameter switches a loop on 80 ms before a transition, which is already scheduled. The transition must mute the
// loop. If the host seeks before the transition begins, the loop must end at the seek.
TEST(Timeline, ALoopSwitchedOnJustBeforeATransitionEndsWithTheTransitionOrASeek)
{
    constexpr int kSwitchBlock = 40, kTransition = 24320, kLength = 9600, kFadeFrames = 64;
    for (const bool isTimeLocked : {true, false})
        for (const bool seeks : {false, true})
        {
            EventBank bank;
            EventItem event{.number = 100, .markers = {{50, 240000, "silence"}}};
            const uint32_t layer =
                addDangerLayer(bank, event, bank.waveform(constant(0.5f, 4800)), {.loopCount = -1, .flags = 1});
            (isTimeLocked ? event.timeLocked : event.triggered) = {{layer, 0, 96000}};
            event.sustainPoints = {480000}; // keeps the event playing
            event.transitions = {{51, 50, kTransition, kTransition}};
            event.transitions[0].timeline = {.length = kLength, .leadIn = kLength};
            event.transitions[0].timeline.fadeOut = {{event.masterTrack(), bank.shape({{0, 0}, {kLength, 0}}, true)}};
            bank.add(event);
            EventRuntime runtime;
            runtime.load(bank);
            ZIRK::Quorin::EventInstance *instance = start(runtime);
            runtime.renderBlocks(kSwitchBlock);
            EXPECT_EQ(instance->setParameterByName("Danger", 1), ZIRK_OK);
            EXPECT_EQ(seeks ? instance->setTimelinePosition(5000) : ZIRK_OK, ZIRK_OK);
            const std::vector<Span> spans = spansIn(runtime.renderBlocks(60).left());
            ASSERT_FALSE(spans.empty());
            EXPECT_NEAR(spans.back().second, seeks ? 2 * kBlock : kTransition - kSwitchBlock * kBlock, kFadeFrames + 2)
                << (isTimeLocked ? "time-locked" : "triggered") << (seeks ? ", seek" : "");
        }
}

// The loop's clip ends just before a transition, in which the release of the loop is heard. The condition of the loop
// becomes false 70 ms before it, when this release is already planned.
TEST(Timeline, ALoopEndsWithTheReleaseThatIsPlannedForATransition)
{
    constexpr int kChangeBlock = 40, kClipEnd = 24000, kTransition = 24100, kLength = 9600, kReleaseMs = 20;
    EventBank bank;
    EventItem event{.number = 100, .markers = {{50, 240000, "silence"}}};
    const uint32_t danger = bank.parameterOf(bank.parameter({.name = "Danger", .value = 1}));
    InstrumentItem item{.loopCount = -1, .conditions = EventBank::within(danger, 0.5f, 1), .number = bank.next()};
    item.properties = {{.index = 0, .modulators = {bank.envelope(item.number, 0, 0, 0, 0, 0, 0, 0, kReleaseMs, -80)}}};
    const uint32_t layer = bank.instrument(bank.waveform(constant(0.5f, 4800)), event, item);
    event.parameters = {bank.use(danger, {}, {layer})};
    event.timeLocked = {{layer, 0, kClipEnd}};
    event.sustainPoints = {480000}; // keeps the event playing
    event.transitions = {{51, 50, kTransition, kTransition}};
    event.transitions[0].timeline = {.length = kLength, .leadIn = kLength};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = start(runtime);
    runtime.renderBlocks(kChangeBlock);
    EXPECT_EQ(instance->setParameterByName("Danger", 0), ZIRK_OK);
    const std::vector<Span> spans = spansIn(runtime.renderBlocks(60).left());
    ASSERT_FALSE(spans.empty());
    EXPECT_NEAR(spans.back().second, kClipEnd - kChangeBlock * kBlock + kReleaseMs * 48, 2 * kBlock);
}

// When the condition becomes false, the next repetitions of the loop are already scheduled. None of them may be heard.
TEST(Timeline, AShortLoopEndsWhenItsConditionBecomesFalse)
{
    constexpr int kChangeFrame = 43 * kBlock, kFadeFrames = 64;
    EventBank bank;
    EventItem event{.number = 100};
    const uint32_t layer = addDangerLayer(bank, event, bank.waveform(constant(0.5f, 1200)), {});
    event.timeLocked = {{layer, 0, 1200}};
    event.markers = {{300, 0, "start"}};
    event.transitions = {{301, 300, 1200, 1200}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->setParameterByName("Danger", 1), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    EXPECT_GT(peak(runtime.renderBlocks(kChangeFrame / kBlock).left()), 0.3f);
    EXPECT_EQ(instance->setParameterByName("Danger", 0), ZIRK_OK);
    const std::vector<Span> spans = spansIn(runtime.renderBlocks(40).left());
    EXPECT_LE(spans.empty() ? 0 : spans.back().second, kFadeFrames + 2);
}

// A seek cancels the scheduled end of a clip. But if the condition of the sound became false in the same game frame,
// the sound must still end.
TEST(Timeline, ALoopEndedByItsConditionStaysSilentAfterASeek)
{
    constexpr uint32_t kStreamed = 2; // mode of a waveform
    EventBank bank;
    EventItem event{.number = 100};
    const uint32_t layer = addDangerLayer(bank, event, bank.waveform(constant(0.5f, 1200), kStreamed));
    // The silent clip keeps the event playing after the seek.
    event.triggered = {{layer, 0, 24000}, {bank.silence(1, event), 96000, 480}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->setParameterByName("Danger", 1), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    EXPECT_GT(peak(runtime.renderBlocks(44).left()), 0.3f);
    EXPECT_EQ(instance->setParameterByName("Danger", 0), ZIRK_OK);
    EXPECT_EQ(instance->setTimelinePosition(1000), ZIRK_OK);
    runtime.renderBlocks(30);
    EXPECT_EQ(peak(runtime.renderBlocks(20).left()), 0);
}

// A sound plays while the parameter is 1. It was never heard when the host sets the parameter back, so it must not be
// heard after the pause, nor twice if the parameter is 1 again.
TEST(Timeline, ASoundSwitchedOffInAPauseIsNotHeardAfterThePause)
{
    for (const std::vector<float> &values : {std::vector<float>{1, 0}, {1, 0, 1}})
    {
        EventBank bank;
        EventItem event{.number = 100, .sustainPoints = {480000}};
        addDangerLayer(bank, event, bank.waveform(constant(0.25f, 48000)));
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = start(runtime);
        runtime.renderBlocks(5);
        EXPECT_EQ(instance->setPaused(true), ZIRK_OK);
        for (const float value : values)
        {
            runtime.renderBlocks(2);
            EXPECT_EQ(instance->setParameterByName("Danger", value), ZIRK_OK);
        }
        runtime.renderBlocks(2);
        EXPECT_EQ(instance->setPaused(false), ZIRK_OK);
        runtime.renderBlocks(5);
        EXPECT_NEAR(runtime.renderBlocks(1).left()[0], values.back() * 0.25f * kSpeakerGain, 1e-3f) << values.size();
    }
}

// An endless loop plays while the parameter is 1. In the callback that reports the loop's sound, the host sets the
// parameter back to 0.
TEST(Timeline, ALoopSwitchedOffInItsOwnCallbackEnds)
{
    enum Placement
    {
        NoClip,
        Triggered,
        TimeLocked
    };
    for (const Placement placement : {NoClip, Triggered, TimeLocked})
    {
        EventBank bank;
        EventItem event{.number = 100, .sustainPoints = {480000}};
        const uint32_t layer = addDangerLayer(bank, event, bank.waveform(constant(0.25f, 4800)));
        if (placement != NoClip)
            (placement == Triggered ? event.triggered : event.timeLocked) = {{layer, 0, 480000}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = start(runtime);
        runtime.renderBlocks(5);
        const auto switchOff = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *itself, void *)
        { return itself->setParameterByName("Danger", 0); };
        EXPECT_EQ(instance->setCallback(switchOff, ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED), ZIRK_OK);
        EXPECT_EQ(instance->setParameterByName("Danger", 1), ZIRK_OK);
        runtime.renderBlocks(15); // the loop may finish its first repetition
        EXPECT_EQ(peak(runtime.renderBlocks(20).left()), 0) << placement;
    }
}

// A sound starts because the host changes a parameter. In the callback that reports this sound, the host stops the
// event. The sound must not begin: otherwise it would be cut off with a click when the event ends.
TEST(Timeline, ASoundIsNotHeardIfTheHostStopsTheEventInItsCallback)
{
    EventBank bank;
    EventItem event{.number = 100, .sustainPoints = {480000}};
    addDangerLayer(bank, event, bank.waveform(constant(0.25f, 4800)));
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = start(runtime);
    runtime.renderBlocks(5);
    const auto stop = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *itself, void *)
    { return itself->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT); };
    EXPECT_EQ(instance->setCallback(stop, ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED), ZIRK_OK);
    EXPECT_EQ(instance->setParameterByName("Danger", 1), ZIRK_OK);
    EXPECT_EQ(peak(runtime.renderBlocks(20).left()), 0);
    EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_STOPPED);
}

// In an inner event, a rising parameter starts a loop. In the callback that reports the loop's sound, the host starts
// the same event again. Only one instance may play, so the runtime must know when the playing instance ends, and
// schedules the timeline of this instance further ahead. With some lengths of the first clip, the second clip is
// scheduled then. The loop must still be heard.
TEST(Timeline, ASoundIsHeardIfTheHostStartsTheSameEventInItsCallback)
{
    static EventRuntime *callbackRuntime;
    for (uint32_t firstClip = 5120; firstClip <= 8192; firstClip += kBlock)
    {
        EventBank bank;
        EventItem outer{.number = 100, .sustainPoints = {96000}};
        EventItem inner{.number = 200, .sustainPoints = {96000}, .maxInstances = 1, .stealingMode = 0};
        const uint32_t danger = bank.parameterOf(bank.parameter({.name = "Danger", .velocity = 10}));
        const uint32_t loop = bank.instrument(bank.waveform(constant(0.25f, 4800)), inner,
                                              {.loopCount = -1, .conditions = EventBank::within(danger, 0.5f, 1)});
        inner.parameters = {bank.use(danger, {}, {loop})};
        inner.timeLocked = {{loop, 0, firstClip}, {loop, firstClip, 48000}};
        bank.add(inner);
        outer.triggered = {{bank.nested(200, outer), 0, 96000}};
        bank.add(outer);
        EventRuntime runtime;
        runtime.load(bank);
        callbackRuntime = &runtime;
        const auto startAgain = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *, void *)
        {
            ZIRK::Quorin::EventInstance *const refused = callbackRuntime->create(200);
            EXPECT_EQ(refused->start(), ZIRK_OK);
            return refused->release();
        };
        EXPECT_EQ(start(runtime)->setCallback(startAgain, ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED), ZIRK_OK);
        EXPECT_NEAR(runtime.renderBlocks(9).left().back(), 0.25f * kSpeakerGain, 1e-4f) << firstClip;
    }
}

// During a pause, the host changes the parameter and then seeks. After the pause, the sound must play at a position in
// its clip, and be silent outside of the clip.
TEST(Timeline, AConditionThatChangesInAPauseAppliesAfterASeek)
{
    constexpr int kClipEnd = 22000, kLoop = 24000, kPauseBlock = 41; // the pause begins shortly before the clip ends
    const struct
    {
        std::vector<float> values; // of the parameter: before the pause, and then in it; the condition is true for 1
        int target;                // of the seek, in ms
        bool isHeard;
    } cases[] = {{{0, 1}, 100, true}, {{1, 0, 1}, 1000, false}};
    for (const bool isTimeLocked : {true, false})
        for (const auto &[values, target, isHeard] : cases)
        {
            EventBank bank;
            EventItem event{.number = 100, .markers = {{50, 0, "start"}, {52, 240000, "silence"}}};
            event.transitions = {{53, 52, 240000, 240000}};
            if (isHeard) // the next repetition of the loop is already scheduled
                event.transitions.push_back({51, 50, kLoop, kLoop});
            const uint32_t layer = addDangerLayer(bank, event, bank.waveform(constant(0.5f, 480)));
            (isTimeLocked ? event.timeLocked : event.triggered) = {{layer, 0, kClipEnd}};
            bank.add(event);
            EventRuntime runtime;
            runtime.load(bank);
            ZIRK::Quorin::EventInstance *instance = runtime.create(100);
            EXPECT_EQ(instance->setParameterByName("Danger", values[0]), ZIRK_OK);
            EXPECT_EQ(instance->start(), ZIRK_OK);
            runtime.renderBlocks(kPauseBlock);
            EXPECT_EQ(instance->setPaused(true), ZIRK_OK);
            for (size_t i = 1; i < values.size(); ++i)
            {
                runtime.renderBlocks(1);
                EXPECT_EQ(instance->setParameterByName("Danger", values[i]), ZIRK_OK);
            }
            runtime.renderBlocks(1);
            EXPECT_EQ(instance->setTimelinePosition(target), ZIRK_OK);
            EXPECT_EQ(instance->setPaused(false), ZIRK_OK);
            runtime.renderBlocks(5);
            EXPECT_NEAR(runtime.renderBlocks(1).left()[0], isHeard * 0.5f * kSpeakerGain, 1e-3f)
                << target << (isTimeLocked ? ", time-locked" : "");
        }
}
