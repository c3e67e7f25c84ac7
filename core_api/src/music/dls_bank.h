// A DLS bank that several MIDI songs share, if they belong to the same system and use the same file name. The bank is
// freed with the last of these songs. Each wave (a sample of the bank) is loaded when a song first needs it.
#pragma once
#include "container/intrusivelist.h"
#include "music/codec_dls.h"
#include "runtime/lock.h"

struct MusicSample;

class DLSBank : public ListNode<DLSBank>
{
public:
    // Gets the bank with this file name. Each song must release() the bank. The first caller opens the file; callers on
    // other threads wait until it is open. Returns ZIRK_ERR_PLUGIN_NEEDS_RESOURCE if the file doesn't exist. If
    // `ignoreHostFileCallbacks` is true, the file is read from the disk even if the host has set its own file callbacks
    // with System::setFileSystem.
    static ZIRK_RESULT acquire(SystemCore *system, const char *name, bool ignoreHostFileCallbacks, DLSBank **bank);
    void release();

    const DynamicArray<DLSInstrument> &instruments() const { return mCodec->mInstruments; }
    const DynamicArray<DLSWave> &waves() const { return mCodec->mWaves; }
    // Loads the waves whose flag in `isNeeded` is set. A wave that can't be loaded is silent.
    void loadWaves(const bool *isNeeded);
    // Returns null if the wave is not loaded. Any thread may call this.
    MusicSample *wave(uint32_t index) const;

    DLSBank() = default;
    ~DLSBank();

private:
    // Gets the bank with this file name from SystemCore::mDLSBanks, or adds a new one.
    static ZIRK_RESULT findOrCreate(SystemCore *system, const char *name, DLSBank **bank);
    bool removeSong(); // returns true for the last song, which must free the bank
    // The first call opens the file. All later calls return the result of the first call.
    ZIRK_RESULT openOnce(bool ignoreHostFileCallbacks);
    ZIRK_RESULT open(bool ignoreHostFileCallbacks);
    Owned<MusicSample> loadWave(int index);

    SystemCore *mSystem = nullptr;
    OwnedArray<char> mName;
    int mNumSongs = 0;   // guarded by CRIT_SAMPLEBANK, like SystemCore::mDLSBanks
    OwnedCrit mLoadLock; // guards mCodec and its file
    bool mHasTriedToOpen = false;
    ZIRK_RESULT mOpenResult = ZIRK_OK; // result of open()
    CodecDLS *mCodec = nullptr;
    OwnedArray<std::atomic<MusicSample *>> mSamples; // one for each wave; null while the wave is not loaded
};
