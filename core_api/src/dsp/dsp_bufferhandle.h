// A reference to one of the mixer's sample buffers. A unit's output travels through the graph as such a reference. When
// the last reference to a buffer is released, the buffer goes back to its pool. A thread that uses these handles must
// hold the lock of the graph.
#pragma once
#include "core/dspbufferpool.h"

#include <utility>

class SystemCore;

class DSPBufferHandle
{
public:
    DSPBufferHandle() = default;
    ~DSPBufferHandle() { release(); }
    DSPBufferHandle(const DSPBufferHandle &) = delete;
    DSPBufferHandle &operator=(const DSPBufferHandle &) = delete;

    // Takes a buffer from the pool, with room for one mixer block of interleaved frames. The samples are 0 if `clear`
    // is set, otherwise undefined. `tick` is the number of the current mixer block.
    ZIRK_RESULT alloc(SystemCore *system, uint32_t tick, int channels, ZIRK_SPEAKERMODE mode, bool clear);
    void release()
    {
        if (mData && --mData->mRefCount == 0)
            returnToPool();
        mData = nullptr;
        mNumChannels = 0;
        mSpeakerMode = ZIRK_SPEAKERMODE_DEFAULT;
        mTick = 0;
    }
    // Takes over the buffer of `from`, which is empty afterwards.
    void take(DSPBufferHandle &from)
    {
        if (&from == this)
            return;
        release();
        mData = std::exchange(from.mData, nullptr);
        copyFormat(from);
        from.release();
    }
    // Makes this handle refer to the same buffer as `other`.
    void share(const DSPBufferHandle &other);

    bool isEmpty() const { return !mData; }
    // Null when the handle is empty.
    float *get() const { return mData ? mData->mBuffer : nullptr; }
    // Call before writing to the buffer: if other handles refer to it, this handle gets a copy of its own.
    ZIRK_RESULT unshare();
    // Converts `length` frames to another channel count, with the default gains. If `mode` or the mode of this buffer
    // is ZIRK_SPEAKERMODE_RAW, each channel is only copied to the channel with the same number.
    ZIRK_RESULT convert(int channels, ZIRK_SPEAKERMODE mode, uint32_t length);

    int mNumChannels = 0;
    ZIRK_SPEAKERMODE mSpeakerMode = ZIRK_SPEAKERMODE_DEFAULT;
    uint32_t mTick = 0; // the mixer block in which the buffer was taken

private:
    void returnToPool();
    void copyFormat(const DSPBufferHandle &other)
    {
        mSystem = other.mSystem;
        mNumChannels = other.mNumChannels;
        mSpeakerMode = other.mSpeakerMode;
        mTick = other.mTick;
    }

    DSPBuffer *mData = nullptr; // null when the handle is empty
    SystemCore *mSystem = nullptr;
};
