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
constexpr int64_t kSample = 1 << 20; // one sample: the times in this file count steps of 2^-20 samples

// A channel or group, with the timing that it should have in the mixer.
struct Timed
{
    ZIRK::ChannelControl *control;
    Timed *parent;                         // null for the master group, whose times are on its own clock
    std::map<int64_t, double> points = {}; // the fade points: volumes by time
    bool isReset = false;                  // all fade points were removed, so the volume returns to 1 in the next block
    int64_t pitch = kSample, delayStart = 0, delayEnd = 0; // pitch 1 is kSample; delay 0 is no limit
    bool isPaused = false, isMuted = false;

    int64_t clock = 0, increment = kSample; // clock and its step for each frame, at the end of the last block
    double volume = 1;                      // volume of the fades, at the end of the last block

    // In the current block, the frames from `first` to `end` - 1 are heard; `time` is the parent's clock at `first`.
    int first = 0, last = 0;
    int64_t startClock = 0, time = 0, timeStep = kSample;
    int returnFrames = 0; // frames at the start of this block in which the volume returns to 1

    int64_t timeNow() const { return parent ? parent->clock : clock; }
    // Returns the number of frames from `first` until the parent's clock reaches `when`, rounded towards 0. It is
    // negative for times in the past.
    int framesTo(int64_t when) const { return int((when - time) / timeStep); }
    // Like framesTo, but rounded up.
    int framesBefore(int64_t when) const { return int((when - time + timeStep - 1) / timeStep); }

    void beginBlock(int length)
    {
        const int from = parent ? parent->first : 0, to = parent ? parent->last : length;
        time = parent ? parent->startClock : clock;
        timeStep = parent ? parent->increment : pitch;
        startClock = clock;
        first = last = from;
        returnFrames = 0;
        if (isPaused || from == to)
            return;

        increment = parent ? pitch * parent->increment / kSample : pitch;
        if (delayStart > time)
            first += std::min(framesBefore(delayStart), to - from);
        last = delayEnd && delayEnd < time + (to - from) * timeStep
                   ? std::max(first, from + std::max(framesBefore(delayEnd), 0))
                   : to;
        if (!parent)
            startClock += (first - from) * increment;
        clock += (parent ? last - first : length) * increment;
        // The master group's times are on its own clock: above, startClock was moved to frame `first`.
        time = std::max(parent ? time : startClock, delayStart);
        if (first < last)
            removePassedPoints();
    }

    // Deletes fade points in the past. The last of them is kept if a later point follows, because the volume then moves
    // from one to the other.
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
        const double start = framesTo(before->first), end = framesTo(after->first);
        return std::lerp(before->second, after->second, (frame - start) / (end - start));
    }

    // Returns the gain at a frame of the current block.
    double gain(int frame) const { return isMuted || frame < first || frame >= last ? 0 : envelope(frame - first); }
    void endBlock()
    {
        if (first < last)
            volume = envelope(last - first);
    }
};

// Makes random calls that change the timing of a channel, its group and the master group, and compares each block of
// the output with the formula.
class RandomTimes
{
public:
    explicit RandomTimes(int seed) : mRandom(unsigned(seed))
    {
        ZIRK::ChannelGroup *master = nullptr, *group = nullptr;
        mEngine->getMasterChannelGroup(&master);
        mEngine->createChannelGroup("", &group);
        const Samples one = constant(1, 1000);
        ZIRK::Channel *channel = mEngine.playPaused(mEngine.sound(stereo(one, one), 48000, ZIRK_LOOP_NORMAL));
        channel->setChannelGroup(group);
        channel->setPaused(false);
        mControls = {{{master, nullptr}, {group, &mControls[0]}, {channel, &mControls[1]}}};
        for (Timed &timed : mControls)
            timed.control->setVolumeRamp(false);
    }

    void change()
    {
        Timed &timed = mControls[randomBelow(3)];
        ZIRK::ChannelControl &control = *timed.control;
        uint64_t clock = 0, now = 0;
        EXPECT_EQ(control.getDSPClock(&clock, &now), ZIRK_OK);
        EXPECT_EQ(int64_t(clock), timed.clock / kSample);
        EXPECT_EQ(int64_t(now), timed.timeNow() / kSample);
        const uint64_t soon = now + 1 + randomBelow(3000), later = soon + randomBelow(2000);
        const int kind = randomBelow(12);
        if (kind == 0)
            control.setPaused(timed.isPaused = !timed.isPaused);
        else if (kind == 1)
            control.setMute(timed.isMuted = !timed.isMuted);
        else if (kind == 2)
        {
            const float pitch = std::array{0.5f, 0.7f, 1.0f, 1.5f, 2.0f}[randomBelow(5)];
            control.setPitch(pitch);
            timed.pitch = int64_t(pitch * kSample);
        }
        else if (kind < 5)
        {
            const uint64_t start = randomBelow(2) ? soon : 0, end = randomBelow(2) ? later : 0;
            EXPECT_EQ(control.setDelay(start, end, false), ZIRK_OK);
            timed.delayStart = int64_t(start) * kSample;
            timed.delayEnd = int64_t(end) * kSample;
        }
        else if (kind == 5)
        {
            EXPECT_EQ(control.removeFadePoints(0, UINT64_MAX), ZIRK_OK);
            timed.points.clear();
            timed.isReset = true;
        }
        else
        {
            const float volume = float(randomBelow(11)) / 10;
            EXPECT_EQ(control.addFadePoint(soon, volume), ZIRK_OK);
            timed.points[int64_t(soon) * kSample] = volume;
        }
    }

    void renderAndCompare()
    {
        for (Timed &timed : mControls)
            timed.beginBlock(kBlock);
        const Samples heard = mEngine.renderBlocks(1).left();
        // While the volume returns to 1 after fade points were removed, nothing is compared.
        int frame = 0;
        for (const Timed &timed : mControls)
            frame = std::max(frame, timed.returnFrames);
        for (; frame < kBlock; ++frame)
        {
            double expected = 1;
            for (const Timed &timed : mControls)
                expected *= timed.gain(frame);
            ASSERT_NEAR(heard[frame], expected, 3e-4) << "frame " << frame;
        }
        for (Timed &timed : mControls)
            timed.endBlock();
    }

private:
    static constexpr int kBlock = 256;

    int randomBelow(int end) { return int(mRandom() % unsigned(end)); }

    std::mt19937 mRandom;
    OfflineEngine mEngine{{.blockLength = kBlock}};
    std::array<Timed, 3> mControls = {};
};
} // namespace

TEST(TimingFormula, LevelsMatchItAfterRandomCalls)
{
    for (const int seed : Seeds(20))
    {
        SCOPED_TRACE(seed);
        RandomTimes times(seed);
        for (int step = 0; step < 200 && !testing::Test::HasFailure(); ++step)
        {
            SCOPED_TRACE(step);
            times.change();
            times.renderAndCompare();
        }
    }
}
