// A trigger decides when an event plays one of its instruments. If the instrument has a clip, it starts when the
// timeline enters the clip. A time-locked instrument is cut off at the end of the clip, a triggered one plays to its
// own end. Instruments without a clip start with the event, if they are in EventModel::mInstruments. All others start
// and stop only by their conditions. Conditions of instruments with a clip must be met, too.
#pragma once
#include "instrument/instrument.h"

#include <span>

class Scheduler;

// Whether the timeline is in the clip of one instrument, whether the instrument's conditions are met, and which
// instances are playing.
struct TriggerState : ListNode<TriggerState>
{
    explicit TriggerState(const InstrumentModel &instrument) : model(&instrument) {}

    const SharedPtr<const InstrumentModel> model;
    IntrusiveList<InstrumentInstance, InTrigger> instances; // started by this trigger, oldest first
    int countPlaying() const;                               // instances that have neither ended nor been cut off
    ClockTime unquantizedStart = 0; // when the latest instance would have begun without quantization

    bool isOnTimeline = false;           // the instrument has a clip on the event's timeline or in a transition
    bool isOnTransitionTimeline = false; // the clip is on the timeline of a transition
    bool startsWithEvent = false;        // the instrument starts with the event, wherever the timeline begins
    bool isTimeLocked = false;           // the instrument is cut off where its clip ends

    bool hasConditions = false;
    bool areConditionsMet = false; // only used for an instrument without a clip; see also Visit::areConditionsMet

    // One visit of the timeline to the instrument's clip: from when the cursor enters the clip until the cursor leaves
    // the clip. All times are on the event's clock.
    struct Visit
    {
        static constexpr ClockTime kEndUnknown = UINT64_MAX; // the value of `end` while no end is scheduled
        ClockTime begin = 0, end = 0;
        // The clock that belongs to the start of the clip. If the cursor has entered the clip in the middle, this clock
        // lies before `begin`, and can be below 0.
        int64_t clipStartClock = 0;
        bool areConditionsMet = false; // if so, the instrument was started in this visit
        // When the timeline halted in the clip, the instrument had already ended. So the instrument doesn't start again
        // after the halt.
        bool wasOverAtHalt = false;
        // When the timeline halted in the clip, the instrument was playing. So the instrument continues after the halt,
        // whatever its probability is.
        bool wasPlayingAtHalt = false;
        // How much of the instrument's start delay was left at the halt, in clocks. The rest of the delay passes after
        // the halt.
        ClockTime remainingDelay = 0;
    };
    // During a transition an instrument can be active twice: in the section that the timeline leaves (kSourceSlot), and
    // in the one that plays next (kMainSlot). Each Slot has the state for one of these sections.
    struct Slot
    {
        // The latest visit, and the one before it. The timeline is scheduled ahead, so even the previous visit can
        // still be playing.
        Visit visit, previous;
        bool wasStoppedByConditions = false; // the instrument was stopped during the latest visit
        ClockTime movedToSourceAt = 0;       // in kSourceSlot: when the transition moved this state here from kMainSlot
        // Whether the timeline is in the clip, and no end of the visit is scheduled yet.
        bool isActive() const { return visit.end == Visit::kEndUnknown; }
    };
    Slot slots[2]; // indexed by TimelineSlot
    // Whether the instrument is active in at least one of the two sections.
    bool isActive() const { return slots[kMainSlot].isActive() || slots[kSourceSlot].isActive(); }
    bool mayPlayIn(const Visit &visit) const { return !hasConditions || visit.areConditionsMet; }
};

// The triggers of one event, and all instruments that they have started.
class Triggers : public ListNode<Triggers>
{
public:
    // `outer`: the triggers of the event that this event is nested in, or null.
    Triggers(PlaybackCore &core, EventContext &event, Triggers *outer);
    ~Triggers();

    // The instruments that play or are scheduled.
    InstrumentInstanceManager &timeLocked() { return mManagers[0]; } // end with their clip
    InstrumentInstanceManager &triggered() { return mManagers[1]; }  // play to their own end
    const InstrumentInstanceManager &timeLocked() const { return mManagers[0]; }
    const InstrumentInstanceManager &triggered() const { return mManagers[1]; }
    std::span<InstrumentInstanceManager, 2> managers() { return mManagers; }
    InstrumentInstanceManager &managerOf(const TriggerState &trigger) { return mManagers[!trigger.isTimeLocked]; }
    ZIRK_RESULT update(ClockTime now, ClockTime horizon);
    ZIRK_RESULT fadeOut(bool exceptReleasing); // see InstrumentInstance::fadeOut
    void clear();                              // destroys all instruments

    // --- The event is created, starts and stops.
    ZIRK_RESULT addClips(const TimelineModel &timeline); // creates a trigger for each instrument that has a clip
    ZIRK_RESULT prepareStart(); // creates the triggers of the instruments that start with the event
    ZIRK_RESULT start();        // starts these instruments
    void reset();               // called when the event has stopped

    // --- For parameters. The first function is called when a parameter has changed on which the instrument's
    // conditions depend. If they are met now, the instrument starts as soon as possible, or on its grid. Otherwise it
    // stops at `clock`; 0: now.
    ZIRK_RESULT reevaluate(const ZIRK_GUID &instrument, ClockTime clock);
    ZIRK_RESULT reevaluateAll(ClockTime clock); // called when an event with the flag StopsByConditions is stopped

    // --- For the timeline. The trigger of an instrument is active while the timeline is in the instrument's clip.
    // Conditions on parameters may still keep the instrument silent.
    //
    // Called when the timeline enters the instrument's clip. Starts the instrument with `scheduler`, which knows the
    // position and the clock of the start.
    ZIRK_RESULT enterClip(const ZIRK_GUID &instrument, const Scheduler &scheduler, bool isTimeLocked,
                          TimelineSlot slot);
    // Called when the timeline leaves the instrument's clip at `clock`. Stops the instrument at this clock.
    ZIRK_RESULT leaveClip(const ZIRK_GUID &instrument, ClockTime clock, bool isTimeLocked, TimelineSlot slot);
    bool isInClip(const ZIRK_GUID &instrument) const;
    // Called after a start at or after the end of the timeline. Plays the triggered sounds that last longer than their
    // clips, from the position that they would have reached by now.
    ZIRK_RESULT continueSoundsAfterEnd();
    // Called by a seek that is heard at `clock`. Cancels the timeline's instruments that were to begin after `clock`.
    // Instruments that were to end after `clock` now end at `clock`.
    ZIRK_RESULT truncateAt(ClockTime clock);
    // Called by a seek, before truncateAt. Cancels all ends that were planned for a time after `clock`, because an
    // instrument continues to play if its clip contains the new position.
    ZIRK_RESULT cancelPlannedEnds(ClockTime clock);
    // Called when the timeline of the root event has jumped, so that its musical grid has moved. Instruments that wait
    // for a grid point, also in nested events, are moved to a point of the new grid.
    ZIRK_RESULT moveToNewGrid();
    // Stops all time-locked instruments at `clock`, because the timeline halts there (`isHalt`) or jumps.
    ZIRK_RESULT stopTimeLocked(ClockTime clock, bool isHalt);
    // Cancels a halt that was planned for `clock`. Instruments that were to be cut off there continue to play. Does
    // nothing if the mixer may have reached the halt already.
    void cancelHalt(ClockTime clock);
    // Called when a transition begins at `clock`. Instruments that are playing move to kSourceSlot, and the transition
    // may fade them out.
    void enterTransition(ClockTime clock);

    // --- Live update. The timeline is updated after the first and before the second call. `oldEvent` is null if the
    // event's own model hasn't changed.
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);
    ZIRK_RESULT finishHotswap(const EventModel *oldEvent);

private:
    TriggerState *find(const ZIRK_GUID &instrument) const { return mTriggersByInstrument.get(instrument); }
    ZIRK_RESULT getOrCreate(const ZIRK_GUID &instrument, TriggerState **trigger);
    bool mayStart() const; // whether isScheduling is true for this event and all events around it
    bool areConditionsMetIn(const TriggerState::Visit &visit, const TriggerState &trigger) const;
    ZIRK_RESULT reevaluate(TriggerState &trigger, ClockTime clock);
    ZIRK_RESULT reevaluateVisits(TriggerState &trigger, TimelineSlot slot, ClockTime clock);
    ZIRK_RESULT reevaluateBegunVisits(ClockTime now);
    ZIRK_RESULT startDuringVisit(TriggerState &trigger, TimelineSlot slot, const TriggerState::Visit &visit,
                                 ClockTime clock);
    ZIRK_RESULT stopInstruments(TriggerState &trigger, ClockTime clock, TimelineSlot slot, bool forceCancel);
    ZIRK_RESULT startNewInstruments(const EventModel &oldEvent);
    ZIRK_RESULT cutInstruments(const ZIRK_GUID &instrument); // as soon as they can fade out

    PlaybackCore &mCore;
    EventContext &mEvent;
    Triggers *const mOuter;
    IntrusiveList<Triggers> mNested; // of the events that play in this one
    InstrumentInstanceManager mManagers[2];
    Map<ZIRK_GUID, TriggerState *> mTriggersByInstrument;
    IntrusiveList<TriggerState> mTriggers; // owned
    // When the next visit to a clip begins whose instrument has conditions; UINT64_MAX: none is scheduled.
    ClockTime mNextConditionalVisit = UINT64_MAX;
};
