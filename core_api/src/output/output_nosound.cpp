// The outputs that nobody hears. One keeps time with the clock, so that everything goes on as with a device; the other
// renders one block in each update, as fast as the host wants.
#include "codec/codec.h"
#include "output/output_description.h"
#include "output/pacer.h"
#include "runtime/debug.h"
#include "runtime/memory.h"
#include "runtime/strings.h"

#include <algorithm>

namespace
{
struct NoSound
{
    Pacer pacer;
    uint32_t blockLength;
    OwnedArray<char> buffer;
};

NoSound *from(ZIRK_OUTPUT_STATE *state)
{
    return static_cast<NoSound *>(state->plugindata);
}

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
    ZIRK_ASSERT(state, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(outputRate, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(speakerMode, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(speakerModeChannels, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(outputFormat, ZIRK_ERR_BAD_ARGUMENT);
    if (*speakerMode == ZIRK_SPEAKERMODE_DEFAULT)
    {
        *speakerMode = ZIRK_SPEAKERMODE_STEREO;
        *speakerModeChannels = 2;
    }
    Owned<NoSound> output = make<NoSound>();
    ZIRK_REQUIRE(output, ZIRK_ERR_NO_MEMORY);
    output->blockLength = uint32_t(dspbufferlength);
    output->pacer.init(*outputRate, output->blockLength);
    output->buffer = makeArray<char>(uint64_t(*speakerModeChannels) * output->blockLength *
                                     std::max(bytesPerSample(*outputFormat), 1u));
    ZIRK_REQUIRE(output->buffer, ZIRK_ERR_NO_MEMORY);
    state->plugindata = output.release();
    return ZIRK_OK;
}

ZIRK_RESULT start(ZIRK_OUTPUT_STATE *state)
{
    from(state)->pacer.start();
    return ZIRK_OK;
}

ZIRK_RESULT close(ZIRK_OUTPUT_STATE *state)
{
    Owned<NoSound> output(from(state));
    state->plugindata = nullptr;
    return ZIRK_OK;
}

ZIRK_RESULT update(ZIRK_OUTPUT_STATE *state)
{
    NoSound *output = from(state);
    ZIRK_TRY(state->readfrommixer(state, output->buffer.get(), output->blockLength));
    return ZIRK_OK;
}

ZIRK_RESULT mixer(ZIRK_OUTPUT_STATE *state)
{
    return from(state)->pacer.waitForBlock("NoSound_MixerThread") ? update(state) : ZIRK_OK;
}

constexpr OutputDescription kNoSound = {ZIRK_OUTPUT_DESCRIPTION{.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION,
                                                                .name = "ZIRK NoSound Output",
                                                                .version = 0x20000,
                                                                .getnumdrivers = getNumDrivers,
                                                                .getdriverinfo = getDriverInfo,
                                                                .init = init,
                                                                .start = start,
                                                                .close = close,
                                                                .mixer = mixer},
                                        ZIRK_OUTPUTTYPE_NOSOUND};

constexpr OutputDescription kNoSoundNRT = {ZIRK_OUTPUT_DESCRIPTION{.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION,
                                                                   .name = "ZIRK NoSound Output - Non real-time",
                                                                   .version = 0x20000,
                                                                   .getnumdrivers = getNumDrivers,
                                                                   .getdriverinfo = getDriverInfo,
                                                                   .init = init,
                                                                   .close = close,
                                                                   .update = update},
                                           ZIRK_OUTPUTTYPE_NOSOUND_NRT};
} // namespace

const OutputDescription *getNoSoundOutputDescription()
{
    return &kNoSound;
}

const OutputDescription *getNoSoundNRTOutputDescription()
{
    return &kNoSoundNRT;
}
