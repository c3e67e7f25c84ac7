// All instances of one event, and the limit on how many of them play.
#pragma once
#include "container/sparsearray.h"
#include "event/eventlimit.h"

// When an instance is heard, in samples of the mixer from now on. To ask for that takes a walk through its groups.
struct EventSpan
{
    EventInstance *event;
    double start, end;
};

class EventContainer : public SparseItem
{
public:
    static constexpr ClockTime kNeverStarted = UINT64_MAX;

    EventContainer(PlaybackSystem &system, const EventModel &model) : mSystem(system), mModel(model) {}
    ~EventContainer();

    bool isFull() const;
    // Whether the limit lets one more begin. `makesRoomOnBus`: what goes for it plays through the same bus.
    bool mayStart(EventInstance &event, bool *makesRoomOnBus);
    ZIRK_RESULT onStarted(EventInstance &event); // stops those that must make room
    void onStopped(EventInstance &event);
    ZIRK_RESULT update();
    ZIRK_RESULT cacheClocks();
    // Above the limit the least audible ones go on unheard.
    ZIRK_RESULT refreshVirtualEvents();
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup); // the limit may have changed

    const EventModel &eventModel() const { return mModel; }
    IntrusiveList<EventInstance> mInstances; // owned, but for nested ones
    int mInstanceCount = 0;
    SparseArray<EventInstance> mPlaying; // in the order of their starts
    ClockTime mLastStartClock = kNeverStarted;
    bool mIsLeaving = false; // with its model: no instance comes any more

private:
    static bool counts(EventInstance &event);
    EventLimit limitFor(double start, double end);
    EventLimit limitFor(EventInstance &event) { return limitFor(event.samplesToStart(), event.samplesToEnd()); }
    bool willBeHeard(const EventSpan &span, std::span<const EventSpan> others) const;

    uint32_t mStops = 0; // so many have left mPlaying
    PlaybackSystem &mSystem;
    const EventModel &mModel;
};
