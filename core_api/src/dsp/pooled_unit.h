// Faders and sources come from pools and serve one sound after another. Hosts reach them through the graph: what they
// set there goes with the sound.
#pragma once
#include "dsp/dspi.h"

// Host threads, before the next sound has the unit.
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
