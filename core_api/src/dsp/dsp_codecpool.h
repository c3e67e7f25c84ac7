// A fixed number of source units that are ready to play, with their decoders. So no unit must be created when a sound
// starts. Despite its name, the class also has the units of uncompressed sounds (wavetable units).
#pragma once
#include "codec/codec.h"

class DSPSource;
class SystemCore;

class DSPCodecPool
{
public:
    explicit DSPCodecPool(SystemCore *system) : mSystem(system) {}
    ~DSPCodecPool() { close(); }

    // Creates `count` units, and some more as a reserve for stolen voices. `type` is 0 for wavetable units, which need
    // no description. Units of other types decode with the codec that `description` describes, and play sounds of up to
    // `maxChannels` channels.
    ZIRK_RESULT init(int type, const ZIRK_CODEC_DESCRIPTION_EX *description, int count, int maxChannels);
    ZIRK_RESULT close();

    // Gets a free unit. Returns ZIRK_ERR_NO_CHANNEL when all units are in use. Pass true for `fromReserve` if the sound
    // steals a voice: the stolen voice still needs its own unit for a short time, to fade out.
    ZIRK_RESULT alloc(DSPSource **unit, bool fromReserve = false);
    void release(DSPSource *unit); // the next sound may use the unit as soon as the mixer has stopped it
    // Gets the number of units in use, and the number of all units without the reserve. Either pointer may be null.
    ZIRK_RESULT getUsage(int *inUse, int *total) const;

private:
    struct Slot
    {
        DSPSource *unit;
        bool inUse; // from alloc() to release()
    };

    ZIRK_RESULT createUnit(int type, const ZIRK_CODEC_DESCRIPTION_EX *description, int maxChannels, Slot *slot);

    SystemCore *mSystem;
    OwnedArray<Slot> mSlots;
    int mNumUnits = 0; // number of all units, including the reserve
    int mReserve = 0;  // how many of mNumUnits are the reserve
    int mNumInUse = 0;
};
