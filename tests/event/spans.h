// Starts an event, and finds out when its sounds are heard.
#pragma once
#include "support/event_runtime.h"

#include <gtest/gtest.h>

// The first frame of a sound, and the frame after its last one.
using Span = std::pair<int, int>;
// Returns all spans in which the samples are not 0.
inline std::vector<Span> spansIn(const Samples &samples)
{
    std::vector<Span> spans;
    for (int i = 0; i < int(samples.size()); ++i)
        if (samples[i] != 0)
        {
            if (spans.empty() || spans.back().second != i)
                spans.push_back({i, i});
            spans.back().second = i + 1;
        }
    return spans;
}

// Creates an instance of the event and starts it.
inline ZIRK::Quorin::EventInstance *start(EventRuntime &runtime, uint32_t event = 100)
{
    ZIRK::Quorin::EventInstance *instance = runtime.create(event);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    return instance;
}
