#include "container/map.h"

#include <gtest/gtest.h>
#include <map>
#include <random>

TEST(Map, AgreesWithAnOrderedMapOverRandomChanges)
{
    std::mt19937 random(1);
    Map<uint32_t, int> map;
    std::map<uint32_t, int> model;
    for (int step = 0; step < 100000; ++step)
    {
        const uint32_t key = random() % 500 * 64; // collides until there are many buckets
        if (random() % 2)
        {
            ASSERT_EQ(map.forceInsert(key, step), ZIRK_OK);
            model[key] = step;
        }
        else
        {
            ASSERT_EQ(map.remove(key), ZIRK_OK);
            model.erase(key);
        }
        ASSERT_EQ(map.count(), int(model.size()));
        const auto expected = model.find(key);
        ASSERT_EQ(map.get(key), expected == model.end() ? 0 : expected->second);
    }
    int visited = 0;
    for (auto each = map.begin(); each.isValid(); each.advance(), ++visited)
        ASSERT_EQ(model.at(each->key), each->value);
    EXPECT_EQ(visited, int(model.size()));
}
