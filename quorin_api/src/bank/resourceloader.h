// Loads the sample data of waveforms into memory, on a thread of its own or in the runtime's update. All that is wanted
// of one bank is loaded together, in the order of its file. What nobody uses any more may rest for a while, within a
// budget, in case it is wanted again.
#pragma once
#include "bank/soundloader.h"
#include "model/eventapidata.h"
#include "runtime/os.h"
#include "runtime/thread.h"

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
        Cancelled, // while it loads: whoever wants it to go waits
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
    // ZIRK_ERR_RESOURCE_NOT_LOADED when it never will be.
    ZIRK_RESULT isLoaded(bool *loaded) const;
    bool canSurviveBankUnload() const;
    const WaveformSamples &samples() const { return mOwner; }

private:
    friend ResourceLoader;
    friend WaveformSamples;

    WaveformSamples &mOwner;
    const BankTag mBankTag;
    const bool mIsInBank; // else a file of its own
    const BankSource::Location mBankLocation;
    WaveformSource mSource; // its bank is there as long as it is queued or loading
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

    // With a reference that goes with removeReference. The first one starts the load.
    ZIRK_RESULT loadSampleData(BankTag bank, SampleInstance **sample);
    // Only what is held already, or null: an instrument never waits for a load.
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

// All of it on the update thread, but for the thread that loads.
class ResourceLoader
{
public:
    ~ResourceLoader();
    // `idleBytes`: the budget for data that nobody uses.
    ZIRK_RESULT init(ZIRK::System *system, SoundLoader *soundLoader, int idleBytes, bool asynchronous);
    ZIRK_RESULT close();

    // Hands what is wanted to the thread, or loads it: of one bank, or of all. Nothing begins to load between two
    // updates, so that whoever lets a model go, with locks that the thread may need, never waits for it.
    ZIRK_RESULT update(bool processAll = false);
    // Returns when nothing of that bank is wanted or being loaded any more, and lets its idle samples go. Null: any
    // bank.
    ZIRK_RESULT flushBank(const RuntimeBankModel *bank);
    ZIRK_RESULT flush() { return flushBank(nullptr); }

    bool isBusy() const
    {
        const CritScope lock(mLock);
        return isWanted(nullptr);
    }

    uint32_t usedBytes() const { return mUsedBytes; }
    uint32_t idleBytes() const { return mIdleBytes; }

private:
    friend SampleInstance;
    friend WaveformSamples;

    ZIRK_RESULT loadSample(WaveformSamples &owner, const WaveformSource *source, SampleInstance **sample);
    void acquireIdleSample(SampleInstance &sample);
    ZIRK_RESULT releaseSample(SampleInstance &sample, bool allowIdle);
    ZIRK_RESULT unloadSample(SampleInstance &sample);              // waits for one that is being loaded
    ZIRK_RESULT destroySample(SampleInstance &sample);             // never waits
    ZIRK_RESULT dropData(SampleInstance &sample, CritScope &lock); // of one that isn't being loaded
    ZIRK_RESULT trimIdleSamples();

    static ZIRK_RESULT threadLoop(void *loader);
    bool loadNextBatch(); // false when nothing is wanted
    void loadOne(SampleInstance &sample, const WaveformResourceModel &model, File *file, ZIRK_RESULT opened);
    bool isWanted(const RuntimeBankModel *bank) const;

    ZIRK::System *mSystem = nullptr;
    SoundLoader *mSoundLoader = nullptr;
    bool mIsAsynchronous = false;
    uint32_t mIdleBudget = 0;
    Thread mThread;
    std::atomic<bool> mWantsQuit = false;
    ZIRK_OS_SEMAPHORE *mWork = nullptr;
    ZIRK_OS_SEMAPHORE *mCancelled = nullptr; // a load that somebody waits for has ended
    ZIRK_OS_SEMAPHORE *mBatchDone = nullptr; // if mIsAwaited

    OwnedCrit mLock;                              // guards the rest. Nobody opens a file or sound while he holds it
    IntrusiveList<SampleInstance, InLoader> mNew; // since the last update
    IntrusiveList<SampleInstance, InLoader> mQueue;
    IntrusiveList<SampleInstance, InLoader> mBatch; // of one bank, in the order of its file
    bool mIsInBatch = false;
    const RuntimeBankModel *mBatchBank = nullptr;
    bool mIsAwaited = false;
    IntrusiveList<SampleInstance, InLoader> mIdle; // the oldest first
    std::atomic<uint32_t> mUsedBytes = 0;
    std::atomic<uint32_t> mIdleBytes = 0;
};
