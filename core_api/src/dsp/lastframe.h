// How sound ends where it is cut: it fades out from the last frame that was heard, whatever made it may go at once.
#pragma once
#include "zirk_dsp.h"

#include <algorithm>

class DSPBufferHandle;
class SystemCore;

// What was heard last through a connection, of a graph or in a send.
struct LastFrame
{
    LastFrame() = default;
    LastFrame(const LastFrame &other) { *this = other; }
    LastFrame &operator=(const LastFrame &other)
    {
        mTick = other.mTick;
        mNumChannels = other.mNumChannels;
        std::copy_n(other.mSamples, mNumChannels, mSamples);
        return *this;
    }

    // Of so many frames.
    void set(const float *samples, int channels, uint32_t length)
    {
        mNumChannels = channels;
        std::copy_n(samples + uint64_t(length - 1) * channels, channels, mSamples);
    }
    // The sound that something is mixed into, before that and with it: the difference stays here, as of the last of so
    // many frames.
    void leaveOut(const float *others, int channels, uint32_t length);
    void take(const float *mixed, int channels, uint32_t length);
    // What was heard beside it in a block, or (-1) isn't to count.
    ZIRK_RESULT add(SystemCore *system, LastFrame other, uint32_t tick, float sign = 1);
    bool isSilent() const; // or as good as that
    void scale(float gain);
    ZIRK_RESULT convert(SystemCore *system, int channels, bool raw);
    // Adds the way from a frame to silence. It leaves and arrives level: a straight line has edges of its own, which
    // are heard where an effect takes the rest of the sound away.
    static void fadeOut(const float *frame, float *samples, int channels, uint32_t length);
    ZIRK_RESULT fadeInto(SystemCore *system, DSPBufferHandle &buffer, uint32_t length) const;

    static constexpr uint32_t kLongAgo = UINT32_MAX - 1;
    uint32_t mTick = 0; // the block in which it was heard
    int mNumChannels = 0;
    float mSamples[ZIRK_MAX_CHANNEL_WIDTH]; // behind those channels they may be anything
};
