// Plays one sample at any pitch into a song's own stereo mix. A source is not part of the DSP graph. It takes no lock
// and allocates no memory once it has been created.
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
    static constexpr uint32_t kRampFrames = 64; // length of the ramp to a new level
    static constexpr int kMaxChannels = 2;      // of the sounds that a source can play

    // The output rate is that of the system; without one, 48000 Hz.
    explicit MusicSource(const SystemCore *system);

    // Starts the sound at frame `offset`. The first setLevel after that takes effect without a ramp. The caller keeps
    // the sound alive.
    void start(SoundData &sound, uint32_t offset);
    void stop() { freeNowLocked(); }
    // Ramps down to silence, then stops.
    void fadeOut();
    // Ramps up from silence to the current level, as if the sound began here.
    void fadeIn()
    {
        mGains = {};
        mRampLeft = mIsNew ? 0 : kRampFrames;
    }
    bool isPlaying() const { return !isAvailable(); }
    bool isFadingOut() const { return mFadesOut; }

    // Pan goes from -1, left, to 1, right, at equal power: a mono sound in the middle has 0.71 of the volume on each
    // side. For a stereo sound, pan only changes the levels of the two sides.
    void setLevel(float volume, float pan);

    // Adds the next frames to a stereo mix. `scratch` has room for `frames` stereo frames.
    void mix(float *sum, float *scratch, uint32_t frames);
    // The two halves of mix(), for callers that filter the sound in between. play() writes the next frames with the
    // sound's own channels and without the level; with a null `out` the source only advances. add() applies the level
    // to these frames and adds them to the mix.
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
    uint32_t mRampLeft = 0; // frames until mGains reaches mTarget
    bool mIsNew = false;    // started, but setLevel was not called yet
    bool mFadesOut = false;
};

// The fade-out of all notes that still sound when a song loops. The fade-out is mixed into the beginning of the next
// repetition.
class MusicTail
{
public:
    // Begins a new tail. Returns its buffer, a cleared stereo mix of kFrames frames, for the caller to fill with the
    // fade-out.
    static constexpr uint32_t kFrames = MusicSource::kRampFrames;
    float *begin()
    {
        std::fill_n(mFrames, 2 * kFrames, 0.0f);
        mLeft = kFrames;
        return mFrames;
    }
    // Called before a seek that is not a loop: no tail may be heard after it.
    void announceJump() { mIsJump = true; }
    // Called at each seek: discards the last tail. True if the seek is a loop, as announceJump() was not called before.
    bool endAtSeek()
    {
        mLeft = 0;
        return !std::exchange(mIsJump, false);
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
    bool mIsJump = false;
};
