// Converts notes of IT modules to periods, and periods to playback rates. A higher note has a smaller period. There are
// two kinds of periods. Linear ones: a semitone is always 64. Those of the first trackers: the playback rate is a clock
// rate divided by the period. `rate` is the sample's playback rate at note 60, in Hz.
#pragma once
#include <cstdint>

struct ITPitch
{
    bool isLinear = false;

    int period(int note, uint32_t rate) const;
    // Returns the playback rate in Hz; 0 if `period` is invalid.
    float frequency(int period) const;
    // Returns by how much the period decreases when the pitch rises by `halfSemitones` half semitones.
    int periodDifference(int note, int halfSemitones, uint32_t rate) const;
};
