// A delay line whose delay time is modulated by a cosine, for chorus and flange: the delay sweeps between 0 and the
// depth. The line has 16-bit samples, scaled so that signals up to twice full scale fit.
#pragma once
#include "effect/delay_ring.h"
#include "effect/effect.h"
#include "effect/gain_ramp.h"
#include "runtime/convert.h"
#include "runtime/memory.h"

#include <algorithm>
#include <cmath>

// cos(2 pi cycles) from a table. No interpolation is needed, because the delay sweeps slowly.
class CosineTable
{
public:
    static const CosineTable &get()
    {
        static const CosineTable table;
        return table;
    }
    float operator()(float cycles) const
    {
        const int index = std::abs(int(cycles * (4 * kQuarterSize))) & (4 * kQuarterSize - 1);
        switch (index / kQuarterSize)
        {
        case 0:
            return mQuarter[index];
        case 1:
            return -mQuarter[2 * kQuarterSize - 1 - index];
        case 2:
            return -mQuarter[index - 2 * kQuarterSize];
        default:
            return mQuarter[4 * kQuarterSize - 1 - index];
        }
    }

private:
    static constexpr int kQuarterSize = 8192; // table entries for a quarter of a cycle

    CosineTable()
    {
        for (int i = 0; i < kQuarterSize; ++i)
            mQuarter[i] = std::cos(i * 1.917476e-4f); // 2 pi / (4 * kQuarterSize)
    }
    float mQuarter[kQuarterSize]; // the cosine from 0 to 1/4 cycle; the other quarters mirror this one
};

// The delay line for all channels of a unit.
class SweptDelay
{
public:
    // Allocates memory for delays of up to `ms` milliseconds, rounded up to whole blocks, and for the block that is
    // being written.
    ZIRK_RESULT reserve(const SystemCore &system, int channels, int ms)
    {
        const uint32_t blockFrames = system.mDSPBlockSize;
        const uint32_t longestDelay = uint32_t(uint64_t(system.mDSPSampleRate) * ms / 1000) + 1;
        const uint32_t blockCount = (longestDelay + blockFrames - 1) / blockFrames + 1;
        OwnedArray<int16_t> ring = makeArray<int16_t>(uint64_t(blockCount) * blockFrames * channels);
        ZIRK_REQUIRE(ring, ZIRK_ERR_NO_MEMORY);
        mRing = std::move(ring);
        mMaxChannels = mChannels = channels;
        mRingFrames = blockCount * blockFrames;
        mMaxPosition = std::nextafter(float(mRingFrames), 0.0f);
        return ZIRK_OK;
    }
    int maxChannels() const { return mMaxChannels; }
    int channels() const { return mChannels; }
    // Sets another channel count, of at most maxChannels(). clear() must follow.
    void setChannels(int channels) { mChannels = channels; }

    // Restarts the modulation, and writes from the start of the ring. Does not delete the old samples: clear() does.
    void rewind()
    {
        mWritePosition = 0;
        mPhase = 0;
    }
    // If a sound is playing, its next frames fade in: otherwise its copy would begin with a click.
    void clear(bool isInMidSound = false)
    {
        mFadeInFramesLeft = std::exchange(mHasSamples, false) && isInMidSound ? kFadeInFrames : 0;
        std::fill_n(mRing.get(), size_t(mRingFrames) * mChannels, int16_t(0));
    }

    // Writes the input to the line, and calls processFrame(frame) for every frame. processFrame can call readTap()
    // to get delayed samples.
    template <class ProcessFrame> void process(const float *in, uint32_t frames, ProcessFrame processFrame)
    {
        for (uint32_t processed = 0; processed < frames;)
        {
            const uint32_t chunk = std::min(frames - processed, mRingFrames - mWritePosition);
            int16_t *writtenSamples = &mRing[size_t(mWritePosition) * mChannels];
            for (uint32_t i = 0; i < chunk * mChannels; ++i)
                writtenSamples[i] = toInt16(in[processed * mChannels + i] * kScale);
            for (uint32_t i = 0; i < chunk && mFadeInFramesLeft > 0; ++i, --mFadeInFramesLeft)
                for (int channel = 0; channel < mChannels; ++channel)
                    writtenSamples[i * mChannels + channel] = int16_t(writtenSamples[i * mChannels + channel] *
                                                                      (1 - float(mFadeInFramesLeft) / kFadeInFrames));
            for (uint32_t i = 0; i < chunk; ++i, ++mWritePosition)
            {
                processFrame(processed + i);
                mPhase += mPhaseStep;
                if (mPhase > 1)
                    mPhase -= 1;
            }
            mWritePosition = mWritePosition == mRingFrames ? 0 : mWritePosition;
            processed += chunk;
        }
        mHasSamples = true;
    }

    // Returns the position of the delayed sample in the ring, for the current phase plus `phaseOffset` cycles. This
    // sample was written up to mDepth frames ago.
    float tapPosition(float phaseOffset) const
    {
        const float negativeDelay = (mCosine(mPhase + phaseOffset) * 0.5f - 0.5f) * mDepth;
        const float position = negativeDelay + mWritePosition;
        return position < 0 ? position + mMaxPosition : position > mMaxPosition ? position - mMaxPosition : position;
    }
    // Returns the delayed sample of one channel. `tapPosition` is a result of tapPosition(), and may lie between two
    // frames.
    float readTap(float tapPosition, int channel) const
    {
        const auto index = uint32_t(tapPosition);
        const float fraction = tapPosition - index;
        const float before = mRing[size_t(index) * mChannels + channel];
        const float after = mRing[size_t(index + 1 == mRingFrames ? 0 : index + 1) * mChannels + channel];
        return (after * fraction + before * (1 - fraction)) * (1 / kScale);
    }

    // Moves the depth towards mTargetDepth, by `step` frames at most.
    void approachTargetDepth(float step)
    {
        mDepth = mDepth < mTargetDepth - step   ? mDepth + step
                 : mDepth > mTargetDepth + step ? mDepth - step
                                                : mTargetDepth;
    }

    float mPhaseStep = 0;   // cycles per frame
    float mTargetDepth = 0; // frames
    float mDepth = 0;       // current depth in frames, which moves towards mTargetDepth

private:
    static constexpr float kScale = 16384; // a sample of 1 is stored as this number
    static constexpr uint32_t kFadeInFrames = 64;

    OwnedArray<int16_t> mRing;
    int mMaxChannels = 0; // the highest channel count for which mRing is large enough
    int mChannels = 0;
    uint32_t mRingFrames = 0;       // length of mRing
    uint32_t mWritePosition = 0;    // the frame of mRing to which the current frame is written
    float mMaxPosition = 0;         // the largest float below mRingFrames
    bool mHasSamples = false;       // samples have been written since the last clear()
    uint32_t mFadeInFramesLeft = 0; // rest of the fade-in after clear()
    float mPhase = 0;               // of the modulation, in cycles from 0 to 1
    const CosineTable &mCosine = CosineTable::get();
};

// The base class of the units chorus and flange. The unit defines applyParameters(), which sets the depth and speed of
// the modulation.
template <class Unit, const auto &kTable, int kLongestMs> class SweptEffect : public Effect<Unit, kTable>
{
public:
    ZIRK_RESULT onCreated() { return mDelay.reserve(*this->mSystem, this->usualChannels(), kLongestMs); }
    // The phase of the modulation continues: onReset() resets it.
    void onSoundStart() { clearAndApplyParameters(/*isInMidSound*/ false); }
    void onReset() { mDelay.rewind(); }
    // Keeps the unit running until the delayed copy of the input has been heard.
    ZIRK_RESULT processQuery(bool inputsIdle, uint32_t frames)
    {
        return runUntilTailEnds(*this, inputsIdle, frames,
                                std::max(this->mSystem->mDSPBlockSize, uint32_t(std::ceil(mDelay.mDepth))));
    }

protected:
    // Call this before each block. Applies the parameters. If the channel count has changed, the unit starts again,
    // with an empty delay line.
    ZIRK_RESULT beginBlock(int channels)
    {
        if (channels != mDelay.channels())
        {
            if (channels > mDelay.maxChannels()) // rare: only here, the mixer thread itself must allocate
                ZIRK_TRY(mDelay.reserve(*this->mSystem, channels, kLongestMs));
            mDelay.setChannels(channels);
            onReset();
            clearAndApplyParameters(/*isInMidSound*/ true);
        }
        static_cast<Unit *>(this)->applyParameters();
        return ZIRK_OK;
    }

    SweptDelay mDelay;
    GainRamp mMix; // the part of the delayed sound in the output, from 0 to 1

private:
    // Clears the delay line, and applies all parameters without ramps.
    void clearAndApplyParameters(bool isInMidSound)
    {
        mDelay.clear(isInMidSound);
        static_cast<Unit *>(this)->applyParameters();
        mDelay.mDepth = mDelay.mTargetDepth;
        mMix.skipNextRamp();
    }
};
