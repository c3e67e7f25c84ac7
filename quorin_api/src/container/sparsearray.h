// A list of objects that may come and go while it is walked: what comes is visited by the same walk, what goes is
// skipped. The places of those that went are closed now and then, while nobody walks.
//
//     class EventContainer : public SparseItem ...
#pragma once
#include "container/array.h"

// Knows its place in the one list that it is in.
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
    // Asks nothing of the item, which may have gone.
    bool contains(const T *item) const { return std::find(mItems.begin(), mItems.end(), item) != mItems.end(); }

    ZIRK_RESULT add(T *item)
    {
        ZIRK_TRY(mItems.pushBack(item));
        placeOf(item) = mItems.count() - 1;
        ++mCount;
        return ZIRK_OK;
    }
    bool remove(T *item) // false: it was not there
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
        if (mWalks > 0 || mItems.count() <= 2 * mCount) // so that each removal costs little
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
