// A tree of all paths in a bank.
#include "bank/radixtree.h"

#include "runtime/debug.h"
#include "runtime/give.h"
#include "runtime/strings.h"

// In bytes; no real path is that long. Without a limit, a broken file could make each search for a path take seconds.
constexpr uint32_t kLongestPath = 4096;

void RadixTree::serialize(BankStream &s)
{
    enum class Format : uint32_t
    {
        Wide,   // indices take four bytes
        Narrow, // indices take three bytes
        Count
    };
    Format format = Format::Narrow;
    s.serialize(format, mNodes, mGuids);
    s.serializePacked(mStringBlob);
    for (DynamicArray<Index24> *indices : {&mLeafIndices, &mParentIndices})
    {
        if (format == Format::Narrow)
        {
            s.serializePacked(*indices);
            continue;
        }
        DynamicArray<uint32_t> wide;
        s.serializePacked(wide);
        s.require(indices->resize(wide.count()) == ZIRK_OK, ZIRK_ERR_NO_MEMORY);
        for (int i = 0; i < indices->count(); ++i)
            std::memcpy(&(*indices)[i], &wide[i], sizeof(Index24));
    }
    validate(s);
}

// Checks that each node has a higher index than its parent, so that every search ends, and that all keys are in
// mStringBlob.
void RadixTree::validate(BankStream &s) const
{
    const uint32_t nodeCount = uint32_t(mNodes.count());
    const uint32_t stringBlobSize = uint32_t(mStringBlob.count());
    s.check(mLeafIndices.count() == guidCount(), "mLeafIndices.count() == guidCount()");
    s.check(mParentIndices.count() == mNodes.count(), "mParentIndices.count() == nodeCount()");
    s.check(!stringBlobSize || !mStringBlob.last(), "!mStringBlob.last()");
    DynamicArray<uint32_t> lengths; // length of the path down to each node
    if (s.mResult == ZIRK_OK)
        s.require(lengths.resize(int(nodeCount)) == ZIRK_OK, ZIRK_ERR_NO_MEMORY);
    for (uint32_t i = 0; i < nodeCount && s.mResult == ZIRK_OK; ++i)
    {
        const Node *node = mNodes.data() + i;
        const uint32_t parent = mParentIndices.data()[i];
        s.check(i ? parent < i : parent == kNone, "parent < i");
        s.check(!node->hasKey() || node->keyOffset() < stringBlobSize, "node->keyOffset() < stringBlobSize()");
        if (s.mResult != ZIRK_OK)
            return;
        const char *key = keyOf(*node);
        if (node->hasKey())
            s.check(node->keyPrefix() > 0 && *key, "node->keyPrefix() > 0");
        else
            s.check(node->keyPrefix() == 0, "node->keyPrefix() == 0");
        if (node->isLeaf())
            s.check(node->firstChild() < uint32_t(guidCount()), "node->firstChild() < guidCount()");
        else
        {
            s.check(node->firstChild() + node->childCount() <= nodeCount,
                    "node->firstChild() + node->childCount() <= nodeCount()");
            s.check(node->firstChild() > i, "node->firstChild() > i");
        }
        const uint32_t parentLength = i ? lengths.data()[parent] : 0;
        lengths.data()[i] = parentLength + uint32_t(strnlen(key, kLongestPath));
        s.check(lengths.data()[i] < kLongestPath, "path.length() < kLongestPath");
    }
    for (const Index24 &leaf : mLeafIndices)
        s.check(leaf < nodeCount, "leaf < nodeCount()");
}

const RadixTree::Node *RadixTree::findChild(const Node &node, char firstCharacter) const
{
    const Node *child = mNodes.data() + node.firstChild();
    for (const Node *end = child + node.childCount(); child != end; ++child)
        if (char(child->keyPrefix()) == firstCharacter)
            return child;
    return nullptr;
}

ZIRK_RESULT RadixTree::find(const char *path, ZIRK_GUID *id) const
{
    ZIRK_REQUIRE(!mNodes.isEmpty(), ZIRK_ERR_NOT_FOUND); // the bank has a tree without paths
    const Node *node = mNodes.data();
    while (*path)
    {
        node = node->isLeaf() ? nullptr : findChild(*node, ZIRK_tolower(*path));
        ZIRK_REQUIRE(node, ZIRK_ERR_NOT_FOUND);
        ++path;
        for (const char *key = keyOf(*node) + 1; *key; ++key, ++path)
            ZIRK_REQUIRE(ZIRK_tolower(*key) == ZIRK_tolower(*path), ZIRK_ERR_NOT_FOUND);
    }
    // If longer paths begin with this path, the path itself ends in a leaf without a key, which is a child of `node`.
    if (!node->isLeaf())
        node = findChild(*node, 0);
    ZIRK_REQUIRE(node, ZIRK_ERR_NOT_FOUND);
    ZIRK_ASSERT_TEXT(node->isLeaf(), "currentNode->isLeaf()", ZIRK_ERR_INTERNAL_FAULT);
    *id = mGuids[int(node->firstChild())];
    return ZIRK_OK;
}

ZIRK_RESULT RadixTree::getStringInfo(int index, ZIRK_GUID *id, char *buffer, int size, int *retrieved) const
{
    ZIRK_ASSERT_TEXT(index >= 0 && index < guidCount(), "guidIndex >= 0 && guidIndex < guidCount()",
                     ZIRK_ERR_BAD_ARGUMENT);
    give(id, mGuids[index]);
    const uint32_t leaf = mLeafIndices[index];
    // Calls `visit` for each key of the path, from the last key to the first.
    const auto forEachKey = [&](auto visit)
    {
        for (uint32_t node = leaf; node != kNone; node = mParentIndices.data()[node])
            visit(keyOf(mNodes.data()[node]));
    };
    int length = 0;
    forEachKey([&](const char *key) { length += int(std::strlen(key)); });
    give(retrieved, length + 1);
    if (size <= 0)
        return ZIRK_OK;
    int keyEnd = length; // where the next key ends in the path
    const int copiedLength = std::min(length, size - 1);
    forEachKey(
        [&](const char *key)
        {
            const int keyLength = int(std::strlen(key));
            keyEnd -= keyLength;
            if (keyEnd < copiedLength)
                std::memcpy(buffer + keyEnd, key, size_t(std::min(keyLength, copiedLength - keyEnd)));
        });
    buffer[copiedLength] = 0;
    return copiedLength < length ? ZIRK_ERR_TEXT_CUT : ZIRK_OK;
}

// Returns whether `a` comes before `b` in mGuids. This list compares IDs field by field. Other lists of a bank compare
// them byte by byte.
static bool isLessByFields(const ZIRK_GUID &a, const ZIRK_GUID &b)
{
    if (a.Data1 != b.Data1)
        return a.Data1 < b.Data1;
    if (a.Data2 != b.Data2)
        return a.Data2 < b.Data2;
    if (a.Data3 != b.Data3)
        return a.Data3 < b.Data3;
    return std::memcmp(a.Data4, b.Data4, sizeof(a.Data4)) < 0;
}

ZIRK_RESULT RadixTree::findPath(const ZIRK_GUID &id, char *buffer, int size, int *retrieved) const
{
    const ZIRK_GUID *found = std::lower_bound(mGuids.begin(), mGuids.end(), id, isLessByFields);
    ZIRK_REQUIRE(found != mGuids.end() && *found == id, ZIRK_ERR_NOT_FOUND);
    return getStringInfo(int(found - mGuids.begin()), nullptr, buffer, size, retrieved);
}
