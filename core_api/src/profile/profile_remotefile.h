// Files on the other end of the link: the engine reads what a tool has, and tools read what the game has.
#pragma once
#include "container/array.h"
#include "profile/remotefile_packets.h"

// A file of a peer that somebody here has open, or opens.
class RemoteFileEntry : public ListNode<RemoteFileEntry>
{
public:
    virtual ~RemoteFileEntry() = default;
    // Nobody waits for it any more.
    virtual bool isCalledOff() const = 0;
    // After each change of that.
    void wake();

private:
    friend class ProfileRemoteFile;

    // The module's lock guards all of it.
    uint32_t mFileIndex = 0;
    char mPath[kRemotePathSize];
    bool mIsOpening = false;
    LocalArray<ProfileClient *, 8> mAsked; // who has not answered yet
    ProfileClient *mServer = nullptr;      // who has it
    uint32_t mFileSize = 0;
    uint32_t mResult = ZIRK_PROFILE_REMOTEFILE_RESULT_OK; // the last answer
    struct
    {
        void *buffer = nullptr; // null: none is under way
        uint32_t offset = 0;
        uint32_t size = 0;
        uint32_t received = 0;
    } mRead;
    std::atomic<uint32_t> mChanges = 0; // what the reader waits for
};

// Lives until the last file has let it go.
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

    // --- For files, on any thread: each waits for the peer, until it answers, it goes or the file calls it off.
    void hold() { ++mHolders; }
    void letGo();
    // Of all peers the first one that has it.
    ZIRK_RESULT fileOpen(const char *name, RemoteFileEntry &entry, uint32_t *size);
    // At most MAX_READ_CHUNK_SIZE. ZIRK_ERR_FILE_EOF when less came.
    ZIRK_RESULT fileRead(RemoteFileEntry &entry, void *buffer, uint32_t size, uint32_t offset, uint32_t *read);
    void fileClose(RemoteFileEntry &entry);

private:
    void opened(const RemoteOpenResponse &response, ProfileClient *client);
    ZIRK_RESULT received(const RemoteReadResponse &response, const ProfileClient *client);
    void send(const ProfilePacketHeader &packet, ProfileClient *client);
    void sendClose(uint32_t index, ProfileClient *client);
    RemoteFileEntry *find(uint32_t index);
    template <class IsDone> void wait(RemoteFileEntry &entry, IsDone isDone);

    std::atomic<int> mHolders = 1;
    OwnedCrit mLinkLock; // before the link's own locks
    Profile *mProfile;   // null when the link has ended: mLinkLock

    OwnedCrit mLock; // the last of all
    uint32_t mNextIndex = 1;
    DynamicArray<ProfileClient *> mPeers; // that want to be asked for files
    IntrusiveList<RemoteFileEntry> mFiles;
};
