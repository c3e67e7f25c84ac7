// Parameters are named values with which a host controls events. This file also describes how an event uses a
// parameter.
#pragma once
#include "model/propertyowner.h"

struct ParameterState
{
    static constexpr float kNoDefault = 3.4028235e38f; // the largest float

    float mAPIValue = kNoDefault; // for a global parameter: the value that the host has set. Guarded by the API lock
};

class ParameterModel final : public PropertyOwner, public KeptOnLiveUpdate<ParameterState>
{
public:
    enum Flag : uint32_t
    {
        Global = 0x1,             // one value for the whole runtime, not one for each event instance
        LockedWhileActive = 0x2,  // keeps its value while its event plays
        SeparateSeekSpeeds = 0x4, // in old banks: mSeekSpeedDown applies to falling values
        Discrete = 0x8,           // whole numbers
        ReadOnly = 0x10,
        Labeled = 0x20
    };
    // Number of kinds. The host sets parameters of kind 0; the others are computed from events and listeners in 3D.
    static constexpr uint32_t kKinds = 10;

    // The ID under which the host knows a parameter: a hash of mID.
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

    static PublicID publicIDOf(const ZIRK_GUID &parameter);
    PublicID calculatePublicID() const { return publicIDOf(mID); }
    float defaultValue() const { return mDefaultValue == kNoDefault ? mMinimum : mDefaultValue; }
    // The value that the parameter takes when it is set to `value`.
    float clampValue(float value) const;
    bool usesFixedValue() const; // the value can never change
    bool hasValueAutomation() const { return hasAutomation(PropertyIndex::Value); }
    bool isBuiltInKind() const { return mKind >= 1 && mKind < kKinds; }
    bool isSpatialKind() const { return isBuiltInKind() && mKind != 6; } // its events are 3D
    bool isGlobal() const { return mFlags & Global; }
    bool isReadOnly(bool includeGlobal) const { return mFlags & (includeGlobal ? ReadOnly | Global : ReadOnly); }

    // ZIRK_ERR_TEXT_CUT when the buffer is too small. `retrieved`, with the terminator, may be null.
    ZIRK_RESULT getLabel(int index, char *buffer, int size, int *retrieved) const;
    ZIRK_RESULT getLabelIndex(const char *label, float *value) const; // ZIRK_ERR_NOT_FOUND

    float apiValue() const { return mAPIValue == kNoDefault ? defaultValue() : mAPIValue; }

    uint32_t mKind = 0; // as ZIRK_QUORIN_PARAMETER_TYPE
    uint32_t mFlags = 0;
    float mMinimum = 0;
    float mMaximum = 0;
    float mDefaultValue = kNoDefault;
    float mVelocity = 0; // change of the value per second, without the host
    String mName;
    DynamicArray<String> mLabels; // label n names the value n

    // Only in banks before version 143. The loader turns these speeds into a modulator.
    float mSeekSpeed = 0;
    float mSeekSpeedDown = 0;

private:
    float *findValue(uint32_t index) override;
};

// The use of a parameter in an event: what it controls and triggers there.
class ParameterLayoutModel final : public ModelBase
{
public:
    enum Flag : uint32_t
    {
        Global = 1
    };
    // A range of the parameter in which an instrument plays. Banks before version 130 have them here, later ones as a
    // condition of the instrument.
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
    DynamicArray<Ref<InstrumentModel>> mInstruments; // whose conditions depend on the parameter
    DynamicArray<LegacyRegion> mLegacyRegions;
    uint32_t mFlags = 0;

private:
    void serializeRegions(BankStream &s);
};
