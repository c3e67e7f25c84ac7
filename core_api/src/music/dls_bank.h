// The instruments that MIDI songs play with. Songs of one system that name the same file share a bank, which goes with
// the last of them. It loads each wave when the first song needs it.
#pragma once
#include "container/intrusivelist.h"
#include "music/codec_dls.h"
#include "runtime/lock.h"

struct MusicSample;

class DLSBank : public ListNode<DLSBank>
{
public:
    // Opens it, or waits for the one who does. ZIRK_ERR_PLUGIN_NEEDS_RESOURCE when there is no such file.
    static ZIRK_RESULT acquire(SystemCore *system, const char *name, bool ignoreFileSystem, DLSBank **bank);
    void release();

    const DynamicArray<DLSInstrument> &instruments() const { return mCodec->mInstruments; }
    const DynamicArray<DLSWave> &waves() const { return mCodec->mWaves; }
    // What `needed` marks. A wave that can't be loaded stays silent.
    void loadWaves(const bool *needed);
    // Null before it is loaded. Any thread may ask.
    MusicSample *wave(uint32_t index) const;

    DLSBank() = default;
    ~DLSBank();

private:
    // The one of that name in the system's list, or a new one.
    static ZIRK_RESULT join(SystemCore *system, const char *name, DLSBank **joined);
    bool leave(); // true for the last user, who frees it
    ZIRK_RESULT openOnce(bool ignoreFileSystem);
    ZIRK_RESULT open(bool ignoreFileSystem);
    Owned<MusicSample> loadWave(int index);

    SystemCore *mSystem = nullptr;
    OwnedArray<char> mName;
    int mUsers = 0;     // CRIT_SAMPLEBANK, as the place in the system's list
    OwnedCrit mLoading; // the codec, its file and what is loaded from there
    bool mTried = false;
    ZIRK_RESULT mResult = ZIRK_OK; // of opening it
    CodecDLS *mCodec = nullptr;
    OwnedArray<std::atomic<MusicSample *>> mSamples;
};
