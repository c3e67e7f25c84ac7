// Tests of threads last a second or two; ZIRK_STRESS_SECONDS in the environment gives them a longer look.
#pragma once
#include <chrono>
#include <cstdlib>

inline std::chrono::seconds stressTime(int usualSeconds)
{
    const char *const wanted = getenv("ZIRK_STRESS_SECONDS");
    return std::chrono::seconds(wanted ? atoi(wanted) : usualSeconds);
}
