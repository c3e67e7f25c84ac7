// Callbacks for markers and beats. Their positions are found when the timeline is scheduled. The host is called when
// the cursor reaches these positions.
#include "instrument/timeline.h"
#include "model/event.h"
#include "zirk_quorin_common.h"

#include <cmath>

// Beats of nested events have a callback type of their own, whose record also contains the ID of the nested event.
static uint32_t beatCallbackType(EventContext &event)
{
    return event.parentEvent() ? ZIRK_QUORIN_EVENT_CALLBACK_NESTEDBEAT : ZIRK_QUORIN_EVENT_CALLBACK_BEAT;
}

// Adds a callback for the host. mMarkerRecords is sorted by clock.
void TimelineInstance::addMarkerRecord(const MarkerRecord &record)
{
    int index = mMarkerRecords.count();
    while (index > 0 && mMarkerRecords[index - 1].clock > record.clock)
        --index;
    mMarkerRecords.insertAt(index, record);
}

void TimelineInstance::scheduleMarkerCallbacks(const TickWindow &window, const TimelineAnchor &anchor)
{
    const uint32_t callbackTypes = mEvent.callbackMask();
    if (callbackTypes & ZIRK_QUORIN_EVENT_CALLBACK_MARKER)
        for (int i = 0; i < mModel.mMarkers.count(); ++i)
        {
            const NamedMarker &marker = mModel.mMarkers[i];
            if (window.contains(marker.position) && !marker.name.isEmpty())
                addMarkerRecord({anchor.clockAt(marker.position, mCore.mRate), marker.position, false, i, 0});
        }
    if (callbackTypes & beatCallbackType(mEvent))
        scheduleBeats(window, anchor);
}

void TimelineInstance::scheduleBeats(const TickWindow &window, const TimelineAnchor &anchor)
{
    const DynamicArray<TempoMarker> &tempos = mModel.mTempoMarkers;
    // The loop begins at the tempo marker where the previous call has ended. After a jump, mTempoMarkerIndex is -1, so
    // the loop searches from the first marker on.
    for (;; ++mTempoMarkerIndex)
    {
        const bool isLast = mTempoMarkerIndex + 1 >= tempos.count();
        const Ticks tempoEnd = isLast ? kMaxTicks : tempos[mTempoMarkerIndex + 1].position;
        const Ticks end = std::min(window.end, tempoEnd);
        if (mTempoMarkerIndex >= 0 && window.start < end)
        {
            const TempoMarker &marker = tempos[mTempoMarkerIndex];
            // The tempo counts quarter notes per minute. The lower number of the time signature says how long a beat
            // is.
            const double beatTicks = 60.0 * kTicksPerSecond * 4 / (double(marker.timeSignature.lower) * marker.tempo);
            const Ticks firstPosition = std::max<Ticks>(marker.position, window.start);
            if (beatTicks >= kTicksPerMs && std::isfinite(beatTicks)) // shorter beats are not reported
                for (int64_t beatIndex = int64_t((firstPosition - marker.position) / beatTicks);; ++beatIndex)
                {
                    const double ticksAfterMarker = std::floor(double(beatIndex) * beatTicks + 0.5);
                    const Ticks position = addTicks(
                        marker.position, ticksAfterMarker < kMaxTicks ? uint64_t(ticksAfterMarker) : kMaxTicks);
                    if (position >= end)
                        break;
                    if (position >= firstPosition)
                        addMarkerRecord(
                            {anchor.clockAt(position, mCore.mRate), position, true, mTempoMarkerIndex, int(beatIndex)});
                }
        }
        if (isLast || tempoEnd >= window.end)
            return;
    }
}

ZIRK_RESULT TimelineInstance::reportMarkerToHost(const MarkerRecord &record)
{
    const int milliseconds = int(std::min<Ticks>(record.position / kTicksPerMs, INT32_MAX));
    if (!record.isBeat)
    {
        if (record.markerIndex >= mModel.mMarkers.count() ||
            mModel.mMarkers[record.markerIndex].position != record.position)
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "TimelineInstance", "updateCursorPositions",
                     "Named marker at %llu was not found (may have been deleted or moved in live update)\n",
                     (unsigned long long)(record.position));
            return ZIRK_OK;
        }
        ZIRK_QUORIN_MARKER marker = {mModel.mMarkers[record.markerIndex].name.text(), milliseconds};
        return mEvent.fireCallback(ZIRK_QUORIN_EVENT_CALLBACK_MARKER, &marker);
    }
    if (record.markerIndex >= mModel.mTempoMarkers.count())
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "TimelineInstance", "updateCursorPositions",
                 "Tempo marker was not found (may have been deleted or moved in live update)\n");
        return ZIRK_OK;
    }
    const TempoMarker &marker = mModel.mTempoMarkers[record.markerIndex];
    const int upper = int(marker.timeSignature.upper);
    if (upper <= 0)
        return ZIRK_OK;
    // The host gets the number of the bar, and of the beat in this bar. Both begin with 1.
    ZIRK_QUORIN_BEAT beat = {
        record.beatsAfterMarker / upper + 1, record.beatsAfterMarker % upper + 1, milliseconds, marker.tempo, upper,
        int(marker.timeSignature.lower)};
    if (!mEvent.parentEvent())
        return mEvent.fireCallback(beatCallbackType(mEvent), &beat);
    ZIRK_QUORIN_NESTED_BEAT nested = {mEvent.eventModel().mID, beat};
    return mEvent.fireCallback(beatCallbackType(mEvent), &nested);
}
