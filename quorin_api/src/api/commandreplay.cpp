// Capture and replay of the host's calls are not there yet. Every call says so.
#include "api/call.h"

#define NOT_BUILT(method)                                                                                              \
    ZIRK_RESULT Quorin::method                                                                                         \
    {                                                                                                                  \
        return fail(ZIRK_ERR_NOT_BUILT, Kind::System, HOST_CALL());                                                    \
    }

NOT_BUILT(System::startCommandCapture(const char *, ZIRK_QUORIN_CAPTURE_FLAGS))
NOT_BUILT(System::stopCommandCapture())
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
