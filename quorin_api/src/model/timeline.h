// The sheet of an event: which instruments stand where, and how it moves between its sections. Positions and lengths
// are ticks of 48 kHz.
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

    // One that reaches beyond all positions has none.
    uint64_t end() const { return length >= UINT32_MAX - start ? UINT64_MAX : start + length; }
    void serialize(BankStream &s) { s.values(instrument, start, length); }
};

// Where the timeline waits while its conditions hold; without conditions until the host sends a key-off.
struct SustainPoint
{
    uint32_t position = 0;
    EvaluatorProgram conditions;

    void serialize(BankStream &s) { s.values(position, conditions); }
};

struct NamedMarker
{
    ZIRK_GUID id = {};
    uint32_t position = 0;
    String name;
    uint32_t length = 0; // 0: a point

    void serialize(BankStream &s);
};

// From here on, up to the next one.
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

    void serialize(BankStream &s) { s.values(id, timeSignature.upper, timeSignature.lower, position, tempo); }
};

// During a transition, `curve` stands in for the one that a controller has.
struct CurveOverride
{
    Ref<class ControllerModel> controller;
    Ref<class CurveModel> curve;

    void serialize(BankStream &s) { s.values(controller, curve); }
};
// The volume of what leads to that track.
struct FadeCurve
{
    Ref<class BusModel> track;
    Ref<CurveModel> curve;

    void serialize(BankStream &s) { s.values(track, curve); }
};

// What plays between a region and its destination.
//
//     |<- lead-in, the source still plays ->| ... |<- lead-out, the destination plays already ->|
class TransitionTimeline
{
public:
    // Time-locked instruments end where their place ends; triggered ones play out.
    const DynamicArray<TriggerRecord> &triggered() const { return mSecondTriggers; }
    const DynamicArray<TriggerRecord> &timeLocked() const { return mFirstTriggers; }
    uint32_t leadOutStart() const { return mLength - std::min(mLeadOut, mLength); }
    void serialize(BankStream &s);

    uint32_t mLength = 0; // 0: there is none, the timeline jumps
    uint32_t mLeadIn = 0;
    uint32_t mLeadOut = 0;
    DynamicArray<FadeCurve> mFadeOut, mFadeIn;        // of the source, of the destination
    Ref<class MappingModel> mFadeMapping;             // for the values of these curves
    DynamicArray<CurveOverride> mAutomations;         // on the way from the source's value to the destination's
    DynamicArray<CurveOverride> mAbsoluteAutomations; // values as they are

private:
    DynamicArray<TriggerRecord> mFirstTriggers, mSecondTriggers; // in the order of the file
};

// While the timeline is between start and end and the conditions hold, it goes on at a marker.
class TransitionRegion
{
public:
    enum Flag : uint32_t
    {
        AtWindowStart = 0x1,  // counts where the window begins, even without a length
        InTransition = 0x2,   // may fire while another transition plays
        RelativeOffset = 0x4, // the place in the region is kept in the destination
        ReverseOffset = 0x8,  // and counts from its end
        MarkerExtent = 0x10   // measured in the marker's span around the position, not in the region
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

    // Time-locked instruments end where their place ends; triggered ones play out.
    const DynamicArray<TriggerRecord> &triggered() const { return mFirstTriggers; }
    const DynamicArray<TriggerRecord> &timeLocked() const { return mSecondTriggers; }

    uint32_t getLength() const; // to the end of the last thing on it; UINT32_MAX if that has none
    const NamedMarker *findMarker(const ZIRK_GUID &id) const;
    const TransitionRegion *findTimelineRecord(const ZIRK_GUID &id) const;

    // The first point of the grid at or after a position, but not behind the next tempo marker. A grid without width
    // leaves the position as it is.
    ZIRK_RESULT quantize(uint64_t position, const Quantization &grid, uint64_t *quantizedPosition) const;
    // A musical length from a start on, in quarters of a bar.
    ZIRK_RESULT barsToTime(uint32_t start, uint32_t *time, double bars) const;
    ZIRK_RESULT timeToBars(uint32_t start, uint32_t duration, double *bars) const;

    DynamicArray<SustainPoint> mSustainPoints;
    DynamicArray<TransitionRegion> mTransitionRegions; // in the order in which they are tried
    DynamicArray<NamedMarker> mMarkers;
    DynamicArray<TempoMarker> mTempoMarkers;         // by position. Without one, 4/4 at 120
    DynamicArray<Ref<ControllerModel>> mControllers; // that follow the position

private:
    void serializeSustainPositions(BankStream &s);

    DynamicArray<TriggerRecord> mFirstTriggers, mSecondTriggers; // in the order of the file
};
