// The packets for remote files. The program that opens a file chooses an index for it, which identifies the file in all
// later packets.
#pragma once
#include "profile/profile.h"

enum RemoteFileMessage : uint8_t // the subtypes of the packets
{
    REMOTE_OPEN = 0,
    REMOTE_OPENED = 1, // the answer to REMOTE_OPEN
    REMOTE_READ = 2,
    REMOTE_DATA = 3, // the answer to REMOTE_READ
    REMOTE_CLOSE = 4 // has no answer
};

enum ZIRK_PROFILE_REMOTEFILE_RESULT : uint32_t
{
    ZIRK_PROFILE_REMOTEFILE_RESULT_OK = 0,
    ZIRK_PROFILE_REMOTEFILE_RESULT_ERR_CONNECTION = 1,
    ZIRK_PROFILE_REMOTEFILE_RESULT_ERR_VERSION = 2,
    ZIRK_PROFILE_REMOTEFILE_RESULT_ERR_FILE = 3
};

constexpr char kRemotePrefix[] = "zirk:///remote/"; // the names of remote files begin with this
constexpr uint32_t MAX_READ_CHUNK_SIZE = 0x10000;   // most bytes that one request reads
constexpr int kRemotePathSize = 256;                // bytes, with the terminator

struct RemoteOpenRequest
{
    ProfilePacketHeader header;
    uint32_t index;
    uint32_t reserved;
    char path[kRemotePathSize];
};
struct RemoteOpenResponse
{
    ProfilePacketHeader header;
    uint32_t index;
    uint32_t result;
    uint32_t fileSize;
};
struct RemoteReadRequest
{
    ProfilePacketHeader header;
    uint32_t index;
    uint32_t offset;
    uint32_t length;
};
struct RemoteReadResponse // the bytes of the file follow it
{
    ProfilePacketHeader header;
    uint32_t index;
    uint32_t result;
    uint32_t offset;
    uint32_t bytesRequested;
    uint32_t bytesDelivered;
};
struct RemoteCloseRequest
{
    ProfilePacketHeader header;
    uint32_t index;
};
constexpr uint32_t PACKET_READ_BUFFER_LENGTH = sizeof(RemoteReadResponse) + MAX_READ_CHUNK_SIZE; // largest packet

// Creates the header of a packet without additional data.
template <class Packet> ProfilePacketHeader remoteFileHeader(RemoteFileMessage message)
{
    return {.size = sizeof(Packet), .type = ZIRK_PROFILE_DATATYPE_REMOTEFILE, .subtype = message};
}
