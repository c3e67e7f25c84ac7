#include "dsp/dsp_codecpool.h"

#include "dsp/dsp_codec.h"
#include "dsp/dsp_wavetable.h"
#include "runtime/give.h"

// Returns the number of units in the reserve, for a pool of `count` units: this is how many voices can be stolen
// between two updates. `type` is 0 for wavetable units. For other units the reserve is smaller, because their decoders
// need much memory.
static int reserveSize(int type, int count)
{
    constexpr int kWaveTableReserve = 128;
    return type ? count / 4 : count ? kWaveTableReserve : 0;
}

ZIRK_RESULT DSPCodecPool::init(int type, const ZIRK_CODEC_DESCRIPTION_EX *description, int count, int maxChannels)
{
    if (type && !(description && description->getcontextinfo))
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "DSPCodecPool", "init",
                 "Codec of type %d not set up for use with ZIRK_CREATECOMPRESSEDSAMPLE.  Needs "
                 "ZIRK_CODEC_GETCONTEXTINFO specified.\n",
                 description ? description->mType : type);
        return ZIRK_ERR_PLUGIN_OTHER;
    }
    const SystemCrit lock(mSystem, CRIT_DSP_CODECPOOL);
    if (mNumUnits)
        return count == mNumUnits - mReserve ? ZIRK_OK : ZIRK_ERR_INTERNAL_FAULT;
    mReserve = reserveSize(type, count);
    count += mReserve;
    mSlots = makeArray<Slot>(count);
    ZIRK_REQUIRE(mSlots, ZIRK_ERR_NO_MEMORY);
    for (int i = 0; i < count; ++i)
    {
        mNumUnits++; // counts the unit before it is complete, so that close() frees it if createUnit() fails
        if (const ZIRK_RESULT result = createUnit(type, description, maxChannels, &mSlots[i]); result != ZIRK_OK)
        {
            trace(result, __FILE__, __LINE__);
            close();
            return result;
        }
    }
    return ZIRK_OK;
}

ZIRK_RESULT DSPCodecPool::createUnit(int type, const ZIRK_CODEC_DESCRIPTION_EX *description, int maxChannels,
                                     Slot *slot)
{
    DSPI *created = nullptr;
    ZIRK_TRY(mSystem->createDSP(type ? DSPCodec::getDescription() : DSPWaveTable::getDescription(), nullptr, &created));
    DSPSource *const unit = slot->unit = static_cast<DSPSource *>(created);
    unit->mPool = this;
    unit->mPoolIndex = int(slot - mSlots.get());
    unit->mJob.set(DSP_OWNER_FREES);
    unit->markFree();
    return type ? static_cast<DSPCodec *>(unit)->createCodec(*description, maxChannels) : ZIRK_OK;
}

ZIRK_RESULT DSPCodecPool::close()
{
    for (; mNumUnits > 0; mNumUnits--)
    {
        DSPSource *const unit = mSlots[mNumUnits - 1].unit;
        if (!unit)
            continue;
        unit->prepareRelease();
        ZIRK_TRY(unit->release());
        void *const memory = unit->mMemory;
        unit->~DSPSource();
        MemPool::global().free(memory);
    }
    mSlots.reset();
    mNumInUse = 0;
    return ZIRK_OK;
}

// After release(), the mixer may still be running a unit for a while: the unit is free only when isAvailable() returns
// true.
ZIRK_RESULT DSPCodecPool::alloc(DSPSource **unit, bool fromReserve)
{
    const int count = mNumUnits - (fromReserve ? 0 : mReserve);
    for (int i = 0; i < count && mNumInUse < count; ++i)
    {
        Slot &slot = mSlots[i];
        if (slot.inUse || !slot.unit->isAvailable())
            continue;
        ZIRK_CHECK_TEXT(slot.unit->mNumOutputs == 0, "numOutputs == 0");
        slot.inUse = true;
        mNumInUse++;
        *unit = slot.unit;
        return ZIRK_OK;
    }
    return ZIRK_ERR_NO_CHANNEL;
}

void DSPCodecPool::release(DSPSource *unit)
{
    bool &inUse = mSlots[unit->mPoolIndex].inUse;
    mNumInUse -= inUse;
    inUse = false;
}

ZIRK_RESULT DSPCodecPool::getUsage(int *inUse, int *total) const
{
    give(inUse, mNumInUse);
    give(total, mNumUnits - mReserve);
    return ZIRK_OK;
}
