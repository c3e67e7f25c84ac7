// A fixed set of source units that are ready to play, with all their memory from one private pool, so that starting a
// sound allocates nothing on the mixer's road.
#pragma once
#include "runtime/memory.h"

class DSPSource;
class SystemCore;
struct ZIRK_CODEC_DESCRIPTION_EX;

class DSPCodecPool
{
public:
    explicit DSPCodecPool(SystemCore *system) : mSystem(system) {}

    // Type 0 holds wavetable units, the others units that decode with this codec.
    ZIRK_RESULT init(int type, const ZIRK_CODEC_DESCRIPTION_EX *description, int count, int maxChannels);
    ZIRK_RESULT close();

    // ZIRK_ERR_NO_CHANNEL when every unit plays.
    ZIRK_RESULT alloc(DSPSource **unit);
    void release(DSPSource *unit);
    // Either may be null.
    ZIRK_RESULT getUsage(int *inUse, int *total) const;

    MemPool &memory() { return mMemory; }
    uint64_t context() const { return mContext; }

private:
    SystemCore *mSystem;
    int mPoolType = 0;
    int mNumUnits = 0;
    int mNumInUse = 0;
    DSPSource **mUnits = nullptr;
    bool *mInUse = nullptr;
    MemPool mMemory;
    uint64_t mContext = 0; // handed to the codec's context callbacks
};
