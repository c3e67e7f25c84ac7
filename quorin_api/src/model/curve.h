// Automation: a curve turns the value of a parameter, or a position on the timeline, into the value of a property. A
// controller connects a curve to the property that it changes. A mapping describes a slider for a property, for example
// one that covers 20 to 20000 Hz logarithmically. Curves, modulators and snapshots then work with positions of this
// slider (the slider scale), and the mapping converts the result to the property's value.
#pragma once
#include "model/propertyowner.h"

// Connects a curve to the property that it changes: the property `mPropertyIndex` of the model `mTarget`.
class ControllerModel final : public ModelBase
{
public:
    ControllerModel() : ModelBase(ModelType::Controller) {}
    static constexpr TypeSet kTypes = {ModelType::Controller};
    static constexpr const char *kName = "ControllerModel";
    void serialize(BankStream &s) override;

    Ref<PropertyOwner> mTarget;
    uint32_t mPropertyIndex = UINT32_MAX;
    Ref<class CurveModel> mCurve;
};

// Reads or writes the list of controllers whose input is a timeline or a parameter.
void serializeControllers(BankStream &s, DynamicArray<Ref<ControllerModel>> &controllers);

// Bends ("warps") the straight line from (0, 0) to (1, 1). With a positive shape, the line rises slowly at first, and
// with a negative shape fast. With shape 0 it stays straight.
class CurveWarp
{
public:
    void setShape(float shape); // -1 to 1
    float warpT(float t) const; // returns the height of the bent line, 0 to 1, at the position `t`, 0 to 1

private:
    // The line is (exp(mCoefficient * t) - 1) * mNormaliser. A coefficient of 0 stands for a straight line.
    float mCoefficient = 0;
    float mNormaliser = 0;
};

struct CurvePoint
{
    enum Kind : uint32_t // how the curve runs from this point to the next
    {
        Exponential, // an exponential curve; `shape` sets how much it bends
        SCurve,      // an S-curve; `shape` sets how much it bends
        // For volumes: pow(4, value) changes linearly. So the value changes fast near the lower of the two points, and
        // slowly near the higher one.
        Decibels,
        Hold // constant up to the next point, then jumps
    };

    union
    {
        float parameterValue; // if the curve's input is a parameter
        uint32_t ticks;       // if the curve's input is a timeline
    } position = {};
    float value = 0; // of the curve at this position
    float shape = 0; // -1 to 1; 0 is a straight line
    uint32_t kind = Exponential;
    CurveWarp warp; // derived from `shape`

    void serialize(BankStream &s);
};

// A curve: a list of points, and how the value changes between them.
class CurveModel final : public ModelBase
{
public:
    CurveModel() : ModelBase(ModelType::Curve) {}
    static constexpr TypeSet kTypes = {ModelType::Curve};
    static constexpr const char *kName = "CurveModel";
    void serialize(BankStream &s) override;

    // Returns the curve's value for a parameter's value, or for a position on the timeline.
    float transform(float position) const;
    float transform(uint64_t ticks) const;

    Ref<ModelBase> mReference;        // unused, but stored in banks
    DynamicArray<CurvePoint> mPoints; // sorted by position
};

// Converts the position of a slider to the value of a property, and back. Between two points, the value changes
// linearly.
class MappingModel final : public ModelBase
{
public:
    struct Point
    {
        float x = 0; // position of the slider
        float y = 0; // value of the property at this position

        void serialize(BankStream &s) { s.serialize(x, y); }
    };

    MappingModel() : ModelBase(ModelType::Mapping) {}
    static constexpr TypeSet kTypes = {ModelType::Mapping};
    static constexpr const char *kName = "MappingModel";
    void serialize(BankStream &s) override;

    float transform(float x) const;        // slider position to value; -FLT_MAX if there are no points
    float inverseTransform(float y) const; // value to slider position; 0 if there are no points
    // The length of the slider scale, and the difference between the property's highest and lowest value.
    float inputRange() const;
    float outputRange() const;

    DynamicArray<Point> mPoints; // sorted; x and y both rise
};
