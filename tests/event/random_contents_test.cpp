// Random content on timelines: sounds that loop, playlists, pauses and nested events, at any pitch, on timelines that
// jump and halt, while a host seeks, pauses and sets parameters. A model computes what must be heard. It finds out when
// each place on the timeline is entered and left, and plays the place's content from there. It knows nothing of update
// passes, nor of what is scheduled ahead.
#include "event/notes.h"
#include "support/stress.h"

#include <algorithm>
#include <climits>
#include <memory>
#include <random>

namespace
{
constexpr double kNever = 1e12, kHeard = 48000 * 8;
constexpr double kLookahead = 9600; // in ticks; nothing is scheduled further ahead
constexpr int kNoteFrames = 8;      // so many that some of them are left at four times the speed

struct Random
{
    std::mt19937 engine;
    long between(long least, long most) { return std::uniform_int_distribution<long>(least, most)(engine); }
    bool chance(int percent) { return between(1, 100) <= percent; }
};

// --- What is played. All positions are in ticks.

struct Score;
struct Content
{
    enum Kind
    {
        Sound,
        Pause,
        Playlist,
        Event
    } kind = Sound;
    int number = 0;    // for a sound: its note
    double length = 0; // for a sound or a pause
    int loops = 0;     // returns of a sound, -1: for ever; further entries of a playlist
    double pitch = 1;
    std::vector<Content> entries = {};
    std::shared_ptr<Score> score = nullptr; // of an event
};
struct Place
{
    double start, end;
    bool isTimeLocked;
    Content content;
    bool isConditioned = false; // played only while a parameter allows it
};
struct Jump
{
    double from, to;
    // A transition may have a timeline of its own. The source continues for `in` of it, and the destination begins
    // `out` before its end.
    double length = 0, in = 0, out = 0;
    std::vector<Place> places = {};
};
struct Score
{
    std::vector<Place> places;
    std::vector<Jump> jumps;
    std::vector<double> halts = {};
    double length = 0;
    std::vector<std::pair<double, double>> allowed = {}; // when conditions are met

    const Jump *nextJump(double position, bool includesStart = false) const
    {
        const Jump *next = nullptr;
        for (const Jump &jump : jumps)
            if (jump.from + includesStart > position && (!next || jump.from < next->from))
                next = &jump;
        return next;
    }
    double placeAfter(double passed) const
    {
        double position = 0;
        for (const Jump *next; passed > 0 && (next = nextJump(position)) && next->from - position <= passed;)
        {
            passed -= std::min(passed, next->from - position + next->length);
            position = next->to + next->out;
        }
        return position + passed;
    }
};
struct Call // a call of the host between two blocks
{
    double time; // when it is heard
    bool isSeek; // else a key-off
    double position = 0;
    double called = 0;
};

// The gaps between a sound's notes grow, so that they tell the position in the sound.
template <class Step> void eachNote(double length, Step step)
{
    for (double place = 0, gap = 700; place < length - 2 * kNoteFrames; place += gap, gap += 700)
        step(place);
}

// --- The model: when places are entered and left.

struct Visit
{
    const Place *place;
    double start, offset, end = kNever;
    int before = -1; // the visit that a halt has cut off and this one continues, or -1
};

class Walk
{
public:
    Walk(const Score &score, double position, double until, std::vector<Call> calls)
        : mScore(score), mUntil(until), mPosition(position), mCalls(std::move(calls))
    {
    }

    std::vector<Visit> visits;
    std::vector<double> discontinuities; // times at which levels change
    double ended = kNever;
    std::string whyAmbiguous; // set where the model can't tell which of two things comes first

    void go()
    {
        while (mTime < mUntil)
        {
            const Jump *jump = mScore.nextJump(mPosition, mComesFromHalt);
            const auto counts = [&](double halt) { return halt >= mHaltsCountFrom; };
            const auto found = std::find_if(mScore.halts.begin(), mScore.halts.end(), counts);
            const double halt = found == mScore.halts.end() ? kNever : *found;
            const double reach = std::min({jump ? jump->from : kNever, halt, mScore.length + 1});
            const double comes = mTime + reach - mPosition;
            const bool leadsToHalt =
                jump && reach == jump->from &&
                std::find(mScore.halts.begin(), mScore.halts.end(), jump->to) != mScore.halts.end();
            if (reach == halt || leadsToHalt)
                for (const Call &call : mCalls)
                    if (!call.isSeek && call.called - 100 < comes && comes < call.time + 100)
                        whyAmbiguous = "a key-off as it halts";
            if (!mCalls.empty() && (mCalls.front().isSeek ? mCalls.front().time : mCalls.front().called) < comes)
            {
                const Call call = takeCall();
                mKeyOffs += !call.isSeek;
                if (call.isSeek && mKeyOffs > 0 && halt < mPosition + call.time - mTime + kLookahead)
                    whyAmbiguous = "sought shortly before a halt that is passed over";
                if (call.isSeek)
                {
                    if (call.time > mTime)
                        advance(mPosition + call.time - mTime);
                    for (const Place &place : mScore.places)
                        if (std::fabs(place.end - mPosition) < 3)
                            whyAmbiguous = "sought where a place ends";
                    goTo(call.position, true);
                }
            }
            else if (reach == halt && mKeyOffs > 0)
            {
                --mKeyOffs;
                mHaltsCountFrom = halt + kPastHalt;
            }
            else
            {
                if (reach > mPosition || reach == halt) // at a halt, the places around it are entered
                    advance(reach);
                if (reach == halt ? !waitAtHalt() : !(jump && reach == jump->from && take(*jump)))
                    return;
            }
        }
    }

private:
    static constexpr double kPastHalt = 0.5;

    Call takeCall()
    {
        const Call call = mCalls.front();
        mCalls.erase(mCalls.begin());
        return call;
    }

    void leave(size_t place)
    {
        if (mOpen[place] >= 0)
            visits[size_t(mOpen[place])].end = mTime;
        mOpen[place] = -1;
    }

    void advance(double to)
    {
        for (size_t i = 0; i < mScore.places.size(); ++i)
        {
            const Place &place = mScore.places[i];
            const bool begins = mPosition <= place.start && place.start < to;
            const bool isAround = mIsNew && place.start <= mPosition && mPosition < place.end;
            const double at = begins ? place.start : mPosition;
            if ((begins || isAround) && mOpen[i] < 0)
            {
                mOpen[i] = int(visits.size());
                visits.push_back({&place, mTime + at - mPosition, place.isTimeLocked ? at - place.start : 0, kNever,
                                  isAround ? mHalted[i] : -1});
            }
            if (mOpen[i] >= 0 && mPosition <= place.end && place.end < to)
            {
                visits[size_t(mOpen[i])].end = mTime + place.end - mPosition;
                mOpen[i] = -1;
            }
        }
        std::fill(mHalted.begin(), mHalted.end(), -1);
        mTime += to - mPosition;
        mPosition = to;
        mIsNew = mComesFromHalt = false;
    }

    void goTo(double to, bool isSought)
    {
        for (size_t i = 0; i < mScore.places.size(); ++i)
        {
            const Place &place = mScore.places[i];
            if (place.isTimeLocked || to < place.start || to >= place.end || (!isSought && mPosition >= place.end))
                leave(i);
        }
        discontinuities.push_back(mTime);
        std::fill(mHalted.begin(), mHalted.end(), -1);
        mPosition = mHaltsCountFrom = to;
        mIsNew = true;
        mComesFromHalt = false;
    }

    bool waitAtHalt()
    {
        discontinuities.push_back(mTime);
        for (size_t i = 0; i < mScore.places.size(); ++i)
            if (mOpen[i] >= 0 && mScore.places[i].isTimeLocked)
            {
                mHalted[i] = mOpen[i];
                leave(i);
            }
        if (mCalls.empty())
            return false;
        const Call call = takeCall();
        mTime = std::max(mTime, call.time);
        discontinuities.push_back(mTime);
        mHaltsCountFrom = mPosition + kPastHalt;
        mIsNew = mComesFromHalt = true;
        if (call.isSeek)
            goTo(call.position, true);
        return true;
    }

    bool take(const Jump &jump)
    {
        if (jump.length == 0)
        {
            goTo(jump.to, false);
            return true;
        }
        const double begin = mTime;
        discontinuities.push_back(begin);
        for (const Place &place : jump.places)
            visits.push_back({&place, begin + place.start, 0, begin + place.end});
        if (mComesFromHalt && jump.in > 0)
            whyAmbiguous = "a transition begins where it halted";
        if (jump.in > 0)
            advance(mPosition + jump.in);
        for (size_t i = 0; i < mScore.places.size(); ++i)
            leave(i);
        discontinuities.push_back(mTime);
        mTime = begin + jump.length - jump.out;
        goTo(jump.to, false);
        mHaltsCountFrom = jump.to + jump.out;
        for (const Call &call : mCalls)
            if (call.time > begin - 100 && call.time < begin + jump.length + kLookahead)
                whyAmbiguous = "a call in a transition";
        return true;
    }

public:
    // The event ends behind its last place, unless something still plays there.
    void end()
    {
        if (mPosition <= mScore.length)
            return;
        ended = mTime - 1;
        if (!mCalls.empty())
            whyAmbiguous = "a call behind the end";
    }

private:
    const Score &mScore;
    const double mUntil;
    double mTime = 0, mPosition;
    double mHaltsCountFrom = 0; // only halts from this position on count
    int mKeyOffs = 0;
    bool mIsNew = true; // just arrived at this position: places that began before it are entered as well
    bool mComesFromHalt = false;
    std::vector<Call> mCalls;
    // Index of the latest visit for each place, or -1.
    std::vector<int> mOpen = std::vector<int>(mScore.places.size(), -1), mHalted = mOpen;
};

// --- The model: what is heard of contents.

// The clock of an event, playlist or sound, which may run faster than the one around it.
struct Time
{
    double begin = 0, pace = 1;
    double heard(double time) const { return begin + time / pace; }
    Time inside(double start, double pitch) const { return {heard(start), pace * pitch}; }
};

class Player
{
public:
    struct Heard
    {
        int number;
        double place;
    };
    std::vector<Heard> heard;
    std::vector<double> discontinuities;
    std::string whyAmbiguous;

    // Returns when the score ends by itself. That is below 0 if its end lies before `position`.
    double playScore(const Score &score, Time clock, double position, double cut, const std::vector<Call> &calls = {})
    {
        if (position > score.length)
            return score.length - position;
        Walk walk(score, position, std::min(cut, (kHeard + 48000 - clock.begin) * clock.pace), calls);
        walk.go();
        walk.end();
        for (const double discontinuity : walk.discontinuities)
            discontinuities.push_back(clock.heard(discontinuity));
        if (!walk.whyAmbiguous.empty())
            whyAmbiguous = walk.whyAmbiguous;

        std::vector<Visit> visits = score.allowed.empty() ? walk.visits : splitByConditions(score, walk.visits);
        std::vector<size_t> order(visits.size());
        for (size_t i = 0; i < order.size(); ++i)
            order[i] = i;
        std::stable_sort(order.begin(), order.end(),
                         [&](size_t a, size_t b) { return visits[a].start < visits[b].start; });
        double ended = std::max(walk.ended, 0.0);
        Orders orders;
        std::vector<Orders> before(visits.size());
        std::vector<double> ends(visits.size());
        for (const size_t i : order)
        {
            Visit &visit = visits[i];
            const Content &content = visit.place->content;
            if (visit.before >= 0 && content.kind == Content::Playlist) // a playlist knows what it has played
            {
                const Visit &last = visits[size_t(visit.before)];
                visit.offset = last.offset + last.end - last.start;
                restore(content, before[size_t(visit.before)], orders);
            }
            before[i] = orders;
            const bool isLocked = visit.place->isTimeLocked;
            ends[i] = play(content, clock, visit.start, visit.offset, isLocked ? std::min(cut, visit.end) : cut,
                           isLocked ? kNever : visit.end, orders);
            if (!isLocked)
                ended = std::max(ended, ends[i]);
        }
        return ended;
    }

private:
    using Orders = std::map<int, int>; // the last entry of each playlist
    std::map<int, double> mPlaylistEnds;

    std::vector<Visit> splitByConditions(const Score &score, const std::vector<Visit> &all)
    {
        std::vector<Visit> visits;
        for (const Visit &visit : all)
        {
            if (!visit.place->isConditioned)
                visits.push_back(visit);
            else
                for (const auto &[on, off] : score.allowed)
                {
                    Visit part = visit;
                    part.start = std::max(visit.start, on);
                    part.end = std::min(visit.end, off);
                    part.offset += visit.place->isTimeLocked ? part.start - visit.start : 0;
                    if (part.start < part.end)
                        visits.push_back(part);
                    for (const double change : {on, off})
                        if (std::fabs(change - visit.start) < 100 || std::fabs(change - visit.end) < 100)
                            whyAmbiguous = "a condition changes at an edge";
                }
        }
        return visits;
    }

    static void restore(const Content &content, const Orders &from, Orders &to)
    {
        if (content.kind != Content::Playlist)
            return;
        const auto found = from.find(content.number);
        to[content.number] = found == from.end() ? -1 : found->second;
        for (const Content &entry : content.entries)
            restore(entry, from, to);
    }

    // Plays content from `offset` on, up to a cut; nothing more of it begins from `stop` on. Returns when the next
    // content may follow, which is before `start` if `offset` lies behind its end. All times are those of the clock
    // around it.
    double play(const Content &content, Time around, double start, double offset, double cut, double stop,
                Orders &orders)
    {
        if (start >= cut)
            return start;
        const auto inside = [&](double time) { return time >= kNever ? kNever : (time - start) * content.pitch; };
        const Time clock = around.inside(start, content.pitch);
        const double from = offset * content.pitch;
        if (offset)
            discontinuities.push_back(clock.begin);
        if (cut < kNever)
            discontinuities.push_back(around.heard(cut));
        const double end = content.kind == Content::Pause   ? content.length - from
                           : content.kind == Content::Sound ? playSound(content, clock, from, inside(cut), inside(stop))
                           : content.kind == Content::Event
                               ? playScore(*content.score, clock, content.score->placeAfter(from), inside(cut))
                               : playList(content, clock, from, inside(cut), inside(stop), orders);
        return end >= kNever ? kNever : start + end / content.pitch;
    }

    double playSound(const Content &content, Time clock, double from, double cut, double stop)
    {
        double begin = std::floor(from / content.length) * content.length - from;
        const double end = content.loops < 0 ? kNever : content.length * (1 + content.loops) - from - 0.01;
        for (; begin < std::min(end, cut) && clock.heard(begin) < kHeard; begin += content.length)
        {
            if (content.loops < 0 && begin > stop) // a loop ends with the pass in which it is told to stop
                return begin;
            if (content.loops < 0 && stop - begin < kLookahead * clock.pace)
                whyAmbiguous = "a loop is left near its end";
            const auto add = [&](double place)
            {
                if (begin + place >= 0 && begin + place < cut)
                    heard.push_back({content.number, clock.heard(begin + place)});
            };
            eachNote(content.length, add);
        }
        return end;
    }

    double playList(const Content &content, Time clock, double from, double cut, double stop, Orders &orders)
    {
        int &previous = orders.try_emplace(content.number, -1).first->second;
        const double last = std::min(cut, stop);
        if (clock.begin < mPlaylistEnds[content.number])
            whyAmbiguous = "a playlist plays beside itself"; // either of the two may choose its entry first
        double time = 0, left = from;
        for (int count = 1 + content.loops; count > 0 && time < last && clock.heard(time) < kHeard + 48000; --count)
        {
            if (last - time < 200 * content.pitch)
                whyAmbiguous = "an entry begins at the end";
            previous = (previous + 1) % int(content.entries.size());
            const double next = play(content.entries[size_t(previous)], clock, time, left, cut, stop, orders);
            left = std::max(time - next, 0.0);
            time = std::max(time, next);
        }
        if (std::fabs(time - last) < 200 * content.pitch)
            whyAmbiguous = "an entry ends at the end";
        mPlaylistEnds[content.number] = clock.heard(std::min(time, cut)) + kLookahead;
        return time - left;
    }
};

// --- The generator. It fills the piece that is played and the score of the model with the same content.

struct Composer
{
    Random &random;
    Piece &piece;
    bool hasPitch, hasTracks, hasConditions, hasTransitions;
    long grid; // in ticks; all places begin on it
    std::vector<uint32_t> conditioned = {};
    int notes = 0, playlists = 0;
    std::string text = {};

    long randomPosition(long least, long most) const
    {
        const long first = (least + grid - 1) / grid;
        return grid * random.between(first, std::max(most / grid, first));
    }
    static std::string number(double value) { return std::to_string(long(value)); }
    void addLine(int depth, const std::string &line) { text += "\n" + std::string(size_t(2 + 2 * depth), ' ') + line; }

    uint32_t sound(const Content &content)
    {
        const double rate = piece.rate / 48000.0;
        Samples samples = ::silence(size_t(std::lround(content.length * rate)));
        const float level = std::ldexp(1.0f, -(content.number + 1));
        eachNote(content.length,
                 [&](double place) { std::fill_n(samples.begin() + long(place * rate), kNoteFrames, level); });
        return piece.waveform(stereo(samples, samples), 1, piece.rate);
    }

    uint32_t compose(EventItem &event, Content &content, int depth, int octaves, InstrumentItem item, bool mayLoop)
    {
        std::string how;
        double pitch = 1;
        if (hasPitch && octaves < 2 && random.chance(25))
        {
            item.pitch = 12;
            how += ", an octave up";
            pitch *= 2, ++octaves;
        }
        if (hasTracks && !item.isEntry && octaves < 2 && random.chance(40))
        {
            item.track = piece.track(event, {.pitch = 12});
            how += ", on a track that is an octave up";
            pitch *= 2, ++octaves;
        }
        const bool isLast = notes + 4 >= kNotes;
        const long kind = isLast ? 0 : random.between(0, depth > 2 ? 3 : 9);
        if (kind == 3 && item.isEntry)
        {
            content = {.kind = Content::Pause, .length = 48.0 * double(random.between(20, 400)), .pitch = pitch};
            addLine(depth, "pause " + number(content.length) + how);
            return piece.silence(float(content.length) / 48, event, item);
        }
        if (kind <= 4)
        {
            content = {.number = notes++ % kNotes,
                       .length = double(random.between(1000, 40000)) * 48000 / piece.rate,
                       .pitch = pitch};
            if (random.chance(30))
                content.loops = item.loopCount = int(random.between(1, 3));
            else if (!item.isEntry && random.chance(30))
                content.loops = item.loopCount = -1;
            addLine(depth, "sound " + number(content.number) + ", " + number(content.length) + " long, loops " +
                               number(content.loops) + how);
            return piece.instrument(sound(content), event, item);
        }
        if (kind <= 7)
        {
            content = {
                .kind = Content::Playlist, .number = playlists++, .loops = int(random.between(0, 5)), .pitch = pitch};
            item.loopCount = content.loops;
            addLine(depth, "playlist, " + number(1 + content.loops) + " entries" + how + " of:");
            std::vector<uint32_t> entries;
            for (long left = random.between(1, 3); left > 0; --left)
            {
                Content entry;
                entries.push_back(compose(event, entry, depth + 1, octaves, {.isEntry = true}, false));
                content.entries.push_back(entry);
            }
            return piece.multi(entries, event, 0, item);
        }
        content = {.kind = Content::Event, .pitch = pitch, .score = std::make_shared<Score>()};
        EventItem inner{.number = piece.next()};
        piece.next(), piece.next(); // numbers of the event's timeline and master track
        addLine(depth, "event" + how + ":");
        compose(inner, *content.score, depth + 1, octaves, mayLoop);
        piece.add(inner);
        return piece.nested(inner.number, event, item);
    }

    Place addPlace(EventItem &event, std::vector<TriggerItem> &triggered, std::vector<TriggerItem> &timeLocked,
                   long length, int depth, int octaves, bool isConditioned)
    {
        const long start = randomPosition(0, length - 5000), end = randomPosition(start + 3000, length);
        Place place{double(start), double(end), random.chance(60), {}, isConditioned};
        addLine(depth, (place.isTimeLocked ? "locked in " : "triggered in ") + number(place.start) + " to " +
                           number(place.end) + (isConditioned ? ", if it is let:" : ":"));
        InstrumentItem item;
        if (isConditioned)
            item.conditions = piece.goCondition();
        const uint32_t instrument = compose(event, place.content, depth + 1, octaves, item, place.isTimeLocked);
        (place.isTimeLocked ? timeLocked : triggered).push_back({instrument, uint32_t(start), uint32_t(end - start)});
        if (isConditioned)
            conditioned.push_back(instrument);
        return place;
    }

    void compose(EventItem &event, Score &score, int depth, int octaves, bool mayLoop)
    {
        const long length = randomPosition(20000, 120000);
        for (long left = random.between(1, depth ? 2 : 4); left > 0; --left)
        {
            const bool isConditioned = hasConditions && depth == 0 && random.chance(60);
            score.places.push_back(
                addPlace(event, event.triggered, event.timeLocked, length, depth, octaves, isConditioned));
            score.length = std::max(score.length, score.places.back().end);
        }
        if (!mayLoop || !random.chance(70))
            return;
        const long from = randomPosition(10000, length), to = randomPosition(0, from - 8000);
        Jump jump{double(from), double(to)};
        addLine(depth, "loops from " + number(jump.from) + " to " + number(jump.to));
        TransitionItem item{piece.next(), piece.next(), uint32_t(from), uint32_t(from)};
        event.markers.push_back({item.destination, uint32_t(to), "marker"});
        if (hasTransitions)
        {
            const long all = randomPosition(8000, 60000), in = random.chance(50) ? randomPosition(1000, all) : 0;
            const long out =
                std::min(random.chance(50) ? randomPosition(1000, all) : 0, from - to - std::max(grid, 1000L));
            jump.length = double(all), jump.in = double(in), jump.out = double(out);
            addLine(depth, "  over " + number(jump.length) + ", in " + number(jump.in) + ", out " + number(jump.out));
            item.timeline = {.length = uint32_t(all), .leadIn = uint32_t(in), .leadOut = uint32_t(out)};
            if (random.chance(50))
                jump.places.push_back(
                    addPlace(event, item.timeline.triggered, item.timeline.timeLocked, all, depth + 1, octaves, false));
        }
        event.transitions.push_back(item);
        score.jumps.push_back(jump);
        score.length = std::max(score.length, jump.from);
    }
};

// --- The host, who acts between blocks.

struct Host
{
    struct Move
    {
        long block;
        bool isSeek;
        int ms = 0;
    };
    std::vector<Move> moves;
    std::vector<long> goChanges, pauseChanges; // blocks at which "Go" and the pause are switched; both are off at first
    long blockLength;                          // in frames
    int rate;

    static bool isOn(const std::vector<long> &changes, long block)
    {
        return std::count_if(changes.begin(), changes.end(), [&](long each) { return each <= block; }) % 2 == 1;
    }
    static bool changes(const std::vector<long> &all, long block) { return std::count(all.begin(), all.end(), block); }

    void act(ZIRK::Quorin::EventInstance *instance, long block) const
    {
        const auto expectOk = [](ZIRK_RESULT result) { EXPECT_EQ(result, ZIRK_OK); };
        for (const Move &move : moves)
            if (move.block == block)
                expectOk(move.isSeek ? instance->setTimelinePosition(move.ms) : instance->keyOff());
        if (changes(goChanges, block))
            expectOk(instance->setParameterByName("Go", isOn(goChanges, block)));
        if (changes(pauseChanges, block))
            expectOk(instance->setPaused(isOn(pauseChanges, block)));
    }

    double timeOf(long block) const { return double(block) * double(blockLength) * 48000 / rate; }
    // Converts the event's own time to that of the output, which is later by all pauses.
    double addPauses(double time) const
    {
        for (size_t i = 0; i + 1 < pauseChanges.size(); i += 2)
            if (time >= timeOf(pauseChanges[i]))
                time += timeOf(pauseChanges[i + 1] - pauseChanges[i]);
        return time;
    }

    std::vector<long> someChanges(Random &random) const
    {
        std::vector<long> all;
        for (long at = random.between(5000, 60000); at < long(kHeard); at += random.between(2 * 4096, 100000))
            all.push_back(at / blockLength);
        if (all.size() % 2)
            all.push_back(LONG_MAX / 10000 / blockLength);
        return all;
    }
};

// Finds each note by its first frame at full level: at another speed the frames beside it may be interpolated.
std::vector<Note> wideNotesIn(const Samples &samples)
{
    std::vector<Note> notes;
    long before = 0;
    for (size_t i = 0; i + 1 < samples.size(); ++i)
    {
        const long now = std::lround(samples[i] * 32768) & std::lround(samples[i + 1] * 32768);
        for (int number = 0; number < kNotes; ++number)
            if (now & ~before & 1 << (kNotes - 1 - number))
                notes.push_back({number, long(i)});
        before = now;
    }
    return notes;
}

// Returns false where the model can't tell what is right.
bool playPiece(int seed)
{
    Random random{std::mt19937(uint32_t(seed))};
    constexpr int kRates[] = {48000, 48000, 44100, 32000, 96000};
    Piece piece(kRates[random.between(0, 4)]);
    Composer composer{random,
                      piece,
                      random.chance(30),
                      random.chance(30),
                      random.chance(30),
                      random.chance(30),
                      random.chance(50) ? 1 : 4800};
    Score score;
    composer.compose(piece.event, score, 0, 0, true);
    Host host{.blockLength = 128L << random.between(0, 5), .rate = piece.rate};
    if (!composer.conditioned.empty())
    {
        piece.event.parameters = {piece.use(piece.parameterOf(piece.layout), {}, composer.conditioned, {0.5f, 1})};
        host.goChanges = host.someChanges(random);
        for (size_t i = 0; i < host.goChanges.size(); i += 2)
        {
            score.allowed.push_back({host.timeOf(host.goChanges[i]), host.timeOf(host.goChanges[i + 1])});
            composer.addLine(0, "let from " + Composer::number(score.allowed.back().first) + " to " +
                                    Composer::number(score.allowed.back().second));
        }
    }
    else if (random.chance(30))
        for (long left = random.between(1, 2); left > 0; --left)
            score.halts.push_back(double(composer.randomPosition(3000, long(score.length))));
    std::sort(score.halts.begin(), score.halts.end());
    score.halts.erase(std::unique(score.halts.begin(), score.halts.end()), score.halts.end());
    for (const double halt : score.halts)
    {
        piece.event.sustainPoints.push_back({uint32_t(halt)});
        composer.addLine(0, "halts at " + Composer::number(halt));
    }
    std::vector<Call> calls;
    bool isUnambiguous = true;
    if (host.goChanges.empty() && random.chance(20))
    {
        host.pauseChanges = host.someChanges(random);
        for (const long change : host.pauseChanges)
            composer.addLine(0, "paused or not from " + Composer::number(host.timeOf(change)) + " on");
    }
    else
        for (long left = random.between(0, 4), at = 0; left > 0; --left)
        {
            at += random.between(10000, 100000);
            const Host::Move move{at / host.blockLength, score.halts.empty() || random.chance(30),
                                  int(random.between(0, long(score.length) / 48))};
            host.moves.push_back(move);
            calls.push_back({host.timeOf(move.block + 2), move.isSeek, move.ms * 48.0, host.timeOf(move.block)});
            const auto isMeanwhile = [&](long change) { return change > move.block && change < move.block + 2; };
            isUnambiguous &= std::none_of(host.goChanges.begin(), host.goChanges.end(), isMeanwhile);
            composer.addLine(0, (move.isSeek ? "sought " + Composer::number(calls.back().position) : "key-off") +
                                    " at " + Composer::number(calls.back().time));
        }

    Player player;
    player.playScore(score, {}, 0, kNever, calls);
    auto &expected = player.heard;
    std::sort(expected.begin(), expected.end(),
              [](const auto &a, const auto &b) { return std::pair(a.number, a.place) < std::pair(b.number, b.place); });
    const auto isTwice = [](const auto &a, const auto &b) { return a.number == b.number && b.place - a.place < 20; };
    if (!isUnambiguous || !player.whyAmbiguous.empty() ||
        std::adjacent_find(expected.begin(), expected.end(), isTwice) != expected.end())
        return false;

    piece.add(piece.event);
    EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                         {.rate = piece.rate, .blockLength = unsigned(host.blockLength)});
    runtime.load(piece);
    ZIRK::Quorin::EventInstance *instance = runtime.create(piece.event.number);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    Samples samples;
    for (long block = 0; host.timeOf(block) < kHeard; ++block)
    {
        host.act(instance, block);
        const Samples more = runtime.renderBlocks(1).left();
        samples.insert(samples.end(), more.begin(), more.end());
    }
    std::vector<Player::Heard> heard;
    for (const Note &note : wideNotesIn(samples))
        heard.push_back({note.number, double(note.place) * 48000 / piece.rate});

    std::vector<double> discontinuities;
    for (const double discontinuity : player.discontinuities)
        discontinuities.push_back(host.addPauses(discontinuity));
    for (const long pause : host.pauseChanges)
        discontinuities.push_back(host.timeOf(pause));
    std::string problems;
    const auto compare = [&](const char *what, const auto &notes, const auto &others)
    {
        constexpr double kFade = 200, kRounding = 9; // each pitch and each event adds a rounding
        for (const auto &note : notes)
        {
            const double place = note.place;
            const auto isNear = [&](double discontinuity) { return std::fabs(discontinuity - place) < kFade; };
            const auto isSame = [&](const auto &other)
            { return other.number == note.number && std::fabs(other.place - place) <= kRounding; };
            if (place < kHeard - 20 && std::none_of(discontinuities.begin(), discontinuities.end(), isNear) &&
                std::none_of(others.begin(), others.end(), isSame))
                problems += std::string("\n  ") + what + " note " + std::to_string(note.number) + " at " +
                            Composer::number(place);
        }
    };
    for (auto &note : expected)
        note.place = host.addPauses(note.place);
    compare("missing:", expected, heard);
    compare("too much:", heard, expected);
    EXPECT_EQ(problems.substr(0, 500), "")
        << "Piece " << seed << " at " << piece.rate << " Hz, in blocks of " << host.blockLength << composer.text;
    return true;
}
} // namespace

TEST(RandomContents, SoundAsTheModelComputes)
{
    int all = 0, sure = 0;
    for (const int seed : Seeds(100))
    {
        ++all;
        sure += playPiece(seed);
    }
    EXPECT_GT(sure, all / 3);
}
