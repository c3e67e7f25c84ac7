// An allocator inside a block of memory, with all its bookkeeping in that block. It takes no lock: the memory pool that
// owns the space does.
#pragma once
#include <cstddef>
#include <cstdint>

typedef void *mspace;

// Provides more memory. For a positive size it returns the start of a new block, aligned to 16 bytes; for 0 the end of
// the last block. kNoMoreCore when there is no memory.
typedef void *(*MoreCore)(intptr_t size, void *argument);
inline void *const kNoMoreCore = reinterpret_cast<void *>(intptr_t(-1));

// Null when the block is too small. Without `moreCore` the space never grows; with it, by `capacity` at least.
mspace create_mspace_with_base(void *base, size_t capacity, MoreCore moreCore, void *argument);
void *mspace_malloc(mspace space, size_t bytes);
// An address that the space did not hand out, or that is free already, is ignored as far as that can be seen.
void mspace_free(mspace space, void *memory);
// On failure the old memory stays valid.
void *mspace_realloc(mspace space, void *memory, size_t bytes);
// The bytes that the memory takes up, with its header.
size_t mspace_chunksize(const void *memory);

// For tests: walks everything. True when every chunk has its place, no two free ones are neighbours, and all free ones
// can be found.
bool mspace_check(mspace space);
