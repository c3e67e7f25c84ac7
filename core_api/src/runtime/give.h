// Writes a result to an out-parameter that the host may leave out: a null address is ignored.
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
