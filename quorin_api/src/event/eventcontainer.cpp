// Nested events are scheduled ahead, so an instance may start and end in the future.
#include "event/eventcontainer.h"
#include "event/playbacksystem.h"
#include "runtime/firstfailure.h"

EventContainer::~EventContainer()
{
    ZIRK_CHECK_TEXT(mInstances.isEmpty(), "isEmpty()");
}

// --- The instance limit.

// All instances are first scheduled up to `samplesUntilStart`. They are counted only afterwards, because the scheduling
// may call the host, which may end some of them. If an event contains itself, the scheduling may start further
// instances. Their own calls of this function only count.
EventLimit EventContainer::limitFor(double samplesUntilStart, double samplesUntilEnd)
{
    if (!std::exchange(mIsSchedulingAhead, true))
    {
        mPlaying.each(
            [&](EventInstance *event)
            {
                if (event->countsForLimit())
                    event->scheduleAheadBySamples(samplesUntilStart); // an event for which this fails still counts
            });
        mIsSchedulingAhead = false;
    }
    const auto forEachRival = [&](auto step) // rivals: the instances that count for the limit
    {
        mPlaying.each(
            [&](EventInstance *event)
            {
                if (event->countsForLimit() && event->samplesUntilEnd() > samplesUntilStart &&
                    event->samplesUntilStart() < samplesUntilEnd)
                    step(*event);
            });
    };
    return EventLimit::countRivals(mModel.mMaxInstances, mModel.mStealingMode, forEachRival);
}

// Counts all instances, also those that are about to end. A limit that makes events virtual is never full, because all
// events may start.
bool EventContainer::isFull() const
{
    return mModel.mStealingMode != StealingMode_Virtualize && mPlaying.count() >= mModel.mMaxInstances;
}

bool EventContainer::mayStart(EventInstance &event, bool *makesRoomOnBus)
{
    *makesRoomOnBus = false;
    if (!isFull())
        return true;
    const EventLimit limit = limitFor(event);
    if (const EventInstance *victim = limit.victim())
        *makesRoomOnBus = victim->inputBus() == event.inputBus();
    return limit.admits(event);
}

ZIRK_RESULT EventContainer::onStarted(EventInstance &event)
{
    if (isFull())
        ZIRK_TRY(makeRoom(
            /*newEvents*/ 1, [&] { return limitFor(event); }, event.parentEvent() ? event.samplesUntilStart() : 0));
    const MemoryTracking::ThreadOwnerScope owner(nullptr); // memory tracking counts the lists below for no event
    const bool isFirst = mPlaying.isEmpty();
    ZIRK_TRY(mPlaying.add(&event));
    return isFirst ? mSystem.mActiveContainers.add(this) : ZIRK_OK;
}

void EventContainer::onStopped(EventInstance &event)
{
    if (!mPlaying.remove(&event))
        return;
    ++mStopCount;
    if (mPlaying.isEmpty())
        mSystem.mActiveContainers.remove(this);
}

// Whether the instance will be heard when it starts: the number of more important instances that play at that time must
// be below the limit.
bool EventContainer::willBeHeard(const EventSpan &span, std::span<const EventSpan> others) const
{
    int preferredAtStart = 0;
    for (const EventSpan &other : others)
        if (other.samplesUntilStart <= span.samplesUntilStart && other.samplesUntilEnd > span.samplesUntilStart &&
            other.event != span.event && isMoreImportant(mModel.mStealingMode, *other.event, *span.event) &&
            ++preferredAtStart >= mModel.mMaxInstances)
            return false;
    return mModel.mMaxInstances > 0;
}

// Chooses which of the instances become virtual, and sorts them into four parts: instances that play and are heard,
// those that play and become virtual, those that wait for their start and will be heard, and those that wait and become
// virtual.
void EventContainer::chooseVirtualEvents(std::span<EventSpan> spans) const
{
    const auto firstWaiting =
        std::partition(spans.begin(), spans.end(), [](const EventSpan &span) { return span.samplesUntilStart <= 0; });
    if (firstWaiting != spans.end())
        for (EventSpan &span : spans)
            span.samplesUntilEnd = span.event->samplesUntilEnd();
    const auto firstUnheard =
        spans.begin() + std::min<ptrdiff_t>(std::max(mModel.mMaxInstances, 0), firstWaiting - spans.begin());
    std::nth_element(spans.begin(), firstUnheard, firstWaiting,
                     [](const EventSpan &a, const EventSpan &b)
                     { return isMoreImportant(StealingMode_Virtualize, *a.event, *b.event); });
    const auto firstWaitingUnheard =
        std::partition(firstWaiting, spans.end(), [&](const EventSpan &span) { return willBeHeard(span, spans); });
    for (auto span = spans.begin(); span != spans.end(); ++span)
        span->isVirtual = span >= firstWaitingUnheard || (span >= firstUnheard && span < firstWaiting);
}

// Instances that fade out, or of which only effect tails are heard, are not changed. An instance that has not started
// yet makes no other instance virtual before its start.
ZIRK_RESULT EventContainer::refreshVirtualEvents()
{
    if (mModel.mStealingMode != StealingMode_Virtualize)
        return ZIRK_OK;
    FirstFailure result;
    if (mPlaying.count() <= mModel.mMaxInstances)
    {
        mPlaying.each(
            [&](EventInstance *event)
            {
                if (event->isVirtual() && event->countsForLimit())
                    result.note(event->setVirtual(false));
            });
        return result;
    }
    mPlaying.each([&](EventInstance *event) { result.note(event->updateAudibility()); });
    // Works on a copy of the list, because the host may start, stop or destroy instances in callbacks. The array for
    // the copy is kept, so that a pass allocates no memory.
    DynamicArray<EventSpan> &spans = mSystem.mEventSpans;
    ZIRK_TRY(spans.removeAll());
    mPlaying.each(
        [&](EventInstance *event)
        {
            if (event->countsForLimit())
                spans.pushBack({event, event->samplesUntilStart()});
        });
    chooseVirtualEvents({spans.begin(), spans.end()});

    // The loop runs from the last instance to the first, so that instances become virtual before others are heard
    // again. setVirtual may call the host, which may stop and destroy other instances. So after a stop, contains()
    // checks each instance.
    const uint32_t stopCountBefore = mStopCount;
    for (EventSpan *end = spans.end(); end != spans.begin(); --end)
        if (const EventSpan *span = end - 1; mStopCount == stopCountBefore || mPlaying.contains(span->event))
            result.note(span->event->setVirtual(span->isVirtual));
    return result;
}
