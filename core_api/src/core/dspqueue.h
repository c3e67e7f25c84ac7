// How host threads change the running graph. They never touch the graph themselves: they append a command to this
// queue, and the mixer executes all commands, in their order, before its next block.
//
//     ZIRK_TRY(mSystem->post(SetActiveCmd{this, active}));
//
// What each command does is in system/dspqueue.cpp, above all classes that commands can change.
#pragma once
#include "zirk_common.h"

class DSPConnectionI;
class DSPEmulated;
class DSPFader;
class DSPI;
class DSPSource;
struct DSPClock;

enum DSPCommand : uint32_t
{
    DSP_CMD_ADD_INPUT,
    DSP_CMD_INSERT_CHAIN,
    DSP_CMD_DISCONNECT_CONNECTION,
    DSP_CMD_DISCONNECT,
    DSP_CMD_DISCONNECT_ALL,
    DSP_CMD_REMOVE_CHAIN,
    DSP_CMD_UNIT_EVENT,
    DSP_CMD_SET_MATRIX,
    DSP_CMD_REMOVE_MATRIX,
    DSP_CMD_SET_POSITION,
    DSP_CMD_SET_MIX,
    DSP_CMD_SET_ACTIVE,
    DSP_CMD_HOLD,
    DSP_CMD_SET_DELAY,
    DSP_CMD_SET_FADER_CLOCK,
    DSP_CMD_RESET,
    DSP_CMD_RESET_FADER,
    DSP_CMD_SET_PITCH,
    DSP_CMD_SET_WETDRY,
    DSP_CMD_REPLACE_SOURCE,
    DSP_CMD_REST,
    DSP_CMD_WAKE
};

// Stands in front of each command.
struct DSPQueueCmd
{
    uint32_t mId;   // DSPCommand
    uint32_t mSize; // bytes, this header included; a multiple of 8

    template <class Command> const Command &as() const { return *reinterpret_cast<const Command *>(this + 1); }
};

// The commands that wait, packed one after the other. Guarded by CRIT_DSP_QUEUE.
struct DSPQueue
{
    static constexpr uint32_t kSize = 65536;

    alignas(8) unsigned char mData[kSize];
    uint32_t mUsed = 0; // bytes
    bool mFlushing = false;
};

// `mInput` feeds `mUnit`.
struct AddInputCmd
{
    static constexpr DSPCommand kId = DSP_CMD_ADD_INPUT;
    DSPI *mUnit;
    DSPI *mInput;
    DSPConnectionI *mConnection;
    int mType; // ZIRK_DSPCONNECTION_TYPE
};

struct InsertChainCmd
{
    static constexpr DSPCommand kId = DSP_CMD_INSERT_CHAIN;
    DSPI *mHead;
    DSPI *mUnit;
    int mOldIndex; // -1 for a unit that is not in the chain yet
    int mNewIndex;
    int mCount; // units to move
};

struct DisconnectConnectionCmd
{
    static constexpr DSPCommand kId = DSP_CMD_DISCONNECT_CONNECTION;
    DSPConnectionI *mConnection;
};

struct DisconnectCmd
{
    static constexpr DSPCommand kId = DSP_CMD_DISCONNECT;
    DSPI *mUnit;
    DSPI *mInput;                // null: everything that the unit is connected to
    DSPConnectionI *mConnection; // null: the first connection that fits
    int mType;
};

struct DisconnectAllCmd
{
    static constexpr DSPCommand kId = DSP_CMD_DISCONNECT_ALL;
    DSPI *mUnit;
    bool mInputs;
    bool mOutputs;
    bool mFades;
    bool mRelease; // afterwards the update pass gets the unit and frees it
};

struct RemoveChainCmd
{
    static constexpr DSPCommand kId = DSP_CMD_REMOVE_CHAIN;
    DSPI *mTop;
    DSPI *mBottom;
};

// A unit's own command: it derives from this, and the unit's event callback gets its address with DSP_EVENT_COMMAND.
struct UnitEventCmd
{
    static constexpr DSPCommand kId = DSP_CMD_UNIT_EVENT;
    DSPI *mUnit;
};

struct SetMatrixCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SET_MATRIX;
    DSPConnectionI *mConnection;
    float *mMatrix; // mOutChannels rows of mInChannels gains; the mixer becomes their owner
    int16_t mInChannels;
    int16_t mOutChannels;
    uint32_t mRamp;
};

struct RemoveMatrixCmd
{
    static constexpr DSPCommand kId = DSP_CMD_REMOVE_MATRIX;
    DSPConnectionI *mConnection;
    float mVolume;
    uint32_t mRamp;
};

struct SetPositionCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SET_POSITION;
    DSPI *mUnit;
    uint64_t mPosition;
};

struct SetMixCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SET_MIX;
    DSPConnectionI *mConnection;
    float mVolume;
    uint32_t mRamp;
    bool mFromSilence;
};

struct SetActiveCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SET_ACTIVE;
    DSPI *mUnit;
    bool mActive;
};

struct HoldCmd
{
    static constexpr DSPCommand kId = DSP_CMD_HOLD;
    DSPI *mHead;
    bool mHeld;
};

struct SetDelayCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SET_DELAY;
    DSPI *mUnit;
    uint64_t mStart;
    uint64_t mEnd;
    bool mStopAtEnd;
};

struct SetFaderClockCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SET_FADER_CLOCK;
    DSPFader *mFader;
    DSPClock *mClock;
};

struct ResetCmd
{
    static constexpr DSPCommand kId = DSP_CMD_RESET;
    DSPI *mUnit;
    bool mIsHosts;
};

struct ResetFaderCmd
{
    static constexpr DSPCommand kId = DSP_CMD_RESET_FADER;
    DSPFader *mFader;
};

struct SetPitchCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SET_PITCH;
    DSPI *mUnit;
    float mPitch;
};

struct SetWetDryCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SET_WETDRY;
    DSPI *mUnit;
    float mPreWet;
    float mPostWet;
    float mDry;
};

struct ReplaceSourceCmd
{
    static constexpr DSPCommand kId = DSP_CMD_REPLACE_SOURCE;
    DSPSource *mOld;
    DSPSource *mNew;
    bool mActive;
};

// The branch of a virtual voice, from `mSource` to `mHead`, is silent: see RestingVoices.
struct RestCmd
{
    static constexpr DSPCommand kId = DSP_CMD_REST;
    DSPEmulated *mSource;
    DSPFader *mHead;
};

struct WakeCmd
{
    static constexpr DSPCommand kId = DSP_CMD_WAKE;
    DSPI *mUnit;
};
