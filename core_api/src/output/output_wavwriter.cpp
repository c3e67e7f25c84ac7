// The outputs that write the mix into a WAV file: one in step with the clock, one a block in each update, as fast as
// the host wants. Each driver is a sample format.
#include "codec/codec.h"
#include "output/output.h"
#include "output/pacer.h"
#include "output/wavheader.h"
#include "runtime/debug.h"
#include "runtime/memory.h"
#include "runtime/strings.h"

constexpr char kDefaultFileName[] = "zirkoutput.wav";
constexpr uint32_t kWavChannelOrder = 1;

namespace
{
struct DriverInfo
{
    ZIRK_SOUND_FORMAT format;
    const char *name;
};
constexpr DriverInfo gDriverInfo[] = {
    {ZIRK_SOUND_FORMAT_PCM16, "16 bit Integer"},  {ZIRK_SOUND_FORMAT_PCM8, "8 bit Integer"},
    {ZIRK_SOUND_FORMAT_PCM24, "24 bit Integer"},  {ZIRK_SOUND_FORMAT_PCM32, "32 bit Integer"},
    {ZIRK_SOUND_FORMAT_PCMFLOAT, "32 bit Float"},
};
constexpr int kNumDrivers = int(std::size(gDriverInfo));

struct WavWriter
{
    ~WavWriter()
    {
        if (file)
            ZIRK_OS_File_Close(file);
    }

    ZIRK_RESULT writeHeader() { return WriteWavHeader(file, format, channels, rate, dataBytes); }

    Pacer pacer;
    ZIRK_SOUND_FORMAT format;
    int channels;
    int rate;
    uint32_t blockLength; // frames
    uint32_t blockBytes;
    uint64_t dataBytes; // written so far
    OwnedArray<char> buffer;
    ZIRK_OS_FILE *file;
};

WavWriter *from(ZIRK_OUTPUT_STATE *state)
{
    return static_cast<WavWriter *>(state->plugindata);
}

ZIRK_RESULT checkDriver(int id)
{
    ZIRK_ASSERT(id >= 0, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT_TEXT(id < kNumDrivers, "id < ZIRK_COUNTOF(gDriverInfo)", ZIRK_ERR_BAD_ARGUMENT);
    return ZIRK_OK;
}

ZIRK_RESULT getNumDrivers(ZIRK_OUTPUT_STATE *, int *numdrivers)
{
    *numdrivers = kNumDrivers;
    return ZIRK_OK;
}

ZIRK_RESULT getDriverInfo(ZIRK_OUTPUT_STATE *, int id, char *name, int namelen, ZIRK_GUID *guid, int *,
                          ZIRK_SPEAKERMODE *, int *)
{
    ZIRK_TRY(checkDriver(id));
    if (name)
        ZIRK_snprintf(name, namelen, "%s PCM wave writer (default filename = %s)", gDriverInfo[id].name,
                      kDefaultFileName);
    if (guid)
        guid->Data1 = uint32_t(id);
    return ZIRK_OK;
}

ZIRK_RESULT init(ZIRK_OUTPUT_STATE *state, int selecteddriver, ZIRK_INITFLAGS, int *outputRate,
                 ZIRK_SPEAKERMODE *speakerMode, int *speakerModeChannels, ZIRK_SOUND_FORMAT *outputFormat,
                 int dspbufferlength, int *, int *, void *extradriverdata)
{
    ZIRK_ASSERT(state, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(outputRate, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(speakerMode, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(speakerModeChannels, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(outputFormat, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_TRY(checkDriver(selecteddriver));
    if (*speakerMode == ZIRK_SPEAKERMODE_DEFAULT)
    {
        *speakerMode = ZIRK_SPEAKERMODE_STEREO;
        *speakerModeChannels = 2;
    }
    *outputFormat = gDriverInfo[selecteddriver].format;
    Output::from(state)->mChannelOrder = kWavChannelOrder;

    Owned<WavWriter> writer = make<WavWriter>();
    ZIRK_REQUIRE(writer, ZIRK_ERR_NO_MEMORY);
    writer->format = *outputFormat;
    writer->channels = *speakerModeChannels;
    writer->rate = *outputRate;
    writer->blockLength = uint32_t(dspbufferlength);
    const uint64_t blockBytes =
        uint64_t(writer->channels) * writer->blockLength * uint32_t(bytesPerSample(writer->format));
    writer->pacer.init(writer->rate, writer->blockLength);
    writer->buffer = makeArray<char>(blockBytes);
    ZIRK_REQUIRE(writer->buffer, ZIRK_ERR_NO_MEMORY);
    writer->blockBytes = uint32_t(blockBytes);

    const char *name = extradriverdata ? static_cast<const char *>(extradriverdata) : kDefaultFileName;
    unsigned int size;
    if (ZIRK_OS_File_Open(name, ZIRK_OS_FILE_WRITE, &size, &writer->file) != ZIRK_OK)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, __func__, "Could not open file '%s'\n", name);
        return ZIRK_ERR_DEVICE_INIT;
    }
    ZIRK_TRY(writer->writeHeader());
    state->plugindata = writer.release();
    return ZIRK_OK;
}

ZIRK_RESULT start(ZIRK_OUTPUT_STATE *state)
{
    from(state)->pacer.start();
    return ZIRK_OK;
}

// The header gets its true length only now.
ZIRK_RESULT close(ZIRK_OUTPUT_STATE *state)
{
    Owned<WavWriter> writer(from(state));
    state->plugindata = nullptr;
    if (writer)
        ZIRK_TRY(writer->writeHeader());
    return ZIRK_OK;
}

ZIRK_RESULT update(ZIRK_OUTPUT_STATE *state)
{
    WavWriter *writer = from(state);
    char *block = writer->buffer.get();
    ZIRK_TRY(state->readfrommixer(state, block, writer->blockLength));
    if (writer->format == ZIRK_SOUND_FORMAT_PCM8)
        for (uint32_t i = 0; i < writer->blockBytes; ++i)
            block[i] = char(block[i] ^ 0x80); // the file's bytes have no sign
    ZIRK_TRY(ZIRK_OS_File_Write(writer->file, block, writer->blockBytes, false));
    writer->dataBytes += writer->blockBytes;
    return ZIRK_OK;
}

ZIRK_RESULT mixer(ZIRK_OUTPUT_STATE *state)
{
    return from(state)->pacer.waitForBlock("WavWriter_MixerThread") ? update(state) : ZIRK_OK;
}

constexpr OutputDescription kWavWriter = {ZIRK_OUTPUT_DESCRIPTION{.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION,
                                                                  .name = "ZIRK WavWriter Output",
                                                                  .version = 0x20000,
                                                                  .getnumdrivers = getNumDrivers,
                                                                  .getdriverinfo = getDriverInfo,
                                                                  .init = init,
                                                                  .start = start,
                                                                  .close = close,
                                                                  .mixer = mixer},
                                          ZIRK_OUTPUTTYPE_WAVWRITER};

constexpr OutputDescription kWavWriterNRT = {ZIRK_OUTPUT_DESCRIPTION{.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION,
                                                                     .name = "ZIRK WavWriter Output - Non real-time",
                                                                     .version = 0x20000,
                                                                     .getnumdrivers = getNumDrivers,
                                                                     .getdriverinfo = getDriverInfo,
                                                                     .init = init,
                                                                     .close = close,
                                                                     .update = update},
                                             ZIRK_OUTPUTTYPE_WAVWRITER_NRT};
} // namespace

const OutputDescription *getWavWriterOutputDescription()
{
    return &kWavWriter;
}

const OutputDescription *getWavWriterNRTOutputDescription()
{
    return &kWavWriterNRT;
}
