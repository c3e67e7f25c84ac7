// Finished packets on their way to the tools that watch a runtime, and what these tools want to see. A tool that is too
// slow loses what has piled up.
#pragma once
#include "container/array.h"
#include "profile/profile_client.h"

namespace Monitoring
{
enum Subtype : uint8_t
{
    SwitchState,    // both ways: a subtype is switched on or off
    RuntimeFigures, // times, memory, listeners
    Hierarchy,      // what plays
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

    // Does a tool want such packets made?
    bool isRequested(Subtype subtype) const;
    // Dropped when no tool is there. Any thread but the mixer's.
    ZIRK_RESULT addData(OwnedPacket packet);
    // For a tool that has just come: nothing is switched on.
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
    struct Viewer
    {
        ProfileClient *client;
        uint32_t requested; // a bit for each subtype
    };

    Profile *mProfile = nullptr;
    OwnedCrit mLock; // for the queue and the viewers
    DynamicArray<Viewer> mViewers;
    PacketList mQueues[NumSubtypes]; // one that nobody may have yet holds up no other
    int mPending = 0;                // the queue whose turn it is
};
} // namespace Monitoring
