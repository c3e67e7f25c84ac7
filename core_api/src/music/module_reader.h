// Reads a module from memory. Bytes beyond the end of the file read as 0, so that a truncated module plays as far as it
// goes.
#pragma once
#include "codec/bytes.h"
#include "runtime/memory.h"

#include <algorithm>
#include <span>

class File;

class ModuleReader
{
public:
    // Loads the whole file. ZIRK_ERR_FORMAT if it can't seek or has no known length.
    ZIRK_RESULT load(File &file);

    uint32_t size() const { return mSize; }
    uint32_t position() const { return mPosition; }
    uint32_t left() const { return mSize - mPosition; }
    bool isAtEnd() const { return mPosition == mSize; }
    // A position beyond the end becomes the end.
    void seek(uint64_t position) { mPosition = uint32_t(std::min<uint64_t>(position, mSize)); }
    void skip(uint32_t count) { seek(uint64_t(mPosition) + count); }

    // The next `count` bytes, without a copy. At the end of the file there are fewer.
    std::span<const uint8_t> take(uint32_t count)
    {
        const uint8_t *const first = mBytes.get() + mPosition;
        count = std::min(count, left());
        mPosition += count;
        return {first, count};
    }
    // Copies the next `count` bytes. Those beyond the end are 0.
    void copy(void *to, uint32_t count)
    {
        const std::span<const uint8_t> bytes = take(count);
        std::copy(bytes.begin(), bytes.end(), static_cast<uint8_t *>(to));
        std::fill_n(static_cast<uint8_t *>(to) + bytes.size(), count - bytes.size(), uint8_t(0));
    }

    // Returns how many of the `wanted` frames a sample may have. This limits what a damaged file can allocate: as
    // samples may share bytes of the file, their total size may be kMostForByte times the file's.
    uint32_t claimFrames(uint64_t wanted, uint32_t frameBytes)
    {
        constexpr uint32_t kMostForByte = 16; // 8 compressed frames of 16 bits, or 16 samples that share the byte
        const uint64_t room = std::min<uint64_t>(uint64_t(mSize) * kMostForByte - mClaimed, INT32_MAX);
        const uint64_t frames = std::min(wanted, room / frameBytes);
        mClaimed += frames * frameBytes;
        return uint32_t(frames);
    }

    // Numbers, little-endian and big-endian.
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
    // Reads a text of `count` bytes and converts it to UTF-8, with spaces for control characters. `name` must have room
    // for 2 * count + 1 bytes.
    void getName(char *name, uint32_t count);

private:
    OwnedArray<uint8_t> mBytes;
    uint32_t mSize = 0;
    uint32_t mPosition = 0;
    uint64_t mClaimed = 0; // bytes that claimFrames has granted
};
