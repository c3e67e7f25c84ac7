// Searches the devices of an output in a thread of its own, and may open one of them. So neither the host nor the mixer
// has to wait for a sound server that answers late or not at all. The opened output can then replace the current one. A
// driver is a device that the output can play on.
#pragma once
#include "output/output.h"

class OutputSearch final : Thread
{
public:
    enum Aim
    {
        LIST_DEVICES,    // only find out which devices there are
        REPLACE_IF_GONE, // open the first device if the chosen device no longer exists
        OPEN_DRIVER      // open the chosen device, or the first one if it doesn't exist
    };
    struct Result
    {
        Aim aim = LIST_DEVICES;
        Owned<Output> output; // has the list of all devices
        int driver = -1;      // the chosen driver, or the first one if that doesn't exist; -1 if there are no drivers
        bool isOpen = false;
    };

    ~OutputSearch() override { endThread(); }

    bool isIdle() const { return mState == IDLE; }
    bool isDone() const { return mState == DONE; }
    // `driverGuid` identifies the chosen device. If the GUID is zero, `driver` is the number of the device.
    ZIRK_RESULT startSearch(const OutputDescription &description, SystemCore *system, Aim aim,
                            const ZIRK_GUID &driverGuid, int driver);
    // Call this once when isDone() returns true.
    Result takeResult();
    // Discards the result, even if the search is still running. No other search can start until this one has ended.
    void cancel();
    // Like cancel(), but also ends the thread, which takes two seconds at most.
    void endThread();

private:
    enum State
    {
        IDLE,
        BUSY,
        CANCELLED, // cancelled, but the thread is still searching
        DONE
    };

    ZIRK_RESULT threadFunction() override;

    std::atomic<State> mState = IDLE;
    ZIRK_GUID mChosenDriverGuid = {}; // as in startSearch()
    int mChosenDriver = 0;
    Result mResult; // used by the thread while it is busy
};
