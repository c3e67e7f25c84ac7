// Curves, which turn a parameter's value or a position on a timeline into the value of a property; the controllers that
// apply them; and mappings between stored values and those that the author's tool displays.
#pragma once
#include "model/propertyowner.h"

class ControllerModel final : public ModelBase
{
public:
    ControllerModel() : ModelBase(ModelType::Controller) {}
    static constexpr TypeSet kTypes = {ModelType::Controller};
    static constexpr const char *kName = "ControllerModel";
    void serialize(BankStream &s) override;

    Ref<PropertyOwner> mOutput;
    uint32_t mPropertyIndex = UINT32_MAX;
    Ref<class CurveModel> mCurve;
};

// Reads or writes the controllers that a timeline or a parameter layout drives.
void serializeControllers(BankStream &s, DynamicArray<Ref<ControllerModel>> &controllers);

// Bends a line between 0 and 1: a positive shape begins slowly, a negative one fast, 0 stays straight.
class CurveWarp
{
public:
    void setShape(float shape);
    float warpT(float t) const;

private:
    float mCoefficient = 0;
    float mNormaliser = 0;
};

struct CurvePoint
{
    enum Kind : uint32_t // how the curve runs from this point to the next
    {
        Exponential, // bent by `shape`
        SCurve,      // S-shaped, bent by `shape`
        Decibels,    // linear in loudness
        Hold         // keeps this value up to the next point
    };

    union
    {
        float value;    // of a parameter
        uint32_t ticks; // on a timeline
    } position = {};
    float value = 0;
    float shape = 0; // -1 to 1, 0 is straight
    uint32_t kind = Exponential;
    CurveWarp warp; // derived from `shape`

    void serialize(BankStream &s);
};

class CurveModel final : public ModelBase
{
public:
    CurveModel() : ModelBase(ModelType::Curve) {}
    static constexpr TypeSet kTypes = {ModelType::Curve};
    static constexpr const char *kName = "CurveModel";
    void serialize(BankStream &s) override;

    // The curve's value at a parameter's value, and at a position on the timeline.
    float transform(float position) const;
    float transform(uint64_t ticks) const;

    Ref<ModelBase> mReference; // unused, but kept in banks
    DynamicArray<CurvePoint> mPoints;
};

class MappingModel final : public ModelBase
{
public:
    struct Point
    {
        float x = 0; // stored value
        float y = 0; // value that the author's tool displays

        void serialize(BankStream &s) { s.serialize(x, y); }
    };

    MappingModel() : ModelBase(ModelType::Mapping) {}
    static constexpr TypeSet kTypes = {ModelType::Mapping};
    static constexpr const char *kName = "MappingModel";
    void serialize(BankStream &s) override;

    float transform(float x) const;        // -FLT_MAX without points
    float inverseTransform(float y) const; // 0 without points
    float inputRange() const;
    float outputRange() const;

    DynamicArray<Point> mPoints; // ascending
};
