// The engine reads all its data through a File. The source of a File is a disk file, a block of memory, a network
// stream or the host's callbacks. The File shows only a part of the source: its window.
//
// A File reads through a buffer of one block. Copying data from the source into a block is called a fill. The file of a
// stream has a buffer of two blocks: while the stream reads one, a background thread fills the other.
//
//     File *file = ...;                              // a subclass, after init
//     ZIRK_TRY(file->open(name, 0, 0, nullptr));     // the whole file
//     ZIRK_TRY(file->read(header, 1, sizeof(header), &got));
#pragma once
#include "container/intrusivelist.h"
#include "core/filecallbacks.h"
#include "runtime/memory.h"
#include "runtime/relaxed.h"
#include "zirk_common.h"

#include <atomic>

class FileThread;
class Metadata;
class SystemCore;

constexpr uint32_t kUnknownLength = 0xFFFFFFFF;
constexpr uint32_t kLastPosition = kUnknownLength - 1; // highest position in a source of known length
constexpr uint32_t kMinimumBlock = 2048;               // bytes: a stream's blocks are never smaller
constexpr uint32_t kMaxUnplayableBytes = 16 << 20;     // see File::limitUnplayableBytes

enum FileKind : uint32_t
{
    FILE_KIND_USER = 0, // read through the host's callbacks, or without data (NullFile)
    FILE_KIND_MEMORY = 1,
    FILE_KIND_NET = 3,
    FILE_KIND_DISK = 4,
    FILE_KIND_REMOTE = 5 // on the machine of a connected tool, read over the profiler link
};

// The counter of System::getFileUsage that includes the file's reads.
enum FileCategory : int
{
    FILE_CATEGORY_SAMPLE = 0,
    FILE_CATEGORY_STREAM = 1,
    FILE_CATEGORY_OTHER = 2,
    FILE_CATEGORY_NONE = 3 // not counted
};

enum SeekOrigin : int
{
    SEEK_FROM_START = 0, // of the window
    SEEK_FROM_HERE = 1,  // from the reader's position
    SEEK_FROM_END = 2
};

class File : public ListNode<File>
{
public:
    enum Flag : uint32_t
    {
        SEEKABLE = 0x1,
        KEEP_NAME = 0x2,       // store the name for getName()
        BYTE_SWAP = 0x4,       // numbers of 2 and 4 bytes are big-endian in the file
        BUSY = 0x8,            // a fill is requested or under way
        STARVING = 0x10,       // the reader waits for data
        FILL_REQUESTED = 0x20, // a file thread has to start or continue the fill
        URGENT = 0x40          // the next fill gets the highest priority (ZIRK_ASYNCREADINFO::priority)
    };

    explicit File(FileKind kind) : mKind(kind) {}
    virtual ~File();
    File(const File &) = delete;
    File &operator=(const File &) = delete;

    // Call this once, before open(). `length` is the window's length until open() sets it. `blockSize` is the size of
    // the buffer in bytes. If `blockSize` is 0, a seekable file has no buffer: it reads directly from the source.
    void init(SystemCore *system, uint32_t length, uint32_t blockSize);
    // Opens the source `name`. The window starts at `startOffset` in the source and has `length` bytes; 0: up to the
    // end of the source. `key` decrypts the data; null for a file that is not encrypted.
    ZIRK_RESULT open(const char *name, uint32_t length, uint32_t startOffset, const char *key);
    // Closes the file. If a fill is under way, first waits until the fill has ended.
    ZIRK_RESULT close();
    // Aborts a read that another thread waits for, and refuses further reads until resumeReads().
    ZIRK_RESULT cancel();
    void resumeReads() { mReadsPaused = false; }
    // Like cancel(), but reads can't be resumed afterwards: call this before close().
    ZIRK_RESULT abortReads();
    // Refuses further reads, but does not cancel a read that is under way, because the host's cancel callback may take
    // long.
    void refuseReads() { mIsClosing = true; }
    // The level at which decoders log damaged data. After abortReads() the data only look damaged, because reads fail:
    // this is not logged as an error.
    ZIRK_DEBUG_FLAGS failureLogLevel() const { return mIsClosing ? ZIRK_DEBUG_LEVEL_LOG : ZIRK_DEBUG_LEVEL_ERROR; }
    // Allows reads of the next kMaxUnplayableBytes bytes. Reads after these bytes fail. Call this before each step of a
    // decoder. Without the limit, an endless source with unplayable data would keep a decoder busy forever. Only
    // sources that can't seek have the limit.
    void limitUnplayableBytes() { mUnplayableLimit = mCurrentPosition + kMaxUnplayableBytes; }
    // Network streams are slow to read, and a seek may need a new request to the server.
    bool isFromNetwork() const { return mKind == FILE_KIND_NET; }
    // True for disk files and memory: their reads never wait for a server or a callback of the host.
    bool isLocal() const { return mKind == FILE_KIND_DISK || mKind == FILE_KIND_MEMORY; }
    // True when the last read or seek was cancelled. Then its result ZIRK_ERR_FILE_EOF does not mean the end of the
    // file.
    bool isCancelled() const { return mCancelled; }

    // Reads `count` elements of `size` bytes. Returns ZIRK_ERR_FILE_EOF when the data end too early; `countRead` gets
    // the number of elements that were read.
    ZIRK_RESULT read(void *buffer, uint32_t size, uint32_t count, uint32_t *countRead);
    ZIRK_RESULT seek(int64_t offset, int origin);
    // Seeks to a position in the window. If the source can't seek, reads and drops all bytes before this position.
    ZIRK_RESULT goTo(uint64_t position);
    // The reader's position in the window, at most kLastPosition. In an endless stream the true position may be higher.
    ZIRK_RESULT tell(uint32_t *position);

    // Reads one number of the type Stored: little-endian, or big-endian with BYTE_SWAP. A null `value` skips the
    // number.
    template <class Stored, class T> ZIRK_RESULT get(T *value)
    {
        Stored stored = 0;
        const ZIRK_RESULT result = read(&stored, sizeof(stored), 1, nullptr);
        if (value)
            *value = static_cast<T>(stored);
        return result;
    }

    // Gets the tags that the source itself sends, as radio stations do. The caller owns the list. Returns
    // ZIRK_ERR_TAG_MISSING when there are none.
    virtual ZIRK_RESULT getMetadata(Metadata **tags);
    // The window's length in bytes; kUnknownLength for an endless source.
    virtual ZIRK_RESULT getSize(uint32_t *size);
    // Like read(), but without a copy: gets the address of the next `size` bytes in memory. Null when the source is not
    // in memory, or is encrypted: then the caller has to use read().
    virtual ZIRK_RESULT getMemoryPointer(const void **pointer, uint32_t size);
    // Copies a part of the window (offset and size in bytes), because the host is about to free the source's memory.
    // Nothing outside that part can be read afterwards.
    virtual ZIRK_RESULT copyHostMemory(uint32_t, uint32_t) { return ZIRK_ERR_NOT_SUPPORTED; }

    // Moves the start of the window to the position `offset` in the source, and keeps the window's end.
    ZIRK_RESULT setStartOffset(uint32_t offset);
    uint32_t getStartOffset() const { return mStartOffset; }
    const char *getName() const { return mName; } // only the last 255 bytes of a longer name
    // Chooses the counter for the file's reads. Does nothing for files that are not on disk: their reads are not
    // counted.
    void setFileCategory(FileCategory category);

    // Gives the file two blocks of about `size` bytes, which a file thread fills ahead of the reader.
    ZIRK_RESULT enableDoubleBuffer(uint32_t size);
    // True while a stream's buffer does not hold all of the next `bytes` bytes. A thread that serves several streams
    // should then serve another one instead of waiting.
    bool isStarving(uint32_t bytes);
    // Waits a few milliseconds for the next `bytes` bytes. True when they are in the buffer. After a call that returned
    // false, further calls return false immediately, until isStarving() finds the bytes in the buffer.
    bool waitBriefly(uint32_t bytes);
    // Makes the file use the caller's `buffer`, which has room for two blocks, until allocateBuffer() is called.
    void useTemporaryBuffer(void *buffer);
    // Gives the file a buffer of its own, with the contents of the temporary one. Does nothing when the file already
    // has its own buffer.
    ZIRK_RESULT allocateBuffer();

    bool has(Flag flag) const { return mFlags.load(std::memory_order_acquire) & flag; }
    void set(Flag flag) { mFlags.fetch_or(flag, std::memory_order_acq_rel); }
    void unset(Flag flag) { mFlags.fetch_and(~uint32_t(flag), std::memory_order_acq_rel); }
    bool isDoubleBuffered() const { return mFileThread; }
    uint32_t blockSize() const { return mBlockSize; }
    // How much of the buffer is filled ahead of the reader. Any thread may ask.
    int percentBuffered() const;
    // The result of the last buffer fill. An error other than end of file or an ejected medium stays until the file is
    // opened again.
    ZIRK_RESULT fillResult() const { return mFillResult.load(std::memory_order_acquire); }

    SystemCore *mSystem = nullptr;

protected:
    // --- Each kind of source implements these functions. Their positions count from the start of the source, not of
    // the window.

    // Opens the source. At the call, `size` is the size of the source in bytes as far as the arguments of open() tell
    // it. A source that knows its true size stores the true size in `size`.
    virtual ZIRK_RESULT reallyOpen(const char *name, uint32_t *size) = 0;
    virtual ZIRK_RESULT reallyClose() = 0;
    virtual ZIRK_RESULT reallyRead(void *buffer, uint32_t size, uint32_t *read) = 0;
    virtual ZIRK_RESULT reallySeek(uint32_t position) = 0;
    virtual ZIRK_RESULT reallyCancel(ZIRK_ASYNCREADINFO *) { return ZIRK_OK; }
    // Reads from the source. Without `blocking`, the result may be ZIRK_ERR_NOT_YET_READY: the host is still reading.
    // mRequestResult is also ZIRK_ERR_NOT_YET_READY until the host has completed the read.
    virtual ZIRK_RESULT reallyAsyncRead(ZIRK_ASYNCREADINFO *request, uint32_t *read, bool blocking);

    bool isEncrypted() const { return mKeyLength; }
    bool refusesReads() const { return mReadsPaused || mIsClosing; }
    // How many bytes are between the reader's position and the end of the window.
    uint64_t bytesLeft() const { return windowEnd() > mCurrentPosition ? windowEnd() - mCurrentPosition : 0; }

    const FileKind mKind;
    // Bytes in the window. For a source of unknown length, this is kUnknownLength until a read reaches the end.
    std::atomic<uint32_t> mLength = 0;
    uint32_t mFileSize = 0;                 // bytes in the source
    uint32_t mStartOffset = 0;              // position in the source where the window starts
    Relaxed<uint64_t> mCurrentPosition = 0; // the reader's position in the source
    std::atomic<bool> mCancelled = false;
    std::atomic<bool> mReadsPaused = false; // true from cancel() to resumeReads()
    std::atomic<bool> mIsClosing = false;   // true from abortReads() or refuseReads() to close()
    struct Request : ZIRK_ASYNCREADINFO
    {
        File *file;
    } mRequest = {}; // the read of the source that is under way; there is never more than one
    // The result of mRequest; ZIRK_ERR_NOT_YET_READY while the host has not completed an asynchronous read.
    std::atomic<ZIRK_RESULT> mRequestResult = ZIRK_OK;

private:
    friend class FileThread;

    // The part of the source that is in one block of the buffer. Block n of the source goes to slot n modulo the number
    // of slots.
    struct Slot
    {
        uint64_t begin = 0; // `begin` and `end` are positions in the source; equal in an empty slot
        uint64_t end = 0;
        bool holds(uint64_t position) const { return begin <= position && position < end; }
    };
    uint32_t slotIndex(uint64_t position) const { return uint32_t(position / mBlockSize % mNumBlocks); }
    Slot &slotOf(uint64_t position) { return mSlot[slotIndex(position)]; }
    void setBlocks(uint32_t size, uint32_t count)
    {
        mBlockSize = size;
        mNumBlocks = count;
        mBufferSize = size * count;
    }
    // How many bytes from `position` on are in the buffer, at most up to the end of the block. In a block that is being
    // filled, the bytes that have already arrived count too, because a slow source delivers a block piece by piece.
    uint32_t bufferedFrom(uint64_t position) const
    {
        const uint32_t index = slotIndex(position);
        const bool isFilling = mPendingFills.load(std::memory_order_acquire) && index == mFillSlot;
        const Slot slot = isFilling ? Slot{mFillBegin, mFillEnd.load(std::memory_order_acquire)} : mSlot[index];
        return slot.holds(position) ? uint32_t(slot.end - position) : 0;
    }
    // True when the next `bytes` bytes are in the buffer, also when they begin in one block and end in the next.
    bool hasBuffered(uint32_t bytes) const
    {
        const uint64_t position = mCurrentPosition;
        const uint32_t buffered = bufferedFrom(position);
        return buffered >= bytes || (buffered && buffered + bufferedFrom(position + buffered) >= bytes);
    }

    // The position in the source where the window ends.
    uint64_t windowEnd() const
    {
        const uint32_t length = mLength;
        return length == kUnknownLength ? UINT64_MAX : uint64_t(mStartOffset) + length;
    }
    // The highest position that is ever read. It is higher for a source without a length, such as a radio station,
    // because such a source may play for days.
    uint64_t lastPosition() const { return mLength == kUnknownLength ? uint64_t(INT64_MAX) : kLastPosition; }

    // The steps of a read: see file.cpp. checkBufferedStatus() makes sure that the next byte is in the buffer, and
    // flip() does a fill.
    ZIRK_RESULT readDirect(uint8_t *out, uint32_t bytes, uint32_t *read);
    ZIRK_RESULT readBuffered(uint8_t *out, uint32_t bytes, uint32_t *read);
    ZIRK_RESULT checkBufferedStatus();
    ZIRK_RESULT flip(bool blocking);
    ZIRK_RESULT readSource(void *buffer, uint32_t size, uint32_t *read, bool blocking);
    ZIRK_RESULT seekSource(uint64_t position);
    void requestFill(uint64_t position);
    void waitForFills();
    // Called by each thread that could do the requested fill. Only one of them gets true: this thread has to do it.
    bool claimFill() { return mFlags.fetch_and(~uint32_t(FILL_REQUESTED), std::memory_order_acq_rel) & FILL_REQUESTED; }
    bool withdrawFill();
    void decrypt(uint8_t *bytes, uint32_t count);

    // The host's callbacks that are called for each operation on the file, but don't read it: see
    // System::attachFileSystem.
    FileCallbacks mObserver;
    void *mUserData = nullptr; // the host's user data for mObserver
    void *mHandle = nullptr;   // the host's handle of this file, for mObserver

    FileCategory mCategory = FILE_CATEGORY_NONE;
    char mName[256] = {};
    OwnedArray<char> mEncryptionKey;
    uint32_t mKeyLength = 0;
    uint32_t mKeyPosition = 0; // index in the key of the character for the next byte

    uint8_t *mBuffer = nullptr;        // the buffer in use, the file's own or a temporary one
    OwnedArray<uint8_t> mBufferMemory; // null while a temporary buffer is in use
    uint32_t mBlockSize = 0;
    uint32_t mNumBlocks = 1; // 2 for streams, and for unseekable sources, which can't read a block twice
    Relaxed<uint32_t> mBufferSize = 0;
    Slot mSlot[2];

    // While mPendingFills is not 0, only the background fill may use the fields from here to mIsRequestPending, and the
    // slot that it fills.
    Relaxed<uint64_t> mFilePosition = 0; // where the next read from the source begins
    uint32_t mFillSlot = 0;
    uint64_t mFillBegin = 0;            // position in the source of the first byte in the slot that is being filled
    std::atomic<uint64_t> mFillEnd = 0; // position after the last byte that has arrived in that slot
    bool mIsRequestPending = false;     // the host has not completed mRequest yet
    std::atomic<uint32_t> mPendingFills = 0; // 1 while a background fill is requested or under way, otherwise 0

    std::atomic<ZIRK_RESULT> mFillResult = ZIRK_OK;
    std::atomic<uint32_t> mFlags = SEEKABLE | KEEP_NAME;
    bool mIsOpen = false;
    FileThread *mFileThread = nullptr;      // fills the buffer ahead of the reader; null without a double buffer
    uint64_t mLastFillPass = 0;             // number of the file thread's last pass that filled this file
    uint64_t mUnplayableLimit = UINT64_MAX; // position in the source: see limitUnplayableBytes()
};
