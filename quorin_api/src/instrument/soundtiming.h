// How long a sound lasts, and when it ends. Nothing here knows of channels.
#pragma once
#include "instrument/instrument.h"
#include "playback/resource.h"

#include <limits>

// How far a sound is when it begins somewhere in the middle, and how long it still lasts. Positions and lengths count
// in samples of the sound, unless something else is said.
struct SoundTiming
{
    uint32_t position = 0;
    int32_t loopCount = 0; // repetitions of the loop that are left, or InstrumentModel::kEndless

    // The position after so many samples have played, with the loop repeated as often as it has to be.
    static SoundTiming from(const ResourceInfo &info, uint64_t offset, int32_t loopCount);
    // To the natural end. An endless loop counts as if it were not repeated any more.
    uint64_t samplesLeft(const ResourceInfo &info) const;
};

// When a sound ends: by itself, or because it is asked to. If it is asked to, it is either cut off, or it plays out to
// its own end, and an endless loop ends with its present round. Clocks are those of the group that the sound plays in.
class SoundEnd
{
public:
    void request(ClockTime clock, bool cut)
    {
        mRequested = clock;
        mIsCut = cut;
        mIsSeamless = false;
    }
    ClockTime requested() const { return mRequested; } // 0: nobody has asked for an end
    bool isCut() const { return mRequested && mIsCut; }

    // Computes the sound's own end from its position at a clock. `pace`: clocks for each sample of the sound, 0 when it
    // stands still. Positions are whole samples, so only a measurement at the start is exact. It holds as long as the
    // pace does.
    void measure(double clock, const SoundTiming &timing, const ResourceInfo &info, double pace);
    void invalidate() { mIsMeasured = false; }
    void onPaceChanged(double pace) { mIsMeasured &= pace == mPace; }
    bool isMeasured() const { return mIsMeasured; }

    // Whether the sound's own end is where it is asked to end, but for rounding. What is left over belongs to the next
    // sound.
    bool isPunctual() const;
    // The clock at which the channel stops; 0: not yet known, or never.
    ClockTime stopClock() const;
    bool isCutEarly() const;                // before the sound's own end
    bool isAtLoopEnd() const;               // the sound is asked to end where a round of its endless loop ends
    void skipFade() { mIsSeamless = true; } // the next sound continues this one without a fade
    bool needsFade() const { return isCutEarly() && !mIsSeamless; }
    // When the next sound may follow. `Unknown` also for what never ends.
    EndTime endTime() const;

private:
    static constexpr double kNever = std::numeric_limits<double>::infinity();
    double naturalEnd() const;

    ClockTime mRequested = 0;
    bool mIsCut = false;
    bool mIsSeamless = false;
    bool mIsMeasured = false;
    double mPace = 0;
    double mLastRoundEnd = kNever; // the sound's own end, if an endless loop is not repeated any more
    double mLoopEnd = 0;           // end of the present round of the loop
    double mRoundClocks = 0;       // clocks for each round of an endless loop; 0: there is none
};
