// Opens sounds and does other slow tasks in the background. The open state of a sound is also its task: see
// AsyncThread::add() in sound/asyncthread.h.
#include "sound/asyncthread.h"
#include "core/systemcore.h"
#include "runtime/disk.h"
#include "runtime/global.h"
#include "runtime/memory_tracking.h"
#include "runtime/startup.h"
#include "runtime/strings.h"
#include "sound/player.h"
#include "sound/stream.h"

#include <algorithm>

constexpr int kLogIndent = 4; // additional spaces before the log messages of a task
constexpr int kWaitMs = 2;    // pause between checks whether a thread has ended its task

#define ASYNC_LOG(...) ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "AsyncThread", __func__, __VA_ARGS__)

// First the kOpeningThreads threads that open sounds, then the second thread of each, in the same order. Guarded by
// gGlobal.mAsyncCrit.
static AsyncThread *gAsyncThread[kAsyncThreads];

ZIRK_RESULT AsyncRecord::copyInfo(const ZIRK_CREATESOUNDEXINFO &info)
{
    mInfo = info;
    mHasInfo = true;
    if (info.inclusionlist && info.inclusionlistnum > 0)
    {
        mInclusionList = makeArray<int>(uint32_t(info.inclusionlistnum));
        ZIRK_REQUIRE(mInclusionList, ZIRK_ERR_NO_MEMORY);
        std::copy_n(info.inclusionlist, info.inclusionlistnum, mInclusionList.get());
        mInfo.inclusionlist = mInclusionList.get();
    }
    if (info.dlsname)
    {
        mDLSName.reset(ZIRK_strdup(info.dlsname));
        ZIRK_REQUIRE(mDLSName, ZIRK_ERR_NO_MEMORY);
        mInfo.dlsname = mDLSName.get();
    }
    if (info.encryptionkey)
    {
        mEncryptionKey.reset(ZIRK_strdup(info.encryptionkey));
        ZIRK_REQUIRE(mEncryptionKey, ZIRK_ERR_NO_MEMORY);
        mInfo.encryptionkey = mEncryptionKey.get();
    }
    return ZIRK_OK;
}

ZIRK_RESULT AsyncThread::getAsyncThread(int index, bool needsSecondThread, AsyncThread **thread)
{
    if (index < 0 || index >= kOpeningThreads)
    {
        ASYNC_LOG("index = %d / %d\n", index, kOpeningThreads);
        return ZIRK_ERR_BAD_ARGUMENT;
    }
    CritScope scope(gGlobal.mAsyncCrit);
    ZIRK_TRY(createThread(index, nullptr));
    AsyncThread *const opener = gAsyncThread[index];
    if (needsSecondThread)
    {
        const int secondThreadIndex = kOpeningThreads + index;
        ZIRK_TRY(createThread(secondThreadIndex, opener));
        opener->mSecondThread = gAsyncThread[secondThreadIndex];
    }
    *thread = opener;
    return ZIRK_OK;
}

ZIRK_RESULT AsyncThread::createThread(int index, AsyncThread *opener)
{
    if (gAsyncThread[index])
        return ZIRK_OK;
    const MemoryTracking::UnownedMemoryScope noMemoryOwner;
    Owned<AsyncThread> newThread = make<AsyncThread>();
    ZIRK_ASSERT_TEXT(newThread, "asyncthread", ZIRK_ERR_NO_MEMORY);
    if (!opener)
        ZIRK_TRY(newThread->mOwnQueueCrit.create());
    newThread->mQueueCrit = opener ? opener->mQueueCrit : newThread->mOwnQueueCrit.get();
    char name[64];
    ZIRK_snprintf(name, sizeof(name), "ZIRK nonblocking thread (%d)", index);
    ZIRK_TRY(newThread->initThread(name, nullptr, nullptr, ZIRK_THREAD_TYPE_NONBLOCKING, true, 0, nullptr, true));
    gGlobal.mAsyncThreadId[index] = newThread->id();
    gAsyncThread[index] = newThread.release();
    return ZIRK_OK;
}

// Waits for the threads without holding mAsyncCrit, because they may need this lock to finish their work. The second
// threads end first, because each of them uses the mQueueCrit of its first thread.
ZIRK_RESULT shutDownAsyncThreads()
{
    for (int i = kAsyncThreads - 1; i >= 0; --i)
    {
        AsyncThread *thread;
        {
            CritScope scope(gGlobal.mAsyncCrit);
            thread = std::exchange(gAsyncThread[i], nullptr);
        }
        if (!thread)
            continue;
        ZIRK_TRY(thread->closeThread());
        gGlobal.mAsyncThreadId[i] = 0;
        PoolDelete()(thread);
    }
    return ZIRK_OK;
}

// Sets the open state of the sound and of its parent. If the sound is a stream, also sets the state of its subsounds.
static void setOpenStates(SoundI *sound, ZIRK_OPENSTATE state)
{
    sound->setOpenState(state);
    if (sound->mSubSoundParent)
        sound->mSubSoundParent->setOpenState(state);
    if (sound->isStream() && sound->mNumSubSounds && sound->mSubSound[0])
        sound->mSubSound[0]->setOpenState(state); // all subsounds of a stream are the same object
}

ZIRK_RESULT AsyncThread::add(SoundI *sound, ZIRK_OPENSTATE task)
{
    AsyncThread &worker = task == ZIRK_OPENSTATE_LOADING ? *this : *mSecondThread.load();
    AsyncRecord *const record = sound->mAsyncData;
    {
        CritScope scope(mQueueCrit);
        // Refuse new tasks for a sound that is being released. The release has already removed the sound from the
        // queue, but may still invoke callbacks, in which the host could ask for another task.
        ZIRK_REQUIRE(!sound->isReleased(), ZIRK_ERR_BAD_HANDLE);
        // If a refill of the stream is queued already, a second one is not needed. A seek or a switch replaces the
        // refill: the thread looks at the open state to find out what to do.
        if (task != ZIRK_OPENSTATE_LOADING && IntrusiveList<AsyncRecord>::isLinked(record))
        {
            if (task != ZIRK_OPENSTATE_READY)
                setOpenStates(sound, task);
            return ZIRK_OK;
        }
        ZIRK_ASSERT_TEXT(!IntrusiveList<AsyncRecord>::isLinked(record), "sound->mAsyncData->mNode.isEmpty()",
                         ZIRK_ERR_INTERNAL_FAULT);
        ASYNC_LOG("add sound to async queue : soundi = %p, queue head = %p, queue count = %d\n",
                  static_cast<void *>(sound), static_cast<void *>(&worker.mQueue), worker.mQueue.count());
        if (record->mSound != sound) // don't write without need: the thread may be reading the record
            record->mSound = sound;
        sound->changeBusyCount(1);
        setOpenStates(sound, task);
        ZIRK_TRY(worker.mQueue.pushBack(record));
    }
    return worker.wakeupThread();
}

bool AsyncThread::remove(SoundI *sound)
{
    CritScope scope(mQueueCrit);
    AsyncRecord *const record = sound->mAsyncData;
    if (!IntrusiveList<AsyncRecord>::isLinked(record))
        return false;
    ASYNC_LOG("Remove sound from async queue : soundi = %p, processing = %d, queue head = %p, queue count = %d\n",
              static_cast<void *>(sound), 0, static_cast<void *>(&mQueue), mQueue.count());
    IntrusiveList<AsyncRecord>::unlink(record);
    record->mSound->changeBusyCount(-1);
    return true;
}

bool AsyncThread::isWorkingOn(const AsyncRecord &stream) const
{
    CritScope scope(mQueueCrit);
    const AsyncThread *const secondThread = mSecondThread;
    return secondThread && secondThread->mCurrentSound && secondThread->mCurrentSound->mAsyncData == &stream;
}

// Whether the sound can still be played after a task that ended with `result`. If a seek fails, a playing stream
// continues at its old position.
static bool isUsable(const SoundI &sound, ZIRK_RESULT result)
{
    const StreamVoice *const voice = sound.isStream() ? static_cast<const Stream &>(sound).mVoice : nullptr;
    return result == ZIRK_OK || (voice && !voice->mIsStopped);
}

// Does the next task in the queue. The call of changeBusyCount comes last, because another thread may free the sound as
// soon as the sound's busy count is 0.
ZIRK_RESULT AsyncThread::threadFunction()
{
    AsyncRecord *record = nullptr;
    {
        CritScope scope(mQueueCrit);
        if (mQueue.isEmpty())
            return ZIRK_OK;
        record = mQueue.begin().removeAndAdvance();
        mCurrentSound = record->mSound;
    }
    SoundI *const sound = record->mSound;
    ASYNC_LOG("Starting Asynchronous operation on sound %p\n", static_cast<void *>(sound));
    gGlobal.mDebugIndent += kLogIndent;
    const MemoryTracking::ThreadOwnerScope soundAsMemoryOwner(sound, true);
    const bool isHostRequest = sound->openState() != ZIRK_OPENSTATE_READY; // false for a refill: hosts get no callback
    const ZIRK_RESULT result = doTask(*record);
    record->mResult = result;
    {
        CritScope scope(mQueueCrit);
        if (!IntrusiveList<AsyncRecord>::isLinked(record)) // otherwise the next task has already set the open state
            setOpenStates(sound, isUsable(*sound, result) ? ZIRK_OPENSTATE_READY : ZIRK_OPENSTATE_ERROR);
    }

    const ZIRK_SOUND_NONBLOCK_CALLBACK callback = record->mInfo.nonblockcallback;
    if (callback && isHostRequest)
    {
        if (sound->mSystem->enterUserCallback(true) == ZIRK_OK)
        {
            callback(sound->handle(), result);
            sound->mSystem->leaveUserCallback();
        }
    }
    gGlobal.mDebugIndent -= kLogIndent;
    ASYNC_LOG("Finished Asynchronous operation on sound %p\n", static_cast<void *>(sound));
    {
        CritScope scope(mQueueCrit);
        mCurrentSound = nullptr;
    }
    sound->changeBusyCount(-1);
    return ZIRK_OK;
}

void AsyncThread::endWorkFor(const SystemCore *system)
{
    const DiskLoan loan; // lets the background threads read, even if this thread has reserved the disk
    for (int i = 0; i < kAsyncThreads; ++i)
    {
        AsyncThread *thread;
        {
            CritScope scope(gGlobal.mAsyncCrit);
            thread = gAsyncThread[i];
        }
        if (!thread)
            continue;
        {
            CritScope scope(thread->mQueueCrit);
            for (auto iterator = thread->mQueue.begin(); iterator.isValid();)
            {
                SoundI *const sound = iterator->mSound;
                if (sound->mSystem != system)
                {
                    ++iterator;
                    continue;
                }
                iterator.removeAndAdvance()->mResult = ZIRK_ERR_NOT_INITIALISED;
                setOpenStates(sound, ZIRK_OPENSTATE_ERROR);
                sound->changeBusyCount(-1);
            }
        }
        for (;;)
        {
            CritScope scope(thread->mQueueCrit);
            SoundI *const sound = thread->mCurrentSound;
            if (!sound || sound->mSystem != system)
                break;
            sound->changeBusyCount(1); // so that no other thread frees the sound before the next lines have used it
            scope.leave();
            if (sound->isOpening())
                sound->setFlags(SOUND_RELEASED); // makes the thread abort the opening
            sound->abortFileReads();
            sound->changeBusyCount(-1);
            ZIRK_OS_Time_Sleep(kWaitMs);
        }
    }
}

ZIRK_RESULT AsyncThread::doTask(AsyncRecord &record)
{
    SoundI *sound = record.mSound;
    SystemCore *const system = sound->mSystem;
    switch (sound->openState())
    {
    case ZIRK_OPENSTATE_LOADING:
    {
        const char *const source = record.mName ? record.mName.get() : record.mMemory;
        const ZIRK_RESULT result =
            system->createSoundInternal(source, sound->mMode, record.mStreamBufferSize, record.mStreamBufferUnit,
                                        record.mHasInfo ? &record.mInfo : nullptr, &sound);
        record.mName.reset();
        return result;
    }
    case ZIRK_OPENSTATE_SETPOSITION:
        return static_cast<Stream *>(sound)->mVoice->finishSeek();
    case ZIRK_OPENSTATE_SWITCHING:
    {
        Stream *const stream = static_cast<Stream *>(sound);
        StreamCrit lock{system, stream->streamLock()};
        return stream->switchSubSound(stream->mSubSoundIndex);
    }
    case ZIRK_OPENSTATE_READY: // a refill of the ring buffer, if the stream still needs it
        if (sound->isStream() && static_cast<Stream *>(sound)->mVoice->isRefillPending())
            return static_cast<Stream *>(sound)->mVoice->finishRefill();
        return ZIRK_OK;
    default:
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "AsyncThread", __func__, "Unexpected mOpenState (%d).  Result = %d\n",
                 sound->openState(), ZIRK_OK);
        return ZIRK_OK;
    }
}
