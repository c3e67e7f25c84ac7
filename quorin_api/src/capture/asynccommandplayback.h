// A capture, played again: each command is given to the runtime as if the host called, when its time has come, and on
// the objects that the replay's own commands have made.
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

    // Without a lock. What can't be read is passed over with a warning.
    ZIRK_RESULT load(const char *filename, uint32_t flags);

    // --- Under the API lock, all of it. Times are in seconds.
    ZIRK_RESULT getLength(float &length);
    ZIRK_RESULT getCommandCount(int &count);
    ZIRK_RESULT getCommandInfo(int index, ZIRK_QUORIN_COMMAND_INFO &info);
    ZIRK_RESULT getCommandString(int index, char *buffer, int length);
    ZIRK_RESULT findCommandAtTime(float time, int &index);
    ZIRK_RESULT getCurrentCommand(int *index, float *time);
    ZIRK_RESULT getPlaybackState(ZIRK_QUORIN_PLAYBACK_STATE &state);

    // The next update does it.
    ZIRK_RESULT start();
    ZIRK_RESULT stop();
    ZIRK_RESULT release(); // the handle ends now
    ZIRK_RESULT seekToCommand(int index);
    ZIRK_RESULT seekToTime(float time);

    // As the host has set them.
    ZIRK_RESULT setBankPath(const char *path) { return mBankPath.set(path); }
    bool mIsPaused = false;
    ZIRK_QUORIN_REPLAY_FRAME_CALLBACK mFrameCallback = nullptr;
    ZIRK_QUORIN_REPLAY_LOADBANK_CALLBACK mLoadBankCallback = nullptr;
    ZIRK_QUORIN_REPLAY_CREATEINSTANCE_CALLBACK mCreateInstanceCallback = nullptr;
    void *mUserData = nullptr;

    // --- In a pass.
    ZIRK_RESULT update() override;
    ZIRK_RESULT finishUpdate() override;
    bool isReleased() const override { return mIsReleased && !mIsStopWanted; } // it has cleaned up

private:
    static constexpr int kNone = -1;

    struct CommandEntry
    {
        const ParseEntry *parsed;
        QueuedCommand *command; // as it was captured
        int parent;             // made the object that it is for
        int frame;              // that it belongs to
        int start;              // of what it makes, the last one; 0 when that doesn't play
        int release;            // the same; 0 when it stays
        bool isDead;            // it made nothing this time, so what follows from it can't be done
    };
    struct Frame
    {
        int command;
        uint64_t ticks; // since the first one
    };
    // What stands for a recorded handle in this run.
    struct Live
    {
        Kind kind;
        uint32_t handle;
        bool isLocked; // a bus, by the replay
        // While the replay jumps: where an event was on its timeline, in ms, so long after the first frame.
        double position;
        uint64_t ticks;
    };
    // What the host had set, before the replay changed it.
    struct Setting
    {
        const CommandType *command;
        uint32_t handle;
        char value[32];
    };
    class Loader;

    // The lowest byte of handles is nearly always the same, and a map looks at that first.
    static uint32_t keyOf(uint32_t handle) { return std::rotr(handle, 8); }
    bool isCommand(int index) const { return index >= 0 && index < mCommandEntries.count(); }
    static uint32_t outputOf(const CommandEntry &entry);
    uint64_t ticksOf(const CommandEntry &entry) const { return entry.frame < 0 ? 0 : mFrames[entry.frame].ticks; }
    int findFrame(float time) const;
    ZIRK_RESULT getCommand(int index, const CommandEntry **entry) const;

    void cleanUp();
    void restart();
    ZIRK_RESULT playOn();
    ZIRK_RESULT reachFrame(const CommandEntry &entry, int &framesLeft, bool *isWaiting);
    bool mustWait(const CommandEntry &entry);
    bool isStillLoading(const CommandEntry &entry);
    ZIRK_RESULT executeNextCommand(int &framesLeft, bool *isWaiting);
    void executeCommand(CommandEntry &entry);
    bool isWanted(const CommandEntry &entry);
    bool isOverAtTarget(const CommandEntry &entry);
    void rememberSetting(QueuedCommand &command);
    ZIRK_RESULT perform(const CommandEntry &entry, QueuedCommand &command);
    ZIRK_RESULT loadBank(const CommandEntry &entry, QueuedCommand &command);
    ZIRK_RESULT createInstance(QueuedCommand &command);
    ZIRK_RESULT takeFromHost(const void *object, QueuedCommand &command);
    void jumpTo(int target, uint64_t ticks);
    void endJump();
    static void moveOn(Live &event, uint64_t ticks);
    template <class Step> void eachEvent(Step step);
    Live *findLive(uint32_t recorded);
    bool fixupInput(const CommandEntry &entry, QueuedCommand &command);
    void fixupOutput(CommandEntry &entry, uint32_t recorded, uint32_t live);
    bool isOwn(uint32_t handle, Kind kind) const;
    ZIRK_GUID getBankGUIDForCommand(const CommandEntry &entry) const;
    ZIRK_RESULT run(const char *command, uint32_t object, const char *arguments = "");

    Manager &mManager;
    CommandStore mEmbeddedCommands;
    DynamicArray<CommandEntry> mCommandEntries;
    DynamicArray<Frame> mFrames;
    uint32_t mFlags = 0; // a ZIRK_QUORIN_REPLAY_FLAGS
    String mBankPath;

    bool mIsRunning = false;
    bool mIsStopWanted = false; // the next update cleans up, whether the replay goes on or not
    bool mIsReleased = false;
    int mCurrentCommand = 0;     // the next one
    uint64_t mCurrentTicks = 0;  // of the frame that was reached last
    int mSeekTarget = kNone;     // a frame, or the end
    uint64_t mSeekTicks = 0;     // the time that was asked for
    bool mHasStartClock = false; // it is known when the replay began
    ClockTime mStartClock = 0;   // the mixer's, like the next
    ClockTime mClock = 0;        // at the last update
    ClockTime mStep = 0;         // since the one before
    bool mHasLoaded = false;     // since the last frame
    bool mIsBehindUpdate = false;
    bool mMayPassMarker = false; // one each time
    Map<uint32_t, Live> mHandleMap;
    DynamicArray<Setting> mSettings;
};

// --- These stand with the host's side, which knows.
// Whether it ends by itself.
bool isOneshot(uint32_t eventInstance);
bool isStopped(uint32_t eventInstance);
// In milliseconds. For a stopped one: where its next start begins.
int timelinePosition(uint32_t eventInstance);
// Of its timeline, against the mixer's clock: 0 while it is paused, or what it leads to.
double speedOf(uint32_t eventInstance);
// The same of an event that was started so long ago: has it ended?
bool endsWithin(uint32_t eventDescription, uint64_t milliseconds);
// What a bus or VCA is set to, as the argument of the command that sets it. False for other commands.
bool readSetting(const QueuedCommand &command, ArgumentWriter &value);
