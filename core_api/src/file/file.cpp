// How a File reads. file.h explains the words source, window, block and fill.
//
// All positions count from the start of the source. mCurrentPosition is the reader's position. The next read from the
// source begins at mFilePosition.
//
// The buffer has one or two blocks. A slot tells which part of the source is in a block. It may be only the start of
// the block, because a fill can be cancelled, and data from the network arrive slowly. The byte at `position` is always
// stored at the index `position % mBufferSize`.
//
// flip() does a fill. If the buffer has one block, the reader fills it. If there are two, a file thread fills them
// ahead of the reader. The reader then only fills a block if the file thread has not begun to do so in time.
#include "file/file.h"
#include "core/systemcore.h"
#include "file/filethread.h"
#include "runtime/disk.h"
#include "runtime/give.h"
#include "runtime/strings.h"

#include <algorithm>
#include <cstring>

constexpr uint64_t kUnknownPosition = UINT64_MAX; // value of mFilePosition after a failure
constexpr uint32_t kMaxBlockBytes = 0x40000000;
constexpr uint32_t kMaxDirectReadBytes = 0x100000;
constexpr int kFillPollMs = 1;       // how often a waiting reader checks whether its data have arrived
constexpr uint32_t kBriefWaitMs = 3; // see waitBriefly()

// Whether the file can still be read after an operation with this result.
static bool canContinueAfter(ZIRK_RESULT result)
{
    return result == ZIRK_OK || result == ZIRK_ERR_FILE_EOF || result == ZIRK_ERR_MEDIA_EJECTED;
}

File::~File() = default;

void File::init(SystemCore *system, uint32_t length, uint32_t blockSize)
{
    mSystem = system;
    mLength = mFileSize = length;
    mBlockSize = std::min(blockSize, kMaxBlockBytes);
}

ZIRK_RESULT File::open(const char *name, uint32_t length, uint32_t startOffset, const char *key)
{
    unset(BYTE_SWAP);
    unset(STARVING);
    mCancelled = false;
    mStartOffset = mCurrentPosition = startOffset;
    mUnplayableLimit = UINT64_MAX;
    mFilePosition = mKeyPosition = 0;
    setBlocks(mBlockSize, 1);
    mSlot[0] = mSlot[1] = {};
    mFillResult = ZIRK_OK;
    mLength = length;
    mFileSize = uint32_t(std::min<uint64_t>(uint64_t(length) + startOffset, UINT32_MAX));

    if (key && !mEncryptionKey)
    {
        mEncryptionKey.reset(ZIRK_strdup(key));
        ZIRK_REQUIRE(mEncryptionKey, ZIRK_ERR_NO_MEMORY);
    }
    mKeyLength = mEncryptionKey ? ZIRK_strlen(mEncryptionKey.get()) : 0;
    if (mBlockSize && !mBuffer)
        ZIRK_TRY(allocateBuffer());

    const ZIRK_RESULT result = reallyOpen(name, &mFileSize);
    if (result != ZIRK_OK)
    {
        mEncryptionKey.reset();
        mBufferMemory.reset();
        mBuffer = nullptr;
        return result;
    }
    mIsOpen = true;
    if (name && has(KEEP_NAME))
    {
        const uint32_t nameLength = ZIRK_strlen(name), maxNameLength = sizeof(mName) - 1;
        ZIRK_strcpy_safe(mName, name + (nameLength > maxNameLength ? nameLength - maxNameLength : 0), sizeof(mName));
    }
    if (!has(SEEKABLE))
    {
        // A source that can't seek can't read a block twice. So it always has a buffer, with two blocks.
        setBlocks(mBlockSize ? mBlockSize : kMinimumBlock, 2);
        if (mBufferMemory)
        {
            mBufferMemory.reset();
            mBuffer = nullptr;
        }
        if (!mBuffer)
            ZIRK_TRY(allocateBuffer());
    }
    // The observer: callbacks with which the host follows all operations on files. They don't replace these operations.
    mObserver = mSystem ? mSystem->hostFileSystem().observer : FileCallbacks();
    if (mObserver.open)
        mObserver.open(name, &mFileSize, &mHandle, &mUserData);

    if (mFileSize == kUnknownLength)
        mLength = length ? length : kUnknownLength;
    else
    {
        const uint32_t availableBytes = mFileSize > mStartOffset ? mFileSize - mStartOffset : 0;
        if (mLength > availableBytes)
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING | ZIRK_DEBUG_TYPE_FILE, "File", __func__,
                     "File offset: %d + length: %d > actual file size %d, truncating length.\n", int(mStartOffset),
                     int(mLength), int(mFileSize));
        mLength = mLength ? std::min<uint32_t>(mLength, availableBytes) : availableBytes;
    }
    return ZIRK_OK;
}

ZIRK_RESULT File::close()
{
    if (!mIsOpen)
        return ZIRK_OK;
    mIsOpen = false;
    ZIRK_LOG(ZIRK_DEBUG_TYPE_FILE, "File", __func__, "handle %p\n", static_cast<void *>(this));
    abortReads();
    waitForFills();
    FileThread::removeFile(this);
    const ZIRK_RESULT result = reallyClose();
    mIsClosing = mReadsPaused = false;
    if (mObserver.close)
    {
        ZIRK_LOG(ZIRK_DEBUG_TYPE_FILE, "File", __func__, "calling rider callback\n");
        mObserver.close(mHandle, mUserData);
    }
    mEncryptionKey.reset();
    mBufferMemory.reset();
    mBuffer = nullptr;
    return result;
}

ZIRK_RESULT File::cancel()
{
    mReadsPaused = mCancelled = true;
    return reallyCancel(&mRequest);
}

ZIRK_RESULT File::abortReads()
{
    refuseReads();
    return cancel();
}

ZIRK_RESULT File::allocateBuffer()
{
    if (mBufferMemory)
        return ZIRK_OK;
    mBufferMemory = makeArray<uint8_t>(uint64_t(mBufferSize) + 1, MEMORY_FILE_BUFFER);
    ZIRK_REQUIRE(mBufferMemory, ZIRK_ERR_NO_MEMORY);
    if (mBuffer)
        std::memcpy(mBufferMemory.get(), mBuffer, mBufferSize);
    mBuffer = mBufferMemory.get();
    return ZIRK_OK;
}

void File::useTemporaryBuffer(void *buffer)
{
    mBufferMemory.reset();
    mBuffer = static_cast<uint8_t *>(buffer);
}

ZIRK_RESULT File::read(void *buffer, uint32_t size, uint32_t count, uint32_t *countRead)
{
    give(countRead, 0);
    ZIRK_REQUIRE(buffer, ZIRK_ERR_BAD_ARGUMENT);
    const uint64_t wantedBytes = uint64_t(size) * count;
    if (wantedBytes > INT32_MAX)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR | ZIRK_DEBUG_TYPE_FILE, "File", __func__, "Tried to read %d bytes\n",
                 int(wantedBytes));
        return ZIRK_ERR_BAD_ARGUMENT;
    }
    mCancelled = false;
    if (mCurrentPosition > windowEnd())
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR | ZIRK_DEBUG_TYPE_FILE, "File", __func__,
                 "(mCurrentPosition + size) > mStartOffset + mLength\n");
        return ZIRK_ERR_FILE_LOAD;
    }
    if (!has(SEEKABLE) && mCurrentPosition > mUnplayableLimit) // see limitUnplayableBytes()
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR | ZIRK_DEBUG_TYPE_FILE, "File", __func__,
                 "No sound came with the last %d MB.\n", int(kMaxUnplayableBytes >> 20));
        return ZIRK_ERR_FILE_LOAD;
    }

    const uint64_t startPosition = mCurrentPosition;
    const uint32_t readableBytes = uint32_t(std::min(wantedBytes, windowEnd() - startPosition));
    uint8_t *const out = static_cast<uint8_t *>(buffer);
    uint32_t totalRead = 0;
    ZIRK_RESULT result = ZIRK_OK;
    while (totalRead < readableBytes && result == ZIRK_OK)
    {
        const uint32_t remainingBytes = readableBytes - totalRead;
        const bool canBypassBuffer = !mBlockSize || (!isDoubleBuffered() && has(SEEKABLE) &&
                                                     remainingBytes > mBlockSize && mCurrentPosition % mBlockSize == 0);
        uint32_t bytesRead = 0;
        result = canBypassBuffer ? readDirect(out + totalRead, remainingBytes, &bytesRead)
                                 : readBuffered(out + totalRead, remainingBytes, &bytesRead);
        totalRead += bytesRead;
        mCurrentPosition = mCurrentPosition + bytesRead;
    }

    // If the medium was ejected, the caller later repeats the whole read. So the position must not move.
    if (result == ZIRK_ERR_MEDIA_EJECTED && has(SEEKABLE))
    {
        mCurrentPosition = startPosition;
        return result;
    }
    if (mKeyLength)
        decrypt(out, totalRead);
    if (has(BYTE_SWAP) && size == 2)
        for (uint32_t i = 0; i + 2 <= totalRead; i += 2)
            std::swap(out[i], out[i + 1]);
    if (has(BYTE_SWAP) && size == 4)
        for (uint32_t i = 0; i + 4 <= totalRead; i += 4)
            std::reverse(out + i, out + i + 4);
    if (countRead && size)
        *countRead = totalRead / size;
    return result == ZIRK_OK && readableBytes < wantedBytes ? ZIRK_ERR_FILE_EOF : result;
}

// In an encrypted file, each byte was XORed with the next byte of the key, and then its bits were reversed.
void File::decrypt(uint8_t *bytes, uint32_t count)
{
    for (uint32_t i = 0; i < count; ++i)
    {
        uint8_t byte = bytes[i];
        byte = uint8_t(byte << 4 | byte >> 4);
        byte = uint8_t((byte & 0x33) << 2 | (byte >> 2 & 0x33));
        byte = uint8_t((byte & 0x55) << 1 | (byte >> 1 & 0x55));
        bytes[i] = byte ^ uint8_t(mEncryptionKey[mKeyPosition]);
        mKeyPosition = mKeyPosition + 1 == mKeyLength ? 0 : mKeyPosition + 1;
    }
}

// Reads directly into the caller's memory: whole blocks, or any length when the file has no buffer. Reads at most
// kMaxDirectReadBytes in one call, because close() has to wait for the end of a read.
ZIRK_RESULT File::readDirect(uint8_t *out, uint32_t bytes, uint32_t *read)
{
    ZIRK_TRY(seekSource(mCurrentPosition));
    bytes = std::min(bytes, std::max(kMaxDirectReadBytes, mBlockSize));
    const ZIRK_RESULT result =
        readSource(out, mBlockSize ? bytes / mBlockSize * mBlockSize : bytes, read, /*blocking*/ true);
    if (canContinueAfter(result))
        mFillResult = result;
    return result;
}

// Copies bytes from the buffer, at most up to the end of the block. Fills the buffer first if necessary.
ZIRK_RESULT File::readBuffered(uint8_t *out, uint32_t bytes, uint32_t *read)
{
    const ZIRK_RESULT result = checkBufferedStatus();
    if (result != ZIRK_OK)
        return result;
    const uint64_t position = mCurrentPosition;
    *read = std::min(bytes, bufferedFrom(position));
    std::memcpy(out, mBuffer + position % mBufferSize, *read);
    return ZIRK_OK;
}

// Makes sure that the byte at the reader's position is in the buffer: waits for a fill that is under way, or fills the
// block. With a double buffer, then requests the next fill, so that the file thread reads ahead.
ZIRK_RESULT File::checkBufferedStatus()
{
    const uint64_t position = mCurrentPosition;
    if (!canContinueAfter(mFillResult))
        return mFillResult;
    // Data from the network arrives piece by piece: the byte at `position` may have arrived long before its block is
    // full. So this function waits only for this byte. If a fill is under way that started in the same block or in the
    // block before, it will soon read this byte. Any other fill is cancelled.
    const bool arrivesInPieces = isDoubleBuffered() && isFromNetwork();
    const auto waitForByte = [&]
    {
        while (mPendingFills.load(std::memory_order_acquire) && !bufferedFrom(position))
        {
            set(STARVING);
            if (has(SEEKABLE) && (position < mFillBegin || position / mBlockSize > mFillBegin / mBlockSize + 1))
                reallyCancel(&mRequest);
            ZIRK_OS_Time_Sleep(kFillPollMs);
        }
        unset(STARVING);
    };
    if (!bufferedFrom(position))
        arrivesInPieces ? waitForByte() : waitForFills();
    while (!bufferedFrom(position))
    {
        const uint64_t blockStart = position - position % mBlockSize;
        // True when the buffer already has the start of this block, and the source is at the first byte that is
        // missing. Then no seek is needed.
        const bool continuesBlock =
            mFilePosition > blockStart && mFilePosition <= position && slotOf(mFilePosition).end == mFilePosition;
        if (has(SEEKABLE) && !continuesBlock)
            ZIRK_TRY(
                seekSource(arrivesInPieces ? std::max(blockStart, position - position % kMinimumBlock) : blockStart));
        ZIRK_REQUIRE(mFilePosition <= position, ZIRK_ERR_SEEK_FAILED);
        if (arrivesInPieces)
        {
            requestFill(mFilePosition);
            waitForByte();
        }
        // Here, flip() fills the block in this thread.
        const ZIRK_RESULT result = arrivesInPieces ? fillResult() : flip(/*blocking*/ true);
        if (result != ZIRK_OK && !(result == ZIRK_ERR_FILE_EOF && bufferedFrom(position)))
            return result;
    }

    if (isDoubleBuffered() && !mPendingFills.load(std::memory_order_acquire))
    {
        // `nextMissing` is the position of the first byte that is not in the buffer yet, in this block or in the next
        // one. It may lie in the middle of a block, if an earlier fill was cancelled.
        uint64_t nextMissing = position + bufferedFrom(position);
        if (nextMissing % mBlockSize == 0)
            nextMissing += bufferedFrom(nextMissing);
        if (nextMissing < windowEnd() && nextMissing <= lastPosition() &&
            nextMissing / mBlockSize <= position / mBlockSize + 1)
            requestFill(nextMissing);
    }
    return ZIRK_OK;
}

// Asks the file thread to fill the buffer from `position` to the end of the block.
void File::requestFill(uint64_t position)
{
    if (mFilePosition != position && (!has(SEEKABLE) || seekSource(position) != ZIRK_OK))
        return;
    mFillSlot = slotIndex(position);
    // True when an earlier fill of this block was cancelled: this fill adds the rest.
    const bool continuesBlock = position % mBlockSize && slotOf(position).end == position;
    mFillBegin = continuesBlock ? slotOf(position).begin : position;
    mFillEnd.store(position, std::memory_order_relaxed);
    set(BUSY);
    mPendingFills.store(1, std::memory_order_release);
    set(FILL_REQUESTED);
    mFileThread->wakeupThread();
}

// Also wakes a helper thread if the file thread is busy.
bool File::isStarving(uint32_t bytes)
{
    // When the mixer runs inside System::update, no device waits for its output. So the mixer may wait for a file,
    // unless the file comes from the network.
    if (!isDoubleBuffered() || (mKind != FILE_KIND_NET && mSystem->mMixesInUpdate))
        return false;
    if (!mPendingFills.load(std::memory_order_acquire) || hasBuffered(bytes))
    {
        unset(STARVING);
        return false;
    }
    if (mKind == FILE_KIND_NET)
        set(STARVING);
    else if (has(FILL_REQUESTED)) // no thread has begun the fill yet
        mFileThread->wakeHelper();
    return true;
}

bool File::waitBriefly(uint32_t bytes)
{
    for (const uint32_t start = nowMs(); !has(STARVING);)
    {
        if (!isStarving(bytes))
            return true;
        if (nowMs() - start > kBriefWaitMs || mFileThread->isStalled())
            set(STARVING);
        ZIRK_OS_Time_Sleep(0); // yields the processor
    }
    return false;
}

// Returns when no file thread uses the buffer or the source any more.
void File::waitForFills()
{
    if (!mPendingFills.load(std::memory_order_acquire) || withdrawFill())
        return;
    set(STARVING);
    const DiskLoan loan; // lets the file thread read, even if this thread has reserved the disk
    while (mPendingFills.load(std::memory_order_acquire))
        ZIRK_OS_Time_Sleep(kFillPollMs);
    unset(STARVING);
}

// Withdraws the request for a fill if no file thread has begun it. The reader then fills the block itself, which is
// faster than waiting for the thread. Returns false for network files, and while the host still works on a read.
bool File::withdrawFill()
{
    if (mKind == FILE_KIND_NET || !claimFill())
        return false;
    if (mIsRequestPending) // the host still works on the last read
    {
        set(FILL_REQUESTED);
        return false;
    }
    unset(BUSY);
    mPendingFills.store(0, std::memory_order_release);
    return true;
}

// Does a fill: reads the rest of the block at mFilePosition from the source into the buffer. The reader calls this with
// `blocking`. The file thread calls this without `blocking` when a fill was requested, and again later if the result is
// ZIRK_ERR_NOT_YET_READY.
ZIRK_RESULT File::flip(bool blocking)
{
    set(BUSY);
    const uint64_t blockEnd = mFilePosition - mFilePosition % mBlockSize + mBlockSize;
    Slot &slot = slotOf(mFilePosition);
    // Empties the slot, unless it already has the start of this block.
    if (slot.end != mFilePosition || mFilePosition % mBlockSize == 0)
        slot = {mFilePosition, mFilePosition};

    const uint64_t readEnd = std::min(blockEnd, lastPosition());
    ZIRK_RESULT result = ZIRK_OK;
    while (result == ZIRK_OK && slot.end < blockEnd)
    {
        uint32_t bytesRead = 0;
        result =
            mFilePosition < readEnd && mFilePosition < windowEnd()
                ? readSource(mBuffer + mFilePosition % mBufferSize, uint32_t(readEnd - slot.end), &bytesRead, blocking)
                : ZIRK_ERR_FILE_EOF;
        if (result == ZIRK_ERR_NOT_YET_READY && !blocking)
        {
            set(FILL_REQUESTED);
            return result;
        }
        slot.end += bytesRead;
        mFillEnd.store(slot.end, std::memory_order_release);
    }

    if (result == ZIRK_ERR_MEDIA_EJECTED)
        set(STARVING);
    mFillResult = result;
    unset(URGENT);
    unset(BUSY);
    if (!blocking)
        mPendingFills.store(0, std::memory_order_release); // must come last: from now on the file may be destroyed
    return result;
}

// Reads from the source at mFilePosition. While an earlier asynchronous read by the host is pending, gets the result of
// that read instead.
ZIRK_RESULT File::readSource(void *buffer, uint32_t size, uint32_t *read, bool blocking)
{
    *read = 0;
    mCancelled = refusesReads(); // an earlier cancel() was meant for the earlier read only
    ZIRK_REQUIRE(!mCancelled || mIsRequestPending, ZIRK_ERR_FILE_EOF);
    ZIRK_RESULT result;
    if (mIsRequestPending)
    {
        result = mRequestResult.load(std::memory_order_acquire);
        ZIRK_REQUIRE(result != ZIRK_ERR_NOT_YET_READY, result);
        *read = mRequest.bytesread;
    }
    else
    {
        mRequest = {};
        mRequest.file = this;
        mRequest.handle = this;
        mRequest.offset = uint32_t(mFilePosition);
        mRequest.sizebytes = size;
        mRequest.priority = has(URGENT) ? 100 : blocking ? 0 : 50;
        mRequest.buffer = buffer;
        result = reallyAsyncRead(&mRequest, read, blocking);
        mIsRequestPending = result == ZIRK_ERR_NOT_YET_READY && !blocking;
        ZIRK_REQUIRE(!mIsRequestPending, result);
    }
    mIsRequestPending = false;

    if (*read > size)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR | ZIRK_DEBUG_TYPE_FILE, "File", __func__,
                 "    BAD LENGTH (got %d, wanted %d) RETURNED FROM FILE READ FUNCTION, TERMINATING.\n", int(*read),
                 int(size));
        *read = 0;
        result = ZIRK_ERR_FILE_LOAD;
    }
    if (mSystem && mCategory != FILE_CATEGORY_NONE)
        mSystem->addFileBytesRead(mCategory, *read);
    uint32_t bytesRead = *read; // a copy, because the observer may change the value
    if (mObserver.read)
        mObserver.read(mHandle, buffer, bytesRead, &bytesRead, mUserData);
    mFilePosition = canContinueAfter(result) ? mFilePosition + *read : kUnknownPosition;
    const bool isPositionValid = mFilePosition && mFilePosition <= kLastPosition;
    if (result == ZIRK_ERR_FILE_EOF && !mCancelled && mLength == kUnknownLength && isPositionValid)
    {
        // At the end of a source without a length, its length becomes known.
        mFileSize = uint32_t(mFilePosition);
        mLength = mFileSize > mStartOffset ? mFileSize - mStartOffset : 0;
    }
    return result == ZIRK_OK && (mCancelled || !*read) ? ZIRK_ERR_FILE_EOF : result;
}

// Lets the next read from the source begin at `position`. Unlike seek(), does not move the reader.
ZIRK_RESULT File::seekSource(uint64_t position)
{
    waitForFills();
    if (position == mFilePosition)
        return ZIRK_OK;
    ZIRK_REQUIRE(has(SEEKABLE) && position <= kLastPosition, ZIRK_ERR_SEEK_FAILED);
    mCancelled = refusesReads();
    ZIRK_REQUIRE(!mCancelled, ZIRK_ERR_FILE_EOF);
    mFilePosition = kUnknownPosition;
    const ZIRK_RESULT result = reallySeek(uint32_t(position));
    if (mObserver.seek)
        mObserver.seek(mHandle, uint32_t(position), mUserData);
    if (result == ZIRK_OK)
        mFilePosition = position;
    return result;
}

// Moves the reader. A file with a buffer moves the position in the source later, when it has to fill the buffer.
ZIRK_RESULT File::seek(int64_t offset, int origin)
{
    ZIRK_REQUIRE(origin >= SEEK_FROM_START && origin <= SEEK_FROM_END, ZIRK_ERR_BAD_ARGUMENT);
    mCancelled = false;
    ZIRK_REQUIRE(origin != SEEK_FROM_END || mLength != kUnknownLength, ZIRK_ERR_SEEK_FAILED);
    const int64_t originPosition = origin == SEEK_FROM_START  ? int64_t(mStartOffset)
                                   : origin == SEEK_FROM_HERE ? int64_t(mCurrentPosition)
                                                              : int64_t(windowEnd());
    const uint64_t highestPosition = origin == SEEK_FROM_HERE ? lastPosition() : kLastPosition;
    const int64_t maxTarget = int64_t(std::min(windowEnd(), highestPosition));
    const uint64_t target =
        uint64_t(std::clamp(originPosition + offset, std::min<int64_t>(mStartOffset, maxTarget), maxTarget));

    if (!has(SEEKABLE) && !isDoubleBuffered())
    {
        // A source that can't seek can only go to bytes that are in the buffer, or less than one block ahead of the
        // source's position.
        const bool isReachable =
            slotOf(target).holds(target) || (target >= mFilePosition && target - mFilePosition < mBlockSize);
        ZIRK_REQUIRE(isReachable, ZIRK_ERR_SEEK_FAILED);
    }
    mCurrentPosition = target;
    if (mKeyLength)
        mKeyPosition = uint32_t((target - mStartOffset) % mKeyLength);
    return mBlockSize ? ZIRK_OK : seekSource(target);
}

ZIRK_RESULT File::goTo(uint64_t position)
{
    ZIRK_REQUIRE(position <= kLastPosition, ZIRK_ERR_BAD_POSITION);
    const ZIRK_RESULT seekResult = seek(int64_t(position), SEEK_FROM_START);
    uint32_t currentPosition = 0;
    ZIRK_TRY(tell(&currentPosition));
    ZIRK_REQUIRE(seekResult == ZIRK_ERR_SEEK_FAILED && currentPosition < position, seekResult);
    // The source can't seek, but the position is ahead of the reader: read and drop the bytes up to there.
    while (currentPosition < position)
    {
        uint8_t dropped[256];
        const uint32_t stepBytes = uint32_t(std::min<uint64_t>(position - currentPosition, sizeof(dropped)));
        ZIRK_REQUIRE_OK(read(dropped, 1, stepBytes, nullptr));
        currentPosition += stepBytes;
    }
    return ZIRK_OK;
}

ZIRK_RESULT File::tell(uint32_t *position)
{
    ZIRK_REQUIRE(position, ZIRK_ERR_BAD_ARGUMENT);
    const uint64_t current = mCurrentPosition;
    *position = uint32_t(std::min<uint64_t>(current - std::min<uint64_t>(current, mStartOffset), kLastPosition));
    return ZIRK_OK;
}

ZIRK_RESULT File::getSize(uint32_t *size)
{
    *size = mLength;
    return ZIRK_OK;
}

ZIRK_RESULT File::getMetadata(Metadata **)
{
    return ZIRK_ERR_TAG_MISSING;
}

ZIRK_RESULT File::getMemoryPointer(const void **pointer, uint32_t)
{
    *pointer = nullptr;
    return ZIRK_OK;
}

ZIRK_RESULT File::reallyAsyncRead(ZIRK_ASYNCREADINFO *request, uint32_t *read, bool)
{
    return reallyRead(request->buffer, request->sizebytes, read);
}

ZIRK_RESULT File::setStartOffset(uint32_t offset)
{
    if (mLength != kUnknownLength)
    {
        ZIRK_ASSERT_TEXT(offset <= windowEnd(), "mStartOffset + mLength <= mFileSize", ZIRK_ERR_INTERNAL_FAULT);
        mLength = uint32_t(windowEnd() - offset);
    }
    mStartOffset = offset;
    return ZIRK_OK;
}

void File::setFileCategory(FileCategory category)
{
    if (mKind == FILE_KIND_DISK)
        mCategory = category;
}

// Copies the contents of the old buffer into the new one, because a network stream can't be read twice.
ZIRK_RESULT File::enableDoubleBuffer(uint32_t size)
{
    if (!mBlockSize || isDoubleBuffered())
        return ZIRK_OK;
    const uint32_t wantedBlockSize = std::clamp(size, kMinimumBlock, kMaxBlockBytes);
    const uint32_t newBlockSize = std::max(wantedBlockSize / mBlockSize * mBlockSize, mBlockSize);
    OwnedArray<uint8_t> newBuffer = makeArray<uint8_t>(uint64_t(newBlockSize) * 2 + 1, MEMORY_FILE_BUFFER);
    ZIRK_REQUIRE(newBuffer, ZIRK_ERR_NO_MEMORY);
    Slot oldSlots[2] = {mSlot[0], mSlot[1]};
    if (oldSlots[0].begin > oldSlots[1].begin)
        std::swap(oldSlots[0], oldSlots[1]);
    const uint32_t oldBufferSize = mBufferSize;
    setBlocks(newBlockSize, 2);
    mSlot[0] = mSlot[1] = {};
    for (const Slot &oldSlot : oldSlots)
    {
        if (oldSlot.begin == oldSlot.end)
            continue;
        std::memcpy(newBuffer.get() + oldSlot.begin % mBufferSize, mBuffer + oldSlot.begin % oldBufferSize,
                    oldSlot.end - oldSlot.begin);
        Slot &slot = slotOf(oldSlot.begin);
        // Two old blocks that follow each other can be in the same new block.
        if (slot.end != oldSlot.begin || oldSlot.begin % newBlockSize == 0)
            slot.begin = oldSlot.begin;
        slot.end = oldSlot.end;
    }
    mBufferMemory = std::move(newBuffer);
    mBuffer = mBufferMemory.get();

    ZIRK_TRY(FileThread::addFile(this));
    const ZIRK_RESULT result = checkBufferedStatus();
    return result == ZIRK_ERR_FILE_EOF ? ZIRK_OK : result;
}

int File::percentBuffered() const
{
    const int64_t bytesAhead = int64_t(mFilePosition) - mCurrentPosition;
    const int64_t bufferBytes = mBufferSize;
    // Directly after a seek, the source's position can be before the reader's, or far after it. Then nothing is
    // buffered yet.
    return bytesAhead > 0 && bytesAhead <= bufferBytes ? int(bytesAhead * 100 / bufferBytes) : 0;
}
