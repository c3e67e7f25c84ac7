// Opens and releases the sounds of waveforms. A waveform is stored in a bank or in a separate file.
#pragma once
#include "bank/runtimebank.h"

class SoundLoader
{
public:
    ZIRK_RESULT init(ZIRK::System *system);
    void close() { releasePendingSounds(true); }

    // Any thread may call this. `source` is null for a waveform in a separate file. `file` is null or an open file of
    // the bank, from which the sound then reads. `startTicks` is where a stream starts, in samples at 48 kHz.
    ZIRK_RESULT loadSound(const WaveformResourceModel &waveform, const WaveformSource *source, File *file,
                          uint32_t startTicks, bool nonBlocking, ZIRK::Sound **sound) const;

    // Copies the data of a playing sound out of the memory of its bank, which is about to be freed, so that the sound
    // can continue. (To continue with the same sound from another bank would be audible.)
    ZIRK_RESULT copyBankData(ZIRK::Sound *sound) const;
    // Only for the update pass. If another thread is still reading the sound's file, the release is postponed.
    ZIRK_RESULT releaseSound(ZIRK::Sound *sound);
    // Carries out postponed releases. If a thread still reads a sound's file, the release stays postponed. With
    // `force`, waits for the thread instead.
    ZIRK_RESULT releasePendingSounds(bool force);
    bool isOpeningReleasedSound()
        const; // whether a sound with a postponed release is still being opened, and so needs its bank
    // The total number of releases that were ever postponed, and whether the first `count` of them are done.
    uint32_t postponedCount() const { return mPostponedCount; }
    bool areReleasesDone(uint32_t count) const
    {
        return mPostponedReleases.isEmpty() || int32_t(mPostponedReleases[0].number - count) >= 0;
    }
    ZIRK_RESULT update() { return releasePendingSounds(false); }

private:
    ZIRK::System *mSystem = nullptr;
    struct PostponedRelease
    {
        ZIRK::Sound *sound;
        uint32_t number; // how many releases were postponed before this one
    };
    DynamicArray<PostponedRelease> mPostponedReleases; // the oldest first
    uint32_t mPostponedCount = 0;
};
