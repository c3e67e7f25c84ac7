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
    // Returns the ID and the path with this index (0 to guidCount() - 1). `size` is the size of `buffer` in bytes. If
    // `size` is 0, the path isn't written. If the path doesn't fit, it is cut, and the result is ZIRK_ERR_TEXT_CUT.
    // `retrieved` receives the size of the whole path with its terminator. `id` and `retrieved` may be null.
    ZIRK_RESULT getStringInfo(int index, ZIRK_GUID *id, char *buffer, int size, int *retrieved) const;
    // Returns the path of the object with this ID, like getStringInfo, or ZIRK_ERR_NOT_FOUND.
    ZIRK_RESULT findPath(const ZIRK_GUID &id, char *buffer, int size, int *retrieved) const;
    int guidCount() const { return mGuids.count(); } // the number of paths, each of which has an ID

    void serialize(BankStream &s); // rejects invalid trees

private:
    // A part of one or more paths. The text of this part is the node's key.
    struct Node
    {
        uint32_t key;       // bits 0-23: offset of the key in mStringBlob, 24-31: its first character in lower case
        uint32_t childInfo; // bits 0-23: index of the first child, 24-31: the number of children

        uint32_t keyOffset() const { return key & 0xFFFFFF; }
        uint32_t keyPrefix() const { return key >> 24; } // the first character of the key; 0 if the node has no key
        uint32_t firstChild() const { return childInfo & 0xFFFFFF; } // in a leaf: the index in mGuids of the path's ID
        uint32_t childCount() const { return childInfo >> 24; }
        bool isLeaf() const { return !childCount(); }
        bool hasKey() const { return keyOffset() != kNone; }
        void serialize(BankStream &s) { s.serialize(key, childInfo); }
    };
    static constexpr uint32_t kNone = 0xFFFFFF; // a node without a key, or the parent of the root

    void validate(BankStream &s) const; // lets the stream fail if the tree is invalid
    const char *keyOf(const Node &node) const { return node.hasKey() ? mStringBlob.data() + node.keyOffset() : ""; }
    // `firstCharacter` must be in lower case; 0 finds a child without a key.
    const Node *findChild(const Node &node, char firstCharacter) const;

    DynamicArray<Node> mNodes;            // begins with the root. The children of a node follow each other
    DynamicArray<ZIRK_GUID> mGuids;       // the ID of each path, in the order of isLessByFields
    DynamicArray<char> mStringBlob;       // the keys of all nodes, with terminators
    DynamicArray<Index24> mLeafIndices;   // for each ID in mGuids, the leaf in which its path ends
    DynamicArray<Index24> mParentIndices; // for each node, its parent
};
