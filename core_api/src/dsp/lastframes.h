// Stores the last frames of a sound. If the sound is cut off, its waveform is continued from these frames and fades
// out, even if the unit that played the sound does not exist any more.
#pragma once
#include "runtime/lanes.h"
#include "zirk_dsp.h"

#include <algorithm>

class DSPBufferHandle;
class SystemCore;

// The last frames of the output of a unit, a connection or a send. Several frames are needed to continue the waveform:
// if a fade-out only repeated the last value, a bright sound would end in a thump.
struct LastFrames
{
    LastFrames() = default;
    LastFrames(const LastFrames &other) { *this = other; }
    LastFrames &operator=(const LastFrames &other)
    {
        mTick = other.mTick;
        mNumChannels = other.mNumChannels;
        std::copy_n(other.mSamples, other.size(), mSamples);
        return *this;
    }

    // Stores the last of these `length` frames.
    void set(const float *samples, int channels, uint32_t length)
    {
        mNumChannels = channels;
        if (channels == 1 && length >= kMaxFrames)
            std::copy_n(samples + length - kMaxFrames, kMaxFrames, mSamples);
        else
            copyLastFrames(samples, length);
    }
    // setNegated() and addSamples() find the last frames of a sound that is mixed into a buffer. Call setNegated()
    // before the mix, and addSamples() after it: the result is the difference.
    void setNegated(const float *mixBefore, int channels, uint32_t length);
    void addSamples(const float *mixAfter, int channels, uint32_t length);
    // Adds the last frames of another sound (`sign` is 1), or subtracts them (-1). If the stored frames are not from
    // block `tick`, they are deleted first. If the two sounds have different numbers of channels, the result has the
    // mixer's number of channels.
    ZIRK_RESULT add(const SystemCore &system, LastFrames other, uint32_t tick, float sign = 1);
    bool isSilent() const;   // true if no frame is audible
    bool endsSilent() const; // true if the very last frame is inaudible
    void scale(float gain)
    {
        for (int i = 0, count = size(); i < count; i += 4)
            storeLanes(mSamples + i, loadLanes<Float4>(mSamples + i) * gain);
    }
    // Replaces the stored frames by those of `source`, mixed to `channels` channels with the kernel matrix `gains`
    // (mixmatrix.h).
    void mix(const LastFrames &source, const float *gains, int channels);
    // Mixes the stored frames to another number of channels with the default gains. `isRaw`: see
    // buildDefaultMixMatrix().
    ZIRK_RESULT convert(int channels, bool isRaw);
    // Adds a fade-out of the stored sound to the block `samples`: continues its waveform for up to 64 frames, with a
    // gain that falls to 0. This gain is an S-curve. A linear ramp has two corners, which are audible as clicks if a
    // filter later removes the rest of the sound.
    void fadeOut(float *samples, uint32_t length) const;
    // Fades in the start of a block, with the gains that are missing in fadeOut(): together they are a crossfade.
    static void fadeIn(float *samples, int channels, uint32_t length);
    // Continues the waveform of the stored sound at full level. Adds it to the block `samples`, and stores its new last
    // frames.
    void extrapolate(float *samples, uint32_t length);
    // Adds the same fade-out as fadeOut(), converted to the number of channels of `buffer`.
    ZIRK_RESULT fadeInto(DSPBufferHandle &buffer, uint32_t length) const;

    // The number of stored frames: kMaxFrames for all speaker modes, one for formats with more channels.
    int frames() const { return mNumChannels <= kMaxSpeakers ? kMaxFrames : 1; }
    // The number of stored samples.
    int size() const { return frames() * mNumChannels; }
    // The sample of a channel, `back` frames before the last frame. If fewer frames are stored, returns the sample of
    // the first stored frame.
    float &at(int channel, int back = 0) { return mSamples[sampleIndex(channel, back)]; }
    float at(int channel, int back = 0) const { return mSamples[sampleIndex(channel, back)]; }

    static constexpr int kMaxFrames = 4;
    static constexpr int kMaxSpeakers = 12;
    static_assert(kMaxSpeakers * kMaxFrames >= ZIRK_MAX_CHANNEL_WIDTH);
    // The value of mTick before the first output. It is not UINT32_MAX, because that is the tick before tick 0.
    static constexpr uint32_t kNever = UINT32_MAX - 1;
    uint32_t mTick = 0; // the block that ended with these frames
    int mNumChannels = 0;
    // Not interleaved: all frames of the first channel, then those of the next. The rest of the array is undefined.
    float mSamples[kMaxSpeakers * kMaxFrames];

private:
    int sampleIndex(int channel, int back) const { return channel * frames() + std::max(frames() - 1 - back, 0); }
    // The part of set() for several channels and for short blocks.
    void copyLastFrames(const float *samples, uint32_t length);
};
