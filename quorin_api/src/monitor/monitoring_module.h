// Queues packets for the tools that watch a runtime, and notes which kinds each tool has requested. If the tools are
// too slow, the queued packets are dropped.
#pragma once
#include "container/array.h"
#include "profile/profile_client.h"

namespace Monitoring
{
enum Subtype : uint8_t
{
    SwitchState,       // both ways: a subtype is switched on or off
    RuntimeStatistics, // times, memory, listeners
    PlayingObjects,    // what plays
    Unused,
    CapturedOutput, // the mix
    CapturedCommands,
    Meters, // levels and costs
    NumSubtypes
};
constexpr uint8_t kPacketVersion = 3;

class Module final : public ProfileModule
{
public:
    ZIRK_RESULT init(Profile *profile);

    // True if a tool has requested this kind of packets.
    bool isRequested(Subtype subtype) const;
    // Queues a packet, or drops it if no tool is connected. Any thread may call this, except for the mixer's.
    ZIRK_RESULT addData(OwnedPacket packet);
    // Tells a tool that has just connected that no kind of packets is switched on.
    void announceState();
    void clearQueue();

    uint8_t getDataType() const override { return ZIRK_PROFILE_DATATYPE_MONITORING; }
    ProfileDataType getPendingDataType() override;
    bool hasQueue() const override { return true; }
    ZIRK_RESULT writePackets(ProfilePacketWriter &writer) override;
    ZIRK_RESULT readPacket(const ProfilePacketHeader *packet, ProfileClient *client) override;
    ZIRK_RESULT clientConnected(ProfileClient *client) override;
    ZIRK_RESULT clientDisconnected(ProfileClient *client) override;

private:
    struct Tool
    {
        ProfileClient *client;
        uint32_t requested; // a bit for each subtype
    };

    Profile *mProfile = nullptr;
    OwnedCrit mLock; // guards the queues and the viewers
    DynamicArray<Tool> mConnectedTools;
    PacketList mQueues[NumSubtypes]; // one for each subtype: a packet that isn't due yet delays no other kind
    int mPendingQueue = 0;           // the queue from which the next packet is sent
};
} // namespace Monitoring
