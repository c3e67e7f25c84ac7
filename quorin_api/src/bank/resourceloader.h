// Loads the sample data of waveforms into memory, on a thread of its own or in the runtime's update. All that is wanted
// of one bank is loaded together, in the order of its file. What nobody uses any more may rest for a while, within a
// budget, in case it is wanted again.
#pragma once
#include "bank/waveformsamples.h"
#include "runtime/thread.h"

// All of it on the update thread, but for the thread that loads.
class ResourceLoader
{
public:
    ~ResourceLoader();
    // `idleBytes`: the budget for data that nobody uses.
    ZIRK_RESULT init(ZIRK::System *system, SoundLoader *soundLoader, int idleBytes, bool asynchronous);
    ZIRK_RESULT close();

    // Hands what is wanted to the thread, or loads it: of one bank, or of all.
    ZIRK_RESULT update(bool processAll = false);
    // Returns when nothing is wanted or being loaded any more, and lets idle samples go.
    ZIRK_RESULT flush();
    // For a bank that goes: nobody will hear what is still to be loaded of it. Never waits for the sample under way.
    ZIRK_RESULT forgetBank(const RuntimeBankModel &bank);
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
    ZIRK_RESULT dropData(SampleInstance &sample, CritScope &lock); // of one that isn't being loaded
    ZIRK_RESULT trimIdleSamples();

    static ZIRK_RESULT threadLoop(void *loader);
    bool loadNextBatch(); // false when nothing is wanted
    void loadOne(SampleInstance &sample, File *file, ZIRK_RESULT opened);
    ZIRK_RESULT waitForBatch(CritScope &lock);
    ZIRK_RESULT destroyIdleOf(const RuntimeBankModel *bank); // null: of all
    bool hasWork() const { return mIsInBatch || !mNew.isEmpty() || !mQueue.isEmpty(); }

    ZIRK::System *mSystem = nullptr;
    SoundLoader *mSoundLoader = nullptr;
    bool mIsAsynchronous = false;
    uint32_t mIdleBudget = 0;
    Thread mThread;
    std::atomic<bool> mWantsQuit = false;
    ZIRK_OS_SEMAPHORE *mWork = nullptr;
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
