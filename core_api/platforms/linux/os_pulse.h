// Plays on a PulseAudio server without ALSA in between, which talks to it on a thread of its own and wakes that twice
// for each block. Here the thread that plays does all of it. It never waits for an answer, so it can always be stopped.
#pragma once
#include "audiodevice.h"

#include <cerrno>
#include <dlfcn.h>
#include <sys/eventfd.h>
#include <utility>

struct pa_context;
struct pa_io_event;
struct pa_mainloop;
struct pa_operation;
struct pa_stream;

struct pa_mainloop_api
{
    using Call = void(pa_mainloop_api *, pa_io_event *, int file, int events, void *data);
    void *userdata;
    pa_io_event *(*io_new)(pa_mainloop_api *, int file, int events, Call *, void *data);
    // and more
};

// What is used of the server's client library, as its headers have it. It is loaded where there is one, so the engine
// neither needs it to start nor its headers to be built.
class PulseLibrary
{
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

    void *const mFile = dlopen("libpulse.so.0", RTLD_NOW | RTLD_LOCAL); // which stays, as it wants to

public:
    static const PulseLibrary &get()
    {
        static const PulseLibrary library;
        return library;
    }

    static constexpr int kContextReady = 4; // the states before it are smaller, those of the end greater
    static constexpr int kContextNoAutospawn = 1;
    static constexpr int kIoEventInput = 1;
    static constexpr int kStreamCreating = 1;
    static constexpr int kStreamReady = 2;
    static constexpr int kStreamEarlyRequests = 0x4000;
    static constexpr int kSampleFloat32 = 5; // little-endian
    static constexpr int kChannelMapAlsa = 1;
    static constexpr int kSeekRelative = 0;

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
    struct BufferAttributes // in bytes
    {
        uint32_t maxlength, tlength, prebuf, minreq, fragsize;
    };
    using Done = void(pa_stream *, int success, void *data);

    bool isComplete = mFile;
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
    void (*context_disconnect)(pa_context *) = find("pa_context_disconnect");
    void (*context_unref)(pa_context *) = find("pa_context_unref");
    ChannelMap *(*channel_map_init_extend)(ChannelMap *, unsigned channels, int) = find("pa_channel_map_init_extend");
    pa_stream *(*stream_new)(pa_context *, const char *, const SampleSpec *, const ChannelMap *) = find("pa_stream_new");
    int (*stream_connect_playback)(pa_stream *, const char *device, const BufferAttributes *, int flags, const void *,
                                   pa_stream *) = find("pa_stream_connect_playback");
    int (*stream_get_state)(const pa_stream *) = find("pa_stream_get_state");
    void (*stream_set_underflow_callback)(pa_stream *, void (*)(pa_stream *, void *data), void *data) =
        find("pa_stream_set_underflow_callback");
    size_t (*stream_writable_size)(const pa_stream *) = find("pa_stream_writable_size");
    int (*stream_write)(pa_stream *, const void *, size_t bytes, void (*free)(void *), int64_t offset, int seek) =
        find("pa_stream_write");
    pa_operation *(*stream_drain)(pa_stream *, Done *, void *data) = find("pa_stream_drain");
    void (*stream_unref)(pa_stream *) = find("pa_stream_unref");
    void (*operation_unref)(pa_operation *) = find("pa_operation_unref");
    // clang-format on
};

class PulsePlayer
{
public:
    PulsePlayer() = default;
    ~PulsePlayer()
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
    PulsePlayer(const PulsePlayer &) = delete;
    PulsePlayer &operator=(const PulsePlayer &) = delete;

    // The default device, which is to hold `frames`, and to ask for `blockFrames` at once. `bell` is an eventfd that
    // ends each wait, also the one for the server's answers when `stop` is set.
    bool open(const AudioFormat &format, uint32_t frames, uint32_t blockFrames, int bell, const std::atomic<bool> &stop)
    {
        if (!pa.isComplete || !connect(bell, stop))
            return false;
        mFrameBytes = uint32_t(format.channels) * uint32_t(sizeof(float));
        const PulseLibrary::SampleSpec sample = {pa.kSampleFloat32, uint32_t(format.rate), uint8_t(format.channels)};
        PulseLibrary::ChannelMap map;
        if (!pa.channel_map_init_extend(&map, unsigned(format.channels), pa.kChannelMapAlsa))
            return false;
        // It starts when there is no room for another block.
        const PulseLibrary::BufferAttributes buffer = {.maxlength = uint32_t(-1),
                                                       .tlength = frames * mFrameBytes,
                                                       .prebuf = (frames - blockFrames + 1) * mFrameBytes,
                                                       .minreq = blockFrames * mFrameBytes,
                                                       .fragsize = uint32_t(-1)};
        mStream = pa.stream_new(mContext, "Playback", &sample, &map);
        if (!mStream)
            return false;
        pa.stream_set_underflow_callback(mStream, hearUnderflow, this);
        if (pa.stream_connect_playback(mStream, nullptr, &buffer, pa.kStreamEarlyRequests, nullptr, nullptr) < 0)
            return false;
        while (state() == pa.kStreamCreating && !stop)
            wait(-1);
        return state() == pa.kStreamReady;
    }
    // Frames that there is room for; -ENODEV when the server has gone.
    int room() const
    {
        return state() == pa.kStreamReady ? int(pa.stream_writable_size(mStream) / mFrameBytes) : -ENODEV;
    }
    // Takes them all. 0, or the same error.
    int write(const float *frames, uint32_t count)
    {
        const size_t bytes = size_t(count) * mFrameBytes;
        return pa.stream_write(mStream, frames, bytes, nullptr, 0, pa.kSeekRelative) < 0 ? -ENODEV : 0;
    }

    // Had it nothing to play since the last time?
    bool takeStarved() { return std::exchange(mStarved, false); }

    // Sends what was written, and sleeps until there is more room, the server has gone, the bell rings, or the time has
    // run out. The rest of what comes concerns the library alone.
    void wait(int ms)
    {
        const int stateBefore = state();
        const int roomBefore = mStream ? room() : 0;
        mCalled = false;
        while (pa.mainloop_prepare(mLoop, ms < 0 ? -1 : 1000 * ms) >= 0 && pa.mainloop_poll(mLoop) >= 0 &&
               pa.mainloop_dispatch(mLoop) > 0)
            if (mCalled || state() != stateBefore || (mStream && room() != roomBefore))
                return;
    }

    // Until all is heard, at most for `ms`.
    void playOut(uint32_t ms)
    {
        const uint32_t end = nowMs() + ms;
        if (pa_operation *drain = pa.stream_drain(mStream, hearEnd, this))
            pa.operation_unref(drain);
        for (int left = int(ms); left > 0 && !mPlayedOut && room() >= 0; left = int(end - nowMs()))
            wait(left);
    }

private:
    bool connect(int bell, const std::atomic<bool> &stop)
    {
        mLoop = pa.mainloop_new();
        if (!mLoop)
            return false;
        pa_mainloop_api *events = pa.mainloop_get_api(mLoop);
        if (!events->io_new(events, bell, pa.kIoEventInput, hearBell, this))
            return false;
        mContext = pa.context_new(events, nullptr);
        if (!mContext || pa.context_connect(mContext, nullptr, pa.kContextNoAutospawn, nullptr) < 0)
            return false;
        while (state() < pa.kContextReady && !stop)
            wait(-1);
        return state() == pa.kContextReady;
    }

    int state() const { return mStream ? pa.stream_get_state(mStream) : pa.context_get_state(mContext); }

    static void hearBell(pa_mainloop_api *, pa_io_event *, int bell, int, void *self)
    {
        eventfd_t rung;
        eventfd_read(bell, &rung);
        static_cast<PulsePlayer *>(self)->mCalled = true;
    }
    static void hearUnderflow(pa_stream *, void *self) { static_cast<PulsePlayer *>(self)->mStarved = true; }
    static void hearEnd(pa_stream *, int, void *self)
    {
        static_cast<PulsePlayer *>(self)->mCalled = true;
        static_cast<PulsePlayer *>(self)->mPlayedOut = true;
    }

    const PulseLibrary &pa = PulseLibrary::get();
    pa_mainloop *mLoop = nullptr;
    pa_context *mContext = nullptr;
    pa_stream *mStream = nullptr; // when there is a context
    uint32_t mFrameBytes = 0;
    bool mCalled = false; // by the bell or at the end
    bool mStarved = false;
    bool mPlayedOut = false;
};
