#include "event/programmersounds.h"
#include "event/playbacksystem.h"
#include "runtime/firstfailure.h"

ZIRK_RESULT ProgrammerSounds::borrow(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound **sound, int *subsound)
{
    ZIRK_TRY(mHostCalls.callOwner([&](EventOwner &owner)
                                  { return owner.createProgrammerSound(instrument, name, sound, subsound); }));
    if (!*sound && mHostCalls.mOwner)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EventInstance", "createProgrammerSoundImpl",
                 "Programmer sound callback for instrument '%s' returned no sound.\n", name);
    mSoundsInUse += *sound != nullptr;
    return ZIRK_OK;
}

ZIRK_RESULT ProgrammerSounds::giveBack(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound *sound, int subsound)
{
    --mSoundsInUse;
    Owned<SoundToReturn> soundToReturn = make<SoundToReturn>(instrument, sound, subsound);
    const bool canWait = soundToReturn && soundToReturn->name.set(name) == ZIRK_OK &&
                         mSoundsToReturn.reserve(mSoundsToReturn.count() + 1) == ZIRK_OK;
    if (!canWait || isUnused(*soundToReturn))
        return mHostCalls.callOwner([&](EventOwner &owner)
                                    { return owner.destroyProgrammerSound(instrument, name, sound, subsound); });
    // The mixer may read the sound until the end of the next block.
    soundToReturn->unusedFromClock = mSystem.mMasterClock + 2 * ClockTime(mSystem.mDSPBufferLength);
    mSoundsToReturn.pushBack();
    mSoundsToReturn.last() = std::move(soundToReturn);
    return IntrusiveList<ProgrammerSounds>::isLinked(this) ? ZIRK_OK : mSystem.mProgrammerSounds.pushBack(this);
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
               : soundToReturn.unusedFromClock && mSystem.mMasterClock >= soundToReturn.unusedFromClock;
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
        const Owned<SoundToReturn> returned = std::move(mSoundsToReturn[i]);
        mSoundsToReturn.removeAt(i);
        result.note(mHostCalls.callOwner(
            [&](EventOwner &owner)
            {
                return owner.destroyProgrammerSound(returned->instrument, returned->name.text(), returned->sound,
                                                    returned->subsound);
            }));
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
