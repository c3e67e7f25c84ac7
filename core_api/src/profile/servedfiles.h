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

    // A failure ends the connection.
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
    uint32_t openFile(const RemoteOpenRequest &request, uint32_t *size);
    uint32_t readFile(const RemoteReadRequest &request, void *data, uint32_t *size);

    ProfileClient &mClient;
    DynamicArray<ServedFile> mFiles;
};
