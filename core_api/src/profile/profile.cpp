#include "profile/profile.h"
#include "file/net.h"
#include "profile/profile_client.h"
#include "runtime/firstfailure.h"

constexpr uint32_t kListenPauseMs = 5000; // pause after a failure, before the next try to listen

// --- Creation and release

ZIRK_RESULT Profile::create(Profile **profile, bool listen, uint16_t port, bool allAddresses)
{
    ZIRK_REQUIRE(profile, ZIRK_ERR_BAD_ARGUMENT);
    *profile = nullptr;
    Owned<Profile> newProfile = make<Profile>(listen, port, allAddresses);
    ZIRK_REQUIRE(newProfile, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(newProfile->mLock.create());
    ZIRK_TRY(ZIRK_Net_Init());
    *profile = newProfile.release();
    return ZIRK_OK;
}

ZIRK_RESULT Profile::release()
{
    FirstFailure result;
    result.note(close());
    while (ProfileModule *module = mModules.first())
    {
        mModules.unlink(module);
        result.note(module->release());
    }
    Owned<Profile>{this}; // deletes the object
    result.note(ZIRK_Net_Shutdown());
    return result;
}

// The threads of a connection may still run: update() or close() removes the connection later.
void Profile::stop()
{
    mIsStopped = true;
    disconnectAll();
}

ZIRK_RESULT Profile::close()
{
    stop();
    FirstFailure result;
    while (ProfileClient *client = nextClient(nullptr))
    {
        for (ProfileModule *module : mModules)
            result.note(module->clientDisconnected(client));
        deleteClient(client);
    }
    ZIRK_OS_Net_Close(std::exchange(mListenSocket, ZIRK_OS_NO_SOCKET));
    return result;
}

// --- Modules

ZIRK_RESULT Profile::registerModule(ProfileModule *module)
{
    ZIRK_REQUIRE(module, ZIRK_ERR_BAD_ARGUMENT);
    CritScope lock(mLock);
    ZIRK_TRY(mModules.pushBack(module));
    ZIRK_ASSERT_TEXT(mClients.isEmpty(), "mClientHead.isEmpty()", ZIRK_ERR_INTERNAL_FAULT);
    return ZIRK_OK;
}

ProfileModule *Profile::findModule(uint8_t type) const
{
    for (ProfileModule *module : mModules)
        if (module->getDataType() == type)
            return module;
    return nullptr;
}

ProfileModule *Profile::findAsyncReadModule(uint8_t type) const
{
    ProfileModule *const module = findModule(type);
    return module && module->asyncPacketLimit() ? module : nullptr;
}

ZIRK_RESULT Profile::clientStartRequestingDataAsync(ProfileClient *client, ProfileDataType type)
{
    ProfileModule *const module = findModule(type.type);
    return module ? module->clientStartRequestingDataAsync(client, type) : ZIRK_OK;
}

ZIRK_RESULT Profile::clientStopRequestingDataAsync(ProfileClient *client, ProfileDataType type)
{
    ProfileModule *const module = findModule(type.type);
    return module ? module->clientStopRequestingDataAsync(client, type) : ZIRK_OK;
}

// --- The update

ZIRK_RESULT Profile::update()
{
    if (mIsUpdating) // a module has called a callback of the host, and this callback has called System::update
        return ZIRK_OK;
    mIsUpdating = true;
    const ZIRK_RESULT result = exchangePackets();
    mIsUpdating = false;
    return result;
}

ZIRK_RESULT Profile::exchangePackets()
{
    if (isListening())
    {
        if (mListenSocket == ZIRK_OS_NO_SOCKET && !startListening())
            return ZIRK_OK;
        ZIRK_TRY(acceptClient());
    }
    ProfileClient *client = nextClient(nullptr);
    if (!client)
        return ZIRK_OK;
    for (ProfileModule *module : mModules)
        ZIRK_TRY(writePackets(*module));
    while (client)
    {
        ProfileClient *const next = nextClient(client);
        if (client->hasEnded())
        {
            for (ProfileModule *module : mModules)
                ZIRK_TRY(module->clientDisconnected(client));
            deleteClient(client);
        }
        else
            readPackets(*client);
        client = next;
    }
    return ZIRK_OK;
}

// Returns the next connection in the list, or the first one for null. The result stays valid after the lock is
// released, because only the thread that calls update() removes connections.
ProfileClient *Profile::nextClient(const ProfileClient *client)
{
    CritScope lock(mLock);
    return client ? mClients.next(client) : mClients.first();
}

// Opens the socket that accepts connections. Returns false if this fails. After a failure, only tries again when
// kListenPauseMs have passed.
bool Profile::startListening()
{
    const uint32_t now = nowMs();
    if (mHasListenFailed && now - mLastListenMs < kListenPauseMs)
        return false;
    mHasListenFailed = ZIRK_OS_Net_Listen(mPort, /*nonBlocking*/ true, mAllAddresses, &mListenSocket) != ZIRK_OK;
    mLastListenMs = now;
    if (!mHasListenFailed)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "Profile", "update", "Profiler listening on port: %d\n", mPort);
    return !mHasListenFailed;
}

// Accepts a new connection if a tool has asked for one. If the socket has failed, the next update opens a new one.
ZIRK_RESULT Profile::acceptClient()
{
    ZIRK_OS_SOCKET socket;
    const ZIRK_RESULT result = ZIRK_OS_Net_Accept(mListenSocket, /*nonBlocking*/ false, &socket);
    if (result == ZIRK_OK)
        return addClient(socket);
    if (result != ZIRK_ERR_NET_PENDING)
        ZIRK_OS_Net_Close(std::exchange(mListenSocket, ZIRK_OS_NO_SOCKET));
    return ZIRK_OK;
}

// Creates the connection for a connected socket, and tells all modules.
ZIRK_RESULT Profile::addClient(ZIRK_OS_SOCKET socket)
{
    Owned<ProfileClient> newClient = make<ProfileClient>(this);
    if (!newClient)
        ZIRK_OS_Net_Close(socket);
    ZIRK_REQUIRE(newClient, ZIRK_ERR_NO_MEMORY);
    CritScope lock(mLock); // the threads that init() starts must not use mClients before pushBack()
    ZIRK_TRY(newClient->init(socket));
    ProfileClient *const client = newClient.release();
    mClients.pushBack(client);
    if (mIsStopped)
        client->markDead();
    lock.leave();
    for (ProfileModule *module : mModules)
        ZIRK_TRY(module->clientConnected(client));
    return ZIRK_OK;
}

void Profile::deleteClient(ProfileClient *client)
{
    {
        CritScope lock(mLock);
        mClients.unlink(client);
    }
    Owned<ProfileClient>{client}; // deletes the connection
}

// Sends the packets of a module that are due, until a peer can't take more. A module without a queue always has another
// packet. So for such a module, each update only sends what fits into an empty send queue. Otherwise a peer that reads
// quickly could keep one update busy forever.
ZIRK_RESULT Profile::writePackets(ProfileModule &module)
{
    uint32_t sentBytes = 0;
    while ((module.hasQueue() || sentBytes < ProfileClient::kQueueBytes) && isDue(module.getPendingDataType()))
    {
        ProfilePacketWriter writer(this);
        const ZIRK_RESULT result = module.writePackets(writer);
        if (result == ZIRK_ERR_NET_PENDING)
            return ZIRK_OK;
        ZIRK_TRY(result);
        if (writer.mWriteCount == 0)
            return ZIRK_OK;
        sentBytes += writer.mSentBytes;
    }
    return ZIRK_OK;
}

// All peers that want the same data get each packet at the same time. So the packet must wait until the last of these
// peers can take it.
bool Profile::isDue(ProfileDataType type)
{
    if (type.type == ZIRK_PROFILE_DATATYPE_NONE)
        return false;
    CritScope lock(mLock);
    bool isWanted = false;
    for (const ProfileClient *client : mClients)
        if (client->isDataTypeRequested(type))
        {
            isWanted = true;
            if (!client->isReadyToSend(type))
                return false;
        }
    return isWanted;
}

// Handles only the packets that have arrived before this call. Otherwise a peer could keep one update busy forever.
void Profile::readPackets(ProfileClient &client)
{
    for (int packetsLeft = client.receivedPacketCount(); packetsLeft > 0 && !client.isDead(); --packetsLeft)
    {
        const OwnedPacket packet = client.receivePacket();
        ProfileModule *const module = packet ? findModule(packet->mPacket.type) : nullptr;
        if (module)
            module->readPacket(&packet->mPacket, &client);
    }
}

// --- Sending

ZIRK_RESULT ProfilePacketWriter::writePacket(const ProfilePacketHeader *packet, ProfileClient *client)
{
    ZIRK_ASSERT(mWriteCount < MAX_WRITES, ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_REQUIRE_OK(mProfile->sendToPeers(packet, client));
    ++mWriteCount;
    mSentBytes += packet->size;
    return ZIRK_OK;
}

// Sends the packet to `onlyPeer`, or, if that is null, to all peers that have requested such packets. If one of them
// can't take the packet yet, sends nothing and returns ZIRK_ERR_NET_PENDING.
ZIRK_RESULT Profile::sendToPeers(const ProfilePacketHeader *packet, ProfileClient *onlyPeer)
{
    ZIRK_ASSERT(packet, ZIRK_ERR_INTERNAL_FAULT);
    CritScope lock(mLock);
    const auto isWantedBy = [&](const ProfileClient *client) {
        return onlyPeer ? client == onlyPeer : client->isDataTypeRequested({packet->type, packet->subtype});
    };
    for (const ProfileClient *client : mClients)
        ZIRK_REQUIRE(!isWantedBy(client) || client->hasRoomFor(*packet), ZIRK_ERR_NET_PENDING);
    for (ProfileClient *client : mClients)
        if (isWantedBy(client))
        {
            const ZIRK_RESULT result = client->writePacket(packet);
            if (result == ZIRK_ERR_NO_MEMORY) // the peer would miss this packet, so disconnect it
                client->markDead();
            else
                ZIRK_TRY(result);
        }
    return ZIRK_OK;
}

ZIRK_RESULT Profile::sendPacket(const ProfilePacketHeader *packet, ProfileClient *client)
{
    CritScope lock(mLock);
    return mClients.contains(client) ? client->writePacket(packet) : ZIRK_OK;
}

// ProfileClient::requestDataType() is the opposite: it stores what the peer has asked for.
ZIRK_RESULT Profile::requestDataType(ProfileDataType type, uint32_t intervalMs, ProfileClient *client)
{
    struct
    {
        ProfilePacketHeader header;
        ProfileDataType type;
        uint16_t interval[2]; // one 32-bit number, which is not aligned in the packet
    } const packet = {
        {.size = 18, .type = ZIRK_PROFILE_DATATYPE_CONTROL}, type, {uint16_t(intervalMs), uint16_t(intervalMs >> 16)}};
    return sendPacket(&packet.header, client);
}

// --- Connections

ZIRK_RESULT Profile::connect(uint16_t port, const char *host, uint32_t timeoutMs)
{
    ZIRK_ASSERT_TEXT(!mListen, "mListen == false", ZIRK_ERR_INTERNAL_FAULT);
    port = port ? port : kDefaultPort;
    ZIRK_OS_SOCKET socket;
    ZIRK_TRY(ZIRK_OS_Net_Connect(host, port, /*nonBlocking*/ false, timeoutMs, nullptr, &socket));
    ZIRK_TRY(addClient(socket));
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "Profile", __func__, "Profiler connected to %s:%d\n", host, port);
    return ZIRK_OK;
}

void Profile::disconnectAll()
{
    CritScope lock(mLock);
    for (ProfileClient *client : mClients)
        client->markDead();
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "Profile", __func__, "Profiler disconnecting all clients\n");
}

ZIRK_RESULT Profile::disconnectClient(ProfileClient *client)
{
    ZIRK_ASSERT(client, ZIRK_ERR_INTERNAL_FAULT);
    CritScope lock(mLock);
    if (mClients.contains(client))
        client->markDead();
    return ZIRK_OK;
}
