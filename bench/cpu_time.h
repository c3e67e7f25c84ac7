// Measures processor time, because other work of the machine affects it less than real time.
#pragma once
#include <ctime>

// Returns the processor time of the calling thread, or of the whole process.
inline double cpuSeconds(clockid_t clock = CLOCK_THREAD_CPUTIME_ID)
{
    timespec time;
    clock_gettime(clock, &time);
    return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
}
