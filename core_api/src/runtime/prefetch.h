// Starts to load an object into the CPU cache before it is needed. This speeds up loops over objects that are scattered
// in memory.
#pragma once
#include <cstddef>

inline void prefetch(const void *object, size_t bytes)
{
    for (size_t i = 0; i < bytes; i += 64)
        __builtin_prefetch(static_cast<const char *>(object) + i, 1);
}
