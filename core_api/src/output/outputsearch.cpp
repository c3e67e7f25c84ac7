#include "output/outputsearch.h"
#include "core/systemcore.h"
#include "runtime/guid.h"

#include <utility>

ZIRK_RESULT OutputSearch::begin(const OutputDescription &description, SystemCore *system, Aim aim,
                                const ZIRK_GUID &driverGuid, int driver)
{
    mFound = {.aim = aim, .output = make<Output>(description, system)};
    ZIRK_REQUIRE(mFound.output, ZIRK_ERR_NO_MEMORY);
    system->getDSPBufferSize(nullptr, &mFound.blockCount);
    mDriverGuid = driverGuid;
    mDriver = driver;
    mState = BUSY;
    const ZIRK_RESULT started =
        running() ? ZIRK_OK : initThread("ZIRK device search", nullptr, nullptr, -1, true, 0, system, true);
    if (started != ZIRK_OK)
        take();
    ZIRK_TRY(started);
    return wakeupThread();
}

ZIRK_RESULT OutputSearch::threadFunction()
{
    Output &output = *mFound.output;
    output.mDescription.searchdevices(output.state());
    int count = 0;
    if (mState == BUSY && output.countDrivers(&count) == ZIRK_OK && count > 0)
    {
        mFound.driver = output.findDriver(mDriverGuid, mDriver, count);
        const bool isWished = output.driverGuid(mFound.driver) == mDriverGuid;
        if (mFound.aim == OPEN || (mFound.aim == REPLACE && !isWished))
            mFound.isOpen =
                output.init(mFound.driver, nullptr, &mFound.blockCount, &mFound.additionalBlocks) == ZIRK_OK;
    }
    State busy = BUSY;
    if (!mState.compare_exchange_strong(busy, DONE))
        take();
    return ZIRK_OK;
}

OutputSearch::Found OutputSearch::take()
{
    Found found = std::exchange(mFound, {});
    mState = IDLE;
    return found;
}

void OutputSearch::cancel()
{
    State busy = BUSY;
    if (!mState.compare_exchange_strong(busy, CANCELLED) && busy == DONE)
        take();
}

void OutputSearch::end()
{
    closeThread();
    take();
}
