// The gain of a channel or group: a level, an optional matrix, and a volume envelope of fade points at clock positions.
// Its own connection applies them all, so that each change is a ramp and no click.
#pragma once
#include "core/fadepoint.h"
#include "dsp/dspi.h"

class DSPConnectionI;

constexpr uint64_t kLastWholeSample = 0xFFFFFFFFFFF00000; // the largest clock without a fraction

class DSPFader final : public DSPI
{
public:
    static const DSPRegistration *getDescription();

    // Host threads, under the API lock.
    ZIRK_RESULT addFadePoint(uint64_t clock, float volume);
    ZIRK_RESULT removeFadePoints(uint64_t start, uint64_t end, bool lock = true);
    // Reaches `volume` at `clock` in 64 samples, and drops every point after the start of that ramp.
    ZIRK_RESULT setFadePointRamp(uint64_t clock, float volume);
    // Null arrays ask for the count alone.
    ZIRK_RESULT getFadePoints(uint32_t *count, uint64_t *clocks, float *volumes);

    // Prepares the fader for a new owner.
    ZIRK_RESULT init();
    // The envelope follows the clock of this unit's parent: the head of the channel's chain.
    ZIRK_RESULT setQueuedValue(DSPClock *clockSource, bool lock = true);
    ZIRK_RESULT setMix(uint32_t ramp, bool queued, bool fromSilence, float level);
    ZIRK_RESULT setMixMatrix(const float *matrix, int outChannels, int inChannels, int hop, uint32_t ramp, bool queued);
    // Rises from silence to the level that was set last.
    ZIRK_RESULT refreshMix();

    // Mixer.
    ZIRK_RESULT resetInternal(bool clearClocks, bool clearDelay);
    ZIRK_RESULT updateFadeState();

    DSPConnectionI *mConnection = nullptr;
    DSPClock *mClockSource = nullptr;    // null: the fader's own
    std::atomic<float> mFadeGain = 1.0f; // of the envelope at the end of the last block

    struct FadePointData
    {
        IntrusiveList<FadePoint> mList; // by clock: CRIT_FADEPOINTS
        struct
        {
            uint64_t mClock;
            float mVolume;
        } mCache[4]; // what comes next, for the mixer
        bool mCacheDirty;
        int mCacheCount;
        std::atomic<float> mMaxFadeValue; // of the points that are still to come
        std::atomic<bool> mSettled;
        bool mResetFadePending;
    } mFadePointData;
};
