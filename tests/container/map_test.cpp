// Compares the engine's hash map with std::map, and checks its order of iteration.
#include "container/map.h"
#include "support/log_capture.h"

#include <gtest/gtest.h>
#include <map>
#include <random>
#include <vector>

using NumberMap = Map<uint32_t, int>;

static std::vector<uint32_t> keysInOrder(NumberMap &map)
{
    std::vector<uint32_t> keys;
    for (auto entry = map.begin(); entry.isValid(); entry.advance())
        keys.push_back(entry->key);
    return keys;
}

TEST(Map, AgreesWithTheStandardMapAfterRandomChanges)
{
    std::mt19937 random(1);
    NumberMap map;
    std::map<uint32_t, int> standardMap;
    for (int step = 0; step < 100000; ++step)
    {
        // While the map has 64 buckets or fewer, these keys all share one bucket.
        const uint32_t key = random() % 500 * 64;
        if (random() % 2)
        {
            ASSERT_EQ(map.forceInsert(key, step), ZIRK_OK);
            standardMap[key] = step;
        }
        else
        {
            ASSERT_EQ(map.remove(key), ZIRK_OK);
            standardMap.erase(key);
        }
        ASSERT_EQ(map.count(), int(standardMap.size()));
        const auto expected = standardMap.find(key);
        ASSERT_EQ(map.get(key), expected == standardMap.end() ? 0 : expected->second);
    }
    int visited = 0;
    for (auto entry = map.begin(); entry.isValid(); entry.advance(), ++visited)
        ASSERT_EQ(standardMap.at(entry->key), entry->value);
    EXPECT_EQ(visited, int(standardMap.size()));
}

// The order of iteration depends only on the keys and on the history of the map. Callers rely on this order.
TEST(Map, IteratesByBucketAndInsertionOrder)
{
    NumberMap map;
    for (uint32_t key : {1, 5, 9})
        map.insert(key, 1);
    map.remove(1);
    map.insert(13, 1);
    map.insert(17, 1);
    EXPECT_EQ(keysInOrder(map), (std::vector<uint32_t>{5, 9, 13, 17})); // all in bucket 1 of 4
    map.insert(21, 1);
    EXPECT_EQ(keysInOrder(map), (std::vector<uint32_t>{9, 17, 13, 5, 21})); // buckets 1 and 5 of 8
}

TEST(Map, EntriesCanBeRemovedDuringIteration)
{
    NumberMap map;
    for (uint32_t key = 0; key < 100; ++key)
        map.insert(key * 3, int(key));
    for (auto entry = map.begin(); entry.isValid();)
    {
        if (entry->key % 2)
            ASSERT_EQ(entry.removeAndAdvance(), ZIRK_OK);
        else
            entry.advance();
    }
    EXPECT_EQ(map.count(), 50);
    for (uint32_t key = 0; key < 100; ++key)
        EXPECT_EQ(map.contains(key * 3), key % 2 == 0);

    LogCapture log;
    auto removedEntry = map.find(0);
    map.remove(0);
    EXPECT_EQ(removedEntry.removeAndAdvance(), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_TRUE(log.contains("assertion: '*listPtr == mNodeIndex' failed")) << log.text();
}

TEST(Map, KeepsTheFirstValueOfAKey)
{
    LogCapture log;
    NumberMap map, otherMap;
    int existingValue = -1;
    EXPECT_EQ(map.findOrInsert(7, 1, &existingValue), ZIRK_OK);
    EXPECT_EQ(existingValue, 0);
    EXPECT_EQ(map.findOrInsert(7, 2, &existingValue), ZIRK_OK);
    EXPECT_EQ(existingValue, 1);
    EXPECT_EQ(map.insert(7, 3), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_EQ(map.get(7), 1);

    EXPECT_EQ(map.move(7, otherMap), ZIRK_OK);
    EXPECT_EQ(otherMap.get(7), 1);
    EXPECT_TRUE(map.isEmpty());
    map.insert(7, 4);
    EXPECT_EQ(map.move(7, otherMap), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_EQ(map.move(8, otherMap), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_EQ(map.get(7), 4);
    EXPECT_EQ(otherMap.get(7), 1);
}

TEST(Map, AllocatesOnlyWhenTheNumberOfBucketsDoubles)
{
    NumberMap map;
    uint32_t usedBytes = MemPool::global().currentBytes();
    int allocations = 0;
    const auto fillAndCountAllocations = [&](uint32_t count)
    {
        allocations = 0;
        for (uint32_t key = 0; key < count; ++key)
        {
            // The multiplication spreads the keys over all buckets.
            map.insert(key * 2654435761u, 1);
            allocations += MemPool::global().currentBytes() != usedBytes;
            usedBytes = MemPool::global().currentBytes();
        }
    };
    fillAndCountAllocations(1000);
    EXPECT_EQ(allocations, 9); // 4, 8 ... 1024 buckets
    map.removeAll();
    fillAndCountAllocations(1000);
    EXPECT_EQ(allocations, 0);
    map.removeAll();
    EXPECT_EQ(map.shrink(), ZIRK_OK);
    EXPECT_LT(MemPool::global().currentBytes(), usedBytes);
}

TEST(Map, DistinguishesKeysWithTheSameHash)
{
    Map<ZIRK_GUID, int> map;
    ZIRK_GUID ids[4] = {};
    ids[0].Data1 = 1;
    ids[1].Data2 = 1;
    ids[2].Data4[0] = 1;
    ids[3].Data4[4] = 1;
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(map.insert(ids[i], i + 1), ZIRK_OK);
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(map.get(ids[i]), i + 1);
    EXPECT_EQ(map.get(ZIRK_GUID{}), 0);
}
