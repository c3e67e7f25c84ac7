// All instances of one event, and the limit on how many of them play.
#pragma once
#include "container/sparsearray.h"
#include "event/eventlimit.h"

// The time span in which an instance is heard, in mixer samples from now. The values are kept here, because
// samplesUntilStart and samplesUntilEnd are slow: they walk through all parent groups of the event.
struct EventSpan
{
    EventInstance *event;
    double samplesUntilStart, samplesUntilEnd = 0;
    bool isVirtual = false; // whether the limit mutes the instance
};

class EventContainer : public SparseItem
{
public:
    static constexpr ClockTime kNeverStarted = UINT64_MAX;

    EventContainer(PlaybackSystem &system, const EventModel &model) : mSystem(system), mModel(model) {}
    ~EventContainer();

    bool isFull() const; // whether the maximum number of instances is playing
    // Whether the instance limit lets the event start. `makesRoomOnBus` is set to true if an instance that plays
    // through the same bus has to stop, so that the event can start. The event then needs no room on the buses.
    bool mayStart(EventInstance &event, bool *makesRoomOnBus);
    ZIRK_RESULT onStarted(EventInstance &event); // also stops other instances if the limit is exceeded
    void onStopped(EventInstance &event);
    // For a limit that makes events virtual: if more instances play than the limit allows, the least audible ones
    // become virtual. All others become real.
    ZIRK_RESULT refreshVirtualEvents();
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup); // applies the limit again, because it may have changed

    const EventModel &eventModel() const { return mModel; }
    IntrusiveList<EventInstance> mInstances;   // owned, except nested ones
    SparseArray<EventInstance> mPlaying;       // in the order in which they were started
    ClockTime mLastStartClock = kNeverStarted; // mixer clock of the latest start, for the cooldown
    bool mIsUnloading = false;                 // the event's model is being unloaded, so no new instances are created

private:
    // Counts the instances that play between the two times, which are in mixer samples from now.
    EventLimit limitFor(double samplesUntilStart, double samplesUntilEnd);
    EventLimit limitFor(EventInstance &event) { return limitFor(event.samplesUntilStart(), event.samplesUntilEnd()); }
    void chooseVirtualEvents(std::span<EventSpan> spans) const;
    bool willBeHeard(const EventSpan &span, std::span<const EventSpan> others) const;

    uint32_t mStopCount = 0;         // how many instances have been removed from mPlaying so far
    bool mIsSchedulingAhead = false; // limitFor schedules the instances ahead now
    PlaybackSystem &mSystem;
    const EventModel &mModel;
};
