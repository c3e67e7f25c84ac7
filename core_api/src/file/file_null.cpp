#include "file/file_null.h"

#include <algorithm>

// Does not change the size, which the host has given.
ZIRK_RESULT NullFile::reallyOpen(const char *, uint32_t *)
{
    mPosition = 0;
    return ZIRK_OK;
}

ZIRK_RESULT NullFile::reallyRead(void *, uint32_t size, uint32_t *read)
{
    *read = std::min(size, mLength - mPosition);
    mPosition += *read;
    return *read == size ? ZIRK_OK : ZIRK_ERR_BAD_ARGUMENT;
}

ZIRK_RESULT NullFile::reallySeek(uint32_t position)
{
    mPosition = std::min<uint32_t>(position, mLength);
    return ZIRK_OK;
}
