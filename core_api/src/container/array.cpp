#include "container/array.h"

ZIRK_RESULT ArrayMemory::checkedAlloc(void **buffer_out, int count, size_t elementSize, bool tracked)
{
    constexpr uint64_t kLargestBuffer = (1u << 30) - 1;
    const uint64_t bytes = count > 0 ? uint64_t(count) * elementSize : 0;
    *buffer_out = nullptr;
    if (bytes >= 1 && bytes <= kLargestBuffer)
        *buffer_out = tracked ? MemPool::global().alloc(bytes) : MemPool::global().allocUntracked(bytes);
    ZIRK_ASSERT(*buffer_out, ZIRK_ERR_NO_MEMORY);
    return ZIRK_OK;
}

void ArrayMemory::free(void *buffer, bool tracked)
{
    if (tracked)
        MemPool::global().free(buffer);
    else
        MemPool::global().freeUntracked(buffer);
}

int ArrayMemory::nextCapacity(int capacity, int count, size_t elementSize)
{
    return std::max({int(float(capacity) * 1.5f), count, int(64 / elementSize)});
}

// Returns an element whose bytes are all 0. All threads share this element. Each thread could have its own one, but
// this would use up scarce memory (static TLS), and only faulty code needs the element.
static void *zeroElement()
{
    alignas(16) static unsigned char element[ArrayMemory::kLargestElement];
    std::memset(element, 0, sizeof(element));
    return element;
}

void *ArrayMemory::outOfBounds(int index, int size, const void *data)
{
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "DynamicArray", "operator []",
             "Out of bounds array access index %d with array size %d (data %p)\n", index, size, data);
    return zeroElement();
}

void *ArrayMemory::emptyAccess(const char *function)
{
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "DynamicArray", function, "Empty array accessed\n");
    return zeroElement();
}
