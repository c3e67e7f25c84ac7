/*
 * Prepares a converter for new rates and allocates its sample buffer only when needed.
 */
#include "codec/rate_converter.h"
#include "runtime/debug.h"

ZIRK_RESULT RateConverter::start(int channels, int fromRate, int toRate)
{
    // If a check below fails, the rate stays 0 and readOutput() returns no frames.
    stop();
    ZIRK_REQUIRE(channels > 0 && fromRate > 0 && toRate > 0, ZIRK_ERR_BAD_ARGUMENT);
    if (channels > mChannels || !mFrames)
        mFrames = makeArray<float>(uint64_t(channels) * kCapacity);
    ZIRK_REQUIRE(mFrames, ZIRK_ERR_NO_MEMORY);
    mChannels = channels;
    mFromRate = fromRate;
    mStep = positionOf(uint32_t(fromRate)) / uint32_t(toRate);
    std::fill_n(mFrames.get(), size_t(channels) * kCapacity, 0.0f);
    mNumNewFrames = 0;
    // With index 2, interpolate() finds the first new sample in y[1].
    mPosition = positionOf(kHistory - 1); // the first output frame is exactly the first input frame
    return ZIRK_OK;
}
