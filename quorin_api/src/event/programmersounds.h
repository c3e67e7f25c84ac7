// The sounds that the host lends to an event, because one of its instruments plays what the game decides. A callback
// asks the host for the sound. Another callback gives the sound back, as soon as the mixer no longer reads it.
#pragma once
#include "event/hostcalls.h"

class PlaybackSystem;

class ProgrammerSounds : public ListNode<ProgrammerSounds> // in PlaybackSystem::mProgrammerSounds
{
public:
    ProgrammerSounds(PlaybackSystem &system, HostCalls &hostCalls) : mSystem(system), mHostCalls(hostCalls) {}

    // See EventOwner::createProgrammerSound.
    ZIRK_RESULT borrow(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound **sound, int *subsound);
    // Called when the instrument no longer needs the sound. If the mixer may still read the sound, returnUnused gives
    // it back later.
    ZIRK_RESULT giveBack(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound *sound, int subsound);
    bool areInUse() const { return mSoundsInUse > 0; }             // by instruments
    bool areWaiting() const { return !mSoundsToReturn.isEmpty(); } // to be given back
    ZIRK_RESULT returnUnused();                                    // called in each pass while sounds wait
    ZIRK_RESULT returnAll();                                       // also sounds that the mixer may still read

private:
    struct SoundToReturn
    {
        ZIRK_GUID instrument;
        ZIRK::Sound *sound;
        int subsound;
        // From this clock of the mixer on, nothing reads the sound any more. Not used for streams.
        ClockTime unusedFromClock = 0;
        String name;
    };
    bool isUnused(const SoundToReturn &sound) const;
    template <class Condition> ZIRK_RESULT returnSounds(Condition condition);

    PlaybackSystem &mSystem;
    HostCalls &mHostCalls;
    DynamicArray<Owned<SoundToReturn>> mSoundsToReturn;
    int mSoundsInUse = 0;
};
