// Plays random events and compares the notes that are heard with those that a simple model computes. The events contain
// sounds that loop, playlists, pauses and inner events, at any pitch. Their timelines jump and stop at sustain points,
// while the host seeks, pauses and sets parameters. The model finds out when the timeline enters and leaves each clip,
// and which notes of the clip's content are heard in between. The model ignores update passes and what the runtime
// schedules ahead.
#include "event/notes.h"
#include "support/stress.h"

#include <algorithm>
#include <climits>
#include <memory>
#include <random>

namespace
{
// `kNever` is a time that no test reaches. `kComparedTicks` is how much of each event is compared with the model.
constexpr double kNever = 1e12, kComparedTicks = 48000 * 8;
constexpr double kLookaheadTicks = 9600; // the runtime schedules nothing further ahead
constexpr int kNoteFrames = 8;           // length of a note; at four times its speed, two frames are left

struct Random
{
    std::mt19937 engine;
    long between(long least, long most) { return std::uniform_int_distribution<long>(least, most)(engine); }
    bool chance(int percent) { return between(1, 100) <= percent; }
};

// --- What the events contain. All positions are in ticks.

struct Timeline;
// What an instrument plays.
struct Content
{
    enum Kind
    {
        Sound,
        Pause,
        Playlist,
        Event
    } kind = Sound;
    int number = 0;    // the note of a sound, or the number of a playlist
    double length = 0; // of a sound or a pause, at its normal speed
    // How often a sound is repeated; -1: without end. For a playlist: how many entries it plays after the first one.
    int loops = 0;
    double pitch = 1; // factor of the speed
    std::vector<Content> entries = {};
    std::shared_ptr<Timeline> timeline = nullptr; // content of an inner event
};
struct Clip
{
    double start, end;
    bool isTimeLocked;
    Content content;
    bool hasCondition = false; // plays only while the host has set the parameter "Go"
};
// When the timeline reaches the position `from`, it jumps to the position `to`.
struct Transition
{
    double from, to;
    // If `length` is not 0, the transition has a timeline of its own, which plays between the two positions. The old
    // section continues during the first `leadIn` ticks of that timeline. The new section begins `leadOut` ticks before
    // that timeline ends.
    double length = 0, leadIn = 0, leadOut = 0;
    std::vector<Clip> clips = {};
};
// The timeline of an event.
struct Timeline
{
    std::vector<Clip> clips;
    std::vector<Transition> transitions;
    std::vector<double> sustainPoints = {};
    double length = 0;
    std::vector<std::pair<double, double>> goTimes = {}; // when the host sets "Go", and when it resets "Go"

    // Returns the next transition after `position`, or null. If `includesPosition` is true, the transition may also
    // begin exactly at `position`.
    const Transition *findNextTransition(double position, bool includesPosition = false) const
    {
        const Transition *next = nullptr;
        for (const Transition &transition : transitions)
            if (transition.from + includesPosition > position && (!next || transition.from < next->from))
                next = &transition;
        return next;
    }
    // Returns the position that the timeline reaches when it has played from its start for `elapsed` ticks.
    double positionAfter(double elapsed) const
    {
        double position = 0;
        for (const Transition *next;
             elapsed > 0 && (next = findNextTransition(position)) && next->from - position <= elapsed;)
        {
            elapsed -= std::min(elapsed, next->from - position + next->length);
            position = next->to + next->leadOut;
        }
        return position + elapsed;
    }
};
// A seek or a key-off of the host, as the model sees it. A key-off lets the timeline continue from a sustain point. All
// times are in ticks.
struct ModelCall
{
    double effectTime;   // when the call takes effect in the output
    bool isSeek;         // otherwise a key-off
    double position = 0; // destination of a seek
    double callTime = 0; // when the host makes the call
};

// Calls `onNote` with the position of each note in a sound. The gaps between the notes grow, so the length of a gap
// tells the position in the sound.
template <class OnNote> void forEachNote(double length, OnNote onNote)
{
    for (double position = 0, gap = 700; position < length - 2 * kNoteFrames; position += gap, gap += 700)
        onNote(position);
}

// --- The model, first part: when the timeline enters and leaves each clip.

// One pass of the timeline through a clip. The times are on the clock of the event.
struct Visit
{
    const Clip *clip;
    double start, offset, end = kNever; // `offset`: the position in the clip's content where playback begins
    int interruptedVisitIndex =
        -1; // index of the visit that ended at a sustain point and continues with this one, or -1
};

// Plays a timeline without its sounds, and lists when it enters and leaves each clip. All times are in ticks on the
// clock of the event.
class TimelineWalk
{
public:
    TimelineWalk(const Timeline &timeline, double startPosition, double until, std::vector<ModelCall> calls)
        : mTimeline(timeline), mUntil(until), mPosition(startPosition), mCalls(std::move(calls))
    {
    }

    std::vector<Visit> visits;
    // The times at which the timeline jumps, stops or resumes. Notes near these times may be faded, and are not
    // compared.
    std::vector<double> discontinuities;
    double endTime = kNever; // when the event ends by itself
    // Set if the model can't tell which of two things comes first. Such events are not compared.
    std::string whyAmbiguous;

    // Plays until `mUntil`, or until the timeline ends, or stops at a sustain point for ever.
    void run()
    {
        while (mTime < mUntil)
        {
            const Transition *transition = mTimeline.findNextTransition(mPosition, mHasJustResumed);
            const auto isNotPassed = [&](double sustainPoint) { return sustainPoint >= mSustainPointsFrom; };
            const auto found =
                std::find_if(mTimeline.sustainPoints.begin(), mTimeline.sustainPoints.end(), isNotPassed);
            const double sustainPoint = found == mTimeline.sustainPoints.end() ? kNever : *found;
            const double nextPosition =
                std::min({transition ? transition->from : kNever, sustainPoint, mTimeline.length + 1});
            const double nextTime = mTime + nextPosition - mPosition;
            const bool jumpsToSustainPoint = transition && nextPosition == transition->from &&
                                             std::find(mTimeline.sustainPoints.begin(), mTimeline.sustainPoints.end(),
                                                       transition->to) != mTimeline.sustainPoints.end();
            if (nextPosition == sustainPoint || jumpsToSustainPoint)
                for (const ModelCall &call : mCalls)
                    if (!call.isSeek && call.callTime - 100 < nextTime && nextTime < call.effectTime + 100)
                        whyAmbiguous = "a key-off just when the timeline stops";
            if (!mCalls.empty() &&
                (mCalls.front().isSeek ? mCalls.front().effectTime : mCalls.front().callTime) < nextTime)
            {
                const ModelCall call = takeCall();
                mUnusedKeyOffs += !call.isSeek;
                if (call.isSeek && mUnusedKeyOffs > 0 &&
                    sustainPoint < mPosition + call.effectTime - mTime + kLookaheadTicks)
                    whyAmbiguous = "a seek shortly before a sustain point that an earlier key-off has cancelled";
                if (call.isSeek)
                {
                    if (call.effectTime > mTime)
                        advanceTo(mPosition + call.effectTime - mTime);
                    for (const Clip &clip : mTimeline.clips)
                        if (std::fabs(clip.end - mPosition) < 3)
                            whyAmbiguous = "a seek just when a clip ends";
                    jumpTo(call.position, true);
                }
            }
            else if (nextPosition == sustainPoint && mUnusedKeyOffs > 0)
            {
                --mUnusedKeyOffs;
                mSustainPointsFrom = sustainPoint + kPastSustainPoint;
            }
            else
            {
                // The timeline may have jumped exactly to a sustain point. Before it stops there, it enters the clips
                // around that point.
                if (nextPosition > mPosition || nextPosition == sustainPoint)
                    advanceTo(nextPosition);
                if (nextPosition == sustainPoint
                        ? !waitAtSustainPoint()
                        : !(transition && nextPosition == transition->from && playTransition(*transition)))
                    return;
            }
        }
    }

private:
    // Distance from a sustain point to the position from which the timeline looks for the next sustain point.
    static constexpr double kPastSustainPoint = 0.5;

    // Removes the next call from the list and returns it.
    ModelCall takeCall()
    {
        const ModelCall call = mCalls.front();
        mCalls.erase(mCalls.begin());
        return call;
    }

    // Ends the current visit of the clip, if there is one.
    void leaveClip(size_t clipIndex)
    {
        if (mCurrentVisitOf[clipIndex] >= 0)
            visits[size_t(mCurrentVisitOf[clipIndex])].end = mTime;
        mCurrentVisitOf[clipIndex] = -1;
    }

    // Plays from mPosition up to `position`. No transition or sustain point may lie between these positions.
    void advanceTo(double position)
    {
        for (size_t i = 0; i < mTimeline.clips.size(); ++i)
        {
            const Clip &clip = mTimeline.clips[i];
            const bool startsOnTheWay = mPosition <= clip.start && clip.start < position;
            const bool isEnteredInside = mHasJustArrived && clip.start <= mPosition && mPosition < clip.end;
            const double entryPosition = startsOnTheWay ? clip.start : mPosition;
            if ((startsOnTheWay || isEnteredInside) && mCurrentVisitOf[i] < 0)
            {
                mCurrentVisitOf[i] = int(visits.size());
                visits.push_back({&clip, mTime + entryPosition - mPosition,
                                  clip.isTimeLocked ? entryPosition - clip.start : 0, kNever,
                                  isEnteredInside ? mInterruptedVisitOf[i] : -1});
            }
            if (mCurrentVisitOf[i] >= 0 && mPosition <= clip.end && clip.end < position)
            {
                visits[size_t(mCurrentVisitOf[i])].end = mTime + clip.end - mPosition;
                mCurrentVisitOf[i] = -1;
            }
        }
        std::fill(mInterruptedVisitOf.begin(), mInterruptedVisitOf.end(), -1);
        mTime += position - mPosition;
        mPosition = position;
        mHasJustArrived = mHasJustResumed = false;
    }

    // Jumps to `position`. The visit of a triggered clip continues if the clip contains the new position, too.
    void jumpTo(double position, bool isSeek)
    {
        for (size_t i = 0; i < mTimeline.clips.size(); ++i)
        {
            const Clip &clip = mTimeline.clips[i];
            if (clip.isTimeLocked || position < clip.start || position >= clip.end ||
                (!isSeek && mPosition >= clip.end))
                leaveClip(i);
        }
        discontinuities.push_back(mTime);
        std::fill(mInterruptedVisitOf.begin(), mInterruptedVisitOf.end(), -1);
        mPosition = mSustainPointsFrom = position;
        mHasJustArrived = true;
        mHasJustResumed = false;
    }

    // Stops at a sustain point until the next call of the host. Returns false if no call is left.
    bool waitAtSustainPoint()
    {
        discontinuities.push_back(mTime);
        for (size_t i = 0; i < mTimeline.clips.size(); ++i)
            if (mCurrentVisitOf[i] >= 0 && mTimeline.clips[i].isTimeLocked)
            {
                mInterruptedVisitOf[i] = mCurrentVisitOf[i];
                leaveClip(i);
            }
        if (mCalls.empty())
            return false;
        const ModelCall call = takeCall();
        mTime = std::max(mTime, call.effectTime);
        discontinuities.push_back(mTime);
        mSustainPointsFrom = mPosition + kPastSustainPoint;
        mHasJustArrived = mHasJustResumed = true;
        if (call.isSeek)
            jumpTo(call.position, true);
        return true;
    }

    // Plays the timeline of the transition, if it has one, and jumps to the destination. Always returns true.
    bool playTransition(const Transition &transition)
    {
        if (transition.length == 0)
        {
            jumpTo(transition.to, false);
            return true;
        }
        const double transitionStart = mTime;
        discontinuities.push_back(transitionStart);
        for (const Clip &clip : transition.clips)
            visits.push_back({&clip, transitionStart + clip.start, 0, transitionStart + clip.end});
        if (mHasJustResumed && transition.leadIn > 0)
            whyAmbiguous = "a transition begins at a sustain point";
        if (transition.leadIn > 0)
            advanceTo(mPosition + transition.leadIn);
        for (size_t i = 0; i < mTimeline.clips.size(); ++i)
            leaveClip(i);
        discontinuities.push_back(mTime);
        mTime = transitionStart + transition.length - transition.leadOut;
        jumpTo(transition.to, false);
        mSustainPointsFrom = transition.to + transition.leadOut;
        for (const ModelCall &call : mCalls)
            if (call.effectTime > transitionStart - 100 &&
                call.effectTime < transitionStart + transition.length + kLookaheadTicks)
                whyAmbiguous = "a call during a transition";
        return true;
    }

public:
    // Sets `endTime` if the timeline has reached its end. Triggered instruments may still play at that time.
    void findEnd()
    {
        if (mPosition <= mTimeline.length)
            return;
        endTime = mTime - 1;
        if (!mCalls.empty())
            whyAmbiguous = "a call after the end";
    }

private:
    const Timeline &mTimeline;
    const double mUntil;
    double mTime = 0, mPosition;
    double mSustainPointsFrom = 0; // sustain points before this position are ignored
    int mUnusedKeyOffs = 0;        // each lets the timeline pass one later sustain point without a stop
    bool mHasJustArrived = true;  // after a start, jump or stop: clips that began before this position are entered, too
    bool mHasJustResumed = false; // after a stop at a sustain point: a transition at the same position still begins
    std::vector<ModelCall> mCalls;
    // For each clip: the index of its current visit, and of the visit that the last sustain point interrupted, or -1.
    std::vector<int> mCurrentVisitOf = std::vector<int>(mTimeline.clips.size(), -1),
                     mInterruptedVisitOf = mCurrentVisitOf;
};

// --- The model, second part: what is heard of the content of each clip.

// The clock of an event, playlist or sound. If the content is pitched up, this clock runs faster than the output.
struct Clock
{
    double start = 0, speed = 1; // `start`: when this clock is 0, in ticks of the output
    double toOutput(double time) const { return start + time / speed; }
    Clock innerClock(double innerStart, double pitch) const { return {toOutput(innerStart), speed * pitch}; }
};

// Computes which notes are heard, and when.
class Player
{
public:
    struct HeardNote
    {
        int number;
        double time; // in the output, in ticks
    };
    std::vector<HeardNote> heard;
    std::vector<double> discontinuities;
    std::string whyAmbiguous;

    // Plays the timeline of an event from `startPosition` until `cutTime`. Returns when the event ends by itself. If
    // `startPosition` lies after the end of the timeline, returns the distance as a negative number.
    double playTimeline(const Timeline &timeline, Clock clock, double startPosition, double cutTime,
                        const std::vector<ModelCall> &calls = {})
    {
        if (startPosition > 0 && startPosition >= timeline.length)
            return playAfterEnd(timeline, clock, startPosition, cutTime);
        TimelineWalk walk(timeline, startPosition,
                          std::min(cutTime, (kComparedTicks + 48000 - clock.start) * clock.speed), calls);
        walk.run();
        walk.findEnd();
        for (const double discontinuity : walk.discontinuities)
            discontinuities.push_back(clock.toOutput(discontinuity));
        if (!walk.whyAmbiguous.empty())
            whyAmbiguous = walk.whyAmbiguous;

        std::vector<Visit> visits = timeline.goTimes.empty() ? walk.visits : splitByConditions(timeline, walk.visits);
        std::vector<size_t> visitsByStart(visits.size());
        for (size_t i = 0; i < visitsByStart.size(); ++i)
            visitsByStart[i] = i;
        std::stable_sort(visitsByStart.begin(), visitsByStart.end(),
                         [&](size_t a, size_t b) { return visits[a].start < visits[b].start; });
        double endTime = std::max(walk.endTime, 0.0);
        LastEntries lastEntries;
        // For each visit: the value of `lastEntries` when the visit began.
        std::vector<LastEntries> lastEntriesBeforeVisit(visits.size());
        std::vector<double> visitEnds(visits.size());
        for (const size_t i : visitsByStart)
        {
            Visit &visit = visits[i];
            const Content &content = visit.clip->content;
            // After a sustain point, a playlist continues: it chooses the same entries again, and skips those that it
            // has already played.
            if (visit.interruptedVisitIndex >= 0 && content.kind == Content::Playlist)
            {
                const Visit &interrupted = visits[size_t(visit.interruptedVisitIndex)];
                visit.offset = interrupted.offset + interrupted.end - interrupted.start;
                restoreLastEntries(content, lastEntriesBeforeVisit[size_t(visit.interruptedVisitIndex)], lastEntries);
            }
            lastEntriesBeforeVisit[i] = lastEntries;
            const bool isTimeLocked = visit.clip->isTimeLocked;
            visitEnds[i] =
                play(content, clock, visit.start, visit.offset, isTimeLocked ? std::min(cutTime, visit.end) : cutTime,
                     isTimeLocked ? kNever : visit.end, lastEntries);
            if (!isTimeLocked)
                endTime = std::max(endTime, visitEnds[i]);
        }
        return endTime;
    }

private:
    using LastEntries = std::map<int, int>; // number of a playlist -> index of the entry that it has played last
    // For each playlist: until this time in the output, an instance of the playlist may still choose entries.
    std::map<int, double> mPlaylistEnds;

    // Plays the triggered sounds that last longer than the timeline, from the position that they have reached by then.
    double playAfterEnd(const Timeline &timeline, Clock clock, double startPosition, double cutTime)
    {
        double end = timeline.length - startPosition;
        for (const Clip &clip : timeline.clips)
        {
            const Content &content = clip.content;
            LastEntries lastEntries;
            if (!clip.isTimeLocked && content.loops >= 0 && (content.kind != Content::Playlist || content.loops == 0))
                end = std::max(end, play(content, clock, 0, startPosition - clip.start, cutTime, kNever, lastEntries));
        }
        return end;
    }

    // Replaces each visit of a conditional clip by the parts during which "Go" is set.
    std::vector<Visit> splitByConditions(const Timeline &timeline, const std::vector<Visit> &unsplitVisits)
    {
        std::vector<Visit> visits;
        for (const Visit &visit : unsplitVisits)
        {
            if (!visit.clip->hasCondition)
                visits.push_back(visit);
            else
                for (const auto &[goStart, goEnd] : timeline.goTimes)
                {
                    Visit part = visit;
                    part.start = std::max(visit.start, goStart);
                    part.end = std::min(visit.end, goEnd);
                    part.offset += visit.clip->isTimeLocked ? part.start - visit.start : 0;
                    if (part.start < part.end)
                        visits.push_back(part);
                    for (const double change : {goStart, goEnd})
                        if (std::fabs(change - visit.start) < 100 || std::fabs(change - visit.end) < 100)
                            whyAmbiguous = "a condition changes just when a clip begins or ends";
                }
        }
        return visits;
    }

    // Copies the last entries of a playlist, and of the playlists in it.
    static void restoreLastEntries(const Content &content, const LastEntries &source, LastEntries &target)
    {
        if (content.kind != Content::Playlist)
            return;
        const auto found = source.find(content.number);
        target[content.number] = found == source.end() ? -1 : found->second;
        for (const Content &entry : content.entries)
            restoreLastEntries(entry, source, target);
    }

    // Plays content from `offset` on. At `cutTime`, the content is cut off. After `stopTime`, endless loops are not
    // repeated again, and playlists begin no further entry. Returns when the next content may follow. The returned time
    // is before `start` if `offset` lies after the end of the content. All times are on the clock `outer`.
    double play(const Content &content, Clock outer, double start, double offset, double cutTime, double stopTime,
                LastEntries &lastEntries)
    {
        if (start >= cutTime)
            return start;
        const auto toInner = [&](double time) { return time >= kNever ? kNever : (time - start) * content.pitch; };
        const Clock clock = outer.innerClock(start, content.pitch);
        const double innerOffset = offset * content.pitch;
        if (offset)
            discontinuities.push_back(clock.start);
        if (cutTime < kNever)
            discontinuities.push_back(outer.toOutput(cutTime));
        const double end =
            content.kind == Content::Pause ? content.length - innerOffset
            : content.kind == Content::Sound
                ? playSound(content, clock, innerOffset, toInner(cutTime), toInner(stopTime))
            : content.kind == Content::Event
                ? playTimeline(*content.timeline, clock, content.timeline->positionAfter(innerOffset), toInner(cutTime))
                : playPlaylist(content, clock, innerOffset, toInner(cutTime), toInner(stopTime), lastEntries);
        return end >= kNever ? kNever : start + end / content.pitch;
    }

    // Adds the notes of a sound. A pass is one repetition of the sound.
    double playSound(const Content &content, Clock clock, double offset, double cutTime, double stopTime)
    {
        double passStart = std::floor(offset / content.length) * content.length - offset;
        const double end = content.loops < 0 ? kNever : content.length * (1 + content.loops) - offset - 0.01;
        for (; passStart < std::min(end, cutTime) && clock.toOutput(passStart) < kComparedTicks;
             passStart += content.length)
        {
            if (content.loops < 0 && passStart > stopTime) // an endless loop finishes its current pass
                return passStart;
            if (content.loops < 0 && stopTime - passStart < kLookaheadTicks * clock.speed)
                whyAmbiguous = "a loop is stopped near the end of a pass";
            const auto addNote = [&](double position)
            {
                if (passStart + position >= 0 && passStart + position < cutTime)
                    heard.push_back({content.number, clock.toOutput(passStart + position)});
            };
            forEachNote(content.length, addNote);
        }
        return end;
    }

    double playPlaylist(const Content &content, Clock clock, double offset, double cutTime, double stopTime,
                        LastEntries &lastEntries)
    {
        int &lastEntry = lastEntries.try_emplace(content.number, -1).first->second;
        const double endTime = std::min(cutTime, stopTime);
        if (clock.start < mPlaylistEnds[content.number])
            whyAmbiguous = "two instances of a playlist overlap"; // unknown: which of them chooses its entries first
        double time = 0, remainingOffset = offset;
        for (int count = 1 + content.loops;
             count > 0 && time < endTime && clock.toOutput(time) < kComparedTicks + 48000; --count)
        {
            if (endTime - time < 200 * content.pitch)
                whyAmbiguous = "an entry begins just when its playlist ends";
            lastEntry = (lastEntry + 1) % int(content.entries.size());
            const double entryEnd =
                play(content.entries[size_t(lastEntry)], clock, time, remainingOffset, cutTime, stopTime, lastEntries);
            remainingOffset = std::max(time - entryEnd, 0.0);
            time = std::max(time, entryEnd);
        }
        if (std::fabs(time - endTime) < 200 * content.pitch)
            whyAmbiguous = "an entry ends just when its playlist ends";
        mPlaylistEnds[content.number] = clock.toOutput(std::min(time, cutTime)) + kLookaheadTicks;
        return time - remainingOffset;
    }
};

// --- The generator.

// Writes the same random content into the bank (`piece`) and into the timelines of the model.
struct Composer
{
    Random &random;
    Piece &piece;
    // What the events may contain.
    bool mayChangePitch, mayAddTracks, mayAddConditions, mayAddTransitionTimelines;
    long grid; // in ticks; all clips begin and end on multiples of this number
    std::vector<uint32_t> conditionalInstruments = {};
    int noteCount = 0, playlistCount = 0;
    std::string description = {}; // of the events, for the message of a failed test

    // Returns a random multiple of `grid`.
    long randomPosition(long least, long most) const
    {
        const long first = (least + grid - 1) / grid;
        return grid * random.between(first, std::max(most / grid, first));
    }
    static std::string toText(double value) { return std::to_string(long(value)); }
    // Adds a line to the description. `depth` is the number of playlists, clips and events around the described
    // content.
    void describe(int depth, const std::string &line)
    {
        description += "\n" + std::string(size_t(2 + 2 * depth), ' ') + line;
    }

    uint32_t addWaveform(const Content &content)
    {
        const double rate = piece.rate / 48000.0;
        Samples samples = ::silence(size_t(std::lround(content.length * rate)));
        const float level = std::ldexp(1.0f, -(content.number + 1));
        forEachNote(content.length,
                    [&](double position) { std::fill_n(samples.begin() + long(position * rate), kNoteFrames, level); });
        return piece.waveform(stereo(samples, samples), 1, piece.rate);
    }

    // Adds an instrument to the bank and its content to the model. `octavesUp`: by how many octaves the events,
    // playlists and tracks around the instrument already raise its pitch. `mayLoop`: inner events may jump back for
    // ever, because the instrument is cut off at some time.
    uint32_t addRandomInstrument(EventItem &event, Content &content, int depth, int octavesUp, InstrumentItem item,
                                 bool mayLoop)
    {
        std::string pitchText;
        double pitch = 1;
        if (mayChangePitch && octavesUp < 2 && random.chance(25))
        {
            item.pitch = 12;
            pitchText += ", an octave up";
            pitch *= 2, ++octavesUp;
        }
        if (mayAddTracks && !item.isEntry && octavesUp < 2 && random.chance(40))
        {
            item.track = piece.track(event, {.pitch = 12});
            pitchText += ", on a track that is an octave up";
            pitch *= 2, ++octavesUp;
        }
        // If few notes are left, only sounds are added, because each playlist or inner event could need several notes.
        const bool hasFewNotesLeft = noteCount + 4 >= kNoteCount;
        const long kind = hasFewNotesLeft ? 0 : random.between(0, depth > 2 ? 3 : 9);
        if (kind == 3 && item.isEntry)
        {
            content = {.kind = Content::Pause, .length = 48.0 * double(random.between(20, 400)), .pitch = pitch};
            describe(depth, "pause " + toText(content.length) + pitchText);
            return piece.silence(float(content.length) / 48, event, item);
        }
        if (kind <= 4)
        {
            content = {.number = noteCount++ % kNoteCount,
                       .length = double(random.between(1000, 40000)) * 48000 / piece.rate,
                       .pitch = pitch};
            if (random.chance(30))
                content.loops = item.loopCount = int(random.between(1, 3));
            else if (!item.isEntry && random.chance(30))
                content.loops = item.loopCount = -1;
            describe(depth, "sound " + toText(content.number) + ", " + toText(content.length) + " long, loops " +
                                toText(content.loops) + pitchText);
            return piece.instrument(addWaveform(content), event, item);
        }
        if (kind <= 7)
        {
            content = {.kind = Content::Playlist,
                       .number = playlistCount++,
                       .loops = int(random.between(0, 5)),
                       .pitch = pitch};
            item.loopCount = content.loops;
            describe(depth, "playlist, " + toText(1 + content.loops) + " entries" + pitchText + " of:");
            std::vector<uint32_t> entries;
            for (long left = random.between(1, 3); left > 0; --left)
            {
                Content entry;
                entries.push_back(addRandomInstrument(event, entry, depth + 1, octavesUp, {.isEntry = true}, false));
                content.entries.push_back(entry);
            }
            return piece.multi(entries, event, 0, item);
        }
        content = {.kind = Content::Event, .pitch = pitch, .timeline = std::make_shared<Timeline>()};
        EventItem innerEvent{.number = piece.next()};
        piece.next(), piece.next(); // numbers of the event's timeline and master track
        describe(depth, "event" + pitchText + ":");
        composeTimeline(innerEvent, *content.timeline, depth + 1, octavesUp, mayLoop);
        piece.add(innerEvent);
        return piece.nested(innerEvent.number, event, item);
    }

    Clip addClip(EventItem &event, std::vector<TriggerItem> &triggered, std::vector<TriggerItem> &timeLocked,
                 long length, int depth, int octavesUp, bool hasCondition)
    {
        const long start = randomPosition(0, length - 5000), end = randomPosition(start + 3000, length);
        Clip clip{double(start), double(end), random.chance(60), {}, hasCondition};
        describe(depth, (clip.isTimeLocked ? "time-locked in " : "triggered in ") + toText(clip.start) + " to " +
                            toText(clip.end) + (hasCondition ? ", while Go is set:" : ":"));
        InstrumentItem item;
        if (hasCondition)
            item.conditions = piece.goCondition();
        const uint32_t instrument =
            addRandomInstrument(event, clip.content, depth + 1, octavesUp, item, clip.isTimeLocked);
        (clip.isTimeLocked ? timeLocked : triggered).push_back({instrument, uint32_t(start), uint32_t(end - start)});
        if (hasCondition)
            conditionalInstruments.push_back(instrument);
        return clip;
    }

    // Fills the timeline of an event with random clips. If `mayLoop` is true, the timeline may also jump back.
    void composeTimeline(EventItem &event, Timeline &timeline, int depth, int octavesUp, bool mayLoop)
    {
        const long length = randomPosition(20000, 120000);
        for (long left = random.between(1, depth ? 2 : 4); left > 0; --left)
        {
            const bool hasCondition = mayAddConditions && depth == 0 && random.chance(60);
            timeline.clips.push_back(
                addClip(event, event.triggered, event.timeLocked, length, depth, octavesUp, hasCondition));
            timeline.length = std::max(timeline.length, timeline.clips.back().end);
        }
        if (!mayLoop || !random.chance(70))
            return;
        const long from = randomPosition(10000, length), to = randomPosition(0, from - 8000);
        Transition transition{double(from), double(to)};
        describe(depth, "loops from " + toText(transition.from) + " to " + toText(transition.to));
        TransitionItem item{piece.next(), piece.next(), uint32_t(from), uint32_t(from)};
        event.markers.push_back({item.destination, uint32_t(to), "marker"});
        if (mayAddTransitionTimelines)
        {
            const long duration = randomPosition(8000, 60000);
            const long leadIn = random.chance(50) ? randomPosition(1000, duration) : 0;
            const long leadOut =
                std::min(random.chance(50) ? randomPosition(1000, duration) : 0, from - to - std::max(grid, 1000L));
            transition.length = double(duration), transition.leadIn = double(leadIn),
            transition.leadOut = double(leadOut);
            describe(depth, "  during " + toText(transition.length) + ", lead-in " + toText(transition.leadIn) +
                                ", lead-out " + toText(transition.leadOut));
            item.timeline = {.length = uint32_t(duration), .leadIn = uint32_t(leadIn), .leadOut = uint32_t(leadOut)};
            if (random.chance(50))
                transition.clips.push_back(addClip(event, item.timeline.triggered, item.timeline.timeLocked, duration,
                                                   depth + 1, octavesUp, false));
        }
        event.transitions.push_back(item);
        timeline.transitions.push_back(transition);
        timeline.length = std::max(timeline.length, transition.from);
    }
};

// --- The host, which makes its calls between blocks.

// Makes the calls of a random piece. `block` is always the number of the next block to be rendered.
struct Host
{
    // A seek or a key-off.
    struct TimelineCall
    {
        long block;
        bool isSeek; // otherwise a key-off
        int ms = 0;  // destination of a seek
    };
    std::vector<TimelineCall> timelineCalls;
    std::vector<long> goChanges, pauseChanges; // blocks at which "Go" or the pause changes; both are off at first
    long blockLength;                          // in frames
    int rate;

    // Returns whether a setting is on at `block`. It is off at first, and each change switches it.
    static bool isOn(const std::vector<long> &changeBlocks, long block)
    {
        return std::count_if(changeBlocks.begin(), changeBlocks.end(),
                             [&](long changeBlock) { return changeBlock <= block; }) %
                   2 ==
               1;
    }
    static bool hasChangeAt(const std::vector<long> &changeBlocks, long block)
    {
        return std::count(changeBlocks.begin(), changeBlocks.end(), block);
    }

    void makeCalls(ZIRK::Quorin::EventInstance *instance, long block) const
    {
        const auto expectOk = [](ZIRK_RESULT result) { EXPECT_EQ(result, ZIRK_OK); };
        for (const TimelineCall &call : timelineCalls)
            if (call.block == block)
                expectOk(call.isSeek ? instance->setTimelinePosition(call.ms) : instance->keyOff());
        if (hasChangeAt(goChanges, block))
            expectOk(instance->setParameterByName("Go", isOn(goChanges, block)));
        if (hasChangeAt(pauseChanges, block))
            expectOk(instance->setPaused(isOn(pauseChanges, block)));
    }

    double toTicks(long block) const { return double(block) * double(blockLength) * 48000 / rate; }
    // Converts a time on the event's clock, which stops during pauses, to a time in the output.
    double addPauses(double time) const
    {
        for (size_t i = 0; i + 1 < pauseChanges.size(); i += 2)
            if (time >= toTicks(pauseChanges[i]))
                time += toTicks(pauseChanges[i + 1] - pauseChanges[i]);
        return time;
    }

    // Returns random blocks at which a setting is switched on and off alternately.
    std::vector<long> makeRandomChanges(Random &random) const
    {
        std::vector<long> changeBlocks;
        for (long changeTime = random.between(5000, 60000); changeTime < long(kComparedTicks);
             changeTime += random.between(2 * 4096, 100000))
            changeBlocks.push_back(changeTime / blockLength);
        // If the setting is still on at the end of the test, it is switched off long afterwards. So each "on" has an
        // "off".
        if (changeBlocks.size() % 2)
            changeBlocks.push_back(LONG_MAX / 10000 / blockLength);
        return changeBlocks;
    }
};

// Finds notes that last several frames. If a sound does not play at its normal speed, the first and last frame of a
// note are interpolated and have a wrong level. So a note begins with the first two neighbouring frames that both
// contain it.
std::vector<Note> findLongNotes(const Samples &samples)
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

// Plays one random event, and compares its notes with those of the model. Returns false without a comparison if the
// model can't tell what must be heard.
bool checkRandomEvent(int seed)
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
    Timeline timeline;
    composer.composeTimeline(piece.event, timeline, 0, 0, true);
    Host host{.blockLength = 128L << random.between(0, 5), .rate = piece.rate};
    if (!composer.conditionalInstruments.empty())
    {
        piece.event.parameters = {
            piece.use(piece.parameterOf(piece.layout), {}, composer.conditionalInstruments, {0.5f, 1})};
        host.goChanges = host.makeRandomChanges(random);
        for (size_t i = 0; i < host.goChanges.size(); i += 2)
        {
            timeline.goTimes.push_back({host.toTicks(host.goChanges[i]), host.toTicks(host.goChanges[i + 1])});
            composer.describe(0, "Go is set from " + Composer::toText(timeline.goTimes.back().first) + " to " +
                                     Composer::toText(timeline.goTimes.back().second));
        }
    }
    else if (random.chance(30))
        for (long left = random.between(1, 2); left > 0; --left)
            timeline.sustainPoints.push_back(double(composer.randomPosition(3000, long(timeline.length))));
    std::sort(timeline.sustainPoints.begin(), timeline.sustainPoints.end());
    timeline.sustainPoints.erase(std::unique(timeline.sustainPoints.begin(), timeline.sustainPoints.end()),
                                 timeline.sustainPoints.end());
    for (const double sustainPoint : timeline.sustainPoints)
    {
        piece.event.sustainPoints.push_back({uint32_t(sustainPoint)});
        composer.describe(0, "sustain point at " + Composer::toText(sustainPoint));
    }
    std::vector<ModelCall> calls;
    bool isUnambiguous = true;
    if (host.goChanges.empty() && random.chance(20))
    {
        host.pauseChanges = host.makeRandomChanges(random);
        for (const long change : host.pauseChanges)
            composer.describe(0, "paused or resumed at " + Composer::toText(host.toTicks(change)));
    }
    else
        for (long left = random.between(0, 4), at = 0; left > 0; --left)
        {
            at += random.between(10000, 100000);
            const Host::TimelineCall call{at / host.blockLength, timeline.sustainPoints.empty() || random.chance(30),
                                          int(random.between(0, long(timeline.length) / 48))};
            host.timelineCalls.push_back(call);
            // Calls take effect in the output after two blocks.
            calls.push_back({host.toTicks(call.block + 2), call.isSeek, call.ms * 48.0, host.toTicks(call.block)});
            const auto isBeforeEffect = [&](long change) { return change > call.block && change < call.block + 2; };
            isUnambiguous &= std::none_of(host.goChanges.begin(), host.goChanges.end(), isBeforeEffect);
            composer.describe(0, (call.isSeek ? "seek to " + Composer::toText(calls.back().position) : "key-off") +
                                     " at " + Composer::toText(calls.back().effectTime));
        }

    Player player;
    player.playTimeline(timeline, {}, 0, kNever, calls);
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
    for (long block = 0; host.toTicks(block) < kComparedTicks; ++block)
    {
        host.makeCalls(instance, block);
        const Samples more = runtime.renderBlocks(1).left();
        samples.insert(samples.end(), more.begin(), more.end());
    }
    std::vector<Player::HeardNote> heard;
    for (const Note &note : findLongNotes(samples))
        heard.push_back({note.number, double(note.frame) * 48000 / piece.rate});

    std::vector<double> discontinuities;
    for (const double discontinuity : player.discontinuities)
        discontinuities.push_back(host.addPauses(discontinuity));
    for (const long pause : host.pauseChanges)
        discontinuities.push_back(host.toTicks(pause));
    std::string problems;
    // Reports each of the `notes` that is missing in `otherNotes`.
    const auto findUnmatched = [&](const char *problem, const auto &notes, const auto &otherNotes)
    {
        constexpr double kFadeTicks = 200, kRoundingTicks = 9; // each pitch and each inner event adds a rounding error
        for (const auto &note : notes)
        {
            const double time = note.time;
            const auto isNear = [&](double discontinuity) { return std::fabs(discontinuity - time) < kFadeTicks; };
            const auto isSame = [&](const auto &other)
            { return other.number == note.number && std::fabs(other.time - time) <= kRoundingTicks; };
            if (time < kComparedTicks - 20 && std::none_of(discontinuities.begin(), discontinuities.end(), isNear) &&
                std::none_of(otherNotes.begin(), otherNotes.end(), isSame))
                problems += std::string("\n  ") + problem + " note " + std::to_string(note.number) + " at " +
                            Composer::toText(time);
        }
    };
    for (auto &note : expected)
        note.time = host.addPauses(note.time);
    findUnmatched("missing:", expected, heard);
    findUnmatched("too much:", heard, expected);
    EXPECT_EQ(problems.substr(0, 500), "")
        << "Piece " << seed << " at " << piece.rate << " Hz, in blocks of " << host.blockLength << composer.description;
    return true;
}
} // namespace

TEST(RandomContents, PlayTheNotesThatTheModelComputes)
{
    int eventCount = 0, comparedCount = 0;
    for (const int seed : Seeds(100))
    {
        ++eventCount;
        comparedCount += checkRandomEvent(seed);
    }
    EXPECT_GT(comparedCount, eventCount / 3);
}
