// The calling thread's id, and whether other threads may be waiting for this thread.
#pragma once
#include <cstdint>

// The number of locks that this thread holds, plus 1 while it renders a block. If this is greater than 0, other threads
// may be waiting for this thread.
extern constinit thread_local int gUrgentWorkCount [[gnu::tls_model("initial-exec")]];

// The thread's id in the kernel. It is 0 until queryThreadId() has been called for the first time.
extern constinit thread_local uint32_t gThreadId [[gnu::tls_model("initial-exec")]];
uint32_t queryThreadId();

inline uint32_t currentThreadId()
{
    return gThreadId ? gThreadId : queryThreadId();
}
