// Opens, reads and writes files, and loads shared libraries. Names are UTF-8.
// The log texts must not change. They name functions of another system, but the error numbers are those of Linux. For
// libraries, Linux has no error numbers, so its text takes their place.
#include "runtime/debug.h"
#include "runtime/os.h"
#include "runtime/strings.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <dlfcn.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

// Returns whether `text` is valid UTF-8. Overlong forms, surrogates, and characters above U+10FFFF are not valid.
static bool isUtf8(const char *text)
{
    for (const auto *character = reinterpret_cast<const uint8_t *>(text); *character;)
    {
        const int charBytes = *character < 0x80   ? 1
                              : *character < 0xC2 ? 0
                              : *character < 0xE0 ? 2
                              : *character < 0xF0 ? 3
                              : *character < 0xF5 ? 4
                                                  : 0;
        if (charBytes == 0)
            return false;
        uint32_t codePoint = charBytes == 1 ? *character : *character & (0x7F >> charBytes);
        for (int i = 1; i < charBytes; ++i)
        {
            if ((character[i] & 0xC0) != 0x80)
                return false;
            codePoint = codePoint << 6 | (character[i] & 0x3F);
        }
        const bool isOverlong = (charBytes == 3 && codePoint < 0x800) || (charBytes == 4 && codePoint < 0x10000);
        if (isOverlong || (codePoint >= 0xD800 && codePoint < 0xE000) || codePoint > 0x10FFFF)
            return false;
        character += charBytes;
    }
    return true;
}

// Refuses file names that aren't valid UTF-8.
static ZIRK_RESULT checkName(const char *name)
{
    ZIRK_REQUIRE(name, ZIRK_ERR_BAD_ARGUMENT);
    if (isUtf8(name))
        return ZIRK_OK;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "ZIRK_WideName", "assign", "Path is not a valid UTF-8 string.\n");
    return ZIRK_ERR_INTERNAL_FAULT;
}

// A handle is the file descriptor plus 1, so that a null handle means no file.
static int descriptor(const ZIRK_OS_FILE *handle)
{
    return int(reinterpret_cast<intptr_t>(handle)) - 1;
}

static ZIRK_OS_FILE *toHandle(int descriptor)
{
    return reinterpret_cast<ZIRK_OS_FILE *>(intptr_t(descriptor) + 1);
}

// These two functions log that `action` has failed, with the system's error number.
static ZIRK_RESULT logFailure(const char *function, const char *action, int error)
{
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, function, "%s failed, GetLastError = %d.\n", action, error);
    return ZIRK_ERR_FILE_LOAD;
}
static ZIRK_RESULT logOpenFailure(const char *action, int error, const char *name)
{
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "ZIRK_OS_File_Open", "%s failed, GetLastError = %d (name = %s)\n", action,
             error, name);
    return ZIRK_ERR_FILE_LOAD;
}

ZIRK_RESULT ZIRK_OS_File_Open(const char *name, int mode, unsigned int *size, ZIRK_OS_FILE **handle)
{
    ZIRK_TRY(checkName(name));
    const bool isForReading = mode == ZIRK_OS_FILE_READ;
    // O_NONBLOCK, because otherwise opening a named pipe would wait until a program writes to it.
    const int file =
        open(name, (isForReading ? O_RDONLY | O_NONBLOCK : O_WRONLY | O_CREAT | O_TRUNC) | O_CLOEXEC, 0666);
    if (file < 0)
    {
        if (isForReading && (errno == ENOENT || errno == ENOTDIR || errno == ENAMETOOLONG))
            return ZIRK_ERR_FILE_MISSING;
        return logOpenFailure("CreateFileW", errno, name);
    }
    struct stat status = {};
    if (isForReading && (fstat(file, &status) != 0 || !S_ISREG(status.st_mode)))
    {
        logOpenFailure("GetFileSizeEx", S_ISDIR(status.st_mode) ? EISDIR : ESPIPE, name);
        close(file);
        return ZIRK_ERR_FILE_LOAD;
    }
    constexpr off_t kMaxSize = 0xFFFFFFFE; // 0xFFFFFFFF stands for an unknown length
    if (status.st_size > kMaxSize)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, nullptr, __func__, "Only the first 4 GB of %s can be read.\n", name);
    *size = uint32_t(std::min(status.st_size, kMaxSize));
    *handle = toHandle(file);
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_File_Close(ZIRK_OS_FILE *handle)
{
    return close(descriptor(handle)) == 0 ? ZIRK_OK : logFailure(__func__, "CloseHandle", errno);
}

ZIRK_RESULT ZIRK_OS_File_Read(ZIRK_OS_FILE *handle, void *buffer, unsigned int bytes, unsigned int *read)
{
    *read = 0;
    while (*read < bytes)
    {
        const ssize_t count = ::read(descriptor(handle), static_cast<char *>(buffer) + *read, bytes - *read);
        if (count == 0)
            return ZIRK_ERR_FILE_EOF;
        if (count > 0)
            *read += uint32_t(count);
        else if (errno != EINTR)
            return logFailure(__func__, "ReadFile", errno);
    }
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_File_Seek(ZIRK_OS_FILE *handle, unsigned int position)
{
    return lseek(descriptor(handle), off_t(position), SEEK_SET) >= 0 ? ZIRK_OK
                                                                     : logFailure(__func__, "SetFilePointer", errno);
}

ZIRK_RESULT ZIRK_OS_File_Write(ZIRK_OS_FILE *handle, const void *buffer, unsigned int bytes, bool flush)
{
    for (unsigned int written = 0; written < bytes;)
    {
        const ssize_t count = write(descriptor(handle), static_cast<const char *>(buffer) + written, bytes - written);
        if (count >= 0)
            written += uint32_t(count);
        else if (errno != EINTR)
            return logFailure(__func__, "WriteFile", errno);
    }
    if (flush && fsync(descriptor(handle)) != 0)
        return logFailure(__func__, "FlushFileBuffers", errno);
    return ZIRK_OK;
}

// Loads a library. If `name` has no folder, first looks in the current folder, as for all other files, and then among
// the system's libraries.
static void *openLibrary(const char *name)
{
    char path[PATH_MAX];
    if (!strchr(name, '/') && access(name, F_OK) == 0 && ZIRK_snprintf(path, sizeof path, "./%s", name) < PATH_MAX)
        name = path;
    return dlopen(name, RTLD_NOW | RTLD_LOCAL);
}

ZIRK_RESULT ZIRK_OS_Library_Load(const char *name, ZIRK_OS_LIBRARY **library)
{
    *library = nullptr;
    ZIRK_TRY(checkName(name));
    ZIRK_REQUIRE(*name, ZIRK_ERR_FILE_MISSING);

    void *opened = openLibrary(name);
    const char *triedName = name;
    const size_t nameLength = strlen(name);
    char path[PATH_MAX];
    if (!opened && nameLength > 4 && nameLength < sizeof path && ZIRK_stricmp(name + nameLength - 4, ".dll") == 0 &&
        access(name, F_OK) != 0)
    {
        // Hosts may use the same plugin names on all systems: for "name.dll", tries "name.so".
        ZIRK_snprintf(path, sizeof path, "%.*s.so", int(nameLength) - 4, name);
        opened = openLibrary(path);
        triedName = path;
    }
    if (opened)
    {
        *library = static_cast<ZIRK_OS_LIBRARY *>(opened);
        return ZIRK_OK;
    }

    // dlerror() only returns a text in the user's language, not an error code. But in any language, this text begins
    // with the name of the file that failed, and contains the system's text for the error.
    const char *reason = dlerror();
    const bool isAnyFileMissing = reason && strstr(reason, strerror(ENOENT));
    if (isAnyFileMissing && access(triedName, F_OK) != 0 && strncmp(reason, triedName, strlen(triedName)) == 0)
        return ZIRK_ERR_FILE_MISSING;
    // If the file is no library for this processor, the last part of `reason` contains "ELF" in any language.
    const char *lastPart = reason ? strrchr(reason, ':') : nullptr;
    if (lastPart && strstr(lastPart, " ELF"))
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, __func__,
                 "LoadLibrary failed to open '%s', GetLastError = ERROR_BAD_EXE_FORMAT, 32bit DLL with 64bit app or "
                 "vice versa?\n",
                 name);
    else
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, __func__, "LoadLibrary failed to open '%s', GetLastError = %s\n",
                 name, reason ? reason : "unknown");
    return ZIRK_ERR_FILE_LOAD;
}

ZIRK_RESULT ZIRK_OS_Library_GetProcAddress(ZIRK_OS_LIBRARY *library, const char *symbol, void **address)
{
    *address = dlsym(library, symbol);
    return *address ? ZIRK_OK : ZIRK_ERR_FILE_LOAD;
}

ZIRK_RESULT ZIRK_OS_Library_Free(ZIRK_OS_LIBRARY *library)
{
    if (library && dlclose(library) == 0)
        return ZIRK_OK;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, __func__, "FreeLibrary failed, GetLastError = %s\n",
             library ? dlerror() : "no library");
    return ZIRK_ERR_INTERNAL_FAULT;
}
