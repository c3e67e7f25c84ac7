// Plays random events and compares the notes that are heard with those that a simple model computes. The events contain
// sounds that loop, playlists, pauses and inner events, at any pitch. Their timelines jump and stop at sustain points,
// while the host seeks, pauses and sets parameters. The model finds out when the timeline enters and leaves each clip
// (the span of a timeline in which an instrument plays), and plays the clip's content from there. It ignores update
// passes and what the runtime schedules ahead.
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
constexpr int kNoteFrames = 8;      // enough that some frames are left at four times the speed

struct Random
{
    std::mt19937 engine;
    long between(long least, long most) { return std::uniform_int_distribution<long>(least, most)(engine); }
    bool chance(int percent) { return between(1, 100) <= percent; }
};

// --- What the events contain. All positions are in ticks.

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
    int loops = 0;     // further passes of a sound, -1: endless; for a playlist: its number of entries - 1
    double pitch = 1;
    std::vector<Content> entries = {};
    std::shared_ptr<Score> score = nullptr; // content of an inner event
};
struct Clip
{
    double start, end;
    bool isTimeLocked;
    Content content;
    bool hasCondition = false; // plays only while the host has set the parameter "Go"
};
struct Jump
{
    double from, to;
    // A transition may have a timeline of its own. The old section continues during the first `leadIn` ticks of it, and
    // the new section begins `leadOut` ticks before its end.
    double length = 0, leadIn = 0, leadOut = 0;
    std::vector<Clip> clips = {};
};
// The timeline of an event.
struct Score
{
    std::vector<Clip> clips;
    std::vector<Jump> jumps;
    std::vector<double> sustainPoints = {};
    double length = 0;
    std::vector<std::pair<double, double>> goTimes = {}; // from when to when "Go" is set

    const Jump *nextJump(double position, bool includesStart = false) const
    {
        const Jump *next = nullptr;
        for (const Jump &jump : jumps)
            if (jump.from + includesStart > position && (!next || jump.from < next->from))
                next = &jump;
        return next;
    }
    // The position that the timeline reaches from its start after some ticks.
    double positionAfter(double elapsed) const
    {
        double position = 0;
        for (const Jump *next; elapsed > 0 && (next = nextJump(position)) && next->from - position <= elapsed;)
        {
            elapsed -= std::min(elapsed, next->from - position + next->length);
            position = next->to + next->leadOut;
        }
        return position + elapsed;
    }
};
struct Call // a call of the host between two blocks
{
    double time;         // when the call takes effect in the output
    bool isSeek;         // else a key-off
    double position = 0; // destination of a seek
    double called = 0;   // when the host makes the call
};

// Calls `onNote` with the position of each note in a sound. The gaps between the notes grow, so that they tell the
// position in the sound.
template <class OnNote> void forEachNote(double length, OnNote onNote)
{
    for (double position = 0, gap = 700; position < length - 2 * kNoteFrames; position += gap, gap += 700)
        onNote(position);
}

// --- The model, first part: when the timeline enters and leaves each clip.

struct Visit // of the timeline in a clip
{
    const Clip *clip;
    double start, offset, end = kNever; // `offset`: where in the clip's content playback begins
    int previous = -1;                  // the visit that a sustain point has interrupted and this one continues, or -1
};

// Moves along a timeline, and lists its visits.
class Walk
{
public:
    Walk(const Score &score, double position, double until, std::vector<Call> calls)
        : mScore(score), mUntil(until), mPosition(position), mCalls(std::move(calls))
    {
    }

    std::vector<Visit> visits;
    std::vector<double> discontinuities; // times at which levels change
    double endTime = kNever;
    // Set if the model can't tell which of two things comes first. Such events are not compared.
    std::string whyAmbiguous;

    void run()
    {
        while (mTime < mUntil)
        {
            const Jump *jump = mScore.nextJump(mPosition, mHasJustResumed);
            const auto isAhead = [&](double sustainPoint) { return sustainPoint >= mSustainPointsFrom; };
            const auto found = std::find_if(mScore.sustainPoints.begin(), mScore.sustainPoints.end(), isAhead);
            const double sustainPoint = found == mScore.sustainPoints.end() ? kNever : *found;
            const double nextPosition = std::min({jump ? jump->from : kNever, sustainPoint, mScore.length + 1});
            const double nextTime = mTime + nextPosition - mPosition;
            const bool jumpsToSustainPoint = jump && nextPosition == jump->from &&
                                             std::find(mScore.sustainPoints.begin(), mScore.sustainPoints.end(),
                                                       jump->to) != mScore.sustainPoints.end();
            if (nextPosition == sustainPoint || jumpsToSustainPoint)
                for (const Call &call : mCalls)
                    if (!call.isSeek && call.called - 100 < nextTime && nextTime < call.time + 100)
                        whyAmbiguous = "a key-off just when the timeline stops";
            if (!mCalls.empty() && (mCalls.front().isSeek ? mCalls.front().time : mCalls.front().called) < nextTime)
            {
                const Call call = takeCall();
                mKeyOffs += !call.isSeek;
                if (call.isSeek && mKeyOffs > 0 && sustainPoint < mPosition + call.time - mTime + kLookahead)
                    whyAmbiguous = "a seek shortly before a sustain point that an earlier key-off has cancelled";
                if (call.isSeek)
                {
                    if (call.time > mTime)
                        advance(mPosition + call.time - mTime);
                    for (const Clip &clip : mScore.clips)
                        if (std::fabs(clip.end - mPosition) < 3)
                            whyAmbiguous = "a seek just when a clip ends";
                    goTo(call.position, true);
                }
            }
            else if (nextPosition == sustainPoint && mKeyOffs > 0)
            {
                --mKeyOffs;
                mSustainPointsFrom = sustainPoint + kPastSustainPoint;
            }
            else
            {
                // At a sustain point, the clips around it are entered.
                if (nextPosition > mPosition || nextPosition == sustainPoint)
                    advance(nextPosition);
                if (nextPosition == sustainPoint ? !waitAtSustainPoint()
                                                 : !(jump && nextPosition == jump->from && takeTransition(*jump)))
                    return;
            }
        }
    }

private:
    static constexpr double kPastSustainPoint = 0.5;

    Call takeCall()
    {
        const Call call = mCalls.front();
        mCalls.erase(mCalls.begin());
        return call;
    }

    void leave(size_t clip)
    {
        if (mVisitOf[clip] >= 0)
            visits[size_t(mVisitOf[clip])].end = mTime;
        mVisitOf[clip] = -1;
    }

    void advance(double to)
    {
        for (size_t i = 0; i < mScore.clips.size(); ++i)
        {
            const Clip &clip = mScore.clips[i];
            const bool begins = mPosition <= clip.start && clip.start < to;
            const bool isAround = mHasJustArrived && clip.start <= mPosition && mPosition < clip.end;
            const double at = begins ? clip.start : mPosition;
            if ((begins || isAround) && mVisitOf[i] < 0)
            {
                mVisitOf[i] = int(visits.size());
                visits.push_back({&clip, mTime + at - mPosition, clip.isTimeLocked ? at - clip.start : 0, kNever,
                                  isAround ? mInterruptedVisitOf[i] : -1});
            }
            if (mVisitOf[i] >= 0 && mPosition <= clip.end && clip.end < to)
            {
                visits[size_t(mVisitOf[i])].end = mTime + clip.end - mPosition;
                mVisitOf[i] = -1;
            }
        }
        std::fill(mInterruptedVisitOf.begin(), mInterruptedVisitOf.end(), -1);
        mTime += to - mPosition;
        mPosition = to;
        mHasJustArrived = mHasJustResumed = false;
    }

    void goTo(double to, bool isSeek)
    {
        for (size_t i = 0; i < mScore.clips.size(); ++i)
        {
            const Clip &clip = mScore.clips[i];
            if (clip.isTimeLocked || to < clip.start || to >= clip.end || (!isSeek && mPosition >= clip.end))
                leave(i);
        }
        discontinuities.push_back(mTime);
        std::fill(mInterruptedVisitOf.begin(), mInterruptedVisitOf.end(), -1);
        mPosition = mSustainPointsFrom = to;
        mHasJustArrived = true;
        mHasJustResumed = false;
    }

    bool waitAtSustainPoint()
    {
        discontinuities.push_back(mTime);
        for (size_t i = 0; i < mScore.clips.size(); ++i)
            if (mVisitOf[i] >= 0 && mScore.clips[i].isTimeLocked)
            {
                mInterruptedVisitOf[i] = mVisitOf[i];
                leave(i);
            }
        if (mCalls.empty())
            return false;
        const Call call = takeCall();
        mTime = std::max(mTime, call.time);
        discontinuities.push_back(mTime);
        mSustainPointsFrom = mPosition + kPastSustainPoint;
        mHasJustArrived = mHasJustResumed = true;
        if (call.isSeek)
            goTo(call.position, true);
        return true;
    }

    bool takeTransition(const Jump &jump)
    {
        if (jump.length == 0)
        {
            goTo(jump.to, false);
            return true;
        }
        const double begin = mTime;
        discontinuities.push_back(begin);
        for (const Clip &clip : jump.clips)
            visits.push_back({&clip, begin + clip.start, 0, begin + clip.end});
        if (mHasJustResumed && jump.leadIn > 0)
            whyAmbiguous = "a transition begins at a sustain point";
        if (jump.leadIn > 0)
            advance(mPosition + jump.leadIn);
        for (size_t i = 0; i < mScore.clips.size(); ++i)
            leave(i);
        discontinuities.push_back(mTime);
        mTime = begin + jump.length - jump.leadOut;
        goTo(jump.to, false);
        mSustainPointsFrom = jump.to + jump.leadOut;
        for (const Call &call : mCalls)
            if (call.time > begin - 100 && call.time < begin + jump.length + kLookahead)
                whyAmbiguous = "a call during a transition";
        return true;
    }

public:
    // The event ends after its last clip, unless something still plays there.
    void end()
    {
        if (mPosition <= mScore.length)
            return;
        endTime = mTime - 1;
        if (!mCalls.empty())
            whyAmbiguous = "a call after the end";
    }

private:
    const Score &mScore;
    const double mUntil;
    double mTime = 0, mPosition;
    double mSustainPointsFrom = 0; // sustain points before this position are ignored
    int mKeyOffs = 0;
    bool mHasJustArrived = true; // has jumped here, so clips that began before this position are entered, too
    bool mHasJustResumed = false;
    std::vector<Call> mCalls;
    // For each clip: the index of its current visit, and of the visit that the last sustain point interrupted, or -1.
    std::vector<int> mVisitOf = std::vector<int>(mScore.clips.size(), -1), mInterruptedVisitOf = mVisitOf;
};

// --- The model, second part: what is heard of the content of each clip.

// The clock of an event, playlist or sound, which may run faster than the one around it.
struct Clock
{
    double start = 0, speed = 1; // on the clock of the output
    double toOutput(double time) const { return start + time / speed; }
    Clock inner(double from, double pitch) const { return {toOutput(from), speed * pitch}; }
};

class Player
{
public:
    struct Heard
    {
        int number;
        double time;
    };
    std::vector<Heard> heard;
    std::vector<double> discontinuities;
    std::string whyAmbiguous;

    // Returns when the score ends by itself. That is below 0 if its end lies before `position`.
    double playScore(const Score &score, Clock clock, double position, double cut, const std::vector<Call> &calls = {})
    {
        if (position > score.length)
            return score.length - position;
        Walk walk(score, position, std::min(cut, (kHeard + 48000 - clock.start) * clock.speed), calls);
        walk.run();
        walk.end();
        for (const double discontinuity : walk.discontinuities)
            discontinuities.push_back(clock.toOutput(discontinuity));
        if (!walk.whyAmbiguous.empty())
            whyAmbiguous = walk.whyAmbiguous;

        std::vector<Visit> visits = score.goTimes.empty() ? walk.visits : splitByConditions(score, walk.visits);
        std::vector<size_t> order(visits.size());
        for (size_t i = 0; i < order.size(); ++i)
            order[i] = i;
        std::stable_sort(order.begin(), order.end(),
                         [&](size_t a, size_t b) { return visits[a].start < visits[b].start; });
        double endTime = std::max(walk.endTime, 0.0);
        LastEntries lastEntries;
        std::vector<LastEntries> lastEntriesBefore(visits.size());
        std::vector<double> ends(visits.size());
        for (const size_t i : order)
        {
            Visit &visit = visits[i];
            const Content &content = visit.clip->content;
            if (visit.previous >= 0 && content.kind == Content::Playlist) // a playlist continues with its next entry
            {
                const Visit &last = visits[size_t(visit.previous)];
                visit.offset = last.offset + last.end - last.start;
                restore(content, lastEntriesBefore[size_t(visit.previous)], lastEntries);
            }
            lastEntriesBefore[i] = lastEntries;
            const bool isTimeLocked = visit.clip->isTimeLocked;
            ends[i] = play(content, clock, visit.start, visit.offset, isTimeLocked ? std::min(cut, visit.end) : cut,
                           isTimeLocked ? kNever : visit.end, lastEntries);
            if (!isTimeLocked)
                endTime = std::max(endTime, ends[i]);
        }
        return endTime;
    }

private:
    using LastEntries = std::map<int, int>; // index of the last entry that each playlist has played
    std::map<int, double> mPlaylistEnds;

    std::vector<Visit> splitByConditions(const Score &score, const std::vector<Visit> &all)
    {
        std::vector<Visit> visits;
        for (const Visit &visit : all)
        {
            if (!visit.clip->hasCondition)
                visits.push_back(visit);
            else
                for (const auto &[on, off] : score.goTimes)
                {
                    Visit part = visit;
                    part.start = std::max(visit.start, on);
                    part.end = std::min(visit.end, off);
                    part.offset += visit.clip->isTimeLocked ? part.start - visit.start : 0;
                    if (part.start < part.end)
                        visits.push_back(part);
                    for (const double change : {on, off})
                        if (std::fabs(change - visit.start) < 100 || std::fabs(change - visit.end) < 100)
                            whyAmbiguous = "a condition changes just when a clip begins or ends";
                }
        }
        return visits;
    }

    static void restore(const Content &content, const LastEntries &from, LastEntries &to)
    {
        if (content.kind != Content::Playlist)
            return;
        const auto found = from.find(content.number);
        to[content.number] = found == from.end() ? -1 : found->second;
        for (const Content &entry : content.entries)
            restore(entry, from, to);
    }

    // Plays content from `offset` on. At the time `cut`, the content is cut off. From the time `stop` on, loops and
    // playlists begin no further pass or entry. Returns when the next content may follow, which is before `start` if
    // `offset` lies after the content's end. All times are on the clock `outer`.
    double play(const Content &content, Clock outer, double start, double offset, double cut, double stop,
                LastEntries &lastEntries)
    {
        if (start >= cut)
            return start;
        const auto toInner = [&](double time) { return time >= kNever ? kNever : (time - start) * content.pitch; };
        const Clock clock = outer.inner(start, content.pitch);
        const double from = offset * content.pitch;
        if (offset)
            discontinuities.push_back(clock.start);
        if (cut < kNever)
            discontinuities.push_back(outer.toOutput(cut));
        const double end = content.kind == Content::Pause ? content.length - from
                           : content.kind == Content::Sound
                               ? playSound(content, clock, from, toInner(cut), toInner(stop))
                           : content.kind == Content::Event
                               ? playScore(*content.score, clock, content.score->positionAfter(from), toInner(cut))
                               : playList(content, clock, from, toInner(cut), toInner(stop), lastEntries);
        return end >= kNever ? kNever : start + end / content.pitch;
    }

    double playSound(const Content &content, Clock clock, double from, double cut, double stop)
    {
        double begin = std::floor(from / content.length) * content.length - from;
        const double end = content.loops < 0 ? kNever : content.length * (1 + content.loops) - from - 0.01;
        for (; begin < std::min(end, cut) && clock.toOutput(begin) < kHeard; begin += content.length)
        {
            if (content.loops < 0 && begin > stop) // an endless loop finishes its current pass
                return begin;
            if (content.loops < 0 && stop - begin < kLookahead * clock.speed)
                whyAmbiguous = "a loop is stopped near the end of a pass";
            const auto addNote = [&](double position)
            {
                if (begin + position >= 0 && begin + position < cut)
                    heard.push_back({content.number, clock.toOutput(begin + position)});
            };
            forEachNote(content.length, addNote);
        }
        return end;
    }

    double playList(const Content &content, Clock clock, double from, double cut, double stop, LastEntries &lastEntries)
    {
        int &previous = lastEntries.try_emplace(content.number, -1).first->second;
        const double last = std::min(cut, stop);
        if (clock.start < mPlaylistEnds[content.number])
            whyAmbiguous = "two instances of a playlist overlap"; // either of them may choose its entry first
        double time = 0, left = from;
        for (int count = 1 + content.loops; count > 0 && time < last && clock.toOutput(time) < kHeard + 48000; --count)
        {
            if (last - time < 200 * content.pitch)
                whyAmbiguous = "an entry begins just when its playlist ends";
            previous = (previous + 1) % int(content.entries.size());
            const double next = play(content.entries[size_t(previous)], clock, time, left, cut, stop, lastEntries);
            left = std::max(time - next, 0.0);
            time = std::max(time, next);
        }
        if (std::fabs(time - last) < 200 * content.pitch)
            whyAmbiguous = "an entry ends just when its playlist ends";
        mPlaylistEnds[content.number] = clock.toOutput(std::min(time, cut)) + kLookahead;
        return time - left;
    }
};

// --- The generator writes the same random content into the bank (`piece`) and into the score of the model.

struct Composer
{
    Random &random;
    Piece &piece;
    bool hasPitch, hasTracks, hasConditions, hasTransitions;
    long grid; // in ticks; all clips begin and end on multiples of it
    std::vector<uint32_t> conditionalInstruments = {};
    int notes = 0, playlists = 0;
    std::string description = {};

    long randomPosition(long least, long most) const
    {
        const long first = (least + grid - 1) / grid;
        return grid * random.between(first, std::max(most / grid, first));
    }
    static std::string number(double value) { return std::to_string(long(value)); }
    void addLine(int depth, const std::string &line)
    {
        description += "\n" + std::string(size_t(2 + 2 * depth), ' ') + line;
    }

    uint32_t sound(const Content &content)
    {
        const double rate = piece.rate / 48000.0;
        Samples samples = ::silence(size_t(std::lround(content.length * rate)));
        const float level = std::ldexp(1.0f, -(content.number + 1));
        forEachNote(content.length,
                    [&](double position) { std::fill_n(samples.begin() + long(position * rate), kNoteFrames, level); });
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
        const bool isLast = notes + 4 >= kNoteCount;
        const long kind = isLast ? 0 : random.between(0, depth > 2 ? 3 : 9);
        if (kind == 3 && item.isEntry)
        {
            content = {.kind = Content::Pause, .length = 48.0 * double(random.between(20, 400)), .pitch = pitch};
            addLine(depth, "pause " + number(content.length) + how);
            return piece.silence(float(content.length) / 48, event, item);
        }
        if (kind <= 4)
        {
            content = {.number = notes++ % kNoteCount,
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

    Clip addClip(EventItem &event, std::vector<TriggerItem> &triggered, std::vector<TriggerItem> &timeLocked,
                 long length, int depth, int octaves, bool hasCondition)
    {
        const long start = randomPosition(0, length - 5000), end = randomPosition(start + 3000, length);
        Clip clip{double(start), double(end), random.chance(60), {}, hasCondition};
        addLine(depth, (clip.isTimeLocked ? "time-locked in " : "triggered in ") + number(clip.start) + " to " +
                           number(clip.end) + (hasCondition ? ", while Go is set:" : ":"));
        InstrumentItem item;
        if (hasCondition)
            item.conditions = piece.goCondition();
        const uint32_t instrument = compose(event, clip.content, depth + 1, octaves, item, clip.isTimeLocked);
        (clip.isTimeLocked ? timeLocked : triggered).push_back({instrument, uint32_t(start), uint32_t(end - start)});
        if (hasCondition)
            conditionalInstruments.push_back(instrument);
        return clip;
    }

    void compose(EventItem &event, Score &score, int depth, int octaves, bool mayLoop)
    {
        const long length = randomPosition(20000, 120000);
        for (long left = random.between(1, depth ? 2 : 4); left > 0; --left)
        {
            const bool hasCondition = hasConditions && depth == 0 && random.chance(60);
            score.clips.push_back(
                addClip(event, event.triggered, event.timeLocked, length, depth, octaves, hasCondition));
            score.length = std::max(score.length, score.clips.back().end);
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
            const long duration = randomPosition(8000, 60000);
            const long leadIn = random.chance(50) ? randomPosition(1000, duration) : 0;
            const long leadOut =
                std::min(random.chance(50) ? randomPosition(1000, duration) : 0, from - to - std::max(grid, 1000L));
            jump.length = double(duration), jump.leadIn = double(leadIn), jump.leadOut = double(leadOut);
            addLine(depth, "  during " + number(jump.length) + ", lead-in " + number(jump.leadIn) + ", lead-out " +
                               number(jump.leadOut));
            item.timeline = {.length = uint32_t(duration), .leadIn = uint32_t(leadIn), .leadOut = uint32_t(leadOut)};
            if (random.chance(50))
                jump.clips.push_back(addClip(event, item.timeline.triggered, item.timeline.timeLocked, duration,
                                             depth + 1, octaves, false));
        }
        event.transitions.push_back(item);
        score.jumps.push_back(jump);
        score.length = std::max(score.length, jump.from);
    }
};

// --- The host, which makes its calls between blocks.

struct Host
{
    struct TimelineCall
    {
        long block;
        bool isSeek; // else a key-off
        int ms = 0;  // destination of a seek
    };
    std::vector<TimelineCall> timelineCalls;
    std::vector<long> goChanges, pauseChanges; // blocks at which "Go" or the pause changes; both are off at first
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
        for (const TimelineCall &call : timelineCalls)
            if (call.block == block)
                expectOk(call.isSeek ? instance->setTimelinePosition(call.ms) : instance->keyOff());
        if (changes(goChanges, block))
            expectOk(instance->setParameterByName("Go", isOn(goChanges, block)));
        if (changes(pauseChanges, block))
            expectOk(instance->setPaused(isOn(pauseChanges, block)));
    }

    double timeOf(long block) const { return double(block) * double(blockLength) * 48000 / rate; }
    // Converts a time on the event's clock, which stands still during pauses, to a time in the output.
    double addPauses(double time) const
    {
        for (size_t i = 0; i + 1 < pauseChanges.size(); i += 2)
            if (time >= timeOf(pauseChanges[i]))
                time += timeOf(pauseChanges[i + 1] - pauseChanges[i]);
        return time;
    }

    std::vector<long> makeRandomChanges(Random &random) const
    {
        std::vector<long> all;
        for (long at = random.between(5000, 60000); at < long(kHeard); at += random.between(2 * 4096, 100000))
            all.push_back(at / blockLength);
        if (all.size() % 2)
            all.push_back(LONG_MAX / 10000 / blockLength);
        return all;
    }
};

// Finds each note by the first frame in which it has its full level. At other speeds, the frames beside a note are
// interpolated.
std::vector<Note> wideNotesIn(const Samples &samples)
{
    std::vector<Note> notes;
    long previousBits = 0;
    for (size_t i = 0; i + 1 < samples.size(); ++i)
    {
        const long bits = std::lround(samples[i] * 32768) & std::lround(samples[i + 1] * 32768);
        for (int number = 0; number < kNoteCount; ++number)
            if (bits & ~previousBits & 1 << (kNoteCount - 1 - number))
                notes.push_back({number, long(i)});
        previousBits = bits;
    }
    return notes;
}

// Plays one random event. Returns false if the model can't tell what must be heard.
bool checkRandomPiece(int seed)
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
    if (!composer.conditionalInstruments.empty())
    {
        piece.event.parameters = {
            piece.use(piece.parameterOf(piece.layout), {}, composer.conditionalInstruments, {0.5f, 1})};
        host.goChanges = host.makeRandomChanges(random);
        for (size_t i = 0; i < host.goChanges.size(); i += 2)
        {
            score.goTimes.push_back({host.timeOf(host.goChanges[i]), host.timeOf(host.goChanges[i + 1])});
            composer.addLine(0, "Go is set from " + Composer::number(score.goTimes.back().first) + " to " +
                                    Composer::number(score.goTimes.back().second));
        }
    }
    else if (random.chance(30))
        for (long left = random.between(1, 2); left > 0; --left)
            score.sustainPoints.push_back(double(composer.randomPosition(3000, long(score.length))));
    std::sort(score.sustainPoints.begin(), score.sustainPoints.end());
    score.sustainPoints.erase(std::unique(score.sustainPoints.begin(), score.sustainPoints.end()),
                              score.sustainPoints.end());
    for (const double sustainPoint : score.sustainPoints)
    {
        piece.event.sustainPoints.push_back({uint32_t(sustainPoint)});
        composer.addLine(0, "sustain point at " + Composer::number(sustainPoint));
    }
    std::vector<Call> calls;
    bool isUnambiguous = true;
    if (host.goChanges.empty() && random.chance(20))
    {
        host.pauseChanges = host.makeRandomChanges(random);
        for (const long change : host.pauseChanges)
            composer.addLine(0, "paused or resumed at " + Composer::number(host.timeOf(change)));
    }
    else
        for (long left = random.between(0, 4), at = 0; left > 0; --left)
        {
            at += random.between(10000, 100000);
            const Host::TimelineCall call{at / host.blockLength, score.sustainPoints.empty() || random.chance(30),
                                          int(random.between(0, long(score.length) / 48))};
            host.timelineCalls.push_back(call);
            // Calls take effect in the output after two blocks.
            calls.push_back({host.timeOf(call.block + 2), call.isSeek, call.ms * 48.0, host.timeOf(call.block)});
            const auto isMeanwhile = [&](long change) { return change > call.block && change < call.block + 2; };
            isUnambiguous &= std::none_of(host.goChanges.begin(), host.goChanges.end(), isMeanwhile);
            composer.addLine(0, (call.isSeek ? "seek to " + Composer::number(calls.back().position) : "key-off") +
                                    " at " + Composer::number(calls.back().time));
        }

    Player player;
    player.playScore(score, {}, 0, kNever, calls);
    auto &expected = player.heard;
    std::sort(expected.begin(), expected.end(),
              [](const auto &a, const auto &b) { return std::pair(a.number, a.time) < std::pair(b.number, b.time); });
    const auto overlap = [](const auto &a, const auto &b) { return a.number == b.number && b.time - a.time < 20; };
    if (!isUnambiguous || !player.whyAmbiguous.empty() ||
        std::adjacent_find(expected.begin(), expected.end(), overlap) != expected.end())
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
        heard.push_back({note.number, double(note.frame) * 48000 / piece.rate});

    std::vector<double> discontinuities;
    for (const double discontinuity : player.discontinuities)
        discontinuities.push_back(host.addPauses(discontinuity));
    for (const long pause : host.pauseChanges)
        discontinuities.push_back(host.timeOf(pause));
    std::string problems;
    const auto compare = [&](const char *what, const auto &notes, const auto &others)
    {
        constexpr double kFade = 200, kRounding = 9; // each pitch and each inner event adds a rounding error
        for (const auto &note : notes)
        {
            const double time = note.time;
            const auto isNear = [&](double discontinuity) { return std::fabs(discontinuity - time) < kFade; };
            const auto isSame = [&](const auto &other)
            { return other.number == note.number && std::fabs(other.time - time) <= kRounding; };
            if (time < kHeard - 20 && std::none_of(discontinuities.begin(), discontinuities.end(), isNear) &&
                std::none_of(others.begin(), others.end(), isSame))
                problems += std::string("\n  ") + what + " note " + std::to_string(note.number) + " at " +
                            Composer::number(time);
        }
    };
    for (auto &note : expected)
        note.time = host.addPauses(note.time);
    compare("missing:", expected, heard);
    compare("too much:", heard, expected);
    EXPECT_EQ(problems.substr(0, 500), "")
        << "Piece " << seed << " at " << piece.rate << " Hz, in blocks of " << host.blockLength << composer.description;
    return true;
}
} // namespace

TEST(RandomContents, PlayTheNotesThatTheModelComputes)
{
    int all = 0, compared = 0;
    for (const int seed : Seeds(100))
    {
        ++all;
        compared += checkRandomPiece(seed);
    }
    EXPECT_GT(compared, all / 3);
}
