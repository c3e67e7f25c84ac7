#include "runtime/disk.h"
#include "runtime/debug.h"
#include "runtime/global.h"
#include "zirk.h"

constexpr int kPauseMs = 1; // time between two checks whether the disk is still reserved

static std::atomic<uint32_t> gReadCount = 0; // number of engine threads that are reading from the disk
// Number of DiskLoan objects of the thread that has reserved the disk.
static std::atomic<uint32_t> gLoanCount = 0;

static bool isReservedByThisThread()
{
    bool isLocked = false;
    if (gGlobal.mDiskCrit)
        ZIRK_OS_CriticalSection_IsLocked(gGlobal.mDiskCrit, &isLocked);
    return isLocked;
}

// Reserves the disk for the calling thread, or releases it. Before it reserves the disk, waits until no other thread
// has reserved it and no engine thread is reading.
ZIRK_API ZIRK_RESULT ZIRK_File_SetDiskBusy(int busy)
{
    ZIRK_OS_CRITICALSECTION *const crit = gGlobal.mDiskCrit;
    if (!crit)
        return ZIRK_OK; // no system exists, so no engine thread reads
    if (busy)
    {
        ZIRK_TRY(ZIRK_OS_CriticalSection_Enter(crit));
        gGlobal.mDiskBusy = 1;
        while (const uint32_t readCount = gReadCount)
            gReadCount.wait(readCount);
        return ZIRK_OK;
    }
    if (!isReservedByThisThread())
        return ZIRK_OK;
    gGlobal.mDiskBusy = 0;
    return ZIRK_OS_CriticalSection_Leave(crit);
}

ZIRK_API ZIRK_RESULT ZIRK_File_GetDiskBusy(int *busy)
{
    ZIRK_REQUIRE(busy, ZIRK_ERR_BAD_ARGUMENT);
    *busy = gGlobal.mDiskBusy || gReadCount;
    return ZIRK_OK;
}

ZIRK_API ZIRK_RESULT ZIRK5_File_SetDiskBusy(int) __attribute__((alias("ZIRK_File_SetDiskBusy")));
ZIRK_API ZIRK_RESULT ZIRK5_File_GetDiskBusy(int *) __attribute__((alias("ZIRK_File_GetDiskBusy")));

bool mustDiskReadsWait()
{
    return gGlobal.mDiskBusy && !gLoanCount;
}

// An engine thread raises gReadCount before it checks mDiskBusy. A host thread that reserves the disk sets mDiskBusy
// before it checks gReadCount. So if an engine thread and a host thread do this at the same time, at least one of them
// waits.
bool DiskRead::tryStartReading()
{
    ++gReadCount;
    mMayRead = !mustDiskReadsWait();
    if (!mMayRead && --gReadCount == 0)
        gReadCount.notify_all();
    return mMayRead;
}

void DiskRead::pause()
{
    ZIRK_OS_Time_Sleep(kPauseMs);
}

DiskRead::~DiskRead()
{
    if (mMayRead && --gReadCount == 0)
        gReadCount.notify_all();
}

DiskLoan::DiskLoan() : mLendsDisk(gGlobal.mDiskBusy && isReservedByThisThread())
{
    if (mLendsDisk)
        ++gLoanCount;
}

DiskLoan::~DiskLoan()
{
    if (mLendsDisk)
        --gLoanCount;
}
