// A modulator changes a property of an object while the object plays. There is one class for each kind: envelopes,
// LFOs, random values, followers of a sidechain, and limits to the speed of a change (seek).
#pragma once
#include "model/curve.h"

// The base class of all modulators.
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
    enum class ValueMode : uint32_t // in which form the modulator's amount or levels are stored
    {
        SliderScale, // on the scale of the property's slider (see MappingModel), or plain values without a mapping
        Mapped,      // in the property's unit, for example dB
        Other,       // the stored amount or levels aren't used
        Count
    };
    enum class TimeBase : uint32_t
    {
        TargetClock, // the clock of the modulated object, which runs faster or slower with the object's pitch
        MixerClock,  // the clock of the mixer, which always runs at the same speed
        Count
    };

    explicit ModulatorModel(Kind kind) : PropertyOwner(ModelType::Modulator), mKind(kind) {}
    static constexpr TypeSet kTypes = {ModelType::Modulator};
    static constexpr const char *kName = "ModulatorModel";

    // Reads the next modulator from a bank; the file says of which kind it is. Returns null after a failure.
    static Owned<ModulatorModel> read(BankStream &s);
    void serialize(BankStream &s) final; // only writes; `read` creates the object of the right class

    bool getPropertyInfo(uint32_t index, float &value) const final;
    ZIRK_RESULT setProperty(uint32_t index, float value) final;

    Ref<PropertyOwner> mTarget;   // the model whose property is changed
    uint32_t mTargetProperty = 0; // PropertyIndex of this property
    Kind mKind;                   // determines the class
    ValueMode mValueMode = ValueMode::SliderScale;
    TimeBase mTimeBase = TimeBase::TargetClock;

protected:
    // Like findPropertyField. If `index` is an amount or a level, `mode` becomes the ValueMode that this PropertyIndex
    // stands for.
    virtual float *findPropertyFieldAndMode(uint32_t index, ValueMode &mode) = 0;
    virtual void serializeKindFields(BankStream &s) = 0; // the fields that only this kind of modulator has
    // Implements findPropertyFieldAndMode for the amount, which most kinds of modulators have.
    static float *findAmount(uint32_t index, ValueMode &mode, float &amount);

private:
    struct CommonFields; // the fields that all kinds have at their start
    static Owned<ModulatorModel> create(const CommonFields &fields);
    // Both functions write `model`. If `model` is null, they read a modulator and put it into `created`.
    static void serializeBody(BankStream &s, const char *id, Owned<ModulatorModel> &created, ModulatorModel *model);
    static void serializeItem(BankStream &s, Owned<ModulatorModel> &created, ModulatorModel *model);
};

// Casts a model to the class `Modulator`, which must fit its mKind.
template <class Modulator> const Modulator &modulatorAs(const ModulatorModel &model)
{
    return static_cast<const Modulator &>(model);
}

// An envelope with the stages attack, hold, decay, sustain and release.
class AHDSRModulatorModel final : public ModulatorModel
{
public:
    enum Curve // the stages in which the level changes
    {
        Attack,
        Decay,
        Release,
        NumCurves
    };

    AHDSRModulatorModel() : ModulatorModel(Kind::AHDSR) {}
    // Returns how far a stage has moved from its start level (0) to its end level (1). `t` is the part of its time that
    // has passed, 0 to 1.
    float warpT(int curve, float t) const;
    void updateCurveWarps(); // call this after changing the shapes

    float mInitialValue = 0, mPeakValue = 0, mSustainValue = 0, mFinalValue = 0; // see ValueMode
    float mAttackTime = 0, mHoldTime = 0, mDecayTime = 0, mReleaseTime = 0;      // ms
    float mAttackShape = 0, mDecayShape = 0, mReleaseShape = 0;                  // -1 to 1, see CurvePoint::shape

private:
    float *findPropertyFieldAndMode(uint32_t index, ValueMode &mode) override;
    void serializeKindFields(BankStream &s) override;

    CurveWarp mWarps[NumCurves];
};

// Changes the property by a random value, which is chosen each time the target starts to play.
class RandomModulatorModel final : public ModulatorModel
{
public:
    RandomModulatorModel() : ModulatorModel(Kind::Random) {}

    float mAmount = 0; // size of the range from which the random value is chosen; see ValueMode
    // Only in banks before version 85. For volumes, mOldMinimum is the lowest random value. For all other properties,
    // mOldAmount is half of the random range.
    float mOldMinimum = 0, mOldAmount = 0;

private:
    float *findPropertyFieldAndMode(uint32_t index, ValueMode &mode) override
    {
        return findAmount(index, mode, mAmount);
    }
    void serializeKindFields(BankStream &s) override;
};

// An envelope follower: its value depends on the level of a sidechain.
class SideChainModulatorModel final : public ModulatorModel
{
public:
    SideChainModulatorModel() : ModulatorModel(Kind::SideChain) {}

    float mAmount = 0; // how far the modulator changes the property at its full effect; see ValueMode
    // dB. At the minimum level of the sidechain, the modulator has no effect; at the maximum level, it has its full
    // effect.
    float mMinimumLevel = 0, mMaximumLevel = 0;
    float mAttackTime = 0, mReleaseTime = 0; // ms
    bool mUseRMS = false;                    // false: follows the peak level
    // Only in banks before version 83: the effect whose sidechain input was followed.
    Ref<class EffectModel> mSourceEffect;
    // Only in banks before version 85: an unused word, and the amount on the slider scale.
    uint32_t mUnusedOldWord = 0;
    float mOldAmount = 0;

private:
    float *findPropertyFieldAndMode(uint32_t index, ValueMode &mode) override
    {
        return findAmount(index, mode, mAmount);
    }
    void serializeKindFields(BankStream &s) override;
};

// A low-frequency oscillator.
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
        Undefined // with this or any higher number, the LFO's value is always 0
    };
    enum Flag : uint32_t
    {
        TempoSync = 1 // mRate is the length of a cycle, in beats of the event's timeline
    };

    LFOModulatorModel() : ModulatorModel(Kind::LFO) {}

    uint32_t mShape = Undefined; // a Shape
    uint32_t mLFOFlags = 0;      // a set of Flags
    float mRate = 0;             // cycles per second, unless TempoSync is set
    float mAmount = 0;           // difference between the highest and the lowest value; see ValueMode
    float mPhase = 0;            // where in the cycle the LFO starts, in degrees
    float mOffset = 0; // percent; at -100 the LFO swings below the property's value, at 0 around it, at 100 above it

private:
    float *findPropertyFieldAndMode(uint32_t index, ValueMode &mode) override;
    void serializeKindFields(BankStream &s) override;
};

// Limits how fast a property changes.
class SeekModulatorModel final : public ModulatorModel
{
public:
    enum Option : uint32_t
    {
        SeparateSpeeds = 1 // rising values use mSeekSpeed, falling ones mSeekSpeedDown
    };

    SeekModulatorModel() : ModulatorModel(Kind::Seek) {}

    uint32_t mSeekOptions = 0;
    float mSeekSpeed = 0;     // largest change per second
    float mSeekSpeedDown = 0; // largest change per second of falling values, if SeparateSpeeds is set

private:
    float *findPropertyFieldAndMode(uint32_t index, ValueMode &mode) override;
    void serializeKindFields(BankStream &s) override;
};

// Like SideChainModulatorModel, but reacts to a band of the spectrum, or to the spectral centroid.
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

    Ref<MappingModel> mMapping; // the scale for the measured values: equal steps on its slider have equal effects
    float mAmount = 0;          // how far the modulator changes the property at its full effect; see ValueMode
    Analysis mAnalysis = Analysis::Level;
    // dB for Level, Hz for Centroid. The modulator has no effect at the minimum, and its full effect at the maximum.
    float mMinimumValue = 0, mMaximumValue = 0;
    float mAttackTime = 0, mReleaseTime = 0; // ms

private:
    float *findPropertyFieldAndMode(uint32_t index, ValueMode &mode) override
    {
        return findAmount(index, mode, mAmount);
    }
    void serializeKindFields(BankStream &s) override;
};

// Calls a template lambda with the class for a kind: withModulatorClass(kind, []<class Modulator>() { ... }).
template <class Function> auto withModulatorClass(ModulatorModel::Kind kind, Function function)
{
    using Kind = ModulatorModel::Kind;
    switch (kind)
    {
    case Kind::AHDSR:
        return function.template operator()<AHDSRModulatorModel>();
    case Kind::Random:
        return function.template operator()<RandomModulatorModel>();
    case Kind::SideChain:
        return function.template operator()<SideChainModulatorModel>();
    case Kind::LFO:
        return function.template operator()<LFOModulatorModel>();
    case Kind::Seek:
        return function.template operator()<SeekModulatorModel>();
    default:
        return function.template operator()<SpectralSideChainModulatorModel>();
    }
}
