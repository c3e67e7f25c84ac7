#include "file/file_memory.h"

#include <algorithm>
#include <cstring>

ZIRK_RESULT MemoryFile::reallyOpen(const char *name, uint32_t *)
{
    ZIRK_REQUIRE(name, ZIRK_ERR_BAD_ARGUMENT);
    mMemory = reinterpret_cast<const uint8_t *>(name);
    mPosition = 0;
    return ZIRK_OK;
}

ZIRK_RESULT MemoryFile::reallyRead(void *buffer, uint32_t size, uint32_t *read)
{
    ZIRK_REQUIRE(mPosition >= mMemoryStart, ZIRK_ERR_FILE_EOF);
    *read = std::min(size, mFileSize - mPosition);
    std::memcpy(buffer, mMemory + (mPosition - mMemoryStart), *read);
    mPosition += *read;
    return *read == size ? ZIRK_OK : ZIRK_ERR_FILE_EOF;
}

ZIRK_RESULT MemoryFile::reallySeek(uint32_t position)
{
    mPosition = std::min(position, mFileSize);
    return ZIRK_OK;
}

ZIRK_RESULT MemoryFile::getMemoryPointer(const void **pointer, uint32_t size)
{
    *pointer = nullptr;
    if (isEncrypted())
        return ZIRK_OK; // the caller must use read()
    ZIRK_REQUIRE(size <= bytesLeft() && mCurrentPosition >= mMemoryStart, ZIRK_ERR_FILE_EOF);
    *pointer = mMemory + (mCurrentPosition - mMemoryStart);
    return seek(int(size), SEEK_FROM_HERE);
}

ZIRK_RESULT MemoryFile::copyHostMemory(uint32_t offset, uint32_t size)
{
    const uint32_t windowLength = mLength;
    ZIRK_REQUIRE(!mOwnCopy && offset <= windowLength, ZIRK_ERR_BAD_ARGUMENT);
    size = std::min(size, windowLength - offset);
    OwnedArray<uint8_t> copy = makeArray<uint8_t>(size, MEMORY_SAMPLE_DATA);
    ZIRK_REQUIRE(copy, ZIRK_ERR_NO_MEMORY);
    std::memcpy(copy.get(), mMemory + mStartOffset + offset, size);
    mOwnCopy = std::move(copy);
    mMemory = mOwnCopy.get();
    mMemoryStart = mStartOffset + offset;
    mFileSize = mMemoryStart + size;
    mLength = offset + size;
    return ZIRK_OK;
}
