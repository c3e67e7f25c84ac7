// A delay line with a modulated delay time, for chorus and flange. It stores 16-bit samples, with room for twice full
// scale.
#pragma once
#include "effect/delay_ring.h"
#include "effect/effect.h"
#include "effect/gain_ramp.h"
#include "runtime/convert.h"
#include "runtime/memory.h"

#include <algorithm>
#include <cmath>

// cos(2 pi cycles) from a table, without interpolation: a slow sweep needs no more.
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
        const int at = std::abs(int(cycles * (4 * kQuarter))) & (4 * kQuarter - 1);
        switch (at / kQuarter)
        {
        case 0:
            return mQuarter[at];
        case 1:
            return -mQuarter[2 * kQuarter - 1 - at];
        case 2:
            return -mQuarter[at - 2 * kQuarter];
        default:
            return mQuarter[4 * kQuarter - 1 - at];
        }
    }

private:
    static constexpr int kQuarter = 8192;

    CosineTable()
    {
        for (int i = 0; i < kQuarter; ++i)
            mQuarter[i] = std::cos(i * 1.917476e-4f);
    }
    float mQuarter[kQuarter];
};

class SweptDelay
{
public:
    // Makes room for `ms` milliseconds, in whole blocks, and for the block that is written before any of it is read.
    ZIRK_RESULT reserve(const SystemCore &system, int channels, int ms)
    {
        const uint32_t block = system.mDSPBlockSize;
        const uint32_t blocks = uint32_t(uint64_t(system.mDSPSampleRate) * ms / 1000 / block) + 2;
        OwnedArray<int16_t> ring = makeArray<int16_t>(uint64_t(blocks) * block * channels);
        ZIRK_REQUIRE(ring, ZIRK_ERR_NO_MEMORY);
        mRing = std::move(ring);
        mMaxChannels = mChannels = channels;
        mRingFrames = blocks * block;
        mLastPosition = std::nextafter(float(mRingFrames), 0.0f);
        return ZIRK_OK;
    }
    int maxChannels() const { return mMaxChannels; }
    int channels() const { return mChannels; }
    // Converts what is in the line to another channel count, of at most width().
    void setChannels(int channels)
    {
        convertFrames(mRing.get(), mRingFrames, std::exchange(mChannels, channels), channels);
    }

    void rewind()
    {
        mWritePosition = 0;
        mPhase = 0;
    }
    void clear() { std::fill_n(mRing.get(), size_t(mRingFrames) * mChannels, int16_t(0)); }

    // Writes the input to the line, and calls each(frame) for every frame; tap() reads frames before that one.
    template <class ProcessFrame> void process(const float *in, uint32_t frames, ProcessFrame processFrame)
    {
        for (uint32_t processed = 0; processed < frames;)
        {
            const uint32_t chunk = std::min(frames - processed, mRingFrames - mWritePosition);
            int16_t *ring = &mRing[size_t(mWritePosition) * mChannels];
            for (uint32_t i = 0; i < chunk * mChannels; ++i)
                ring[i] = toInt16(in[processed * mChannels + i] * kScale);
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
    }

    // The reading position at the sweep's phase plus `offset` cycles. It is up to mDepth frames behind the writing
    // position.
    float tapPosition(float phaseOffset) const
    {
        const float distance = (mCosine(mPhase + phaseOffset) * 0.5f - 0.5f) * mDepth;
        const float at = distance + mWritePosition;
        return at < 0 ? at + mLastPosition : at > mLastPosition ? at - mLastPosition : at;
    }
    float readTap(float tapPosition, int channel) const
    {
        const auto at = uint32_t(tapPosition);
        const float fraction = tapPosition - at;
        const float before = mRing[size_t(at) * mChannels + channel];
        const float after = mRing[size_t(at + 1 == mRingFrames ? 0 : at + 1) * mChannels + channel];
        return (after * fraction + before * (1 - fraction)) * (1 / kScale);
    }

    void approachTargetDepth(float step)
    {
        mDepth = mDepth < mTargetDepth - step   ? mDepth + step
                 : mDepth > mTargetDepth + step ? mDepth - step
                                                : mTargetDepth;
    }

    float mPhaseStep = 0;   // cycles for each frame
    float mTargetDepth = 0; // samples
    float mDepth = 0;

private:
    static constexpr float kScale = 16384;

    OwnedArray<int16_t> mRing;
    int mMaxChannels = 0; // channels at most
    int mChannels = 0;
    uint32_t mRingFrames = 0;
    uint32_t mWritePosition = 0;
    float mLastPosition = 0; // the highest reading position
    float mPhase = 0;
    const CosineTable &mCosine = CosineTable::get();
};

// The base of chorus and flange. The unit defines applyParameters(), which sets the depth and speed of the sweep.
template <class Unit, const auto &kTable, int kLongestMs> class SweptEffect : public Effect<Unit, kTable>
{
public:
    ZIRK_RESULT onCreated() { return mDelay.reserve(*this->mSystem, this->usualChannels(), kLongestMs); }
    // The sweep starts with its full depth, and continues from its old phase.
    void onSoundStart()
    {
        mDelay.clear();
        static_cast<Unit *>(this)->applyParameters();
        mDelay.mDepth = mDelay.mTargetDepth;
        mMix.skipNextRamp();
    }
    void onReset() { mDelay.rewind(); }
    // Keeps the unit running until the delayed copy of a short sound has been heard.
    ZIRK_RESULT processQuery(bool inputsIdle, uint32_t frames)
    {
        const ZIRK_RESULT untilSilent = this->queryUntilSilent(inputsIdle);
        if (!inputsIdle)
            mIdleFrames = 0;
        else if (mIdleFrames < mDelay.mDepth)
        {
            mIdleFrames += frames;
            return ZIRK_OK;
        }
        return untilSilent;
    }

protected:
    ZIRK_RESULT beginBlock(int channels)
    {
        if (channels > mDelay.maxChannels()) // rare: here the mixer thread must allocate memory
        {
            ZIRK_TRY(mDelay.reserve(*this->mSystem, channels, kLongestMs));
            onReset();
            onSoundStart();
        }
        else if (channels != mDelay.channels())
            mDelay.setChannels(channels);
        static_cast<Unit *>(this)->applyParameters();
        return ZIRK_OK;
    }

    SweptDelay mDelay;
    GainRamp mMix;
    uint32_t mIdleFrames = 0; // frames since the input has ended; not counted further than mDepth
};
