// The kernel's number of the calling thread. The kernel is asked once for each thread.
#pragma once
#include <cstdint>

extern constinit thread_local uint32_t gThreadId [[gnu::tls_model("initial-exec")]];
uint32_t askThreadId();

inline uint32_t currentThreadId()
{
    return gThreadId ? gThreadId : askThreadId();
}
