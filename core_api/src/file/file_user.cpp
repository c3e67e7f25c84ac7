#include "file/file_user.h"
#include "core/systemcore.h"
#include "runtime/debug.h"

template <class Callback> static Callback ownOr(Callback own, Callback systems)
{
    return own ? own : systems;
}

UserFile::UserFile(const FileCallbacks &own, const FileCallbacks &systems, void *userData)
    : File(FILE_KIND_USER),
      mCallbacks{ownOr(own.open, systems.open),           ownOr(own.close, systems.close),
                 ownOr(own.read, systems.read),           ownOr(own.seek, systems.seek),
                 ownOr(own.asyncread, systems.asyncread), ownOr(own.asynccancel, systems.asynccancel)},
      mAsynchronous(own.asyncread || (!own.read && systems.asyncread)),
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

// Asynchronous requests carry their position, so there is nothing to seek.
ZIRK_RESULT UserFile::reallySeek(uint32_t position)
{
    if (mAsynchronous)
        return ZIRK_OK;
    ZIRK_REQUIRE(mCallbacks.seek, logMissing(__func__));
    return callHost(mCallbacks.seek, mUserHandle, position);
}

// The host calls this from any thread when it has completed the request. After a cancel the call has no effect.
void UserFile::done(ZIRK_ASYNCREADINFO *request, ZIRK_RESULT result)
{
    static_cast<UserFile *>(static_cast<Request *>(request)->file)->completeRequest(result);
}

// Sets the result of the request. Only the first call counts.
void UserFile::completeRequest(ZIRK_RESULT result)
{
    ZIRK_RESULT none = ZIRK_ERR_NOT_YET_READY;
    if (mAnswer.compare_exchange_strong(none, result))
        releaseRequest();
}

void UserFile::releaseRequest()
{
    if (--mRequestHolders)
        return;
    mRequestResult.store(mAnswer, std::memory_order_release);
    mRequestResult.notify_all();
}

// Only a request that the host has received can be cancelled. While another thread is still passing the request to the
// host, this call does nothing: that thread checks for the cancel afterwards, and calls this function again.
ZIRK_RESULT UserFile::reallyCancel(ZIRK_ASYNCREADINFO *request)
{
    int theHost = 1;
    if (!mRequestHolders.compare_exchange_strong(theHost, 2))
        return ZIRK_OK;
    const ZIRK_RESULT result =
        mCallbacks.asynccancel ? callHost(mCallbacks.asynccancel, request) : logMissing(__func__);
    mCancelled = true; // set again, as the reader may have reset it in the meantime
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

    request->done = done;
    mRequestResult = mAnswer = ZIRK_ERR_NOT_YET_READY;
    mRequestHolders = 2;
    const ZIRK_RESULT started = callHost(mCallbacks.asyncread, request);
    if (started != ZIRK_OK)
        completeRequest(started); // ignored if the host has already completed the request with a more precise result
    releaseRequest();
    if (mCancelled || isRefused())
        reallyCancel(request);
    if (blocking)
        mRequestResult.wait(ZIRK_ERR_NOT_YET_READY, std::memory_order_acquire);
    const ZIRK_RESULT result = mRequestResult.load(std::memory_order_acquire);
    if (result != ZIRK_ERR_NOT_YET_READY)
        *read = request->bytesread;
    return result;
}
