// Maps the paths of a bank, such as "event:/Music/Level 1", to IDs and back. The paths form a tree: paths that begin
// with the same text share the nodes for that text, and each path ends in a leaf. Upper and lower case of A to Z are
// the same.
#pragma once
#include "bank/index24.h"
#include "model/bankstream.h"

class RadixTree
{
public:
    // Returns ZIRK_ERR_NOT_FOUND if there is no such path.
    ZIRK_RESULT find(const char *path, ZIRK_GUID *id) const;
    // Returns the ID and the path with this index. `retrieved` receives the length of the path with its terminator. If
    // `size` is 0, the path itself isn't written; if the buffer is too small, the result is ZIRK_ERR_TEXT_CUT. `id` and
    // `retrieved` may be null.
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
    const Node *findChild(const Node &node, char firstCharacter) const;

    DynamicArray<Node> mNodes;            // the root first. All children of a node lie side by side
    DynamicArray<ZIRK_GUID> mGuids;       // sorted by the values of their fields
    DynamicArray<char> mStringBlob;       // the keys of all nodes, with terminators
    DynamicArray<Index24> mLeafIndices;   // the leaf in which the path of each ID ends
    DynamicArray<Index24> mParentIndices; // the parent of each node
};
