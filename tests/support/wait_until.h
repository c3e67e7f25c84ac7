// Waits until `condition` returns true. Returns false after a minute, which is long enough even on a busy machine.
#pragma once
#include "runtime/os.h"

template <class Condition> bool waitUntil(Condition condition)
{
    for (int ms = 0; ms < 60'000; ++ms)
    {
        if (condition())
            return true;
        ZIRK_OS_Time_Sleep(1);
    }
    return false;
}
