// CPU time and memory of an event; see usage.h. "Inclusive" numbers include the nested events.
#include "event/eventinstance.h"
#include "event/playbacksystem.h"
#include "playback/bus.h"

// Adds up the CPU time of the event and its nested events, for the host and for the bus that the event plays into.
void EventInstance::sumTimeUsage()
{
    ZIRK::DSP *head = nullptr;
    uint32_t mixerMicroseconds = 0;
    if (mMasterTrack->channelGroup()->getDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, &head) == ZIRK_OK)
        head->getCPUUsage(nullptr, &mixerMicroseconds);
    // The mixer's time for a group contains the time for all groups in it. So the time of nested events is subtracted.
    mMixerTimeInclusive = mixerMicroseconds;
    mTimeUsage.updateInclusive = mTimeUsage.update;
    for (EventInstance *nested : mNestedEvents)
    {
        nested->sumTimeUsage();
        mixerMicroseconds -= std::min(mixerMicroseconds, nested->mMixerTimeInclusive);
        mTimeUsage.updateInclusive += nested->mTimeUsage.updateInclusive;
    }
    mTimeUsage.mixer = mixerMicroseconds;
    if (mShadow)
        mShadow->mUsage.publish(mTimeUsage);
    if (mInputBus)
        mInputBus->timeUsage().add(mTimeUsage);
}

// Like sumTimeUsage, but for the memory.
ZIRK_RESULT EventInstance::sumMemoryUsage()
{
    ZIRK_TRY(mMasterTrack->sumMemoryUsage());
    mMemoryUsage.exclusive = MemoryTracking::getOwnerBytes(uintptr_t(this)) + mMasterTrack->memoryUsage().inclusive;
    mMemoryUsage.inclusive = mMemoryUsage.exclusive;
    for (EventInstance *nested : mNestedEvents)
    {
        ZIRK_TRY(nested->sumMemoryUsage());
        mMemoryUsage.inclusive += nested->mMemoryUsage.inclusive;
    }
    mMemoryUsage.samples.clear();
    ZIRK_TRY(collectSampleData(mMemoryUsage.samples));
    if (mShadow)
        mShadow->mUsage.publish(mMemoryUsage);
    return mInputBus ? mInputBus->memoryUsage().add(mMemoryUsage) : ZIRK_OK;
}

ZIRK_RESULT EventInstance::collectSampleData(SampleDataSet &samples)
{
    for (InstrumentInstanceManager &instruments : mTriggers.managers())
        ZIRK_TRY(instruments.collectSampleData(samples));
    return ZIRK_OK;
}
