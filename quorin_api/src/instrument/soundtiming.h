// How long a sound lasts, and when it ends. This is pure arithmetic, and uses no channels.
#pragma once
#include "instrument/instrument.h"
#include "playback/resource.h"

#include <limits>

// A position in a sound, and how often the loop still repeats from there. Positions and lengths are in samples of the
// sound, unless stated otherwise.
struct SoundPosition
{
    uint32_t sample = 0;
    int32_t loopsLeft = 0; // how often the loop still repeats, or InstrumentModel::kEndless

    // Returns the position that a sound reaches when `offset` samples have been played from its beginning. Repetitions
    // of the loop count.
    static SoundPosition atOffset(const ResourceInfo &info, uint64_t offset, int32_t loopCount);
    // Number of samples until the sound ends by itself. An endless loop counts as if it didn't repeat any more.
    uint64_t samplesLeft(const ResourceInfo &info) const;
};

// When a sound ends, by itself or because of the planned stop. An endless loop ends with the repetition that plays at a
// stop that isn't a cut. Clocks are those of the channel group that the sound plays in.
class SoundEnd
{
public:
    explicit SoundEnd(const PlannedStop &stop) : mStop(stop) {} // `stop`: of the instrument that owns this object

    // Calculates the sound's own end from its position at a clock. `clocksPerSample` is 0 if the pitch is 0. While the
    // sound plays, its position is rounded to whole samples. So the result is only exact if it is calculated when the
    // sound starts. The result is valid until `clocksPerSample` changes.
    void calculate(double clock, const SoundPosition &position, const ResourceInfo &info, double clocksPerSample);
    void invalidate() { mIsCalculated = false; } // called when the loop count or the sound has changed
    void onPitchChanged(double clocksPerSample) { mIsCalculated &= clocksPerSample == mClocksPerSample; }
    bool isCalculated() const { return mIsCalculated; }

    // Whether the sound ends by itself at the stop, apart from rounding. If the sound is a sample or two longer, these
    // samples are dropped, because the next sound plays there.
    bool endsNaturallyAtStop() const;
    // The clock at which the channel stops, because the sound is cut off or has reached its own end. 0: not yet known,
    // or never.
    ClockTime actualStop() const;
    bool isCutBeforeNaturalEnd() const;
    bool needsFade() const { return isCutBeforeNaturalEnd() && !mStop.skipsFade; }
    // The clock from which on an endless loop may be told that its present repetition is the last one.
    ClockTime lastRepetitionStart() const;
    bool isStopAtLoopEnd() const; // an endless loop ends one of its repetitions at the stop
    // Returns when the next sound may follow: EndTime::Unknown if the end is not known yet, or if the sound never ends.
    EndTime endTime() const;

private:
    static constexpr double kNever = std::numeric_limits<double>::infinity();
    double naturalEnd() const; // the clock at which the sound ends if it isn't cut off

    const PlannedStop &mStop;
    bool mIsCalculated = false; // the following values are valid
    double mClocksPerSample = 0;
    // The clock at which the sound ends by itself. An endless loop ends there if its present repetition is the last
    // one.
    double mEarliestEnd = kNever;
    double mLoopEnd = 0;    // clock at which the loop's present repetition ends
    double mLoopClocks = 0; // length of each repetition of an endless loop; 0: there is no endless loop
};
