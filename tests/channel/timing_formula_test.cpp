// Random calls set delays, fades, pauses, mutes and pitches. Each sample of the output must have the level that a
// formula computes from these settings and the clocks.
#include "support/offline_engine.h"
#include "support/stress.h"

#include <algorithm>
#include <array>
#include <map>
#include <random>

namespace
{
constexpr int64_t kSample = 1 << 20; // one sample: times in this file are counted in units of 2^-20 samples

// A channel or group, with the timing that it should have in the mixer.
struct ExpectedTiming
{
    ZIRK::ChannelControl *control;
    ExpectedTiming *parent;                // null for the master group, whose times are on its own clock
    std::map<int64_t, double> points = {}; // the fade points: volumes by time
    bool isReset = false;                  // all fade points were removed, so the volume returns to 1 in the next block
    int64_t pitch = kSample, delayStart = 0, delayEnd = 0; // pitch 1 is kSample; delayStart or delayEnd 0: not set
    bool isPaused = false, isMuted = false;

    int64_t clock = 0, increment = kSample; // clock and its step for each frame, at the end of the previous block
    double volume = 1;                      // volume of the fades, at the end of the previous block

    // In the current block, the frames from `first` to `end` - 1 are heard. At `first`, the own clock is `startClock`
    // and the parent's clock is `time`, which moves by `timeStep` for each frame.
    int first = 0, end = 0;
    int64_t startClock = 0, time = 0, timeStep = kSample;
    int returnFrames = 0; // frames at the start of this block in which the volume returns to 1

    int64_t timeNow() const { return parent ? parent->clock : clock; }
    // Returns the number of frames from `first` until the parent's clock reaches `when`, rounded towards 0. The number
    // is negative if `when` is in the past.
    int framesTo(int64_t when) const { return int((when - time) / timeStep); }
    // Like framesTo, but rounded up.
    int framesToRoundedUp(int64_t when) const { return int((when - time + timeStep - 1) / timeStep); }

    void beginBlock(int length)
    {
        const int parentFirst = parent ? parent->first : 0, parentEnd = parent ? parent->end : length;
        time = parent ? parent->startClock : clock;
        timeStep = parent ? parent->increment : pitch;
        startClock = clock;
        first = end = parentFirst;
        returnFrames = 0;
        if (isPaused || parentFirst == parentEnd)
            return;

        increment = parent ? pitch * parent->increment / kSample : pitch;
        if (delayStart > time)
            first += std::min(framesToRoundedUp(delayStart), parentEnd - parentFirst);
        end = delayEnd && delayEnd < time + (parentEnd - parentFirst) * timeStep
                  ? std::max(first, parentFirst + std::max(framesToRoundedUp(delayEnd), 0))
                  : parentEnd;
        if (!parent)
            startClock += (first - parentFirst) * increment;
        clock += (parent ? end - first : length) * increment;
        // The times of the master group are on its own clock. So its `time` is startClock, which was moved to frame
        // `first` above.
        time = std::max(parent ? time : startClock, delayStart);
        if (first < end)
            removePassedPoints();
    }

    // Deletes fade points in the past. But if a future point follows, the last point in the past is kept, because the
    // volume now moves from this point to the future point.
    void removePassedPoints()
    {
        if (std::exchange(isReset, false))
        {
            volume = 1;
            returnFrames = 64;
        }
        while (!points.empty())
        {
            const auto point = points.begin(), next = std::next(point);
            if (framesTo(next == points.end() ? point->first : next->first) >= 0)
                return;
            volume = point->second;
            points.erase(point);
        }
    }

    // Returns the volume of the fades at a frame, counted from `first`.
    double envelope(int frame) const
    {
        const auto isLater = [&](const auto &point) { return framesTo(point.first) > frame; };
        const auto after = std::find_if(points.begin(), points.end(), isLater);
        if (after == points.begin())
            return volume;
        const auto before = std::prev(after);
        if (after == points.end())
            return before->second;
        const double beforeFrame = framesTo(before->first), afterFrame = framesTo(after->first);
        return std::lerp(before->second, after->second, (frame - beforeFrame) / (afterFrame - beforeFrame));
    }

    // Returns the gain at a frame of the current block.
    double gain(int frame) const { return isMuted || frame < first || frame >= end ? 0 : envelope(frame - first); }
    void endBlock()
    {
        if (first < end)
            volume = envelope(end - first);
    }
};

// Makes random calls that change the timing of a channel, its group and the master group, and compares each block of
// the output with the formula.
class RandomTimingTest
{
public:
    explicit RandomTimingTest(int seed) : mRandom(unsigned(seed))
    {
        ZIRK::ChannelGroup *master = nullptr, *group = nullptr;
        mEngine->getMasterChannelGroup(&master);
        mEngine->createChannelGroup("", &group);
        const Samples fullScale = constant(1, 1000);
        ZIRK::Channel *channel =
            mEngine.playPaused(mEngine.sound(stereo(fullScale, fullScale), 48000, ZIRK_LOOP_NORMAL));
        channel->setChannelGroup(group);
        channel->setPaused(false);
        mTimings = {{{master, nullptr}, {group, &mTimings[0]}, {channel, &mTimings[1]}}};
        for (ExpectedTiming &timing : mTimings)
            timing.control->setVolumeRamp(false);
    }

    void makeRandomCall()
    {
        ExpectedTiming &timing = mTimings[randomBelow(3)];
        ZIRK::ChannelControl &control = *timing.control;
        uint64_t clock = 0, parentClock = 0;
        EXPECT_EQ(control.getDSPClock(&clock, &parentClock), ZIRK_OK);
        EXPECT_EQ(int64_t(clock), timing.clock / kSample);
        EXPECT_EQ(int64_t(parentClock), timing.timeNow() / kSample);
        const uint64_t earlierTime = parentClock + 1 + randomBelow(3000), laterTime = earlierTime + randomBelow(2000);
        const int callKind = randomBelow(12);
        if (callKind == 0)
            control.setPaused(timing.isPaused = !timing.isPaused);
        else if (callKind == 1)
            control.setMute(timing.isMuted = !timing.isMuted);
        else if (callKind == 2)
        {
            const float pitch = std::array{0.5f, 0.7f, 1.0f, 1.5f, 2.0f}[randomBelow(5)];
            control.setPitch(pitch);
            timing.pitch = int64_t(pitch * kSample);
        }
        else if (callKind < 5)
        {
            const uint64_t start = randomBelow(2) ? earlierTime : 0, end = randomBelow(2) ? laterTime : 0;
            EXPECT_EQ(control.setDelay(start, end, false), ZIRK_OK);
            timing.delayStart = int64_t(start) * kSample;
            timing.delayEnd = int64_t(end) * kSample;
        }
        else if (callKind == 5)
        {
            EXPECT_EQ(control.removeFadePoints(0, UINT64_MAX), ZIRK_OK);
            timing.points.clear();
            timing.isReset = true;
        }
        else
        {
            const float volume = float(randomBelow(11)) / 10;
            EXPECT_EQ(control.addFadePoint(earlierTime, volume), ZIRK_OK);
            timing.points[int64_t(earlierTime) * kSample] = volume;
        }
    }

    void renderAndCompare()
    {
        for (ExpectedTiming &timing : mTimings)
            timing.beginBlock(kBlock);
        const Samples output = mEngine.renderBlocks(1).left();
        // While the volume returns to 1 after fade points were removed, nothing is compared.
        int frame = 0;
        for (const ExpectedTiming &timing : mTimings)
            frame = std::max(frame, timing.returnFrames);
        for (; frame < kBlock; ++frame)
        {
            double expected = 1;
            for (const ExpectedTiming &timing : mTimings)
                expected *= timing.gain(frame);
            ASSERT_NEAR(output[frame], expected, 3e-4) << "frame " << frame;
        }
        for (ExpectedTiming &timing : mTimings)
            timing.endBlock();
    }

private:
    static constexpr int kBlock = 256;

    int randomBelow(int end) { return int(mRandom() % unsigned(end)); }

    std::mt19937 mRandom;
    OfflineEngine mEngine{{.blockLength = kBlock}};
    std::array<ExpectedTiming, 3> mTimings = {};
};
} // namespace

TEST(TimingFormula, LevelsMatchTheFormulaAfterRandomCalls)
{
    for (const int seed : Seeds(20))
    {
        SCOPED_TRACE(seed);
        RandomTimingTest timingTest(seed);
        for (int step = 0; step < 200 && !testing::Test::HasFailure(); ++step)
        {
            SCOPED_TRACE(step);
            timingTest.makeRandomCall();
            timingTest.renderAndCompare();
        }
    }
}
