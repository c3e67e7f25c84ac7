// Opens and releases the sounds of waveforms. A waveform is stored in a bank or in a separate file.
#pragma once
#include "bank/runtimebank.h"

class SoundLoader
{
public:
    ZIRK_RESULT init(ZIRK::System *system);
    void close() { releasePendingSounds(true); }

    // Opens the sound of a waveform. Any thread may call this function. `source` is null for a waveform in a separate
    // file. `file` is null or an open file of the bank, from which the sound then reads. `startTicks` is the position
    // at which a stream starts, in samples at 48 kHz. With `nonBlocking`, the sound is opened on another thread, and
    // may still be opening when the function returns.
    ZIRK_RESULT loadSound(const WaveformResourceModel &waveform, const WaveformSource *source, File *file,
                          uint32_t startTicks, bool nonBlocking, ZIRK::Sound **sound) const;

    // Copies the data of a playing sound out of the memory of its bank, which is about to be freed, so that the sound
    // can continue. (Another bank may contain the same sound, but a switch to that one would be audible.)
    ZIRK_RESULT copyDataOutOfBank(ZIRK::Sound *sound) const;
    // Releases a sound. While another thread opens the sound or reads its file, the release is postponed, and `bank`
    // stays in use. `bank` is null if the sound doesn't need a bank any more. Only the update pass may call this
    // function.
    ZIRK_RESULT releaseSound(ZIRK::Sound *sound, const RuntimeBankModel *bank = nullptr);
    // Releases the sounds whose release was postponed. Skips a sound that another thread still opens or reads. With
    // `force`, waits for that thread instead.
    ZIRK_RESULT releasePendingSounds(bool force);
    ZIRK_RESULT update() { return releasePendingSounds(false); }

private:
    ZIRK::System *mSystem = nullptr;
    struct PostponedRelease
    {
        ZIRK::Sound *sound = nullptr;
        SharedPtr<const RuntimeBankModel> bank; // the bank from which the sound reads, or null
    };
    DynamicArray<PostponedRelease> mPostponedReleases;
};
