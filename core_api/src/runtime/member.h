// Makes getters and setters from members, for API functions that only read or write a member. So the implementing class
// needs no methods for them:
//
//     call<getMember<&SoundGroupI::mVolume>>(this, volume)
#pragma once
#include "runtime/relaxed.h"
#include "zirk_common.h"

template <class Member> struct MemberOf;
template <class Owner, class Kept> struct MemberOf<Kept Owner::*>
{
    using Object = Owner;
    using Value = Kept;
};
template <class Owner, class Kept> struct MemberOf<Relaxed<Kept> Owner::*>
{
    using Object = Owner;
    using Value = Kept;
};

template <auto Member, class Of = MemberOf<decltype(Member)>>
ZIRK_RESULT getMember(typename Of::Object &object, typename Of::Value &value)
{
    value = object.*Member;
    return ZIRK_OK;
}
template <auto Member, class Of = MemberOf<decltype(Member)>>
ZIRK_RESULT setMember(typename Of::Object &object, typename Of::Value value)
{
    object.*Member = value;
    return ZIRK_OK;
}
