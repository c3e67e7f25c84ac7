// Loop points and loop count of a sound.
#pragma once
#include <algorithm>
#include <cstdint>

// The start and length of a loop, in frames. Both are read and written together as one atomic value, so that no thread
// sees a new start with an old length. Clang only does that without a lock if the type itself is aligned to its size.
struct alignas(8) LoopPoints
{
    uint32_t start = 0;
    uint32_t length = 0;

    // The frame after the last frame of the loop.
    uint64_t end() const { return uint64_t(start) + length; }
    // The last frame of the loop; `start` if the length is 0.
    uint32_t last() const { return length ? start + length - 1 : start; }
    // Returns which frame of the sound is played at `frame`. `frame` counts all frames since the sound's start, and
    // continues to grow while the sound loops.
    uint64_t wrap(uint64_t frame) const { return length && frame >= end() ? start + (frame - start) % length : frame; }
    bool operator==(const LoopPoints &) const = default;
};

// Playback has left the loop from `start` to `end`, and reached `position`. Returns the position in the loop at which
// it continues. In a bidirectional loop, also reverses the direction.
inline int64_t continueInLoop(int64_t position, int64_t start, int64_t end, bool isBidirectional, bool &isBackwards)
{
    if (isBidirectional)
    {
        const int64_t turningPoint = isBackwards ? start : end;
        isBackwards = !isBackwards;
        return std::clamp(2 * turningPoint - position, start, end);
    }
    const int64_t offsetInLoop = (position - start) % (end - start);
    return offsetInLoop < 0 ? end + offsetInLoop : start + offsetInLoop;
}

// Converts a frame number when the host changes the speed of a song, which becomes `factor` times as long. UINT32_MAX
// stands for an unknown end and is not changed.
inline uint32_t scaleFrames(uint32_t frame, double factor)
{
    return frame == UINT32_MAX ? frame : uint32_t(std::min(frame * factor + 0.5, double(UINT32_MAX - 1)));
}
inline LoopPoints scaleFrames(LoopPoints loop, double factor)
{
    const uint32_t start = scaleFrames(loop.start, factor);
    return {start, std::max(scaleFrames(uint32_t(loop.end()), factor), start + 1) - start};
}

// The loop settings of a playing channel.
struct Loop
{
    bool isOn = false;
    LoopPoints points;
    int count = 0; // number of jumps back to the loop start that remain; -1: infinite

    bool willLoop() const { return isOn && count != 0 && points.length; }
    // Whether a play position that has reached `frame` must jump back into the loop.
    bool wrapsAt(uint64_t frame) const { return willLoop() && frame >= points.end(); }
    bool operator==(const Loop &) const = default;
};
