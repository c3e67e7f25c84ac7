// Loads a bank in each way that a host can use: from a file, from memory that is copied or used in place, and through
// callbacks.
#pragma once
#include "zirk_quorin.h"

#include <atomic>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <gtest/gtest.h>
#include <memory>
#include <string>
#include <thread>
#include <unistd.h>

// File callbacks that read from a string. The user data is the address of a pointer to that string. If the runtime
// copies the user data, the copy is a pointer to the same string.
struct HostFile
{
    static inline std::atomic<int> openCount = 0;            // number of files that are open now
    static inline std::atomic<unsigned> readCount = 0;       // only counted while `failureInterval` isn't 0
    static inline std::atomic<unsigned> failureInterval = 0; // n: each n-th read fails; 0: none fails
    static inline std::atomic<int> delayMs = 0;              // how long each read takes
    const std::string *text;                                 // the content of the file
    size_t position = 0;

    static ZIRK_RESULT open(const char *, unsigned int *size, void **handle, void *userData)
    {
        auto *file = new HostFile{*static_cast<const std::string *const *>(userData)};
        *size = unsigned(file->text->size());
        *handle = file;
        ++openCount;
        return ZIRK_OK;
    }
    static ZIRK_RESULT close(void *handle, void *)
    {
        delete static_cast<HostFile *>(handle);
        --openCount;
        return ZIRK_OK;
    }
    static ZIRK_RESULT read(void *handle, void *buffer, unsigned int size, unsigned int *bytesRead, void *)
    {
        auto *file = static_cast<HostFile *>(handle);
        std::this_thread::sleep_for(std::chrono::milliseconds(delayMs));
        if (failureInterval && ++readCount % failureInterval == 0)
            return *bytesRead = 0, ZIRK_ERR_FILE_LOAD;
        *bytesRead = unsigned(file->text->copy(static_cast<char *>(buffer), size, file->position));
        file->position += *bytesRead;
        return *bytesRead == size ? ZIRK_OK : ZIRK_ERR_FILE_EOF;
    }
    static ZIRK_RESULT seek(void *handle, unsigned int position, void *)
    {
        auto *file = static_cast<HostFile *>(handle);
        file->position = std::min<size_t>(position, file->text->size());
        return ZIRK_OK;
    }
};

// A bank that can be loaded in several ways. It must outlive the runtimes that load it.
class HostBank
{
public:
    explicit HostBank(const std::string &bytes)
        : mBytes(bytes), mAlignedCopy(new AlignedBytes[bytes.size() / sizeof(AlignedBytes) + 1])
    {
        std::memcpy(mAlignedCopy.get(), bytes.data(), bytes.size());
        std::ofstream(mPath, std::ios::binary) << bytes;
    }
    ~HostBank() { std::remove(mPath.c_str()); }
    HostBank(const HostBank &) = delete;

    // Number of ways to load the bank. `way` is 0: from a file; 1: from memory that is copied; 2: from memory that is
    // used in place; 3 and 4: through callbacks whose user data the runtime copies (3) or does not copy (4).
    static constexpr unsigned kWays = 5;
    ZIRK_RESULT load(ZIRK_QUORIN_SYSTEM *system, unsigned way, ZIRK_QUORIN_LOAD_BANK_FLAGS flags,
                     ZIRK_QUORIN_BANK **bank) const
    {
        const int size = int(mBytes.size());
        ZIRK_QUORIN_BANK_INFO info = {sizeof(info),
                                      const_cast<const std::string **>(&mBytesPointer),
                                      0,
                                      HostFile::open,
                                      HostFile::close,
                                      HostFile::read,
                                      HostFile::seek};
        switch (way)
        {
        case 0:
            return ZIRK_Quorin_System_LoadBankFile(system, mPath.c_str(), flags, bank);
        case 1:
            return ZIRK_Quorin_System_LoadBankMemory(system, mBytes.data(), size, ZIRK_QUORIN_LOAD_MEMORY, flags, bank);
        case 2:
            return ZIRK_Quorin_System_LoadBankMemory(system, mAlignedCopy.get()->bytes, size,
                                                     ZIRK_QUORIN_LOAD_MEMORY_POINT, flags, bank);
        case 3:
            info.userdatalength = sizeof(mBytesPointer);
            [[fallthrough]];
        default:
            return ZIRK_Quorin_System_LoadBankCustom(system, &info, flags, bank);
        }
    }

private:
    // The runtime only uses a bank in place if its memory has this alignment.
    struct alignas(ZIRK_QUORIN_LOAD_MEMORY_ALIGNMENT) AlignedBytes
    {
        char bytes[ZIRK_QUORIN_LOAD_MEMORY_ALIGNMENT];
    };
    const std::string mBytes;
    const std::string *const mBytesPointer = &mBytes;
    const std::unique_ptr<AlignedBytes[]> mAlignedCopy;
    static inline std::atomic<int> sCount = 0;
    const std::string mPath =
        testing::TempDir() + "zirk_" + std::to_string(getpid()) + "_" + std::to_string(++sCount) + ".bank";
};
