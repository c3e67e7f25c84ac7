// How a sound goes round: between which frames, and how often.
#pragma once
#include <cstdint>

// In frames. One value, so that nobody meets half of a change.
struct LoopPoints
{
    uint32_t start = 0;
    uint32_t length = 0;

    uint64_t end() const { return uint64_t(start) + length; }
    uint32_t last() const { return length ? start + length - 1 : start; }
    // From behind the end a sound goes on inside.
    uint64_t enter(uint64_t frame) const { return length && frame >= end() ? start + (frame - start) % length : frame; }
    bool operator==(const LoopPoints &) const = default;
};

struct Loop
{
    bool isOn = false;
    LoopPoints points;
    int count = 0; // how often it goes back; -1: for ever

    bool goesBack() const { return isOn && count != 0 && points.length; }
    bool goesBackAt(uint64_t frame) const { return goesBack() && frame >= points.end(); }
    bool operator==(const Loop &) const = default;
};
