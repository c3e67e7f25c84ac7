// The tree of boxes must find exactly the boxes that a search through all of them finds.
#include "channel/boxtree.h"
#include "core/vector.h"

#include <gtest/gtest.h>
#include <random>
#include <set>

static std::set<int> boxesFoundByTree(const BoxTree &tree, const std::vector<Box> &boxes, const Segment &segment)
{
    std::set<int> found;
    tree.search(segment,
                [&](int index)
                {
                    if (segment.touches(boxes[index]))
                        found.insert(index);
                    return true;
                });
    return found;
}

static std::set<int> boxesFoundBySearch(const std::vector<Box> &boxes, const Segment &segment)
{
    std::set<int> found;
    for (size_t i = 0; i < boxes.size(); ++i)
        if (segment.touches(boxes[i]))
            found.insert(int(i));
    return found;
}

TEST(BoxTree, FindsTheSameBoxesAsASearchThroughAllWhileTheyMove)
{
    std::mt19937 random(7);
    std::uniform_real_distribution<float> coordinate(-100, 100), sideLength(0, 10);
    const auto point = [&] { return ZIRK_VECTOR{coordinate(random), coordinate(random), coordinate(random)}; };
    const auto box = [&]
    {
        Box result;
        const ZIRK_VECTOR corner = point();
        result.add(corner);
        result.add(corner + ZIRK_VECTOR{sideLength(random), sideLength(random), sideLength(random)});
        return result;
    };

    for (int count : {0, 1, 4, 5, 9, 500})
    {
        std::vector<Box> boxes(count);
        for (Box &each : boxes)
            each = box();
        BoxTree tree;
        ASSERT_EQ(tree.reserve(count), ZIRK_OK);
        for (int round = 0; round < 20; ++round)
        {
            tree.update(boxes.data(), count);
            for (int line = 0; line < 20; ++line)
            {
                ZIRK_VECTOR from = point(), to = point();
                if (line % 4 == 0)
                    to.x = from.x; // the line lies in the plane of a box's face
                const Segment segment(from, to);
                EXPECT_EQ(boxesFoundByTree(tree, boxes, segment), boxesFoundBySearch(boxes, segment))
                    << count << " boxes";
            }
            for (int moved = 0; moved < count / 10; ++moved)
                boxes[random() % count] = moved % 5 ? box() : Box{}; // every fifth box becomes empty
        }
    }
}
