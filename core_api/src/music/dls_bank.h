// A bank of instruments for MIDI songs. Songs of one system that name the same file share a bank, which is freed with
// the last of them. Each wave is loaded when the first song needs it.
#pragma once
#include "container/intrusivelist.h"
#include "music/codec_dls.h"
#include "runtime/lock.h"

struct MusicSample;

class DLSBank : public ListNode<DLSBank>
{
public:
    // Returns the bank of that name. The first caller opens the bank, and other callers wait until it is open.
    // ZIRK_ERR_PLUGIN_NEEDS_RESOURCE when there is no such file.
    static ZIRK_RESULT acquire(SystemCore *system, const char *name, bool ignoreFileSystem, DLSBank **bank);
    void release();

    const DynamicArray<DLSInstrument> &instruments() const { return mCodec->mInstruments; }
    const DynamicArray<DLSWave> &waves() const { return mCodec->mWaves; }
    // Loads the waves whose flag in `needed` is set. A wave that can't be loaded stays silent.
    void loadWaves(const bool *needed);
    // Null unless the wave is loaded. Any thread may call this.
    MusicSample *wave(uint32_t index) const;

    DLSBank() = default;
    ~DLSBank();

private:
    // Returns the bank of that name from the system's list, or adds a new one.
    static ZIRK_RESULT findOrCreate(SystemCore *system, const char *name, DLSBank **found);
    bool removeUser(); // true for the last user, who must free the bank
    ZIRK_RESULT openOnce(bool ignoreFileSystem);
    ZIRK_RESULT open(bool ignoreFileSystem);
    Owned<MusicSample> loadWave(int index);

    SystemCore *mSystem = nullptr;
    OwnedArray<char> mName;
    int mUsers = 0;      // guarded by CRIT_SAMPLEBANK, like the system's list
    OwnedCrit mLoadLock; // guards the codec, its file, and the loading of waves
    bool mTriedToOpen = false;
    ZIRK_RESULT mResult = ZIRK_OK; // result of open()
    CodecDLS *mCodec = nullptr;
    OwnedArray<std::atomic<MusicSample *>> mSamples;
};
