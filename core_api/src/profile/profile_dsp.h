// Shows the graph of DSP units to tools. After a mixer block, the mixer thread takes a snapshot of the graph. The next
// System::update sends this snapshot to the tools, and only then the mixer takes the next one. Tools can also activate
// and bypass units.
#pragma once
#include "container/intrusivelist.h"
#include "profile/profile.h"
#include "runtime/memory.h"

class DSPConnectionI;
class DSPI;
class SystemCore;

class ProfileDsp final : public ProfileModule
{
public:
    static ZIRK_RESULT create(Profile *profile, SystemCore *system, ProfileDsp **module);
    explicit ProfileDsp(SystemCore *system) : mSystem(system) {}
    ZIRK_RESULT release() override;

    uint8_t getDataType() const override { return ZIRK_PROFILE_DATATYPE_DSP; }
    ProfileDataType getPendingDataType() override;
    ZIRK_RESULT writePackets(ProfilePacketWriter &writer) override;
    ZIRK_RESULT readPacket(const ProfilePacketHeader *packet, ProfileClient *client) override;
    ZIRK_RESULT clientStartRequestingDataAsync(ProfileClient *, ProfileDataType) override;
    ZIRK_RESULT clientStopRequestingDataAsync(ProfileClient *, ProfileDataType) override;

    // Takes a snapshot if a tool wants one and has got the last one. So the tool's interval also limits how often the
    // mixer does this work, which takes 0.1 to 0.3 ms for 3000 units. The mixer calls this function after each block,
    // while it holds the lock of the graph. `head` is the last unit of the graph, whose output the device plays. This
    // function never allocates memory: when the buffers are too small, the next update enlarges them.
    void prepareGraph(DSPI *head);

private:
    struct Node;
    struct GraphSnapshot;
    struct RawValues; // values that finishSnapshot() converts
    struct Step       // a unit on the path from the head of the graph to the current unit
    {
        DSPI *unit;
        DSPConnectionI *nextInput; // the next input of the unit to visit; null at the end of the list
        bool visitsSleepingInputs; // `nextInput` comes from the list of virtual voices that the mixer skips now
    };
    enum State : int
    {
        EMPTY,    // the mixer may take a snapshot
        READY,    // the next update may send the snapshot
        TOO_SMALL // the next update must enlarge the buffers
    };

    ZIRK_RESULT allocateBuffers(uint32_t nodeCount); // a node describes one unit
    // Adds a node for the unit. `connection` leads from the unit to the node above; null for the head. Returns false
    // when the buffers are too small.
    bool addNode(DSPI *unit, const DSPConnectionI *connection, uint32_t currentTick);
    bool addGraph(DSPI *head);
    void finishSnapshot();

    SystemCore *const mSystem;
    std::atomic<int> mViewers = 0;    // number of tools that want snapshots
    std::atomic<int> mState = EMPTY;  // in EMPTY, only the mixer uses the following fields; otherwise only updates do
    OwnedArray<uint8_t> mPacket;      // the snapshot, as it is sent
    OwnedArray<RawValues> mRawValues; // one for each node
    OwnedArray<Step> mPath;
    uint32_t mNodeCapacity = 0;    // number of nodes that the buffers have room for
    uint32_t mNodeCount = 0;       // number of nodes in the snapshot
    uint32_t mSnapshotNumber = 0;  // number of the last snapshot; 0 before the first one
    bool mNamesShowDelays = false; // a tool wants to see when each unit starts and ends, after the unit's name
    bool mIsFinished = false;      // finishSnapshot() was called for this snapshot
};
