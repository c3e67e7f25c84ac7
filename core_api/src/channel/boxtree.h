// Finds those of many boxes that a line may touch, without looking at the rest. The boxes belong to the caller and are
// known by their index.
//
// Nodes lie in the order of a walk that visits a node before what it holds; each knows where the walk goes on when its
// box is missed. So a walk is one loop, and boxes that moved are taken in by one pass from the end to the start.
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

// A segment, with what a test against boxes needs.
struct Segment
{
    Segment(const ZIRK_VECTOR &from, const ZIRK_VECTOR &to);
    bool touches(const Box &box) const;

    ZIRK_VECTOR from;
    ZIRK_VECTOR to;
    ZIRK_VECTOR inverse; // of the direction
};

class BoxTree
{
public:
    // Memory for a tree of so many boxes; update() needs no more.
    ZIRK_RESULT reserve(int boxes);
    // The boxes have moved, or there are others.
    void update(const Box *boxes, int count);
    Box bounds() const { return mNodes.isEmpty() ? Box{} : mNodes[0].box; }

    // Calls hit(index) for each box on the way, and for neighbours of these, until it returns false. False when it was
    // stopped.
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
    static constexpr float kWorn = 2; // a tree that needs so much more room than when it was new is built again

    struct Node
    {
        Box box;
        int next;  // behind everything that this node holds
        int first; // boxes of a leaf, as places in mOrder; none in other nodes
        int end;
    };

    void build(const Box *boxes, int first, int end);
    void refit(const Box *boxes);
    float size() const;

    DynamicArray<Node> mNodes;
    DynamicArray<int> mOrder;
    float mSizeWhenNew = 0;
};
