/*
 * Carries out file operations by passing them to the remote file module of the profiler. The
 * constructor looks the module up and holds a reference until the destructor. Opening fails
 * without a module, so the read and close functions use it unchecked. The read position is kept
 * here and sent with each request.
 */
#include "profile/file_remote.h"
#include "runtime/strings.h"

#include <algorithm>

RemoteFile::RemoteFile(Profile *profile)
    : File(FILE_KIND_REMOTE),
      mRemoteFileModule(
          profile ? static_cast<ProfileRemoteFile *>(profile->findModule(ZIRK_PROFILE_DATATYPE_REMOTEFILE)) : nullptr)
{
    if (mRemoteFileModule)
        mRemoteFileModule->addRef();
}

RemoteFile::~RemoteFile()
{
    // Must come before releaseRef(), because reallyClose() still needs the module.
    close();
    if (mRemoteFileModule)
        mRemoteFileModule->releaseRef();
}

bool RemoteFile::isRemoteName(const char *name)
{
    // The size without the final null, so only the prefix is compared, ignoring case.
    return name && ZIRK_strnicmp(name, kRemotePrefix, sizeof kRemotePrefix - 1) == 0;
}

ZIRK_RESULT RemoteFile::reallyOpen(const char *name, uint32_t *size)
{
    *size = mReadPosition = 0;
    return mRemoteFileModule ? mRemoteFileModule->fileOpen(name, *this, size) : ZIRK_ERR_FILE_MISSING;
}

ZIRK_RESULT RemoteFile::reallyClose()
{
    mRemoteFileModule->fileClose(*this);
    return ZIRK_OK;
}

ZIRK_RESULT RemoteFile::reallyRead(void *buffer, uint32_t size, uint32_t *read)
{
    *read = 0;
    ZIRK_RESULT result = size ? ZIRK_OK : ZIRK_ERR_FILE_LOAD;
    // Requests at most MAX_READ_CHUNK_SIZE bytes at a time. After an error, `*read` still counts
    // the bytes that arrived before it.
    while (*read < size && result == ZIRK_OK)
    {
        uint32_t bytesRead = 0;
        result = mRemoteFileModule->fileRead(*this, static_cast<uint8_t *>(buffer) + *read,
                                             std::min(size - *read, MAX_READ_CHUNK_SIZE), mReadPosition, &bytesRead);
        mReadPosition += bytesRead;
        *read += bytesRead;
    }
    return result;
}

ZIRK_RESULT RemoteFile::reallySeek(uint32_t position)
{
    // Seeking past the end stops at the end of the file.
    mReadPosition = std::min(position, File::mFileSize);
    return ZIRK_OK;
}

ZIRK_RESULT RemoteFile::reallyCancel(ZIRK_ASYNCREADINFO *)
{
    wake(); // the call that waits for the peer then sees that it was cancelled
    return ZIRK_OK;
}
