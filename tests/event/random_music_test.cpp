// Plays random songs and compares the notes that are heard with those that a simple model computes. The model moves
// along the timeline in ticks. It ignores update passes, clocks and what the runtime schedules ahead. A clip is the
// span of a timeline in which an instrument plays.
#include "event/notes.h"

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
    template <class Each> Each pick(std::initializer_list<Each> all)
    {
        return all.begin()[between(0, int(all.size()) - 1)];
    }
};

// --- What a song consists of. All positions are in ticks.

struct Tempo
{
    long position;
    float tempo;
    uint32_t upper, lower;
};
struct Grid
{
    uint32_t unit = 0;
    int count = 0;
};
struct Sound
{
    int note;
    long delay;   // from the start of the clip
    bool isExact; // whether the note is heard on the exact sample
};
struct Clip
{
    long start, end;
    std::vector<Sound> sounds;
    Grid grid;
    bool isTimeLocked = false;
};
// The timeline of a transition. The old section continues during the first `leadIn` ticks of it, and the new section
// begins `leadOut` ticks before its end.
struct TransitionTimeline
{
    long length = 0, leadIn = 0, leadOut = 0;
    std::vector<Clip> clips;
};
struct Jump
{
    long start, end, destination; // jumps at `start`, or on the points of a grid while "Go" is set
    Grid grid;
    TransitionTimeline timeline;
    bool mayJumpDuringLeads = false; // whether this works in the lead-in and lead-out of another transition
};
struct Song
{
    std::vector<Tempo> tempos;
    std::vector<Clip> clips;
    std::vector<Jump> jumps; // in the order in which they are tried
};

// --- The model.

// Returns the next point of the grid from a position on. The grid starts again at each change of tempo.
long nextGridPoint(const Song &song, long position, const Grid &grid)
{
    size_t current = 0;
    while (current + 1 < song.tempos.size() && song.tempos[current + 1].position <= position)
        ++current;
    const Tempo &tempo = song.tempos[current];
    const double eighth = 1440000 / double(tempo.tempo);
    const double step = eighth * grid.count * (grid.unit == kBars ? 8.0 * tempo.upper / tempo.lower : 1);
    long point = tempo.position;
    for (int i = 0; point < position; ++i)
        point = tempo.position + long(std::floor(i * step + 0.5));
    const bool isLast = current + 1 == song.tempos.size();
    return isLast ? point : std::min(point, song.tempos[current + 1].position);
}

class Player
{
public:
    // Jumps that wait for "Go" are possible from the time `goTime` on.
    Player(const Song &song, long end, long goTime) : goTime(goTime), mSong(song), mEnd(end) {}

    struct Heard
    {
        int note;
        long time;
        bool isExact; // whether the note is heard on the exact sample
    };
    const long goTime;
    std::vector<Heard> heard;
    std::vector<long> cuts; // times at which the timeline leaves a section
    struct Section          // a part of the music: from `time` on the timeline plays from `position`
    {
        long time, position;
    };
    std::vector<Section> sections = {{0, 0}};

    void play()
    {
        Walk walk{0, 0, std::vector<bool>(mSong.clips.size())};
        while (walk.time < mEnd)
        {
            const auto [jump, position] = nextJump(walk, false);
            advance(walk, std::min(position - walk.position, mEnd - walk.time));
            if (jump && walk.time < mEnd)
                takeJump(walk, *jump);
        }
    }

    // Returns when the next point of the grid is heard, from a time on.
    long nextOnGrid(long time, const Grid &grid) const
    {
        for (size_t i = 0; i < sections.size(); ++i)
        {
            const bool isLast = i + 1 == sections.size();
            if (!isLast && sections[i + 1].time <= time)
                continue;
            const long begin = std::max(time, sections[i].time), offset = sections[i].position - sections[i].time;
            const long point = nextGridPoint(mSong, begin + offset, grid) - offset;
            if (isLast || point < sections[i + 1].time)
                return point;
        }
        return time;
    }

private:
    // A position that moves along the timeline, or along the part of it that is heard during a transition.
    struct Walk
    {
        long time, position;
        std::vector<bool> isActive;    // for each clip
        bool hasJustJumped = true;     // so clips that began before this position are entered as well
        bool comesFromLeadOut = false; // has reached this position during a lead-out; a jump here is still possible
    };

    void addSounds(const Clip &clip, long time, long position)
    {
        const long wait = clip.grid.unit ? nextGridPoint(mSong, position, clip.grid) - position : 0;
        for (const Sound &each : clip.sounds)
            heard.push_back({each.note, time + wait + each.delay, each.isExact});
    }

    void advance(Walk &walk, long length)
    {
        const long from = walk.position, to = from + length;
        if (length == 0)
            return;
        for (size_t i = 0; i < mSong.clips.size(); ++i)
        {
            const Clip &clip = mSong.clips[i];
            const bool begins = from <= clip.start && clip.start < to;
            const bool isAround = walk.hasJustJumped && clip.start <= from && from < clip.end;
            if ((begins || isAround) && !walk.isActive[i])
            {
                walk.isActive[i] = true;
                const long at = begins ? clip.start : from;
                if (begins || !clip.isTimeLocked) // otherwise the clip's note has already ended
                    addSounds(clip, walk.time + at - from, at);
            }
            if (from <= clip.end && clip.end < to)
                walk.isActive[i] = false;
        }
        walk.time += length;
        walk.position = to;
        walk.hasJustJumped = walk.comesFromLeadOut = false;
    }

    std::pair<const Jump *, long> nextJump(const Walk &walk, bool inLead) const
    {
        const Jump *next = nullptr;
        long position = LONG_MAX;
        for (const Jump &jump : mSong.jumps)
        {
            if (inLead && !jump.mayJumpDuringLeads)
                continue;
            long at = jump.start;
            if (jump.grid.unit)
            {
                at = nextGridPoint(mSong, std::max({walk.position, jump.start, walk.position + goTime - walk.time}),
                                   jump.grid);
                if (at >= jump.end)
                    continue;
            }
            else if (at < walk.position || (at == walk.position && !walk.comesFromLeadOut))
                continue;
            if (at < position)
            {
                next = &jump;
                position = at;
            }
        }
        return {next, position};
    }

    void jumpTo(Walk &walk, long destination)
    {
        cuts.push_back(walk.time);
        for (size_t i = 0; i < mSong.clips.size(); ++i)
        {
            const Clip &clip = mSong.clips[i];
            const bool isAround = clip.start <= destination && destination < clip.end && walk.position < clip.end;
            walk.isActive[i] = walk.isActive[i] && isAround && !clip.isTimeLocked;
        }
        walk.position = destination;
        walk.hasJustJumped = true;
        walk.comesFromLeadOut = false;
    }

    void takeJump(Walk &walk, const Jump &jump)
    {
        const TransitionTimeline &timeline = jump.timeline;
        if (timeline.length == 0)
        {
            jumpTo(walk, jump.destination);
            sections.push_back({walk.time, walk.position});
            return;
        }
        for (const Clip &clip : timeline.clips)
            addSounds(clip, walk.time + clip.start, 0);
        const long leadOutStart = walk.time + timeline.length - timeline.leadOut;
        cuts.push_back(walk.time + timeline.leadIn);
        cuts.push_back(walk.time + timeline.length);
        Walk source = walk;
        source.hasJustJumped = source.comesFromLeadOut = false;
        playLead(source, timeline.leadIn, false, leadOutStart);
        walk = {leadOutStart, jump.destination, std::vector<bool>(mSong.clips.size())};
        sections.push_back({walk.time, walk.position});
        playLead(walk, timeline.leadOut, true, mEnd);
    }

    // Plays a lead-in or lead-out. The jumps in it begin new sections, but only until `heardUntil`, when another
    // section takes over.
    void playLead(Walk &walk, long length, bool isDestination, long heardUntil)
    {
        const long end = walk.time + length;
        while (walk.time < end)
        {
            const auto [jump, position] = nextJump(walk, true);
            const long ahead = position - walk.position, left = end - walk.time;
            const bool jumps = jump && (ahead < left || (isDestination && ahead == left));
            advance(walk, std::min(ahead, left));
            walk.comesFromLeadOut = walk.time == end;
            if (!jumps)
                continue;
            jumpTo(walk, jump->destination);
            if (walk.time < heardUntil)
                sections.push_back({walk.time, walk.position});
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
    bool isPlain = false; // only notes: no playlists, inner events or grids
    int notes = 0;

    static long eighths(const Tempo &tempo, double count) { return std::lround(count * 1440000 / double(tempo.tempo)); }
    static double eighthsPerBar(const Tempo &tempo) { return tempo.upper * 8.0 / tempo.lower; }

    // Creates an instrument, and lists its notes in `sounds`: one note, the same note twice, or a note in an inner
    // event.
    uint32_t compose(const InstrumentItem &item, bool isTimeLocked, std::vector<Sound> &sounds)
    {
        const int note = notes++, kind = isPlain || isTimeLocked || item.quantizationUnit ? 9 : random.between(0, 9);
        sounds = {{note, 0, true}};
        if (kind == 0)
        {
            sounds.push_back({note, std::lround(64 * 48000.0 / piece.rate), false});
            return piece.multi({piece.note(note, {.isEntry = true})}, piece.event, 0, {.loopCount = 1});
        }
        if (kind > 1)
            return piece.note(note, item);
        EventItem inner{.number = piece.next()};
        piece.next(), piece.next(); // numbers of the event's timeline and master track
        sounds = {{note, random.between(0, 9000), false}};
        inner.triggered = {{piece.instrument(piece.sound(note), inner), uint32_t(sounds[0].delay), 100}};
        piece.add(inner);
        return piece.nested(inner.number, piece.event);
    }

    // Adds a clip to a section that ends at `end`. A transition may leave the section on the points of the grid
    // `exits`.
    void addClip(const Tempo &tempo, long end, const Grid &exits)
    {
        constexpr long kShortest = 300;
        Clip clip;
        const long length = end - tempo.position;
        clip.start =
            tempo.position + (random.chance(60) ? eighths(tempo, random.between(0, int(length / eighths(tempo, 1))))
                                                : random.between(0, int(length)));
        clip.start = std::clamp(clip.start, tempo.position, end - kShortest);
        clip.end = random.chance(30) ? end : random.between(int(clip.start + kShortest), int(end));
        clip.isTimeLocked = random.chance(40);
        InstrumentItem item;
        if (!isPlain && !clip.isTimeLocked && random.chance(30))
        {
            // The sound may be quantised to a point after the next jump. It is undefined whether the runtime finds the
            // jump or quantises the sound first, so such grids are not used.
            clip.grid = {kEighths, random.between(1, 2)};
            const long point = nextGridPoint(song, clip.start, clip.grid);
            if (point + kShortest >= end || nextGridPoint(song, clip.start, exits) <= point)
                clip.grid = {};
            item.quantizationUnit = clip.grid.unit;
            item.quantizationCount = clip.grid.count;
        }
        const uint32_t instrument = compose(item, clip.isTimeLocked, clip.sounds);
        (clip.isTimeLocked ? piece.event.timeLocked : piece.event.triggered)
            .push_back({instrument, uint32_t(clip.start), uint32_t(clip.end - clip.start)});
        song.clips.push_back(clip);
    }

    void addJump(const Jump &jump)
    {
        TransitionItem item{piece.next(), piece.marker(uint32_t(jump.destination)), uint32_t(jump.start),
                            uint32_t(jump.end)};
        if (jump.grid.unit)
            item.conditions = piece.goCondition();
        item.flags = jump.mayJumpDuringLeads ? 2 : 0;
        item.quantizationUnit = jump.grid.unit;
        item.quantizationCount = jump.grid.count;
        item.timeline = {.length = uint32_t(jump.timeline.length),
                         .leadIn = uint32_t(jump.timeline.leadIn),
                         .leadOut = uint32_t(jump.timeline.leadOut)};
        song.jumps.push_back(jump);
        if (jump.timeline.length && random.chance(60))
        {
            Clip clip{.start = random.between(0, int(jump.timeline.length - 1)), .end = jump.timeline.length};
            clip.sounds = {{notes, 0, true}};
            item.timeline.triggered = {{piece.note(notes++), uint32_t(clip.start), uint32_t(clip.end - clip.start)}};
            song.jumps.back().timeline.clips = {clip};
        }
        piece.event.transitions.push_back(item);
    }

    void compose()
    {
        const int sections = random.between(2, 3);
        long position = 0;
        for (int i = 0; i <= sections; ++i)
        {
            const auto [upper, lower] =
                random.pick<std::pair<uint32_t, uint32_t>>({{4, 4}, {3, 4}, {7, 8}, {5, 4}, {6, 8}, {2, 4}, {7, 16}});
            song.tempos.push_back({position, float(random.between(600, 2000)) / 10, upper, lower});
            const Tempo &tempo = song.tempos.back();
            piece.event.tempos.push_back({uint32_t(position), tempo.tempo, upper, lower});
            position += eighths(tempo, eighthsPerBar(tempo) * random.between(1, 2));
        }
        for (int i = 0; i < sections; ++i)
        {
            const Tempo &tempo = song.tempos[size_t(i)];
            const long end = song.tempos[size_t(i) + 1].position;
            const Grid exits = random.chance(50) ? Grid{kBars, 1} : Grid{kEighths, random.between(1, 4)};
            for (int count = random.between(1, 4); count > 0; --count)
                addClip(tempo, end, exits);
            addJump({.start = end, .end = end, .destination = tempo.position, .mayJumpDuringLeads = random.chance(50)});
            if (i + 1 == sections)
                break; // the song stays in its last section
            Jump next{.start = tempo.position, .end = end, .grid = exits};
            next.destination = song.tempos[size_t(random.between(i + 1, sections - 1))].position;
            if (random.chance(60))
            {
                next.timeline.length =
                    random.chance(70) ? eighths(tempo, random.between(1, 8)) : random.between(500, 100000);
                next.timeline.leadIn = random.chance(60) ? random.between(0, int(next.timeline.length)) : 0;
                next.timeline.leadOut = random.chance(60) ? random.between(0, int(next.timeline.length)) : 0;
            }
            addJump(next);
        }
    }
};

// A note that the runtime must play. Notes in an inner event, or after another sound in a playlist, are rounded twice,
// so they may be a sample off.
struct Expected : Note
{
    bool isExact;
    bool isHeardAs(const Note &other) const
    {
        return number == other.number && std::labs(frame - other.frame) <= !isExact;
    }
};

std::string differences(const std::vector<Expected> &expected, const std::vector<Note> &heard)
{
    std::string all;
    const auto report = [&](const char *what, const Note &note) {
        all +=
            std::string("\n  ") + what + " note " + std::to_string(note.number) + " at " + std::to_string(note.frame);
    };
    for (const Expected &each : expected)
        if (std::none_of(heard.begin(), heard.end(), [&](const Note &other) { return each.isHeardAs(other); }))
            report("missing:", each);
    for (const Note &each : heard)
        if (std::none_of(expected.begin(), expected.end(),
                         [&](const Expected &other) { return other.isHeardAs(each); }))
            report("unexpected:", each);
    return all;
}

std::ostream &operator<<(std::ostream &out, const Song &song)
{
    for (const Tempo &each : song.tempos)
        out << "\n  tempo at " << each.position << ": " << each.tempo << ", " << each.upper << "/" << each.lower;
    for (const Clip &each : song.clips)
        out << "\n  note " << each.sounds[0].note << " in " << each.start << " to " << each.end << ", "
            << each.sounds.size() << " times after " << each.sounds[0].delay
            << (each.isTimeLocked ? ", time-locked" : "") << ", eighths " << each.grid.count;
    for (const Jump &each : song.jumps)
        out << "\n  from " << each.start << " to " << each.end << " jumps to " << each.destination << ", grid "
            << each.grid.unit << " * " << each.grid.count << ", transition of " << each.timeline.length << ", lead-in "
            << each.timeline.leadIn << ", lead-out " << each.timeline.leadOut
            << (each.mayJumpDuringLeads ? ", also during leads" : "");
    return out;
}

enum class Verdict
{
    Right,
    Wrong,
    Undecided // a note is cut off right after its start, or comes twice at the same time; such songs are not compared
};

Verdict playSong(int seed)
{
    Random random{std::mt19937(uint32_t(seed))};
    Piece piece(random.pick({44100, 48000, 44100, 48000, 32000, 96000}));
    const unsigned block = random.pick({128u, 512u, 4096u});
    Song song;
    Composer composer{random, piece, song};
    composer.compose();
    // Setting "Go" also starts a note on the next beat.
    const Grid beat{kEighths, random.between(1, 4)};
    const int goNote = composer.notes++;
    const uint32_t instrument = piece.note(
        goNote, {.conditions = piece.goCondition(), .quantizationUnit = beat.unit, .quantizationCount = beat.count});
    piece.event.parameters = {piece.use(piece.parameterOf(piece.layout), {}, {instrument}, {0.5f, 1})};
    EXPECT_LE(composer.notes, kNoteCount);

    constexpr long kLookahead = 4800, kHeard = 48000 * 11, kLength = 48000 * 12;
    const double goAfter = random.between(300, 6000) / 1000.0;
    const long goClock = long(goAfter * piece.rate / block) * long(block);
    const auto toTicks = [&](long clock) { return (clock * 48000 + piece.rate - 1) / piece.rate; };
    const auto toFrames = [&](long ticks) { return ticks * piece.rate / 48000; };
    Player player(song, kLength,
                  // Everything before this time is already scheduled.
                  toTicks(goClock - long(block) + std::max(toFrames(kLookahead), long(block))));
    player.play();
    // If a jump comes before that beat, the model can't tell when the note is heard.
    const long goNoteTime = player.nextOnGrid(toTicks(goClock), beat);
    const bool isGoNoteCertain = std::none_of(player.sections.begin(), player.sections.end(),
                                              [&](const Player::Section &each)
                                              { return each.time >= player.goTime && each.time <= goNoteTime; });
    if (isGoNoteCertain)
        player.heard.push_back({goNote, goNoteTime, true});

    std::vector<Expected> expected;
    for (const Player::Heard &each : player.heard)
    {
        for (const long cut : player.cuts)
            if (each.time < cut && cut <= each.time + 200)
                return Verdict::Undecided;
        const Expected note{{each.note, toFrames(each.time)}, each.isExact};
        for (const Expected &other : expected)
            if (other.number == note.number && std::labs(other.frame - note.frame) < 3)
                return Verdict::Undecided;
        if (each.time < kHeard)
            expected.push_back(note);
    }
    std::vector<Note> heard = perform(piece, kLength / 48000.0, goAfter, block);
    std::erase_if(heard, [&](const Note &each)
                  { return each.frame >= toFrames(kHeard) || (each.number == goNote && !isGoNoteCertain); });
    const std::string problem = differences(expected, heard);
    if (problem.empty())
        return Verdict::Right;
    ADD_FAILURE() << "Song " << seed << " at " << piece.rate << " Hz, in blocks of " << block << "; \"Go\" is set at "
                  << goClock << ", which starts note " << goNote << song << problem;
    return Verdict::Wrong;
}
} // namespace

// ZIRK_SONGS=1000 plays more songs, and ZIRK_FIRST_SONG sets the seed of the first one.
TEST(RandomMusic, EachNoteIsHeardWhenTheModelComputesIt)
{
    const auto setting = [](const char *name, int usual)
    {
        const char *given = std::getenv(name);
        return given ? std::atoi(given) : usual;
    };
    const int first = setting("ZIRK_FIRST_SONG", 0), count = setting("ZIRK_SONGS", 100);
    int wrong = 0, undecided = 0;
    for (int seed = first; seed < first + count && wrong < 5; ++seed)
    {
        const Verdict verdict = playSong(seed);
        wrong += verdict == Verdict::Wrong;
        undecided += verdict == Verdict::Undecided;
    }
    EXPECT_LE(undecided, count / 10);
}

// After a seek, nothing from the old position is heard, and the song continues as if it had been started at the new
// position.
TEST(RandomMusic, ASeekSoundsLikeAStartAtThatPosition)
{
    for (int seed = 0; seed < 40; ++seed)
    {
        std::vector<Note> heard[2];
        for (const bool seeks : {false, true})
        {
            Random random{std::mt19937(uint32_t(seed))};
            Piece piece(random.pick({44100, 48000}));
            const int block = random.pick({128, 512, 4096}), before = random.between(20000, 200000) / block;
            Song song;
            Composer composer{random, piece, song, true};
            composer.compose();
            const int position = random.between(0, int(song.tempos.back().position / 48) - 100); // ms
            piece.add(piece.event);
            EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                                 {.rate = piece.rate, .blockLength = unsigned(block)});
            runtime.load(piece);
            ZIRK::Quorin::EventInstance *instance = runtime.create(100);
            if (seeks)
            {
                EXPECT_EQ(instance->start(), ZIRK_OK);
                runtime.renderBlocks(before);
            }
            EXPECT_EQ(instance->setTimelinePosition(position), ZIRK_OK);
            if (seeks)
                runtime.renderBlocks(2); // the seek is heard after two blocks
            else
                EXPECT_EQ(instance->start(), ZIRK_OK);
            heard[seeks] = notesIn(runtime.renderBlocks(200000 / block).left());
        }
        // If a clip contains both positions, its note continues after a seek, and is not started again.
        const auto isInFirstFrame = [](const Note &note) { return note.frame == 0; };
        for (std::vector<Note> &notes : heard)
            std::erase_if(notes, isInFirstFrame);
        EXPECT_EQ(heard[0], heard[1]) << seed;
    }
}
