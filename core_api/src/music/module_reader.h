// Reads a module or MIDI file from memory. Bytes after the end of the file are 0, so that a truncated file plays as far
// as possible.
#pragma once
#include "codec/bytes.h"
#include "runtime/memory.h"

#include <algorithm>
#include <span>

class File;

class ModuleReader
{
public:
    // Loads the whole file. Returns ZIRK_ERR_FORMAT if the file can't seek or its length is unknown.
    ZIRK_RESULT load(File &file);

    uint32_t size() const { return mSize; }
    uint32_t position() const { return mPosition; }
    uint32_t bytesLeft() const { return mSize - mPosition; }
    bool isAtEnd() const { return mPosition == mSize; }
    // Positions after the end of the file become the end.
    void seek(uint64_t position) { mPosition = uint32_t(std::min<uint64_t>(position, mSize)); }
    void skip(uint32_t count) { seek(uint64_t(mPosition) + count); }

    // Returns the next `count` bytes without copying them. Returns fewer at the end of the file.
    std::span<const uint8_t> take(uint32_t count)
    {
        const uint8_t *const first = mBytes.get() + mPosition;
        count = std::min(count, bytesLeft());
        mPosition += count;
        return {first, count};
    }
    // Copies the next `count` bytes. Bytes after the end of the file are 0.
    void copy(void *to, uint32_t count)
    {
        const std::span<const uint8_t> bytes = take(count);
        std::copy(bytes.begin(), bytes.end(), static_cast<uint8_t *>(to));
        std::fill_n(static_cast<uint8_t *>(to) + bytes.size(), count - bytes.size(), uint8_t(0));
    }

    // Returns how many frames may be allocated for a sample whose header states `wanted` frames. Call this before you
    // allocate them: otherwise a damaged file could use too much memory. All samples together may have at most
    // kMaxFactor times the size of the file, and kMaxExtraBytes more.
    uint32_t limitFrames(uint64_t wanted, uint32_t frameBytes)
    {
        // One byte can contain 8 compressed 16-bit frames, and several samples may share the same bytes.
        constexpr uint32_t kMaxFactor = 16;
        constexpr uint32_t kMaxExtraBytes = 1 << 20; // for silence, which needs almost no bytes in the file
        const uint64_t bytesStillAllowed =
            std::min<uint64_t>(uint64_t(mSize) * kMaxFactor + kMaxExtraBytes - mAllowedBytes, INT32_MAX);
        const uint64_t frames = std::min(wanted, bytesStillAllowed / frameBytes);
        mAllowedBytes += frames * frameBytes;
        return uint32_t(frames);
    }

    // Read the next number: get() little-endian, getBig() big-endian.
    template <class T> T get()
    {
        T value;
        copy(&value, sizeof(T));
        return value;
    }
    template <class T> T getBig()
    {
        uint8_t bytes[sizeof(T)];
        copy(bytes, sizeof(T));
        return T(bigEndian<sizeof(T)>(bytes));
    }
    // Reads a text of `count` bytes in Latin-1 and converts it to UTF-8. Control characters become spaces. `name` must
    // have room for 2 * count + 1 bytes.
    void getName(char *name, uint32_t count);

private:
    OwnedArray<uint8_t> mBytes;
    uint32_t mSize = 0;
    uint32_t mPosition = 0;
    uint64_t mAllowedBytes = 0; // sum of the bytes that limitFrames() has allowed
};
