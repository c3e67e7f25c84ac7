#include "channel/channelreal.h"

#include "sound/mode.h"
#include "sound/soundi.h"

void ChannelReal::resetPlayState()
{
    mFlags = 0;
    mPosition = 0;
}

ZIRK_RESULT ChannelReal::start()
{
    set(kVoiceStopped, false);
    set(kVoicePlaying);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelReal::stop()
{
    mFlags = kVoiceStopped;
    return ZIRK_OK;
}

ZIRK_RESULT ChannelReal::setPaused(bool paused)
{
    set(kVoicePaused, paused);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelReal::setMode(unsigned int mode)
{
    mMode = mergeMode(mMode, mode);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelReal::setPosition(uint64_t position)
{
    mPosition = position;
    return ZIRK_OK;
}

ZIRK_RESULT ChannelReal::getPosition(uint64_t *position)
{
    ZIRK_REQUIRE(position, ZIRK_ERR_BAD_ARGUMENT);
    *position = mPosition;
    return ZIRK_OK;
}

ZIRK_RESULT ChannelReal::setLoopPoints(LoopPoints points)
{
    ZIRK_REQUIRE(mSound && points.start < mSound->mLength, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(points.end() <= mSound->mLength, ZIRK_ERR_BAD_ARGUMENT);
    mLoopPoints = points;
    return ZIRK_OK;
}

ZIRK_RESULT ChannelReal::setLoopCount(int count)
{
    mLoopCount = count;
    return ZIRK_OK;
}
