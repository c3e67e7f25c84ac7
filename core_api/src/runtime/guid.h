// Comparison of GUIDs.
#pragma once
#include "zirk_common.h"

#include <cstring>

inline bool operator==(const ZIRK_GUID &a, const ZIRK_GUID &b)
{
    // Comparing raw bytes works because a GUID's fields leave no padding.
    return std::memcmp(&a, &b, sizeof a) == 0;
}
