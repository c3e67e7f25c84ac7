/*
 * Turns elapsed time into a total of frames due, and releases one block per call once a whole
 * block is owed.
 */
#include "output/pacer.h"
#include "runtime/debug.h"
#include "runtime/os.h"

#include <algorithm>

constexpr uint32_t kStallMs = 1000;

void Pacer::init(int rate, uint32_t blockLength)
{
    // At least 1, because the rate is a divisor below.
    mRate = std::max(rate, 1);
    mBlockLength = blockLength;
    // Three looks for each block.
    mSleepMs = uint32_t(std::max<uint64_t>(uint64_t(blockLength) * 1000 / mRate / 3, 1));
}

void Pacer::start()
{
    ZIRK_OS_Time_GetMs(&mLastMs);
}

bool Pacer::waitForBlock(const char *function)
{
    uint32_t now;
    ZIRK_OS_Time_GetMs(&now);
    uint32_t elapsed = now - mLastMs;
    mLastMs = now;
    if (elapsed > kStallMs)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, nullptr, function,
                 "Stall detected, %dms since last mix, audio will be discontinuous\n", int(elapsed));
        // Adds no frames for the stall, so no burst of late blocks follows.
        elapsed = 0;
    }
    // At 48000 Hz, 10 ms add 480 frames.
    mFramesDue += uint32_t(uint64_t(mRate) * elapsed / 1000);
    if (mFramesDue - mFramesMixed < mBlockLength)
    {
        ZIRK_OS_Time_Sleep(mSleepMs);
        return false;
    }
    mFramesMixed += mBlockLength;
    return true;
}
