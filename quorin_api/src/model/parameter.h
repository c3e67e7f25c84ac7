// A parameter is a named value with which the host controls events, such as a car's speed. ParameterModel describes the
// parameter itself, ParameterLayoutModel what it changes in one event.
#pragma once
#include "model/propertyowner.h"

// Runtime state of a parameter. A live update of the model does not change it.
struct ParameterState
{
    static constexpr float kNoValue = 3.4028235e38f; // FLT_MAX: no value is set

    float mAPIValue = kNoValue; // the value that the host has set for a global parameter. Guarded by the API lock
};

class ParameterModel final : public PropertyOwner, public KeptOnLiveUpdate<ParameterState>
{
public:
    enum Flag : uint32_t
    {
        Global = 0x1,             // one value for all events; otherwise each event instance has its own
        LockedWhileActive = 0x2,  // the value can't change while the event plays
        SeparateSeekSpeeds = 0x4, // only in old banks: mSeekSpeedDown applies to falling values
        Discrete = 0x8,           // only whole numbers
        ReadOnly = 0x10,          // the host can't set the value
        Labeled = 0x20            // the values have names, see mLabels
    };
    // Number of values of mKind.
    static constexpr uint32_t kKindCount = 10;

    // The ID that the host uses for a parameter (ZIRK_QUORIN_PARAMETER_ID), a hash of mID.
    struct PublicID
    {
        uint32_t data1, data2;
        bool operator==(const PublicID &) const = default;
        void serialize(BankStream &s) { s.serialize(data1, data2); }
    };

    ParameterModel() : PropertyOwner(ModelType::Parameter) {}
    static constexpr TypeSet kTypes = {ModelType::Parameter};
    static constexpr const char *kName = "ParameterModel";

    bool getPropertyInfo(uint32_t index, float &value) const override;
    void serialize(BankStream &s) override;

    static PublicID publicIDOf(const ZIRK_GUID &parameter); // `parameter` is the mID of a ParameterModel
    PublicID calculatePublicID() const { return publicIDOf(mID); }
    // Returns the minimum if the author has not set a default.
    float defaultValue() const { return mDefaultValue == kNoValue ? mMinimum : mDefaultValue; }
    // Limits a new value to the parameter's range. A parameter with a fixed value keeps that value.
    float clampValue(float value) const;
    // Returns whether the value is always mDefaultValue: neither the host nor the runtime nor a curve can change it.
    bool usesFixedValue() const;
    bool hasValueAutomation() const { return hasAutomation(PropertyIndex::Value); }
    bool isBuiltInKind() const { return mKind >= 1 && mKind < kKindCount; }
    // Returns whether the runtime computes the value from the event's 3D position, which makes the event a 3D event.
    // Kind 6 (LISTENER_HEADING) depends only on the listener.
    bool isSpatialKind() const { return isBuiltInKind() && mKind != 6; }
    bool isGlobal() const { return mFlags & Global; }
    // With `includeGlobal`, global parameters count as read-only, too: a single event can't set them.
    bool isReadOnly(bool includeGlobal) const { return mFlags & (includeGlobal ? ReadOnly | Global : ReadOnly); }

    // Copies label `index` to `buffer` of `size` bytes. Returns ZIRK_ERR_TEXT_CUT if the label didn't fit. `retrieved`
    // gets the number of bytes that were copied, with the terminating zero; it may be null. If `size` is 0, nothing is
    // copied, and `retrieved` gets the size that the label needs.
    ZIRK_RESULT getLabel(int index, char *buffer, int size, int *retrieved) const;
    // Returns the value that has this label. Fails with ZIRK_ERR_NOT_FOUND if there is no such label, and with
    // ZIRK_ERR_INTERNAL_FAULT if the value is outside the parameter's range.
    ZIRK_RESULT getLabelIndex(const char *label, float *value) const;

    // Returns the value that the host has set for a global parameter, or else the default.
    float apiValue() const { return mAPIValue == kNoValue ? defaultValue() : mAPIValue; }

    // A ZIRK_QUORIN_PARAMETER_TYPE. The host sets parameters of kind 0. All other kinds are built in: the runtime
    // computes them from the 3D positions of events and listeners.
    uint32_t mKind = 0;
    uint32_t mFlags = 0;
    float mMinimum = 0;
    float mMaximum = 0;
    float mDefaultValue = kNoValue;
    float mVelocity = 0; // how much the value rises per second without a call of the host; below 0, it falls
    String mName;
    DynamicArray<String> mLabels; // names for the values 0, 1, 2 ...

    // Only in banks before version 143: the largest change per second. The loader converts these speeds to a
    // SeekModulatorModel.
    float mSeekSpeed = 0;
    float mSeekSpeedDown = 0;

private:
    float *findPropertyField(uint32_t index) override;
};

// Lists what a parameter changes in one event: the curves that read the parameter, and the instruments that it can
// start and stop.
class ParameterLayoutModel final : public ModelBase
{
public:
    enum Flag : uint32_t
    {
        // The layout of a global parameter that belongs to no event. Its curves change buses of the mixer, for example.
        Global = 1
    };
    // The instrument plays while the parameter is between `start` and `end`. Only in banks before version 130; later
    // ones store such a range in InstrumentModel::mConditions.
    struct LegacyRegion
    {
        Ref<class InstrumentModel> instrument;
        float start = 0, end = 0;
        bool isEndInclusive = true;

        void serialize(BankStream &s) { s.serialize(instrument, start, end, isEndInclusive); }
    };

    ParameterLayoutModel() : ModelBase(ModelType::ParameterLayout) {}
    static constexpr TypeSet kTypes = {ModelType::ParameterLayout};
    static constexpr const char *kName = "ParameterLayoutModel";
    void serialize(BankStream &s) override;

    Ref<ParameterModel> mParameter;
    DynamicArray<Ref<class ControllerModel>> mControllers;
    DynamicArray<Ref<InstrumentModel>> mInstruments; // instruments whose conditions depend on the parameter
    DynamicArray<LegacyRegion> mLegacyRegions;
    uint32_t mFlags = 0;

private:
    void serializeLegacyRegions(BankStream &s); // only for banks before version 130
};
