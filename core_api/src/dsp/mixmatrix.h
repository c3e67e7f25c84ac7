// How much of each input channel goes into each output channel. MixMatrix is what connections keep; a kernel matrix is
// what the mix kernels read for one block.
#pragma once
#include "zirk_common.h"

class MemPool;

constexpr float kSilentGain = 0.00002f; // -94 dB: not worth mixing

// Rows of a kernel matrix lie this far apart: the gain of input c into output r is at r * kKernelStride + c.
constexpr int kKernelStride = ZIRK_MAX_CHANNEL_WIDTH;
constexpr int kKernelSize = ZIRK_MAX_CHANNEL_WIDTH * kKernelStride;

// Without storage the matrix reads as the identity. The owner passes the pool for the storage with each call; for
// connections that is the system's mDSPLevelsPool. Copying a MixMatrix copies only the pointer to its storage.
struct MixMatrix
{
    // Frees the old storage and takes new one for outChannels rows of inChannels gains, which are not cleared.
    ZIRK_RESULT alloc(MemPool &pool, int outChannels, int inChannels);
    ZIRK_RESULT release(MemPool &pool);

    // Rows of the caller's matrix lie `hop` gains apart, 0 meaning its number of inputs. `set` keeps the dimensions: it
    // pads with zeros or cuts.
    ZIRK_RESULT set(const float *source, int outChannels, int inChannels, int hop);
    // A null destination asks for the dimensions; counts of 0 mean all that is there.
    ZIRK_RESULT get(float *destination, int *outChannels, int *inChannels, int hop) const;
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

// Checks a caller's matrix before it is used; rows lie `hop` gains apart, as in MixMatrix::set.
bool hasFiniteGains(const float *matrix, int outChannels, int inChannels, int hop);

// The gains between two channel counts that are used when no matrix is set. Writes only what is not zero: clear the
// kernel matrix first. `raw` maps channel n to channel n, whatever speakers they are.
ZIRK_RESULT buildDefaultMixMatrix(float *kernelMatrix, bool raw, int outChannels, int inChannels, float gain);

// Combines two steps of mixing. The first is a matrix with `rows` outputs, whose gains are gainOf(row, in). The second
// mixes these outputs to `outChannels` channels, with the default gains. Adds the combined gains to the kernel matrix.
template <class GainOf>
void addOnward(float *kernelMatrix, bool raw, int outChannels, int rows, int inChannels, float gain, GainOf gainOf)
{
    float onward[kKernelSize] = {};
    buildDefaultMixMatrix(onward, raw, outChannels, rows, gain);
    for (int out = 0; out < outChannels; ++out)
        for (int row = 0; row < rows; ++row)
            if (const float way = onward[out * kKernelStride + row]; way != 0)
                for (int in = 0; in < inChannels; ++in)
                    kernelMatrix[out * kKernelStride + in] += way * gainOf(row, in);
}
