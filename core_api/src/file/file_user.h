// A file that is read through the host's callbacks. The host can set callbacks for one sound, and others for the whole
// system. The system's callbacks are used where the sound has none.
#pragma once
#include "core/filecallbacks.h"
#include "file/file.h"

class UserFile final : public File
{
public:
    UserFile(const FileCallbacks &soundCallbacks, const FileCallbacks &systemCallbacks, void *userData);
    ~UserFile() override { close(); }

protected:
    ZIRK_RESULT reallyOpen(const char *name, uint32_t *size) override;
    ZIRK_RESULT reallyClose() override;
    ZIRK_RESULT reallyRead(void *buffer, uint32_t size, uint32_t *read) override;
    ZIRK_RESULT reallySeek(uint32_t position) override;
    ZIRK_RESULT reallyCancel(ZIRK_ASYNCREADINFO *request) override;
    ZIRK_RESULT reallyAsyncRead(ZIRK_ASYNCREADINFO *request, uint32_t *read, bool blocking) override;

private:
    // Calls one of the host's callbacks, with mFileUserData as its last argument.
    template <class Callback, class... Args> ZIRK_RESULT callHost(Callback callback, Args... args);
    static void onRequestDone(ZIRK_ASYNCREADINFO *request, ZIRK_RESULT result);
    void completeRequest(ZIRK_RESULT result);
    void releaseRequest();

    FileCallbacks mCallbacks;
    bool mAsynchronous; // the host reads with the callback `asyncread`, otherwise with `read`
    // How many users need the record mRequest: the host until it has completed the request, the thread that passes the
    // request to the host, and a thread that cancels the request. The reader waits until the number is 0, because the
    // next read reuses the record.
    std::atomic<int> mRequestUsers = 0;
    // The first result that mRequest gets: from the host, or from a thread that cancels the request. Later results are
    // ignored. When mRequestUsers becomes 0, this result is copied to mRequestResult, for which the reader waits.
    std::atomic<ZIRK_RESULT> mFirstResult = ZIRK_OK;
    void *mUserHandle = nullptr; // the host's handle of this file, from its callback `open`
    void *mFileUserData;         // the host's user data for mCallbacks
};
