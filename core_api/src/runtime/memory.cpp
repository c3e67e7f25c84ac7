#include "runtime/memory.h"

#include <cstdlib>
#include <cstring>

// In front of every block that does not come from a space.
struct BlockHeader
{
    uint32_t size; // with this header
    uint32_t type;
};

void *MemPool::allocate(uint64_t size, const char *, int, uint32_t type, bool clear, bool)
{
    const uint64_t wanted = size + sizeof(BlockHeader);
    if (wanted < size || wanted > UINT32_MAX)
        return nullptr;
    auto *header = static_cast<BlockHeader *>(clear ? std::calloc(1, wanted) : std::malloc(wanted));
    if (!header)
        return nullptr;
    *header = {uint32_t(wanted), type};
    mCurrentBytes.fetch_add(uint32_t(wanted), std::memory_order_relaxed);
    return header + 1;
}

void MemPool::release(void *block, const char *, int, bool)
{
    if (!block)
        return;
    BlockHeader *header = static_cast<BlockHeader *>(block) - 1;
    mCurrentBytes.fetch_sub(header->size, std::memory_order_relaxed);
    std::free(header);
}

void *MemPool::realloc(void *block, uint64_t size, uint32_t type, const char *file, int line)
{
    if (!block)
        return allocate(size, file, line, type, false, true);
    const uint64_t wanted = size + sizeof(BlockHeader);
    if (wanted < size || wanted > UINT32_MAX)
        return nullptr;
    BlockHeader *header = static_cast<BlockHeader *>(block) - 1;
    const uint32_t before = header->size;
    header = static_cast<BlockHeader *>(std::realloc(header, wanted));
    if (!header)
        return nullptr;
    header->size = uint32_t(wanted);
    mCurrentBytes.fetch_add(uint32_t(wanted) - before, std::memory_order_relaxed);
    return header + 1;
}

void *MemPool::allocateAligned(uint64_t size, int alignment, const char *file, int line, uint32_t type, bool clear)
{
    const uint64_t unit = alignment > 0 ? uint64_t(alignment) : 8;
    const uint64_t wanted = size + unit + sizeof(void *);
    void *raw = wanted < size ? nullptr : allocate(wanted, file, line, type, clear, true);
    if (!raw)
        return nullptr;
    const uintptr_t address = (uintptr_t(raw) + sizeof(void *) + unit - 1) & ~uintptr_t(unit - 1);
    void **aligned = reinterpret_cast<void **>(address);
    aligned[-1] = raw;
    return aligned;
}

void MemPool::freeAligned(void *block, const char *file, int line)
{
    if (block)
        release(static_cast<void **>(block)[-1], file, line, true);
}

ZIRK_RESULT MemPool::close()
{
    return ZIRK_OK;
}
