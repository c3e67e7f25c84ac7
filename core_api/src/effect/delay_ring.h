// A ring buffer with the last frames of an interleaved signal. Host threads allocate a longer buffer before they set a
// longer delay. The mixer then neither clears nor copies anything: the ring counts the frames that were written into
// the new buffer, and reads older frames from the old one.
#pragma once
#include "dsp/decibels.h"
#include "dsp/mixmatrix.h"
#include "effect/effect.h"
#include "runtime/convert.h"
#include "runtime/debug.h"
#include "runtime/handover.h"

#include <algorithm>
#include <bit>
#include <type_traits>
#include <utility>

// Converts the frames of a delay line to another channel count, with the default gains, so that echoes stay where their
// sound is. Works in place: the order of the frames makes sure that each is read before its memory is overwritten.
template <class Sample> void convertFrames(Sample *samples, uint32_t frames, int before, int channels)
{
    float gains[kKernelSize] = {};
    buildDefaultMixMatrix(gains, false, channels, before, 1);
    const auto move = [&](auto ins, auto outs)
    {
        for (uint32_t i = 0; i < frames; ++i)
        {
            const size_t at = outs > ins ? frames - 1 - i : i;
            float frame[ZIRK_MAX_CHANNEL_WIDTH];
            std::copy_n(samples + at * ins, int(ins), frame);
            for (int out = 0; out < outs; ++out)
            {
                float sum = 0;
                for (int in = 0; in < ins; ++in)
                    sum += gains[out * kKernelStride + in] * frame[in];
                if constexpr (std::is_same_v<Sample, float>)
                    samples[at * outs + out] = sum;
                else
                    samples[at * outs + out] = toInt16(sum);
            }
        }
    };
    forChannels(before, [&](auto ins) { forChannels(channels, [&](auto outs) { move(ins, outs); }); });
}

template <class Sample> class DelayRing
{
public:
    ~DelayRing()
    {
        releaseOlder();
        const Owned<Room> last(mRoom);
    }

    // Called by host threads. Makes room for at least `frames` frames of `channels` channels, which the mixer uses from
    // its next block on.
    ZIRK_RESULT reserve(uint32_t frames, int channels)
    {
        const uint32_t length = std::bit_ceil(frames);
        if (length <= mReserved)
            return ZIRK_OK;
        Owned<Room> made = makeRoom(length, std::max(channels, int(mWidest)));
        ZIRK_REQUIRE(made, ZIRK_ERR_NO_MEMORY);
        mReserved = length;
        while (made) // if several threads do this at once, the longest buffer wins
        {
            const uint32_t offered = made->length;
            made = mRooms.offer(std::move(made));
            if (made && made->length <= offered)
                made.reset();
        }
        return ZIRK_OK;
    }

    // The mixer calls this before each block. When the channel count has changed, the frames in the ring are converted.
    // If the ring was empty, there is nothing to convert, and `fresh` is set.
    ZIRK_RESULT begin(int channels, bool *fresh)
    {
        if (Room *made = mRooms.take())
            moveTo(made);
        ZIRK_ASSERT(mRoom, ZIRK_ERR_INTERNAL_FAULT);
        if (channels > mRoom->width) // rare: this once, the mixer itself must allocate
        {
            Room *const wide = makeRoom(mRoom->length, channels).release();
            ZIRK_REQUIRE(wide, ZIRK_ERR_NO_MEMORY);
            mWidest = channels;
            moveTo(wide);
        }
        if (mWrittenFrames == mMask)
            releaseOlder();
        const int before = std::exchange(mChannels, channels);
        *fresh = before != channels && !mWrittenFrames;
        if (*fresh)
            clear();
        else if (before != channels)
            convert(before);
        return ZIRK_OK;
    }
    void clear()
    {
        mWrittenFrames = 0;
        releaseOlder();
    }

    // The frame to write now, and the one written `frames` frames before it.
    Sample *now() { return frame(mSamples, mMask, 0); }
    const Sample *ago(uint32_t frames) const
    {
        return frames <= mWrittenFrames ? frame(mSamples, mMask, frames) : older(frames);
    }
    void advance()
    {
        mNow++;
        mWrittenFrames += mWrittenFrames < mMask;
    }

private:
    struct Room
    {
        Room *mNext = nullptr; // the older buffer that this one has replaced, while the ring still reads from it
        OwnedArray<Sample> samples;
        uint32_t length = 0;        // frames, a power of two
        int width = 0;              // channels at most
        uint32_t writtenFrames = 0; // frames written to this buffer before the ring moved to the next one
    };

    static Owned<Room> makeRoom(uint32_t length, int width)
    {
        Owned<Room> room = make<Room>();
        if (!room)
            return nullptr;
        room->samples = makeArray<Sample>(uint64_t(length) * width);
        room->length = length;
        room->width = width;
        return room->samples ? std::move(room) : nullptr;
    }

    Sample *frame(Sample *samples, uint32_t mask, uint32_t frames) const
    {
        return samples + size_t((mNow - frames) & mask) * mChannels;
    }

    void convert(int before)
    {
        releaseOlder();
        convertFrames(mSamples, mMask + 1, before, mChannels);
    }

    // Continues in another buffer; the old one is read until the new one is full.
    void moveTo(Room *room)
    {
        if (mRoom && room->length < mRoom->length)
            return mRooms.giveBack(room);
        if (mRoom && mWrittenFrames == mMask)
            fadeEnd();
        if (mRoom)
            mRoom->writtenFrames = mWrittenFrames;
        room->mNext = mRoom;
        mRoom = room;
        mSamples = room->samples.get();
        mMask = room->length - 1;
        mWrittenFrames = 0;
    }
    // Fades in the oldest frames of a full ring. The frames before them are lost, and a longer delay will read from
    // there: the sound then begins with a fade-in, not with a click.
    void fadeEnd()
    {
        constexpr uint32_t kFadeFrames = 128;
        for (uint32_t i = 1; i < std::min(kFadeFrames, mMask); ++i)
            for (int channel = 0; channel < mChannels; ++channel)
                frame(mSamples, mMask, mMask + 1 - i)[channel] *= float(i) / kFadeFrames;
    }
    const Sample *older(uint32_t frames) const
    {
        static constexpr Sample kSilence[ZIRK_MAX_CHANNEL_WIDTH] = {};
        uint32_t writtenFrames = mWrittenFrames;
        for (const Room *room = mRoom->mNext; room; room = room->mNext)
        {
            writtenFrames += room->writtenFrames;
            if (frames <= writtenFrames)
                return frame(room->samples.get(), room->length - 1, frames);
        }
        return kSilence;
    }
    void releaseOlder()
    {
        while (Room *room = mRoom ? mRoom->mNext : nullptr)
        {
            mRoom->mNext = room->mNext;
            mRooms.giveBack(room);
        }
    }

    // Shared with host threads.
    Handover<Room> mRooms;
    std::atomic<uint32_t> mReserved = 0; // frames, of the longest buffer made so far
    std::atomic<int> mWidest = 0;        // the most channels in a block so far

    // Used by the mixer.
    Room *mRoom = nullptr;
    Sample *mSamples = nullptr; // the samples of mRoom
    uint32_t mMask = 0;
    int mChannels = 0;
    uint32_t mNow = 0;
    uint32_t mWrittenFrames = 0; // frames before the current one that were written to mRoom
};

// Tells how long a delay unit must run after its input has ended: until the echoes have fallen to -100 dB. They repeat
// every `delay` frames, each time quieter by the factor `feedback`. The settings may change meanwhile.
class EchoTail
{
public:
    // The mixer calls this before each block. ZIRK_ERR_DSP_SILENCE when the unit need not run.
    ZIRK_RESULT query(bool inputsIdle, uint32_t frames, float levelDb, float feedback, float delay)
    {
        const double fallDb = -linearToDecibels(feedback) / delay;
        if (!inputsIdle)
            mFallen = -delay * fallDb;
        const bool isHeard = mFallen < levelDb + 100;
        mFallen += frames * fallDb;
        return isHeard || !inputsIdle ? ZIRK_OK : ZIRK_ERR_DSP_SILENCE;
    }
    void end() { mFallen = kLongAgo; }

private:
    static constexpr double kLongAgo = 1e9;

    double mFallen = kLongAgo; // decibels that the echoes have fallen since the input ended
};
