// A list that may change while it is being iterated: added items are visited by the same iteration, removed ones are
// skipped. Removed items leave gaps, which are closed from time to time while no iteration runs.
//
//     class EventContainer : public SparseItem ...
#pragma once
#include "container/array.h"

// Base of the items. Stores the item's index, so an item can be in only one such list.
class SparseItem
{
    template <class T> friend class SparseArray;
    int mPlace = -1;
};

template <class T> class SparseArray
{
public:
    int count() const { return mCount; }
    bool isEmpty() const { return mCount == 0; }
    // Doesn't access the item, which may have been deleted.
    bool contains(const T *item) const { return std::find(mItems.begin(), mItems.end(), item) != mItems.end(); }

    ZIRK_RESULT add(T *item)
    {
        ZIRK_TRY(mItems.pushBack(item));
        placeOf(item) = mItems.count() - 1;
        ++mCount;
        return ZIRK_OK;
    }
    bool remove(T *item) // false if the item isn't in the list
    {
        const int place = std::exchange(placeOf(item), -1);
        if (place < 0)
            return false;
        mItems[place] = nullptr;
        --mCount;
        compact();
        return true;
    }
    template <class Step> void each(Step step)
    {
        ++mWalks;
        for (int i = 0; i < mItems.count(); ++i)
            if (T *item = mItems[i])
                step(item);
        --mWalks;
        compact();
    }

private:
    static int &placeOf(T *item) { return static_cast<SparseItem *>(item)->mPlace; }
    void compact()
    {
        // Closes the gaps only when they outnumber the items, so that a removal is cheap on average.
        if (mWalks > 0 || mItems.count() <= 2 * mCount)
            return;
        int count = 0;
        for (T *item : mItems)
            if (item)
                mItems[placeOf(item) = count++] = item;
        mItems.resize(count);
    }

    DynamicArray<T *> mItems;
    int mCount = 0;
    int mWalks = 0;
};
