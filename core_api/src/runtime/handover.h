// What the mixer needs but must not make, since that takes memory and time: host threads make it, and the mixer takes
// it when it likes. What it had before goes back, and is freed with the next offer. Neither side waits.
#pragma once
#include "runtime/memory.h"

#include <atomic>

// A T has `T *mNext`, which belongs to this while the mixer does not have the object.
template <class T> class Handover
{
public:
    ~Handover()
    {
        Owned<T>(mOffered.load());
        freeReturned();
    }

    // Host threads. The last offer comes back when the mixer has not taken it.
    Owned<T> offer(Owned<T> made)
    {
        freeReturned();
        return Owned<T>(mOffered.exchange(made.release(), std::memory_order_acq_rel));
    }

    // The mixer. Null when there is nothing new.
    T *take()
    {
        return mOffered.load(std::memory_order_relaxed) ? mOffered.exchange(nullptr, std::memory_order_acquire)
                                                        : nullptr;
    }
    void giveBack(T *used)
    {
        used->mNext = mReturned.load(std::memory_order_relaxed);
        while (
            !mReturned.compare_exchange_weak(used->mNext, used, std::memory_order_release, std::memory_order_relaxed))
            ;
    }

private:
    void freeReturned()
    {
        Owned<T> next(mReturned.exchange(nullptr, std::memory_order_acquire));
        while (const Owned<T> used = std::move(next))
            next.reset(used->mNext);
    }

    std::atomic<T *> mOffered = nullptr;
    std::atomic<T *> mReturned = nullptr;
};
