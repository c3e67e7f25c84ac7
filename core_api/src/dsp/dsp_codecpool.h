// A fixed set of source units that are ready to play, with their decoders, so that starting a sound makes nothing.
#pragma once
#include "codec/codec.h"

class DSPSource;
class SystemCore;

class DSPCodecPool
{
public:
    explicit DSPCodecPool(SystemCore *system) : mSystem(system) {}
    ~DSPCodecPool() { close(); }

    // Type 0 holds wavetable units and needs no description; units of other types decode with this codec. There are
    // some more than `count`, in reserve.
    ZIRK_RESULT init(int type, const ZIRK_CODEC_DESCRIPTION_EX *description, int count, int maxChannels);
    ZIRK_RESULT close();

    // ZIRK_ERR_NO_CHANNEL when every unit plays. Those in reserve are for sounds that matter more than one which has a
    // unit: that fades out first, and gives it back soon.
    ZIRK_RESULT alloc(DSPSource **unit, bool fromReserve = false);
    void release(DSPSource *unit);
    // Either may be null. The total is without the reserve.
    ZIRK_RESULT getUsage(int *inUse, int *total) const;

private:
    struct Slot
    {
        DSPSource *unit;
        bool inUse;
    };

    ZIRK_RESULT createUnit(int type, const ZIRK_CODEC_DESCRIPTION_EX *description, int maxChannels, Slot *slot);

    SystemCore *mSystem;
    OwnedArray<Slot> mSlots;
    int mNumUnits = 0;
    int mReserve = 0; // of these
    int mNumInUse = 0;
};
