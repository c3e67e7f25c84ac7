// Converts notes of IT modules to periods, and periods to playback rates. A higher note has a smaller period. A module
// uses one of two kinds of periods. With linear periods, each semitone changes the period by 64. With the periods of
// the first trackers, the playback rate is kMusicClock divided by the period.
#pragma once
#include <cstdint>

struct ITPitch
{
    bool isLinear = false; // whether the module uses linear periods

    // Returns the period of a note. `rate` is the sample's playback rate at note 60, in Hz.
    int period(int note, uint32_t rate) const;
    // Returns the playback rate in Hz; 0 if `period` is invalid.
    float frequency(int period) const;
    // Returns by how much the period of `note` decreases when its pitch rises by `halfSemitones` half semitones.
    int periodDifference(int note, int halfSemitones, uint32_t rate) const;
};
