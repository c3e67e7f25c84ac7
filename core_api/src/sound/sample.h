// A sound whose data is in memory: samples, or compressed bytes that are decoded during playback. A Sample without data
// is the parent of subsounds, or a playlist.
#pragma once
#include "sound/soundi.h"

class Sample final : public SoundI
{
public:
    // Frames of silence before and after the data: interpolation reads a little past both ends.
    static constexpr uint32_t kPaddingFrames = 8;

    // Allocates memory for the samples or, with ZIRK_CREATECOMPRESSEDSAMPLE, for the compressed bytes. With
    // ZIRK_OPENMEMORY_POINT it allocates none: see setBufferMemory.
    ZIRK_RESULT allocate(uint32_t mode, const ZIRK_CODEC_WAVEFORMAT &format);
    // Changes length and format, in the same memory, which must be large enough.
    void setLengthAndFormat(uint32_t length, ZIRK_SOUND_FORMAT format, int channels, int channelOrder);
    // Reallocates the memory for another number of frames, and keeps the samples that fit.
    ZIRK_RESULT resize(uint32_t length);
    // Shortens the sound when the file had fewer samples than its header said.
    void shortenTo(uint32_t length);
    // Plays from the host's memory, in place. Nothing may be written there, and nothing read outside of it.
    void setBufferMemory(const void *memory) { mData = memory; }

    ZIRK_RESULT copyHostData() override;
    ZIRK_RESULT lock(uint32_t offset, uint32_t length, void **part1, void **part2, uint32_t *length1,
                     uint32_t *length2) override;
    ZIRK_RESULT unlock(void *part1, void *part2, uint32_t length1, uint32_t length2) override;

    // read() decodes into the data from `offset` on, clear() writes silence there. Offset and length are in samples, or
    // in bytes of compressed data.
    ZIRK_RESULT read(uint32_t offset, uint32_t length, uint32_t *read);
    void clear(uint32_t offset, uint32_t length);
    // For the ring of a stream: copies the `length` samples before `offset` to `offset`. The mixer may be playing the
    // ring.
    void repeatPrevious(uint32_t offset, uint32_t length);
    // Like `read`, but safe while the mixer plays the data: the mixer reads either the old or the new value of a
    // sample, never a mix of both.
    ZIRK_RESULT readWhilePlaying(uint32_t offset, uint32_t length, uint32_t *read);

protected:
    void releaseData() override;
    void moveDataTo(LateFree &memory) override;

private:
    ZIRK_RESULT findRoom(uint32_t offset, uint32_t length, uint8_t **room, uint32_t *fits) const;
    void storeAtomically(uint8_t *to, const uint8_t *from, uint32_t bytes) const;
    uint8_t *data() const { return static_cast<uint8_t *>(const_cast<void *>(mData)); }
    uint32_t unitBytes() const { return mMode & ZIRK_CREATECOMPRESSEDSAMPLE ? 1 : bytesPerFrame(); }

    AlignedArray<uint8_t> mMemory; // null while the data is the host's
};
