// Waveforms, the sounds that instruments play: where their sample data are stored, and how they are loaded. Besides its
// models, a bank contains sample banks ("sound banks") with the audio data of many waveforms.
#pragma once
#include "model/modelbase.h"

enum class WaveformLoadingMode : uint32_t
{
    CompressedSample, // loaded into memory, and decoded while it plays
    Sample,           // decoded when it is loaded
    Stream,           // read from the file while it plays
    Undefined,        // only in old banks. A waveform with this mode can't play, so the loader replaces the mode
    Count
};

// A number for each load of a bank, never used twice in the same runtime. 0 means no bank.
using BankTag = uint32_t;

// Where a bank's file contains a waveform.
struct WaveformSource
{
    // Stored instead of an index if the bank has no sample data for the waveform.
    static constexpr uint32_t kNotInBank = UINT32_MAX;

    class RuntimeBankModel *mBank = nullptr; // null after the bank was unloaded
    uint32_t mSoundBankIndex = 0;            // which of the bank's sample banks
    uint32_t mSubsoundIndex = 0;             // which sound of that sample bank

    bool isInBank() const { return mSoundBankIndex != kNotInBank && mSubsoundIndex != kNotInBank; }
    void serialize(BankStream &s) { s.serialize(mSoundBankIndex, mSubsoundIndex); }
};
BankTag getSourceBankTag(const WaveformSource &source); // 0 after the bank was unloaded

// The loaded sample data or the open streams of one waveform. A WaveformResourceModel has at most one such instance,
// and notifies the instance when the waveform can no longer be read.
class WaveformResourceInstance
{
public:
    // `bank`, which contains the waveform, is being unloaded.
    virtual ZIRK_RESULT bankSourceRemoved(const RuntimeBankModel &bank) = 0;
    // The WaveformResourceModel is about to be deleted: free the sample data, and drop all pointers to the model.
    virtual ZIRK_RESULT waveformSourceDestroyed() = 0;
    // A live update has given this instance's model new data. `model` is a new object with the old data. From now on,
    // this instance belongs to `model`.
    virtual void setModel(class WaveformResourceModel &model) = 0;

protected:
    ~WaveformResourceInstance() = default;
};

class WaveformResourceModel : public ModelBase
{
public:
    using ModelBase::ModelBase;
    static constexpr TypeSet kTypes = {ModelType::LooseWaveformResource, ModelType::BankWaveformResource};
    static constexpr const char *kName = "WaveformResourceModel";

    // Finds the waveform in the bank with this tag or, if this bank doesn't contain the waveform, in any other loaded
    // bank. Returns null if no loaded bank contains the waveform, or if the waveform is a separate file.
    virtual const WaveformSource *findBankSource(BankTag) const { return nullptr; }

    WaveformLoadingMode mLoadingMode = WaveformLoadingMode::Undefined;
    // Null while the waveform is neither loaded nor streamed. The instance itself sets and clears this pointer.
    WaveformResourceInstance *mInstance = nullptr;
};

// A waveform that is stored in an audio file of its own, outside of banks.
class LooseWaveformResourceModel final : public WaveformResourceModel
{
public:
    LooseWaveformResourceModel() : WaveformResourceModel(ModelType::LooseWaveformResource) {}
    static constexpr TypeSet kTypes = {ModelType::LooseWaveformResource};
    static constexpr const char *kName = "LooseWaveformResourceModel";
    void serialize(BankStream &s) override;

    String mPath;             // of the audio file
    uint32_t mLooseValue = 0; // unused, but stored in banks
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
    // Call this when another loaded bank also contains this waveform. `duplicate` is the model from that bank; the
    // caller deletes it afterwards.
    ZIRK_RESULT addBankSource(const BankWaveformResourceModel &duplicate);
    ZIRK_RESULT removeBankSource(const RuntimeBankModel &bank); // call this when `bank` is unloaded

    WaveformSource mSource;                   // where the waveform is in the first loaded bank that contained it
    DynamicArray<WaveformSource> mSourceList; // where it is in all other loaded banks
};
