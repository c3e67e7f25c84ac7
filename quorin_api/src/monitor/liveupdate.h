// The connection for live updates: one authoring tool can change what a runtime plays. First, the tool and the runtime
// introduce themselves. Then the runtime sends a hash of each loaded model, and the tool sends the paths of banks with
// the models that the author has changed. The packets:
//
//     header   12 bytes, see ProfilePacketHeader
//     subtype 1, both directions: an introduction
//       u32 number of commands that the sender knows, u32 speaker mode, u8 1 if the connection is refused, u32 version,
//       16 bytes ID of the master bus, 16 bytes ID of the platform
//     other subtypes: u32 command, then
//       0, to the tool    16 bytes ID of the bank (zero: all), u32 number of models, and for each its ID and a u32 hash
//       1, from the tool  path of a bank: the number of characters in two or four bytes, then the characters
//       2, from the tool  16 bytes ID of an effect, u8 1 if the tool wants to see the effect's levels
//
// A tool that sends anything else is disconnected.
#pragma once
#include "container/array.h"
#include "container/map.h"
#include "container/string.h"
#include "model/waveform.h"
#include "monitor/monitoring_module.h"
#include "monitor/packetstream.h"

class Manager;

class LiveUpdate final : public ProfileModule
{
public:
    LiveUpdate(Manager &manager, Monitoring::Module &monitoring) : mManager(manager), mMonitoring(monitoring) {}
    ZIRK_RESULT init(Profile *profile);
    // Executes what the tool has requested since the last call. Call this in each update pass.
    void update();
    // Ignores the tool's banks until another master bus is loaded or a tool connects.
    void endSync() { mSynced = false; }

    uint8_t getDataType() const override { return ZIRK_PROFILE_DATATYPE_LIVEUPDATE; }
    ProfileDataType getPendingDataType() override { return {}; } // no queue: packets are sent immediately
    ZIRK_RESULT writePackets(ProfilePacketWriter &) override { return ZIRK_OK; }
    ZIRK_RESULT readPacket(const ProfilePacketHeader *packet, ProfileClient *client) override;
    ZIRK_RESULT clientConnected(ProfileClient *client) override;
    ZIRK_RESULT clientDisconnected(ProfileClient *client) override;

private:
    ZIRK_RESULT readIntroduction(const ProfilePacketHeader &packet, ProfileClient *client);
    ZIRK_RESULT readCommand(const ProfilePacketHeader &packet); // stores the request for the next update pass
    ZIRK_RESULT sendIntroduction(ProfileClient *client);
    ZIRK_RESULT rejectTool(ProfileClient *client); // sends an introduction that refuses the connection
    ZIRK_RESULT send(uint8_t subtype, uint8_t version, ProfileClient *client);
    // Tells the host, through its system callback, that a tool has been connected or disconnected. Connections are
    // numbered from 1; 0 means that no tool is connected now.
    void notifyHost(uint32_t connectionNumber);
    ZIRK_RESULT addBankPath(const char *path, uint32_t length); // adds a path to mRequestedBankPaths
    void executeToolRequests();                                 // does what the tool has requested since the last pass
    void sendNewHashes(); // sends the hashes of banks that were loaded since the last call
    ZIRK_RESULT sendBankHash(const ZIRK_GUID &id, BankTag tag); // sends the hashes of one bank, or of all if `tag` is 0

    Manager &mManager;
    Monitoring::Module &mMonitoring;
    Profile *mProfile = nullptr;

    // The engine's API lock guards the following fields. The thread that reads packets holds this lock, and so does
    // each AsyncManager::EngineAndApiLockScope.
    ProfileClient *mControllingClient = nullptr; // the connected authoring tool, or null
    const char *mResetReason = "Disconnected";   // for the log: why the connection ends
    uint32_t mConnectionCount = 0;               // number of connections accepted so far
    uint32_t mMaxCommandID = 0;                  // the tool knows all commands below this number
    ZIRK_GUID mToolMasterBus = {};               // ID of the master bus in the project that the tool has opened
    // Whether the tool is too old to send the ID of its master bus. If so, its project is assumed to be the one whose
    // banks are loaded.
    bool mIsOldTool = false;
    // Requests since the last update pass. A repeated request is stored only once.
    DynamicArray<String> mRequestedBankPaths; // banks to load
    Map<ZIRK_GUID, bool> mMeterRequests;      // key: an effect's ID; value: whether the tool wants to see its levels
    PacketStream mPayload;

    // Only the update pass uses the following fields.
    uint32_t mReportedConnection = 0; // the number that notifyHost got in its last call; 0: no tool is connected
    ZIRK_GUID mMasterBus = {};        // ID of the master bus that was loaded last; stays when its bank is unloaded
    bool mSynced = false;             // whether the tool has opened the project whose banks are loaded here
    BankTag mNewestHashedBank = 0;    // tag of the newest bank whose hashes the tool has
};
