#include "file/file_disk.h"
#include "core/systemcore.h"
#include "runtime/global.h"

// Holds back the engine's own threads while the host has the disk to itself.
ZIRK_API ZIRK_RESULT ZIRK_File_SetDiskBusy(int busy)
{
    ZIRK_OS_CRITICALSECTION *const crit = gGlobal.mDiskCrit;
    ZIRK_REQUIRE(crit, ZIRK_OK); // without a system there is nobody to hold back
    if (busy)
    {
        ZIRK_TRY(ZIRK_OS_CriticalSection_Enter(crit));
        gGlobal.mDiskBusy = 1;
        return ZIRK_OK;
    }
    bool held = false;
    ZIRK_TRY(ZIRK_OS_CriticalSection_IsLocked(crit, &held));
    ZIRK_REQUIRE(held, ZIRK_OK);
    gGlobal.mDiskBusy = 0;
    return ZIRK_OS_CriticalSection_Leave(crit);
}

ZIRK_API ZIRK_RESULT ZIRK_File_GetDiskBusy(int *busy)
{
    ZIRK_REQUIRE(busy, ZIRK_ERR_BAD_ARGUMENT);
    *busy = int(gGlobal.mDiskBusy);
    return ZIRK_OK;
}

ZIRK_API ZIRK_RESULT ZIRK5_File_SetDiskBusy(int) __attribute__((alias("ZIRK_File_SetDiskBusy")));
ZIRK_API ZIRK_RESULT ZIRK5_File_GetDiskBusy(int *) __attribute__((alias("ZIRK_File_GetDiskBusy")));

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
    const bool waitForDisk = mSystem && isInternalThread(*mSystem);
    if (waitForDisk)
        ZIRK_File_SetDiskBusy(1);
    const ZIRK_RESULT result = ZIRK_OS_File_Read(mFile, buffer, size, read);
    if (waitForDisk)
        ZIRK_File_SetDiskBusy(0);
    return result;
}

ZIRK_RESULT DiskFile::reallySeek(uint32_t position)
{
    return ZIRK_OS_File_Seek(mFile, position);
}
