// Banks that share what they bring, as they come and go.
#include "support/event_runtime.h"

#include <cmath>
#include <gtest/gtest.h>

namespace
{
const float kSide = std::sqrt(0.5f); // of a mono sound, on each speaker

// A tone that a curve and an envelope take to half of its level.
EventBank bankWithTone(uint32_t number)
{
    constexpr float kHalf = -6.0206f / 2;
    EventBank bank;
    bank.bankID = number;
    EventItem event{.number = 100};
    const uint32_t track = event.masterTrack();
    const uint32_t curve = bank.curve(track, 0, {{0, kHalf}, {1, kHalf}});
    const uint32_t envelope = bank.envelope(track, 0, kHalf, kHalf, kHalf, 0, 0, 0, 0, kHalf);
    event.trackProperties = {{.index = 0, .curves = {curve}, .modulators = {envelope}}};
    event.parameters = {bank.parameter({.name = "Power"}, {curve})};
    event.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 4800)), event, {.loopCount = -1}), 0, 480000}};
    bank.add(event);
    return bank;
}
} // namespace

// They should have been made together. Then each of them has all that its events need.
TEST(Banks, ThatMissHalfOfAnEventGetItFromOneThatGoes)
{
    for (const std::vector<const char *> &missing :
         {std::vector<const char *>{}, {"WAIS", "TLNS"}, {"CTRS", "CRVS", "MODS"}, {"PMLS", "PRMS"}})
    {
        EventRuntime runtime;
        EventBank half = bankWithTone(2);
        for (const char *list : missing)
            half.lists[list].clear();
        ZIRK::Quorin::Bank *whole = runtime.load(bankWithTone(1)), *other = runtime.load(half);
        ZIRK::Quorin::EventInstance *playing = runtime.create(100);
        EXPECT_EQ(playing->start(), ZIRK_OK);
        runtime.renderBlocks(10);
        EXPECT_EQ(whole->unload(), ZIRK_OK); // with the sound, which lies in its memory
        EXPECT_EQ(playing->setParameterByName("Power", 1), ZIRK_OK);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        EXPECT_NEAR(runtime.renderBlocks(20).left().back(), 0.25f * kSide, 1e-3f);
        EXPECT_EQ(other->unload(), ZIRK_OK);
        runtime.renderBlocks(1);
        EXPECT_FALSE(playing->isValid());
    }
}
