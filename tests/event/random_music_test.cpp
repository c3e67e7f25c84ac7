// Random songs, and a model that computes when their notes are heard. It walks along the timeline in ticks, note by
// note, and knows nothing of update passes, clocks or what is scheduled ahead.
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

// --- What the song is made of. All positions are in ticks.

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
struct Sound // a note that comes `after` ticks behind the start of its place; `isExact`: to the sample
{
    int note;
    long after;
    bool isExact;
};
struct Place
{
    long start, end;
    std::vector<Sound> sounds;
    Grid grid;
    bool isTimeLocked = false;
};
struct Lead
{
    long length = 0, in = 0, out = 0;
    std::vector<Place> places;
};
struct Jump
{
    long start, end, destination; // at one point, or on the points of a grid while "Go" is set
    Grid grid;
    Lead lead;
    bool mayFireInLead = false;
};
struct Song
{
    std::vector<Tempo> tempos;
    std::vector<Place> places;
    std::vector<Jump> jumps; // in the order in which they are tried
};

// --- The model.

// The next point of the grid from a position on. The grid begins anew at each change of tempo.
long onGrid(const Song &song, long position, const Grid &grid)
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
    // Jumps that wait for "Go" count from the time `goTime` on.
    Player(const Song &song, long end, long goTime) : goTime(goTime), mSong(song), mEnd(end) {}

    struct Heard
    {
        int note;
        long time;
        bool isExact; // to the sample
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
        Walk walk{0, 0, std::vector<bool>(mSong.places.size())};
        while (walk.time < mEnd)
        {
            const auto [jump, position] = nextJump(walk, false);
            advance(walk, std::min(position - walk.position, mEnd - walk.time));
            if (jump && walk.time < mEnd)
                takeJump(walk, *jump);
        }
    }

    // The next point of the grid that is heard from a time on.
    long nextOnGrid(long time, const Grid &grid) const
    {
        for (size_t i = 0; i < sections.size(); ++i)
        {
            const bool isLast = i + 1 == sections.size();
            if (!isLast && sections[i + 1].time <= time)
                continue;
            const long begin = std::max(time, sections[i].time), offset = sections[i].position - sections[i].time;
            const long point = onGrid(mSong, begin + offset, grid) - offset;
            if (isLast || point < sections[i + 1].time)
                return point;
        }
        return time;
    }

private:
    // A walk along the timeline, or along the part of it that is heard during a transition.
    struct Walk
    {
        long time, position;
        std::vector<bool> isActive;   // by place
        bool isNew = true;            // just arrived here: places that began before the position are entered as well
        bool comesFromBefore = false; // though it begins to count only now
    };

    void sound(const Place &place, long time, long position)
    {
        const long wait = place.grid.unit ? onGrid(mSong, position, place.grid) - position : 0;
        for (const Sound &each : place.sounds)
            heard.push_back({each.note, time + wait + each.after, each.isExact});
    }

    void advance(Walk &walk, long length)
    {
        const long from = walk.position, to = from + length;
        if (length == 0)
            return;
        for (size_t i = 0; i < mSong.places.size(); ++i)
        {
            const Place &place = mSong.places[i];
            const bool begins = from <= place.start && place.start < to;
            const bool isAround = walk.isNew && place.start <= from && from < place.end;
            if ((begins || isAround) && !walk.isActive[i])
            {
                walk.isActive[i] = true;
                const long at = begins ? place.start : from;
                if (begins || !place.isTimeLocked) // otherwise the place's note is over
                    sound(place, walk.time + at - from, at);
            }
            if (from <= place.end && place.end < to)
                walk.isActive[i] = false;
        }
        walk.time += length;
        walk.position = to;
        walk.isNew = walk.comesFromBefore = false;
    }

    std::pair<const Jump *, long> nextJump(const Walk &walk, bool inLead) const
    {
        const Jump *next = nullptr;
        long position = LONG_MAX;
        for (const Jump &jump : mSong.jumps)
        {
            if (inLead && !jump.mayFireInLead)
                continue;
            long at = jump.start;
            if (jump.grid.unit)
            {
                at =
                    onGrid(mSong, std::max({walk.position, jump.start, walk.position + goTime - walk.time}), jump.grid);
                if (at >= jump.end)
                    continue;
            }
            else if (at < walk.position || (at == walk.position && !walk.comesFromBefore))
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
        for (size_t i = 0; i < mSong.places.size(); ++i)
        {
            const Place &place = mSong.places[i];
            const bool isAround = place.start <= destination && destination < place.end && walk.position < place.end;
            walk.isActive[i] = walk.isActive[i] && isAround && !place.isTimeLocked;
        }
        walk.position = destination;
        walk.isNew = true;
        walk.comesFromBefore = false;
    }

    void takeJump(Walk &walk, const Jump &jump)
    {
        const Lead &lead = jump.lead;
        if (lead.length == 0)
        {
            jumpTo(walk, jump.destination);
            sections.push_back({walk.time, walk.position});
            return;
        }
        for (const Place &place : lead.places)
            sound(place, walk.time + place.start, 0);
        const long leadOut = walk.time + lead.length - lead.out;
        cuts.push_back(walk.time + lead.in);
        cuts.push_back(walk.time + lead.length);
        Walk source = walk;
        source.isNew = source.comesFromBefore = false;
        playLead(source, lead.in, false, leadOut);
        walk = {leadOut, jump.destination, std::vector<bool>(mSong.places.size())};
        sections.push_back({walk.time, walk.position});
        playLead(walk, lead.out, true, mEnd);
    }

    // Until `heardUntil`, when another section takes over, the jumps on the way begin new sections.
    void playLead(Walk &walk, long length, bool isDestination, long heardUntil)
    {
        const long end = walk.time + length;
        while (walk.time < end)
        {
            const auto [jump, position] = nextJump(walk, true);
            const long ahead = position - walk.position, left = end - walk.time;
            const bool jumps = jump && (ahead < left || (isDestination && ahead == left));
            advance(walk, std::min(ahead, left));
            walk.comesFromBefore = walk.time == end;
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

// Fills the piece that is played and the song of the model with the same content.
struct Composer
{
    Random &random;
    Piece &piece;
    Song &song;
    bool isPlain = false; // only notes: no playlists, inner events or grids
    int notes = 0;

    static long eighths(const Tempo &tempo, double count) { return std::lround(count * 1440000 / double(tempo.tempo)); }
    static double eighthsPerBar(const Tempo &tempo) { return tempo.upper * 8.0 / tempo.lower; }

    // Creates an instrument and lists what is heard of it: a note, the same note twice, or a note in another event.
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
        inner.triggered = {{piece.instrument(piece.sound(note), inner), uint32_t(sounds[0].after), 100}};
        piece.add(inner);
        return piece.nested(inner.number, piece.event);
    }

    // Adds a place to a section that ends at `end`, and that the player may leave on the grid `exits`.
    void addPlace(const Tempo &tempo, long end, const Grid &exits)
    {
        constexpr long kShortest = 300;
        Place place;
        const long length = end - tempo.position;
        place.start =
            tempo.position + (random.chance(60) ? eighths(tempo, random.between(0, int(length / eighths(tempo, 1))))
                                                : random.between(0, int(length)));
        place.start = std::clamp(place.start, tempo.position, end - kShortest);
        place.end = random.chance(30) ? end : random.between(int(place.start + kShortest), int(end));
        place.isTimeLocked = random.chance(40);
        InstrumentItem item;
        if (!isPlain && !place.isTimeLocked && random.chance(30))
        {
            // Whether a jump is found before or after a sound behind it is quantised is open, so such places are left
            // out.
            place.grid = {kEighths, random.between(1, 2)};
            const long point = onGrid(song, place.start, place.grid);
            if (point + kShortest >= end || onGrid(song, place.start, exits) <= point)
                place.grid = {};
            item.quantizationUnit = place.grid.unit;
            item.quantizationCount = place.grid.count;
        }
        const uint32_t instrument = compose(item, place.isTimeLocked, place.sounds);
        (place.isTimeLocked ? piece.event.timeLocked : piece.event.triggered)
            .push_back({instrument, uint32_t(place.start), uint32_t(place.end - place.start)});
        song.places.push_back(place);
    }

    void addJump(const Jump &jump)
    {
        TransitionItem item{piece.next(), piece.marker(uint32_t(jump.destination)), uint32_t(jump.start),
                            uint32_t(jump.end)};
        if (jump.grid.unit)
            item.conditions = piece.goCondition();
        item.flags = jump.mayFireInLead ? 2 : 0;
        item.quantizationUnit = jump.grid.unit;
        item.quantizationCount = jump.grid.count;
        item.timeline = {
            .length = uint32_t(jump.lead.length), .leadIn = uint32_t(jump.lead.in), .leadOut = uint32_t(jump.lead.out)};
        song.jumps.push_back(jump);
        if (jump.lead.length && random.chance(60))
        {
            Place place{.start = random.between(0, int(jump.lead.length - 1)), .end = jump.lead.length};
            place.sounds = {{notes, 0, true}};
            item.timeline.triggered = {{piece.note(notes++), uint32_t(place.start), uint32_t(place.end - place.start)}};
            song.jumps.back().lead.places = {place};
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
                addPlace(tempo, end, exits);
            addJump({.start = end, .end = end, .destination = tempo.position, .mayFireInLead = random.chance(50)});
            if (i + 1 == sections)
                break; // the song stays there
            Jump next{.start = tempo.position, .end = end, .grid = exits};
            next.destination = song.tempos[size_t(random.between(i + 1, sections - 1))].position;
            if (random.chance(60))
            {
                next.lead.length =
                    random.chance(70) ? eighths(tempo, random.between(1, 8)) : random.between(500, 100000);
                next.lead.in = random.chance(60) ? random.between(0, int(next.lead.length)) : 0;
                next.lead.out = random.chance(60) ? random.between(0, int(next.lead.length)) : 0;
            }
            addJump(next);
        }
    }
};

// A note of the model where the runtime is to play it. Places in another event, or behind a sound, are rounded twice.
struct Expected : Note
{
    bool isExact;
    bool isHeardAs(const Note &other) const
    {
        return number == other.number && std::labs(place - other.place) <= !isExact;
    }
};

std::string differences(const std::vector<Expected> &expected, const std::vector<Note> &heard)
{
    std::string all;
    const auto tell = [&](const char *what, const Note &note) {
        all +=
            std::string("\n  ") + what + " note " + std::to_string(note.number) + " at " + std::to_string(note.place);
    };
    for (const Expected &each : expected)
        if (std::none_of(heard.begin(), heard.end(), [&](const Note &other) { return each.isHeardAs(other); }))
            tell("missing:", each);
    for (const Note &each : heard)
        if (std::none_of(expected.begin(), expected.end(),
                         [&](const Expected &other) { return other.isHeardAs(each); }))
            tell("too much:", each);
    return all;
}

std::ostream &operator<<(std::ostream &out, const Song &song)
{
    for (const Tempo &each : song.tempos)
        out << "\n  tempo at " << each.position << ": " << each.tempo << ", " << each.upper << "/" << each.lower;
    for (const Place &each : song.places)
        out << "\n  note " << each.sounds[0].note << " in " << each.start << " to " << each.end << ", "
            << each.sounds.size() << " times after " << each.sounds[0].after << (each.isTimeLocked ? ", locked" : "")
            << ", eighths " << each.grid.count;
    for (const Jump &each : song.jumps)
        out << "\n  from " << each.start << " to " << each.end << " jumps to " << each.destination << ", grid "
            << each.grid.unit << " * " << each.grid.count << ", lead " << each.lead.length << ", in " << each.lead.in
            << ", out " << each.lead.out << (each.mayFireInLead ? ", also in a lead" : "");
    return out;
}

enum class Verdict
{
    Right,
    Wrong,
    Undecided // a note is cut off at once, or comes twice at the same time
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
    const int struck = composer.notes++;
    const uint32_t instrument = piece.note(
        struck, {.conditions = piece.goCondition(), .quantizationUnit = beat.unit, .quantizationCount = beat.count});
    piece.event.parameters = {piece.use(piece.parameterOf(piece.layout), {}, {instrument}, {0.5f, 1})};
    EXPECT_LE(composer.notes, kNotes);

    constexpr long kLookahead = 4800, kHeard = 48000 * 11, kLength = 48000 * 12;
    const double goAfter = random.between(300, 6000) / 1000.0;
    const long goClock = long(goAfter * piece.rate / block) * long(block);
    const auto ticksOf = [&](long clock) { return (clock * 48000 + piece.rate - 1) / piece.rate; };
    const auto clockOf = [&](long ticks) { return ticks * piece.rate / 48000; };
    Player player(song, kLength,
                  // All before this time is scheduled already.
                  ticksOf(goClock - long(block) + std::max(clockOf(kLookahead), long(block))));
    player.play();
    // A jump that is found later may come before the beat.
    const long strike = player.nextOnGrid(ticksOf(goClock), beat);
    const bool isSure =
        std::none_of(player.sections.begin(), player.sections.end(),
                     [&](const Player::Section &each) { return each.time >= player.goTime && each.time <= strike; });
    if (isSure)
        player.heard.push_back({struck, strike, true});

    std::vector<Expected> expected;
    for (const Player::Heard &each : player.heard)
    {
        for (const long cut : player.cuts)
            if (each.time < cut && cut <= each.time + 200)
                return Verdict::Undecided;
        const Expected note{{each.note, clockOf(each.time)}, each.isExact};
        for (const Expected &other : expected)
            if (other.number == note.number && std::labs(other.place - note.place) < 3)
                return Verdict::Undecided;
        if (each.time < kHeard)
            expected.push_back(note);
    }
    std::vector<Note> heard = perform(piece, kLength / 48000.0, goAfter, block);
    std::erase_if(heard, [&](const Note &each)
                  { return each.place >= clockOf(kHeard) || (each.number == struck && !isSure); });
    const std::string problem = differences(expected, heard);
    if (problem.empty())
        return Verdict::Right;
    ADD_FAILURE() << "Song " << seed << " at " << piece.rate << " Hz, in blocks of " << block
                  << "; the player goes on at " << goClock << ", which strikes note " << struck << song << problem;
    return Verdict::Wrong;
}
} // namespace

// More of them with ZIRK_SONGS=1000, or from another one on with ZIRK_FIRST_SONG.
TEST(RandomMusic, EachNoteIsHeardWhereTheModelComputesIt)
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

// A seek leaves nothing of the old place, and plays on as if the song had begun at the new one.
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
                runtime.renderBlocks(2); // until the seek is heard
            else
                EXPECT_EQ(instance->start(), ZIRK_OK);
            heard[seeks] = notesIn(runtime.renderBlocks(200000 / block).left());
        }
        // A note whose place includes both positions continues, and isn't heard again.
        const auto beginsAtOnce = [](const Note &note) { return note.place == 0; };
        for (std::vector<Note> &notes : heard)
            std::erase_if(notes, beginsAtOnce);
        EXPECT_EQ(heard[0], heard[1]) << seed;
    }
}
