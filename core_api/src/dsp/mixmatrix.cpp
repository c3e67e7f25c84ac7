#include "dsp/mixmatrix.h"

#include "runtime/debug.h"
#include "runtime/give.h"
#include "runtime/memory.h"

#include <algorithm>
#include <cmath>
#include <cstring>

ZIRK_RESULT MixMatrix::alloc(MemPool &pool, int outChannels, int inChannels)
{
    release(pool);
    mData = static_cast<float *>(pool.alloc(uint64_t(outChannels) * inChannels * sizeof(float)));
    ZIRK_REQUIRE(mData, ZIRK_ERR_NO_MEMORY);
    mNumOut = int16_t(outChannels);
    mNumIn = int16_t(inChannels);
    return ZIRK_OK;
}

ZIRK_RESULT MixMatrix::release(MemPool &pool)
{
    pool.free(mData);
    *this = {};
    return ZIRK_OK;
}

ZIRK_RESULT MixMatrix::set(const float *source, int outChannels, int inChannels, int rowStride)
{
    ZIRK_REQUIRE(mData, ZIRK_ERR_BAD_HANDLE);
    ZIRK_REQUIRE(source, ZIRK_ERR_BAD_ARGUMENT);
    const int stride = rowStride ? rowStride : inChannels;
    for (int out = 0; out < mNumOut; ++out)
    {
        float *row = mData + out * mNumIn;
        const int copiedColumns = out < outChannels ? std::clamp<int>(inChannels, 0, mNumIn) : 0;
        std::copy_n(source + out * stride, copiedColumns, row);
        std::fill(row + copiedColumns, row + mNumIn, 0.0f);
    }
    return ZIRK_OK;
}

ZIRK_RESULT MixMatrix::get(float *destination, int *outChannels, int *inChannels, int rowStride) const
{
    if (!destination)
    {
        give(outChannels, mNumOut);
        give(inChannels, mNumIn);
        return outChannels || inChannels ? ZIRK_OK : ZIRK_ERR_BAD_ARGUMENT;
    }
    ZIRK_REQUIRE(outChannels && inChannels, ZIRK_ERR_BAD_ARGUMENT);
    if (!*outChannels)
        *outChannels = mNumOut;
    if (!*inChannels)
        *inChannels = mNumIn;
    const auto isChannelCount = [](int count) { return count >= 0 && count <= ZIRK_MAX_CHANNEL_WIDTH; };
    ZIRK_REQUIRE(isChannelCount(*outChannels) && isChannelCount(*inChannels) && rowStride >= 0, ZIRK_ERR_BAD_ARGUMENT);

    const int stride = rowStride ? rowStride : *inChannels;
    for (int out = 0; out < *outChannels; ++out)
        for (int in = 0; in < *inChannels; ++in)
            destination[out * stride + in] = at(out, in);
    return ZIRK_OK;
}

ZIRK_RESULT MixMatrix::copy(MemPool &pool, const MixMatrix &source)
{
    if (!source.mData)
        return mData ? release(pool) : ZIRK_OK;
    const int gainCount = source.mNumOut * source.mNumIn;
    if (!mData || gainCount != mNumOut * mNumIn)
        if (const ZIRK_RESULT result = alloc(pool, source.mNumOut, source.mNumIn); result != ZIRK_OK)
            return result;
    mNumOut = source.mNumOut;
    mNumIn = source.mNumIn;
    std::memmove(mData, source.mData, gainCount * sizeof(float));
    return ZIRK_OK;
}

bool hasFiniteGains(const float *matrix, int outChannels, int inChannels, int rowStride)
{
    const size_t stride = rowStride ? rowStride : inChannels;
    for (int out = 0; out < outChannels; ++out)
        if (!std::all_of(matrix + out * stride, matrix + out * stride + inChannels,
                         [](float gain) { return std::isfinite(gain); }))
            return false;
    return true;
}
