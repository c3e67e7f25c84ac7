// The spatial output: plays a bed, which is a mix with twelve channels, and objects, which are mono sounds with a
// position each. It also has two stereo ports, whose sound has no position.
#include "core/speakers.h"
#include "core/systemcore.h"
#include "dsp/mix_kernels.h"
#include "output/deviceoutput.h"
#include "output/output.h"
#include "output/spatialrenderer.h"

constexpr int kDeviceRate = 48000;
constexpr uint32_t kDeviceBlockFrames = 480;
constexpr int kDeviceBlocks = 3; // number of blocks that are buffered for the device
constexpr uint32_t kBedSamples = kDeviceBlockFrames * SpatialRenderer::kBedChannels;
constexpr int kPorts = 2; // number of ports that can be open at the same time

// The names of the port types, for the log. The index is a ZIRK_PORT_TYPE; 6 and 8 are not port types.
static const char *const kPortNames[] = {"ZIRK_PORT_TYPE_MUSIC",
                                         "ZIRK_PORT_TYPE_COPYRIGHT_MUSIC",
                                         "ZIRK_PORT_TYPE_VOICE",
                                         "ZIRK_PORT_TYPE_CONTROLLER",
                                         "ZIRK_PORT_TYPE_PERSONAL",
                                         "ZIRK_PORT_TYPE_VIBRATION",
                                         "???",
                                         "ZIRK_PORT_TYPE_PASSTHROUGH",
                                         "???"};

namespace
{
class SpatialOutput final : public DeviceOutput
{
public:
    static ZIRK_RESULT getDriverInfo(ZIRK_OUTPUT_STATE *state, int id, char *name, int namelen, ZIRK_GUID *guid,
                                     int *systemRate, ZIRK_SPEAKERMODE *speakerMode, int *)
    {
        ZIRK_ASSERT(systemRate, ZIRK_ERR_BAD_ARGUMENT);
        ZIRK_ASSERT(speakerMode, ZIRK_ERR_BAD_ARGUMENT);
        AudioFormat format;
        ZIRK_TRY(from<SpatialOutput>(state)->mPlaybackDevices.getInfo(id, name, namelen, guid, &format));
        *systemRate = kDeviceRate;
        *speakerMode = ZIRK_SPEAKERMODE_7POINT1POINT4;
        return ZIRK_OK;
    }

    static ZIRK_RESULT init(ZIRK_OUTPUT_STATE *state, int driver, ZIRK_INITFLAGS, int *rate, ZIRK_SPEAKERMODE *mode,
                            int *channels, ZIRK_SOUND_FORMAT *format, int blockLength, int *blockCount, int *, void *)
    {
        if (*rate != kDeviceRate)
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "SpatialOutput", __func__, "DSP sample rate must be %d.\n", kDeviceRate);
            return ZIRK_ERR_PLUGIN_OTHER;
        }
        *mode = ZIRK_SPEAKERMODE_7POINT1POINT4;
        *channels = SpatialRenderer::kBedChannels;
        *format = ZIRK_SOUND_FORMAT_PCMFLOAT;
        // The ring buffer must hold two blocks of the device: the device reads one of them in a single call, while the
        // mixer renders the next.
        constexpr int kMinFrames = 2 * kDeviceBlockFrames;
        *blockCount = std::max(*blockCount, (kMinFrames + blockLength - 1) / blockLength);
        auto *self = from<SpatialOutput>(state);
        ZIRK_REQUIRE(self, ZIRK_ERR_NO_DEVICE);
        return self->start(driver, Output::from(state)->mSystem->mAdvancedSettings.maxSpatialObjects);
    }

    static ZIRK_RESULT mixer(ZIRK_OUTPUT_STATE *state)
    {
        auto *self = from<SpatialOutput>(state);
        ZIRK_TRY(self->waitForRoom(state, 100)); // milliseconds
        return self->hasRoom() ? self->playBlock(state) : ZIRK_OK;
    }

    // ---- objects: called during readfrommixer() ----

    static ZIRK_RESULT getObjectInfo(ZIRK_OUTPUT_STATE *state, int *maxObjects)
    {
        ZIRK_ASSERT(maxObjects, ZIRK_ERR_BAD_ARGUMENT);
        *maxObjects = from<SpatialOutput>(state)->mMaxObjects;
        return ZIRK_OK;
    }
    static ZIRK_RESULT allocObject(ZIRK_OUTPUT_STATE *state, void **object)
    {
        ZIRK_ASSERT(object, ZIRK_ERR_BAD_ARGUMENT);
        *object = from<SpatialOutput>(state)->mRenderer.allocateObject();
        return *object ? ZIRK_OK : ZIRK_ERR_PLUGIN_NEEDS_RESOURCE;
    }
    static ZIRK_RESULT freeObject(ZIRK_OUTPUT_STATE *, void *object)
    {
        static_cast<SpatialRenderer::Object *>(object)->isUsed = false;
        return ZIRK_OK;
    }
    static ZIRK_RESULT updateObject(ZIRK_OUTPUT_STATE *state, void *object, const ZIRK_OUTPUT_OBJECT3DINFO *info)
    {
        ZIRK_ASSERT(info, ZIRK_ERR_BAD_ARGUMENT);
        ZIRK_ASSERT(object, ZIRK_ERR_BAD_ARGUMENT);
        from<SpatialOutput>(state)->mRenderer.mixObject(*static_cast<SpatialRenderer::Object *>(object), *info);
        return ZIRK_OK;
    }

    // ---- ports ----

    static ZIRK_RESULT openPort(ZIRK_OUTPUT_STATE *state, ZIRK_PORT_TYPE type, uint64_t index, int *id, int *rate,
                                int *channels, ZIRK_SOUND_FORMAT *format)
    {
        ZIRK_TRY(checkPortIsSupported(type, index));
        auto *self = from<SpatialOutput>(state);
        const auto freePort = std::find(std::begin(self->mIsPortOpen), std::end(self->mIsPortOpen), false);
        if (freePort == std::end(self->mIsPortOpen))
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "SpatialOutput", __func__, "Maximum port count exceeded.\n");
            return ZIRK_ERR_DEVICE_IN_USE;
        }
        *freePort = true;
        *id = int(freePort - self->mIsPortOpen);
        *rate = kDeviceRate;
        *channels = 2;
        *format = ZIRK_SOUND_FORMAT_PCMFLOAT;
        return ZIRK_OK;
    }
    static ZIRK_RESULT closePort(ZIRK_OUTPUT_STATE *state, int id)
    {
        ZIRK_ASSERT(id >= 0 && id < kPorts, ZIRK_ERR_BAD_ARGUMENT);
        from<SpatialOutput>(state)->mIsPortOpen[id] = false;
        return ZIRK_OK;
    }

private:
    // Fails and logs the reason if the device has no such port.
    static ZIRK_RESULT checkPortIsSupported(ZIRK_PORT_TYPE type, uint64_t index)
    {
        const auto number = unsigned(type);
        if (number >= std::size(kPortNames))
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "SpatialOutput", "openPort", "Invalid port type %u.\n", number);
        else if (type != ZIRK_PORT_TYPE_MUSIC && type != ZIRK_PORT_TYPE_PASSTHROUGH)
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "SpatialOutput", "openPort", "%s is not supported on this platform.\n",
                     kPortNames[number]);
        else if (index != ZIRK_PORT_INDEX_NONE)
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "SpatialOutput", "openPort",
                     "Port index must be ZIRK_PORT_INDEX_NONE when port type is %s.\n", kPortNames[number]);
        else
            return ZIRK_OK;
        return ZIRK_ERR_BAD_ARGUMENT;
    }

    // Opens the device and prepares the renderer for its speakers.
    ZIRK_RESULT start(int driver, int maxSpatialObjects)
    {
        // The device may have any number of channels, but must play at kDeviceRate.
        ZIRK_TRY(open(driver, {{kDeviceRate, 0}, /*convertRate*/ true, kDeviceBlockFrames, kDeviceBlocks}));
        const ZIRK_SPEAKERMODE mode = speakerModeFromChannels(mStream->format.channels);
        ZIRK_REQUIRE(mode != ZIRK_SPEAKERMODE_RAW && mStream->format.rate == kDeviceRate, ZIRK_ERR_DEVICE_FORMAT);
        ZIRK_TRY(buildDefaultMixMatrix(mPortMixMatrix, /*isRaw*/ false, mStream->format.channels, 2, 1));
        ZIRK_TRY(mRenderer.init(speakerConfiguration(mode), kDeviceBlockFrames));
        ZIRK_REQUIRE(mBedBuffer.get(kBedSamples), ZIRK_ERR_NO_MEMORY);

        // The limit that the host has set: 0 means as many objects as the renderer can play, -1 means no objects.
        const int maxObjects = SpatialRenderer::kMaxObjects;
        mMaxObjects = maxSpatialObjects == 0 ? maxObjects : std::clamp(maxSpatialObjects, 0, maxObjects);
        return ZIRK_OK;
    }

    // Mixes one block, with the objects and the open ports, and writes the block to the device.
    ZIRK_RESULT playBlock(ZIRK_OUTPUT_STATE *state)
    {
        if (const int lastObjects = std::exchange(mAvailableObjects, mMaxObjects); lastObjects != mMaxObjects)
            ZIRK_LOG(mMaxObjects ? ZIRK_DEBUG_LEVEL_LOG : ZIRK_DEBUG_LEVEL_WARNING, "SpatialOutput", "mixer",
                     "Available spatial objects changed from %d to %d.\n", lastObjects, mMaxObjects);
        float *bed = mBedBuffer.get(kBedSamples);
        ZIRK_TRY(state->readfrommixer(state, bed, kDeviceBlockFrames));
        // The mix for the speakers of the device. The ports are added to it.
        float *mix = mRenderer.finishBlock(bed);
        const int channels = mStream->format.channels;
        for (int port = 0; port < kPorts; ++port)
        {
            alignas(16) float stereo[kDeviceBlockFrames * 2];
            if (!mIsPortOpen[port] || state->copyport(state, port, stereo, kDeviceBlockFrames) != ZIRK_OK)
                continue;
            gMixKernels[kMixAnyToAny](stereo, mix, kDeviceBlockFrames, mPortMixMatrix, 2, channels,
                                      /*overwrite*/ false);
        }
        ZIRK_TRY(remapChannelOrder(mix, int(kDeviceBlockFrames), channels, ZIRK_CHANNELORDER_WAV));
        writeBlock(mix);
        return ZIRK_OK;
    }

    SpatialRenderer mRenderer;
    WorkBuffer mBedBuffer;
    int mMaxObjects = 0;
    int mAvailableObjects = -1;             // mMaxObjects as it was last logged; -1 before the first block
    float mPortMixMatrix[kKernelSize] = {}; // mixes a stereo port to the speakers of the device
    std::atomic<bool> mIsPortOpen[kPorts] = {};
};

constexpr OutputDescription kDescription =
    DeviceOutput::describe<SpatialOutput>({ZIRK_OUTPUT_DESCRIPTION{.name = "ZIRK WinSonic Output",
                                                                   .version = 0x10000,
                                                                   .method = ZIRK_OUTPUT_METHOD_BUFFERED,
                                                                   .getdriverinfo = SpatialOutput::getDriverInfo,
                                                                   .init = SpatialOutput::init,
                                                                   .mixer = SpatialOutput::mixer,
                                                                   .object3dgetinfo = SpatialOutput::getObjectInfo,
                                                                   .object3dalloc = SpatialOutput::allocObject,
                                                                   .object3dfree = SpatialOutput::freeObject,
                                                                   .object3dupdate = SpatialOutput::updateObject,
                                                                   .openport = SpatialOutput::openPort,
                                                                   .closeport = SpatialOutput::closePort},
                                           ZIRK_OUTPUTTYPE_WINSONIC});
} // namespace

const OutputDescription *getSpatialOutputDescription()
{
    return &kDescription;
}
