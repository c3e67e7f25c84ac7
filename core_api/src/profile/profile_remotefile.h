// Remote files: over the profiler link, the engine can read files on a tool's machine, and tools can read files on the
// game's machine.
#pragma once
#include "container/array.h"
#include "profile/remotefile_packets.h"

// A file on a peer's machine that the engine is opening or has opened.
class RemoteFileEntry : public ListNode<RemoteFileEntry>
{
public:
    virtual ~RemoteFileEntry() = default;
    // True when the call that waits for the peer's answer was cancelled.
    virtual bool isWaitCancelled() const = 0;
    // Wakes the waiting thread. Must be called after each change of isWaitCancelled().
    void wake();

private:
    friend class ProfileRemoteFile;

    // ProfileRemoteFile::mLock guards these fields.
    uint32_t mFileIndex = 0;
    char mPath[kRemotePathSize];
    bool mIsOpening = false;
    LocalArray<ProfileClient *, 8> mPendingPeers; // peers that have not answered the request to open the file
    ProfileClient *mServer = nullptr;             // the peer that serves the file; null when there is none
    uint32_t mFileSize = 0;
    uint32_t mResult = ZIRK_PROFILE_REMOTEFILE_RESULT_OK; // the result in the peer's last answer
    // The request that fileRead() has sent, and the number of bytes in the answer.
    struct
    {
        void *buffer = nullptr; // null when no read is waiting for an answer
        uint32_t offset = 0;
        uint32_t size = 0;
        uint32_t receivedBytes = 0;
    } mReadRequest;
    std::atomic<uint32_t> mChanges = 0; // incremented by wake(); the waiting thread waits until this number changes
};

// Deleted when the link was closed and the last file has called releaseRef().
class ProfileRemoteFile final : public ProfileModule
{
public:
    static ZIRK_RESULT create(Profile *profile);
    explicit ProfileRemoteFile(Profile *profile) : mProfile(profile) {}

    uint8_t getDataType() const override { return ZIRK_PROFILE_DATATYPE_REMOTEFILE; }
    ZIRK_RESULT release() override;
    ProfileDataType getPendingDataType() override { return {}; }
    ZIRK_RESULT writePackets(ProfilePacketWriter &) override { return ZIRK_OK; }
    uint32_t asyncPacketLimit() const override { return PACKET_READ_BUFFER_LENGTH; }
    ZIRK_RESULT readPacketAsync(const ProfilePacketHeader *packet, ProfileClient *client) override;
    ZIRK_RESULT clientConnected(ProfileClient *client) override;
    ZIRK_RESULT clientStartRequestingDataAsync(ProfileClient *client, ProfileDataType type) override;
    ZIRK_RESULT clientStopRequestingDataAsync(ProfileClient *client, ProfileDataType type) override;

    // --- For files, on any thread. fileOpen() and fileRead() wait until the peer answers or disconnects, or until the
    // call is cancelled: see RemoteFileEntry::isWaitCancelled.
    void addRef() { ++mRefCount; }
    void releaseRef();
    // Asks all peers for the file, and uses the first peer that can open it.
    ZIRK_RESULT fileOpen(const char *name, RemoteFileEntry &entry, uint32_t *size);
    // `size` is at most MAX_READ_CHUNK_SIZE. Returns ZIRK_ERR_FILE_EOF if the peer has sent fewer bytes.
    ZIRK_RESULT fileRead(RemoteFileEntry &entry, void *buffer, uint32_t size, uint32_t offset, uint32_t *read);
    void fileClose(RemoteFileEntry &entry);

private:
    void handleOpenResponse(const RemoteOpenResponse &response, ProfileClient *client);
    ZIRK_RESULT handleReadResponse(const RemoteReadResponse &response, const ProfileClient *client);
    void send(const ProfilePacketHeader &packet, ProfileClient *client);
    void sendCloseRequest(uint32_t index, ProfileClient *client);
    RemoteFileEntry *findEntry(uint32_t index);
    template <class IsDone> void waitForAnswer(RemoteFileEntry &entry, IsDone isDone);

    std::atomic<int> mRefCount = 1;
    OwnedCrit mLinkLock; // taken before the link's own locks
    Profile *mProfile;   // null after the link was closed; guarded by mLinkLock

    OwnedCrit mLock;                      // taken after all other locks
    uint32_t mNextIndex = 1;              // index of the next file that is opened
    DynamicArray<ProfileClient *> mPeers; // peers that serve files: they have requested packets of this module
    IntrusiveList<RemoteFileEntry> mFiles;
};
