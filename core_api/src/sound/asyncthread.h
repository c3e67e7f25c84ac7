// The threads that open sounds in the background. The process has up to five, made when first needed; each works on one
// sound at a time, in the order of asking. The streams among them seek and switch on a second thread: what plays must
// not wait until a whole level is loaded.
#pragma once
#include "container/intrusivelist.h"
#include "runtime/lock.h"
#include "runtime/memory.h"
#include "runtime/thread.h"
#include "zirk_common.h"

class AsyncThread;
class SoundI;
class SystemCore;

// What a background thread needs to know of one sound. The sound owns it.
struct AsyncRecord : ListNode<AsyncRecord>
{
    // Copies the record with all that it points to and the host may free.
    ZIRK_RESULT copyInfo(const ZIRK_CREATESOUNDEXINFO &info);

    SoundI *mSound = nullptr; // that waits; a stream and its subsound share the record
    AsyncThread *mThread = nullptr;

    OwnedArray<char> mName;        // of the file
    const char *mMemory = nullptr; // or the host's block
    uint32_t mStreamBufferSize = 0;
    ZIRK_TIMEUNIT mStreamBufferUnit = 0;
    bool mHasInfo = false;
    ZIRK_CREATESOUNDEXINFO mInfo = {};
    OwnedArray<int> mInclusionList; // what mInfo points to
    OwnedArray<char> mDLSName;
    OwnedArray<char> mEncryptionKey;

    uint32_t mSeekPosition = 0; // for open state ZIRK_OPENSTATE_SETPOSITION
    ZIRK_TIMEUNIT mSeekUnit = 0;
    std::atomic<ZIRK_RESULT> mResult = ZIRK_OK; // of the last operation
};

class AsyncThread final : public Thread
{
public:
    // ZIRK_ERR_BAD_ARGUMENT from index 5 on. With `seeks` it can do for a stream what comes after the opening.
    static ZIRK_RESULT getAsyncThread(int index, bool seeks, AsyncThread **thread);

    // When a system closes: its sounds leave the queues, with ZIRK_ERR_NOT_INITIALISED, and what is under way ends.
    static void endWorkFor(const SystemCore *system);

    // `task` becomes the sound's open state and says what is to be done: load it, seek it, or switch its subsound.
    // ZIRK_OPENSTATE_READY refills a stream whose voice asks for it.
    ZIRK_RESULT add(SoundI *sound, ZIRK_OPENSTATE task);
    // False when the sound does not wait here.
    bool remove(SoundI *sound);
    // Does it seek, switch or refill that stream at this moment?
    bool worksOn(const AsyncRecord &stream) const;

private:
    friend ZIRK_RESULT shutDownAsyncThreads();

    static ZIRK_RESULT start(int index, AsyncThread *opener);
    ZIRK_RESULT threadFunction() override;
    static ZIRK_RESULT work(AsyncRecord &record);

    OwnedCrit mOwnCrit;
    ZIRK_OS_CRITICALSECTION *mCrit = nullptr;     // one for both: a sound may wait with either
    IntrusiveList<AsyncRecord> mQueue;            // mCrit
    SoundI *mWorksOn = nullptr;                   // mCrit
    std::atomic<AsyncThread *> mSeeker = nullptr; // has all that is not opening
};
