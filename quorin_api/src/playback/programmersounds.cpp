#include "playback/programmersounds.h"
#include "runtime/firstfailure.h"
#include "zirk.hpp"

ZIRK_RESULT ProgrammerSounds::callHost(uint32_t callbackType, ZIRK_QUORIN_HOST_SOUND &sound)
{
    return mCallbacks.callReceiver([&](CallbackReceiver &receiver)
                                   { return receiver.onEventCallback(callbackType, &sound); });
}

ZIRK_RESULT ProgrammerSounds::borrow(ZIRK_QUORIN_HOST_SOUND &sound)
{
    if (mCallbacks.mReceiver && !(mCallbacks.mReceiver->callbackMask() & ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND))
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "ShadowEventInstance", "createProgrammerSound",
                 "Programmer sound callback is not set for instrument '%s'.\n", sound.name);
    ZIRK_TRY(callHost(ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND, sound));
    if (!sound.sound && mCallbacks.mReceiver)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EventInstance", "createProgrammerSoundImpl",
                 "Programmer sound callback for instrument '%s' returned no sound.\n", sound.name);
    mSoundsInUse += sound.sound != nullptr;
    return ZIRK_OK;
}

ZIRK_RESULT ProgrammerSounds::giveBack(const ZIRK_QUORIN_HOST_SOUND &sound)
{
    --mSoundsInUse;
    Owned<SoundToReturn> soundToReturn = make<SoundToReturn>(sound);
    const bool canWait = soundToReturn && soundToReturn->name.set(sound.name) == ZIRK_OK &&
                         mSoundsToReturn.reserve(mSoundsToReturn.count() + 1) == ZIRK_OK;
    if (!canWait || isUnused(*soundToReturn))
    {
        ZIRK_QUORIN_HOST_SOUND returned = sound;
        return callHost(ZIRK_QUORIN_EVENT_CALLBACK_RETURNSOUND, returned);
    }
    // The mixer may read the sound until the end of the next block.
    soundToReturn->unusedFromClock = mCore.mMasterClock + 2 * ClockTime(mCore.mDSPBufferLength);
    mSoundsToReturn.pushBack();
    mSoundsToReturn.last() = std::move(soundToReturn);
    return IntrusiveList<ProgrammerSounds>::isLinked(this) ? ZIRK_OK : mCore.mProgrammerSounds.pushBack(this);
}

// A stream must have stopped. For a sample, the mixer must have finished all blocks that may read from it.
bool ProgrammerSounds::isUnused(const SoundToReturn &soundToReturn) const
{
    ZIRK_OPENSTATE state = ZIRK_OPENSTATE_ERROR;
    soundToReturn.sound->getOpenState(&state, nullptr, nullptr, nullptr);
    if (state != ZIRK_OPENSTATE_READY && state != ZIRK_OPENSTATE_PLAYING)
        return state == ZIRK_OPENSTATE_ERROR; // in the other states, the sound is opening or seeking
    // getMode must not be called earlier: it fails while the sound is being opened, and the host's error callback would
    // report this failure.
    ZIRK_MODE mode = 0;
    soundToReturn.sound->getMode(&mode);
    return mode & ZIRK_CREATESTREAM
               ? state == ZIRK_OPENSTATE_READY
               : soundToReturn.unusedFromClock && mCore.mMasterClock >= soundToReturn.unusedFromClock;
}

// Gives back the waiting sounds for which `condition` is true.
template <class Condition> ZIRK_RESULT ProgrammerSounds::returnSounds(Condition condition)
{
    FirstFailure result;
    for (int i = 0; i < mSoundsToReturn.count();)
    {
        if (!condition(*mSoundsToReturn[i]))
        {
            ++i;
            continue;
        }
        const Owned<SoundToReturn> unused = std::move(mSoundsToReturn[i]);
        mSoundsToReturn.removeAt(i);
        ZIRK_QUORIN_HOST_SOUND returned = {unused->name.text(), unused->sound, unused->subsound};
        result.note(callHost(ZIRK_QUORIN_EVENT_CALLBACK_RETURNSOUND, returned));
    }
    return result;
}

ZIRK_RESULT ProgrammerSounds::returnUnused()
{
    const ZIRK_RESULT result = returnSounds([this](const SoundToReturn &sound) { return isUnused(sound); });
    if (!areWaiting())
        IntrusiveList<ProgrammerSounds>::unlink(this);
    return result;
}

ZIRK_RESULT ProgrammerSounds::returnAll()
{
    return returnSounds([](const SoundToReturn &) { return true; });
}
