// File threads fill the buffers of streams ahead of their readers. One shared thread serves all files except network
// streams. Each network stream has a thread of its own, so that a slow server delays no other file. If a reader waits
// for a file while the shared thread is busy with another one, a helper thread does the fill.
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

    // True when the thread's present fill already takes longer than 20 ms.
    bool isStalled() const;
    // Wakes a helper thread if this thread is busy with a fill. A reader calls this, repeatedly if necessary, while it
    // waits for a file and this thread fills another one.
    ZIRK_RESULT wakeHelper();

private:
    friend ZIRK_RESULT shutDownFileThreads();

    static ZIRK_RESULT getFileThread(File *file, FileThread **thread);
    static ZIRK_RESULT create(ThreadOwner *system, FileThread **thread);
    static ZIRK_RESULT stopAndDelete(FileThread *thread);
    ZIRK_RESULT threadFunction() override;
    // Finds the next file to fill in this pass. Sets `mustRetry` when a file can't be read yet: then the thread must
    // search again later. The caller has locked mCrit.
    File *nextToFill(uint64_t pass, bool *mustRetry);

    OwnedCrit mCrit;
    IntrusiveList<File> mFiles;    // guarded by mCrit
    uint64_t mPassCount = 0;       // guarded by mCrit; how often a thread has searched mFiles for requested fills
    bool mServesOneStream = false; // true in the thread of a network stream
    // The thread whose files this thread fills: the shared thread if this is one of its helpers, otherwise this thread
    // itself.
    FileThread *mServedThread = this;
    FileThread *mHelpers[kFileThreads - 1] = {}; // guarded by mCrit
    std::atomic<uint32_t> mFillStartMs = 0;      // when the present fill began; 0 while idle
};
