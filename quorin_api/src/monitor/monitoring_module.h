// Queues packets for the tools that are connected to a runtime, and stores which kinds of packets each tool has
// requested. If the tools read too slowly, all queued packets are dropped.
#pragma once
#include "container/array.h"
#include "profile/profile_client.h"

namespace Monitoring
{
enum Subtype : uint8_t // kinds of packets
{
    // From a tool: requests a subtype, or cancels the request. To a tool: whether a subtype is switched on.
    SwitchState,
    RuntimeStatistics, // of the whole runtime: processor time, memory, listeners
    PlayingObjects,    // events, instances, buses
    Unused,
    CapturedOutput,   // the final mix
    CapturedCommands, // the host's calls
    Meters,           // of each bus, event and effect: levels, processor time, memory
    NumSubtypes
};
constexpr uint8_t kPacketVersion = 3; // in the header of each packet

class Module final : public ProfileModule
{
public:
    ZIRK_RESULT init(Profile *profile);

    // Returns whether any tool has requested this kind of packets.
    bool isRequested(Subtype subtype) const;
    // Queues a packet, or deletes it if no tool is connected. Any thread may call this function, except for the mixer
    // thread.
    ZIRK_RESULT addData(OwnedPacket packet);
    // Tells a new tool that all kinds of packets are still switched off.
    void announceState();
    void clearQueue(); // deletes all queued packets

    uint8_t getDataType() const override { return ZIRK_PROFILE_DATATYPE_MONITORING; }
    ProfileDataType getPendingDataType() override; // returns the type of the next packet to send
    bool hasQueue() const override { return true; }
    ZIRK_RESULT writePackets(ProfilePacketWriter &writer) override;
    ZIRK_RESULT readPacket(const ProfilePacketHeader *packet, ProfileClient *client) override;
    ZIRK_RESULT clientConnected(ProfileClient *client) override;
    ZIRK_RESULT clientDisconnected(ProfileClient *client) override;

private:
    struct Tool
    {
        ProfileClient *client;
        uint32_t requestedSubtypes; // bit N is set if the tool has requested the subtype N
    };

    Profile *mProfile = nullptr;
    OwnedCrit mLock; // guards the queues and mConnectedTools
    DynamicArray<Tool> mConnectedTools;
    // One queue for each subtype. A tool can set a minimum time between two packets of the same subtype. While a packet
    // waits for that time, packets of other subtypes can be sent.
    PacketList mQueues[NumSubtypes];
    int mNextQueue = 0; // index of the queue from which writePackets sends the next packet
};
} // namespace Monitoring
