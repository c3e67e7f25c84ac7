// A unit that makes its signal from a sound instead of from inputs. This class holds what all source units share: the
// sound, the play position, the direction and the loops. It also records whether the unit is in use. A channel takes a
// source from a pool, plays it and gives it back, and the mixer must never find a half-released one.
#pragma once
#include "core/loop.h"
#include "core/position.h"
#include "dsp/dspi.h"
#include "runtime/convert.h"

#include <cmath>

class Codec;
class DSPCodecPool;

// What a source unit reads of the sound that it plays; SoundI derives from it. Lengths are in frames.
struct SoundData
{
    Relaxed<uint32_t> mMode; // a host changes mode and loop while threads of the engine decode a stream
    ZIRK_SOUND_FORMAT mFormat = ZIRK_SOUND_FORMAT_NONE;
    int mChannels = 1;
    int mChannelOrder = 0;
    Relaxed<float> mDefaultFrequency = 44100.0f;
    uint32_t mLength = 0; // 0xFFFFFFFF when unknown
    Relaxed<LoopPoints> mLoopPoints;
    Relaxed<int> mLoopCount = -1;

    // The samples, or the compressed bytes; null when there are none in memory.
    const void *mData = nullptr;
    uint32_t mDataBytes = 0;
    std::atomic<uint32_t> mRefills = 0; // counts up after each write to samples that may be playing
    // For the ring buffer of a stream: the number of frames written so far. It keeps growing when writing starts again
    // at the front of the ring. A voice that has played all these frames plays silence. UINT64_MAX for sounds that are
    // complete.
    std::atomic<uint64_t> mFilledTo = UINT64_MAX;
    // What the play position does when it reaches mFilledTo: true stops it until more data has come, false moves it on
    // in silence.
    Relaxed<bool> mWaitsForData;
    static constexpr uint32_t kNoEnd = UINT32_MAX;
    Relaxed<uint32_t> mRingEnd = kNoEnd; // ring frame after the stream's last one; kNoEnd until that has been read

    Codec *mCodec = nullptr; // of a compressed sample
    int mSubSoundIndex = 0;  // within its codec
};

class DSPSource : public DSPI
{
public:
    // Positions are 32.32 fixed point: the frame and its fraction.
    ZIRK_RESULT setPositionInternal(uint64_t position) override;
    ZIRK_RESULT getPositionInternal(uint64_t *position) override;

    // Called by the pool before it releases the unit.
    virtual void prepareRelease() {}
    // Stops the unit and binds it to the sound. The caller activates it again.
    virtual ZIRK_RESULT setSound(SoundData *sound);
    // Playback rate in Hz; negative plays backwards.
    virtual void setFrequency(float hz);
    float getFrequency() const;

    ZIRK_RESULT initSource();
    // Prepares the unit to play another unit's output instead of a sound.
    ZIRK_RESULT clearSound(int channels);

    // Lets the pool use the unit again: from the next block on, or at once. The latter needs the graph's lock, which
    // the caller of freeNowLocked() already holds.
    void freeAfterBlock();
    void freeNow();
    void freeNowLocked() { mFreeFromTick = 0; }
    bool isAvailable() const;
    // The unit is free, or will be from a coming block on.
    bool hasEnded() const { return mFreeFromTick >= 0; }
    // Gives the unit back to its pool.
    void releasePoolSlot();

    // Passes a new loop count to the mixer, which adopts it with its next block.
    void postLoopCount(int count);
    // The loops still to play; a posted count until the mixer has adopted it.
    int getLoopCount() const;

    // Mixer: puts `next` in this unit's place in the graph and frees this one.
    ZIRK_RESULT replaceInput(DSPSource *next, bool active);

protected:
    // Mixer, at the start of a block.
    void adoptLoopCount();
    // Mixer, before a block of `length` frames: whether the end that was set with setDelay() has been reached. If so,
    // frees the unit from the next block on.
    bool stopIfDue(uint32_t length);
    bool hasLoop(uint32_t kinds) const { return mMode & kinds && mLoopCount != 0; }
    // Frames of the sound per second, including the pitches of all units above this one.
    double playbackFrequency(uint32_t clockIncrement) const
    {
        return double(mFrequency) * clockIncrement / DSPClock::kUnity;
    }
    // Frames of the sound per mixer frame, as 32.32 fixed point: with less precision, loops of different rates would
    // drift apart within a day.
    uint64_t step(uint32_t clockIncrement, double highestFrequency = INFINITY) const
    {
        const double frequency = std::min(playbackFrequency(clockIncrement), highestFrequency);
        return saturate<uint64_t>(frequency / mDefaultFrequency * 0x1p32);
    }
    // For how long a sound with a planned end holds its last frame, as 32.32 frames of the sound. The sound that
    // follows starts on a whole sample of the parent's clock, but this one may end between two of them. Holding the
    // last value for up to one such sample closes the gap. In a slow parent that is longer than a sample of the mixer.
    int64_t hold(uint64_t step) const
    {
        const uint32_t increment = mJob.mLastIncrement;
        if (!increment || (increment == DSPClock::kUnity && step == uint64_t(kOneFrame)))
            return 0;
        return saturate<int64_t>(double(step) * DSPClock::kUnity / increment);
    }

public:
    DSPCodecPool *mPool = nullptr;
    int mPoolIndex = 0;
    int mResamplerMethod = 0;

    Relaxed<int> mLoopCount;                     // loops still to play; negative for ever
    Relaxed<int> mPendingLoopCount;              // see postLoopCount
    std::atomic<uint32_t> mLoopCountSerial = 0;  // goes up with each posted count
    std::atomic<uint32_t> mLoopCountApplied = 0; // serial of the last one that the mixer has adopted

    // Host threads may write these while the mixer plays. The mixer reads each value on its own, so for a moment the
    // values may not match.
    std::atomic<uint32_t> mMode = 0;
    Relaxed<LoopPoints> mLoopPoints;
    Relaxed<uint32_t> mLength = UINT32_MAX;
    Relaxed<float> mFrequency; // never negative
    Relaxed<int> mDirection;   // 0 forwards, 1 backwards
    // 32.32 frames. Stored only after all frames before it have been read: a stream may refill its ring up to here.
    std::atomic<uint64_t> mPosition = 0;
    // How often the play position has gone back to the loop's start. Stored after mPosition. So a thread that reads
    // mTurns first, and then finds mPosition before the one it saw last, knows that the position has just gone back.
    std::atomic<uint32_t> mTurns = 0;

    SoundData *mSound = nullptr;
    float mDefaultFrequency = 0.0f; // the mixer's rate in Hz
    // The planned end came within the last block, so the unit stops now, even if it has moved to another group since.
    bool mIsOver = false;
    // -1 in use, 0 free, else the mixer block from which on it is free.
    std::atomic<int64_t> mFreeFromTick = -1;

private:
    void resetPlay();
};
