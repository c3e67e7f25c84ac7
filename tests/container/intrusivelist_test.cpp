#include "container/intrusivelist.h"

#include <gtest/gtest.h>
#include <vector>

struct Waiting;
struct Item : ListNode<Item>, ListNode<Item, Waiting>
{
    explicit Item(int n) : number(n) {}
    bool operator<(const Item &other) const { return number < other.number; }
    int number;
};

template <class List> static std::vector<int> numbers(const List &list)
{
    std::vector<int> result;
    for (Item *item : list)
        result.push_back(item->number);
    return result;
}

TEST(IntrusiveList, KeepsItsElementsInOrderAndLetsThemGo)
{
    Item a{1}, b{2}, c{3};
    IntrusiveList<Item> list;
    IntrusiveList<Item, Waiting> waiting;
    EXPECT_EQ(list.pushBack(&b), ZIRK_OK);
    EXPECT_EQ(list.pushFront(&c), ZIRK_OK);
    EXPECT_EQ(list.insertAt(1, &a), ZIRK_OK);
    EXPECT_EQ(waiting.pushBack(&a), ZIRK_OK);
    EXPECT_EQ(numbers(list), (std::vector{3, 1, 2}));
    {
        Item passing{4};
        EXPECT_EQ(list.insertBefore(list.begin(), &passing), ZIRK_OK);
        EXPECT_EQ(list.count(), 4);
    }
    EXPECT_EQ(numbers(list), (std::vector{3, 1, 2}));
    list.clear();
    EXPECT_TRUE(list.isEmpty());
    EXPECT_TRUE(waiting.contains(&a));
    for (Item *item : {&b, &c, &a})
        EXPECT_EQ(list.insertSorted(item), ZIRK_OK);
    EXPECT_EQ(numbers(list), (std::vector{1, 2, 3}));
}
