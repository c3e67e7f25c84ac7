// Modulators change a property over time: envelopes, LFOs, random values, seek speeds, and levels of side chains.
#pragma once
#include "model/curve.h"

class ModulatorModel : public PropertyOwner
{
public:
    enum class Kind : uint32_t
    {
        AHDSR,
        Random,
        SideChain,
        LFO,
        Seek,
        SpectralSideChain,
        Count
    };
    enum class ValueMode : uint32_t // the units of the modulator's amount or levels
    {
        Plain,  // units of the property that it changes
        Mapped, // units that the author's tool displays
        Other,
        Count
    };
    enum class TimeBase : uint32_t
    {
        Owner,  // the time base of the object that it modulates
        Parent, // the event's time base; for parameters of old banks, the mixer's
        Count
    };

    explicit ModulatorModel(Kind kind) : PropertyOwner(ModelType::Modulator), mKind(kind) {}
    static constexpr TypeSet kTypes = {ModelType::Modulator};
    static constexpr const char *kName = "ModulatorModel";

    // Reads the next modulator of whatever kind. Null after a failure.
    static Owned<ModulatorModel> read(BankStream &s);
    void serialize(BankStream &s) final; // writes it

    bool getPropertyInfo(uint32_t index, float &value) const final;
    ZIRK_RESULT setProperty(uint32_t index, float value) final;

    Ref<PropertyOwner> mTarget;
    uint32_t mTargetProperty = 0;
    Kind mKind; // determines the class
    ValueMode mValueMode = ValueMode::Plain;
    TimeBase mTimeBase = TimeBase::Owner;

protected:
    // As findValue. For an amount or level, `mode` is set to the units that this index stands for.
    virtual float *findWithMode(uint32_t index, ValueMode &mode) = 0;
    virtual void serializeKind(BankStream &s) = 0;
    static float *findAmount(uint32_t index, ValueMode &mode, float &amount);

private:
    struct Header;
    static Owned<ModulatorModel> create(const Header &header);
    static void serializeBody(BankStream &s, const char *id, Owned<ModulatorModel> &created, ModulatorModel *model);
    static void serializeItem(BankStream &s, Owned<ModulatorModel> &created, ModulatorModel *model);
};

// Casts a model to the class of its kind.
template <class Modulator> const Modulator &modulatorAs(const ModulatorModel &model)
{
    return static_cast<const Modulator &>(model);
}

class AHDSRModulatorModel final : public ModulatorModel
{
public:
    enum Curve
    {
        Attack,
        Decay,
        Release,
        NumCurves
    };

    AHDSRModulatorModel() : ModulatorModel(Kind::AHDSR) {}
    // How far a stage has moved from its start level (0) to its end level (1) after the fraction `t` of its time.
    float warpT(int curve, float t) const;
    void updateCurveWarps(); // call this after changing the shapes

    float mInitialValue = 0, mPeakValue = 0, mSustainValue = 0, mFinalValue = 0;
    float mAttackTime = 0, mHoldTime = 0, mDecayTime = 0, mReleaseTime = 0; // ms
    float mAttackShape = 0, mDecayShape = 0, mReleaseShape = 0;             // as CurvePoint::shape

private:
    float *findWithMode(uint32_t index, ValueMode &mode) override;
    void serializeKind(BankStream &s) override;

    CurveWarp mWarps[NumCurves];
};

class RandomModulatorModel final : public ModulatorModel
{
public:
    RandomModulatorModel() : ModulatorModel(Kind::Random) {}

    float mAmount = 0;
    float mOldMinimum = 0, mOldAmount = 0; // in banks before version 85

private:
    float *findWithMode(uint32_t index, ValueMode &mode) override { return findAmount(index, mode, mAmount); }
    void serializeKind(BankStream &s) override;
};

// Follows the level of a side chain.
class SideChainModulatorModel final : public ModulatorModel
{
public:
    SideChainModulatorModel() : ModulatorModel(Kind::SideChain) {}

    float mAmount = 0;
    float mMinimumLevel = 0, mMaximumLevel = 0; // dB
    float mAttackTime = 0, mReleaseTime = 0;    // ms
    bool mUseRMS = false;                       // otherwise the peak level
    Ref<class EffectModel> mSourceEffect;       // in banks before version 83: the target of side chains
    uint32_t mOldWord = 0;                      // in banks before version 85
    float mOldAmount = 0;

private:
    float *findWithMode(uint32_t index, ValueMode &mode) override { return findAmount(index, mode, mAmount); }
    void serializeKind(BankStream &s) override;
};

class LFOModulatorModel final : public ModulatorModel
{
public:
    enum Shape : uint32_t
    {
        Sine,
        Square,
        Triangle,
        SawUp,
        SawDown,
        Noise,
        SmoothNoise,
        Undefined // this and higher numbers: the LFO's value is always 0
    };
    enum Flag : uint32_t
    {
        TempoSync = 1 // mRate is the length of a cycle in beats of the timeline
    };

    LFOModulatorModel() : ModulatorModel(Kind::LFO) {}

    uint32_t mShape = Undefined;
    uint32_t mLFOFlags = 0;
    float mRate = 0; // cycles a second
    float mAmount = 0;
    float mPhase = 0;  // degrees
    float mOffset = 0; // percent: -100 swings below the property's value, 0 around it, 100 above

private:
    float *findWithMode(uint32_t index, ValueMode &mode) override;
    void serializeKind(BankStream &s) override;
};

// Limits how fast a parameter moves.
class SeekModulatorModel final : public ModulatorModel
{
public:
    enum Option : uint32_t
    {
        SeparateSpeeds = 1
    };

    SeekModulatorModel() : ModulatorModel(Kind::Seek) {}

    uint32_t mSeekOptions = 0;
    float mSeekSpeed = 0;     // change per second
    float mSeekSpeedDown = 0; // the same for falling values, with SeparateSpeeds

private:
    float *findWithMode(uint32_t index, ValueMode &mode) override;
    void serializeKind(BankStream &s) override;
};

// Follows the spectrum of a side chain.
class SpectralSideChainModulatorModel final : public ModulatorModel
{
public:
    enum class Analysis : uint32_t
    {
        Level, // RMS
        Centroid,
        Count
    };

    SpectralSideChainModulatorModel() : ModulatorModel(Kind::SpectralSideChain) {}

    Ref<MappingModel> mMapping;
    float mAmount = 0;
    Analysis mAnalysis = Analysis::Level;
    float mMinimumValue = 0, mMaximumValue = 0;
    float mAttackTime = 0, mReleaseTime = 0; // ms

private:
    float *findWithMode(uint32_t index, ValueMode &mode) override { return findAmount(index, mode, mAmount); }
    void serializeKind(BankStream &s) override;
};

// Calls `step` with the class of a kind: withModulatorClass(kind, []<class Modulator>() { ... }).
template <class Step> auto withModulatorClass(ModulatorModel::Kind kind, Step step)
{
    using Kind = ModulatorModel::Kind;
    switch (kind)
    {
    case Kind::AHDSR:
        return step.template operator()<AHDSRModulatorModel>();
    case Kind::Random:
        return step.template operator()<RandomModulatorModel>();
    case Kind::SideChain:
        return step.template operator()<SideChainModulatorModel>();
    case Kind::LFO:
        return step.template operator()<LFOModulatorModel>();
    case Kind::Seek:
        return step.template operator()<SeekModulatorModel>();
    default:
        return step.template operator()<SpectralSideChainModulatorModel>();
    }
}
