// The timeline of an event that plays. Its cursor moves with the clock of the event's master track; the timeline itself
// is laid out some way ahead of the sound. Each jump and each halt on that way becomes a CursorRecord, which the cursor
// follows when its clock comes.
//
//     timeline.cpp              life, cursor, questions
//     timeline_schedule.cpp     the way ahead: instruments, jumps
//     timeline_transition.cpp   timelines that play between two sections
//     timeline_sustain.cpp      halts, key-offs, seeks
//     timeline_markers.cpp      what the host hears of markers and beats
//     timeline_hotswap.cpp      an author changes it while it plays
#pragma once
#include "instrument/scheduler.h"
#include "instrument/stage.h"
#include "model/timeline.h"
#include "playback/controller.h"
#include "playback/playbackcore.h"

struct CursorRecord : TimelineAnchor
{
    enum Kind : uint8_t
    {
        Play,
        Sustain,
        Hold,       // after too many jumps at once
        Resume,     // the end of that
        Transition, // stands still here, while a transition plays
    };

    Kind kind = Play;
    const TransitionRegion *region = nullptr; // of a transition
    Ticks destination = 0;                    // where that leads

    bool isMoving() const { return kind == Play || kind == Resume; }
};

class TimelineInstance
{
public:
    TimelineInstance(PlaybackCore &core, Stage &stage, const TimelineModel &model);
    ~TimelineInstance();

    const TimelineModel &timelineModel() const { return mModel; }
    PlaybackCore &core() const { return mCore; }
    ZIRK_RESULT addController(const Ref<ControllerModel> &id);

    // --- Life. `horizon`: what begins before it is scheduled now.
    ZIRK_RESULT start(ClockTime clock);
    ZIRK_RESULT scheduleImmediate(ClockTime horizon) { return performScheduling(State::Started, horizon); }
    ZIRK_RESULT planAhead(ClockTime horizon) { return performScheduling(mState, horizon); }
    ZIRK_RESULT update(ClockTime clock, ClockTime horizon);
    // Alone while the event pauses.
    ZIRK_RESULT hastenSeek(ClockTime clock, ClockTime horizon);
    ZIRK_RESULT updateCursorPositions(ClockTime clock);
    void reset();

    ZIRK_RESULT keyOff(ClockTime horizon);
    void forgetKeyOffs() { mKeyOffs = 0; }
    ZIRK_RESULT seekTo(Ticks position, ClockTime horizon);
    // Where it would be so long after its start: it may have gone round in its loops, or halted.
    Ticks placeAfter(Ticks passed);
    // After a live update. The event knows all instruments of the new timeline.
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup, ClockTime horizon);

    // --- Questions.
    Ticks currentPosition() const { return mShownPosition; } // from any thread
    bool isStopPending() const;                              // it has come to its end
    bool isSustaining() const { return mRecords.isEmpty() && mBase.kind == CursorRecord::Sustain; }
    float currentTempo() const;
    Ticks lookahead() const;
    ClockTime scheduleDelay(Change change = Change::Start) const;
    // The next point of the grid of the section that is heard then, or of the stretch that a place on it belongs to:
    // during a transition two are heard.
    ClockTime quantizeTime(ClockTime clock, const Quantization &grid) const;
    ClockTime quantizeTime(ClockTime clock, const Quantization &grid, const TimelineAnchor &stretch) const;
    TimelinePoint getContextAtTime(ClockTime clock) const;
    ClockTime startClock() const { return mBase.clock; } // while it has only been started
    ClockTime comeTo() const;                            // what lies before it has come
    ClockTime lastSchedulePointClock() const { return latestRecord().clockAt(mLastSchedulePoint, mCore.mRate); }
    ClockTime lengthClock() const { return latestRecord().clockAt(mLength, mCore.mRate); }
    // And so much later, in parts of a clock.
    double lengthRest() const { return double(latestRecord().movedTo(mLength, mCore.mRate).rest) / kTicksPerSecond; }
    // For instruments that begin by themselves, not at a place of the timeline.
    Scheduler scheduler() const;                                 // at the cursor
    Scheduler scheduler(const Quantization &quantization) const; // as soon as can be, on that grid

    // The host's own; -1 for none.
    int32_t mScheduleDelayOverride = -1; // samples
    int32_t mLookaheadOverride = -1;     // ticks

    uint32_t mStartRest = 0;            // of an inner event, so that it ends on the sample where its place does
    PlaylistPlaces mSustainedPlaylists; // until it goes on
    ClockTime mCut = kNeverCut;         // where its event is cut off: nothing comes from there on
    static constexpr ClockTime kNeverCut = UINT64_MAX;

private:
    // How the last scheduling ended.
    enum class State : uint8_t
    {
        Started,
        Sought,
        Continuous,
        Jumped,
        Arrived, // from a lead-out, which may have ended where the next jump stands
        Released // from a halt
    };
    // Comes from just before the place, so that what stands around it plays already.
    bool hasComeBy() const { return mState == State::Continuous || mState == State::Arrived; }
    struct MarkerRecord
    {
        ClockTime clock;
        Ticks position;
        bool isBeat;
        int index;
        int beat; // since its tempo marker
    };
    struct Jump
    {
        Ticks position = kLastTick;
        const SustainPoint *sustain = nullptr;
        const TransitionRegion *region = nullptr;
        const TransitionRegion *second = nullptr; // that the source takes, while a transition leads away from it
        bool isFound() const { return position != kLastTick; }
    };
    struct Pass;

    // --- Cursor.
    const CursorRecord &latestRecord() const { return mRecords.isEmpty() ? mBase : mRecords.last(); }
    ZIRK_RESULT addRecord(const CursorRecord &record);
    ZIRK_RESULT addSeekRecord(const TimelineAnchor &anchor);
    ZIRK_RESULT beginSection(const TimelineAnchor &anchor);
    int sectionAt(ClockTime clock) const;
    void clearRecordsAfter(ClockTime clock);
    Ticks cursorAt(const CursorRecord &record, ClockTime clock, Ticks *transitionPosition) const;
    ZIRK_RESULT refreshControllers();
    void showPosition() { mShownPosition = mPendingSeek.clock ? mPendingSeek.position : mCursor; }
    void setState(State state);
    void refreshLength();

    // --- The way ahead.
    ZIRK_RESULT performScheduling(State state, ClockTime horizon);
    ZIRK_RESULT scheduleUpTo(Pass &pass);
    ZIRK_RESULT scheduleJump(Pass &pass, const Jump &jump);
    ZIRK_RESULT bailOut(Pass &pass, const char *destination);
    Jump getNextLogicMarker(const TickWindow &window, bool includeStart);
    struct JumpSearch
    {
        bool inTransition = false;  // only what may fire while a transition plays
        bool isUnderWay = false;    // while it does, no longer at its beginning
        bool includesStart = false; // also what stands at the very start of the window
        bool remembersRolls = true; // a failed one then counts until the cursor has left the region
    };
    Jump getNextTransition(const TickWindow &window, const JumpSearch &search);
    int findFiringWindows(const TransitionRegion &region, const TickWindow &window, bool includesStart,
                          TickWindow (&firing)[2]) const;
    enum class Roll : uint8_t
    {
        Taken,
        NotTaken,
        Failed // and not to be tried again while the cursor is in there
    };
    Roll rollTransition(const TransitionRegion &region, const TickWindow &window, bool wasRolled, Ticks *position);
    bool hasJumpAt(Ticks position) const; // without a length
    bool mayFire(const TransitionRegion &region) const;
    Ticks destinationOf(const TransitionRegion &region, Ticks from) const; // the same place if it leads nowhere
    Ticks calculateDestinationOffset(const TransitionRegion &region, const NamedMarker &destination, Ticks from) const;
    const NamedMarker *findMarkerAround(Ticks position) const;
    // For a place that the timeline enters there.
    Scheduler schedulerFor(const TriggerRecord &place, Ticks at, const TimelineAnchor &anchor,
                           const TickWindow &window) const;
    ZIRK_RESULT scheduleInstruments(const TimelineAnchor &anchor, const TickWindow &window,
                                    const DynamicArray<TriggerRecord> &instruments, bool timeLocked, bool spanning,
                                    TimelineSlot slot);
    ZIRK_RESULT scheduleBoth(const TimelineAnchor &anchor, const TickWindow &window, bool spanning, TimelineSlot slot);
    ZIRK_RESULT stopInstruments(const DynamicArray<TriggerRecord> &instruments, ClockTime clock, bool timeLocked,
                                TimelineSlot slot);
    struct Joint // where a sound, or an event within this one, begins again, or goes on in its middle
    {
        ZIRK_GUID piece;
        ClockTime clock;
        Ticks offset; // from its beginning
        const InstrumentModel *next;
        bool operator==(const Joint &) const = default;
    };
    ZIRK_RESULT addJoint(const Ref<InstrumentModel> &next, ClockTime clock, Ticks offset, DynamicArray<Joint> &joints);
    ZIRK_RESULT joinPieces(DynamicArray<Joint> &joints);
    ZIRK_RESULT joinAllAround(Ticks destination, ClockTime clock);
    ZIRK_RESULT stopForJump(const TimelineAnchor &from, Ticks destination, TimelineSlot slot);

    // --- Transitions.
    struct Lead // a section of the timeline, as far as it plays along with a transition
    {
        Ticks base = 0;   // where it begins, or went on after a jump
        Ticks offset = 0; // so far it has been laid out from there
        bool hasJumped = false;
        enum : uint8_t
        {
            Ahead,
            Heard,
            Over
        } state = Ahead;
        Ticks position() const { return addTicks(base, offset); }
    };
    struct TransitionPlan
    {
        const TransitionRegion *region = nullptr;
        Ticks laidOut = 0; // up to here
        Lead source, destination;
    };
    struct TransitionStretch // in which source, transition and destination go on evenly
    {
        Ticks length = 0;
        const TransitionRegion *leadInJump = nullptr;  // that the source takes at its end
        const TransitionRegion *leadOutJump = nullptr; // that the destination takes
    };
    ZIRK_RESULT beginTransition(Pass &pass, const Jump &jump, Ticks destination);
    ZIRK_RESULT scheduleTransition(Pass &pass);
    TransitionStretch nextTransitionStretch(const Pass &pass);
    ZIRK_RESULT scheduleTransitionStretch(const TransitionStretch &stretch);
    ZIRK_RESULT endTransition(Pass &pass, const CursorRecord &record);
    ZIRK_RESULT scheduleLead(Lead &lead, const TimelineAnchor &moment, Ticks length, const TransitionRegion *jump,
                             TimelineSlot slot, bool spanning);
    ZIRK_RESULT stopLeadIn(const CursorRecord &record);
    ZIRK_RESULT clearTransition(ClockTime clock);
    ZIRK_RESULT leaveTransition(const CursorRecord &record, ClockTime clock);
    ZIRK_RESULT refreshFades(const CursorRecord &record, Ticks position, ClockTime until);
    ZIRK_RESULT refreshAllFades();

    // --- Halts and seeks.
    const SustainPoint *nextSustainPoint(const TickWindow &window) const;
    void updateKeyOffCounter(const TickWindow &window);
    ZIRK_RESULT sustainAt(const SustainPoint &point, const TimelineAnchor &anchor);
    ZIRK_RESULT cancelSustain(ClockTime horizon);
    ZIRK_RESULT seekToImpl(Ticks position, ClockTime horizon, bool fromSustain);

    // --- Live update.
    ZIRK_RESULT hotswapHalt(ClockTime horizon);
    ZIRK_RESULT hotswapTransition(ClockTime horizon);
    ZIRK_RESULT hotswapRegions(const TimelineModel &before, ClockTime horizon);
    ZIRK_RESULT hotswapInstruments(const DynamicArray<TriggerRecord> &before, const DynamicArray<TriggerRecord> &now,
                                   bool timeLocked);
    ZIRK_RESULT hotswapControllers(const HotSwapLookup &lookup);
    ZIRK_RESULT moveTimeLocked(const TriggerRecord &before, const TriggerRecord &now);
    ZIRK_RESULT moveTriggered(const TriggerRecord &before, const TriggerRecord &now);
    ZIRK_RESULT enterInstrument(const TriggerRecord &place, Ticks at, bool timeLocked);
    TickWindow plannedWindow() const;

    // --- Markers.
    void scheduleMarkerCallbacks(const TickWindow &window, const TimelineAnchor &anchor);
    void scheduleBeats(const TickWindow &window, const TimelineAnchor &anchor);
    void addMarkerRecord(const MarkerRecord &record);
    ZIRK_RESULT fireMarker(const MarkerRecord &record);

    PlaybackCore &mCore;
    Stage &mStage;
    const TimelineModel &mModel;
    const HeldModel mHeld{&mModel};
    Ticks mLength = 0;
    IntrusiveList<ControllerInstance, InController> mControllers; // owned

    State mState = State::Started;
    ClockTime mLastUpdateClock = 0;
    Ticks mLastSchedulePoint = 0; // up to here the way is laid out
    Ticks mCursor = 0;
    Ticks mTransitionCursor = 0;
    Relaxed<Ticks> mShownPosition;

    CursorRecord mBase; // that the cursor follows now
    TimelineAnchor mPendingSeek;
    ClockTime mSeekStop = 0;             // until then its old place is heard
    DynamicArray<CursorRecord> mRecords; // to come
    // What is heard from when on, also while a transition plays: the present section, and those to come.
    DynamicArray<TimelineAnchor> mSections;
    bool mHasNewGrid = false;            // what waits for a point of the grid has not followed yet
    DynamicArray<MarkerRecord> mMarkers; // to come
    Map<ZIRK_GUID, bool> mFailedRolls;   // of regions that the cursor is still in
    int mTempoMarker = -1;               // whose beats are next
    int mKeyOffs = 0;                    // that no halt has used up
    TransitionPlan mPlan;                // of the one that is being laid out
};
