// A list of objects that may come and go while it is walked: what comes is visited by the same walk, what goes is
// skipped. The places of those that went are closed when nobody walks.
#pragma once
#include "container/array.h"

template <class T> class SparseArray
{
public:
    int count() const { return mCount; }
    bool isEmpty() const { return mCount == 0; }
    bool contains(const T *item) const { return std::find(mItems.begin(), mItems.end(), item) != mItems.end(); }

    ZIRK_RESULT add(T *item)
    {
        ZIRK_TRY(mItems.pushBack(item));
        ++mCount;
        return ZIRK_OK;
    }
    void remove(const T *item)
    {
        const auto place = std::find(mItems.begin(), mItems.end(), item);
        if (place == mItems.end())
            return;
        *place = nullptr;
        --mCount;
        if (mWalks == 0)
            compact();
    }
    template <class Step> void each(Step step)
    {
        ++mWalks;
        for (int i = 0; i < mItems.count(); ++i)
            if (T *item = mItems[i])
                step(item);
        if (--mWalks == 0)
            compact();
    }

private:
    void compact()
    {
        const auto end = std::remove(mItems.begin(), mItems.end(), nullptr);
        mItems.resize(int(end - mItems.begin()));
    }

    DynamicArray<T *> mItems;
    int mCount = 0;
    int mWalks = 0;
};
