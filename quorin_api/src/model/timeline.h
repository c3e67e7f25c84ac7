// The timeline of an event: where its instruments are placed, and how the playhead moves between its sections.
// Positions and lengths are in ticks of 48 kHz.
#pragma once
#include "model/evaluatorprogram.h"
#include "model/quantization.h"

#include <algorithm>

// An instrument's place on a timeline.
struct TriggerRecord
{
    Ref<class InstrumentModel> instrument;
    uint32_t start = 0;
    uint32_t length = 0;

    // Where the instrument ends; UINT64_MAX (never) if that lies beyond the largest position.
    uint64_t end() const { return length >= UINT32_MAX - start ? UINT64_MAX : start + length; }
    void serialize(BankStream &s) { s.serialize(instrument, start, length); }
};

// The playhead waits here while the conditions hold; without conditions, until the host calls keyOff.
struct SustainPoint
{
    uint32_t position = 0;
    EvaluatorProgram conditions;

    void serialize(BankStream &s) { s.serialize(position, conditions); }
};

struct NamedMarker
{
    ZIRK_GUID id = {};
    uint32_t position = 0;
    String name;
    uint32_t length = 0; // 0: a point

    void serialize(BankStream &s);
};

// Tempo and time signature from this position up to the next tempo marker.
struct TempoMarker
{
    ZIRK_GUID id = {};
    struct TimeSignature
    {
        uint32_t upper = 4;
        uint32_t lower = 4;
    } timeSignature;
    uint32_t position = 0;
    float tempo = 120; // quarter notes a minute

    void serialize(BankStream &s) { s.serialize(id, timeSignature.upper, timeSignature.lower, position, tempo); }
};

// During a transition, `curve` replaces the controller's own curve.
struct CurveOverride
{
    Ref<class ControllerModel> controller;
    Ref<class CurveModel> curve;

    void serialize(BankStream &s) { s.serialize(controller, curve); }
};
// Fades the instruments on that track during a transition.
struct FadeCurve
{
    Ref<class BusModel> track;
    Ref<CurveModel> curve;

    void serialize(BankStream &s) { s.serialize(track, curve); }
};

// What plays on the way from a transition region to its destination.
//
//     |<- lead-in, the source still plays ->| ... |<- lead-out, the destination plays already ->|
class TransitionTimeline
{
public:
    // Time-locked instruments end at the end of their place; triggered ones play to their own end.
    const DynamicArray<TriggerRecord> &triggered() const { return mTriggered; }
    const DynamicArray<TriggerRecord> &timeLocked() const { return mTimeLocked; }
    uint32_t leadOutStart() const { return mLength - std::min(mLeadOut, mLength); }
    void serialize(BankStream &s);

    uint32_t mLength = 0; // 0: no transition timeline, the playhead jumps
    uint32_t mLeadIn = 0;
    uint32_t mLeadOut = 0;
    DynamicArray<FadeCurve> mFadeOut, mFadeIn;        // of the source, of the destination
    Ref<class MappingModel> mFadeMapping;             // for the values of these curves
    DynamicArray<CurveOverride> mAutomations;         // between the values at the source and at the destination
    DynamicArray<CurveOverride> mAbsoluteAutomations; // absolute values

private:
    DynamicArray<TriggerRecord> mTimeLocked, mTriggered; // in the order in which the file stores them
};

// While the playhead is between start and end and the conditions hold, it moves to a marker.
class TransitionRegion
{
public:
    enum Flag : uint32_t
    {
        // A region without length may fire even if it lies exactly at the start of the planned stretch.
        AtWindowStart = 0x1,
        InTransition = 0x2,   // may fire while another transition plays
        RelativeOffset = 0x4, // continues as far into the destination as the playhead was in the region
        ReverseOffset = 0x8,  // ... but measured back from the destination's end
        MarkerExtent = 0x10   // fires everywhere outside the destination marker's span, instead of from mStart to mEnd
    };

    bool relativeOffset() const { return mFlags & RelativeOffset; }
    void serialize(BankStream &s);

    ZIRK_GUID mID = {};
    ZIRK_GUID mDestination = {}; // a NamedMarker
    uint32_t mStart = 0, mEnd = 0;
    uint32_t mFlags = 0;
    EvaluatorProgram mConditions;
    Quantization mQuantization;
    float mProbability = 100; // percent
    TransitionTimeline mTimeline;

private:
    void serializeParameterConditions(BankStream &s);
    void serializeFlags(BankStream &s);
};

class TimelineModel final : public ModelBase
{
public:
    TimelineModel() : ModelBase(ModelType::Timeline) {}
    static constexpr TypeSet kTypes = {ModelType::Timeline};
    static constexpr const char *kName = "TimelineModel";

    void serialize(BankStream &s) override;

    // Time-locked instruments end at the end of their place; triggered ones play to their own end.
    const DynamicArray<TriggerRecord> &triggered() const { return mTriggered; }
    const DynamicArray<TriggerRecord> &timeLocked() const { return mTimeLocked; }

    uint32_t getLength() const; // end of the last item on the timeline; UINT32_MAX if that never ends
    const NamedMarker *findMarker(const ZIRK_GUID &id) const;
    const TransitionRegion *findTimelineRecord(const ZIRK_GUID &id) const;

    // Rounds a position up to the next point of the grid, but not beyond the next tempo marker. With a grid interval of
    // 0, the position stays as it is.
    ZIRK_RESULT quantize(uint64_t position, const Quantization &grid, uint64_t *quantizedPosition) const;
    // Convert a length that begins at `start` between ticks and quarters of a bar.
    ZIRK_RESULT barsToTime(uint32_t start, uint32_t *time, double bars) const;
    ZIRK_RESULT timeToBars(uint32_t start, uint32_t duration, double *bars) const;

    DynamicArray<SustainPoint> mSustainPoints;
    DynamicArray<TransitionRegion> mTransitionRegions; // in the order in which they are tried
    DynamicArray<NamedMarker> mMarkers;
    DynamicArray<TempoMarker> mTempoMarkers;         // sorted by position. Without any, the tempo is 120 in 4/4
    DynamicArray<Ref<ControllerModel>> mControllers; // driven by the timeline's position

private:
    void serializeSustainPositions(BankStream &s);

    DynamicArray<TriggerRecord> mTriggered, mTimeLocked; // in the order in which the file stores them
};
