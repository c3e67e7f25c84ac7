// What the calling thread is: its number in the kernel, which is asked once for each thread, and whether others wait.
#pragma once
#include <cstdint>

// What others may be waiting for until this thread has done it: mixer blocks that it renders, locks that it holds.
extern constinit thread_local int gDuties [[gnu::tls_model("initial-exec")]];

extern constinit thread_local uint32_t gThreadId [[gnu::tls_model("initial-exec")]];
uint32_t askThreadId();

inline uint32_t currentThreadId()
{
    return gThreadId ? gThreadId : askThreadId();
}
