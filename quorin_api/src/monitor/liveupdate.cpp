// The engine's System::update receives the tool's commands and stores them. The next update pass executes them.
// liveupdate.h shows the layout of all packets. The offsets below count from the start of a packet's header.
#include "monitor/liveupdate.h"

#include "manager/manager.h"
#include "monitor/monitoring_metering.h"
#include "system/systemi.h"

enum PacketSubtype : uint8_t
{
    Introduction = 1, // the first packet that each side sends: the version and the project of the sender
    CommandToTool = 3
};
enum CommandID : uint32_t
{
    BankHash,       // to the tool: hashes of the loaded models
    LiveUpdateBank, // from the tool: load a bank with changed models
    EffectMetering, // from the tool: show the levels of an effect, or stop that
    CommandCount
};
constexpr uint8_t kIntroductionVersion = 3;
constexpr uint32_t kArgumentsOffset = 16;     // after the packet's header and the command's ID
constexpr uint32_t kMinIntroductionSize = 25; // in bytes; values that an old tool doesn't send count as zero
// Limits for the work in an update pass, in case a broken tool sends requests without end. No author needs so many.
constexpr int kMaxBankPaths = 256;       // how many banks can be loaded in one pass
constexpr int kMaxMeteredEffects = 4096; // how many effects can show their levels at the same time

// Reads a value from a packet. Returns zero if the packet ends before the value.
template <class T> static T readAt(const ProfilePacketHeader &packet, uint32_t offset)
{
    T value = {};
    if (offset + sizeof value <= packet.size)
        std::memcpy(&value, reinterpret_cast<const char *>(&packet) + offset, sizeof value);
    return value;
}

ZIRK_RESULT LiveUpdate::init(Profile *profile)
{
    ZIRK_TRY(profile->registerModule(this));
    mProfile = profile;
    return ZIRK_OK;
}

// --- Packets, received in the engine's System::update

ZIRK_RESULT LiveUpdate::readPacket(const ProfilePacketHeader *packet, ProfileClient *client)
{
    ZIRK_RESULT result = ZIRK_OK;
    if (packet->subtype == Introduction)
        result = readIntroduction(*packet, client);
    else if (client == mControllingClient)
        result = readCommand(*packet);
    else if (!mControllingClient)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "LiveUpdate", "readPacket",
                 "Received message (subtype %d) while in state %s, ignoring message\n", packet->subtype,
                 "Disconnected");
    if (result == ZIRK_OK)
        return ZIRK_OK;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "LiveUpdate", "readPacket",
             "Error serializing live update command.  ZIRK_RESULT = %2d -- %s\n", int(result), resultMessage(result));
    if (client == mControllingClient)
        mResetReason = "Version Mismatch";
    return mProfile->disconnectClient(client);
}

// Accepts or refuses an authoring tool. Only one such tool can be connected at the same time.
ZIRK_RESULT LiveUpdate::readIntroduction(const ProfilePacketHeader &packet, ProfileClient *client)
{
    const void *const clientAddress = client; // for the log
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "LiveUpdate", "readPacket", "Recieved init packet from client %p\n", clientAddress);
    ZIRK_REQUIRE(packet.size >= kMinIntroductionSize, ZIRK_ERR_INTERNAL_FAULT);
    const auto version = readAt<uint32_t>(packet, 21);
    if (readAt<uint8_t>(packet, 20)) // the tool refuses a connection: ignored, because only tools ask for connections
        return ZIRK_OK;
    if (packet.version < 2)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "LiveUpdate", "readPacket",
                 "Received obsolete init message, rejecting client %p\n", clientAddress);
        return rejectTool(client);
    }
    if (mControllingClient)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "LiveUpdate", "readPacket",
                 "Received init message while in state %s, rejecting client %p\n", "Syncing", clientAddress);
        return rejectTool(client);
    }
    if ((version ^ ZIRK_VERSION) >> 8)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "LiveUpdate", "readPacket",
                 "Received init message with incorrect API version: theirs = 0x%08x, ours = 0x%08x\n", version,
                 ZIRK_VERSION);
        return rejectTool(client);
    }
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "LiveUpdate", "readPacket", "Accepting init message for client %p\n", clientAddress);
    mMaxCommandID = readAt<uint32_t>(packet, 12);
    mToolMasterBus = readAt<ZIRK_GUID>(packet, 25);
    mIsOldTool = packet.version < 3;
    ZIRK_TRY(sendIntroduction(client));
    mControllingClient = client;
    ++mConnectionCount;

    // Asks the tool to send its commands: live update packets with the subtypes 0 and 2.
    constexpr uint32_t kIntervalMs = 50;
    ZIRK_TRY(mProfile->requestDataType({getDataType(), 0}, kNoInterval, client));
    ZIRK_TRY(mProfile->requestDataType({getDataType(), 2}, kIntervalMs, client));
    // Also asks the tool for its monitoring packets. In these packets (Monitoring::SwitchState), the tool requests what
    // it wants to see.
    for (uint8_t subtype = 0; subtype < Monitoring::NumSubtypes; ++subtype)
        ZIRK_TRY(mProfile->requestDataType({ZIRK_PROFILE_DATATYPE_MONITORING, subtype}, kNoInterval, client));
    mMonitoring.announceState(); // tells the tool that all monitoring packets are still switched off
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "LiveUpdate", "acceptInitPacket", "Client %p connected, entering connected state\n",
             clientAddress);
    return ZIRK_OK;
}

// Tools number the speaker modes from 1 in the order of this list. Returns 0 for a mode that isn't in the list.
static uint32_t speakerModeCode(ZIRK::System &system)
{
    constexpr ZIRK_SPEAKERMODE kModes[] = {ZIRK_SPEAKERMODE_MONO,    ZIRK_SPEAKERMODE_STEREO,
                                           ZIRK_SPEAKERMODE_QUAD,    ZIRK_SPEAKERMODE_SURROUND,
                                           ZIRK_SPEAKERMODE_5POINT1, ZIRK_SPEAKERMODE_7POINT1};
    ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE_DEFAULT;
    system.getSoftwareFormat(nullptr, &mode, nullptr);
    const auto found = std::find(std::begin(kModes), std::end(kModes), mode);
    return found == std::end(kModes) ? 0 : uint32_t(found - kModes) + 1;
}

ZIRK_RESULT LiveUpdate::sendIntroduction(ProfileClient *client)
{
    const AsyncManager::EngineAndApiLockScope lock(*mManager.mAsyncManager);
    ZIRK_GUID platform = {}; // ID of the platform for which the bank with the master bus was built
    mManager.eachBank(
        [&](const ShadowBank &bank)
        {
            if (bank.mBank->mIsRegistered && bank.mBank->mHasGlobalMasterBus)
                platform = bank.mBank->mPlatformInfo;
        });
    mPayload.put(uint32_t(CommandCount), speakerModeCode(*mManager.mSystem), uint8_t(0), uint32_t(ZIRK_VERSION),
                 mManager.mMasterBus ? mManager.mMasterBus->mID : ZIRK_GUID{}, platform);
    return send(Introduction, kIntroductionVersion, client);
}

ZIRK_RESULT LiveUpdate::rejectTool(ProfileClient *client)
{
    // The 1 means that the connection is refused.
    mPayload.put(0u, 0u, uint8_t(1), uint32_t(ZIRK_VERSION), ZIRK_GUID{}, ZIRK_GUID{});
    return send(Introduction, kIntroductionVersion, client);
}

// Sends mPayload if the tool has requested such packets.
ZIRK_RESULT LiveUpdate::send(uint8_t subtype, uint8_t version, ProfileClient *client)
{
    const OwnedPacket packet = mPayload.toPacket(getDataType(), subtype, version);
    mPayload.clear();
    ZIRK_REQUIRE(packet, ZIRK_ERR_NO_MEMORY);
    return client->isDataTypeRequested({getDataType(), subtype}) ? mProfile->sendPacket(&packet->mPacket, client)
                                                                 : ZIRK_OK;
}

ZIRK_RESULT LiveUpdate::readCommand(const ProfilePacketHeader &packet)
{
    ZIRK_REQUIRE(packet.size >= kArgumentsOffset, ZIRK_ERR_INTERNAL_FAULT);
    const auto command = readAt<uint32_t>(packet, 12);
    // Ignores unknown commands, which newer tools may send, and BankHash, which only the tool can use.
    if (command != LiveUpdateBank && command != EffectMetering)
        return ZIRK_OK;
    if (command == EffectMetering)
    {
        ZIRK_ASSERT_TEXT(packet.size == kArgumentsOffset + 17, "stream.isFinished()", ZIRK_ERR_INTERNAL_FAULT);
        const auto effect = readAt<ZIRK_GUID>(packet, kArgumentsOffset);
        if (mMeterRequests.count() >= kMaxMeteredEffects && !mMeterRequests.contains(effect))
            return ZIRK_OK;
        return mMeterRequests.forceInsert(effect, readAt<uint8_t>(packet, kArgumentsOffset + 16) != 0);
    }
    // The length of the bank's path has two bytes, or four if the top bit of the first two is set. The path follows.
    uint32_t length = readAt<uint16_t>(packet, kArgumentsOffset), start = kArgumentsOffset + 2;
    if (length & 0x8000)
    {
        length = (length & 0x7FFF) | uint32_t(readAt<uint16_t>(packet, start)) << 15;
        start += 2;
    }
    ZIRK_ASSERT_TEXT(uint64_t(start) + length == packet.size, "stream.isFinished()", ZIRK_ERR_INTERNAL_FAULT);
    return addBankPath(reinterpret_cast<const char *>(&packet) + start, length);
}

ZIRK_RESULT LiveUpdate::addBankPath(const char *path, uint32_t length)
{
    const auto isSamePath = [&](const String &other)
    { return std::strlen(other.text()) == length && std::memcmp(other.text(), path, length) == 0; };
    if (mRequestedBankPaths.count() >= kMaxBankPaths ||
        std::any_of(mRequestedBankPaths.begin(), mRequestedBankPaths.end(), isSamePath))
        return ZIRK_OK;
    String *addedPath;
    ZIRK_TRY(mRequestedBankPaths.pushBack(&addedPath));
    ZIRK_TRY(addedPath->resize(int(length)));
    if (length)
        std::memcpy(addedPath->data(), path, length);
    return ZIRK_OK;
}

ZIRK_RESULT LiveUpdate::clientConnected(ProfileClient *client)
{
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "LiveUpdate", "clientConnected", "client = %p\n", static_cast<void *>(client));
    return ZIRK_OK;
}

ZIRK_RESULT LiveUpdate::clientDisconnected(ProfileClient *client)
{
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "LiveUpdate", "clientDisconnected", "client = %p\n", static_cast<void *>(client));
    if (client != mControllingClient)
        return ZIRK_OK;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "LiveUpdate", "reset", "Reset connection (reason %s)\n",
             std::exchange(mResetReason, "Disconnected"));
    mControllingClient = nullptr;
    mRequestedBankPaths.clear();
    return mMeterRequests.clear();
}

// --- The tool's requests, in the update pass

void LiveUpdate::update()
{
    if (!mProfile)
        return;
    uint32_t connectionNumber; // 0: no tool is connected
    {
        const AsyncManager::EngineAndApiLockScope lock(*mManager.mAsyncManager);
        connectionNumber = mControllingClient ? mConnectionCount : 0;
    }
    const bool isNewTool = connectionNumber != mReportedConnection;
    if (isNewTool)
        notifyHost(connectionNumber);
    const AsyncManager::EngineAndApiLockScope lock(*mManager.mAsyncManager);
    // Does nothing for a new connection that isn't reported to the host yet.
    if (!mControllingClient || mConnectionCount != mReportedConnection)
        return;
    const bool isNewMasterBus = mManager.mMasterBus && mManager.mMasterBus->mID != mMasterBus;
    if (isNewMasterBus)
        mMasterBus = mManager.mMasterBus->mID;
    // The tool is "synced" if it has opened the project whose banks are loaded here.
    if ((isNewTool || isNewMasterBus) && !mSynced && (mIsOldTool || mToolMasterBus == mMasterBus))
    {
        mSynced = true;
        ZIRK_CHECK(sendBankHash({}, 0) == ZIRK_OK); // of all banks
    }
    sendNewHashes();
    executeToolRequests();
}

void LiveUpdate::notifyHost(uint32_t connectionNumber)
{
    if (std::exchange(mReportedConnection, connectionNumber))
    {
        mManager.mPlayback->mMeteredEffects.removeAll();
        mManager.executeSystemCallback(ZIRK_QUORIN_SYSTEM_CALLBACK_TOOLDISCONNECTED);
    }
    mSynced = false;
    // update() sends the hashes of all loaded banks in one packet. Until then, sendNewHashes() must find no new bank.
    mNewestHashedBank = UINT32_MAX;
    if (connectionNumber)
        mManager.executeSystemCallback(ZIRK_QUORIN_SYSTEM_CALLBACK_TOOLCONNECTED);
}

void LiveUpdate::executeToolRequests()
{
    Map<ZIRK_GUID, bool> &meteredEffects = mManager.mPlayback->mMeteredEffects;
    for (auto each = mMeterRequests.begin(); each.isValid(); each.advance())
        if (!each->value)
        {
            ZIRK_CHECK(meteredEffects.remove(each->key) == ZIRK_OK);
            Monitoring::MeteringBuilder::stopMeteringEffect(mManager, each->key);
        }
        else if (meteredEffects.count() < kMaxMeteredEffects)
            ZIRK_CHECK(meteredEffects.forceInsert(each->key, true) == ZIRK_OK);
    for (const String &path : mRequestedBankPaths)
        if (mSynced)
            ZIRK_CHECK(mManager.receiveLiveUpdateBank(path.text()) == ZIRK_OK);
    mRequestedBankPaths.clear();
    mMeterRequests.clear();
}

// With these hashes, the tool finds the models that the author has changed. A bank is new if its tag is higher than
// mNewestHashedBank, because each bank gets a higher tag than all banks that were loaded before.
void LiveUpdate::sendNewHashes()
{
    BankTag newestTag = 0;
    mManager.eachBank(
        [&](const ShadowBank &bank)
        {
            if (!bank.mBank->mIsRegistered)
                return;
            newestTag = std::max(newestTag, bank.mBank->mBankTag);
            if (bank.mBank->mBankTag > mNewestHashedBank)
                ZIRK_CHECK(sendBankHash(bank.mBank->mID, bank.mBank->mBankTag) == ZIRK_OK);
        });
    if (mNewestHashedBank == UINT32_MAX || newestTag > mNewestHashedBank)
        mNewestHashedBank = newestTag;
}

ZIRK_RESULT LiveUpdate::sendBankHash(const ZIRK_GUID &id, BankTag tag)
{
    if (mMaxCommandID <= BankHash) // the tool doesn't know this command
        return ZIRK_OK;
    uint32_t hashCount = 0;
    const auto forEachHashList = [&](auto visit)
    {
        mManager.eachBank(
            [&](const ShadowBank &bank)
            {
                if (bank.mBank->mIsRegistered && (!tag || bank.mBank->mBankTag == tag))
                    visit(bank.mBank->mHashes);
            });
    };
    forEachHashList([&](const DynamicArray<RuntimeBankModel::ModelHash> &hashes)
                    { hashCount += uint32_t(hashes.count()); });
    mPayload.put(uint32_t(BankHash), id, hashCount);
    forEachHashList(
        [&](const DynamicArray<RuntimeBankModel::ModelHash> &hashes)
        {
            for (const RuntimeBankModel::ModelHash &hash : hashes)
                mPayload.put(hash.id, hash.hash);
        });
    return send(CommandToTool, 0, mControllingClient);
}
