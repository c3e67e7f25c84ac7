// A sync point is a position in a sound, usually with a name. Codecs add the sync points of their file to the sound.
// The host can add others, and gets each sync point as a ZIRK_SYNCPOINT handle.
#pragma once
#include "runtime/memory.h"
#include "zirk_common.h"

class SoundI;

struct ZIRK_SYNCPOINT
{
    SoundI *mSound = nullptr;
    OwnedArray<char> mName; // null without a name
    uint32_t mOffset = 0;   // frames
    int mSubSound = 0;
    int mIndex = 0; // index among the subsound's sync points, which are sorted by offset
};

// The part of a sound that codecs use. The ZIRK_SOUND that a codec gets in its callback `soundcreate` is a
// SyncPointOwner.
class SyncPointOwner
{
public:
    // Adds a sync point. `point` gets its handle, and may be null. If `subsound` is -1, adds the point to the current
    // subsound. Codecs pass false for `shouldSort`, because the engine sorts the points after the codec has added all
    // of them.
    virtual ZIRK_RESULT addSyncPoint(uint32_t offset, ZIRK_TIMEUNIT unit, const char *name, ZIRK_SYNCPOINT **point,
                                     int subsound, bool shouldSort) = 0;

    static SyncPointOwner *of(ZIRK_SOUND *sound) { return reinterpret_cast<SyncPointOwner *>(sound); }

protected:
    ~SyncPointOwner() = default;
};
