// Converts notes of IT modules to periods, and periods to frequencies. Higher notes have lower periods. A module has
// either linear periods, 64 to a semitone, or those of the first trackers: there the frequency is a clock rate divided
// by the period. `rate` is the sample's playback rate at note 60, in Hz.
#pragma once
#include <cstdint>

struct ITPitch
{
    bool isLinear = false;

    int period(int note, uint32_t rate) const;
    // The sample's playback rate in Hz; 0 if `period` has no valid frequency.
    float frequency(int period) const;
    // Returns by how much the period falls when the note rises by `halfSemitones`.
    int bend(int note, int halfSemitones, uint32_t rate) const;
};
