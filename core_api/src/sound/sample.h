// A sound whose data lies in memory: samples, or compressed bytes that are decoded while they play. One without data is
// the parent of samples, or a playlist.
#pragma once
#include "sound/soundi.h"

class Sample final : public SoundI
{
public:
    // Readable frames on both sides of the data, all zero: interpolation looks a little past the edges.
    static constexpr uint32_t kPaddingFrames = 8;

    // Memory for the samples or, with ZIRK_CREATECOMPRESSEDSAMPLE, for the bytes of the format. With
    // ZIRK_OPENMEMORY_POINT none: setBufferMemory gives it.
    ZIRK_RESULT allocate(uint32_t mode, const ZIRK_CODEC_WAVEFORMAT &format);
    // Other frames from now on, in the same memory, which must have room for them.
    void setFrames(uint32_t length, ZIRK_SOUND_FORMAT format, int channels, int channelOrder);
    // Room for another number of frames; those that fit stay as they are.
    ZIRK_RESULT resize(uint32_t length);
    // There were fewer samples than was said.
    void endAt(uint32_t length);
    // The host's memory, in place. Nothing is ever written there, and nothing may be read beside it.
    void setBufferMemory(const void *memory) { mData = memory; }

    ZIRK_RESULT keepData() override;
    ZIRK_RESULT lock(uint32_t offset, uint32_t length, void **part1, void **part2, uint32_t *length1,
                     uint32_t *length2) override;
    ZIRK_RESULT unlock(void *part1, void *part2, uint32_t length1, uint32_t length2) override;

    // Decodes into the data from `offset` on, or writes silence. In samples, or bytes of compressed data.
    ZIRK_RESULT read(uint32_t offset, uint32_t length, uint32_t *read);
    void clear(uint32_t offset, uint32_t length);
    // Of a stream's ring: the samples just before `offset` once more, behind them. The mixer may be playing.
    void repeat(uint32_t offset, uint32_t length);
    // The same where the mixer may be playing: it hears the samples from before or the new ones, none half decoded.
    ZIRK_RESULT replace(uint32_t offset, uint32_t length, uint32_t *read);

protected:
    void releaseData() override;
    void passMemory(LateFree &memory) override;

private:
    ZIRK_RESULT findRoom(uint32_t offset, uint32_t length, uint8_t **room, uint32_t *fits) const;
    void storeBesideMixer(uint8_t *to, const uint8_t *from, uint32_t bytes) const;
    uint8_t *data() const { return static_cast<uint8_t *>(const_cast<void *>(mData)); }
    uint32_t unitBytes() const { return mMode & ZIRK_CREATECOMPRESSEDSAMPLE ? 1 : bytesPerFrame(); }

    AlignedArray<uint8_t> mMemory; // null while the data is the host's
};
