// Outputs to real devices. A stream (AudioStream) is an open device with a ring buffer: for playing, the output writes
// blocks into this buffer, and for recording, it reads from there.
#include "output/deviceoutput.h"

#include "core/apilockpause.h"
#include "output/output.h"
#include "runtime/guid.h"
#include "runtime/strings.h"

#include <algorithm>

void DeviceList::refresh()
{
    if (mIsUpToDate)
        return;
    mIsUpToDate = true;
    const int count = AudioDevices::current().list(mIsForRecording, mEndpoints, int(std::size(mEndpoints)));
    if (count < 0) // the sound server did not answer: the known devices stay in the list
        return;
    mCount = count;
    mHasChanged = mIsKnown = true;
}

const AudioEndpoint *DeviceList::find(int index) const
{
    index = std::max(index, 0);
    return index < mCount ? &mEndpoints[index] : nullptr;
}

static ZIRK_GUID guidOf(const AudioEndpoint &endpoint)
{
    uint16_t id[sizeof endpoint.id] = {};
    std::copy(std::begin(endpoint.id), std::end(endpoint.id), id);
    ZIRK_GUID guid;
    ZIRK_GUID_FROM_NAME(id, &guid);
    return guid;
}

const AudioEndpoint *DeviceList::find(const ZIRK_GUID &guid) const
{
    const AudioEndpoint *const end = mEndpoints + mCount;
    const AudioEndpoint *const found =
        std::find_if(mEndpoints, end, [&](const AudioEndpoint &endpoint) { return guidOf(endpoint) == guid; });
    return found != end ? found : nullptr;
}

ZIRK_RESULT DeviceList::getInfo(int index, char *name, int namelen, ZIRK_GUID *guid, AudioFormat *format) const
{
    const AudioEndpoint *endpoint = find(index);
    ZIRK_REQUIRE(endpoint, ZIRK_ERR_BAD_ARGUMENT);
    if (name)
        ZIRK_strcpy_safe(name, endpoint->name, namelen);
    if (guid)
        *guid = guidOf(*endpoint);
    *format = endpoint->format;
    return ZIRK_OK;
}

DeviceOutput::~DeviceOutput()
{
    if (mStream)
        mStream->close();
}

ZIRK_RESULT DeviceOutput::close(ZIRK_OUTPUT_STATE *state)
{
    Owned<DeviceOutput>{from<DeviceOutput>(state)}; // frees the output's data
    state->plugindata = nullptr;
    return ZIRK_OK;
}

// Called when the system reports that devices were added or removed. The list is read again when it is needed.
ZIRK_RESULT DeviceOutput::devicesChanged(ZIRK_OUTPUT_STATE *state)
{
    if (auto *output = from<DeviceOutput>(state))
        output->mPlaybackDevices.markOutdated();
    return ZIRK_OK;
}

void DeviceOutput::copyDevices(ZIRK_OUTPUT_STATE *state, ZIRK_OUTPUT_STATE *source)
{
    auto *output = from<DeviceOutput>(state);
    const auto *sourceOutput = from<DeviceOutput>(source);
    if (!output || !sourceOutput)
        return;
    output->mPlaybackDevices = sourceOutput->mPlaybackDevices;
    output->mRecordingDevices = sourceOutput->mRecordingDevices;
}

// ---- playing ----

constexpr uint32_t kRetryPauseMs = 5; // between two calls to a device that no longer exists

ZIRK_RESULT DeviceOutput::open(int driver, AudioRequest request)
{
    const AudioEndpoint *endpoint = mPlaybackDevices.find(driver);
    ZIRK_REQUIRE(endpoint, ZIRK_ERR_NO_DEVICE);
    if (request.format.channels == 0)
        request.format.channels = endpoint->format.channels;
    ZIRK_TRY(AudioDevices::current().open(*endpoint, /*forRecording*/ false, request, &mStream));
    const int rate = mStream->format.rate;
    mBlockFrames = request.blockFramesAt(rate);
    mMaxQueuedFrames = mBlockFrames * uint32_t(request.blocks);
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "DeviceOutput", __func__,
             "Output buffer size: %d samples, latency: %0.2fms, period: %0.2fms, DSP buffer: %d * %d\n",
             int(mMaxQueuedFrames), 1000.0 * mMaxQueuedFrames / rate, 1000.0 * mBlockFrames / rate,
             int(request.blockFrames), request.blocks);
    return ZIRK_OK;
}

ZIRK_RESULT DeviceOutput::waitForRoom(ZIRK_OUTPUT_STATE *state, uint32_t maxMs)
{
    if (mStream->result == ZIRK_OK && !hasRoom())
        mStream->framesMoved.wait(maxMs);
    const ZIRK_RESULT result = mStream->result;
    if (mStream->mustReopen || result != ZIRK_OK)
        state->requestreset(state);
    if (result != ZIRK_OK)
    {
        Output::from(state)->mIsDeviceLost = true;
        // The pause must be short: the update waits for this thread before it restarts the output.
        ZIRK_OS_Time_Sleep(kRetryPauseMs);
    }
    else if (mStream->hadUnderrun.exchange(false))
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "DeviceOutput", __func__, "Starvation detected in WASAPI output buffer!\n");
        Output::from(state)->mSystem->callSystemCallback(ZIRK_SYSTEM_CALLBACK_BUFFERSTARVED);
    }
    return result;
}

void DeviceOutput::writeBlock(const float *frames)
{
    mStream->ring.write(frames, mBlockFrames);
    mStream->notifyWritten();
}

// ---- recording: the engine reads from the ring buffer of the stream ----

static AudioStream *streamOf(const RecordInfo *recordInfo)
{
    return static_cast<AudioStream *>(recordInfo->plugindata);
}

ZIRK_RESULT DeviceOutput::recordGetNumDrivers(ZIRK_OUTPUT_STATE *state, int *numDrivers, bool *enumerationChanged)
{
    ZIRK_ASSERT(numDrivers, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(enumerationChanged, ZIRK_ERR_BAD_ARGUMENT);
    DeviceList &devices = from<DeviceOutput>(state)->mRecordingDevices;
    ZIRK_REQUIRE(devices.isKnown(), ZIRK_ERR_NOT_YET_READY);
    *enumerationChanged = devices.takeHasChanged();
    *numDrivers = devices.count();
    return ZIRK_OK;
}

ZIRK_RESULT DeviceOutput::recordGetDriverInfo(ZIRK_OUTPUT_STATE *state, int id, char *name, int nameLen,
                                              ZIRK_GUID *guid, int *systemRate, ZIRK_SPEAKERMODE *,
                                              int *speakerModeChannels)
{
    AudioFormat format;
    ZIRK_TRY(from<DeviceOutput>(state)->mRecordingDevices.getInfo(id, name, nameLen, guid, &format));
    *systemRate = format.rate;
    *speakerModeChannels = format.channels;
    return ZIRK_OK;
}

// Opens a device for recording, which may take a second. Meanwhile, other threads can take the API lock. They may
// change the list of devices or free the output, so `endpoint` is a copy.
static ZIRK_RESULT openWithoutAPILock(SystemCore &system, AudioEndpoint endpoint, const AudioRequest &request,
                                      AudioStream **stream)
{
    const APILockPause pause(&system);
    return AudioDevices::current().open(endpoint, /*forRecording*/ true, request, stream);
}

ZIRK_RESULT DeviceOutput::recordStart(ZIRK_OUTPUT_STATE *state, RecordInfo *recordInfo)
{
    // The list may have changed since the system has read it, so the number of the device may be outdated.
    const AudioEndpoint *endpoint = from<DeviceOutput>(state)->mRecordingDevices.find(recordInfo->guid);
    ZIRK_REQUIRE(endpoint, ZIRK_ERR_RECORD_LOST);
    // If the device has no format of its own, it records in the format of the sound. The buffer between the device and
    // the engine has 8 blocks of 10 ms.
    const int rate = std::clamp(recordInfo->rate, 8000, 192000);
    const AudioRequest request = {{rate, recordInfo->channels}, /*convertRate*/ false, uint32_t(rate) / 100, 8};
    AudioStream *stream = nullptr;
    const ZIRK_RESULT result = openWithoutAPILock(*Output::from(state)->mSystem, *endpoint, request, &stream);
    // If the host has stopped the recording while the device was opened, this output may no longer exist. So `state`
    // must not be used from here on.
    if (stream && recordInfo->finished)
        std::exchange(stream, nullptr)->close();
    ZIRK_REQUIRE(!recordInfo->finished, ZIRK_ERR_RECORD_LOST);
    ZIRK_REQUIRE(result == ZIRK_OK, result == ZIRK_ERR_NO_DEVICE ? result : ZIRK_ERR_RECORD_INIT);
    recordInfo->plugindata = stream;
    recordInfo->format = ZIRK_SOUND_FORMAT_PCMFLOAT;
    recordInfo->rate = stream->format.rate;
    recordInfo->channels = stream->format.channels;
    recordInfo->length = stream->ring.length();
    return ZIRK_OK;
}

ZIRK_RESULT DeviceOutput::recordStop(ZIRK_OUTPUT_STATE *, RecordInfo *recordInfo)
{
    if (AudioStream *stream = streamOf(recordInfo))
        stream->close();
    recordInfo->plugindata = nullptr;
    return ZIRK_OK;
}

ZIRK_RESULT DeviceOutput::recordGetPosition(ZIRK_OUTPUT_STATE *, RecordInfo *recordInfo, uint32_t *position)
{
    *position = streamOf(recordInfo)->ring.writePosition();
    return streamOf(recordInfo)->result;
}

ZIRK_RESULT DeviceOutput::recordLock(ZIRK_OUTPUT_STATE *, RecordInfo *recordInfo, uint32_t offset, uint32_t length,
                                     void **ptr1, void **ptr2, uint32_t *len1, uint32_t *len2)
{
    const AudioRing &ring = streamOf(recordInfo)->ring;
    const uint32_t frameBytes = uint32_t(recordInfo->channels) * uint32_t(sizeof(float));
    auto *memory = reinterpret_cast<char *>(ring.memory());
    length = std::min(length, ring.filledFrames() * frameBytes);
    *len1 = std::min(length, ring.length() * frameBytes - offset);
    *len2 = length - *len1;
    *ptr1 = memory + offset;
    *ptr2 = *len2 ? memory : nullptr;
    return ZIRK_OK;
}

// Frees the part of the ring buffer that was read.
ZIRK_RESULT DeviceOutput::recordUnlock(ZIRK_OUTPUT_STATE *, RecordInfo *recordInfo, void *, void *, uint32_t len1,
                                       uint32_t len2)
{
    streamOf(recordInfo)->ring.skip((len1 + len2) / (uint32_t(recordInfo->channels) * uint32_t(sizeof(float))));
    return ZIRK_OK;
}
