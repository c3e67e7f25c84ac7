// Decides when an event plays one of its instruments. A TriggerState knows whether the timeline is in the instrument's
// clip, whether the instrument's conditions are met, and which instances are playing.
#pragma once
#include "container/intrusivelist.h"
#include "instrument/eventcontext.h"
#include "model/instrument.h"

struct InTrigger; // tag of the list TriggerState::instances

struct TriggerState : ListNode<TriggerState>
{
    explicit TriggerState(const InstrumentModel &instrument) : model(&instrument) {}

    const SharedPtr<const InstrumentModel> model;
    IntrusiveList<InstrumentInstance, InTrigger> instances; // started by this trigger, oldest first
    int instanceCount = 0;                                  // instances that have neither ended nor been cut off
    ClockTime unquantizedStart = 0; // when the latest instance would have begun without quantization

    bool isOnTimeline = false;           // the instrument has a clip on the event's timeline or in a transition
    bool isOnTransitionTimeline = false; // the clip is on the timeline of a transition
    bool startsWithEvent = false;        // the instrument starts with the event, wherever the timeline begins
    bool isTimeLocked = false;           // the instrument is cut off where its clip ends

    bool hasConditions = false;
    // Already true shortly before the timeline enters the clip, if the conditions are met there.
    bool areConditionsMet = false;
    bool mayPlay() const { return !hasConditions || areConditionsMet; }

    // One visit of the timeline to the instrument's clip: from when the cursor enters the clip until the cursor leaves
    // the clip. All times are on the event's clock.
    struct Visit
    {
        static constexpr ClockTime kEndUnknown = UINT64_MAX; // the value of `end` while no end is scheduled
        ClockTime begin = 0, end = 0;
        // The clock that belongs to the start of the clip. If the cursor has entered the clip in the middle, this clock
        // lies before `begin`, and can be below 0.
        int64_t clipStartClock = 0;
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
        // Whether one of the two visits ends after that clock.
        bool lastsBeyond(ClockTime clock) const { return std::max(visit.end, previous.end) > clock; }
    };
    Slot slots[2]; // indexed by TimelineSlot
    // Whether the instrument is active in at least one of the two sections.
    bool isActive() const { return slots[kMainSlot].isActive() || slots[kSourceSlot].isActive(); }
};
