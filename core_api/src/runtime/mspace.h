// An allocator inside a block of memory, with all its bookkeeping in that block. These functions take no lock: the
// memory pool that owns the space has one.
#pragma once
#include <cstddef>
#include <cstdint>

typedef void *mspace;

// Provides more memory. For a positive size it returns the start of a new block, aligned to 16 bytes; for 0 the end of
// the last block. Returns kNoMoreCore when there is no memory.
typedef void *(*MoreCore)(intptr_t size, void *argument);
inline void *const kNoMoreCore = reinterpret_cast<void *>(intptr_t(-1));

// Returns null when the block is too small. With `moreCore` the space can grow, by at least `capacity` bytes each time;
// without it, the space never grows.
mspace create_mspace_with_base(void *base, size_t capacity, MoreCore moreCore, void *argument);
void *mspace_malloc(mspace space, size_t bytes);
// Ignores addresses that did not come from the space or are already free, as far as it can detect them.
void mspace_free(mspace space, void *memory);
// On failure the old memory stays valid.
void *mspace_realloc(mspace space, void *memory, size_t bytes);
// The bytes that the memory takes up, with its header.
size_t mspace_chunksize(const void *memory);

// For tests: checks the whole space. True when its chunks lie side by side without gaps, no two neighbours are both
// free, and the free lists contain every free chunk.
bool mspace_check(mspace space);
