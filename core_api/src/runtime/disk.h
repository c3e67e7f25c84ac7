// Who may read from the disk: the engine's own threads, except while the host keeps it to itself with
// ZIRK_File_SetDiskBusy.
#pragma once

// One read of such a thread, which waits for the host first.
class DiskRead
{
public:
    // Gives up when `isCalledOff()`.
    template <class IsCalledOff> explicit DiskRead(IsCalledOff isCalledOff)
    {
        while (!begin() && !isCalledOff())
            pause();
    }
    ~DiskRead();
    DiskRead(const DiskRead &) = delete;
    DiskRead &operator=(const DiskRead &) = delete;

    bool mayRead() const { return mBegun; }

private:
    bool begin();
    static void pause();

    bool mBegun = false;
};

// Would such a read wait now?
bool isDiskWithheld();

// Around each wait for another thread. That one may wait for the disk, which the waiting thread has: then it may read.
class DiskLoan
{
public:
    DiskLoan();
    ~DiskLoan();
    DiskLoan(const DiskLoan &) = delete;
    DiskLoan &operator=(const DiskLoan &) = delete;

private:
    const bool mLends;
};
