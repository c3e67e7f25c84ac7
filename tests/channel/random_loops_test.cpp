// Loops, modes and positions change while a sound plays. Each frame and each sync point must be the one that a simple
// walk through the sound, frame by frame, gives.
#include "support/offline_engine.h"
#include "support/stress.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace
{
constexpr int kBlock = 512;

// A model that plays a sound at the mixer's rate, frame by frame.
struct Walk
{
    int length;
    std::vector<int> points; // sync points in ascending order
    ZIRK_MODE mode = ZIRK_LOOP_OFF;
    int start = 0, end = 0, count = -1, at = 0;
    bool playsBackwards = false, hasReversed = false; // after the latter it repeats the last frame
    std::vector<int> passed = {};

    bool loops() const { return mode != ZIRK_LOOP_OFF && count != 0; }
    void reverse(int mirrored)
    {
        at = std::clamp(mirrored, start, end);
        playsBackwards = !playsBackwards;
        hasReversed = at == end;
    }
    void loopBackFrom(int behind)
    {
        if (mode == ZIRK_LOOP_BIDIRECTIONAL)
            return reverse(2 * end - behind);
        at = start + (behind - start) % (end - start);
        count -= count > 0;
    }
    // Returns the frame that is heard now, or `length` when the sound has ended.
    int next()
    {
        if (loops() && !playsBackwards && at >= end) // enters the loop from behind it
            loopBackFrom(at);
        if (at >= length && !hasReversed)
            return length;
        const int heard = at - std::exchange(hasReversed, false);
        if (const auto point = std::find(points.begin(), points.end(), at); heard == at && point != points.end())
            passed.push_back(int(point - points.begin()));
        const bool isInLoop = loops() && (!playsBackwards || at >= start);
        at += playsBackwards ? -1 : 1;
        if (isInLoop && playsBackwards && at < start)
            reverse(2 * start - at);
        else if (isInLoop && !playsBackwards && at == end)
            loopBackFrom(at);
        else if (at < 0)
            at = length;
        return heard;
    }
};

std::vector<int> gSyncPoints;
ZIRK_RESULT onSyncPoint(ZIRK_CHANNELCONTROL *, ZIRK_CHANNELCONTROL_TYPE, ZIRK_CHANNELCONTROL_CALLBACK_TYPE type,
                        void *index, void *)
{
    if (type == ZIRK_CHANNELCONTROL_CALLBACK_SYNCPOINT)
        gSyncPoints.push_back(int(intptr_t(index)));
    return ZIRK_OK;
}
} // namespace

TEST(RandomLoops, FramesAndSyncPointsMatchASimpleWalk)
{
    for (const int seed : Seeds(60))
    {
        SCOPED_TRACE(seed);
        std::mt19937 random{unsigned(seed)};
        const auto below = [&](int end) { return int(random() % unsigned(end)); };
        Walk walk{.length = 20000 + below(40000), .points = {}};
        const Samples data = count(walk.length); // streams read the host's memory while they play
        const Signal signal = stereo(data, data);
        OfflineEngine engine{{.flags = ZIRK_INIT_STREAM_FROM_UPDATE | ZIRK_INIT_VOL0_VIRTUAL}};
        const bool isStream = seed % 2;
        ZIRK::Sound *sound = engine.sound(signal, 48000, ZIRK_LOOP_OFF | (isStream ? ZIRK_CREATESTREAM : 0));
        for (int offset = below(4000); offset < walk.length; offset += 1 + below(4000))
        {
            walk.points.push_back(offset);
            ASSERT_EQ(sound->addSyncPoint(unsigned(offset), ZIRK_TIMEUNIT_PCM, nullptr, nullptr), ZIRK_OK);
        }
        walk.end = walk.length;
        gSyncPoints.clear();
        ZIRK::Channel *channel = engine.playPaused(sound);
        channel->setCallback(onSyncPoint);
        channel->setPaused(false);

        std::string calls;
        int unsure = 0; // number of blocks with a level change, which aren't compared
        bool isLoud = true;
        for (int block = 0; block < 300 && (walk.at < walk.length || walk.hasReversed); ++block)
        {
            const int call = walk.hasReversed ? -1 : below(30), a = below(walk.length - 4 * kBlock),
                      length = 4 * kBlock + below(20000);
            const auto log = [&](const char *name, int value)
            { calls += std::to_string(block) + " " + name + " " + std::to_string(value) + ", "; };
            if (call == 0)
            {
                walk.start = a;
                walk.end = std::min(a + length, walk.length);
                log("loop from", walk.start);
                log("to", walk.end);
                ASSERT_EQ(channel->setLoopPoints(unsigned(walk.start), ZIRK_TIMEUNIT_PCM, unsigned(walk.end - 1),
                                                 ZIRK_TIMEUNIT_PCM),
                          ZIRK_OK);
            }
            else if (call == 1)
            {
                walk.mode = std::array{ZIRK_LOOP_OFF, ZIRK_LOOP_NORMAL, ZIRK_LOOP_BIDIRECTIONAL}[below(3 - isStream)];
                walk.playsBackwards &= walk.mode == ZIRK_LOOP_BIDIRECTIONAL;
                log("mode", int(walk.mode));
                ASSERT_EQ(channel->setMode(walk.mode), ZIRK_OK);
            }
            else if (call == 2)
            {
                walk.count = below(4) - 1;
                log("count", walk.count);
                ASSERT_EQ(channel->setLoopCount(walk.count), ZIRK_OK);
            }
            else if (call == 3)
            {
                isLoud = !isLoud;
                unsure = 3;
                log("volume", isLoud);
                ASSERT_EQ(channel->setVolume(isLoud), ZIRK_OK);
            }
            SCOPED_TRACE(calls);
            // This update reports what the block before it has played.
            const Samples out = engine.renderBlocks(1).left();
            ASSERT_EQ(gSyncPoints, walk.passed);
            for (const float heard : out)
            {
                const int frame = walk.next();
                const float expected = isLoud && frame < walk.length ? data[size_t(frame)] : 0;
                if (unsure <= 0)
                {
                    ASSERT_NEAR(heard, expected, 1e-6f) << "block " << block << ", frame " << frame;
                }
            }
            --unsure;
        }
    }
}
