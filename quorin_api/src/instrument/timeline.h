// The timeline of an event that plays. Its cursor (the playhead) moves with the clock of the event's master track,
// while the instruments are scheduled some way ahead of what is heard. Each jump and each halt that is scheduled is
// stored as a CursorRecord. The cursor jumps or halts when the event's clock reaches the clock of that record.
//
//     timeline.cpp              start, cursor, queries
//     timeline_schedule.cpp     scheduling: instruments, jumps
//     timeline_transition.cpp   timelines that play between two sections
//     timeline_sustain.cpp      halts, key-offs, seeks
//     timeline_markers.cpp      callbacks for markers and beats
//     timeline_hotswap.cpp      a sound designer changes the timeline while it plays
//
// The model has transition regions. A region fires when the timeline jumps from the region to its destination marker. A
// section is a part of the timeline that plays without a jump. A transition leads from one section, the source, to
// another, the destination. The transition can have a timeline of its own, which plays in between. During the lead-in,
// the source is still heard. During the lead-out, the destination is already heard. For triggers, see triggers.h.
#pragma once
#include "instrument/eventcontext.h"
#include "instrument/scheduler.h"
#include "model/timeline.h"
#include "playback/controller.h"
#include "playback/playbackcore.h"

// What the cursor does from the clock of this record until the clock of the next one: it moves on from `position`, or
// stands still there.
struct CursorRecord : TimelineAnchor
{
    enum Kind : uint8_t
    {
        Play,
        Sustain,         // halts at a sustain point
        WaitForNextPass, // stands still until the next scheduling pass, because this pass had too many jumps
        ResumeAfterWait, // moves again after WaitForNextPass
        Transition,      // stands still while a transition plays
    };

    Kind kind = Play;
    const TransitionRegion *region = nullptr; // the region whose transition plays
    Ticks destination = 0;                    // where the transition leads

    bool isMoving() const { return kind == Play || kind == ResumeAfterWait; }
};

class TimelineInstance
{
public:
    TimelineInstance(PlaybackCore &core, EventContext &event, Triggers &triggers, const TimelineModel &model);
    ~TimelineInstance();

    const TimelineModel &timelineModel() const { return mModel; }
    // Creates the controller of a model whose curve depends on the position on this timeline.
    ZIRK_RESULT addController(const Ref<ControllerModel> &id);

    // --- Start and update. Everything that begins before the clock `horizon` is scheduled now.
    //
    // Gives properties the values that their curves have at the cursor. `start` does this, too, but the event's
    // modulators need these values earlier.
    ZIRK_RESULT startControllers();
    // Starts at the cursor's position. `clock`: the event's present clock. The first sample is heard scheduleDelay
    // later; nested events have no such delay.
    ZIRK_RESULT start(ClockTime clock);
    // Called once after a start. Schedules the instruments from the start position on.
    ZIRK_RESULT scheduleFromStart(ClockTime horizon) { return performScheduling(Arrival::Start, horizon); }
    // Continues where the last scheduling has ended. Does nothing while the timeline is being scheduled: if an event
    // contains itself, the start of the inner event calls this function for the outer one.
    ZIRK_RESULT scheduleAhead(ClockTime horizon)
    {
        return mIsScheduling ? ZIRK_OK : performScheduling(mArrival, horizon);
    }
    ZIRK_RESULT update(ClockTime clock, ClockTime horizon); // called in each pass while instruments may still begin
    // The next two functions are called by update, or without it while the event is paused or ending.
    //
    // Repeats a seek that is not heard yet, if the seek can now be heard earlier than planned.
    ZIRK_RESULT repeatSeekIfEarlier(ClockTime clock, ClockTime horizon);
    // Moves the cursor to its position at `clock`, and calls the host's callbacks for the markers that the cursor has
    // passed.
    ZIRK_RESULT updateCursorPositions(ClockTime clock);
    void reset(); // removes everything that is scheduled, and moves the cursor to position 0

    ZIRK_RESULT keyOff(ClockTime horizon);
    void clearKeyOffs() { mUnusedKeyOffs = 0; }
    // The number of key-offs with which the timeline passes sustain points after `position`, the present one.
    int keyOffsAfter(Ticks position) const;
    ZIRK_RESULT seekTo(Ticks position, ClockTime horizon);
    // The position that the timeline reaches after it has played for `ticksToPlay` from its start, with its loops and
    // halts.
    Ticks positionAfterPlaying(Ticks ticksToPlay);
    // Called after a live update. The event must already know all instruments of the new timeline.
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup, ClockTime horizon);

    // --- Getters.
    Ticks currentPosition() const { return mPublishedPosition; } // may be called from any thread
    bool isStopPending() const; // whether the timeline has played past its end, so that the event can stop
    bool isSustaining() const { return mRecords.isEmpty() && mCurrentRecord.kind == CursorRecord::Sustain; }
    float currentTempo() const;
    Ticks lookahead() const;                                      // how far ahead the timeline is scheduled, in ticks
    ClockTime scheduleDelay(Change change = Change::Start) const; // how many clocks from now a change can be heard
    // Moves `clock` to the next point of a musical grid. The section of the timeline that is heard at `clock` decides
    // where the grid lies. In a transition, two sections are heard: `section` says which of them counts.
    ClockTime quantizeTime(ClockTime clock, const Quantization &grid) const;
    ClockTime quantizeTime(ClockTime clock, const Quantization &grid, const TimelineAnchor &section) const;
    // Returns the position of the timeline at `clock`, and the transition that plays at this time.
    TimelinePoint getContextAtTime(ClockTime clock) const;
    ClockTime startClock() const { return mCurrentRecord.clock; } // only valid right after the start
    ClockTime playedUpTo() const; // the timeline has played everything that lies before this clock
    // Instruments are scheduled up to this clock.
    ClockTime lastSchedulePointClock() const { return latestRecord().clockAt(mLastSchedulePoint, mCore.mRate); }
    // The clock at which the end of the timeline is heard, if the timeline doesn't jump before then.
    ClockTime lengthClock() const { return latestRecord().clockAt(mLength, mCore.mRate); }
    // How much later than lengthClock the exact end is, in samples.
    double samplesAfterLengthClock() const
    {
        return double(latestRecord().movedTo(mLength, mCore.mRate).clockFraction) / kTicksPerSecond;
    }
    // For instruments without a clip, which start with the event or by their conditions.
    Scheduler scheduler() const;       // starts at the cursor
    Scheduler schedulerForNow() const; // starts as soon as possible, or on the next point of the instrument's grid

    // Set by the host; -1: not set.
    int32_t mScheduleDelayOverride = -1; // samples
    int32_t mLookaheadOverride = -1;     // ticks

    // For a nested event: how much later than its first clock the exact start is, in the unit of
    // TimelineAnchor::clockFraction. This fraction lets the event end on the same sample as its clip on the parent's
    // timeline.
    uint32_t mStartFraction = 0;
    PlaylistPositions mPlaylistsAtHalt;   // where playlists were at the halt; kept until the timeline continues
    ClockTime mEventCutClock = kNeverCut; // clock at which the event is cut off: no callbacks or commands from there on
    static constexpr ClockTime kNeverCut = UINT64_MAX;

private:
    // How the timeline has reached the position where the next scheduling begins.
    enum class Arrival : uint8_t
    {
        Start, // the event has started there
        Seek,
        Continuous, // the previous pass has ended there
        Jump,
        LeadOut, // a transition has ended there, after its lead-out has played up to this position
        HaltEnd  // the timeline has halted there, and now continues
    };
    // Whether the timeline has reached the position without a jump. In this case, instruments whose clip contains the
    // position are already playing.
    bool hasArrivedWithoutJump() const { return mArrival == Arrival::Continuous || mArrival == Arrival::LeadOut; }
    struct MarkerRecord // a callback that the host gets when the cursor reaches `position`
    {
        ClockTime clock;
        Ticks position;
        bool isBeat;
        int markerIndex;      // index of the marker, or of the tempo marker to which a beat belongs
        int beatsAfterMarker; // how many beats lie between the tempo marker and this beat
    };
    // The next position where the timeline jumps (`region` is set) or halts (`sustain` is set).
    struct JumpOrHalt
    {
        Ticks position = kMaxTicks; // where the timeline jumps from, or halts; kMaxTicks: neither was found
        const SustainPoint *sustain = nullptr;
        const TransitionRegion *region = nullptr;
        // A second region that fires at the same position. During the lead-in of `region`, the source then continues at
        // the destination of this second region.
        const TransitionRegion *sourceJump = nullptr;
        bool isFound() const { return position != kMaxTicks; }
    };
    struct Pass;

    // --- Cursor.
    const CursorRecord &latestRecord() const { return mRecords.isEmpty() ? mCurrentRecord : mRecords.last(); }
    ZIRK_RESULT addRecord(const CursorRecord &record); // adds a record after the latest one
    // For a jump or a seek: the cursor continues at the anchor's position.
    ZIRK_RESULT addSeekRecord(const TimelineAnchor &anchor);
    // A new section begins at the anchor's clock. Removes the sections that were to begin later.
    ZIRK_RESULT addSection(const TimelineAnchor &anchor);
    // Returns the index in mSections of the section that is heard at `clock`.
    int sectionAt(ClockTime clock) const;
    // Removes the scheduled jumps, halts and callbacks after `clock`.
    void clearRecordsAfter(ClockTime clock);
    // Returns the cursor's position at a clock for which `record` says what the cursor does. `transitionPosition` gets
    // the position on the transition's own timeline, or 0 if no transition plays then.
    Ticks cursorAt(const CursorRecord &record, ClockTime clock, Ticks *transitionPosition) const;
    ZIRK_RESULT refreshControllers(); // tells the controllers the cursor's position
    void publishPosition() { mPublishedPosition = mPendingSeek.clock ? mPendingSeek.position : mCursor; }
    void setArrival(Arrival arrival);
    void refreshLength(); // sets mLength to the length of the model

    // --- Scheduling.
    ZIRK_RESULT performScheduling(Arrival arrival, ClockTime horizon);
    ZIRK_RESULT scheduleToNextJump(Pass &pass);
    ZIRK_RESULT scheduleJump(Pass &pass, const JumpOrHalt &jump);
    // Called after too many jumps in one pass. The timeline then stands still until the next pass. `destinationName`:
    // the marker of the last jump, for the log.
    ZIRK_RESULT waitForNextPass(Pass &pass, const char *destinationName);
    // Finds the next position in the window where the timeline jumps or halts. `includesStart`: see JumpSearch.
    JumpOrHalt findNextJumpOrHalt(const TickWindow &window, bool includesStart);
    // Options of findNextJump.
    struct JumpSearch
    {
        bool inTransition = false;      // finds only regions that may fire while a transition plays
        bool isPartlyScheduled = false; // in a transition: a part of the lead-in or lead-out has already been scheduled
        bool includesStart = false;     // also finds a jump at the very start of the window
        // It may be decided at random whether a region fires (see Roll). If the decision was against the region, the
        // region isn't tried again until the cursor has left it.
        bool remembersFailedRegions = true;
    };
    // Finds the first region that fires in the window. Ignores halts.
    JumpOrHalt findNextJump(const TickWindow &window, const JumpSearch &search);
    // Finds the parts of the window in which the region may fire, and returns their number: 0, 1 or 2.
    int findFiringWindows(const TransitionRegion &region, const TickWindow &window, bool includesStart,
                          TickWindow (&firingWindows)[2]) const;
    // The result of a random roll: whether a region fires, as its probability decides.
    enum class Roll : uint8_t
    {
        Fires,           // the region fires
        NotInThisWindow, // doesn't fire in this window, but may fire in a later one
        Failed           // isn't tried again while the cursor is in the region
    };
    // `position` gets the position where the region fires.
    Roll rollProbability(const TransitionRegion &region, const TickWindow &window, bool hasFailedBefore,
                         Ticks *position);
    // Whether a transition region begins at `position` and may fire only there.
    bool hasMomentaryRegionAt(Ticks position) const;
    // Whether the region has a destination, and its conditions are met at `position`.
    bool mayFire(const TransitionRegion &region, Ticks position) const;
    // Returns the position to which the region jumps from `jumpPosition`. Returns `jumpPosition` if the destination
    // marker is missing.
    Ticks destinationOf(const TransitionRegion &region, Ticks jumpPosition) const;
    // For a relative jump: returns the distance from the destination marker to the position where the cursor arrives.
    Ticks calculateDestinationOffset(const TransitionRegion &region, const NamedMarker &destination,
                                     Ticks jumpPosition) const;
    const NamedMarker *findMarkerContaining(Ticks position) const; // null if the position lies in no marker's span
    // Starts the clip's instrument if the clip begins in the window, and stops the instrument if the clip ends there.
    // `entersMidClip`: also starts the instrument if the clip begins before the window and reaches into it.
    ZIRK_RESULT scheduleClip(const TriggerRecord &clip, const TimelineAnchor &anchor, const TickWindow &window,
                             bool entersMidClip, TimelineSlot slot);
    ZIRK_RESULT scheduleInstruments(const TimelineAnchor &anchor, const TickWindow &window,
                                    const DynamicArray<TriggerRecord> &clips, bool entersMidClip, TimelineSlot slot);
    // Schedules the instruments of the event's own timeline, and their crossfades.
    ZIRK_RESULT scheduleAllInstruments(const TimelineAnchor &anchor, const TickWindow &window, bool entersMidClip,
                                       TimelineSlot slot);
    // Stops the instruments of `clips` at `clock`.
    ZIRK_RESULT stopInstruments(const DynamicArray<TriggerRecord> &clips, ClockTime clock, TimelineSlot slot);
    // A start of an instrument. If another instrument with the same content is cut off at the same clock, the two
    // crossfade.
    struct Splice
    {
        ZIRK_GUID content; // ID of the sound or nested event that the instrument plays
        ClockTime clock;   // when the instrument starts
        Ticks offset;      // where the instrument starts in the sound or event, counted from its beginning
        const InstrumentModel *nextInstrument; // the instrument that starts
        bool operator==(const Splice &) const = default;
    };
    ZIRK_RESULT addSplice(const Ref<InstrumentModel> &nextInstrument, ClockTime clock, Ticks offset,
                          DynamicArray<Splice> &splices);
    // Crossfades from the instruments that end at one of the splices to those that start there.
    ZIRK_RESULT crossfadeSplices(DynamicArray<Splice> &splices);
    // For a jump to `destination` at `clock`: crossfades from the instruments that end at the jump to those that
    // continue the same sounds at the destination.
    ZIRK_RESULT crossfadeInto(Ticks destination, ClockTime clock);
    // Stops the instruments that don't continue to play after a jump from the anchor's position to `destination`.
    ZIRK_RESULT stopForJump(const TimelineAnchor &jumpAnchor, Ticks destination, TimelineSlot slot);

    // --- Transitions.
    struct Lead // the part of the source or destination that is heard during a transition
    {
        Ticks start = 0;        // where this part begins; after a jump within this part: the destination of that jump
        Ticks offset = 0;       // how much is scheduled already, counted from `start`
        bool hasJumped = false; // the last scheduled segment ended with a jump
        enum : uint8_t
        {
            Pending, // not scheduled yet
            Begun,   // its scheduling has begun
            Ended    // its end is scheduled, too
        } state = Pending;
        Ticks position() const { return addTicks(start, offset); }
    };
    struct TransitionPlan // how much of a transition is scheduled already
    {
        const TransitionRegion *region = nullptr; // null: no transition is being scheduled
        Ticks scheduledUpTo = 0;                  // position on the transition's own timeline
        Lead source, destination;
    };
    struct TransitionSegment // part of a transition in which neither source nor destination jumps
    {
        Ticks length = 0;
        // The regions that make the source (leadInJump) and the destination (leadOutJump) jump at the end of the
        // segment. Null: no jump.
        const TransitionRegion *leadInJump = nullptr;
        const TransitionRegion *leadOutJump = nullptr;
    };
    ZIRK_RESULT beginTransition(Pass &pass, const JumpOrHalt &jump, Ticks destination);
    ZIRK_RESULT scheduleTransition(Pass &pass);
    TransitionSegment findNextTransitionSegment(const Pass &pass);
    ZIRK_RESULT scheduleTransitionSegment(const TransitionSegment &segment);
    // Called when the whole transition is scheduled. Scheduling continues at the destination.
    ZIRK_RESULT scheduleTransitionEnd(Pass &pass, const CursorRecord &record);
    // Schedules the next `length` ticks of the source or destination. `jump`: the region that makes the source or
    // destination jump after these ticks, or null.
    ZIRK_RESULT scheduleLead(Lead &lead, const TimelineAnchor &segmentStart, Ticks length, const TransitionRegion *jump,
                             TimelineSlot slot, bool entersMidClip);
    // Stops the instruments of the source where the lead-in ends.
    ZIRK_RESULT stopLeadIn(const CursorRecord &record);
    // Called when the cursor leaves a transition. Ends the transition's fades.
    ZIRK_RESULT endTransitionFades(const CursorRecord &record, ClockTime clock);
    // A transition fades instruments in and out along curves. Sets their gains for `position`, which is on the
    // transition's timeline. `endClock`: when the transition ends, or UINT64_MAX if this is not scheduled yet.
    ZIRK_RESULT refreshFades(const CursorRecord &record, Ticks position, ClockTime endClock);
    ZIRK_RESULT refreshAllFades();

    // --- Halts and seeks.
    bool areConditionsMet(const SustainPoint &point) const;
    const SustainPoint *nextSustainPoint(const TickWindow &window) const;
    // Uses up one key-off for each sustain point that the timeline passes in the window.
    void updateKeyOffCounter(const TickWindow &window);
    // Schedules a halt at the sustain point `point`.
    ZIRK_RESULT haltAt(const SustainPoint &point, const TimelineAnchor &anchor);
    ZIRK_RESULT cancelSustain(ClockTime horizon); // leaves the halt
    // The last step of a seek, and of the end of a halt: schedules the timeline from the anchor's position on.
    ZIRK_RESULT continueAt(const TimelineAnchor &anchor, Arrival arrival, ClockTime horizon);

    // --- Live update.
    ZIRK_RESULT hotswapHalt(ClockTime horizon); // ends a halt that the new model no longer asks for
    // Ends a transition that the new model doesn't allow.
    ZIRK_RESULT hotswapTransition(ClockTime horizon);
    // Seeks back into a region that would otherwise never fire, because the live update has moved this region to a
    // position that the cursor has already passed.
    ZIRK_RESULT hotswapRegions(const TimelineModel &oldModel, ClockTime horizon);
    // Corrects the instruments of all clips that were added, changed or removed.
    ZIRK_RESULT hotswapInstruments(const DynamicArray<TriggerRecord> &oldClips,
                                   const DynamicArray<TriggerRecord> &clips);
    ZIRK_RESULT hotswapControllers(const HotSwapLookup &lookup);

    // --- Markers.
    void scheduleMarkerCallbacks(const TickWindow &window, const TimelineAnchor &anchor);
    void scheduleBeats(const TickWindow &window, const TimelineAnchor &anchor);
    void addMarkerRecord(const MarkerRecord &record);
    ZIRK_RESULT reportMarkerToHost(const MarkerRecord &record); // calls the host's callback

    PlaybackCore &mCore;
    EventContext &mEvent;
    Triggers &mTriggers;
    const TimelineModel &mModel;
    const ModelReference mModelReference{&mModel};
    Ticks mLength = 0;                                            // kMaxTicks: no end
    IntrusiveList<ControllerInstance, InController> mControllers; // owned

    Arrival mArrival = Arrival::Start;
    ClockTime mLastUpdateClock = 0; // the event's clock in the last update
    Ticks mLastSchedulePoint = 0;   // instruments are scheduled up to here
    Ticks mCursor = 0;
    Ticks mPositionInTransition = 0;   // position on the transition's own timeline
    Relaxed<Ticks> mPublishedPosition; // what currentPosition returns: the cursor, or the target of a seek

    CursorRecord mCurrentRecord;          // the record that the cursor follows now
    TimelineAnchor mPendingSeek;          // the latest seek, until it is heard; clock 0: none
    ClockTime mOldPositionHeardUntil = 0; // clock until which the old position is still heard
    DynamicArray<CursorRecord> mRecords;  // records that the cursor has not reached yet
    // The section that is heard now, and the scheduled ones after it. Each is heard from its clock on, also during
    // transitions.
    DynamicArray<TimelineAnchor> mSections;
    DynamicArray<MarkerRecord> mMarkerRecords;   // callbacks for positions that the cursor has not reached yet
    Map<ZIRK_GUID, bool> mRegionsWithFailedRoll; // regions whose random roll has failed, until the cursor leaves them
    int mTempoMarkerIndex = -1;     // index of the tempo marker to which the next beats belong; -1: not known yet
    int mUnusedKeyOffs = 0;         // each of them lets the timeline pass one sustain point
    bool mIsScheduling = false;     // see scheduleAhead
    TransitionPlan mTransitionPlan; // the transition that is being scheduled
};
