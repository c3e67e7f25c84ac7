// A search in a BoxTree must find the same boxes as a test of each single box.
#include "channel/boxtree.h"
#include "core/vector.h"

#include <gtest/gtest.h>
#include <random>
#include <set>

// Compares two searches over random boxes and segments: one asks the tree for candidates, the
// other tests each box directly. Both return sets of indices, so order and duplicates don't affect
// the comparison. One tree serves all rounds of a box count, and is updated from the changed boxes
// before each round's searches.
static std::set<int> boxesFoundByTree(const BoxTree &tree, const std::vector<Box> &boxes, const Segment &segment)
{
    std::set<int> found;
    tree.search(segment,
                [&](int index)
                {
                    // The exact test drops candidates that the segment misses, so the comparison
                    // fails only when the tree leaves out a touched box.
                    if (segment.touches(boxes[index]))
                        found.insert(index);
                    return true; // continues the search
                });
    return found;
}

static std::set<int> boxesFoundByTestingAll(const std::vector<Box> &boxes, const Segment &segment)
{
    std::set<int> found;
    for (size_t i = 0; i < boxes.size(); ++i)
        if (segment.touches(boxes[i]))
            found.insert(int(i));
    return found;
}

TEST(BoxTree, FindsTheSameBoxesAsATestOfEachBoxAlsoAfterBoxesMove)
{
    // The fixed seed repeats the same sequence in each run, so a failure can be reproduced.
    std::mt19937 random(7);
    std::uniform_real_distribution<float> coordinate(-100, 100), sideLength(0, 10);
    const auto randomPoint = [&] { return ZIRK_VECTOR{coordinate(random), coordinate(random), coordinate(random)}; };
    const auto randomBox = [&]
    {
        Box result;
        const ZIRK_VECTOR corner = randomPoint();
        result.add(corner);
        result.add(corner + ZIRK_VECTOR{sideLength(random), sideLength(random), sideLength(random)});
        return result;
    };

    for (int count : {0, 1, 4, 5, 9, 500})
    {
        std::vector<Box> boxes(count);
        for (Box &each : boxes)
            each = randomBox();
        BoxTree tree;
        ASSERT_EQ(tree.reserve(count), ZIRK_OK);
        for (int round = 0; round < 20; ++round)
        {
            tree.update(boxes.data(), count);
            for (int line = 0; line < 20; ++line)
            {
                ZIRK_VECTOR from = randomPoint(), to = randomPoint();
                if (line % 4 == 0)
                    to.x = from.x; // the line is parallel to two faces of each box
                const Segment segment(from, to);
                EXPECT_EQ(boxesFoundByTree(tree, boxes, segment), boxesFoundByTestingAll(boxes, segment))
                    << count << " boxes";
            }
            // With 500 boxes, 50 replacements follow each round, 10 of them empty. Counts below 10
            // give none, which also avoids a modulo by 0.
            for (int moved = 0; moved < count / 10; ++moved)
                boxes[random() % count] = moved % 5 ? randomBox() : Box{}; // every fifth box becomes empty
        }
    }
}
