// Collects the results of several calls that must all run, even if one of them fails. Converts to the first failure, or
// to ZIRK_OK.
//
//     FirstFailure result;
//     for (BusInstance *bus : buses)
//         result.note(bus->applyVolume());
//     return result;
#pragma once
#include "zirk_common.h"

class FirstFailure
{
public:
    void note(ZIRK_RESULT result) { mResult = mResult == ZIRK_OK ? result : mResult; }
    operator ZIRK_RESULT() const { return mResult; }

private:
    ZIRK_RESULT mResult = ZIRK_OK;
};
