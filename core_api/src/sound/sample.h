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
    // Changes length and format. The memory stays the same, and must be large enough.
    void setLengthAndFormat(uint32_t length, ZIRK_SOUND_FORMAT format, int channels, int channelOrder);
    // Reallocates the memory for another number of frames, and keeps the samples that fit.
    ZIRK_RESULT resize(uint32_t length);
    // Plays the samples where they are in the host's memory. The engine must not write there, nor read outside of it.
    void setBufferMemory(const void *memory) { mData = memory; }

    ZIRK_RESULT copyDataFromHost() override;
    ZIRK_RESULT lock(uint32_t offset, uint32_t length, void **part1, void **part2, uint32_t *length1,
                     uint32_t *length2) override;
    ZIRK_RESULT unlock(void *part1, void *part2, uint32_t length1, uint32_t length2) override;

    // Decodes the next `length` samples and stores them from `offset` on. `read` gets the number of samples that were
    // decoded. For compressed data, `offset`, `length` and `read` are in bytes.
    ZIRK_RESULT read(uint32_t offset, uint32_t length, uint32_t *read);
    // Writes silence, in the same units as read().
    void clear(uint32_t offset, uint32_t length);
    // Copies the `length` samples before `offset` to `offset`, to repeat a short loop in the ring buffer of a stream.
    // The mixer may be playing the buffer meanwhile.
    void repeatPrevious(uint32_t offset, uint32_t length);
    // Like read(), but safe while the mixer plays the data: the mixer reads either the old or the new value of each
    // sample, never a mix of their bytes.
    ZIRK_RESULT readWhilePlaying(uint32_t offset, uint32_t length, uint32_t *read);

protected:
    void releaseData() override;
    void moveDataTo(LateFree &memory) override;

private:
    // Returns the address of the data at `offset`, and how many of the next `length` steps exist. For the size of a
    // step, see bytesPerStep().
    ZIRK_RESULT findAddress(uint32_t offset, uint32_t length, uint8_t **address, uint32_t *stepsAvailable) const;
    // Copies samples in such a way that the mixer may read them meanwhile. If `source` is null, writes silence.
    void storeAtomically(uint8_t *destination, const uint8_t *source, uint32_t bytes) const;
    uint8_t *data() const { return static_cast<uint8_t *>(const_cast<void *>(mData)); }
    // The size of one step of an offset or length: a frame, or one byte of compressed data.
    uint32_t bytesPerStep() const { return mMode & ZIRK_CREATECOMPRESSEDSAMPLE ? 1 : bytesPerFrame(); }

    AlignedArray<uint8_t> mMemory; // null while the sound plays from the host's memory
};
