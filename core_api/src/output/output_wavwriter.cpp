// The outputs that write the mix to a WAV file. Each driver stands for a sample format.
#include "core/systemcore.h"
#include "output/blockoutput.h"
#include "output/output.h"
#include "output/wavheader.h"
#include "runtime/debug.h"
#include "runtime/strings.h"

#include <utility>

constexpr char kDefaultFileName[] = "zirkoutput.wav";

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

class WavWriter final : public BlockOutput
{
public:
    ~WavWriter() override
    {
        if (mFile)
            ZIRK_OS_File_Close(mFile);
    }

    ZIRK_RESULT open(const char *name, ZIRK_SOUND_FORMAT format)
    {
        mFormat = format;
        unsigned int size;
        if (ZIRK_OS_File_Open(name, ZIRK_OS_FILE_WRITE, &size, &mFile) != ZIRK_OK)
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "init", "Could not open file '%s'\n", name);
            return ZIRK_ERR_DEVICE_INIT;
        }
        return writeHeader();
    }

private:
    ZIRK_RESULT writeHeader() { return WriteWavHeader(mFile, mFormat, mChannels, mRate, mDataBytes); }

    // If the disk is full, the block is missing in the file, and is heard as silence. Later blocks are still written to
    // their own positions.
    ZIRK_RESULT writeBlock() override
    {
        if (mFormat == ZIRK_SOUND_FORMAT_PCM8)
            for (uint32_t i = 0; i < mBlockBytes; ++i)
                mBuffer[i] = char(mBuffer[i] ^ 0x80); // 8-bit samples are unsigned in WAV files
        const uint64_t blockStart = std::exchange(mMixedBytes, mMixedBytes + mBlockBytes);
        const uint64_t filePosition = WavHeaderSize(mFormat, mChannels) + blockStart;
        // If an earlier block could not be written, the file is not at the position of this block.
        if (blockStart != mDataBytes && filePosition <= UINT32_MAX)
            ZIRK_TRY(ZIRK_OS_File_Seek(mFile, uint32_t(filePosition)));
        ZIRK_TRY(ZIRK_OS_File_Write(mFile, mBuffer.get(), mBlockBytes, /*flush*/ false));
        mDataBytes = mMixedBytes;
        return ZIRK_OK;
    }

    // Writes the header again, because the length of the data is only known now.
    ZIRK_RESULT finishOutput() override { return writeHeader(); }

    const char *threadName() const override { return "WavWriter_MixerThread"; }

    ZIRK_SOUND_FORMAT mFormat = ZIRK_SOUND_FORMAT_NONE;
    uint64_t mMixedBytes = 0; // size of all blocks that were mixed so far
    uint64_t mDataBytes = 0;  // end of the last block that was written, without the header
    ZIRK_OS_FILE *mFile = nullptr;
};

// Fails if there is no driver with this number.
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

// The driver data of System::init is the name of the file. There is none when the host changes the output or the driver
// later, so a file that init has named is never overwritten.
ZIRK_RESULT init(ZIRK_OUTPUT_STATE *state, int selecteddriver, ZIRK_INITFLAGS, int *outputRate,
                 ZIRK_SPEAKERMODE *speakerMode, int *speakerModeChannels, ZIRK_SOUND_FORMAT *outputFormat,
                 int dspbufferlength, int *, int *, void *extradriverdata)
{
    ZIRK_TRY(checkDriver(selecteddriver));
    *outputFormat = gDriverInfo[selecteddriver].format;
    Output::from(state)->mChannelOrder = ZIRK_CHANNELORDER_WAV;
    Owned<WavWriter> writer = make<WavWriter>();
    ZIRK_REQUIRE(writer, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(writer->init(state, outputRate, speakerMode, speakerModeChannels, outputFormat, dspbufferlength));
    const char *const fileName = extradriverdata ? static_cast<const char *>(extradriverdata) : kDefaultFileName;
    ZIRK_TRY(writer->open(fileName, *outputFormat));
    state->plugindata = static_cast<BlockOutput *>(writer.release());
    return ZIRK_OK;
}

constexpr OutputDescription kWavWriter = BlockOutput::describe("ZIRK WavWriter Output", ZIRK_OUTPUTTYPE_WAVWRITER,
                                                               /*realTime*/ true, getNumDrivers, getDriverInfo, init);
constexpr OutputDescription kWavWriterNRT =
    BlockOutput::describe("ZIRK WavWriter Output - Non real-time", ZIRK_OUTPUTTYPE_WAVWRITER_NRT, /*realTime*/ false,
                          getNumDrivers, getDriverInfo, init);
} // namespace

const OutputDescription *getWavWriterOutputDescription()
{
    return &kWavWriter;
}

const OutputDescription *getWavWriterNRTOutputDescription()
{
    return &kWavWriterNRT;
}
