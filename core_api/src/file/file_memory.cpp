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
    *read = std::min(size, mFileSize - mPosition);
    std::memcpy(buffer, mMemory + mPosition, *read);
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
    if (isEnciphered())
        return ZIRK_OK; // the caller must read
    ZIRK_REQUIRE(size <= bytesLeft(), ZIRK_ERR_FILE_EOF);
    *pointer = mMemory + mCurrentPosition;
    return seek(int(size), SEEK_FROM_HERE);
}
