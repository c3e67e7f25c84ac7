// The description of an output: the struct that a plugin registers, extended by callbacks that only the engine's own
// outputs have.
#pragma once
#include "runtime/memory.h"
#include "runtime/relaxed.h"
#include "zirk_output.h"

class Output;
class DownMix;
class DSPResampler;
class SoundI;

// A recording in progress. Guarded by CRIT_RECORD.
struct RecordInfo
{
    int driver = 0;      // number of the recording device
    ZIRK_GUID guid = {}; // GUID of the recording device

    // The device's ring buffer. The format is first that of the sound; record_start replaces it with the format of the
    // device.
    uint32_t readPosition = 0; // frames
    ZIRK_SOUND_FORMAT format = ZIRK_SOUND_FORMAT_PCM16;
    int rate = 0;
    int channels = 0;
    uint32_t length = 0;        // size of the ring buffer in frames
    void *plugindata = nullptr; // data of the output for this recording

    // The sound that is recorded into.
    SoundI *sound = nullptr;
    // Sample rate of the sound when the recording started, even if the host changes the rate later.
    float soundRate = 0;
    Relaxed<uint32_t> position; // the next frame of the sound to record into; any thread may read it
    bool loop = false;
    Relaxed<bool> finished;     // the sound is full, or the device has failed: the next update stops the recording
    Relaxed<bool> isDeviceLost; // the device has failed

    // The conversion from the device's format to that of the sound, created by Output::connectRecording().
    OwnedArray<float> buffer;           // frames with the channels of the sound
    OwnedArray<float> conversionBuffer; // frames with the channels of the device
    DownMix *converter = nullptr;
    DSPResampler *resampler = nullptr;
    uint32_t resamplerBlock = 0; // block length of the resampler, in frames of the device; 0 without a resampler
};

// The description of an output that may also record. Plugin libraries may export this struct, so its layout must not
// change.
struct RecordingOutputDescription : ZIRK_OUTPUT_DESCRIPTION
{
    int type = 0;            // ZIRK_OUTPUTTYPE; 1 for outputs of hosts and plugin libraries
    void *library = nullptr; // the plugin's library, which is unloaded with the output
    uint32_t handle = 0;     // given by the plugin factory
    // If the host suspends the mixer, the driver is stopped, and restarted when the mixer resumes.
    bool restartOnSuspend = false;

    // Called when the host suspends or resumes the mixer. record_suspend is also called then, for each recording.
    ZIRK_RESULT (*mixersuspend)(ZIRK_OUTPUT_STATE *state, bool suspend) = nullptr;
    ZIRK_RESULT (*record_getnumdrivers)(ZIRK_OUTPUT_STATE *state, int *numdrivers, bool *enumerationChanged) = nullptr;
    ZIRK_RESULT(*record_getdriverinfo)
    (ZIRK_OUTPUT_STATE *state, int id, char *name, int namelen, ZIRK_GUID *guid, int *systemrate,
     ZIRK_SPEAKERMODE *speakermode, int *speakermodechannels) = nullptr;
    ZIRK_RESULT (*record_start)(ZIRK_OUTPUT_STATE *state, RecordInfo *info) = nullptr;
    ZIRK_RESULT (*record_stop)(ZIRK_OUTPUT_STATE *state, RecordInfo *info) = nullptr;
    ZIRK_RESULT (*record_getposition)(ZIRK_OUTPUT_STATE *state, RecordInfo *info, uint32_t *pcm) = nullptr;
    // `offset` and the lengths are in bytes. `ptr1` and `len1` receive the part up to the end of the ring buffer,
    // `ptr2` and `len2` the rest, which is at its start.
    ZIRK_RESULT(*record_lock)
    (ZIRK_OUTPUT_STATE *state, RecordInfo *info, uint32_t offset, uint32_t length, void **ptr1, void **ptr2,
     uint32_t *len1, uint32_t *len2) = nullptr;
    ZIRK_RESULT(*record_unlock)
    (ZIRK_OUTPUT_STATE *state, RecordInfo *info, void *ptr1, void *ptr2, uint32_t len1, uint32_t len2) = nullptr;
    ZIRK_RESULT (*record_suspend)(ZIRK_OUTPUT_STATE *state, RecordInfo *info, bool suspend) = nullptr;
};
static_assert(sizeof(RecordingOutputDescription) == 248);

// Adds the callbacks that only the engine's own outputs have.
struct OutputDescription : RecordingOutputDescription
{
    // For outputs that continue to play while the engine searches for devices. searchdevices asks the sound server for
    // all devices. That may take long, so it is usually called for a second output of the same type: see
    // output/outputsearch.h. copydevices then copies the list of devices from the second output, `source`. Before an
    // output has such a list, it knows no microphones, and record_getnumdrivers returns ZIRK_ERR_NOT_YET_READY.
    void (*searchdevices)(ZIRK_OUTPUT_STATE *state) = nullptr;
    void (*copydevices)(ZIRK_OUTPUT_STATE *state, ZIRK_OUTPUT_STATE *source) = nullptr;
};

// The engine's own outputs, in the order in which they are registered. "NRT" stands for "not in real time": these
// outputs mix one block in each update of the system.
const OutputDescription *getDeviceOutputDescription();
const OutputDescription *getSpatialOutputDescription();
const OutputDescription *getWavWriterOutputDescription();
const OutputDescription *getWavWriterNRTOutputDescription();
const OutputDescription *getNoSoundOutputDescription();
const OutputDescription *getNoSoundNRTOutputDescription();
