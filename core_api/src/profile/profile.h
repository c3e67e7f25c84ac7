// The link to tools: an editor or a profiler connects over TCP while the game runs. Packets go both ways. Each kind of
// data belongs to a module, which sends or serves it.
//
//     struct Levels final : ProfileModule { ... };                 // overrides getDataType() and writePackets()
//     ZIRK_TRY(system->mProfile->registerModule(&levels));         // before the first update
//
// Packets are sent and handled in Profile::update, at the end of each System::update. Profile::update never waits for a
// tool: a packet that a slow tool can't take yet stays with its module. Only the connections' own threads wait for the
// network.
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
constexpr uint32_t kNoInterval = 0xFFFFFFFF; // in place of an interval: as often as the peer has room for packets
constexpr uint32_t MAX_ALLOWED_PACKET_SIZE = 0x6400000;
constexpr uint16_t kDefaultPort = 9264;

// The header of every packet, in both directions. All numbers are little-endian.
struct ProfilePacketHeader
{
    uint32_t size;      // bytes of the whole packet, with this header
    uint32_t timestamp; // the sender's milliseconds; set when the packet is sent
    uint8_t type;       // ZIRK_PROFILE_DATATYPE
    uint8_t subtype;    // defined by each module
    uint8_t version;
    uint8_t flags; // always 0
};
static_assert(sizeof(ProfilePacketHeader) == 12);

struct ProfileDataType
{
    uint8_t type = ZIRK_PROFILE_DATATYPE_NONE;
    uint8_t subtype = 0;

    // True when a request for this type includes such a packet.
    bool covers(ProfileDataType packet) const
    {
        return type == packet.type && (subtype == packet.subtype || subtype == kAnySubtype);
    }
    bool operator==(const ProfileDataType &) const = default;
};

// A module uses this to send its packets.
class ProfilePacketWriter
{
public:
    static constexpr int MAX_WRITES = 1;

    explicit ProfilePacketWriter(Profile *profile) : mProfile(profile) {}
    // Sends a copy to every peer that wants such packets, or only to `client`. ZIRK_ERR_NET_PENDING when one of them
    // has no room yet: then no peer got the packet, and the module has to keep it for a later update.
    ZIRK_RESULT writePacket(const ProfilePacketHeader *packet, ProfileClient *client = nullptr);

    int mWriteCount = 0;

private:
    Profile *const mProfile;
};

// Sends and receives one kind of data. The methods are called in Profile::update, without a lock of the link. Methods
// whose names end in Async are called on any thread, and must not wait unless their comment allows that. Failures are
// only logged. Whoever creates a module frees it, after release().
class ProfileModule : public ListNode<ProfileModule>
{
public:
    virtual ~ProfileModule() = default;

    virtual uint8_t getDataType() const = 0;
    // Called when the link has ended.
    virtual ZIRK_RESULT release() { return ZIRK_OK; }

    // The type of the next packet; ZIRK_PROFILE_DATATYPE_NONE when there is none. Most modules always have a packet,
    // and send one in each update. Modules with a queue can send several: they are asked again after each packet.
    virtual ProfileDataType getPendingDataType() { return {getDataType(), 0}; }
    virtual bool hasQueue() const { return false; }
    // Sends one packet at most. Called only when a peer wants the next packet, and the interval of every such peer has
    // passed.
    virtual ZIRK_RESULT writePackets(ProfilePacketWriter &writer) = 0;

    // Handles a packet from a peer that has requested packets of this type and subtype. The packet is freed after the
    // call.
    virtual ZIRK_RESULT readPacket(const ProfilePacketHeader *, ProfileClient *) { return ZIRK_OK; }
    // The largest packet in bytes that readPacketAsync takes. Modules with such a limit get their packets as soon as
    // they arrive, requested or not, on the connection's own thread, where they may wait. A larger packet or a failure
    // ends the connection.
    virtual uint32_t asyncPacketLimit() const { return 0; }
    virtual ZIRK_RESULT readPacketAsync(const ProfilePacketHeader *, ProfileClient *) { return ZIRK_OK; }

    virtual ZIRK_RESULT clientConnected(ProfileClient *) { return ZIRK_OK; }
    // The last call for this client.
    virtual ZIRK_RESULT clientDisconnected(ProfileClient *) { return ZIRK_OK; }
    // The first method is called for each type of this module's data that a peer requests, the second when the peer's
    // connection ends.
    virtual ZIRK_RESULT clientStartRequestingDataAsync(ProfileClient *, ProfileDataType) { return ZIRK_OK; }
    virtual ZIRK_RESULT clientStopRequestingDataAsync(ProfileClient *, ProfileDataType) { return ZIRK_OK; }
};

class Profile
{
public:
    // With `listen` the link waits for tools on `port`; 0 is kDefaultPort. Without `listen`, connect() connects to a
    // tool. With `allAddresses`, tools on other machines can connect too.
    static ZIRK_RESULT create(Profile **profile, bool listen, uint16_t port, bool allAddresses = false);
    Profile(bool listen, uint16_t port, bool allAddresses)
        : mListen(listen), mAllAddresses(allAddresses), mPort(port ? port : kDefaultPort)
    {
    }
    // Ends the link, releases its modules and frees the object.
    ZIRK_RESULT release();

    // Accepts a new peer, sends the modules' packets, and passes received packets to the modules. The caller holds the
    // API lock.
    void update();
    // Disconnects all peers and accepts no new ones. Any thread may call this. Threads that wait for a peer's file get
    // a failure.
    void stop();
    // Like stop(), but also waits until the modules know that their peers have gone. After that, the modules may be
    // freed. The caller holds the API lock.
    void close();

    // Must be called before any peer connects.
    ZIRK_RESULT registerModule(ProfileModule *module);
    ProfileModule *findModule(uint8_t type) const;

    // Any thread may call the methods from here on.
    // Sends a small packet, such as a request, even when the peer has no room for more.
    ZIRK_RESULT sendPacket(const ProfilePacketHeader *packet, ProfileClient *client);
    // Asks the peer for data, at most one packet in each interval.
    ZIRK_RESULT requestDataType(ProfileDataType type, uint32_t intervalMs, ProfileClient *client);
    // True when a packet of this type would be sent now: a peer wants it, and the interval of every such peer has
    // passed.
    bool isDue(ProfileDataType type);
    bool isListening() const { return mListen && !mStopped; }
    ZIRK_RESULT connect(uint16_t port, const char *host, uint32_t timeoutMs);
    void disconnectAll();
    ZIRK_RESULT disconnectClient(ProfileClient *client);

    // --- For connections, on their own threads.
    // The module that reads packets of this type with readPacketAsync; null when there is none.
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

    OwnedCrit mLock; // taken before the locks of connections and modules
    IntrusiveList<ProfileClient> mClients;
    IntrusiveList<ProfileModule> mModules;
    const bool mListen;
    std::atomic<bool> mStopped = false;
    const bool mAllAddresses;
    const uint16_t mPort;
    ZIRK_OS_SOCKET mSocket = ZIRK_OS_NO_SOCKET; // listens for new peers
    bool mHasFailed = false;                    // the last attempt to listen has failed
    uint32_t mFailedMs = 0;                     // when it failed
    bool mIsUpdating = false;
};
