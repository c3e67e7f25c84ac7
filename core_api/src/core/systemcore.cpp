// Settings and statistics of an engine system.
#include "core/systemcore.h"
#include "runtime/give.h"
#include "runtime/global.h"

ZIRK_RESULT SystemCore::createLocks()
{
    ZIRK_TRY(SystemLocks::createLocks());
    ZIRK_TRY(mBlockMixed.init());
    return mStreamsRunLow.init();
}

void SystemCore::callSystemCallback(uint32_t type, void *data1, void *data2)
{
    gGlobal.mHostCallbacks.call(mSystemIndex, mHandle, type, data1, data2);
}

bool SystemCore::isSystemCallbackWanted(uint32_t type) const
{
    return gGlobal.mHostCallbacks.isWanted(mSystemIndex, type);
}

ZIRK_RESULT SystemCore::getDSPBufferSize(uint32_t *blockLength, int *blockCount)
{
    give(blockLength, mDSPBlockSize);
    give(blockCount, int(mDSPBufferLength / mDSPBlockSize));
    return ZIRK_OK;
}

uint32_t SystemCore::channelOrder(uint32_t order) const
{
    return mSpeakerMode == ZIRK_SPEAKERMODE_RAW ? 0 : order;
}

ZIRK_RESULT SystemCore::getDSPCodecPool(int type, DSPCodecPool **pool)
{
    ZIRK_REQUIRE(pool && type >= 0 && type < ZIRK_DSPCODECPOOL_MAX, ZIRK_ERR_BAD_ARGUMENT);
    *pool = mDSPCodecPool[type];
    return *pool ? ZIRK_OK : ZIRK_ERR_DSP_UNIT_MISSING;
}

ZIRK_RESULT SystemCore::addFileBytesRead(int category, uint64_t bytes)
{
    if (category >= 0 && category < ZIRK_FILE_CATEGORY_MAX)
        mFileBytesRead[category].fetch_add(bytes, std::memory_order_relaxed);
    return ZIRK_OK;
}

HostFileSystem SystemCore::hostFileSystem()
{
    const SystemCrit lock(this, CRIT_SETTINGS);
    return mHostFileSystem;
}

bool SystemCore::isProfiled() const
{
    return (mInitFlags & ZIRK_INIT_PROFILE_ENABLE) || gGlobal.mProfilingForced.load(std::memory_order_relaxed);
}

uint32_t SystemCore::drawRandom()
{
    const SystemCrit lock(this, CRIT_RANDOM);
    return mRandom();
}

ZIRK_RESULT SystemCore::get3DListenerAttributes(int listener, ZIRK_VECTOR *position, ZIRK_VECTOR *velocity,
                                                ZIRK_VECTOR *forward, ZIRK_VECTOR *up)
{
    ZIRK_REQUIRE(listener >= 0 && listener < ZIRK_MAX_LISTENERS, ZIRK_ERR_BAD_ARGUMENT);
    const Listener &source = mListener[listener];
    give(position, source.mPosition);
    give(velocity, source.mVelocity);
    give(forward, source.mForward);
    give(up, source.mUp);
    return ZIRK_OK;
}
