// A limit on how many events play: on those of one event, or on all that lead through a bus. Who counts is seen when
// another one begins.
#pragma once
#include "event/eventinstance.h"
#include "model/bus.h"

// As a stealing mode sees it. Among equals the one that started last.
bool isMoreImportant(uint32_t stealingMode, EventInstance &a, EventInstance &b);

class EventLimit
{
public:
    EventLimit() = default;
    // `eachRival` calls a step with each event that counts. The step may start and end others, nested ones at once.
    template <class Rivals> static EventLimit measure(int32_t most, uint32_t stealingMode, Rivals eachRival);

    bool isReached() const { return mCount >= mMost; }
    // So many are too many when others come.
    int excess(int coming) const { return mCount + coming - std::max(mMost, 0); }
    // Who has to go for another one; null where nobody has to.
    EventInstance *victim() const { return isReached() ? mLeast : nullptr; }
    // Does it let this one begin?
    bool admits(EventInstance &event) const;

private:
    EventLimit(int32_t most, uint32_t stealingMode) : mMost(most), mMode(stealingMode) {}
    bool steals() const { return mMode >= StealingMode_Oldest && mMode <= StealingMode_Furthest; }
    void count(EventInstance &event)
    {
        ++mCount;
        if (steals() && (!mLeast || isMoreImportant(mMode, *mLeast, event)))
            mLeast = &event;
    }

    int32_t mMost = kUnlimited;
    uint32_t mMode = StealingMode_None;
    int mCount = 0;
    EventInstance *mLeast = nullptr; // important
};

// The first bus on the way of an event that starts where others would have to go.
struct FullBus
{
    const BusInstance *bus = nullptr;
    EventLimit limit;
};

// What has moved in this frame is brought up to date before it is compared. That may call the host, who may start, stop
// and move others, so who counts is seen anew behind it.
template <class Rivals> EventLimit EventLimit::measure(int32_t most, uint32_t stealingMode, Rivals eachRival)
{
    const auto countAll = [&]
    {
        EventLimit limit(most, stealingMode);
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

// Stops those that are too many for what comes in so many samples. Each stop calls the host, so `measure` gives the
// limit anew.
template <class Measure> ZIRK_RESULT makeRoom(int coming, EventLimit limit, Measure measure, double samples = 0)
{
    for (int left = limit.excess(coming); left > 0 && limit.victim(); --left)
    {
        ZIRK_TRY(limit.victim()->giveWay(samples));
        if (left > 1)
            limit = measure();
    }
    return ZIRK_OK;
}
template <class Measure> ZIRK_RESULT makeRoom(int coming, Measure measure, double samples = 0)
{
    return makeRoom(coming, measure(), measure, samples);
}
