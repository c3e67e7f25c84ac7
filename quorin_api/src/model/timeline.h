// The timeline of an event. Clips say where instruments play. Markers and transition regions say where the playhead
// may jump. All positions and lengths are in ticks: samples at 48 kHz, whatever the rate of the mixer.
#pragma once
#include "model/evaluatorprogram.h"
#include "model/quantization.h"

#include <algorithm>

// A clip: the span of a timeline in which an instrument plays.
struct TriggerRecord
{
    Ref<class InstrumentModel> instrument;
    uint32_t start = 0;
    uint32_t length = 0;
    bool isTimeLocked = false; // the instrument is cut off at the end of the clip; if false, it plays to its own end

    // Returns the end of the clip. UINT64_MAX (no end) if it lies beyond the largest 32-bit position.
    uint64_t end() const { return length >= UINT32_MAX - start ? UINT64_MAX : start + length; }
    bool operator==(const TriggerRecord &) const = default;
    void serialize(BankStream &s) { s.serialize(instrument, start, length); }
};

// The playhead waits at this position while the conditions hold. Without conditions, it waits until the host calls
// EventInstance::keyOff.
struct SustainPoint
{
    uint32_t position = 0;
    EvaluatorProgram conditions;

    void serialize(BankStream &s) { s.serialize(position, conditions); }
};

// A position or a span with a name. The host can get a callback when the playhead reaches the marker, and transitions
// lead to markers.
struct NamedMarker
{
    ZIRK_GUID id = {};
    uint32_t position = 0;
    String name;
    uint32_t length = 0; // 0 for a single position

    void serialize(BankStream &s);
};

// Sets the tempo and the time signature from `position` up to the next tempo marker.
struct TempoMarker
{
    ZIRK_GUID id = {};
    struct TimeSignature
    {
        uint32_t upper = 4;
        uint32_t lower = 4;
    } timeSignature;
    uint32_t position = 0;
    float tempo = 120; // quarter notes per minute

    void serialize(BankStream &s) { s.serialize(id, timeSignature.upper, timeSignature.lower, position, tempo); }
};

// During a transition, the controller uses `curve` instead of its own curve.
struct CurveOverride
{
    Ref<class ControllerModel> controller;
    Ref<class CurveModel> curve;

    void serialize(BankStream &s) { s.serialize(controller, curve); }
};
// During a transition, `curve` fades the instruments on this track.
struct FadeCurve
{
    Ref<class BusModel> track;
    Ref<CurveModel> curve;

    void serialize(BankStream &s) { s.serialize(track, curve); }
};

// A transition timeline plays between the position where a transition leaves the event's timeline (the source) and the
// position where the transition returns (the destination). The transition timeline has instruments of its own, and
// fades the source out and the destination in.
//
//     |<- lead-in, the source still plays ->| ... |<- lead-out, the destination plays already ->|
class TransitionTimeline
{
public:
    // The clips of triggered and of time-locked instruments.
    const DynamicArray<TriggerRecord> &triggered() const { return mTriggered; }
    const DynamicArray<TriggerRecord> &timeLocked() const { return mTimeLocked; }
    uint32_t leadOutStart() const { return mLength - std::min(mLeadOut, mLength); }
    void serialize(BankStream &s);

    uint32_t mLength = 0; // 0: there is no transition timeline, and the playhead jumps to the destination immediately
    uint32_t mLeadIn = 0;
    uint32_t mLeadOut = 0;
    DynamicArray<FadeCurve> mFadeOut, mFadeIn; // fade the source out, and the destination in
    Ref<class MappingModel> mFadeMapping; // converts the values of the fade curves to gains; null for no conversion
    // Curves for properties. During the transition, a property moves from its value at the source to the curve, follows
    // the curve, and then moves to its value at the destination.
    DynamicArray<CurveOverride> mAutomations;
    // Curves for properties, too. But a property jumps to its curve when the transition begins, and keeps the curve's
    // last value after the transition.
    DynamicArray<CurveOverride> mAbsoluteAutomations;

private:
    DynamicArray<TriggerRecord> mTimeLocked, mTriggered; // in the order of the file
};

// If the conditions hold while the playhead is in this region, the playhead moves to the destination marker.
class TransitionRegion
{
public:
    enum Flag : uint32_t
    {
        // A region without length is also checked if it lies exactly at the start of a segment. (A segment is the part
        // of a timeline that one update pass schedules.)
        AtSegmentStart = 0x1,
        InTransition = 0x2,   // may also begin while another transition plays
        RelativeOffset = 0x4, // the playhead arrives as far after the destination marker as it was after mStart
        ReverseOffset = 0x8,  // like RelativeOffset, but measured back from the end of the destination marker
        MarkerExtent = 0x10   // the region lasts from mStart to the end, except for the destination marker's span
    };

    bool relativeOffset() const { return mFlags & RelativeOffset; }
    void serialize(BankStream &s);

    ZIRK_GUID mID = {};
    ZIRK_GUID mDestination = {}; // the ID of a NamedMarker
    uint32_t mStart = 0, mEnd = 0;
    uint32_t mFlags = 0;
    EvaluatorProgram mConditions;
    Quantization mQuantization; // the playhead leaves only at a point of this grid
    float mProbability = 100;   // percent; how likely a transition is when the conditions hold
    TransitionTimeline mTimeline;

private:
    void serializeParameterConditions(BankStream &s);
    void serializeFlags(BankStream &s);
};

// The timeline of one event.
class TimelineModel final : public ModelBase
{
public:
    TimelineModel() : ModelBase(ModelType::Timeline) {}
    static constexpr TypeSet kTypes = {ModelType::Timeline};
    static constexpr const char *kName = "TimelineModel";

    void serialize(BankStream &s) override;

    // The clips of triggered and of time-locked instruments.
    const DynamicArray<TriggerRecord> &triggered() const { return mTriggered; }
    const DynamicArray<TriggerRecord> &timeLocked() const { return mTimeLocked; }

    uint32_t getLength() const; // end of the last clip, marker or region; UINT32_MAX if one of them has no end
    // Returns whether the playhead jumps back or halts before the end, whatever the values of the parameters are.
    bool isEndless() const;
    const NamedMarker *findMarker(const ZIRK_GUID &id) const;
    const TransitionRegion *findTimelineRecord(const ZIRK_GUID &id) const; // finds a transition region

    // Returns the next point of the grid at or after `position`, or the next tempo marker if that comes first. Without
    // a grid, returns `position`.
    ZIRK_RESULT quantize(uint64_t position, const Quantization &grid, uint64_t *quantizedPosition) const;
    // Convert between ticks and musical time for a span that begins at `start`. `bars` counts quarters of a bar: a
    // whole bar is 4.0.
    ZIRK_RESULT barsToTime(uint32_t start, uint32_t *time, double bars) const;
    ZIRK_RESULT timeToBars(uint32_t start, uint32_t duration, double *bars) const;

    DynamicArray<SustainPoint> mSustainPoints;
    DynamicArray<TransitionRegion> mTransitionRegions; // the playhead takes the first one whose conditions hold
    DynamicArray<NamedMarker> mMarkers;
    // Sorted by position. If there are none, the tempo is 120 and the time signature 4/4.
    DynamicArray<TempoMarker> mTempoMarkers;
    DynamicArray<Ref<ControllerModel>> mControllers; // controllers whose input is the position on the timeline

private:
    void serializeSustainPositions(BankStream &s);

    DynamicArray<TriggerRecord> mTriggered, mTimeLocked; // in the order of the file
};
