// Classes for critical sections, the locks of zirk_os.h. OwnedCrit is a lock that is freed with its owner. CritScope
// enters a lock, and leaves it at the end of the scope.
#pragma once
#include "zirk_os.h"

class OwnedCrit
{
public:
    OwnedCrit() = default;
    ~OwnedCrit()
    {
        if (mCrit)
            ZIRK_OS_CriticalSection_Free(mCrit, false);
    }
    OwnedCrit(const OwnedCrit &) = delete;
    OwnedCrit &operator=(const OwnedCrit &) = delete;

    ZIRK_RESULT create() { return ZIRK_OS_CriticalSection_Create(&mCrit, false); }
    ZIRK_OS_CRITICALSECTION *get() const { return mCrit; }

private:
    ZIRK_OS_CRITICALSECTION *mCrit = nullptr;
};

// Does nothing if the lock is null, because some objects have no lock.
class CritScope
{
public:
    explicit CritScope(ZIRK_OS_CRITICALSECTION *crit) : mCrit(crit)
    {
        if (mCrit)
            ZIRK_OS_CriticalSection_Enter(mCrit);
    }
    explicit CritScope(const OwnedCrit &crit) : CritScope(crit.get()) {}
    ~CritScope() { leave(); }
    CritScope(const CritScope &) = delete;
    CritScope &operator=(const CritScope &) = delete;

    // Leaves the lock before the end of the scope.
    void leave()
    {
        if (mCrit)
            ZIRK_OS_CriticalSection_Leave(mCrit);
        mCrit = nullptr;
    }

private:
    ZIRK_OS_CRITICALSECTION *mCrit;
};
