// The link for live updates: lets one authoring tool change what a runtime plays. After an introduction, the tool
// learns which models are loaded, and sends the paths of banks in which models have changed.
//
//     header   12 bytes, see ProfilePacketHeader
//     subtype 1, both ways: an introduction
//       u32 number of known commands, u32 speaker mode, u8 whether this is a refusal, u32 version, 16 bytes master bus,
//       16 bytes platform
//     others: u32 command, then
//       0, to the tool    which bank (none: all), u32 count, and for each model its ID and a u32 hash
//       1, from the tool  the path of a bank: its length in two or four bytes, and so many characters
//       2, from the tool  the ID of an effect, u8 whether it wants to see its levels
//
// A tool that breaks these rules is disconnected.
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
    // Call this in each pass: carries out what the tool has requested since the last one.
    void update();

    uint8_t getDataType() const override { return ZIRK_PROFILE_DATATYPE_LIVEUPDATE; }
    ProfileDataType getPendingDataType() override { return {}; } // nothing is queued: packets are sent at once
    ZIRK_RESULT writePackets(ProfilePacketWriter &) override { return ZIRK_OK; }
    ZIRK_RESULT readPacket(const ProfilePacketHeader *packet, ProfileClient *client) override;
    ZIRK_RESULT clientDisconnected(ProfileClient *client) override;

private:
    ZIRK_RESULT readInitPacket(const ProfilePacketHeader &packet, ProfileClient *client);
    ZIRK_RESULT readCommand(const ProfilePacketHeader &packet);
    ZIRK_RESULT sendIntroduction(ProfileClient *client);
    ZIRK_RESULT rejectTool(ProfileClient *client);
    ZIRK_RESULT send(uint8_t subtype, uint8_t version, ProfileClient *client);
    void notifyHost(uint32_t connection);
    ZIRK_RESULT addBankPath(const char *path, uint32_t length);
    void executeRequests();
    void sendNewHashes();
    ZIRK_RESULT sendModelHashes(const ZIRK_GUID &id, BankTag only);

    Manager &mManager;
    Monitoring::Module &mMonitoring;
    Profile *mProfile = nullptr;

    // Guarded by the engine's API lock, under which packets are read.
    ProfileClient *mControllingClient = nullptr;
    uint32_t mConnections = 0;  // number of connections accepted so far
    uint32_t mMaxCommandID = 0; // the tool knows all commands with lower numbers
    ZIRK_GUID mToolMasterBus = {};
    bool mIsOldTool = false; // the tool sends no master bus, so its project is assumed to match
    // Requests since the last pass. A request that a tool repeats counts once.
    DynamicArray<String> mBankPaths;    // paths of banks
    Map<ZIRK_GUID, bool> mMeterChanges; // effects whose levels it wants to see, or no longer
    PacketStream mPayload;

    // Only for the pass.
    uint32_t mReportedConnection = 0; // the connection that the host was told of; 0: none
    bool mIsSameProject = false;      // the tool's project is the one that is loaded here
    BankTag mLastHashedBank = 0;
};
