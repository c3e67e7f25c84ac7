// OwnedCrit is a lock that is freed with its owner. CritScope holds a lock until the end of a scope.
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

// Does nothing for a null lock, as some objects have no lock.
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

    void leave()
    {
        if (mCrit)
            ZIRK_OS_CriticalSection_Leave(mCrit);
        mCrit = nullptr;
    }

private:
    ZIRK_OS_CRITICALSECTION *mCrit;
};
