#include "file/file_disk.h"
#include "core/systemcore.h"
#include "runtime/disk.h"

ZIRK_RESULT DiskFile::reallyOpen(const char *name, uint32_t *size)
{
    return ZIRK_OS_File_Open(name, ZIRK_OS_FILE_READ, size, &mFile);
}

ZIRK_RESULT DiskFile::reallyClose()
{
    ZIRK_OS_FILE *const file = std::exchange(mFile, nullptr);
    return file ? ZIRK_OS_File_Close(file) : ZIRK_OK;
}

ZIRK_RESULT DiskFile::reallyRead(void *buffer, uint32_t size, uint32_t *read)
{
    if (!mSystem || !isInternalThread(*mSystem))
        return ZIRK_OS_File_Read(mFile, buffer, size, read);
    // Waits while the host has reserved the disk with ZIRK_File_SetDiskBusy.
    const DiskRead diskRead([this] { return mCancelled || refusesReads(); });
    return diskRead.mayRead() ? ZIRK_OS_File_Read(mFile, buffer, size, read) : ZIRK_ERR_FILE_EOF;
}

ZIRK_RESULT DiskFile::reallySeek(uint32_t position)
{
    return ZIRK_OS_File_Seek(mFile, position);
}
