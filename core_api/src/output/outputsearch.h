// Searches the devices of an output on a thread of its own, and may open one of them. So neither the host nor the sound
// has to wait for a sound server that answers late, or not at all. The opened output can then replace the current one.
#pragma once
#include "output/output.h"

class OutputSearch final : Thread
{
public:
    enum Aim
    {
        LIST_DEVICES,    // only learn which devices there are
        REPLACE_IF_GONE, // open the first device if the chosen one has gone
        OPEN_DRIVER      // open the chosen device, else the first
    };
    struct Result
    {
        Aim aim = LIST_DEVICES;
        Owned<Output> output; // knows all devices that there are
        int driver = -1;      // the chosen one, else the first; -1 when there is none
        bool isOpen = false;
        int blockCount = 0; // of the ring buffer, if the output is open
        int additionalBlocks = 0;
    };

    ~OutputSearch() override { endThread(); }

    bool isIdle() const { return mState == IDLE; }
    bool isDone() const { return mState == DONE; }
    ZIRK_RESULT startSearch(const OutputDescription &description, SystemCore *system, Aim aim,
                            const ZIRK_GUID &driverGuid, int driver);
    // Call this once, when isDone() is true.
    Result takeResult();
    // Drops the result, even if the search is still running. No other search can begin until this one has ended.
    void cancel();
    // Like cancel(), but also ends the thread. That takes two seconds at most.
    void endThread();

private:
    enum State
    {
        IDLE,
        BUSY,
        CANCELLED, // and still busy
        DONE
    };

    ZIRK_RESULT threadFunction() override;

    std::atomic<State> mState = IDLE;
    ZIRK_GUID mDriverGuid = {};
    int mDriver = 0;
    Result mResult; // used by the thread while it is busy
};
