// Plays and records through ALSA. If ALSA would only pass the sound to PulseAudio or PipeWire, the streams connect
// directly to that sound server instead: see os_pulse.h.
//
// - Each stream has a ring buffer between the engine and the device, and a thread that copies the frames.
// - A sink is what a player writes to: the sound server, or an ALSA device. It gets the frames in chunks.
// - `pcm` is ALSA's word for an open device, and `period` its word for a block.
#include "linux/os_alsa.h"
#include "linux/os_pulse.h"

#include <optional>

constexpr int kMaxEndpoints = 32;
// The maximum number of DeviceListings that exist at the same time, including abandoned ones.
constexpr int kMaxDeviceListings = 8;
constexpr uint32_t kCaptureFrames = 512; // the most frames in one read from a recording device
constexpr uint32_t kFadeFrames = 128; // length of the fade-in at the start and of the fade-out at the end of a stream
// Extra time that a closed player has to play its buffers. On a busy machine, the sound server answers late.
constexpr uint32_t kCloseExtraMs = 200;
// Id of the input that records what the default speakers play.
constexpr char kLoopbackInput[] = "pulse:@DEFAULT_MONITOR@";

// ---- list of devices ----

namespace
{
// Lists all devices, on its own thread.
class DeviceListing final : public Worker
{
public:
    explicit DeviceListing(bool forRecording) : mIsForRecording(forRecording) { ++sListingCount; }
    ~DeviceListing() override { --sListingCount; }

    static inline std::atomic<int> sListingCount = 0; // number of these objects that exist now

    AudioEndpoint mEndpoints[kMaxEndpoints] = {};
    int mEndpointCount = 0;

private:
    void work() override
    {
        mConfiguration.emplace();
        addIfAvailable("default", "Default device");
        for (int card = -1; snd_card_next(&card) >= 0 && card >= 0;)
            addDevicesOfCard(card);
        if (mIsForRecording)
            addIfAvailable(kLoopbackInput, "Default device [loopback]");
    }

    // Adds each device of a sound card that can play, or record if the list is for recording.
    void addDevicesOfCard(int card)
    {
        char name[32];
        ZIRK_snprintf(name, sizeof name, "hw:%d", card);
        snd_ctl_t *control;
        if (snd_ctl_open(&control, name, SND_CTL_NONBLOCK) < 0)
            return;
        snd_ctl_card_info_t *cardInfo;
        snd_ctl_card_info_alloca(&cardInfo);
        snd_pcm_info_t *deviceInfo;
        snd_pcm_info_alloca(&deviceInfo);
        const bool hasInfo = snd_ctl_card_info(control, cardInfo) >= 0;
        for (int deviceNumber = -1;
             hasInfo && snd_ctl_pcm_next_device(control, &deviceNumber) >= 0 && deviceNumber >= 0;)
        {
            snd_pcm_info_set_device(deviceInfo, unsigned(deviceNumber));
            snd_pcm_info_set_stream(deviceInfo, mIsForRecording ? SND_PCM_STREAM_CAPTURE : SND_PCM_STREAM_PLAYBACK);
            if (snd_ctl_pcm_info(control, deviceInfo) < 0)
                continue; // this device can't play, or can't record
            AudioEndpoint endpoint;
            ZIRK_snprintf(endpoint.id, sizeof endpoint.id, "%sCARD=%s,DEV=%d", kHardwarePrefix,
                          snd_ctl_card_info_get_id(cardInfo), deviceNumber);
            ZIRK_snprintf(endpoint.name, sizeof endpoint.name, "%s, %s", snd_ctl_card_info_get_name(cardInfo),
                          snd_pcm_info_get_name(deviceInfo));
            addIfAvailable(endpoint.id, endpoint.name);
        }
        snd_ctl_close(control);
    }

    // Adds a device to the list if it can be opened, or if another program is using it.
    void addIfAvailable(const char *id, const char *name)
    {
        if (mEndpointCount == kMaxEndpoints)
            return;
        AudioFormat format = {48000, 2};
        snd_pcm_t *pcm;
        const int error = openDevice(*mConfiguration, id, mIsForRecording, &format, &pcm);
        if (error < 0 && error != -EBUSY)
            return;
        if (error >= 0)
        {
            snd_pcm_hw_params_t *params;
            snd_pcm_hw_params_alloca(&params);
            chooseFormat(pcm, params, false, &format);
            snd_pcm_close(pcm);
        }
        AudioEndpoint &endpoint = mEndpoints[mEndpointCount++];
        ZIRK_strcpy_safe(endpoint.id, id, sizeof endpoint.id);
        ZIRK_strcpy_safe(endpoint.name, name, sizeof endpoint.name);
        endpoint.format = format;
    }

    const bool mIsForRecording;
    std::optional<Configuration> mConfiguration; // created in work(): reading the configuration may call the server
};

// ---- streams ----

// Sizes in frames, at the device's rate. `block` is the size of one block, `total` that of the ring buffer and the
// device's buffer together, and `device` that of the device's buffer alone. `device` is one block smaller than `total`.
// But if the engine has requested only one or two blocks, `device` equals `total`.
struct BufferSizes
{
    BufferSizes(const AudioRequest &request, int rate)
        : block(request.blockFramesAt(rate)),
          total(block * uint32_t(request.blocks)),
          device(std::max(total - std::min(block, total), std::min(2 * block, total)))
    {
    }
    // The number of frames for one write to a device with a buffer of `bufferFrames` frames: one block, but at most
    // half of the buffer.
    uint32_t getChunkFrames(uint32_t bufferFrames) const
    {
        return std::clamp(block, 1u, std::max(bufferFrames / 2, 1u));
    }

    uint32_t block, total, device;
};

// Asks a stream's thread to end, and limits the time in which the thread may still play the remaining frames.
struct CloseRequest
{
    uint32_t remainingMs() const { return uint32_t(std::max(int32_t(deadlineMs - nowMs()), 0)); }
    bool isTimeUp() const { return isRequested && remainingMs() == 0; }

    std::atomic<bool> isRequested = false;
    std::atomic<uint32_t> deadlineMs = 0; // a time of nowMs(); only valid if isRequested
};

// A stream, and the thread that copies frames between its ring buffer and a device.
class Stream : public Worker, public AudioStream
{
public:
    Stream(const char *id, const AudioRequest &request) : mRequest(request) { ZIRK_strcpy_safe(mId, id, sizeof mId); }

    ZIRK_RESULT open()
    {
        ZIRK_TRY(framesMoved.init());
        ZIRK_TRY(mWakeEvent.init());
        ZIRK_TRY(mOpenedEvent.init());
        result = ZIRK_ERR_NO_DEVICE; // until the device is open
        ZIRK_TRY(startThread("ZIRK device thread", ZIRK_THREAD_PRIORITY_CRITICAL));
        mOpenedEvent.wait(kTimeoutMs);
        return result;
    }
    void close() override
    {
        const uint32_t maxQueuedFrames = format.rate ? BufferSizes(mRequest, format.rate).total : 0;
        mCloseRequest.deadlineMs =
            nowMs() + 1000 * maxQueuedFrames / uint32_t(std::max(format.rate, 1)) + kCloseExtraMs;
        mCloseRequest.isRequested = true;
        mWakeEvent.signal();
        joinOrAbandon();
    }

protected:
    // Opens the device and allocates the buffers. prepare() and moveFrames() return a negative error code of ALSA when
    // they fail.
    virtual int prepare() = 0;
    virtual int moveFrames() = 0;   // copies frames between the ring buffer and the device, as many as possible
    virtual void wait() = 0;        // waits until moveFrames() should be called again
    virtual void closeDevice() = 0; // closes the device, if it was opened

    int allocateBuffers(uint32_t ringFrames, uint32_t chunkFrames)
    {
        mChunk = makeArray<float>(uint64_t(chunkFrames) * uint32_t(format.channels));
        return mChunk && ring.init(ringFrames, format.channels) == ZIRK_OK ? 0 : -ENOMEM;
    }
    int blockMs() const { return int(1000 * BufferSizes(mRequest, format.rate).block / uint32_t(format.rate) + 1); }

    char mId[128]; // id of the device; see AudioEndpoint
    const AudioRequest mRequest;
    OwnedArray<float> mChunk; // frames that are being copied between the ring buffer and the device
    CloseRequest mCloseRequest;
    WakeEvent mWakeEvent;

private:
    void work() override
    {
        format = mRequest.format;
        result = toResult(prepare());
        mOpenedEvent.signal();
        while (!mCloseRequest.isRequested && result == ZIRK_OK)
        {
            if (const int error = moveFrames(); error < 0)
            {
                ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "Stream", "work", "%s: %s. Device was unplugged.\n", mId,
                         snd_strerror(error));
                result = ZIRK_ERR_NO_DEVICE;
                break;
            }
            wait();
        }
        framesMoved.signal();
        closeDevice();
    }

    // Converts an error code of ALSA, and logs it.
    ZIRK_RESULT toResult(int error) const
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

    AudioEvent mOpenedEvent; // signalled when the device is open, or could not be opened
};

// Opens an ALSA device, and sets its format and the size of its buffer. `bufferSize` selects the member of BufferSizes
// that contains this size. `deviceFrames` gets the size that the device has accepted.
int openPcm(const Configuration &configuration, const char *id, bool forRecording, const AudioRequest &request,
            uint32_t BufferSizes::*bufferSize, AudioFormat *format, snd_pcm_t **pcm, snd_pcm_uframes_t *deviceFrames)
{
    int error = openDevice(configuration, id, forRecording, format, pcm);
    if (error < 0)
        return error;
    snd_pcm_hw_params_t *params;
    snd_pcm_hw_params_alloca(&params);
    error = chooseFormat(*pcm, params, request.convertRate, format);
    const BufferSizes sizes(request, format->rate);
    *deviceFrames = sizes.*bufferSize;
    snd_pcm_uframes_t periodFrames = sizes.block;
    if (error >= 0)
        error = snd_pcm_hw_params_set_access(*pcm, params, SND_PCM_ACCESS_RW_INTERLEAVED);
    if (error >= 0)
        error = snd_pcm_hw_params_set_format(*pcm, params, SND_PCM_FORMAT_FLOAT);
    if (error >= 0)
        error = snd_pcm_hw_params_set_buffer_size_near(*pcm, params, deviceFrames);
    if (error >= 0)
        error = snd_pcm_hw_params_set_period_size_near(*pcm, params, &periodFrames, nullptr);
    return error < 0 ? error : snd_pcm_hw_params(*pcm, params);
}

// Converts between the channel orders of ALSA and AudioFormat: ALSA has the back pair before the centre.
void reorderChannels(float *samples, uint32_t frames, int channels, bool fromDevice)
{
    const int centreChannels = channels == 5 ? 1 : 2; // without or with the low frequency channel
    if (channels != 5 && channels != 6 && channels != 8)
        return;
    for (samples += 2; frames > 0; --frames, samples += channels)
        std::rotate(samples, samples + (fromDevice ? 2 : centreChannels), samples + centreChannels + 2);
}

// Records from a device.
class Recorder final : public Stream
{
public:
    using Stream::Stream;

private:
    int prepare() override
    {
        const int error = openSource();
        // The ring buffer holds half a second, in case the engine reads late.
        return error < 0 ? error : allocateBuffers(uint32_t(format.rate) / 2, kCaptureFrames);
    }

    // Connects to the sound server, or opens an ALSA device.
    int openSource()
    {
        const Configuration configuration;
        const bool fromSpeakers = ZIRK_strcmp(mId, kLoopbackInput) == 0;
        if (fromSpeakers || configuration.isPulseDefault(mId))
        {
            mServer = make<PulseRecorder>();
            if (!mServer)
                return -ENOMEM;
            if (mServer->open(fromSpeakers, format, BufferSizes(mRequest, format.rate).block, mWakeEvent.file(),
                              mCloseRequest.isRequested))
                return 0;
            // If the server can be used, but has no such input, ALSA has none, either.
            if (mServer->mustUseServer() || mCloseRequest.isRequested)
                return -ENODEV;
            mServer.reset();
        }
        snd_pcm_uframes_t deviceFrames = 0;
        return openPcm(configuration, mId, true, mRequest, &BufferSizes::total, &format, &mPcm, &deviceFrames);
    }

    // Copies frames from the device until the device has no more, or the ring buffer is full. The remaining frames stay
    // in the device.
    int moveFrames() override
    {
        while (const uint32_t freeFrames = std::min(ring.freeFrames(), kCaptureFrames))
        {
            const snd_pcm_sframes_t frames =
                mServer ? mServer->read(mChunk.get(), freeFrames) : snd_pcm_readi(mPcm, mChunk.get(), freeFrames);
            if (frames == 0 || frames == -EAGAIN || mCloseRequest.isRequested)
                return 0;
            if (frames < 0)
                return mServer ? int(frames) : snd_pcm_recover(mPcm, int(frames), 1);
            reorderChannels(mChunk.get(), uint32_t(frames), format.channels, true);
            ring.write(mChunk.get(), uint32_t(frames));
        }
        return 0;
    }

    void wait() override
    {
        framesMoved.signal();
        if (mServer)
            mServer->wait(blockMs());
        else
            mWakeEvent.wait(nullptr, blockMs());
    }

    void closeDevice() override
    {
        mServer.reset();
        if (mPcm)
            snd_pcm_close(mPcm);
    }

    // The recorder gets its frames either from mServer or from mPcm. The other one is null.
    Owned<PulseRecorder> mServer;
    snd_pcm_t *mPcm = nullptr;
};

// The destination of a player: a sound server or an ALSA device. Functions return a negative value when the device was
// disconnected.
class Sink
{
public:
    virtual ~Sink() = default;
    // Reads `freeFrames` from the device. May do nothing if `freeFrames` is already at least `wanted`.
    virtual int updateFreeFrames(uint32_t wanted) = 0;
    // Writes all frames. Waits if there is not enough room.
    virtual int write(const float *frames, uint32_t count) = 0;
    // The player calls this each time it has written as many frames as possible, before its thread waits.
    virtual int finishWriting() = 0;
    // Waits until the stream's mWakeEvent is signalled, or until `ms` milliseconds have passed. If `hasRoom` is false,
    // also returns when there is room for more frames.
    virtual void wait(bool hasRoom, int ms) = 0;
    // Waits until all frames have been played, or until the time limit of the CloseRequest.
    virtual void drain() = 0;

    uint32_t targetFrames = 0; // the number of frames that the sink should contain
    uint32_t chunkFrames = 0;  // frames in one write
    // Frames that are missing until the sink has targetFrames. updateFreeFrames() reads this number from the device,
    // and each write reduces it.
    uint32_t freeFrames = 0;
    bool hasUnderrun = false; // there was an underrun since the player last read this flag
    bool mustReopen = false;  // see AudioStream::mustReopen
};

// Plays through the sound server, without ALSA.
class PulseSink final : public Sink
{
public:
    PulseSink(const WakeEvent &wakeEvent, const CloseRequest &closeRequest)
        : mWakeEvent(wakeEvent), mCloseRequest(closeRequest)
    {
    }

    // Connects to the server with the requested sample rate, because the server accepts every rate. For a surround
    // sound, `format` gets the channels of the device. Returns false if the server can't be used, or has no device.
    bool open(const AudioRequest &request, AudioFormat *format)
    {
        const BufferSizes sizes(request, request.format.rate);
        targetFrames = sizes.device;
        chunkFrames = sizes.getChunkFrames(targetFrames);
        const bool isSurround = format->channels > 2 && !request.isRaw;
        return mServer.open(format, isSurround, targetFrames, chunkFrames, mWakeEvent.file(),
                            mCloseRequest.isRequested);
    }

    bool mustUseServer() const { return mServer.mustUseServer(); }

private:
    // Limits freeFrames to targetFrames, because the server asks for more frames than that for some devices, such as
    // wireless ones.
    int updateFreeFrames(uint32_t) override
    {
        const int frames = mServer.available();
        if (frames < 0)
            return frames;
        hasUnderrun |= mServer.takeUnderrun();
        mustReopen = mServer.mustReopen();
        freeFrames = std::min(uint32_t(frames), targetFrames);
        return 0;
    }
    int write(const float *frames, uint32_t count) override { return mServer.write(frames, count); }
    int finishWriting() override { return updateFreeFrames(0); }
    void wait(bool, int ms) override { mServer.wait(ms); }
    void drain() override { mServer.drain(mCloseRequest.remainingMs()); }

    const WakeEvent &mWakeEvent;
    const CloseRequest &mCloseRequest;
    PulsePlayer mServer;
};

// Plays on an ALSA device.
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
        int error = openPcm(configuration, id, false, request, &BufferSizes::device, format, &mPcm, &mDeviceFrames);
        if (error < 0)
            return error;
        // The device starts to play when it has targetFrames, and wakes the player each time a chunk has been played.
        const BufferSizes sizes(request, format->rate);
        const auto deviceFrames = uint32_t(mDeviceFrames);
        targetFrames = std::min(sizes.device, deviceFrames);
        chunkFrames = sizes.getChunkFrames(deviceFrames);
        freeFrames = targetFrames;
        mFormat = *format;
        snd_pcm_sw_params_t *softwareParams;
        snd_pcm_sw_params_alloca(&softwareParams);
        error = snd_pcm_sw_params_current(mPcm, softwareParams);
        if (error >= 0)
            error = snd_pcm_sw_params_set_start_threshold(mPcm, softwareParams, targetFrames);
        if (error >= 0)
            error = snd_pcm_sw_params_set_avail_min(mPcm, softwareParams, deviceFrames - targetFrames + chunkFrames);
        return error < 0 ? error : snd_pcm_sw_params(mPcm, softwareParams);
    }

private:
    // Asks the device only if freeFrames is less than `wanted`, because calls to a sound server through ALSA are slow.
    // So each block needs only one such call and one write.
    int updateFreeFrames(uint32_t wanted) override
    {
        if (freeFrames >= wanted)
            return 0;
        const snd_pcm_sframes_t available = snd_pcm_avail(mPcm);
        if (available < 0)
            return recover(int(available));
        const auto emptyFrames = uint32_t(std::min<snd_pcm_uframes_t>(snd_pcm_uframes_t(available), mDeviceFrames));
        updateFramesAhead();
        mIsTooFast = mFramesAhead > targetFrames + uint32_t(mFormat.rate);
        // An underrun: the whole buffer is empty, although frames were written to it. Devices that discard the sound
        // are always empty, but have no underrun as long as they are ahead of real time.
        hasUnderrun |= emptyFrames == mDeviceFrames && freeFrames < targetFrames && mFramesAhead < chunkFrames;
        freeFrames = mIsTooFast ? 0 : targetFrames - std::min(uint32_t(mDeviceFrames) - emptyFrames, targetFrames);
        return 0;
    }

    // Subtracts the frames that the device should have played since the last call from mFramesAhead. Real time is
    // counted 5 % too fast, because the clocks of some real devices are a little fast.
    void updateFramesAhead()
    {
        const uint32_t now = nowMs();
        const uint64_t dueFrames = uint64_t(now - std::exchange(mLastCheckMs, now)) * uint32_t(mFormat.rate) / 950;
        mFramesAhead -= std::min(mFramesAhead, dueFrames);
    }

    // Writes all frames. After an underrun, continues with the remaining ones.
    int write(const float *frames, uint32_t count) override
    {
        for (uint32_t framesDone = 0; framesDone < count && !mCloseRequest.isTimeUp();)
        {
            const snd_pcm_sframes_t written =
                snd_pcm_writei(mPcm, frames + size_t(framesDone) * uint32_t(mFormat.channels), count - framesDone);
            if (written == -EAGAIN)
                snd_pcm_wait(mPcm, 1);
            else if (written >= 0)
            {
                framesDone += uint32_t(written);
                updateFramesAhead();
                mFramesAhead += uint32_t(written);
            }
            else if (const int error = recover(int(written)); error < 0)
                return error;
            else
                freeFrames = targetFrames - std::min(targetFrames, count - framesDone);
        }
        return 0;
    }

    // Starts the device if it has room for less than a chunk. The device itself only starts when it has targetFrames,
    // and the player may never reach this number, because it writes whole chunks.
    int finishWriting() override { return mIsStarted || freeFrames >= chunkFrames ? 0 : startDevice(); }

    int startDevice()
    {
        mIsStarted = true;
        const int error = snd_pcm_state(mPcm) == SND_PCM_STATE_PREPARED ? snd_pcm_start(mPcm) : 0;
        return error < 0 ? recover(error) : 0;
    }

    // Called after an underrun, or after the machine was suspended. In both cases, the device is empty and must be
    // started again.
    int recover(int error)
    {
        hasUnderrun = true;
        freeFrames = targetFrames;
        mIsStarted = false;
        return snd_pcm_recover(mPcm, error, 1);
    }

    // If the device has room or is too fast, waits only for mWakeEvent, because the device would end the wait
    // immediately.
    void wait(bool hasRoom, int ms) override { mWakeEvent.wait(hasRoom || mIsTooFast ? nullptr : mPcm, ms); }

    void drain() override
    {
        if (startDevice() < 0)
            return;
        snd_pcm_sframes_t framesLeft = 0;
        if (!mCloseRequest.isTimeUp() && snd_pcm_delay(mPcm, &framesLeft) >= 0 && framesLeft > 0)
            ZIRK_OS_Time_Sleep(std::min(uint32_t(1000 * framesLeft / mFormat.rate) + 1, mCloseRequest.remainingMs()));
    }

    const WakeEvent &mWakeEvent;
    const CloseRequest &mCloseRequest;
    AudioFormat mFormat;
    snd_pcm_t *mPcm = nullptr;
    snd_pcm_uframes_t mDeviceFrames = 0; // size of the device's buffer in frames
    bool mIsStarted = false;             // startDevice() was called after the last underrun
    // The device has accepted frames so fast that it is more than one second ahead of real time. Without this limit,
    // the game's music would run far too fast on devices that discard the sound or write it to a file, because they
    // accept frames as fast as they get them.
    bool mIsTooFast = false;
    uint32_t mLastCheckMs = nowMs();
    uint64_t mFramesAhead = 0; // frames that the device has accepted, minus those that it should have played by now
};

// Plays on a device.
class Player final : public Stream
{
public:
    using Stream::Stream;
    void notifyWritten() override
    {
        if (mWantsFrames.exchange(false))
            mWakeEvent.signal();
    }

private:
    int prepare() override
    {
        if (const int error = openSink(); error < 0)
            return error;
        return allocateBuffers(BufferSizes(mRequest, format.rate).total, std::max(mSink->chunkFrames, kFadeFrames));
    }

    // Connects to the sound server, or opens an ALSA device.
    int openSink()
    {
        const Configuration configuration;
        if (configuration.isPulseDefault(mId))
        {
            Owned<PulseSink> server = make<PulseSink>(mWakeEvent, mCloseRequest);
            if (!server)
                return -ENOMEM;
            if (server->open(mRequest, &format))
            {
                mSink.reset(server.release());
                return 0;
            }
            // If the server can be used, but has no device, ALSA has none, either.
            if (server->mustUseServer())
                return -ENODEV;
        }
        if (mCloseRequest.isRequested)
            return -ENODEV;
        Owned<AlsaSink> device = make<AlsaSink>(mWakeEvent, mCloseRequest);
        if (!device)
            return -ENOMEM;
        const int error = device->open(configuration, mId, mRequest, &format);
        mSink.reset(device.release());
        return error;
    }

    int moveFrames() override
    {
        const auto getNextChunkFrames = [this] { return std::min(ring.filledFrames(), mSink->chunkFrames); };
        // The engine mixes the next block only when it sees room for a whole one. So while the ring buffer is empty,
        // the player must know of each chunk that the device has played.
        const uint32_t nextChunkFrames = getNextChunkFrames();
        int error = updateFreeFrames(nextChunkFrames ? nextChunkFrames : mSink->chunkFrames);
        for (uint32_t frames = getNextChunkFrames(); error >= 0 && frames && frames <= mSink->freeFrames;
             frames = getNextChunkFrames())
            error = writeNextChunk(frames);
        if (error >= 0)
            error = mSink->finishWriting();
        publishState();
        return error;
    }

    int updateFreeFrames(uint32_t wanted)
    {
        const int error = mSink->updateFreeFrames(wanted);
        publishState();
        return error;
    }

    // Copies the state of the sink to members that the engine's thread reads.
    void publishState()
    {
        framesInDevice = mSink->targetFrames - mSink->freeFrames;
        if (std::exchange(mSink->hasUnderrun, false))
            hadUnderrun = true;
        mustReopen = mSink->mustReopen;
    }

    // Copies frames from the ring buffer to the sink.
    int writeNextChunk(uint32_t frames)
    {
        // framesInDevice must be raised before ring.read(). Otherwise the engine would see too few queued frames for a
        // moment, and write too many.
        framesInDevice += frames;
        mSink->freeFrames -= std::min(frames, mSink->freeFrames);
        ring.read(mChunk.get(), frames);
        reorderChannels(mChunk.get(), frames, format.channels, false);
        if (!mLastWriteFrames)
            fadeIn(frames);
        mLastWriteFrames = frames;
        return mSink->write(mChunk.get(), frames);
    }

    // Wakes the engine's thread if the buffers have room for a whole block, and then waits. The engine writes this
    // block into the ring buffer, where it stays until the device has room. So both threads wake up only once for each
    // block.
    void wait() override
    {
        const bool hasRoom = mSink->freeFrames >= mSink->chunkFrames;
        mWantsFrames = hasRoom;
        const BufferSizes sizes(mRequest, format.rate);
        if (queuedFrames() + sizes.block <= sizes.total)
            framesMoved.signal();
        // If the ring buffer already has frames, the engine has written them before mWantsFrames was set, and will not
        // wake this thread for them. So the thread must not wait.
        if (hasRoom && ring.filledFrames() > 0)
            return;
        mSink->wait(hasRoom, 2 * blockMs());
    }

    // First plays all frames that the engine has already mixed, because the sound continues after these frames if the
    // engine opens a device again later.
    void closeDevice() override
    {
        if (result == ZIRK_OK)
            drain();
        mSink.reset();
    }

    void drain()
    {
        while (const uint32_t frames = std::min(ring.filledFrames(), mSink->chunkFrames))
            if (writeNextChunk(frames) < 0)
                return;
        if (!mLastWriteFrames)
            return;
        fadeOut();
        if (mSink->write(mChunk.get(), kFadeFrames) >= 0)
            mSink->drain();
    }

    // fadeIn() and fadeOut() avoid clicks when a stream starts or ends in the middle of a sound. fadeIn() subtracts the
    // value of the first frame, and reduces this offset to 0. fadeOut() continues the last frame's value with a linear
    // ramp to silence.
    void fadeIn(uint32_t frames)
    {
        const auto channels = uint32_t(format.channels);
        const uint32_t length = std::min(frames, kFadeFrames);
        for (uint32_t channel = 0; channel < channels; ++channel)
        {
            const float firstValue = mChunk[channel];
            for (uint32_t i = 0; i < length; ++i)
                mChunk[size_t(i) * channels + channel] -= firstValue * float(length - i) / float(length);
        }
    }
    void fadeOut()
    {
        const auto channels = uint32_t(format.channels);
        for (uint32_t channel = 0; channel < channels; ++channel)
        {
            const float lastValue = mChunk[size_t(mLastWriteFrames - 1) * channels + channel];
            for (uint32_t i = 0; i < kFadeFrames; ++i)
                mChunk[size_t(i) * channels + channel] = lastValue * float(kFadeFrames - i) / float(kFadeFrames);
        }
    }

    Owned<Sink> mSink;
    uint32_t mLastWriteFrames = 0;          // size of the last write, whose frames are still in mChunk; 0: no write yet
    std::atomic<bool> mWantsFrames = false; // the player is waiting for new frames in the ring buffer
};

// The devices of this computer. Each list and each stream is made on a thread of its own.
class Alsa final : public AudioDevices
{
    int list(bool forRecording, AudioEndpoint *endpoints, int capacity) override
    {
        if (DeviceListing::sListingCount >= kMaxDeviceListings)
            return -1;
        DeviceListing *listing = make<DeviceListing>(forRecording).release();
        if (!listing)
            return -1;
        int count = -1;
        if (listing->startThread("ZIRK device list", ZIRK_THREAD_PRIORITY_MEDIUM) == ZIRK_OK && listing->waitForEnd())
            count = std::min(listing->mEndpointCount, capacity);
        std::copy_n(listing->mEndpoints, std::max(count, 0), endpoints);
        listing->joinOrAbandon();
        return count;
    }

    ZIRK_RESULT open(const AudioEndpoint &endpoint, bool forRecording, const AudioRequest &request,
                     AudioStream **stream) override
    {
        Stream *newStream = nullptr;
        if (forRecording)
            newStream = make<Recorder>(endpoint.id, request).release();
        else
            newStream = make<Player>(endpoint.id, request).release();
        ZIRK_REQUIRE(newStream, ZIRK_ERR_NO_MEMORY);
        const ZIRK_RESULT result = newStream->open();
        if (result == ZIRK_OK)
            *stream = newStream;
        else
            newStream->close();
        return result;
    }
};
} // namespace

AudioDevices &ZIRK_OS_AudioDevices()
{
    static constinit Alsa alsa;
    return alsa;
}
