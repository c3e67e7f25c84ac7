// Sound devices through ALSA, which also leads to the sound servers. Where it would lead to PulseAudio or PipeWire,
// players and recorders connect to the server themselves: see os_pulse.h.
#include "linux/os_alsa.h"
#include "linux/os_pulse.h"

#include <optional>

constexpr int kMaxEndpoints = 32;
constexpr int kMaxListings = 8;           // most device lists that may wait for an answer at the same time
constexpr uint32_t kCaptureFrames = 512;  // most frames in one read
constexpr uint32_t kEdgeFadeFrames = 128; // length of the fades from silence and to silence
constexpr uint32_t kCloseExtraMs = 50;    // how much longer than the length of its buffers a player may take to end
constexpr char kSpeakers[] = "pulse:@DEFAULT_MONITOR@"; // the input that records the default speakers

// ---- which devices there are ----

namespace
{
class Listing final : public Worker
{
public:
    explicit Listing(bool inputs) : mInputs(inputs) { ++sCount; }
    ~Listing() override { --sCount; }

    static inline std::atomic<int> sCount = 0;

    AudioEndpoint mFound[kMaxEndpoints] = {};
    int mCount = 0;

private:
    void work() override
    {
        mConfiguration.emplace();
        add("default", "Default device");
        for (int card = -1; snd_card_next(&card) >= 0 && card >= 0;)
            addCard(card);
        if (mInputs)
            add(kSpeakers, "Default device [loopback]");
    }

    void addCard(int card)
    {
        char name[32];
        ZIRK_snprintf(name, sizeof name, "hw:%d", card);
        snd_ctl_t *control;
        if (snd_ctl_open(&control, name, SND_CTL_NONBLOCK) < 0)
            return;
        snd_ctl_card_info_t *info;
        snd_ctl_card_info_alloca(&info);
        snd_pcm_info_t *device;
        snd_pcm_info_alloca(&device);
        const bool known = snd_ctl_card_info(control, info) >= 0;
        for (int number = -1; known && snd_ctl_pcm_next_device(control, &number) >= 0 && number >= 0;)
        {
            snd_pcm_info_set_device(device, unsigned(number));
            snd_pcm_info_set_stream(device, mInputs ? SND_PCM_STREAM_CAPTURE : SND_PCM_STREAM_PLAYBACK);
            if (snd_ctl_pcm_info(control, device) < 0)
                continue; // the device has only the other direction
            AudioEndpoint endpoint;
            ZIRK_snprintf(endpoint.id, sizeof endpoint.id, "%sCARD=%s,DEV=%d", kHardware,
                          snd_ctl_card_info_get_id(info), number);
            ZIRK_snprintf(endpoint.name, sizeof endpoint.name, "%s, %s", snd_ctl_card_info_get_name(info),
                          snd_pcm_info_get_name(device));
            add(endpoint.id, endpoint.name);
        }
        snd_ctl_close(control);
    }

    // Adds a device to the list, unless it can't be opened. A device that another program is using is added, too.
    void add(const char *id, const char *name)
    {
        if (mCount == kMaxEndpoints)
            return;
        AudioFormat format = {48000, 2};
        snd_pcm_t *pcm;
        const int error = openDevice(*mConfiguration, id, mInputs, &format, &pcm);
        if (error < 0 && error != -EBUSY)
            return;
        if (error >= 0)
        {
            snd_pcm_hw_params_t *params;
            snd_pcm_hw_params_alloca(&params);
            chooseFormat(pcm, params, false, &format);
            snd_pcm_close(pcm);
        }
        AudioEndpoint &endpoint = mFound[mCount++];
        ZIRK_strcpy_safe(endpoint.id, id, sizeof endpoint.id);
        ZIRK_strcpy_safe(endpoint.name, name, sizeof endpoint.name);
        endpoint.format = format;
    }

    const bool mInputs;
    std::optional<Configuration> mConfiguration; // read by the thread, since this may already call the sound server
};

// ---- streams ----

// How the requested frames are divided between the ring and the device, at the device's rate. One block waits in the
// ring, unless no more than two blocks are requested.
struct Shares
{
    Shares(const AudioRequest &request, int rate)
        : block(request.blockFramesAt(rate)),
          total(block * uint32_t(request.blocks)),
          device(std::max(total - std::min(block, total), std::min(2 * block, total)))
    {
    }
    // How many frames a device with this much room gets in one write.
    uint32_t chunkOf(uint32_t room) const { return std::clamp(block, 1u, std::max(room / 2, 1u)); }

    uint32_t block, total, device;
};

// Tells a stream to end, and until when it may still play its remaining frames.
struct CloseRequest
{
    uint32_t leftMs() const { return uint32_t(std::max(int32_t(latestMs - nowMs()), 0)); }
    bool isOver() const { return isWanted && leftMs() == 0; }

    std::atomic<bool> isWanted = false;
    std::atomic<uint32_t> latestMs = 0;
};

// A thread that moves frames between the ring and a device.
class Stream : public Worker, public AudioStream
{
public:
    Stream(const char *id, const AudioRequest &request) : mRequest(request) { ZIRK_strcpy_safe(mId, id, sizeof mId); }

    ZIRK_RESULT open()
    {
        ZIRK_TRY(moved.init());
        ZIRK_TRY(mWakeEvent.init());
        ZIRK_TRY(mOpened.init());
        result = ZIRK_ERR_NO_DEVICE; // until it is open
        ZIRK_TRY(begin("ZIRK device thread", ZIRK_THREAD_PRIORITY_CRITICAL));
        mOpened.wait(kPatienceMs);
        return result;
    }
    void close() override
    {
        const uint32_t frames = format.rate ? Shares(mRequest, format.rate).total : 0;
        mCloseRequest.latestMs = nowMs() + 1000 * frames / uint32_t(std::max(format.rate, 1)) + kCloseExtraMs;
        mCloseRequest.isWanted = true;
        mWakeEvent.signal();
        joinOrAbandon();
    }

protected:
    // Opens the device and allocates the buffers. Like move(), it returns a negative error code when it fails.
    virtual int prepare() = 0;
    virtual int move() = 0;
    virtual void wait() = 0;
    virtual void end() = 0; // closes the device, opened or not

    int makeRoom(uint32_t ringFrames, uint32_t chunkFrames)
    {
        mChunk = makeArray<float>(uint64_t(chunkFrames) * uint32_t(format.channels));
        return mChunk && ring.init(ringFrames, format.channels) == ZIRK_OK ? 0 : -ENOMEM;
    }
    int blockMs() const { return int(1000 * Shares(mRequest, format.rate).block / uint32_t(format.rate) + 1); }

    char mId[128];
    const AudioRequest mRequest;
    OwnedArray<float> mChunk; // frames on their way between the ring and the device
    CloseRequest mCloseRequest;
    WakeEvent mWakeEvent;

private:
    void work() override
    {
        format = mRequest.format;
        result = resultOf(prepare());
        mOpened.signal();
        while (!mCloseRequest.isWanted && result == ZIRK_OK)
        {
            if (const int error = move(); error < 0)
            {
                ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "Stream", "work", "%s: %s. Device was unplugged.\n", mId,
                         snd_strerror(error));
                result = ZIRK_ERR_NO_DEVICE;
                break;
            }
            wait();
        }
        moved.signal();
        end();
    }

    ZIRK_RESULT resultOf(int error) const
    {
        if (error >= 0)
            return ZIRK_OK;
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "Stream", "prepare", "%s: %s.\n", mId, snd_strerror(error));
        switch (error)
        {
        case -ENOMEM:
            return ZIRK_ERR_NO_MEMORY;
        case -EBUSY:
            return ZIRK_ERR_DEVICE_IN_USE;
        case -ENOENT:
        case -ENODEV:
        case -ECONNREFUSED:
            return ZIRK_ERR_NO_DEVICE;
        default:
            return ZIRK_ERR_DEVICE_INIT;
        }
    }

    AudioEvent mOpened;
};

// Opens a device whose buffer should hold `frames` frames, one of the numbers in Shares. `deviceFrames` gets the size
// that the buffer really has.
int openPcm(const Configuration &configuration, const char *id, bool input, const AudioRequest &request,
            uint32_t Shares::*frames, AudioFormat *format, snd_pcm_t **pcm, snd_pcm_uframes_t *deviceFrames)
{
    int error = openDevice(configuration, id, input, format, pcm);
    if (error < 0)
        return error;
    snd_pcm_hw_params_t *params;
    snd_pcm_hw_params_alloca(&params);
    error = chooseFormat(*pcm, params, request.convertRate, format);
    const Shares shares(request, format->rate);
    *deviceFrames = shares.*frames;
    snd_pcm_uframes_t period = shares.block;
    if (error >= 0)
        error = snd_pcm_hw_params_set_access(*pcm, params, SND_PCM_ACCESS_RW_INTERLEAVED);
    if (error >= 0)
        error = snd_pcm_hw_params_set_format(*pcm, params, SND_PCM_FORMAT_FLOAT);
    if (error >= 0)
        error = snd_pcm_hw_params_set_buffer_size_near(*pcm, params, deviceFrames);
    if (error >= 0)
        error = snd_pcm_hw_params_set_period_size_near(*pcm, params, &period, nullptr);
    return error < 0 ? error : snd_pcm_hw_params(*pcm, params);
}

// Converts the order of channels: ALSA has the back pair before the centre.
void reorder(float *frame, uint32_t frames, int channels, bool fromDevice)
{
    const int centres = channels == 5 ? 1 : 2;
    if (channels != 5 && channels != 6 && channels != 8)
        return;
    for (frame += 2; frames > 0; --frames, frame += channels)
        std::rotate(frame, frame + (fromDevice ? 2 : centres), frame + centres + 2);
}

class Recorder final : public Stream
{
public:
    using Stream::Stream;

private:
    int prepare() override
    {
        const int error = openSource();
        // The ring holds half a second, in case the mixer is late.
        return error < 0 ? error : makeRoom(uint32_t(format.rate) / 2, kCaptureFrames);
    }

    int openSource()
    {
        const Configuration configuration;
        const bool fromSpeakers = ZIRK_strcmp(mId, kSpeakers) == 0;
        if (fromSpeakers || configuration.leadsToPulse(mId))
        {
            mServer = make<PulseRecorder>();
            if (!mServer)
                return -ENOMEM;
            if (mServer->open(fromSpeakers, format, Shares(mRequest, format.rate).block, mWakeEvent.file(),
                              mCloseRequest.isWanted))
                return 0;
            if (mServer->isConnected() || mCloseRequest.isWanted)
                return -ENODEV;
            mServer.reset();
        }
        snd_pcm_uframes_t deviceFrames = 0;
        return openPcm(configuration, mId, true, mRequest, &Shares::total, &format, &mPcm, &deviceFrames);
    }

    // Frames that don't fit into the ring wait in the device. Some devices always have more: a full ring ends the loop.
    int move() override
    {
        while (const uint32_t room = std::min(ring.room(), kCaptureFrames))
        {
            const snd_pcm_sframes_t frames =
                mServer ? mServer->read(mChunk.get(), room) : snd_pcm_readi(mPcm, mChunk.get(), room);
            if (frames == 0 || frames == -EAGAIN || mCloseRequest.isWanted)
                return 0;
            if (frames < 0)
                return mServer ? int(frames) : snd_pcm_recover(mPcm, int(frames), 1);
            reorder(mChunk.get(), uint32_t(frames), format.channels, true);
            ring.write(mChunk.get(), uint32_t(frames));
        }
        return 0;
    }

    void wait() override
    {
        moved.signal();
        if (mServer)
            mServer->wait(blockMs());
        else
            mWakeEvent.wait(nullptr, blockMs());
    }

    void end() override
    {
        mServer.reset();
        if (mPcm)
            snd_pcm_close(mPcm);
    }

    // One of these is in use.
    Owned<PulseRecorder> mServer;
    snd_pcm_t *mPcm = nullptr;
};

// The device or server to which a player writes. A call that returns a negative value has lost the device.
class Sink
{
public:
    virtual ~Sink() = default;
    // Updates `room`, unless it is at least `wanted` frames already.
    virtual int updateRoom(uint32_t wanted) = 0;
    // Writes all frames. There should be room for them: otherwise this may wait.
    virtual int write(const float *frames, uint32_t count) = 0;
    // Called when nothing more is to be written for now.
    virtual int settle() = 0;
    // Waits until `mWakeEvent` is signalled or the time has run out; without `hasRoom` also until there is more room.
    virtual void wait(bool hasRoom, int ms) = 0;
    virtual void playOut() = 0;

    uint32_t share = 0; // the most frames that the sink should hold
    uint32_t chunk = 0; // frames in one write
    uint32_t room = 0;  // frames until the share is full, as of the last updateRoom() and the writes since
    bool hasStarved = false;
};

class PulseSink final : public Sink
{
public:
    PulseSink(const WakeEvent &wakeEvent, const CloseRequest &closeRequest)
        : mWakeEvent(wakeEvent), mCloseRequest(closeRequest)
    {
    }

    // The server accepts any format.
    bool open(const AudioRequest &request)
    {
        const Shares shares(request, request.format.rate);
        share = shares.device;
        chunk = shares.chunkOf(share);
        return mServer.open(request.format, share, chunk, mWakeEvent.file(), mCloseRequest.isWanted);
    }

    // False if the server can't be used: then ALSA must try.
    bool isConnected() const { return mServer.isConnected(); }

private:
    // For some devices, such as wireless ones, the server has room for more frames than the share. Then the whole share
    // counts as room.
    int updateRoom(uint32_t) override
    {
        const int frames = mServer.available();
        if (frames < 0)
            return frames;
        hasStarved |= mServer.takeStarved();
        room = std::min(uint32_t(frames), share);
        return 0;
    }
    int write(const float *frames, uint32_t count) override { return mServer.write(frames, count); }
    int settle() override { return updateRoom(0); }
    void wait(bool, int ms) override { mServer.wait(ms); }
    void playOut() override { mServer.playOut(mCloseRequest.leftMs()); }

    const WakeEvent &mWakeEvent;
    const CloseRequest &mCloseRequest;
    PulsePlayer mServer;
};

class AlsaSink final : public Sink
{
public:
    AlsaSink(const WakeEvent &wakeEvent, const CloseRequest &closeRequest)
        : mWakeEvent(wakeEvent), mCloseRequest(closeRequest)
    {
    }
    ~AlsaSink() override
    {
        if (mPcm)
            snd_pcm_close(mPcm);
    }

    int open(const Configuration &configuration, const char *id, const AudioRequest &request, AudioFormat *format)
    {
        int error = openPcm(configuration, id, false, request, &Shares::device, format, &mPcm, &mDeviceFrames);
        if (error < 0)
            return error;
        // The device starts when its share is full, and wakes the player when a chunk of the share has been played.
        const Shares shares(request, format->rate);
        const auto deviceFrames = uint32_t(mDeviceFrames);
        share = std::min(shares.device, deviceFrames);
        chunk = shares.chunkOf(deviceFrames);
        room = share;
        mFormat = *format;
        snd_pcm_sw_params_t *software;
        snd_pcm_sw_params_alloca(&software);
        error = snd_pcm_sw_params_current(mPcm, software);
        if (error >= 0)
            error = snd_pcm_sw_params_set_start_threshold(mPcm, software, share);
        if (error >= 0)
            error = snd_pcm_sw_params_set_avail_min(mPcm, software, deviceFrames - share + chunk);
        return error < 0 ? error : snd_pcm_sw_params(mPcm, software);
    }

private:
    // Calls to a sound server through ALSA are expensive. So the device is asked for its room only if the room known
    // from the last time is not enough: that makes one such call and one write for each block.
    int updateRoom(uint32_t wanted) override
    {
        if (room >= wanted)
            return 0;
        const snd_pcm_sframes_t available = snd_pcm_avail(mPcm);
        if (available < 0)
            return recover(int(available));
        const auto empty = uint32_t(std::min<snd_pcm_uframes_t>(snd_pcm_uframes_t(available), mDeviceFrames));
        hasStarved |= empty == mDeviceFrames && room < share;
        mIsTooFast = isTooFast();
        room = mIsTooFast ? 0 : share - std::min(uint32_t(mDeviceFrames) - empty, share);
        return 0;
    }

    // Devices that play nothing, or write a file, take frames as fast as they get them: a game would rush through its
    // music. So a device may be at most a second ahead of the clock, which runs a little fast here, as some devices do.
    bool isTooFast()
    {
        const uint32_t now = nowMs();
        const uint64_t due = uint64_t(now - std::exchange(mLookedMs, now)) * uint32_t(mFormat.rate) / 950;
        mAhead -= std::min(mAhead, due);
        return mAhead > share + uint32_t(mFormat.rate);
    }

    // After an underrun the device gets the remaining frames.
    int write(const float *frames, uint32_t count) override
    {
        for (uint32_t done = 0; done < count && !mCloseRequest.isOver();)
        {
            const snd_pcm_sframes_t written =
                snd_pcm_writei(mPcm, frames + size_t(done) * uint32_t(mFormat.channels), count - done);
            if (written == -EAGAIN)
                snd_pcm_wait(mPcm, 1);
            else if (written >= 0)
            {
                done += uint32_t(written);
                mAhead += uint32_t(written);
            }
            else if (const int error = recover(int(written)); error < 0)
                return error;
            else
                room = share - std::min(share, count - done);
        }
        return 0;
    }

    // The device starts by itself when its share is full. If less than a chunk is missing, that would never happen, so
    // the device is started here.
    int settle() override { return mRuns || room >= chunk ? 0 : run(); }

    int run()
    {
        mRuns = true;
        const int error = snd_pcm_state(mPcm) == SND_PCM_STATE_PREPARED ? snd_pcm_start(mPcm) : 0;
        return error < 0 ? recover(error) : 0;
    }

    // After an underrun, or when the machine was suspended, the device is empty and waits to be started.
    int recover(int error)
    {
        hasStarved = true;
        room = share;
        mRuns = false;
        return snd_pcm_recover(mPcm, error, 1);
    }

    void wait(bool hasRoom, int ms) override { mWakeEvent.wait(hasRoom || mIsTooFast ? nullptr : mPcm, ms); }

    void playOut() override
    {
        if (run() < 0)
            return;
        snd_pcm_sframes_t left = 0;
        if (!mCloseRequest.isOver() && snd_pcm_delay(mPcm, &left) >= 0 && left > 0)
            ZIRK_OS_Time_Sleep(std::min(uint32_t(1000 * left / mFormat.rate) + 1, mCloseRequest.leftMs()));
    }

    const WakeEvent &mWakeEvent;
    const CloseRequest &mCloseRequest;
    AudioFormat mFormat;
    snd_pcm_t *mPcm = nullptr;
    snd_pcm_uframes_t mDeviceFrames = 0; // size of the device's buffer
    bool mRuns = false;                  // run() was called since the last underrun
    bool mIsTooFast = false;
    uint32_t mLookedMs = nowMs();
    uint64_t mAhead = 0; // frames that the device has taken ahead of the clock
};

class Player final : public Stream
{
public:
    using Stream::Stream;
    void written() override
    {
        if (mWantsFrames.exchange(false))
            mWakeEvent.signal();
    }

private:
    int prepare() override
    {
        if (const int error = openSink(); error < 0)
            return error;
        return makeRoom(Shares(mRequest, format.rate).total, std::max(mSink->chunk, kEdgeFadeFrames));
    }

    int openSink()
    {
        const Configuration configuration;
        if (configuration.leadsToPulse(mId))
        {
            Owned<PulseSink> server = make<PulseSink>(mWakeEvent, mCloseRequest);
            if (!server)
                return -ENOMEM;
            if (server->open(mRequest))
            {
                mSink.reset(server.release());
                return 0;
            }
            if (server->isConnected())
                return -ENODEV;
        }
        if (mCloseRequest.isWanted)
            return -ENODEV;
        Owned<AlsaSink> device = make<AlsaSink>(mWakeEvent, mCloseRequest);
        if (!device)
            return -ENOMEM;
        const int error = device->open(configuration, mId, mRequest, &format);
        mSink.reset(device.release());
        return error;
    }

    int move() override
    {
        const auto next = [this] { return std::min(ring.filled(), mSink->chunk); };
        int error = updateRoom(std::max(next(), 1u));
        for (uint32_t frames = next(); error >= 0 && frames && frames <= mSink->room; frames = next())
            error = writeNext(frames);
        if (error >= 0)
            error = mSink->settle();
        publishState();
        return error;
    }

    int updateRoom(uint32_t wanted)
    {
        const int error = mSink->updateRoom(wanted);
        publishState();
        return error;
    }

    // Copies the state of the sink to where the engine reads it.
    void publishState()
    {
        inDevice = mSink->share - mSink->room;
        if (std::exchange(mSink->hasStarved, false))
            starved = true;
    }

    // Moves frames from the ring to the sink.
    int writeNext(uint32_t frames)
    {
        inDevice += frames; // before the ring is read, or the engine would see a gap and fill it
        mSink->room -= std::min(frames, mSink->room);
        ring.read(mChunk.get(), frames);
        reorder(mChunk.get(), frames, format.channels, false);
        if (!mWritten)
            fadeIn(frames);
        mWritten = frames;
        return mSink->write(mChunk.get(), frames);
    }

    // The engine is woken only when a block has gone to the device. It then writes the next block, which waits in the
    // ring until the device has room. So both threads wake once for each block.
    void wait() override
    {
        const bool hasRoom = mSink->room >= mSink->chunk;
        mWantsFrames = hasRoom;
        const Shares shares(mRequest, format.rate);
        if (queued() + shares.block <= shares.total)
            moved.signal();
        if (hasRoom && ring.filled() > 0) // written before mWantsFrames was set
            return;
        mSink->wait(hasRoom, 2 * blockMs());
    }

    // Plays all frames that the engine has mixed so far: when the engine continues, it does so after these.
    void end() override
    {
        if (result == ZIRK_OK)
            playOut();
        mSink.reset();
    }

    void playOut()
    {
        while (const uint32_t frames = std::min(ring.filled(), mSink->chunk))
            if (writeNext(frames) < 0)
                return;
        if (!mWritten)
            return;
        fadeOut();
        if (mSink->write(mChunk.get(), kEdgeFadeFrames) >= 0)
            mSink->playOut();
    }

    // Sound that begins or ends abruptly, as when the mixer pauses for a while, must not click. So the first frame is
    // reached from silence, and the last one returns to it, in a straight line.
    void fadeIn(uint32_t frames)
    {
        const auto channels = uint32_t(format.channels);
        const uint32_t length = std::min(frames, kEdgeFadeFrames);
        for (uint32_t channel = 0; channel < channels; ++channel)
        {
            const float first = mChunk[channel];
            for (uint32_t i = 0; i < length; ++i)
                mChunk[size_t(i) * channels + channel] -= first * float(length - i) / float(length);
        }
    }
    void fadeOut()
    {
        const auto channels = uint32_t(format.channels);
        for (uint32_t channel = 0; channel < channels; ++channel)
        {
            const float last = mChunk[size_t(mWritten - 1) * channels + channel];
            for (uint32_t i = 0; i < kEdgeFadeFrames; ++i)
                mChunk[size_t(i) * channels + channel] = last * float(kEdgeFadeFrames - i) / float(kEdgeFadeFrames);
        }
    }

    Owned<Sink> mSink;
    uint32_t mWritten = 0;                  // frames of the last write, which are still in mChunk
    std::atomic<bool> mWantsFrames = false; // the player waits for frames in the ring
};

class Alsa final : public AudioDevices
{
    int list(bool inputs, AudioEndpoint *endpoints, int capacity) override
    {
        if (Listing::sCount >= kMaxListings)
            return -1;
        Listing *listing = make<Listing>(inputs).release();
        if (!listing)
            return -1;
        int count = -1;
        if (listing->begin("ZIRK device list", ZIRK_THREAD_PRIORITY_MEDIUM) == ZIRK_OK && listing->waitForEnd())
            count = std::min(listing->mCount, capacity);
        std::copy_n(listing->mFound, std::max(count, 0), endpoints);
        listing->joinOrAbandon();
        return count;
    }

    ZIRK_RESULT open(const AudioEndpoint &endpoint, bool input, const AudioRequest &request,
                     AudioStream **stream) override
    {
        Stream *opened = nullptr;
        if (input)
            opened = make<Recorder>(endpoint.id, request).release();
        else
            opened = make<Player>(endpoint.id, request).release();
        ZIRK_REQUIRE(opened, ZIRK_ERR_NO_MEMORY);
        const ZIRK_RESULT result = opened->open();
        if (result == ZIRK_OK)
            *stream = opened;
        else
            opened->close();
        return result;
    }
};
} // namespace

AudioDevices &ZIRK_OS_AudioDevices()
{
    static constinit Alsa alsa;
    return alsa;
}
