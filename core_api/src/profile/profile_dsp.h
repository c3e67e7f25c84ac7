// Shows the graph of DSP units to tools. After a mixer block, the module takes a picture of the graph: a snapshot for
// the tools. The next picture is taken once the last one was sent. Tools can also activate and bypass units.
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

    // Called by the mixer, which has locked the graph. Takes a picture when a tool wants one. Allocates nothing: when
    // the buffers are too small, the next update enlarges them.
    void prepareGraph(DSPI *head);

private:
    struct Node;
    struct Picture;
    struct Detail; // values that finishPicture() converts
    struct Step    // a unit on the path from the head to the present one
    {
        DSPI *unit;
        DSPConnectionI *next; // the next input to visit
        bool isResting;       // `next` is one of the unit's resting inputs
    };
    enum State : int
    {
        EMPTY,    // the mixer may take a picture
        READY,    // updates may send it
        TOO_SMALL // updates must make room
    };

    ZIRK_RESULT makeRoom(uint32_t nodes);
    bool addNode(DSPI *unit, const DSPConnectionI *connection, uint32_t tick);
    bool walk(DSPI *head);
    void finishPicture();

    SystemCore *const mSystem;
    std::atomic<int> mViewers = 0;
    std::atomic<int> mState = EMPTY; // tells whether the mixer or the updates may use the fields below
    OwnedArray<uint8_t> mPacket;
    OwnedArray<Detail> mDetails; // one for each node
    OwnedArray<Step> mPath;
    uint32_t mCapacity = 0;
    uint32_t mCount = 0;
    uint32_t mPictureNumber = 0;
    uint32_t mLastTick = 0; // mixer block after which the last picture was taken
    bool mShowsDelays = false;
    bool mIsFinished = false; // finishPicture() was called for this picture
};
