// Clocks and sleeping. All clocks are monotonic and wrap at 32 bits.
#include "runtime/os.h"

#include <cerrno>
#include <ctime>

static timespec now()
{
    timespec time;
    clock_gettime(CLOCK_MONOTONIC, &time);
    return time;
}

ZIRK_RESULT ZIRK_OS_Time_GetUs(unsigned int *us)
{
    const timespec time = now();
    *us = uint32_t(uint64_t(time.tv_sec) * 1000000 + time.tv_nsec / 1000);
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_Time_GetMs(unsigned int *ms)
{
    const timespec time = now();
    *ms = uint32_t(uint64_t(time.tv_sec) * 1000 + time.tv_nsec / 1000000);
    if (*ms == 0) // 0 means "no time" in other code
        *ms = 1;
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_Time_Sleep(unsigned int ms)
{
    timespec remaining = {time_t(ms / 1000), long(ms % 1000) * 1000000};
    while (nanosleep(&remaining, &remaining) != 0 && errno == EINTR)
    {
    }
    return ZIRK_OK;
}
