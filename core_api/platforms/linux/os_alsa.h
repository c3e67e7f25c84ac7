// Helpers for calls to ALSA, the sound system of Linux: a thread that calls ALSA, an event that wakes this thread, and
// functions to open a device.
//
// If a sound server hangs, calls to ALSA never return. So separate threads make all these calls. Other threads wait for
// such a thread only for a limited time, and then abandon it.
#pragma once
#include "audiodevice.h"
#include "runtime/debug.h"
#include "runtime/strings.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

extern "C" // ALSA's header lacks this for one function
{
#include <alsa/asoundlib.h>
}

constexpr uint32_t kTimeoutMs = 1000; // the longest wait for a thread that opens or closes a device
// The names of hardware devices begin with this prefix, so that ALSA converts their sample formats.
constexpr char kHardwarePrefix[] = "plughw:";
constexpr char kConvertedDefault[] = "plug:default"; // the default device, with ALSA's converter

// ALSA calls this function for each of its error messages.
inline void logAlsaError(const char *, int, const char *, int, const char *format, va_list arguments)
{
    char text[256];
    ZIRK_vsnprintf(text, sizeof text, format, arguments);
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "ALSA", "", "%s\n", text);
}

// A task that runs on its own thread. If the thread doesn't end in time, the owner abandons it. The last user, either
// the owner or the thread, deletes this object. For this, Worker must be the first base class of the allocated object,
// so that both have the same address.
class Worker
{
public:
    virtual ~Worker() = default;

    ZIRK_RESULT startThread(const char *name, ZIRK_THREAD_PRIORITY priority)
    {
        ZIRK_TRY(mEndEvent.init());
        ++mUserCount;
        const ZIRK_RESULT result = ZIRK_OS_Thread_Create(name, run, this, 0, priority, 0, &mThread);
        if (result != ZIRK_OK)
            --mUserCount;
        return result;
    }
    // Waits until the thread has ended, at most kTimeoutMs. Returns false if the thread still runs: the owner then
    // abandons it, and later calls don't wait.
    bool waitForEnd()
    {
        if (mThread && !mHasEnded && !mIsAbandoned)
            mEndEvent.wait(kTimeoutMs);
        mIsAbandoned = !mHasEnded;
        return !mIsAbandoned;
    }
    // Waits like waitForEnd(), and then releases the thread, which may still run. This must be the owner's last call,
    // because it may delete this object.
    void joinOrAbandon()
    {
        if (waitForEnd())
            ZIRK_OS_Thread_Join(mThread);
        else if (mThread)
            ZIRK_OS_Thread_Destroy(mThread);
        releaseUser();
    }

protected:
    virtual void work() = 0; // the task, called on the thread

private:
    static ZIRK_RESULT run(void *argument)
    {
        auto *self = static_cast<Worker *>(argument);
        snd_lib_error_set_local(logAlsaError);
        self->work();
        self->mHasEnded = true;
        self->mEndEvent.signal();
        self->releaseUser();
        return ZIRK_OK;
    }
    // Deletes this object after its last user has called this function.
    void releaseUser()
    {
        if (--mUserCount == 0)
            Owned<Worker>{this};
    }

    ZIRK_OS_THREAD *mThread = nullptr;
    bool mIsAbandoned = false;       // only used by the owner
    std::atomic<int> mUserCount = 1; // the owner, and the thread while it runs
    std::atomic<bool> mHasEnded = false;
    AudioEvent mEndEvent;
};

// An event for a thread that waits for this event and for a device at the same time.
class WakeEvent
{
public:
    ~WakeEvent()
    {
        if (mFile >= 0)
            close(mFile);
    }
    ZIRK_RESULT init()
    {
        mFile = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
        return mFile >= 0 ? ZIRK_OK : ZIRK_ERR_INTERNAL_FAULT;
    }
    void signal() const { eventfd_write(mFile, 1); }
    // The file descriptor of the event. It becomes readable when signal() is called.
    int file() const { return mFile; }
    // Waits for signal(), at most `ms` milliseconds. If `pcm` isn't null, also returns when this device can play or
    // record more frames.
    void wait(snd_pcm_t *pcm, int ms) const
    {
        pollfd files[1 + kMaxDeviceFiles] = {{mFile, POLLIN, 0}};
        int count = 0;
        if (pcm && snd_pcm_poll_descriptors_count(pcm) <= kMaxDeviceFiles)
            count = std::max(snd_pcm_poll_descriptors(pcm, files + 1, kMaxDeviceFiles), 0);
        poll(files, nfds_t(1 + count), ms);
        // Some devices reset their files only in this call. Without it, each later poll() would return immediately.
        unsigned short events;
        if (count)
            snd_pcm_poll_descriptors_revents(pcm, files + 1, unsigned(count), &events);
        eventfd_t signals;
        eventfd_read(mFile, &signals);
    }

private:
    static constexpr int kMaxDeviceFiles = 16;
    int mFile = -1;
};

// The current configuration of ALSA. Each new object reads the configuration again, because the default device changes
// when a sound server starts or ends.
class Configuration
{
public:
    Configuration() { snd_config_update_r(&mRoot, &mUpdate, nullptr); }
    ~Configuration()
    {
        if (mRoot)
            snd_config_delete(mRoot);
        if (mUpdate)
            snd_config_update_free(mUpdate);
    }
    Configuration(const Configuration &) = delete;
    Configuration &operator=(const Configuration &) = delete;

    int open(snd_pcm_t **pcm, const char *id, bool forRecording) const
    {
        const snd_pcm_stream_t direction = forRecording ? SND_PCM_STREAM_CAPTURE : SND_PCM_STREAM_PLAYBACK;
        return mRoot ? snd_pcm_open_lconf(pcm, id, direction, SND_PCM_NONBLOCK, mRoot) : -ENOENT;
    }

    // Whether ALSA would pass the sound of this device unchanged to the default device of PulseAudio or PipeWire.
    bool isPulseDefault(const char *id) const
    {
        snd_config_t *definition = nullptr;
        if (!mRoot || snd_config_search_definition(mRoot, "pcm", id, &definition) < 0)
            return false;
        const auto hasValue = [&](const char *key, const char *expected)
        {
            snd_config_t *value = nullptr;
            const char *text = "";
            if (snd_config_search(definition, key, &value) >= 0)
                snd_config_get_string(value, &text);
            return ZIRK_strcmp(text, expected) == 0;
        };
        const bool isDefault =
            (hasValue("type", "pulse") && hasValue("server", "") && hasValue("device", "")) ||
            (hasValue("type", "pipewire") && hasValue("playback_node", "-1") && hasValue("capture_node", "-1"));
        snd_config_delete(definition);
        return isDefault;
    }

private:
    snd_config_t *mRoot = nullptr;
    snd_config_update_t *mUpdate = nullptr; // ALSA's list of the files that it has read
};

// Changes `format` to the most similar format that the device supports. `convertRate` allows ALSA to resample, so that
// the device supports every rate. Returns a negative error code of ALSA on failure.
inline int chooseFormat(snd_pcm_t *pcm, snd_pcm_hw_params_t *params, bool convertRate, AudioFormat *format)
{
    auto channels = unsigned(format->channels);
    auto rate = unsigned(format->rate);
    int error = snd_pcm_hw_params_any(pcm, params);
    if (error >= 0)
        error = snd_pcm_hw_params_set_rate_resample(pcm, params, convertRate);
    if (error >= 0)
        error = snd_pcm_hw_params_set_channels_near(pcm, params, &channels);
    if (error >= 0)
        error = snd_pcm_hw_params_set_rate_near(pcm, params, &rate, nullptr);
    *format = {int(rate), int(channels)};
    return error;
}

// Opens a device that accepts float samples, and corrects the number of channels in `format`. A sound server accepts
// any number of channels, and mixes them to the existing speakers. ALSA's own converter (the "plug" type) also accepts
// any number, but drops the channels that the hardware doesn't have. So if this converter is used, `format` gets the
// number of channels that the hardware has, or 2 if that is unknown.
inline int openDevice(const Configuration &configuration, const char *id, bool forRecording, AudioFormat *format,
                      snd_pcm_t **pcm)
{
    const bool isHardware = ZIRK_strncmp(id, kHardwarePrefix, sizeof kHardwarePrefix - 1) == 0;
    int error = configuration.open(pcm, isHardware ? id + 4 : id, forRecording); // without "plug": the hardware itself
    if (error < 0)
        return error;
    int hardwareChannels = 2;
    snd_pcm_hw_params_t *params;
    snd_pcm_hw_params_alloca(&params);
    snd_pcm_hw_params_any(*pcm, params);
    // The default device can be the hardware itself, too, which often accepts only integer samples.
    if (isHardware || snd_pcm_hw_params_test_format(*pcm, params, SND_PCM_FORMAT_FLOAT) < 0)
    {
        AudioFormat hardwareFormat = *format;
        if (chooseFormat(*pcm, params, false, &hardwareFormat) >= 0)
            hardwareChannels = hardwareFormat.channels;
        snd_pcm_close(*pcm);
        error = configuration.open(pcm, isHardware ? id : kConvertedDefault, forRecording);
    }
    if (error >= 0 && snd_pcm_type(*pcm) == SND_PCM_TYPE_PLUG)
        format->channels = hardwareChannels;
    return error;
}
