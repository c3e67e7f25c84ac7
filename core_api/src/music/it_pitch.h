// The pitch of IT notes. A module counts it in periods, which are lower for higher notes: either linear ones, 64 to a
// semitone, or those of the first trackers, which divide a clock. The rate is that of the sample at note 60.
#pragma once
#include <cstdint>

struct ITPitch
{
    bool isLinear = false;

    int period(int note, uint32_t rate) const;
    // Hz of the sample's frames; 0 for a period that has none.
    float frequency(int period) const;
    // What halves of a semitone make of the period of a note: less for higher ones.
    int bend(int note, int halves, uint32_t rate) const;
};
