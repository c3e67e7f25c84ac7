// What an event keeps for each instrument that it may play: whether timeline and conditions ask for it, and its
// instances.
#pragma once
#include "container/intrusivelist.h"
#include "instrument/eventcontext.h"
#include "model/instrument.h"

struct InTrigger;

struct TriggerState : ListNode<TriggerState>
{
    explicit TriggerState(const InstrumentModel &instrument) : model(&instrument) {}

    const SharedPtr<const InstrumentModel> model;
    IntrusiveList<InstrumentInstance, InTrigger> instances; // started by this trigger, oldest first
    int instanceCount = 0;                                  // instances that have not ended
    ClockTime unquantizedStart = 0;                         // start of the last instance, before it was moved to a grid

    bool isOnTimeline = false;           // the instrument stands on the event's timeline or in a transition
    bool isOnTransitionTimeline = false; // on the timeline of a transition
    bool startsWithEvent = false;        // wherever the timeline is
    bool isTimeLocked = false;           // the instrument ends where its place on the timeline ends

    bool hasConditions = false;
    bool areConditionsMet = false;
    bool mayPlay() const { return !hasConditions || areConditionsMet; }

    // The time from when the timeline enters the instrument's place until it leaves that place.
    struct Visit
    {
        static constexpr ClockTime kEndUnknown = UINT64_MAX; // the end is not known yet
        ClockTime begin = 0, end = 0;
        int64_t clipStart = 0; // clock at which the place begins; below 0 if that was before the mixer began
        // Whether the instrument was already over when the timeline halted here. Then it doesn't start again after the
        // halt.
        bool hadEnded = false;
        // Whether the instrument had an instance at the halt. Then it plays on after the halt, whatever its probability
        // is.
        bool hadInstance = false;
        ClockTime remainingDelay = 0; // what was left of the instrument's start delay at the halt
    };
    struct Slot
    {
        Visit visit, previous;               // planned ahead: even the previous visit may not be over
        bool wasStoppedByConditions = false; // by the conditions, while the instrument was active
        ClockTime movedAt = 0;               // clock at which a transition has moved it to kSourceSlot
        bool isActive() const { return visit.end == Visit::kEndUnknown; }
        bool lastsBeyond(ClockTime clock) const { return std::max(visit.end, previous.end) > clock; }
    };
    Slot slots[2]; // by TimelineSlot
    bool isActive() const { return slots[kMainSlot].isActive() || slots[kSourceSlot].isActive(); }
};
