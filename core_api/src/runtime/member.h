// Makes getters and setters from members, for API functions that only read or write a member. So the implementing class
// needs no methods for them:
//
//     call<getMember<&SoundGroupI::mVolume>>(this, volume)
#pragma once
#include "runtime/relaxed.h"
#include "zirk_common.h"

// The types of a pointer to a member: the class that contains the member, and the type of its value. The value of a
// Relaxed<T> member is a T.
template <class Member> struct MemberTypes;
template <class Owner, class T> struct MemberTypes<T Owner::*>
{
    using Object = Owner;
    using Value = T;
};
template <class Owner, class T> struct MemberTypes<Relaxed<T> Owner::*>
{
    using Object = Owner;
    using Value = T;
};

template <auto Member, class Types = MemberTypes<decltype(Member)>>
ZIRK_RESULT getMember(typename Types::Object &object, typename Types::Value &value)
{
    value = object.*Member;
    return ZIRK_OK;
}
template <auto Member, class Types = MemberTypes<decltype(Member)>>
ZIRK_RESULT setMember(typename Types::Object &object, typename Types::Value value)
{
    object.*Member = value;
    return ZIRK_OK;
}
