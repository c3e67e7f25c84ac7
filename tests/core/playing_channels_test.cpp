// The list of playing channels, which is sorted by importance.
#include "core/playingchannels.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <vector>

// Starts and stops random channels, changes their sort keys, and sorts from time to time. Does the same to a plain
// vector, which is sorted with std::stable_sort.
TEST(PlayingChannels, HaveTheSameOrderAsAVectorThatIsSortedByKey)
{
    constexpr int kChannelCount = 50;
    PlayingChannels playing;
    ASSERT_EQ(playing.init(kChannelCount), ZIRK_OK);
    std::vector<int> expectedOrder;
    std::map<int, uint32_t> sortKeys;
    std::mt19937 random(1);
    for (int step = 0; step < 20000; ++step)
    {
        const int channel = int(random() % kChannelCount);
        const auto placeInOrder = std::find(expectedOrder.begin(), expectedOrder.end(), channel);
        if (random() % 40 == 0)
        {
            playing.sort();
            std::stable_sort(expectedOrder.begin(), expectedOrder.end(),
                             [&](int a, int b) { return sortKeys[a] < sortKeys[b]; });
        }
        else if (placeInOrder == expectedOrder.end())
        {
            playing.add(channel);
            expectedOrder.push_back(channel);
            sortKeys[channel] = PlayingChannels::kLastKey;
        }
        else if (random() % 2)
        {
            playing.remove(channel);
            expectedOrder.erase(placeInOrder);
        }
        else
        {
            // One key in four is 10000, so that several channels have the same key. The others are random: the engine's
            // keys for playing channels go from 0 to 2570256.
            sortKeys[channel] = random() % 4 ? random() % 2570257 : 10000;
            playing.setKey(channel, sortKeys[channel]);
        }
        std::vector<int> listedOrder;
        for (const int each : playing)
            listedOrder.push_back(each);
        ASSERT_EQ(listedOrder, expectedOrder) << step;
        // If several channels have the highest key, the one that was added last is the least important.
        const auto leastImportant = std::max_element(expectedOrder.rbegin(), expectedOrder.rend(),
                                                     [&](int a, int b) { return sortKeys[a] < sortKeys[b]; });
        ASSERT_EQ(playing.leastImportant(), expectedOrder.empty() ? -1 : *leastImportant) << step;
    }
}
