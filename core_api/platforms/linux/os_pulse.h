// Plays and records directly through a PulseAudio server. Through ALSA, this would need another thread, which would
// wake up twice for each block. Here, the stream's own thread talks to the server. Each of its waits can be
// interrupted, so the thread can always be stopped.
#pragma once
#include "audiodevice.h"
#include "runtime/strings.h"

#include <cerrno>
#include <cstring>
#include <dlfcn.h>
#include <string_view>
#include <sys/eventfd.h>
#include <utility>

struct pa_context;
struct pa_io_event;
struct pa_mainloop;
struct pa_operation;
struct pa_stream;

struct pa_mainloop_api
{
    using IoCallback = void(pa_mainloop_api *, pa_io_event *, int file, int events, void *data);
    void *userdata;
    pa_io_event *(*io_new)(pa_mainloop_api *, int file, int events, IoCallback *, void *data);
    // more members follow
};

// The functions and constants of PulseAudio's client library that are used here. The library is loaded at run time, if
// it exists. So the engine can be built without the library's headers, and can run without the library.
class PulseLibrary
{
    // The address of a function. It converts to a pointer of the type that is needed.
    struct Symbol
    {
        template <class Function> operator Function *() const { return reinterpret_cast<Function *>(address); }
        void *address;
    };
    Symbol find(const char *name)
    {
        void *address = mFile ? dlsym(mFile, name) : nullptr;
        isComplete = isComplete && address;
        return {address};
    }

    void *const mFile = dlopen("libpulse.so.0", RTLD_NOW | RTLD_LOCAL); // never closed: libpulse can't be unloaded

public:
    static const PulseLibrary &get()
    {
        static const PulseLibrary library;
        return library;
    }

    // The state of a connection that works. While the state is smaller, the connection is still being made. If it is
    // greater, the connection has failed or ended.
    static constexpr int kContextReady = 4;
    static constexpr int kContextNoAutospawn = 1; // don't start a server if none is running
    static constexpr int kIoEventInput = 1;
    static constexpr int kStreamCreating = 1;
    static constexpr int kStreamReady = 2;
    // The device works in steps of BufferAttributes::minreq for playing, or BufferAttributes::fragsize for recording.
    static constexpr int kStreamEarlyRequests = 0x4000;
    static constexpr int kSampleFloat32 = 5; // little-endian
    static constexpr int kChannelMapAlsa = 1;
    static constexpr int kSeekRelative = 0; // append to the frames written before
    // Events of inputs. A new output causes such an event, too, because each output has an input that records it.
    static constexpr int kSubscribeInputs = 2;
    static constexpr int kSubscribeDefaults = 0x80; // events of the server, such as a new default device
    static constexpr int kEventTypeMask = 0x30;     // these bits contain the type of the event
    static constexpr int kEventChange = 0x10;       // the other types mean that something was added or removed
    static constexpr int kEventObjectMask = 0xF;    // these bits tell what kind of object has changed
    static constexpr int kEventFromInput = 1;

    struct SampleSpec
    {
        int format;
        uint32_t rate;
        uint8_t channels;
    };
    struct ChannelMap
    {
        uint8_t channels;
        int map[32];
    };
    // Sizes in bytes. `maxlength`: the largest size of the buffer; `tlength`: how many bytes the server tries to keep
    // in the buffer while it plays; `prebuf`: how many bytes the device needs to start; `minreq`: how many bytes the
    // server requests at a time, at least; `fragsize`: how many bytes the server delivers at a time while it records.
    // uint32_t(-1): the server chooses the size.
    struct BufferAttributes
    {
        uint32_t maxlength, tlength, prebuf, minreq, fragsize;
    };
    struct ServerInfo // the beginning of the library's struct
    {
        const char *user, *host, *version, *name;
        SampleSpec sample;
        const char *defaultSink;
    };
    struct SinkInfo // of an output device; the beginning of the library's struct
    {
        const char *name;
        uint32_t index;
        const char *description;
        SampleSpec sample;
    };
    using SinkInfoCallback = void(pa_context *, const SinkInfo *, int end, void *data);
    using ServerInfoCallback = void(pa_context *, const ServerInfo *, void *data);
    using SuccessCallback = void(pa_stream *, int success, void *data);
    using EventCallback = void(pa_context *, int event, uint32_t, void *data);

    bool isComplete = mFile; // the library exists and has all functions
    // clang-format off
    pa_mainloop *(*mainloop_new)() = find("pa_mainloop_new");
    void (*mainloop_free)(pa_mainloop *) = find("pa_mainloop_free");
    pa_mainloop_api *(*mainloop_get_api)(pa_mainloop *) = find("pa_mainloop_get_api");
    int (*mainloop_prepare)(pa_mainloop *, int microseconds) = find("pa_mainloop_prepare");
    int (*mainloop_poll)(pa_mainloop *) = find("pa_mainloop_poll");
    int (*mainloop_dispatch)(pa_mainloop *) = find("pa_mainloop_dispatch");
    pa_context *(*context_new)(pa_mainloop_api *, const char *name) = find("pa_context_new");
    int (*context_connect)(pa_context *, const char *server, int flags, const void *) = find("pa_context_connect");
    int (*context_get_state)(const pa_context *) = find("pa_context_get_state");
    pa_operation *(*context_get_server_info)(pa_context *, ServerInfoCallback *, void *data) =
        find("pa_context_get_server_info");
    pa_operation *(*context_get_sink_info_by_name)(pa_context *, const char *name, SinkInfoCallback *, void *data) =
        find("pa_context_get_sink_info_by_name");
    void (*context_set_subscribe_callback)(pa_context *, EventCallback *, void *data) =
        find("pa_context_set_subscribe_callback");
    pa_operation *(*context_subscribe)(pa_context *, int events, void *, void *data) = find("pa_context_subscribe");
    void (*context_disconnect)(pa_context *) = find("pa_context_disconnect");
    void (*context_unref)(pa_context *) = find("pa_context_unref");
    ChannelMap *(*channel_map_init_extend)(ChannelMap *, unsigned channels, int) = find("pa_channel_map_init_extend");
    pa_stream *(*stream_new)(pa_context *, const char *, const SampleSpec *, const ChannelMap *) = find("pa_stream_new");
    int (*stream_connect_playback)(pa_stream *, const char *device, const BufferAttributes *, int flags, const void *,
                                   pa_stream *) = find("pa_stream_connect_playback");
    int (*stream_connect_record)(pa_stream *, const char *device, const BufferAttributes *, int flags) =
        find("pa_stream_connect_record");
    int (*stream_disconnect)(pa_stream *) = find("pa_stream_disconnect");
    int (*stream_get_state)(const pa_stream *) = find("pa_stream_get_state");
    const char *(*stream_get_device_name)(const pa_stream *) = find("pa_stream_get_device_name");
    void (*stream_set_underflow_callback)(pa_stream *, void (*)(pa_stream *, void *data), void *data) =
        find("pa_stream_set_underflow_callback");
    void (*stream_set_moved_callback)(pa_stream *, void (*)(pa_stream *, void *data), void *data) =
        find("pa_stream_set_moved_callback");
    size_t (*stream_writable_size)(const pa_stream *) = find("pa_stream_writable_size");
    int (*stream_write)(pa_stream *, const void *, size_t bytes, void (*free)(void *), int64_t offset, int seek) =
        find("pa_stream_write");
    size_t (*stream_readable_size)(const pa_stream *) = find("pa_stream_readable_size");
    int (*stream_peek)(pa_stream *, const void **, size_t *bytes) = find("pa_stream_peek");
    int (*stream_drop)(pa_stream *) = find("pa_stream_drop");
    pa_operation *(*stream_drain)(pa_stream *, SuccessCallback *, void *data) = find("pa_stream_drain");
    void (*stream_unref)(pa_stream *) = find("pa_stream_unref");
    void (*operation_unref)(pa_operation *) = find("pa_operation_unref");
    // clang-format on
};

// A connection to the server with one stream. Another thread can end each wait() by writing to `wakeFile`, an eventfd.
// To cancel the opening of a stream, that thread sets `stop`, and then writes to `wakeFile`.
class PulseStream
{
public:
    PulseStream() = default;
    virtual ~PulseStream()
    {
        if (mStream)
            pa.stream_unref(mStream);
        if (mContext)
        {
            pa.context_disconnect(mContext);
            pa.context_unref(mContext);
        }
        if (mLoop)
            pa.mainloop_free(mLoop);
    }
    PulseStream(const PulseStream &) = delete;
    PulseStream &operator=(const PulseStream &) = delete;

    // False if the server can't be used, and no stream of this process has used it before. Only then, the device must
    // be opened through ALSA. A server that was used before is restarting. ALSA's plugin for PipeWire could still open
    // the device at this moment, but would not report that PipeWire ends a little later, so the sound would stop
    // forever.
    bool mustUseServer() const { return mStream || sWasConnected; }
    // The number of frames that can be written or read now; -ENODEV when the server or the device is lost.
    virtual int available() const = 0;

    // Sends the written frames to the server. Then waits until available() changes, the connection ends, `wakeFile` is
    // signalled, or `ms` milliseconds have passed (-1: no time limit). Other messages of the server don't end the wait.
    void wait(int ms)
    {
        const int stateBefore = state();
        const int availableBefore = mStream ? available() : 0;
        mHasEvent = false;
        while (pa.mainloop_prepare(mLoop, ms < 0 ? -1 : 1000 * ms) >= 0 && pa.mainloop_poll(mLoop) >= 0 &&
               pa.mainloop_dispatch(mLoop) > 0)
            if (mHasEvent || state() != stateBefore || (mStream && available() != availableBefore))
                return;
    }

protected:
    // Returns false if the library or the server can't be used.
    bool connectToServer(const AudioFormat &format, int wakeFile, const std::atomic<bool> &stop)
    {
        mFrameBytes = uint32_t(format.channels) * uint32_t(sizeof(float));
        return pa.isComplete && connectContext(wakeFile, stop);
    }
    // Creates a stream, and calls `connectTo` for each of `devices` until one accepts the stream. A null device means
    // the one that the user's environment variables name, or the default device if they name none. The named device may
    // no longer exist, so callers also pass the default device.
    template <class Connect>
    bool openStream(const char *name, const AudioFormat &format, std::initializer_list<const char *> devices,
                    const std::atomic<bool> &stop, Connect connectTo)
    {
        const PulseLibrary::SampleSpec sample = {pa.kSampleFloat32, uint32_t(format.rate), uint8_t(format.channels)};
        PulseLibrary::ChannelMap map;
        if (!pa.channel_map_init_extend(&map, unsigned(format.channels), pa.kChannelMapAlsa))
            return false;
        for (const char *device : devices)
        {
            if (mStream)
            {
                pa.stream_disconnect(mStream);
                pa.stream_unref(mStream);
            }
            mStream = pa.stream_new(mContext, name, &sample, &map);
            if (!mStream || stop)
                return false;
            if (connectTo(device) < 0)
                continue;
            while (state() == pa.kStreamCreating && !stop)
                wait(-1);
            if (isReady())
                return true;
        }
        return false;
    }
    bool isReady() const { return state() == pa.kStreamReady; }

    const PulseLibrary &pa = PulseLibrary::get();
    pa_context *mContext = nullptr;
    pa_stream *mStream = nullptr; // null until the server has accepted the connection
    uint32_t mFrameBytes = 0;
    bool mHasEvent = false; // `wakeFile` was signalled, or a reply has arrived

private:
    bool connectContext(int wakeFile, const std::atomic<bool> &stop)
    {
        mLoop = pa.mainloop_new();
        if (!mLoop)
            return false;
        pa_mainloop_api *loopApi = pa.mainloop_get_api(mLoop);
        if (!loopApi->io_new(loopApi, wakeFile, pa.kIoEventInput, onWakeEvent, this))
            return false;
        mContext = pa.context_new(loopApi, nullptr);
        if (!mContext || pa.context_connect(mContext, nullptr, pa.kContextNoAutospawn, nullptr) < 0)
            return false;
        while (state() < pa.kContextReady && !stop)
            wait(-1);
        if (state() != pa.kContextReady)
            return false;
        sWasConnected = true;
        return true;
    }

    // The state of the stream, or that of the connection to the server while no stream exists.
    int state() const { return mStream ? pa.stream_get_state(mStream) : pa.context_get_state(mContext); }

    static void onWakeEvent(pa_mainloop_api *, pa_io_event *, int wakeFile, int, void *self)
    {
        eventfd_t signals;
        eventfd_read(wakeFile, &signals);
        static_cast<PulseStream *>(self)->mHasEvent = true;
    }

    static inline std::atomic<bool> sWasConnected = false; // any stream of this process has reached the server
    pa_mainloop *mLoop = nullptr;
};

// Plays on the default device.
class PulsePlayer final : public PulseStream
{
public:
    // Opens the default device with a buffer of `frames` frames. The server then requests at least `blockFrames` frames
    // at a time. If `isSurround`, `format` gets the channels of the device. If the server had to convert the sound,
    // sounds beside and behind the listener would have the wrong level.
    bool open(AudioFormat *format, bool isSurround, uint32_t frames, uint32_t blockFrames, int wakeFile,
              const std::atomic<bool> &stop)
    {
        if (!connectToServer(*format, wakeFile, stop))
            return false;
        mDeviceChannels = format->channels;
        do
        {
            mChannels = format->channels = mDeviceChannels;
            mFrameBytes = uint32_t(mChannels) * uint32_t(sizeof(float));
            // `prebuf`: the device starts to play when there is no room for another block.
            const PulseLibrary::BufferAttributes buffer = {.maxlength = uint32_t(-1),
                                                           .tlength = frames * mFrameBytes,
                                                           .prebuf = (frames - blockFrames + 1) * mFrameBytes,
                                                           .minreq = blockFrames * mFrameBytes,
                                                           .fragsize = uint32_t(-1)};
            const auto connectTo = [&](const char *device)
            {
                pa.stream_set_underflow_callback(mStream, onUnderflow, this);
                if (isSurround)
                    pa.stream_set_moved_callback(mStream, onMoved, this);
                return pa.stream_connect_playback(mStream, device, &buffer, pa.kStreamEarlyRequests, nullptr, nullptr);
            };
            if (!openStream("Playback", *format, {nullptr, "@DEFAULT_SINK@"}, stop, connectTo))
                return false;
            if (isSurround)
                findDeviceChannels(stop);
        } while (mustReopen());
        subscribeToDeviceChanges();
        return true;
    }
    int available() const override { return isReady() ? int(pa.stream_writable_size(mStream) / mFrameBytes) : -ENODEV; }
    // Writes all frames. Returns 0 or -ENODEV.
    int write(const float *frames, uint32_t count)
    {
        const size_t bytes = size_t(count) * mFrameBytes;
        return pa.stream_write(mStream, frames, bytes, nullptr, 0, pa.kSeekRelative) < 0 ? -ENODEV : 0;
    }

    // Returns whether there was an underrun since the last call.
    bool takeUnderrun() { return std::exchange(mHadUnderrun, false); }
    // Whether the server has moved a surround sound to a device with more or fewer channels.
    bool mustReopen() const { return mDeviceChannels != mChannels; }

    // Waits until all frames have been played, at most `ms` milliseconds.
    void drain(uint32_t ms)
    {
        const uint32_t endMs = nowMs() + ms;
        if (pa_operation *operation = pa.stream_drain(mStream, onDrained, this))
            pa.operation_unref(operation);
        for (int msLeft = int(ms); msLeft > 0 && !mIsDrained && available() >= 0; msLeft = int(endMs - nowMs()))
            wait(msLeft);
    }

private:
    void requestDeviceChannels()
    {
        if (pa_operation *request =
                pa.context_get_sink_info_by_name(mContext, pa.stream_get_device_name(mStream), onDeviceInfo, this))
            pa.operation_unref(request);
    }
    // Waits until mDeviceChannels is known.
    void findDeviceChannels(const std::atomic<bool> &stop)
    {
        mIsDeviceKnown = false;
        requestDeviceChannels();
        while (!mIsDeviceKnown && isReady() && !stop)
            wait(-1);
    }
    static void onDeviceInfo(pa_context *, const PulseLibrary::SinkInfo *device, int, void *data)
    {
        auto *self = static_cast<PulsePlayer *>(data);
        self->mHasEvent = self->mIsDeviceKnown = true;
        if (device)
            self->mDeviceChannels = channelsForMix(device->sample.channels);
    }
    // The engine can't mix for every number of speakers, such as for the three of a 2.1 system. For these, it mixes for
    // fewer, and the server converts the sound.
    static int channelsForMix(int deviceChannels)
    {
        for (const int channels : {8, 6, 5, 4, 2})
            if (channels <= deviceChannels)
                return channels;
        return 1;
    }

    // Asks the server to report when devices are added or removed. os_devices.cpp can't detect this for all devices:
    // only the server knows some of them, such as wireless ones.
    void subscribeToDeviceChanges()
    {
        pa.context_set_subscribe_callback(mContext, onDeviceEvent, nullptr);
        if (pa_operation *request =
                pa.context_subscribe(mContext, pa.kSubscribeInputs | pa.kSubscribeDefaults, nullptr, nullptr))
            pa.operation_unref(request);
    }
    static void onDeviceEvent(pa_context *, int event, uint32_t, void *)
    {
        const bool isChange = (event & PulseLibrary::kEventTypeMask) == PulseLibrary::kEventChange;
        // Changes of an input's settings, such as its volume, are ignored.
        if (!isChange || (event & PulseLibrary::kEventObjectMask) != PulseLibrary::kEventFromInput)
            ZIRK_OS_DeviceListChanged();
    }

    static void onUnderflow(pa_stream *, void *self) { static_cast<PulsePlayer *>(self)->mHadUnderrun = true; }
    static void onMoved(pa_stream *, void *self) { static_cast<PulsePlayer *>(self)->requestDeviceChannels(); }
    static void onDrained(pa_stream *, int, void *self)
    {
        static_cast<PulsePlayer *>(self)->mHasEvent = true;
        static_cast<PulsePlayer *>(self)->mIsDrained = true;
    }

    int mChannels = 0;           // of the stream
    int mDeviceChannels = 0;     // the number of channels that the stream should have on its present device
    bool mIsDeviceKnown = false; // the server has answered the last findDeviceChannels()
    bool mHadUnderrun = false;
    bool mIsDrained = false;
};

// Records from the default microphone, or records what the default speakers play. If the microphone is missing or was
// disconnected, the server records the speakers instead, which would cause feedback. So this class then reports a
// missing device, unless the caller has asked for the speakers.
class PulseRecorder final : public PulseStream
{
public:
    // Opens the default microphone, or, if `fromSpeakers`, the input that records the default speakers. The server
    // delivers `blockFrames` frames at a time.
    bool open(bool fromSpeakers, const AudioFormat &format, uint32_t blockFrames, int wakeFile,
              const std::atomic<bool> &stop)
    {
        if (!connectToServer(format, wakeFile, stop) || !findSpeakerMonitor(stop))
            return false;
        constexpr auto kDefault = uint32_t(-1);
        const PulseLibrary::BufferAttributes buffer = {kDefault, kDefault, kDefault, kDefault,
                                                       blockFrames * mFrameBytes};
        const auto connectTo = [&](const char *device)
        { return pa.stream_connect_record(mStream, device, &buffer, pa.kStreamEarlyRequests); };
        const bool isOpen = fromSpeakers
                                ? openStream("Recording", format, {mSpeakerMonitor}, stop, connectTo)
                                : openStream("Recording", format, {nullptr, "@DEFAULT_SOURCE@"}, stop, connectTo);
        if (!isOpen)
            return false;
        mFromSpeakers = fromSpeakers;
        if (!fromSpeakers && deviceName() != mSpeakerMonitor)
            ZIRK_strcpy_safe(mMicrophone, deviceName().data(), sizeof mMicrophone);
        return available() >= 0;
    }
    int available() const override
    {
        if (!isReady())
            return -ENODEV;
        // The server may have switched the stream from the microphone to the speakers, or back.
        const bool recordsSpeakers = deviceName().ends_with(kMonitorSuffix) && deviceName() != mMicrophone;
        return recordsSpeakers == mFromSpeakers ? int(pa.stream_readable_size(mStream) / mFrameBytes) : -ENODEV;
    }
    // Reads at most `count` frames. Returns their number, or -ENODEV.
    int read(float *frames, uint32_t count)
    {
        if (const int error = available(); error <= 0)
            return error;
        const void *serverBlock = nullptr; // null if the server has lost frames: they are replaced by silence
        size_t blockBytes = 0;
        if (pa.stream_peek(mStream, &serverBlock, &blockBytes) < 0)
            return -ENODEV;
        const size_t bytesToCopy = std::min(size_t(count) * mFrameBytes, blockBytes - mBytesRead);
        if (serverBlock)
            memcpy(frames, static_cast<const char *>(serverBlock) + mBytesRead, bytesToCopy);
        else
            memset(frames, 0, bytesToCopy);
        mBytesRead += bytesToCopy;
        if (mBytesRead == blockBytes)
        {
            pa.stream_drop(mStream);
            mBytesRead = 0;
        }
        return int(bytesToCopy / mFrameBytes);
    }

private:
    static constexpr std::string_view kMonitorSuffix = ".monitor"; // names of inputs that record speakers end with this

    // The name of the device that is being recorded now. The server may switch the stream to another device.
    std::string_view deviceName() const
    {
        const char *const name = pa.stream_get_device_name(mStream);
        return name ? name : "";
    }

    // Gets the name of the input that records the default speakers. The name "@DEFAULT_MONITOR@" can't be used, because
    // some servers select the microphone for it.
    bool findSpeakerMonitor(const std::atomic<bool> &stop)
    {
        if (pa_operation *request = pa.context_get_server_info(mContext, onServerInfo, this))
            pa.operation_unref(request);
        while (!mSpeakerMonitor[0] && !stop)
            wait(-1);
        return mSpeakerMonitor[0];
    }
    static void onServerInfo(pa_context *, const PulseLibrary::ServerInfo *server, void *data)
    {
        auto *self = static_cast<PulseRecorder *>(data);
        const char *const name = server && server->defaultSink ? server->defaultSink : "";
        ZIRK_snprintf(self->mSpeakerMonitor, sizeof self->mSpeakerMonitor, "%s%s", name, kMonitorSuffix.data());
        self->mHasEvent = true;
    }

    bool mFromSpeakers = false;     // the caller of open() has asked for the sound of the speakers
    char mSpeakerMonitor[256] = ""; // name of the input that records the default speakers
    // Name of the microphone that open() has found. It may also end with kMonitorSuffix, for example if the microphone
    // is a voice changer.
    char mMicrophone[256] = "";
    size_t mBytesRead = 0; // bytes of the server's current block that read() has already returned
};
