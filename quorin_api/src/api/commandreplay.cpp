// The functions with which a host records its calls in a file (a capture), and replays such a file.
//
// Captures and replays may only be added and removed while no update pass runs. So startCapture(), stopCapture() and
// loadReplay() create a PassLockScope. This scope enters other locks and then the API lock, so the thread must not hold
// the API lock yet. For this reason, the exported methods call these three functions with CALL_UNLOCKED (api/call.h),
// not with CALL.
//
// In the code, a printer writes the text of a capture, and a playback (AsyncCommandPlayback) is a replay.
#include "api/initialstate.h"
#include "capture/asynccommandplayback.h"
#include "capture/asynccommandprinter.h"

// --- Capture

namespace
{
ZIRK_RESULT startCapture(Manager &manager, const char *filename, ZIRK_QUORIN_CAPTURE_FLAGS flags)
{
    ZIRK_REQUIRE(manager.isInitialized(), ZIRK_ERR_RUNTIME_NOT_READY);
    AsyncManager &commands = *manager.mAsyncManager;
    const AsyncManager::PassLockScope lock(commands);
    ZIRK_TRY(lock.result()); // fails in a callback that must not block
    // The host can only have one capture (mPrimaryPrinter), because a second one could write to the same file. Captures
    // of tools don't count. The public headers promise the result ZIRK_ERR_BANK_LOADED for this case, though no bank is
    // involved.
    ZIRK_REQUIRE(!commands.mPrimaryPrinter, ZIRK_ERR_BANK_LOADED);
    Owned<AsyncCommandFilePrinter> printer = make<AsyncCommandFilePrinter>(manager);
    ZIRK_ASSERT_TEXT(printer, "_memory", ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(printer->open(filename, flags & ZIRK_QUORIN_CAPTURE_FLUSH));
    ZIRK_TRY(printer->printHeader());
    if (!(flags & ZIRK_QUORIN_CAPTURE_NO_INITIAL_STATE))
        printInitialState(manager, *printer);
    CommandPrinter *capture = printer.get();
    ZIRK_TRY(commands.addPrinter(std::move(printer)));
    commands.mPrimaryPrinter = capture;
    return ZIRK_OK;
}

ZIRK_RESULT stopCapture(Manager &manager)
{
    ZIRK_REQUIRE(manager.isInitialized(), ZIRK_ERR_RUNTIME_NOT_READY);
    AsyncManager &commands = *manager.mAsyncManager;
    {
        const AsyncManager::PassLockScope lock(commands);
        ZIRK_TRY(lock.result());
        if (!commands.mPrimaryPrinter)
            return ZIRK_OK;
    }
    // Executes the queued commands, so that the capture contains them. The result doesn't matter here: it may come from
    // commands of other threads. If a host callback in an update pass calls this function, the pass has already
    // executed the queued commands.
    if (!commands.isInPass())
        commands.flush(/*waitForSamples*/ false);
    const AsyncManager::PassLockScope lock(commands);
    ZIRK_TRY(lock.result());
    if (commands.mPrimaryPrinter && !commands.isInPass())
        printFlushCommands(*commands.mPrimaryPrinter, manager);
    const Owned<CommandPrinter> printer = commands.removePrinter(std::exchange(commands.mPrimaryPrinter, nullptr));
    return printer ? static_cast<AsyncCommandFilePrinter &>(*printer).close() : ZIRK_OK;
}
} // namespace

ZIRK_RESULT Quorin::System::startCommandCapture(const char *filename, ZIRK_QUORIN_CAPTURE_FLAGS flags)
{
    return CALL_UNLOCKED(startCapture, filename, flags);
}
ZIRK_RESULT Quorin::System::stopCommandCapture()
{
    return CALL_UNLOCKED(stopCapture);
}

// --- Replay

namespace
{
// Loads the file without the API lock, so that other calls aren't blocked.
ZIRK_RESULT loadReplay(Manager &manager, const char *filename, ZIRK_QUORIN_REPLAY_FLAGS flags,
                       Quorin::CommandReplay *&replay)
{
    ZIRK_REQUIRE(manager.isInitialized(), ZIRK_ERR_RUNTIME_NOT_READY);
    AsyncManager &commands = *manager.mAsyncManager;
    Owned<AsyncCommandPlayback> playback = make<AsyncCommandPlayback>(manager);
    ZIRK_ASSERT_TEXT(playback, "_memory", ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(playback->load(filename, flags));
    const AsyncManager::PassLockScope lock(commands);
    ZIRK_TRY(lock.result());
    ZIRK_TRY(manager.mHandles.add(*playback));
    const uint32_t handle = playback->mHandle;
    ZIRK_TRY(commands.addCommandSource(std::move(playback))); // from now on, each update pass updates the replay
    replay = hostPointerOf<Quorin::CommandReplay>(handle);
    return ZIRK_OK;
}

using Playback = AsyncCommandPlayback;
} // namespace

void resetObject(uint32_t handle, bool isLocked)
{
    if (const auto *bank = findObject<ShadowBank>(handle))
        resetState(*bank);
    if (const auto *event = findObject<ShadowEventDescription>(handle))
        resetState(*event);
    if (const auto *instance = findObject<ShadowEventInstance>(handle))
        resetState(*instance);
    if (const auto *bus = findObject<ShadowBus>(handle))
        resetState(*bus, isLocked);
    if (const auto *vca = findObject<ShadowVCA>(handle))
        resetState(*vca);
}

// --- The exported methods

ZIRK_RESULT Quorin::System::loadCommandReplay(const char *filename, ZIRK_QUORIN_REPLAY_FLAGS flags,
                                              CommandReplay **replay)
{
    return CALL_UNLOCKED(loadReplay, filename, flags, replay);
}

bool Quorin::CommandReplay::isValid() const
{
    return isValidHandle<Playback>(this);
}
ZIRK_RESULT Quorin::CommandReplay::getSystem(System **system)
{
    return CALL(getSystemOf<Playback>, system);
}
ZIRK_RESULT Quorin::CommandReplay::getLength(float *length)
{
    return CALL(&Playback::getLength, length);
}
ZIRK_RESULT Quorin::CommandReplay::getCommandCount(int *count)
{
    return CALL(&Playback::getCommandCount, count);
}
ZIRK_RESULT Quorin::CommandReplay::getCommandInfo(int commandindex, ZIRK_QUORIN_COMMAND_INFO *info)
{
    return CALL(&Playback::getCommandInfo, commandindex, info);
}
ZIRK_RESULT Quorin::CommandReplay::getCommandString(int commandindex, char *buffer, int length)
{
    return CALL(&Playback::getCommandString, commandindex, buffer, length);
}
ZIRK_RESULT Quorin::CommandReplay::getCommandAtTime(float time, int *commandIndex)
{
    return CALL(&Playback::findCommandAtTime, time, commandIndex);
}
ZIRK_RESULT Quorin::CommandReplay::setBankPath(const char *bankpath)
{
    // Null means no path. CALL would refuse null, so the call gets an empty text instead.
    const char *path = bankpath ? bankpath : "";
    return call<&Playback::setBankPath>(HOST_CALL(bankpath), path);
}
ZIRK_RESULT Quorin::CommandReplay::start()
{
    return CALL(&Playback::start);
}
ZIRK_RESULT Quorin::CommandReplay::stop()
{
    return CALL(&Playback::stop);
}
ZIRK_RESULT Quorin::CommandReplay::seekToTime(float time)
{
    return CALL(&Playback::seekToTime, time);
}
ZIRK_RESULT Quorin::CommandReplay::seekToCommand(int commandindex)
{
    return CALL(&Playback::seekToCommand, commandindex);
}
ZIRK_RESULT Quorin::CommandReplay::setPaused(bool paused)
{
    return CALL(setMember<&Playback::mIsPaused>, paused);
}
ZIRK_RESULT Quorin::CommandReplay::getPaused(bool *paused)
{
    return CALL(getMember<&Playback::mIsPaused>, paused);
}
ZIRK_RESULT Quorin::CommandReplay::getPlaybackState(ZIRK_QUORIN_PLAYBACK_STATE *state)
{
    return setIfFailed(CALL(&Playback::getPlaybackState, state), state, ZIRK_QUORIN_PLAYBACK_STOPPED);
}
ZIRK_RESULT Quorin::CommandReplay::getCurrentCommand(int *commandindex, float *currenttime)
{
    return CALL(&Playback::getCurrentCommand, commandindex, currenttime);
}
ZIRK_RESULT Quorin::CommandReplay::release()
{
    return CALL(&Playback::release);
}
ZIRK_RESULT Quorin::CommandReplay::setFrameCallback(ZIRK_QUORIN_REPLAY_FRAME_CALLBACK callback)
{
    return CALL(setMember<&Playback::mFrameCallback>, callback);
}
ZIRK_RESULT Quorin::CommandReplay::setLoadBankCallback(ZIRK_QUORIN_REPLAY_LOADBANK_CALLBACK callback)
{
    return CALL(setMember<&Playback::mLoadBankCallback>, callback);
}
ZIRK_RESULT Quorin::CommandReplay::setCreateInstanceCallback(ZIRK_QUORIN_REPLAY_CREATEINSTANCE_CALLBACK callback)
{
    return CALL(setMember<&Playback::mCreateInstanceCallback>, callback);
}
ZIRK_RESULT Quorin::CommandReplay::setUserData(void *userdata)
{
    return CALL(setMember<&Playback::mUserData>, userdata);
}
ZIRK_RESULT Quorin::CommandReplay::getUserData(void **userdata)
{
    return CALL(getMember<&Playback::mUserData>, userdata);
}
