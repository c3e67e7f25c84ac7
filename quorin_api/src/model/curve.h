// Curves, which turn a parameter or the place on a timeline into the value of a property; the controllers that apply
// them; and mappings between the units that an author saw and those that are stored.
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

// The controllers that a timeline or a parameter layout drives: a chunk of their items.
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
    enum Kind : uint32_t // of the way to the next point
    {
        Exponential, // by its shape
        SCurve,      // by its shape
        Decibels,    // straight in loudness
        Hold         // this value, up to the next point
    };

    union
    {
        float value;    // of a parameter
        uint32_t ticks; // on a timeline
    } position = {};
    float value = 0;
    float shape = 0; // -1 to 1, 0 is straight
    uint32_t kind = Exponential;
    CurveWarp warp; // follows from the shape

    void serialize(BankStream &s);
};

class CurveModel final : public ModelBase
{
public:
    CurveModel() : ModelBase(ModelType::Curve) {}
    static constexpr TypeSet kTypes = {ModelType::Curve};
    static constexpr const char *kName = "CurveModel";
    void serialize(BankStream &s) override;

    // The value for a parameter, and for a place on the timeline.
    float transform(float position) const;
    float transform(uint64_t ticks) const;

    Ref<ModelBase> mReference; // nobody reads it
    DynamicArray<CurvePoint> mPoints;
};

class MappingModel final : public ModelBase
{
public:
    struct Point
    {
        float x = 0; // as stored
        float y = 0; // as the author saw it

        void serialize(BankStream &s) { s.values(x, y); }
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
