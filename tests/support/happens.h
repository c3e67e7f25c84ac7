// Waits until `event` returns true, for up to a minute, so that no test fails because the machine is busy. Returns
// false if this never happens.
#pragma once
#include "runtime/os.h"

template <class Event> bool happens(Event event)
{
    for (int ms = 0; ms < 60'000; ++ms)
    {
        if (event())
            return true;
        ZIRK_OS_Time_Sleep(1);
    }
    return false;
}
