// Reads models from bank files, and writes models to memory. A live update writes two versions of a model to memory,
// and compares their bytes.
//
//     chunk    id, u32 size, data, a pad byte when the size is odd; the data of a "LIST" are a second id and chunks
//     element  u16 size, values
//     array    a compact number, then the elements. The number is count * 2 if each element starts with its size, and
//              count * 2 + 1 if only the first element does, because all elements have the same size
//
// Data from versions newer than kBankVersion are skipped: unknown chunks, and extra bytes at the end of a chunk or
// element. One function reads and writes all versions of a model. Fields that only some versions have are read under
// a condition such as `if (s.mVersion < 130)`.
#pragma once
#include "container/string.h"
#include "file/file.h"
#include "runtime/guid.h"

#include <span>

constexpr uint32_t kOldestBankVersion = 44; // the oldest version that can be read
constexpr uint32_t kBankVersion = 146;      // the newest version that is known; models are written in this version

// Types that are copied byte by byte between file and memory. bool is not among them, because a damaged file may
// contain a value other than 0 and 1. Each enumeration must have a last enumerator `Count`, against which values are
// checked.
template <class T>
concept Plain = (std::is_enum_v<T> && sizeof(T) == 4) || std::is_base_of_v<ZIRK_GUID, T> ||
                (std::is_arithmetic_v<T> && !std::is_same_v<T, bool>);

// Each model and each record has a function `serialize` that lists its fields in the order of the file. Depending on
// its constructor, the stream reads these fields, writes them, or only counts their bytes. After a failure, the stream
// acts as if the file had ended: numbers read as zero, arrays as empty. So it is enough to check mResult after each
// model.
class BankStream
{
public:
    // Reads a file of `size` bytes, from `position` to `end`, or to the end of the file.
    BankStream(File &file, uint32_t size, uint32_t position = 0, uint64_t end = UINT64_MAX);
    // Writes to `buffer`. Bytes that don't fit are counted but not written, so mPosition is the size that is needed. An
    // empty buffer only counts.
    explicit BankStream(std::span<uint8_t> buffer, uint32_t version = kBankVersion) : mVersion(version), mBuffer(buffer)
    {
    }

    bool isReading() const { return mFile; }
    template <class... T> void serialize(T &...fields) { (serializeValue(fields), ...); }
    // Reads or writes fields that don't exist in banks before `version`.
    template <class... T> void serializeSince(uint32_t version, T &...fields)
    {
        if (mVersion >= version)
            serialize(fields...);
    }
    // Reads or writes fields that exist only in banks before `version`.
    template <class... T> void serializeBefore(uint32_t version, T &...fields)
    {
        if (mVersion < version)
            serialize(fields...);
    }
    // Skips `size` bytes that are no longer used. When writing, writes zeros.
    void skipObsolete(uint32_t size)
    {
        for (uint8_t zero = 0; size; --size, zero = 0)
            serialize(zero);
    }
    void skipObsoleteArray(); // skips an array that is no longer used; when writing, writes an empty one
    // Reads or writes the number of items in a list, which is stored as a chunk of its own. If this chunk is missing,
    // the list is empty.
    void serializeCount(uint32_t &count);
    // Reads or writes a list of chunks, with their number in front. Each item takes at least `minimumItemSize` bytes in
    // the file.
    template <class T> void serializeItems(DynamicArray<T> &array, uint32_t minimumItemSize)
    {
        uint32_t count = uint32_t(array.count());
        serializeCount(count);
        resizeForReading(array, count, minimumItemSize);
        for (T &each : array)
            serialize(each);
    }
    // Reads or writes one flag of the set `flags`. In the file, this flag is a whole byte.
    void serializeFlag(uint32_t &flags, uint32_t flag)
    {
        bool isSet = flags & flag;
        serialize(isSet);
        flags = isSet ? flags | flag : flags & ~flag;
    }
    // Reads or writes a number below 2^31. It takes two bytes if it is below 2^15, otherwise four.
    void serializeCompact(uint32_t &number)
    {
        uint16_t low = uint16_t(number < 0x8000 ? number : number | 0x8000);
        uint16_t high = uint16_t(number >> 15);
        serialize(low);
        if (low & 0x8000)
            serialize(high);
        number = low & 0x8000 ? uint32_t(high) << 15 | (low & 0x7FFF) : low;
    }
    // Reads or writes an array whose elements have no sizes in front of them: a compact count, then `elementSize` bytes
    // for each element.
    template <class T> void serializePacked(DynamicArray<T> &array, uint32_t elementSize = sizeof(T))
    {
        uint32_t count = uint32_t(array.count());
        serializeCompact(count);
        resizeForReading(array, count, elementSize);
        if (elementSize == sizeof(T))
            serializeBytes(array.data(), uint32_t(array.count()) * elementSize);
        else
            for (T &each : array)
                serializeBytes(&each, elementSize);
    }

    uint64_t bytesLeft() const { return mEnd - mPosition; } // up to the end of the current chunk or element
    // Returns whether the file may contain `size` more bytes. Call this before you allocate memory for a size that was
    // read from the file, because a damaged file may contain any number. If the length of the file is unknown, sizes up
    // to kMaxFromUnknownLength are accepted.
    bool mayHaveBytesLeft(uint64_t size) const
    {
        constexpr uint64_t kMaxFromUnknownLength = 16 << 20;
        return size <= bytesLeft() && (mFileSize != kUnknownLength || size <= kMaxFromUnknownLength);
    }
    // Lets the stream fail with `result` if the condition is false.
    void require(bool condition, ZIRK_RESULT result = ZIRK_ERR_FILE_LOAD)
    {
        if (!condition) [[unlikely]]
            fail(result);
    }
    // Like `require`, but also logs `rule`, the text of the condition.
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
    // Resizes an array to a count that was read from the file. Fails if the rest of the chunk is too short for so many
    // elements of `minimumElementSize` bytes. Does nothing when writing.
    template <class T> void resizeForReading(DynamicArray<T> &array, uint32_t count, uint64_t minimumElementSize)
    {
        if (!isReading())
            return;
        require(mayHaveBytesLeft(count * minimumElementSize), ZIRK_ERR_CHUNK_END);
        require(array.resize(mResult == ZIRK_OK ? int(count) : 0) == ZIRK_OK, ZIRK_ERR_NO_MEMORY);
    }
    // Reads or writes raw bytes. All other functions use this one.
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

    uint32_t mVersion = 0;                          // format version of the file
    uint64_t mPosition = 0;                         // from the start of the file or buffer, in bytes
    ZIRK_RESULT mResult = ZIRK_OK;                  // the first failure
    class RuntimeBankModel *mBank = nullptr;        // the bank whose file is being read; null otherwise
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
    void serializeValue(bool &value)
    {
        uint8_t byte = value;
        serializeBytes(&byte, 1);
        value = byte;
    }
    void serializeValue(String &text);

    // Writes the bytes, or reads them when mBlock doesn't contain all of them.
    void serializeBytesSlowPath(void *data, uint32_t size);
    ZIRK_RESULT readFile(void *data, uint32_t size); // reads from mPosition on, but doesn't change mPosition
    void fail(ZIRK_RESULT result);                   // sets mResult if this is the first failure

    uint64_t mEnd = UINT64_MAX; // where the current chunk or element ends
    std::span<uint8_t> mBuffer; // only for writing: the memory that gets the bytes

    // Only for reading. The file is read in blocks, so mFile is usually ahead of mPosition.
    static constexpr uint32_t kBlockSize = 64 * 1024;
    File *mFile = nullptr;
    uint64_t mFileSize = 0;     // or kUnknownLength
    uint64_t mFilePosition = 0; // where the next read from mFile begins
    OwnedArray<uint8_t> mBlock; // the bytes of the file from mBlockStart to mBlockEnd
    uint64_t mBlockStart = 0, mBlockEnd = 0;
};

// Opens a chunk or element of a bank file, and closes it at the end of the C++ scope. Meanwhile, reads can't pass the
// end of the chunk. When the chunk is closed, the bytes that were not read are skipped, or the size of what was written
// is stored.
class BankScope
{
public:
    // Opens an element. `size`: its length in bytes if the file doesn't store it, otherwise 0.
    explicit BankScope(BankStream &stream, uint32_t size = 0) : s(stream), mSizeFieldBytes(size ? 0 : 2) { open(size); }
    // Opens the next chunk with this ID, and skips others. `listID` is the second ID of a "LIST" chunk. If there is no
    // such chunk, the stream fails with ZIRK_ERR_FILE_MISSING. If the chunk is a list but must not be one, or the
    // reverse, it fails with ZIRK_ERR_FILE_LOAD.
    BankScope(BankStream &stream, const char *id, const char *listID = nullptr) : BankScope(stream, id, listID, true) {}
    // Opens a chunk that may be missing. The search for a missing chunk skips everything up to the end of the
    // surrounding chunk. So a file that leaves this chunk out must not store anything after it.
    static BankScope ifPresent(BankStream &stream, const char *id) { return {stream, id, nullptr, false}; }
    ~BankScope()
    {
        if (mIsOpen)
            close();
    }
    BankScope(const BankScope &) = delete;
    explicit operator bool() const { return mIsOpen; }
    // Returns the size of the data. When writing, this is the size of what has been written so far.
    uint32_t size() const { return uint32_t((s.isReading() ? s.mEnd : s.mPosition) - mStart); }

private:
    BankScope(BankStream &stream, const char *id, const char *listID, bool isRequired);
    void open(uint32_t size); // reads the size, if the file stores it, and limits further reads to it
    void close();

    BankStream &s;
    // Number of bytes in which the file stores the size: 4 for chunks, 2 for elements, 0 if it isn't stored.
    const uint32_t mSizeFieldBytes;
    bool mIsOpen = true;
    uint64_t mStart = 0, mOuterEnd = 0; // start of the data after the size; end of the surrounding chunk or element
};

template <class T> void BankStream::serializeValue(DynamicArray<T> &array)
{
    uint32_t codedCount = array.isEmpty() ? 0 : uint32_t(array.count()) * 2 + std::is_trivially_copyable_v<T>;
    serializeCompact(codedCount);
    if (codedCount > 1)
    {
        // Finds out how many bytes an element takes at least.
        BankStream counter({}, mVersion);
        T empty{};
        counter.serializeValue(empty);
        resizeForReading(array, codedCount / 2, std::max<uint64_t>(counter.mPosition, 1));
    }
    else
        resizeForReading(array, 0, 1);
    // With an odd codedCount, only the first element stores its size. All others have this size, too.
    uint32_t size = 0;
    for (T &each : array)
    {
        const BankScope element{*this, codedCount % 2 ? size : 0};
        serializeValue(each);
        size = element.size();
    }
}
