// A host can reserve the disk for itself with ZIRK_File_SetDiskBusy. Until it releases the disk, the engine's own
// threads read nothing from it.
#pragma once

// Must exist during each disk read of an engine thread. The constructor waits until the host has released the disk.
class DiskRead
{
public:
    // Stops waiting when `isCancelled()` returns true. Then mayRead() is false.
    template <class IsCancelled> explicit DiskRead(IsCancelled isCancelled)
    {
        while (!begin() && !isCancelled())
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

// True while a DiskRead would have to wait.
bool isDiskWithheld();

// Must exist while a thread waits for another one. If the waiting thread has reserved the disk, the engine's threads
// may read meanwhile: otherwise both could wait for each other forever.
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
