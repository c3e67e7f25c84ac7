// The host's callback for the reports of one system, either of the engine or of the event runtime. The host may replace
// it at any time, also while other threads are inside it.
#pragma once
#include "runtime/os.h"

#include <atomic>

template <class Function> class SystemCallback
{
public:
    // `mask`: the types of reports that the function wants. If `waits` is true, this returns when no other thread is
    // inside the previous function. It doesn't wait for threads in the new function: that one may already be running,
    // and may be waiting for the caller.
    void set(Function function, uint32_t mask, bool waits)
    {
        const int previous = mCurrent;
        Version &next = mVersions[1 - previous];
        if (waits)
            next.waitForCalls(); // the last call of set() may not have waited
        next.function = function;
        next.mask = function ? mask : 0;
        mCurrent = 1 - previous;
        if (waits)
            mVersions[previous].waitForCalls();
    }

    void setUserData(void *userData) { mUserData = userData; }
    void *userData() const { return mUserData; }

    bool isWanted(uint32_t type) const { return mVersions[mCurrent].mask & type; }
    // Calls the function with these arguments and the user data, and returns its result. Returns ZIRK_OK if the
    // function doesn't want this type.
    template <class System, class... Data> ZIRK_RESULT call(System *system, uint32_t type, Data *...data)
    {
        if (!isWanted(type))
            return ZIRK_OK;
        Version &version = enterCurrent();
        const Function function = version.mask & type ? version.function.load() : nullptr;
        const ZIRK_RESULT result = function ? function(system, type, data..., mUserData) : ZIRK_OK;
        --version.threadsInside;
        return result;
    }

private:
    struct Version
    {
        void waitForCalls() const
        {
            while (threadsInside)
                ZIRK_OS_Time_Sleep(1);
        }

        std::atomic<Function> function = nullptr;
        std::atomic<uint32_t> mask = 0;
        std::atomic<int> threadsInside = 0;
    };

    // Counts the calling thread as one that is inside the current version.
    Version &enterCurrent()
    {
        for (;;)
        {
            const int current = mCurrent;
            Version &version = mVersions[current];
            ++version.threadsInside;
            // set() first changes mCurrent, and then reads the count. So if the version is still current, set() will
            // wait for this thread.
            if (mCurrent == current)
                return version;
            --version.threadsInside;
        }
    }

    Version mVersions[2]; // the current version and the previous one
    std::atomic<int> mCurrent = 0;
    std::atomic<void *> mUserData = nullptr;
};
