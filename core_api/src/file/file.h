// Every byte that the engine reads from a source comes through a File: a window onto a disk file, a block of memory, a
// network stream or a host's callbacks. It reads through a buffer of one block. A stream's file has a buffer of two
// blocks: while one is read, a background thread fills the other.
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
constexpr uint32_t kLastPosition = kUnknownLength - 1; // where every source with a length ends at the latest
constexpr uint32_t kMinimumBlock = 2048;               // bytes: a stream's blocks are never smaller
constexpr uint32_t kMostWithoutSound = 16 << 20;       // bytes that a source which can't seek may send between frames

enum FileKind : uint32_t
{
    FILE_KIND_USER = 0, // and files without data
    FILE_KIND_MEMORY = 1,
    FILE_KIND_NET = 3,
    FILE_KIND_DISK = 4,
    FILE_KIND_REMOTE = 5 // served by the profiler
};

// How System::getFileUsage counts what is read.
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
    SEEK_FROM_HERE = 1,
    SEEK_FROM_END = 2
};

class File : public ListNode<File>
{
public:
    enum Flag : uint32_t
    {
        SEEKABLE = 0x1,
        KEEP_NAME = 0x2,
        BYTE_SWAP = 0x4,       // elements of 2 and 4 bytes are big-endian
        BUSY = 0x8,            // a fill is under way
        STARVING = 0x10,       // the reader waits for data
        FILL_REQUESTED = 0x20, // for the file thread
        URGENT = 0x40          // the next fill is needed at once
    };

    explicit File(FileKind kind) : mKind(kind) {}
    virtual ~File();
    File(const File &) = delete;
    File &operator=(const File &) = delete;

    // A block size of 0 reads without a buffer.
    void init(SystemCore *system, uint32_t length, uint32_t blockSize);
    // The window starts at `startOffset`; a length of 0 takes it to the end of the source. `key` deciphers what is
    // read.
    ZIRK_RESULT open(const char *name, uint32_t length, uint32_t startOffset, const char *key);
    // Waits for a fill that is under way.
    ZIRK_RESULT close();
    // Ends a read that another thread waits for, and refuses those that follow until goOn.
    ZIRK_RESULT cancel();
    void goOn() { mHeld = false; }
    // For good: the file is about to be closed.
    ZIRK_RESULT giveUp();
    // Only what follows: a host may take its time to cancel a read.
    void refuseReads() { mGivenUp = true; }
    // How loud to log what the file is to blame for: not at all loud when it only ended because it was given up.
    ZIRK_DEBUG_FLAGS failureLevel() const { return mGivenUp ? ZIRK_DEBUG_LEVEL_LOG : ZIRK_DEBUG_LEVEL_ERROR; }
    // A source that can't seek may send anything for ever. When no frame has come out after kMostWithoutSound more
    // bytes, reading fails.
    void expectSound() { mSoundExpectedBefore = mCurrentPosition + kMostWithoutSound; }
    // Where each byte takes time, and a seek a request.
    bool isFromNetwork() const { return mKind == FILE_KIND_NET; }
    // No server and no host can hold it up.
    bool isOwn() const { return mKind == FILE_KIND_DISK || mKind == FILE_KIND_MEMORY; }
    // Since the last read or seek began: an end of file may be none.
    bool isCancelled() const { return mCancelled; }

    // Counts elements of `size` bytes. ZIRK_ERR_FILE_EOF when fewer than `count` came.
    ZIRK_RESULT read(void *buffer, uint32_t size, uint32_t count, uint32_t *countRead);
    ZIRK_RESULT seek(int64_t offset, int origin);
    // To a place in the window. A source that can't seek is read up to it.
    ZIRK_RESULT goTo(uint64_t position);
    // Within the window. A station that has played for long stays at kLastPosition.
    ZIRK_RESULT tell(uint32_t *position);

    // Little-endian numbers, or big-endian with BYTE_SWAP, one element at a time. A null `value` skips it.
    template <class Stored, class T> ZIRK_RESULT get(T *value)
    {
        Stored stored = 0;
        const ZIRK_RESULT result = read(&stored, sizeof(stored), 1, nullptr);
        if (value)
            *value = static_cast<T>(stored);
        return result;
    }

    // The list belongs to the caller. ZIRK_ERR_TAG_MISSING when the source has none.
    virtual ZIRK_RESULT getMetadata(Metadata **tags);
    // Of the window; kUnknownLength for a source without an end.
    virtual ZIRK_RESULT getSize(uint32_t *size);
    // The next `size` bytes in place, and moves past them. Null when the source has no such memory: then read.
    virtual ZIRK_RESULT getMemoryPointer(const void **pointer, uint32_t size);
    // The source's memory is about to go: this part of the window stays, as a copy, and nothing else.
    virtual ZIRK_RESULT keepMemory(uint32_t, uint32_t) { return ZIRK_ERR_NOT_SUPPORTED; }

    // Moves the start of the window and keeps its end.
    ZIRK_RESULT setStartOffset(uint32_t offset);
    uint32_t getStartOffset() const { return mStartOffset; }
    const char *getName() const { return mName; } // the end of a long one
    // Only what comes from a disk is counted.
    void setFileCategory(FileCategory category);

    // Blocks of about `size` bytes, filled ahead by a file thread.
    ZIRK_RESULT enableDoubleBuffer(uint32_t size);
    // A stream whose next `bytes` have not come yet: who serves other streams too should not wait for them.
    bool isStarving(uint32_t bytes);
    // Will they come within a moment? Local files answer at once as a rule; one that did not is waited for no more
    // until it has.
    bool isAboutToCome(uint32_t bytes);
    // Reads through memory of the caller, which holds two blocks, until the file gets a buffer of its own.
    void useTemporaryBuffer(void *buffer);
    // Its own, with what the temporary one holds. Nothing happens when it has one.
    ZIRK_RESULT allocateBuffer();

    bool has(Flag flag) const { return mFlags.load(std::memory_order_acquire) & flag; }
    void set(Flag flag) { mFlags.fetch_or(flag, std::memory_order_acq_rel); }
    void unset(Flag flag) { mFlags.fetch_and(~uint32_t(flag), std::memory_order_acq_rel); }
    bool isDoubleBuffered() const { return mFileThread; }
    uint32_t blockSize() const { return mBlockSize; }
    // How full the buffer is. Any thread may ask.
    int percentBuffered() const;
    // Of the last fill. What is neither success, end of file nor an ejected medium stays until the file is opened
    // again.
    ZIRK_RESULT fillResult() const { return mFillResult.load(std::memory_order_acquire); }

    SystemCore *mSystem = nullptr;

protected:
    // What a source does. Positions count from the start of the source, not of the window.
    virtual ZIRK_RESULT reallyOpen(const char *name, uint32_t *size) = 0;
    virtual ZIRK_RESULT reallyClose() = 0;
    virtual ZIRK_RESULT reallyRead(void *buffer, uint32_t size, uint32_t *read) = 0;
    virtual ZIRK_RESULT reallySeek(uint32_t position) = 0;
    virtual ZIRK_RESULT reallyCancel(ZIRK_ASYNCREADINFO *) { return ZIRK_OK; }
    // ZIRK_ERR_NOT_YET_READY, only when not `blocking`: asked for, and mRequestResult will say when it is there.
    virtual ZIRK_RESULT reallyAsyncRead(ZIRK_ASYNCREADINFO *request, uint32_t *read, bool blocking);

    bool isEnciphered() const { return mKeyLength; }
    bool isRefused() const { return mHeld || mGivenUp; }
    uint64_t bytesLeft() const { return windowEnd() > mCurrentPosition ? windowEnd() - mCurrentPosition : 0; }

    const FileKind mKind;
    std::atomic<uint32_t> mLength = 0; // of the window; kUnknownLength until a fill meets the end
    uint32_t mFileSize = 0;            // of the source
    uint32_t mStartOffset = 0;
    Relaxed<uint64_t> mCurrentPosition = 0; // of the reader, in the source
    std::atomic<bool> mCancelled = false;
    std::atomic<bool> mHeld = false; // from cancel to goOn
    std::atomic<bool> mGivenUp = false;
    struct Request : ZIRK_ASYNCREADINFO
    {
        File *file;
    } mRequest = {}; // the one read that is under way
    std::atomic<ZIRK_RESULT> mRequestResult = ZIRK_OK;

private:
    friend class FileThread;

    // A part of the source that the buffer holds: block n of the source goes to slot n modulo the number of slots.
    struct Slot
    {
        uint64_t begin = 0; // positions in the source; empty when equal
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
    // How far the buffer can be read from there. Of a block that is being filled what has come counts: a slow source
    // brings it piece by piece.
    uint32_t heldFrom(uint64_t position) const
    {
        const uint32_t index = slotIndex(position);
        const bool filling = mPendingFills.load(std::memory_order_acquire) && index == mFillSlot;
        const Slot slot = filling ? Slot{mFillBegin, mFillEnd.load(std::memory_order_acquire)} : mSlot[index];
        return slot.holds(position) ? uint32_t(slot.end - position) : 0;
    }
    // Also where that begins in one block and ends in the next.
    bool holdsNext(uint32_t bytes) const
    {
        const uint64_t here = mCurrentPosition;
        const uint32_t held = heldFrom(here);
        return held >= bytes || (held && held + heldFrom(here + held) >= bytes);
    }

    uint64_t windowEnd() const
    {
        const uint32_t length = mLength;
        return length == kUnknownLength ? UINT64_MAX : uint64_t(mStartOffset) + length;
    }
    // No source is read further. One without a length may go on for days.
    uint64_t lastPosition() const { return mLength == kUnknownLength ? uint64_t(INT64_MAX) : kLastPosition; }
    ZIRK_RESULT readDirect(uint8_t *out, uint32_t bytes, uint32_t *read);
    ZIRK_RESULT readBuffered(uint8_t *out, uint32_t bytes, uint32_t *read);
    ZIRK_RESULT checkBufferedStatus();
    ZIRK_RESULT flip(bool blocking);
    ZIRK_RESULT transfer(void *buffer, uint32_t size, uint32_t *read, bool blocking);
    ZIRK_RESULT moveSource(uint64_t position);
    void requestFill(uint64_t position);
    void waitForFills();
    // Who gets true does the fill that was requested.
    bool claimFill() { return mFlags.fetch_and(~uint32_t(FILL_REQUESTED), std::memory_order_acq_rel) & FILL_REQUESTED; }
    bool takeFillBack();
    void decipher(uint8_t *bytes, uint32_t count);

    // Who watches the file, see System::attachFileSystem.
    FileCallbacks mObserver;
    void *mUserData = nullptr;
    void *mHandle = nullptr;

    FileCategory mCategory = FILE_CATEGORY_NONE;
    char mName[256] = {};
    OwnedArray<char> mEncryptionKey;
    uint32_t mKeyLength = 0;
    uint32_t mKeyPosition = 0;

    uint8_t *mBuffer = nullptr;        // in use
    OwnedArray<uint8_t> mBufferMemory; // null while a temporary buffer is in use
    uint32_t mBlockSize = 0;
    uint32_t mNumBlocks = 1; // 2 for streams, and where nothing can be read twice: what was just read stays
    Relaxed<uint32_t> mBufferSize = 0;
    Slot mSlot[2];

    // A background fill owns these and the slot that it fills while mPendingFills is not 0.
    Relaxed<uint64_t> mFilePosition = 0; // where the source reads next
    uint32_t mFillSlot = 0;
    uint64_t mFillBegin = 0;            // what the slot holds meanwhile: from here
    std::atomic<uint64_t> mFillEnd = 0; // to here
    bool mOutstanding = false;          // mRequest waits for the host
    std::atomic<uint32_t> mPendingFills = 0;

    std::atomic<ZIRK_RESULT> mFillResult = ZIRK_OK;
    std::atomic<uint32_t> mFlags = SEEKABLE | KEEP_NAME;
    bool mOpened = false;
    FileThread *mFileThread = nullptr;          // that fills it ahead
    uint64_t mPass = 0;                         // of that thread: the last one that filled it
    uint64_t mSoundExpectedBefore = UINT64_MAX; // see expectSound
};
