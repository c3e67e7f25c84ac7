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
    // Does all that was queued before it returns. The results stay.
    ZIRK_RESULT release();

    // Between this call and its return through popResult nobody else touches the bank.
    ZIRK_RESULT queueBank(const BankLoadEntry &entry, bool atFront = false);
    // ZIRK_ERR_NOT_FOUND when nothing is done yet.
    ZIRK_RESULT popResult(BankLoadEntry *entry);
    // Once for each result, when all has been done with it.
    void decrementPendingCount() { mPending.fetch_sub(1); }
    bool isBusy() const { return mPending > 0; }
    void update(); // without a thread: does one request

    static ZIRK_RESULT serializeBank(RuntimeBankModel &bank, ZIRK::System *system);

private:
    struct Entry : BankLoadEntry, ListNode<Entry>
    {
    };
    static ZIRK_RESULT threadLoop(void *loader);
    bool processNextEntry(); // false for the last one

    ZIRK::System *mSystem = nullptr;
    bool mIsAsynchronous = false;
    OwnedCrit mLock; // guards the lists
    IntrusiveList<Entry> mRequests, mResults;
    ZIRK_OS_SEMAPHORE *mWork = nullptr; // counts requests
    Entry mQuit;
    std::atomic<int> mPending = 0;
    Thread mThread;
};
