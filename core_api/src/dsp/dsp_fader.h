// The gain of a channel or group: a level, an optional matrix, and a volume envelope of fade points at clock positions.
// Its own connection applies them all, so that each change is a ramp and no click.
#pragma once
#include "dsp/builtin_unit.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/dspi.h"

#include <algorithm>

constexpr uint64_t kLastWholeSample = 0xFFFFFFFFFFF00000; // the largest clock without a fraction

// What a reset of the fader clears. Each value includes those above it.
enum class FaderReset
{
    Sound, // ramps and the envelope's volume
    Play,  // level, matrix, clocks and delays in the mixer
    All    // also the copies of these values that getters return
};

class DSPFader final : public DSPI
{
public:
    static const DSPRegistration *getDescription();
    struct Callbacks; // the callbacks in the unit's description

    // Host threads, under the API lock. The envelope's volume moves in a straight line from point to point.
    ZIRK_RESULT addFadePoint(uint64_t clock, float volume);
    // Removes all points from `start` to `end`, both included. A fade that loses the point it leads to stays at the
    // volume it has reached. Removing everything, from 0 to kLastWholeSample, sets the volume back to 1. `now` is the
    // clock at which the next block starts.
    ZIRK_RESULT removeFadePoints(uint64_t start, uint64_t end, uint64_t now = kLastWholeSample);
    // Adds a ramp of 64 samples that reaches `volume` at `clock`, and removes every point after the start of the ramp.
    // `mixed` is the clock up to which sound has been mixed already: the ramp doesn't start before it, and is shorter
    // if need be.
    ZIRK_RESULT setFadePointRamp(uint64_t clock, float volume, uint64_t mixed);
    // Null arrays ask for the count alone.
    ZIRK_RESULT getFadePoints(uint32_t *count, uint64_t *clocks, float *volumes);
    // Past points count until the mixer runs the fader and drops them.
    bool hasFadePoints() const;
    float volumeAt(uint64_t clock) const; // of the envelope
    // The highest volume that the envelope has at `clock` or later.
    float loudestFrom(uint64_t clock);

    // Prepares the fader for a new owner.
    ZIRK_RESULT init();
    // Fade points are timed by the clock of the unit that `clockSource` feeds. `clockSource` is the head of the
    // channel's chain.
    ZIRK_RESULT setQueuedValue(DSPClock *clockSource);
    ZIRK_RESULT setMix(float level, const MixChange &how = {});
    ZIRK_RESULT setMixMatrix(const float *matrix, int outChannels, int inChannels, int hop, uint32_t ramp, bool queued);
    // Starts a ramp from silence to the level that was set last.
    ZIRK_RESULT refreshMix();

    // Called by the mixer.
    void resetInternal(FaderReset what);
    // The envelope's volume at a sample of the current block. The fader need not have run in this block yet.
    float envelopeAt(uint32_t sample) const;

    DSPConnectionI *mConnection = nullptr;
    DSPClock *mClockSource = nullptr;    // see setQueuedValue; null for the fader itself
    std::atomic<float> mFadeGain = 1.0f; // the envelope's volume at the end of the last block

    // Guarded by CRIT_FADEPOINTS.
    struct
    {
        IntrusiveList<FadePoint> mList; // in order of clocks
        uint64_t mReached = 0;          // clock at the end of the last block
        bool mResetFadePending = false; // the next block starts at volume 1
        bool mKnowsLoudest = true;      // FadePoint::mLoudest is up to date in all points
        // Another channel has taken the fader, but the mixer has not executed ResetFaderCmd yet: the fader may still be
        // fading out the sound of its old channel.
        std::atomic<bool> mHasNewOwner = false;
        // No points and no pending reset, so the mixer can skip the envelope. Read without the lock.
        std::atomic<bool> mSettled = true;
    } mFadePointData;

private:
    ZIRK_RESULT create();
    int channelsBehind(const MixMatrix &matrix, int inputs) const;
    ZIRK_RESULT query(uint32_t length, ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle);
    ZIRK_RESULT perform(uint32_t length, const ZIRK_DSP_BUFFER_ARRAY &in, const ZIRK_DSP_BUFFER_ARRAY &out);

    void removeRange(uint64_t start, uint64_t end);
    void insert(uint64_t clock, float volume);
    FadePoint *lastUntil(uint64_t clock) const;
    // The envelope's volume until the first point.
    float volumeBefore() const { return mFadePointData.mResetFadePending ? 1.0f : mFadeGain.load(); }

    struct Window
    {
        uint64_t now = 0, increment = 0; // clock at the block's start, and its step per sample; 0 without a clock
    };
    Window window() const; // of the current block, in the clock that times the fade points

    void updateFadeState();
    int64_t distance(uint64_t clock) const;
    uint32_t followEnvelope(uint32_t at, uint32_t length);
    bool hasHeardSilence() const;

    // Only the mixer uses these two.
    bool mIsFading = false;               // follows fade points in this block; points added meanwhile wait for the next
    uint32_t mHeardTick = UINT32_MAX - 1; // the last block that was heard up to its end

    Relaxed<float> mGainDB;
    ZIRK_DSP_PARAMETER_OVERALLGAIN mOverallGain = {};
};

extern const BuiltInUnit kFaderUnit;
