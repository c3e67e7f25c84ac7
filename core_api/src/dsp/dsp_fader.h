// The gain of a channel or group: a level, an optional matrix, and a volume envelope of fade points at clock positions.
// Its own connection applies them all, so that each change is a ramp and no click.
#pragma once
#include "dsp/builtin_unit.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/dspi.h"

#include <algorithm>

constexpr uint64_t kLastWholeSample = 0xFFFFFFFFFFF00000; // the largest clock without a fraction

// What a fader forgets.
enum class FaderReset
{
    Sound, // that it has heard
    Play,  // its levels and clocks, too
    All    // and what the host has set
};

class DSPFader final : public DSPI
{
public:
    static const DSPRegistration *getDescription();
    struct Callbacks; // of its description

    // Host threads, under the API lock. Volumes move in a straight line from point to point.
    ZIRK_RESULT addFadePoint(uint64_t clock, float volume);
    // All points from `start` to `end`. The volume stays where it has got to; from 0 to kLastWholeSample it goes back
    // to 1. `now` is where the next block starts.
    ZIRK_RESULT removeFadePoints(uint64_t start, uint64_t end, uint64_t now = kLastWholeSample);
    // Reaches `volume` at `clock` in 64 samples, and drops every point after the start of that ramp. What has been
    // mixed stays as it is, up to that clock: one that comes late is shorter.
    ZIRK_RESULT setFadePointRamp(uint64_t clock, float volume, uint64_t mixed);
    // Null arrays ask for the count alone.
    ZIRK_RESULT getFadePoints(uint32_t *count, uint64_t *clocks, float *volumes);
    bool hasFadePoints() const;           // a fader that the mixer doesn't run keeps them
    float volumeAt(uint64_t clock) const; // of the envelope
    // The loudest that the envelope lets anything through from a clock on.
    float loudestFrom(uint64_t clock);

    // Prepares the fader for a new owner.
    ZIRK_RESULT init();
    // The envelope follows the clock of this unit's parent: the head of the channel's chain.
    ZIRK_RESULT setQueuedValue(DSPClock *clockSource);
    ZIRK_RESULT setMix(float level, const MixChange &how = {});
    ZIRK_RESULT setMixMatrix(const float *matrix, int outChannels, int inChannels, int hop, uint32_t ramp, bool queued);
    // Rises from silence to the level that was set last.
    ZIRK_RESULT refreshMix();

    // Mixer.
    void resetInternal(FaderReset what);
    // Of the envelope, so many samples into this block: also before the fader has run.
    float envelopeAt(uint32_t sample) const;

    DSPConnectionI *mConnection = nullptr;
    DSPClock *mClockSource = nullptr;    // null: the fader's own
    std::atomic<float> mFadeGain = 1.0f; // of the envelope, at the end of the last block

    // CRIT_FADEPOINTS.
    struct
    {
        IntrusiveList<FadePoint> mList; // in order of clocks
        uint64_t mReached = 0;          // by the volume, at the end of the last block
        bool mResetFadePending = false; // the next block starts at 1
        bool mKnowsLoudest = true;      // FadePoint::mLoudest of each
        // Of whom the mixer does not know yet: it may still fade what the last one has played.
        std::atomic<bool> mHasNewOwner = false;
        std::atomic<bool> mSettled = true; // the mixer has nothing to do here; read without the lock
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
        uint64_t now = 0, increment = 0; // without a clock 0
    };
    Window window() const; // of this block, in the clock that points are timed by

    void updateFadeState();
    int64_t distance(uint64_t clock) const;
    uint32_t followEnvelope(uint32_t at, uint32_t length);
    bool hasHeardSilence() const;

    // Mixer.
    bool mIsFading = false;               // in this block; points that come during it are for the next one
    uint32_t mHeardTick = UINT32_MAX - 1; // the last block that was heard up to its end

    Relaxed<float> mGainDB;
    ZIRK_DSP_PARAMETER_OVERALLGAIN mOverallGain = {};
};

extern const BuiltInUnit kFaderUnit;
