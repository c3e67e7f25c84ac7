// A hash map for GUIDs, integers and texts. Entries with the same hash form a chain. All entries are in one array, and
// the chains link them by index, so the map only allocates memory when it doubles in size.
//
//     Map<ZIRK_GUID, Model *> models;
//     ZIRK_TRY(models.insert(model->mID, model));
//     Model *found = models.get(id);
//     for (auto each = models.begin(); each.isValid(); each.advance())
//         use(each->key, each->value);
#pragma once
#include "container/array.h"
#include "runtime/guid.h"

#include <string_view>

constexpr int INDEX_NONE = -1; // no entry

// Hashes for all types that can be keys.
inline uint32_t keyHash(const ZIRK_GUID &key)
{
    uint64_t halves[2];
    std::memcpy(halves, &key, sizeof(halves));
    const uint64_t mixed = halves[0] ^ halves[1];
    return uint32_t(mixed >> 32) ^ uint32_t(mixed);
}
inline uint32_t keyHash(uint64_t key)
{
    return uint32_t(key >> 32) ^ uint32_t(key);
}
inline uint32_t keyHash(uint32_t key)
{
    return key;
}
inline uint32_t keyHash(int32_t key)
{
    return uint32_t(key);
}
inline uint32_t keyHash(std::string_view key) // the map doesn't copy the text
{
    uint32_t hash = 2166136261; // the hash function is FNV-1a
    for (const char c : key)
        hash = (hash ^ uint8_t(c)) * 16777619;
    return hash;
}

// Points to an entry of a map, or past the last one. Must not be used any more after the map was changed, except by
// removeAndAdvance() of this iterator.
template <class MapType> struct MapIterator
{
    MapType *mMap = nullptr;
    int mBucketIndex = INDEX_NONE;   // the chain that contains the entry
    int mPreviousIndex = INDEX_NONE; // the previous node in the same chain; INDEX_NONE for the first node
    int mNodeIndex = INDEX_NONE;     // the entry; INDEX_NONE past the last one

    bool isValid() const { return mNodeIndex != INDEX_NONE; }
    auto *operator->() const { return mMap->getPointerToValue(mBucketIndex, mNodeIndex); }

    void advance()
    {
        const MapIterator oldPosition = *this;
        mMap->advance(mBucketIndex, mNodeIndex);
        mPreviousIndex = mBucketIndex == oldPosition.mBucketIndex ? oldPosition.mNodeIndex : INDEX_NONE;
    }

    // Removes the entry from the map, and moves the iterator to the next entry.
    ZIRK_RESULT removeAndAdvance()
    {
        ZIRK_ASSERT(isValid(), ZIRK_ERR_INTERNAL_FAULT);
        int nextBucket = mBucketIndex;
        int nextNode = mNodeIndex;
        mMap->advance(nextBucket, nextNode);
        // The index that links the entry into its chain.
        int *listPtr =
            mPreviousIndex != INDEX_NONE ? &mMap->mNodes[mPreviousIndex].next : &mMap->mBuckets[mBucketIndex];
        ZIRK_ASSERT(*listPtr == mNodeIndex, ZIRK_ERR_INTERNAL_FAULT);
        mMap->removeNode(*listPtr);
        if (nextBucket != mBucketIndex)
            mPreviousIndex = INDEX_NONE;
        mBucketIndex = nextBucket;
        mNodeIndex = nextNode;
        return ZIRK_OK;
    }
};

// `Tracked`: whether memory tracking counts the memory of the map (runtime/memory_tracking.h).
template <class Key, class Value, bool Tracked = true> class Map
{
public:
    // An entry, or the memory of a removed one.
    struct Node
    {
        Key key;
        int next; // index of the next node in the chain or in the free list
        Value value;
    };
    using Iterator = MapIterator<Map>;
    friend Iterator;

    int count() const { return mNodeCount; }
    bool isEmpty() const { return mNodeCount == 0; }

    // Returns the value of the key, or a default value (0 or null) if the map doesn't contain the key.
    Value get(const Key &key) const
    {
        const int node = findNode(key);
        return node == INDEX_NONE ? Value() : mNodes.data()[node].value;
    }
    bool contains(const Key &key) const { return findNode(key) != INDEX_NONE; }

    // Returns an iterator to the entry with this key. If there is no such entry, isValid() is false for the iterator.
    Iterator find(const Key &key)
    {
        if (mNodeCount == 0)
            return {this};
        const int bucket = bucketOf(key);
        int previous = INDEX_NONE;
        for (int i = mBuckets.data()[bucket]; i != INDEX_NONE; i = mNodes.data()[i].next)
        {
            if (mNodes.data()[i].key == key)
                return {this, bucket, previous, i};
            previous = i;
        }
        return {this};
    }

    // Fails with ZIRK_ERR_INTERNAL_FAULT, and doesn't change the map, if the map already contains the key.
    ZIRK_RESULT insert(Key key, Value value)
    {
        ZIRK_TRY(ensureCapacity());
        int *link = findLink(key);
        ZIRK_ASSERT_TEXT(*link == INDEX_NONE, "0", ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_TRY(allocateNode(key, value, *link));
        return ZIRK_OK;
    }
    // Inserts the key, or replaces its value if the map already contains it.
    ZIRK_RESULT forceInsert(Key key, Value value)
    {
        ZIRK_TRY(ensureCapacity());
        int *link = findLink(key);
        if (*link == INDEX_NONE)
            ZIRK_TRY(allocateNode(key, value, *link));
        else
            mNodes.data()[*link].value = value;
        return ZIRK_OK;
    }
    // If the map contains the key, `existing` gets the value of that entry, and the map doesn't change. Otherwise
    // inserts `value`, and `existing` gets a default value (0 or null).
    ZIRK_RESULT findOrInsert(Key key, Value value, Value *existing)
    {
        ZIRK_ASSERT(existing, ZIRK_ERR_INTERNAL_FAULT);
        *existing = Value();
        ZIRK_TRY(ensureCapacity());
        int *link = findLink(key);
        if (*link == INDEX_NONE)
            ZIRK_TRY(allocateNode(key, value, *link));
        else
            *existing = mNodes.data()[*link].value;
        return ZIRK_OK;
    }

    // Does nothing when the map doesn't contain the key.
    ZIRK_RESULT remove(const Key &key)
    {
        if (mNodeCount == 0)
            return ZIRK_OK;
        int *link = findLink(key);
        if (*link != INDEX_NONE)
            removeNode(*link);
        return ZIRK_OK;
    }
    // Moves the entry with this key to the map `target`.
    ZIRK_RESULT move(const Key &key, Map &target)
    {
        const int bucketCount = mBuckets.count();
        ZIRK_ASSERT(bucketCount != 0, ZIRK_ERR_INTERNAL_FAULT);
        int *link = findLink(key);
        ZIRK_ASSERT_TEXT(*link != INDEX_NONE, "findResult == ZIRK_OK", ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_TRY(target.insert(key, mNodes.data()[*link].value));
        removeNode(*link);
        return ZIRK_OK;
    }

    // Removes all entries and frees the memory.
    ZIRK_RESULT clear()
    {
        ZIRK_TRY(mBuckets.clear());
        ZIRK_TRY(mNodes.clear());
        return resetNodeList();
    }
    // Removes all entries, but keeps the memory.
    ZIRK_RESULT removeAll()
    {
        ZIRK_TRY(mBuckets.resize(0));
        ZIRK_TRY(mNodes.resize(0));
        return resetNodeList();
    }
    // Frees the memory if the map is empty.
    ZIRK_RESULT shrink()
    {
        if (mNodeCount == 0)
            ZIRK_TRY(clear());
        return ZIRK_OK;
    }
    // Creates the buckets of a map that has none yet. `hashSize` is the number of buckets, a power of two.
    ZIRK_RESULT reserve(int hashSize)
    {
        ZIRK_ASSERT(mBuckets.count() == 0, ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_TRY(rehash(hashSize));
        return ZIRK_OK;
    }

    // Returns the first entry. The order of the entries means nothing.
    Iterator begin()
    {
        Iterator first{this};
        first.advance();
        return first;
    }
    // Replaces the indices of an entry by those of the next one. Before the first entry and after the last one, both
    // indices are INDEX_NONE.
    void advance(int &bucketIndex, int &nodeIndex) const
    {
        if (nodeIndex != INDEX_NONE)
        {
            nodeIndex = mNodes[nodeIndex].next;
            if (nodeIndex != INDEX_NONE)
                return;
        }
        for (int bucket = bucketIndex + 1; bucket < mBuckets.count(); ++bucket)
        {
            if (mBuckets.data()[bucket] == INDEX_NONE)
                continue;
            bucketIndex = bucket;
            nodeIndex = mBuckets.data()[bucket];
            return;
        }
        bucketIndex = INDEX_NONE;
        nodeIndex = INDEX_NONE;
    }
    // Returns the entry, which contains the key and the value.
    Node *getPointerToValue(int bucketIndex, int nodeIndex)
    {
        ZIRK_CHECK(bucketIndex != INDEX_NONE);
        ZIRK_CHECK(nodeIndex != INDEX_NONE);
        return nodeIndex >= 0 && nodeIndex < mNodes.count() ? mNodes.data() + nodeIndex : nullptr;
    }
    const Node *getPointerToValue(int bucketIndex, int nodeIndex) const
    {
        return const_cast<Map *>(this)->getPointerToValue(bucketIndex, nodeIndex);
    }

private:
    int bucketOf(const Key &key) const { return int(keyHash(key) & uint32_t(mBuckets.count() - 1)); }

    // Returns the index of the key's node; INDEX_NONE when the map doesn't contain the key.
    int findNode(const Key &key) const
    {
        if (mNodeCount == 0)
            return INDEX_NONE;
        const Node *nodes = mNodes.data();
        int i = mBuckets.data()[bucketOf(key)];
        while (i != INDEX_NONE && nodes[i].key != key)
            i = nodes[i].next;
        return i;
    }

    // Returns the link to the key's node, or the empty link at the end of the chain if the map doesn't contain the key.
    // The map must have buckets.
    int *findLink(const Key &key)
    {
        Node *nodes = mNodes.data();
        int *link = mBuckets.data() + bucketOf(key);
        while (*link != INDEX_NONE && nodes[*link].key != key)
            link = &nodes[*link].next;
        return link;
    }

    // Makes room for one more node. Must be called before findLink(), because making room may move the links.
    ZIRK_RESULT ensureCapacity()
    {
        ZIRK_ASSERT(mNodeCount != (int)INDEX_NONE, ZIRK_ERR_INTERNAL_FAULT);
        if (mNodeCount == mBuckets.count())
            ZIRK_TRY(rehash(std::max(2 * mNodeCount, 4)));
        return ZIRK_OK;
    }

    // Makes room for `hashSize` entries, and creates the same number of buckets. The free list must be empty.
    ZIRK_RESULT rehash(int hashSize)
    {
        ZIRK_ASSERT(hashSize > mBuckets.count(), ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_ASSERT(mNodes.count() == mBuckets.count(), ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_ASSERT(mFreeList == INDEX_NONE, ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_TRY(mNodes.reserve(hashSize));
        ZIRK_TRY(mBuckets.resize(hashSize));
        std::fill(mBuckets.begin(), mBuckets.end(), INDEX_NONE);
        // Links the nodes from the last to the first, so that each chain is in ascending order.
        for (int i = mNodes.count() - 1; i >= 0; --i)
        {
            int &firstNode = mBuckets.data()[bucketOf(mNodes.data()[i].key)];
            mNodes.data()[i].next = firstNode;
            firstNode = i;
        }
        return ZIRK_OK;
    }

    // Creates an entry, and writes the entry's index into `link`: the empty link at the end of the entry's chain.
    ZIRK_RESULT allocateNode(const Key &key, const Value &value, int &link)
    {
        int index = mFreeList;
        if (index != INDEX_NONE)
        {
            mFreeList = mNodes.data()[index].next;
            mNodes.data()[index] = {key, INDEX_NONE, value};
        }
        else
        {
            ZIRK_ASSERT(mNodes.count() < mNodes.capacity(), ZIRK_ERR_INTERNAL_FAULT);
            index = mNodes.count();
            ZIRK_TRY(mNodes.pushBack(Node{key, INDEX_NONE, value}));
        }
        link = index;
        ++mNodeCount;
        return ZIRK_OK;
    }

    // Removes the entry whose index is in `link`. `link` gets the index of the next entry in the chain.
    void removeNode(int &link)
    {
        const int index = link;
        Node &node = mNodes.data()[index];
        link = node.next;
        node.value = Value();
        node.next = mFreeList;
        mFreeList = index;
        --mNodeCount;
    }

    ZIRK_RESULT resetNodeList()
    {
        mFreeList = INDEX_NONE;
        mNodeCount = 0;
        return ZIRK_OK;
    }

    DynamicArray<int, Tracked> mBuckets; // index of the first node of each chain
    DynamicArray<Node, Tracked> mNodes;  // all entries, and the nodes of the free list
    int mFreeList = INDEX_NONE;          // index of the first node of the free list: the nodes of removed entries
    int mNodeCount = 0;                  // number of entries
};
