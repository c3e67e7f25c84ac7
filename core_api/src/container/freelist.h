// A pool of objects of one type. It allocates memory for many objects at a time, so that creating and freeing an object
// is cheap. Memory tracking doesn't count this memory, because memory tracking itself uses such pools.
#pragma once
#include "runtime/debug.h"
#include "runtime/memory.h"

template <class T> class FreeList
{
public:
    constexpr FreeList() = default;
    ~FreeList() { releaseAll(); }
    FreeList(const FreeList &) = delete;
    FreeList &operator=(const FreeList &) = delete;

    // Allocates memory for `initialCount` objects. When no free memory remains, alloc() allocates memory for
    // `extraCount` more objects.
    ZIRK_RESULT init(int initialCount, int extraCount)
    {
        mExtraCount = extraCount;
        ZIRK_TRY(grow(initialCount));
        return ZIRK_OK;
    }

    // Creates an object. Returns null when there is no memory.
    template <class... Args> T *alloc(Args &&...args)
    {
        if (!mFree && grow(mExtraCount) != ZIRK_OK)
            return nullptr;
        Slot *slot = mFree;
        mFree = slot->next;
        return new (slot) T{std::forward<Args>(args)...};
    }
    void free(T *object)
    {
        object->~T();
        mFree = new (object) Slot{mFree};
    }
    // Frees the memory of all objects, even of those in use. Their destructors are not called.
    void releaseAll()
    {
        while (Chunk *chunk = mChunks)
        {
            mChunks = chunk->next;
            MemPool::global().freeUntracked(chunk);
        }
        mFree = nullptr;
    }

private:
    // Memory for one object that is not in use.
    struct Slot
    {
        Slot *next; // the next free slot; null in the last one
    };
    // The header of memory that was allocated for several objects together.
    struct Chunk
    {
        Chunk *next;
    };
    static_assert(sizeof(T) >= sizeof(Slot) && alignof(T) <= alignof(Chunk));

    // Allocates memory for `count` more objects.
    ZIRK_RESULT grow(int count)
    {
        const uint64_t bytes = sizeof(Chunk) + uint64_t(count) * sizeof(T);
        Chunk *chunk = static_cast<Chunk *>(MemPool::global().allocUntracked(bytes));
        ZIRK_ASSERT(chunk, ZIRK_ERR_NO_MEMORY);
        chunk->next = mChunks;
        mChunks = chunk;
        char *const slots = reinterpret_cast<char *>(chunk + 1);
        for (int i = count - 1; i >= 0; --i)
            mFree = new (slots + size_t(i) * sizeof(T)) Slot{mFree};
        return ZIRK_OK;
    }

    Chunk *mChunks = nullptr;
    Slot *mFree = nullptr; // the first free slot; null while all slots are in use
    int mExtraCount = 0;
};
