// Interactive music: on which sample its notes are heard when sections loop, change or are left.
#include "event/notes.h"
#include "support/log_capture.h"

#include <gtest/gtest.h>

namespace
{
constexpr uint32_t kQuarter = 24000, kBar = 96000; // in ticks, at 120 beats a minute
constexpr uint32_t kBars = 1, kEighths = 2;
const float kSide = std::sqrt(0.5f); // gain of a mono sound in each stereo speaker

// Returns `count` frames at equal distances.
std::vector<long> framesEvery(long distance, int count, long first = 0)
{
    std::vector<long> frames;
    for (int i = 0; i < count; ++i)
        frames.push_back(first + i * distance);
    return frames;
}
std::vector<long> firstOf(int count, std::vector<long> frames)
{
    frames.resize(std::min(frames.size(), size_t(count)));
    return frames;
}

int gBeats;
ZIRK_RESULT countBeat(ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *, void *)
{
    ++gBeats;
    return ZIRK_OK;
}
} // namespace

// Sound installations play for days. The test reaches such a position within seconds, with a high pitch.
TEST(Music, BeatsAreExactAfterMoreThanADay)
{
    Piece piece(8000);
    piece.event.tempos = {{0, 120}};
    const ScattererItem onEachQuarter{.minimumInterval = 0, .maximumInterval = 0, .gridUnit = kEighths, .gridCount = 2};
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
    gBeats = 0;
    const std::vector<long> frames = framesOf(0, notesIn(runtime.renderBlocks(313).left())); // 10 s
    EXPECT_NEAR(gBeats, 20, 1);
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
        int frames;
        uint32_t clipStart; // the clip ends at 12500
        bool isTimeLocked;
    } cases[] = {{"sound that is about to start", {}, 96000, 12000, false},
                 {"loop that is about to start", {.loopCount = -1}, 9600, 12000, false},
                 {"short sound that is about to start", {}, 400, 12000, true},
                 {"sound that is about to end", {}, 96000, 0, true}};
    for (const bool isPaused : {false, true})
        for (const auto &[what, item, frames, clipStart, isTimeLocked] : cases)
        {
            SCOPED_TRACE(what);
            EventBank bank;
            EventItem event{.number = 100};
            auto &clips = isTimeLocked ? event.timeLocked : event.triggered;
            clips = {
                {bank.instrument(bank.waveform(constant(0.5f, frames)), event, item), clipStart, 12500 - clipStart}};
            bank.add(event);
            EventRuntime runtime;
            runtime.load(bank);
            ZIRK::Quorin::EventInstance *instance = runtime.create(100);
            EXPECT_EQ(instance->start(), ZIRK_OK);
            runtime.renderBlocks(20); // 10240 frames; the next 4800 are scheduled
            if (isPaused)
            {
                EXPECT_EQ(instance->setPaused(true), ZIRK_OK);
                runtime.renderBlocks(5);
            }
            EXPECT_EQ(instance->setTimelinePosition(10000), ZIRK_OK);
            int position = 0;
            EXPECT_EQ(instance->getTimelinePosition(&position), ZIRK_OK);
            EXPECT_EQ(position, 10000);
            EXPECT_EQ(instance->setPaused(false), ZIRK_OK);
            runtime.renderBlocks(2); // the seek is heard after two blocks
            EXPECT_EQ(peak(runtime.renderBlocks(40).left()), 0);
        }
}

// The sound is as long as the loop. The loop is a transition at one point, or a marker with a length, whose region
// loops.
TEST(Music, ALoopRestartsExactlyAtItsEnd)
{
    for (const bool isMarkerWithLength : {false, true})
        for (const unsigned block : {128u, 4096u})
        {
            Piece piece;
            piece.play(0, 0, 9600);
            constexpr uint32_t kByMarker = 16;
            if (isMarkerWithLength)
                piece.event.transitions = {{.number = piece.next(),
                                            .destination = piece.marker(0, 9600),
                                            .start = 0,
                                            .end = 0,
                                            .flags = kByMarker}};
            else
                piece.jump(9600, 0);
            EXPECT_EQ(firstOf(10, framesOf(0, perform(piece, 3, 1e9, block))), framesEvery(9600, 10))
                << isMarkerWithLength << block;
        }
}

// A game sets parameters in the same frame as a seek or key-off, before or after that call. The parameters must already
// apply to the next transition.
TEST(Music, ParametersSetInTheFrameOfASeekOrKeyOffApplyToTransitions)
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
            const auto set = [&] { EXPECT_EQ(instance->setParameterByName("Go", 1), ZIRK_OK); };
            if (isParameterFirst)
                set();
            if (isSeek)
            {
                EXPECT_EQ(instance->setTimelinePosition(kSustainPoint / 48 - 10), ZIRK_OK);
            }
            EXPECT_EQ(instance->keyOff(), ZIRK_OK);
            if (!isParameterFirst)
                set();
            const std::vector<Note> heard = notesIn(runtime.renderBlocks(30).left());
            ASSERT_EQ(heard.size(), 1) << isSeek << isParameterFirst;
            EXPECT_EQ(heard[0].number, 1) << isSeek << isParameterFirst;
        }
}

// Scatterers, and sounds that a parameter starts, wait for a beat or bar. After a jump they must use the beats of the
// section that is heard.
TEST(Music, QuantisationUsesTheBeatsOfTheSectionThatIsHeard)
{
    for (const auto &[unit, count, distance] : {std::tuple(kEighths, 2, kQuarter), std::tuple(kBars, 1, kBar)})
    {
        Piece piece;
        piece.event.tempos = {{0, 120}};
        const ScattererItem onGrid{.minimumInterval = 0, .maximumInterval = 0, .gridUnit = unit, .gridCount = count};
        const uint32_t scatterer = piece.scatterer({piece.note(0, {.isEntry = true})}, onGrid, piece.event);
        piece.event.triggered = {{scatterer, 0, kBar}};
        piece.jump(kBar, 0);
        EXPECT_EQ(firstOf(8, framesOf(0, perform(piece, 20))), framesEvery(distance, 8));
    }
    // The loop lasts 2.5 quarter notes. A sound that is triggered 40 ms before the end of the loop must wait for the
    // first quarter note of the next pass.
    Piece piece;
    piece.event.tempos = {{0, 120}};
    const uint32_t stinger =
        piece.note(1, {.conditions = piece.goCondition(), .quantizationUnit = kEighths, .quantizationCount = 2});
    piece.event.parameters = {piece.use(piece.parameterOf(piece.layout), {}, {stinger}, {0.5f, 1})};
    piece.jump(60000, 0);
    EXPECT_EQ(framesOf(1, perform(piece, 3, 1.21)), std::vector<long>{60000});
}

// A hit waits for the next bar and then for its own delay. In each pass of the loop, the runtime quantises the waiting
// hit again. This must not postpone the hit for ever.
TEST(Music, AQuantisedHitWithADelayIsHeardDespiteAShortLoop)
{
    Piece piece;
    piece.event.tempos = {{0, 120}};
    const uint32_t hit = piece.note(1, {.conditions = piece.goCondition(),
                                        .minimumDelay = 300,
                                        .maximumDelay = 300,
                                        .quantizationUnit = kBars,
                                        .quantizationCount = 1});
    piece.event.parameters = {piece.use(piece.parameterOf(piece.layout), {}, {hit}, {0.5f, 1})};
    piece.jump(kBar, 0);
    EXPECT_EQ(framesOf(1, perform(piece, 7, 1)), std::vector<long>{kBar});
}

TEST(Music, QuantisationUsesTheBeatsOfTheNextSectionFromTheLeadOutOn)
{
    Piece piece; // the first section has 120 beats per minute, the second one 100
    constexpr uint32_t kSlowQuarter = 28800;
    piece.event.tempos = {{0, 120}, {kBar, 100}};
    const uint32_t stinger =
        piece.note(1, {.conditions = piece.goCondition(), .quantizationUnit = kEighths, .quantizationCount = 2});
    piece.event.parameters = {piece.use(piece.parameterOf(piece.layout), {}, {stinger}, {0.5f, 1})};
    piece.event.transitions = {{piece.next(), piece.marker(kBar), 10000, 10000}};
    piece.event.transitions[0].timeline = {.length = 4 * kSlowQuarter, .leadOut = 4 * kSlowQuarter};
    EXPECT_EQ(framesOf(1, perform(piece, 3, 1)), std::vector<long>{10000 + 2 * long(kSlowQuarter)});
}

TEST(Music, ATracksPitchDoesNotChangeWhenItsSoundsBegin)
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
        for (int i = 0, end = 0; i < 10; ++i)
        {
            const int begin = int(std::find_if(&heard[end], &heard.back(), [](float x) { return x != 0; }) - &heard[0]);
            EXPECT_NEAR(begin, 12000 * i, 2) << pitch;
            end = begin + 3000;
        }
    }
}

// A transition may keep its position in the bar: it jumps to the same beat of a bar in the destination, whatever the
// tempo and the time signature are there.
TEST(Music, AJumpThatKeepsItsPositionInTheBarLandsOnTheSameBeat)
{
    constexpr uint32_t kKeepsPosition = 4;
    const struct
    {
        TempoItem from, to;
        uint32_t beats; // quarter notes before the jump; a whole bar, unless both sections have the same time signature
    } cases[] = {
        {{0, 150, 7, 8}, {0, 97, 7, 8}, 2}, {{0, 133, 4, 4}, {0, 174, 4, 4}, 3}, {{0, 120, 3, 4}, {0, 120, 4, 4}, 3},
        {{0, 97, 4, 4}, {0, 140, 3, 4}, 4}, {{0, 120, 4, 4}, {0, 120, 5, 4}, 4},
    };
    for (const auto &[from, to, beats] : cases)
    {
        const auto quarters = [](const TempoItem &tempo, double count)
        { return uint32_t(std::lround(count * 2880000 / double(tempo.tempo))); };
        const double fromBar = from.upper * 4.0 / from.lower, toBar = to.upper * 4.0 / to.lower;
        const uint32_t second = quarters(from, 2 * fromBar), jump = quarters(from, beats);
        Piece piece;
        piece.event.tempos = {from, to};
        piece.event.tempos[1].position = second;
        const uint32_t marker = piece.marker(second, quarters(to, 2 * toBar));
        for (uint32_t i = 0; i < 10; ++i) // each clip ends where the next note begins
            piece.play(int(i), second + quarters(to, i), quarters(to, i + 1) - quarters(to, i));
        piece.event.transitions = {{.number = piece.next(),
                                    .destination = marker,
                                    .start = 0,
                                    .end = second,
                                    .conditions = piece.goCondition(),
                                    .flags = kKeepsPosition,
                                    .quantizationUnit = kEighths,
                                    .quantizationCount = int(2 * beats)}};
        const std::vector<Note> heard = perform(piece, 4, 0.2);
        ASSERT_FALSE(heard.empty());
        const int expectedNote = int(std::lround(beats / fromBar * toBar));
        EXPECT_EQ(heard[0], (Note{expectedNote, long(jump)})) << from.tempo << " to " << to.tempo;
        EXPECT_NE(heard[1].frame, heard[0].frame);
    }
}

// A bar in 7/16 or 15/16 ends between two eighth notes.
TEST(Music, ATransitionJumpsAtTheEndOfTheBarInAnyTimeSignature)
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
                                    .quantizationUnit = kBars,
                                    .quantizationCount = 1}};
        const long bar = long(kBar) * upper / lower;
        EXPECT_EQ(framesOf(0, perform(piece, 5, 0.1)), std::vector<long>{bar}) << upper << "/" << lower;
    }
}

// A second transition jumps while the first one is in its lead-in or lead-out. The test tries each beat, because some
// beats lie exactly between two update passes.
TEST(Music, ATransitionMayJumpDuringALeadInOrLeadOut)
{
    constexpr uint32_t kDuringLeads = 2, kFar = 2400000, kOther = 1200000;
    for (const bool isOnGrid : {false, true})
        for (const bool leadsOut : {false, true})
            for (uint32_t beat = 3; beat < 12; ++beat)
            {
                const uint32_t jump = beat * kQuarter, start = jump - 30000;
                Piece piece;
                piece.event.tempos = {{0, 120}};
                piece.play(0, kFar);
                const uint32_t far = piece.marker(kFar), other = piece.marker(kOther), same = piece.marker(start);
                TransitionItem lead{piece.next(), leadsOut ? same : other, start, start};
                lead.timeline = {.length = 48000, .leadIn = leadsOut ? 0u : 48000u, .leadOut = leadsOut ? 48000u : 0u};
                TransitionItem loop{
                    .number = piece.next(), .destination = far, .start = jump, .end = jump, .flags = kDuringLeads};
                if (isOnGrid)
                {
                    loop.start -= 100;
                    loop.end += 100;
                    loop.quantizationUnit = loop.quantizationCount = 2;
                }
                piece.event.transitions = {lead, loop};
                EXPECT_EQ(firstOf(1, framesOf(0, perform(piece, beat * 0.5 + 0.4))), std::vector<long>{long(jump)})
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
        EXPECT_LT(difference(Samples(&heard[0], &heard[96000]), constant(0.5f * kSide, 96000)), 1e-4f) << leadsIn;
    }
}

// The host gets callbacks for the beats of a transition, whether the transition leads to a later or an earlier section.
TEST(Music, TheBeatsOfATransitionAreReported)
{
    for (const bool goesBack : {false, true})
    {
        EventBank bank;
        EventItem event{.number = 100};
        event.tempos = {{0, 120}, {kBar, 120}};
        event.markers = {{50, goesBack ? 0 : kBar, "next"}};
        const uint32_t from = goesBack ? kBar : 0;
        event.transitions = {{51, 50, from + kQuarter, from + kQuarter}};
        event.transitions[0].timeline = {.length = 3 * kQuarter, .leadOut = 3 * kQuarter};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->setCallback(countBeat, ZIRK_QUORIN_EVENT_CALLBACK_BEAT), ZIRK_OK);
        EXPECT_EQ(instance->setTimelinePosition(goesBack ? 2000 : 0), ZIRK_OK);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        gBeats = 0;
        runtime.renderBlocks(180); // nearly four quarter notes
        EXPECT_EQ(gBeats, 4) << goesBack;
    }
}

// A sound is divided into four pieces, which play one after another. There must be neither a gap nor an overlap between
// two pieces.
TEST(Music, PiecesOfASoundJoinWithoutAClick)
{
    constexpr uint32_t kLength = 9600;
    enum Kind
    {
        StartOffsets,
        Playlists,
        InnerEvents,
        OnePlaylist // repeats the sound
    };
    for (const Kind kind : {StartOffsets, Playlists, InnerEvents, OnePlaylist})
        for (const int rate : {48000, 44100})
        {
            EventBank bank;
            EventItem event{.number = 100}, inner{.number = 200};
            const bool isWhole = kind == StartOffsets;
            const int frames = int(isWhole ? 4 * kLength : kLength) * rate / 48000;
            const uint32_t sound = bank.waveform(mono(constant(0.5f, frames)), 1, rate);
            inner.timeLocked = {{bank.instrument(sound, inner), 0, kLength}};
            bank.add(inner);
            const auto entry = [&] { return bank.instrument(sound, event, {.isEntry = true}); };
            for (uint32_t i = 0; i < 4 && kind != OnePlaylist; ++i)
                event.timeLocked.push_back({kind == StartOffsets
                                                ? bank.instrument(sound, event, {.startOffset = i * kLength})
                                            : kind == Playlists ? bank.multi({entry()}, event)
                                                                : bank.nested(200, event),
                                            i * kLength, kLength});
            if (kind == OnePlaylist)
                event.triggered = {{bank.multi({entry()}, event, 0, {.loopCount = 3}), 0, 4 * kLength}};
            bank.add(event);
            EventRuntime runtime;
            runtime.load(bank);
            EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
            const Samples heard = runtime.renderBlocks(100).left();
            EXPECT_LT(difference(Samples(&heard[100], &heard[4 * kLength - 100]),
                                 constant(0.5f * kSide, int(4 * kLength) - 200)),
                      0.04f) // the last frame of a sound has no next frame for the interpolation
                << kind << ", " << rate << " Hz";
        }
}

// With a pitch of its own, a playlist entry ends between two samples. In that sample, only one entry may be heard.
// After the end of the playlist's clip, the last entry plays to its end.
TEST(Music, PlaylistEntriesOfAnyPitchJoinWithoutAClick)
{
    for (const bool areNested : {false, true})
    {
        EventBank bank;
        EventItem event{.number = 100};
        const auto entry = [&](int frames, float pitch)
        {
            const uint32_t sound =
                bank.instrument(bank.waveform(constant(0.5f, frames)), event, {.pitch = pitch, .isEntry = true});
            return areNested ? bank.multi({sound}, event, 0, {.isEntry = true}) : sound;
        };
        const uint32_t playlist = bank.multi({entry(2001, 3), entry(2301, -2)}, event, 0, {.loopCount = -1});
        event.triggered = {{playlist, 0, 9000}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        EXPECT_NEAR(peak(runtime.renderBlocks(40).left()), 0.5f * kSide, 1e-3f) << areNested;
    }
}

// At first there are more loops than channels, later there are enough.
TEST(Music, ALoopThatLostItsChannelIsHeardAgainWhenChannelsAreFree)
{
    EventBank bank;
    EventItem car{.number = 100};
    const Samples one = constant(1 / 256.0f, 4800);
    const uint32_t loop = bank.waveform(stereo(one, one));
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

// An instrument plays while a parameter is in its range, for example the engine sound of a car. It must also start when
// the event starts with the parameter in this range. It must start only once, even if the event also lists the
// instrument among those that start with the event.
TEST(Music, AParameterStartsTheInstrumentsInItsRange)
{
    for (const bool isListedTwice : {false, true})
    {
        EventBank bank;
        EventItem event{.number = 100};
        constexpr uint32_t kSpeed = 777;
        const uint32_t engine = bank.instrument(bank.waveform(constant(0.25f, 4800)), event,
                                                {.loopCount = -1, .conditions = EventBank::within(kSpeed, 0, 5)});
        event.parameters = {
            bank.parameter({.name = "Speed", .maximum = 10, .value = 2, .number = kSpeed}, {}, {engine}, {0, 5})};
        if (isListedTwice)
            event.instruments = {engine};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        for (int start = 0; start < 2; ++start)
        {
            EXPECT_EQ(instance->start(), ZIRK_OK);
            EXPECT_NEAR(runtime.renderBlocks(20).left().back(), 0.25f * kSide, 1e-4f) << start << isListedTwice;
            EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
            runtime.renderBlocks(2);
        }
    }
}

TEST(Music, ATransitionsAbsoluteAutomationKeepsItsLastValueAfterwards)
{
    EventBank bank;
    EventItem event{.number = 100};
    event.timeLocked = {{bank.instrument(bank.waveform(constant(0.5f, 48000)), event, {.loopCount = -1}), 0, 480000}};
    const uint32_t volume = bank.curve(event.masterTrack(), 0, {{0, 0}, {480000, 0}}, true);
    event.curves = {volume};
    event.trackProperties = {{.index = 0, .curves = {volume}, .type = 1}};
    event.markers = {{50, 240000, "there"}};
    event.transitions = {{51, 50, 24000, 24000}};
    event.transitions[0].timeline = {.length = 12000, .leadIn = 12000, .leadOut = 12000};
    event.transitions[0].timeline.absoluteAutomations = {{volume, bank.shape({{0, -6}, {12000, -20}}, true)}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    EXPECT_NEAR(runtime.renderBlocks(40).left().back(), 0.5f * kSide, 1e-3f);
    EXPECT_NEAR(runtime.renderBlocks(100).left().back(), 0.05f * kSide, 1e-3f);
}
