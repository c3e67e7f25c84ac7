// What the device list and the streams share: the thread that calls ALSA, what wakes it, and how it opens a device.
//
// A sound server that hangs never answers. So all calls to ALSA are made on a thread of their own: whoever needs the
// answer waits only for a limited time, and then abandons the thread.
#pragma once
#include "audiodevice.h"
#include "runtime/debug.h"
#include "runtime/strings.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

extern "C" // missing in the header for one function
{
#include <alsa/asoundlib.h>
}

constexpr uint32_t kPatienceMs = 1000;  // the longest wait for a thread, once to open and once to close
constexpr char kHardware[] = "plughw:"; // with the system's conversion of sample formats

inline void logAlsaError(const char *, int, const char *, int, const char *format, va_list arguments)
{
    char text[256];
    ZIRK_vsnprintf(text, sizeof text, format, arguments);
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "ALSA", "", "%s\n", text);
}

// A job that runs on a thread of its own. If the thread doesn't end in time, the owner abandons it. The job is freed by
// the last user, which is either the owner or the thread. For this, Worker must be the first base of the class that is
// allocated.
class Worker
{
public:
    virtual ~Worker() = default;

    ZIRK_RESULT begin(const char *name, ZIRK_THREAD_PRIORITY priority)
    {
        ZIRK_TRY(mEnd.init());
        ++mUsers;
        const ZIRK_RESULT result = ZIRK_OS_Thread_Create(name, run, this, 0, priority, 0, &mThread);
        if (result != ZIRK_OK)
            --mUsers;
        return result;
    }
    bool waitForEnd()
    {
        if (mThread && !mEnded && !mIsAbandoned)
            mEnd.wait(kPatienceMs);
        mIsAbandoned = !mEnded;
        return !mIsAbandoned;
    }
    // The owner's last call: the job may be gone afterwards.
    void joinOrAbandon()
    {
        if (waitForEnd())
            ZIRK_OS_Thread_Join(mThread);
        else if (mThread)
            ZIRK_OS_Thread_Destroy(mThread);
        dropReference();
    }

protected:
    virtual void work() = 0;

private:
    static ZIRK_RESULT run(void *argument)
    {
        auto *self = static_cast<Worker *>(argument);
        snd_lib_error_set_local(logAlsaError);
        self->work();
        self->mEnded = true;
        self->mEnd.signal();
        self->dropReference();
        return ZIRK_OK;
    }
    void dropReference()
    {
        if (--mUsers == 0)
            Owned<Worker>{this};
    }

    ZIRK_OS_THREAD *mThread = nullptr;
    bool mIsAbandoned = false; // used by the owner only
    std::atomic<int> mUsers = 1;
    std::atomic<bool> mEnded = false;
    AudioEvent mEnd;
};

// Wakes a thread that may be waiting for a device at the same time.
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
    int file() const { return mFile; }
    // Waits for signal(), at most `ms` milliseconds. With a device, also returns when that is ready.
    void wait(snd_pcm_t *pcm, int ms) const
    {
        pollfd files[1 + kMaxDeviceFiles] = {{mFile, POLLIN, 0}};
        int count = 0;
        if (pcm && snd_pcm_poll_descriptors_count(pcm) <= kMaxDeviceFiles)
            count = std::max(snd_pcm_poll_descriptors(pcm, files + 1, kMaxDeviceFiles), 0);
        poll(files, nfds_t(1 + count), ms);
        eventfd_t signals;
        eventfd_read(mFile, &signals);
    }

private:
    static constexpr int kMaxDeviceFiles = 16;
    int mFile = -1;
};

// ALSA's configuration as it is now: what "default" means changes when a sound server starts or ends.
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

    int open(snd_pcm_t **pcm, const char *id, bool input) const
    {
        const snd_pcm_stream_t direction = input ? SND_PCM_STREAM_CAPTURE : SND_PCM_STREAM_PLAYBACK;
        return mRoot ? snd_pcm_open_lconf(pcm, id, direction, SND_PCM_NONBLOCK, mRoot) : -ENOENT;
    }

    // Is this the default device of the default PulseAudio server, without anything in between? PipeWire counts, too.
    bool leadsToPulse(const char *id) const
    {
        snd_config_t *definition = nullptr;
        if (!mRoot || snd_config_search_definition(mRoot, "pcm", id, &definition) < 0)
            return false;
        const auto says = [&](const char *key, const char *expected)
        {
            snd_config_t *value = nullptr;
            const char *text = "";
            if (snd_config_search(definition, key, &value) >= 0)
                snd_config_get_string(value, &text);
            return ZIRK_strcmp(text, expected) == 0;
        };
        const bool leads = (says("type", "pulse") && says("server", "") && says("device", "")) ||
                           (says("type", "pipewire") && says("playback_node", "-1") && says("capture_node", "-1"));
        snd_config_delete(definition);
        return leads;
    }

private:
    snd_config_t *mRoot = nullptr;
    snd_config_update_t *mUpdate = nullptr;
};

// Changes `format` to the nearest one that the device supports.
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

// Opens a device, and corrects the channel count of `format`. A sound server takes any number of channels, and maps
// each to its speaker. ALSA's converters take any number, too, but drop what the hardware lacks: then the hardware's
// count is used, or 2 if it isn't known.
inline int openDevice(const Configuration &configuration, const char *id, bool input, AudioFormat *format,
                      snd_pcm_t **pcm)
{
    int hardwareChannels = 2;
    snd_pcm_hw_params_t *params;
    snd_pcm_hw_params_alloca(&params);
    if (ZIRK_strncmp(id, kHardware, sizeof kHardware - 1) == 0)
    {
        AudioFormat found = *format;
        const int error = configuration.open(pcm, id + 4, input);
        if (error < 0)
            return error;
        if (chooseFormat(*pcm, params, false, &found) >= 0)
            hardwareChannels = found.channels;
        snd_pcm_close(*pcm);
    }
    const int error = configuration.open(pcm, id, input);
    if (error >= 0 && snd_pcm_type(*pcm) == SND_PCM_TYPE_PLUG)
        format->channels = hardwareChannels;
    return error;
}
