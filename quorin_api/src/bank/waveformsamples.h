// The sample data of a waveform in memory, with reference counts.
//
// A load can fail, for example because there is not enough memory. It is repeated when the data is needed again: when
// the host requests it, when an event starts that plays the waveform, or when a sound that waits for the data calls
// SampleInstance::retry.
#pragma once
#include "bank/soundloader.h"
#include "model/eventapidata.h"
#include "runtime/os.h"

class ResourceLoader;
class WaveformSamples;

// Tags for the two lists that hold a sample.
struct InWaveform;
struct InLoader;

// The data of a waveform as one bank contains it.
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
        Idle,            // loaded, but without references
        DeleteWhenLoaded // deleted while it was being loaded: the loader deletes the object
    };

    SampleInstance(WaveformSamples &owner, const WaveformSource *source);

    ZIRK_RESULT removeReference(bool allowIdle) override;
    LoadingState getLoadingState() override;
    BankTag bankTag() const override { return mBankTag; }
    const ZIRK_GUID &waveform() const override;

    // The sound to play. Null until the data is loaded, and after it was freed because its bank was unloaded.
    ZIRK::Sound *sound() const { return mState.load() == LoadState::Completed ? mSubsound : nullptr; }
    // Returns ZIRK_ERR_RESOURCE_NOT_LOADED if the sample is neither loaded nor being loaded.
    ZIRK_RESULT isLoaded(bool *loaded) const;
    // Tries again to load the sample if the last load has failed. Does nothing if the waveform was unloaded or deleted.
    void retry() override;
    bool canSurviveBankUnload() const;
    // If the sample is playing, copies its data out of the memory of its bank, which is about to be freed. Returns
    // false if the sample isn't playing.
    bool copyDataIfPlaying() const;
    const WaveformSamples &samples() const { return mOwner; }

private:
    friend ResourceLoader;
    friend WaveformSamples;

    WaveformSamples &mOwner;
    const BankTag mBankTag;
    const bool mIsInBank; // false for a waveform in a separate file
    const BankSource::Location mBankLocation;
    WaveformSource mSource;                   // mSource.mBank stays valid while the sample is queued or loading
    LooseWaveformResourceModel mWaveformCopy; // for the loader's thread, because a live update may change the original
    int mReferences = 0;

    std::atomic<LoadState> mState = LoadState::Unloaded; // written under the loader's lock
    // Until mState is Completed, only the loader's thread may use these three. mSubsound is the sound that plays: a
    // subsound of mSound, or mSound itself.
    ZIRK::Sound *mSound = nullptr;
    ZIRK::Sound *mSubsound = nullptr;
    uint32_t mBytes = 0;
};

// All samples of one waveform: one for each bank from which the data was requested. This object is deleted with its
// last sample. So others must keep references to samples, not to this object.
class WaveformSamples final : public WaveformResourceInstance
{
public:
    WaveformSamples(WaveformResourceModel &model, ResourceLoader &loader);
    ~WaveformSamples();

    // Returns a sample and adds a reference to it. Call removeReference when the sample isn't needed any more. The
    // first call starts the load. If the load has failed, the next call repeats it.
    ZIRK_RESULT loadSampleData(BankTag bank, SampleInstance **sample);
    // Like loadSampleData, but never starts the first load: returns null if nobody has requested the data before. For
    // instruments, which only play data that their event has requested.
    SampleInstance *acquireRequestedSample(BankTag bank);

    ZIRK_RESULT bankSourceRemoved(const RuntimeBankModel &bank) override;
    ZIRK_RESULT waveformSourceDestroyed() override;
    void modelMoved(WaveformResourceModel &model) override { mModel = &model; }

private:
    friend ResourceLoader;
    friend SampleInstance;

    SampleInstance *findLoadedSample(BankTag bank, const WaveformSource **source) const;
    void clearModel();

    WaveformResourceModel *mModel; // null after the waveform was unloaded
    const ZIRK_GUID mID;
    ResourceLoader &mLoader;
    IntrusiveList<SampleInstance, InWaveform> mSamples;
};
