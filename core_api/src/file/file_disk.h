// A file of the operating system.
#pragma once
#include "file/file.h"

class DiskFile final : public File
{
public:
    DiskFile() : File(FILE_KIND_DISK) {}
    ~DiskFile() override { close(); }

protected:
    ZIRK_RESULT reallyOpen(const char *name, uint32_t *size) override;
    ZIRK_RESULT reallyClose() override;
    ZIRK_RESULT reallyRead(void *buffer, uint32_t size, uint32_t *read) override;
    ZIRK_RESULT reallySeek(uint32_t position) override;

private:
    ZIRK_OS_FILE *mFile = nullptr;
};
