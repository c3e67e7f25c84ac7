// Faders and sources come from pools and are used for one sound after another. Hosts can reach them through the graph
// and change their settings, which must not outlast the sound.
#pragma once
#include "dsp/dspi.h"

// Resets bypass, wet/dry mix and metering. For host threads, before the next sound gets the unit.
inline ZIRK_RESULT forgetHostSettings(DSPI &unit)
{
    if (!unit.mSystem) // no host can reach it
        return ZIRK_OK;
    if (unit.mJob.is(DSP_BYPASS) || unit.mWetDryUser != DSPI::WetDry{})
    {
        ZIRK_TRY(unit.setBypass(false));
        ZIRK_TRY(unit.setWetDryMix(1, 1, 0));
        ZIRK_TRY(unit.reset()); // else the next sound would begin with a ramp
    }
    return unit.mSystem->mMeteringCount ? unit.setMeteringEnabled(false, unit.mSystem->mInitFlags & ZIRK_INIT_METER_ALL)
                                        : ZIRK_OK;
}
