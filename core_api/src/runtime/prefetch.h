// Objects that lie scattered in memory are slow to walk over, unless each is fetched before its turn comes.
#pragma once
#include <cstddef>

inline void prefetch(const void *object, size_t bytes)
{
    for (size_t i = 0; i < bytes; i += 64)
        __builtin_prefetch(static_cast<const char *>(object) + i, 1);
}
