// A block of the host's memory as a file. The `name` given to open() is the block's address.
#pragma once
#include "file/file.h"

class MemoryFile final : public File
{
public:
    MemoryFile() : File(FILE_KIND_MEMORY) { unset(KEEP_NAME); }
    ~MemoryFile() override { close(); }

    ZIRK_RESULT getMemoryPointer(const void **pointer, uint32_t size) override;
    ZIRK_RESULT copyHostMemory(uint32_t offset, uint32_t size) override;
    // Call this after the host has moved the block: the same bytes are now at `memory`.
    void setMemory(const void *memory) { mMemory = static_cast<const uint8_t *>(memory); }

protected:
    ZIRK_RESULT reallyOpen(const char *name, uint32_t *size) override;
    ZIRK_RESULT reallyClose() override { return ZIRK_OK; }
    ZIRK_RESULT reallyRead(void *buffer, uint32_t size, uint32_t *read) override;
    ZIRK_RESULT reallySeek(uint32_t position) override;

private:
    const uint8_t *mMemory = nullptr;
    // Position in the source of the first byte at mMemory. Can be above 0 after copyHostMemory(), which copies only a
    // part.
    uint32_t mMemoryStart = 0;
    OwnedArray<uint8_t> mOwnCopy; // the file's own copy after copyHostMemory(); null while it reads the host's memory
    uint32_t mPosition = 0;       // where the next reallyRead() begins, in bytes from the start of the source
};
