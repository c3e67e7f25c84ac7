// The link to tools: an editor or a profiler connects over TCP while the game runs. Packets go both ways; each kind of
// data belongs to a module, which shows or serves one thing.
//
//     struct Levels final : ProfileModule { ... };                 // what it is for and its type
//     ZIRK_TRY(system->mProfile->registerModule(&levels));         // before the first update
//
// All of it happens in Profile::update, at the end of each System::update, which never waits for a tool: what one is
// too slow to take stays with its module. Only the connections' own threads wait for the network.
#pragma once
#include "container/intrusivelist.h"
#include "runtime/lock.h"
#include "runtime/os.h"

class Profile;
class ProfileClient;

enum ZIRK_PROFILE_DATATYPE : uint8_t
{
    ZIRK_PROFILE_DATATYPE_CONTROL = 0, // the connection itself: which data the peer wants
    ZIRK_PROFILE_DATATYPE_DSP = 1,
    ZIRK_PROFILE_DATATYPE_LIVEUPDATE = 6,
    ZIRK_PROFILE_DATATYPE_GROUPS = 7,
    ZIRK_PROFILE_DATATYPE_MONITORING = 8,
    ZIRK_PROFILE_DATATYPE_STATS = 9,
    ZIRK_PROFILE_DATATYPE_REMOTEFILE = 10,
    ZIRK_PROFILE_DATATYPE_MAX = 11,
    ZIRK_PROFILE_DATATYPE_NONE = 255
};

constexpr uint8_t kAnySubtype = 255;
constexpr uint32_t kNoInterval = 0xFFFFFFFF; // as often as there is room
constexpr uint32_t MAX_ALLOWED_PACKET_SIZE = 0x6400000;
constexpr uint16_t kDefaultPort = 9264;

// Every packet begins with it, in both directions; little-endian.
struct ProfilePacketHeader
{
    uint32_t size;      // of the whole packet
    uint32_t timestamp; // the sender's milliseconds; set when the packet is sent
    uint8_t type;       // ZIRK_PROFILE_DATATYPE
    uint8_t subtype;    // the modules' own numbers
    uint8_t version;
    uint8_t flags; // 0
};
static_assert(sizeof(ProfilePacketHeader) == 12);

struct ProfileDataType
{
    uint8_t type = ZIRK_PROFILE_DATATYPE_NONE;
    uint8_t subtype = 0;

    // Does a request for this cover such a packet?
    bool covers(ProfileDataType packet) const
    {
        return type == packet.type && (subtype == packet.subtype || subtype == kAnySubtype);
    }
    bool operator==(const ProfileDataType &) const = default;
};

// What a module gets to send its packets with.
class ProfilePacketWriter
{
public:
    static constexpr int MAX_WRITES = 1;

    explicit ProfilePacketWriter(Profile *profile) : mProfile(profile) {}
    // A copy goes to every peer that wants such packets, or to one alone. ZIRK_ERR_NET_PENDING: one of them has no room
    // yet, and none has got it; keep the packet for a later update.
    ZIRK_RESULT writePacket(const ProfilePacketHeader *packet, ProfileClient *client = nullptr);

    int mWriteCount = 0;

private:
    Profile *const mProfile;
};

// Called in updates, without a lock of the link, except for what ends in Async: that comes from any thread, and must
// not wait. Failures are logged and change nothing else. Whoever makes a module frees it, after release.
class ProfileModule : public ListNode<ProfileModule>
{
public:
    virtual ~ProfileModule() = default;

    virtual uint8_t getDataType() const = 0;
    // The link has ended.
    virtual ZIRK_RESULT release() { return ZIRK_OK; }

    // What the next packet is, ZIRK_PROFILE_DATATYPE_NONE when there is none. Most modules always have something: then
    // one in an update is enough. Those with a queue are asked again after each packet.
    virtual ProfileDataType getPendingDataType() { return {getDataType(), 0}; }
    virtual bool hasQueue() const { return false; }
    // Only when somebody wants that packet, and nobody who wants it has had one too recently. One packet at most.
    virtual ZIRK_RESULT writePackets(ProfilePacketWriter &writer) = 0;

    // A packet from a peer that has asked for packets of this type and subtype. Gone after the call.
    virtual ZIRK_RESULT readPacket(const ProfilePacketHeader *, ProfileClient *) { return ZIRK_OK; }
    // Modules with a limit get theirs at once, asked for or not, on the connection's own thread, where they may wait. A
    // larger packet or a failure ends the connection.
    virtual uint32_t asyncPacketLimit() const { return 0; }
    virtual ZIRK_RESULT readPacketAsync(const ProfilePacketHeader *, ProfileClient *) { return ZIRK_OK; }

    virtual ZIRK_RESULT clientConnected(ProfileClient *) { return ZIRK_OK; }
    // The last that is heard of it.
    virtual ZIRK_RESULT clientDisconnected(ProfileClient *) { return ZIRK_OK; }
    // For each kind of this module's data that a peer wants; the end comes with the connection's.
    virtual ZIRK_RESULT clientStartRequestingDataAsync(ProfileClient *, ProfileDataType) { return ZIRK_OK; }
    virtual ZIRK_RESULT clientStopRequestingDataAsync(ProfileClient *, ProfileDataType) { return ZIRK_OK; }
};

class Profile
{
public:
    // With `listen` it waits for tools on this port, 0 for the usual one; else it connects to them. `allAddresses` lets
    // in other machines.
    static ZIRK_RESULT create(Profile **profile, bool listen, uint16_t port, bool allAddresses = false);
    Profile(bool listen, uint16_t port, bool allAddresses)
        : mListen(listen), mAllAddresses(allAddresses), mPort(port ? port : kDefaultPort)
    {
    }
    // Frees it, after the modules' release.
    ZIRK_RESULT release();

    // One pass: lets a peer in, sends what the modules have, hands over what has come. With the API lock.
    void update();
    // Cuts off all peers and lets none in any more. Any thread; whoever waits for a peer's file gets a failure.
    void stop();
    // And waits until the modules have heard of the end: then they may go. With the API lock.
    void close();

    // Before there are peers.
    ZIRK_RESULT registerModule(ProfileModule *module);
    ProfileModule *findModule(uint8_t type) const;

    // Any thread from here on.
    // For a few small packets, such as requests: they are always taken.
    ZIRK_RESULT sendPacket(const ProfilePacketHeader *packet, ProfileClient *client);
    // Asks the peer for data, at most one packet in each interval.
    ZIRK_RESULT requestDataType(ProfileDataType type, uint32_t intervalMs, ProfileClient *client);
    // Would a module's packet of this type go now: somebody wants it, and all who do may have one again?
    bool isDue(ProfileDataType type);
    bool isListening() const { return mListen && !mStopped; }
    ZIRK_RESULT connect(uint16_t port, const char *host, uint32_t timeoutMs);
    void disconnectAll();
    ZIRK_RESULT disconnectClient(ProfileClient *client);

    // --- For connections, on their own threads.
    // The module that takes packets of this type there.
    ProfileModule *findAsyncReadModule(uint8_t type) const;
    ZIRK_RESULT clientStartRequestingDataAsync(ProfileClient *client, ProfileDataType type);
    ZIRK_RESULT clientStopRequestingDataAsync(ProfileClient *client, ProfileDataType type);

private:
    friend class ProfilePacketWriter;

    bool startListening();
    void acceptClient();
    ZIRK_RESULT addClient(ZIRK_OS_SOCKET socket);
    void writePackets(ProfileModule &module);
    ZIRK_RESULT offerPacket(const ProfilePacketHeader *packet, ProfileClient *client);
    void readPackets(ProfileClient &client);
    void removeClient(ProfileClient *client);
    ProfileClient *nextClient(const ProfileClient *client);

    OwnedCrit mLock; // before those of connections and modules
    IntrusiveList<ProfileClient> mClients;
    IntrusiveList<ProfileModule> mModules;
    const bool mListen;
    std::atomic<bool> mStopped = false;
    const bool mAllAddresses;
    const uint16_t mPort;
    ZIRK_OS_SOCKET mSocket = ZIRK_OS_NO_SOCKET; // that listens
    bool mHasFailed = false;                    // to listen
    uint32_t mFailedMs = 0;                     // when
    bool mIsUpdating = false;
};
