// CPU time and memory of buses; see usage.h.
#include "playback/bus.h"

TimeUsage &BusInstance::timeUsage()
{
    if (std::exchange(mTimeUsagePass, mCore.mUpdateCounter) != mCore.mUpdateCounter)
        mTimeUsage = {};
    return mTimeUsage;
}

MemoryUsage &BusInstance::memoryUsage()
{
    if (std::exchange(mMemoryUsagePass, mCore.mUpdateCounter) != mCore.mUpdateCounter)
    {
        mMemoryUsage.exclusive = mMemoryUsage.inclusive = 0;
        mMemoryUsage.samples.clear();
    }
    return mMemoryUsage;
}

void BusInstance::sumTimeUsage()
{
    TimeUsage &usage = timeUsage();
    for (BusInstance *input : mInputs)
    {
        input->sumTimeUsage();
        usage.updateInclusive += input->mTimeUsage.updateInclusive;
    }
    if (BusShadow *busShadow = shadow())
        busShadow->mUsage.publish(usage);
}

ZIRK_RESULT BusInstance::sumMemoryUsage()
{
    MemoryUsage &usage = memoryUsage();
    const uint32_t ownBytes = MemoryTracking::getOwnerBytes(uintptr_t(this));
    usage.exclusive += ownBytes;
    usage.inclusive += ownBytes;
    for (BusInstance *input : mInputs)
    {
        ZIRK_TRY(input->sumMemoryUsage());
        usage.inclusive += input->mMemoryUsage.inclusive;
        ZIRK_TRY(usage.samples.addAll(input->mMemoryUsage.samples));
    }
    if (BusShadow *busShadow = shadow())
        busShadow->mUsage.publish(usage);
    return ZIRK_OK;
}

ZIRK_RESULT BusInstance::getMixerTime(uint32_t *exclusive, uint32_t *inclusive)
{
    ZIRK::DSP *head, *tail;
    ZIRK_TRY(mGroup->getDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, &head));
    ZIRK_TRY(mGroup->getDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, &tail));
    uint32_t total = 0, tailAlone = 0, tailWithInputs = 0;
    ZIRK_TRY(head->getCPUUsage(nullptr, &total));
    ZIRK_TRY(tail->getCPUUsage(&tailAlone, &tailWithInputs));
    // `total` is the time of the bus's units and of everything that plays into the bus. What plays into the bus takes
    // tailWithInputs - tailAlone of this time. The rest is the time of the bus's own units. The numbers are unsigned,
    // so the sum comes first, and the result is 0 if the difference would be negative.
    const uint32_t totalPlusTail = total + tailAlone;
    *exclusive = (totalPlusTail > tailWithInputs ? totalPlusTail - tailWithInputs : 0) + timeUsage().mixer;
    *inclusive = total;
    return ZIRK_OK;
}
