// Reads the models of banks from their files, on a thread of its own or in the update pass. The loader processes one
// request after the other ("entry" in some names). When a request is done, popResult returns it.
#pragma once
#include "bank/runtimebank.h"
#include "runtime/os.h"
#include "runtime/thread.h"

// A request to the loader.
struct BankLoadEntry
{
    enum Kind : uint32_t
    {
        Unload, // cancels an unfinished load of the bank; is done when the loader doesn't use the bank any more
        Load,
        Quit
    };

    Kind kind = Load;
    RuntimeBankModel *bank = nullptr;
    ZIRK_RESULT result = ZIRK_OK; // the result of a Load request
};

class BankLoader
{
public:
    ~BankLoader();
    ZIRK_RESULT init(ZIRK::System *system, bool asynchronous); // `asynchronous`: reads banks on a thread of its own
    bool isInitialized() const { return mSystem; }
    // Ends the thread, after all queued requests are done. If `mayWait` is false, the loads among them are cancelled.
    // popResult still returns the requests afterwards.
    ZIRK_RESULT release(bool mayWait = true);

    // Queues a request after all others, or with `atFront` before all others. Until popResult returns the request, only
    // the loader may use the bank. If an Unload request cancels a load, the result of the load is
    // ZIRK_ERR_NOT_YET_READY.
    ZIRK_RESULT queueBank(const BankLoadEntry &request, bool atFront = false);
    // Returns the next request that is done, or ZIRK_ERR_NOT_FOUND.
    ZIRK_RESULT popResult(BankLoadEntry *request);
    // Call this for each request that popResult has returned, after you have handled its result.
    void decrementPendingCount() { mPendingCount.fetch_sub(1); }
    bool isBusy() const { return mPendingCount > 0; } // some requests aren't done, or their results aren't handled
    bool isReading() const { return mUnfinishedCount > 0; } // some requests aren't done
    void update(); // does the work of a loader without a thread: processes requests until one bank is loaded

    // Reads a bank from its file; never writes. If `loader` isn't null, other threads can cancel the read with the
    // loader's functions.
    static ZIRK_RESULT serializeBank(RuntimeBankModel &bank, ZIRK::System *system, BankLoader *loader = nullptr);

private:
    struct Request : BankLoadEntry, ListNode<Request> // a request in one of the lists below
    {
    };
    static ZIRK_RESULT threadLoop(void *loader);
    bool processNextEntry(); // processes the next request; returns false if it is Quit
    ZIRK_RESULT setFileBeingRead(RuntimeBankModel &bank, File *file); // sets mFile and mBankBeingRead

    ZIRK::System *mSystem = nullptr;
    bool mIsAsynchronous = false; // whether the loader has a thread
    OwnedCrit mLock;              // guards the next five fields, and each bank's mIsLoadCancelled
    File *mFile = nullptr;        // the file that is being read; null if there is none
    const RuntimeBankModel *mBankBeingRead = nullptr;
    bool mIsCancellingAll = false;              // release() has cancelled all requests
    IntrusiveList<Request> mRequests, mResults; // requests that wait, and requests that are done
    ZIRK_OS_SEMAPHORE *mWakeSignal = nullptr;   // signalled once for each request
    Request mQuit;                              // the request that ends the thread
    std::atomic<int> mPendingCount = 0;         // requests whose results aren't handled yet
    std::atomic<int> mUnfinishedCount = 0;      // requests that aren't done yet
    Thread mThread;
};
