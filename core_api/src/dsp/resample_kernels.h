// Reads samples of any format at another rate, with interpolation. A position is 32.32 fixed point: the frame and its
// fraction. Each output frame advances the position by `step`. To play backwards, `step` is a negative number in two's
// complement.
#pragma once
#include "core/position.h"
#include "zirk_common.h"

enum ResamplerMethod
{
    kResampleNone = 1,
    kResampleLinear = 2, // also used for unknown values
    kResampleCubic = 3,
    kResampleSpline = 4
};

// Writes `frames` interleaved float frames and advances the position. The source must contain all frames that the
// kernel reads, also before and after the positions: see Resampling.
using ResampleKernel = void (*)(float *out, uint32_t frames, const void *source, ZIRK_SOUND_FORMAT format,
                                uint64_t *position, uint64_t step, int channels);

// A kernel, and how many frames it reads before and after the frame of each position.
struct Resampling
{
    ResampleKernel run;
    int framesBefore;
    int framesAfter;
};

// Returns the kernel for a ResamplerMethod. If neither `position` nor `step` has a fraction, the kernel does not
// interpolate.
Resampling chooseResampling(int method, uint64_t position, uint64_t step);

// How many samples the kernels calculate together, in one vector: 1, 4 or 8. The number is chosen for this processor
// when the library loads, and does not change the results.
extern int gResampleLanes;

// Returns the number of output frames after which the position has advanced by at least `distance`; UINT64_MAX if the
// step is 0. `distance` and `step` must have the same unit.
inline uint64_t framesToCover(int64_t distance, uint64_t step)
{
    if (distance <= 0)
        return 0;
    return step ? (uint64_t(distance) - 1) / step + 1 : UINT64_MAX;
}
