// Loads the sample data of waveforms into memory, on a thread of its own or in the update pass. All waiting requests
// for one bank form a batch, which is loaded in the order of the bank's file. Samples that nobody uses any more are
// idle: they stay in memory, up to a limit, in case they are needed again.
#pragma once
#include "bank/waveformsamples.h"
#include "runtime/thread.h"

// Only the update pass may use this class, except for isBusy, which any thread may call.
class ResourceLoader
{
public:
    ~ResourceLoader();
    // `maxIdleBytes`: the maximum size of all idle samples together. `asynchronous`: loads on a thread of its own.
    ZIRK_RESULT init(ZIRK::System *system, SoundLoader *soundLoader, int maxIdleBytes, bool asynchronous);
    ZIRK_RESULT close(); // waits for all requests, and ends the thread

    // Passes new requests to the loader's thread. Without a thread, loads one batch here, or all with `loadAllBatches`.
    ZIRK_RESULT update(bool loadAllBatches = false);
    // Waits until all requests are loaded, and then frees the idle samples.
    ZIRK_RESULT flush();
    // Called when a bank is unloaded: cancels its requests and frees its idle samples. Doesn't wait for a sample that
    // the loader's thread is loading at this moment.
    ZIRK_RESULT cancelBank(const RuntimeBankModel &bank);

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

    // Adds a reference to the sample of this waveform and bank, and requests its load. `source` is null for a waveform
    // in a separate file.
    ZIRK_RESULT loadSample(WaveformSamples &waveformSamples, const WaveformSource *source, SampleInstance **sample);
    ZIRK_RESULT queueSample(SampleInstance &sample, const WaveformSource *source); // requests the load of the data
    void acquireIdleSample(SampleInstance &sample); // adds a reference, so that the sample isn't idle any more
    // Called when a sample has lost its last reference. With `mayStayLoaded`, the sample may become idle; otherwise it
    // is deleted.
    ZIRK_RESULT releaseSample(SampleInstance &sample, bool mayStayLoaded);
    ZIRK_RESULT unloadSample(SampleInstance &sample);  // frees the data, but doesn't delete the object
    ZIRK_RESULT destroySample(SampleInstance &sample); // frees the data, and deletes the object
    // Does the work of the two functions above for a sample that isn't being loaded. Leaves `lock`.
    ZIRK_RESULT freeData(SampleInstance &sample, CritScope &lock);
    ZIRK_RESULT trimIdleSamples(); // deletes idle samples until the others fit into mMaxIdleBytes

    static ZIRK_RESULT threadLoop(void *loader);
    bool loadNextBatch(); // returns false if there are no requests
    // Loads the data of one sample. `file` is the bank's open file, or null if none is needed. `openResult` is the
    // result of opening that file.
    void loadData(SampleInstance &sample, File *file, ZIRK_RESULT openResult);
    ZIRK_RESULT waitForBatch(CritScope &lock); // leaves `lock`, and returns when the current batch is done
    ZIRK_RESULT destroyIdleSamples(const RuntimeBankModel *bank); // if `bank` is null: the samples of all banks
    bool hasWork() const { return mIsLoadingBatch || !mNewRequests.isEmpty() || !mQueue.isEmpty(); }

    ZIRK::System *mSystem = nullptr;
    SoundLoader *mSoundLoader = nullptr;
    bool mIsAsynchronous = false;
    uint32_t mMaxIdleBytes = 0;
    Thread mThread;
    std::atomic<bool> mIsStopping = false;
    ZIRK_OS_SEMAPHORE *mWakeSignal = nullptr; // wakes the thread when there are new requests, or when it should end
    ZIRK_OS_SEMAPHORE *mBatchDoneSignal = nullptr; // signalled when a batch is done, if mIsBatchAwaited

    OwnedCrit mLock; // guards the fields below. Must not be held while a file or sound is opened
    IntrusiveList<SampleInstance, InLoader> mNewRequests; // requests since the last update; the thread ignores them
    IntrusiveList<SampleInstance, InLoader> mQueue;       // requests for the next batches
    IntrusiveList<SampleInstance, InLoader> mBatch; // the rest of the current batch, in the order of the bank's file
    bool mIsLoadingBatch = false;
    bool mIsBatchAwaited = false;                         // a thread waits for the end of the batch
    IntrusiveList<SampleInstance, InLoader> mIdleSamples; // sorted by how long they are idle, longest first
    std::atomic<uint32_t> mUsedBytes = 0;                 // size of all loaded samples that have references
    std::atomic<uint32_t> mIdleBytes = 0;                 // size of all idle samples
};
