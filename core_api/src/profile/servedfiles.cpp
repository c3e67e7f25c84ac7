#include "profile/servedfiles.h"
#include "runtime/disk.h"
#include "runtime/strings.h"

#include <atomic>

constexpr uint32_t kMaxReadBytes = 128 * 1024 * 1024;
// The most files that all peers together may have open. The game itself needs file handles too, and their number is
// limited.
constexpr int kMaxOpenFiles = 256;
static std::atomic<int> gOpenFileCount = 0;

static ZIRK_RESULT openServedFile(const char *path, uint32_t *size, ZIRK_OS_FILE **handle)
{
    const ZIRK_RESULT result = ++gOpenFileCount <= kMaxOpenFiles
                                   ? ZIRK_OS_File_Open(path, ZIRK_OS_FILE_READ, size, handle)
                                   : ZIRK_ERR_FILE_LOAD;
    if (result != ZIRK_OK)
        --gOpenFileCount;
    return result;
}

static ZIRK_RESULT closeServedFile(ZIRK_OS_FILE *handle)
{
    --gOpenFileCount;
    return ZIRK_OS_File_Close(handle);
}

// Lines about these files appear in the log under the class name ProfileClient.
#define SERVED_LOG(level, function, ...) ZIRK_LOG(level, "ProfileClient", function, __VA_ARGS__)

ServedFiles::~ServedFiles()
{
    for (const ServedFile &file : mFiles)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "ProfileRemoteFile", "clientStopRequestingDataAsync",
                 "Client disconnected, shutting down remote file '%s'\n", file.path);
        closeServedFile(file.handle);
    }
}

ServedFiles::ServedFile *ServedFiles::findFile(uint32_t index)
{
    ServedFile *const file =
        std::find_if(mFiles.begin(), mFiles.end(), [&](const ServedFile &each) { return each.index == index; });
    return file == mFiles.end() ? nullptr : file;
}

ZIRK_RESULT ServedFiles::open(const RemoteOpenRequest &request)
{
    RemoteOpenResponse response = {.header = remoteFileHeader<RemoteOpenResponse>(REMOTE_OPENED),
                                   .index = request.index};
    response.result = openFile(request, &response.fileSize);
    return mClient.writePacket(&response.header, /*wait*/ true);
}

uint32_t ServedFiles::openFile(const RemoteOpenRequest &request, uint32_t *size)
{
    if (request.header.version != 0)
    {
        SERVED_LOG(ZIRK_DEBUG_LEVEL_WARNING, "open", "Received open request with invalid version %d\n",
                   request.header.version);
        return ZIRK_PROFILE_REMOTEFILE_RESULT_ERR_VERSION;
    }
    if (findFile(request.index))
    {
        SERVED_LOG(ZIRK_DEBUG_LEVEL_WARNING, "open", "Received open request for index %d that is already open\n",
                   int(request.index));
        return ZIRK_PROFILE_REMOTEFILE_RESULT_ERR_FILE;
    }
    ServedFile file = {.index = request.index};
    const ZIRK_RESULT result = openServedFile(request.path, &file.size, &file.handle);
    if (result != ZIRK_OK)
    {
        SERVED_LOG(ZIRK_DEBUG_LEVEL_WARNING, "open",
                   "File '%s' could not be opened for remote access (error code %d)\n", request.path, result);
        return ZIRK_PROFILE_REMOTEFILE_RESULT_ERR_FILE;
    }
    ZIRK_strcpy_safe(file.path, request.path, sizeof file.path);
    if (mFiles.pushBack(file) != ZIRK_OK)
    {
        closeServedFile(file.handle);
        return ZIRK_PROFILE_REMOTEFILE_RESULT_ERR_FILE;
    }
    SERVED_LOG(ZIRK_DEBUG_LEVEL_LOG, "open", "File '%s' opened for remote access\n", file.path);
    *size = file.size;
    return ZIRK_PROFILE_REMOTEFILE_RESULT_OK;
}

// Reads a part of a file directly into the answer, and sends the answer.
ZIRK_RESULT ServedFiles::read(const RemoteReadRequest &request)
{
    ZIRK_ASSERT_TEXT(request.length <= kMaxReadBytes, "request->length <= 128*1024*1024", ZIRK_ERR_INTERNAL_FAULT);
    const ServedFile *const file = findFile(request.index);
    const uint32_t bytesLeft = file && file->size > request.offset ? file->size - request.offset : 0;
    const uint32_t readableBytes = std::min(request.length, bytesLeft);
    OwnedPacket packet = allocatePacket(sizeof(RemoteReadResponse) + readableBytes);
    ZIRK_REQUIRE(packet, ZIRK_ERR_NO_MEMORY);
    auto *const response = reinterpret_cast<RemoteReadResponse *>(&packet->mPacket);
    *response = {.header = remoteFileHeader<RemoteReadResponse>(REMOTE_DATA),
                 .index = request.index,
                 .offset = request.offset,
                 .bytesRequested = request.length,
                 .bytesDelivered = readableBytes};
    response->result = readFile(request, response + 1, &response->bytesDelivered);
    response->header.size += response->bytesDelivered;
    return mClient.writePacket(std::move(packet), /*wait*/ true);
}

uint32_t ServedFiles::readFile(const RemoteReadRequest &request, void *data, uint32_t *size)
{
    const uint32_t requestedBytes = std::exchange(*size, 0);
    const ServedFile *const file = findFile(request.index);
    if (!file)
    {
        SERVED_LOG(ZIRK_DEBUG_LEVEL_WARNING, "read", "Received unknown file %d read request\n", int(request.index));
        return ZIRK_PROFILE_REMOTEFILE_RESULT_ERR_FILE;
    }
    const DiskRead diskRead([this] { return mClient.isDead(); });
    ZIRK_REQUIRE(diskRead.mayRead(), ZIRK_PROFILE_REMOTEFILE_RESULT_ERR_FILE);
    ZIRK_RESULT result = ZIRK_OS_File_Seek(file->handle, request.offset);
    if (result != ZIRK_OK)
    {
        SERVED_LOG(ZIRK_DEBUG_LEVEL_WARNING, "read", "Received file error %d seeking file\n", result);
        return ZIRK_PROFILE_REMOTEFILE_RESULT_ERR_FILE;
    }
    result = ZIRK_OS_File_Read(file->handle, data, requestedBytes, size);
    if (result == ZIRK_OK || result == ZIRK_ERR_FILE_EOF)
        return ZIRK_PROFILE_REMOTEFILE_RESULT_OK;
    SERVED_LOG(ZIRK_DEBUG_LEVEL_WARNING, "read", "Received file error %d reading file\n", result);
    *size = 0;
    return ZIRK_PROFILE_REMOTEFILE_RESULT_ERR_FILE;
}

ZIRK_RESULT ServedFiles::close(const RemoteCloseRequest &request)
{
    const ServedFile *const file = findFile(request.index);
    if (!file)
    {
        SERVED_LOG(ZIRK_DEBUG_LEVEL_WARNING, "close", "Received unknown file %d close request\n", int(request.index));
        return ZIRK_OK;
    }
    ZIRK_OS_FILE *const handle = file->handle;
    mFiles.removeAt(int(file - mFiles.begin()));
    return closeServedFile(handle);
}
