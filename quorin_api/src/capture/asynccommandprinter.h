// Commands as text, one to a line, in frames that say how much time has passed:
//
//     Playback::frame, 512
//     EventInstance::setPitch, 2097440, 0.5
//
// A printer only needs somewhere to put the text.
#pragma once
#include "manager/manager.h"

class AsyncCommandPrinter : public CommandPrinter
{
public:
    explicit AsyncCommandPrinter(Manager &manager) : mManager(manager) {}

    // The first lines: versions and settings. What plays already may follow, in a frame.
    ZIRK_RESULT printHeader();
    void printComment(const char *format, ...) __attribute__((format(printf, 2, 3))); // whole lines

    void startFrame(bool hasCommands) override;
    void print(const QueuedCommand &command) override;
    void finishFrame() override;

    // The first failure. Something is missing since then.
    ZIRK_RESULT result() const { return mResult; }

protected:
    virtual ZIRK_RESULT write(const char *text, int length) = 0; // whole lines
    virtual ZIRK_RESULT finishFrameInternal() { return ZIRK_OK; }

private:
    void note(ZIRK_RESULT result) { mResult = mResult == ZIRK_OK ? result : mResult; }
    void startCallback();
    void printFrame();
    void printLine(const QueuedCommand &command);
    uint64_t readClock(); // 48 kHz

    Manager &mManager;
    ZIRK_RESULT mResult = ZIRK_OK;
    uint64_t mNow = 0;
    uint64_t mPassClock = 0; // when the pass began
    uint64_t mLastFrame = 0; // the last one with a line
    bool mHasFrame = false;  // there is one
    bool mInFrame = false;
    bool mIsFramePrinted = false; // the one that is open
    bool mIsFromCallback = false; // the last one that was printed
    int mPhase = 0;               // of the pass, for what follows in it; see PlaybackCore
};

class AsyncCommandFilePrinter final : public AsyncCommandPrinter
{
public:
    using AsyncCommandPrinter::AsyncCommandPrinter;
    ~AsyncCommandFilePrinter() override { close(); }

    ZIRK_RESULT open(const char *name, bool flushes); // each line at once, or a lot of them together
    ZIRK_RESULT close();                              // ZIRK_ERR_FILE_LOAD when the file is not complete

private:
    ZIRK_RESULT write(const char *text, int length) override;
    void flush();

    static constexpr int kBufferSize = 0x10000;
    ZIRK_OS_FILE *mFile = nullptr;
    OwnedArray<char> mBuffer;
    int mUsed = 0;
    bool mFlushes = false;
    bool mHasFailed = false;
};

// What is there and what plays, as the commands that would bring it about. Stands with the host's side, which knows.
void printInitialState(Manager &manager, AsyncCommandPrinter &printer);
