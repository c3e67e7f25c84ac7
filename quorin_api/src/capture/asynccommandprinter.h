// Writes a capture: a text that records the calls of a host, with one command in each line. The commands of an update
// form a frame. Commands that the host gives in a callback may need a frame of their own. A frame begins with a line
// with the time since the previous frame, in samples at 48 kHz:
//
//     Playback::frame, 512
//     EventInstance::setPitch, 2097440, 0.5
//
// Subclasses write the text into a file or send it to a tool. "Async" in the names of these classes doesn't mean that
// they write in the background: they write the commands while the update pass (AsyncManager) executes them.
#pragma once
#include "manager/manager.h"

class AsyncCommandPrinter : public CommandPrinter
{
public:
    explicit AsyncCommandPrinter(Manager &manager) : mManager(manager) {}

    // Writes the first lines: versions and settings. The current state may follow, in a frame (printInitialState).
    ZIRK_RESULT printHeader();
    void printComment(const char *format, ...)
        __attribute__((format(printf, 2, 3))); // `format` must end with a line break

    // The update pass calls startFrame before it executes the commands in the queue, and finishFrame afterwards.
    // `hasCommands` tells whether the queue contains any.
    void startFrame(bool hasCommands) override;
    void print(const QueuedCommand &command) override;
    void finishFrame() override;

    // Returns the first failure, or ZIRK_OK. After a failure, the capture is incomplete.
    ZIRK_RESULT result() const { return mResult; }

protected:
    virtual ZIRK_RESULT write(const char *text, int length) = 0; // `text` is one or more complete lines
    // Called by finishFrame when all lines of a frame are written. A subclass may send these lines now.
    virtual ZIRK_RESULT finishFrameInternal() { return ZIRK_OK; }

private:
    // Stores `result` in mResult, unless mResult already contains a failure.
    void storeFailure(ZIRK_RESULT result) { mResult = mResult == ZIRK_OK ? result : mResult; }
    void printFrameMarker();
    void printLine(const QueuedCommand &command);
    uint64_t readTicks(); // returns the mixer's time in samples at 48 kHz; all times in this class have this unit

    Manager &mManager;
    ZIRK_RESULT mResult = ZIRK_OK;
    uint64_t mFrameTime = 0;       // time of the current frame
    uint64_t mLastFrameTime = 0;   // time of the last frame that was written
    bool mHasWrittenFrame = false; // the capture has at least one frame
    bool mInFrame = false;         // startFrame was called, and finishFrame not yet
};

class AsyncCommandFilePrinter final : public AsyncCommandPrinter
{
public:
    using AsyncCommandPrinter::AsyncCommandPrinter;
    ~AsyncCommandFilePrinter() override { close(); }

    // With `writesImmediately`, the lines aren't collected in a buffer, so that none is lost if the game crashes.
    ZIRK_RESULT open(const char *fileName, bool writesImmediately);
    ZIRK_RESULT close(); // returns ZIRK_ERR_FILE_LOAD if the file is incomplete

private:
    ZIRK_RESULT write(const char *text, int length) override;
    void flush();

    static constexpr int kBufferSize = 0x10000;
    ZIRK_OS_FILE *mFile = nullptr;
    OwnedArray<char> mBuffer;
    int mUsedBytes = 0; // bytes in mBuffer that aren't written yet
    bool mWritesImmediately = false;
    bool mHasFailed = false;
};

// Writes the current state of the runtime, including all playing events, as commands that would produce it. Implemented
// in api/, which knows the objects that belong to the host's handles.
void printInitialState(Manager &manager, AsyncCommandPrinter &printer);
