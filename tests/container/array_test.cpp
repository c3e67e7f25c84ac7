// Tests how the arrays of the engine grow, and that they refuse invalid sizes and positions.
#include "container/array.h"
#include "support/log_capture.h"

#include <gtest/gtest.h>
#include <limits>
#include <string>
#include <vector>

// Appends elements until the array has had `count` different capacities, and returns these capacities.
template <class T> static std::vector<int> capacitiesWhileAppending(int count)
{
    DynamicArray<T> array;
    std::vector<int> capacities;
    // Stops as soon as the last wanted capacity appears, so the array holds only one element more
    // than the capacity before it.
    while (int(capacities.size()) < count)
    {
        EXPECT_EQ(array.pushBack(), ZIRK_OK);
        // The check for an empty list comes first because back() needs an element.
        if (capacities.empty() || capacities.back() != array.capacity())
            capacities.push_back(array.capacity());
    }
    return capacities;
}

// Copies only the elements in use, not the spare capacity, so that a test can compare them with a
// list.
template <class Array> static std::vector<int> asVector(const Array &array)
{
    return {array.begin(), array.end()};
}

// The first capacity is 64 divided by the element size, rounded down, but at least 1. Each later
// one adds half, rounded down, but at least one element. For 20 bytes: 64 / 20 gives 3, then 3 + 1
// = 4, 4 + 2 = 6, 6 + 3 = 9. The 8 for pointers holds where they have 8 bytes.
TEST(DynamicArray, GrowsByHalfFromAFirstBufferOf64Bytes)
{
    struct TwentyBytes
    {
        int32_t words[5];
    };
    // Larger than the first buffer, so 64 / 72 gives 0 and the minimum of 1 applies. Half of 1 is
    // also 0, so the step to 2 needs the minimum growth.
    struct SeventyTwoBytes
    {
        char bytes[72];
    };
    EXPECT_EQ(capacitiesWhileAppending<void *>(7), (std::vector{8, 12, 18, 27, 40, 60, 90}));
    EXPECT_EQ(capacitiesWhileAppending<int>(5), (std::vector{16, 24, 36, 54, 81}));
    EXPECT_EQ(capacitiesWhileAppending<char>(4), (std::vector{64, 96, 144, 216}));
    EXPECT_EQ(capacitiesWhileAppending<ZIRK_GUID>(5), (std::vector{4, 6, 9, 13, 19}));
    EXPECT_EQ(capacitiesWhileAppending<TwentyBytes>(4), (std::vector{3, 4, 6, 9}));
    EXPECT_EQ(capacitiesWhileAppending<SeventyTwoBytes>(8), (std::vector{1, 2, 3, 4, 6, 9, 13, 19}));
}

TEST(DynamicArray, KeepsItsOrderThroughInsertionsAndRemovals)
{
    const auto ascending = [](int a, int b) { return a - b; };
    DynamicArray<int> array;
    for (int value : {5, 1, 9, 7, 3})
        EXPECT_EQ(array.insertSorted(value, ascending), ZIRK_OK);
    EXPECT_EQ(asVector(array), (std::vector{1, 3, 5, 7, 9}));
    EXPECT_EQ(array.removeAt(0), ZIRK_OK);
    // Takes a value, whereas removeAt takes a position. This leaves 3, 5, 9.
    EXPECT_EQ(array.remove(7), ZIRK_OK);
    EXPECT_EQ(array.insertAt(1, 4), ZIRK_OK);
    // The position equals the number of elements, which is still valid and appends.
    EXPECT_EQ(array.insertAt(4, 10), ZIRK_OK);
    EXPECT_EQ(asVector(array), (std::vector{3, 4, 5, 9, 10}));
    EXPECT_EQ(array.find(5).index(), 2);
    EXPECT_FALSE(array.find(7).isValid());
    EXPECT_EQ(array.resize(7), ZIRK_OK);
    EXPECT_EQ(asVector(array), (std::vector{3, 4, 5, 9, 10, 0, 0}));
}

// The value to add is an element of the same array. When the array grows, it must copy this value before it frees the
// old buffer, which contains the value.
TEST(DynamicArray, CanAddACopyOfOneOfItsElements)
{
    DynamicArray<std::string> array;
    const std::string text = "longer than any string that is kept in place";
    array.pushBack(text);
    for (int i = 0; i < 50; ++i)
    {
        ASSERT_EQ(array.pushBack(array.last()), ZIRK_OK);
        // Inserting at the front shifts all elements, so the source of the copy changes its place
        // even when the buffer doesn't grow.
        ASSERT_EQ(array.insertAt(0, array[array.count() / 2]), ZIRK_OK);
    }
    for (const std::string &element : array)
        ASSERT_EQ(element, text);
}

TEST(DynamicArray, RefusesInvalidPositionsAndSizes)
{
    LogCapture log;
    DynamicArray<int> array;
    array.pushBack(1);
    // With one element, position 1 would still be valid; 2 would leave a gap.
    EXPECT_EQ(array.insertAt(2, 0), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_EQ(array.insertAt(-1, 0), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_EQ(array.removeAt(1), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_EQ(array.resize(-1), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_EQ(array.reallocate(0), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_EQ(array.reserve(1 << 28), ZIRK_ERR_NO_MEMORY); // 2^30 bytes: more than an array may have
    EXPECT_EQ(array.remove(2), ZIRK_ERR_NOT_FOUND);
    // Drops the messages of the calls above, so that the checks below see only those of the
    // invalid accesses.
    log.clear();
    EXPECT_EQ(array[1], 0);
    // The write must neither reach the elements nor show up in the next invalid read, which
    // expects 0 again.
    array[-1] = 7;
    EXPECT_EQ(array[std::numeric_limits<int>::max()], 0);
    EXPECT_TRUE(log.contains("DynamicArray::operator []: Out of bounds array access index -1 with array size 1"));
    EXPECT_EQ(asVector(array), std::vector{1});
    array.clear();
    EXPECT_EQ(array.last(), 0);
    EXPECT_TRUE(log.contains("DynamicArray::last: Empty array accessed\n"));
}

TEST(LocalArray, AllocatesOnlyWhenItOutgrowsItsBufferOnTheStack)
{
    const uint32_t bytesBefore = MemPool::global().currentBytes();
    {
        LocalArray<int, 64> array;
        for (int i = 0; i < 64; ++i)
            ASSERT_EQ(array.pushBack(i), ZIRK_OK);
        EXPECT_EQ(MemPool::global().currentBytes(), bytesBefore);
        // The 65th element moves the array to the heap, with 64 + 32 = 96 places. The loop below
        // checks that the values came along.
        ASSERT_EQ(array.pushBack(64), ZIRK_OK);
        EXPECT_EQ(array.capacity(), 96);
        for (int i = 0; i < 65; ++i)
            ASSERT_EQ(array[i], i);
    }
    EXPECT_EQ(MemPool::global().currentBytes(), bytesBefore);
}
