// A file without data, for sounds whose samples come from the host's callbacks. A read only moves the position.
#pragma once
#include "file/file.h"

class NullFile final : public File
{
public:
    NullFile() : File(FILE_KIND_USER) {}
    ~NullFile() override { close(); }

protected:
    ZIRK_RESULT reallyOpen(const char *name, uint32_t *size) override;
    ZIRK_RESULT reallyClose() override { return ZIRK_OK; }
    ZIRK_RESULT reallyRead(void *buffer, uint32_t size, uint32_t *read) override;
    ZIRK_RESULT reallySeek(uint32_t position) override;

private:
    uint32_t mPosition = 0; // where the next reallyRead() begins, in bytes from the start of the source
};
