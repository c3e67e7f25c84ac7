// Opens the sounds of waveforms, from banks and from files of their own, and lets them go.
#pragma once
#include "bank/runtimebank.h"

class SoundLoader
{
public:
    ZIRK_RESULT init(ZIRK::System *system);
    void close() { releasePendingSounds(true); }

    // Any thread. `source` is null for a waveform with a file of its own. `file`, an open file of the bank, or null.
    // A start is ticks of 48 kHz.
    ZIRK_RESULT loadSound(const WaveformResourceModel &waveform, const WaveformSource *source, File *file,
                          uint32_t start, bool nonBlocking, ZIRK::Sound **sound) const;

    // For a bank whose memory goes. Other banks may have the same sound, but nobody is to hear the change.
    ZIRK_RESULT keepData(ZIRK::Sound *sound) const;
    // On the update thread. A sound whose file is still being read waits until it can go.
    ZIRK_RESULT releaseSound(ZIRK::Sound *sound);
    ZIRK_RESULT releasePendingSounds(bool force); // waits for them when forced
    bool isOpening() const;                       // one of those: it needs its bank
    // How many have waited so far, and whether all of the first `count` have gone.
    uint32_t pendingCount() const { return mPendingCount; }
    bool haveGone(uint32_t count) const
    {
        return mPendingSounds.isEmpty() || int32_t(mPendingSounds[0].number - count) >= 0;
    }
    ZIRK_RESULT update() { return releasePendingSounds(false); }

private:
    ZIRK::System *mSystem = nullptr;
    struct Pending
    {
        ZIRK::Sound *sound;
        uint32_t number;
    };
    DynamicArray<Pending> mPendingSounds; // the oldest first
    uint32_t mPendingCount = 0;
};
