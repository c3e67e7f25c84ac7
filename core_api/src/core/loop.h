// How a sound loops: between which frames, and how often.
#pragma once
#include <algorithm>
#include <cstdint>

// The start and length of a loop, in frames. Threads read and write both as one value, so that none sees half of a
// change.
struct LoopPoints
{
    uint32_t start = 0;
    uint32_t length = 0;

    uint64_t end() const { return uint64_t(start) + length; }
    uint32_t last() const { return length ? start + length - 1 : start; }
    // The frame that a looping sound plays in place of `frame`, if that lies after the loop's end. Otherwise just
    // `frame`.
    uint64_t wrap(uint64_t frame) const { return length && frame >= end() ? start + (frame - start) % length : frame; }
    bool operator==(const LoopPoints &) const = default;
};

// The number of a frame after the sound has been stretched to `factor` times its length. UINT32_MAX, which stands for
// an unknown end, stays as it is.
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
    int count = 0; // how often the sound goes back to the start; -1: for ever

    bool willLoop() const { return isOn && count != 0 && points.length; }
    bool wrapsAt(uint64_t frame) const { return willLoop() && frame >= points.end(); }
    bool operator==(const Loop &) const = default;
};
