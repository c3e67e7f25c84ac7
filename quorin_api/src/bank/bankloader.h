// Reads banks on a thread of its own, or one at a time in the runtime's update. Requests are processed in their order,
// and returned by popResult when they are done.
#pragma once
#include "bank/runtimebank.h"
#include "runtime/os.h"
#include "runtime/thread.h"

struct BankLoadEntry
{
    enum Kind : uint32_t
    {
        Unload, // does nothing here, but is returned only after the loads that were queued before it
        Load,
        Quit
    };

    Kind kind = Load;
    RuntimeBankModel *bank = nullptr;
    ZIRK_RESULT result = ZIRK_OK; // of a load
};

class BankLoader
{
public:
    ~BankLoader();
    ZIRK_RESULT init(ZIRK::System *system, bool asynchronous);
    bool isInitialized() const { return mSystem; }
    // Finishes all queued requests before it returns, or cancels them if it may not wait. Their results stay in the
    // queue.
    ZIRK_RESULT release(bool mayWait = true);

    // From this call until popResult returns the bank, nobody else may touch it. An unload cancels an unfinished load
    // of the same bank, which then ends with ZIRK_ERR_NOT_YET_READY.
    ZIRK_RESULT queueBank(const BankLoadEntry &entry, bool atFront = false);
    // ZIRK_ERR_NOT_FOUND if no request is done.
    ZIRK_RESULT popResult(BankLoadEntry *entry);
    // Call this once for each result, after it was handled.
    void decrementPendingCount() { mPendingCount.fetch_sub(1); }
    bool isBusy() const { return mPendingCount > 0; }
    bool isReading() const { return mUnfinishedCount > 0; } // a request isn't done yet
    void update(); // only for a loader without a thread: processes requests until one load is done

    // Reads a bank from its file. `loader`, which may be null, can cancel this from another thread.
    static ZIRK_RESULT serializeBank(RuntimeBankModel &bank, ZIRK::System *system, BankLoader *loader = nullptr);

private:
    struct Entry : BankLoadEntry, ListNode<Entry>
    {
    };
    static ZIRK_RESULT threadLoop(void *loader);
    bool processNextEntry(); // false if the request is Quit
    ZIRK_RESULT setFile(RuntimeBankModel &bank, File *file);

    ZIRK::System *mSystem = nullptr;
    bool mIsAsynchronous = false;
    OwnedCrit mLock;       // guards the next four, and each bank's mIsLoadCancelled
    File *mFile = nullptr; // the file that is being read
    const RuntimeBankModel *mReadingBank = nullptr;
    bool mIsCancellingAll = false;
    IntrusiveList<Entry> mRequests, mResults;
    ZIRK_OS_SEMAPHORE *mWakeSignal = nullptr; // counts requests
    Entry mQuit;
    std::atomic<int> mPendingCount = 0;
    std::atomic<int> mUnfinishedCount = 0;
    Thread mThread;
};
