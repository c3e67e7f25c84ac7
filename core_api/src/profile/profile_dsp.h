// Shows tools the graph of units: a picture of it after a block, as soon as the one before has been sent. Tools switch
// units off and on through it.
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

    // The mixer, which holds the graph. Allocates nothing: where memory is short, the next update finds more.
    void prepareGraph(DSPI *head);

private:
    struct Node;
    struct Picture;
    struct Detail; // that updates put into words
    struct Step    // of the way down
    {
        DSPI *unit;
        DSPConnectionI *next; // input to follow
        bool isResting;       // in the second of the unit's two lists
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
    std::atomic<int> mState = EMPTY; // whose the rest is
    OwnedArray<uint8_t> mPacket;
    OwnedArray<Detail> mDetails; // of each node
    OwnedArray<Step> mPath;
    uint32_t mCapacity = 0;
    uint32_t mCount = 0;
    uint32_t mNumber = 0;   // of the picture
    uint32_t mLastTick = 0; // the mixer's block after which it was taken
    bool mShowsWindows = false;
    bool mIsFinished = false; // this picture
};
