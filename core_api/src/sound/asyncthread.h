// The threads that open sounds in the background. The process has up to five, created when first needed. Each works on
// one sound at a time, in the order of the requests. Each may have a second thread for the seeks and subsound switches
// of its streams: playing streams must not wait until a whole level is loaded.
#pragma once
#include "container/intrusivelist.h"
#include "runtime/lock.h"
#include "runtime/memory.h"
#include "runtime/thread.h"
#include "zirk_common.h"

class AsyncThread;
class SoundI;
class SystemCore;

// The request for one sound, with all that the background thread needs. The sound owns it.
struct AsyncRecord : ListNode<AsyncRecord>
{
    // Copies the host's info, with the data it points to, which the host may free after the call.
    ZIRK_RESULT copyInfo(const ZIRK_CREATESOUNDEXINFO &info);

    SoundI *mSound = nullptr; // the sound that waits; a stream and its subsound share this record
    AsyncThread *mThread = nullptr;

    OwnedArray<char> mName;        // of the file
    const char *mMemory = nullptr; // the host's block, if the sound is not opened from a file
    uint32_t mStreamBufferSize = 0;
    ZIRK_TIMEUNIT mStreamBufferUnit = 0;
    bool mHasInfo = false;
    ZIRK_CREATESOUNDEXINFO mInfo = {};
    // Copies of the data to which mInfo points.
    OwnedArray<int> mInclusionList;
    OwnedArray<char> mDLSName;
    OwnedArray<char> mEncryptionKey;

    uint32_t mSeekPosition = 0; // for open state ZIRK_OPENSTATE_SETPOSITION
    ZIRK_TIMEUNIT mSeekUnit = 0;
    std::atomic<ZIRK_RESULT> mResult = ZIRK_OK; // of the last operation
};

class AsyncThread final : public Thread
{
public:
    // ZIRK_ERR_BAD_ARGUMENT from index 5 on. With `seeks` the thread gets its second thread, for streams.
    static ZIRK_RESULT getAsyncThread(int index, bool seeks, AsyncThread **thread);

    // Called when a system closes: removes its sounds from the queues, with ZIRK_ERR_NOT_INITIALISED as their result,
    // aborts the tasks in progress, and waits until they have ended.
    static void endWorkFor(const SystemCore *system);

    // Queues a task: load the sound, seek, or switch to another subsound. The task is given as an open state, and the
    // sound is in this state from now on. ZIRK_OPENSTATE_READY refills a stream whose voice has asked for a refill.
    ZIRK_RESULT add(SoundI *sound, ZIRK_OPENSTATE task);
    // Removes the sound from the queue. False when it was not in there.
    bool remove(SoundI *sound);
    // Is the second thread working on this stream now?
    bool isWorkingOn(const AsyncRecord &stream) const;

private:
    friend ZIRK_RESULT shutDownAsyncThreads();

    static ZIRK_RESULT start(int index, AsyncThread *opener);
    ZIRK_RESULT threadFunction() override;
    static ZIRK_RESULT work(AsyncRecord &record);

    OwnedCrit mOwnCrit;
    ZIRK_OS_CRITICALSECTION *mCrit = nullptr;     // shared with the second thread, as a sound may be in either queue
    IntrusiveList<AsyncRecord> mQueue;            // guarded by mCrit
    SoundI *mCurrentSound = nullptr;              // the sound that the thread is working on, or null; guarded by mCrit
    std::atomic<AsyncThread *> mSeeker = nullptr; // the second thread, for all tasks but the opening
};
