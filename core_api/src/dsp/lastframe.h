// How sound ends where it is cut: it fades out from the last frames that were heard, whatever made them may go at once.
#pragma once
#include "runtime/lanes.h"
#include "zirk_dsp.h"

#include <algorithm>

class DSPBufferHandle;
class SystemCore;

// What was heard last through a connection, of a graph or in a send. The few frames before it tell how the sound
// swings: if it just held its last value on the way to silence, a bright one would thump.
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

    // Of so many frames.
    void set(const float *samples, int channels, uint32_t length)
    {
        mNumChannels = channels;
        if (channels == 1 && length >= kMostFrames)
            std::copy_n(samples + length - kMostFrames, kMostFrames, mSamples);
        else
            gather(samples, length);
    }
    // What may have been heard before so many frames.
    void extrapolateBackwards(const float *samples, int channels, uint32_t length);
    // The sound that something is mixed into, before that and with it: the difference stays here, as of the last of so
    // many frames.
    void setNegated(const float *others, int channels, uint32_t length);
    void addSamples(const float *mixed, int channels, uint32_t length);
    // What was heard beside it in a block, or (-1) isn't to count.
    ZIRK_RESULT add(const SystemCore &system, LastFrame other, uint32_t tick, float sign = 1);
    bool isSilent() const;   // or as good as that
    bool endsSilent() const; // in its last frame
    void scale(float gain)
    {
        for (int i = 0, count = size(); i < count; i += 4)
            storeLanes(mSamples + i, loadLanes<Float4>(mSamples + i) * gain);
    }
    void mix(const LastFrame &from, const float *gains, int channels); // those of a kernel
    ZIRK_RESULT convert(int channels, bool raw);                       // by the default gains
    // Adds the way from there to silence. It leaves and arrives level: a straight line has edges of its own, which are
    // heard where an effect takes the rest of the sound away.
    void fadeOut(float *samples, uint32_t length) const;
    // Swings on for so long, and adds that.
    void extrapolate(float *samples, uint32_t length);
    ZIRK_RESULT fadeInto(DSPBufferHandle &buffer, uint32_t length) const;

    // There is room for several of all speakers that a mode has.
    int frames() const { return mNumChannels <= kMostSpeakers ? kMostFrames : 1; }
    int size() const { return frames() * mNumChannels; }
    // So many frames before the last one, or the first that is known.
    float &at(int channel, int back = 0) { return mSamples[place(channel, back)]; }
    float at(int channel, int back = 0) const { return mSamples[place(channel, back)]; }

    static constexpr int kMostFrames = 4;
    static constexpr int kMostSpeakers = 12;
    static_assert(kMostSpeakers * kMostFrames >= ZIRK_MAX_CHANNEL_WIDTH);
    static constexpr uint32_t kLongAgo = UINT32_MAX - 1;
    uint32_t mTick = 0; // the block in which it was heard
    int mNumChannels = 0;
    // The frames of the first channel, then those of the next; behind: anything.
    float mSamples[kMostSpeakers * kMostFrames];

private:
    int place(int channel, int back) const { return channel * frames() + std::max(frames() - 1 - back, 0); }
    void gather(const float *samples, uint32_t length);
};
