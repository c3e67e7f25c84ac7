// Capture and replay of the host's calls.
#include "api/call.h"
#include "capture/asynccommandprinter.h"

// --- Capture

namespace
{
ZIRK_RESULT startCapture(Manager &manager, const char *filename, ZIRK_QUORIN_CAPTURE_FLAGS flags)
{
    ZIRK_REQUIRE(manager.isInitialized(), ZIRK_ERR_RUNTIME_NOT_READY);
    AsyncManager &commands = *manager.mAsyncManager;
    ZIRK_REQUIRE(commands.isInPass() || commands.mayWait(), ZIRK_ERR_WRONG_THREAD);
    const AsyncManager::PassScope lock(commands);
    ZIRK_TRY(lock.result());
    ZIRK_REQUIRE(!commands.mPrimaryPrinter, ZIRK_ERR_BANK_LOADED); // its file may be the same
    Owned<AsyncCommandFilePrinter> printer = make<AsyncCommandFilePrinter>(manager);
    ZIRK_ASSERT_TEXT(printer, "_memory", ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(printer->open(filename, flags & ZIRK_QUORIN_CAPTURE_FLUSH));
    ZIRK_TRY(printer->printHeader());
    if (!(flags & ZIRK_QUORIN_CAPTURE_NO_INITIAL_STATE))
        printInitialState(manager, *printer);
    CommandPrinter *primary = printer.get();
    ZIRK_TRY(commands.addPrinter(std::move(printer)));
    commands.mPrimaryPrinter = primary;
    return ZIRK_OK;
}

ZIRK_RESULT stopCapture(Manager &manager)
{
    ZIRK_REQUIRE(manager.isInitialized(), ZIRK_ERR_RUNTIME_NOT_READY);
    AsyncManager &commands = *manager.mAsyncManager;
    {
        const AsyncManager::PassScope lock(commands);
        ZIRK_TRY(lock.result());
        if (!commands.mPrimaryPrinter)
            return ZIRK_OK;
    }
    if (!commands.isInPass()) // there all has been done that is to be in it
        objectOf<Quorin::System>(manager.handle())->flushCommands(); // what others have asked for may fail
    const AsyncManager::PassScope lock(commands);
    ZIRK_TRY(lock.result());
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

#define NOT_BUILT(method)                                                                                              \
    ZIRK_RESULT Quorin::method                                                                                         \
    {                                                                                                                  \
        return fail(ZIRK_ERR_NOT_BUILT, Kind::System, HOST_CALL());                                                    \
    }

NOT_BUILT(System::loadCommandReplay(const char *, ZIRK_QUORIN_REPLAY_FLAGS, CommandReplay **))

bool Quorin::CommandReplay::isValid() const
{
    return false;
}
NOT_BUILT(CommandReplay::getSystem(System **))
NOT_BUILT(CommandReplay::getLength(float *))
NOT_BUILT(CommandReplay::getCommandCount(int *))
NOT_BUILT(CommandReplay::getCommandInfo(int, ZIRK_QUORIN_COMMAND_INFO *))
NOT_BUILT(CommandReplay::getCommandString(int, char *, int))
NOT_BUILT(CommandReplay::getCommandAtTime(float, int *))
NOT_BUILT(CommandReplay::setBankPath(const char *))
NOT_BUILT(CommandReplay::start())
NOT_BUILT(CommandReplay::stop())
NOT_BUILT(CommandReplay::seekToTime(float))
NOT_BUILT(CommandReplay::seekToCommand(int))
NOT_BUILT(CommandReplay::setPaused(bool))
NOT_BUILT(CommandReplay::getPaused(bool *))
NOT_BUILT(CommandReplay::getPlaybackState(ZIRK_QUORIN_PLAYBACK_STATE *))
NOT_BUILT(CommandReplay::getCurrentCommand(int *, float *))
NOT_BUILT(CommandReplay::release())
NOT_BUILT(CommandReplay::setFrameCallback(ZIRK_QUORIN_REPLAY_FRAME_CALLBACK))
NOT_BUILT(CommandReplay::setLoadBankCallback(ZIRK_QUORIN_REPLAY_LOADBANK_CALLBACK))
NOT_BUILT(CommandReplay::setCreateInstanceCallback(ZIRK_QUORIN_REPLAY_CREATEINSTANCE_CALLBACK))
NOT_BUILT(CommandReplay::setUserData(void *))
NOT_BUILT(CommandReplay::getUserData(void **))
