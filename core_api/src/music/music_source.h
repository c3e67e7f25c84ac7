// A voice of a song: it plays one sample at any pitch into the song's own stereo mix. It stands in no graph, takes no
// lock and allocates nothing once it is made.
//
//     source.start(sound, 0);
//     source.setFrequency(8363);       // Hz of the sound's frames; negative plays backwards
//     source.setLevel(0.5f, 0);
//     source.mix(sum, scratch, frames);
#pragma once
#include "dsp/dsp_wavetable.h"

#include <algorithm>
#include <utility>

class MusicSource final : public DSPWaveTable
{
public:
    static constexpr uint32_t kRampFrames = 64; // that a new level takes
    static constexpr int kMaxChannels = 2;      // of the sounds that it plays

    // Without a system it plays at 48000 Hz.
    explicit MusicSource(const SystemCore *system);

    // From a frame of the sound on, with the next level at once. The sound stays the caller's.
    void start(SoundData &sound, uint32_t offset);
    void stop() { freeNowLocked(); }
    // Silence comes after the ramp.
    void fadeOut();
    // Its level comes with a ramp, as if it began here.
    void fadeIn()
    {
        mGains = {};
        mRampLeft = mIsNew ? 0 : kRampFrames;
    }
    bool isPlaying() const { return !isAvailable(); }
    bool isFadingOut() const { return mFadesOut; }

    // Pan goes from -1, left, to 1, right, at equal power: a mono sound in the middle has 0.71 of the volume on each
    // side. The channels of a stereo sound keep to their sides.
    void setLevel(float volume, float pan);

    // Adds the next frames to a stereo mix. `scratch` has room for `frames` stereo frames.
    void mix(float *sum, float *scratch, uint32_t frames);
    // The two halves of that, for who changes the sound in between: the frames alone, in the sound's channels, and
    // adding them. Without `out` it moves on in silence.
    void play(float *out, uint32_t frames);
    void add(const float *played, float *sum, uint32_t frames);

private:
    struct Gains
    {
        float left = 0;
        float right = 0;
    };
    template <int channels> void addRamp(const float *played, float *sum, uint32_t frames);
    template <int channels> void addSteady(const float *played, float *sum, uint32_t frames) const;
    template <int channels> void addAll(const float *played, float *sum, uint32_t frames);

    Gains mGains;
    Gains mTarget;
    uint32_t mRampLeft = 0; // frames until the target
    bool mIsNew = false;    // has no level yet
    bool mFadesOut = false;
};

// What still sounds when a song goes back in its loop: it fades while the next round begins.
class MusicTail
{
public:
    // Where the first frames of the fade go, as a stereo mix that is silent until then.
    static constexpr uint32_t kFrames = MusicSource::kRampFrames;
    float *begin()
    {
        std::fill_n(mFrames, 2 * kFrames, 0.0f);
        mLeft = kFrames;
        return mFrames;
    }
    // A seek that is no loop follows: nothing of the past may be heard after it.
    void cut() { mIsCut = true; }
    // Nothing is left of the last one. True when this seek is a loop's.
    bool endForSeek()
    {
        mLeft = 0;
        return !std::exchange(mIsCut, false);
    }
    void addTo(float *mix, uint32_t frames)
    {
        const float *from = mFrames + 2 * (kFrames - mLeft);
        frames = std::min(frames, mLeft);
        mLeft -= frames;
        for (uint32_t i = 0; i < 2 * frames; ++i)
            mix[i] += from[i];
    }

private:
    float mFrames[2 * kFrames];
    uint32_t mLeft = 0;
    bool mIsCut = false;
};
