// Effects on buses: units of the engine or of plugins, sends, and side chains.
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
        KeepsRunning = 4    // gets its input even at a wet level of 0, so that there is no gap when it is heard again
    };

    using PropertyOwner::PropertyOwner;
    static constexpr TypeSet kTypes = {ModelType::BuiltInEffect, ModelType::PluginEffect, ModelType::SendEffect,
                                       ModelType::SideChainEffect, ModelType::SpectralSideChainEffect};
    static constexpr const char *kName = "EffectModel";

    SpeakerMode mSpeakerMode; // in banks before version 91; later ones store it in the bus
    uint32_t mFlags = 0;
    float mMix = 100;      // percent
    float mWetLevel = 0;   // dB
    float mDryLevel = -80; // dB
    float mInputLevel = 0; // dB

protected:
    float *findValue(uint32_t index) override;
    void serializeSpeakerMode(BankStream &s) { s.serializeBefore(91, mSpeakerMode); }
    void serializeBypass(BankStream &s);
    void serializeEffect(BankStream &s); // the chunks at the end of each item
};

// A block of bytes for a data parameter, with a reference count: it may be shared between threads, and the last owner
// frees it. A unit only gets a pointer to the bytes, from which takeBack finds the block.
class EffectParameterData
{
public:
    EffectParameterData() = default;
    EffectParameterData(const EffectParameterData &other) : mBlock(other.mBlock) { hold(); }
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

    // For bytes that a unit keeps: `lend` adds a reference, `takeBack` removes it.
    void *lend() const
    {
        hold();
        return data();
    }
    static void takeBack(void *data);

private:
    struct alignas(16) Block
    {
        uint32_t size;
        std::atomic<uint32_t> holders;
    };
    void hold() const
    {
        if (mBlock)
            mBlock->holders.fetch_add(1, std::memory_order_relaxed);
    }
    void releaseReference();

    Block *mBlock = nullptr;
};

// One parameter of a unit, with the value that the author gave it.
class EffectParameterValue
{
public:
    enum class Type : uint32_t // as ZIRK_DSP_PARAMETER_TYPE
    {
        Float,
        Int,
        Bool,
        Data,
        Count // no value yet
    };

    void serialize(BankStream &s);
    // Connects the value to a parameter of the unit. A parameter that the bank lacks gets the unit's default.
    // ZIRK_ERR_PLUGIN_OTHER if the types differ.
    ZIRK_RESULT bind(const struct ZIRK_DSP_PARAMETER_DESC &description);
    // Limits the value to the range of the unit's parameter, once that is known. ZIRK_ERR_INTERNAL_FAULT if the
    // parameter isn't an integer.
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

    // Copied from the unit's description, which is gone once its plugin is unloaded.
    bool mIsBound = false;
    int32_t mDataType = 0;             // for data: a ZIRK_DSP_PARAMETER_DATA_TYPE
    double mMinimum = 0, mMaximum = 0; // for numbers
};

// Effects with a unit that processes the signal.
class DSPEffectModel : public EffectModel
{
public:
    using EffectModel::EffectModel;
    static constexpr TypeSet kTypes = {ModelType::BuiltInEffect, ModelType::PluginEffect};
    static constexpr const char *kName = "DSPEffectModel";

    // Properties from PropertyIndex::FirstGenericIndex on are the unit's parameters of type float.
    ZIRK_RESULT setProperty(uint32_t index, float value) override;

    // Number of parameters of the unit; the bank may hold more.
    int getNumDSPParameters() const { return mBoundCount; }
    EffectParameterValue *getParameter(int index)
    {
        return index < mParameters.count() ? &mParameters[index] : nullptr;
    }

    DynamicArray<EffectParameterValue> mParameters;
    bool mIsSideChainEnabled = false; // side chains may feed it

protected:
    float *findValue(uint32_t index) override;
    void serializeParameters(BankStream &s);
    // Connects the parameters to those of the unit, and adds those that the bank lacks. ZIRK_ERR_PLUGIN_OTHER if their
    // types differ.
    ZIRK_RESULT bind(const struct ZIRK_DSP_DESCRIPTION *description);

    int mBoundCount = 0;
};

class BuiltInEffectModel final : public DSPEffectModel
{
public:
    BuiltInEffectModel() : DSPEffectModel(ModelType::BuiltInEffect) {}
    static constexpr TypeSet kTypes = {ModelType::BuiltInEffect};
    static constexpr const char *kName = "BuiltInEffectModel";

    void serialize(BankStream &s) override;
    // Called once, when the effect's bank has loaded.
    ZIRK_RESULT init(ZIRK::System *system);

    uint32_t mDSPType = 0; // a ZIRK_DSP_TYPE

private:
    void serializeDSPType(BankStream &s);
    void convertOldPanner(BankStream &s);
};

class PluginEffectModel final : public DSPEffectModel
{
public:
    PluginEffectModel() : DSPEffectModel(ModelType::PluginEffect) {}
    static constexpr TypeSet kTypes = {ModelType::PluginEffect};
    static constexpr const char *kName = "PluginEffectModel";

    void serialize(BankStream &s) override;
    // Called when the effect's bank has loaded. ZIRK_ERR_PLUGIN_UNAVAILABLE while there is no plugin of that name; this
    // is logged, as a warning unless `isQuiet`.
    ZIRK_RESULT init(ZIRK::System *system, bool isQuiet);
    // Looks for the plugin again: since `init`, the host may have unloaded, reloaded or first loaded it.
    void updatePluginHandle(ZIRK::System *system);
    bool allowsMissingProperties() const override { return !mPluginHandle; }

    String mPluginName;         // only the first 32 characters are compared
    String mSecondName;         // unused, but kept in banks
    uint32_t mPluginHandle = 0; // 0 while the plugin is missing
};
// ZIRK_ERR_PLUGIN_UNAVAILABLE when the engine has no unit of that name.
ZIRK_RESULT getPluginHandle(ZIRK::System *system, const char *name, uint32_t *handle);

class SendEffectModel final : public EffectModel
{
public:
    SendEffectModel() : EffectModel(ModelType::SendEffect) {}
    static constexpr TypeSet kTypes = {ModelType::SendEffect};
    static constexpr const char *kName = "SendEffectModel";

    void serialize(BankStream &s) override;

    float mLevel = 0; // dB
    Ref<ReturnBusModel> mReturnBus;

private:
    float *findValue(uint32_t index) override;
};

// Sends the signal of its bus to the side-chain inputs of other effects, and to modulators.
class SideChainEffectModel final : public EffectModel
{
public:
    SideChainEffectModel() : EffectModel(ModelType::SideChainEffect) {}
    static constexpr TypeSet kTypes = {ModelType::SideChainEffect};
    static constexpr const char *kName = "SideChainEffectModel";

    void serialize(BankStream &s) override;

    float mLevel = 0; // dB
    bool mIsActive = true;
    DynamicArray<Ref<EffectModel>> mTargets;
    DynamicArray<Ref<class ModulatorModel>> mModulators;

private:
    float *findValue(uint32_t index) override;
};

// Sends the signal of its bus to modulators that follow its spectrum.
class SpectralSideChainEffectModel final : public EffectModel
{
public:
    SpectralSideChainEffectModel() : EffectModel(ModelType::SpectralSideChainEffect) {}
    static constexpr TypeSet kTypes = {ModelType::SpectralSideChainEffect};
    static constexpr const char *kName = "SpectralSideChainEffectModel";

    void serialize(BankStream &s) override;

    uint32_t channel() const { return mSettings & 0xFF; } // the only channel that is measured, unless downmix() is 1
    uint32_t downmix() const;                             // 1: measures a mono mix

    float mLevel = 0;           // dB
    float mAnalysisMinimum = 0; // parameters 2 and 3 of its unit
    float mAnalysisMaximum = 0;
    uint32_t mSettings = 0;
    DynamicArray<Ref<class ModulatorModel>> mModulators;

private:
    float *findValue(uint32_t index) override;
};
