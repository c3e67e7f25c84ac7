// Duration and seeds of stress tests. Tests with threads or random input take one or two seconds. Two environment
// variables change this: ZIRK_STRESS_SECONDS lets the tests run longer, and ZIRK_STRESS_SEED sets their first seed.
#pragma once
#include <chrono>
#include <cstdlib>
#include <gtest/gtest.h>

// Returns ZIRK_STRESS_SECONDS, or `usualSeconds` if that variable isn't set.
inline std::chrono::seconds stressTime(int usualSeconds)
{
    const char *const variable = getenv("ZIRK_STRESS_SECONDS");
    return std::chrono::seconds(variable ? atoi(variable) : usualSeconds);
}

// The seeds for a loop: always the first `usualCount` ones, and then more until ZIRK_STRESS_SECONDS have passed. The
// loop ends early when a test fails.
//
//     for (const int seed : Seeds(10))
class Seeds
{
public:
    explicit Seeds(int usualCount) : mFirstSeed(firstSeed()), mEndOfUsualSeeds(mFirstSeed + usualCount) {}

    struct End
    {
    };
    struct Iterator
    {
        const Seeds &seeds;
        int seed;

        int operator*() const { return seed; }
        void operator++() { ++seed; }
        bool operator!=(End) const { return !testing::Test::HasFailure() && seeds.hasMore(seed); }
    };
    Iterator begin() const { return {*this, mFirstSeed}; }
    End end() const { return {}; }

private:
    static int firstSeed()
    {
        const char *const variable = getenv("ZIRK_STRESS_SEED");
        return variable ? atoi(variable) : 0;
    }
    bool hasMore(int seed) const { return seed < mEndOfUsualSeeds || std::chrono::steady_clock::now() < mEndTime; }

    const std::chrono::steady_clock::time_point mEndTime = std::chrono::steady_clock::now() + stressTime(0);
    const int mFirstSeed;
    const int mEndOfUsualSeeds;
};
