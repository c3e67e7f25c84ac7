// The files on the game's machine that one peer reads over the profiler link. Used only on the connection's receiving
// thread, which may wait for the disk.
#pragma once
#include "container/array.h"
#include "profile/profile_client.h"
#include "profile/remotefile_packets.h"

class ServedFiles final : public ProfileClient::ModuleState
{
public:
    explicit ServedFiles(ProfileClient &client) : mClient(client) {}
    ~ServedFiles() override;

    // Each function handles a request of the peer, and sends the answer if the request has one. A failure ends the
    // connection.
    ZIRK_RESULT open(const RemoteOpenRequest &request);
    ZIRK_RESULT read(const RemoteReadRequest &request);
    ZIRK_RESULT close(const RemoteCloseRequest &request);

private:
    struct ServedFile
    {
        uint32_t index;
        uint32_t size;
        ZIRK_OS_FILE *handle;
        char path[kRemotePathSize];
    };
    ServedFile *findFile(uint32_t index);
    // These functions return a ZIRK_PROFILE_REMOTEFILE_RESULT for the answer. `size` is the size of the file in
    // openFile(). In readFile(), it is the number of bytes to read, and after the call the number of bytes that were
    // read.
    uint32_t openFile(const RemoteOpenRequest &request, uint32_t *size);
    uint32_t readFile(const RemoteReadRequest &request, void *data, uint32_t *size);

    ProfileClient &mClient;
    DynamicArray<ServedFile> mFiles;
};
