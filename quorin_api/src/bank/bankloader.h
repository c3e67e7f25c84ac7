// Reads banks on a thread of its own, or one at a time in the runtime's update. Requests are done in their order, and
// come back when they are done.
#pragma once
#include "bank/runtimebank.h"
#include "runtime/os.h"
#include "runtime/thread.h"

struct BankLoadEntry
{
    enum Kind : uint32_t
    {
        Unload, // only passes through, so that it comes behind the loads before it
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
    // Does all that was queued before it returns, or gives it up. The results stay.
    ZIRK_RESULT release(bool mayWait = true);

    // Between this call and its return through popResult nobody else touches the bank. An unload gives up what is not
    // read yet of the same bank: the load ends with ZIRK_ERR_NOT_YET_READY.
    ZIRK_RESULT queueBank(const BankLoadEntry &entry, bool atFront = false);
    // ZIRK_ERR_NOT_FOUND when nothing is done yet.
    ZIRK_RESULT popResult(BankLoadEntry *entry);
    // Once for each result, when all has been done with it.
    void decrementPendingCount() { mPending.fetch_sub(1); }
    bool isBusy() const { return mPending > 0; }
    bool isReading() const { return mUnread > 0; } // a result is still to come
    void update();                                 // without a thread: does one request

    // `loader`, which may be null, can end it.
    static ZIRK_RESULT serializeBank(RuntimeBankModel &bank, ZIRK::System *system, BankLoader *loader = nullptr);

private:
    struct Entry : BankLoadEntry, ListNode<Entry>
    {
    };
    static ZIRK_RESULT threadLoop(void *loader);
    bool processNextEntry(); // false for the last one
    ZIRK_RESULT setFile(RuntimeBankModel &bank, File *file);

    ZIRK::System *mSystem = nullptr;
    bool mIsAsynchronous = false;
    OwnedCrit mLock;       // guards the next four, and what banks are unwanted
    File *mFile = nullptr; // that is read now
    const RuntimeBankModel *mReading = nullptr;
    bool mGivesUp = false;
    IntrusiveList<Entry> mRequests, mResults;
    ZIRK_OS_SEMAPHORE *mWork = nullptr; // counts requests
    Entry mQuit;
    std::atomic<int> mPending = 0;
    std::atomic<int> mUnread = 0;
    Thread mThread;
};
