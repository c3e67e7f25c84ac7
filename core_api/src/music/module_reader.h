// A module file in memory. Whatever is read behind its end is 0, so a cut file gives what it has.
#pragma once
#include "codec/bytes.h"
#include "runtime/memory.h"

#include <algorithm>
#include <span>

class File;

class ModuleReader
{
public:
    // The whole file. ZIRK_ERR_FORMAT when it can't seek or has no known length.
    ZIRK_RESULT load(File &file);

    uint32_t size() const { return mSize; }
    uint32_t position() const { return mPosition; }
    uint32_t left() const { return mSize - mPosition; }
    bool isAtEnd() const { return mPosition == mSize; }
    // At the end at the latest.
    void seek(uint64_t position) { mPosition = uint32_t(std::min<uint64_t>(position, mSize)); }
    void skip(uint32_t count) { seek(uint64_t(mPosition) + count); }

    // The next bytes in place: as many as there are.
    std::span<const uint8_t> take(uint32_t count)
    {
        const uint8_t *const first = mBytes.get() + mPosition;
        count = std::min(count, left());
        mPosition += count;
        return {first, count};
    }
    // All of them, those behind the end as 0.
    void copy(void *to, uint32_t count)
    {
        const std::span<const uint8_t> bytes = take(count);
        std::copy(bytes.begin(), bytes.end(), static_cast<uint8_t *>(to));
        std::fill_n(static_cast<uint8_t *>(to) + bytes.size(), count - bytes.size(), uint8_t(0));
    }

    // How many of the frames that a sample wants it gets. Samples may share their bytes: all together take no more
    // memory than a file of this size can fill.
    uint32_t claimFrames(uint64_t wanted, uint32_t frameBytes)
    {
        constexpr uint32_t kMostForByte = 16; // 8 compressed frames of 16 bits, or as many uses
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
    // Text of `count` bytes, as UTF-8 and without what can't be seen. `name` has room for twice as many and one.
    void getName(char *name, uint32_t count);

private:
    OwnedArray<uint8_t> mBytes;
    uint32_t mSize = 0;
    uint32_t mPosition = 0;
    uint64_t mClaimed = 0; // bytes of samples
};
