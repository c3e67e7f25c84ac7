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

// A second stream that a device offers beside its main mix, and the channel groups that feed it. Guarded by CRIT_PORTS.
struct OutputPort : ListNode<OutputPort>
{
    ZIRK_PORT_TYPE portType = ZIRK_PORT_TYPE_MUSIC;
    uint64_t portIndex = 0;
    Relaxed<int> portId = -1; // the device's number for the port; -1 while the port is closed
    int references = 0;       // groups that feed it
    DSPI *head = nullptr;
    ZIRK_SOUND_FORMAT format = ZIRK_SOUND_FORMAT_PCMFLOAT;
    int channels = 0;

    // The path from the head to the device. It is kept while the port is closed, until the device starts again.
    int rate = 0;                      // of the port; 0 while nothing is connected
    DSPResampler *resampler = nullptr; // null if the port has the mixer's rate
    // For buffered outputs: frames that were read from the head in step with the main mix, until the device fetches
    // them.
    Owned<AudioRing> staging;
    bool hasStarted = false; // the device has read the main mix since connectPort(); until then the port is silent
    bool isBehind = false;   // the head has not written as much as the main mix yet: the port is silent
};

class Output
{
public:
    Output(const OutputDescription &description, SystemCore *system);
    ~Output() { close(); }
    Output(const Output &) = delete;
    Output &operator=(const Output &) = delete;

    // The number of drivers; 1 if the output has no callback for it.
    ZIRK_RESULT countDrivers(int *count);
    ZIRK_GUID driverGuid(int driver);
    // Finds the driver with this GUID, or, if the GUID is null, with this number. If there is none, returns 0, the
    // first driver.
    int findDriver(const ZIRK_GUID &guid, int number, int count);

    // Opens a driver, asking for the mixer's format, and stores the format that the device really has. The block counts
    // are those of the ring buffer.
    ZIRK_RESULT init(int driver, void *extraDriverData, int *blockCount, int *additionalBlocks);
    ZIRK_RESULT start();
    ZIRK_RESULT stop();
    ZIRK_RESULT close();
    ZIRK_RESULT update();

    // Renders `frames` frames in the device's format. Without a ring buffer and a resampler, `frames` must be the
    // length of one block.
    ZIRK_RESULT mix(void *buffer, uint32_t frames);

    // Creates a unit that reads frames at `sourceRate` through the callback and resamples them to `outputRate`.
    // `userData` becomes the user data of that unit. Its owner calls readInternal() to get frames, and
    // releaseResampler() in the end.
    using ReadCallback = ZIRK_RESULT (*)(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *channels);
    static ZIRK_RESULT createResampler(SystemCore *system, uint32_t blockLength, int channels, int sourceRate,
                                       int outputRate, ReadCallback callback, void *userData, DSPResampler **resampler);
    static ZIRK_RESULT releaseResampler(DSPResampler *&resampler);
    // The callback of the system's output resampler, whose user data is the output.
    static ZIRK_RESULT mixResampleCallback(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *channels);

    // Ports. The caller of openport() holds CRIT_PORTS if the port is already in the system's list. Closing a closed
    // port does nothing. start() opens all ports in the list.
    bool isStarted() const { return mStarted; }
    ZIRK_RESULT openport(OutputPort *port);
    ZIRK_RESULT closeport(OutputPort *port);
    static ZIRK_RESULT disconnectPort(OutputPort *port);

    // Recording. openRecording() opens the device, which may take a second: meanwhile other threads may do anything,
    // even remove this output. connectRecording() then builds the conversion from the device's format to that of the
    // sound. If one of them fails, recordStop() is not needed. recordUpdate() moves what was captured into the sound;
    // the mixer calls it in each block, and holds CRIT_RECORD.
    ZIRK_RESULT openRecording(RecordInfo *info);
    ZIRK_RESULT connectRecording(RecordInfo *info);
    ZIRK_RESULT recordStop(RecordInfo *info);
    ZIRK_RESULT recordUpdate(RecordInfo *info);

    OutputDescription mDescription;
    SystemCore *const mSystem;

    // The device's format, valid after init().
    ZIRK_SOUND_FORMAT mFormat = ZIRK_SOUND_FORMAT_PCM16;
    ZIRK_SPEAKERMODE mSpeakerMode = ZIRK_SPEAKERMODE_DEFAULT;
    int mChannels = 0;
    int mSampleRate = 0;
    uint32_t mChannelOrder = 0; // see remapChannelOrder
    uint32_t mSpeakerMask = 0;  // a bit for each ZIRK_SPEAKER; 0 when the device does not say

    OwnedArray<char> mFileName; // of an output that writes a file; set by the first init()

    std::atomic<bool> mRestartRequested = false; // the driver has asked for a restart
    std::atomic<bool> mInitialized = false;

    // The first argument of the description's callbacks.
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
    void mixAhead();
    ZIRK_RESULT mixOutput(float *buffer, uint32_t frames);
    ZIRK_RESULT mixSystem(float *buffer, uint32_t frames);
    ZIRK_RESULT mixGraph(float *buffer, uint32_t frames);

    // Only `frames` of the `length` frames in the buffer are valid; the rest is an underrun.
    ZIRK_RESULT updateObjects3D(float *buffer, int channels, uint32_t length, uint32_t frames);
    void rankObjects3D(uint32_t frames);
    void fadeOutEndedObject3D(Object3DVoice &voice, uint32_t frames) const;
    bool readObject3D(const Object3DVoice &voice, float *samples, uint32_t frames,
                      ZIRK_OUTPUT_OBJECT3DINFO *info) const;
    enum class Crossfade
    {
        None,
        ToObject,
        ToSpeakers
    };
    static void fadeObject3D(float *samples, uint32_t frames, Crossfade crossfade);
    ZIRK_RESULT mixObject3D(Object3DVoice &voice, const float *samples, uint32_t frames, float *mix, int channels,
                            Crossfade crossfade);
    void freeObject3D(Object3DVoice *voice);
    void freeObjects3D();

    ZIRK_RESULT connectPort(OutputPort *port, int rate);
    OutputPort *findPort(int portId) const;
    void startPorts();
    void stagePorts(uint32_t frames, uint32_t obtained);

    static ZIRK_RESULT copyPort(ZIRK_OUTPUT_STATE *state, int portId, void *buffer, uint32_t frames);
    static ZIRK_RESULT copyportResampleCallback(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *channels);

    ZIRK_RESULT createRecordingConversion(RecordInfo *info);
    ZIRK_RESULT recordFill(RecordInfo *info, uint32_t frames);
    ZIRK_RESULT recordRead(RecordInfo *info, float *destination, uint32_t frames);
    static ZIRK_RESULT recordResampleCallback(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *channels);

    State mState = {};
    bool mOpened = false;                    // `init` was called, whether it succeeded or not: `close` must follow
    bool mStarted = false;                   // `start` was called: `stop` must follow
    Thread mRingThread;                      // fills the ring buffer, if there is one
    Thread mDeviceThread;                    // drives the device, and mixes where there is no ring
    RecordInfo *mRecordInProgress = nullptr; // the recording for which the resampler reads

    // Where the device's next read starts in the slots of the 3D object voices.
    uint32_t mObject3DReadSlot = 0;
    uint32_t mObject3DReadOffset = 0; // frames

    WorkBuffer mConversionBuffer; // floats on their way to the device's format
    WorkBuffer mDownMixBuffer;    // the mixer's channels on their way to the device's
    WorkBuffer mObjectBuffer;
    WorkBuffer mPortBuffer;
};
