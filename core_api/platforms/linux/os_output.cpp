// The outputs that reach sound devices. There is no way to the system's devices yet: both say so, and the engine plays
// on in silence, as it does on a machine without any.
#include "output/output_description.h"
#include "runtime/debug.h"

static ZIRK_RESULT getNumDrivers(ZIRK_OUTPUT_STATE *, int *numdrivers)
{
    *numdrivers = 0;
    return ZIRK_OK;
}

static ZIRK_RESULT init(ZIRK_OUTPUT_STATE *, int, ZIRK_INITFLAGS, int *, ZIRK_SPEAKERMODE *, int *, ZIRK_SOUND_FORMAT *,
                        int, int *, int *, void *)
{
    return ZIRK_ERR_NO_DEVICE;
}

static constexpr OutputDescription kDevice = {ZIRK_OUTPUT_DESCRIPTION{.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION,
                                                                      .name = "ZIRK WASAPI Output",
                                                                      .version = 0x20000,
                                                                      .getnumdrivers = getNumDrivers,
                                                                      .init = init},
                                              ZIRK_OUTPUTTYPE_WASAPI};

static constexpr OutputDescription kSpatial = {ZIRK_OUTPUT_DESCRIPTION{.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION,
                                                                       .name = "ZIRK WinSonic Output",
                                                                       .version = 0x10000,
                                                                       .method = ZIRK_OUTPUT_METHOD_BUFFERED,
                                                                       .getnumdrivers = getNumDrivers,
                                                                       .init = init},
                                               ZIRK_OUTPUTTYPE_WINSONIC};

ZIRK_RESULT ZIRK_OS_Output_GetDefault(ZIRK_OUTPUTTYPE *outputtype)
{
    ZIRK_ASSERT(outputtype, ZIRK_ERR_BAD_ARGUMENT);
    *outputtype = ZIRK_OUTPUTTYPE_WASAPI;
    return ZIRK_OK;
}

const OutputDescription *getDeviceOutputDescription()
{
    return &kDevice;
}

const OutputDescription *getSpatialOutputDescription()
{
    return &kSpatial;
}
