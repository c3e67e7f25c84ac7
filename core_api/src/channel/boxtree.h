// A bounding volume hierarchy: finds the boxes that a line segment may touch, without testing all boxes. The tree
// stores only the indices of the boxes, which belong to the caller.
//
// The nodes are stored in depth-first order. Each node has the index of the next node outside its own subtree, where
// the search continues when the segment misses the node's box. So a search is a single loop over an array. When boxes
// have moved, one pass over the nodes from the last to the first updates the tree.
#pragma once
#include "container/array.h"

#include <cmath>

// A box with edges along the axes. A new one is empty.
struct Box
{
    ZIRK_VECTOR min = {INFINITY, INFINITY, INFINITY};
    ZIRK_VECTOR max = {-INFINITY, -INFINITY, -INFINITY};

    // Grow the box until it contains the point or the other box.
    void add(const ZIRK_VECTOR &point);
    void add(const Box &box);
    bool isEmpty() const { return min.x > max.x; }
};

// A line segment, prepared for tests against boxes.
struct Segment
{
    Segment(const ZIRK_VECTOR &from, const ZIRK_VECTOR &to);
    bool touches(const Box &box) const;

    ZIRK_VECTOR from;
    ZIRK_VECTOR to;
    ZIRK_VECTOR inverseDirection; // 1 / direction, for each axis
};

class BoxTree
{
public:
    // Allocates the memory for this number of boxes, so that update() can't fail.
    ZIRK_RESULT reserve(int boxes);
    // Updates the tree. Must be called after boxes have moved, or their number has changed.
    void update(const Box *boxes, int count);
    Box bounds() const { return mNodes.isEmpty() ? Box{} : mNodes[0].box; }

    // Calls hit(index) for all boxes that the segment touches, and also for some boxes that the segment just misses.
    // When `hit` returns false, the search stops and returns false, too.
    template <class Hit> bool search(const Segment &segment, Hit hit) const
    {
        const Node *nodes = mNodes.data();
        for (int index = 0; index < mNodes.count();)
        {
            const Node &node = nodes[index];
            if (!segment.touches(node.box))
            {
                index = node.nextOutside;
                continue;
            }
            for (int i = node.firstBox; i < node.endBox; ++i)
                if (!hit(mOrder[i]))
                    return false;
            index++;
        }
        return true;
    }

private:
    static constexpr int kMaxLeafBoxes = 4;
    // When boxes move, the tree gets slower. It is built again when its totalSurface() has grown by this factor since
    // it was last built.
    static constexpr float kRebuildGrowth = 2;

    struct Node
    {
        Box box;
        int nextOutside; // index of the next node outside this node's subtree
        // A leaf has the boxes mOrder[firstBox] to mOrder[endBox - 1]. Other nodes have no boxes of their own:
        // `firstBox` equals `endBox`.
        int firstBox;
        int endBox;
    };

    void build(const Box *boxes, int firstBox, int endBox);
    void refit(const Box *boxes); // updates the boxes of all nodes, and keeps the structure of the tree
    float totalSurface() const;

    DynamicArray<Node> mNodes;
    DynamicArray<int> mOrder;    // indices of the boxes; boxes of the same leaf are side by side
    float mSurfaceWhenBuilt = 0; // totalSurface() after the last build()
};
