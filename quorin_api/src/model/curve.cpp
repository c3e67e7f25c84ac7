// Reads, writes and evaluates automation curves and mappings.
#include "model/curve.h"

#include "runtime/debug.h"

#include <cfloat>
#include <cmath>

void ControllerModel::serialize(BankStream &s)
{
    const BankScope item{s, "CTRL"};
    s.serialize(mID, mTarget);
    if (s.mVersion < 90)
        s.skipObsolete(sizeof(ZIRK_GUID));
    s.serialize(mCurve, mPropertyIndex);
}

void serializeControllers(BankStream &s, DynamicArray<Ref<ControllerModel>> &controllers)
{
    const BankScope chunk{s, "CTRO"};
    s.serialize(controllers);
}

// --- Curves

void CurveWarp::setShape(float shape)
{
    // At shape 1, the curve is about 1000 times as steep at its end as at its start.
    static const float kMaxCoefficient = 2 * std::log(32.333336f);
    // A shape near 0 counts as straight, because the formula would divide by almost 0.
    mCoefficient = std::fabs(shape) < 0.00578f ? 0 : kMaxCoefficient * shape;
    mNormaliser = mCoefficient == 0 ? 0 : 1 / (std::exp(mCoefficient) - 1);
}

float CurveWarp::warpT(float t) const
{
    return mCoefficient == 0 ? t : (std::exp(mCoefficient * t) - 1) * mNormaliser;
}

void CurvePoint::serialize(BankStream &s)
{
    s.serialize(position.ticks, value, shape, kind);
    if (kind == Exponential)
        warp.setShape(shape);
}

void CurveModel::serialize(BankStream &s)
{
    const BankScope item{s, "CURV"};
    s.serialize(mID, mReference, mPoints); // mReference has no meaning, but is stored in banks
}

// An S-curve from 0 to 1: for a positive shape it is slow at both ends, for a negative shape in the middle.
static float sCurve(float t, float shape)
{
    if (shape < 0)
    {
        const float centredT = 2 * t - 1;
        return t + shape * (t - (0.5f * centredT * centredT * centredT + 0.5f));
    }
    const float exponent = 2 * shape + 1;
    return t <= 0.5f ? 0.5f * std::pow(2 * t, exponent) : 1 - 0.5f * std::pow(2 * (1 - t), exponent);
}

// Returns how far the curve has moved from the value of `from` (0) to the value of the next point (1). `t` is how far
// the position has moved from `from` to the next point, also 0 to 1.
static float bendProgress(const CurvePoint &from, float t)
{
    if (from.shape == 0)
        return t;
    if (from.kind == CurvePoint::Exponential)
        return from.warp.warpT(t);
    if (from.kind == CurvePoint::SCurve)
        return sCurve(t, from.shape);
    ZIRK_CHECK_TEXT(false, "false");
    return 0;
}

// Returns the curve's value between two neighbouring points. `t` is the position: 0 at `from`, 1 at `to`.
static float interpolate(const CurvePoint &from, const CurvePoint &to, float t)
{
    if (from.kind != CurvePoint::Decibels)
        return from.value + (to.value - from.value) * bendProgress(from, t);
    // For CurvePoint::Decibels, 4 to the power of the value changes linearly.
    const float fromPower = std::exp2(2 * from.value);
    const float toPower = std::exp2(2 * to.value);
    return std::log(fromPower + (toPower - fromPower) * t) * 0.7213475f; // 1 / ln 4, for a logarithm to base 4
}

// Returns the curve's value at `position`, which is in ticks or a parameter's value. `getPosition` returns the position
// of a point in the same form.
template <class Position, class GetPosition>
static float evaluateCurve(const DynamicArray<CurvePoint> &points, Position position, GetPosition getPosition)
{
    if (points.isEmpty())
        return 0;
    // Find the first point after the position. A linear search is faster for short curves, and most have two or three
    // points.
    const CurvePoint *next = points.begin();
    if (points.count() > 16)
        next = std::upper_bound(points.begin(), points.end(), position,
                                [&](Position at, const CurvePoint &point) { return at < getPosition(point); });
    else
        while (next != points.end() && !(getPosition(*next) > position))
            ++next;
    if (next == points.begin())
        return next->value;
    const CurvePoint &from = next[-1];
    if (next == points.end() || from.kind == CurvePoint::Hold)
        return from.value;
    return interpolate(from, *next,
                       float(position - getPosition(from)) / float(getPosition(*next) - getPosition(from)));
}

float CurveModel::transform(float position) const
{
    return evaluateCurve(mPoints, position, [](const CurvePoint &point) { return point.position.parameterValue; });
}

float CurveModel::transform(uint64_t ticks) const
{
    return evaluateCurve(mPoints, ticks, [](const CurvePoint &point) { return point.position.ticks; });
}

// --- Mappings

void MappingModel::serialize(BankStream &s)
{
    const BankScope item{s, "MAP "};
    s.serialize(mID, mPoints);
}

// Converts a value from one coordinate of the points to the other: `From` and `To` are x and y, or y and x.
template <float MappingModel::Point::*From, float MappingModel::Point::*To>
static float map(const DynamicArray<MappingModel::Point> &points, float value)
{
    if (!ZIRK_CHECK_TEXT(!std::isnan(value), "previousPoint != NULL"))
        return 0;
    const MappingModel::Point *next = points.begin();
    while (next != points.end() && !(next->*From > value))
        ++next;
    if (next == points.begin())
        return next->*To;
    const MappingModel::Point &from = next[-1];
    if (next == points.end())
        return from.*To;
    return from.*To + (value - from.*From) / (next->*From - from.*From) * (next->*To - from.*To);
}

float MappingModel::transform(float x) const
{
    if (!ZIRK_CHECK_TEXT(!mPoints.isEmpty(), "false"))
        return -FLT_MAX;
    return map<&Point::x, &Point::y>(mPoints, x);
}

float MappingModel::inverseTransform(float y) const
{
    return mPoints.isEmpty() ? 0 : map<&Point::y, &Point::x>(mPoints, y);
}

float MappingModel::inputRange() const
{
    return mPoints.isEmpty() ? 0 : std::fabs(mPoints.last().x - mPoints.first().x);
}

float MappingModel::outputRange() const
{
    return mPoints.isEmpty() ? 0 : std::fabs(mPoints.last().y - mPoints.first().y);
}
