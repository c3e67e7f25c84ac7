// The threads that fill the buffers of streams ahead of their readers: one for all local files, one for each network
// stream, so that a slow server holds up nobody else.
#pragma once
#include "file/file.h"
#include "runtime/lock.h"
#include "runtime/thread.h"

class FileThread final : public Thread
{
public:
    // The file gets its thread, and lets go of it.
    static ZIRK_RESULT join(File *file);
    static void leave(File *file);

private:
    friend ZIRK_RESULT shutDownFileThreads();

    static ZIRK_RESULT getFileThread(File *file, FileThread **thread);
    static ZIRK_RESULT create(ThreadOwner *owner, FileThread **thread);
    static ZIRK_RESULT end(FileThread *thread);
    ZIRK_RESULT threadFunction() override;

    OwnedCrit mCrit;
    IntrusiveList<File> mFiles; // mCrit
    uint32_t mPass = 0;
    bool mOwnThread = false; // of one file
};
