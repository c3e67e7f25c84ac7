// Lists whose links are part of the elements. These tests check the order, sorting, and changes of a list while its
// elements are visited.
#include "container/intrusivelist.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <memory>
#include <random>
#include <vector>

struct WaitingList; // a tag, so that an item can be in two lists at the same time
struct Item : ListNode<Item>, ListNode<Item, WaitingList>
{
    explicit Item(int newNumber) : number(newNumber) {}
    bool operator<(const Item &other) const { return number < other.number; }
    int number;
};

template <class List> static std::vector<int> numbersOf(const List &list)
{
    std::vector<int> result;
    for (Item *item : list)
        result.push_back(item->number);
    return result;
}

TEST(IntrusiveList, KeepsItsOrderWhenElementsAreDestroyed)
{
    Item item1{1}, item2{2}, item3{3};
    IntrusiveList<Item> list;
    IntrusiveList<Item, WaitingList> waitingList;
    EXPECT_EQ(list.pushBack(&item2), ZIRK_OK);
    EXPECT_EQ(list.pushFront(&item3), ZIRK_OK);
    EXPECT_EQ(list.insertAt(1, &item1), ZIRK_OK);
    EXPECT_EQ(waitingList.pushBack(&item1), ZIRK_OK);
    EXPECT_EQ(numbersOf(list), (std::vector{3, 1, 2}));
    {
        Item temporary{4};
        EXPECT_EQ(list.insertBefore(list.begin(), &temporary), ZIRK_OK);
        EXPECT_EQ(list.count(), 4);
    }
    EXPECT_EQ(numbersOf(list), (std::vector{3, 1, 2}));
    list.clear();
    EXPECT_TRUE(list.isEmpty());
    EXPECT_TRUE(waitingList.contains(&item1));
    for (Item *item : {&item2, &item3, &item1})
        EXPECT_EQ(list.insertSorted(item), ZIRK_OK);
    EXPECT_EQ(numbersOf(list), (std::vector{1, 2, 3}));
}

TEST(IntrusiveList, ElementsCanBeAddedAndRemovedWhileTheListIsVisited)
{
    std::vector<std::unique_ptr<Item>> items;
    IntrusiveList<Item> list;
    const auto add = [&](int number)
    {
        items.push_back(std::make_unique<Item>(number));
        EXPECT_EQ(list.pushBack(items.back().get()), ZIRK_OK);
    };
    for (int number : {0, 1, 2, 3, 4})
        add(number);
    std::vector<int> visited;
    list.each(
        [&](Item *item)
        {
            visited.push_back(item->number);
            if (item->number == 0)
                add(5);
            if (item->number == 1) // removes this item, and two items that have not been visited yet
                for (int removed : {1, 2, 4})
                    items[removed].reset();
        });
    EXPECT_EQ(visited, (std::vector{0, 1, 3}));
    EXPECT_EQ(numbersOf(list), (std::vector{0, 5, 3})); // each() moves every visited item to the end of the list
}

TEST(IntrusiveList, SortsAsTheStandardStableSortDoes)
{
    std::mt19937 random(7);
    for (int count : {0, 1, 2, 3, 17, 1000})
    {
        // The items are sorted by their last digit. The other digits show whether items with the same last digit keep
        // their order.
        std::vector<std::unique_ptr<Item>> items;
        std::vector<int> expected;
        IntrusiveList<Item> list;
        for (int i = 0; i < count; ++i)
        {
            expected.push_back(i * 10 + int(random() % 10));
            items.push_back(std::make_unique<Item>(expected.back()));
            EXPECT_EQ(list.pushBack(items.back().get()), ZIRK_OK);
        }
        std::stable_sort(expected.begin(), expected.end(), [](int a, int b) { return a % 10 < b % 10; });
        list.sort([](const Item &a, const Item &b) { return a.number % 10 < b.number % 10; });
        EXPECT_EQ(numbersOf(list), expected);
    }
}
