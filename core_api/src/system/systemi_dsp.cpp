// Connections that the host creates, the pools of source units, and stopping the channels that play a unit.
#include "channel/channeli.h"
#include "dsp/connectionpool.h"
#include "dsp/dsp_codecpool.h"
#include "dsp/dsp_connectioni.h"
#include "system/systemi.h"

ZIRK_RESULT SystemI::createDSPConnection(ZIRK_DSPCONNECTION_TYPE type, DSPConnectionI **connection)
{
    ZIRK_ASSERT(type != ZIRK_DSPCONNECTION_TYPE_PREALLOCATED, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT_TEXT(connection, "connection_out", ZIRK_ERR_BAD_ARGUMENT);
    *connection = nullptr;
    ZIRK_REQUIRE(mConnectionPool, ZIRK_ERR_NOT_INITIALISED);
    ZIRK_TRY(mConnectionPool->alloc(connection, true));
    (*connection)->setType(type);
    (*connection)->mFlags |= CONNECTION_PREALLOCATED; // until the host connects two units with it
    return ZIRK_OK;
}

// Stops all channels that play the unit. If the host plays the unit again in the end callback, the new channel is
// stopped, too, but without a callback.
ZIRK_RESULT SystemI::stopDSP(DSPI *unit)
{
    const auto findPlayingChannel = [&]() -> ChannelI *
    {
        for (const int index : mPlaying)
            if (const ChannelReal *voice = mChannel[index].mRealChannel; voice && voice->mDSP == unit)
                return &mChannel[index];
        return nullptr;
    };
    if (mEndingChannel && mEndingChannel->isStopped() && mEndingChannel->mRealChannel &&
        mEndingChannel->mRealChannel->mDSP == unit)
        mEndingChannel->detachVoice(); // the channel has stopped, and its end callback is running
    const WeakRef unitRef(unit);
    uint32_t stopOptions = STOP_ALL;
    for (ChannelI *channel = findPlayingChannel(); channel; channel = unitRef.isGone() ? nullptr : findPlayingChannel())
        ZIRK_TRY(channel->stopEx(std::exchange(stopOptions, STOP_CLOSE)));
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::DSPCodecPoolRegister(int type, const ZIRK_CODEC_DESCRIPTION_EX *description, int count,
                                          int maxChannels)
{
    ZIRK_REQUIRE(type >= 0 && type < ZIRK_DSPCODECPOOL_MAX, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "SystemI", "DSPCodecPoolRegister", "register codec pool for pool type %d\n", type);
    SystemCrit poolsLock{this, CRIT_DSP_CODECPOOL}; // several threads may open sounds at the same time
    if (mDSPCodecPool[type])
        return ZIRK_OK;
    Owned<DSPCodecPool> pool = make<DSPCodecPool>(this);
    ZIRK_REQUIRE(pool, ZIRK_ERR_NO_MEMORY);
    const ZIRK_RESULT result = pool->init(type, description, count, maxChannels);
    if (result != ZIRK_OK)
        pool->close();
    ZIRK_TRY(result);
    mDSPCodecPool[type] = pool.release();
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::releaseDSPCodecPool(int type)
{
    DSPCodecPool *const pool = mDSPCodecPool[type];
    if (!pool)
        return ZIRK_OK;
    ZIRK_TRY(pool->close());
    mDSPCodecPool[type] = nullptr;
    PoolDelete()(pool);
    return ZIRK_OK;
}
