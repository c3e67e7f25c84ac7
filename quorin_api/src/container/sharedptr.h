// Reference counts for objects that may still be in use when their owner doesn't need them any more. The owner has one
// reference, and each SharedPtr has one. When the last reference is removed, the object is deleted.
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
    bool isInUse() const { return mReferenceCount > 1; } // whether a SharedPtr to this object exists
    // For code that can't keep a SharedPtr. `deleteWhenUnused` removes the reference.
    void addReference() const { mReferenceCount.fetch_add(1, std::memory_order_relaxed); }

private:
    template <class Object> friend void deleteWhenUnused(Object *object);
    mutable std::atomic<int> mReferenceCount = 1;
};

// Removes a reference, and deletes the object if it was the last one.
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
            mObject->addReference();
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
