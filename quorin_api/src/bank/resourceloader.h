// Loads the sample data of waveforms into memory, on a thread of its own or in the runtime's update. All requests for
// one bank are loaded together, in the order of its file. Data that are no longer used may stay in memory for a while,
// within a budget, in case they are needed again.
#pragma once
#include "bank/waveformsamples.h"
#include "runtime/thread.h"

// To be used on the update thread, except for isBusy, which any thread may call.
class ResourceLoader
{
public:
    ~ResourceLoader();
    // `idleBytes`: the budget for data that nobody uses.
    ZIRK_RESULT init(ZIRK::System *system, SoundLoader *soundLoader, int idleBytes, bool asynchronous);
    ZIRK_RESULT close();

    // Hands new requests to the thread. Without a thread, loads the requests for one bank, or with `processAll` for
    // all.
    ZIRK_RESULT update(bool processAll = false);
    // Returns when all requests are loaded, and frees the idle samples.
    ZIRK_RESULT flush();
    // For a bank that is being unloaded: cancels its requests and frees its idle samples. Never waits for a sample that
    // is just being loaded.
    ZIRK_RESULT cancelBank(const RuntimeBankModel &bank);
    bool isLoadingFrom(const RuntimeBankModel &bank) const
    {
        const CritScope lock(mLock);
        return mIsInBatch && mBatchBank == &bank;
    }

    bool isBusy() const
    {
        const CritScope lock(mLock);
        return hasWork();
    }

    uint32_t usedBytes() const { return mUsedBytes; }
    uint32_t idleBytes() const { return mIdleBytes; }

private:
    friend SampleInstance;
    friend WaveformSamples;

    ZIRK_RESULT loadSample(WaveformSamples &owner, const WaveformSource *source, SampleInstance **sample);
    ZIRK_RESULT queueSample(SampleInstance &sample, const WaveformSource *source);
    void acquireIdleSample(SampleInstance &sample);
    ZIRK_RESULT releaseSample(SampleInstance &sample, bool allowIdle);
    ZIRK_RESULT unloadSample(SampleInstance &sample);
    ZIRK_RESULT destroySample(SampleInstance &sample);
    ZIRK_RESULT freeData(SampleInstance &sample, CritScope &lock); // only for a sample that isn't being loaded
    ZIRK_RESULT trimIdleSamples();

    static ZIRK_RESULT threadLoop(void *loader);
    bool loadNextBatch(); // false if there are no requests
    void loadData(SampleInstance &sample, File *file, ZIRK_RESULT opened);
    ZIRK_RESULT waitForBatch(CritScope &lock);
    ZIRK_RESULT destroyIdleSamples(const RuntimeBankModel *bank); // null: of all
    bool hasWork() const { return mIsInBatch || !mNewRequests.isEmpty() || !mQueue.isEmpty(); }

    ZIRK::System *mSystem = nullptr;
    SoundLoader *mSoundLoader = nullptr;
    bool mIsAsynchronous = false;
    uint32_t mIdleBudget = 0;
    Thread mThread;
    std::atomic<bool> mIsStopping = false;
    ZIRK_OS_SEMAPHORE *mWakeSignal = nullptr;
    ZIRK_OS_SEMAPHORE *mBatchDone = nullptr; // signalled after a batch if mIsBatchAwaited

    OwnedCrit mLock; // guards the rest. Must not be held while a file or sound is opened
    IntrusiveList<SampleInstance, InLoader> mNewRequests; // requests since the last update
    IntrusiveList<SampleInstance, InLoader> mQueue;
    IntrusiveList<SampleInstance, InLoader> mBatch; // of one bank, in the order of its file
    bool mIsInBatch = false;
    const RuntimeBankModel *mBatchBank = nullptr;
    bool mIsBatchAwaited = false;
    IntrusiveList<SampleInstance, InLoader> mIdle; // the oldest first
    std::atomic<uint32_t> mUsedBytes = 0;
    std::atomic<uint32_t> mIdleBytes = 0;
};
