#include "file/filethread.h"
#include "core/systemcore.h"
#include "runtime/global.h"
#include "runtime/memory_tracking.h"
#include "runtime/startup.h"

constexpr uint32_t kPassMs = 10;

// Of all local files. Guarded by the lock of the background threads.
static FileThread *gSharedFileThread = nullptr;

ZIRK_RESULT FileThread::join(File *file)
{
    FileThread *thread = nullptr;
    ZIRK_TRY(getFileThread(file, &thread));
    file->mFileThread = thread;
    CritScope scope(thread->mCrit);
    return thread->mFiles.pushBack(file);
}

void FileThread::leave(File *file)
{
    FileThread *const thread = file->mFileThread;
    if (!thread)
        return;
    file->mFileThread = nullptr;
    {
        CritScope scope(thread->mCrit);
        IntrusiveList<File>::unlink(file);
    }
    if (thread->mOwnThread)
        end(thread);
}

ZIRK_RESULT FileThread::getFileThread(File *file, FileThread **thread)
{
    if (file->mKind == FILE_KIND_NET)
    {
        ZIRK_TRY(create(file->mSystem, thread));
        (*thread)->mOwnThread = true;
        return ZIRK_OK;
    }
    CritScope scope(gGlobal.mAsyncCrit);
    if (!gSharedFileThread)
    {
        ZIRK_TRY(create(nullptr, &gSharedFileThread));
        gGlobal.mFileThreadId = gSharedFileThread->id();
    }
    *thread = gSharedFileThread;
    return ZIRK_OK;
}

ZIRK_RESULT FileThread::create(ThreadOwner *owner, FileThread **thread)
{
    ZIRK_LOG(ZIRK_DEBUG_TYPE_FILE, "File", "getFileThread", "creating file thread\n");
    const MemoryTracking::SharedScope shared;
    Owned<FileThread> made = make<FileThread>();
    ZIRK_REQUIRE(made, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(made->mCrit.create());
    ZIRK_TRY(
        made->initThread("ZIRK file thread", nullptr, nullptr, ZIRK_THREAD_TYPE_FILE, false, kPassMs, owner, true));
    *thread = made.release();
    return ZIRK_OK;
}

ZIRK_RESULT FileThread::end(FileThread *thread)
{
    ZIRK_TRY(thread->closeThread());
    PoolDelete()(thread);
    return ZIRK_OK;
}

// Each file that asked gets one fill, outside the lock. Its close waits for the fill and then takes it off the list, so
// the search starts anew after each one.
ZIRK_RESULT FileThread::threadFunction()
{
    ++mPass;
    for (;;)
    {
        File *asking = nullptr;
        {
            CritScope scope(mCrit);
            for (File *file : mFiles)
                if (!asking && file->mPass != mPass && file->claimFill())
                    asking = file;
            if (!asking)
                return ZIRK_OK;
            asking->mPass = mPass;
        }
        asking->flip(false);
    }
}

ZIRK_RESULT shutDownFileThreads()
{
    FileThread *const thread = std::exchange(gSharedFileThread, nullptr);
    gGlobal.mFileThreadId = 0;
    return thread ? FileThread::end(thread) : ZIRK_OK;
}
