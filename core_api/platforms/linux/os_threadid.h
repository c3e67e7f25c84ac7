// The calling thread: its id in the kernel, which is asked for only once, and whether other threads may be waiting for
// it.
#pragma once
#include <cstdint>

// How many things this thread is doing for which other threads may be waiting: it counts the mixer blocks that the
// thread renders, and the locks that it holds.
extern constinit thread_local int gBlockingWork [[gnu::tls_model("initial-exec")]];

extern constinit thread_local uint32_t gThreadId [[gnu::tls_model("initial-exec")]];
uint32_t askThreadId();

inline uint32_t currentThreadId()
{
    return gThreadId ? gThreadId : askThreadId();
}
