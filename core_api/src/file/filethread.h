// The threads that fill the buffers of streams ahead of their readers: one for all local files, one for each network
// stream, so that a slow server holds up nobody else. Where somebody waits for a local file while its thread
// reads another, a helper does it.
#pragma once
#include "file/file.h"
#include "runtime/global.h"
#include "runtime/lock.h"
#include "runtime/thread.h"

class FileThread final : public Thread
{
public:
    // The file gets its thread, and lets go of it.
    static ZIRK_RESULT join(File *file);
    static void leave(File *file);

    // Has one of its files kept it waiting for a while?
    bool isHeldUp() const;
    // For those who wait for a file while the thread is at another. They may call it again and again.
    ZIRK_RESULT getHelp();

private:
    friend ZIRK_RESULT shutDownFileThreads();

    static ZIRK_RESULT getFileThread(File *file, FileThread **thread);
    static ZIRK_RESULT create(ThreadOwner *owner, FileThread **thread);
    static ZIRK_RESULT end(FileThread *thread);
    ZIRK_RESULT threadFunction() override;
    File *nextToFill(uint64_t pass, bool *someWait);

    OwnedCrit mCrit;
    IntrusiveList<File> mFiles;                 // mCrit
    uint64_t mPass = 0;                         // mCrit
    bool mOwnThread = false;                    // of one file
    FileThread *mServes = this;                 // whose files it fills
    FileThread *mHelper[kFileThreads - 1] = {}; // mCrit
    std::atomic<uint32_t> mFillsSinceMs = 0;    // 0 between two fills
};
