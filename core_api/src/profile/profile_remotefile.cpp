// The engine reads files of peers with fileOpen(), fileRead() and fileClose(). Each sends a request to the peer. The
// first two then wait until readPacketAsync(), in the thread of the connection, has received the answer. A
// RemoteFileEntry is such a file, and its server is the peer that has the file.
//
// Peers read files of this machine. readPacketAsync() passes their requests to ServedFiles.
#include "profile/profile_remotefile.h"
#include "profile/servedfiles.h"
#include "runtime/disk.h"
#include "runtime/strings.h"

#include <cstring>

static const char *resultText(uint32_t result)
{
    constexpr const char *texts[] = {"OK", "ERR_CONNECTION", "ERR_VERSION", "ERR_FILE"};
    return result < std::size(texts) ? texts[result] : "UNKNOWN";
}

void RemoteFileEntry::wake()
{
    ++mChanges;
    mChanges.notify_all();
}

// --- Creation and release

ZIRK_RESULT ProfileRemoteFile::create(Profile *profile)
{
    Owned<ProfileRemoteFile> newModule = make<ProfileRemoteFile>(profile);
    ZIRK_REQUIRE(newModule, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(newModule->mLinkLock.create());
    ZIRK_TRY(newModule->mLock.create());
    ZIRK_TRY(profile->registerModule(newModule.get()));
    static_cast<void>(newModule.release());
    return ZIRK_OK;
}

// The link is closed. Files that are still open may use this object for some time, but send nothing any more.
ZIRK_RESULT ProfileRemoteFile::release()
{
    {
        CritScope lock(mLinkLock);
        mProfile = nullptr;
    }
    releaseRef();
    return ZIRK_OK;
}

void ProfileRemoteFile::releaseRef()
{
    if (--mRefCount == 0)
        Owned<ProfileRemoteFile>{this}; // deletes the object
}

// --- Peers

// Asks a new peer for the packets of this module: its answers, and its own requests.
ZIRK_RESULT ProfileRemoteFile::clientConnected(ProfileClient *client)
{
    return mProfile->requestDataType({getDataType(), kAnySubtype}, 0, client);
}

// A peer that wants to get requests to open files can serve files.
ZIRK_RESULT ProfileRemoteFile::clientStartRequestingDataAsync(ProfileClient *client, ProfileDataType type)
{
    CritScope lock(mLock);
    const bool isNewServer = type.includes({getDataType(), REMOTE_OPEN}) && !mPeers.contains(client);
    return isNewServer ? mPeers.pushBack(client) : ZIRK_OK;
}

// A peer has disconnected: calls that wait for its answer fail now.
ZIRK_RESULT ProfileRemoteFile::clientStopRequestingDataAsync(ProfileClient *client, ProfileDataType)
{
    CritScope lock(mLock);
    if (!mPeers.contains(client))
        return ZIRK_OK;
    mPeers.remove(client);
    for (RemoteFileEntry *entry : mFiles)
    {
        if (entry->mServer != client && !entry->mPendingPeers.contains(client))
            continue;
        if (entry->mServer == client)
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "ProfileRemoteFile", __func__,
                     "Client disconnected, shutting down remote file '%s'\n", entry->mPath);
            entry->mServer = nullptr;
        }
        else
            entry->mPendingPeers.remove(client);
        entry->mResult = ZIRK_PROFILE_REMOTEFILE_RESULT_ERR_CONNECTION;
        entry->wake();
    }
    return ZIRK_OK;
}

void ProfileRemoteFile::send(const ProfilePacketHeader &packet, ProfileClient *client)
{
    CritScope lock(mLinkLock);
    if (mProfile && mProfile->sendPacket(&packet, client) != ZIRK_OK)
        mProfile->disconnectClient(client); // otherwise a thread might wait forever for an answer
}

void ProfileRemoteFile::sendCloseRequest(uint32_t index, ProfileClient *client)
{
    send(RemoteCloseRequest{remoteFileHeader<RemoteCloseRequest>(REMOTE_CLOSE), index}.header, client);
}

// Returns null if the packet does not have the size of a Packet.
template <class Packet> static const Packet *packetAs(const ProfilePacketHeader *packet)
{
    return packet->size == sizeof(Packet) ? reinterpret_cast<const Packet *>(packet) : nullptr;
}

ZIRK_RESULT ProfileRemoteFile::readPacketAsync(const ProfilePacketHeader *packet, ProfileClient *client)
{
    if (packet->subtype == REMOTE_OPENED)
    {
        const auto *const response = packetAs<RemoteOpenResponse>(packet);
        ZIRK_ASSERT(response, ZIRK_ERR_INTERNAL_FAULT);
        handleOpenResponse(*response, client);
        return ZIRK_OK;
    }
    if (packet->subtype == REMOTE_DATA)
    {
        ZIRK_ASSERT(packet->size >= sizeof(RemoteReadResponse), ZIRK_ERR_INTERNAL_FAULT);
        return handleReadResponse(*reinterpret_cast<const RemoteReadResponse *>(packet), client);
    }
    if (packet->subtype > REMOTE_CLOSE)
        return ZIRK_OK;

    // All other packets are requests of the peer for files of this machine.
    if (!client->mModuleState)
        client->mModuleState = make<ServedFiles>(*client);
    auto *const servedFiles = static_cast<ServedFiles *>(client->mModuleState.get());
    ZIRK_REQUIRE(servedFiles, ZIRK_ERR_NO_MEMORY);
    if (packet->subtype == REMOTE_OPEN)
    {
        const auto *const request = packetAs<RemoteOpenRequest>(packet);
        ZIRK_ASSERT(request && memchr(request->path, 0, sizeof request->path), ZIRK_ERR_INTERNAL_FAULT);
        return servedFiles->open(*request);
    }
    if (packet->subtype == REMOTE_READ)
    {
        const auto *const request = packetAs<RemoteReadRequest>(packet);
        ZIRK_ASSERT(request, ZIRK_ERR_INTERNAL_FAULT);
        return servedFiles->read(*request);
    }
    const auto *const request = packetAs<RemoteCloseRequest>(packet);
    ZIRK_ASSERT(request, ZIRK_ERR_INTERNAL_FAULT);
    return servedFiles->close(*request);
}

RemoteFileEntry *ProfileRemoteFile::findEntry(uint32_t index)
{
    for (RemoteFileEntry *entry : mFiles)
        if (entry->mFileIndex == index)
            return entry;
    return nullptr;
}

// --- Reading files of peers

// Waits until `isDone()` returns true or the wait is cancelled.
template <class IsDone> void ProfileRemoteFile::waitForAnswer(RemoteFileEntry &entry, IsDone isDone)
{
    // If this thread has reserved the disk, the engine's threads may still read meanwhile. Otherwise two programs that
    // read files from each other could wait forever.
    const DiskLoan loan;
    for (;;)
    {
        // Read before the check. If wake() is called after the check, mChanges.wait() returns immediately.
        const uint32_t changesBefore = entry.mChanges;
        {
            CritScope lock(mLock);
            if (entry.isWaitCancelled() || isDone())
                return;
        }
        entry.mChanges.wait(changesBefore);
    }
}

ZIRK_RESULT ProfileRemoteFile::fileOpen(const char *name, RemoteFileEntry &entry, uint32_t *size)
{
    if (ZIRK_strncmp(name, kRemotePrefix, sizeof kRemotePrefix - 1) == 0)
        name += sizeof kRemotePrefix - 1;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "ProfileRemoteFile", __func__, "Attemping to open remote file '%s'\n", name);
    RemoteOpenRequest request = {.header = remoteFileHeader<RemoteOpenRequest>(REMOTE_OPEN)};
    ZIRK_strcpy_safe(request.path, name, sizeof request.path);
    LocalArray<ProfileClient *, 8> peers;
    {
        CritScope lock(mLock);
        ZIRK_REQUIRE(!mPeers.isEmpty(), ZIRK_ERR_FILE_MISSING);
        ZIRK_TRY(peers.copy(mPeers));
        ZIRK_TRY(entry.mPendingPeers.copy(mPeers));
        entry.mFileIndex = request.index = mNextIndex++;
        entry.mServer = nullptr;
        entry.mIsOpening = true;
        memcpy(entry.mPath, request.path, sizeof entry.mPath);
        mFiles.pushBack(&entry);
    }
    for (ProfileClient *peer : peers)
        send(request.header, peer);
    waitForAnswer(entry, [&] { return entry.mServer || entry.mPendingPeers.isEmpty(); });

    CritScope lock(mLock);
    entry.mIsOpening = false;
    *size = entry.mFileSize;
    if (entry.mServer)
        return ZIRK_OK;
    mFiles.unlink(&entry);
    ZIRK_REQUIRE(!entry.isWaitCancelled(), ZIRK_ERR_FILE_EOF);
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "ProfileRemoteFile", __func__, "Remote file '%s' failed to open (%s)\n",
             entry.mPath, resultText(entry.mResult));
    return ZIRK_ERR_FILE_MISSING;
}

// Handles the answer to a request to open a file. Several peers may have the file: all but the first are told to close
// it.
void ProfileRemoteFile::handleOpenResponse(const RemoteOpenResponse &response, ProfileClient *client)
{
    const bool isOpen = response.result == ZIRK_PROFILE_REMOTEFILE_RESULT_OK;
    {
        CritScope lock(mLock);
        RemoteFileEntry *const entry = findEntry(response.index);
        if (!entry || !entry->mPendingPeers.contains(client))
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "ProfileRemoteFile", __func__,
                     "Received unknown file %d open response\n", int(response.index));
        else
        {
            entry->mPendingPeers.remove(client);
            if (entry->mIsOpening && !entry->mServer)
            {
                entry->mServer = isOpen ? client : nullptr;
                entry->mFileSize = response.fileSize;
                entry->mResult = response.result;
                entry->wake();
                return;
            }
        }
        if (!isOpen || (entry && entry->mServer == client))
            return; // the peer has no file open that it should close
    }
    sendCloseRequest(response.index, client);
}

ZIRK_RESULT ProfileRemoteFile::fileRead(RemoteFileEntry &entry, void *buffer, uint32_t size, uint32_t offset,
                                        uint32_t *read)
{
    ZIRK_ASSERT_TEXT(size <= MAX_READ_CHUNK_SIZE, "size <= ProfileRemoteFile::MAX_READ_CHUNK_SIZE",
                     ZIRK_ERR_INTERNAL_FAULT);
    const RemoteReadRequest request = {remoteFileHeader<RemoteReadRequest>(REMOTE_READ), entry.mFileIndex, offset,
                                       size};
    ProfileClient *server;
    {
        CritScope lock(mLock);
        server = entry.mServer;
        if (server)
            entry.mReadRequest = {buffer, offset, size};
    }
    if (server)
    {
        send(request.header, server);
        waitForAnswer(entry, [&] { return !entry.mServer || !entry.mReadRequest.buffer; });
    }
    CritScope lock(mLock);
    // handleReadResponse() sets the buffer to null when the answer arrives.
    const bool hasAnswer = server && !std::exchange(entry.mReadRequest.buffer, nullptr);
    if (hasAnswer && entry.mResult == ZIRK_PROFILE_REMOTEFILE_RESULT_OK)
    {
        *read = entry.mReadRequest.receivedBytes;
        return *read < size ? ZIRK_ERR_FILE_EOF : ZIRK_OK;
    }
    ZIRK_REQUIRE(!entry.isWaitCancelled(), ZIRK_ERR_FILE_EOF);
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "ProfileRemoteFile", __func__, "Remote file '%s' could not be read (%s)\n",
             entry.mPath, resultText(entry.mResult));
    return ZIRK_ERR_FILE_LOAD;
}

// Handles the answer to a read request. Ignores the answer if the read was cancelled.
ZIRK_RESULT ProfileRemoteFile::handleReadResponse(const RemoteReadResponse &response, const ProfileClient *client)
{
    ZIRK_ASSERT_TEXT(response.header.size - sizeof response == response.bytesDelivered &&
                         response.bytesDelivered <= response.bytesRequested,
                     "response->bytesDelivered <= entry->mReadBytesRequested", ZIRK_ERR_INTERNAL_FAULT);
    CritScope lock(mLock);
    RemoteFileEntry *const entry = findEntry(response.index);
    if (!entry)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "ProfileRemoteFile", __func__, "Received unknown file %d read response\n",
                 int(response.index));
    if (!entry || entry->mServer != client || !entry->mReadRequest.buffer ||
        entry->mReadRequest.offset != response.offset || entry->mReadRequest.size != response.bytesRequested)
        return ZIRK_OK;
    entry->mResult = response.result;
    entry->mReadRequest.receivedBytes = response.bytesDelivered;
    memcpy(std::exchange(entry->mReadRequest.buffer, nullptr), &response + 1, response.bytesDelivered);
    entry->wake();
    return ZIRK_OK;
}

void ProfileRemoteFile::fileClose(RemoteFileEntry &entry)
{
    ProfileClient *server;
    {
        CritScope lock(mLock);
        server = std::exchange(entry.mServer, nullptr);
        mFiles.unlink(&entry);
    }
    if (server)
        sendCloseRequest(entry.mFileIndex, server);
}
