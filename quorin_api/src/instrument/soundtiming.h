// How long a sound lasts, and when it ends. This is pure arithmetic, and uses no channels.
#pragma once
#include "instrument/instrument.h"
#include "playback/resource.h"

#include <limits>

// The position at which a sound begins, if it begins somewhere in the middle, and how long the sound still lasts.
// Positions and lengths are in samples of the sound, unless stated otherwise.
struct SoundTiming
{
    uint32_t position = 0;
    int32_t loopCount = 0; // repetitions of the loop that are left, or InstrumentModel::kEndless

    // The position after `offset` samples have been played, including repetitions of the loop.
    static SoundTiming atOffset(const ResourceInfo &info, uint64_t offset, int32_t loopCount);
    // Samples to the natural end. For an endless loop, its present round counts as the last one.
    uint64_t samplesLeft(const ResourceInfo &info) const;
};

// When a sound ends: by itself, or because an end was requested. At a requested end, the sound is either cut off, or it
// plays out to its own end. An endless loop then plays its present round to the end. Clocks are those of the group that
// the sound plays in.
class SoundEnd
{
public:
    void request(ClockTime clock, bool cut)
    {
        mRequestedClock = clock;
        mIsCut = cut;
        mIsSeamless = false;
    }
    ClockTime requestedClock() const { return mRequestedClock; } // 0: nobody has asked for an end
    bool isCut() const { return mRequestedClock && mIsCut; }

    // Computes the sound's own end from its position at a clock. `clocksPerSample`: clocks for each sample of the
    // sound, 0 when the sound stands still. Positions are whole samples, so only a measurement at the start is exact.
    // The result is valid until the clocksPerSample changes.
    void calculate(double clock, const SoundTiming &timing, const ResourceInfo &info, double clocksPerSample);
    void invalidate() { mIsCalculated = false; }
    void onPitchChanged(double clocksPerSample) { mIsCalculated &= clocksPerSample == mClocksPerSample; }
    bool isCalculated() const { return mIsCalculated; }

    // Whether the sound's own end is at the requested end, apart from rounding. If the sound is a sample or two longer,
    // these samples are dropped, as the next sound plays there.
    bool isNaturalEndAtRequest() const;
    // The clock at which the channel stops; 0: not yet known, or never.
    ClockTime stopClock() const;
    bool isCutBeforeNaturalEnd() const;     // before the sound's own end
    bool isRequestAtLoopEnd() const;        // the requested end is also the end of a round of the endless loop
    void skipFade() { mIsSeamless = true; } // the next sound continues this one without a fade
    bool needsFade() const { return isCutBeforeNaturalEnd() && !mIsSeamless; }
    // When the next sound may follow. Also `Unknown` for a sound that never ends.
    EndTime endTime() const;

private:
    static constexpr double kNever = std::numeric_limits<double>::infinity();
    double naturalEnd() const;

    ClockTime mRequestedClock = 0;
    bool mIsCut = false;
    bool mIsSeamless = false;
    bool mIsCalculated = false;
    double mClocksPerSample = 0;
    double mFinalEnd = kNever; // the sound's own end, if an endless loop is not repeated any more
    double mLoopEnd = 0;       // end of the present round of the loop
    double mLoopClocks = 0;    // clocks for each round of an endless loop; 0: there is none
};
