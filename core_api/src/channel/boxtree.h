// A bounding volume tree: finds the boxes that a line may touch without testing all of them. The boxes belong to the
// caller, and are known by their index.
//
// The nodes are stored in depth-first order, and each knows the next node outside its own subtree, where the walk
// continues when the line misses its box. So a walk is one loop over an array, and one pass from the last node to the
// first updates the tree after boxes have moved.
#pragma once
#include "container/array.h"

#include <cmath>

struct Box
{
    ZIRK_VECTOR min = {INFINITY, INFINITY, INFINITY};
    ZIRK_VECTOR max = {-INFINITY, -INFINITY, -INFINITY};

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
    ZIRK_VECTOR inverse; // 1 / direction, for each axis
};

class BoxTree
{
public:
    // Allocates the memory that update() needs for this number of boxes.
    ZIRK_RESULT reserve(int boxes);
    // Call this after boxes have moved, or when their number has changed.
    void update(const Box *boxes, int count);
    Box bounds() const { return mNodes.isEmpty() ? Box{} : mNodes[0].box; }

    // Calls hit(index) for all boxes that the segment touches, and also for some near by that it misses. When `hit`
    // returns false, the walk stops and returns false, too.
    template <class Hit> bool walk(const Segment &segment, Hit hit) const
    {
        const Node *nodes = mNodes.data();
        for (int at = 0; at < mNodes.count();)
        {
            const Node &node = nodes[at];
            if (!segment.touches(node.box))
            {
                at = node.next;
                continue;
            }
            for (int i = node.first; i < node.end; ++i)
                if (!hit(mOrder[i]))
                    return false;
            at++;
        }
        return true;
    }

private:
    static constexpr int kLeafBoxes = 4;
    // The tree is built again when its totalSurface() has grown by this factor since the last time.
    static constexpr float kRebuildGrowth = 2;

    struct Node
    {
        Box box;
        int next;  // index of the next node outside this node's subtree
        int first; // the boxes of a leaf are mOrder[first] to mOrder[end - 1]; other nodes have none
        int end;
    };

    void build(const Box *boxes, int first, int end);
    void refit(const Box *boxes);
    float totalSurface() const;

    DynamicArray<Node> mNodes;
    DynamicArray<int> mOrder;
    float mSurfaceWhenBuilt = 0;
};
