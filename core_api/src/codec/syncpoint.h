// A named place in a sound: what a host holds as ZIRK_SYNCPOINT, and how a codec gives those of its file to the sound.
#pragma once
#include "runtime/memory.h"
#include "zirk_common.h"

class SoundI;

struct ZIRK_SYNCPOINT
{
    SoundI *mSound = nullptr;
    OwnedArray<char> mName; // null when it has none
    uint32_t mOffset = 0;   // samples
    int mSubSound = 0;
    int mIndex = 0; // among the points of its subsound, by offset
};

// Every sound is one: the ZIRK_SOUND that a codec's soundcreate gets.
class SyncPointOwner
{
public:
    // `subsound` -1 is the current one. Codecs leave out `sort`: the engine does that once, when all points are there.
    virtual ZIRK_RESULT addSyncPoint(uint32_t offset, ZIRK_TIMEUNIT unit, const char *name, ZIRK_SYNCPOINT **point,
                                     int subsound, bool sort) = 0;

    static SyncPointOwner *of(ZIRK_SOUND *sound) { return reinterpret_cast<SyncPointOwner *>(sound); }

protected:
    ~SyncPointOwner() = default;
};
