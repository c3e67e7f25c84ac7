// Writes a result to an out-parameter. Does nothing if the host has passed a null pointer.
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
