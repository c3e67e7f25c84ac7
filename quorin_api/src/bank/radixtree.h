// Maps the paths of a bank, such as "event:/Music/Level 1", to IDs and back. In this tree, each node holds a part of a
// path, and a leaf ends a path. The case of A to Z is ignored.
#pragma once
#include "bank/index24.h"
#include "model/bankstream.h"

class RadixTree
{
public:
    // ZIRK_ERR_NOT_FOUND when there is no such path.
    ZIRK_RESULT find(const char *path, ZIRK_GUID *id) const;
    // Returns the path and ID of entry `index`. `retrieved` is the length of the path with its terminator; with a
    // `size` of 0, the path itself isn't written. ZIRK_ERR_TEXT_CUT when the buffer is too small. `id` and `retrieved`
    // may be null.
    ZIRK_RESULT getStringInfo(int index, ZIRK_GUID *id, char *buffer, int size, int *retrieved) const;
    ZIRK_RESULT findPath(const ZIRK_GUID &id, char *buffer, int size, int *retrieved) const;
    int guidCount() const { return mGuids.count(); }

    void serialize(BankStream &s); // rejects invalid trees

private:
    struct Node
    {
        uint32_t key;       // bits 0-23: offset of its text in mStringBlob, 24-31: its first character in lower case
        uint32_t childInfo; // bits 0-23: the first child, 24-31: the number of children. In a leaf: the index of its ID

        uint32_t keyOffset() const { return key & 0xFFFFFF; }
        uint32_t keyPrefix() const { return key >> 24; }
        uint32_t firstChild() const { return childInfo & 0xFFFFFF; }
        uint32_t childCount() const { return childInfo >> 24; }
        bool isLeaf() const { return !childCount(); }
        bool hasKey() const { return keyOffset() != kNone; }
        void serialize(BankStream &s) { s.serialize(key, childInfo); }
    };
    static constexpr uint32_t kNone = 0xFFFFFF;

    void validate(BankStream &s) const;
    const char *keyOf(const Node &node) const { return node.hasKey() ? mStringBlob.data() + node.keyOffset() : ""; }
    const Node *findChild(const Node &node, char prefix) const;

    DynamicArray<Node> mNodes;      // the root first, siblings side by side
    DynamicArray<ZIRK_GUID> mGuids; // sorted by the values of their fields
    DynamicArray<char> mStringBlob;
    DynamicArray<Index24> mLeafIndices;   // the node of each entry
    DynamicArray<Index24> mParentIndices; // of each node
};
