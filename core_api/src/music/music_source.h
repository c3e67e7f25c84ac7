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
    void stop()
    {
        markFreeLocked();
        mGains = mTargetGains = {};
    }
    // Fades to silence within kRampFrames frames, then stops.
    void fadeOut();
    // Starts a ramp from silence to the current level.
    void fadeIn()
    {
        mGains = {};
        mRampFramesLeft = mIsNew ? 0 : kRampFrames;
    }
    bool isPlaying() const { return !isAvailable(); }
    // The source has reached the end of its sound, and was not stopped. A filter behind the source may still ring.
    bool hasEndedAudibly() const { return !isPlaying() && (mGains.left || mGains.right); }
    bool isFadingOut() const { return mIsFadingOut; }

    // `pan` is from -1 (left) to 1 (right), with equal power: at 0, each side has 0.71 times `volume`. For a stereo
    // sound, `pan` only changes the levels of its two channels.
    void setLevel(float volume, float pan);

    // Adds the next frames to the stereo buffer `sum`. `scratch` must have room for `frames` stereo frames.
    void mix(float *sum, float *scratch, uint32_t frames);
    // The two steps of mix(), for callers that filter the sound in between. play() writes the next frames with the
    // sound's own number of channels and without the level. If `out` is null, it only advances the source. add()
    // applies the level to these frames, and adds them to the stereo buffer `sum`.
    void play(float *out, uint32_t frames);
    void add(const float *soundSamples, float *sum, uint32_t frames);

private:
    struct Gains
    {
        float left = 0;
        float right = 0;
    };
    // These functions do what add() does, for a sound with `channels` channels. addSound() calls addRamp() for the
    // frames of the ramp, and addAtConstantLevel() for the rest.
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
    static constexpr uint32_t kFrames = MusicSource::kRampFrames; // length of the fade-out
    // Starts a new fade-out. Returns its buffer, which contains kFrames stereo frames of silence. The caller adds the
    // notes to them.
    float *beginFadeOut()
    {
        std::fill_n(mFrames, 2 * kFrames, 0.0f);
        mFramesLeft = kFrames;
        return mFrames;
    }
    // Tells that the next seek comes from the host. Without this call, discardAtSeek() assumes that the song loops.
    void announceSeek() { mIsHostSeek = true; }
    // Called at each seek. Discards the last fade-out. Returns true if the song loops, and false if the host seeks.
    bool discardAtSeek()
    {
        mFramesLeft = 0;
        return !std::exchange(mIsHostSeek, false);
    }
    // Adds the next frames of the fade-out to the stereo buffer `mix`.
    void mixInto(float *mix, uint32_t frames)
    {
        const float *tail = mFrames + 2 * (kFrames - mFramesLeft);
        frames = std::min(frames, mFramesLeft);
        mFramesLeft -= frames;
        for (uint32_t i = 0; i < 2 * frames; ++i)
            mix[i] += tail[i];
    }

private:
    float mFrames[2 * kFrames]; // the fade-out, in stereo
    uint32_t mFramesLeft = 0;   // frames of the fade-out that were not mixed yet
    bool mIsHostSeek = false;
};
