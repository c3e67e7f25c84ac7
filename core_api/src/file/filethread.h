// The threads that fill the buffers of streams ahead of their readers. One thread serves all local files; each network
// stream has a thread of its own, so that a slow server delays nobody else. While a reader waits for a local file and
// the shared thread is busy with another one, a helper thread does the fill.
#pragma once
#include "file/file.h"
#include "runtime/global.h"
#include "runtime/lock.h"
#include "runtime/thread.h"

class FileThread final : public Thread
{
public:
    // addFile() assigns a file to a file thread, removeFile() takes the file away from this thread.
    static ZIRK_RESULT addFile(File *file);
    static void removeFile(File *file);

    // True when the thread's present fill takes unusually long.
    bool isStalled() const;
    // Wakes a helper thread if this thread is busy with a fill. Called by readers that wait for another file of this
    // thread; repeated calls do no harm.
    ZIRK_RESULT wakeHelper();

private:
    friend ZIRK_RESULT shutDownFileThreads();

    static ZIRK_RESULT getFileThread(File *file, FileThread **thread);
    static ZIRK_RESULT create(ThreadOwner *owner, FileThread **thread);
    static ZIRK_RESULT end(FileThread *thread);
    ZIRK_RESULT threadFunction() override;
    File *nextToFill(uint64_t pass, bool *mustRetry);

    OwnedCrit mCrit;
    IntrusiveList<File> mFiles; // guarded by mCrit
    uint64_t mPass = 0;         // guarded by mCrit; counts the rounds through mFiles
    bool mOwnThread = false;    // serves one network stream alone
    FileThread *mServed = this; // the thread whose files this one fills: itself, or the shared thread for a helper
    FileThread *mHelper[kFileThreads - 1] = {}; // guarded by mCrit
    std::atomic<uint32_t> mFillsSinceMs = 0;    // when the present fill began; 0 between two fills
};
