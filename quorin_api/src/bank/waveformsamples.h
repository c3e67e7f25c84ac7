// The sample data of a waveform in memory, with reference counts.
//
// A load can fail, for example because there is not enough memory. The load is repeated when the data is needed again:
// when the host requests the data, when an event starts that plays the waveform, or when a sound that waits for the
// data calls SampleInstance::retryFailedLoad.
#pragma once
#include "bank/soundloader.h"
#include "model/eventapidata.h"
#include "runtime/os.h"

class ResourceLoader;
class WaveformSamples;

// Each SampleInstance can be in two lists at the same time. These tags tell the lists apart.
struct InWaveform; // the list of all samples of a waveform
struct InLoader;   // one of the lists of the ResourceLoader

// The data of a waveform, loaded from one bank or from a separate file.
class SampleInstance final : public SampleReference,
                             public ListNode<SampleInstance, InWaveform>,
                             public ListNode<SampleInstance, InLoader>
{
public:
    enum class LoadState : uint32_t
    {
        Unloaded,
        Queued, // waits for the loader
        Loading,
        FreeWhenLoaded,  // unloaded while it was being loaded: the loader frees the data
        Completed,       // loaded, and has references
        Error,           // the last load has failed
        Idle,            // loaded, but without references
        DeleteWhenLoaded // deleted while it was being loaded: the loader deletes the object
    };

    SampleInstance(WaveformSamples &waveformSamples, const WaveformSource *source);

    ZIRK_RESULT removeReference(bool mayStayLoaded) override;
    LoadingState getLoadingState() override;
    BankTag bankTag() const override { return mBankTag; }
    const ZIRK_GUID &waveform() const override; // the ID of the waveform

    // The sound to play. Null until the data is loaded, and null again if the data was freed when its bank was
    // unloaded.
    ZIRK::Sound *sound() const { return mState.load() == LoadState::Completed ? mSubsound : nullptr; }
    // Sets `loaded` to whether the data can be played now. Fails with ZIRK_ERR_RESOURCE_NOT_LOADED if the data is
    // neither loaded nor requested.
    ZIRK_RESULT isLoaded(bool *loaded) const;
    // Tries again to load the sample if the last load has failed. Does nothing if the waveform was unloaded or deleted.
    void retryFailedLoad() override;
    bool canSurviveBankUnload() const; // whether the sample can still be played after its bank was unloaded
    // If the sample is playing, copies its data out of the memory of its bank, which is about to be freed. Returns
    // false if the sample isn't playing.
    bool copyDataIfPlaying() const;
    const WaveformSamples &samples() const { return mWaveformSamples; } // all samples of the same waveform

private:
    friend ResourceLoader;
    friend WaveformSamples;

    WaveformSamples &mWaveformSamples;        // all samples of the waveform
    const BankTag mBankTag;                   // the bank that contains the data; 0 for a separate file
    const bool mIsInBank;                     // false for a waveform in a separate file
    const BankSource::Location mBankLocation; // whether the bank is on disk or in memory
    // Where the bank contains the waveform. mSource.mBank is valid while mState is Queued or Loading.
    WaveformSource mSource;
    LooseWaveformResourceModel mWaveformCopy; // for the loader's thread, because a live update may change the original
    int mReferences = 0;

    std::atomic<LoadState> mState = LoadState::Unloaded; // written under the loader's lock
    // Until mState is Completed, only the loader's thread may use the next three fields. mSubsound is the sound that
    // plays: a subsound of mSound, or mSound itself.
    ZIRK::Sound *mSound = nullptr;
    ZIRK::Sound *mSubsound = nullptr;
    uint32_t mBytes = 0; // size of the data in its file
};

// All samples of one waveform: one for each bank from which the data was requested. When the last sample is deleted,
// this object is deleted, too. So other objects must keep references to samples, not to this object.
class WaveformSamples final : public WaveformResourceInstance
{
public:
    WaveformSamples(WaveformResourceModel &model, ResourceLoader &loader);
    ~WaveformSamples();

    // Returns a sample, from `bank` if possible, and adds a reference to it. Call removeReference when the sample isn't
    // needed any more. The first call starts the load. If the load has failed, the next call repeats it.
    ZIRK_RESULT loadSampleData(BankTag bank, SampleInstance **sample);
    // Returns a sample whose data was requested before, and adds a reference to it. If its load has failed, repeats the
    // load. Returns null if nobody has requested the data. This function is for instruments: before an instrument
    // plays, its event has already requested the data.
    SampleInstance *acquireRequestedSample(BankTag bank);

    ZIRK_RESULT bankSourceRemoved(const RuntimeBankModel &bank) override; // the bank is being unloaded
    ZIRK_RESULT waveformSourceDestroyed() override;                       // the model is about to be deleted
    void setModel(WaveformResourceModel &model) override { mModel = &model; }

private:
    friend ResourceLoader;
    friend SampleInstance;

    SampleInstance *findLoadedSample(BankTag bank, const WaveformSource **source) const;
    void clearModel(); // removes the pointers between this object and the model

    WaveformResourceModel *mModel; // null after the waveform was unloaded
    const ZIRK_GUID mID;
    ResourceLoader &mLoader;
    IntrusiveList<SampleInstance, InWaveform> mSamples;
};
