// The calling thread's id, and whether other threads may be waiting for this thread.
#pragma once
#include <cstdint>

// Greater than 0 while other threads may be waiting for this one: the number of locks that it holds, plus 1 while it
// renders a block.
extern constinit thread_local int gUrgentWorkCount [[gnu::tls_model("initial-exec")]];

// The thread's id in the kernel, stored here after the first query; 0 before.
extern constinit thread_local uint32_t gThreadId [[gnu::tls_model("initial-exec")]];
uint32_t queryThreadId();

inline uint32_t currentThreadId()
{
    return gThreadId ? gThreadId : queryThreadId();
}
