// Reads models from bank files, and writes them to memory, where a live update compares two versions of a model.
//
//     chunk    id, u32 size, data, a pad byte when the size is odd; the data of a "LIST" are a second id and chunks
//     element  u16 size, values
//     array    compact count * 2, elements; with count * 2 + 1 only the first has its size, which holds for all
//
// What newer versions have added is skipped: unknown chunks, and further bytes at the end of a chunk or element. The
// fields of old versions are handled in their place in the file, under `if (s.mVersion < 130)`, so that one function
// reads and writes all versions.
#pragma once
#include "container/string.h"
#include "file/file.h"
#include "runtime/guid.h"

#include <span>

constexpr uint32_t kOldestBankVersion = 44;
constexpr uint32_t kBankVersion = 146; // the newest version, in which models are written

// Types with the same bytes in a file as in memory. A bool isn't such a type: a file may hold a 2. Enumerations must
// end in Count, so that their range can be checked.
template <class T>
concept Plain = (std::is_enum_v<T> && sizeof(T) == 4) || std::is_base_of_v<ZIRK_GUID, T> ||
                (std::is_arithmetic_v<T> && !std::is_same_v<T, bool>);

// Each chunk and each record has one function, `serialize`, that lists its values in order, with the version that
// introduced them. The stream reads, writes or counts them. After its first failure the stream acts as if it were at
// its end: numbers read as zero and arrays as empty. So it is enough to check mResult at the end of a model.
class BankStream
{
public:
    // Reads a file of that size. The first `position` bytes are read already.
    BankStream(File &file, uint32_t size, uint32_t position = 0);
    // Writes to `room`. Bytes that don't fit are only counted: mPosition always ends at the full size.
    explicit BankStream(std::span<uint8_t> buffer, uint32_t version = kBankVersion) : mVersion(version), mBuffer(buffer)
    {
    }

    bool isReading() const { return mFile; }
    template <class... T> void serialize(T &...each) { (serializeValue(each), ...); }
    template <class... T> void serializeSince(uint32_t version, T &...each)
    {
        if (mVersion >= version)
            serialize(each...);
    }
    template <class... T> void serializeBefore(uint32_t version, T &...each)
    {
        if (mVersion < version)
            serialize(each...);
    }
    // Skips a field that is no longer used. It is written as zeros.
    void skipObsolete(uint32_t size)
    {
        for (uint8_t zero = 0; size; --size, zero = 0)
            serialize(zero);
    }
    void skipObsoleteArray();
    // The number of chunks that follow in a list. An empty list may lack this number.
    void serializeCount(uint32_t &number);
    // A list that starts with the number of its items. Each item has chunks of its own, and takes at least `smallest`
    // bytes.
    template <class T> void serializeItems(DynamicArray<T> &array, uint32_t smallest)
    {
        uint32_t number = uint32_t(array.count());
        serializeCount(number);
        resizeForReading(array, number, smallest);
        for (T &each : array)
            serialize(each);
    }
    // A flag of `word` that takes a whole byte in the file.
    void serializeFlag(uint32_t &word, uint32_t bit)
    {
        bool set = word & bit;
        serialize(set);
        word = set ? word | bit : word & ~bit;
    }
    // A number below 2^31. Takes two bytes if it is below 2^15, otherwise four.
    void serializeCompact(uint32_t &number)
    {
        uint16_t low = uint16_t(number < 0x8000 ? number : number | 0x8000);
        uint16_t high = uint16_t(number >> 15);
        serialize(low);
        if (low & 0x8000)
            serialize(high);
        number = low & 0x8000 ? uint32_t(high) << 15 | (low & 0x7FFF) : low;
    }
    // Values without sizes between them: a compact count, then `width` bytes of each.
    template <class T> void serializePacked(DynamicArray<T> &array, uint32_t width = sizeof(T))
    {
        uint32_t count = uint32_t(array.count());
        serializeCompact(count);
        resizeForReading(array, count, width);
        if (width == sizeof(T))
            serializeBytes(array.data(), uint32_t(array.count()) * width);
        else
            for (T &each : array)
                serializeBytes(&each, width);
    }

    uint64_t bytesLeft() const { return mEnd - mPosition; } // of this chunk or element
    // True if the file can hold `size` more bytes. Ask this before allocating memory for a size that the file claims. A
    // file that doesn't know its own length is trusted only up to kMaxFromUnknownLength.
    bool canHold(uint64_t size) const
    {
        constexpr uint64_t kMaxFromUnknownLength = 16 << 20;
        return size <= bytesLeft() && (mFileSize != kUnknownLength || size <= kMaxFromUnknownLength);
    }
    void require(bool condition, ZIRK_RESULT result = ZIRK_ERR_FILE_LOAD)
    {
        if (!condition) [[unlikely]]
            fail(result);
    }
    // As `require`, for a rule of the file format: logs the rule that is broken.
    void check(bool condition, const char *rule, ZIRK_RESULT result = ZIRK_ERR_FILE_LOAD,
               const char *file = __builtin_FILE(), int line = __builtin_LINE(),
               const char *function = __builtin_FUNCTION())
    {
        if (condition) [[likely]]
            return;
        if (mResult == ZIRK_OK)
            assertionFailed(rule, file, line, function);
        fail(result);
    }
    // Resizes an array to a count from the file, provided that so many elements of the smallest size fit into the bytes
    // left.
    template <class T> void resizeForReading(DynamicArray<T> &array, uint32_t count, uint64_t smallest)
    {
        if (!isReading())
            return;
        require(canHold(count * smallest), ZIRK_ERR_CHUNK_END);
        require(array.resize(mResult == ZIRK_OK ? int(count) : 0) == ZIRK_OK, ZIRK_ERR_NO_MEMORY);
    }
    // All reads and writes go through this function.
    void serializeBytes(void *data, uint32_t size)
    {
        if (mFile && size && size <= bytesLeft() && mPosition >= mBlockStart && mPosition + size <= mBlockEnd)
            [[likely]]
        {
            std::memcpy(data, mBlock.get() + (mPosition - mBlockStart), size);
            mPosition += size;
        }
        else
            serializeBytesSlowPath(data, size);
    }

    uint32_t mVersion = 0; // of the file
    uint64_t mPosition = 0;
    ZIRK_RESULT mResult = ZIRK_OK;
    class RuntimeBankModel *mBank = nullptr;        // the bank that is being read
    DynamicArray<ZIRK_GUID> *mWrittenIDs = nullptr; // if not null, receives all IDs that are written

private:
    friend class BankScope;

    template <class T> void serializeValue(T &record) { record.serialize(*this); }
    template <class T> void serializeValue(DynamicArray<T> &array);
    template <Plain T> void serializeValue(T &number)
    {
        serializeBytes(&number, sizeof(number));
        if constexpr (std::is_base_of_v<ZIRK_GUID, T>)
            if (mWrittenIDs) [[unlikely]]
                require(mWrittenIDs->pushBack(number) == ZIRK_OK, ZIRK_ERR_NO_MEMORY);
        if constexpr (std::is_enum_v<T>)
            check(number < T::Count, "value >= 0 && value < range");
    }
    void serializeValue(bool &truth)
    {
        uint8_t byte = truth;
        serializeBytes(&byte, 1);
        truth = byte;
    }
    void serializeValue(String &text);

    void serializeBytesSlowPath(void *data, uint32_t size);
    ZIRK_RESULT readFile(void *data, uint32_t size);
    void fail(ZIRK_RESULT result);

    uint64_t mEnd = UINT64_MAX; // of this chunk or element
    std::span<uint8_t> mBuffer;

    static constexpr uint32_t kBlockSize = 64 * 1024;
    File *mFile = nullptr;
    uint64_t mFileSize = 0;
    uint64_t mFilePosition = 0;
    OwnedArray<uint8_t> mBlock; // the part of the file from mBlockStart to mBlockEnd
    uint64_t mBlockStart = 0, mBlockEnd = 0;
};

// Opens a chunk or element for the length of a scope. Reads can't go beyond its end, and unread bytes are skipped when
// the scope ends.
class BankScope
{
public:
    // An element. With a `size` of 0, its size is stored in front of it.
    explicit BankScope(BankStream &stream, uint32_t size = 0) : s(stream), mWidth(size ? 0 : 2) { open(size); }
    // The next chunk with that ID and, for a "LIST", that second ID. ZIRK_ERR_FILE_MISSING if there is none.
    BankScope(BankStream &stream, const char *id, const char *second = nullptr) : BankScope(stream, id, second, true) {}
    // An optional chunk. If it is missing, the search has skipped all chunks up to the end.
    static BankScope ifPresent(BankStream &stream, const char *id) { return {stream, id, nullptr, false}; }
    ~BankScope()
    {
        if (mIsOpen)
            close();
    }
    BankScope(const BankScope &) = delete;
    explicit operator bool() const { return mIsOpen; }
    uint32_t size() const { return uint32_t((s.isReading() ? s.mEnd : s.mPosition) - mStart); }

private:
    BankScope(BankStream &stream, const char *id, const char *second, bool isRequired);
    bool isNext(const char *id);
    void open(uint32_t size);
    void close();

    BankStream &s;
    const uint32_t mWidth; // width of the size that is stored in front, in bytes; 0 if there is none
    bool mIsOpen = true;
    uint64_t mStart = 0, mOuterEnd = 0;
};

template <class T> void BankStream::serializeValue(DynamicArray<T> &array)
{
    uint32_t head = array.isEmpty() ? 0 : uint32_t(array.count()) * 2 + std::is_trivially_copyable_v<T>;
    serializeCompact(head);
    if (head > 1)
    {
        BankStream counter({}, mVersion);
        T empty{};
        counter.serializeValue(empty);
        resizeForReading(array, head / 2, std::max<uint64_t>(counter.mPosition, 1));
    }
    else
        resizeForReading(array, 0, 1);
    uint32_t size = 0;
    for (T &each : array)
    {
        const BankScope element{*this, head % 2 ? size : 0};
        serializeValue(each);
        size = element.size();
    }
}
