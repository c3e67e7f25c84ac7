// Matrices with the gain from each input channel to each output channel. Connections store a MixMatrix. The mix kernels
// read a kernel matrix, which is calculated from the MixMatrix for each block.
#pragma once
#include "zirk_common.h"

class MemPool;

constexpr float kSilentGain = 0.00002f; // -94 dB: a signal with a smaller gain is not mixed

// The distance between two rows of a kernel matrix: the gain from input c to output r is at r * kKernelStride + c.
constexpr int kKernelStride = ZIRK_MAX_CHANNEL_WIDTH;
constexpr int kKernelSize = ZIRK_MAX_CHANNEL_WIDTH * kKernelStride;

// Without memory for its gains (mData), the matrix is the identity matrix. The owner passes the pool for this memory to
// each call; for connections that is the system's mDSPLevelsPool. Copying a MixMatrix copies only the pointer to the
// gains.
struct MixMatrix
{
    // Frees the old gains and allocates outChannels rows of inChannels gains, which are not cleared.
    ZIRK_RESULT alloc(MemPool &pool, int outChannels, int inChannels);
    ZIRK_RESULT release(MemPool &pool);

    // Copies the caller's matrix. `rowStride` is the distance between its rows; 0: inChannels. The dimensions of this
    // MixMatrix don't change: missing gains become 0, and additional ones are ignored.
    ZIRK_RESULT set(const float *source, int outChannels, int inChannels, int rowStride);
    // Copies the gains to `destination`. If `destination` is null, only returns the dimensions of this matrix. A
    // channel count of 0 is replaced by the dimension of this matrix.
    ZIRK_RESULT get(float *destination, int *outChannels, int *inChannels, int rowStride) const;
    // Copies the dimensions and the gains of `source` into this matrix's own memory, which it allocates if necessary.
    ZIRK_RESULT copy(MemPool &pool, const MixMatrix &source);

    int numout() const { return mNumOut; }
    int numin() const { return mNumIn; }
    float at(int out, int in) const
    {
        if (!mData)
            return out == in;
        return out < mNumOut && in < mNumIn ? mData[out * mNumIn + in] : 0.0f;
    }

    int16_t mNumIn = 0;
    int16_t mNumOut = 0;
    float *mData = nullptr; // mNumOut rows of mNumIn gains
};

// Whether all gains of a caller's matrix are finite. `rowStride` is as in MixMatrix::set.
bool hasFiniteGains(const float *matrix, int outChannels, int inChannels, int rowStride);

// Calculates the default gains: they mix one number of channels to another if no matrix is set. Multiplies them by
// `gain`. Writes only gains that are not 0, so clear the kernel matrix first. If `isRaw` is set, the channels don't
// belong to speakers, and input n is mixed only to output n.
ZIRK_RESULT buildDefaultMixMatrix(float *kernelMatrix, bool isRaw, int outChannels, int inChannels, float gain);

// Combines two mixes in one kernel matrix. The first mix has the gains gainOf(row, in), and gives `rows` channels. The
// second one mixes these channels to `outChannels` channels with the default gains, times `gain`. The function adds the
// combined gains to the kernel matrix.
template <class GainOf>
void addThroughDefaultMix(float *kernelMatrix, bool isRaw, int outChannels, int rows, int inChannels, float gain,
                          GainOf gainOf)
{
    float defaultGains[kKernelSize] = {};
    buildDefaultMixMatrix(defaultGains, isRaw, outChannels, rows, gain);
    for (int out = 0; out < outChannels; ++out)
        for (int row = 0; row < rows; ++row)
            if (const float defaultGain = defaultGains[out * kKernelStride + row]; defaultGain != 0)
                for (int in = 0; in < inChannels; ++in)
                    kernelMatrix[out * kKernelStride + in] += defaultGain * gainOf(row, in);
}
