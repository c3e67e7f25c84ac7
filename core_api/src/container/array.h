// A growable array, for all lists whose length can change. Its memory comes from the global memory pool. A call that
// fails returns an error and doesn't change the array.
//
//     DynamicArray<SoundI *> sounds;
//     ZIRK_TRY(sounds.pushBack(sound));
//     for (SoundI *each : sounds) ...
//
//     LocalArray<int, 32> indices;   // the first 32 elements need no allocation
#pragma once
#include "runtime/debug.h"
#include "runtime/memory.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

// `Tracked`: whether memory tracking counts the memory of the elements (runtime/memory_tracking.h).
template <class T, bool Tracked = true> class DynamicArray;

// Whether elements can be moved in memory by copying their bytes, without calling a constructor or destructor. True for
// plain data. A class whose members are all plain data or DynamicArrays may declare the same for itself:
//     template <> inline constexpr bool isBitwiseMovable<Layer> = true;
template <class T> inline constexpr bool isBitwiseMovable = std::is_trivially_copyable_v<T>;
template <class T, bool Tracked> inline constexpr bool isBitwiseMovable<DynamicArray<T, Tracked>> = true;
template <class T> inline constexpr bool isBitwiseMovable<Owned<T>> = true;

// Memory functions that all element types share.
struct ArrayMemory
{
    // Allocates memory for `count` elements. Also returns ZIRK_ERR_NO_MEMORY if `count` is 0, or if the elements need 1
    // GB or more.
    static ZIRK_RESULT checkedAlloc(void **out, int count, size_t elementSize, bool tracked);
    static void free(void *buffer, bool tracked);
    // Returns the new capacity of a full array that must hold `count` elements: one and a half times the old capacity,
    // but at least `count`, and at least 64 bytes.
    static int nextCapacity(int capacity, int count, size_t elementSize);
    // Logs an access outside the array, and returns an element of zeros for the caller to use instead.
    static void *outOfBounds(int index, int size, const void *data);
    // Logs that `function`, such as "first", was called for an empty array, and returns an element of zeros.
    static void *emptyAccess(const char *function);
    static constexpr size_t kLargestElement = 1024; // the largest allowed size of an element, in bytes
};

template <class T, bool Tracked> class DynamicArray
{
public:
    // The result of find(). isValid() is false when nothing was found.
    class Iterator
    {
    public:
        Iterator(DynamicArray *array, T *element) : mArray(array), mElement(element) {}
        bool isValid() const { return mElement >= mArray->begin() && mElement < mArray->end(); }
        int index() const { return int(mElement - mArray->data()); }
        T &operator*() const { return *operator->(); }
        T *operator->() const
        {
            return ZIRK_CHECK(isValid()) ? mElement : static_cast<T *>(ArrayMemory::emptyAccess("operator ->"));
        }
        Iterator &operator++()
        {
            ++mElement;
            return *this;
        }

    private:
        DynamicArray *mArray;
        T *mElement;
    };

    DynamicArray() = default;
    ~DynamicArray() { clear(); }
    // Takes the buffer of `other`. A LocalArray can't be moved, because its buffer is part of the object.
    DynamicArray(DynamicArray &&other) noexcept
    {
        if (!ZIRK_CHECK(other.mCapacity >= 0))
            return;
        mData = std::exchange(other.mData, nullptr);
        mSize = std::exchange(other.mSize, 0);
        mCapacity = std::exchange(other.mCapacity, 0);
    }
    // Swaps the elements of both arrays.
    DynamicArray &operator=(DynamicArray &&other) noexcept
    {
        if (ZIRK_CHECK(mCapacity >= 0 && other.mCapacity >= 0))
        {
            std::swap(mData, other.mData);
            std::swap(mSize, other.mSize);
            std::swap(mCapacity, other.mCapacity);
        }
        return *this;
    }
    DynamicArray(const DynamicArray &) = delete;
    DynamicArray &operator=(const DynamicArray &) = delete;

    int count() const { return mSize; }
    int capacity() const { return mCapacity < 0 ? -mCapacity : mCapacity; }
    bool isEmpty() const { return mSize == 0; }
    T *data() { return mData; }
    const T *data() const { return mData; }
    T *begin() { return mData; }
    T *end() { return mData + mSize; }
    const T *begin() const { return mData; }
    const T *end() const { return mData + mSize; }

    T &operator[](int index)
    {
        if (unsigned(index) >= unsigned(mSize)) [[unlikely]]
            return *static_cast<T *>(ArrayMemory::outOfBounds(index, mSize, mData));
        return mData[index];
    }
    const T &operator[](int index) const { return const_cast<DynamicArray &>(*this)[index]; }
    T &first() { return mSize ? mData[0] : *static_cast<T *>(ArrayMemory::emptyAccess("first")); }
    T &last() { return mSize ? mData[mSize - 1] : *static_cast<T *>(ArrayMemory::emptyAccess("last")); }
    const T &first() const { return const_cast<DynamicArray *>(this)->first(); }
    const T &last() const { return const_cast<DynamicArray *>(this)->last(); }

    // Moves the elements into a new buffer with room for exactly `newCapacity` elements.
    ZIRK_RESULT reallocate(int newCapacity)
    {
        static_assert(sizeof(T) <= ArrayMemory::kLargestElement && alignof(T) <= 8);
        ZIRK_ASSERT(newCapacity >= mSize, ZIRK_ERR_INTERNAL_FAULT);
        void *buffer = nullptr;
        if (newCapacity)
        {
            ZIRK_TRY(ArrayMemory::checkedAlloc(&buffer, newCapacity, sizeof(T), Tracked));
            relocate(static_cast<T *>(buffer), mData, mSize);
        }
        if (mCapacity > 0)
            ArrayMemory::free(mData, Tracked);
        mData = static_cast<T *>(buffer);
        mCapacity = newCapacity;
        return ZIRK_OK;
    }

    // Makes room for at least `n` elements. Grows in large steps, so that repeated calls are cheap.
    ZIRK_RESULT ensureCapacity(int n)
    {
        if (n > capacity())
            ZIRK_TRY(reallocate(ArrayMemory::nextCapacity(capacity(), n, sizeof(T))));
        return ZIRK_OK;
    }
    // Makes room for at least `n` elements. If the array must grow, its new capacity is exactly `n`.
    ZIRK_RESULT reserve(int n)
    {
        if (n > capacity())
            ZIRK_TRY(reallocate(n));
        return ZIRK_OK;
    }
    // Frees the memory that no element uses.
    ZIRK_RESULT shrink()
    {
        if (mSize < capacity())
            ZIRK_TRY(reallocate(mSize));
        return ZIRK_OK;
    }

    // Changes the number of elements to `n`. New elements are zero or initialised by their default constructor.
    ZIRK_RESULT resize(int n)
    {
        ZIRK_ASSERT(n >= 0, ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_TRY(reserve(n));
        for (int i = mSize; i < n; ++i)
            new (mData + i) T();
        for (int i = n; i < mSize; ++i)
            mData[i].~T();
        mSize = n;
        return ZIRK_OK;
    }
    // Removes all elements, but keeps the buffer.
    ZIRK_RESULT removeAll()
    {
        ZIRK_TRY(resize(0));
        return ZIRK_OK;
    }
    // Removes all elements and frees the buffer.
    ZIRK_RESULT clear()
    {
        ZIRK_TRY(resize(0));
        ZIRK_TRY(shrink());
        return ZIRK_OK;
    }

    ZIRK_RESULT pushBack(const T &value)
    {
        if (mSize + 1 > capacity())
            return pushBackGrowing(value);
        new (mData + mSize) T(value);
        ++mSize;
        return ZIRK_OK;
    }
    // Appends an element that is zero or initialised by its default constructor.
    ZIRK_RESULT pushBack(T **element = nullptr)
    {
        if (mSize + 1 > capacity())
            ZIRK_TRY(ensureCapacity(mSize + 1));
        T *added = new (mData + mSize) T();
        ++mSize;
        if (element)
            *element = added;
        return ZIRK_OK;
    }

    ZIRK_RESULT insertAt(int index, const T &value)
    {
        ZIRK_ASSERT(index >= 0 && index <= mSize, ZIRK_ERR_INTERNAL_FAULT);
        const int valueIndex = findOwnElement(value);
        ZIRK_TRY(ensureCapacity(mSize + 1));
        // If `value` is an element of this array at or after `index`, relocate() moves it up by one.
        relocate(mData + index + 1, mData + index, mSize - index);
        new (mData + index) T(valueIndex < 0 ? value : mData[valueIndex < index ? valueIndex : valueIndex + 1]);
        ++mSize;
        return ZIRK_OK;
    }

    // Inserts `value` into a sorted array. `compare(a, b)` returns a negative number when `a` comes before `b`. The
    // array must not contain an equal value.
    template <class Compare> ZIRK_RESULT insertSorted(const T &value, Compare compare)
    {
        int low = 0;
        for (int high = mSize - 1; low <= high;)
        {
            if (compare(mData[high], value) < 0) // `value` belongs directly after `high`: the search ends
            {
                low = high + 1;
                break;
            }
            const int middle = (low + high) / 2;
            if (compare(mData[middle], value) < 0)
                low = middle + 1;
            else if (compare(value, mData[middle]) < 0)
                high = middle - 1;
            else
            {
                low = middle;
                break;
            }
        }
        const int insertionIndex = low;
        ZIRK_CHECK(insertionIndex == 0 || compare(mData[insertionIndex - 1], value) < 0);
        ZIRK_CHECK(insertionIndex == mSize || compare(value, mData[insertionIndex]) < 0);
        ZIRK_TRY(insertAt(insertionIndex, value));
        return ZIRK_OK;
    }

    ZIRK_RESULT removeAt(int index)
    {
        ZIRK_ASSERT(index >= 0 && index < mSize, ZIRK_ERR_INTERNAL_FAULT);
        mData[index].~T();
        relocate(mData + index, mData + index + 1, mSize - index - 1);
        --mSize;
        return ZIRK_OK;
    }
    // Removes the first element that equals `value`. Returns ZIRK_ERR_NOT_FOUND when there is none.
    ZIRK_RESULT remove(const T &value)
    {
        const Iterator found = find(value);
        ZIRK_REQUIRE(found.isValid(), ZIRK_ERR_NOT_FOUND);
        ZIRK_TRY(removeAt(found.index()));
        return ZIRK_OK;
    }
    Iterator find(const T &value) { return {this, std::find(begin(), end(), value)}; }
    bool contains(const T &value) const { return std::find(begin(), end(), value) != end(); }

    // Replaces all elements of this array by copies of the `length` elements at `source`.
    ZIRK_RESULT copy(const T *source, int length)
    {
        if (!ZIRK_CHECK(length >= 0))
            length = 0;
        ZIRK_TRY(ensureCapacity(length));
        ZIRK_TRY(resize(0));
        std::uninitialized_copy_n(source, length, mData);
        mSize = length;
        return ZIRK_OK;
    }
    ZIRK_RESULT copy(const DynamicArray &other)
    {
        ZIRK_TRY(copy(other.data(), other.count()));
        return ZIRK_OK;
    }

    // Destroys and frees a DynamicArray object that was allocated from the memory pool.
    static void destroy(DynamicArray *array, const char *file = __builtin_FILE(), int line = __builtin_LINE())
    {
        array->clear();
        MemPool::global().free(array, file, line);
    }

protected:
    // Used by LocalArray: the array starts with `buffer`, which is part of the object and has room for `capacity`
    // elements.
    DynamicArray(T *buffer, int capacity) : mData(buffer), mCapacity(-capacity) {}

private:
    // pushBack() for a full array.
    ZIRK_RESULT pushBackGrowing(const T &value)
    {
        const int valueIndex = findOwnElement(value);
        ZIRK_TRY(ensureCapacity(mSize + 1));
        new (mData + mSize) T(valueIndex < 0 ? value : mData[valueIndex]);
        ++mSize;
        return ZIRK_OK;
    }
    // Returns the index of `value` if it is an element of this array, otherwise -1. A caller that moves the elements
    // needs this index to find the value again.
    int findOwnElement(const T &value) const
    {
        const uintptr_t offset = uintptr_t(std::addressof(value)) - uintptr_t(mData);
        return offset < size_t(mSize) * sizeof(T) ? int(offset / sizeof(T)) : -1;
    }

    // Moves `count` elements to memory that contains no constructed elements. `from` and `to` may overlap.
    static void relocate(T *to, T *from, int count)
    {
        if (count <= 0)
            return;
        if constexpr (isBitwiseMovable<T>)
        {
            std::memmove(static_cast<void *>(to), static_cast<const void *>(from), size_t(count) * sizeof(T));
        }
        else
        {
            const bool movesToLowerAddress = uintptr_t(to) < uintptr_t(from);
            for (int i = 0; i < count; ++i)
            {
                const int elementIndex = movesToLowerAddress ? i : count - 1 - i;
                new (to + elementIndex) T(std::move(from[elementIndex]));
                from[elementIndex].~T();
            }
        }
    }

    T *mData = nullptr;
    int mSize = 0; // number of elements
    // The number of elements that the buffer has room for. Negative if the buffer is part of a LocalArray and must not
    // be freed.
    int mCapacity = 0;
};

// An array whose first N elements are stored in the object itself and need no allocation.
template <class T, int N> class LocalArray : public DynamicArray<T>
{
public:
    LocalArray() : DynamicArray<T>(reinterpret_cast<T *>(mStorage), N) {}
    ~LocalArray() { this->clear(); }

private:
    alignas(T) unsigned char mStorage[N * sizeof(T)];
};
