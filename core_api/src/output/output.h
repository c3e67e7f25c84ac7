// The engine's side of an output device, and the only place where mixed blocks leave the engine.
//
// A direct output pulls each block from the mixer on the thread that drives the device. For a buffered one
// (ZIRK_OUTPUT_METHOD_BUFFERED) the mixer thread renders blocks ahead into a ring, and the feeder thread, which drives
// the device, copies them out. Outputs without a `mixer` callback render in the system's update.
#pragma once
#include "audiodevice.h"
#include "container/intrusivelist.h"
#include "output/output_description.h"
#include "output/outputringbuffer.h"
#include "output/workbuffer.h"
#include "runtime/relaxed.h"
#include "runtime/thread.h"
#include "zirk_dsp.h"

#include <atomic>

class DSPI;
class Object3DVoice;
class SystemCore;

// A second stream that a device offers beside its main mix, and the group of channels that feeds it. CRIT_PORTS.
struct OutputPort : ListNode<OutputPort>
{
    ZIRK_PORT_TYPE portType = ZIRK_PORT_TYPE_MUSIC;
    uint64_t portIndex = 0;
    Relaxed<int> portId = -1; // the device's number; -1 while it is closed there
    int references = 0;       // groups that feed it
    DSPI *head = nullptr;
    ZIRK_SOUND_FORMAT format = ZIRK_SOUND_FORMAT_PCMFLOAT;
    int channels = 0;

    // What lies between the head and the device. It stays while the device sleeps.
    int rate = 0;                      // 0: nothing yet
    DSPResampler *resampler = nullptr; // when its rate is not the mixer's
    // Buffered outputs: what was read from the head beside the main mix, until the device fetches it.
    Owned<AudioRing> staging;
    bool hasBegun = false; // with a read of the main mix; until then it is silent
    bool isBehind = false; // the head has not written beside the main mix yet: silence
};

class Output
{
public:
    Output(const OutputDescription &description, SystemCore *system);
    ~Output() { close(); }
    Output(const Output &) = delete;
    Output &operator=(const Output &) = delete;

    // Its drivers. One that does not tell has one.
    ZIRK_RESULT countDrivers(int *count);
    ZIRK_GUID driverGuid(int driver);
    // The driver with that GUID, else the first. Without a GUID only the number tells drivers apart.
    int findDriver(const ZIRK_GUID &guid, int number, int count);

    // Opens driver `driver` with the mixer's format, and keeps what the device really has. The block counts are those
    // of the ring buffer.
    ZIRK_RESULT init(int driver, void *extraDriverData, int *blockCount, int *additionalBlocks);
    ZIRK_RESULT start();
    ZIRK_RESULT stop();
    ZIRK_RESULT close();
    ZIRK_RESULT update();

    // Renders `frames` frames as the device wants them. Without ring buffer or resampler that must be one block.
    ZIRK_RESULT mix(void *buffer, uint32_t frames);

    // A unit that reads frames of `sourceRate` from the callback, whose unit has `userData`, and gives them at
    // `outputRate`. Its owner calls readInternal, and in the end releaseResampler.
    using ReadCallback = ZIRK_RESULT (*)(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *channels);
    static ZIRK_RESULT createResampler(SystemCore *system, uint32_t blockLength, int channels, int sourceRate,
                                       int outputRate, ReadCallback callback, void *userData, DSPResampler **resampler);
    static ZIRK_RESULT releaseResampler(DSPResampler *&resampler);
    // The callback of the system's output resampler, whose user data is the output.
    static ZIRK_RESULT mixResampleCallback(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *channels);

    // Ports. The caller holds CRIT_PORTS where a port that opens is listed. One that is closed already stays so.
    // `start` opens all that are listed.
    bool isStarted() const { return mStarted; }
    ZIRK_RESULT openport(OutputPort *port);
    ZIRK_RESULT closeport(OutputPort *port);
    static ZIRK_RESULT disconnectPort(OutputPort *port);

    // Recording. Opening the device may take a second, in which other threads may do anything, even take this output
    // away. The second step builds what lies between the device and the sound. A recording that did not start needs no
    // stop. While the mixer moves what the device has captured into the sound, in each block, it holds CRIT_RECORD.
    ZIRK_RESULT openRecording(RecordInfo *info);
    ZIRK_RESULT connectRecording(RecordInfo *info);
    ZIRK_RESULT recordStop(RecordInfo *info);
    ZIRK_RESULT recordUpdate(RecordInfo *info);

    OutputDescription mDescription;
    SystemCore *const mSystem;

    // What the device has, from init on.
    ZIRK_SOUND_FORMAT mFormat = ZIRK_SOUND_FORMAT_PCM16;
    ZIRK_SPEAKERMODE mSpeakerMode = ZIRK_SPEAKERMODE_DEFAULT;
    int mChannels = 0;
    int mSampleRate = 0;
    uint32_t mChannelOrder = 0; // see remapChannelOrder
    uint32_t mSpeakerMask = 0;  // a bit for each ZIRK_SPEAKER; 0 when the device does not say

    OwnedArray<char> mFileName; // of an output to a file, from the first init on

    std::atomic<bool> mResetRequested = false; // the driver wants to be started anew
    std::atomic<bool> mInitialized = false;

    // What the description's callbacks get.
    ZIRK_OUTPUT_STATE *state() { return &mState; }
    static Output *from(ZIRK_OUTPUT_STATE *state) { return static_cast<State *>(state)->output; }

private:
    struct State : ZIRK_OUTPUT_STATE
    {
        Output *output;
    };

    static ZIRK_RESULT driveDevice(void *output);
    static ZIRK_RESULT fillRing(void *output);
    ZIRK_RESULT stopThreads();
    void fill();
    ZIRK_RESULT mixOutput(float *buffer, uint32_t frames);
    ZIRK_RESULT mixSystem(float *buffer, uint32_t frames);
    ZIRK_RESULT mixBlock(float *buffer, uint32_t frames);

    // `frames` of the `length` frames in the buffer are there: the device starved for the rest.
    ZIRK_RESULT updateObjects3D(float *buffer, int channels, uint32_t length, uint32_t frames);
    void rankObjects3D(uint32_t frames);
    void endObject3D(Object3DVoice &voice, uint32_t frames) const;
    bool readObject3D(const Object3DVoice &voice, float *samples, uint32_t frames,
                      ZIRK_OUTPUT_OBJECT3DINFO *info) const;
    enum class Crossing
    {
        None,
        ToObject,
        ToSpeakers
    };
    static void fadeObject3D(float *samples, uint32_t frames, Crossing crossing);
    ZIRK_RESULT passObject3D(Object3DVoice &voice, const float *samples, uint32_t frames, float *mix, int channels,
                             Crossing crossing);
    void freeObject3D(Object3DVoice *voice);
    void freeObjects3D();

    ZIRK_RESULT connectPort(OutputPort *port, int rate);
    OutputPort *findPort(int portId) const;
    void beginPorts();
    void stagePorts(uint32_t frames, uint32_t obtained);

    static ZIRK_RESULT copyPort(ZIRK_OUTPUT_STATE *state, int portId, void *buffer, uint32_t frames);
    static ZIRK_RESULT copyportResampleCallback(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *channels);

    ZIRK_RESULT buildRecording(RecordInfo *info);
    ZIRK_RESULT recordFill(RecordInfo *info, uint32_t frames);
    ZIRK_RESULT recordRead(RecordInfo *info, float *destination, uint32_t frames);
    static ZIRK_RESULT recordResampleCallback(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *channels);

    State mState = {};
    bool mOpened = false;                    // `init` was called, whether it succeeded or not: `close` must follow
    bool mStarted = false;                   // the same for `start` and `stop`
    Thread mRingThread;                      // fills the ring buffer, if there is one
    Thread mDeviceThread;                    // drives the device, and mixes where there is no ring
    RecordInfo *mRecordInProgress = nullptr; // what the record resampler reads for

    // Where the next device read starts in the voices' slots.
    uint32_t mObject3DReadSlot = 0;
    uint32_t mObject3DReadOffset = 0; // frames

    WorkBuffer mConversionBuffer; // floats on their way to the device's format
    WorkBuffer mDownMixBuffer;    // the mixer's channels on their way to the device's
    WorkBuffer mObjectBuffer;
    WorkBuffer mPortBuffer;
};
