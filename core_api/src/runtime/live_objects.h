// A set of the addresses of all objects that have not been freed, with one bit for each 8 bytes of address space. When
// the host passes a handle, the engine first looks it up here, and so refuses the handle of a freed object without
// reading freed memory. No lock is needed. The tables are allocated from the C heap when they are first needed, and
// never freed: the host may pass a handle even after the last system was released.
#pragma once
#include "zirk_common.h"

#include <atomic>
#include <cstdint>
#include <cstdlib>

class LiveObjects
{
public:
    bool add(const void *object)
    {
        std::atomic<uint64_t> *word = makeWord(uintptr_t(object));
        return word && (word->fetch_or(bitOf(object), std::memory_order_release), true);
    }

    void remove(const void *object)
    {
        if (std::atomic<uint64_t> *word = findWord(uintptr_t(object)))
            word->fetch_and(~bitOf(object), std::memory_order_release);
    }

    bool contains(const void *object) const
    {
        const std::atomic<uint64_t> *word = uintptr_t(object) & 7 ? nullptr : findWord(uintptr_t(object));
        return word && word->load(std::memory_order_acquire) & bitOf(object);
    }

private:
    struct Leaf
    {
        std::atomic<uint64_t> words[128];
    }; // 64 KB of addresses
    struct Node
    {
        std::atomic<void *> next[1024];
    }; // each entry covers 64 KB of addresses in a low node, 64 MB in a middle node

    static uint64_t bitOf(const void *object) { return uint64_t(1) << (uintptr_t(object) >> 3 & 63); }

    template <class T> static T *loadChild(const std::atomic<void *> &slot)
    {
        return static_cast<T *>(slot.load(std::memory_order_acquire));
    }

    template <class T> static T *makeChild(std::atomic<void *> &slot)
    {
        void *existing = slot.load(std::memory_order_acquire);
        if (existing)
            return static_cast<T *>(existing);
        void *created = calloc(1, sizeof(T));
        if (created && slot.compare_exchange_strong(existing, created))
            return static_cast<T *>(created);
        free(created); // another thread was first, or there is no memory
        return static_cast<T *>(existing);
    }

    std::atomic<uint64_t> *findWord(uintptr_t address) const
    {
        if (address >> 48)
            return nullptr;
        Node *middle = loadChild<Node>(mRoot[address >> 36]);
        Node *low = middle ? loadChild<Node>(middle->next[address >> 26 & 1023]) : nullptr;
        Leaf *leaf = low ? loadChild<Leaf>(low->next[address >> 16 & 1023]) : nullptr;
        return leaf ? &leaf->words[address >> 9 & 127] : nullptr;
    }

    std::atomic<uint64_t> *makeWord(uintptr_t address)
    {
        if (address >> 48)
            return nullptr;
        Node *middle = makeChild<Node>(mRoot[address >> 36]);
        Node *low = middle ? makeChild<Node>(middle->next[address >> 26 & 1023]) : nullptr;
        Leaf *leaf = low ? makeChild<Leaf>(low->next[address >> 16 & 1023]) : nullptr;
        return leaf ? &leaf->words[address >> 9 & 127] : nullptr;
    }

    std::atomic<void *> mRoot[4096] = {}; // each entry covers 64 GB of addresses; most are never used
};

// One set for each class, because the memory of a freed object may be used again for an object of another class.
template <class Object> constinit inline LiveObjects gLiveObjects;

// The last serial number that was given to an object. Only classes whose objects the host may release inside a callback
// have such numbers, in a member mSerial.
inline std::atomic<uint64_t> gLastSerial;

// Refers to an object during a callback in which the host may release it. Detects the release, even if a new object has
// the same address.
template <class Object> class WeakRef
{
public:
    explicit WeakRef(const Object *object = nullptr) : mObject(object), mSerial(object ? object->mSerial : 0) {}

    // Null if the object has been released.
    Object *get() const
    {
        Object *found = nullptr;
        return mObject && Object::validate(mObject, &found, nullptr) == ZIRK_OK && found->mSerial == mSerial ? found
                                                                                                             : nullptr;
    }
    // Whether the object has been released. False if it was null from the start.
    bool isGone() const { return mObject && !get(); }

private:
    const Object *const mObject;
    const uint64_t mSerial;
};
