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

    struct Slot
    {
        bool isActive = false;
        bool wasStopped = false;     // by its conditions, while it was active
        int64_t timeLockedStart = 0; // the clock where its place begins, which may be older than all clocks
        // The timeline is planned ahead: it comes to the place then, and has left it by the end, once that is known.
        ClockTime begin = 0, end = 0;
        bool isWantedAt(ClockTime clock) const { return isActive || end > clock; }
    };
    Slot slots[2]; // by TimelineSlot
    bool isActive() const { return slots[kMainSlot].isActive || slots[kLeavingSlot].isActive; }
};
