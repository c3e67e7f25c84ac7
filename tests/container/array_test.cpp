#include "container/array.h"

#include <gtest/gtest.h>

template <class T> static std::vector<int> capacitiesWhileAppending(int steps)
{
    DynamicArray<T> array;
    std::vector<int> seen;
    while (int(seen.size()) < steps)
    {
        EXPECT_EQ(array.pushBack(), ZIRK_OK);
        if (seen.empty() || seen.back() != array.capacity())
            seen.push_back(array.capacity());
    }
    return seen;
}

TEST(DynamicArray, GrowsByHalfFromAFirstBufferOf64Bytes)
{
    struct Twenty
    {
        int32_t words[5];
    };
    struct Large
    {
        char bytes[72];
    };
    EXPECT_EQ(capacitiesWhileAppending<void *>(7), (std::vector{8, 12, 18, 27, 40, 60, 90}));
    EXPECT_EQ(capacitiesWhileAppending<int>(5), (std::vector{16, 24, 36, 54, 81}));
    EXPECT_EQ(capacitiesWhileAppending<char>(4), (std::vector{64, 96, 144, 216}));
    EXPECT_EQ(capacitiesWhileAppending<ZIRK_GUID>(5), (std::vector{4, 6, 9, 13, 19}));
    EXPECT_EQ(capacitiesWhileAppending<Twenty>(4), (std::vector{3, 4, 6, 9}));
    EXPECT_EQ(capacitiesWhileAppending<Large>(8), (std::vector{1, 2, 3, 4, 6, 9, 13, 19}));
}
