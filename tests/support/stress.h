// Duration and seeds of stress tests. Tests with threads or random input last a second or two. In the environment,
// ZIRK_STRESS_SECONDS lets them run longer, and ZIRK_STRESS_SEED sets their first seed.
#pragma once
#include <chrono>
#include <cstdlib>
#include <gtest/gtest.h>

inline std::chrono::seconds stressTime(int usualSeconds)
{
    const char *const variable = getenv("ZIRK_STRESS_SECONDS");
    return std::chrono::seconds(variable ? atoi(variable) : usualSeconds);
}

// Returns the first `usual` seeds, and then new seeds until the time is up or a test has failed:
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
