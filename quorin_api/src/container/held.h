// Reference counts for objects that their owner may give up while others still use them: the last user deletes them.
//
//     struct Thing : Holdable { ... };
//     const Held<Thing> mUsed{&thing}; // in whatever uses one
//     giveUp(thing);                   // by its owner, in place of a delete
#pragma once
#include "runtime/memory.h"

#include <atomic>

class Holdable
{
public:
    bool isHeld() const { return mHolders > 1; } // by users other than its owner

private:
    template <class Object> friend class Held;
    template <class Object> friend void giveUp(Object *object);
    mutable std::atomic<int> mHolders = 1;
};

template <class Object> void giveUp(Object *object)
{
    if (object->mHolders.fetch_sub(1, std::memory_order_acq_rel) == 1)
        PoolDelete()(const_cast<std::remove_const_t<Object> *>(object));
}

// Null holds nothing.
template <class Object> class Held
{
public:
    Held(Object *object = nullptr) : mObject(object)
    {
        if (mObject)
            mObject->mHolders.fetch_add(1, std::memory_order_relaxed);
    }
    Held(const Held &other) : Held(other.mObject) {}
    Held &operator=(Held other)
    {
        std::swap(mObject, other.mObject);
        return *this;
    }
    ~Held()
    {
        if (mObject)
            giveUp(mObject);
    }

    Object *operator->() const { return mObject; }
    operator Object *() const { return mObject; }

private:
    Object *mObject;
};
