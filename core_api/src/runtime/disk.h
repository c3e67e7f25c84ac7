// A host can reserve the disk with ZIRK_File_SetDiskBusy. Until the host releases it, the engine's threads don't read
// from the disk.
#pragma once

// Must exist while an engine thread reads from the disk. The constructor waits until the disk isn't reserved.
class DiskRead
{
public:
    // Stops waiting when `isCancelled()` returns true. In that case mayRead() is false.
    template <class IsCancelled> explicit DiskRead(IsCancelled isCancelled)
    {
        while (!tryStartReading() && !isCancelled())
            pause();
    }
    ~DiskRead();
    DiskRead(const DiskRead &) = delete;
    DiskRead &operator=(const DiskRead &) = delete;

    bool mayRead() const { return mMayRead; }

private:
    bool tryStartReading();
    static void pause();

    bool mMayRead = false;
};

// Whether the constructor of DiskRead would wait now.
bool mustDiskReadsWait();

// Must exist while a thread waits for another thread. If the waiting thread has reserved the disk, the engine's threads
// may still read meanwhile. Otherwise an engine thread might wait for the disk, and the waiting thread for the engine
// thread: a deadlock.
class DiskLoan
{
public:
    DiskLoan();
    ~DiskLoan();
    DiskLoan(const DiskLoan &) = delete;
    DiskLoan &operator=(const DiskLoan &) = delete;

private:
    const bool mLendsDisk; // the thread that created the object has reserved the disk
};
