// A list that may change while a loop (`each`) runs over it. The loop also visits the items that are added meanwhile,
// and skips those that are removed. A removed item becomes a null pointer in the array. The null pointers are removed
// from time to time, when no loop runs.
//
//     class EventContainer : public SparseItem ...
#pragma once
#include "container/array.h"

// Base of the items. Stores the item's index, so an item can be in only one such list.
class SparseItem
{
    template <class T> friend class SparseArray;
    int mIndex = -1;
};

template <class T> class SparseArray
{
public:
    int count() const { return mCount; }
    bool isEmpty() const { return mCount == 0; }
    // Only compares the address, so the item may already be deleted.
    bool contains(const T *item) const { return std::find(mItems.begin(), mItems.end(), item) != mItems.end(); }

    ZIRK_RESULT add(T *item)
    {
        ZIRK_TRY(mItems.pushBack(item));
        indexOf(item) = mItems.count() - 1;
        ++mCount;
        return ZIRK_OK;
    }
    bool remove(T *item) // false if the item isn't in the list
    {
        const int index = std::exchange(indexOf(item), -1);
        if (index < 0)
            return false;
        mItems[index] = nullptr;
        --mCount;
        compact();
        return true;
    }
    template <class Step> void each(Step step) // calls `step` with each item
    {
        ++mActiveLoops;
        for (int i = 0; i < mItems.count(); ++i)
            if (T *item = mItems[i])
                step(item);
        --mActiveLoops;
        compact();
    }

private:
    static int &indexOf(T *item) { return static_cast<SparseItem *>(item)->mIndex; }
    // Removes the null pointers if there are more of them than items. So a removal is cheap on average.
    void compact()
    {
        if (mActiveLoops > 0 || mItems.count() <= 2 * mCount)
            return;
        int newCount = 0;
        for (T *item : mItems)
            if (item)
                mItems[indexOf(item) = newCount++] = item;
        mItems.resize(newCount);
    }

    DynamicArray<T *> mItems;
    int mCount = 0;       // number of items, without the null pointers
    int mActiveLoops = 0; // how many calls of `each` are running
};
