// What an event keeps for each instrument that it may play: who wants to hear it now, and how often it plays.
#pragma once
#include "container/intrusivelist.h"
#include "instrument/stage.h"
#include "model/instrument.h"

struct InTrigger;

struct TriggerState : ListNode<TriggerState>
{
    explicit TriggerState(const InstrumentModel &instrument) : model(&instrument) {}

    const Held<const InstrumentModel> model;
    IntrusiveList<InstrumentInstance, InTrigger> instances; // that were started here, oldest first
    int instanceCount = 0;                                  // of them that have not ended
    ClockTime wantedStart = 0;                              // of the last one, before it went on a grid

    bool isOnTimeline = false;    // it stands on the event's timeline or in a transition
    bool isInTransition = false;  // the latter
    bool startsWithEvent = false; // wherever the timeline is
    bool isTimeLocked = false;    // it ends where its place on the timeline ends

    bool hasConditions = false;
    bool areConditionsMet = false;
    bool mayPlay() const { return !hasConditions || areConditionsMet; }

    // The timeline comes to the place, and has left it by the end.
    struct Visit
    {
        static constexpr ClockTime kOpen = UINT64_MAX; // the end is not known yet
        ClockTime begin = 0, end = 0;
        int64_t placeStart = 0;  // the clock where the place begins, which may be older than all clocks
        bool wasOver = false;    // a time-locked one had ended when the timeline halted there, and stays so
        bool wasBrought = false; // or chance had brought it, and it goes on behind that
        ClockTime wait = 0;      // with so much left of its delay
    };
    struct Slot
    {
        Visit visit, previous;   // it is planned ahead: neither of them may be over
        bool wasStopped = false; // by its conditions, while it was active
        ClockTime movedAt = 0;   // to the slot of what a transition leaves behind
        bool isActive() const { return visit.end == Visit::kOpen; }
        bool isWantedAt(ClockTime clock) const { return std::max(visit.end, previous.end) > clock; }
    };
    Slot slots[2]; // by TimelineSlot
    bool isActive() const { return slots[kMainSlot].isActive() || slots[kLeavingSlot].isActive(); }
};
