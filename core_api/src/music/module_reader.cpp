#include "music/module_reader.h"

#include "file/file.h"
#include "runtime/debug.h"
#include "runtime/strings.h"

ZIRK_RESULT ModuleReader::load(File &file)
{
    uint32_t size = 0;
    ZIRK_TRY(file.getSize(&size));
    ZIRK_REQUIRE(file.has(File::SEEKABLE) && size != kUnknownLength, ZIRK_ERR_FORMAT);
    mBytes = makeArray<uint8_t>(size);
    ZIRK_REQUIRE(mBytes, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(file.seek(0, SEEK_FROM_START));
    const ZIRK_RESULT result = file.read(mBytes.get(), 1, size, &mSize);
    ZIRK_REQUIRE(result == ZIRK_OK || result == ZIRK_ERR_FILE_EOF, result);
    mPosition = 0;
    return ZIRK_OK;
}

void ModuleReader::getName(char *name, uint32_t count)
{
    char text[128] = {};
    const std::span<const uint8_t> bytes = take(count);
    uint32_t length = 0;
    for (uint8_t c : bytes.first(std::min(bytes.size(), sizeof(text) - 1)))
    {
        if (!c)
            break;
        text[length++] = char(c < 0x20 || (c >= 0x7F && c < 0xA0) ? ' ' : c);
    }
    while (length && text[length - 1] == ' ')
        --length;
    text[length] = 0;
    ZIRK_strfromlatin1(name, int(2 * count + 1), text);
}
