// A chained hash map for identifiers and numbers. All entries stand in one array and are linked by index, so a lookup
// touches one bucket and one short chain, and memory is allocated only when the map doubles in size.
//
//     Map<ZIRK_GUID, Model *> models;
//     ZIRK_TRY(models.insert(model->mID, model));
//     Model *found = models.get(id);
//     for (auto each = models.begin(); each.isValid(); each.advance())
//         use(each->key, each->value);
#pragma once
#include "container/array.h"
#include "runtime/guid.h"

constexpr int INDEX_NONE = -1;

inline uint32_t keyHash(const ZIRK_GUID &key)
{
    uint64_t half[2];
    std::memcpy(half, &key, sizeof(half));
    const uint64_t mixed = half[0] ^ half[1];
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

// A place in a map. It stays valid as long as the map is only read, or changed only through this iterator.
template <class MapType> struct MapIterator
{
    MapType *mMap = nullptr;
    int mBucketIndex = INDEX_NONE;
    int mPreviousIndex = INDEX_NONE; // the node before this one in its chain
    int mNodeIndex = INDEX_NONE;

    bool isValid() const { return mNodeIndex != INDEX_NONE; }
    auto *operator->() const { return mMap->getPointerToValue(mBucketIndex, mNodeIndex); }

    void advance()
    {
        const MapIterator before = *this;
        mMap->advance(mBucketIndex, mNodeIndex);
        mPreviousIndex = mBucketIndex == before.mBucketIndex ? before.mNodeIndex : INDEX_NONE;
    }

    ZIRK_RESULT removeAndAdvance()
    {
        ZIRK_ASSERT(isValid(), ZIRK_ERR_INTERNAL_FAULT);
        int bucket = mBucketIndex;
        int node = mNodeIndex;
        mMap->advance(bucket, node);
        int *listPtr =
            mPreviousIndex != INDEX_NONE ? &mMap->mNodes[mPreviousIndex].next : &mMap->mBuckets[mBucketIndex];
        ZIRK_ASSERT(*listPtr == mNodeIndex, ZIRK_ERR_INTERNAL_FAULT);
        mMap->removeNode(*listPtr);
        if (bucket != mBucketIndex)
            mPreviousIndex = INDEX_NONE;
        mBucketIndex = bucket;
        mNodeIndex = node;
        return ZIRK_OK;
    }
};

template <class Key, class Value, bool Tracked = true> class Map
{
public:
    struct Node
    {
        Key key;
        int next; // in the chain, or in the free list
        Value value;
    };
    using Iterator = MapIterator<Map>;
    friend Iterator;

    int count() const { return mNodeCount; }
    bool isEmpty() const { return mNodeCount == 0; }

    // Zero when the key is absent.
    Value get(const Key &key) const
    {
        const int node = findNode(key);
        return node == INDEX_NONE ? Value() : mNodes.data()[node].value;
    }
    bool contains(const Key &key) const { return findNode(key) != INDEX_NONE; }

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

    // The key must be new: otherwise this fails, and the old value stays.
    ZIRK_RESULT insert(Key key, Value value)
    {
        ZIRK_TRY(ensureCapacity());
        int *link = findLink(key);
        ZIRK_ASSERT_TEXT(*link == INDEX_NONE, "0", ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_TRY(allocateNode(key, value, *link));
        return ZIRK_OK;
    }
    // Inserts the key, or replaces its value if the key is present.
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
    // If the key is present, its value stays, and `existing` gets that value. Otherwise inserts `value`, and `existing`
    // gets zero.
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

    // Does nothing when the key is absent.
    ZIRK_RESULT remove(const Key &key)
    {
        if (mNodeCount == 0)
            return ZIRK_OK;
        int *link = findLink(key);
        if (*link != INDEX_NONE)
            removeNode(*link);
        return ZIRK_OK;
    }
    // Moves an entry to another map.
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

    // Removes every entry and gives the memory back.
    ZIRK_RESULT clear()
    {
        ZIRK_TRY(mBuckets.clear());
        ZIRK_TRY(mNodes.clear());
        return forgetNodes();
    }
    // Removes every entry and keeps the memory.
    ZIRK_RESULT removeAll()
    {
        ZIRK_TRY(mBuckets.resize(0));
        ZIRK_TRY(mNodes.resize(0));
        return forgetNodes();
    }
    // Gives the memory back if no entry is left.
    ZIRK_RESULT shrink()
    {
        if (mNodeCount == 0)
            ZIRK_TRY(clear());
        return ZIRK_OK;
    }
    // Creates the buckets of a map that has none yet. `hashSize` is a power of two.
    ZIRK_RESULT reserve(int hashSize)
    {
        ZIRK_ASSERT(mBuckets.count() == 0, ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_TRY(rehash(hashSize));
        return ZIRK_OK;
    }

    // The order is by bucket, and within a bucket the order in which the entries were linked.
    Iterator begin()
    {
        Iterator first{this};
        first.advance();
        return first;
    }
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

    // The link that leads to the key's node, or the empty link at the end of the key's chain. The map must have
    // buckets.
    int *findLink(const Key &key)
    {
        Node *nodes = mNodes.data();
        int *link = mBuckets.data() + bucketOf(key);
        while (*link != INDEX_NONE && nodes[*link].key != key)
            link = &nodes[*link].next;
        return link;
    }

    // Called before every insertion: makes room for one more node, so that links stay where findLink() finds them.
    ZIRK_RESULT ensureCapacity()
    {
        ZIRK_ASSERT(mNodeCount != (int)INDEX_NONE, ZIRK_ERR_INTERNAL_FAULT);
        if (mNodeCount == mBuckets.count())
            ZIRK_TRY(rehash(std::max(2 * mNodeCount, 4)));
        return ZIRK_OK;
    }

    ZIRK_RESULT rehash(int hashSize)
    {
        ZIRK_ASSERT(hashSize > mBuckets.count(), ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_ASSERT(mNodes.count() == mBuckets.count(), ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_ASSERT(mFreeList == INDEX_NONE, ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_TRY(mNodes.reserve(hashSize));
        ZIRK_TRY(mBuckets.resize(hashSize));
        std::fill(mBuckets.begin(), mBuckets.end(), INDEX_NONE);
        for (int i = mNodes.count() - 1; i >= 0; --i) // from the last, so that each chain ascends
        {
            int &head = mBuckets.data()[bucketOf(mNodes.data()[i].key)];
            mNodes.data()[i].next = head;
            head = i;
        }
        return ZIRK_OK;
    }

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

    ZIRK_RESULT forgetNodes()
    {
        mFreeList = INDEX_NONE;
        mNodeCount = 0;
        return ZIRK_OK;
    }

    DynamicArray<int, Tracked> mBuckets; // the first node of each chain
    DynamicArray<Node, Tracked> mNodes;
    int mFreeList = INDEX_NONE;
    int mNodeCount = 0;
};
