// Compares events when a limit allows only some of them to play, and applies the limits of buses.
#include "event/eventlimit.h"
#include "event/playbacksystem.h"
#include "playback/bus.h"

bool isMoreImportant(uint32_t stealingMode, EventInstance &a, EventInstance &b)
{
    if (stealingMode == StealingMode_Furthest && a.position().listenerDistance() != b.position().listenerDistance())
        return a.position().listenerDistance() < b.position().listenerDistance();
    if (stealingMode == StealingMode_Virtualize)
    {
        if (a.isParentSilent() != b.isParentSilent())
            return b.isParentSilent();
        if (a.audibilityWithoutSideChains() != b.audibilityWithoutSideChains())
            return a.audibilityWithoutSideChains() > b.audibilityWithoutSideChains();
    }
    if (stealingMode == StealingMode_Quietest && a.audibility() != b.audibility())
        return a.audibility() > b.audibility();
    // The difference is correct even if the counter has started again at 0.
    return int32_t(a.startCounter() - b.startCounter()) > 0;
}

bool EventLimit::admits(EventInstance &event) const
{
    if (!isReached() || mStealingMode == StealingMode_Virtualize)
        return true;
    if (!mLeastImportant || mMaximum <= 0)
        return false;
    if (mStealingMode == StealingMode_Quietest)
        return mLeastImportant->audibility() <= event.audibility();
    return mStealingMode != StealingMode_Furthest ||
           mLeastImportant->position().listenerDistance() >= event.position().listenerDistance();
}

// --- Buses.

EventLimit PlaybackSystem::limitOf(const BusInstance &bus, const EventInstance *startingEvent)
{
    const BusModel &model = bus.busModel();
    if (model.mMaxPolyphony == kUnlimited) // so there is no need to count the events
        return {};
    const auto forEachRival = [&](auto step)
    {
        // `step` can't destroy these events: root events are only destroyed at the end of a pass.
        LocalArray<EventInstance *, 64> events;
        eachEventThrough(bus, [&](EventInstance &event) { events.pushBack(&event); });
        for (EventInstance *event : events)
            if (event != startingEvent && event->countsOnBuses())
                step(*event);
    };
    return EventLimit::countRivals(model.mMaxPolyphony, model.mStealingMode, forEachRival);
}

// Whether all buses between the event and the output let the event start. `fullBus` describes the first one that has
// reached its limit.
bool EventInstance::mayStartOnBuses(FullBus &fullBus)
{
    for (const BusInstance *bus = mInputBus; bus; bus = bus->output())
        if (const EventLimit limit = mSystem.limitOf(*bus, this); limit.isReached())
        {
            fullBus = {bus, limit};
            // An event that stops to make room on this bus also makes room on the buses that follow. Unlike the limit
            // of an event, a bus whose oldest event stops lets any event start, and so does a bus with an unknown
            // stealing mode.
            const uint32_t mode = bus->busModel().mStealingMode;
            return mode == StealingMode_Oldest || mode > StealingMode_Furthest || limit.admits(*this);
        }
    return true;
}

// mayStartOnBuses has already counted the events of `fullBus`.
ZIRK_RESULT EventInstance::makeRoomOnBuses(const FullBus &fullBus)
{
    for (const BusInstance *bus = mInputBus; bus; bus = bus->output())
    {
        const auto countRivals = [&] { return mSystem.limitOf(*bus, this); };
        ZIRK_TRY(makeRoom(/*newEvents*/ 1, bus == fullBus.bus ? fullBus.limit : countRivals(), countRivals));
    }
    return ZIRK_OK;
}
