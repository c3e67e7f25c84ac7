// Playback of a sample from memory: loops, directions and speeds, and the ring buffers of streams.
#include "dsp/dsp_wavetable.h"
#include "dsp/resample_kernels.h"
#include "support/graph_rig.h"

#include <numeric>

namespace
{
constexpr uint64_t kWholeFrame = uint64_t(1) << 32; // one frame: positions have 32 fractional bits

// Plays a sample of floats, at the mixer's rate unless a test sets another one. The memory has exactly the sample's
// size, so that sanitizers find any access outside.
struct Playback
{
    explicit Playback(const Samples &samples, uint32_t mode = 0, uint32_t loopStart = 0, uint32_t loopEnd = 0,
                      int loopCount = -1)
        : data(new float[samples.size()]), unit(rig.builtIn<DSPWaveTable>())
    {
        std::copy(samples.begin(), samples.end(), data.get());
        sound.mMode = mode;
        sound.mFormat = ZIRK_SOUND_FORMAT_PCMFLOAT;
        sound.mLength = uint32_t(samples.size());
        sound.mLoopPoints = LoopPoints{loopStart, loopEnd - loopStart};
        sound.mLoopCount = loopCount;
        sound.mData = data.get();
        EXPECT_EQ(unit->setSound(&sound), ZIRK_OK);
        unit->setFrequency(float(rig.mDSPSampleRate));
        unit->setActive(true);
    }

    Samples play(int frames)
    {
        Samples out;
        while (int(out.size()) < frames)
        {
            const Samples block = rig.render(unit).left();
            out.insert(out.end(), block.begin(), block.end());
        }
        out.resize(frames);
        return out;
    }

    GraphRig rig{64, ZIRK_SPEAKERMODE_MONO};
    std::unique_ptr<float[]> data;
    SoundData sound;
    DSPWaveTable *unit;
};

// Returns the numbers from `from` to `to` - 1.
Samples countUp(int from, int to)
{
    Samples out;
    for (int i = from; i < to; ++i)
        out.push_back(float(i));
    return out;
}
} // namespace

TEST(WaveTable, PlaysASoundWithoutALoopOnceAndIsThenFree)
{
    Playback playback(countUp(1, 101));
    Samples expected = countUp(1, 101);
    expected.resize(128);
    EXPECT_FALSE(playback.unit->isAvailable());
    EXPECT_EQ(playback.play(128), expected);
    playback.play(64);
    EXPECT_TRUE(playback.unit->isAvailable());
    uint64_t position = 0;
    playback.unit->getPosition(&position);
    EXPECT_EQ(position, 100 * kWholeFrame);
}

TEST(WaveTable, ASoundThatPlaysBackwardsEndsEvenIfItsFirstFrameIsTheLastOfABlock)
{
    Playback playback(countUp(0, 100));
    playback.unit->setFrequency(-float(playback.rig.mDSPSampleRate));
    playback.unit->setPositionInternal(63 * kWholeFrame);
    EXPECT_EQ(playback.play(64).front(), 63.0f);
    uint64_t position = 0;
    playback.unit->getPosition(&position);
    EXPECT_EQ(position, 100 * kWholeFrame); // the length: an ended sound has this position, even if it played backwards
    playback.unit->setFrequency(float(playback.rig.mDSPSampleRate)); // a sound that has ended does not start again
    EXPECT_EQ(playback.play(64), silence(64));
}

TEST(WaveTable, PlaysLoopsInBothDirections)
{
    const struct
    {
        const char *name;
        uint32_t mode;
        int loopCount;
        float speed;
        uint32_t startFrame;
        Samples expected;
    } cases[] = {
        // The sound has seven frames; frames 2 to 4 are the loop.
        {"two more passes, then the rest", ZIRK_LOOP_NORMAL, 2, 1, 0, {0, 1, 2, 3, 4, 2, 3, 4, 2, 3, 4, 5, 6, 0, 0}},
        {"no loop", ZIRK_LOOP_NORMAL, 0, 1, 0, {0, 1, 2, 3, 4, 5, 6, 0, 0}},
        {"for ever", ZIRK_LOOP_NORMAL, -1, 1, 3, {3, 4, 2, 3, 4, 2, 3, 4, 2}},
        {"starts after the loop", ZIRK_LOOP_NORMAL, -1, 1, 6, {3, 4, 2, 3}},
        {"backwards", ZIRK_LOOP_NORMAL, -1, -1, 4, {4, 3, 2, 4, 3, 2, 4}},
        {"backwards into the loop", ZIRK_LOOP_NORMAL, -1, -1, 6, {6, 5, 4, 3, 2, 4, 3}},
        // After frame 0 comes position -1. This is frame 2 of the loop, which has three frames.
        {"backwards, starts before the loop", ZIRK_LOOP_NORMAL, -1, -1, 1, {1, 0, 2, 4, 3, 2, 4}},
        {"backwards without a loop", 0, 0, -1, 6, {6, 5, 4, 3, 2, 1, 0, 0}},
        // Playback turns around at position 5, the end of frame 4. At this position, frame 4 is heard once more, so
        // frame 4 is heard three times in a row. The loop count has no effect on bidirectional loops.
        {"bidirectional", ZIRK_LOOP_BIDIRECTIONAL, 1, 1, 0, {0, 1, 2, 3, 4, 4, 4, 3, 2, 3, 4, 4, 4, 3, 2, 3}},
        {"steps longer than the loop", ZIRK_LOOP_NORMAL, -1, 4, 2, {2, 3, 4, 2, 3, 4}},
    };
    for (const auto &test : cases)
    {
        SCOPED_TRACE(test.name);
        Playback playback(countUp(0, 7), test.mode, 2, 5, test.loopCount);
        playback.unit->setFrequency(test.speed * float(playback.rig.mDSPSampleRate));
        playback.unit->setPositionInternal(test.startFrame * kWholeFrame);
        EXPECT_EQ(playback.play(int(test.expected.size())), test.expected);
    }
}

// A loop of whole periods gives an endless tone. The interpolation must be as exact at the loop point as elsewhere.
TEST(WaveTable, InterpolatesExactlyAcrossTheLoopPoint)
{
    constexpr int kPeriod = 50;
    const struct
    {
        int method;
        double tolerance; // the error of the interpolation itself, for this tone
    } methods[] = {{kResampleLinear, 2e-3}, {kResampleCubic, 2e-4}, {kResampleSpline, 3e-6}};
    for (const auto &method : methods)
        for (const float speed : {0.73f, 1.31f, -0.73f})
        {
            SCOPED_TRACE("method " + std::to_string(method.method) + ", speed " + std::to_string(speed));
            Playback playback(sine(1, kPeriod, 4 * kPeriod), ZIRK_LOOP_NORMAL, 0, 2 * kPeriod);
            playback.unit->mResamplerMethod = method.method;
            playback.unit->setFrequency(speed * float(playback.rig.mDSPSampleRate));
            playback.unit->setPositionInternal(kPeriod * kWholeFrame);
            const Samples out = playback.play(1000);
            for (int i = 0; i < 1000; ++i)
                ASSERT_NEAR(out[i], std::sin(2 * M_PI * i * speed / kPeriod), method.tolerance + i * 1e-8)
                    << "frame " << i;
        }
}

// The host moves the loop points while the sound plays inside the loop. The sound must then continue to the new loop,
// and play all frames between the two loops.
TEST(WaveTable, PlaysToANewLoopWithoutAJump)
{
    constexpr int kPeriod = 50;
    Playback playback(sine(1, kPeriod, 8 * kPeriod), ZIRK_LOOP_NORMAL, 6 * kPeriod, 8 * kPeriod);
    playback.unit->setFrequency(-0.73f * float(playback.rig.mDSPSampleRate));
    playback.unit->setPositionInternal(7 * kPeriod * kWholeFrame);
    Samples out = playback.play(320); // more than one pass of the loop
    playback.unit->mLoopPoints = LoopPoints{kPeriod / 2, kPeriod + 7};
    const Samples afterChange = playback.play(380); // reaches the new loop
    out.insert(out.end(), afterChange.begin(), afterChange.end());
    for (int i = 0; i < 700; ++i)
        ASSERT_NEAR(out[i], std::sin(2 * M_PI * i * -0.73 / kPeriod), 2e-3) << "frame " << i;
}

// If the position were less precise, loops with different sample rates would drift apart by milliseconds per day.
TEST(WaveTable, LoopsDoNotDriftAtAnyRate)
{
    Playback playback(silence(441), ZIRK_LOOP_NORMAL, 0, 441);
    playback.unit->setFrequency(44100);
    playback.play(playback.rig.mDSPSampleRate);
    EXPECT_EQ(playback.rig.mDSPSampleRate, 48000);
    const double driftFrames = std::remainder(double(playback.unit->mPosition) / double(kWholeFrame), 441);
    EXPECT_NEAR(driftFrames, 0, 1e-4) << "after one second, which is 100 passes";
}

// Interpolation also reads frames before the start and after the end of a sound. Instead of these missing frames, it
// gets copies of the first and the last frame, so that one sound can follow another without a gap.
TEST(WaveTable, RepeatsItsFirstAndLastFramesForInterpolation)
{
    for (const int method : {kResampleLinear, kResampleCubic, kResampleSpline})
    {
        Playback playback(constant(1.0f, 10));
        playback.unit->mResamplerMethod = method;
        playback.unit->setFrequency(0.25f * float(playback.rig.mDSPSampleRate));
        const Samples out = playback.play(64);
        for (int i = 0; i < 4 * 10; ++i)
            EXPECT_EQ(out[i], 1.0f) << "frame " << i;
        EXPECT_EQ(out[4 * 10], 0.0f);
    }
}

// After the end of a stream, its ring buffer contains silence. The step from the last frame to the silence must not
// make the interpolated signal overshoot.
TEST(WaveTable, EndsAStreamWithoutAnOvershoot)
{
    constexpr int kSoundFrames = 40, kRingFrames = 64;
    Samples ring = constant(1.0f, kSoundFrames);
    ring.resize(kRingFrames);
    Playback playback(ring, ZIRK_LOOP_NORMAL, 0, kRingFrames);
    playback.sound.mRingEnd = kSoundFrames;
    playback.unit->mResamplerMethod = kResampleSpline;
    playback.unit->setFrequency(0.25f * float(playback.rig.mDSPSampleRate));
    const Samples out = playback.play(4 * (kRingFrames - 4));
    for (int i = 4 * 4; i < int(out.size()); ++i)
        ASSERT_EQ(out[i], i < 4 * kSoundFrames ? 1.0f : 0.0f) << "frame " << i;
}

TEST(WaveTable, AppliesALoopCountThatIsSetWhileItPlays)
{
    Playback playback(countUp(0, 100), ZIRK_LOOP_NORMAL, 0, 50);
    EXPECT_EQ(playback.play(64).back(), 13.0f);
    playback.unit->postLoopCount(0);
    EXPECT_EQ(playback.unit->getLoopCount(), 0);
    EXPECT_EQ(playback.play(64).back(), 77.0f);
}

TEST(WaveTable, AFreedUnitIsAvailableFromTheNextBlockOn)
{
    // The large numbers are reached after the mixer has run for months.
    for (const uint64_t blockNumber : {1ull, 0x7FFFFFFEull, 0xFFFFFFFEull, 0xFFFFFFFFull})
    {
        Playback playback(countUp(0, 1000));
        playback.rig.mMixerBlockNumber = blockNumber;
        playback.play(64);
        playback.unit->markFreeAfterBlock();
        EXPECT_FALSE(playback.unit->isAvailable()) << blockNumber;
        ++playback.rig.mMixerBlockNumber;
        EXPECT_TRUE(playback.unit->isAvailable()) << blockNumber;
        playback.rig.mMixerBlockNumber += 1ull << 33;
        EXPECT_TRUE(playback.unit->isAvailable()) << blockNumber;
    }
}

// If the ring buffer has no more data after a block, the stream fades out in the next block. The fade-out must continue
// the tone. Eight samples are one period of the tone, so their mean must be near 0. If only the value of the last
// sample faded out, the mean would be larger, and a click would be heard.
TEST(WaveTable, FadesOutAHighToneWhenTheRingBufferOfTheStreamIsEmpty)
{
    Playback playback(sine(6000, 48000, 1003, 0.5f), ZIRK_LOOP_NORMAL, 0, 1003);
    playback.unit->setPositionInternal(3 * kWholeFrame);
    playback.sound.mFilledTo = 3 + 128;
    const Samples out = playback.play(256);
    EXPECT_GT(peak({out.begin() + 128, out.end()}), 0.3f); // the tone fades out, and does not just stop
    for (size_t i = 8; i <= out.size(); ++i)
        ASSERT_NEAR(std::accumulate(out.data() + i - 8, out.data() + i, 0.0f) / 8, 0, 0.1f) << i;
    EXPECT_EQ(peak({out.begin() + 192, out.end()}), 0);
}

TEST(WaveTable, SkipsFramesInAnUnderrunOnlyIfTheStreamDoesNotWaitForData)
{
    for (const bool waitsForData : {false, true})
    {
        Playback playback(countUp(0, 1024), ZIRK_LOOP_NORMAL, 0, 1024);
        playback.sound.mFramesToResume = waitsForData;
        playback.sound.mFilledTo = 3 * 64 + 10;
        playback.play(6 * 64);
        playback.sound.mFilledTo = 1024;
        const Samples out = playback.play(2 * 64);
        const int nextFrame = waitsForData ? 3 * 64 : 6 * 64;
        // The first block fades in, so only the second block is compared.
        EXPECT_EQ(Samples(out.begin() + 64, out.end()), countUp(nextFrame + 64, nextFrame + 128)) << waitsForData;
    }
}
