// The last frames of a sound. They are enough to fade the sound out after it was cut, when the unit that made it may be
// gone.
#pragma once
#include "runtime/lanes.h"
#include "zirk_dsp.h"

#include <algorithm>

class DSPBufferHandle;
class SystemCore;

// The last frames that were heard of a unit, a connection or a send. There are several, so that a fade-out can continue
// the waveform: a bright sound that only held its last value would end in a thump.
struct LastFrame
{
    LastFrame() = default;
    LastFrame(const LastFrame &other) { *this = other; }
    LastFrame &operator=(const LastFrame &other)
    {
        mTick = other.mTick;
        mNumChannels = other.mNumChannels;
        std::copy_n(other.mSamples, other.size(), mSamples);
        return *this;
    }

    // Keeps the last few of these `length` frames.
    void set(const float *samples, int channels, uint32_t length)
    {
        mNumChannels = channels;
        if (channels == 1 && length >= kMostFrames)
            std::copy_n(samples + length - kMostFrames, kMostFrames, mSamples);
        else
            gather(samples, length);
    }
    // Estimates the frames that may have preceded these.
    void extrapolateBackwards(const float *samples, int channels, uint32_t length);
    // These two find the last frames of a sound that is mixed into a buffer: call setNegated() before the mix, and
    // addSamples() after it. That subtracts what was in the buffer before.
    void setNegated(const float *others, int channels, uint32_t length);
    void addSamples(const float *mixed, int channels, uint32_t length);
    // Adds the last frames of another sound, or subtracts them (`sign` is -1). If this object holds frames of another
    // block than `tick`, they are dropped first.
    ZIRK_RESULT add(const SystemCore &system, LastFrame other, uint32_t tick, float sign = 1);
    bool isSilent() const;   // is no frame audible?
    bool endsSilent() const; // is the very last frame inaudible?
    void scale(float gain)
    {
        for (int i = 0, count = size(); i < count; i += 4)
            storeLanes(mSamples + i, loadLanes<Float4>(mSamples + i) * gain);
    }
    void mix(const LastFrame &from, const float *gains, int channels); // laid out as for the mix kernels
    ZIRK_RESULT convert(int channels, bool raw);                       // by the default mix matrix
    // Adds a fade-out: the continued waveform, brought to silence over 64 samples. The gain is an S-curve, since the
    // corners of a straight ramp are heard when a filter removes the rest of the sound.
    void fadeOut(float *samples, uint32_t length) const;
    // Adds the continued waveform at full level, and keeps its last frames.
    void extrapolate(float *samples, uint32_t length);
    // Adds a fade-out in the format of the buffer.
    ZIRK_RESULT fadeInto(DSPBufferHandle &buffer, uint32_t length) const;

    // All speaker modes have room for several frames, wider formats for one.
    int frames() const { return mNumChannels <= kMostSpeakers ? kMostFrames : 1; }
    int size() const { return frames() * mNumChannels; }
    // A sample of the frame that lies `back` frames before the last one, or of the first frame that is known.
    float &at(int channel, int back = 0) { return mSamples[place(channel, back)]; }
    float at(int channel, int back = 0) const { return mSamples[place(channel, back)]; }

    static constexpr int kMostFrames = 4;
    static constexpr int kMostSpeakers = 12;
    static_assert(kMostSpeakers * kMostFrames >= ZIRK_MAX_CHANNEL_WIDTH);
    static constexpr uint32_t kLongAgo = UINT32_MAX - 1;
    uint32_t mTick = 0; // the block at whose end they were heard
    int mNumChannels = 0;
    // Not interleaved: all frames of the first channel, then those of the next. The rest is undefined.
    float mSamples[kMostSpeakers * kMostFrames];

private:
    int place(int channel, int back) const { return channel * frames() + std::max(frames() - 1 - back, 0); }
    void gather(const float *samples, uint32_t length);
};
