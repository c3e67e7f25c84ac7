// A limit on how many event instances play: those of one event, or all that play through a bus. They are counted when
// another one begins.
#pragma once
#include "event/eventinstance.h"
#include "model/bus.h"

// Whether `a` is more important than `b` in a stealing mode. Among equals the one that started last is.
bool isMoreImportant(uint32_t stealingMode, EventInstance &a, EventInstance &b);

class EventLimit
{
public:
    EventLimit() = default;
    // `eachRival` calls a step with each event that counts. The step may start and end other events; nested ones may be
    // destroyed at once.
    template <class Rivals> static EventLimit measure(int32_t maximum, uint32_t stealingMode, Rivals eachRival);

    bool isReached() const { return mCount >= mMaximum; }
    // How many events are too many once `coming` others have started.
    int excess(int coming) const { return mCount + coming - std::max(mMaximum, 0); }
    // The event that has to stop for a new one; null if none has to.
    EventInstance *victim() const { return isReached() ? mLeastImportant : nullptr; }
    // Whether the limit lets this event begin.
    bool admits(EventInstance &event) const;

private:
    EventLimit(int32_t maximum, uint32_t stealingMode) : mMaximum(maximum), mMode(stealingMode) {}
    bool steals() const { return mMode >= StealingMode_Oldest && mMode <= StealingMode_Furthest; }
    void count(EventInstance &event)
    {
        ++mCount;
        if (steals() && (!mLeastImportant || isMoreImportant(mMode, *mLeastImportant, event)))
            mLeastImportant = &event;
    }

    int32_t mMaximum = kUnlimited;
    uint32_t mMode = StealingMode_None;
    int mCount = 0;
    EventInstance *mLeastImportant = nullptr;
};

// The first bus on the way of a starting event to the master bus where others would have to stop for it.
struct FullBus
{
    const BusInstance *bus = nullptr;
    EventLimit limit;
};

// Before the quietest event is chosen, the level of those that have moved in this frame is estimated anew. That may
// call the host, who may start, stop and move events, so they are counted again afterwards.
template <class Rivals> EventLimit EventLimit::measure(int32_t maximum, uint32_t stealingMode, Rivals eachRival)
{
    const auto countAll = [&]
    {
        EventLimit limit(maximum, stealingMode);
        eachRival([&](EventInstance &event) { limit.count(event); });
        return limit;
    };
    const EventLimit limit = countAll();
    if (!limit.isReached() || stealingMode != StealingMode_Quietest)
        return limit;
    bool hasChanged = false;
    eachRival(
        [&](EventInstance &event)
        {
            hasChanged |= !event.isAudibilityCurrent();
            event.updateAudibility();
        });
    return hasChanged ? countAll() : limit;
}

// Stops as many events as the limit requires before `coming` others start, which are heard in so many mixer samples.
// Each stop calls the host, so `measure` counts anew.
template <class Measure> ZIRK_RESULT makeRoom(int coming, EventLimit limit, Measure measure, double samples = 0)
{
    for (int left = limit.excess(coming); left > 0 && limit.victim(); --left)
    {
        ZIRK_TRY(limit.victim()->stopForRival(samples));
        if (left > 1)
            limit = measure();
    }
    return ZIRK_OK;
}
template <class Measure> ZIRK_RESULT makeRoom(int coming, Measure measure, double samples = 0)
{
    return makeRoom(coming, measure(), measure, samples);
}
