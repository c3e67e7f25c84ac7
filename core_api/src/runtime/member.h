// Getters and setters for members that an object only stores. The exported methods of both layers name the member, so
// that the class needs no methods of its own:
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
