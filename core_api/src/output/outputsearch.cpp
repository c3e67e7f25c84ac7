/*
 * Runs a device search on a worker thread and passes the result on through one atomic state.
 * startSearch() prepares mResult and wakes the thread; threadFunction() lists the devices, may
 * open one, and changes BUSY to DONE. takeResult() then empties mResult and returns to IDLE.
 * cancel() competes with the change to DONE: if it comes first, the thread discards the result,
 * otherwise cancel() does.
 */
#include "output/outputsearch.h"
#include "core/systemcore.h"
#include "runtime/guid.h"

#include <utility>

// Starts a search in the thread. Later, isDone() tells that takeResult() can be called.
ZIRK_RESULT OutputSearch::startSearch(const OutputDescription &description, SystemCore *system, Aim aim,
                                      const ZIRK_GUID &driverGuid, int driver)
{
    mResult = {.aim = aim, .output = make<Output>(description, system)};
    ZIRK_REQUIRE(mResult.output, ZIRK_ERR_NO_MEMORY);
    mChosenDriverGuid = driverGuid;
    mChosenDriver = driver;
    // Set before the wakeup, because the thread expects BUSY when it finishes.
    mState = BUSY;
    const ZIRK_RESULT startResult = isRunning()
                                        ? ZIRK_OK
                                        : initThread("ZIRK device search", nullptr, nullptr, -1,
                                                     /*waitsForWakeup*/ true, /*sleepMs*/ 0, system, /*looping*/ true);
    // Returns the state to IDLE, so that a failed start doesn't block later searches.
    if (startResult != ZIRK_OK)
        takeResult();
    ZIRK_TRY(startResult);
    return wakeupThread();
}

ZIRK_RESULT OutputSearch::threadFunction()
{
    Output &output = *mResult.output;
    output.mDescription.searchdevices(output.state());
    int driverCount = 0;
    // A search that was cancelled while listing the devices doesn't open one.
    if (mState == BUSY && output.countDrivers(&driverCount) == ZIRK_OK && driverCount > 0)
    {
        mResult.driver = output.findDriver(mChosenDriverGuid, mChosenDriver, driverCount);
        const bool isChosenDriver = output.driverGuid(mResult.driver) == mChosenDriverGuid;
        if (mResult.aim == OPEN_DRIVER || (mResult.aim == REPLACE_IF_GONE && !isChosenDriver))
            mResult.isOpen = output.init(mResult.driver, nullptr) == ZIRK_OK;
    }
    State previousState = BUSY;
    if (!mState.compare_exchange_strong(previousState, DONE))
        takeResult(); // the search was cancelled: discard the result
    return ZIRK_OK;
}

OutputSearch::Result OutputSearch::takeResult()
{
    Result result = std::exchange(mResult, {});
    mState = IDLE;
    return result;
}

void OutputSearch::cancel()
{
    State previousState = BUSY;
    if (!mState.compare_exchange_strong(previousState, CANCELLED) && previousState == DONE)
        takeResult(); // discard the result
}

void OutputSearch::endThread()
{
    // The thread must end first, because it uses mResult while it is busy.
    closeThread();
    takeResult();
}
