// Interactive music: on which sample its notes are heard when the timeline loops or jumps to another section.
#include "event/notes.h"
#include "support/log_capture.h"

#include <gtest/gtest.h>

namespace
{
constexpr uint32_t kQuarterTicks = 24000, kBarTicks = 96000; // in ticks, at 120 beats a minute
constexpr uint32_t kGridOfBars = 1, kGridOfEighths = 2; // units of the grid on which sounds and transitions can start

// Returns `count` frames with equal distances, beginning with `firstFrame`.
std::vector<long> framesEvery(long distance, int count, long firstFrame = 0)
{
    std::vector<long> frames;
    for (int i = 0; i < count; ++i)
        frames.push_back(firstFrame + i * distance);
    return frames;
}
// Returns only the first `count` frames of a list.
std::vector<long> takeFirst(int count, std::vector<long> frames)
{
    frames.resize(std::min(frames.size(), size_t(count)));
    return frames;
}

int gBeatCount;
ZIRK_RESULT countBeat(ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *, void *)
{
    ++gBeatCount;
    return ZIRK_OK;
}
} // namespace

// Sound installations play for days. The test first plays the event at a high pitch, to reach such a late position
// within seconds.
TEST(Music, BeatsAreExactAfterMoreThanADay)
{
    Piece piece(8000);
    piece.event.tempos = {{0, 120}};
    const ScattererItem onEachQuarter{
        .minimumInterval = 0, .maximumInterval = 0, .gridUnit = kGridOfEighths, .gridCount = 2};
    piece.event.instruments = {piece.scatterer({piece.note(0, {.isEntry = true})}, onEachQuarter, piece.event)};
    piece.add(piece.event);
    EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                         {.rate = piece.rate, .blockLength = 256});
    runtime.load(piece);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->setCallback(countBeat, ZIRK_QUORIN_EVENT_CALLBACK_BEAT), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    constexpr float kHighPitch = 60;
    EXPECT_EQ(instance->setPitch(kHighPitch), ZIRK_OK);
    for (int position = 0; position < 30 * 3600 * 1000;)
    {
        runtime.renderBlocks(100);
        EXPECT_EQ(instance->getTimelinePosition(&position), ZIRK_OK);
    }
    EXPECT_EQ(instance->setPitch(1), ZIRK_OK);
    runtime.renderBlocks(100);
    gBeatCount = 0;
    const std::vector<long> frames = framesOf(0, notesIn(runtime.renderBlocks(313).left())); // 10 s
    EXPECT_NEAR(gBeatCount, 20, 1);
    ASSERT_NEAR(double(frames.size()), 20, 1);
    for (size_t i = 1; i < frames.size(); ++i)
        EXPECT_EQ(frames[i] - frames[i - 1], 4000);
}

TEST(Music, ASeekCancelsTheSoundsOfTheOldPosition)
{
    const struct
    {
        const char *what;
        InstrumentItem item;
        int soundFrames;
        uint32_t clipStart; // the clip ends at 12500
        bool isTimeLocked;
    } cases[] = {{"sound that is about to start", {}, 96000, 12000, false},
                 {"loop that is about to start", {.loopCount = -1}, 9600, 12000, false},
                 {"short sound that is about to start", {}, 400, 12000, true},
                 {"sound that is about to end", {}, 96000, 0, true}};
    for (const bool isPaused : {false, true})
        for (const auto &[what, item, soundFrames, clipStart, isTimeLocked] : cases)
        {
            SCOPED_TRACE(what);
            EventBank bank;
            EventItem event{.number = 100};
            auto &clips = isTimeLocked ? event.timeLocked : event.triggered;
            clips = {{bank.instrument(bank.waveform(constant(0.5f, soundFrames)), event, item), clipStart,
                      12500 - clipStart}};
            bank.add(event);
            EventRuntime runtime;
            runtime.load(bank);
            ZIRK::Quorin::EventInstance *instance = runtime.create(100);
            EXPECT_EQ(instance->start(), ZIRK_OK);
            runtime.renderBlocks(20); // 10240 frames; the runtime has already scheduled the next 4800
            if (isPaused)
            {
                EXPECT_EQ(instance->setPaused(true), ZIRK_OK);
                runtime.renderBlocks(5);
            }
            EXPECT_EQ(instance->setTimelinePosition(10000), ZIRK_OK);
            runtime.renderBlocks(1);
            int position = 0;
            EXPECT_EQ(instance->getTimelinePosition(&position), ZIRK_OK);
            EXPECT_EQ(position, 10000);
            EXPECT_EQ(instance->setPaused(false), ZIRK_OK);
            runtime.renderBlocks(2); // the seek is heard after two blocks
            EXPECT_EQ(peak(runtime.renderBlocks(40).left()), 0);
        }
}

// The sound is as long as the loop. The timeline loops in one of two ways. Either a transition at the end of the loop
// jumps back to the start of the loop. Or the playhead jumps back when it is outside the span of a marker.
TEST(Music, ALoopRestartsExactlyAtItsEnd)
{
    for (const bool isMarkerWithLength : {false, true})
        for (const unsigned blockLength : {128u, 4096u})
        {
            Piece piece;
            piece.play(0, 0, 9600);
            constexpr uint32_t kOutsideMarker = 16; // transition flag
            if (isMarkerWithLength)
                piece.event.transitions = {{.number = piece.next(),
                                            .destination = piece.marker(0, 9600),
                                            .start = 0,
                                            .end = 0,
                                            .flags = kOutsideMarker}};
            else
                piece.jump(9600, 0);
            EXPECT_EQ(takeFirst(10, framesOf(0, perform(piece, 3, 1e9, blockLength))), framesEvery(9600, 10))
                << isMarkerWithLength << blockLength;
        }
}

// The timeline waits at a sustain point. Before the next update, the game calls keyOff(), in half of the cases after a
// seek. It also sets a parameter, before or after these calls. The next transition must already use the new value of
// the parameter.
TEST(Music, ParametersSetTogetherWithASeekOrKeyOffApplyToTheNextTransition)
{
    for (const bool isSeek : {false, true})
        for (const bool isParameterFirst : {false, true})
        {
            constexpr uint32_t kSustainPoint = 24000, kDestination = 200000;
            Piece piece;
            piece.play(0, kSustainPoint + 4800);
            piece.play(1, kDestination);
            piece.event.sustainPoints = {kSustainPoint};
            piece.event.transitions = {
                {piece.next(), piece.marker(kDestination), kSustainPoint, kSustainPoint, piece.goCondition()}};
            piece.add(piece.event);
            EventRuntime runtime;
            runtime.load(piece);
            ZIRK::Quorin::EventInstance *instance = runtime.create(100);
            EXPECT_EQ(instance->start(), ZIRK_OK);
            runtime.renderBlocks(60);
            EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_SUSTAINING);
            const auto setGo = [&] { EXPECT_EQ(instance->setParameterByName("Go", 1), ZIRK_OK); };
            if (isParameterFirst)
                setGo();
            if (isSeek)
            {
                EXPECT_EQ(instance->setTimelinePosition(kSustainPoint / 48 - 10), ZIRK_OK);
            }
            EXPECT_EQ(instance->keyOff(), ZIRK_OK);
            if (!isParameterFirst)
                setGo();
            const std::vector<Note> heard = notesIn(runtime.renderBlocks(30).left());
            ASSERT_EQ(heard.size(), 1) << isSeek << isParameterFirst;
            EXPECT_EQ(heard[0].number, 1) << isSeek << isParameterFirst;
        }
}

// Scatterers, and sounds that a parameter starts, wait for a beat or bar. After a jump they must use the beats of the
// section that is heard.
TEST(Music, QuantisationUsesTheBeatsOfTheSectionThatIsHeard)
{
    for (const auto &[gridUnit, gridCount, distance] :
         {std::tuple(kGridOfEighths, 2, kQuarterTicks), std::tuple(kGridOfBars, 1, kBarTicks)})
    {
        Piece piece;
        piece.event.tempos = {{0, 120}};
        const ScattererItem onGrid{
            .minimumInterval = 0, .maximumInterval = 0, .gridUnit = gridUnit, .gridCount = gridCount};
        const uint32_t scatterer = piece.scatterer({piece.note(0, {.isEntry = true})}, onGrid, piece.event);
        piece.event.triggered = {{scatterer, 0, kBarTicks}};
        piece.jump(kBarTicks, 0);
        EXPECT_EQ(takeFirst(8, framesOf(0, perform(piece, 20))), framesEvery(distance, 8));
    }
    // The loop lasts 2.5 quarter notes. A sound that is triggered 40 ms before the end of the loop must wait for the
    // first quarter note of the next repetition.
    Piece piece;
    piece.event.tempos = {{0, 120}};
    const uint32_t stinger =
        piece.note(1, {.conditions = piece.goCondition(), .quantizationUnit = kGridOfEighths, .quantizationCount = 2});
    piece.event.parameters = {piece.use(piece.parameterOf(piece.layout), {}, {stinger}, {0.5f, 1})};
    piece.jump(60000, 0);
    EXPECT_EQ(framesOf(1, perform(piece, 3, 1.21)), std::vector<long>{60000});
}

// A hit waits for its own delay and then for the next bar. When the timeline jumps back to the start of the loop, the
// runtime quantises the waiting hit again. This must not postpone the hit for ever.
TEST(Music, AQuantisedHitWithADelayIsHeardDespiteAShortLoop)
{
    Piece piece;
    piece.event.tempos = {{0, 120}};
    const uint32_t hit = piece.note(1, {.conditions = piece.goCondition(),
                                        .minimumDelay = 300,
                                        .maximumDelay = 300,
                                        .quantizationUnit = kGridOfBars,
                                        .quantizationCount = 1});
    piece.event.parameters = {piece.use(piece.parameterOf(piece.layout), {}, {hit}, {0.5f, 1})};
    piece.jump(kBarTicks, 0);
    EXPECT_EQ(framesOf(1, perform(piece, 7, 1)), std::vector<long>{kBarTicks});
}

// The lead-out is the last part of a transition, in which the next section is already heard.
TEST(Music, QuantisationUsesTheBeatsOfTheNextSectionFromTheLeadOutOn)
{
    Piece piece; // the first section has 120 beats per minute, the second one 100
    constexpr uint32_t kSlowQuarter = 28800;
    piece.event.tempos = {{0, 120}, {kBarTicks, 100}};
    const uint32_t stinger =
        piece.note(1, {.conditions = piece.goCondition(), .quantizationUnit = kGridOfEighths, .quantizationCount = 2});
    piece.event.parameters = {piece.use(piece.parameterOf(piece.layout), {}, {stinger}, {0.5f, 1})};
    piece.event.transitions = {{piece.next(), piece.marker(kBarTicks), 10000, 10000}};
    piece.event.transitions[0].timeline = {.length = 4 * kSlowQuarter, .leadOut = 4 * kSlowQuarter};
    EXPECT_EQ(framesOf(1, perform(piece, 3, 1)), std::vector<long>{10000 + 2 * long(kSlowQuarter)});
}

TEST(Music, ThePitchOfATrackDoesNotMoveTheStartsOfItsSounds)
{
    for (const float pitch : {-12.0f, 7.0f, 12.0f})
    {
        EventBank bank;
        EventItem event{.number = 100};
        const uint32_t track = bank.track(event, {.pitch = pitch});
        const uint32_t tone = bank.waveform(constant(0.5f, 1000));
        for (uint32_t i = 0; i < 10; ++i)
            event.triggered.push_back({bank.instrument(tone, event, {.track = track}), 12000 * i, 1000});
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        const Samples heard = runtime.renderBlocks(240).left();
        for (int i = 0, searchStart = 0; i < 10; ++i)
        {
            const int soundStart =
                int(std::find_if(&heard[searchStart], &heard.back(), [](float x) { return x != 0; }) - &heard[0]);
            EXPECT_NEAR(soundStart, 12000 * i, 2) << pitch;
            searchStart = soundStart + 3000;
        }
    }
}

// The jump comes after a whole bar, and the destination is just as long. So the jump arrives at the destination's last
// tick. At most tempos, the positions are rounded, but this must make no difference.
TEST(Music, AJumpThatKeepsItsPositionCanArriveAtTheEndOfItsDestination)
{
    constexpr uint32_t kRelativeOffset = 4; // transition flag
    for (const auto &[oldTempo, newTempo] : {std::pair(120.0f, 120.0f), {162.4f, 120.0f}, {116.7f, 193.3f}})
    {
        const auto barTicks = [](float tempo) { return uint32_t(std::lround(4 * 2880000 / double(tempo))); };
        const uint32_t jumpPosition = barTicks(oldTempo), destination = 2 * jumpPosition;
        Piece piece;
        piece.event.tempos = {{0, oldTempo}, {destination, newTempo}};
        piece.play(0, destination);
        piece.play(1, destination + barTicks(newTempo));
        piece.event.transitions = {{.number = piece.next(),
                                    .destination = piece.marker(destination, barTicks(newTempo)),
                                    .start = 0,
                                    .end = destination,
                                    .conditions = piece.goCondition(),
                                    .flags = kRelativeOffset,
                                    .quantizationUnit = kGridOfBars,
                                    .quantizationCount = 1}};
        EXPECT_EQ(perform(piece, 4, 0.2), (std::vector<Note>{{1, long(jumpPosition) + 1}})) << oldTempo;
    }
}

// A transition can keep the position in the bar: it jumps to the same beat of a bar in the new section, whatever the
// tempo and the time signature are there.
TEST(Music, AJumpThatKeepsItsPositionInTheBarLandsOnTheSameBeat)
{
    constexpr uint32_t kRelativeOffset = 4; // transition flag
    const struct
    {
        TempoItem oldTempo, newTempo;
        // Length of the old section up to the jump. This is a whole bar, unless both sections have the same time
        // signature.
        uint32_t quartersBeforeJump;
    } cases[] = {
        {{0, 150, 7, 8}, {0, 97, 7, 8}, 2}, {{0, 133, 4, 4}, {0, 174, 4, 4}, 3}, {{0, 120, 3, 4}, {0, 120, 4, 4}, 3},
        {{0, 97, 4, 4}, {0, 140, 3, 4}, 4}, {{0, 120, 4, 4}, {0, 120, 5, 4}, 4},
    };
    for (const auto &[oldTempo, newTempo, quartersBeforeJump] : cases)
    {
        const auto toTicks = [](const TempoItem &tempo, double count)
        { return uint32_t(std::lround(count * 2880000 / double(tempo.tempo))); };
        const double quartersInOldBar = oldTempo.upper * 4.0 / oldTempo.lower,
                     quartersInNewBar = newTempo.upper * 4.0 / newTempo.lower;
        const uint32_t newSectionStart = toTicks(oldTempo, 2 * quartersInOldBar),
                       jumpPosition = toTicks(oldTempo, quartersBeforeJump);
        Piece piece;
        piece.event.tempos = {oldTempo, newTempo};
        piece.event.tempos[1].position = newSectionStart;
        const uint32_t marker = piece.marker(newSectionStart, toTicks(newTempo, 2 * quartersInNewBar));
        for (uint32_t i = 0; i < 10; ++i) // each clip ends where the next note begins
            piece.play(int(i), newSectionStart + toTicks(newTempo, i), toTicks(newTempo, i + 1) - toTicks(newTempo, i));
        piece.event.transitions = {{.number = piece.next(),
                                    .destination = marker,
                                    .start = 0,
                                    .end = newSectionStart,
                                    .conditions = piece.goCondition(),
                                    .flags = kRelativeOffset,
                                    .quantizationUnit = kGridOfEighths,
                                    .quantizationCount = int(2 * quartersBeforeJump)}};
        const std::vector<Note> heard = perform(piece, 4, 0.2);
        ASSERT_FALSE(heard.empty());
        const int expectedNote = int(std::lround(quartersBeforeJump / quartersInOldBar * quartersInNewBar));
        EXPECT_EQ(heard[0], (Note{expectedNote, long(jumpPosition)})) << oldTempo.tempo << " to " << newTempo.tempo;
        EXPECT_NE(heard[1].frame, heard[0].frame);
    }
}

// The transition fires wherever the timeline is outside the destination marker's section. So this section repeats.
TEST(Music, ATransitionFromOutsideAMarkerFiresFromItsOwnStartOn)
{
    constexpr uint32_t kMarkerExtent = 16, kMarkerStart = 36000; // transition flag, and position in ticks
    const std::pair<uint32_t, std::vector<Note>> cases[] = {
        {24000, {{0, 100}, {1, 12100}, {3, 24100}, {3, 36100}}},
        {kMarkerStart, {{0, 100}, {1, 12100}, {2, 24100}, {3, 36100}, {3, 48100}}}};
    for (const auto &[start, expected] : cases)
    {
        Piece piece;
        for (int i = 0; i < 5; ++i)
            piece.play(i, uint32_t(i) * 12000 + 100);
        const uint32_t section = piece.marker(kMarkerStart, 12000);
        piece.event.transitions = {
            {.number = piece.next(), .destination = section, .start = start, .end = start, .flags = kMarkerExtent}};
        std::vector<Note> heard = perform(piece, 1.1);
        heard.resize(std::min(heard.size(), expected.size()));
        EXPECT_EQ(heard, expected) << start;
    }
}

// If a bar ends between two eighth notes, as in 7/16, the grid of bars counts only its whole eighth notes.
TEST(Music, ATransitionJumpsAfterTheWholeEighthNotesOfABar)
{
    for (const auto &[upper, lower] : {std::pair(4u, 4u), std::pair(7u, 8u), std::pair(7u, 16u), std::pair(15u, 16u)})
    {
        Piece piece;
        piece.event.tempos = {{0, 120, upper, lower}};
        piece.play(0, 400000);
        piece.event.transitions = {{.number = piece.next(),
                                    .destination = piece.marker(400000),
                                    .start = 0,
                                    .end = 390000,
                                    .conditions = piece.goCondition(),
                                    .quantizationUnit = kGridOfBars,
                                    .quantizationCount = 1}};
        const long wholeEighths = 8 * upper / lower;
        EXPECT_EQ(framesOf(0, perform(piece, 5, 0.1)), std::vector<long>{wholeEighths * long(kBarTicks) / 8})
            << upper << "/" << lower;
    }
}

// A second transition jumps while the first one is in its lead-in (the old section still plays) or its lead-out (the
// new section plays already). The test tries each beat, because some beats lie exactly between two update passes.
TEST(Music, ATransitionCanJumpDuringTheLeadInOrLeadOutOfAnother)
{
    // A transition flag, and the positions of two markers.
    constexpr uint32_t kDuringTransitions = 2, kFarPosition = 2400000, kOtherPosition = 1200000;
    for (const bool isOnGrid : {false, true})
        for (const bool leadsOut : {false, true})
            for (uint32_t beat = 3; beat < 12; ++beat)
            {
                const uint32_t secondStart = beat * kQuarterTicks, firstStart = secondStart - 30000;
                Piece piece;
                piece.event.tempos = {{0, 120}};
                piece.play(0, kFarPosition);
                const uint32_t farMarker = piece.marker(kFarPosition), otherMarker = piece.marker(kOtherPosition),
                               sameMarker = piece.marker(firstStart);
                TransitionItem firstTransition{piece.next(), leadsOut ? sameMarker : otherMarker, firstStart,
                                               firstStart};
                firstTransition.timeline = {
                    .length = 48000, .leadIn = leadsOut ? 0u : 48000u, .leadOut = leadsOut ? 48000u : 0u};
                TransitionItem secondTransition{.number = piece.next(),
                                                .destination = farMarker,
                                                .start = secondStart,
                                                .end = secondStart,
                                                .flags = kDuringTransitions};
                if (isOnGrid)
                {
                    secondTransition.start -= 100;
                    secondTransition.end += 100;
                    secondTransition.quantizationUnit = secondTransition.quantizationCount = 2;
                }
                piece.event.transitions = {firstTransition, secondTransition};
                EXPECT_EQ(takeFirst(1, framesOf(0, perform(piece, beat * 0.5 + 0.4))),
                          std::vector<long>{long(secondStart)})
                    << "beat " << beat << (isOnGrid ? ", on the grid" : "") << (leadsOut ? ", leads out" : "");
            }
}

TEST(Music, TriggeredSoundsContinueWhenATransitionBegins)
{
    for (const bool leadsIn : {false, true})
    {
        EventBank bank;
        EventItem event{.number = 100};
        event.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 96000)), event), 0, 48000}};
        event.markers = {{50, 200000, "next"}};
        event.transitions = {{51, 50, 24000, 24000}};
        event.transitions[0].timeline = {.length = 12000, .leadIn = leadsIn ? 6000u : 0u, .leadOut = 6000};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        const Samples heard = runtime.renderBlocks(200).left();
        EXPECT_LT(difference(Samples(&heard[0], &heard[96000]), constant(0.5f * kSpeakerGain, 96000)), 1e-4f)
            << leadsIn;
    }
}

// The host gets callbacks for the beats of a transition, whether the transition leads to a later or an earlier section.
TEST(Music, TheBeatsOfATransitionAreReported)
{
    for (const bool jumpsBack : {false, true})
    {
        EventBank bank;
        EventItem event{.number = 100};
        event.tempos = {{0, 120}, {kBarTicks, 120}};
        event.markers = {{50, jumpsBack ? 0 : kBarTicks, "next"}};
        const uint32_t sectionStart = jumpsBack ? kBarTicks : 0;
        event.transitions = {{51, 50, sectionStart + kQuarterTicks, sectionStart + kQuarterTicks}};
        event.transitions[0].timeline = {.length = 3 * kQuarterTicks, .leadOut = 3 * kQuarterTicks};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->setCallback(countBeat, ZIRK_QUORIN_EVENT_CALLBACK_BEAT), ZIRK_OK);
        EXPECT_EQ(instance->setTimelinePosition(jumpsBack ? 2000 : 0), ZIRK_OK);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        gBeatCount = 0;
        runtime.renderBlocks(180); // nearly four quarter notes
        EXPECT_EQ(gBeatCount, 4) << jumpsBack;
    }
}

// A sound is divided into four parts, which play one after another. There must be neither a gap nor an overlap between
// two parts.
TEST(Music, PartsOfASoundJoinWithoutAClick)
{
    constexpr uint32_t kPartTicks = 9600;
    // What plays the parts.
    enum PlayedBy
    {
        StartOffsets,
        Playlists,
        InnerEvents,
        OnePlaylist // repeats the sound
    };
    for (const PlayedBy playedBy : {StartOffsets, Playlists, InnerEvents, OnePlaylist})
        for (const int rate : {48000, 44100})
        {
            EventBank bank;
            EventItem event{.number = 100}, inner{.number = 200};
            const bool hasWholeSound = playedBy == StartOffsets;
            const int soundFrames = int(hasWholeSound ? 4 * kPartTicks : kPartTicks) * rate / 48000;
            const uint32_t sound = bank.waveform(mono(constant(0.5f, soundFrames)), 1, rate);
            inner.timeLocked = {{bank.instrument(sound, inner), 0, kPartTicks}};
            bank.add(inner);
            const auto addEntry = [&] { return bank.instrument(sound, event, {.isEntry = true}); };
            for (uint32_t i = 0; i < 4 && playedBy != OnePlaylist; ++i)
                event.timeLocked.push_back({playedBy == StartOffsets
                                                ? bank.instrument(sound, event, {.startOffset = i * kPartTicks})
                                            : playedBy == Playlists ? bank.multi({addEntry()}, event)
                                                                    : bank.nested(200, event),
                                            i * kPartTicks, kPartTicks});
            if (playedBy == OnePlaylist)
                event.triggered = {{bank.multi({addEntry()}, event, 0, {.loopCount = 3}), 0, 4 * kPartTicks}};
            bank.add(event);
            EventRuntime runtime;
            runtime.load(bank);
            EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
            const Samples heard = runtime.renderBlocks(100).left();
            EXPECT_LT(difference(Samples(&heard[100], &heard[4 * kPartTicks - 100]),
                                 constant(0.5f * kSpeakerGain, int(4 * kPartTicks) - 200)),
                      0.04f) // inexact: the last frame of a sound has no next frame for the interpolation
                << playedBy << ", " << rate << " Hz";
        }
}

// If a playlist entry has a pitch of its own, it ends between two samples. No sample may contain the sound of two
// entries. After the end of the playlist's clip, the last entry plays to its end.
TEST(Music, PlaylistEntriesOfAnyPitchJoinWithoutAClick)
{
    for (const bool areNested : {false, true})
    {
        EventBank bank;
        EventItem event{.number = 100};
        const auto addEntry = [&](int frames, float pitch)
        {
            const uint32_t sound =
                bank.instrument(bank.waveform(constant(0.5f, frames)), event, {.pitch = pitch, .isEntry = true});
            return areNested ? bank.multi({sound}, event, 0, {.isEntry = true}) : sound;
        };
        const uint32_t playlist = bank.multi({addEntry(2001, 3), addEntry(2301, -2)}, event, 0, {.loopCount = -1});
        event.triggered = {{playlist, 0, 9000}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        EXPECT_NEAR(peak(runtime.renderBlocks(40).left()), 0.5f * kSpeakerGain, 1e-3f) << areNested;
    }
}

TEST(Music, LoopsThatEndWithTheirInnerEventAreNotReportedAsLost)
{
    EventBank bank;
    EventItem inner{.number = 200}, outer{.number = 100};
    inner.instruments = {bank.instrument(bank.waveform(constant(0.5f, 4800)), inner, {.loopCount = -1})};
    outer.timeLocked = {{bank.nested(200, outer), 0, 9600}, {bank.silence(-1, outer), 0, 96000}};
    bank.add(inner);
    bank.add(outer);
    LogCapture log;
    EventRuntime runtime;
    runtime.load(bank);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    EXPECT_NEAR(peak(runtime.renderBlocks(60).left()), 0.5f * kSpeakerGain, 1e-3f);
    EXPECT_FALSE(log.contains("lost their channels")) << log.text();
}

// At first there are more loops than channels. Later there are enough channels for all loops.
TEST(Music, ALoopThatLostItsChannelIsHeardAgainWhenChannelsAreFree)
{
    EventBank bank;
    EventItem car{.number = 100};
    // A single loop has the level 1/256, so the level of the output tells how many loops are heard.
    const Samples quietSound = constant(1 / 256.0f, 4800);
    const uint32_t loop = bank.waveform(stereo(quietSound, quietSound));
    for (int i = 0; i < 12; ++i)
        car.instruments.push_back(bank.instrument(loop, car, {.loopCount = -1}));
    bank.add(car);
    LogCapture log;
    EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                         {.softwareChannels = 256});
    runtime.load(bank);
    std::vector<ZIRK::Quorin::EventInstance *> cars;
    for (int i = 0; i < 12; ++i) // 144 loops on 128 channels
    {
        cars.push_back(runtime.create(100));
        EXPECT_EQ(cars.back()->start(), ZIRK_OK);
    }
    const auto countHeardLoops = [&] { return std::lround(runtime.renderBlocks(100).left().back() * 256); };
    EXPECT_EQ(countHeardLoops(), 128);
    EXPECT_TRUE(log.contains("maxchannels of System::initialize"));
    for (int i = 0; i < 6; ++i)
        EXPECT_EQ(cars[size_t(i)]->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
    runtime.renderBlocks(300);
    EXPECT_EQ(countHeardLoops(), 72);
    for (size_t i = 6; i < 12; ++i)
        EXPECT_EQ(cars[i]->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
    EXPECT_EQ(countHeardLoops(), 0);
    EXPECT_EQ(stateOf(cars[6]), ZIRK_QUORIN_PLAYBACK_STOPPED);
}

// An instrument plays while a parameter is in the instrument's range, for example the sound of a car's motor. The
// instrument must also start if the parameter is already in this range when the event starts. But it must not start
// twice if EventItem::instruments, the list of instruments that start with the event, contains this instrument too.
TEST(Music, AParameterStartsTheInstrumentsInItsRange)
{
    for (const bool isListedTwice : {false, true})
    {
        EventBank bank;
        EventItem event{.number = 100};
        constexpr uint32_t kSpeedParameter = 777;
        const uint32_t motor =
            bank.instrument(bank.waveform(constant(0.25f, 4800)), event,
                            {.loopCount = -1, .conditions = EventBank::within(kSpeedParameter, 0, 5)});
        event.parameters = {bank.parameter({.name = "Speed", .maximum = 10, .value = 2, .number = kSpeedParameter}, {},
                                           {motor}, {0, 5})};
        if (isListedTwice)
            event.instruments = {motor};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        for (int start = 0; start < 2; ++start)
        {
            EXPECT_EQ(instance->start(), ZIRK_OK);
            EXPECT_NEAR(runtime.renderBlocks(20).left().back(), 0.25f * kSpeakerGain, 1e-4f) << start << isListedTwice;
            EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
            runtime.renderBlocks(2);
        }
    }
}

// The transition has its own volume curve, from -6 to -20 dB. The curve is an absolute automation: after the
// transition, the volume keeps the last value of the curve.
TEST(Music, ATransitionsAbsoluteAutomationKeepsItsLastValueAfterwards)
{
    EventBank bank;
    EventItem event{.number = 100};
    event.timeLocked = {{bank.instrument(bank.waveform(constant(0.5f, 48000)), event, {.loopCount = -1}), 0, 480000}};
    const uint32_t volumeCurve = bank.curve(event.masterTrack(), 0, {{0, 0}, {480000, 0}}, true);
    event.curves = {volumeCurve};
    event.trackProperties = {{.index = 0, .curves = {volumeCurve}, .type = 1}};
    event.markers = {{50, 240000, "there"}};
    event.transitions = {{51, 50, 24000, 24000}};
    event.transitions[0].timeline = {.length = 12000, .leadIn = 12000, .leadOut = 12000};
    event.transitions[0].timeline.absoluteAutomations = {{volumeCurve, bank.shape({{0, -6}, {12000, -20}}, true)}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    EXPECT_NEAR(runtime.renderBlocks(40).left().back(), 0.5f * kSpeakerGain, 1e-3f);
    EXPECT_NEAR(runtime.renderBlocks(100).left().back(), 0.05f * kSpeakerGain, 1e-3f);
}
