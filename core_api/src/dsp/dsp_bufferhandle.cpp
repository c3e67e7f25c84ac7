#include "dsp/dsp_bufferhandle.h"

#include "core/systemcore.h"
#include "dsp/dsp_connectioni.h"

#include <algorithm>

[[gnu::hot]] ZIRK_RESULT DSPBufferHandle::alloc(SystemCore *system, uint32_t tick, int channels, ZIRK_SPEAKERMODE mode,
                                                bool clear)
{
    release();
    const uint64_t samples = uint64_t(channels) * system->mDSPBlockSize;
    DSPBufferPool &pool = system->mDSPBufferPool;
    ZIRK_TRY(channels <= system->mDSPBufferChannels ? pool.alloc(&mData) : pool.allocAnySize(samples, &mData));
    mData->mRefCount = 1;
    mSystem = system;
    mNumChannels = channels;
    mSpeakerMode = mode;
    mTick = tick;
    if (clear)
        std::fill_n(mData->mBuffer, samples, 0.0f);
    return ZIRK_OK;
}

[[gnu::hot]] void DSPBufferHandle::returnToPool()
{
    mSystem->mDSPBufferPool.free(mData);
}

[[gnu::hot]] void DSPBufferHandle::share(const DSPBufferHandle &other)
{
    if (other.mData)
        ++other.mData->mRefCount;
    release();
    mData = other.mData;
    copyFormat(other);
}

[[gnu::hot]] ZIRK_RESULT DSPBufferHandle::unshare()
{
    if (!mData || mData->mRefCount == 1)
        return ZIRK_OK;
    DSPBufferHandle copy;
    ZIRK_TRY(copy.alloc(mSystem, mTick, mNumChannels, mSpeakerMode, false));
    std::copy_n(get(), uint64_t(mNumChannels) * mSystem->mDSPBlockSize, copy.get());
    take(copy);
    return ZIRK_OK;
}

ZIRK_RESULT DSPBufferHandle::convert(int channels, ZIRK_SPEAKERMODE mode, uint32_t length)
{
    if (mNumChannels == channels)
        return ZIRK_OK;
    DSPBufferHandle converted;
    ZIRK_TRY(converted.alloc(mSystem, mTick, channels, ZIRK_SPEAKERMODE_DEFAULT, false));
    const bool isRaw = mSpeakerMode == ZIRK_SPEAKERMODE_RAW || mode == ZIRK_SPEAKERMODE_RAW;
    ZIRK_TRY(DSPConnectionI(mSystem).mix(converted.get(), get(), isRaw, channels, mNumChannels, length, true));
    take(converted);
    return ZIRK_OK;
}
