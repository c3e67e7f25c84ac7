#include "file/filethread.h"
#include "core/systemcore.h"
#include "runtime/disk.h"
#include "runtime/memory_tracking.h"
#include "runtime/startup.h"

// Pause before the next try, when the host has not completed a read or has reserved the disk.
constexpr uint32_t kRetryMs = 10;
constexpr uint32_t kStalledMs = 20; // see isStalled()

// Serves all files except network streams. Guarded by gGlobal.mAsyncCrit.
static FileThread *gSharedFileThread = nullptr;

ZIRK_RESULT FileThread::addFile(File *file)
{
    FileThread *thread = nullptr;
    ZIRK_TRY(getFileThread(file, &thread));
    file->mFileThread = thread;
    CritScope lock(thread->mCrit);
    return thread->mFiles.pushBack(file);
}

void FileThread::removeFile(File *file)
{
    FileThread *const thread = file->mFileThread;
    if (!thread)
        return;
    file->mFileThread = nullptr;
    {
        CritScope lock(thread->mCrit);
        IntrusiveList<File>::unlink(file);
    }
    if (thread->mServesOneStream)
        stopAndDelete(thread);
}

ZIRK_RESULT FileThread::getFileThread(File *file, FileThread **thread)
{
    if (file->mKind == FILE_KIND_NET)
    {
        ZIRK_TRY(create(file->mSystem, thread));
        (*thread)->mServesOneStream = true;
        return ZIRK_OK;
    }
    CritScope lock(gGlobal.mAsyncCrit);
    if (!gSharedFileThread)
    {
        ZIRK_TRY(create(nullptr, &gSharedFileThread));
        gGlobal.mFileThreadId[0] = gSharedFileThread->id();
    }
    *thread = gSharedFileThread;
    return ZIRK_OK;
}

ZIRK_RESULT FileThread::create(ThreadOwner *system, FileThread **thread)
{
    ZIRK_LOG(ZIRK_DEBUG_TYPE_FILE, "File", "getFileThread", "creating file thread\n");
    const MemoryTracking::UnownedMemoryScope shared;
    Owned<FileThread> newThread = make<FileThread>();
    ZIRK_REQUIRE(newThread, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(newThread->mCrit.create());
    ZIRK_TRY(newThread->initThread("ZIRK file thread", nullptr, nullptr, ZIRK_THREAD_TYPE_FILE, /*waitsForWakeup*/ true,
                                   /*sleepMs*/ 0, system, /*looping*/ true));
    *thread = newThread.release();
    return ZIRK_OK;
}

ZIRK_RESULT FileThread::stopAndDelete(FileThread *thread)
{
    for (FileThread *helper : thread->mHelpers)
        if (helper)
            ZIRK_TRY(stopAndDelete(helper));
    ZIRK_TRY(thread->closeThread());
    PoolDelete()(thread);
    return ZIRK_OK;
}

bool FileThread::isStalled() const
{
    const uint32_t startMs = mFillStartMs;
    return startMs && nowMs() - startMs > kStalledMs;
}

ZIRK_RESULT FileThread::wakeHelper()
{
    if (mServesOneStream || !mFillStartMs)
        return ZIRK_OK;
    CritScope lock(mCrit);
    for (int i = 0; i < kFileThreads - 1; ++i)
    {
        FileThread *&helper = mHelpers[i];
        if (!helper)
        {
            ZIRK_TRY(create(nullptr, &helper));
            helper->mServedThread = this;
            gGlobal.mFileThreadId[i + 1] = helper->id();
        }
        if (!helper->mFillStartMs)
            return helper->wakeupThread();
    }
    return ZIRK_OK;
}

File *FileThread::nextToFill(uint64_t pass, bool *mustRetry)
{
    for (File *file : mFiles)
    {
        if (file->mLastFillPass >= pass || !file->has(File::FILL_REQUESTED))
            continue;
        if (file->mKind == FILE_KIND_DISK && mustDiskReadsWait())
            *mustRetry = true;
        else if (file->claimFill())
        {
            file->mLastFillPass = pass;
            return file;
        }
    }
    return nullptr;
}

// One pass: does one fill for each file that has requested one. The list is not locked during a fill, and another
// thread may remove files from it. So each search starts again at the first file.
ZIRK_RESULT FileThread::threadFunction()
{
    FileThread &servedThread = *mServedThread;
    CritScope passCountLock(servedThread.mCrit);
    const uint64_t pass = ++servedThread.mPassCount;
    passCountLock.leave();
    for (bool mustRetry = false;;)
    {
        CritScope filesLock(servedThread.mCrit);
        File *const file = servedThread.nextToFill(pass, &mustRetry);
        filesLock.leave();
        if (!file)
        {
            if (!mustRetry)
                return ZIRK_OK;
            ZIRK_OS_Time_Sleep(kRetryMs);
            return wakeupThread();
        }
        mFillStartMs = nowMs();
        // Does one fill, and doesn't wait for a source that has no data yet.
        mustRetry |= file->flip(/*blocking*/ false) == ZIRK_ERR_NOT_YET_READY;
        mFillStartMs = 0;
    }
}

ZIRK_RESULT shutDownFileThreads()
{
    FileThread *const thread = std::exchange(gSharedFileThread, nullptr);
    const ZIRK_RESULT result = thread ? FileThread::stopAndDelete(thread) : ZIRK_OK;
    for (auto &id : gGlobal.mFileThreadId)
        id = 0;
    return result;
}
