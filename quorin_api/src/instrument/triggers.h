// A trigger decides when an event plays one of its instruments. If the instrument has a clip, it starts when the
// timeline enters the clip. A time-locked instrument is cut off at the end of the clip, a triggered one plays to its
// own end. Instruments without a clip start with the event, if they are in EventModel::mInstruments. All others start
// and stop only by their conditions. Conditions of instruments with a clip must be met, too.
//
// The timeline is scheduled some way ahead. So each trigger has a list of visits: the scheduled stays of the timeline
// in the instrument's clip. Each instance of the instrument belongs to one visit. A halt, a seek, a transition or a
// changed condition changes visits, and their instances follow.
#pragma once
#include "instrument/instrument.h"

#include <span>

class Scheduler;
struct TriggerRecord;

// One stay of the timeline in the clip of an instrument, from when the cursor enters the clip until it leaves the clip.
// An instrument without a clip has a single visit, which lasts as long as the event plays. All times are on the event's
// clock.
struct Visit
{
    static constexpr ClockTime kEndUnknown = UINT64_MAX; // the value of `end` while no end is scheduled
    ClockTime begin = 0, end = kEndUnknown;
    // The clock that belongs to the start of the clip. If the cursor has entered the clip in the middle, this clock
    // lies before `begin`, and can be below 0.
    int64_t clipStartClock = 0;
    bool isTimeLocked = false; // the instrument is cut off where the clip ends
    TimelineSlot slot = kMainSlot;
    ClockTime movedToSourceAt = 0; // in kSourceSlot: when a transition moved the visit here from kMainSlot; 0: never
    bool endsAtHalt = false;       // the timeline halts in the clip at `end`
    bool areConditionsMet = false; // when they were last evaluated. Each change starts or stops the instrument
    int number = 0;                // the instances that belong to this visit have the same InstrumentInstance::mVisit
};

// One trigger.
struct TriggerState : ListNode<TriggerState>
{
    explicit TriggerState(const InstrumentModel &instrument) : model(&instrument) {}

    const SharedPtr<const InstrumentModel> model;
    DynamicArray<Visit> visits; // those that are not over yet, in the order in which they were scheduled
    int visitCount = 0;         // the number of the latest visit
    int latestStartedVisit = 0; // the number of the visit to which the latest instance belongs
    // Returns the visit whose end is not scheduled yet, or null. Each slot can have one to a clip of each kind.
    Visit *openVisit(TimelineSlot slot, bool isTimeLocked);
    IntrusiveList<InstrumentInstance, InTrigger> instances; // started by this trigger, oldest first
    int countPlaying() const;                               // instances that have neither ended nor been cut off
    ClockTime unquantizedStart = 0; // when the latest instance would have begun without quantization

    bool hasClip = false; // the instrument has a clip on the event's timeline or in a transition
    bool hasConditions() const { return !model->mConditions.isEmpty(); }

    // What a time-locked instrument was doing when the timeline halted in its clip. It continues after the halt.
    struct Halt
    {
        int64_t clocksIntoClip = INT64_MAX; // how far the timeline was in the clip; INT64_MAX: there was no halt
        bool wasOver = false;               // the instrument had ended, so it doesn't start again
        bool wasPlaying = false;            // the instrument continues, whatever its probability is
        ClockTime remainingDelay = 0;       // how much of its start delay was left
    };
    Halt halt;
};

// The triggers of one event, and all instruments that they have started.
class Triggers
{
public:
    Triggers(PlaybackCore &core, EventContext &event);
    ~Triggers();

    // The instruments that play or are scheduled.
    InstrumentInstanceManager &timeLocked() { return mManagers[0]; } // end with their clip
    InstrumentInstanceManager &triggered() { return mManagers[1]; }  // play to their own end
    const InstrumentInstanceManager &timeLocked() const { return mManagers[0]; }
    const InstrumentInstanceManager &triggered() const { return mManagers[1]; }
    std::span<InstrumentInstanceManager, 2> managers() { return mManagers; }
    InstrumentInstanceManager &managerOf(const Visit &visit) { return mManagers[!visit.isTimeLocked]; }
    ZIRK_RESULT update(ClockTime now, ClockTime horizon);
    ZIRK_RESULT fadeOut(bool exceptReleasing); // see InstrumentInstance::fadeOut
    void clear();                              // destroys all instruments

    // --- The event is created, starts and stops.
    ZIRK_RESULT addClips(const TimelineModel &timeline); // creates a trigger for each instrument that has a clip
    ZIRK_RESULT start(); // starts the instruments that start with the event, wherever the timeline begins
    void reset();        // called when the event has stopped

    // --- For parameters. The first function is called when a parameter has changed on which the instrument's
    // conditions depend. If they are met now, the instrument starts as soon as possible, or on its grid. Otherwise it
    // stops at `clock`; 0: now.
    ZIRK_RESULT reevaluate(const ZIRK_GUID &instrument, ClockTime clock);
    ZIRK_RESULT reevaluateAll(ClockTime clock); // called when an event with the flag StopsByConditions is stopped

    // --- For the timeline. These functions schedule visits. The instances follow, unless conditions on parameters keep
    // the instrument silent.
    //
    // Called when the timeline enters a clip. Starts the clip's instrument with `scheduler`, which knows the position
    // and the clock of the start.
    ZIRK_RESULT enterClip(const TriggerRecord &clip, Scheduler scheduler, TimelineSlot slot);
    // Called when the timeline leaves a clip at `clock`. Stops the clip's instrument at this clock.
    ZIRK_RESULT leaveClip(const TriggerRecord &clip, ClockTime clock, TimelineSlot slot);
    // Whether the clip's instrument has started since the timeline entered the clip, but doesn't play any more.
    bool hasEnded(const TriggerRecord &clip, TimelineSlot slot) const;
    // Takes back a call of leaveClip for a `clock` that is not heard yet. The instrument continues to play.
    void cancelLeave(const TriggerRecord &clip, ClockTime clock);
    // Called when a transition begins at `clock`. Instruments that are playing move to kSourceSlot, and the transition
    // may fade them out.
    void enterTransition(ClockTime clock);
    // The timeline halts at `clock`. Stops all time-locked instruments there.
    ZIRK_RESULT halt(ClockTime clock);
    // Cancels a halt that was planned for `clock`. Instruments that were to be cut off there continue to play. Does
    // nothing if the mixer may have reached the halt already.
    void cancelHalt(ClockTime clock);
    // The timeline seeks to `position` at `clock`, and nothing that was scheduled for later happens. Only triggered
    // instruments whose clip contains the new position continue to play.
    ZIRK_RESULT seek(Ticks position, ClockTime clock);
    // Called after a start at or after the end of the timeline. Plays the triggered sounds that last longer than their
    // clips, from the position that they would have reached by now.
    ZIRK_RESULT continueSoundsAfterEnd();

    // --- Live update. The timeline is updated after the first and before the second call. `oldEvent` is null if the
    // event's own model hasn't changed.
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);
    ZIRK_RESULT finishHotswap(const EventModel *oldEvent);

private:
    TriggerState *find(const ZIRK_GUID &instrument) const { return mTriggersByInstrument.get(instrument); }
    ZIRK_RESULT getOrCreate(const ZIRK_GUID &instrument, TriggerState **trigger);
    ZIRK_RESULT addVisit(TriggerState &trigger, Visit &visit); // also gives the visit its number
    ZIRK_RESULT startWithEvent(const ZIRK_GUID &instrument);
    bool mayStart() const; // whether isScheduling is true for this event and all events around it
    // Whether the conditions are met at `clock`; 0: now.
    bool areConditionsMet(const TriggerState &trigger, ClockTime clock = 0) const;
    ZIRK_RESULT reevaluate(TriggerState &trigger, ClockTime clock);
    ZIRK_RESULT reevaluateBegunVisits(ClockTime now);
    // The clock from which on a change of the conditions applies. `clock`: when the change can be heard; 0: now.
    ClockTime changeClockFor(ClockTime clock) const;
    ZIRK_RESULT startDuringVisit(TriggerState &trigger, const Visit &visit, ClockTime clock);
    // Starts the instrument in a visit. Also schedules its stop, if the end of the visit is known. Starts and stops may
    // call the host, and a call of the host may change TriggerState::visits. So the next two functions get copies.
    ZIRK_RESULT startInVisit(TriggerState &trigger, Visit visit, const Scheduler &scheduler);
    // Stops the instances of a visit at `clock`, or earlier if they were to end earlier. Time-locked instances play
    // their release, or are cut off if they have none. A release that is already planned begins when it was planned,
    // even if `clock` is earlier. Triggered instances play to their own end. `cancelsStarts`: even triggered instances
    // are cancelled if they have not begun by `clock`.
    ZIRK_RESULT stopInstances(TriggerState &trigger, Visit visit, ClockTime clock, bool cancelsStarts);
    ZIRK_RESULT endAtSeek(TriggerState &trigger, ClockTime clock, bool isInTriggeredClip);
    bool continueAfterSeek(TriggerState &trigger, const Visit &visit, ClockTime clock, ClockTime firstCancelled);
    // Lets the instances of a visit continue that were to end at `clock` or later. Returns whether there were any.
    bool resumeInstances(TriggerState &trigger, const Visit &visit, ClockTime clock);
    ZIRK_RESULT cutInstruments(const ZIRK_GUID &instrument); // as soon as they can fade out

    PlaybackCore &mCore;
    EventContext &mEvent;
    InstrumentInstanceManager mManagers[2];
    Map<ZIRK_GUID, TriggerState *> mTriggersByInstrument;
    IntrusiveList<TriggerState> mTriggers; // owned
    // When the next visit to a clip begins whose instrument has conditions; UINT64_MAX: none is scheduled.
    ClockTime mNextConditionalVisit = UINT64_MAX;
};
