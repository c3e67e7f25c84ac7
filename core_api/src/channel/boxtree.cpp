// A tree of boxes, stored in depth-first order: the first child of a node is the next node.
#include "channel/boxtree.h"

#include "core/vector.h"

#include <algorithm>

void Box::add(const ZIRK_VECTOR &point)
{
    min = {std::min(min.x, point.x), std::min(min.y, point.y), std::min(min.z, point.z)};
    max = {std::max(max.x, point.x), std::max(max.y, point.y), std::max(max.z, point.z)};
}

void Box::add(const Box &box)
{
    if (box.isEmpty())
        return;
    add(box.min);
    add(box.max);
}

Segment::Segment(const ZIRK_VECTOR &from, const ZIRK_VECTOR &to) : from(from), to(to)
{
    const ZIRK_VECTOR offset = to - from;
    inverseDirection = {1 / offset.x, 1 / offset.y, 1 / offset.z};
}

bool Segment::touches(const Box &box) const
{
    if (box.isEmpty())
        return false;
    // Where the segment enters the box, and where it exits: 0 is the start of the segment, 1 its end.
    float enter = 0, exit = 1;
    // Limits the range from `enter` to `exit` to the part between the two faces of the box on one axis.
    const auto clipToFaces = [&](float start, float inverseDirection, float min, float max)
    {
        // If the segment is parallel to the two faces, it either lies between them or misses the box.
        if (std::isinf(inverseDirection))
        {
            if (start < min || start > max)
                exit = -1;
            return;
        }
        const float atMin = (min - start) * inverseDirection, atMax = (max - start) * inverseDirection;
        enter = std::max(enter, std::min(atMin, atMax));
        exit = std::min(exit, std::max(atMin, atMax));
    };
    clipToFaces(from.x, inverseDirection.x, box.min.x, box.max.x);
    clipToFaces(from.y, inverseDirection.y, box.min.y, box.max.y);
    clipToFaces(from.z, inverseDirection.z, box.min.z, box.max.z);
    return enter <= exit;
}

ZIRK_RESULT BoxTree::reserve(int boxes)
{
    ZIRK_TRY(mOrder.ensureCapacity(boxes));
    // A leaf has at least two boxes, unless the whole tree has only one box. So there are never more nodes than boxes.
    return mNodes.ensureCapacity(boxes + 1);
}

void BoxTree::update(const Box *boxes, int count)
{
    if (count == mOrder.count())
    {
        refit(boxes);
        if (totalSurface() <= mSurfaceWhenBuilt * kRebuildGrowth)
            return;
    }
    mNodes.removeAll();
    mOrder.resize(count);
    for (int i = 0; i < count; ++i)
        mOrder[i] = i;
    if (count)
        build(boxes, 0, count);
    refit(boxes);
    mSurfaceWhenBuilt = totalSurface();
}

// Builds the subtree for the boxes mOrder[firstBox] to mOrder[endBox - 1]: splits them into two halves along the
// longest axis, until each part has few enough boxes for a leaf.
void BoxTree::build(const Box *boxes, int firstBox, int endBox)
{
    const int nodeIndex = mNodes.count();
    mNodes.pushBack(Node{{}, 0, firstBox, firstBox});
    if (endBox - firstBox <= kMaxLeafBoxes)
        mNodes[nodeIndex].endBox = endBox;
    else
    {
        Box centreBounds; // the box around the centres of all boxes; all values are doubled
        for (int i = firstBox; i < endBox; ++i)
            if (const Box &box = boxes[mOrder[i]]; !box.isEmpty())
                centreBounds.add(box.min + box.max);
        const ZIRK_VECTOR side = centreBounds.max - centreBounds.min;
        float ZIRK_VECTOR::*const axis = side.x >= side.y && side.x >= side.z ? &ZIRK_VECTOR::x
                                         : side.y >= side.z                   ? &ZIRK_VECTOR::y
                                                                              : &ZIRK_VECTOR::z;
        const auto centre = [&](int index)
        {
            const float sum = boxes[index].min.*axis + boxes[index].max.*axis;
            return std::isnan(sum) ? 0 : sum; // NaN for an empty or infinite box
        };
        const int middle = firstBox + (endBox - firstBox) / 2;
        std::nth_element(mOrder.begin() + firstBox, mOrder.begin() + middle, mOrder.begin() + endBox,
                         [&](int a, int b) { return centre(a) < centre(b); });
        build(boxes, firstBox, middle);
        build(boxes, middle, endBox);
    }
    mNodes[nodeIndex].nextOutside = mNodes.count();
}

// Goes from the last node to the first, so that the boxes of a node's children are right before they are needed.
void BoxTree::refit(const Box *boxes)
{
    for (int i = mNodes.count() - 1; i >= 0; i--)
    {
        Node &node = mNodes[i];
        node.box = {};
        for (int box = node.firstBox; box < node.endBox; ++box)
            node.box.add(boxes[mOrder[box]]);
        // If the node is no leaf, it has two halves: the next node, and the node after the subtree of the next node.
        if (node.firstBox == node.endBox)
        {
            node.box.add(mNodes[i + 1].box);
            node.box.add(mNodes[mNodes[i + 1].nextOutside].box);
        }
    }
}

// Returns half the sum of the surfaces of all nodes. This is a measure for the expected cost of a search, because the
// chance that a line hits a node grows with the node's surface.
float BoxTree::totalSurface() const
{
    float sum = 0;
    for (const Node &node : mNodes)
        if (!node.box.isEmpty())
        {
            const ZIRK_VECTOR side = node.box.max - node.box.min;
            sum += side.x * side.y + side.y * side.z + side.z * side.x;
        }
    return sum;
}
