// Measures processor time, on which other work of the machine has the least effect.
#pragma once
#include <ctime>

// Of the calling thread, or of the whole process.
inline double cpuSeconds(clockid_t clock = CLOCK_THREAD_CPUTIME_ID)
{
    timespec time;
    clock_gettime(clock, &time);
    return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
}
