// What an event has from its host, sounds that he lends, and what it tells him.
#include "event/eventinstance.h"
#include "event/playbacksystem.h"
#include "playback/bus.h"
#include "runtime/firstfailure.h"
#include "zirk_quorin_common.h"

// --- The host's sounds.

ZIRK_RESULT EventInstance::createProgrammerSound(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound **sound,
                                                 int *subsound)
{
    if (!mOwner)
        return ZIRK_OK;
    ZIRK_TRY(mOwner->createProgrammerSound(instrument, name, sound, subsound));
    if (!*sound)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EventInstance", "createProgrammerSoundImpl",
                 "Programmer sound callback for instrument '%s' returned no sound.\n", name);
    mLentSounds += *sound != nullptr;
    return ZIRK_OK;
}

ZIRK_RESULT EventInstance::destroyProgrammerSound(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound *sound,
                                                  int subsound)
{
    --mLentSounds;
    ReleaseEntry entry = {instrument, "", sound, subsound, 0};
    std::strncpy(entry.name, name, sizeof(entry.name) - 1);
    if (canReleaseSound(entry, mSystem.mMasterClock))
        return mOwner ? mOwner->destroyProgrammerSound(instrument, name, sound, subsound) : ZIRK_OK;
    entry.clock = mSystem.mMasterClock + 2 * ClockTime(mSystem.mDSPBufferLength);
    ZIRK_TRY(mReleaseQueue.pushBack(entry));
    return IntrusiveList<EventInstance, InLending>::isLinked(this) ? ZIRK_OK : mSystem.mLendingEvents.pushBack(this);
}

// A stream must have come to rest; of a sample the mixer must have finished its block.
bool EventInstance::canReleaseSound(const ReleaseEntry &entry, ClockTime now) const
{
    ZIRK_MODE mode = 0;
    const ZIRK_RESULT result = entry.sound->getMode(&mode);
    if (result != ZIRK_OK && result != ZIRK_ERR_NOT_YET_READY)
        return true;
    if (result == ZIRK_OK && !(mode & ZIRK_CREATESTREAM))
        return entry.clock && now >= entry.clock;
    ZIRK_OPENSTATE state = ZIRK_OPENSTATE_ERROR;
    entry.sound->getOpenState(&state, nullptr, nullptr, nullptr);
    return state == ZIRK_OPENSTATE_READY || state == ZIRK_OPENSTATE_ERROR;
}

ZIRK_RESULT EventInstance::returnSounds()
{
    const BusyScope busy(*this);
    const ZIRK_RESULT result = processReleaseQueue(false);
    if (mReleaseQueue.isEmpty())
        IntrusiveList<EventInstance, InLending>::unlink(this);
    return result;
}

ZIRK_RESULT EventInstance::processReleaseQueue(bool flush)
{
    FirstFailure result;
    for (int i = 0; i < mReleaseQueue.count();)
    {
        const ReleaseEntry entry = mReleaseQueue[i];
        if (!flush && !canReleaseSound(entry, mSystem.mMasterClock))
        {
            ++i;
            continue;
        }
        mReleaseQueue.removeAt(i);
        if (mOwner)
            result.note(mOwner->destroyProgrammerSound(entry.instrument, entry.name, entry.sound, entry.subsound));
    }
    return result;
}

// --- Callbacks.

ZIRK_RESULT EventInstance::fireCallback(uint32_t type, void *parameter)
{
    publishFigures(); // which the host may ask for there
    return mOwner ? mOwner->onEventCallback(type, parameter) : ZIRK_OK;
}

// Of what nested events tell, the host hears what it could not know otherwise.
ZIRK_RESULT EventInstance::onEventCallback(uint32_t type, void *parameter)
{
    constexpr uint32_t kPassedOn = ZIRK_QUORIN_EVENT_CALLBACK_MARKER | ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED |
                                   ZIRK_QUORIN_EVENT_CALLBACK_SOUNDSTOPPED | ZIRK_QUORIN_EVENT_CALLBACK_EVENTSTARTED |
                                   ZIRK_QUORIN_EVENT_CALLBACK_NESTEDBEAT;
    return type & kPassedOn ? fireCallback(type, parameter) : ZIRK_OK;
}

ZIRK_RESULT EventInstance::pluginDSPCreated(const char *name, ZIRK::DSP *dsp)
{
    return mOwner ? mOwner->pluginDSPCreated(name, dsp) : ZIRK_OK;
}

ZIRK_RESULT EventInstance::pluginDSPDestroyed(const char *name, ZIRK::DSP *dsp)
{
    return mOwner ? mOwner->pluginDSPDestroyed(name, dsp) : ZIRK_OK;
}

static void tellOfPlugins(BusInstance &bus, bool created)
{
    bus.eachEffect([&](EffectInstance &effect) { effect.fireCreatedCallback(created); });
    for (BusInstance *input : bus.inputs())
        tellOfPlugins(*input, created);
}

ZIRK_RESULT EventInstance::fireCreatedCallback()
{
    const BusyScope busy(*this);
    ZIRK_TRY(fireCallback(ZIRK_QUORIN_EVENT_CALLBACK_CREATED, nullptr));
    tellOfPlugins(*mMasterTrack, true);
    return ZIRK_OK;
}

void EventInstance::fireDestroyedCallback()
{
    const BusyScope busy(*this);
    if (mMasterTrack)
        tellOfPlugins(*mMasterTrack, false);
    fireCallback(ZIRK_QUORIN_EVENT_CALLBACK_DESTROYED, nullptr);
}
