// Opens the sounds of waveforms, from banks or separate files, and releases them.
#pragma once
#include "bank/runtimebank.h"

class SoundLoader
{
public:
    ZIRK_RESULT init(ZIRK::System *system);
    void close() { releasePendingSounds(true); }

    // Any thread may call this. `source` is null for a waveform in a separate file. `file` is an open file of the bank,
    // or null. `start` is in ticks of 48 kHz.
    ZIRK_RESULT loadSound(const WaveformResourceModel &waveform, const WaveformSource *source, File *file,
                          uint32_t start, bool nonBlocking, ZIRK::Sound **sound) const;

    // Lets a sound play on when the memory of its bank is about to be freed. Another bank may have the same sound, but
    // switching to that would be heard.
    ZIRK_RESULT copyBankData(ZIRK::Sound *sound) const;
    // On the update thread. If the sound's file is still being read, the release is postponed.
    ZIRK_RESULT releaseSound(ZIRK::Sound *sound);
    ZIRK_RESULT releasePendingSounds(bool force); // `force`: waits for the sounds that are still being read
    bool isOpening() const; // one of the postponed sounds is still being opened, and needs its bank
    // The number of releases that were postponed so far, and whether the first `count` of them are done.
    uint32_t pendingCount() const { return mPendingCount; }
    bool areReleased(uint32_t count) const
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
