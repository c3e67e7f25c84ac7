// A unit that makes its signal from a sound instead of from inputs. Here is what all of them share: the sound, the play
// position, direction and loops, and the bookkeeping by which a channel takes a unit from a pool, plays and gives it
// back without the mixer ever meeting a half-released one.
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
    // Of the ring of a stream, how far it is filled: in frames, counted on from turn to turn. Behind that is silence.
    std::atomic<uint64_t> mFilledTo = UINT64_MAX;
    Relaxed<bool> mWaitsForData; // it stays there until more has come; else time goes on
    static constexpr uint32_t kNoEnd = UINT32_MAX;
    Relaxed<uint32_t> mRingEnd = kNoEnd; // the frame of the ring behind the stream's last one

    Codec *mCodec = nullptr; // of a compressed sample
    int mSubSoundIndex = 0;  // within its codec
};

class DSPSource : public DSPI
{
public:
    // Positions are 32.32 fixed point: the frame and its fraction.
    ZIRK_RESULT setPositionInternal(uint64_t position) override;
    ZIRK_RESULT getPositionInternal(uint64_t *position) override;

    // What the pool does before it releases the unit.
    virtual void prepareRelease() {}
    // Binds the unit, which stops it: the caller activates it again.
    virtual ZIRK_RESULT setSound(SoundData *sound);
    // Hz of the sound's frames; negative plays backwards.
    virtual void setFrequency(float hz);
    float getFrequency() const;

    ZIRK_RESULT initSource();
    // To play another unit's output instead of a sound.
    ZIRK_RESULT clearSound(int channels);

    // A free unit may be reused: from the next block on, or at once. That needs the lock of the graph.
    void freeAfterBlock();
    void freeNow();
    void freeNowLocked() { mFreeFromTick = 0; }
    bool isAvailable() const;
    // It is free, or will be in a moment.
    bool hasEnded() const { return mFreeFromTick >= 0; }
    // Gives the unit back to its pool.
    void releasePoolSlot();

    // Hands a loop count to the mixer, which takes it up with its next block.
    void postLoopCount(int count);
    // The one that was posted, until the mixer has taken it up.
    int getLoopCount() const;

    // Mixer: puts `next` in this unit's place in the graph and frees this one.
    ZIRK_RESULT replaceInput(DSPSource *next, bool active);

protected:
    // Mixer, at the start of a block.
    void adoptLoopCount();
    // Mixer, before a block of `length` frames: has the time come at which the unit was to stop? Then it is free from
    // the next block on.
    bool stopIfDue(uint32_t length);
    bool hasLoop(uint32_t kinds) const { return mMode & kinds && mLoopCount != 0; }
    // Frames of the sound for each second, with all pitches above this unit.
    double playbackFrequency(uint32_t clockIncrement) const
    {
        return double(mFrequency) * clockIncrement / DSPClock::kUnity;
    }
    // And for each frame of the mixer, 32.32: exact, or loops of different rates would drift apart in a day.
    uint64_t step(uint32_t clockIncrement, double highestFrequency = INFINITY) const
    {
        const double frequency = std::min(playbackFrequency(clockIncrement), highestFrequency);
        return saturate<uint64_t>(frequency / mDefaultFrequency * 0x1p32);
    }
    // What joins does so on whole samples of the clock. A sound may end in the midst of one, and they may last longer
    // than those of the mixer: the last frame of what is planned to end holds its value for up to one of them.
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

    // The serial that counts up says that mPendingLoopCount is new.
    Relaxed<int> mLoopCount; // still to play; negative for ever
    Relaxed<int> mPendingLoopCount;
    std::atomic<uint32_t> mLoopCountSerial = 0;
    std::atomic<uint32_t> mLoopCountApplied = 0;

    // Host threads write these while the mixer plays; it takes each as it finds it.
    std::atomic<uint32_t> mMode = 0;
    Relaxed<LoopPoints> mLoopPoints;
    Relaxed<uint32_t> mLength = UINT32_MAX;
    Relaxed<float> mFrequency; // never negative
    Relaxed<int> mDirection;   // 1 backwards
    // Written after the frames before it were read: the ring of a stream may be refilled up to here.
    std::atomic<uint64_t> mPosition = 0;
    // How often it has gone back to its loop's start, written after the position: who reads it first and finds the
    // position behind the last one knows that it has just done so.
    std::atomic<uint32_t> mTurns = 0;

    SoundData *mSound = nullptr;
    float mDefaultFrequency = 0.0f; // the mixer's rate
    // The time at which it was to stop came in the last block: it stops, though it may be elsewhere now.
    bool mIsOver = false;
    // -1 in use, 0 free, else the mixer block from which on it is free.
    std::atomic<int64_t> mFreeFromTick = -1;

private:
    void resetPlay();
};
