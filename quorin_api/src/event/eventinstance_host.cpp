// Programmer sounds, which the host lends to an event, and the callbacks that tell the host what happens.
//
// All calls to the host go through `callOwner`. If the host wants to start or immediately stop the event or one of its
// parents during such a call, the start or stop is deferred. So these events still exist when the call returns.
#include "event/eventinstance.h"
#include "event/playbacksystem.h"
#include "playback/bus.h"
#include "runtime/firstfailure.h"
#include "zirk_quorin_common.h"

template <class Call> ZIRK_RESULT EventInstance::callOwner(Call call)
{
    if (!mOwner)
        return ZIRK_OK;
    const DeferHostCallsScope deferHostCalls(*this);
    // Events that the host starts in the call don't count for this event's limit on instrument starts.
    const PlaybackCore::StartBudget startBudgetOfEvent = std::exchange(mSystem.mStartBudget, {});
    const ZIRK_RESULT result = call(*mOwner);
    mSystem.mStartBudget = startBudgetOfEvent;
    return result;
}

// --- Programmer sounds.

ZIRK_RESULT EventInstance::createProgrammerSound(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound **sound,
                                                 int *subsound)
{
    ZIRK_TRY(
        callOwner([&](EventOwner &owner) { return owner.createProgrammerSound(instrument, name, sound, subsound); }));
    if (!*sound && mOwner)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EventInstance", "createProgrammerSoundImpl",
                 "Programmer sound callback for instrument '%s' returned no sound.\n", name);
    mBorrowedSounds += *sound != nullptr;
    return ZIRK_OK;
}

// Gives the sound back to the host, which may then release it. If the mixer may still read the sound, the event keeps
// it in mSoundsToReturn, and gives it back later.
ZIRK_RESULT EventInstance::destroyProgrammerSound(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound *sound,
                                                  int subsound)
{
    --mBorrowedSounds;
    Owned<SoundToReturn> soundToReturn = make<SoundToReturn>(instrument, sound, subsound);
    const bool canQueue = soundToReturn && soundToReturn->name.set(name) == ZIRK_OK &&
                          mSoundsToReturn.reserve(mSoundsToReturn.count() + 1) == ZIRK_OK;
    if (!canQueue || canReturnSound(*soundToReturn, mSystem.mMasterClock))
        return callOwner([&](EventOwner &owner)
                         { return owner.destroyProgrammerSound(instrument, name, sound, subsound); });
    // The mixer may read the sound until the end of the next block.
    soundToReturn->unusedFromClock = mSystem.mMasterClock + 2 * ClockTime(mSystem.mDSPBufferLength);
    mSoundsToReturn.pushBack();
    mSoundsToReturn.last() = std::move(soundToReturn);
    return IntrusiveList<EventInstance, InBorrowing>::isLinked(this) ? ZIRK_OK
                                                                     : mSystem.mBorrowingEvents.pushBack(this);
}

// Whether a sound may be given back to the host. A stream must have stopped. For a sample, the mixer must have finished
// all blocks that may read from it.
bool EventInstance::canReturnSound(const SoundToReturn &soundToReturn, ClockTime now) const
{
    ZIRK_OPENSTATE state = ZIRK_OPENSTATE_ERROR;
    soundToReturn.sound->getOpenState(&state, nullptr, nullptr, nullptr);
    if (state != ZIRK_OPENSTATE_READY && state != ZIRK_OPENSTATE_PLAYING)
        return state == ZIRK_OPENSTATE_ERROR; // in the other states, the sound is opening or seeking
    // getMode must not be called earlier: it fails while the sound is being opened, and the host's error callback would
    // report this failure.
    ZIRK_MODE mode = 0;
    soundToReturn.sound->getMode(&mode);
    return mode & ZIRK_CREATESTREAM ? state == ZIRK_OPENSTATE_READY
                                    : soundToReturn.unusedFromClock && now >= soundToReturn.unusedFromClock;
}

// Called in each pass while sounds wait in mSoundsToReturn.
ZIRK_RESULT EventInstance::returnProgrammerSounds()
{
    const ZIRK_RESULT result = returnQueuedSounds(/*evenIfInUse*/ false);
    if (mSoundsToReturn.isEmpty())
        IntrusiveList<EventInstance, InBorrowing>::unlink(this);
    return result;
}

ZIRK_RESULT EventInstance::returnQueuedSounds(bool evenIfInUse)
{
    FirstFailure result;
    for (int i = 0; i < mSoundsToReturn.count();)
    {
        if (!evenIfInUse && !canReturnSound(*mSoundsToReturn[i], mSystem.mMasterClock))
        {
            ++i;
            continue;
        }
        const Owned<SoundToReturn> soundToReturn = std::move(mSoundsToReturn[i]);
        mSoundsToReturn.removeAt(i);
        result.note(callOwner(
            [&](EventOwner &owner)
            {
                return owner.destroyProgrammerSound(soundToReturn->instrument, soundToReturn->name.text(),
                                                    soundToReturn->sound, soundToReturn->subsound);
            }));
    }
    return result;
}

// --- Callbacks.

ZIRK_RESULT EventInstance::fireCallback(uint32_t type, void *parameter)
{
    publishValues(); // the host may read the values in the callback
    return callOwner([&](EventOwner &owner) { return owner.onEventCallback(type, parameter); });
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
    return callOwner([&](EventOwner &owner) { return owner.pluginDSPCreated(name, dsp); });
}

ZIRK_RESULT EventInstance::pluginDSPDestroyed(const char *name, ZIRK::DSP *dsp)
{
    return callOwner([&](EventOwner &owner) { return owner.pluginDSPDestroyed(name, dsp); });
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
    if (!mSoundsToReturn.isEmpty())
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EventInstance", "flushReleaseQueue",
                 "Event instance has programmer sounds pending release, update thread will be blocked until programmer "
                 "sounds are released.\n");
    returnQueuedSounds(/*evenIfInUse*/ true);
    if (mMasterTrack)
        reportPlugins(*mMasterTrack, /*isCreated*/ false);
    fireCallback(ZIRK_QUORIN_EVENT_CALLBACK_DESTROYED, nullptr);
    if (mShadow)
        mShadow->onDestroyed();
    mOwner = mShadow = nullptr;
}
