// The base class of outputs to real devices: lists the devices, plays to one of them, and records from others.
#pragma once
#include "audiodevice.h"
#include "output/output_description.h"
#include "runtime/debug.h"

#include <iterator>
#include <utility>

// The list of devices at the last refresh(). The default device comes first.
class DeviceList
{
public:
    explicit DeviceList(bool forRecording) : mIsForRecording(forRecording) {}
    // Copies the list of another output. If the sound server has not answered that output, keeps this list.
    DeviceList &operator=(const DeviceList &source)
    {
        if (!source.mHasChanged)
            return *this;
        std::copy(std::begin(source.mEndpoints), std::end(source.mEndpoints), mEndpoints);
        mCount = source.mCount;
        mIsUpToDate = mHasChanged = mIsKnown = true;
        return *this;
    }

    // Asks the sound server again if the list is outdated.
    void refresh();
    void markOutdated() { mIsUpToDate = false; }
    // Whether refresh() has updated the list since the last call of takeHasChanged().
    bool takeHasChanged() { return std::exchange(mHasChanged, false); }

    bool isKnown() const { return mIsKnown; } // whether the sound server has ever answered
    int count() const { return mCount; }
    // Returns null if there is no such device. -1 is the default device.
    const AudioEndpoint *find(int index) const;
    const AudioEndpoint *find(const ZIRK_GUID &guid) const;
    ZIRK_RESULT getInfo(int index, char *name, int namelen, ZIRK_GUID *guid, AudioFormat *format) const;

private:
    const bool mIsForRecording;
    bool mIsUpToDate = false; // false: the next refresh() asks the sound server
    bool mHasChanged = false; // see takeHasChanged()
    bool mIsKnown = false;    // see isKnown()
    int mCount = 0;           // number of devices in mEndpoints
    AudioEndpoint mEndpoints[32];
};

// The plugin data of an output to a device. It is created when the engine first asks the output for its devices.
class DeviceOutput
{
public:
    virtual ~DeviceOutput();

    template <class T> static T *from(ZIRK_OUTPUT_STATE *state)
    {
        return static_cast<T *>(static_cast<DeviceOutput *>(state->plugindata));
    }

    // Completes a description with the callbacks that all outputs to devices share. T is the class of the output's
    // plugin data.
    template <class T> static constexpr OutputDescription describe(OutputDescription description)
    {
        description.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION;
        description.getnumdrivers = [](ZIRK_OUTPUT_STATE *state, int *numDrivers)
        {
            ZIRK_ASSERT(numDrivers, ZIRK_ERR_BAD_ARGUMENT);
            ZIRK_REQUIRE(create<T>(state), ZIRK_ERR_NO_MEMORY);
            DeviceList &devices = from<DeviceOutput>(state)->mPlaybackDevices;
            devices.refresh();
            *numDrivers = devices.count();
            return ZIRK_OK;
        };
        description.searchdevices = [](ZIRK_OUTPUT_STATE *state)
        {
            if (!create<T>(state))
                return;
            auto *output = from<DeviceOutput>(state);
            output->mPlaybackDevices.refresh();
            if (output->mPlaybackDevices.isKnown()) // otherwise the sound server would not answer this call, either
                output->mRecordingDevices.refresh();
        };
        description.copydevices = copyDevices;
        description.restartOnSuspend = true;
        description.close = close;
        description.devicelistchanged = devicesChanged;
        description.record_getnumdrivers = recordGetNumDrivers;
        description.record_getdriverinfo = recordGetDriverInfo;
        description.record_start = recordStart;
        description.record_stop = recordStop;
        description.record_getposition = recordGetPosition;
        description.record_lock = recordLock;
        description.record_unlock = recordUnlock;
        return description;
    }

protected:
    // Opens a device for playing. If the request has no channel count, the device's own channel count is used.
    ZIRK_RESULT open(int driver, AudioRequest request);
    // Waits until the device can take one block, but at most `maxMs` milliseconds. If the device no longer exists,
    // requests a restart of the output. After this call, write only one block, and then return from the thread's
    // function: the thread can only be stopped between two calls of that function. A loop that fills the device might
    // never end, because some devices take frames faster than the mixer renders them.
    ZIRK_RESULT waitForRoom(ZIRK_OUTPUT_STATE *state, uint32_t maxMs);
    // Whether the device can take one block.
    bool hasRoom() const { return mStream->queuedFrames() + mBlockFrames <= mMaxQueuedFrames; }
    // Writes mBlockFrames frames.
    void writeBlock(const float *frames);

    DeviceList mPlaybackDevices{/*forRecording*/ false};
    DeviceList mRecordingDevices{/*forRecording*/ true};
    AudioStream *mStream = nullptr; // the device that plays; null until open() succeeds
    uint32_t mBlockFrames = 0;      // length of the blocks that are written to the device
    uint32_t mMaxQueuedFrames = 0;  // the most frames that may be queued for the device

private:
    // Creates the plugin data if the output has none yet. Returns false if there is not enough memory.
    template <class T> static bool create(ZIRK_OUTPUT_STATE *state)
    {
        if (!state->plugindata)
            state->plugindata = static_cast<DeviceOutput *>(make<T>().release());
        return state->plugindata;
    }
    static void copyDevices(ZIRK_OUTPUT_STATE *state, ZIRK_OUTPUT_STATE *source);
    static ZIRK_RESULT close(ZIRK_OUTPUT_STATE *state);
    static ZIRK_RESULT devicesChanged(ZIRK_OUTPUT_STATE *state);
    static ZIRK_RESULT recordGetNumDrivers(ZIRK_OUTPUT_STATE *state, int *numDrivers, bool *enumerationChanged);
    static ZIRK_RESULT recordGetDriverInfo(ZIRK_OUTPUT_STATE *state, int id, char *name, int nameLen, ZIRK_GUID *guid,
                                           int *systemRate, ZIRK_SPEAKERMODE *speakerMode, int *speakerModeChannels);
    static ZIRK_RESULT recordStart(ZIRK_OUTPUT_STATE *state, RecordInfo *recordInfo);
    static ZIRK_RESULT recordStop(ZIRK_OUTPUT_STATE *state, RecordInfo *recordInfo);
    static ZIRK_RESULT recordGetPosition(ZIRK_OUTPUT_STATE *state, RecordInfo *recordInfo, uint32_t *position);
    static ZIRK_RESULT recordLock(ZIRK_OUTPUT_STATE *state, RecordInfo *recordInfo, uint32_t offset, uint32_t length,
                                  void **ptr1, void **ptr2, uint32_t *len1, uint32_t *len2);
    static ZIRK_RESULT recordUnlock(ZIRK_OUTPUT_STATE *state, RecordInfo *recordInfo, void *ptr1, void *ptr2,
                                    uint32_t len1, uint32_t len2);
};
