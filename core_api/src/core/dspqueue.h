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

// The types of commands. Each one has a struct below.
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

    // Returns the command that follows this header.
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

// Removes one connection, if it still exists.
struct DisconnectConnectionCmd
{
    static constexpr DSPCommand kId = DSP_CMD_DISCONNECT_CONNECTION;
    DSPConnectionI *mConnection;
};

// Disconnects a unit from one of its inputs, or from all other units.
struct DisconnectCmd
{
    static constexpr DSPCommand kId = DSP_CMD_DISCONNECT;
    DSPI *mUnit;
    DSPI *mInput;                // null: all inputs and outputs of the unit
    DSPConnectionI *mConnection; // null: the first connection between the two units
    int mType; // only connections of this ZIRK_DSPCONNECTION_TYPE; ZIRK_DSPCONNECTION_TYPE_MAX: any type
};

// Disconnects a unit from all its inputs, from all its outputs, or from both.
struct DisconnectAllCmd
{
    static constexpr DSPCommand kId = DSP_CMD_DISCONNECT_ALL;
    DSPI *mUnit;
    bool mDisconnectsInputs;
    bool mDisconnectsOutputs;
    bool mFadesOut;   // the sound of the cut connections gets a short fade-out, so that it does not end with a click
    bool mIsReleased; // the host has released the unit, so the next System::update frees it
};

// Removes the units from `mTop` down to `mBottom` from their DSP chain, including these two.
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

// Sets the mix matrix of a connection.
struct SetMatrixCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SET_MATRIX;
    DSPConnectionI *mConnection;
    float *mMatrix; // mOutChannels rows of mInChannels gains; the mixer takes ownership
    int16_t mInChannels;
    int16_t mOutChannels;
    uint32_t mRamp; // samples; 0: no ramp
};

// Removes the mix matrix of a connection. The connection then has the default gains, times `mVolume`.
struct RemoveMatrixCmd
{
    static constexpr DSPCommand kId = DSP_CMD_REMOVE_MATRIX;
    DSPConnectionI *mConnection;
    float mVolume;
    uint32_t mRamp; // samples; 0: no ramp
};

// Makes a unit seek.
struct SetPositionCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SET_POSITION;
    DSPI *mUnit;
    uint64_t mPosition; // frames, as 32.32 fixed point
};

// Sets the volume of a connection.
struct SetMixCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SET_MIX;
    DSPConnectionI *mConnection;
    float mVolume;
    uint32_t mRamp;    // samples; 0: no ramp
    bool mFromSilence; // the ramp starts at 0, not at the current volume
};

// Turns a unit on or off.
struct SetActiveCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SET_ACTIVE;
    DSPI *mUnit;
    bool mActive;
};

// Stops or restarts the clock of the group whose DSP chain has the head `mHead`: see DSPI::setClockStopped.
struct SetClockStoppedCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SET_CLOCK_STOPPED;
    DSPI *mHead;
    bool mIsStopped;
};

// Sets when a unit is heard: see DSPI::setDelay.
struct SetDelayCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SET_DELAY;
    DSPI *mUnit;
    uint64_t mStart; // on the clock of the unit that it feeds; 0: no delay
    uint64_t mEnd;   // on the same clock; 0: never
    bool mStopAtEnd; // whether the channel stops at `mEnd`
};

// Sets the clock on which the fade points of a fader are set: see DSPFader::setClockSource.
struct SetFaderClockCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SET_FADER_CLOCK;
    DSPFader *mFader;
    DSPClock *mClock;
};

// Clears the state of a unit, such as the tail of an effect.
struct ResetCmd
{
    static constexpr DSPCommand kId = DSP_CMD_RESET;
    DSPI *mUnit;
    bool mIsFromHost; // if true, a playing sound fades out and in again, so that the reset does not click
};

// Resets the fader of a channel before the channel plays its next sound: see FaderReset::PlaySettings.
struct ResetFaderCmd
{
    static constexpr DSPCommand kId = DSP_CMD_RESET_FADER;
    DSPFader *mFader;
};

// Sets the speed of the clock of a unit and of all units below.
struct SetPitchCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SET_PITCH;
    DSPI *mUnit;
    float mPitch; // 1 is normal, 0 stops the clocks
};

// Sets the three gains of an effect.
struct SetWetDryCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SET_WETDRY;
    DSPI *mUnit;
    float mPreWet;  // gain of the effect's input
    float mPostWet; // gain of the effect's output
    float mDry;     // gain of the unprocessed signal, which is added to the output
};

// Puts the source `mNew` in the place of `mOld` in the DSP graph.
struct ReplaceSourceCmd
{
    static constexpr DSPCommand kId = DSP_CMD_REPLACE_SOURCE;
    DSPSource *mOld;
    DSPSource *mNew;
    bool mActive; // whether `mNew` plays
};

// Lets the mixer skip the silent units of a virtual voice, from `mSource` to `mHead`: see SleepingVoices.
struct SleepCmd
{
    static constexpr DSPCommand kId = DSP_CMD_SLEEP;
    DSPEmulated *mSource;
    DSPFader *mHead;
};

// Wakes the sleeping voice to which the unit belongs: the mixer runs the units of that voice again.
struct WakeCmd
{
    static constexpr DSPCommand kId = DSP_CMD_WAKE;
    DSPI *mUnit;
};
