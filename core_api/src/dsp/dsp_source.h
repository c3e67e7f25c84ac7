// A unit that plays a sound and has no inputs. This class has what all source units share: the sound, the play
// position, the direction and the loops. It also stores whether the unit is in use: a channel takes a source from a
// pool, and may return the source while the mixer is still running it.
#pragma once
#include "core/loop.h"
#include "core/position.h"
#include "dsp/dspi.h"
#include "runtime/convert.h"

#include <cmath>

class Codec;
class DSPCodecPool;

// The data of a sound that source units need. SoundI derives from this struct. Lengths are in frames.
struct SoundData
{
    Relaxed<uint32_t> mMode; // mode and loop are atomic: a host may change them while the engine decodes a stream
    ZIRK_SOUND_FORMAT mFormat = ZIRK_SOUND_FORMAT_NONE;
    int mChannels = 1;
    int mChannelOrder = 0;                       // ZIRK_CHANNELORDER
    Relaxed<float> mDefaultFrequency = 44100.0f; // Hz; the rate at which the sound plays at normal speed
    uint32_t mLength = 0;                        // 0xFFFFFFFF when unknown
    Relaxed<LoopPoints> mLoopPoints;
    Relaxed<int> mLoopCount = -1; // -1: endless

    // The samples, or the compressed bytes; null if there are none in memory.
    const void *mData = nullptr;
    uint32_t mDataBytes = 0;
    std::atomic<uint32_t> mDataWriteCount = 0; // number of changes of the samples, including those to silence
    // For a stream, mData is a ring buffer, and this is the number of frames written to it so far. The number does not
    // restart when writing goes back to the start of the ring. When all these frames have been played, there is an
    // underrun. UINT64_MAX for all sounds that are complete in memory.
    std::atomic<uint64_t> mFilledTo = UINT64_MAX;
    // What happens in an underrun. 0: silence is played, and the play position advances. Otherwise, the play position
    // waits until the ring has this many frames ahead of it.
    Relaxed<uint32_t> mFramesToResume;
    static constexpr uint32_t kNoEnd = UINT32_MAX;
    // The frame in the ring after the stream's last frame; kNoEnd until the end of the stream has been read.
    Relaxed<uint32_t> mRingEnd = kNoEnd;

    Codec *mCodec = nullptr; // only for a compressed sample
    int mSubSoundIndex = 0;  // index of the sound in its file
};

class DSPSource : public DSPI
{
public:
    // Positions are 32.32 fixed point: the frame and its fraction.
    ZIRK_RESULT setPositionInternal(uint64_t position) override;
    ZIRK_RESULT getPositionInternal(uint64_t *position) override;

    // Called by the pool before it deletes the unit.
    virtual void prepareRelease() {}
    // Stops the unit, and prepares it to play `sound`. The caller must activate the unit afterwards.
    virtual ZIRK_RESULT setSound(SoundData *sound);
    // Sets the playback rate in Hz. With a negative rate, the sound plays backwards.
    virtual void setFrequency(float hz);
    float getFrequency() const;

    ZIRK_RESULT initSource();
    // Prepares the unit to play the output of another unit instead of a sound.
    ZIRK_RESULT clearSound(int channels);

    // Each of these functions marks the unit as free, so that the pool can use the unit again. markFreeAfterBlock()
    // does so from the next block on, markFree() and markFreeLocked() immediately. markFree() takes the lock of the
    // graph. The caller of markFreeLocked() must hold this lock.
    void markFreeAfterBlock();
    void markFree();
    void markFreeLocked() { mFreeFromTick = 0; }
    // Is the unit free now, so that the next sound may use it?
    bool isAvailable() const;
    // Is the unit free, or will it be free from a later block on?
    bool hasEnded() const { return mFreeFromTick >= 0; }
    // Gives the unit back to its pool.
    void releasePoolSlot();

    // Passes a new loop count to the mixer, which applies it at the start of its next block.
    void postLoopCount(int count);
    // Returns how many loops are still to play. If the mixer has not applied a posted count yet, returns the posted
    // one.
    int getLoopCount() const;

    // Called by the mixer: puts `next` at the place of this unit in the graph, at the same position of the sound, and
    // marks this unit as free. `active`: whether `next` plays immediately.
    ZIRK_RESULT replaceInput(DSPSource *next, bool active);

protected:
    // Called by the mixer at the start of a block: applies a posted loop count.
    void applyLoopCount();
    // Called by the mixer before a block of `length` frames. If the end that was set with setDelay() has been reached,
    // marks the unit as free from the next block on, and returns true.
    bool stopIfEndReached(uint32_t length);
    // Is the sound in one of these modes (ZIRK_LOOP_*), with loops still to play?
    bool hasLoop(uint32_t loopModes) const { return mMode & loopModes && mLoopCount != 0; }
    // Frames of the sound per second, including the pitches of all units above this one.
    double playbackFrequency(uint32_t clockIncrement) const
    {
        return double(mFrequency) * clockIncrement / DSPClock::kUnity;
    }
    // Frames of the sound per mixer frame, as 32.32 fixed point. With less precision, loops with different rates would
    // drift apart within a day.
    uint64_t step(uint32_t clockIncrement, double highestFrequency = INFINITY) const
    {
        const double frequency = std::min(playbackFrequency(clockIncrement), highestFrequency);
        return saturate<uint64_t>(frequency / mOutputFrequency * 0x1p32);
    }
    // Returns for how long a sound repeats its last frame, as 32.32 frames of the sound; 0 unless its end was set with
    // setDelay(). The next sound starts on a whole sample of the parent's clock, but the data of this sound may end
    // between two such samples. To close the gap, this sound repeats its last frame for up to one sample of the
    // parent's clock. If the parent's clock is slow, one of its samples lasts longer than a mixer sample.
    int64_t lastFrameRepeatLength(uint64_t step) const
    {
        const uint32_t increment = mJob.mDelayEndIncrement;
        if (!increment || (increment == DSPClock::kUnity && step == uint64_t(kOneFrame)))
            return 0;
        return saturate<int64_t>(double(step) * DSPClock::kUnity / increment);
    }

public:
    DSPCodecPool *mPool = nullptr; // the pool that owns the unit; null: none
    int mPoolIndex = 0;            // index of the unit in mPool
    int mResamplerMethod = 0;      // ZIRK_ADVANCEDSETTINGS::resamplerMethod

    Relaxed<int> mLoopCount;                     // loops still to play; negative: endless
    Relaxed<int> mPendingLoopCount;              // the last posted count
    std::atomic<uint32_t> mLoopCountSerial = 0;  // increased by each posted count
    std::atomic<uint32_t> mLoopCountApplied = 0; // serial of the last count that the mixer has applied

    // Host threads may write these while the mixer plays. The mixer reads each value separately, so for one block it
    // may see a mix of old and new values.
    std::atomic<uint32_t> mMode = 0; // ZIRK_MODE of the sound
    Relaxed<LoopPoints> mLoopPoints;
    Relaxed<uint32_t> mLength = UINT32_MAX;
    Relaxed<float> mFrequency; // Hz, never negative: see mDirection
    Relaxed<int> mDirection;   // 0 forwards, 1 backwards
    // In 32.32 frames. Stored only after all frames before it have been read: the stream thread may overwrite the ring
    // up to this position.
    std::atomic<uint64_t> mPosition = 0;
    // How often playback has gone back to the start of the loop. Stored after mPosition. Other threads must read
    // mLoopsPlayed before mPosition. If mPosition is then smaller than at the last reading, although mLoopsPlayed is
    // the same, playback has just gone back.
    std::atomic<uint32_t> mLoopsPlayed = 0;
    // How many frames of the sound have been played so far, as 32.32. Each repeat of a loop counts. Seeks don't change
    // this number.
    Relaxed<uint64_t> mDistancePlayed;

    SoundData *mSound = nullptr;
    float mOutputFrequency = 0.0f; // rate of the frames that the unit outputs, in Hz; usually the mixer's rate
    // The end that was set with setDelay() was inside the last block, so the unit stops now, even if its channel has
    // moved to another group.
    bool mHasPlannedEndPassed = false;
    // -1: the unit is in use; 0: it is free; otherwise the mixer block from which on it is free.
    std::atomic<int64_t> mFreeFromTick = -1;

private:
    void resetPlaybackState(); // clears everything that belongs to the previous sound
};
