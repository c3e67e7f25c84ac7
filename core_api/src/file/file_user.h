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

    FileCallbacks mCallbacks;
    bool mAsynchronous;
    std::atomic<bool> mHostHasRequest = false; // and nobody has cancelled it
    void *mUserHandle = nullptr;
    void *mFileUserData;
};
