// Reads and writes timelines, and converts between positions and musical time.
#include "model/timeline.h"

#include "model/curve.h"
#include "runtime/convert.h"
#include "runtime/debug.h"

#include <cmath>

void NamedMarker::serialize(BankStream &s)
{
    s.serialize(id, position, name);
    s.serializeSince(121, length);
}

static void markTimeLocked(DynamicArray<TriggerRecord> &clips)
{
    for (TriggerRecord &clip : clips)
        clip.isTimeLocked = true;
}

void TransitionTimeline::serialize(BankStream &s)
{
    s.serialize(mLength, mAutomations, mTimeLocked, mTriggered);
    markTimeLocked(mTimeLocked);
    if (s.mVersion < 62)
        mLeadIn = mLength; // the whole timeline is lead-in
    s.serializeSince(62, mLeadIn, mLeadOut, mFadeOut, mFadeIn, mFadeMapping);
    s.serializeSince(126, mAbsoluteAutomations); // curves whose last value stays after the transition
}

// Banks before version 130 store parameter ranges instead of an EvaluatorProgram.
void TransitionRegion::serializeParameterConditions(BankStream &s)
{
    if (s.mVersion >= 130)
        return s.serialize(mConditions);
    if (!s.isReading() && !mConditions.isEmpty())
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "TransitionRegion", "serializeParameterConditions",
                 "Writing old transition format data not supported.\n");
    struct ParameterRange
    {
        Ref<ParameterModel> parameter;
        float minimum = 0, maximum = 0;
        void serialize(BankStream &s) { s.serialize(parameter, minimum, maximum); }
    };
    DynamicArray<ParameterRange> ranges;
    if (s.mVersion >= 67)
        s.serialize(ranges);
    else if (ranges.resize(1) == ZIRK_OK) // very old regions have exactly one range, which may be unused
        s.serialize(ranges[0]);
    for (const ParameterRange &range : ranges)
        if (s.isReading() && (range.parameter || s.mVersion >= 67))
            s.require(mConditions.addParameterCondition(range.parameter, range.minimum, range.maximum, true) == ZIRK_OK,
                      ZIRK_ERR_NO_MEMORY);
}

// Banks before version 127 store each flag as a byte of its own.
void TransitionRegion::serializeFlags(BankStream &s)
{
    if (s.mVersion >= 127)
        return s.serialize(mFlags);
    s.skipObsolete(4);
    if (s.mVersion < 52)
        mFlags |= AtSegmentStart;
    if (s.mVersion >= 56)
        s.serializeFlag(mFlags, AtSegmentStart);
    if (s.mVersion >= 103)
        s.serializeFlag(mFlags, InTransition);
    if (s.mVersion >= 121)
        s.serializeFlag(mFlags, RelativeOffset);
    if (s.mVersion >= 122)
        s.serializeFlag(mFlags, ReverseOffset);
    if (s.mVersion >= 123)
        s.serializeFlag(mFlags, ReverseOffset); // the flag is stored twice; the second value applies
}

void TransitionRegion::serialize(BankStream &s)
{
    const BankScope item{s, "LIST", "TRAN"};
    if (const BankScope body{s, "TRNB"})
    {
        s.serialize(mID, mDestination, mStart, mEnd);
        serializeParameterConditions(s);
        s.serialize(mQuantization, mProbability);
        serializeFlags(s);
    }
    if (const BankScope chunk{s, "TRTL"})
        // In newer banks, this chunk is empty if the transition has no timeline of its own.
        if (s.mVersion < 68 || (s.isReading() ? chunk.size() : mTimeline.mLength))
            s.serialize(mTimeline);
}

void TimelineModel::serialize(BankStream &s)
{
    const BankScope item{s, "LIST", "TMLN"};
    if (const BankScope body{s, "TLNB"})
    {
        s.serialize(mID);
        if (s.mVersion < 109)
            s.skipObsolete(sizeof(ZIRK_GUID));
        s.serialize(mTriggered, mTimeLocked);
        markTimeLocked(mTimeLocked);
        if (s.mVersion >= 132)
            s.serialize(mSustainPoints);
        else
            serializeSustainPositions(s);
        s.serialize(mMarkers, mTempoMarkers);
    }
    if (const BankScope list{s, "LIST", "TRNS"})
        s.serializeItems(mTransitionRegions, 80); // each region takes at least 80 bytes in the file
    serializeControllers(s, mControllers);
}

// Banks before version 132 store only the positions of sustain points.
void TimelineModel::serializeSustainPositions(BankStream &s)
{
    DynamicArray<uint32_t> positions;
    s.require(positions.resize(mSustainPoints.count()) == ZIRK_OK, ZIRK_ERR_NO_MEMORY);
    for (int i = 0; i < positions.count(); ++i)
        positions[i] = mSustainPoints[i].position;
    s.serialize(positions);
    s.require(mSustainPoints.resize(positions.count()) == ZIRK_OK, ZIRK_ERR_NO_MEMORY);
    for (int i = 0; i < mSustainPoints.count(); ++i)
        mSustainPoints[i].position = positions[i];
}

const NamedMarker *TimelineModel::findMarker(const ZIRK_GUID &id) const
{
    const auto found = std::find_if(mMarkers.begin(), mMarkers.end(), [&](const auto &each) { return each.id == id; });
    return found == mMarkers.end() ? nullptr : found;
}

const TransitionRegion *TimelineModel::findTimelineRecord(const ZIRK_GUID &id) const
{
    const auto isRequestedRegion = [&](const TransitionRegion &each) { return each.mID == id; };
    const auto found = std::find_if(mTransitionRegions.begin(), mTransitionRegions.end(), isRequestedRegion);
    return found == mTransitionRegions.end() ? nullptr : found;
}

// Adds two positions or lengths. Returns UINT32_MAX (no end) if the sum is too large for 32 bits.
static uint32_t saturatedSum(uint32_t a, uint32_t b)
{
    return b > UINT32_MAX - a ? UINT32_MAX : a + b;
}

uint32_t TimelineModel::getLength() const
{
    uint32_t length = 0;
    const auto extendLengthTo = [&](uint32_t position) { length = std::max(length, position); };
    for (const TriggerRecord &each : mTriggered)
        extendLengthTo(saturatedSum(each.start, each.length));
    for (const TriggerRecord &each : mTimeLocked)
        extendLengthTo(saturatedSum(each.start, each.length));
    for (const SustainPoint &each : mSustainPoints)
        extendLengthTo(each.position);
    for (const NamedMarker &each : mMarkers)
        extendLengthTo(saturatedSum(each.position, each.length));
    for (const TransitionRegion &each : mTransitionRegions)
    {
        extendLengthTo(std::max(each.mStart, each.mEnd));
        // The lead-out of a transition plays at the same time as the timeline after the destination marker.
        const NamedMarker *destination = each.mTimeline.mLength ? findMarker(each.mDestination) : nullptr;
        if (destination)
            extendLengthTo(saturatedSum(destination->position, each.mTimeline.mLeadOut));
    }
    return length;
}

bool TimelineModel::isEndless() const
{
    const auto leadsBack = [&](const TransitionRegion &region)
    {
        const NamedMarker *destination = findMarker(region.mDestination);
        return destination &&
               (destination->position < region.mStart || region.mFlags & TransitionRegion::MarkerExtent) &&
               region.mConditions.isEmpty() && region.mProbability >= 100;
    };
    return std::any_of(mTransitionRegions.begin(), mTransitionRegions.end(), leadsBack) ||
           std::any_of(mSustainPoints.begin(), mSustainPoints.end(),
                       [](const SustainPoint &point) { return point.conditions.isEmpty(); });
}

// --- Tempo

namespace
{
constexpr double kTicksPerMinute = 60.0 * 48000;

// Finds the tempo marker that applies at a position, and the one after it.
class TempoMarkerCursor
{
public:
    TempoMarkerCursor(const DynamicArray<TempoMarker> &markers, uint64_t position) : mEnd(markers.end())
    {
        const auto isBefore = [](uint64_t wanted, const TempoMarker &marker) { return wanted < marker.position; };
        mNext = std::upper_bound(markers.begin(), markers.end(), position, isBefore);
        // The first marker's tempo also applies to positions before that marker.
        mCurrent = markers.isEmpty() ? &kDefaultMarker : mNext == markers.begin() ? mNext : mNext - 1;
    }

    const TempoMarker &current() const { return *mCurrent; }
    const TempoMarker *next() const { return mNext == mEnd ? nullptr : mNext; }
    void advance() { mCurrent = mNext++; }
    // Ticks in a quarter of a bar. Infinite at a tempo of 0.
    double ticksPerBarQuarter() const
    {
        const auto &[upper, lower] = mCurrent->timeSignature;
        const double barQuartersPerMinute = double(mCurrent->tempo) * lower / upper;
        return barQuartersPerMinute > 0 && std::isfinite(barQuartersPerMinute) ? kTicksPerMinute / barQuartersPerMinute
                                                                               : INFINITY;
    }

private:
    static constexpr TempoMarker kDefaultMarker = {};

    const TempoMarker *mCurrent;
    const TempoMarker *mNext;
    const TempoMarker *const mEnd;
};
} // namespace

// Returns the position of the first grid point at or after `position`. The grid has a point at `origin`, and further
// ones in both directions, with a distance of `interval` ticks between two points.
static uint64_t nextGridPoint(uint64_t position, uint64_t origin, double interval)
{
    const auto distanceFromOriginTo = [&](uint64_t pointNumber)
    { return saturate<uint64_t>(double(pointNumber) * interval + 0.5); };
    if (position < origin)
    {
        // Points before the origin are counted backwards. Of those that are not before `position`, takes the one that
        // is furthest from the origin.
        uint64_t pointNumber = saturate<uint64_t>(double(origin - position) / interval) + 1;
        while (distanceFromOriginTo(pointNumber) > origin - position)
            --pointNumber;
        return origin - distanceFromOriginTo(pointNumber);
    }
    // Because of rounding, the division may be one grid point too high. So start one point earlier.
    uint64_t pointNumber = saturate<uint64_t>(double(position - origin) / interval);
    pointNumber -= pointNumber > 0;
    while (distanceFromOriginTo(pointNumber) < position - origin)
        ++pointNumber;
    const uint64_t distance = distanceFromOriginTo(pointNumber);
    return distance > UINT64_MAX - origin ? UINT64_MAX : origin + distance;
}

ZIRK_RESULT TimelineModel::quantize(uint64_t position, const Quantization &grid, uint64_t *quantizedPosition) const
{
    ZIRK_ASSERT(quantizedPosition, ZIRK_ERR_INTERNAL_FAULT);
    const TempoMarkerCursor cursor(mTempoMarkers, std::min<uint64_t>(position, UINT32_MAX));
    const TempoMarker *currentMarker = &cursor.current();
    const uint64_t origin = currentMarker->position; // the grid begins anew at each tempo marker
    const uint64_t nextMarkerPosition = cursor.next() ? cursor.next()->position : UINT64_MAX;
    if (currentMarker->tempo == 0) // the grid has no point between this marker and the next one
    {
        *quantizedPosition = position == origin || !cursor.next() ? position : nextMarkerPosition;
        return ZIRK_OK;
    }
    const auto &[upper, lower] = currentMarker->timeSignature;
    ZIRK_ASSERT_TEXT(currentMarker->tempo > 0, "currentMarker->tempo() > 0.0f", ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_ASSERT_TEXT(upper != 0, "currentMarker->timeSignature().upper != 0", ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_ASSERT_TEXT(lower != 0, "currentMarker->timeSignature().lower != 0", ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_ASSERT_TEXT(lower <= 16, "currentMarker->timeSignature().lower <= 16", ZIRK_ERR_INTERNAL_FAULT);

    const uint64_t eighthsPerBar = uint64_t(upper) * 8 / lower; // whole eighths: 3 in a bar of 7/16
    const double eighthsPerInterval =
        double(grid.count) * (grid.unit == Quantization::Unit::Bar ? double(eighthsPerBar) : 1.0);
    const double interval = kTicksPerMinute / 2 / double(currentMarker->tempo) * eighthsPerInterval;
    const bool hasGrid = interval >= 1; // false if grid.count is 0, or if the points are less than a tick apart
    *quantizedPosition = hasGrid ? std::min(nextGridPoint(position, origin, interval), nextMarkerPosition) : position;
    return ZIRK_OK;
}

ZIRK_RESULT TimelineModel::barsToTime(uint32_t start, uint32_t *time, double bars) const
{
    ZIRK_ASSERT(time, ZIRK_ERR_INTERNAL_FAULT);
    TempoMarkerCursor cursor(mTempoMarkers, start);
    uint32_t totalTicks = 0;
    for (uint32_t currentPosition = start; bars > 0;)
    {
        const double ticksPerBarQuarter = cursor.ticksPerBarQuarter();
        const uint32_t neededTicks = saturate<uint32_t>(ticksPerBarQuarter * bars + 0.5);
        const TempoMarker *next = cursor.next();
        if (!next || neededTicks <= next->position - currentPosition)
        {
            totalTicks = saturatedSum(totalTicks, neededTicks);
            break;
        }
        const uint32_t spanTicks = next->position - currentPosition;
        totalTicks = saturatedSum(totalTicks, spanTicks);
        bars -= spanTicks / ticksPerBarQuarter;
        currentPosition = next->position;
        cursor.advance();
    }
    *time = totalTicks;
    return ZIRK_OK;
}

ZIRK_RESULT TimelineModel::timeToBars(uint32_t start, uint32_t duration, double *bars) const
{
    ZIRK_ASSERT(bars, ZIRK_ERR_INTERNAL_FAULT);
    *bars = 0;
    TempoMarkerCursor cursor(mTempoMarkers, start);
    for (uint32_t currentPosition = start; duration;)
    {
        const TempoMarker *next = cursor.next();
        const uint32_t spanTicks = next ? std::min(next->position - currentPosition, duration) : duration;
        *bars += spanTicks / cursor.ticksPerBarQuarter();
        duration -= spanTicks;
        if (!duration)
            break;
        currentPosition = next->position;
        cursor.advance();
    }
    return ZIRK_OK;
}
