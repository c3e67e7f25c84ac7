// Waits for an event, up to a minute, so that a busy machine makes no test fail. False if it did not happen.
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
