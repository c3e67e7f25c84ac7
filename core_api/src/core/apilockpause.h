// Releases the API lock until the end of a scope, while this thread waits for something slow, such as a sound device.
// Meanwhile other threads can call the engine.
//
//     {
//         const APILockPause pause(mSystem);
//         result = device.open(); // must not use anything that the API lock guards
//     }
//     // The lock is held again. Other threads may have changed any state meanwhile, but not closed the system.
//
// In these cases, the thread keeps the lock:
// - It has entered the lock more than once.
// - It is inside a callback, inside an UnlockedUseScope, or between lockDSP and unlockDSP.
// - The system is being opened or closed, or its output is being changed.
#pragma once
#include "core/systemcore.h"

#include <optional>

class APILockPause
{
public:
    explicit APILockPause(SystemCore *system) : mSystem(system)
    {
        if (system->mReconfigureThread || system->isInUserCallback() || system->isInMixerThread() ||
            system->isMixing() || UnlockedUseScope::isInside(system) || FileCallbackScope::isInside(system))
            return;
        mKeepOpen.emplace(system); // before the lock is released, because another thread might then close the system
        system->leaveCrit(CRIT_API);
        if (!system->holdsAPILock())
            return; // the lock is released: the thread had entered it only once
        system->enterCrit(CRIT_API);
        mKeepOpen.reset();
    }
    ~APILockPause()
    {
        if (mKeepOpen)
            mSystem->enterCrit(CRIT_API);
    }
    APILockPause(const APILockPause &) = delete;
    APILockPause &operator=(const APILockPause &) = delete;

private:
    SystemCore *const mSystem;
    // Keeps the system from being closed. Empty if the API lock was not released.
    std::optional<UnlockedUseScope> mKeepOpen;
};
