// The timeline of an event that plays. Its cursor (the playhead) moves with the clock of the event's master track,
// while the instruments are scheduled some way ahead of what is heard. Each jump and each halt that is scheduled
// becomes a CursorRecord, which the cursor follows when its clock comes.
//
//     timeline.cpp              start, cursor, queries
//     timeline_schedule.cpp     scheduling: instruments, jumps
//     timeline_transition.cpp   timelines that play between two sections
//     timeline_sustain.cpp      halts, key-offs, seeks
//     timeline_markers.cpp      callbacks for markers and beats
//     timeline_hotswap.cpp      an author changes the timeline while it plays
//
// At a sustain point, the timeline halts until a key-off.
//
// The model has transition regions. A region fires when the timeline jumps from the region to its destination
// marker. A section is a part of the timeline that plays without a jump. A transition leads from one section, the
// source, to another, the destination. It can have a timeline of its own, which plays in between. During the lead-in,
// the source is still heard. During the lead-out, the destination is already heard. For clips and triggers, see
// eventcontext.h.
#pragma once
#include "instrument/eventcontext.h"
#include "instrument/scheduler.h"
#include "model/timeline.h"
#include "playback/controller.h"
#include "playback/playbackcore.h"

struct CursorRecord : TimelineAnchor
{
    enum Kind : uint8_t
    {
        Play,
        Sustain,         // halts at a sustain point
        WaitForNextPass, // stands still until the next pass: there were too many jumps in this one
        ResumeAfterWait,
        Transition, // the cursor stands still here while a transition plays
    };

    Kind kind = Play;
    const TransitionRegion *region = nullptr; // the region whose transition plays
    Ticks destination = 0;                    // where the transition leads

    bool isMoving() const { return kind == Play || kind == ResumeAfterWait; }
};

class TimelineInstance
{
public:
    TimelineInstance(PlaybackCore &core, EventContext &event, const TimelineModel &model);
    ~TimelineInstance();

    const TimelineModel &timelineModel() const { return mModel; }
    PlaybackCore &core() const { return mCore; }
    ZIRK_RESULT addController(const Ref<ControllerModel> &id);

    // --- Start and update. Everything that begins before the clock `horizon` is scheduled now.
    ZIRK_RESULT start(ClockTime clock);
    // The first scheduling after a start: begins at the start position.
    ZIRK_RESULT scheduleImmediate(ClockTime horizon) { return performScheduling(Arrival::Start, horizon); }
    ZIRK_RESULT scheduleAhead(ClockTime horizon) { return performScheduling(mArrival, horizon); }
    ZIRK_RESULT update(ClockTime clock, ClockTime horizon);
    // While the event is paused, only applyPendingSeekEarlier and updateCursorPositions are called.
    ZIRK_RESULT applyPendingSeekEarlier(ClockTime clock, ClockTime horizon);
    ZIRK_RESULT updateCursorPositions(ClockTime clock);
    void reset();

    ZIRK_RESULT keyOff(ClockTime horizon);
    void clearKeyOffs() { mUnusedKeyOffs = 0; }
    ZIRK_RESULT seekTo(Ticks position, ClockTime horizon);
    // The position that the timeline reaches after it has played for `ticksToPlay` from its start, with its loops and
    // halts.
    Ticks positionAfterPlaying(Ticks ticksToPlay);
    // Called after a live update. The event must already know all instruments of the new timeline.
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup, ClockTime horizon);

    // --- Queries.
    Ticks currentPosition() const { return mPublishedPosition; } // may be called from any thread
    bool isStopPending() const;                                  // has the timeline played past its end?
    bool isSustaining() const { return mRecords.isEmpty() && mCurrentRecord.kind == CursorRecord::Sustain; }
    float currentTempo() const;
    Ticks lookahead() const;                                      // how far the timeline is scheduled ahead
    ClockTime scheduleDelay(Change change = Change::Start) const; // how many clocks from now a change can be heard
    // Moves a clock to the next point of a musical grid. The section of the timeline that is heard at that clock
    // decides where the grid lies. In a transition two sections are heard: `section` says which of them counts.
    ClockTime quantizeTime(ClockTime clock, const Quantization &grid) const;
    ClockTime quantizeTime(ClockTime clock, const Quantization &grid, const TimelineAnchor &section) const;
    // Returns the position of the timeline at that clock, and the transition that then plays.
    TimelinePoint getContextAtTime(ClockTime clock) const;
    ClockTime startClock() const { return mCurrentRecord.clock; } // only valid right after the start
    ClockTime playedUpTo() const; // the timeline has played all that lies before this clock
    ClockTime lastSchedulePointClock() const { return latestRecord().clockAt(mLastSchedulePoint, mCore.mRate); }
    // The clock at which the end of the timeline is heard, if the timeline doesn't jump before then.
    ClockTime lengthClock() const { return latestRecord().clockAt(mLength, mCore.mRate); }
    // How much later than lengthClock the exact end is, in samples.
    double lengthRemainder() const
    {
        return double(latestRecord().movedTo(mLength, mCore.mRate).remainder) / kTicksPerSecond;
    }
    // For instruments without a clip, which start with the event or by their conditions.
    Scheduler scheduler() const;                                 // starts at the cursor
    Scheduler scheduler(const Quantization &quantization) const; // starts as soon as possible, on that grid

    // Set by the host; -1: not set.
    int32_t mScheduleDelayOverride = -1; // samples
    int32_t mLookaheadOverride = -1;     // ticks

    // How much later than its first clock a nested event exactly starts, in the unit of TimelineAnchor::remainder. With
    // it, the event ends on the same sample as its clip on the parent's timeline.
    uint32_t mStartRemainder = 0;
    PlaylistPositions mPlaylistsAtHalt; // where playlists were at the halt; kept until the timeline continues
    ClockTime mCutClock = kNeverCut;    // clock at which the event is cut off: no callbacks or commands from there on
    static constexpr ClockTime kNeverCut = UINT64_MAX;

private:
    // How the timeline has come to the position where the next scheduling begins.
    enum class Arrival : uint8_t
    {
        Start, // the event has started there
        Seek,
        Continuous, // the previous pass has ended there
        Jump,
        LeadOut, // a transition has ended there, after its lead-out has played up to this position
        HaltEnd  // the timeline has halted there, and now continues
    };
    // Whether the timeline has reached the position without a jump. Instruments whose clip contains the position then
    // play already.
    bool hasArrivedWithoutJump() const { return mArrival == Arrival::Continuous || mArrival == Arrival::LeadOut; }
    struct MarkerRecord
    {
        ClockTime clock;
        Ticks position;
        bool isBeat;
        int index; // index of the marker, or of the tempo marker for a beat
        int beat;  // counted from its tempo marker
    };
    struct Jump
    {
        Ticks position = kMaxTicks;
        const SustainPoint *sustain = nullptr;
        const TransitionRegion *region = nullptr;
        // A second region that fires at the same position. When the transition begins, its source jumps to the
        // destination of this region.
        const TransitionRegion *sourceJump = nullptr;
        bool isFound() const { return position != kMaxTicks; }
    };
    struct Pass;

    // --- Cursor.
    const CursorRecord &latestRecord() const { return mRecords.isEmpty() ? mCurrentRecord : mRecords.last(); }
    ZIRK_RESULT addRecord(const CursorRecord &record);
    // For a jump or a seek: the cursor continues at the anchor's position.
    ZIRK_RESULT addSeekRecord(const TimelineAnchor &anchor);
    ZIRK_RESULT addSection(const TimelineAnchor &anchor);
    int sectionAt(ClockTime clock) const;
    void clearRecordsAfter(ClockTime clock);
    Ticks cursorAt(const CursorRecord &record, ClockTime clock, Ticks *transitionPosition) const;
    ZIRK_RESULT refreshControllers();
    void publishPosition() { mPublishedPosition = mPendingSeek.clock ? mPendingSeek.position : mCursor; }
    void setArrival(Arrival arrival);
    void refreshLength();

    // --- Scheduling.
    ZIRK_RESULT performScheduling(Arrival arrival, ClockTime horizon);
    ZIRK_RESULT scheduleToNextJump(Pass &pass);
    ZIRK_RESULT scheduleJump(Pass &pass, const Jump &jump);
    ZIRK_RESULT waitForNextPass(Pass &pass, const char *destinationName);
    // Finds the next place in the window where the timeline jumps or halts.
    Jump getNextLogicMarker(const TickWindow &window, bool includesStart);
    // Options of getNextTransition.
    struct JumpSearch
    {
        bool inTransition = false;      // finds only regions that may fire while a transition plays
        bool isPartlyScheduled = false; // in a transition: a part of the lead-in or lead-out has already been scheduled
        bool includesStart = false;     // also finds a jump at the very start of the window
        bool remembersRolls = true;     // a region whose roll has failed isn't tried again until the cursor has left it
    };
    // Finds the first region that fires in the window. Ignores halts.
    Jump getNextTransition(const TickWindow &window, const JumpSearch &search);
    int findFiringWindows(const TransitionRegion &region, const TickWindow &window, bool includesStart,
                          TickWindow (&firingWindows)[2]) const;
    // The result of a random roll: whether a region fires, as its probability decides.
    enum class Roll : uint8_t
    {
        Taken,    // fires
        NotTaken, // doesn't fire in this window, but may fire in a later one
        Failed    // isn't tried again while the cursor is in the region
    };
    Roll rollProbability(const TransitionRegion &region, const TickWindow &window, bool hasFailedBefore,
                         Ticks *position);
    bool hasJumpAt(Ticks position) const; // whether a region without a length lies there
    bool mayFire(const TransitionRegion &region) const;
    // Returns `from` if the destination marker is missing.
    Ticks destinationOf(const TransitionRegion &region, Ticks from) const;
    Ticks calculateDestinationOffset(const TransitionRegion &region, const NamedMarker &destination, Ticks from) const;
    const NamedMarker *findMarkerContaining(Ticks position) const;
    // Prepares the start of an instrument whose clip the timeline enters at `position`.
    Scheduler schedulerFor(const TriggerRecord &clip, Ticks position, const TimelineAnchor &anchor,
                           const TickWindow &window) const;
    // `entersMidClip`: also starts instruments whose clip begins before the window and reaches into it.
    ZIRK_RESULT scheduleInstruments(const TimelineAnchor &anchor, const TickWindow &window,
                                    const DynamicArray<TriggerRecord> &clips, bool isTimeLocked, bool entersMidClip,
                                    TimelineSlot slot);
    // Schedules the instruments of the event's own timeline, and their crossfades.
    ZIRK_RESULT scheduleAllInstruments(const TimelineAnchor &anchor, const TickWindow &window, bool entersMidClip,
                                       TimelineSlot slot);
    ZIRK_RESULT stopInstruments(const DynamicArray<TriggerRecord> &clips, ClockTime clock, bool isTimeLocked,
                                TimelineSlot slot);
    struct Splice // where an instrument begins a sound or nested event again, or continues it in its middle
    {
        ZIRK_GUID content; // the sound or event
        ClockTime clock;
        Ticks offset; // distance from the beginning of the sound or event
        const InstrumentModel *nextInstrument;
        bool operator==(const Splice &) const = default;
    };
    ZIRK_RESULT addSplice(const Ref<InstrumentModel> &nextInstrument, ClockTime clock, Ticks offset,
                          DynamicArray<Splice> &splices);
    ZIRK_RESULT crossfadeSplices(DynamicArray<Splice> &splices);
    ZIRK_RESULT crossfadeInto(Ticks destination, ClockTime clock);
    ZIRK_RESULT stopForJump(const TimelineAnchor &from, Ticks destination, TimelineSlot slot);

    // --- Transitions.
    struct Lead // the part of the source or destination that is heard during a transition
    {
        Ticks base = 0;   // where this part begins, or where its last jump has led
        Ticks offset = 0; // scheduled so far, counted from `base`
        bool hasJumped = false;
        enum : uint8_t
        {
            Ahead, // not scheduled yet
            Heard,
            Over
        } state = Ahead;
        Ticks position() const { return addTicks(base, offset); }
    };
    struct TransitionPlan
    {
        const TransitionRegion *region = nullptr;
        Ticks scheduledUpTo = 0; // position on the transition's own timeline
        Lead source, destination;
    };
    struct TransitionSegment // part of a transition in which neither source nor destination jumps
    {
        Ticks length = 0;
        const TransitionRegion *leadInJump = nullptr;  // where the source jumps at the end of the segment, or null
        const TransitionRegion *leadOutJump = nullptr; // where the destination jumps at the end of the segment, or null
    };
    ZIRK_RESULT beginTransition(Pass &pass, const Jump &jump, Ticks destination);
    ZIRK_RESULT scheduleTransition(Pass &pass);
    TransitionSegment findNextTransitionSegment(const Pass &pass);
    ZIRK_RESULT scheduleTransitionSegment(const TransitionSegment &segment);
    // Called when the whole transition is scheduled. Scheduling continues at the destination.
    ZIRK_RESULT endTransition(Pass &pass, const CursorRecord &record);
    ZIRK_RESULT scheduleLead(Lead &lead, const TimelineAnchor &segmentStart, Ticks length, const TransitionRegion *jump,
                             TimelineSlot slot, bool entersMidClip);
    ZIRK_RESULT stopLeadIn(const CursorRecord &record);
    // Removes the transition that is being scheduled, and stops its instruments at that clock.
    ZIRK_RESULT clearTransition(ClockTime clock);
    // Called when the cursor leaves a transition. Ends the transition's fades.
    ZIRK_RESULT leaveTransition(const CursorRecord &record, ClockTime clock);
    ZIRK_RESULT refreshFades(const CursorRecord &record, Ticks position, ClockTime endClock);
    ZIRK_RESULT refreshAllFades();

    // --- Halts and seeks.
    const SustainPoint *nextSustainPoint(const TickWindow &window) const;
    // Each sustain point that the timeline passes in the window uses up one key-off.
    void updateKeyOffCounter(const TickWindow &window);
    ZIRK_RESULT haltAt(const SustainPoint &point, const TimelineAnchor &anchor);
    ZIRK_RESULT cancelSustain(ClockTime horizon); // leaves the halt
    // Does the work of seekTo and cancelSustain.
    ZIRK_RESULT seekToImpl(Ticks position, ClockTime horizon, bool leavesHalt);

    // --- Live update.
    ZIRK_RESULT hotswapHalt(ClockTime horizon);
    ZIRK_RESULT hotswapTransition(ClockTime horizon);
    ZIRK_RESULT hotswapRegions(const TimelineModel &oldModel, ClockTime horizon);
    ZIRK_RESULT hotswapInstruments(const DynamicArray<TriggerRecord> &oldClips,
                                   const DynamicArray<TriggerRecord> &clips, bool isTimeLocked);
    ZIRK_RESULT hotswapControllers(const HotSwapLookup &lookup);
    ZIRK_RESULT moveTimeLockedClip(const TriggerRecord &oldClip, const TriggerRecord &clip);
    ZIRK_RESULT moveTriggeredClip(const TriggerRecord &oldClip, const TriggerRecord &clip);
    ZIRK_RESULT enterClip(const TriggerRecord &clip, Ticks position, bool isTimeLocked);
    TickWindow scheduledWindow() const; // the part that is scheduled, but not heard yet

    // --- Markers.
    void scheduleMarkerCallbacks(const TickWindow &window, const TimelineAnchor &anchor);
    void scheduleBeats(const TickWindow &window, const TimelineAnchor &anchor);
    void addMarkerRecord(const MarkerRecord &record);
    ZIRK_RESULT fireMarker(const MarkerRecord &record);

    PlaybackCore &mCore;
    EventContext &mEvent;
    const TimelineModel &mModel;
    const ModelReference mModelReference{&mModel};
    Ticks mLength = 0;
    IntrusiveList<ControllerInstance, InController> mControllers; // owned

    Arrival mArrival = Arrival::Start;
    ClockTime mLastUpdateClock = 0;
    Ticks mLastSchedulePoint = 0; // instruments are scheduled up to here
    Ticks mCursor = 0;
    Ticks mTransitionCursor = 0; // position on the transition's own timeline
    Relaxed<Ticks> mPublishedPosition;

    CursorRecord mCurrentRecord;         // the record that the cursor follows now
    TimelineAnchor mPendingSeek;         // the latest seek, until it is heard; clock 0: none
    ClockTime mSeekHeardClock = 0;       // clock until which the old position is still heard
    DynamicArray<CursorRecord> mRecords; // records that the cursor has not reached yet
    // The section that is heard now, and those to come. Each is heard from its clock on, also during transitions.
    DynamicArray<TimelineAnchor> mSections;
    bool mHasNewGrid = false; // the musical grid has moved: instruments that wait for a grid point must be moved, too
    DynamicArray<MarkerRecord> mMarkers; // callbacks to come
    Map<ZIRK_GUID, bool> mFailedRolls;   // regions whose random roll has failed, until the cursor leaves them
    int mTempoMarker = -1;               // index of the marker that the next beats belong to; -1: to be found
    int mUnusedKeyOffs = 0;              // each of them lets the timeline pass one halt
    TransitionPlan mTransitionPlan;      // the transition that is being scheduled
};
