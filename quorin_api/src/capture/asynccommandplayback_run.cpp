// Executes the commands of a capture: decides when each command is due, and replaces the recorded handles by the
// handles of the replay's own objects. The replay waits for the time of each frame, and for the loads that had ended in
// the recorded game.
#include "capture/asynccommandplayback.h"

#include "command/markers.h"

// --- Start, stop and seek

ZIRK_RESULT AsyncCommandPlayback::start()
{
    restart();
    mIsRunning = true;
    return ZIRK_OK;
}

void AsyncCommandPlayback::restart()
{
    mMustUndoChanges = true;
    mIsSeekingBack = false;
    mHasStartClock = false;
    mCurrentTicks = 0;
    mCurrentCommand = 0;
}

ZIRK_RESULT AsyncCommandPlayback::stop()
{
    mSeekTargetIndex = kNone;
    mIsRunning = false;
    mMustUndoChanges = true;
    return ZIRK_OK;
}

ZIRK_RESULT AsyncCommandPlayback::release()
{
    mIsReleased = true;
    return stop();
}

// Seeks to the first frame that begins at the command with this index, or later.
ZIRK_RESULT AsyncCommandPlayback::seekToCommand(int index)
{
    const int count = mCommandEntries.count();
    index = std::clamp(index, 0, count);
    const auto isBefore = [](const Frame &frame, int command) { return frame.markerIndex < command; };
    const Frame *target = std::lower_bound(mFrames.begin(), mFrames.end(), index, isBefore);
    beginSeek(index, target == mFrames.end() ? count : target->markerIndex,
              count == 0 ? 0 : ticksOf(mCommandEntries[std::min(index, count - 1)]));
    return ZIRK_OK;
}

ZIRK_RESULT AsyncCommandPlayback::seekToTime(float time)
{
    float length;
    getLength(length);
    time = time > length ? length : time;
    int markerIndex;
    ZIRK_TRY(findCommandAtTime(time, markerIndex));
    beginSeek(markerIndex, markerIndex, uint64_t(double(std::max(time, 0.0f)) * kTicksPerSecond + 0.5));
    return ZIRK_OK;
}

// `command` and `ticks`: the command and the time that the host has requested. `targetIndex`: index of the FrameMarker
// at which the seek ends. The replay executes all commands before it without waiting for their times.
void AsyncCommandPlayback::beginSeek(int command, int targetIndex, uint64_t ticks)
{
    mIsSeekingBack = command < mCurrentCommand;
    mSeekCommand = command;
    mSeekTargetIndex = targetIndex;
    mSeekTicks = ticks;
    mHasStartClock = false;
}

// --- In the update pass

ZIRK_RESULT AsyncCommandPlayback::update()
{
    if (std::exchange(mMustUndoChanges, false))
        undoChanges();
    if (!mIsRunning || mIsReleased)
        return ZIRK_OK;
    // mClock is the mixer's clock at this update. mStartClock is the mixer's clock at which the capture's time was 0.
    const ClockTime lastClock = std::exchange(mClock, mManager.mPlayback->mMasterClock);
    if (mIsPaused)
    {
        mStartClock += mClock - lastClock; // stops the replay's time
        return ZIRK_OK;
    }
    // Executes the next commands of the capture until one of them must wait for a later update.
    int framesLeft = 10; // number of frames that this update may still execute
    for (bool isWaiting = false; !isWaiting && !mIsPaused;)
    {
        // To seek backwards, the next update replays the capture from the beginning.
        if (mIsSeekingBack)
        {
            restart();
            return ZIRK_OK;
        }
        ZIRK_TRY(executeNextCommand(framesLeft, &isWaiting));
    }
    return ZIRK_OK;
}

void AsyncCommandPlayback::undoChanges()
{
    DynamicArray<uint32_t> banksToUnload; // after all other objects are released, because these may need the banks
    for (auto each = mHandleMap.begin(); each.isValid() && !(mFlags & ZIRK_QUORIN_REPLAY_KEEP_OBJECTS); each.advance())
    {
        const auto [handle, isLocked] = each->value;
        if (!findObject<ShadowBank>(handle))
            resetObject(handle, isLocked);
        else if (!(mFlags & ZIRK_QUORIN_REPLAY_NO_BANKS)) // with this flag, the host has loaded the banks
            banksToUnload.pushBack(handle);
    }
    for (int i = banksToUnload.count() - 1; i >= 0; --i)
        resetObject(banksToUnload[i], /*isLocked*/ false);
    for (CommandEntry &entry : mCommandEntries)
        entry.isSkipped = false;
    mHandleMap.removeAll();
}

// Executes the command at mCurrentCommand, or sets `isWaiting` if it isn't due yet, or if the capture has ended.
ZIRK_RESULT AsyncCommandPlayback::executeNextCommand(int &framesLeft, bool *isWaiting)
{
    if (mCurrentCommand >= mCommandEntries.count())
    {
        *isWaiting = true;
        return stop();
    }
    CommandEntry &entry = mCommandEntries[mCurrentCommand];
    if (entry.role() == ReplayRole::Frame)
        ZIRK_TRY(startFrameIfDue(entry, framesLeft, isWaiting));
    else
        *isWaiting = isStillLoading(entry);
    if (*isWaiting)
        return ZIRK_OK;
    executeCommand(entry);
    // If a callback has started, stopped or released the replay, mCurrentCommand must not change: a start has already
    // set it to 0.
    if (mMustUndoChanges)
        *isWaiting = true;
    else
        ++mCurrentCommand;
    return ZIRK_OK;
}

// Called when the next command is a FrameMarker (`entry`). Checks whether its frame is due, and calls the host's
// callback for frames.
ZIRK_RESULT AsyncCommandPlayback::startFrameIfDue(const CommandEntry &entry, int &framesLeft, bool *isWaiting)
{
    const uint64_t ticks = ticksOf(entry);
    if (mCurrentCommand < mSeekTargetIndex)
        return ZIRK_OK;
    // The capture's time at the current update, for a replay that has just started or has just ended a seek.
    const uint64_t currentTicks = std::exchange(mSeekTargetIndex, kNone) == kNone ? ticks : mSeekTicks;
    mCurrentTicks = ticks;
    const MixerRate &rate = mManager.mPlayback->mRate;
    if (!std::exchange(mHasStartClock, true))
        mStartClock = mClock - rate.toClocks(currentTicks); // may lie before the mixer's clock 0
    // At mixer rates that aren't multiples of 48 kHz, the times in the capture are rounded, and are rounded again here.
    // No frame may be due too early, so the largest possible rounding error is added.
    const ClockTime dueClock =
        rate.toClocks(ticks) + (rate.hz % kTicksPerSecond ? 2 * (rate.hz / kTicksPerSecond + 1) : 0);
    *isWaiting = !(mFlags & ZIRK_QUORIN_REPLAY_FAST) && int64_t(mClock - mStartClock) <= int64_t(dueClock);
    if (mFrameCallback)
    {
        const int command = mCurrentCommand;
        ZIRK_TRY(mFrameCallback(hostPointerOf<ZIRK_QUORIN_COMMANDREPLAY>(mHandle), command,
                                float(double(ticks) / kTicksPerSecond), mUserData));
        *isWaiting |= mMustUndoChanges || mIsPaused || mSeekTargetIndex != kNone;
    }
    if (!*isWaiting && framesLeft-- == 0)
        *isWaiting = true;
    return ZIRK_OK;
}

// Returns whether the replay is still loading what the recorded game had loaded before this command.
bool AsyncCommandPlayback::isStillLoading(const CommandEntry &entry)
{
    switch (entry.role())
    {
    case ReplayRole::FlushCommands:
        return mManager.isLoadingBanks();
    case ReplayRole::FlushSampleLoading:
        return mManager.isLoadingBanks() || mManager.isLoadingSamples();
    case ReplayRole::BankLoaded:
    {
        const ReplayObject *replayObject = findReplayObject(Queued<BankLoadedMarker>::commandIn(*entry.command).bank);
        const ShadowBank *bank = replayObject ? findObject<ShadowBank>(replayObject->handle) : nullptr;
        return bank && bank->mState == ZIRK_QUORIN_LOADING_STATE_LOADING;
    }
    default:
        return false;
    }
}

// --- One command

// Executes a copy of the command with the handles of the replay's own objects. Does nothing for markers.
void AsyncCommandPlayback::executeCommand(CommandEntry &entry)
{
    const ReplayRole role = entry.role();
    if (role == ReplayRole::Frame || role == ReplayRole::Version || role == ReplayRole::BankLoaded)
        return;
    entry.isSkipped = !shouldExecute(entry);
    if (entry.isSkipped)
        return;
    alignas(QueuedCommand) char memory[kMaxCommandSize];
    QueuedCommand &command = *static_cast<QueuedCommand *>(std::memcpy(memory, entry.command, entry.command->size));
    uint32_t *returnedHandle = command.type->returnedHandle(command);
    const uint32_t recordedHandle = returnedHandle ? std::exchange(*returnedHandle, 0) : 0;
    const ZIRK_RESULT result = fixupInput(entry, command) ? executeOnReplayObject(entry, command) : ZIRK_ERR_BAD_HANDLE;
    if (result != ZIRK_OK)
        AsyncManager::reportFailedCommand(command, result);
    if (returnedHandle)
        fixupOutput(entry, recordedHandle, result == ZIRK_OK ? *returnedHandle : 0);
}

// Returns false if the replay must skip the command: because its object doesn't exist in the replay, because the host
// has loaded the banks itself, or because the command creates an event instance that is released before the command to
// which the host seeks.
bool AsyncCommandPlayback::shouldExecute(const CommandEntry &entry)
{
    const ReplayRole role = entry.role();
    const bool isObjectMissing = entry.creatorIndex != kNone && mCommandEntries[entry.creatorIndex].isSkipped;
    if (mFlags & ZIRK_QUORIN_REPLAY_NO_BANKS)
    {
        if (role == ReplayRole::LoadBank || role == ReplayRole::UnloadAll)
            return false;
        if (role == ReplayRole::GetItemOfBank) // finds the event, bus or VCA by its ID, without the bank
            return true;
    }
    const bool isSeeking = mSeekTargetIndex != kNone;
    return !isObjectMissing && !(isSeeking && entry.releaseIndex > 0 && entry.releaseIndex < mSeekCommand);
}

// Executes a copy of the command in `entry`. In the copy, fixupInput() has replaced the recorded handle.
ZIRK_RESULT AsyncCommandPlayback::executeOnReplayObject(const CommandEntry &entry, QueuedCommand &command)
{
    const ReplayRole role = entry.role();
    switch (role)
    {
    case ReplayRole::LoadBank:
        return loadBank(entry, command);
    case ReplayRole::CreateInstance:
        return createInstance(command);
    case ReplayRole::NotReplayable:
        return ZIRK_ERR_NOT_SUPPORTED;
    default:
        break;
    }
    ZIRK_TRY(runCommand(command));
    const uint64_t ticks = ticksOf(entry);
    // A sound that ends by itself, and that a seek starts, continues where it would be at the time of the seek.
    if (role == ReplayRole::Start && mSeekTargetIndex != kNone && ticks < mSeekTicks)
        seekOneshot(command.object, int(std::min<uint64_t>((mSeekTicks - ticks) / kTicksPerMs, INT32_MAX)));
    else if (role == ReplayRole::LockChannelGroup)
        findReplayObject(entry.command->object)->isLocked = true;
    else if (role == ReplayRole::UnlockChannelGroup)
        findReplayObject(entry.command->object)->isLocked = false;
    return ZIRK_OK;
}

// Loads a bank with the host's callback or, if there is none, by executing the command.
ZIRK_RESULT AsyncCommandPlayback::loadBank(const CommandEntry &entry, QueuedCommand &command)
{
    const char *path = setBankFolder(command, mBankPath.text());
    if (!mLoadBankCallback)
        return path ? runCommand(command) : ZIRK_ERR_NOT_SUPPORTED; // the capture lacks the host's memory or callbacks
    const ZIRK_GUID id = getBankGUIDForCommand(entry);
    ZIRK_QUORIN_BANK *bank = nullptr;
    ZIRK_TRY(mLoadBankCallback(hostPointerOf<ZIRK_QUORIN_COMMANDREPLAY>(mHandle), mCurrentCommand, &id, path,
                               ZIRK_QUORIN_LOAD_BANK_NONBLOCKING, &bank, mUserData));
    return useHostObject(bank, command);
}

// Creates an event instance: with the host's callback or, if there is none, by executing the command.
ZIRK_RESULT AsyncCommandPlayback::createInstance(QueuedCommand &command)
{
    if (!mCreateInstanceCallback)
        return runCommand(command);
    ZIRK_QUORIN_EVENTINSTANCE *instance = nullptr;
    ZIRK_TRY(mCreateInstanceCallback(hostPointerOf<ZIRK_QUORIN_COMMANDREPLAY>(mHandle), mCurrentCommand,
                                     hostPointerOf<ZIRK_QUORIN_EVENTDESCRIPTION>(command.object), &instance,
                                     mUserData));
    return useHostObject(instance, command);
}

// Uses the object that a callback of the host has created, instead of the one that the command would create.
ZIRK_RESULT AsyncCommandPlayback::useHostObject(const void *hostPointer, QueuedCommand &command)
{
    const uint32_t handle = handleOf(hostPointer);
    const bool isValid = runtimeIndexOf(handle) == mManager.mIndex && findTarget(handle, command.type->returnedKind);
    ZIRK_REQUIRE(!handle || isValid, ZIRK_ERR_BAD_HANDLE);
    *command.type->returnedHandle(command) = handle;
    return ZIRK_OK;
}

// Returns the ID of the bank that the command loads, or zero if the capture doesn't contain the ID. The ID isn't in the
// command itself, but in the BankLoadedMarker that follows when the load has ended.
ZIRK_GUID AsyncCommandPlayback::getBankGUIDForCommand(const CommandEntry &entry) const
{
    for (const CommandEntry *laterEntry = &entry; laterEntry != mCommandEntries.end(); ++laterEntry)
        if (laterEntry->role() == ReplayRole::BankLoaded)
            if (const BankLoadedMarker &marker = Queued<BankLoadedMarker>::commandIn(*laterEntry->command);
                // The ID is zero if the load had failed, or was still running when the capture began.
                marker.bank == returnedHandleOf(entry) && !(marker.id == ZIRK_GUID{}))
                return marker.id;
    return {};
}

// --- Handles

// Returns the replay's object for which a handle in the capture stands, or null.
AsyncCommandPlayback::ReplayObject *AsyncCommandPlayback::findReplayObject(uint32_t recordedHandle)
{
    const auto found = mHandleMap.find(mapKeyOf(recordedHandle));
    return found.isValid() ? &found->value : nullptr;
}

// Replaces the handle of the object that the command acts on by the handle of the replay's own object. Returns false if
// the replay has no such object.
bool AsyncCommandPlayback::fixupInput(const CommandEntry &entry, QueuedCommand &command)
{
    const uint32_t recordedHandle = std::exchange(command.object, mManager.handle());
    if (command.type->kind <= Kind::System)
        return true;
    if (const ReplayObject *replayObject = findReplayObject(recordedHandle))
    {
        command.object = replayObject->handle;
        return true;
    }
    if (entry.role() == ReplayRole::GetItemOfBank) // finds the event, bus or VCA by its ID, without the bank
        return true;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "AsyncCommandPlayback", "fixupInput",
             "WARNING.  Command %s (%d) handle %d failed to match any runtime handle\n", command.type->name,
             mCurrentCommand, int(recordedHandle));
    command.object = 0;
    return false;
}

// Called after each command that returns an object. Stores that `recordedHandle`, which the recorded game got, stands
// for the object with `replayHandle` from now on. One of the handles is 0 if the command has failed in that game or
// now.
void AsyncCommandPlayback::fixupOutput(CommandEntry &entry, uint32_t recordedHandle, uint32_t replayHandle)
{
    entry.isSkipped = !replayHandle;
    if (recordedHandle && replayHandle)
    {
        if (ReplayObject *stored = findReplayObject(recordedHandle); stored && stored->handle == replayHandle)
            return;
        ZIRK_CHECK(mHandleMap.forceInsert(mapKeyOf(recordedHandle), {replayHandle, /*isLocked*/ false}) == ZIRK_OK);
    }
    else if (replayHandle)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "AsyncCommandPlayback", "fixupOutput",
                 "WARNING.   Command %s (%d) handle %d now exists, in playback file it was not found\n",
                 entry.command->type->name, mCurrentCommand, int(replayHandle));
    else if (recordedHandle)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "AsyncCommandPlayback", "fixupOutput",
                 "WARNING.   Command %s (%d) handle %d no longer exists\n", entry.command->type->name, mCurrentCommand,
                 int(recordedHandle));
}
