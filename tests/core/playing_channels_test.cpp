// The list of playing channels, which is sorted by importance.
#include "core/playingchannels.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <vector>

// Compares the list with a plain vector that is sorted with std::stable_sort.
TEST(PlayingChannels, StaySortedWhileChannelsStartAndStop)
{
    constexpr int kChannels = 50;
    PlayingChannels playing;
    ASSERT_EQ(playing.init(kChannels), ZIRK_OK);
    std::vector<int> expected;
    std::map<int, uint32_t> keys;
    std::mt19937 random(1);
    for (int step = 0; step < 20000; ++step)
    {
        const int channel = int(random() % kChannels);
        const auto found = std::find(expected.begin(), expected.end(), channel);
        if (random() % 40 == 0)
        {
            playing.sort();
            std::stable_sort(expected.begin(), expected.end(), [&](int a, int b) { return keys[a] < keys[b]; });
        }
        else if (found == expected.end())
        {
            playing.add(channel);
            expected.push_back(channel);
            keys[channel] = PlayingChannels::kLastKey;
        }
        else if (random() % 2)
        {
            playing.remove(channel);
            expected.erase(found);
        }
        else
        {
            keys[channel] =
                random() % 4 ? random() % 2570257 : 10000; // any key below kLastKey, or one that many channels share
            playing.setKey(channel, keys[channel]);
        }
        std::vector<int> listed;
        for (const int each : playing)
            listed.push_back(each);
        ASSERT_EQ(listed, expected) << step;
        // If several channels have the highest key, the one that was added last is the least important.
        const auto leastImportant =
            std::max_element(expected.rbegin(), expected.rend(), [&](int a, int b) { return keys[a] < keys[b]; });
        ASSERT_EQ(playing.leastImportant(), expected.empty() ? -1 : *leastImportant) << step;
    }
}
