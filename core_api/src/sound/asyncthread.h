// The background threads, which open sounds for hosts that don't want to wait (ZIRK_NONBLOCKING). The process has up to
// five, created when first needed. Each opens one sound at a time, in the order of the requests.
//
// Each of the five has a second thread beside it, for the other work on non-blocking streams: seeks, switches to
// another subsound, and refills of the ring buffer. If the first thread did this work, too, a playing stream would have
// to wait until all queued sounds are loaded.
#pragma once
#include "container/intrusivelist.h"
#include "runtime/lock.h"
#include "runtime/memory.h"
#include "runtime/thread.h"
#include "zirk_common.h"

class AsyncThread;
class SoundI;
class SystemCore;

// A request to open a sound in the background, and later to seek in it, with all data that the thread needs. The sound
// owns this record.
struct AsyncRecord : ListNode<AsyncRecord>
{
    // Copies `info` and the data to which `info` points, because the host may free them after its call.
    ZIRK_RESULT copyInfo(const ZIRK_CREATESOUNDEXINFO &info);

    SoundI *mSound = nullptr;       // the sound to work on: a stream and its subsound share this record
    AsyncThread *mThread = nullptr; // the thread that opens the sound; it passes other tasks to its second thread

    OwnedArray<char> mName;         // name of the file; null if the sound is opened from memory
    const char *mMemory = nullptr;  // the host's data, if the sound is opened from memory
    uint32_t mStreamBufferSize = 0; // in the unit mStreamBufferUnit
    ZIRK_TIMEUNIT mStreamBufferUnit = 0;
    bool mHasInfo = false; // the host gave a ZIRK_CREATESOUNDEXINFO, which was copied to mInfo
    ZIRK_CREATESOUNDEXINFO mInfo = {};
    // Copies of the data to which mInfo points.
    OwnedArray<int> mInclusionList;
    OwnedArray<char> mDLSName;
    OwnedArray<char> mEncryptionKey;

    // Where to seek, for the task ZIRK_OPENSTATE_SETPOSITION.
    uint32_t mSeekPosition = 0;
    ZIRK_TIMEUNIT mSeekUnit = 0;
    std::atomic<ZIRK_RESULT> mResult = ZIRK_OK; // result of the last task
};

class AsyncThread final : public Thread
{
public:
    // Returns one of the five threads, and creates it if needed. `index` is 0 to 4; other values fail with
    // ZIRK_ERR_BAD_ARGUMENT. `needsSecondThread` must be true for streams, because they also need the second thread.
    static ZIRK_RESULT getAsyncThread(int index, bool needsSecondThread, AsyncThread **thread);

    // Called when a system closes. Removes the system's sounds from all queues, with ZIRK_ERR_NOT_INITIALISED as their
    // result. Aborts the tasks in progress, and waits until they have ended.
    static void endWorkFor(const SystemCore *system);

    // Queues a task for a sound, and sets the open state of the sound to `task`. ZIRK_OPENSTATE_LOADING opens the
    // sound, SETPOSITION seeks, SWITCHING switches to another subsound. ZIRK_OPENSTATE_READY refills the ring buffer of
    // a stream; the host gets no callback for a refill.
    ZIRK_RESULT add(SoundI *sound, ZIRK_OPENSTATE task);
    // Removes the sound from the queue of this thread or of its second thread. Returns false if the sound was in
    // neither queue; a thread may then be working on the sound.
    bool remove(SoundI *sound);
    // Whether the second thread is working on this stream now.
    bool isWorkingOn(const AsyncRecord &stream) const;

private:
    friend ZIRK_RESULT shutDownAsyncThreads();

    // Creates the thread at `index` in gAsyncThread, if it doesn't exist. If `opener` is null, the new thread opens
    // sounds. Otherwise, it becomes the second thread of `opener`.
    static ZIRK_RESULT createThread(int index, AsyncThread *opener);
    ZIRK_RESULT threadFunction() override;
    // Does the task that the open state of the record's sound tells: see add().
    static ZIRK_RESULT doTask(AsyncRecord &record);

    OwnedCrit mOwnQueueCrit; // empty in a second thread, which uses the lock of its first thread
    // Guards the queue of a first thread and that of its second thread, because a sound may be in either queue.
    ZIRK_OS_CRITICALSECTION *mQueueCrit = nullptr;
    IntrusiveList<AsyncRecord> mQueue; // tasks that wait, the oldest first; guarded by mQueueCrit
    SoundI *mCurrentSound = nullptr;   // the sound that the thread is working on, or null; guarded by mQueueCrit
    std::atomic<AsyncThread *> mSecondThread = nullptr; // the second thread, which does all tasks except opening sounds
};
