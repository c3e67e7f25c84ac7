// How a sound goes round: between which frames, and how often.
#pragma once
#include <algorithm>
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

// Where a frame is when all takes so many times as long. An unknown end stays one.
inline uint32_t stretched(uint32_t frame, double factor)
{
    return frame == UINT32_MAX ? frame : uint32_t(std::min(frame * factor + 0.5, double(UINT32_MAX - 1)));
}
inline LoopPoints stretched(LoopPoints loop, double factor)
{
    const uint32_t start = stretched(loop.start, factor);
    return {start, std::max(stretched(uint32_t(loop.end()), factor), start + 1) - start};
}

struct Loop
{
    bool isOn = false;
    LoopPoints points;
    int count = 0; // how often it goes back; -1: for ever

    bool goesBack() const { return isOn && count != 0 && points.length; }
    bool goesBackAt(uint64_t frame) const { return goesBack() && frame >= points.end(); }
    bool operator==(const Loop &) const = default;
};
