// Effects on buses: DSP units (built-in ones and plugins), sends, and sidechains. A sidechain passes the signal of a
// bus to an effect on another bus, or to a modulator, which then reacts to this signal.
#pragma once
#include "model/bus.h"

#include <atomic>

namespace ZIRK
{
class System;
}

class EffectModel : public PropertyOwner
{
public:
    enum Flag : uint32_t
    {
        Bypassed = 1,
        SeparateLevels = 2, // mWetLevel and mDryLevel apply instead of mMix
        // The effect processes its input even while the wet level is 0. So its tail is complete when the wet level
        // rises again.
        KeepsRunning = 4
    };

    using PropertyOwner::PropertyOwner;
    static constexpr TypeSet kTypes = {ModelType::BuiltInEffect, ModelType::PluginEffect, ModelType::SendEffect,
                                       ModelType::SideChainEffect, ModelType::SpectralSideChainEffect};
    static constexpr const char *kName = "EffectModel";

    SpeakerMode mSpeakerMode; // only in banks before version 91; later ones store it in the bus
    uint32_t mFlags = 0;
    float mMix = 100;      // percent of the processed signal in the output
    float mWetLevel = 0;   // gain of the processed signal, dB
    float mDryLevel = -80; // gain of the unprocessed signal, dB
    float mInputLevel = 0; // gain of the signal before it is processed, dB

protected:
    float *findPropertyField(uint32_t index) override;
    void serializeSpeakerMode(BankStream &s) { s.serializeBefore(91, mSpeakerMode); }
    void serializeBypass(BankStream &s); // the flag Bypassed, for banks that store no other flag
    void serializeEffect(BankStream &s); // the chunks that all kinds of effects have at their end
};

// The bytes of a data parameter, with a reference count that threads may share. A unit gets a plain pointer to the
// bytes instead of a copy: `lend` adds a reference for the unit, and `takeBack` removes it when the unit no longer
// needs the bytes.
class EffectParameterData
{
public:
    EffectParameterData() = default;
    EffectParameterData(const EffectParameterData &other) : mBlock(other.mBlock) { addReference(); }
    EffectParameterData(EffectParameterData &&other) noexcept : mBlock(std::exchange(other.mBlock, nullptr)) {}
    EffectParameterData &operator=(EffectParameterData other)
    {
        std::swap(mBlock, other.mBlock);
        return *this;
    }
    ~EffectParameterData() { releaseReference(); }

    ZIRK_RESULT allocate(uint32_t size);
    uint32_t size() const { return mBlock ? mBlock->size : 0; }
    void *data() const { return mBlock ? mBlock + 1 : nullptr; } // aligned to 16 bytes

    void *lend() const
    {
        addReference();
        return data();
    }
    static void takeBack(void *data);

private:
    struct alignas(16) Block
    {
        uint32_t size;
        std::atomic<uint32_t> references;
    };
    void addReference() const
    {
        if (mBlock)
            mBlock->references.fetch_add(1, std::memory_order_relaxed);
    }
    void releaseReference();

    Block *mBlock = nullptr;
};

// The value that a bank stores for one parameter of a unit.
class EffectParameterValue
{
public:
    enum class Type : uint32_t // the values of ZIRK_DSP_PARAMETER_TYPE
    {
        Float,
        Int,
        Bool,
        Data,
        Count // the number of types; as mType: the bank has no value for this parameter
    };

    void serialize(BankStream &s);
    // Copies the type and range of the unit's parameter from its description. If the bank has no value for it, takes
    // the unit's default. Fails with ZIRK_ERR_PLUGIN_OTHER if bank and unit have different types.
    ZIRK_RESULT bind(const struct ZIRK_DSP_PARAMETER_DESC &description);
    // Limits the value to the range of the unit's parameter, if `bind` has been called. Fails with
    // ZIRK_ERR_INTERNAL_FAULT if the parameter isn't an integer.
    ZIRK_RESULT setValue(int32_t value);
    void setValue(float value);

    Type mType = Type::Count;
    union
    {
        float mFloat = 0;
        int32_t mInt;
        bool mBool;
    };
    EffectParameterData mData;

    // Copied from the unit's description, because the description is deleted when the plugin is unloaded.
    bool mIsBound = false;             // `bind` has been called
    int32_t mDataType = 0;             // a ZIRK_DSP_PARAMETER_DATA_TYPE; only used for type Data
    double mMinimum = 0, mMaximum = 0; // only used for types Float and Int
};

// Effects that process the signal with a DSP unit.
class DSPEffectModel : public EffectModel
{
public:
    using EffectModel::EffectModel;
    static constexpr TypeSet kTypes = {ModelType::BuiltInEffect, ModelType::PluginEffect};
    static constexpr const char *kName = "DSPEffectModel";

    // A property with the index FirstGenericIndex + n is parameter n of the unit, if this parameter is a float.
    ZIRK_RESULT setProperty(uint32_t index, float value) override;

    // Number of parameters that the unit has. The bank may contain values for more parameters.
    int getNumDSPParameters() const { return mBoundCount; }
    // Returns null if there is no such parameter.
    EffectParameterValue *getParameter(int index)
    {
        return index < mParameters.count() ? &mParameters[index] : nullptr;
    }

    DynamicArray<EffectParameterValue> mParameters;
    bool mIsSideChainEnabled = false; // sidechains are connected to the unit's sidechain input

protected:
    float *findPropertyField(uint32_t index) override;
    void serializeParameters(BankStream &s);
    // Binds each parameter to that of the unit (EffectParameterValue::bind), and adds parameters that the bank doesn't
    // contain.
    ZIRK_RESULT bind(const struct ZIRK_DSP_DESCRIPTION *description);

    int mBoundCount = 0; // number of parameters that the unit had when `bind` was called
};

// An effect whose unit is part of the engine.
class BuiltInEffectModel final : public DSPEffectModel
{
public:
    BuiltInEffectModel() : DSPEffectModel(ModelType::BuiltInEffect) {}
    static constexpr TypeSet kTypes = {ModelType::BuiltInEffect};
    static constexpr const char *kName = "BuiltInEffectModel";

    void serialize(BankStream &s) override;
    // Binds the parameters to the built-in unit. Called once, after the effect's bank was loaded.
    ZIRK_RESULT init(ZIRK::System *system);

    uint32_t mDSPType = 0; // a ZIRK_DSP_TYPE

private:
    void serializeDSPType(BankStream &s); // banks store another number than mDSPType
    void convertOldPanner(BankStream &s); // banks before version 59 store the panner's mode as a float
};

// An effect whose unit comes from a plugin, which the host must load.
class PluginEffectModel final : public DSPEffectModel
{
public:
    PluginEffectModel() : DSPEffectModel(ModelType::PluginEffect) {}
    static constexpr TypeSet kTypes = {ModelType::PluginEffect};
    static constexpr const char *kName = "PluginEffectModel";

    void serialize(BankStream &s) override;
    // Finds the plugin by its name and binds the parameters. Called after the effect's bank was loaded. Fails with
    // ZIRK_ERR_PLUGIN_UNAVAILABLE if the host hasn't loaded the plugin. The log shows this as a warning, or with
    // `isQuiet` as a plain message.
    ZIRK_RESULT init(ZIRK::System *system, bool isQuiet);
    // Searches for the plugin again if it is missing or was unloaded, because the host may have loaded it meanwhile.
    void updatePluginHandle(ZIRK::System *system);
    bool allowsMissingProperties() const override { return !mPluginHandle; }

    String mPluginName;         // only the first 32 characters are compared
    String mSecondName;         // unused, but stored in banks
    uint32_t mPluginHandle = 0; // 0 while the plugin is missing
};
// Finds a DSP plugin by its name. Fails with ZIRK_ERR_PLUGIN_UNAVAILABLE if the host hasn't loaded it.
ZIRK_RESULT getPluginHandle(ZIRK::System *system, const char *name, uint32_t *handle);

// Sends a copy of the bus's signal to a return bus.
class SendEffectModel final : public EffectModel
{
public:
    SendEffectModel() : EffectModel(ModelType::SendEffect) {}
    static constexpr TypeSet kTypes = {ModelType::SendEffect};
    static constexpr const char *kName = "SendEffectModel";

    void serialize(BankStream &s) override;

    float mLevel = 0; // gain of the copy, dB
    Ref<ReturnBusModel> mReturnBus;

private:
    float *findPropertyField(uint32_t index) override;
};

// Sends the signal of its bus to the sidechain inputs of other effects, and to modulators.
class SideChainEffectModel final : public EffectModel
{
public:
    SideChainEffectModel() : EffectModel(ModelType::SideChainEffect) {}
    static constexpr TypeSet kTypes = {ModelType::SideChainEffect};
    static constexpr const char *kName = "SideChainEffectModel";

    void serialize(BankStream &s) override;

    float mLevel = 0;                                    // gain of the signal that is sent, dB
    bool mIsActive = true;                               // if false, nothing is sent to mTargets
    DynamicArray<Ref<EffectModel>> mTargets;             // the effects that get the signal
    DynamicArray<Ref<class ModulatorModel>> mModulators; // the envelope followers that measure the signal

private:
    float *findPropertyField(uint32_t index) override;
};

// Analyses the spectrum of its bus for modulators.
class SpectralSideChainEffectModel final : public EffectModel
{
public:
    SpectralSideChainEffectModel() : EffectModel(ModelType::SpectralSideChainEffect) {}
    static constexpr TypeSet kTypes = {ModelType::SpectralSideChainEffect};
    static constexpr const char *kName = "SpectralSideChainEffectModel";

    void serialize(BankStream &s) override;

    uint32_t channel() const { return mSettings & 0xFF; } // the channel that is analysed if downmix() is 0
    uint32_t downmix() const;                             // 1: a mono mix of all channels is analysed

    float mLevel = 0;           // gain of the measured levels, dB
    float mAnalysisMinimum = 0; // limits of the frequency band that is analysed, in Hz
    float mAnalysisMaximum = 0;
    uint32_t mSettings = 0;                              // bits 0 to 7: channel(), bits 8 to 11: downmix()
    DynamicArray<Ref<class ModulatorModel>> mModulators; // the modulators that react to the spectrum

private:
    float *findPropertyField(uint32_t index) override;
};
