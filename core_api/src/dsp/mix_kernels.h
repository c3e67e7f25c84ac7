// The inner loops of mixing and of sample conversion. They use nothing but their arguments, so any thread may call
// them.
#pragma once
#include "zirk_common.h"

// Mixes `frames` interleaved frames with the gains of a kernel matrix (dsp/mixmatrix.h). With `overwrite`, replaces the
// content of `out`; otherwise adds to it. Buffers need no alignment and must not overlap.
using MixKernel = void (*)(const float *in, float *out, uint32_t frames, const float *matrix, int inChannels,
                           int outChannels, bool overwrite);

enum MixKernelIndex
{
    kMixDiagonal, // n to n channels, reads only the diagonal of the matrix; faster if all its gains are 1
    kMixMonoToMono,
    kMixMonoToStereo,
    kMixStereoToStereo,
    kMixMonoTo6,
    kMixStereoTo6,
    kMixQuadTo6,
    kMix6To6Row0,   // only the first output channel gets a signal
    kMix6To6Rows01, // only the first two output channels get a signal
    kMix6To6,
    kMixMonoTo8,
    kMixStereoTo8,
    kMix8To8,
    kMixAnyToAny,
    kNumMixKernels
};

// The kernels of all tables give exactly the same results.
extern const MixKernel gMixKernelsGeneric[kNumMixKernels]; // without explicit vector code
extern const MixKernel gMixKernelsVector[kNumMixKernels];  // four lanes
extern const MixKernel gMixKernelsWide[kNumMixKernels];    // eight lanes, for processors that have them
extern const MixKernel *gMixKernels; // the table for this processor, chosen when the library loads

constexpr uint32_t kRampSamples = 64; // length of the ramp when the host changes a level

// Multiplies samples with a gain that ramps linearly from `startGain` to `endGain` over `rampFrames` frames, and then
// stays at `endGain`. If `frames` is less than `rampFrames`, the block ends before the gain reaches `endGain`.
void applyGainRamp(float *samples, int channels, uint32_t frames, float startGain, float endGain, uint32_t rampFrames);

// Converts `count` samples from one format to another, and multiplies them by `scale`. At least one of the two formats
// must be float: otherwise the function returns ZIRK_ERR_DSP_WRONG_FORMAT. Strides are in samples. From float to
// integer, the fraction is cut off and values are clipped. From float to float, `clip` limits values to -1..1.
ZIRK_RESULT convertPCM(void *destination, const void *source, ZIRK_SOUND_FORMAT destinationFormat,
                       ZIRK_SOUND_FORMAT sourceFormat, uint32_t count, int destinationStride, int sourceStride,
                       bool clip, float scale);

// Reorders the channels of a sound from `order` to the engine's order. `order` is a ZIRK_CHANNELORDER, or one of the
// orders in core/speakers.h; unknown values change nothing. For a ZIRK_CHANNELORDER, the same call also converts from
// the engine's order to `order`: outputs use it in this direction.
ZIRK_RESULT remapChannelOrder(float *buffer, int frames, int channels, uint32_t order);
