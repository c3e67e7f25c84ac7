// CPU time and memory of buses; see usage.h.
#include "playback/bus.h"

// The first call in each update pass clears the sum of the pass before.
TimeUsage &BusInstance::timeUsage()
{
    if (std::exchange(mTimePass, mCore.mUpdateCounter) != mCore.mUpdateCounter)
        mTimeUsage = {};
    return mTimeUsage;
}

MemoryUsage &BusInstance::memoryUsage()
{
    if (std::exchange(mMemoryPass, mCore.mUpdateCounter) != mCore.mUpdateCounter)
    {
        mMemoryUsage.exclusive = mMemoryUsage.inclusive = 0;
        mMemoryUsage.samples.clear();
    }
    return mMemoryUsage;
}

void BusInstance::sumTimeUsage()
{
    TimeUsage &all = timeUsage();
    for (BusInstance *input : mInputs)
    {
        input->sumTimeUsage();
        all.updateInclusive += input->mTimeUsage.updateInclusive;
    }
    if (BusShadow *host = shadow())
        host->mUsage.publish(all);
}

ZIRK_RESULT BusInstance::sumMemoryUsage()
{
    MemoryUsage &all = memoryUsage();
    const uint32_t own = MemoryTracking::getOwnerBytes(uintptr_t(this));
    all.exclusive += own;
    all.inclusive += own;
    for (BusInstance *input : mInputs)
    {
        ZIRK_TRY(input->sumMemoryUsage());
        all.inclusive += input->mMemoryUsage.inclusive;
        ZIRK_TRY(all.samples.addAll(input->mMemoryUsage.samples));
    }
    if (BusShadow *host = shadow())
        host->mUsage.publish(all);
    return ZIRK_OK;
}

ZIRK_RESULT BusInstance::getMixerTime(uint32_t *exclusive, uint32_t *inclusive)
{
    ZIRK::DSP *head, *tail;
    ZIRK_TRY(mGroup->getDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, &head));
    ZIRK_TRY(mGroup->getDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, &tail));
    uint32_t all = 0, tailAlone = 0, tailWithInputs = 0;
    ZIRK_TRY(head->getCPUUsage(nullptr, &all));
    ZIRK_TRY(tail->getCPUUsage(&tailAlone, &tailWithInputs));
    const uint32_t chain = all + tailAlone;
    *exclusive = (chain > tailWithInputs ? chain - tailWithInputs : 0) + timeUsage().mixer;
    *inclusive = all;
    return ZIRK_OK;
}
