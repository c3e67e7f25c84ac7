// A file on the machine of a connected tool, read over the profiler link. Its name begins with "zirk:///remote/".
#pragma once
#include "file/file.h"
#include "profile/profile_remotefile.h"

class RemoteFile final : public File, private RemoteFileEntry
{
public:
    // `profile` is null when there is no profiler link. Then opening the file fails.
    explicit RemoteFile(Profile *profile);
    ~RemoteFile() override;

    static bool isRemoteName(const char *name);

protected:
    ZIRK_RESULT reallyOpen(const char *name, uint32_t *size) override;
    ZIRK_RESULT reallyClose() override;
    ZIRK_RESULT reallyRead(void *buffer, uint32_t size, uint32_t *read) override;
    ZIRK_RESULT reallySeek(uint32_t position) override;
    ZIRK_RESULT reallyCancel(ZIRK_ASYNCREADINFO *request) override;

private:
    bool isWaitCancelled() const override { return mCancelled || mIsClosing; }

    ProfileRemoteFile *const mRemoteFileModule; // null when there is no profiler link
    uint32_t mReadPosition = 0;                 // where the next read starts, in bytes
};
