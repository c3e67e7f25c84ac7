// A limit on how many event instances play: the instances of one event, or all events that play through a bus. When the
// limit is reached, its stealing mode decides what happens: the new event doesn't start, another one stops (the oldest,
// the quietest or the one that is furthest away), or the least audible events become virtual (muted). The events that
// count for a limit are called rivals. The rivals are counted each time another event is about to start.
#pragma once
#include "event/eventinstance.h"
#include "model/bus.h"

// Whether `a` is more important than `b`, judged by the stealing mode. If the mode finds no difference, the event that
// started later is more important.
bool isMoreImportant(uint32_t stealingMode, EventInstance &a, EventInstance &b);

// The limit of an event or a bus, with the number of its rivals at the moment when they were counted.
class EventLimit
{
public:
    EventLimit() = default;
    // Counts the rivals. `maximum`: how many events may play. `stealingMode`: a StealingMode.
    // `forEachRival` takes a function, and calls it with each event that counts. This function may start and end
    // events, and may thereby destroy nested events. `forEachRival` must not visit the destroyed events afterwards.
    template <class Rivals> static EventLimit countRivals(int32_t maximum, uint32_t stealingMode, Rivals forEachRival);

    bool isReached() const { return mRivalCount >= mMaximum; }
    // By how many events the limit is exceeded if `newEvents` more events start.
    int excess(int newEvents) const { return mRivalCount + newEvents - std::max(mMaximum, 0); }
    // The event that has to stop when a new one starts. Null if there is still room, or if the limit may stop none of
    // the events.
    EventInstance *victim() const { return isReached() ? mLeastImportant : nullptr; }
    // Whether the limit lets this event start.
    bool admits(EventInstance &event) const;

private:
    EventLimit(int32_t maximum, uint32_t stealingMode) : mMaximum(maximum), mStealingMode(stealingMode) {}
    // Whether the limit stops a playing event to make room for a new one.
    bool steals() const { return mStealingMode >= StealingMode_Oldest && mStealingMode <= StealingMode_Furthest; }
    void addRival(EventInstance &event)
    {
        ++mRivalCount;
        if (steals() && (!mLeastImportant || isMoreImportant(mStealingMode, *mLeastImportant, event)))
            mLeastImportant = &event;
    }

    int32_t mMaximum = kUnlimited;
    uint32_t mStealingMode = StealingMode_None;
    int mRivalCount = 0;
    EventInstance *mLeastImportant = nullptr; // the rival to stop first; null if the limit stops no events
};

// When an event is about to start, this describes the first bus that has reached its limit, on the way from the event
// to the master bus.
struct FullBus
{
    const BusInstance *bus = nullptr; // null if all buses have room
    EventLimit limit;
};

// If the limit stops the quietest event, the levels of all rivals must be up to date. An estimate may call the host,
// which may start, stop and move events. So the rivals are counted afterwards.
template <class Rivals> EventLimit EventLimit::countRivals(int32_t maximum, uint32_t stealingMode, Rivals forEachRival)
{
    if (stealingMode == StealingMode_Quietest)
        forEachRival([](EventInstance &event) { event.updateAudibility(); });
    EventLimit limit(maximum, stealingMode);
    forEachRival([&](EventInstance &event) { limit.addRival(event); });
    return limit;
}

// Stops events until the limit has room for `newEvents` more events, which will be heard in `samplesUntilHeard` mixer
// samples. Each stop calls the host, which may start or stop other events. So `countRivals` counts the events again
// before the next stop.
template <class CountRivals>
ZIRK_RESULT makeRoom(int newEvents, EventLimit limit, CountRivals countRivals, double samplesUntilHeard = 0)
{
    for (int eventsToStop = limit.excess(newEvents); eventsToStop > 0 && limit.victim(); --eventsToStop)
    {
        ZIRK_TRY(limit.victim()->stopForOtherEvent(samplesUntilHeard));
        if (eventsToStop > 1)
            limit = countRivals();
    }
    return ZIRK_OK;
}
template <class CountRivals> ZIRK_RESULT makeRoom(int newEvents, CountRivals countRivals, double samplesUntilHeard = 0)
{
    return makeRoom(newEvents, countRivals(), countRivals, samplesUntilHeard);
}
