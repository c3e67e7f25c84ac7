// The engine's side of an output device, and the only place where mixed blocks leave the engine.
//
// A direct output reads each block from the mixer in the thread that drives the device. For a buffered output
// (ZIRK_OUTPUT_METHOD_BUFFERED), the mixer thread renders blocks ahead into a ring buffer. The feeder thread, which
// drives the device, reads them from there. Outputs without a `mixer` callback render in the system's update.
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

// A port: a second stream that a device plays beside its main mix, and the channel groups that feed it. Guarded by
// CRIT_PORTS.
struct OutputPort : ListNode<OutputPort>
{
    // Type and index with which the host attaches channel groups to the port.
    ZIRK_PORT_TYPE portType = ZIRK_PORT_TYPE_MUSIC;
    uint64_t portIndex = 0;
    Relaxed<int> portId = -1; // the device's number for the port; -1 while the port is closed
    int references = 0;       // number of channel groups that feed the port
    DSPI *head = nullptr;     // the unit that the groups feed; see dsp_porthead.h
    // The format in which the device plays the port.
    ZIRK_SOUND_FORMAT format = ZIRK_SOUND_FORMAT_PCMFLOAT;
    int channels = 0;

    // The path from `head` to the device. It is kept while the port is closed, until the device starts again.
    int rate = 0;                      // sample rate of the port; 0 while the path does not exist
    DSPResampler *resampler = nullptr; // null if the port has the mixer's rate
    // For buffered outputs: frames that were read from `head` together with the main mix, until the device fetches
    // them.
    Owned<AudioRing> staging;
    bool hasStarted = false; // the device has read the main mix since connectPort(). Until then the port is silent.
    bool isBehind = false;   // `head` has not written as many blocks as the main mix. Until it has, the port is silent.
};

class Output
{
public:
    Output(const OutputDescription &description, SystemCore *system);
    ~Output() { close(); }
    Output(const Output &) = delete;
    Output &operator=(const Output &) = delete;

    // Returns the number of drivers, or 1 if the output has no callback for it.
    ZIRK_RESULT countDrivers(int *count);
    ZIRK_GUID driverGuid(int driver);
    // Returns the driver with this GUID, or, if the GUID is zero, the driver with this number. Returns the first
    // driver, 0, if there is no such driver.
    int findDriver(const ZIRK_GUID &guid, int number, int count);

    // Opens a driver in the mixer's format, and stores the format that the device really has.
    ZIRK_RESULT init(int driver, void *extraDriverData);
    // Starts the device, and the threads that mix.
    ZIRK_RESULT start();
    // Stops the device and the threads that mix, and closes all ports. start() may follow.
    ZIRK_RESULT stop();
    ZIRK_RESULT close();
    // Called in each update of the system. Outputs without a `mixer` callback mix a block now.
    ZIRK_RESULT update();

    // Renders `frames` frames in the device's format. Without a ring buffer and a resampler, `frames` must be the
    // length of one block.
    ZIRK_RESULT mix(void *buffer, uint32_t frames);

    // Creates a unit that reads frames at `sourceRate` with the callback, and resamples them to `outputRate`. The
    // callback finds `userData` in the unit's mUserData. The caller gets frames with readInternal(), and frees the unit
    // with releaseResampler().
    using ReadCallback = ZIRK_RESULT (*)(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *channels);
    static ZIRK_RESULT createResampler(SystemCore *system, uint32_t blockLength, int channels, int sourceRate,
                                       int outputRate, ReadCallback callback, void *userData, DSPResampler **resampler);
    static ZIRK_RESULT releaseResampler(DSPResampler *&resampler);
    // The callback of the resampler of the main mix, whose user data is the output.
    static ZIRK_RESULT mixResampleCallback(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *channels);

    // Ports. If the port is already in the system's list, the caller of openport() must hold CRIT_PORTS. Closing a
    // closed port does nothing. start() opens all ports in the list.
    bool isStarted() const { return mStarted; }
    ZIRK_RESULT openport(OutputPort *port);
    ZIRK_RESULT closeport(OutputPort *port);
    // Frees the path from the port's head to the device, which closeport() keeps.
    static ZIRK_RESULT disconnectPort(OutputPort *port);

    // Recording. openRecording() opens the device, which may take a second. Meanwhile, other threads can use the
    // system, and may even remove this output. connectRecording() then creates the conversion from the device's format
    // to that of the sound. If one of these two functions fails, recordStop() is not needed. The mixer calls
    // recordUpdate() in each block, and holds CRIT_RECORD during the call. recordUpdate() writes the captured samples
    // to the sound.
    ZIRK_RESULT openRecording(RecordInfo *info);
    ZIRK_RESULT connectRecording(RecordInfo *info);
    ZIRK_RESULT recordStop(RecordInfo *info);
    ZIRK_RESULT recordUpdate(RecordInfo *info);

    OutputDescription mDescription;
    SystemCore *const mSystem;

    // The open driver and the device's format, valid after init().
    int mDriver = 0;
    ZIRK_SOUND_FORMAT mFormat = ZIRK_SOUND_FORMAT_PCM16;
    ZIRK_SPEAKERMODE mSpeakerMode = ZIRK_SPEAKERMODE_DEFAULT;
    int mChannels = 0;
    int mSampleRate = 0;
    uint32_t mChannelOrder = 0; // a ZIRK_CHANNELORDER; see remapChannelOrder()
    uint32_t mSpeakerMask = 0;  // a bit for each ZIRK_SPEAKER; 0 if the device does not tell its speakers
    int mBlockCount = 0;        // number of blocks that the mixer renders ahead into the ring buffer, if there is one
    int mAdditionalBlocks = 0;  // number of blocks by which the ring buffer may grow after underruns

    // The driver has asked for a restart. The next update of the system restarts the output.
    std::atomic<bool> mRestartRequested = false;
    // The device has failed, so the mixer does not run until the restart.
    std::atomic<bool> mIsDeviceLost = false;
    std::atomic<bool> mInitialized = false; // init() has succeeded, and close() was not called yet

    // The first argument of the description's callbacks.
    ZIRK_OUTPUT_STATE *state() { return &mState; }
    static Output *from(ZIRK_OUTPUT_STATE *state) { return static_cast<State *>(state)->output; }

private:
    struct State : ZIRK_OUTPUT_STATE
    {
        Output *output;
    };

    // The functions of mDeviceThread and mRingThread. driveDevice() is called again and again, fillRing() each time the
    // device has read from the ring buffer.
    static ZIRK_RESULT driveDevice(void *output);
    static ZIRK_RESULT fillRing(void *output);
    ZIRK_RESULT stopThreads();
    // How mix() gets its frames: see output.cpp.
    void mixAhead();
    ZIRK_RESULT mixOutput(float *buffer, uint32_t frames);
    ZIRK_RESULT mixSystem(float *buffer, uint32_t frames);
    ZIRK_RESULT mixGraph(float *buffer, uint32_t frames);

    // 3D objects. updateObjects3D() passes the next frames of each voice to the device, or mixes them into `buffer`,
    // which contains the main mix. `buffer` has `bufferFrames` frames, but only the first `validFrames` are valid: the
    // rest is an underrun. The other functions are its steps: see output_object3d.cpp.
    ZIRK_RESULT updateObjects3D(float *buffer, int channels, uint32_t bufferFrames, uint32_t validFrames);
    void rankObjects3D(uint32_t frames);
    void fadeOutEndedObject3D(Object3DVoice &voice, uint32_t frames) const;
    bool readObject3D(const Object3DVoice &voice, float *samples, uint32_t frames,
                      ZIRK_OUTPUT_OBJECT3DINFO *info) const;
    // How a 3D object voice moves while the device reads: from the speakers to an object of the device, or back.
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

    // Ports: see output_port.cpp.
    ZIRK_RESULT connectPort(OutputPort *port, int rate);
    OutputPort *findPort(int portId) const;
    void startPorts();
    void storePortFrames(uint32_t frames, uint32_t validFrames);

    static ZIRK_RESULT copyPort(ZIRK_OUTPUT_STATE *state, int portId, void *buffer, uint32_t frames);
    static ZIRK_RESULT copyportResampleCallback(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *channels);

    ZIRK_RESULT createRecordingConversion(RecordInfo *info);
    // Writes the next `frames` frames of the device to the sound. If the sound has another sample rate, the number of
    // frames in the sound differs.
    ZIRK_RESULT recordFill(RecordInfo *info, uint32_t frames);
    // Reads frames from the device's ring buffer, as floats with the channels of the sound.
    ZIRK_RESULT recordRead(RecordInfo *info, float *destination, uint32_t frames);
    static ZIRK_RESULT recordResampleCallback(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *channels);

    State mState = {};
    bool mInitWasCalled = false;             // `init` was called, even if it failed: `close` must follow
    bool mStarted = false;                   // `start` was called: `stop` must follow
    Thread mRingThread;                      // fills the ring buffer, if there is one
    Thread mDeviceThread;                    // drives the device; without a ring buffer, it also mixes
    RecordInfo *mRecordInProgress = nullptr; // the recording for which the resampler is reading

    // Each Object3DVoice has a ring of slots, which store its samples and position for each block that is mixed ahead.
    // The device's next read starts in the slot mObject3DReadSlot, at the frame mObject3DReadOffset.
    uint32_t mObject3DReadSlot = 0;
    uint32_t mObject3DReadOffset = 0;

    WorkBuffer mConversionBuffer; // floats before they are converted to the device's format
    WorkBuffer mDownMixBuffer;    // the mixer's channels before they are converted to the device's channels
    WorkBuffer mObjectBuffer;     // the samples of one 3D object voice
    WorkBuffer mPortBuffer;       // frames of a port before they are converted to its format, or stored
};
