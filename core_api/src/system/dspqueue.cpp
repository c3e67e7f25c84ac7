// Threads of the host never change the DSP graph while the mixer runs. They post commands, and the mixer executes these
// before its next block. This file posts and executes the commands. core/dspqueue.h explains each command and its
// fields. This file is not in core, because the commands change objects of other folders.
#include "core/dspqueue.h"

#include "core/systemcore.h"
#include "core/systemobjects.h"
#include "dsp/connectionpool.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/dsp_emulated.h"
#include "dsp/dsp_fader.h"
#include "dsp/dsp_source.h"

#include <cstring>

// Appends a command to the queue. `payload` is the struct of the command.
ZIRK_RESULT SystemCore::postDSPQueueCmd(DSPCommand id, const void *payload, uint32_t payloadSize)
{
    const uint32_t size = (sizeof(DSPQueueCmd) + payloadSize + 7) & ~7u;
    ZIRK_TRY(enterCrit(CRIT_DSP_QUEUE));
    ZIRK_RESULT result = ZIRK_OK;
    if (mDSPQueue.mUsed + size > DSPQueue::kSize)
        result = flushDSPQueueCmd(true);
    if (result == ZIRK_OK && mDSPQueue.mUsed + size > DSPQueue::kSize)
        result = ZIRK_ERR_NO_MEMORY; // the queue is being executed, and can only be emptied after its last command
    if (result == ZIRK_OK)
    {
        auto *command = new (mDSPQueue.mData + mDSPQueue.mUsed) DSPQueueCmd{id, size};
        std::memcpy(command + 1, payload, payloadSize);
        mDSPQueue.mUsed += size;
    }
    leaveCrit(CRIT_DSP_QUEUE);
    return result;
}

// --- The functions that execute the commands. When a command is executed, its connection may already have been freed.
// So most functions first check in gSystemObjects whether the connection still exists. `mJob` contains the flags of a
// unit. A flag DSP_..._QUEUED is set while a command of this kind waits for its execution.

static void run(SystemCore *system, const AddInputCmd &command)
{
    const auto type = ZIRK_DSPCONNECTION_TYPE(command.mType);
    if (command.mUnit->addInputInternal(command.mInput, nullptr, type, command.mConnection) != ZIRK_OK)
        system->mConnectionPool->free(command.mConnection, true);
}

static void run(SystemCore *, const InsertChainCmd &command)
{
    // Inserts mCount units, from mUnit downwards, into the chain of a channel or group, or moves them inside the chain.
    command.mHead->addInputChainAtInternal(command.mUnit, command.mOldIndex, command.mNewIndex, command.mCount);
}

static void run(SystemCore *, const DisconnectConnectionCmd &command)
{
    DSPConnectionI *connection = command.mConnection;
    if (gSystemObjects<DSPConnectionI>.contains(connection) && connection->mOutputUnit)
        connection->mOutputUnit->disconnectFromInternal(connection->mInputUnit, connection, true);
}

static void run(SystemCore *, const DisconnectCmd &command)
{
    if (!command.mConnection || gSystemObjects<DSPConnectionI>.contains(command.mConnection))
        command.mUnit->disconnectFromInternal(command.mInput, command.mConnection, true,
                                              ZIRK_DSPCONNECTION_TYPE(command.mType));
    (command.mInput ? command.mInput : command.mUnit)->mJob.set(DSP_DISCONNECT_QUEUED, false);
}

static void run(SystemCore *system, const DisconnectAllCmd &command)
{
    DSPI *unit = command.mUnit;
    unit->disconnectAllInternal(command.mDisconnectsInputs, command.mDisconnectsOutputs, command.mFadesOut);
    if (!command.mIsReleased)
        return;
    unit->callEvent(DSP_EVENT_MIXER_RELEASE);
    unit->releaseBuffers();
    SystemCrit lock(system, CRIT_DSP_RELEASE);
    system->mDSPReleaseList.pushBack(unit);
}

static void run(SystemCore *, const RemoveChainCmd &command)
{
    // Removes the units from mTop down to mBottom from their chain, mBottom included.
    command.mTop->removeToInclusiveInternal(command.mBottom);
}

static void run(SystemCore *, const UnitEventCmd &command)
{
    command.mUnit->callEvent(DSP_EVENT_COMMAND, const_cast<UnitEventCmd *>(&command));
}

static void run(SystemCore *system, const SetMatrixCmd &command)
{
    if (gSystemObjects<DSPConnectionI>.contains(command.mConnection))
        return command.mConnection->setMatrixInternal(command);
    system->mDSPLevelsPool.free(command.mMatrix);
}

static void run(SystemCore *, const RemoveMatrixCmd &command)
{
    if (gSystemObjects<DSPConnectionI>.contains(command.mConnection))
        command.mConnection->removeMatrixInternal(command.mVolume, command.mRamp);
}

static void run(SystemCore *, const SetPositionCmd &command)
{
    command.mUnit->setPositionInternal(command.mPosition);
    command.mUnit->mJob.set(DSP_POSITION_QUEUED, false);
}

static void run(SystemCore *, const SetMixCmd &command)
{
    if (gSystemObjects<DSPConnectionI>.contains(command.mConnection))
        command.mConnection->setMixInternal(command.mRamp, command.mFromSilence, command.mVolume);
}

static void run(SystemCore *, const SetActiveCmd &command)
{
    command.mUnit->setActiveInternal(command.mActive);
}

static void run(SystemCore *, const SetClockStoppedCmd &command)
{
    command.mHead->setClockStoppedInternal(command.mIsStopped);
}

static void run(SystemCore *, const SetDelayCmd &command)
{
    command.mUnit->setDelayInternal(command.mStart, command.mEnd, command.mStopAtEnd);
}

static void run(SystemCore *, const SetFaderClockCmd &command)
{
    command.mFader->mClockSource = command.mClock;
}

static void run(SystemCore *, const ResetCmd &command)
{
    command.mUnit->resetInternal(command.mIsFromHost);
}

static void run(SystemCore *, const ResetFaderCmd &command)
{
    command.mFader->resetInternal(FaderReset::PlaySettings);
}

static void run(SystemCore *, const SetPitchCmd &command)
{
    command.mUnit->setPitch(command.mPitch, false);
}

static void run(SystemCore *, const SetWetDryCmd &command)
{
    command.mUnit->setWetDryMixInternal(command.mPreWet, command.mPostWet, command.mDry);
}

static void run(SystemCore *, const ReplaceSourceCmd &command)
{
    command.mOld->replaceInput(command.mNew, command.mActive); // mNew takes the place of mOld in the graph
    command.mNew->mJob.set(DSP_REPLACE_QUEUED, false);
}

static void run(SystemCore *system, const SleepCmd &command)
{
    system->mSleepingVoices->putToSleep(*command.mSource, *command.mHead);
}

static void run(SystemCore *, const WakeCmd &command)
{
    command.mUnit->wakeAndMarkGraphChanged(); // also wakes the sleeping voice to which the unit belongs
}

// Calls the run() function for the type of `command`: the type whose kId is equal to mId.
template <class... Commands> static void execute(SystemCore *system, const DSPQueueCmd &command)
{
    (void)((command.mId == Commands::kId && (run(system, command.as<Commands>()), true)) || ...);
}

ZIRK_RESULT SystemCore::flushDSPQueueCmd(bool takeGraphLock)
{
    ZIRK_TRY(enterCrit(CRIT_DSP_QUEUE));
    if (!mDSPQueue.mFlushing && mDSPQueue.mUsed)
    {
        SystemCrit graph(this, CRIT_DSP_GRAPH, takeGraphLock);
        mDSPQueue.mFlushing = true;
        for (uint32_t offset = 0; offset < mDSPQueue.mUsed;) // mUsed may grow: a command may post further commands
        {
            const auto &command = *reinterpret_cast<const DSPQueueCmd *>(mDSPQueue.mData + offset);
            offset += command.mSize;
            execute<AddInputCmd, InsertChainCmd, DisconnectConnectionCmd, DisconnectCmd, DisconnectAllCmd,
                    RemoveChainCmd, UnitEventCmd, SetMatrixCmd, RemoveMatrixCmd, SetPositionCmd, SetMixCmd,
                    SetActiveCmd, SetClockStoppedCmd, SetDelayCmd, SetFaderClockCmd, ResetCmd, ResetFaderCmd,
                    SetPitchCmd, SetWetDryCmd, ReplaceSourceCmd, SleepCmd, WakeCmd>(this, command);
        }
        mDSPQueue.mUsed = 0;
        mDSPQueue.mFlushing = false;
    }
    return leaveCrit(CRIT_DSP_QUEUE);
}

ZIRK_RESULT SystemCore::flushDSPReleaseList()
{
    for (;;)
    {
        SystemCrit lock(this, CRIT_DSP_RELEASE);
        DSPI *unit = mDSPReleaseList.first();
        if (!unit)
            return ZIRK_OK;
        mDSPReleaseList.unlink(unit);
        lock.leave(); // because the callbacks of the unit must run without the lock
        ZIRK_TRY(unit->releaseInternal());
    }
}
