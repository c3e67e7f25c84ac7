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
    // Returns false when there is no memory for the tables.
    bool add(const void *object)
    {
        std::atomic<uint64_t> *bitWord = makeBitWord(uintptr_t(object));
        return bitWord && (bitWord->fetch_or(bitOf(object), std::memory_order_release), true);
    }

    void remove(const void *object)
    {
        if (std::atomic<uint64_t> *bitWord = findBitWord(uintptr_t(object)))
            bitWord->fetch_and(~bitOf(object), std::memory_order_release);
    }

    bool contains(const void *object) const
    {
        const std::atomic<uint64_t> *bitWord = uintptr_t(object) & 7 ? nullptr : findBitWord(uintptr_t(object));
        return bitWord && bitWord->load(std::memory_order_acquire) & bitOf(object);
    }

private:
    // The bits for 64 KB of addresses.
    struct BitTable
    {
        std::atomic<uint64_t> bitWords[128];
    };
    // Pointers to other tables. In a low table, each entry points to a BitTable, for 64 KB of addresses. In a middle
    // table, each entry points to a low table, for 64 MB. An entry is null if no object has ever been at its addresses.
    struct AddressTable
    {
        std::atomic<void *> children[1024];
    };

    // The bit of an object in its word of 64 bits.
    static uint64_t bitOf(const void *object) { return uint64_t(1) << (uintptr_t(object) >> 3 & 63); }

    template <class T> static T *getTable(const std::atomic<void *> &entry)
    {
        return static_cast<T *>(entry.load(std::memory_order_acquire));
    }

    // Returns the table to which `entry` refers. Creates the table if there is none. Returns null when there is no
    // memory.
    template <class T> static T *getOrMakeTable(std::atomic<void *> &entry)
    {
        void *existing = entry.load(std::memory_order_acquire);
        if (existing)
            return static_cast<T *>(existing);
        void *created = calloc(1, sizeof(T));
        if (created && entry.compare_exchange_strong(existing, created))
            return static_cast<T *>(created);
        free(created); // another thread was first, or there is no memory
        return static_cast<T *>(existing);
    }

    // Returns the word that contains the bit for `address`, or null if its table doesn't exist.
    std::atomic<uint64_t> *findBitWord(uintptr_t address) const
    {
        if (address >> 48)
            return nullptr;
        AddressTable *middle = getTable<AddressTable>(mRoot[address >> 36]);
        AddressTable *low = middle ? getTable<AddressTable>(middle->children[address >> 26 & 1023]) : nullptr;
        BitTable *bits = low ? getTable<BitTable>(low->children[address >> 16 & 1023]) : nullptr;
        return bits ? &bits->bitWords[address >> 9 & 127] : nullptr;
    }

    // Like findBitWord(), but creates the tables that don't exist. Returns null when there is no memory.
    std::atomic<uint64_t> *makeBitWord(uintptr_t address)
    {
        if (address >> 48)
            return nullptr;
        AddressTable *middle = getOrMakeTable<AddressTable>(mRoot[address >> 36]);
        AddressTable *low = middle ? getOrMakeTable<AddressTable>(middle->children[address >> 26 & 1023]) : nullptr;
        BitTable *bits = low ? getOrMakeTable<BitTable>(low->children[address >> 16 & 1023]) : nullptr;
        return bits ? &bits->bitWords[address >> 9 & 127] : nullptr;
    }

    std::atomic<void *> mRoot[4096] = {}; // each entry points to a middle table, for 64 GB; most are never used
};

// One set for each class, because the memory of a freed object may be used again for an object of another class.
template <class Object> constinit inline LiveObjects gLiveObjects;

// The last serial number that was given to an object. Only classes for which WeakRef is used have such numbers, in a
// member mSerial.
inline std::atomic<uint64_t> gLastSerial;

// Refers to an object that the host may release at any time. Detects the release, even if a new object has the same
// address.
template <class Object> class WeakRef
{
public:
    WeakRef() = default;
    explicit WeakRef(const Object *object) : mObject(object), mSerial(object ? object->mSerial : 0) {}

    // Null if the object has been released.
    Object *get() const
    {
        Object *found = nullptr;
        return mObject && Object::validate(mObject, &found, nullptr) == ZIRK_OK && found->mSerial == mSerial ? found
                                                                                                             : nullptr;
    }
    // Whether the object has been released. False if the constructor got no object.
    bool isGone() const { return mObject && !get(); }

private:
    const Object *mObject = nullptr;
    uint64_t mSerial = 0;
};
