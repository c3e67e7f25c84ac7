// The unit that applies the volume of a channel or group: a level, an optional matrix, and a volume envelope. The
// envelope consists of fade points: volumes at times on the parent's clock, which is the clock of the group above. A
// connection that belongs to the fader applies level, matrix and envelope, with ramps, so that no change clicks.
#pragma once
#include "dsp/builtin_unit.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/dspi.h"

#include <algorithm>

// The largest clock without a fraction. It also serves as a mask that removes the fraction of a clock.
constexpr uint64_t kLastWholeSample = 0xFFFFFFFFFFF00000;

// What a reset of the fader clears. Each value also clears what the values before it clear.
enum class FaderReset
{
    Ramps,        // ramps, and the current volume of the envelope
    PlaySettings, // the settings for one sound of the channel: level, matrix, clocks and delays in the mixer
    All           // the copies of these settings that getters return
};

class DSPFader final : public DSPI
{
public:
    static const DSPRegistration *getDescription();
    struct Callbacks; // the callbacks in the unit's description

    // --- Host threads, under the API lock. Between two points, the envelope's volume changes linearly.
    ZIRK_RESULT addFadePoint(uint64_t clock, float volume);
    // Removes all points from `start` to `end`, both included. If a running fade loses its end point, the volume stays
    // at the value that it has reached. Removing everything, from 0 to kLastWholeSample, sets the volume back to 1.
    // `now` is the clock at the start of the next block.
    ZIRK_RESULT removeFadePoints(uint64_t start, uint64_t end, uint64_t now = kLastWholeSample);
    // Adds a ramp of 64 samples that reaches `volume` at `clock`, and removes every point after the start of the ramp.
    // The sound up to the clock `mixedUntil` has been mixed already. The ramp doesn't start before `mixedUntil`, and is
    // shorter if necessary.
    ZIRK_RESULT setFadePointRamp(uint64_t clock, float volume, uint64_t mixedUntil);
    // With null for both arrays, only returns the count.
    ZIRK_RESULT getFadePoints(uint32_t *count, uint64_t *clocks, float *volumes);
    // Also returns true for points in the past, until the mixer runs the fader and deletes them.
    bool hasFadePoints() const;
    float volumeAt(uint64_t clock) const; // the envelope's volume at `clock`
    // Returns the highest volume that the envelope has at `clock` or later.
    float highestVolumeFrom(uint64_t clock);

    // Prepares the fader for a new owner, which is a channel or group.
    ZIRK_RESULT init();
    // Chooses the clock to which the times of fade points refer: the clock of the unit that `clockSource` feeds.
    // `clockSource` is the head of the channel's chain. The mixer applies the change later, from its command queue.
    ZIRK_RESULT setClockSource(DSPClock *clockSource);
    ZIRK_RESULT setMix(float level, const MixChange &change = {});
    ZIRK_RESULT setMixMatrix(const float *matrix, int outChannels, int inChannels, int rowStride, uint32_t ramp,
                             bool queued);
    // Starts a ramp from silence to the level that the host has set last.
    ZIRK_RESULT refreshMix();

    // --- The mixer.
    void resetInternal(FaderReset what);
    // The envelope's volume at a sample of the current block. Works even if the fader has not run in this block yet.
    float envelopeAt(uint32_t sample) const;

    DSPConnectionI *mConnection = nullptr;
    DSPClock *mClockSource = nullptr;    // see setClockSource; null: the fader itself
    std::atomic<float> mFadeGain = 1.0f; // the envelope's volume at the end of the last block

    // Guarded by CRIT_FADEPOINTS.
    struct
    {
        IntrusiveList<FadePoint> mList; // sorted by clock
        uint64_t mMixedUntil = 0;       // clock up to which the fader has applied the envelope
        bool mResetFadePending = false; // the volume is set back to 1 at the start of the next block
        bool mIsLoudestUpToDate = true; // FadePoint::mLoudest is up to date for all points
        // Another channel has taken the fader, but the mixer has not executed ResetFaderCmd yet: the fader may still be
        // fading out the sound of its old channel.
        std::atomic<bool> mHasNewOwner = false;
        // No points and no pending reset, so the mixer can skip the envelope. Read without the lock.
        std::atomic<bool> mSettled = true;
    } mFadePointData;

private:
    ZIRK_RESULT create();
    void chooseFormat(ZIRK_DSP_BUFFER_ARRAY *out) const;
    void skipEnvelope(uint32_t length);
    ZIRK_RESULT beginBlock(uint32_t length, ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle);
    ZIRK_RESULT perform(uint32_t length, const ZIRK_DSP_BUFFER_ARRAY &in, const ZIRK_DSP_BUFFER_ARRAY &out);

    void removePointsBetween(uint64_t start, uint64_t end);
    void insertPoint(uint64_t clock, float volume);
    FadePoint *lastPointUntil(uint64_t clock) const;
    // The envelope's volume before the first point.
    float volumeBeforeFirstPoint() const { return mFadePointData.mResetFadePending ? 1.0f : mFadeGain.load(); }

    struct FadeClock
    {
        // The clock at the first frame of the current block in which the fader is heard, and its increment per sample.
        // Both are 0 if there is no clock.
        uint64_t now = 0, increment = 0;
    };
    FadeClock fadeClock() const; // the clock to which the times of fade points refer

    void updateFadeState();
    int64_t samplesUntil(uint64_t clock) const;
    // Sets the connection's envelope for a part of the block. Returns the length of this part.
    uint32_t updateEnvelope(uint32_t firstFrame, uint32_t length);
    bool wasInputSilent() const;

    // --- Only the mixer uses the following two fields.
    // The fader applies fade points in this block. Points that are added during the block count from the next block on.
    bool mIsFading = false;
    // The last block in which the fader's output was heard up to the end of the block.
    uint32_t mLastHeardTick = LastFrames::kNever;

    Relaxed<float> mGainDB; // the parameter ZIRK_DSP_FADER_GAIN
    ZIRK_DSP_PARAMETER_OVERALLGAIN mOverallGain = {};
};

extern const BuiltInUnit kFaderUnit;
