// How units are connected. The words chain, head, bus, tree, above and below are explained in dspi.h. A unit's mJob (a
// DSPJob) contains its clock, its flags and its inputs.
//
// Before a connection is cut or moved, fadeOutInput() is called. Then the sound that the connection carried fades out
// in the unit that it fed. If the sound continues through another connection, it fades in there at the same time: see
// dspi_declick.h.
#include "core/systemobjects.h"
#include "dsp/dspi.h"

#include "dsp/connectionpool.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/dspi_declick.h"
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

// Wakes all sleeping voices that feed the unit, so that its mInputs is complete, and returns mInputs. For code that
// changes the inputs.
static IntrusiveList<DSPConnectionI, InputConnections> &wakeInputs(DSPI *unit)
{
    while (const DSPConnectionI *connection = unit->mJob.mSleepingInputs.first())
        connection->mInputUnit->wakeAndMarkGraphChanged(); // moves the connection from mSleepingInputs to mInputs
    return unit->mJob.mInputs;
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

// Adds the connection to the unit's inputs (`change` is 1), or removes it from them (-1). The caller must then do the
// same with the outputs of the unit at the other end.
static void addOrRemoveInput(DSPI *unit, DSPConnectionI *connection, int change)
{
    unit->wakeAndMarkGraphChanged();
    if (DSPI *input = connection->mInputUnit)
    {
        input->wakeAndMarkGraphChanged();
        input->mJob.mParent = nullptr; // set again when the mixer prepares its next block
        // While the clock of this unit is stopped, its inputs do not run. If such an input is disconnected, its own
        // clock counts as stopped. So its sound continues where it stopped as soon as it runs elsewhere.
        if (change < 0 && connection->isInTree() && wasClockStoppedHereOrAbove(unit))
            input->mJob.markClockStopped();
    }
    unit->mNumInputs += change;
    if (connection->mFlags & CONNECTION_SIDECHAIN)
        unit->mNumSidechainInputs += change;
    connection->mOutputUnit = change > 0 ? unit : nullptr;
    if (change > 0)
        unit->mJob.mInputs.pushBack(connection);
    else
        unit->mJob.mInputs.unlink(connection);
}

static void addOrRemoveOutput(DSPI *unit, DSPConnectionI *connection, int change)
{
    unit->wakeAndMarkGraphChanged();
    unit->mNumOutputs += change;
    if (connection->mFlags & CONNECTION_SIDECHAIN)
        unit->mNumSidechainOutputs += change;
    if (connection->mFlags & CONNECTION_REVERB)
        unit->mNumReverbOutputs += change;
    // Sends to reverbs are no extra outputs: whether such a send is audible depends on the groups above (see
    // ChannelI::feedsReverb).
    const bool hasSeveralOutputs = unit->mNumOutputs - unit->mNumReverbOutputs > 1;
    if (const bool hasExtraOutputs = hasSeveralOutputs || unit->mNumSidechainOutputs;
        hasExtraOutputs != unit->mHasExtraOutputs)
    {
        unit->mHasExtraOutputs = hasExtraOutputs;
        if (unit->mOwner) // the next update must check all channels: those that feed the unit may now need a real voice
            unit->mSystem->mPlaying.queueAllChannels();
    }
    connection->mInputUnit = change > 0 ? unit : nullptr;
    if (connection->isInTree() && connection->isStandard())
        unit->mJob.set(DSP_IN_TREE, change > 0);
    if (change > 0)
        unit->mOutputs.pushBack(connection);
    else
        unit->mOutputs.unlink(connection);
    unit->mJob.mParent = nullptr; // set again when the mixer prepares its next block
}

// Makes the connection carry the output of `input` instead of another unit's. The connection keeps its levels, and
// still feeds the same unit.
static void changeInputUnit(DSPConnectionI *connection, DSPI *input)
{
    fadeOutInput(*connection);
    addOrRemoveOutput(connection->mInputUnit, connection, -1);
    addOrRemoveOutput(input, connection, 1);
}

// Makes the connection feed `output` instead of another unit. The connection keeps its levels and its source.
static ZIRK_RESULT changeOutputUnit(DSPConnectionI *connection, DSPI *output)
{
    ZIRK_ASSERT_TEXT(output->mNumInputs != kMaxInputs, "mNumInputs != 32767", ZIRK_ERR_BAD_ARGUMENT);
    fadeOutInput(*connection);
    addOrRemoveInput(connection->mOutputUnit, connection, -1);
    addOrRemoveInput(output, connection, 1);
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

// Checks that `input` has an output, and that `unit` has an input. `function` is the caller's name for the log.
static ZIRK_RESULT checkConnectable(const DSPI &unit, const DSPI *input, const char *function)
{
    if (unit.isGenerator())
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "DSPI", function,
                 "ERROR - Tried to connect a unit (%s) to a unit with 0 input buffers (%s)\n", input->name(),
                 unit.name());
        return ZIRK_ERR_DSP_CONNECT;
    }
    const ZIRK_DSP_DESCRIPTION *description = input->mRegistration.mDescription;
    if (description && description->numoutputbuffers == 0)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "DSPI", function,
                 "ERROR - Tried to connect a unit (%s) with 0 output buffers to another unit (%s)\n", input->name(),
                 unit.name());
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

// Connects `input` to `unit`. `flags` (DSPConnectionFlag) are set in the new connection. `connection` gets the new
// connection. For ZIRK_DSPCONNECTION_TYPE_PREALLOCATED, it already contains the connection to use.
static ZIRK_RESULT connect(DSPI &unit, DSPI *input, DSPConnectionI **connection, ZIRK_DSPCONNECTION_TYPE type,
                           uint32_t flags)
{
    ZIRK_REQUIRE(input, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_TRY(checkConnectable(unit, input, "addInput"));
    const bool isPreallocated = type == ZIRK_DSPCONNECTION_TYPE_PREALLOCATED;
    DSPConnectionI *added = isPreallocated && connection ? *connection : nullptr;
    if (isPreallocated)
        ZIRK_TRY(checkPreallocated(added, unit.mSystem));
    else
        ZIRK_TRY(unit.mSystem->mConnectionPool->alloc(&added, true));

    added->mFlags &= ~CONNECTION_PREALLOCATED;
    added->mFlags |= flags;
    added->setType(type); // the host may call getType() before the mixer has executed the command
    const ZIRK_RESULT result = unit.inGraph() && input->inGraph()
                                   ? unit.mSystem->post(AddInputCmd{&unit, input, added, type})
                                   : unit.addInputInternal(input, nullptr, type, added);
    if (result != ZIRK_OK)
    {
        if (isPreallocated)
            added->mFlags |= CONNECTION_PREALLOCATED;
        else
            unit.mSystem->mConnectionPool->free(added, true);
    }
    ZIRK_TRY(result);
    give(connection, added);
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::addInput(DSPI *input, DSPConnectionI **connection, ZIRK_DSPCONNECTION_TYPE type)
{
    DSPConnectionI *added = type == ZIRK_DSPCONNECTION_TYPE_PREALLOCATED && connection ? *connection : nullptr;
    ZIRK_TRY(connect(*this, input, &added, type, 0));
    give(connection, added);
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::addInputInTree(DSPI *input, DSPConnectionI **connection, ZIRK_DSPCONNECTION_TYPE type)
{
    return connect(*this, input, connection, type, CONNECTION_TREE);
}

ZIRK_RESULT DSPI::addReverbSend(DSPI *input, DSPConnectionI **connection)
{
    return connect(*this, input, connection, ZIRK_DSPCONNECTION_TYPE_SEND, CONNECTION_REVERB);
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
    addOrRemoveInput(this, added, 1);
    addOrRemoveOutput(input, added, 1);
    give(connection, added);
    return ZIRK_OK;
}

// --- Disconnecting.

// Cuts a connection of the unit, to an input or to an output.
static void removeConnection(DSPI &unit, DSPConnectionI *connection, bool freesConnection)
{
    addOrRemoveInput(connection->mOutputUnit, connection, -1);
    addOrRemoveOutput(connection->mInputUnit, connection, -1);
    if (freesConnection)
        unit.mSystem->mConnectionPool->free(connection, !unit.inGraph());
}

// Cuts all connections to the unit's inputs, to its outputs, or both. `withFadeOut`: their sound fades out.
static void removeConnections(DSPI &unit, bool inputs, bool outputs, bool withFadeOut)
{
    const auto removeFrom = [&](auto &connections)
    {
        while (DSPConnectionI *connection = connections.first())
        {
            if (withFadeOut)
                fadeOutInputThatMayMove(*connection);
            removeConnection(unit, connection, true);
        }
    };
    if (inputs)
        removeFrom(wakeInputs(&unit));
    if (outputs)
        removeFrom(unit.mOutputs);
}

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
        removeConnections(*this, /*inputs*/ true, /*outputs*/ true, /*withFadeOut*/ true);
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
    removeConnection(*this, connection, freesConnection);
    return ZIRK_OK;
}

static ZIRK_RESULT postDisconnectAll(DSPI &unit, bool inputs, bool outputs, bool withFadeOut)
{
    if (!inputs && !outputs)
        return ZIRK_OK;
    if (!unit.inGraph())
        return unit.disconnectAllInternal(inputs, outputs, withFadeOut);
    unit.mJob.set(DSP_DISCONNECT_QUEUED);
    ZIRK_TRY(unit.mSystem->post(DisconnectAllCmd{&unit, inputs, outputs, withFadeOut, false}));
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::disconnectAll(bool inputs, bool outputs)
{
    return postDisconnectAll(*this, inputs, outputs, true);
}

ZIRK_RESULT DSPI::disconnectWithoutFade(bool inputs, bool outputs)
{
    return postDisconnectAll(*this, inputs, outputs, false);
}

ZIRK_RESULT DSPI::disconnectAllInternal(bool inputs, bool outputs, bool withFadeOut)
{
    // Callers that want no fade-out stop a sound on its exact sample. But if only the tail of an effect was still
    // heard, for example of a reverb, the sound has already ended. The tail fades out, because it would end with a
    // click.
    withFadeOut |= hadOnlyEffectTail(*this, mJob.mTick);
    if (!withFadeOut)
        clearSoundHistory(); // forgets the last output, so that nothing of it fades out
    removeConnections(*this, inputs, outputs, withFadeOut);
    callEvent(DSP_EVENT_DISCONNECTED);
    mJob.set(DSP_DISCONNECT_QUEUED, false);
    return ZIRK_OK;
}

// --- Chains.

// Called for a unit that was inserted where a sound may already be playing. Sets the unit's last output to the sum of
// its inputs in the last block (`lastTick`), as if the unit had already been there and had not changed them.
static ZIRK_RESULT inheritLastOutput(DSPI &unit, uint32_t lastTick)
{
    unit.clearSoundHistory();
    // The last output is replaced, and the new one was never mixed into a bus.
    unit.mJob.mLastOutputFedBus = false;
    // The mixer will treat the inputs as new, and subtract their last frames from the declick frames. So the same
    // frames are added here, and the sound continues unchanged.
    for (DSPConnectionI *input : unit.mJob.mInputs)
        if (input->isInTree() && input->mInputUnit->mLastOutput.mTick == lastTick)
            ZIRK_TRY(addDeclickFrames(
                unit, input->applyGains(input->mInputUnit->mLastOutput, input->mMixedOutputChannels), lastTick));
    if (unit.mHasDeclickFrames)
        unit.mLastOutput = unit.mDeclickFrames;
    // The sounds from connections that the host has added pass through this unit, too.
    for (const DSPConnectionI *input : unit.mJob.mInputs)
        if (!input->isInTree() && !(input->mFlags & CONNECTION_SIDECHAIN) && input->wasMixedIn(lastTick) &&
            input->mInputUnit->mLastOutput.mTick == lastTick)
            ZIRK_TRY(unit.mLastOutput.add(
                *unit.mSystem, input->applyGains(input->mInputUnit->mLastOutput, input->mMixedOutputChannels),
                lastTick));
    unit.mInputChannels = unit.mLastOutput.mNumChannels;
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

// Inserts the units from `unit` down to `bottom` above `head`, the head of a chain, without a break in the sound.
// `newConnection` becomes the connection between `bottom` and `head`.
static ZIRK_RESULT insertAbove(DSPI *head, DSPI *unit, DSPI *bottom, DSPConnectionI *newConnection)
{
    while (DSPConnectionI *output = firstInTree(head->mOutputs))
        changeInputUnit(output, unit);
    moveClockStop(head->mJob, unit->mJob);
    return bottom->addInputInternal(head, nullptr, ZIRK_DSPCONNECTION_TYPE_STANDARD, newConnection);
}

// Inserts the units from `unit` down to `bottom` below `neighbour`. `newConnection` becomes the connection between
// `neighbour` and `unit`.
static ZIRK_RESULT insertBelow(DSPI *neighbour, DSPI *unit, DSPI *bottom, DSPConnectionI *newConnection)
{
    while (DSPConnectionI *input = firstInTree(wakeInputs(neighbour)))
        ZIRK_TRY(changeOutputUnit(input, bottom));
    ZIRK_TRY(neighbour->addInputInternal(unit, nullptr, ZIRK_DSPCONNECTION_TYPE_STANDARD, newConnection));
    moveBusFlag(neighbour, bottom);
    return ZIRK_OK;
}

// Prepares the units from `unit` down to `bottom`, which were just inserted, for their first block in the chain of
// `head`. A sound may already be playing there. `isNew`: the units were not in this chain before.
static ZIRK_RESULT startInChain(DSPI &unit, const DSPI &head, DSPI &bottom, bool isNew)
{
    bool hasSound = false; // a sound is playing and continues in the next block
    for (const DSPConnectionI *input : bottom.mJob.mInputs)
    {
        const DSPI *const source = input->mInputUnit;
        hasSound |= !(input->mFlags & CONNECTION_SIDECHAIN) && source->endedAudibly() &&
                    (source->ranInLastBlock() || wasClockStoppedHereOrAbove(source));
    }
    // Until now, a sound passed this place of the chain unchanged. The unit takes over that sound as its last output.
    if (&unit == &bottom && (isNew || unit.mWetDry.mStartsMidSound || unit.isPassThrough()))
        ZIRK_TRY(inheritLastOutput(unit, head.mHasRun ? uint32_t(head.mJob.mTick) : 0));
    if (isNew && head.mHasRun)
    {
        WetDryMix &wetDry = unit.mWetDry;
        wetDry.mIsBypassed = unit.mJob.is(DSP_BYPASS);
        wetDry.snapToTarget();
        wetDry.mStartsMidSound = false; // may be set from another place, where the unit was inserted and has not run
        if (hasSound && !wetDry.mIsBypassed)
            wetDry.startMidSound();
        // The unit counts as having run, because another unit may be inserted into the chain before the next block.
        unit.mHasRun = true;
        unit.mJob.mTick = head.mJob.mTick;
    }
    unit.mJob.set(DSP_IDLE, !hasSound);
    return ZIRK_OK;
}

// Copies the clock of a neighbour, `clock`, to all units from `unit` down to `bottom`. This is needed for units that
// are new in the chain, or now at its head.
static void takeOverClock(DSPI *unit, const DSPClock &clock, const DSPI *bottom)
{
    for (DSPI *each = unit;; each = unitBelowInTree(each))
    {
        each->mJob.mClock = clock.mClock;
        each->mJob.mClockNext = clock.mClockNext;
        each->mJob.mClockIncrement = clock.mClockIncrement;
        each->mJob.mBlockLength = clock.mBlockLength;
        each->mJob.mTick = uint32_t(clock.mTick);
        each->mJob.mPreviousTick = clock.mPreviousTick;
        if (each == bottom)
            break;
    }
}

ZIRK_RESULT DSPI::addInputChainAt(DSPI *unit, int oldIndex, int newIndex, int count)
{
    ZIRK_REQUIRE(unit, ZIRK_ERR_BAD_ARGUMENT);
    if (oldIndex < 0) // a unit that is already in the chain needs no check
        ZIRK_TRY(checkConnectable(*this, unit, "addInputChainAt"));
    if (!inGraph())
    {
        ZIRK_TRY(addInputChainAtInternal(unit, oldIndex, newIndex, count));
        return ZIRK_OK;
    }
    ZIRK_TRY(mSystem->post(InsertChainCmd{this, unit, oldIndex, newIndex, count}));
    return ZIRK_OK;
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
        ZIRK_TRY(insertAbove(head, unit, bottom, newConnection));
    else
    {
        for (int i = 1; i < newIndex && unitBelowInTree(neighbour); ++i)
            neighbour = unitBelowInTree(neighbour);
        ZIRK_TRY(insertBelow(neighbour, unit, bottom, newConnection));
    }
    const bool isNew = oldIndex < 0;
    ZIRK_TRY(startInChain(*unit, *head, *bottom, isNew));
    if (newIndex <= 0 && mSystem->mDSPJobList->mHead == head) // the unit whose output is the mix
        ZIRK_TRY(mSystem->mDSPJobList->setHead(unit));
    if (isNew || newIndex <= 0)
        takeOverClock(unit, neighbour->mJob, bottom);
    return ZIRK_OK;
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

// Cuts the connection. Its sound fades out in the unit that it fed.
static void fadeOutAndRemove(DSPI &unit, DSPConnectionI *connection)
{
    fadeOutInput(*connection);
    removeConnection(unit, connection, true);
}

// Removes the units from `top` down to `bottom`. The connections that feed `bottom` survive, and now feed the unit
// above.
static ZIRK_RESULT removeUnitsKeepingInputs(DSPI &top, DSPI *bottom)
{
    DSPConnectionI *const output = firstInTree(top.mOutputs);
    DSPI *const above = output ? output->mOutputUnit : nullptr;
    if (output)
        fadeOutAndRemove(top, output);
    while (DSPConnectionI *input = firstInTree(wakeInputs(bottom)))
        if (above)
            ZIRK_TRY(changeOutputUnit(input, above));
        else
            fadeOutAndRemove(top, input);
    return ZIRK_OK;
}

// Removes the units from `top` down to `bottom`. The connections from `top` survive, and now start at the unit below.
static void removeUnitsKeepingOutputs(DSPI &top, DSPI *bottom)
{
    DSPConnectionI *const input = firstInTree(wakeInputs(bottom));
    DSPI *const below = input ? input->mInputUnit : nullptr;
    if (input)
        fadeOutAndRemove(top, input);
    while (DSPConnectionI *each = firstInTree(top.mOutputs))
        if (below)
            changeInputUnit(each, below);
        else
            removeConnection(top, each, true);
}

ZIRK_RESULT DSPI::removeToInclusiveInternal(DSPI *bottom)
{
    const int inputCount = countInTree(wakeInputs(bottom)), outputCount = countInTree(mOutputs);
    if (inputCount > 1 && outputCount > 1)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "DSPI", "removeToInclusiveInternal",
                 "ERROR! Function was called on DSP (%s) with multiple outputs (%d) AND inputs (%d).\n", name(),
                 outputCount, inputCount);
        return ZIRK_ERR_INTERNAL_FAULT;
    }
    if (const DSPConnectionI *input = firstInTree(wakeInputs(bottom)))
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
        return removeUnitsKeepingInputs(*this, bottom);
    removeUnitsKeepingOutputs(*this, bottom);
    return ZIRK_OK;
}

// --- Getters. They first execute all queued commands, so that the caller sees his own changes.

// Calls `read` when all queued commands have been executed, and while no other thread can change the graph.
template <class Read> static ZIRK_RESULT readGraph(DSPI &unit, Read read)
{
    ZIRK_TRY(unit.mSystem->flushDSPQueueCmd(true));
    const SystemCrit lock(unit.mSystem, CRIT_DSP_QUEUE);
    return read();
}

ZIRK_RESULT DSPI::getNumInputs(int &count)
{
    return readGraph(*this, [&] { return getMember<&DSPI::mNumInputs>(*this, count); });
}

ZIRK_RESULT DSPI::getNumOutputs(int &count)
{
    return readGraph(*this, [&] { return getMember<&DSPI::mNumOutputs>(*this, count); });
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
    return readGraph(*this,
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
    return readGraph(*this,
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
    mJob.mStopAtEnd |= stopAtEnd && end; // stays set until another sound takes over the unit
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::getDelay(uint64_t *start, uint64_t *end, bool *stopAtEnd)
{
    give(start, mJob.mDelayStartUser);
    give(end, mJob.mDelayEndUser);
    give(stopAtEnd, mJob.mStopAtEndUser);
    return ZIRK_OK;
}
