// The inner loops of mixing and of sample conversion. Pure functions of their arguments, for any thread.
#pragma once
#include "zirk_common.h"

// Mixes `frames` interleaved frames through a kernel matrix (dsp/mixmatrix.h): the output is set with `overwrite`, else
// added to. Buffers need no alignment and must not overlap.
using MixKernel = void (*)(const float *in, float *out, uint32_t frames, const float *matrix, int inChannels,
                           int outChannels, bool overwrite);

enum MixKernelIndex
{
    kMixDiagonal, // n to n, reads only the matrix's diagonal; if that is all ones, it copies or adds without gains
    kMixMonoToMono,
    kMixMonoToStereo,
    kMixStereoToStereo,
    kMixMonoTo6,
    kMixStereoTo6,
    kMixQuadTo6,
    kMix6To6Row0, // the other five channels get nothing
    kMix6To6Rows01,
    kMix6To6,
    kMixMonoTo8,
    kMixStereoTo8,
    kMix8To8,
    kMixAnyToAny,
    kNumMixKernels
};

// The results of all tables are the same to the bit.
extern const MixKernel gMixKernelsGeneric[kNumMixKernels]; // plain loops
extern const MixKernel gMixKernelsVector[kNumMixKernels];  // four lanes
extern const MixKernel gMixKernelsWide[kNumMixKernels];    // eight, for processors that have them
extern const MixKernel *gMixKernels; // the table for this processor, chosen when the library loads

// Multiplies samples with a gain that moves from `from` to `to` in a straight line over `rampFrames` frames. A block
// that is shorter than the ramp ends on the way.
void scaleTo(float *samples, int channels, uint32_t frames, float from, float to, uint32_t rampFrames);

// Converts `count` samples between float and another format, or float and float; strides are in samples. Float becomes
// integer by cutting off the fraction, and never wraps; `clip` limits float to float to -1..1. Two integer formats give
// ZIRK_ERR_DSP_WRONG_FORMAT.
ZIRK_RESULT convertPCM(void *destination, const void *source, ZIRK_SOUND_FORMAT destinationFormat,
                       ZIRK_SOUND_FORMAT sourceFormat, uint32_t count, int destinationStride, int sourceStride,
                       bool clip, float scale);

// Brings frames of a sound from a ZIRK_CHANNELORDER, or one of those in core/speakers.h, into the engine's order. The
// same call also converts from the engine's order to a ZIRK_CHANNELORDER, for outputs. Other values change nothing.
ZIRK_RESULT remapChannelOrder(float *buffer, int frames, int channels, uint32_t order);
