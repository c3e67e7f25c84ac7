// A file that the host's callbacks read: those of one sound, and for each that it lacks the system's own.
#pragma once
#include "core/filecallbacks.h"
#include "file/file.h"

class UserFile final : public File
{
public:
    UserFile(const FileCallbacks &own, const FileCallbacks &systems, void *userData);
    ~UserFile() override { close(); }

protected:
    ZIRK_RESULT reallyOpen(const char *name, uint32_t *size) override;
    ZIRK_RESULT reallyClose() override;
    ZIRK_RESULT reallyRead(void *buffer, uint32_t size, uint32_t *read) override;
    ZIRK_RESULT reallySeek(uint32_t position) override;
    ZIRK_RESULT reallyCancel(ZIRK_ASYNCREADINFO *request) override;
    ZIRK_RESULT reallyAsyncRead(ZIRK_ASYNCREADINFO *request, uint32_t *read, bool blocking) override;

private:
    template <class Callback, class... Args> ZIRK_RESULT callHost(Callback callback, Args... args);
    static void done(ZIRK_ASYNCREADINFO *request, ZIRK_RESULT result);
    void answer(ZIRK_RESULT result);
    void letGoOfRequest();

    FileCallbacks mCallbacks;
    bool mAsynchronous;
    // The host has the request until it answers, and so has who asks for it or cancels it: the reader goes on when all
    // are through, for the record serves the next request then.
    std::atomic<int> mRequestHolders = 0;
    std::atomic<ZIRK_RESULT> mAnswer = ZIRK_OK;
    void *mUserHandle = nullptr;
    void *mFileUserData;
};
