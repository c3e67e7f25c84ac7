// If the host reads asynchronously, it gets a record of the request, and tells later that the request is done. The
// host, the reader and a thread that cancels the request all use this record.
#include "file/file_user.h"
#include "core/systemcore.h"
#include "runtime/debug.h"

// The sound's own callback, or the system's where the sound has none.
template <class Callback> static Callback chooseCallback(Callback soundCallback, Callback systemCallback)
{
    return soundCallback ? soundCallback : systemCallback;
}

UserFile::UserFile(const FileCallbacks &soundCallbacks, const FileCallbacks &systemCallbacks, void *userData)
    : File(FILE_KIND_USER),
      mCallbacks{chooseCallback(soundCallbacks.open, systemCallbacks.open),
                 chooseCallback(soundCallbacks.close, systemCallbacks.close),
                 chooseCallback(soundCallbacks.read, systemCallbacks.read),
                 chooseCallback(soundCallbacks.seek, systemCallbacks.seek),
                 chooseCallback(soundCallbacks.asyncread, systemCallbacks.asyncread),
                 chooseCallback(soundCallbacks.asynccancel, systemCallbacks.asynccancel)},
      mAsynchronous(soundCallbacks.asyncread || (!soundCallbacks.read && systemCallbacks.asyncread)),
      mFileUserData(userData)
{
}

// Used in place of a callback that the host has not set. Succeeds, but gives no data.
static ZIRK_RESULT logMissing(const char *operation)
{
    ZIRK_LOG(ZIRK_DEBUG_TYPE_FILE, "UserFile", operation, "FAILED\n");
    return ZIRK_OK;
}

template <class Callback, class... Args> ZIRK_RESULT UserFile::callHost(Callback callback, Args... args)
{
    const FileCallbackScope scope(mSystem);
    return callback(args..., mFileUserData);
}

ZIRK_RESULT UserFile::reallyOpen(const char *name, uint32_t *size)
{
    if (mCallbacks.open)
        ZIRK_REQUIRE_OK(callHost(mCallbacks.open, name, size, &mUserHandle));
    if (!mUserHandle)
        logMissing(__func__);
    const ZIRK_RESULT result = reallySeek(0);
    if (result == ZIRK_ERR_SEEK_FAILED)
        unset(SEEKABLE);
    else if (result != ZIRK_OK)
    {
        reallyClose();
        return result;
    }
    return ZIRK_OK;
}

ZIRK_RESULT UserFile::reallyClose()
{
    return mCallbacks.close ? callHost(mCallbacks.close, mUserHandle) : logMissing(__func__);
}

ZIRK_RESULT UserFile::reallyRead(void *buffer, uint32_t size, uint32_t *read)
{
    ZIRK_REQUIRE(mCallbacks.read, logMissing(__func__));
    return callHost(mCallbacks.read, mUserHandle, buffer, size, read);
}

// Does nothing when the host reads asynchronously, because each request contains its position.
ZIRK_RESULT UserFile::reallySeek(uint32_t position)
{
    if (mAsynchronous)
        return ZIRK_OK;
    ZIRK_REQUIRE(mCallbacks.seek, logMissing(__func__));
    return callHost(mCallbacks.seek, mUserHandle, position);
}

// The host calls this function, from any thread, when it has completed the request. After a cancel, the call has no
// effect.
void UserFile::onRequestDone(ZIRK_ASYNCREADINFO *request, ZIRK_RESULT result)
{
    static_cast<UserFile *>(static_cast<Request *>(request)->file)->completeRequest(result);
}

void UserFile::completeRequest(ZIRK_RESULT result)
{
    ZIRK_RESULT noResultYet = ZIRK_ERR_NOT_YET_READY;
    if (mFirstResult.compare_exchange_strong(noResultYet, result))
        releaseRequest();
}

// Called by each user of the request when it no longer needs the record: see mRequestUsers.
void UserFile::releaseRequest()
{
    if (--mRequestUsers)
        return;
    mRequestResult.store(mFirstResult, std::memory_order_release);
    mRequestResult.notify_all();
}

// Cancels a request that the host has received. While another thread is still passing the request to the host, this
// function does nothing. The other thread then checks whether the read was cancelled, and calls this function again.
ZIRK_RESULT UserFile::reallyCancel(ZIRK_ASYNCREADINFO *request)
{
    int expectedUsers = 1;                                        // the host alone
    if (!mRequestUsers.compare_exchange_strong(expectedUsers, 2)) // 2: this thread uses the record, too
        return ZIRK_OK;
    const ZIRK_RESULT result =
        mCallbacks.asynccancel ? callHost(mCallbacks.asynccancel, request) : logMissing(__func__);
    mCancelled = true; // set again, because the reader may have reset it in the meantime
    completeRequest(ZIRK_ERR_FILE_EOF);
    releaseRequest();
    return result;
}

ZIRK_RESULT UserFile::reallyAsyncRead(ZIRK_ASYNCREADINFO *request, uint32_t *read, bool blocking)
{
    request->handle = mUserHandle;
    if (!mAsynchronous)
        return reallyRead(request->buffer, request->sizebytes, read);
    ZIRK_REQUIRE(mCallbacks.asyncread, logMissing(__func__));

    request->done = onRequestDone;
    mRequestResult = mFirstResult = ZIRK_ERR_NOT_YET_READY;
    mRequestUsers = 2; // the host and this thread
    const ZIRK_RESULT startResult = callHost(mCallbacks.asyncread, request);
    if (startResult != ZIRK_OK)
        // Ignored if the host has already completed the request with a more precise result.
        completeRequest(startResult);
    releaseRequest();
    if (mCancelled || refusesReads())
        reallyCancel(request);
    if (blocking)
        mRequestResult.wait(ZIRK_ERR_NOT_YET_READY, std::memory_order_acquire);
    const ZIRK_RESULT result = mRequestResult.load(std::memory_order_acquire);
    if (result != ZIRK_ERR_NOT_YET_READY)
        *read = request->bytesread;
    return result;
}
