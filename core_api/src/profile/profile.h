// The profiler link: tools, such as an editor or a profiler, connect over TCP while the game runs. Both sides send
// packets. Each kind of data has a module, which sends and receives its packets. The program at the other end of a
// connection is called the peer; a ProfileClient is the connection to one peer.
//
//     struct Levels final : ProfileModule { ... };                 // overrides getDataType() and writePackets()
//     ZIRK_TRY(system->mProfile->registerModule(&levels));         // before the first update
//
// Profile::update sends and handles packets, at the end of each System::update. It never waits for a peer: when a slow
// peer can't take a packet yet, the module keeps the packet for a later update. Only the threads of the connections
// wait for the network.
#pragma once
#include "container/intrusivelist.h"
#include "runtime/lock.h"
#include "runtime/os.h"

class Profile;
class ProfileClient;

enum ZIRK_PROFILE_DATATYPE : uint8_t
{
    ZIRK_PROFILE_DATATYPE_CONTROL = 0, // requests: which data the peer wants
    ZIRK_PROFILE_DATATYPE_DSP = 1,
    ZIRK_PROFILE_DATATYPE_LIVEUPDATE = 6,
    ZIRK_PROFILE_DATATYPE_GROUPS = 7,
    ZIRK_PROFILE_DATATYPE_MONITORING = 8,
    ZIRK_PROFILE_DATATYPE_STATS = 9,
    ZIRK_PROFILE_DATATYPE_REMOTEFILE = 10,
    ZIRK_PROFILE_DATATYPE_MAX = 11,
    ZIRK_PROFILE_DATATYPE_NONE = 255
};

constexpr uint8_t kAnySubtype = 255; // in a request: packets of all subtypes
// No minimum time between packets: send them as fast as the peer takes them.
constexpr uint32_t kNoInterval = 0xFFFFFFFF;
constexpr uint32_t MAX_ALLOWED_PACKET_SIZE = 0x6400000; // bytes
constexpr uint16_t kDefaultPort = 9264;

// The header of every packet, in both directions. All numbers are little-endian.
struct ProfilePacketHeader
{
    uint32_t size;      // bytes of the whole packet, with this header
    uint32_t timestamp; // in milliseconds, by the sender's clock; set when the packet is sent
    uint8_t type;       // ZIRK_PROFILE_DATATYPE
    uint8_t subtype;    // defined by each module
    uint8_t version;    // of the format of such packets
    uint8_t flags;      // always 0
};
static_assert(sizeof(ProfilePacketHeader) == 12);

// Identifies a kind of packet, or the kinds of packets that a peer requests.
struct ProfileDataType
{
    uint8_t type = ZIRK_PROFILE_DATATYPE_NONE;
    uint8_t subtype = 0;

    // Whether a peer that has requested this type also gets packets of the type `packet`.
    bool includes(ProfileDataType packet) const
    {
        return type == packet.type && (subtype == packet.subtype || subtype == kAnySubtype);
    }
    bool operator==(const ProfileDataType &) const = default;
};

// Sends the packets of a module: Profile passes a writer to each call of ProfileModule::writePackets.
class ProfilePacketWriter
{
public:
    static constexpr int MAX_WRITES = 1; // number of packets that one call of ProfileModule::writePackets may send

    explicit ProfilePacketWriter(Profile *profile) : mProfile(profile) {}
    // Sends a copy of the packet to every peer that wants such packets, or only to `client`. If one of these peers
    // can't take it yet, the packet is sent to none of them, and the result is ZIRK_ERR_NET_PENDING. Then the module
    // has to keep the packet for a later update.
    ZIRK_RESULT writePacket(const ProfilePacketHeader *packet, ProfileClient *client = nullptr);

    int mWriteCount = 0; // packets that were sent through this writer
    uint32_t mSentBytes = 0;

private:
    Profile *const mProfile;
};

// Sends and receives one kind of data. Profile::update calls these methods, without holding a lock of the link. Methods
// whose names end in Async are called on any thread, and must not wait unless their comment allows that. If a method
// other than readPacket() fails, Profile::update ends with this failure. The code that creates a module also has to
// free it, in release() or later.
class ProfileModule : public ListNode<ProfileModule>
{
public:
    virtual ~ProfileModule() = default;

    virtual uint8_t getDataType() const = 0;
    // Called after the link was closed.
    virtual ZIRK_RESULT release() { return ZIRK_OK; }

    // The type of the module's next packet; ZIRK_PROFILE_DATATYPE_NONE when there is no packet to send.
    virtual ProfileDataType getPendingDataType() { return {getDataType(), 0}; }
    // Whether the module only sends packets from a queue, and not a new one whenever the peers can take it.
    virtual bool hasQueue() const { return false; }
    // Sends at most one packet. Called only when the next packet is due: see Profile::isDue.
    virtual ZIRK_RESULT writePackets(ProfilePacketWriter &writer) = 0;

    // Handles a packet from a peer that has requested packets of this type and subtype. The packet is freed after the
    // call.
    virtual ZIRK_RESULT readPacket(const ProfilePacketHeader *, ProfileClient *) { return ZIRK_OK; }
    // A module that returns more than 0 gets its packets in readPacketAsync instead of readPacket: as soon as they
    // arrive, requested or not, and on the connection's own thread, where the module may wait. The value is the size of
    // the largest packet in bytes. A larger packet or a failure ends the connection.
    virtual uint32_t asyncPacketLimit() const { return 0; }
    virtual ZIRK_RESULT readPacketAsync(const ProfilePacketHeader *, ProfileClient *) { return ZIRK_OK; }

    virtual ZIRK_RESULT clientConnected(ProfileClient *) { return ZIRK_OK; }
    // The last call for this client.
    virtual ZIRK_RESULT clientDisconnected(ProfileClient *) { return ZIRK_OK; }
    // clientStartRequestingDataAsync() is called when a peer requests a type of this module's data.
    // clientStopRequestingDataAsync() is called for each of these types when the connection ends.
    virtual ZIRK_RESULT clientStartRequestingDataAsync(ProfileClient *, ProfileDataType) { return ZIRK_OK; }
    virtual ZIRK_RESULT clientStopRequestingDataAsync(ProfileClient *, ProfileDataType) { return ZIRK_OK; }
};

class Profile
{
public:
    // With `listen`, tools can connect to `port`; 0 stands for kDefaultPort. Without `listen`, the game connects to a
    // tool: see connect(). With `allAddresses`, tools on other machines can connect too.
    static ZIRK_RESULT create(Profile **profile, bool listen, uint16_t port, bool allAddresses = false);
    Profile(bool listen, uint16_t port, bool allAddresses)
        : mListen(listen), mAllAddresses(allAddresses), mPort(port ? port : kDefaultPort)
    {
    }
    // Closes the link, releases its modules and frees the object.
    ZIRK_RESULT release();

    // Accepts a new connection, sends the modules' packets, and gives received packets to the modules. Ends when a step
    // fails: the next update continues. The caller holds the API lock.
    ZIRK_RESULT update();
    // Disconnects all peers and accepts no new ones. Any thread may call this. Calls that wait for a remote file then
    // fail.
    void stop();
    // Like stop(), but also removes all connections and calls clientDisconnected() of the modules. After that, the
    // modules may be freed. The caller holds the API lock.
    ZIRK_RESULT close();

    // Must be called before any peer connects.
    ZIRK_RESULT registerModule(ProfileModule *module);
    ProfileModule *findModule(uint8_t type) const;

    // --- Any thread may call the following methods.

    // Sends a small packet, such as a request, without checking whether the peer can take it now.
    ZIRK_RESULT sendPacket(const ProfilePacketHeader *packet, ProfileClient *client);
    // Requests data from the peer. The peer then sends at most one packet in each interval.
    ZIRK_RESULT requestDataType(ProfileDataType type, uint32_t intervalMs, ProfileClient *client);
    // True when a packet of this type can be sent now: at least one peer has requested this type, and the requested
    // interval has passed for all these peers.
    bool isDue(ProfileDataType type);
    bool isListening() const { return mListen && !mIsStopped; }
    // Connects to a tool that listens. Fails if create() was called with `listen`.
    ZIRK_RESULT connect(uint16_t port, const char *host, uint32_t timeoutMs);
    void disconnectAll();
    ZIRK_RESULT disconnectClient(ProfileClient *client);

    // --- For connections, on their own threads.
    // The module that reads packets of this type with readPacketAsync; null when there is none.
    ProfileModule *findAsyncReadModule(uint8_t type) const;
    // These functions call the method with the same name of the module that has this type of data.
    ZIRK_RESULT clientStartRequestingDataAsync(ProfileClient *client, ProfileDataType type);
    ZIRK_RESULT clientStopRequestingDataAsync(ProfileClient *client, ProfileDataType type);

private:
    friend class ProfilePacketWriter;

    ZIRK_RESULT exchangePackets();
    bool startListening();
    ZIRK_RESULT acceptClient();
    ZIRK_RESULT addClient(ZIRK_OS_SOCKET socket);
    ZIRK_RESULT writePackets(ProfileModule &module);
    ZIRK_RESULT sendToPeers(const ProfilePacketHeader *packet, ProfileClient *onlyPeer);
    void readPackets(ProfileClient &client);
    void deleteClient(ProfileClient *client);
    ProfileClient *nextClient(const ProfileClient *client);

    OwnedCrit mLock; // taken before the locks of connections and modules
    IntrusiveList<ProfileClient> mClients;
    IntrusiveList<ProfileModule> mModules;
    const bool mListen;
    std::atomic<bool> mIsStopped = false;
    const bool mAllAddresses;
    const uint16_t mPort;
    ZIRK_OS_SOCKET mListenSocket = ZIRK_OS_NO_SOCKET; // accepts new connections
    bool mHasListenFailed = false;                    // the last attempt to listen has failed
    uint32_t mLastListenMs = 0;                       // time of the last attempt
    bool mIsUpdating = false;                         // a call of update() is running
};
