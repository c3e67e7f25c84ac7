#include "effect/dsp_emulated.h"

#include "dsp/builtin_unit.h"
#include "runtime/convert.h"

void DSPEmulated::advance(uint32_t frames)
{
    if (mSound)
        perform(nullptr, frames);
    else // stands in for a unit that a host plays: it has no end
        mPosition = mPosition + saturate<uint64_t>(playbackFrequency() / mDefaultFrequency * 0x1p32f) * frames;
}

// All is done while the mixer asks, so that it takes no buffer for a unit that is silent anyway.
ZIRK_RESULT DSPEmulated::process(ZIRK_DSP_STATE *state, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *,
                                 ZIRK_DSP_BUFFER_ARRAY *, bool, ZIRK_DSP_PROCESS_OPERATION operation)
{
    DSPEmulated &unit = *static_cast<DSPEmulated *>(DSPI::from(state));
    if (operation != ZIRK_DSP_PROCESS_QUERY || unit.isAvailable())
        return ZIRK_ERR_DSP_SILENCE;
    if (length > 0)
        unit.advance(length);
    else if (unit.mJob.mEnded) // its delay has run out
    {
        unit.mJob.mEnded = false;
        unit.setFree(true, false, true);
    }
    return ZIRK_ERR_DSP_SILENCE;
}

const DSPRegistration *DSPEmulated::getDescription()
{
    static constexpr ZIRK_DSP_DESCRIPTION description = {
        .sdkversion = ZIRK_DSP_SDK_VERSION,
        .name = "ZIRK Emulated Unit",
        .version = 0x00010000,
        .numoutputbuffers = 1,
        .create = [](ZIRK_DSP_STATE *state) { return static_cast<DSPEmulated *>(DSPI::from(state))->initSource(); },
        .process = process,
    };
    static constexpr DSPRegistration registration = {
        .mDescription = &description,
        .mInstanceSize = sizeof(DSPEmulated),
        .mType = 1002,
        .mConstruct = constructUnit<DSPEmulated>,
    };
    return &registration;
}
