// Loops, modes and positions change while a sound plays. Each frame and each sync point must match a simple model that
// plays the sound frame by frame.
#include "support/offline_engine.h"
#include "support/stress.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace
{
constexpr unsigned kBlock = 512; // the shortest length of a mixer block

// Plays a sound at the mixer's rate, frame by frame.
struct LoopModel
{
    int length;              // of the sound, in frames
    std::vector<int> points; // frames of the sync points, in ascending order
    ZIRK_MODE mode = ZIRK_LOOP_OFF;
    int start = 0,      // first frame of the loop
        end = 0,        // the frame after the last one of the loop
        loopCount = -1, // how often the loop will still start again; -1: without end
        position = 0;   // the frame that will be heard next
    // `hasReversed`: the sound has just reached the end of a bidirectional loop, so `position` is `end`. At this
    // position, the last frame of the loop is heard. So this frame is heard three times in a row: just before the end,
    // at the end, and on the way back.
    bool playsBackwards = false, hasReversed = false;
    std::vector<int> passedPoints = {}; // indexes of the sync points that were heard

    bool isLooping() const { return mode != ZIRK_LOOP_OFF && loopCount != 0; }
    // Continues in the loop when `position` has left it, or when a sound that plays backwards has passed frame 0.
    void continueInLoop()
    {
        if (mode == ZIRK_LOOP_BIDIRECTIONAL)
        {
            position = std::clamp(2 * (playsBackwards ? start : end) - position, start, end);
            playsBackwards = !playsBackwards;
            hasReversed = position == end;
            return;
        }
        const int loopLength = end - start;
        position = start + ((position - start) % loopLength + loopLength) % loopLength;
        loopCount -= loopCount > 0;
    }
    // Returns the frame that is heard now, or `length` when the sound has ended.
    int playFrame()
    {
        if (isLooping() && !playsBackwards && position >= end) // the loop has changed and ends before `position`
            continueInLoop();
        if (position >= length && !hasReversed)
            return length;
        const int heardFrame = position - std::exchange(hasReversed, false);
        if (const auto point = std::find(points.begin(), points.end(), position);
            heardFrame == position && point != points.end())
            passedPoints.push_back(int(point - points.begin()));
        const bool isInLoop = isLooping() && (!playsBackwards || position >= start);
        position += playsBackwards ? -1 : 1;
        // Backwards, a sound that was before the loop plays down to frame 0, and then continues in the loop.
        if (isLooping() && (playsBackwards ? position < (isInLoop ? start : 0) : position == end))
            continueInLoop();
        else if (position < 0)
            position = length;
        return heardFrame;
    }
};

std::vector<int> gReportedPoints;
ZIRK_RESULT addReportedPoint(ZIRK_CHANNELCONTROL *, ZIRK_CHANNELCONTROL_TYPE, ZIRK_CHANNELCONTROL_CALLBACK_TYPE type,
                             void *index, void *)
{
    if (type == ZIRK_CHANNELCONTROL_CALLBACK_SYNCPOINT)
        gReportedPoints.push_back(int(intptr_t(index)));
    return ZIRK_OK;
}
} // namespace

TEST(RandomLoops, FramesAndSyncPointsMatchASimpleModel)
{
    for (const int seed : Seeds(60))
    {
        SCOPED_TRACE(seed);
        std::mt19937 random{unsigned(seed)};
        const auto randomBelow = [&](int end) { return int(random() % unsigned(end)); };
        LoopModel model{.length = 20000 + randomBelow(40000), .points = {}};
        const Samples data = count(model.length);
        const Signal signal = stereo(data, data); // a stream reads this memory while it plays
        // In long blocks, a short loop starts again several times between two updates.
        OfflineEngine engine{
            {.blockLength = kBlock << (seed % 5), .flags = ZIRK_INIT_STREAM_FROM_UPDATE | ZIRK_INIT_VOL0_VIRTUAL}};
        const bool isStream = seed % 2;
        ZIRK::Sound *sound = engine.sound(signal, 48000, ZIRK_LOOP_OFF | (isStream ? ZIRK_CREATESTREAM : 0));
        for (int offset = randomBelow(4000); offset < model.length; offset += 1 + randomBelow(4000))
        {
            model.points.push_back(offset);
            ASSERT_EQ(sound->addSyncPoint(unsigned(offset), ZIRK_TIMEUNIT_PCM, nullptr, nullptr), ZIRK_OK);
        }
        model.end = model.length;
        gReportedPoints.clear();
        ZIRK::Channel *channel = engine.playPaused(sound);
        channel->setCallback(addReportedPoint);
        channel->setPaused(false);

        std::string callLog;
        // The output of the next `rampBlocks` blocks is not compared, because a volume change is still being ramped.
        int rampBlocks = 0;
        bool isAudible = true, isReversed = false;
        for (int block = 0; block < 300 && (model.position < model.length || model.hasReversed); ++block)
        {
            // When the sound has just turned around, nothing is changed (-1).
            const int callKind = model.hasReversed ? -1 : randomBelow(30), loopStart = randomBelow(model.length - 2000),
                      loopLength = 300 + randomBelow(randomBelow(2) ? 20000 : 2000);
            const auto logCall = [&](const char *name, int value)
            { callLog += std::to_string(block) + " " + name + " " + std::to_string(value) + ", "; };
            if (callKind == 0)
            {
                model.start = loopStart;
                model.end = std::min(loopStart + loopLength, model.length);
                logCall("loop from", model.start);
                logCall("to", model.end);
                ASSERT_EQ(channel->setLoopPoints(unsigned(model.start), ZIRK_TIMEUNIT_PCM, unsigned(model.end - 1),
                                                 ZIRK_TIMEUNIT_PCM),
                          ZIRK_OK);
            }
            else if (callKind == 1)
            {
                model.mode =
                    std::array{ZIRK_LOOP_OFF, ZIRK_LOOP_NORMAL, ZIRK_LOOP_BIDIRECTIONAL}[randomBelow(3 - isStream)];
                if (model.mode != ZIRK_LOOP_BIDIRECTIONAL)
                    model.playsBackwards = isReversed;
                logCall("mode", int(model.mode));
                ASSERT_EQ(channel->setMode(model.mode), ZIRK_OK);
            }
            else if (callKind == 2)
            {
                model.loopCount = randomBelow(4) - 1;
                logCall("count", model.loopCount);
                ASSERT_EQ(channel->setLoopCount(model.loopCount), ZIRK_OK);
            }
            else if (callKind == 3)
            {
                isAudible = !isAudible;
                rampBlocks = 3;
                logCall("volume", isAudible);
                ASSERT_EQ(channel->setVolume(isAudible), ZIRK_OK);
            }
            else if (callKind == 4 && !isStream && model.mode != ZIRK_LOOP_BIDIRECTIONAL)
            {
                model.playsBackwards = isReversed = !isReversed;
                logCall("backwards", isReversed);
                ASSERT_EQ(channel->setFrequency(isReversed ? -48000 : 48000), ZIRK_OK);
            }
            SCOPED_TRACE(callLog);
            // The update of this block reports the sync points of the previous block.
            const Samples out = engine.renderBlocks(1).left();
            ASSERT_EQ(gReportedPoints, model.passedPoints);
            for (const float heard : out)
            {
                const int frame = model.playFrame();
                const float expected = isAudible && frame < model.length ? data[size_t(frame)] : 0;
                if (rampBlocks <= 0)
                {
                    ASSERT_NEAR(heard, expected, 1e-6f) << "block " << block << ", frame " << frame;
                }
            }
            --rampBlocks;
        }
    }
}
