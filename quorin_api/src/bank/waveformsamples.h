// The sample data of a waveform that somebody holds.
//
// A load may fail, for want of memory or since a file can't be read. The next use tries again: whoever asks a waveform
// for its data, an event that starts with them, and `SampleInstance::retry`, for a sound that goes on waiting. It is on
// its way then, as when it was loaded first.
#pragma once
#include "bank/soundloader.h"
#include "model/eventapidata.h"
#include "runtime/os.h"

class ResourceLoader;
class WaveformSamples;

// Which of its lists a sample is in.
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
        Dropped, // while it loads: the loader lets the data go
        Completed,
        Error,
        Idle,     // loaded, and nobody uses it
        Abandoned // while it loads: the loader frees it
    };

    SampleInstance(WaveformSamples &owner, const WaveformSource *source);

    ZIRK_RESULT removeReference(bool allowIdle) override;
    LoadingState getLoadingState() override;
    BankTag bankTag() const override { return mBankTag; }
    const ZIRK_GUID &waveform() const override;

    // What can be played; null until it is loaded, and when its bank has taken it away.
    ZIRK::Sound *sound() const { return mState.load() == LoadState::Completed ? mSubsound : nullptr; }
    // ZIRK_ERR_RESOURCE_NOT_LOADED when it isn't on its way either.
    ZIRK_RESULT isLoaded(bool *loaded) const;
    // Queues it again if its load has failed. Nothing happens when there is nowhere to load it from.
    void retry() override;
    bool canSurviveBankUnload() const;
    // Without the memory of its bank, which is about to go. False when nobody plays it.
    bool keepPlaying() const;
    const WaveformSamples &samples() const { return mOwner; }

private:
    friend ResourceLoader;
    friend WaveformSamples;

    WaveformSamples &mOwner;
    const BankTag mBankTag;
    const bool mIsInBank; // else a file of its own
    const BankSource::Location mBankLocation;
    WaveformSource mSource;             // its bank is there as long as it is queued or loading
    LooseWaveformResourceModel mWanted; // a copy: a live update may change the waveform meanwhile
    int mReferences = 0;

    std::atomic<LoadState> mState = LoadState::Unloaded; // written under the loader's lock
    ZIRK::Sound *mSound = nullptr;                       // these belong to the loader until the state is Completed
    ZIRK::Sound *mSubsound = nullptr;
    uint32_t mBytes = 0;
};

// All samples of one waveform: one for each bank that was asked. It goes with the last of them, so hold samples, not
// this.
class WaveformSamples final : public WaveformResourceInstance
{
public:
    WaveformSamples(WaveformResourceModel &model, ResourceLoader &loader);
    ~WaveformSamples();

    // With a reference that goes with removeReference. The first one starts the load, as does one after a failure.
    ZIRK_RESULT loadSampleData(BankTag bank, SampleInstance **sample);
    // Only what is held already, or null: an instrument never begins a load, but for one that has failed.
    SampleInstance *useSampleData(BankTag bank);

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
