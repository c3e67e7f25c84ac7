// Passes new objects from host threads to the mixer, which must not allocate or free memory itself. The mixer takes the
// newest object and gives back the one that it used before. The next call of offer() frees the objects that were given
// back. Neither side waits.
#pragma once
#include "runtime/memory.h"

#include <atomic>

// T must have a member `T *mNext`, which links the objects that were given back.
template <class T> class Handover
{
public:
    ~Handover()
    {
        Owned<T>(mOffered.load());
        freeReturned();
    }

    // For host threads. Replaces the offered object, and returns the previous one if the mixer has not taken it.
    Owned<T> offer(Owned<T> newObject)
    {
        freeReturned();
        return Owned<T>(mOffered.exchange(newObject.release(), std::memory_order_acq_rel));
    }

    // For the mixer. Null when there is no new object.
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

    std::atomic<T *> mOffered = nullptr;  // the newest object, if the mixer has not taken it
    std::atomic<T *> mReturned = nullptr; // the list of objects that the mixer has given back
};
