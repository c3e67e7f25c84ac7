// Waits for an event, with patience for a busy machine: only what never happens makes a test fail.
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
