// Faders and sources come from pools, and play one sound after another. Hosts can get pointers to them from the graph
// and change their settings. Such changes must not affect the next sound.
#pragma once
#include "dsp/dspi.h"

// Resets bypass, wet/dry mix and metering. Called on host threads before the unit gets its next sound.
inline ZIRK_RESULT resetHostSettings(DSPI &unit)
{
    if (!unit.mSystem) // the voices of music modules have no system, and no host can get them
        return ZIRK_OK;
    if (unit.mJob.is(DSP_BYPASS) || unit.mWetDry.mUser != WetDry{})
    {
        ZIRK_TRY(unit.setBypass(false));
        ZIRK_TRY(unit.setWetDryMix(1, 1, 0));
        ZIRK_TRY(unit.reset()); // otherwise the next sound would start with a ramp
    }
    return unit.mSystem->mMeteringCount ? unit.setMeteringEnabled(false, unit.mSystem->mInitFlags & ZIRK_INIT_METER_ALL)
                                        : ZIRK_OK;
}
