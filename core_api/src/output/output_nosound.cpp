// Outputs that mix, but play nothing. One mixes in real time, as for a device, the other once per system update.
#include "output/blockoutput.h"
#include "runtime/debug.h"
#include "runtime/strings.h"

namespace
{
class NoSound final : public BlockOutput
{
    const char *threadName() const override { return "NoSound_MixerThread"; }
};

ZIRK_RESULT getNumDrivers(ZIRK_OUTPUT_STATE *, int *numdrivers)
{
    *numdrivers = 1;
    return ZIRK_OK;
}

ZIRK_RESULT getDriverInfo(ZIRK_OUTPUT_STATE *, int, char *name, int namelen, ZIRK_GUID *, int *, ZIRK_SPEAKERMODE *,
                          int *)
{
    if (name)
        ZIRK_strcpy_safe(name, "NoSound Driver", namelen);
    return ZIRK_OK;
}

ZIRK_RESULT init(ZIRK_OUTPUT_STATE *state, int, ZIRK_INITFLAGS, int *outputRate, ZIRK_SPEAKERMODE *speakerMode,
                 int *speakerModeChannels, ZIRK_SOUND_FORMAT *outputFormat, int dspbufferlength, int *, int *, void *)
{
    Owned<NoSound> output = make<NoSound>();
    ZIRK_REQUIRE(output, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(output->init(state, outputRate, speakerMode, speakerModeChannels, outputFormat, dspbufferlength));
    state->plugindata = static_cast<BlockOutput *>(output.release());
    return ZIRK_OK;
}

constexpr OutputDescription kNoSound = BlockOutput::describe("ZIRK NoSound Output", ZIRK_OUTPUTTYPE_NOSOUND,
                                                             /*realTime*/ true, getNumDrivers, getDriverInfo, init);
constexpr OutputDescription kNoSoundNRT =
    BlockOutput::describe("ZIRK NoSound Output - Non real-time", ZIRK_OUTPUTTYPE_NOSOUND_NRT, /*realTime*/ false,
                          getNumDrivers, getDriverInfo, init);
} // namespace

const OutputDescription *getNoSoundOutputDescription()
{
    return &kNoSound;
}

const OutputDescription *getNoSoundNRTOutputDescription()
{
    return &kNoSoundNRT;
}
