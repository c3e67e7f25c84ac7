// A lock held for the length of a scope. A null lock is skipped: it belongs to a part that was never built.
#pragma once
#include "zirk_os.h"

class CritScope
{
public:
    explicit CritScope(ZIRK_OS_CRITICALSECTION *crit) : mCrit(crit)
    {
        if (mCrit)
            ZIRK_OS_CriticalSection_Enter(mCrit);
    }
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
