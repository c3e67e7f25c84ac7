// Replays a capture, which is a text file with the recorded calls of a host. The replay gives each command at its
// recorded time, as if the host had called. It creates its own banks and event instances, and replaces each handle in
// the capture by the handle of the replay's own object. Times are in ticks, which are samples at 48 kHz. A clock counts
// samples at the mixer's own rate.
//
//     asynccommandplayback.cpp        loads the capture, and has the getters for the host
//     asynccommandplayback_run.cpp    executes the commands
#pragma once
#include "capture/commandstore.h"
#include "command/command.h"
#include "manager/manager.h"

#include <bit>

class AsyncCommandPlayback final : public CommandSource, public Handled<Kind::CommandReplay>
{
public:
    explicit AsyncCommandPlayback(Manager &manager) : mManager(manager) {}
    ~AsyncCommandPlayback() override { mManager.mHandles.remove(*this); }

    // Loads a capture. Lines that can't be parsed are skipped with a warning. `flags` are ZIRK_QUORIN_REPLAY_FLAGS. The
    // caller doesn't need the API lock.
    ZIRK_RESULT load(const char *filename, uint32_t flags);

    // --- Called by the host, with the API lock. Here, times are in seconds.
    ZIRK_RESULT getLength(float &length);
    ZIRK_RESULT getCommandCount(int &count);
    ZIRK_RESULT getCommandInfo(int index, ZIRK_QUORIN_COMMAND_INFO &info);
    ZIRK_RESULT getCommandString(int index, char *buffer, int length);
    ZIRK_RESULT findCommandAtTime(float time, int &index); // `index`: of the first FrameMarker at `time` or later
    ZIRK_RESULT getCurrentCommand(int *index, float *time);
    ZIRK_RESULT getPlaybackState(ZIRK_QUORIN_PLAYBACK_STATE &state);

    // The replay starts, stops or seeks in the next update.
    ZIRK_RESULT start();
    ZIRK_RESULT stop();
    ZIRK_RESULT release(); // the next update deletes the replay
    ZIRK_RESULT seekToCommand(int index);
    ZIRK_RESULT seekToTime(float time);

    // Set by the host.
    ZIRK_RESULT setBankPath(const char *path) { return mBankPath.set(path); }
    bool mIsPaused = false;
    ZIRK_QUORIN_REPLAY_FRAME_CALLBACK mFrameCallback = nullptr;
    ZIRK_QUORIN_REPLAY_LOADBANK_CALLBACK mLoadBankCallback = nullptr;
    ZIRK_QUORIN_REPLAY_CREATEINSTANCE_CALLBACK mCreateInstanceCallback = nullptr;
    void *mUserData = nullptr;

    // --- Called in the update pass.
    ZIRK_RESULT update() override;
    // True when the host has released the replay, and the replay's objects are released, too.
    bool isReleased() const override { return mIsReleased && !mMustUndoChanges; }

private:
    static constexpr int kNone = -1;

    // A command of the capture, and what the replay needs to know about it.
    struct CommandEntry
    {
        const char *name;       // in the capture; may be that of an older version
        QueuedCommand *command; // with the handles of the recorded game
        int creatorIndex;       // index of the command that returned the object which this command changes, or kNone
        int frame;              // index of the frame that contains the command; -1 before the first frame
        int releaseIndex; // index of the command that releases the event instance which this command creates, or 0
        // The replay has skipped this command, or the command has failed. If it should have returned an object, all
        // commands for that object are skipped, too.
        bool isSkipped;

        ReplayRole role() const { return command->type->role; }
    };
    // The commands that the recorded game executed in one update.
    struct Frame
    {
        int markerIndex; // index of the FrameMarker with which the frame begins
        uint64_t ticks;  // time since the first frame
    };
    // The object in this replay that a handle in the capture stands for.
    struct ReplayObject
    {
        uint32_t handle;
        bool isLocked; // the object is a bus, and the replay has locked its channel group
    };
    class Loader;

    // Converts a handle to a key for Map. Map chooses its buckets by the low bits of the key, but the lowest byte of a
    // handle is nearly always the same. So this byte is moved to the top.
    static uint32_t mapKeyOf(uint32_t handle) { return std::rotr(handle, 8); }
    bool isCommandIndex(int index) const { return index >= 0 && index < mCommandEntries.count(); }
    static uint32_t returnedHandleOf(const CommandEntry &entry);
    // Returns the capture's time at which the command was recorded: the time of its frame.
    uint64_t ticksOf(const CommandEntry &entry) const { return entry.frame < 0 ? 0 : mFrames[entry.frame].ticks; }
    // Returns the index of the first frame at `time` (in seconds) or later, or the number of frames if there is none.
    int findFrame(float time) const;
    ZIRK_RESULT getCommand(int index, const CommandEntry **entry) const; // fails if the index is invalid

    // Releases what the replay has created. All buses and VCAs that it has used get their default settings.
    void undoChanges();
    void restart(); // the next update calls undoChanges(), and replays the capture from its beginning
    // Two arguments of the next functions: `framesLeft` is the number of frames that this update may still execute.
    // `isWaiting` becomes true when the rest of the capture must wait for a later update.
    ZIRK_RESULT startFrameIfDue(const CommandEntry &entry, int &framesLeft, bool *isWaiting);
    bool isStillLoading(const CommandEntry &entry);
    ZIRK_RESULT executeNextCommand(int &framesLeft, bool *isWaiting);
    void executeCommand(CommandEntry &entry);
    bool shouldExecute(const CommandEntry &entry);
    ZIRK_RESULT executeOnReplayObject(const CommandEntry &entry, QueuedCommand &command);
    ZIRK_RESULT loadBank(const CommandEntry &entry, QueuedCommand &command);
    ZIRK_RESULT createInstance(QueuedCommand &command);
    // `hostPointer` is a public pointer to the object, such as ZIRK_QUORIN_BANK *.
    ZIRK_RESULT useHostObject(const void *hostPointer, QueuedCommand &command);
    void beginSeek(int command, int targetIndex, uint64_t ticks);
    ReplayObject *findReplayObject(uint32_t recordedHandle);
    // These two functions connect the recorded handles with the replay's own objects. fixupInput is called before a
    // command is executed, for the object that the command changes. fixupOutput is called afterwards, for the object
    // that the command has returned.
    bool fixupInput(const CommandEntry &entry, QueuedCommand &command);
    void fixupOutput(CommandEntry &entry, uint32_t recordedHandle, uint32_t replayHandle);
    ZIRK_GUID getBankGUIDForCommand(const CommandEntry &entry) const;

    Manager &mManager;
    CommandStore mEmbeddedCommands; // contains the commands to which mCommandEntries points
    DynamicArray<CommandEntry> mCommandEntries;
    DynamicArray<Frame> mFrames;
    uint32_t mFlags = 0; // a ZIRK_QUORIN_REPLAY_FLAGS
    String mBankPath;    // the folder from which banks are loaded; empty: the folder that the recorded host used

    bool mIsRunning = false;
    bool mMustUndoChanges = false; // the next update first releases what the replay has created
    bool mIsReleased = false;      // by the host
    int mCurrentCommand = 0;       // index of the command that is being executed or, between updates, of the next one
    uint64_t mCurrentTicks = 0;    // time of the current frame, in the capture
    // During a seek: index of the FrameMarker at which the seek ends, or the number of commands if the seek goes to the
    // end of the capture. Otherwise kNone.
    int mSeekTargetIndex = kNone;
    bool mIsSeekingBack = false; // the requested command was already executed, so the next update restarts the replay
    int mSeekCommand = 0;        // the command that the host has requested; the seek ends at the next FrameMarker
    uint64_t mSeekTicks = 0;     // the time that the host has requested; the frame at mSeekTargetIndex may begin later
    bool mHasStartClock = false; // mStartClock is set
    ClockTime mStartClock = 0;   // mixer clock at which the capture's time is 0
    ClockTime mClock = 0;        // mixer clock at the last update
    Map<uint32_t, ReplayObject> mHandleMap; // key: mapKeyOf() of the handle in the capture
};

// --- Implemented in api/, which has the commands, and knows the objects that belong to the host's handles.

// Undoes what a replay has done with an object, if the object still exists. See resetState() in api/initialstate.h.
// `isLocked`: the object is a bus, and the replay has locked its channel group.
void resetObject(uint32_t handle, bool isLocked);
// Moves an event instance to `position`, in ms, if the event ends by itself.
void seekOneshot(uint32_t eventInstance, int position);
// Changes the folder from which a command loads a bank, unless `folder` is empty. Returns the path of the bank, or null
// if the command doesn't load a file.
const char *setBankFolder(QueuedCommand &command, const char *folder);
