// Collects the results of several steps that all have to run, whatever fails. The result is the first failure.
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
