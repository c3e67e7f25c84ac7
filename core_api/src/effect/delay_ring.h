// A ring buffer with the last frames of an interleaved signal, for delays. Before a host thread sets a longer delay, it
// allocates a longer buffer. The mixer writes to the new buffer from then on, and reads the older frames from the old
// buffer. So no frames are copied.
#pragma once
#include "dsp/decibels.h"
#include "effect/effect.h"
#include "runtime/convert.h"
#include "runtime/debug.h"
#include "runtime/handover.h"

#include <algorithm>
#include <bit>
#include <type_traits>
#include <utility>

template <class Sample> class DelayRing
{
public:
    ~DelayRing()
    {
        releaseOldBuffers();
        const Owned<Buffer> currentBuffer(mBuffer); // frees mBuffer
    }

    // Called by host threads. Allocates a buffer for at least `frames` frames of `channels` channels, unless the ring
    // already has a buffer of this length. The mixer uses the buffer from its next block on.
    ZIRK_RESULT reserve(uint32_t frames, int channels)
    {
        const uint32_t length = std::bit_ceil(frames);
        if (length <= mReservedFrames)
            return ZIRK_OK;
        Owned<Buffer> newBuffer = makeBuffer(length, std::max(channels, int(mMaxChannels)));
        ZIRK_REQUIRE(newBuffer, ZIRK_ERR_NO_MEMORY);
        mReservedFrames = length;
        while (newBuffer) // if several threads offer a buffer at the same time, the longest one is kept
        {
            const uint32_t offeredLength = newBuffer->length;
            newBuffer = mNewBuffers.offer(std::move(newBuffer));
            if (newBuffer && newBuffer->length <= offeredLength)
                newBuffer.reset();
        }
        return ZIRK_OK;
    }

    // The mixer calls this before each block, with the channel count of the block. If this count has changed, the ring
    // is cleared, and `*wasCleared` becomes true.
    ZIRK_RESULT beginBlock(int channels, bool *wasCleared)
    {
        if (Buffer *newBuffer = mNewBuffers.take())
            switchTo(newBuffer);
        ZIRK_ASSERT(mBuffer, ZIRK_ERR_INTERNAL_FAULT);
        if (channels > mBuffer->maxChannels) // rare: the only case in which the mixer itself must allocate
        {
            Buffer *const widerBuffer = makeBuffer(mBuffer->length, channels).release();
            ZIRK_REQUIRE(widerBuffer, ZIRK_ERR_NO_MEMORY);
            mMaxChannels = channels;
            switchTo(widerBuffer);
        }
        if (mWrittenFrames == mLengthMask) // mBuffer is full, so the old buffers are not read any more
            releaseOldBuffers();
        *wasCleared = std::exchange(mChannels, channels) != channels;
        if (*wasCleared)
            clear(/*isInMidSound*/ true);
        return ZIRK_OK;
    }
    // Deletes all frames. If a sound is playing, its next frames fade in: otherwise each echo would begin with a click.
    void clear(bool isInMidSound = false)
    {
        const bool hasFrames = mWrittenFrames > 0 || (mBuffer && mBuffer->mNext && mBuffer->mNext->writtenFrames > 0);
        mFadeInFramesLeft = isInMidSound && hasFrames ? kFadeInFrames : 0;
        mWrittenFrames = 0;
        releaseOldBuffers();
    }

    // currentFrame() returns the frame to write now. frameAgo() returns the frame that was written `frames` frames
    // before the current one, or silence if no such frame is stored.
    Sample *currentFrame() { return frameIn(mSamples, mLengthMask, 0); }
    const Sample *frameAgo(uint32_t frames) const
    {
        return frames <= mWrittenFrames ? frameIn(mSamples, mLengthMask, frames) : frameInOldBuffers(frames);
    }
    // Makes the next frame the current one.
    void advance()
    {
        if (mFadeInFramesLeft > 0) [[unlikely]]
            fadeInCurrentFrame();
        mFrameCount++;
        mWrittenFrames += mWrittenFrames < mLengthMask;
    }

private:
    static constexpr uint32_t kFadeInFrames = 64;

    struct Buffer
    {
        Buffer *mNext = nullptr; // the next older buffer, while the ring still reads from it
        OwnedArray<Sample> samples;
        uint32_t length = 0;        // frames, a power of two
        int maxChannels = 0;        // the highest channel count for which the buffer is large enough
        uint32_t writtenFrames = 0; // frames written before the ring switched to the next buffer
    };

    static Owned<Buffer> makeBuffer(uint32_t length, int maxChannels)
    {
        Owned<Buffer> buffer = make<Buffer>();
        if (!buffer)
            return nullptr;
        buffer->samples = makeArray<Sample>(uint64_t(length) * maxChannels);
        buffer->length = length;
        buffer->maxChannels = maxChannels;
        return buffer->samples ? std::move(buffer) : nullptr;
    }

    // The frame in `samples` that was written `frames` frames before the current one.
    Sample *frameIn(Sample *samples, uint32_t mask, uint32_t frames) const
    {
        return samples + size_t((mFrameCount - frames) & mask) * mChannels;
    }

    // Makes `buffer` the one to write to, unless it is shorter than the current one. The old buffer is kept for reading
    // until the new one is full.
    void switchTo(Buffer *buffer)
    {
        if (mBuffer && buffer->length < mBuffer->length)
            return mNewBuffers.giveBack(buffer);
        if (mBuffer && mWrittenFrames == mLengthMask)
            fadeInOldestFrames();
        if (mBuffer)
            mBuffer->writtenFrames = mWrittenFrames;
        buffer->mNext = mBuffer;
        mBuffer = buffer;
        mSamples = buffer->samples.get();
        mLengthMask = buffer->length - 1;
        mWrittenFrames = 0;
    }
    // Fades in the oldest frames of a full ring. The frames before them have been overwritten. So when a longer delay
    // reads these frames, the sound starts with a fade-in instead of a click.
    void fadeInOldestFrames()
    {
        constexpr uint32_t kFadeFrames = 128;
        for (uint32_t i = 1; i < std::min(kFadeFrames, mLengthMask); ++i)
            for (int channel = 0; channel < mChannels; ++channel)
                frameIn(mSamples, mLengthMask, mLengthMask + 1 - i)[channel] *= float(i) / kFadeFrames;
    }
    // Applies the fade-in after clear(). If the first frame is silent, there is nothing to fade in.
    void fadeInCurrentFrame()
    {
        constexpr float kSilence = std::is_same_v<Sample, float> ? 1e-3f : 33; // -60 dB
        Sample *const frame = currentFrame();
        const auto isSilent = [](Sample sample) { return std::abs(float(sample)) < kSilence; };
        if (mFadeInFramesLeft == kFadeInFrames && std::all_of(frame, frame + mChannels, isSilent))
            mFadeInFramesLeft = 1;
        mFadeInFramesLeft--;
        for (int channel = 0; channel < mChannels; ++channel)
            frame[channel] = Sample(frame[channel] * (1 - float(mFadeInFramesLeft) / kFadeInFrames));
    }
    // Like frameAgo(), for a frame that was written before the ring switched to mBuffer.
    const Sample *frameInOldBuffers(uint32_t frames) const
    {
        static constexpr Sample kSilence[ZIRK_MAX_CHANNEL_WIDTH] = {};
        uint32_t writtenFrames = mWrittenFrames;
        for (const Buffer *buffer = mBuffer->mNext; buffer; buffer = buffer->mNext)
        {
            writtenFrames += buffer->writtenFrames;
            if (frames <= writtenFrames)
                return frameIn(buffer->samples.get(), buffer->length - 1, frames);
        }
        return kSilence;
    }
    // Returns all buffers except mBuffer to the host threads, which free them.
    void releaseOldBuffers()
    {
        while (Buffer *buffer = mBuffer ? mBuffer->mNext : nullptr)
        {
            mBuffer->mNext = buffer->mNext;
            mNewBuffers.giveBack(buffer);
        }
    }

    // Shared with host threads.
    Handover<Buffer> mNewBuffers;
    std::atomic<uint32_t> mReservedFrames = 0; // length of the longest buffer that was allocated
    std::atomic<int> mMaxChannels = 0;         // channel count for which the mixer itself has allocated; 0: it has not

    // Used by the mixer.
    Buffer *mBuffer = nullptr;
    Sample *mSamples = nullptr; // the samples of mBuffer
    uint32_t mLengthMask = 0;   // length of mBuffer - 1, which is also the longest delay
    int mChannels = 0;
    uint32_t mFrameCount = 0;       // frames so far; `mFrameCount & mLengthMask` is the index of the current frame
    uint32_t mWrittenFrames = 0;    // frames written to mBuffer, without the current one
    uint32_t mFadeInFramesLeft = 0; // rest of the fade-in after clear()
};

// Tells how long a delay unit must run after its input has ended: until the echoes have fallen to -100 dB. The echoes
// repeat every `delay` frames. Each echo is quieter than the one before by the factor `feedback`. These values may
// change while the echoes play.
class EchoTail
{
public:
    // The mixer calls this before each block of `frames` frames. Returns ZIRK_ERR_DSP_SILENCE when the unit need not
    // run. `levelDb` is the level at which the unit plays its echoes.
    ZIRK_RESULT processQuery(bool inputsIdle, uint32_t frames, float levelDb, float feedback, float delay)
    {
        const double decayPerFrame = -linearToDecibels(feedback) / delay;
        if (!inputsIdle)
            mDecayDb = -delay * decayPerFrame; // reaches 0 when the last input is heard as its first echo
        const bool isHeard = mDecayDb < levelDb + 100;
        mDecayDb += frames * decayPerFrame;
        return isHeard || !inputsIdle ? ZIRK_OK : ZIRK_ERR_DSP_SILENCE;
    }
    void clear() { mDecayDb = kSilent; }

private:
    static constexpr double kSilent = 1e9; // value of mDecayDb without echoes

    double mDecayDb = kSilent; // by how many dB the echoes have fallen since the input ended
};
