// Musical time, curves and conditions, as models of a bank compute them. Comments give the formulas of the expected
// values.
#include "bank_writer/bytes.h"
#include "model/curve.h"
#include "model/timeline.h"
#include "support/bank_reader.h"

#include <gtest/gtest.h>

namespace
{
// A tempo marker: its position in ticks, the tempo in beats per minute, and the time signature.
struct Tempo
{
    uint32_t position;
    float tempo;
    uint32_t upper = 4, lower = 4;
};

void setTempos(TimelineModel &timeline, const std::vector<Tempo> &markers)
{
    ASSERT_EQ(timeline.mTempoMarkers.resize(int(markers.size())), ZIRK_OK);
    for (size_t i = 0; i < markers.size(); ++i)
        timeline.mTempoMarkers[int(i)] = {
            {}, {markers[i].upper, markers[i].lower}, markers[i].position, markers[i].tempo};
}

constexpr Quantization kBar = {Quantization::Unit::Bar, 1};
constexpr Quantization kEighth = {Quantization::Unit::Eighth, 1};

// Makes a point of a curve. `kind` and `shape` describe the segment from this point to the next one.
CurvePoint makePoint(float position, float value, uint32_t kind = CurvePoint::Exponential, float shape = 0)
{
    CurvePoint result;
    result.position.parameterValue = position;
    result.value = value;
    result.kind = kind;
    result.shape = shape;
    if (kind == CurvePoint::Exponential)
        result.warp.setShape(shape);
    return result;
}

// The event for which conditions are evaluated. Its parameter 1 has the value `value`.
struct Event : EvaluatorInput
{
    bool isStoppingByConditions() const override { return stopping; }
    bool getParameterValue(const Ref<ParameterModel> &id, float &result) const override
    {
        result = value;
        return id == guid(1);
    }
    float value = 0;
    bool stopping = false;
};

// Reads a program from the bytes of its instructions, whose format evaluatorprogram.h explains.
ZIRK_RESULT load(EvaluatorProgram &program, const std::string &words)
{
    return BankReader(bytes(uint32_t(words.size()), words)).read(program);
}
} // namespace

TEST(MusicalTime, PositionsAreQuantisedToTheNextGridPoint)
{
    const struct
    {
        std::vector<Tempo> markers;
        Quantization grid;
        uint64_t position, expected;
    } cases[] = {
        // 4/4 at 120 beats per minute: an eighth note lasts 12,000 ticks.
        {{}, kBar, 100000, 192000},
        {{}, kBar, 96000, 96000},
        {{}, {Quantization::Unit::Eighth, 3}, 1, 36000},
        // Before the first tempo marker, the grid is counted backwards from that marker.
        {{{48000, 120}}, kEighth, 30000, 36000},
        {{{48000, 120}}, kEighth, 24000, 24000},
        {{{48000, 120}}, kEighth, 50000, 60000},
        {{{50000, 120}}, kEighth, 1, 2000},
        // The next tempo begins a new grid.
        {{{0, 120}, {100000, 60}}, kBar, 99000, 100000},
        {{{0, 120, 6, 8}}, kBar, 1, 72000},
        // Only whole eighth notes of a bar count. If there is none, the grid has no width.
        {{{0, 120, 7, 16}}, kBar, 1, 36000},
        {{{0, 120, 1, 16}}, kBar, 7, 7},
        // With a tempo of 0 or a grid without a width, the position stays the same or moves to the next tempo marker.
        {{{0, 0}}, kBar, 7, 7},
        {{{0, 0}, {500, 120}}, kBar, 7, 500},
        {{}, {Quantization::Unit::Bar, 0}, 7, 7},
        {{}, {Quantization::Unit::Bar, -1}, 7, 7},
        {{{0, 1e30f}}, kBar, 7, 7},
        {{{0, 1e-30f}}, kBar, 7, UINT64_MAX},
    };
    for (const auto &each : cases)
    {
        TimelineModel timeline;
        setTempos(timeline, each.markers);
        uint64_t quantized = 0;
        EXPECT_EQ(timeline.quantize(each.position, each.grid, &quantized), ZIRK_OK);
        EXPECT_EQ(quantized, each.expected) << each.position;
    }
    for (const Tempo &invalidTempo : {Tempo{0, -1}, {0, NAN}, {0, 120, 5, 32}, {0, 120, 0, 4}, {0, 120, 4, 0}})
    {
        TimelineModel timeline;
        setTempos(timeline, {invalidTempo});
        uint64_t quantized = 0;
        EXPECT_EQ(timeline.quantize(1, kBar, &quantized), ZIRK_ERR_INTERNAL_FAULT);
    }
}

TEST(MusicalTime, BarsConvertToTimeAndBackAcrossTempos)
{
    TimelineModel timeline;
    setTempos(timeline, {{0, 120}, {48000, 60}, {96000, 0}, {100000, 90, 6, 8}});
    double bars = 0;
    EXPECT_EQ(timeline.timeToBars(0, 96000, &bars), ZIRK_OK);
    EXPECT_DOUBLE_EQ(bars, 3); // two quarter notes at 120 beats per minute, one at 60
    EXPECT_EQ(timeline.timeToBars(100000, 96000, &bars), ZIRK_OK);
    EXPECT_DOUBLE_EQ(bars, 4); // a bar of 6/8 lasts three quarter notes, here at 90 beats per minute
    for (const uint32_t duration : {0u, 1000u, 70000u, 500000u})
    {
        uint32_t convertedBack = 0;
        EXPECT_EQ(timeline.timeToBars(1000, duration, &bars), ZIRK_OK);
        EXPECT_EQ(timeline.barsToTime(1000, &convertedBack, bars), ZIRK_OK);
        EXPECT_NEAR(convertedBack, duration, 1) << duration;
    }
}

TEST(Curves, EachSegmentHasItsShape)
{
    const float steepness = 2 * std::log(32.333336f);
    const struct
    {
        // The curve has two points: `from`, and a value of 1 at position 10.
        CurvePoint from;
        float at, expected;
    } cases[] = {
        {makePoint(0, 0), 5, 0.5f},
        {makePoint(0, 0), -1, 0},
        {makePoint(0, 0), 20, 1},
        {makePoint(0, 0, CurvePoint::Exponential, 1), 5, (std::exp(steepness / 2) - 1) / (std::exp(steepness) - 1)},
        {makePoint(0, 0, CurvePoint::SCurve, 1), 2.5f, 0.0625f}, // (2t)^3 / 2, with t = 0.25
        {makePoint(0, 0, CurvePoint::SCurve, 1), 7.5f, 0.9375f},
        {makePoint(0, 0, CurvePoint::SCurve, -1), 2.5f, 0.4375f},
        {makePoint(0, 0, CurvePoint::Decibels), 5, std::log(2.5f) / std::log(4.0f)},
        {makePoint(0, 0, CurvePoint::Hold), 9.9f, 0},
        {makePoint(0, 0, CurvePoint::Hold), 10, 1},
    };
    for (const auto &each : cases)
    {
        CurveModel curve;
        ASSERT_EQ(curve.mPoints.pushBack(each.from), ZIRK_OK);
        ASSERT_EQ(curve.mPoints.pushBack(makePoint(10, 1)), ZIRK_OK);
        EXPECT_NEAR(curve.transform(each.at), each.expected, 1e-6) << each.from.kind << " at " << each.at;
    }
}

TEST(Curves, LongCurvesAreEvaluatedInTheRightSegment)
{
    CurveModel curve;
    for (int i = 0; i < 100; ++i)
        ASSERT_EQ(curve.mPoints.pushBack(makePoint(float(i), float(i * i))), ZIRK_OK);
    EXPECT_EQ(curve.transform(-1.0f), 0.0f);
    EXPECT_EQ(curve.transform(50.5f), 2550.5f);
    EXPECT_EQ(curve.transform(99.0f), 9801.0f);
}

TEST(Mappings, CanBeInverted)
{
    MappingModel mapping;
    EXPECT_EQ(mapping.inverseTransform(1), 0);
    ASSERT_EQ(mapping.mPoints.pushBack({0, -80}), ZIRK_OK);
    ASSERT_EQ(mapping.mPoints.pushBack({1, 0}), ZIRK_OK);
    EXPECT_EQ(mapping.transform(0.5f), -40);
    EXPECT_EQ(mapping.transform(2), 0);
    EXPECT_EQ(mapping.transform(-1), -80);
    EXPECT_EQ(mapping.inverseTransform(-40), 0.5f);
    EXPECT_EQ(mapping.outputRange(), 80);
}

TEST(Conditions, AreEvaluatedFromLeftToRight)
{
    const std::string knownParameter = bytes(0x0011u, id(1)), unknownParameter = bytes(0x0011u, id(2));
    const struct
    {
        std::string program;
        float value;
        bool stopping, expected;
    } cases[] = {
        {bytes(0x0003u), 0, true, true}, // whether the event is stopping
        {bytes(0x0003u), 0, false, false},
        {bytes(0x0101u), 0, false, false},                                          // not true
        {bytes(0x0001u, 0x1201u), 0, false, false},                                 // true xor true
        {bytes(0x0010u, 1.5f, 0x2210u, 1.0f), 0, false, true},                      // 1.5 > 1
        {bytes(0x0010u, 3.0f, 0x4020u, 0.0f, 2.0f, 0x2010u, 2.0f), 0, false, true}, // 3, clamped to [0, 2], is 2
        {bytes(knownParameter, 0x5220u, 0.0f, 1.0f), 1, false, false},              // in [0, 1)
        {bytes(unknownParameter, 0x5020u, 0.0f, 1.0f), 7, false, true},             // an unknown parameter counts as 0
        {bytes(knownParameter, 0x2012u, 0x0010u, 2.0f, 0x3010u, 3.0f, 0x30u, 0x1103u), 5, false,
         true},                                                    // = (2 + 3), or stopping
        {bytes(0x0002u, 0x0000u, 0x30u, 0x1101u), 0, false, true}, // (false) or true
    };
    for (const auto &each : cases)
    {
        Event event;
        event.value = each.value;
        event.stopping = each.stopping;
        EvaluatorProgram program;
        ASSERT_EQ(load(program, each.program), ZIRK_OK);
        EXPECT_EQ(program.evaluateParameters(event), each.expected) << &each - cases;
    }
}

TEST(Conditions, InvalidProgramsAreRefused)
{
    std::string tooManyGroups;
    for (int i = 0; i < 65; ++i)
        tooManyGroups += bytes(0x0002u);
    for (const std::string &invalidProgram :
         {bytes(0x0001u, uint16_t(0)), bytes(0x0011u, 1u), bytes(0x0005u), bytes(0x0040u), tooManyGroups})
    {
        EvaluatorProgram program;
        EXPECT_EQ(load(program, invalidProgram), ZIRK_ERR_INTERNAL_FAULT) << invalidProgram.size();
    }
}
