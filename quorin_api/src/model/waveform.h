// Where the sound of a waveform lies, and how it is loaded.
#pragma once
#include "model/modelbase.h"

enum class WaveformLoadingMode : uint32_t
{
    CompressedSample, // kept in memory as it is stored
    Sample,           // decoded into memory
    Stream,
    Undefined, // only in old banks, until the loader has converted them. Doesn't play
    Count
};

// Identifies a loaded bank, and is never reused while the runtime lives. 0 is none.
using BankTag = uint32_t;

// The part of a bank's file that holds a waveform.
struct WaveformSource
{
    static constexpr uint32_t kNotInBank = UINT32_MAX;

    class RuntimeBankModel *mBank = nullptr; // null once the bank is unloaded
    uint32_t mSoundBankIndex = 0;
    uint32_t mSubsoundIndex = 0;

    bool isInBank() const { return mSoundBankIndex != kNotInBank && mSubsoundIndex != kNotInBank; }
    void serialize(BankStream &s) { s.serialize(mSoundBankIndex, mSubsoundIndex); }
};
BankTag getSourceBankTag(const WaveformSource &source);

// The playing side of a waveform. The model tells it when the waveform's sample data are removed.
class WaveformResourceInstance
{
public:
    virtual ZIRK_RESULT bankSourceRemoved(const RuntimeBankModel &bank) = 0;
    virtual ZIRK_RESULT waveformSourceDestroyed() = 0; // must not keep a pointer to the model
    // A live update has moved the content that this instance plays into another model.
    virtual void modelMoved(class WaveformResourceModel &model) = 0;

protected:
    ~WaveformResourceInstance() = default;
};

class WaveformResourceModel : public ModelBase
{
public:
    using ModelBase::ModelBase;
    static constexpr TypeSet kTypes = {ModelType::LooseWaveformResource, ModelType::BankWaveformResource};
    static constexpr const char *kName = "WaveformResourceModel";

    // Finds the waveform in the bank with that tag, or else in any other bank. Null for separate files.
    virtual const WaveformSource *findBankSource(BankTag) const { return nullptr; }

    WaveformLoadingMode mLoadingMode = WaveformLoadingMode::Undefined;
    WaveformResourceInstance *mInstance = nullptr; // set by the instance itself
};

// A waveform in a separate file.
class LooseWaveformResourceModel final : public WaveformResourceModel
{
public:
    LooseWaveformResourceModel() : WaveformResourceModel(ModelType::LooseWaveformResource) {}
    static constexpr TypeSet kTypes = {ModelType::LooseWaveformResource};
    static constexpr const char *kName = "LooseWaveformResourceModel";
    void serialize(BankStream &s) override;

    String mPath;
    uint32_t mLooseValue = 0; // unused, but kept in banks
};

// A waveform in one or more banks.
class BankWaveformResourceModel final : public WaveformResourceModel
{
public:
    BankWaveformResourceModel() : WaveformResourceModel(ModelType::BankWaveformResource) {}
    static constexpr TypeSet kTypes = {ModelType::BankWaveformResource};
    static constexpr const char *kName = "BankWaveformResourceModel";
    void serialize(BankStream &s) override;

    const WaveformSource *findBankSource(BankTag tag) const override;
    // Call this when another bank has brought the same waveform, `twin`, which is deleted after the call.
    ZIRK_RESULT addBankSource(const BankWaveformResourceModel &twin);
    ZIRK_RESULT removeBankSource(const RuntimeBankModel &bank);

    WaveformSource mSource;                   // in the bank that brought the model
    DynamicArray<WaveformSource> mSourceList; // in the others
};
