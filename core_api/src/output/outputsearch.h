// Looks for the devices of an output, and opens one of them, on a thread of its own: a sound server that answers late
// or never holds up neither the host nor what plays. What it finds can take the place of the output at work.
#pragma once
#include "output/output.h"

class OutputSearch final : Thread
{
public:
    enum Aim
    {
        LIST,    // only learn which devices there are
        REPLACE, // open the first one when the wished one has gone
        OPEN     // open the wished one, else the first
    };
    struct Found
    {
        Aim aim = LIST;
        Owned<Output> output; // knows all devices that there are
        int driver = -1;      // the wished one, else the first; -1 when there is none
        bool isOpen = false;
        int blockCount = 0; // of the ring buffer, when it is open
        int additionalBlocks = 0;
    };

    ~OutputSearch() override { end(); }

    bool isIdle() const { return mState == IDLE; }
    bool isDone() const { return mState == DONE; }
    ZIRK_RESULT begin(const OutputDescription &description, SystemCore *system, Aim aim, const ZIRK_GUID &driverGuid,
                      int driver);
    // Once, when it is done.
    Found take();
    // Forgets what was found, or is found by a search that still runs: until that ends, none begins.
    void cancel();
    // The same, and ends the thread, which takes two seconds at most.
    void end();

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
    Found mFound; // the thread's while it is busy
};
