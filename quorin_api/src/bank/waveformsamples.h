// The loaded sample data of a waveform, with reference counts.
//
// A load may fail because memory is short or a file can't be read. The next use tries again: a request for the data,
// the start of an event that needs the data, or SampleInstance::retry for a sound that still waits. Meanwhile, the
// sample's state is "loading" again.
#pragma once
#include "bank/soundloader.h"
#include "model/eventapidata.h"
#include "runtime/os.h"

class ResourceLoader;
class WaveformSamples;

// Tags for the two lists that hold a sample.
struct InWaveform;
struct InLoader;

// The data of one waveform out of one bank.
class SampleInstance final : public SampleReference,
                             public ListNode<SampleInstance, InWaveform>,
                             public ListNode<SampleInstance, InLoader>
{
public:
    enum class LoadState : uint32_t
    {
        Unloaded,
        Queued,
        Loading,
        FreeWhenLoaded, // unloaded while it was being loaded: the loader frees the data
        Completed,
        Error,
        Idle,            // loaded, and nobody uses it
        DeleteWhenLoaded // deleted while it was being loaded: the loader deletes the object
    };

    SampleInstance(WaveformSamples &owner, const WaveformSource *source);

    ZIRK_RESULT removeReference(bool allowIdle) override;
    LoadingState getLoadingState() override;
    BankTag bankTag() const override { return mBankTag; }
    const ZIRK_GUID &waveform() const override;

    // The sound to play. Null until it is loaded, and after it was unloaded with its bank.
    ZIRK::Sound *sound() const { return mState.load() == LoadState::Completed ? mSubsound : nullptr; }
    // ZIRK_ERR_RESOURCE_NOT_LOADED if it is neither loaded nor being loaded.
    ZIRK_RESULT isLoaded(bool *loaded) const;
    // Loads the sample again if that has failed. Does nothing if no bank or file has it any more.
    void retry() override;
    bool canSurviveBankUnload() const;
    // Makes the sample independent of its bank's memory, which is about to be freed. False if nobody plays it.
    bool copyDataIfPlaying() const;
    const WaveformSamples &samples() const { return mOwner; }

private:
    friend ResourceLoader;
    friend WaveformSamples;

    WaveformSamples &mOwner;
    const BankTag mBankTag;
    const bool mIsInBank; // otherwise in a separate file
    const BankSource::Location mBankLocation;
    WaveformSource mSource;                   // mSource.mBank stays valid while the sample is queued or loading
    LooseWaveformResourceModel mWaveformCopy; // a copy: a live update may change the waveform meanwhile
    int mReferences = 0;

    std::atomic<LoadState> mState = LoadState::Unloaded; // written under the loader's lock
    ZIRK::Sound *mSound = nullptr;                       // these belong to the loader until the state is Completed
    ZIRK::Sound *mSubsound = nullptr;
    uint32_t mBytes = 0;
};

// All samples of one waveform: one for each bank from which it was requested. This object is deleted with the last of
// them, so keep references to samples only.
class WaveformSamples final : public WaveformResourceInstance
{
public:
    WaveformSamples(WaveformResourceModel &model, ResourceLoader &loader);
    ~WaveformSamples();

    // Returns a sample with a reference, which removeReference releases. The first call starts the load; if it fails,
    // the next call starts it again.
    ZIRK_RESULT loadSampleData(BankTag bank, SampleInstance **sample);
    // Like loadSampleData, but for an instrument, which must not start a first load: returns a sample that was already
    // requested, or null. If its load has failed, it is tried again.
    SampleInstance *getRequestedSample(BankTag bank);

    ZIRK_RESULT bankSourceRemoved(const RuntimeBankModel &bank) override;
    ZIRK_RESULT waveformSourceDestroyed() override;
    void modelMoved(WaveformResourceModel &model) override { mModel = &model; }

private:
    friend ResourceLoader;
    friend SampleInstance;

    SampleInstance *findLoadedSample(BankTag bank, const WaveformSource **source) const;
    void clearModel();

    WaveformResourceModel *mModel;
    const ZIRK_GUID mID;
    ResourceLoader &mLoader;
    IntrusiveList<SampleInstance, InWaveform> mSamples;
};
