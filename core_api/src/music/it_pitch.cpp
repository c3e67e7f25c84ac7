#include "music/it_pitch.h"

#include "music/music.h"

#include <algorithm>
#include <cmath>

// The period of a note, in the units of the first trackers. IT modules have one more octave, below the lowest one in
// kMusicPeriods.
static uint32_t clockPeriod(int note)
{
    constexpr int kOctave = 12;
    note = std::clamp(note, 0, kMusicNotes + kOctave - 1);
    return uint32_t(note < kOctave ? 2 * kMusicPeriods[note] : kMusicPeriods[note - kOctave]);
}

int ITPitch::period(int note, uint32_t rate) const
{
    constexpr float kInverseMiddleCRate = 0.00011957432f; // 1 / 8363 Hz
    constexpr float kPeriodsPerLogarithm = 1107.99f;      // 768 / ln 2, because an octave has 768 linear periods
    if (isLinear)
        return (120 - note) * 64 - int(std::log(float(rate) * kInverseMiddleCRate) * kPeriodsPerLogarithm);
    // clockPeriod() is the period for a sample whose middle C plays at 8363 Hz.
    return int(clockPeriod(note) * 8363 / rate);
}

float ITPitch::frequency(int period) const
{
    if (isLinear) // the period 3840 is note 60, where a sample normally plays at 8363 Hz
        return std::floor(std::exp2(float(double(3840 - period) / 768)) * 8363.0f);
    return period > 0 ? float(kMusicClock / uint32_t(period)) : 0;
}

int ITPitch::periodDifference(int note, int halfSemitones, uint32_t rate) const
{
    if (isLinear)
        return halfSemitones * 32;
    // The period of the pitch halfway between two neighbouring notes is the mean of their periods.
    const int lowerSemitones = halfSemitones >> 1, upperSemitones = lowerSemitones + (halfSemitones & 1);
    return period(note, rate) - (period(note + lowerSemitones, rate) + period(note + upperSemitones, rate)) / 2;
}
