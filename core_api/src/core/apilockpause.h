// Releases the API lock while this thread waits for a sound device, which may take a second. Meanwhile other threads
// can call the engine.
//
//     {
//         const APILockPause pause(mSystem);
//         result = device.open(); // may touch nothing that the API lock guards
//     }
//     // From here on anything may have changed, but the system still is there.
//
// Only an outermost call releases the lock: inside a callback, or between lockDSP and unlockDSP, the thread keeps it.
#pragma once
#include "core/systemcore.h"

#include <optional>

class APILockPause
{
public:
    explicit APILockPause(SystemCore *system) : mSystem(system)
    {
        if (system->mRebuildThread || system->isInUserCallback() || system->isInMixerThread() || system->isMixing() ||
            OpeningScope::isInside(system) || FileCallbackScope::isInside(system))
            return;
        mStay.emplace(system); // first, or another thread might close the system in between
        system->leaveCrit(CRIT_API);
        if (!system->holdsAPILock())
            return;
        system->enterCrit(CRIT_API);
        mStay.reset();
    }
    ~APILockPause()
    {
        if (mStay)
            mSystem->enterCrit(CRIT_API);
    }
    APILockPause(const APILockPause &) = delete;
    APILockPause &operator=(const APILockPause &) = delete;

private:
    SystemCore *const mSystem;
    std::optional<OpeningScope> mStay; // keeps the system from being closed; empty when the lock was kept
};
