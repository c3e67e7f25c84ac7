// How units are connected. The words chain, head, bus, tree, above and below are explained in dspi.h. A unit's mJob (a
// DSPJob) contains its clock, its flags and its inputs.
//
// Before a connection is cut or moved, fadeOutInput() is called. Then the sound that the connection carried fades out
// in the unit that it fed. If the sound continues through another connection, it fades in there at the same time: see
// dspi_declick.cpp.
#include "core/systemobjects.h"
#include "dsp/dspi.h"

#include "dsp/connectionpool.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/dsp_fader.h"
#include "runtime/give.h"
#include "runtime/member.h"

constexpr int kMaxInputs = INT16_MAX;

// --- Neighbours of a unit.

// Returns the first of the connections that is in the tree; null if none is.
static DSPConnectionI *firstInTree(const auto &connections)
{
    for (DSPConnectionI *connection : connections)
        if (connection->isInTree())
            return connection;
    return nullptr;
}

// Returns how many of the connections are in the tree.
static int countInTree(const auto &connections)
{
    int count = 0;
    for (const DSPConnectionI *connection : connections)
        count += connection->isInTree();
    return count;
}

DSPI *unitBelowInTree(const DSPI *unit)
{
    const DSPConnectionI *connection = firstInTree(unit->mJob.mInputs);
    return connection ? connection->mInputUnit : nullptr;
}

DSPI *unitBelowInChain(const DSPI *unit)
{
    // The units that feed a bus are in other chains.
    return unit->mJob.is(DSP_BUS) ? nullptr : unitBelowInTree(unit);
}

[[gnu::hot]] const DSPConnectionI *outputInTree(const DSPI *unit)
{
    for (const DSPConnectionI *output : unit->mOutputs)
        if (output->isInTree() && output->isStandard()) // standard: neither a send nor a sidechain
            return output;
    return nullptr;
}

[[gnu::hot]] const DSPI *unitAboveInTree(const DSPI *unit)
{
    const DSPConnectionI *const output = outputInTree(unit);
    return output ? output->mOutputUnit : nullptr;
}

bool TreeWalk::moveUp()
{
    const DSPI *const next = unitAboveInTree(mUnit);
    if (!next || next == mMarkedUnit)
        return false;
    mUnit = next;
    if (++mSteps == mStepsToNextMark)
    {
        mMarkedUnit = mUnit;
        mSteps = 0;
        mStepsToNextMark *= 2;
    }
    return true;
}

// When a voice wakes, its connection moves from mSleepingInputs to mInputs.
IntrusiveList<DSPConnectionI, InputConnections> &DSPI::wakeInputs()
{
    while (const DSPConnectionI *connection = mJob.mSleepingInputs.first())
        connection->mInputUnit->wakeAndMarkGraphChanged();
    return mJob.mInputs;
}

// Has the unit's clock been stopped since the last block in which the unit ran? If the clocks were stopped at a unit
// above, only that unit is marked. So the function also looks at the units above.
static bool wasClockStoppedHereOrAbove(const DSPI *unit)
{
    TreeWalk walk(unit);
    while (!walk->mJob.wasClockStopped())
        if (!walk.moveUp())
            return false;
    return true;
}

void DSPI::addOrRemoveInput(DSPConnectionI *connection, int change)
{
    wakeAndMarkGraphChanged();
    if (DSPI *input = connection->mInputUnit)
    {
        input->wakeAndMarkGraphChanged();
        input->mJob.mParent = nullptr; // set again when the mixer prepares its next block
        // While the clock of this unit is stopped, its inputs do not run. If such an input is disconnected, its own
        // clock counts as stopped. So its sound continues where it stopped as soon as it runs elsewhere.
        if (change < 0 && connection->isInTree() && wasClockStoppedHereOrAbove(this))
            input->mJob.markClockStopped();
    }
    mNumInputs += change;
    if (connection->mFlags & CONNECTION_SIDECHAIN)
        mNumSidechainInputs += change;
    connection->mOutputUnit = change > 0 ? this : nullptr;
    if (change > 0)
        mJob.mInputs.pushBack(connection);
    else
        mJob.mInputs.unlink(connection);
}

void DSPI::addOrRemoveOutput(DSPConnectionI *connection, int change)
{
    wakeAndMarkGraphChanged();
    mNumOutputs += change;
    if (connection->mFlags & CONNECTION_SIDECHAIN)
        mNumSidechainOutputs += change;
    if (connection->mFlags & CONNECTION_REVERB)
        mNumReverbOutputs += change;
    // Sends to reverbs are no extra outputs: whether such a send is audible depends on the groups above (see
    // ChannelI::feedsReverb).
    const bool hasSeveralOutputs = mNumOutputs - mNumReverbOutputs > 1;
    if (const bool hasExtraOutputs = hasSeveralOutputs || mNumSidechainOutputs; hasExtraOutputs != mHasExtraOutputs)
    {
        mHasExtraOutputs = hasExtraOutputs;
        if (mOwner) // the next update must check all channels: those that feed the unit may now need a real voice
            mSystem->mPlaying.queueAllChannels();
    }
    connection->mInputUnit = change > 0 ? this : nullptr;
    if (connection->isInTree() && connection->isStandard())
        mJob.set(DSP_IN_TREE, change > 0);
    if (change > 0)
        mOutputs.pushBack(connection);
    else
        mOutputs.unlink(connection);
    mJob.mParent = nullptr; // set again when the mixer prepares its next block
}

// Makes the connection carry the output of `input` instead of another unit's. The connection keeps its levels, and
// still feeds the same unit.
static void changeInputUnit(DSPConnectionI *connection, DSPI *input)
{
    connection->mOutputUnit->fadeOutInput(*connection);
    connection->mInputUnit->addOrRemoveOutput(connection, -1);
    input->addOrRemoveOutput(connection, 1);
}

// Makes the connection feed `output` instead of another unit. The connection keeps its levels and its source.
static ZIRK_RESULT changeOutputUnit(DSPConnectionI *connection, DSPI *output)
{
    ZIRK_ASSERT_TEXT(output->mNumInputs != kMaxInputs, "mNumInputs != 32767", ZIRK_ERR_BAD_ARGUMENT);
    connection->mOutputUnit->fadeOutInput(*connection);
    connection->mOutputUnit->addOrRemoveInput(connection, -1);
    output->addOrRemoveInput(connection, 1);
    return ZIRK_OK;
}

// If `from` is the bus of a group, makes `to` the bus instead.
static void moveBusFlag(DSPI *from, DSPI *to)
{
    if (!from->mJob.is(DSP_BUS))
        return;
    from->mJob.set(DSP_BUS, false);
    to->mJob.set(DSP_BUS);
}

// The head of a group's chain stores whether the clock of the group is stopped. When the chain gets a new head, moves
// this state from the old head (`from`) to the new one (`to`).
static void moveClockStop(DSPClock &from, DSPClock &to)
{
    to.mStopsClock |= std::exchange(from.mStopsClock, false);
    if (from.wasClockStopped())
        to.markClockStopped();
}

// --- Connecting.

// Checks that `input` has an output, and that this unit has an input. `function` is the caller's name for the log.
ZIRK_RESULT DSPI::checkConnectable(const DSPI *input, const char *function) const
{
    if (isGenerator())
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "DSPI", function,
                 "ERROR - Tried to connect a unit (%s) to a unit with 0 input buffers (%s)\n", input->name(), name());
        return ZIRK_ERR_DSP_CONNECT;
    }
    const ZIRK_DSP_DESCRIPTION *description = input->mRegistration.mDescription;
    if (description && description->numoutputbuffers == 0)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "DSPI", function,
                 "ERROR - Tried to connect a unit (%s) with 0 output buffers to another unit (%s)\n", input->name(),
                 name());
        return ZIRK_ERR_DSP_CONNECT;
    }
    return ZIRK_OK;
}

// Checks the connection that a caller passes with ZIRK_DSPCONNECTION_TYPE_PREALLOCATED: it must not be in use yet.
static ZIRK_RESULT checkPreallocated(const DSPConnectionI *connection, const SystemCore *system)
{
    if (!connection)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "DSPI", "addInput",
                 "ERROR - No connection provided for ZIRK_DSPCONNECTION_TYPE_PREALLOCATED\n");
        return ZIRK_ERR_BAD_ARGUMENT;
    }
    ZIRK_REQUIRE(gSystemObjects<DSPConnectionI>.contains(connection), ZIRK_ERR_BAD_HANDLE);
    ZIRK_REQUIRE(connection->mSystem == system, ZIRK_ERR_BAD_ARGUMENT);
    if (!(connection->mFlags & CONNECTION_PREALLOCATED))
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "DSPI", "addInput",
                 "ERROR - Tried to reuse a DSPConnection that is already in use\n");
        return ZIRK_ERR_BAD_ARGUMENT;
    }
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::addInput(DSPI *input, DSPConnectionI **connection, ZIRK_DSPCONNECTION_TYPE type)
{
    DSPConnectionI *added = type == ZIRK_DSPCONNECTION_TYPE_PREALLOCATED && connection ? *connection : nullptr;
    ZIRK_TRY(connect(input, &added, type, 0));
    give(connection, added);
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::addInputInTree(DSPI *input, DSPConnectionI **connection, ZIRK_DSPCONNECTION_TYPE type)
{
    return connect(input, connection, type, CONNECTION_TREE);
}

ZIRK_RESULT DSPI::addReverbSend(DSPI *input, DSPConnectionI **connection)
{
    return connect(input, connection, ZIRK_DSPCONNECTION_TYPE_SEND, CONNECTION_REVERB);
}

// Connects `input` to this unit. `flags` (DSPConnectionFlag) are set in the new connection. `connection` gets the new
// connection. For ZIRK_DSPCONNECTION_TYPE_PREALLOCATED, it already contains the connection to use.
ZIRK_RESULT DSPI::connect(DSPI *input, DSPConnectionI **connection, ZIRK_DSPCONNECTION_TYPE type, uint32_t flags)
{
    ZIRK_REQUIRE(input, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_TRY(checkConnectable(input, "addInput"));
    const bool isPreallocated = type == ZIRK_DSPCONNECTION_TYPE_PREALLOCATED;
    DSPConnectionI *added = isPreallocated && connection ? *connection : nullptr;
    if (isPreallocated)
        ZIRK_TRY(checkPreallocated(added, mSystem));
    else
        ZIRK_TRY(mSystem->mConnectionPool->alloc(&added, true));

    added->mFlags &= ~CONNECTION_PREALLOCATED;
    added->mFlags |= flags;
    added->setType(type); // the host may call getType() before the mixer has executed the command
    const ZIRK_RESULT result = inGraph() && input->inGraph() ? mSystem->post(AddInputCmd{this, input, added, type})
                                                             : addInputInternal(input, nullptr, type, added);
    if (result != ZIRK_OK)
    {
        if (isPreallocated)
            added->mFlags |= CONNECTION_PREALLOCATED;
        else
            mSystem->mConnectionPool->free(added, true);
    }
    ZIRK_TRY(result);
    give(connection, added);
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::addInputInternal(DSPI *input, DSPConnectionI **connection, ZIRK_DSPCONNECTION_TYPE type,
                                   DSPConnectionI *reuse)
{
    ZIRK_REQUIRE(input, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT_TEXT(mNumInputs != kMaxInputs, "mNumInputs != 32767", ZIRK_ERR_BAD_ARGUMENT);
    DSPConnectionI *added = reuse;
    if (!added)
        ZIRK_TRY(mSystem->mConnectionPool->alloc(&added, !inGraph())); // in the graph, the caller holds the lock
    added->setType(type);
    addOrRemoveInput(added, 1);
    input->addOrRemoveOutput(added, 1);
    give(connection, added);
    return ZIRK_OK;
}

// --- Disconnecting.

// Finds the connection to cut between two units. For the host, `wantedType` is ZIRK_DSPCONNECTION_TYPE_MAX: then the
// function returns the first connection of any type. The engine passes the exact type, because it must cut the
// connection that it has made itself, and not those that the host has added. If the host has replaced the engine's
// connection by one of its own, the function returns the host's connection.
static DSPConnectionI *findConnectionToCut(const DSPI *unit, const DSPI *input, ZIRK_DSPCONNECTION_TYPE wantedType)
{
    const bool acceptsAnyType = wantedType > ZIRK_DSPCONNECTION_TYPE_SEND_SIDECHAIN;
    DSPConnectionI *hostConnection = nullptr;
    // Searches the outputs of `input`, because `unit` may be a bus with thousands of inputs.
    for (DSPConnectionI *each : input->mOutputs)
    {
        if (each->mOutputUnit != unit || !(acceptsAnyType || each->type() == wantedType))
            continue;
        if (acceptsAnyType || each->isInTree())
            return each;
        if (!hostConnection)
            hostConnection = each;
    }
    return hostConnection;
}

ZIRK_RESULT DSPI::disconnectFrom(DSPI *input, DSPConnectionI *connection, ZIRK_DSPCONNECTION_TYPE type)
{
    if (!inGraph())
    {
        ZIRK_TRY(disconnectFromInternal(input, connection, true, type));
        return ZIRK_OK;
    }
    DSPJob &disconnectedUnit = input ? input->mJob : mJob;
    // The flag must be set before the command is posted, because the mixer clears it afterwards.
    disconnectedUnit.set(DSP_DISCONNECT_QUEUED);
    const ZIRK_RESULT result = mSystem->post(DisconnectCmd{this, input, connection, type});
    if (result != ZIRK_OK)
        disconnectedUnit.set(DSP_DISCONNECT_QUEUED, false);
    ZIRK_TRY(result);
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::disconnectFromInternal(DSPI *input, DSPConnectionI *connection, bool freesConnection,
                                         ZIRK_DSPCONNECTION_TYPE type)
{
    if (!input)
    {
        removeConnections(/*inputs*/ true, /*outputs*/ true, /*withFadeOut*/ true);
        return ZIRK_OK;
    }
    if (!mNumInputs || !input->mNumOutputs)
        return ZIRK_OK;
    input->wakeAndMarkGraphChanged();
    if (!connection)
        connection = findConnectionToCut(this, input, type);
    ZIRK_REQUIRE(connection && connection->mInputUnit == input && connection->mOutputUnit == this,
                 ZIRK_ERR_DSP_UNIT_MISSING);
    fadeOutInputThatMayMove(*connection); // `input` may already be connected to another unit, or may be soon
    removeConnection(connection, freesConnection);
    return ZIRK_OK;
}

void DSPI::removeConnection(DSPConnectionI *connection, bool freesConnection)
{
    connection->mOutputUnit->addOrRemoveInput(connection, -1);
    connection->mInputUnit->addOrRemoveOutput(connection, -1);
    if (freesConnection)
        mSystem->mConnectionPool->free(connection, !inGraph());
}

// Cuts all connections to the unit's inputs, to its outputs, or both. `withFadeOut`: their sound fades out.
void DSPI::removeConnections(bool inputs, bool outputs, bool withFadeOut)
{
    const auto removeFrom = [&](auto &connections)
    {
        while (DSPConnectionI *connection = connections.first())
        {
            if (withFadeOut)
                connection->mOutputUnit->fadeOutInputThatMayMove(*connection);
            removeConnection(connection, true);
        }
    };
    if (inputs)
        removeFrom(wakeInputs());
    if (outputs)
        removeFrom(mOutputs);
}

// The common part of disconnectAll() and disconnectWithoutFade().
ZIRK_RESULT DSPI::postDisconnectAll(bool inputs, bool outputs, bool withFadeOut)
{
    if (!inputs && !outputs)
        return ZIRK_OK;
    if (!inGraph())
        return disconnectAllInternal(inputs, outputs, withFadeOut);
    mJob.set(DSP_DISCONNECT_QUEUED);
    ZIRK_TRY(mSystem->post(DisconnectAllCmd{this, inputs, outputs, withFadeOut, false}));
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::disconnectAllInternal(bool inputs, bool outputs, bool withFadeOut)
{
    // Callers that want no fade-out stop a sound on its exact sample. But if only the tail of an effect was still
    // heard, for example of a reverb, the sound has already ended. The tail fades out, because it would end with a
    // click.
    withFadeOut |= hadOnlyEffectTail(mJob.mTick);
    if (!withFadeOut)
        clearSoundHistory(); // forgets the last output, so that nothing of it fades out
    removeConnections(inputs, outputs, withFadeOut);
    callEvent(DSP_EVENT_DISCONNECTED);
    mJob.set(DSP_DISCONNECT_QUEUED, false);
    return ZIRK_OK;
}

// --- Chains.

ZIRK_RESULT DSPI::addInputChainAt(DSPI *unit, int oldIndex, int newIndex, int count)
{
    ZIRK_REQUIRE(unit, ZIRK_ERR_BAD_ARGUMENT);
    if (oldIndex < 0) // a unit that is already in the chain needs no check
        ZIRK_TRY(checkConnectable(unit, "addInputChainAt"));
    if (!inGraph())
    {
        ZIRK_TRY(addInputChainAtInternal(unit, oldIndex, newIndex, count));
        return ZIRK_OK;
    }
    ZIRK_TRY(mSystem->post(InsertChainCmd{this, unit, oldIndex, newIndex, count}));
    return ZIRK_OK;
}

// Called for a unit that was inserted where a sound may already be playing. Sets the unit's last output to the sum of
// its inputs in the last block (`lastTick`), as if the unit had already been there and had not changed them.
ZIRK_RESULT DSPI::inheritLastOutput(uint32_t lastTick)
{
    clearSoundHistory();
    // The last output is replaced, and the new one was never mixed into a bus.
    mJob.mLastOutputFedBus = false;
    // The mixer will treat the inputs as new, and subtract their last frames from the declick frames. So the same
    // frames are added here, and the sound continues unchanged.
    for (DSPConnectionI *input : mJob.mInputs)
        if (input->isInTree() && input->mInputUnit->mLastOutput.mTick == lastTick)
            ZIRK_TRY(addDeclickFrames(input->applyGains(input->mInputUnit->mLastOutput, input->mMixedOutputChannels),
                                      lastTick));
    if (mHasDeclickFrames)
        mLastOutput = mDeclickFrames;
    // The sounds from connections that the host has added pass through this unit, too.
    for (const DSPConnectionI *input : mJob.mInputs)
        if (!input->isInTree() && !(input->mFlags & CONNECTION_SIDECHAIN) && input->wasMixedIn(lastTick) &&
            input->mInputUnit->mLastOutput.mTick == lastTick)
            ZIRK_TRY(mLastOutput.add(
                *mSystem, input->applyGains(input->mInputUnit->mLastOutput, input->mMixedOutputChannels), lastTick));
    mInputChannels = mLastOutput.mNumChannels;
    return ZIRK_OK;
}

// Returns the lowest of `count` units of a chain, counted from `unit` downwards, or the lowest unit of the chain if
// there are fewer below.
static DSPI *lowestUnit(DSPI *unit, int count)
{
    for (int i = 1; i < count; ++i)
    {
        DSPI *const next = unitBelowInTree(unit);
        if (!next || !next->mJob.is(DSP_IN_CHAIN))
            break;
        unit = next;
    }
    return unit;
}

ZIRK_RESULT DSPI::addInputChainAtInternal(DSPI *unit, int oldIndex, int newIndex, int count)
{
    DSPI *const bottom = lowestUnit(unit, count); // the lowest of the units that are inserted or moved
    if (count == 1 && (unit == this) != (oldIndex == 0))
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "DSPI", "addInputChainAtInternal",
                 "ERROR! Function was called on DSP (%s) with incorrect old index.\n", unit->name());
        return ZIRK_ERR_INTERNAL_FAULT;
    }
    // The head that the chain has without the moved units. `newIndex` counts from there.
    DSPI *const head = oldIndex == 0 ? unitBelowInTree(bottom) : this;
    ZIRK_REQUIRE(head && head != unit, ZIRK_ERR_DSP_UNIT_MISSING);
    DSPConnectionI *newConnection = nullptr;
    ZIRK_TRY(mSystem->mConnectionPool->alloc(&newConnection, !inGraph()));
    if (const ZIRK_RESULT result = unit->removeToInclusiveInternal(bottom); result != ZIRK_OK)
    {
        mSystem->mConnectionPool->free(newConnection, !inGraph());
        ZIRK_TRY(result);
    }

    newConnection->mFlags |= CONNECTION_TREE;
    DSPI *neighbour = head; // the unit whose clock the moved units take over
    if (newIndex <= 0)
        ZIRK_TRY(head->insertAbove(unit, bottom, newConnection));
    else
    {
        for (int i = 1; i < newIndex && unitBelowInTree(neighbour); ++i)
            neighbour = unitBelowInTree(neighbour);
        ZIRK_TRY(neighbour->insertBelow(unit, bottom, newConnection));
    }
    const bool isNew = oldIndex < 0;
    ZIRK_TRY(unit->startInChain(*head, *bottom, isNew));
    if (newIndex <= 0 && mSystem->mDSPJobList->mHead == head) // the unit whose output is the mix
        ZIRK_TRY(mSystem->mDSPJobList->setHead(unit));
    if (isNew || newIndex <= 0)
        unit->takeOverClock(neighbour->mJob, *bottom);
    return ZIRK_OK;
}

// This unit is the head of a chain. `newConnection` becomes the connection to this unit.
ZIRK_RESULT DSPI::insertAbove(DSPI *unit, DSPI *bottom, DSPConnectionI *newConnection)
{
    while (DSPConnectionI *output = firstInTree(mOutputs))
        changeInputUnit(output, unit);
    moveClockStop(mJob, unit->mJob);
    return bottom->addInputInternal(this, nullptr, ZIRK_DSPCONNECTION_TYPE_STANDARD, newConnection);
}

// `newConnection` becomes the connection to this unit.
ZIRK_RESULT DSPI::insertBelow(DSPI *unit, DSPI *bottom, DSPConnectionI *newConnection)
{
    while (DSPConnectionI *input = firstInTree(wakeInputs()))
        ZIRK_TRY(changeOutputUnit(input, bottom));
    ZIRK_TRY(addInputInternal(unit, nullptr, ZIRK_DSPCONNECTION_TYPE_STANDARD, newConnection));
    moveBusFlag(this, bottom);
    return ZIRK_OK;
}

// A sound may already be playing in the chain of `head`. `isNew`: the units were not in this chain before.
ZIRK_RESULT DSPI::startInChain(const DSPI &head, DSPI &bottom, bool isNew)
{
    bool hasSound = false; // a sound is playing and continues in the next block
    for (const DSPConnectionI *input : bottom.mJob.mInputs)
    {
        const DSPI *const source = input->mInputUnit;
        hasSound |= !(input->mFlags & CONNECTION_SIDECHAIN) && source->endedAudibly() &&
                    (source->ranInLastBlock() || wasClockStoppedHereOrAbove(source));
    }
    // Until now, a sound passed this place of the chain unchanged. The unit takes over that sound as its last output.
    if (this == &bottom && (isNew || mStartsMidSound || isPassThrough()))
        ZIRK_TRY(inheritLastOutput(head.mHasRun ? uint32_t(head.mJob.mTick) : 0));
    if (isNew && head.mHasRun)
    {
        mIsBypassed = mJob.is(DSP_BYPASS);
        snapLevelsToTarget();    // sets the wet and dry levels without a ramp
        mStartsMidSound = false; // it may be set from another place, where the unit was inserted and has not run
        if (hasSound && !mIsBypassed)
            startMidSound(); // crossfades from the unit's input to its output, as at the end of a bypass
        // The unit counts as having run, because another unit may be inserted into the chain before the next block.
        mHasRun = true;
        mJob.mTick = head.mJob.mTick;
    }
    mJob.set(DSP_IDLE, !hasSound);
    return ZIRK_OK;
}

// Copies the clock of a neighbour, `clock`, to all units from this one down to `bottom`. This is needed for units that
// are new in the chain, or now at its head.
void DSPI::takeOverClock(const DSPClock &clock, const DSPI &bottom)
{
    for (DSPI *each = this;; each = unitBelowInTree(each))
    {
        each->mJob.mClock = clock.mClock;
        each->mJob.mClockNext = clock.mClockNext;
        each->mJob.mClockIncrement = clock.mClockIncrement;
        each->mJob.mBlockLength = clock.mBlockLength;
        each->mJob.mTick = uint32_t(clock.mTick);
        each->mJob.mPreviousTick = clock.mPreviousTick;
        if (each == &bottom)
            break;
    }
}

ZIRK_RESULT DSPI::removeToInclusive(DSPI *bottom)
{
    if (!mSystem)
        return ZIRK_OK;
    ZIRK_REQUIRE(bottom, ZIRK_ERR_BAD_ARGUMENT);
    if (inGraph())
        ZIRK_TRY(mSystem->post(RemoveChainCmd{this, bottom}));
    else
        ZIRK_TRY(removeToInclusiveInternal(bottom));
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::removeToInclusiveInternal(DSPI *bottom)
{
    const int inputCount = countInTree(bottom->wakeInputs()), outputCount = countInTree(mOutputs);
    if (inputCount > 1 && outputCount > 1)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "DSPI", "removeToInclusiveInternal",
                 "ERROR! Function was called on DSP (%s) with multiple outputs (%d) AND inputs (%d).\n", name(),
                 outputCount, inputCount);
        return ZIRK_ERR_INTERNAL_FAULT;
    }
    if (const DSPConnectionI *input = firstInTree(bottom->wakeInputs()))
    {
        DSPJob &below = input->mInputUnit->mJob;
        moveClockStop(mJob, below);
        // If this unit did not change its input, the unit below had the same output. So if this output was mixed into a
        // bus, that of the unit below was, too: see cancelFadeOutOfMissingInput().
        if (this == bottom && isPassThrough())
            below.mLastOutputFedBus |= std::exchange(mJob.mLastOutputFedBus, false);
    }
    if (mSystem->mDSPJobList->mHead == this)
        ZIRK_TRY(mSystem->mDSPJobList->setHead(unitBelowInTree(bottom)));
    // Channels and groups keep a pointer to the connection between them. So a connection between two chains must
    // survive: it gets another unit at one end. Connections inside a chain may be replaced.
    const bool keepsInputs = bottom->mJob.is(DSP_BUS) || inputCount > 1 || outputCount == 0;
    if (const DSPConnectionI *output = firstInTree(mOutputs))
        moveBusFlag(bottom, output->mOutputUnit);
    if (keepsInputs)
        return removeUnitsKeepingInputs(bottom);
    removeUnitsKeepingOutputs(bottom);
    return ZIRK_OK;
}

// Cuts the connection. Its sound fades out in the unit that it fed.
void DSPI::fadeOutAndRemove(DSPConnectionI *connection)
{
    connection->mOutputUnit->fadeOutInput(*connection);
    removeConnection(connection, true);
}

// The connections that feed `bottom` survive, and now feed the unit above.
ZIRK_RESULT DSPI::removeUnitsKeepingInputs(DSPI *bottom)
{
    DSPConnectionI *const output = firstInTree(mOutputs);
    DSPI *const above = output ? output->mOutputUnit : nullptr;
    if (output)
        fadeOutAndRemove(output);
    while (DSPConnectionI *input = firstInTree(bottom->wakeInputs()))
        if (above)
            ZIRK_TRY(changeOutputUnit(input, above));
        else
            fadeOutAndRemove(input);
    return ZIRK_OK;
}

// The connections from this unit survive, and now start at the unit below.
void DSPI::removeUnitsKeepingOutputs(DSPI *bottom)
{
    DSPConnectionI *const input = firstInTree(bottom->wakeInputs());
    DSPI *const below = input ? input->mInputUnit : nullptr;
    if (input)
        fadeOutAndRemove(input);
    while (DSPConnectionI *each = firstInTree(mOutputs))
        if (below)
            changeInputUnit(each, below);
        else
            removeConnection(each, true);
}

// --- Getters. They first execute all queued commands, so that the caller sees his own changes.

// Calls `read` when all queued commands have been executed, and while no other thread can change the graph.
template <class Read> ZIRK_RESULT DSPI::readGraph(Read read)
{
    ZIRK_TRY(mSystem->flushDSPQueueCmd(true));
    const SystemCrit lock(mSystem, CRIT_DSP_QUEUE);
    return read();
}

ZIRK_RESULT DSPI::getNumInputs(int &count)
{
    return readGraph([&] { return getMember<&DSPI::mNumInputs>(*this, count); });
}

ZIRK_RESULT DSPI::getNumOutputs(int &count)
{
    return readGraph([&] { return getMember<&DSPI::mNumOutputs>(*this, count); });
}

// Returns the connection with the index `remaining`; null if the list is shorter. In that case, `remaining` becomes the
// index of the connection in the next list. `treeOnly`: only connections of the tree count, and no sends.
static DSPConnectionI *connectionAt(const auto &connections, uint32_t &remaining, bool treeOnly)
{
    for (DSPConnectionI *connection : connections)
        if ((!treeOnly || (connection->isInTree() && connection->isStandard())) && remaining-- == 0)
            return connection;
    return nullptr;
}

ZIRK_RESULT DSPI::getInput(int index, DSPI **input, DSPConnectionI **connection, bool treeOnly)
{
    return readGraph(
        [&]
        {
            uint32_t remaining = index;
            DSPConnectionI *found = connectionAt(mJob.mInputs, remaining, treeOnly);
            if (!found)
                found = connectionAt(mJob.mSleepingInputs, remaining, treeOnly);
            give(input, found ? found->mInputUnit : nullptr);
            give(connection, found);
            return found ? ZIRK_OK : ZIRK_ERR_DSP_UNIT_MISSING;
        });
}

ZIRK_RESULT DSPI::getOutput(int index, DSPI **output, DSPConnectionI **connection, bool treeOnly)
{
    return readGraph(
        [&]
        {
            uint32_t remaining = index;
            DSPConnectionI *found = connectionAt(mOutputs, remaining, treeOnly);
            give(output, found ? found->mOutputUnit : nullptr);
            give(connection, found);
            return found ? ZIRK_OK : ZIRK_ERR_DSP_UNIT_MISSING;
        });
}

// --- The delay window, in which the unit is heard.

// Can a unit be heard from `start` to `end`? Both are times on a clock; 0: no limit.
static bool isValidDelay(uint64_t start, uint64_t end)
{
    return !start || !end || start <= end;
}

ZIRK_RESULT DSPI::setDelay(uint64_t start, uint64_t end, bool stopAtEnd)
{
    ZIRK_REQUIRE(isValidDelay(start, end), ZIRK_ERR_BAD_ARGUMENT);
    if (start == mJob.mDelayStartUser && end == mJob.mDelayEndUser && stopAtEnd == mJob.mStopAtEndUser)
        return ZIRK_OK;
    // These copies are for getDelay(). The mixer has its own, which setDelayInternal() sets.
    mJob.mDelayStartUser = start;
    mJob.mDelayEndUser = end;
    mJob.mStopAtEndUser = stopAtEnd;
    ZIRK_TRY(mSystem->post(SetDelayCmd{this, start, end, stopAtEnd}));
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::setDelayInternal(uint64_t start, uint64_t end, bool stopAtEnd)
{
    ZIRK_REQUIRE(isValidDelay(start, end), ZIRK_ERR_BAD_ARGUMENT);
    wakeAndMarkGraphChanged();
    mJob.mDelayStart = start;
    mJob.mDelayEnd = end;
    mJob.mEnded = false;
    mJob.mStopAtEnd |= stopAtEnd; // stays set until another sound takes over the unit
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::getDelay(uint64_t *start, uint64_t *end, bool *stopAtEnd)
{
    give(start, mJob.mDelayStartUser);
    give(end, mJob.mDelayEndUser);
    give(stopAtEnd, mJob.mStopAtEndUser);
    return ZIRK_OK;
}
