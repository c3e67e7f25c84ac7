// Plays random songs and compares the notes that are heard with those that a simple model computes. The model moves
// along the timeline in ticks. It knows nothing of update passes and clocks, or of what the runtime schedules ahead.
#include "event/notes.h"
#include "support/stress.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <gtest/gtest.h>
#include <random>

namespace
{
constexpr uint32_t kBars = 1, kEighths = 2;

struct Random
{
    std::mt19937 engine;
    int between(int least, int most) { return std::uniform_int_distribution<int>(least, most)(engine); }
    bool chance(int percent) { return between(1, 100) <= percent; }
    template <class Value> Value pickAny(std::initializer_list<Value> values)
    {
        return values.begin()[between(0, int(values.size()) - 1)];
    }
};

// --- What a song consists of. All positions are in ticks.

// From `position` on, the song has this tempo (in beats per minute) and the time signature upper / lower.
struct Tempo
{
    long position;
    float tempo;
    uint32_t upper, lower;
};
// Points on the timeline: every `count` bars or eighth notes. If `unit` is 0, there is no grid.
struct Grid
{
    uint32_t unit = 0;
    int count = 0;
};
struct Sound
{
    int note;
    long delay;   // in ticks, from the start of the clip
    bool isExact; // false: the note may be heard one sample too early or too late, because its time is rounded twice
};
struct Clip
{
    long start, end;
    std::vector<Sound> sounds;
    Grid grid;
    bool isTimeLocked = false;
};
// What plays between a transition and its destination. The old section continues during the first `leadIn` ticks of
// this timeline. The new section begins `leadOut` ticks before this timeline ends.
struct TransitionTimeline
{
    long length = 0, leadIn = 0, leadOut = 0;
    std::vector<Clip> clips;
};
// Without a grid, the timeline always jumps at `start`. With a grid, the timeline waits until the host has set the
// parameter "Go" to 1. Then it jumps at the next point of the grid between `start` and `end`.
struct Transition
{
    long start, end, destination;
    Grid grid;
    TransitionTimeline timeline;
    bool mayFireDuringLeads = false; // during the lead-in or lead-out of another transition
};
struct Song
{
    std::vector<Tempo> tempos;
    std::vector<Clip> clips;
    std::vector<Transition> transitions; // if two fire at the same position, the first one counts
};

// --- The model.

// Returns the first point of the grid that is not before `position`. The grid starts again at each change of tempo.
long nextGridPoint(const Song &song, long position, const Grid &grid)
{
    size_t tempoIndex = 0;
    while (tempoIndex + 1 < song.tempos.size() && song.tempos[tempoIndex + 1].position <= position)
        ++tempoIndex;
    const Tempo &tempo = song.tempos[tempoIndex];
    const double eighthTicks = 1440000 / double(tempo.tempo);
    const uint32_t eighthsPerBar = 8 * tempo.upper / tempo.lower; // whole ones: 3 in a bar of 7/16
    const double stepTicks = eighthTicks * grid.count * (grid.unit == kBars ? eighthsPerBar : 1);
    long point = tempo.position;
    for (int i = 0; point < position; ++i)
        point = tempo.position + long(std::floor(i * stepTicks + 0.5));
    const bool isLast = tempoIndex + 1 == song.tempos.size();
    return isLast ? point : std::min(point, song.tempos[tempoIndex + 1].position);
}

// Computes which notes are heard, and when. All times are in ticks since the start of the song.
class Player
{
public:
    // Transitions that wait for the parameter "Go" can fire from the time `goTime` on.
    Player(const Song &song, long endTime, long goTime) : goTime(goTime), mSong(song), mEnd(endTime) {}

    struct HeardNote
    {
        int note;
        long time;
        bool isExact; // see Sound::isExact
    };
    const long goTime;
    std::vector<HeardNote> heard;
    std::vector<long> cutTimes; // when the timeline leaves a section; a note that plays at that time is cut off
    struct Section              // from `time` on, the timeline plays from `position`
    {
        long time, position;
    };
    std::vector<Section> sections = {{0, 0}};

    void play()
    {
        TimelineCursor cursor{0, 0, std::vector<bool>(mSong.clips.size())};
        while (cursor.time < mEnd)
        {
            const auto [transition, position] = findNextTransition(cursor, false);
            advanceBy(cursor, std::min(position - cursor.position, mEnd - cursor.time));
            if (transition && cursor.time < mEnd)
                playTransition(cursor, *transition);
        }
    }

    // Returns the time at which the timeline reaches the next point of the grid, at `time` or later.
    long findNextGridTime(long time, const Grid &grid) const
    {
        for (size_t i = 0; i < sections.size(); ++i)
        {
            const bool isLast = i + 1 == sections.size();
            if (!isLast && sections[i + 1].time <= time)
                continue;
            const long searchStart = std::max(time, sections[i].time), offset = sections[i].position - sections[i].time;
            const long point = nextGridPoint(mSong, searchStart + offset, grid) - offset;
            if (isLast || point < sections[i + 1].time)
                return point;
        }
        return time;
    }

private:
    // A position that moves along the timeline. During a transition, a second cursor plays the lead-in.
    struct TimelineCursor
    {
        long time, position;
        std::vector<bool> isActive; // for each clip
        bool hasJustJumped = true;  // true: clips that began before this position and still last are entered, too
        // True at the end of a lead-out: a transition at exactly this position may still fire.
        bool mayFireAtPosition = false;
    };

    // Adds the notes of a clip that is entered at `time`, when the timeline is at `position`.
    void addSounds(const Clip &clip, long time, long position)
    {
        const long quantizationDelay = clip.grid.unit ? nextGridPoint(mSong, position, clip.grid) - position : 0;
        for (const Sound &sound : clip.sounds)
            heard.push_back({sound.note, time + quantizationDelay + sound.delay, sound.isExact});
    }

    void advanceBy(TimelineCursor &cursor, long length)
    {
        const long from = cursor.position, to = from + length;
        if (length == 0)
            return;
        for (size_t i = 0; i < mSong.clips.size(); ++i)
        {
            const Clip &clip = mSong.clips[i];
            const bool startsOnTheWay = from <= clip.start && clip.start < to;
            const bool isEnteredInside = cursor.hasJustJumped && clip.start <= from && from < clip.end;
            if ((startsOnTheWay || isEnteredInside) && !cursor.isActive[i])
            {
                cursor.isActive[i] = true;
                const long entryPosition = startsOnTheWay ? clip.start : from;
                // The note of a clip is short. If a time-locked clip is entered after its start, the note is over.
                if (startsOnTheWay || !clip.isTimeLocked)
                    addSounds(clip, cursor.time + entryPosition - from, entryPosition);
            }
            if (from <= clip.end && clip.end < to)
                cursor.isActive[i] = false;
        }
        cursor.time += length;
        cursor.position = to;
        cursor.hasJustJumped = cursor.mayFireAtPosition = false;
    }

    // Returns the transition that fires next, and the position at which it fires, or null and LONG_MAX.
    std::pair<const Transition *, long> findNextTransition(const TimelineCursor &cursor, bool isDuringLead) const
    {
        const Transition *next = nullptr;
        long firstPosition = LONG_MAX;
        for (const Transition &transition : mSong.transitions)
        {
            if (isDuringLead && !transition.mayFireDuringLeads)
                continue;
            long firePosition = transition.start;
            if (transition.grid.unit)
            {
                firePosition = nextGridPoint(
                    mSong, std::max({cursor.position, transition.start, cursor.position + goTime - cursor.time}),
                    transition.grid);
                if (firePosition >= transition.end)
                    continue;
            }
            else if (firePosition < cursor.position || (firePosition == cursor.position && !cursor.mayFireAtPosition))
                continue;
            if (firePosition < firstPosition)
            {
                next = &transition;
                firstPosition = firePosition;
            }
        }
        return {next, firstPosition};
    }

    void jumpTo(TimelineCursor &cursor, long destination)
    {
        cutTimes.push_back(cursor.time);
        for (size_t i = 0; i < mSong.clips.size(); ++i)
        {
            const Clip &clip = mSong.clips[i];
            const bool containsOldAndNewPosition =
                clip.start <= destination && destination < clip.end && cursor.position < clip.end;
            cursor.isActive[i] = cursor.isActive[i] && containsOldAndNewPosition && !clip.isTimeLocked;
        }
        cursor.position = destination;
        cursor.hasJustJumped = true;
        cursor.mayFireAtPosition = false;
    }

    void playTransition(TimelineCursor &cursor, const Transition &transition)
    {
        const TransitionTimeline &timeline = transition.timeline;
        if (timeline.length == 0)
        {
            jumpTo(cursor, transition.destination);
            sections.push_back({cursor.time, cursor.position});
            return;
        }
        for (const Clip &clip : timeline.clips)
            addSounds(clip, cursor.time + clip.start, 0);
        const long leadOutStart = cursor.time + timeline.length - timeline.leadOut;
        cutTimes.push_back(cursor.time + timeline.leadIn);
        cutTimes.push_back(cursor.time + timeline.length);
        TimelineCursor oldSection = cursor;
        oldSection.hasJustJumped = oldSection.mayFireAtPosition = false;
        playLead(oldSection, timeline.leadIn, false, leadOutStart);
        cursor = {leadOutStart, transition.destination, std::vector<bool>(mSong.clips.size())};
        sections.push_back({cursor.time, cursor.position});
        playLead(cursor, timeline.leadOut, true, mEnd);
    }

    // Plays `length` ticks: the lead-in or lead-out of a transition. If a second transition fires during this lead, the
    // cursor jumps to the destination of the second one, and a new section begins there. A section that begins after
    // `heardUntil` is not heard: by then, the first transition has reached its own destination.
    void playLead(TimelineCursor &cursor, long length, bool isLeadOut, long heardUntil)
    {
        const long leadEnd = cursor.time + length;
        while (cursor.time < leadEnd)
        {
            const auto [transition, position] = findNextTransition(cursor, true);
            const long distanceToTransition = position - cursor.position, remainingTicks = leadEnd - cursor.time;
            const bool fires = transition && (distanceToTransition < remainingTicks ||
                                              (isLeadOut && distanceToTransition == remainingTicks));
            advanceBy(cursor, std::min(distanceToTransition, remainingTicks));
            cursor.mayFireAtPosition = cursor.time == leadEnd;
            if (!fires)
                continue;
            jumpTo(cursor, transition->destination);
            if (cursor.time < heardUntil)
                sections.push_back({cursor.time, cursor.position});
        }
    }

    const Song &mSong;
    const long mEnd;
};

// --- The generator.

// Writes the same random content into the bank (`piece`) and into the song of the model.
struct Composer
{
    Random &random;
    Piece &piece;
    Song &song;
    bool hasOnlyNotes = false; // no playlists, inner events or quantised notes
    int noteCount = 0;

    static long eighthsToTicks(const Tempo &tempo, double count)
    {
        return std::lround(count * 1440000 / double(tempo.tempo));
    }
    static double getEighthsPerBar(const Tempo &tempo) { return tempo.upper * 8.0 / tempo.lower; }

    // Adds an instrument to the bank, and lists its notes in `sounds`. The instrument plays one note, the same note
    // twice, or a note in an inner event.
    uint32_t addRandomInstrument(const InstrumentItem &item, bool isTimeLocked, std::vector<Sound> &sounds)
    {
        const int note = noteCount++,
                  kind = hasOnlyNotes || isTimeLocked || item.quantizationUnit ? 9 : random.between(0, 9);
        sounds = {{note, 0, true}};
        if (kind == 0)
        {
            sounds.push_back({note, std::lround(64 * 48000.0 / piece.rate), false});
            return piece.multi({piece.note(note, {.isEntry = true})}, piece.event, 0, {.loopCount = 1});
        }
        if (kind > 1)
            return piece.note(note, item);
        EventItem innerEvent{.number = piece.next()};
        piece.next(), piece.next(); // reserves the next two numbers for the event's timeline and master track
        sounds = {{note, random.between(0, 9000), false}};
        innerEvent.triggered = {{piece.instrument(piece.sound(note), innerEvent), uint32_t(sounds[0].delay), 100}};
        piece.add(innerEvent);
        return piece.nested(innerEvent.number, piece.event);
    }

    // Adds a clip to the section that begins with `tempo` and ends at `end`. A transition to another section may fire
    // on the points of `exitGrid`.
    void addClip(const Tempo &tempo, long end, const Grid &exitGrid)
    {
        constexpr long kShortestTicks = 300;
        Clip clip;
        const long length = end - tempo.position;
        clip.start =
            tempo.position + (random.chance(60)
                                  ? eighthsToTicks(tempo, random.between(0, int(length / eighthsToTicks(tempo, 1))))
                                  : random.between(0, int(length)));
        clip.start = std::clamp(clip.start, tempo.position, end - kShortestTicks);
        clip.end = random.chance(30) ? end : random.between(int(clip.start + kShortestTicks), int(end));
        clip.isTimeLocked = random.chance(40);
        InstrumentItem item;
        if (!hasOnlyNotes && !clip.isTimeLocked && random.chance(30))
        {
            // The clip loses its grid if the sound would wait for a point after the next transition. It would be
            // undefined whether such a sound is heard.
            clip.grid = {kEighths, random.between(1, 2)};
            const long point = nextGridPoint(song, clip.start, clip.grid);
            if (point + kShortestTicks >= end || nextGridPoint(song, clip.start, exitGrid) <= point)
                clip.grid = {};
            item.quantizationUnit = clip.grid.unit;
            item.quantizationCount = clip.grid.count;
        }
        const uint32_t instrument = addRandomInstrument(item, clip.isTimeLocked, clip.sounds);
        (clip.isTimeLocked ? piece.event.timeLocked : piece.event.triggered)
            .push_back({instrument, uint32_t(clip.start), uint32_t(clip.end - clip.start)});
        song.clips.push_back(clip);
    }

    void addTransition(const Transition &transition)
    {
        TransitionItem item{piece.next(), piece.marker(uint32_t(transition.destination)), uint32_t(transition.start),
                            uint32_t(transition.end)};
        if (transition.grid.unit)
            item.conditions = piece.goCondition();
        item.flags = transition.mayFireDuringLeads ? 2 : 0;
        item.quantizationUnit = transition.grid.unit;
        item.quantizationCount = transition.grid.count;
        item.timeline = {.length = uint32_t(transition.timeline.length),
                         .leadIn = uint32_t(transition.timeline.leadIn),
                         .leadOut = uint32_t(transition.timeline.leadOut)};
        song.transitions.push_back(transition);
        if (transition.timeline.length && random.chance(60))
        {
            Clip clip{.start = random.between(0, int(transition.timeline.length - 1)),
                      .end = transition.timeline.length};
            clip.sounds = {{noteCount, 0, true}};
            item.timeline.triggered = {
                {piece.note(noteCount++), uint32_t(clip.start), uint32_t(clip.end - clip.start)}};
            song.transitions.back().timeline.clips = {clip};
        }
        piece.event.transitions.push_back(item);
    }

    void composeSong()
    {
        const int sectionCount = random.between(2, 3);
        long position = 0;
        for (int i = 0; i <= sectionCount; ++i)
        {
            const auto [upper, lower] = random.pickAny<std::pair<uint32_t, uint32_t>>(
                {{4, 4}, {3, 4}, {7, 8}, {5, 4}, {6, 8}, {2, 4}, {7, 16}});
            song.tempos.push_back({position, float(random.between(600, 2000)) / 10, upper, lower});
            const Tempo &tempo = song.tempos.back();
            piece.event.tempos.push_back({uint32_t(position), tempo.tempo, upper, lower});
            position += eighthsToTicks(tempo, getEighthsPerBar(tempo) * random.between(1, 2));
        }
        for (int i = 0; i < sectionCount; ++i)
        {
            const Tempo &tempo = song.tempos[size_t(i)];
            const long end = song.tempos[size_t(i) + 1].position;
            const Grid exitGrid = random.chance(50) ? Grid{kBars, 1} : Grid{kEighths, random.between(1, 4)};
            for (int count = random.between(1, 4); count > 0; --count)
                addClip(tempo, end, exitGrid);
            addTransition(
                {.start = end, .end = end, .destination = tempo.position, .mayFireDuringLeads = random.chance(50)});
            if (i + 1 == sectionCount)
                break; // no transition leads out of the last section
            Transition exitTransition{.start = tempo.position, .end = end, .grid = exitGrid};
            exitTransition.destination = song.tempos[size_t(random.between(i + 1, sectionCount - 1))].position;
            if (random.chance(60))
            {
                exitTransition.timeline.length =
                    random.chance(70) ? eighthsToTicks(tempo, random.between(1, 8)) : random.between(500, 100000);
                exitTransition.timeline.leadIn =
                    random.chance(60) ? random.between(0, int(exitTransition.timeline.length)) : 0;
                exitTransition.timeline.leadOut =
                    random.chance(60) ? random.between(0, int(exitTransition.timeline.length)) : 0;
            }
            addTransition(exitTransition);
        }
    }
};

// A note that the runtime must play.
struct ExpectedNote : Note
{
    bool isExact; // see Sound::isExact
    bool isHeardAs(const Note &other) const
    {
        return number == other.number && std::labs(frame - other.frame) <= !isExact;
    }
};

// Lists the notes that are missing and those that were not expected.
std::string describeDifferences(const std::vector<ExpectedNote> &expected, const std::vector<Note> &heard)
{
    std::string text;
    const auto report = [&](const char *problem, const Note &note)
    {
        text += std::string("\n  ") + problem + " note " + std::to_string(note.number) + " at " +
                std::to_string(note.frame);
    };
    for (const ExpectedNote &each : expected)
        if (std::none_of(heard.begin(), heard.end(), [&](const Note &other) { return each.isHeardAs(other); }))
            report("missing:", each);
    for (const Note &each : heard)
        if (std::none_of(expected.begin(), expected.end(),
                         [&](const ExpectedNote &other) { return other.isHeardAs(each); }))
            report("unexpected:", each);
    return text;
}

std::ostream &operator<<(std::ostream &out, const Song &song)
{
    for (const Tempo &each : song.tempos)
        out << "\n  tempo at " << each.position << ": " << each.tempo << ", " << each.upper << "/" << each.lower;
    for (const Clip &each : song.clips)
        out << "\n  note " << each.sounds[0].note << " in " << each.start << " to " << each.end << ", "
            << each.sounds.size() << " times after " << each.sounds[0].delay
            << (each.isTimeLocked ? ", time-locked" : "") << ", eighths " << each.grid.count;
    for (const Transition &each : song.transitions)
        out << "\n  from " << each.start << " to " << each.end << " jumps to " << each.destination << ", grid "
            << each.grid.unit << " * " << each.grid.count << ", transition of " << each.timeline.length << ", lead-in "
            << each.timeline.leadIn << ", lead-out " << each.timeline.leadOut
            << (each.mayFireDuringLeads ? ", also during leads" : "");
    return out;
}

// Plays one random song, and compares its notes with those of the model. Returns false without a comparison if a note
// is cut off right after its start, or is heard twice at the same time.
bool checkRandomSong(int seed)
{
    Random random{std::mt19937(uint32_t(seed))};
    Piece piece(random.pickAny({44100, 48000, 44100, 48000, 32000, 96000}));
    const unsigned blockLength = random.pickAny({128u, 512u, 4096u});
    Song song;
    Composer composer{random, piece, song};
    composer.composeSong();
    // When the host sets the parameter "Go", a further note starts on the next point of this grid.
    const Grid goNoteGrid{kEighths, random.between(1, 4)};
    const int goNote = composer.noteCount++;
    const uint32_t goInstrument = piece.note(goNote, {.conditions = piece.goCondition(),
                                                      .quantizationUnit = goNoteGrid.unit,
                                                      .quantizationCount = goNoteGrid.count});
    // Replaces the event's layout of "Go" by one that contains this instrument.
    piece.event.parameters = {piece.use(piece.parameterOf(piece.layout), {}, {goInstrument}, {0.5f, 1})};
    EXPECT_LE(composer.noteCount, kNoteCount);

    constexpr long kLookaheadTicks = 4800, kComparedTicks = 48000 * 11, kPlayedTicks = 48000 * 12;
    const double goSeconds = random.between(300, 6000) / 1000.0;
    const long goFrame = long(goSeconds * piece.rate / blockLength) * long(blockLength);
    const auto toTicks = [&](long frame) { return (frame * 48000 + piece.rate - 1) / piece.rate; };
    const auto toFrames = [&](long ticks) { return ticks * piece.rate / 48000; };
    Player player(song, kPlayedTicks,
                  // Everything before this time is already scheduled when the host sets "Go". So the transitions that
                  // wait for "Go" can't fire earlier.
                  toTicks(goFrame - long(blockLength) + std::max(toFrames(kLookaheadTicks), long(blockLength))));
    player.play();
    // If a transition fires between goTime and goNoteTime, the model can't tell when the note is heard.
    const long goNoteTime = player.findNextGridTime(toTicks(goFrame), goNoteGrid);
    const bool isGoNoteTimeKnown = std::none_of(player.sections.begin(), player.sections.end(),
                                                [&](const Player::Section &each)
                                                { return each.time >= player.goTime && each.time <= goNoteTime; });
    if (isGoNoteTimeKnown)
        player.heard.push_back({goNote, goNoteTime, true});

    std::vector<ExpectedNote> expected;
    for (const Player::HeardNote &each : player.heard)
    {
        for (const long cutTime : player.cutTimes)
            if (each.time < cutTime && cutTime <= each.time + 200)
                return false;
        const ExpectedNote note{{each.note, toFrames(each.time)}, each.isExact};
        for (const ExpectedNote &other : expected)
            if (other.number == note.number && std::labs(other.frame - note.frame) < 3)
                return false;
        if (each.time < kComparedTicks)
            expected.push_back(note);
    }
    std::vector<Note> heard = perform(piece, kPlayedTicks / 48000.0, goSeconds, blockLength);
    std::erase_if(heard, [&](const Note &each)
                  { return each.frame >= toFrames(kComparedTicks) || (each.number == goNote && !isGoNoteTimeKnown); });
    EXPECT_EQ(describeDifferences(expected, heard), "")
        << "Song " << seed << " at " << piece.rate << " Hz, in blocks of " << blockLength << "; \"Go\" is set at "
        << goFrame << ", which starts note " << goNote << song;
    return true;
}
} // namespace

TEST(RandomMusic, EachNoteIsHeardWhenTheModelComputesIt)
{
    int songCount = 0, comparedCount = 0;
    for (const int seed : Seeds(100))
    {
        ++songCount;
        comparedCount += checkRandomSong(seed);
    }
    EXPECT_GE(comparedCount, songCount - songCount / 10);
}

// After a seek, notes from the old position must not be heard. The song must continue as if it had been started at the
// new position.
TEST(RandomMusic, ASeekSoundsLikeAStartAtTheNewPosition)
{
    for (int seed = 0; seed < 40; ++seed)
    {
        std::vector<Note> heard[2];
        for (const bool seeks : {false, true})
        {
            Random random{std::mt19937(uint32_t(seed))};
            Piece piece(random.pickAny({44100, 48000}));
            const int blockLength = random.pickAny({128, 512, 4096}),
                      blocksBeforeSeek = random.between(20000, 200000) / blockLength;
            Song song;
            Composer composer{random, piece, song, true};
            composer.composeSong();
            const int positionMs = random.between(0, int(song.tempos.back().position / 48) - 100);
            piece.add(piece.event);
            EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                                 {.rate = piece.rate, .blockLength = unsigned(blockLength)});
            runtime.load(piece);
            ZIRK::Quorin::EventInstance *instance = runtime.create(100);
            if (seeks)
            {
                EXPECT_EQ(instance->start(), ZIRK_OK);
                runtime.renderBlocks(blocksBeforeSeek);
            }
            EXPECT_EQ(instance->setTimelinePosition(positionMs), ZIRK_OK);
            if (seeks)
                runtime.renderBlocks(2); // the seek is heard after two blocks
            else
                EXPECT_EQ(instance->start(), ZIRK_OK);
            heard[seeks] = notesIn(runtime.renderBlocks(200000 / blockLength).left());
        }
        // If a clip contains the old and the new position, its note continues after the seek and is not started again.
        // After a start, the note begins in the first frame. So notes in the first frame are not compared.
        const auto isInFirstFrame = [](const Note &note) { return note.frame == 0; };
        for (std::vector<Note> &notes : heard)
            std::erase_if(notes, isInFirstFrame);
        EXPECT_EQ(heard[0], heard[1]) << seed;
    }
}
