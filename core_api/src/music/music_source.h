// Plays a sample at any pitch and adds it to the stereo mix of a song. A MusicSource is not part of the DSP graph. It
// never locks, and only allocates memory when it is created.
//
//     source.start(sound, 0);
//     source.setFrequency(8363);       // playback rate in Hz; a negative rate plays backwards
//     source.setLevel(0.5f, 0);
//     source.mix(sum, scratch, frames);
#pragma once
#include "dsp/dsp_wavetable.h"

#include <algorithm>
#include <utility>

class MusicSource final : public DSPWaveTable
{
public:
    static constexpr uint32_t kRampFrames = 64; // length of the ramp to a new level
    static constexpr int kMaxChannels = 2;      // highest number of channels in a sound

    // The output rate is the mixer's sample rate, or 48000 Hz if `system` is null.
    explicit MusicSource(const SystemCore *system);

    // Starts a sound at frame `offset`. The first call of setLevel() after that has no ramp. The sound must exist as
    // long as the source plays it.
    void start(SoundData &sound, uint32_t offset);
    void stop() { markFreeLocked(); }
    // Fades to silence, then stops.
    void fadeOut();
    // Fades from silence to the current level.
    void fadeIn()
    {
        mGains = {};
        mRampFramesLeft = mIsNew ? 0 : kRampFrames;
    }
    bool isPlaying() const { return !isAvailable(); }
    bool isFadingOut() const { return mIsFadingOut; }

    // `pan` is from -1 (left) to 1 (right), with equal power: at 0, each side has 0.71 times `volume`. For a stereo
    // sound, `pan` only changes the levels of its two channels.
    void setLevel(float volume, float pan);

    // Adds the next frames to the stereo buffer `sum`. `scratch` must have room for `frames` stereo frames.
    void mix(float *sum, float *scratch, uint32_t frames);
    // The two steps of mix(), for callers that filter the sound in between. play() writes the next frames with the
    // sound's own number of channels and without the level. If `out` is null, it only advances the source. add()
    // applies the level to these frames and adds them to the stereo buffer `sum`.
    void play(float *out, uint32_t frames);
    void add(const float *soundSamples, float *sum, uint32_t frames);

private:
    struct Gains
    {
        float left = 0;
        float right = 0;
    };
    template <int channels> void addRamp(const float *soundSamples, float *sum, uint32_t frames);
    template <int channels> void addAtConstantLevel(const float *soundSamples, float *sum, uint32_t frames) const;
    template <int channels> void addSound(const float *soundSamples, float *sum, uint32_t frames);

    Gains mGains;
    Gains mTargetGains;
    uint32_t mRampFramesLeft = 0; // remaining frames of the ramp from mGains to mTarget
    bool mIsNew = false;          // setLevel() was not called since start()
    bool mIsFadingOut = false;
};

// When a song loops, the notes that still sound must fade out. MusicTail stores this fade-out, and mixes it into the
// start of the next repetition.
class MusicTail
{
public:
    // Starts a new fade-out. Returns its buffer, with kFrames stereo frames of silence, to which the caller adds the
    // notes.
    static constexpr uint32_t kFrames = MusicSource::kRampFrames;
    float *beginFadeOut()
    {
        std::fill_n(mFrames, 2 * kFrames, 0.0f);
        mFramesLeft = kFrames;
        return mFrames;
    }
    // Called before a seek of the host. Seeks without this call are loops.
    void announceSeek() { mIsHostSeek = true; }
    // Called at each seek. Discards the last fade-out. Returns whether the seek is a loop.
    bool discardAtSeek()
    {
        mFramesLeft = 0;
        return !std::exchange(mIsHostSeek, false);
    }
    void mixInto(float *mix, uint32_t frames)
    {
        const float *tail = mFrames + 2 * (kFrames - mFramesLeft);
        frames = std::min(frames, mFramesLeft);
        mFramesLeft -= frames;
        for (uint32_t i = 0; i < 2 * frames; ++i)
            mix[i] += tail[i];
    }

private:
    float mFrames[2 * kFrames];
    uint32_t mFramesLeft = 0;
    bool mIsHostSeek = false;
};
