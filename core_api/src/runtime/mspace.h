// An allocator that works inside given blocks of memory, and also stores its own data in them. Together, these blocks
// are a space. The functions take no lock: the memory pool that calls them has one.
#pragma once
#include <cstddef>
#include <cstdint>

typedef void *mspace;

// A callback that provides more memory. If `size` is positive, the callback returns the start of a new block, aligned
// to 16 bytes, or kNoMoreCore when there is no memory. If `size` is 0, it returns the end of the newest block.
// `argument` is the one that was passed to create_mspace_with_base().
typedef void *(*MoreCore)(intptr_t size, void *argument);
inline void *const kNoMoreCore = reinterpret_cast<void *>(intptr_t(-1));

// Creates a space in the block at `base`, which has `capacity` bytes. Returns null when the block is too small. If
// `moreCore` isn't null, the space can grow, by at least `capacity` bytes each time.
mspace create_mspace_with_base(void *base, size_t capacity, MoreCore moreCore, void *argument);
void *mspace_malloc(mspace space, size_t bytes);
// Does nothing if it detects that the address is not from this space or has already been freed.
void mspace_free(mspace space, void *memory);
// On failure, returns null and the old memory stays valid.
void *mspace_realloc(mspace space, void *memory, size_t bytes);
// Returns the size of an allocation in bytes, with its header.
size_t mspace_chunksize(const void *memory);

// For tests: checks the consistency of the whole space. A chunk is an allocation or a piece of free memory. Returns
// whether there are no gaps between the chunks, no two neighbouring chunks are free, and all free chunks are in the
// free lists.
bool mspace_check(mspace space);
