// Reference counts for objects that are still in use when their owner deletes them. The owner and each SharedPtr count
// as one reference; whoever drops the last reference deletes the object.
//
//     struct Thing : RefCounted { ... };
//     const SharedPtr<Thing> mThing{thing}; // in each object that uses the thing
//     deleteWhenUnused(thing);              // the owner calls this instead of delete
#pragma once
#include "runtime/memory.h"

#include <atomic>

class RefCounted
{
public:
    bool isInUse() const { return mReferenceCount > 1; } // by others than its owner

private:
    template <class Object> friend class SharedPtr;
    template <class Object> friend void deleteWhenUnused(Object *object);
    mutable std::atomic<int> mReferenceCount = 1;
};

template <class Object> void deleteWhenUnused(Object *object)
{
    if (object->mReferenceCount.fetch_sub(1, std::memory_order_acq_rel) == 1)
        PoolDelete()(const_cast<std::remove_const_t<Object> *>(object));
}

template <class Object> class SharedPtr
{
public:
    SharedPtr(Object *object = nullptr) : mObject(object)
    {
        if (mObject)
            mObject->mReferenceCount.fetch_add(1, std::memory_order_relaxed);
    }
    SharedPtr(const SharedPtr &other) : SharedPtr(other.mObject) {}
    SharedPtr &operator=(SharedPtr other)
    {
        std::swap(mObject, other.mObject);
        return *this;
    }
    ~SharedPtr()
    {
        if (mObject)
            deleteWhenUnused(mObject);
    }

    Object *operator->() const { return mObject; }
    operator Object *() const { return mObject; }

private:
    Object *mObject;
};
