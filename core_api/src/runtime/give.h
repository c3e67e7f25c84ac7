// Results that a host may not want: those that it gave no address for are left out.
//
//     give(minDistance, mMinDistance);
//     give(maxDistance, mMaxDistance);
#pragma once
#include <type_traits>

template <class T> void give(T *out, const std::type_identity_t<T> &value)
{
    if (out)
        *out = value;
}
