// The callbacks that tell the host what happens.
#include "event/eventinstance.h"
#include "event/playbacksystem.h"
#include "playback/bus.h"
#include "zirk_quorin_common.h"

ZIRK_RESULT EventInstance::fireCallback(uint32_t type, void *parameter)
{
    publishValues(); // the host may read the values in the callback
    return mHostCalls.callOwner([&](EventOwner &owner) { return owner.onEventCallback(type, parameter); });
}

// Receives the callbacks of nested events, and passes some types on to the host: those that tell the host something
// that no getter returns.
ZIRK_RESULT EventInstance::onEventCallback(uint32_t type, void *parameter)
{
    constexpr uint32_t kForwardedTypes = ZIRK_QUORIN_EVENT_CALLBACK_MARKER | ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED |
                                         ZIRK_QUORIN_EVENT_CALLBACK_SOUNDSTOPPED |
                                         ZIRK_QUORIN_EVENT_CALLBACK_EVENTSTARTED |
                                         ZIRK_QUORIN_EVENT_CALLBACK_NESTEDBEAT;
    constexpr uint32_t kTimelineTypes = ZIRK_QUORIN_EVENT_CALLBACK_MARKER | ZIRK_QUORIN_EVENT_CALLBACK_NESTEDBEAT;
    if (type & kTimelineTypes && isFadingAfterStop()) // the host has been told already that the event is over
        return ZIRK_OK;
    return type & kForwardedTypes ? fireCallback(type, parameter) : ZIRK_OK;
}

ZIRK_RESULT EventInstance::pluginDSPCreated(const char *name, ZIRK::DSP *dsp)
{
    return mHostCalls.callOwner([&](EventOwner &owner) { return owner.pluginDSPCreated(name, dsp); });
}

ZIRK_RESULT EventInstance::pluginDSPDestroyed(const char *name, ZIRK::DSP *dsp)
{
    return mHostCalls.callOwner([&](EventOwner &owner) { return owner.pluginDSPDestroyed(name, dsp); });
}

// Tells the host that the plugin effects of a track, and of all tracks that play into it, were created or will be
// destroyed.
static void reportPlugins(BusInstance &bus, bool isCreated)
{
    bus.eachEffect([&](EffectInstance &effect) { effect.reportPluginToHost(isCreated); });
    for (BusInstance *input : bus.inputs())
        reportPlugins(*input, isCreated);
}

ZIRK_RESULT EventInstance::fireCreatedCallback()
{
    ZIRK_TRY(fireCallback(ZIRK_QUORIN_EVENT_CALLBACK_CREATED, nullptr));
    reportPlugins(*mMasterTrack, /*isCreated*/ true);
    return ZIRK_OK;
}

void EventInstance::detachFromHost()
{
    if (mShadow)
        mShadow->unlink();
    if (mProgrammerSounds.areWaiting())
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EventInstance", "flushReleaseQueue",
                 "Event instance has programmer sounds pending release, update thread will be blocked until programmer "
                 "sounds are released.\n");
    mProgrammerSounds.returnAll();
    if (mMasterTrack)
        reportPlugins(*mMasterTrack, /*isCreated*/ false);
    fireCallback(ZIRK_QUORIN_EVENT_CALLBACK_DESTROYED, nullptr);
    if (mShadow)
        mShadow->onDestroyed();
    mHostCalls.mOwner = mShadow = nullptr;
}
