#include "event/eventcontainer.h"
#include "event/playbacksystem.h"
#include "runtime/firstfailure.h"

EventContainer::~EventContainer()
{
    ZIRK_CHECK_TEXT(mInstances.isEmpty(), "isEmpty()");
}

// --- The limit. Those that are about to end have made room already.

bool EventContainer::counts(const EventInstance &event)
{
    return event.state() >= EventInstance::State::PreparingToStart && event.state() <= EventInstance::State::Releasing;
}

// Among equals the one that started last.
bool EventContainer::isMoreImportant(EventInstance &a, EventInstance &b) const
{
    const uint32_t mode = mModel.mStealingMode;
    if (mode == StealingMode_Furthest && a.listenerDistance() != b.listenerDistance())
        return a.listenerDistance() < b.listenerDistance();
    if (mode != StealingMode_Oldest && mode != StealingMode_Furthest &&
        a.estimatedAudibility() != b.estimatedAudibility())
        return a.estimatedAudibility() > b.estimatedAudibility();
    return int32_t(a.startCounter() - b.startCounter()) > 0;
}

EventInstance *EventContainer::findLeastImportant()
{
    EventInstance *least = nullptr;
    mPlaying.each(
        [&](EventInstance *event)
        {
            if (counts(*event) && (!least || isMoreImportant(*least, *event)))
                least = event;
        });
    return least;
}

bool EventContainer::mayStart(EventInstance &event, bool *makesRoomOnBus)
{
    *makesRoomOnBus = false;
    const uint32_t mode = mModel.mStealingMode;
    if (mode == StealingMode_Virtualize)
        return true;
    int active = 0;
    mPlaying.each([&](EventInstance *each) { active += counts(*each); });
    if (active < mModel.mMaxInstances)
        return true;
    EventInstance *victim = findLeastImportant();
    if (mode < StealingMode_Oldest || mode > StealingMode_Furthest || !victim || mModel.mMaxInstances <= 0)
        return false;
    if (mode == StealingMode_Quietest && victim->estimatedAudibility() > event.estimatedAudibility())
        return false;
    if (mode == StealingMode_Furthest && victim->listenerDistance() < event.listenerDistance())
        return false;
    *makesRoomOnBus = victim->inputBus() && victim->inputBus() == event.inputBus();
    return true;
}

ZIRK_RESULT EventContainer::onStarted(EventInstance &event)
{
    if (mModel.mStealingMode >= StealingMode_Oldest && mModel.mStealingMode <= StealingMode_Furthest)
    {
        int active = 0;
        mPlaying.each([&](EventInstance *each) { active += counts(*each); });
        for (; active >= mModel.mMaxInstances; --active)
            if (EventInstance *victim = findLeastImportant())
                ZIRK_TRY(victim->stop(StopMode_Quick));
    }
    const MemoryTracking::ThreadOwnerScope owner(nullptr); // these lists are nobody's in particular
    const bool isFirst = mPlaying.isEmpty();
    ZIRK_TRY(mPlaying.add(&event));
    return isFirst ? mSystem.mActiveContainers.add(this) : ZIRK_OK;
}

void EventContainer::onStopped(EventInstance &event)
{
    if (!mPlaying.contains(&event))
        return;
    mPlaying.remove(&event);
    ++mStops;
    if (mPlaying.isEmpty())
        mSystem.mActiveContainers.remove(this);
}

ZIRK_RESULT EventContainer::refreshVirtualEvents()
{
    if (mModel.mStealingMode != StealingMode_Virtualize)
        return ZIRK_OK;
    FirstFailure result;
    const int limit = std::max(mModel.mMaxInstances, 0);
    if (mPlaying.count() <= limit)
    {
        mPlaying.each(
            [&](EventInstance *event)
            {
                if (event->isVirtual())
                    result.note(event->setVirtual(false));
            });
        return result;
    }
    // A copy, as what starts or stops meanwhile changes the list: in the host's callbacks some may even go. It is kept,
    // so that a pass needs no memory.
    DynamicArray<EventInstance *> &byAudibility = mSystem.mScratch;
    ZIRK_TRY(byAudibility.removeAll());
    mPlaying.each([&](EventInstance *event) { byAudibility.pushBack(event); });
    std::sort(byAudibility.begin(), byAudibility.end(),
              [&](EventInstance *a, EventInstance *b) { return isMoreImportant(*a, *b); });
    const uint32_t stopsBefore = mStops;
    for (int i = byAudibility.count() - 1; i >= 0; --i)
        if (mStops == stopsBefore || mPlaying.contains(byAudibility[i]))
            result.note(byAudibility[i]->setVirtual(i >= limit));
    return result;
}

// --- The pass.

ZIRK_RESULT EventContainer::update()
{
    FirstFailure result;
    mPlaying.each([&](EventInstance *event) { result.note(event->update()); });
    return result;
}

ZIRK_RESULT EventContainer::cacheClocks()
{
    FirstFailure result;
    mPlaying.each([&](EventInstance *event) { result.note(event->cacheClocks()); });
    return result;
}
