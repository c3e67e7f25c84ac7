// Replays a capture. Each command is issued at its recorded time, as if the host called, on objects that the replay has
// created itself: each recorded handle is mapped to a living object.
//
//     asynccommandplayback.cpp        loading, and what a host may ask
//     asynccommandplayback_run.cpp    playing
#pragma once
#include "capture/asynccommandparser.h"
#include "capture/commandstore.h"
#include "manager/manager.h"

#include <bit>

class AsyncCommandPlayback final : public CommandSource, public Handled<Kind::CommandReplay>
{
public:
    explicit AsyncCommandPlayback(Manager &manager) : mManager(manager) {}
    ~AsyncCommandPlayback() override { mManager.mHandles.remove(*this); }

    Manager &manager() const { return mManager; }

    // Needs no lock. Skips lines that it can't parse, with a warning.
    ZIRK_RESULT load(const char *filename, uint32_t flags);

    // --- All under the API lock. Times are in seconds.
    ZIRK_RESULT getLength(float &length);
    ZIRK_RESULT getCommandCount(int &count);
    ZIRK_RESULT getCommandInfo(int index, ZIRK_QUORIN_COMMAND_INFO &info);
    ZIRK_RESULT getCommandString(int index, char *buffer, int length);
    ZIRK_RESULT findCommandAtTime(float time, int &index);
    ZIRK_RESULT getCurrentCommand(int *index, float *time);
    ZIRK_RESULT getPlaybackState(ZIRK_QUORIN_PLAYBACK_STATE &state);

    // These take effect in the next update.
    ZIRK_RESULT start();
    ZIRK_RESULT stop();
    ZIRK_RESULT release(); // the handle is stale at once
    ZIRK_RESULT seekToCommand(int index);
    ZIRK_RESULT seekToTime(float time);

    // Set by the host.
    ZIRK_RESULT setBankPath(const char *path) { return mBankPath.set(path); }
    bool mIsPaused = false;
    ZIRK_QUORIN_REPLAY_FRAME_CALLBACK mFrameCallback = nullptr;
    ZIRK_QUORIN_REPLAY_LOADBANK_CALLBACK mLoadBankCallback = nullptr;
    ZIRK_QUORIN_REPLAY_CREATEINSTANCE_CALLBACK mCreateInstanceCallback = nullptr;
    void *mUserData = nullptr;

    // --- In a pass.
    ZIRK_RESULT update() override;
    ZIRK_RESULT finishUpdate() override;
    // Released, and its objects are cleaned up.
    bool isReleased() const override { return mIsReleased && !mMustCleanUp; }

private:
    static constexpr int kNone = -1;

    struct CommandEntry
    {
        const ParseEntry *parsed;
        QueuedCommand *command; // as it was captured
        int parent;             // index of the command that created its object; kNone if there is none
        int frame;              // index of its frame; -1 before the first one
        // For a command that creates an event: index of the event's last start, or 0 if it was stopped after that.
        int lastStart;
        int releaseCommand; // for a command that creates an event: index of the event's release, or 0 if it is never
                            // released
        bool isSkipped;     // created nothing in this run, so commands for its object are skipped
    };
    struct Frame
    {
        int command;
        uint64_t ticks; // time since the first frame
    };
    // The living object that a recorded handle stands for in this run.
    struct LiveObject
    {
        Kind kind;
        uint32_t handle;
        bool isLocked; // for a bus: the replay has locked its channel group
        // During a seek: an event's timeline position in ms, and the time in the capture at which it was there.
        double position;
        uint64_t ticks;
    };
    // What the host had set on a bus or VCA before the replay changed it. Restored when the replay ends.
    struct Setting
    {
        const CommandType *command;
        uint32_t handle;
        char value[32];
    };
    class Loader;

    // Makes a map key of a handle. A map chooses its buckets by the low bits of the key, but the lowest byte is nearly
    // the same in all handles.
    static uint32_t mapKeyOf(uint32_t handle) { return std::rotr(handle, 8); }
    bool isCommand(int index) const { return index >= 0 && index < mCommandEntries.count(); }
    static uint32_t returnedHandleOf(const CommandEntry &entry);
    uint64_t ticksOf(const CommandEntry &entry) const { return entry.frame < 0 ? 0 : mFrames[entry.frame].ticks; }
    int findFrame(float time) const;
    ZIRK_RESULT getCommand(int index, const CommandEntry **entry) const;

    void cleanUp();
    void restart();
    ZIRK_RESULT executeDueCommands();
    ZIRK_RESULT startFrame(const CommandEntry &entry, int &framesLeft, bool *isWaiting);
    bool mustWait(const CommandEntry &entry);
    bool isStillLoading(const CommandEntry &entry);
    ZIRK_RESULT executeNextCommand(int &framesLeft, bool *isWaiting);
    void executeCommand(CommandEntry &entry);
    bool shouldExecute(const CommandEntry &entry);
    bool hasEndedBeforeSeekTarget(const CommandEntry &entry);
    void rememberSetting(QueuedCommand &command);
    ZIRK_RESULT runEntry(const CommandEntry &entry, QueuedCommand &command);
    ZIRK_RESULT loadBank(const CommandEntry &entry, QueuedCommand &command);
    ZIRK_RESULT createInstance(QueuedCommand &command);
    ZIRK_RESULT useHostObject(const void *object, QueuedCommand &command);
    void beginSeek(int target, uint64_t ticks);
    void finishSeek();
    static void extrapolatePosition(LiveObject &event, uint64_t ticks);
    template <class Step> void eachEvent(Step step);
    LiveObject *findLive(uint32_t recorded);
    bool fixupInput(const CommandEntry &entry, QueuedCommand &command);
    void fixupOutput(CommandEntry &entry, uint32_t recorded, uint32_t live);
    bool isLiveObject(uint32_t handle, Kind kind) const;
    ZIRK_GUID getBankGUIDForCommand(const CommandEntry &entry) const;
    ZIRK_RESULT run(const char *command, uint32_t object, const char *arguments = "");

    Manager &mManager;
    CommandStore mStoredCommands;
    DynamicArray<CommandEntry> mCommandEntries;
    DynamicArray<Frame> mFrames;
    uint32_t mFlags = 0; // a ZIRK_QUORIN_REPLAY_FLAGS
    String mBankPath;

    bool mIsRunning = false;
    bool mMustCleanUp = false; // the next update cleans up, even if the replay starts again in it
    bool mIsReleased = false;
    int mCurrentCommand = 0;    // index of the next command to execute
    uint64_t mCurrentTicks = 0; // time of the last frame that was reached
    int mSeekTarget = kNone; // index of the frame command to seek to, or the number of commands; kNone outside a seek
    uint64_t mSeekTicks = 0; // the requested time, which may lie before that frame
    bool mHasStartClock = false;    // mStartClock is set
    ClockTime mStartClock = 0;      // mixer clock at which the capture's time is 0
    ClockTime mClock = 0;           // mixer clock at the last update
    ClockTime mClocksPerUpdate = 0; // mixer clocks between the last two updates
    bool mHasWaitedForLoad = false; // the replay has waited for a load since the last frame
    bool mIsInFinishUpdate = false;
    bool mMayPassPhaseMarker = false; // in finishUpdate: one EventsUpdatedMarker may be passed
    Map<uint32_t, LiveObject> mHandleMap;
    DynamicArray<Setting> mSettings;
};

// --- Implemented in api/, which knows the host's objects.
// True if the event ends by itself.
bool isOneshot(uint32_t eventInstance);
bool isStopped(uint32_t eventInstance);
// Position on the timeline in ms. For a stopped event, where its next start begins.
int timelinePosition(uint32_t eventInstance);
// Speed of the event's timeline against the mixer's clock; 0 while the event or a bus above it is paused.
double timelineSpeedOf(uint32_t eventInstance);
// True if an event that was started `milliseconds` ago has ended by itself.
bool hasEndedAfter(uint32_t eventDescription, uint64_t milliseconds);
// Writes the current value of the bus or VCA setting that `command` changes, as that command's argument. False for
// other commands.
bool readSetting(const QueuedCommand &command, ArgumentWriter &value);
