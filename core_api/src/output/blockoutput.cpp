// In real time, the output's thread calls mixer() again and again, which mixes a block when the clock says that a
// device would need one.
#include "output/blockoutput.h"
#include "codec/codec.h"
#include "runtime/debug.h"
#include "runtime/os.h"

#include <algorithm>

// If the output's thread was held up for longer than this, the missed blocks are skipped.
constexpr uint32_t kStallMs = 1000;

ZIRK_RESULT BlockOutput::init(ZIRK_OUTPUT_STATE *state, const int *outputRate, ZIRK_SPEAKERMODE *speakerMode,
                              int *speakerModeChannels, const ZIRK_SOUND_FORMAT *outputFormat, int blockLength)
{
    ZIRK_ASSERT(state, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(outputRate, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(speakerMode, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(speakerModeChannels, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(outputFormat, ZIRK_ERR_BAD_ARGUMENT);
    if (*speakerMode == ZIRK_SPEAKERMODE_DEFAULT)
    {
        *speakerMode = ZIRK_SPEAKERMODE_STEREO;
        *speakerModeChannels = 2;
    }
    mRate = std::max(*outputRate, 1);
    mChannels = *speakerModeChannels;
    mBlockLength = uint32_t(blockLength);
    // The output's thread checks the clock three times per block. If the blocks are long, it checks more often, so that
    // the pause between two checks never looks like a stall.
    mSleepMs = uint32_t(std::clamp<uint64_t>(uint64_t(mBlockLength) * 1000 / mRate / 3, 1, kStallMs / 2));

    const uint64_t bytes = uint64_t(mChannels) * mBlockLength * std::max(bytesPerSample(*outputFormat), 1u);
    mBuffer = makeArray<char>(bytes);
    ZIRK_REQUIRE(mBuffer, ZIRK_ERR_NO_MEMORY);
    mBlockBytes = uint32_t(bytes);
    return ZIRK_OK;
}

static BlockOutput *outputOf(ZIRK_OUTPUT_STATE *state)
{
    return static_cast<BlockOutput *>(state->plugindata);
}

ZIRK_RESULT BlockOutput::start(ZIRK_OUTPUT_STATE *state)
{
    uint32_t nowMs;
    ZIRK_TRY(ZIRK_OS_Time_GetMs(&nowMs));
    outputOf(state)->startClock(nowMs);
    return ZIRK_OK;
}

ZIRK_RESULT BlockOutput::close(ZIRK_OUTPUT_STATE *state)
{
    Owned<BlockOutput> output(outputOf(state));
    state->plugindata = nullptr;
    return output ? output->finishOutput() : ZIRK_OK;
}

ZIRK_RESULT BlockOutput::update(ZIRK_OUTPUT_STATE *state)
{
    BlockOutput *output = outputOf(state);
    ZIRK_TRY(state->readfrommixer(state, output->mBuffer.get(), output->mBlockLength));
    return output->writeBlock();
}

ZIRK_RESULT BlockOutput::mixer(ZIRK_OUTPUT_STATE *state)
{
    uint32_t nowMs;
    ZIRK_TRY(ZIRK_OS_Time_GetMs(&nowMs));
    if (outputOf(state)->isBlockDue(nowMs))
        return update(state);
    return ZIRK_OS_Time_Sleep(outputOf(state)->mSleepMs);
}

// Whether a device would have played a whole block more than was mixed so far.
bool BlockOutput::isBlockDue(uint32_t nowMs)
{
    uint32_t elapsedMs = nowMs - mLastMs;
    mLastMs = nowMs;
    if (elapsedMs > kStallMs)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, nullptr, threadName(),
                 "Stall detected, %dms since last mix, audio will be discontinuous\n", int(elapsedMs));
        elapsedMs = 0;
    }
    const uint64_t dueThousandths = uint64_t(mRate) * elapsedMs + mDueFraction;
    mFramesDue += uint32_t(dueThousandths / 1000);
    mDueFraction = uint32_t(dueThousandths % 1000);
    if (mFramesDue - mFramesMixed < mBlockLength)
        return false;
    mFramesMixed += mBlockLength;
    return true;
}
