// The sounds that the host lends to an event, because one of its instruments plays what the game decides. A callback
// asks the host for the sound. Another callback gives the sound back, as soon as the mixer no longer reads it. Nested
// events borrow their sounds through the outermost event.
#pragma once
#include "playback/eventcallbacks.h"
#include "zirk_quorin_common.h"

class ProgrammerSounds : public ListNode<ProgrammerSounds> // in PlaybackCore::mProgrammerSounds
{
public:
    ProgrammerSounds(PlaybackCore &core, EventCallbacks &callbacks) : mCore(core), mCallbacks(callbacks) {}

    // Asks the host for the sound of the instrument `sound.name`. `sound.sound` stays null if the host has none.
    ZIRK_RESULT borrow(ZIRK_QUORIN_HOST_SOUND &sound);
    // Called when the instrument no longer needs the sound. If the mixer may still read the sound, returnUnused gives
    // it back later.
    ZIRK_RESULT giveBack(const ZIRK_QUORIN_HOST_SOUND &sound);
    bool areInUse() const { return mSoundsInUse > 0; }             // by instruments
    bool areWaiting() const { return !mSoundsToReturn.isEmpty(); } // to be given back
    ZIRK_RESULT returnUnused();                                    // called in each pass while sounds wait
    ZIRK_RESULT returnAll();                                       // also sounds that the mixer may still read

private:
    struct SoundToReturn
    {
        explicit SoundToReturn(const ZIRK_QUORIN_HOST_SOUND &given) : sound(given.sound), subsound(given.subsound) {}

        String name;
        ZIRK_SOUND *sound;
        int subsound;
        // From this clock of the mixer on, nothing reads the sound any more. Not used for streams.
        ClockTime unusedFromClock = 0;
    };
    bool isUnused(const SoundToReturn &sound) const;
    template <class Condition> ZIRK_RESULT returnSounds(Condition condition);
    ZIRK_RESULT callHost(uint32_t callbackType, ZIRK_QUORIN_HOST_SOUND &sound);

    PlaybackCore &mCore;
    EventCallbacks &mCallbacks;
    DynamicArray<Owned<SoundToReturn>> mSoundsToReturn;
    int mSoundsInUse = 0;
};
