// Reading samples of any format at another rate. A position is 32.32 fixed point: the frame and its fraction; each
// output frame moves it by `step`, and a negative step, in two's complement, plays backwards.
#pragma once
#include "core/position.h"
#include "zirk_common.h"

enum ResamplerMethod
{
    kResampleNone = 1,
    kResampleLinear = 2, // also for every other value
    kResampleCubic = 3,
    kResampleSpline = 4
};

// Writes `frames` interleaved float frames and advances the position. The caller ensures that the source has all frames
// that are read.
using ResampleKernel = void (*)(float *out, uint32_t frames, const void *source, ZIRK_SOUND_FORMAT format,
                                uint64_t *position, uint64_t step, int channels);

// A kernel, and how many frames it reads before and after the one at each position.
struct Resampling
{
    ResampleKernel run;
    int before;
    int after;
};

// If neither position nor step has a fraction, no method interpolates.
Resampling chooseResampling(int method, uint64_t position, uint64_t step);

// How many samples the kernels make at a time: 1, 4 or 8, with results that are the same to the bit. Chosen for this
// processor when the library loads.
extern int gResampleLanes;

// The number of output frames until the position has moved by `distance`; UINT64_MAX when the step is 0.
inline uint64_t framesToCover(int64_t distance, uint64_t step)
{
    if (distance <= 0)
        return 0;
    return step ? (uint64_t(distance) - 1) / step + 1 : UINT64_MAX;
}
