// Host threads never change the running DSP graph themselves. They append commands to this queue, and the mixer
// executes them in order before its next block.
//
//     ZIRK_TRY(mSystem->post(SetActiveCmd{this, active}));
//
// The code that executes the commands is in system/dspqueue.cpp, because it needs classes of many folders.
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
    DSP_CMD_SET_CLOCK_STOPPED,
    DSP_CMD_SET_DELAY,
    DSP_CMD_SET_FADER_CLOCK,
    DSP_CMD_RESET,
    DSP_CMD_RESET_FADER,
    DSP_CMD_SET_PITCH,
    DSP_CMD_SET_WETDRY,
    DSP_CMD_REPLACE_SOURCE,
    DSP_CMD_SLEEP,
    DSP_CMD_WAKE
};

// The header in front of each command in the queue.
struct DSPQueueCmd
{
    uint32_t mId;   // DSPCommand
    uint32_t mSize; // bytes, this header included; a multiple of 8

    template <class Command> const Command &as() const { return *reinterpret_cast<const Command *>(this + 1); }
};

// The waiting commands, one directly after the other. Guarded by CRIT_DSP_QUEUE.
struct DSPQueue
{
    static constexpr uint32_t kSize = 65536;

    alignas(8) unsigned char mData[kSize];
    uint32_t mUsed = 0;     // bytes
    bool mFlushing = false; // the commands are being executed
};

// Makes `mInput` an input of `mUnit`.
struct AddInputCmd
{
    static constexpr DSPCommand kId = DSP_CMD_ADD_INPUT;
    DSPI *mUnit;
    DSPI *mInput;
    DSPConnectionI *mConnection;
    int mType; // ZIRK_DSPCONNECTION_TYPE
};

// Adds `mCount` units, from `mUnit` downwards, to the DSP chain of a channel or group, or moves them inside the chain.
// The indices are those of `mUnit` in the chain: `mHead` has index 0.
struct InsertChainCmd
{
    static constexpr DSPCommand kId = DSP_CMD_INSERT_CHAIN;
    DSPI *mHead;
    DSPI *mUnit;
    int mOldIndex; // -1 for a unit that is not in the chain yet
    int mNewIndex;
    int mCount;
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
    DSPI *mInput;                // null: all inputs and outputs of the unit
    DSPConnectionI *mConnection; // null: the first connection between the two units
    int mType;
};

struct DisconnectAllCmd
{
    static constexpr DSPCommand kId = DSP_CMD_DISCONNECT_ALL;
    DSPI *mUnit;
    bool mDisconnectsInputs;
    bool mDisconnectsOutputs;
    bool mFadesOut;
    bool mIsReleased; // the host has released the unit, so the next update pass frees it
};

// Removes the units from `mTop` to `mBottom` from their DSP chain.
struct RemoveChainCmd
{
    static constexpr DSPCommand kId = DSP_CMD_REMOVE_CHAIN;
    DSPI *mTop;
    DSPI *mBottom;
};

// The base of commands that only one type of unit knows. The mixer passes the command to the unit's event callback, as
// DSP_EVENT_COMMAND.
struct UnitEventCmd
{
    static constexpr DSPCommand kId = DSP_CMD_UNIT_EVENT;
    DSPI *mUnit;
};

struct SetMatrixCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SET_MATRIX;
    DSPConnectionI *mConnection;
    float *mMatrix; // mOutChannels rows of mInChannels gains; the mixer takes ownership
    int16_t mInChannels;
    int16_t mOutChannels;
    uint32_t mRamp; // samples; 0: no ramp
};

// Resets a connection to its default gains.
struct RemoveMatrixCmd
{
    static constexpr DSPCommand kId = DSP_CMD_REMOVE_MATRIX;
    DSPConnectionI *mConnection;
    float mVolume;
    uint32_t mRamp; // samples; 0: no ramp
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
    uint32_t mRamp; // samples; 0: no ramp
    bool mFromSilence;
};

struct SetActiveCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SET_ACTIVE;
    DSPI *mUnit;
    bool mActive;
};

// Stops or restarts the clock of a group, from the head of its DSP chain: see DSPI::setClockStopped.
struct SetClockStoppedCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SET_CLOCK_STOPPED;
    DSPI *mHead;
    bool mIsStopped;
};

struct SetDelayCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SET_DELAY;
    DSPI *mUnit;
    uint64_t mStart;
    uint64_t mEnd;
    bool mStopAtEnd;
};

// Sets the clock on which the fade points of a fader are set: see DSPFader::setQueuedValue.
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
    bool mIsFromHost;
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

// Lets the mixer skip the silent units of a virtual voice, from `mSource` to `mHead`: see SleepingVoices.
struct SleepCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SLEEP;
    DSPEmulated *mSource;
    DSPFader *mHead;
};

// Wakes a sleeping voice, to which the unit belongs: the mixer runs its units again.
struct WakeCmd
{
    static constexpr DSPCommand kId = DSP_CMD_WAKE;
    DSPI *mUnit;
};
