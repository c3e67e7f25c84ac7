// Executes the commands of a capture: decides when each command is due, and replaces the handles in it by those of the
// replay's own objects.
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
    mMustCleanUp = true;
    mHasStartClock = false;
    mCurrentTicks = 0;
    mCurrentCommand = 0;
}

ZIRK_RESULT AsyncCommandPlayback::stop()
{
    mSeekTarget = kNone;
    mIsRunning = false;
    mMustCleanUp = true;
    return ZIRK_OK;
}

ZIRK_RESULT AsyncCommandPlayback::release()
{
    mIsReleased = true;
    mManager.mHandles.remove(*this);
    return stop();
}

// Seeks to the first frame at or after the command.
ZIRK_RESULT AsyncCommandPlayback::seekToCommand(int index)
{
    const int count = mCommandEntries.count();
    index = std::clamp(index, 0, count);
    const auto isBefore = [](const Frame &frame, int command) { return frame.command < command; };
    const Frame *target = std::lower_bound(mFrames.begin(), mFrames.end(), index, isBefore);
    beginSeek(target == mFrames.end() ? count : target->command,
              count == 0 ? 0 : ticksOf(mCommandEntries[std::min(index, count - 1)]));
    return ZIRK_OK;
}

ZIRK_RESULT AsyncCommandPlayback::seekToTime(float time)
{
    float length;
    getLength(length);
    time = time > length ? length : time;
    int command;
    ZIRK_TRY(findCommandAtTime(time, command));
    beginSeek(command, uint64_t(double(std::max(time, 0.0f)) * kTicksPerSecond));
    return ZIRK_OK;
}

// --- A seek executes all commands before the target frame without waiting for their times. After the seek, the
// timelines of playing events must have the same positions as in the recorded game. So the seek calculates the
// positions from command to command, because each command may change the speed of a timeline, and then up to the
// requested time.

void AsyncCommandPlayback::beginSeek(int target, uint64_t ticks)
{
    mSeekTarget = target;
    mSeekTicks = ticks;
    if (!std::exchange(mHasStartClock, false)) // the replay hasn't played since its start or the last seek
        return;
    const bool isFastReplay = mFlags & ZIRK_QUORIN_REPLAY_FAST;
    const uint64_t currentTicks =
        isFastReplay ? mCurrentTicks : mManager.mPlayback->mRate.toTicks(mClock - mStartClock);
    eachEvent(
        [&](LiveObject &event)
        {
            event.position = timelinePosition(event.handle);
            event.ticks = currentTicks;
        });
}

void AsyncCommandPlayback::extrapolatePosition(LiveObject &event, uint64_t ticks)
{
    if (ticks <= event.ticks)
        return;
    event.position += double(ticks - event.ticks) / kTicksPerMs * timelineSpeedOf(event.handle);
    event.ticks = ticks;
}

void AsyncCommandPlayback::finishSeek()
{
    if (std::exchange(mSeekTarget, kNone) == kNone)
        return;
    eachEvent(
        [&](LiveObject &event)
        {
            extrapolatePosition(event, mSeekTicks);
            const int position = int(std::min(event.position, double(INT32_MAX)));
            if (isOneshot(event.handle) && !isStopped(event.handle) && position != timelinePosition(event.handle))
                run("EventInstance::setTimelinePosition", event.handle, ArgumentText(position).text());
        });
}

template <class Step> void AsyncCommandPlayback::eachEvent(Step step)
{
    for (auto each = mHandleMap.begin(); each.isValid(); each.advance())
        if (each->value.kind == Kind::EventInstance)
            step(each->value);
}

// --- In the update pass

ZIRK_RESULT AsyncCommandPlayback::update()
{
    if (std::exchange(mMustCleanUp, false))
        cleanUp();
    if (!mIsRunning)
        return ZIRK_OK;
    const ClockTime lastClock = std::exchange(mClock, mManager.mPlayback->mMasterClock);
    mClocksPerUpdate = mClock - lastClock;
    if (mIsPaused)
    {
        mStartClock += mClocksPerUpdate; // stops the replay's time
        return ZIRK_OK;
    }
    return executeDueCommands();
}

// Executes the commands that the recorded host gave in event callbacks. They must run in the same phase of the update
// pass as in the recorded game.
ZIRK_RESULT AsyncCommandPlayback::onPhaseEnd()
{
    const bool isAtMarker = mCurrentCommand < mCommandEntries.count() &&
                            mCommandEntries[mCurrentCommand].parsed->role == ParseRole::EventsUpdated;
    if (!isAtMarker || !mIsRunning || mMustCleanUp || mIsPaused)
        return ZIRK_OK;
    mIsAtPhaseEnd = mMayPassPhaseMarker = true;
    const ZIRK_RESULT result = executeDueCommands();
    mIsAtPhaseEnd = mMayPassPhaseMarker = false;
    return result;
}

ZIRK_RESULT AsyncCommandPlayback::executeDueCommands()
{
    int framesLeft = 10; // number of frames that this update may still execute
    for (bool isWaiting = false; !isWaiting && !mIsPaused;)
    {
        // To seek backwards, the next update replays the capture from the beginning.
        if (mSeekTarget != kNone && mSeekTarget < mCurrentCommand)
        {
            restart();
            return ZIRK_OK;
        }
        ZIRK_TRY(executeNextCommand(framesLeft, &isWaiting));
    }
    return ZIRK_OK;
}

// Releases what the replay has created, and restores the settings that it has changed.
void AsyncCommandPlayback::cleanUp()
{
    for (int i = mSettings.count() - 1; i >= 0; --i)
        if (!(mFlags & ZIRK_QUORIN_REPLAY_KEEP_OBJECTS) &&
            isLiveObject(mSettings[i].handle, mSettings[i].command->kind))
            run(mSettings[i].command->name, mSettings[i].handle, mSettings[i].value);
    mSettings.removeAll();
    DynamicArray<uint32_t> banks; // unloaded last, the newest first
    for (auto each = mHandleMap.begin(); each.isValid(); each.advance())
    {
        const LiveObject live = each->value;
        if (mFlags & ZIRK_QUORIN_REPLAY_KEEP_OBJECTS || !isLiveObject(live.handle, live.kind))
            continue;
        switch (live.kind)
        {
        case Kind::EventDescription:
            while (run("EventDescription::unloadSampleData", live.handle) == ZIRK_OK)
                ;
            break;
        case Kind::EventInstance:
            run("EventInstance::stop", live.handle, "1");
            run("EventInstance::release", live.handle);
            break;
        case Kind::Bus:
            if (live.isLocked)
                run("Bus::unlockChannelGroup", live.handle);
            break;
        case Kind::Bank:
            if (!(mFlags & ZIRK_QUORIN_REPLAY_NO_BANKS)) // with this flag, the host has loaded the banks
                banks.pushBack(live.handle);
            break;
        default:
            break;
        }
    }
    for (int i = banks.count() - 1; i >= 0; --i)
        run("Bank::unload", banks[i]);
    for (CommandEntry &entry : mCommandEntries)
        entry.isSkipped = false;
    mHandleMap.removeAll();
}

// Executes a command that is not in the capture. `command` is its name.
ZIRK_RESULT AsyncCommandPlayback::run(const char *command, uint32_t object, const char *arguments)
{
    alignas(QueuedCommand) char memory[kMaxCommandSize];
    char line[64];
    ZIRK_snprintf(line, sizeof(line), "%u, %s", object, arguments);
    ZIRK_TRY(findParseEntry(command)->command->parse(memory, line, ZIRK_VERSION));
    return runCommand(*reinterpret_cast<QueuedCommand *>(memory));
}

ZIRK_RESULT AsyncCommandPlayback::executeNextCommand(int &framesLeft, bool *isWaiting)
{
    if (mCurrentCommand >= mCommandEntries.count())
    {
        *isWaiting = true;
        finishSeek();
        return stop();
    }
    CommandEntry &entry = mCommandEntries[mCurrentCommand];
    if (entry.parsed->role == ParseRole::Frame && mIsAtPhaseEnd)
        *isWaiting = true;
    else if (entry.parsed->role == ParseRole::Frame)
        ZIRK_TRY(startFrame(entry, framesLeft, isWaiting));
    else
        *isWaiting = mustWait(entry);
    if (*isWaiting)
        return ZIRK_OK;
    executeCommand(entry);
    if (mMustCleanUp) // a callback has started, stopped or released the replay, and so has already set mCurrentCommand
        *isWaiting = true;
    else
        ++mCurrentCommand;
    return ZIRK_OK;
}

ZIRK_RESULT AsyncCommandPlayback::startFrame(const CommandEntry &entry, int &framesLeft, bool *isWaiting)
{
    const uint64_t ticks = ticksOf(entry);
    if (mCurrentCommand < mSeekTarget)
        return ZIRK_OK;
    const uint64_t begin = mSeekTarget == kNone ? ticks : mSeekTicks;
    finishSeek();
    mCurrentTicks = ticks;
    const MixerRate &rate = mManager.mPlayback->mRate;
    if (!std::exchange(mHasStartClock, true))
        mStartClock = mClock - rate.toClocks(begin); // may lie before the mixer's clock 0
    // At mixer rates that aren't multiples of 48 kHz, the times in the capture are rounded, and are rounded again here.
    // No frame may be due too early, so the largest possible rounding error is added.
    const ClockTime due = rate.toClocks(ticks) + (rate.hz % kTicksPerSecond ? 2 * (rate.hz / kTicksPerSecond + 1) : 0);
    // If a load has taken longer than in the recorded game, the rest of the replay is delayed by the same time, rounded
    // down to whole updates.
    const int64_t delay = int64_t(mClock - mStartClock) - int64_t(due) - 1;
    if (std::exchange(mHasWaitedForLoad, false) && delay > 0 && mClocksPerUpdate > 0)
        mStartClock += ClockTime(delay) / mClocksPerUpdate * mClocksPerUpdate;
    *isWaiting = !(mFlags & ZIRK_QUORIN_REPLAY_FAST) && int64_t(mClock - mStartClock) <= int64_t(due);
    if (mFrameCallback)
    {
        const int command = mCurrentCommand;
        ZIRK_TRY(mFrameCallback(hostPointerOf<ZIRK_QUORIN_COMMANDREPLAY>(mHandle), command,
                                float(double(ticks) / kTicksPerSecond), mUserData));
        *isWaiting |= mMustCleanUp || mIsPaused || mSeekTarget != kNone;
    }
    if (!*isWaiting && framesLeft-- == 0)
        *isWaiting = true;
    return ZIRK_OK;
}

// Returns whether the replay must wait before this command: for a load that had ended here in the recorded game, or for
// the end of a phase of the update pass.
bool AsyncCommandPlayback::mustWait(const CommandEntry &entry)
{
    if (entry.parsed->role == ParseRole::EventsUpdated)
        return !std::exchange(mMayPassPhaseMarker, false) && mSeekTarget == kNone &&
               !(mFlags & ZIRK_QUORIN_REPLAY_FAST);
    const bool isLoading = isStillLoading(entry);
    mHasWaitedForLoad |= isLoading;
    return isLoading;
}

bool AsyncCommandPlayback::isStillLoading(const CommandEntry &entry)
{
    switch (entry.parsed->role)
    {
    case ParseRole::FlushCommands:
        return mManager.isLoadingBanks();
    case ParseRole::FlushSampleLoading:
        return mManager.isLoadingBanks() || mManager.isLoadingSamples();
    case ParseRole::BankLoaded:
    {
        const LiveObject *live = findLive(Queued<BankLoadedMarker>::commandIn(*entry.command).bank);
        const ShadowBank *bank = live ? findObject<ShadowBank>(live->handle) : nullptr;
        return bank && bank->mState == ZIRK_QUORIN_LOADING_STATE_LOADING;
    }
    default:
        return false;
    }
}

// --- One command

void AsyncCommandPlayback::executeCommand(CommandEntry &entry)
{
    const ParseRole role = entry.parsed->role;
    if (role == ParseRole::Frame || role == ParseRole::Version || role == ParseRole::EventsUpdated ||
        role == ParseRole::BankLoaded)
        return;
    entry.isSkipped = !shouldExecute(entry);
    if (entry.isSkipped)
        return;
    alignas(QueuedCommand) char memory[kMaxCommandSize];
    QueuedCommand &command = *static_cast<QueuedCommand *>(std::memcpy(memory, entry.command, entry.command->size));
    uint32_t *returnedHandle = command.type->returnedHandle(command);
    const uint32_t recordedHandle = returnedHandle ? std::exchange(*returnedHandle, 0) : 0;
    const ZIRK_RESULT result = fixupInput(entry, command) ? runEntry(entry, command) : ZIRK_ERR_BAD_HANDLE;
    if (result != ZIRK_OK)
        AsyncManager::report(command, result);
    if (returnedHandle)
        fixupOutput(entry, recordedHandle, result == ZIRK_OK ? *returnedHandle : 0);
}

bool AsyncCommandPlayback::shouldExecute(const CommandEntry &entry)
{
    const ParseRole role = entry.parsed->role;
    const bool isObjectMissing = entry.parent != kNone && mCommandEntries[entry.parent].isSkipped;
    if (mFlags & ZIRK_QUORIN_REPLAY_NO_BANKS)
    {
        if (role == ParseRole::LoadBankFile || role == ParseRole::LoadBank || role == ParseRole::UnloadAll)
            return false;
        if (role == ParseRole::ListItem) // finds the item by its ID, so the bank that lists the item isn't needed
            return true;
    }
    return !isObjectMissing && !(role == ParseRole::CreateInstance && hasEndedBeforeSeekTarget(entry));
}

// During a seek: returns whether the event instance that the command creates ends before the seek's target. Then the
// replay doesn't create it. Hosts usually release an instance right after its start, and it plays on until its end. The
// event's length is counted from the release, because the host may have paused the instance before.
bool AsyncCommandPlayback::hasEndedBeforeSeekTarget(const CommandEntry &entry)
{
    if (entry.releaseCommand == 0 || entry.releaseCommand >= mSeekTarget)
        return false;
    const uint64_t started = entry.lastStart ? ticksOf(mCommandEntries[entry.lastStart]) : 0;
    if (entry.lastStart == 0 || started >= mSeekTicks)
        return true;
    const LiveObject *description = findLive(entry.command->object);
    const uint64_t released = ticksOf(mCommandEntries[entry.releaseCommand]);
    return !description || hasEndedAfter(description->handle, (mSeekTicks - std::max(started, released)) / kTicksPerMs);
}

void AsyncCommandPlayback::rememberSetting(QueuedCommand &command)
{
    const bool isKnown =
        std::any_of(mSettings.begin(), mSettings.end(),
                    [&](const Setting &each) { return each.command == command.type && each.handle == command.object; });
    if (isKnown)
        return;
    Setting setting = {command.type, command.object, {}};
    ArgumentWriter value(setting.value, sizeof(setting.value));
    if (readSetting(command, value))
        mSettings.pushBack(setting);
}

ZIRK_RESULT AsyncCommandPlayback::runEntry(const CommandEntry &entry, QueuedCommand &command)
{
    const ParseRole role = entry.parsed->role;
    switch (role)
    {
    case ParseRole::LoadBankFile:
    case ParseRole::LoadBank:
        return loadBank(entry, command);
    case ParseRole::CreateInstance:
        return createInstance(command);
    default:
        break;
    }
    ZIRK_REQUIRE(command.type->isReplayable, ZIRK_ERR_NOT_SUPPORTED);
    if (command.type->kind == Kind::Bus || command.type->kind == Kind::VCA)
        rememberSetting(command);
    const bool isSeeking = mSeekTarget != kNone;
    LiveObject *event =
        isSeeking && command.type->kind == Kind::EventInstance ? findLive(entry.command->object) : nullptr;
    if (event)
        extrapolatePosition(*event, ticksOf(entry));
    else if (isSeeking && role == ParseRole::SetBusPaused)
        eachEvent([&](LiveObject &each) { extrapolatePosition(each, ticksOf(entry)); });
    const bool isRestart = event && role == ParseRole::Start && !isStopped(command.object);
    ZIRK_TRY(runCommand(command));
    if (event && (role == ParseRole::Start || role == ParseRole::SetTimelinePosition))
        event->position = isRestart ? 0 : timelinePosition(command.object);
    else if (role == ParseRole::LockChannelGroup)
        findLive(entry.command->object)->isLocked = true;
    else if (role == ParseRole::UnlockChannelGroup)
        findLive(entry.command->object)->isLocked = false;
    return ZIRK_OK;
}

// Returns "Master.bank" for "C:\\banks\\Master.bank" or "banks/Master.bank".
static const char *fileNameOf(const char *path)
{
    const char *name = path;
    for (; *path; ++path)
        if (*path == '/' || *path == '\\')
            name = path + 1;
    return name;
}

ZIRK_RESULT AsyncCommandPlayback::loadBank(const CommandEntry &entry, QueuedCommand &command)
{
    char arguments[1024], path[512];
    const bool isFile = entry.parsed->role == ParseRole::LoadBankFile;
    if (isFile)
    {
        arguments[0] = ' '; // the parser skips one space before a text, as in a capture's line
        ArgumentWriter line(arguments + 1, sizeof(arguments) - 1);
        command.type->formatArguments(command, line);
        char *rest = arguments, *name;
        uint32_t flags;
        ZIRK_TRY(ZIRK_ParseTextField(rest, 2, name));
        ZIRK_TRY(ZIRK_ParseArg(rest, flags));
        path[0] = 0;
        if (!mBankPath.isEmpty())
        {
            ZIRK_strcpy_safe(path, mBankPath.text(), sizeof(path));
            if (*fileNameOf(path))
                ZIRK_strcat_safe(path, "/", sizeof(path));
            name = const_cast<char *>(fileNameOf(name));
        }
        ZIRK_strcat_safe(path, name, sizeof(path));
        ZIRK_snprintf(arguments, sizeof(arguments), " %s, %u, 0", path, flags);
        ZIRK_TRY(command.type->parse(&command, arguments, ZIRK_VERSION));
        command.object = mManager.handle();
    }
    if (!mLoadBankCallback)
        return isFile ? runCommand(command) : ZIRK_ERR_NOT_SUPPORTED;
    const ZIRK_GUID id = getBankGUIDForCommand(entry);
    ZIRK_QUORIN_BANK *bank = nullptr;
    ZIRK_TRY(mLoadBankCallback(hostPointerOf<ZIRK_QUORIN_COMMANDREPLAY>(mHandle), mCurrentCommand, &id,
                               isFile ? path : nullptr, ZIRK_QUORIN_LOAD_BANK_NONBLOCKING, &bank, mUserData));
    return useHostObject(bank, command);
}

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
ZIRK_RESULT AsyncCommandPlayback::useHostObject(const void *object, QueuedCommand &command)
{
    const uint32_t handle = handleOf(object);
    ZIRK_REQUIRE(!handle || isLiveObject(handle, command.type->returnedKind), ZIRK_ERR_BAD_HANDLE);
    *command.type->returnedHandle(command) = handle;
    return ZIRK_OK;
}

// The command that loads a bank doesn't contain the bank's ID. The BankLoadedMarker contains it, which the capture has
// where the load had ended.
ZIRK_GUID AsyncCommandPlayback::getBankGUIDForCommand(const CommandEntry &entry) const
{
    for (const CommandEntry *later = &entry; later != mCommandEntries.end(); ++later)
        if (later->parsed->role == ParseRole::BankLoaded)
            if (const BankLoadedMarker &marker = Queued<BankLoadedMarker>::commandIn(*later->command);
                // The ID is zero if the load had failed, or was still running when the capture began.
                marker.bank == returnedHandleOf(entry) && !(marker.id == ZIRK_GUID{}))
                return marker.id;
    return {};
}

// --- Handles

bool AsyncCommandPlayback::isLiveObject(uint32_t handle, Kind kind) const
{
    return runtimeIndexOf(handle) == mManager.mIndex && findTarget(handle, kind);
}

AsyncCommandPlayback::LiveObject *AsyncCommandPlayback::findLive(uint32_t recordedHandle)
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
    if (const LiveObject *live = findLive(recordedHandle))
    {
        command.object = live->handle;
        return true;
    }
    if (entry.parsed->role == ParseRole::ListItem)
        return true;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "AsyncCommandPlayback", "fixupInput",
             "WARNING.  Command %s (%d) handle %d failed to match any runtime handle\n", command.type->name,
             mCurrentCommand, int(recordedHandle));
    command.object = 0;
    return false;
}

// Stores which object of the replay the recorded handle stands for from now on.
void AsyncCommandPlayback::fixupOutput(CommandEntry &entry, uint32_t recordedHandle, uint32_t live)
{
    entry.isSkipped = !live;
    const Kind kind = entry.command->type->returnedKind;
    if (recordedHandle && live)
    {
        if (LiveObject *known = findLive(recordedHandle); known && known->handle == live)
            return;
        ZIRK_CHECK(mHandleMap.forceInsert(mapKeyOf(recordedHandle), {kind, live, false, 0, ticksOf(entry)}) == ZIRK_OK);
    }
    else if (live)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "AsyncCommandPlayback", "fixupOutput",
                 "WARNING.   Command %s (%d) handle %d now exists, in playback file it was not found\n",
                 entry.command->type->name, mCurrentCommand, int(live));
    else if (recordedHandle)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "AsyncCommandPlayback", "fixupOutput",
                 "WARNING.   Command %s (%d) handle %d no longer exists\n", entry.command->type->name, mCurrentCommand,
                 int(recordedHandle));
}
