// Sound devices through ALSA, which also leads to the sound servers. Where it would lead a player to the most common of
// them, the player goes there itself.
//
// A sound server that hangs never answers. So everything that calls ALSA runs on a thread of its own, and whoever needs
// the answer waits only so long, and then leaves the thread behind.
#include "audiodevice.h"
#include "linux/os_pulse.h"
#include "runtime/debug.h"
#include "runtime/strings.h"

#include <optional>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

extern "C" // which the header forgets around one function
{
#include <alsa/asoundlib.h>
}

constexpr uint32_t kPatienceMs = 1000; // opening and closing wait once each
constexpr int kMaxEndpoints = 32;
constexpr int kMaxListings = 8;          // that a server has not answered yet
constexpr uint32_t kCaptureFrames = 512; // read at once
constexpr uint32_t kBridgeFrames = 128;  // in which a player comes from silence and goes back to it
constexpr uint32_t kFarewellMs = 50;     // that it may play on longer than what it has takes
constexpr char kHardware[] = "plughw:";  // with the system's conversion of sample formats

static void logError(const char *, int, const char *, int, const char *format, va_list arguments)
{
    char text[256];
    ZIRK_vsnprintf(text, sizeof text, format, arguments);
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "ALSA", "", "%s\n", text);
}

namespace
{
// A job for a thread that its owner may leave behind. The last of the two frees it, so it must be the first base of the
// object that was made.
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
        if (mThread && !mEnded && !mLeftBehind)
            mEnd.wait(kPatienceMs);
        mLeftBehind = !mEnded;
        return !mLeftBehind;
    }
    // The owner's last call.
    void leave()
    {
        if (waitForEnd())
            ZIRK_OS_Thread_Join(mThread);
        else if (mThread)
            ZIRK_OS_Thread_Destroy(mThread);
        letGo();
    }

protected:
    virtual void work() = 0;

private:
    static ZIRK_RESULT run(void *argument)
    {
        auto *self = static_cast<Worker *>(argument);
        snd_lib_error_set_local(logError);
        self->work();
        self->mEnded = true;
        self->mEnd.signal();
        self->letGo();
        return ZIRK_OK;
    }
    void letGo()
    {
        if (--mUsers == 0)
            Owned<Worker>{this};
    }

    ZIRK_OS_THREAD *mThread = nullptr;
    bool mLeftBehind = false; // known to the owner alone
    std::atomic<int> mUsers = 1;
    std::atomic<bool> mEnded = false;
    AudioEvent mEnd;
};

// Wakes a thread that waits for a device at the same time.
class Bell
{
public:
    ~Bell()
    {
        if (mFile >= 0)
            close(mFile);
    }
    ZIRK_RESULT init()
    {
        mFile = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
        return mFile >= 0 ? ZIRK_OK : ZIRK_ERR_INTERNAL_FAULT;
    }
    void ring() const { eventfd_write(mFile, 1); }
    int file() const { return mFile; }
    // Until it rings, the device is ready or the time has run out. Without a device only the bell counts.
    void wait(snd_pcm_t *pcm, int ms) const
    {
        pollfd files[1 + kMaxDeviceFiles] = {{mFile, POLLIN, 0}};
        int count = 0;
        if (pcm && snd_pcm_poll_descriptors_count(pcm) <= kMaxDeviceFiles)
            count = std::max(snd_pcm_poll_descriptors(pcm, files + 1, kMaxDeviceFiles), 0);
        poll(files, nfds_t(1 + count), ms);
        eventfd_t rung;
        eventfd_read(mFile, &rung);
    }

private:
    static constexpr int kMaxDeviceFiles = 16;
    int mFile = -1;
};

// The configuration as it is now: what "default" means changes when a sound server starts or ends.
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

    // To the default device of the default PulseAudio server, with nothing in between.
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
        const bool leads = says("type", "pulse") && says("server", "") && says("device", "");
        snd_config_delete(definition);
        return leads;
    }

private:
    snd_config_t *mRoot = nullptr;
    snd_config_update_t *mUpdate = nullptr;
};
} // namespace

// Brings `format` to the nearest that the device has.
static int chooseFormat(snd_pcm_t *pcm, snd_pcm_hw_params_t *params, bool convertRate, AudioFormat *format)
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

// A sound server takes any number of channels and brings each to its speaker. A chain of converters takes any number
// too, but drops what the hardware lacks: there the hardware must be asked.
static int openDevice(const Configuration &configuration, const char *id, bool input, AudioFormat *format,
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
        add("default", "Default device", false);
        for (int card = -1; snd_card_next(&card) >= 0 && card >= 0;)
            addCard(card);
        if (mInputs)
            add("pulse:@DEFAULT_MONITOR@", "Default device [loopback]", true);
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
                continue; // the other direction alone
            AudioEndpoint endpoint;
            ZIRK_snprintf(endpoint.id, sizeof endpoint.id, "%sCARD=%s,DEV=%d", kHardware,
                          snd_ctl_card_info_get_id(info), number);
            ZIRK_snprintf(endpoint.name, sizeof endpoint.name, "%s, %s", snd_ctl_card_info_get_name(info),
                          snd_pcm_info_get_name(device));
            add(endpoint.id, endpoint.name, false);
        }
        snd_ctl_close(control);
    }

    // Leaves out what can't be opened, but not what another program uses just now.
    void add(const char *id, const char *name, bool loopback)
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
        endpoint.loopback = loopback;
        endpoint.format = format;
    }

    const bool mInputs;
    std::optional<Configuration> mConfiguration; // read by the thread: that may lead to the sound server already
};

// ---- streams ----

class Stream final : public Worker, public AudioStream
{
public:
    Stream(const char *id, bool input, const AudioRequest &request) : mInput(input), mRequest(request)
    {
        ZIRK_strcpy_safe(mId, id, sizeof mId);
    }

    ZIRK_RESULT open()
    {
        ZIRK_TRY(moved.init());
        ZIRK_TRY(mBell.init());
        ZIRK_TRY(mOpened.init());
        result = ZIRK_ERR_NO_DEVICE; // until it is open
        ZIRK_TRY(begin("ZIRK device thread", ZIRK_THREAD_PRIORITY_CRITICAL));
        mOpened.wait(kPatienceMs);
        return result;
    }
    void close() override
    {
        mGoneMs = nowMs() + 1000 * mTotalFrames / uint32_t(std::max(format.rate, 1)) + kFarewellMs;
        mStop = true;
        mBell.ring();
        leave();
    }
    void written() override
    {
        if (mWantsFrames.exchange(false))
            mBell.ring();
    }

private:
    void work() override
    {
        result = prepare();
        mOpened.signal();
        while (!mStop && result == ZIRK_OK)
        {
            if (const int error = mInput ? capture() : play(); error < 0)
            {
                ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "Stream", "work", "%s: %s. Device was unplugged.\n", mId,
                         snd_strerror(error));
                result = ZIRK_ERR_NO_DEVICE;
                break;
            }
            if (mInput)
                waitForSound();
            else
                waitForWork();
        }
        moved.signal();
        if (!mInput && result == ZIRK_OK)
            playOut();
        mServer.reset();
        if (mPcm)
            snd_pcm_close(mPcm);
    }

    int blockMs() const { return int(1000 * mBlockFrames / uint32_t(format.rate) + 1); }

    void waitForSound()
    {
        moved.signal();
        mBell.wait(nullptr, blockMs());
    }

    // The engine hears of it when a block has gone to the device, and not before; then it brings the next one, which
    // lies ready until the device has room for it. So both wake once for each block.
    void waitForWork()
    {
        const bool hasRoom = mRoom >= mChunkFrames;
        mWantsFrames = hasRoom;
        if (queued() + mBlockFrames <= mTotalFrames)
            moved.signal();
        if (hasRoom && ring.filled() > 0) // they came before we wanted them
            return;
        if (mServer)
            mServer->wait(2 * blockMs());
        else
            mBell.wait(hasRoom ? nullptr : mPcm, 2 * blockMs());
    }

    ZIRK_RESULT prepare()
    {
        format = mRequest.format;
        const int error = setUp();
        if (error >= 0)
        {
            // What is recorded may wait for a mixer that is late.
            ZIRK_TRY(ring.init(mInput ? uint32_t(format.rate) / 2 : mTotalFrames, format.channels));
            mChunk = makeArray<float>(uint64_t(std::max(mChunkFrames, kBridgeFrames)) * uint32_t(format.channels));
            return mChunk ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
        }
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "Stream", "prepare", "%s: %s.\n", mId, snd_strerror(error));
        if (error == -EBUSY)
            return ZIRK_ERR_DEVICE_IN_USE;
        return error == -ENOENT || error == -ENODEV || error == -ECONNREFUSED ? ZIRK_ERR_NO_DEVICE
                                                                              : ZIRK_ERR_DEVICE_INIT;
    }

    int setUp()
    {
        const Configuration configuration;
        if (!mInput && configuration.leadsToPulse(mId) && openServer())
            return 0;
        int error = mStop ? -ENODEV : openDevice(configuration, mId, mInput, &format, &mPcm);
        if (error < 0)
            return error;
        snd_pcm_hw_params_t *params;
        snd_pcm_hw_params_alloca(&params);
        error = chooseFormat(mPcm, params, mRequest.convertRate, &format);
        divide();
        mDeviceFrames = mInput ? mTotalFrames : mShare;
        snd_pcm_uframes_t period = mBlockFrames;
        if (error >= 0)
            error = snd_pcm_hw_params_set_access(mPcm, params, SND_PCM_ACCESS_RW_INTERLEAVED);
        if (error >= 0)
            error = snd_pcm_hw_params_set_format(mPcm, params, SND_PCM_FORMAT_FLOAT);
        if (error >= 0)
            error = snd_pcm_hw_params_set_buffer_size_near(mPcm, params, &mDeviceFrames);
        if (error >= 0)
            error = snd_pcm_hw_params_set_period_size_near(mPcm, params, &period, nullptr);
        if (error >= 0)
            error = snd_pcm_hw_params(mPcm, params);
        mChunkFrames = kCaptureFrames;
        if (error < 0 || mInput)
            return error;

        // A player starts when it has its share, and calls when a block of that is gone.
        const auto room = uint32_t(mDeviceFrames);
        mShare = std::min(mShare, room);
        mChunkFrames = chunkOf(room);
        snd_pcm_sw_params_t *software;
        snd_pcm_sw_params_alloca(&software);
        error = snd_pcm_sw_params_current(mPcm, software);
        if (error >= 0)
            error = snd_pcm_sw_params_set_start_threshold(mPcm, software, mShare);
        if (error >= 0)
            error = snd_pcm_sw_params_set_avail_min(mPcm, software, room - mShare + mChunkFrames);
        return error < 0 ? error : snd_pcm_sw_params(mPcm, software);
    }

    // The server takes the format as it is. False when ALSA must try.
    bool openServer()
    {
        divide();
        mChunkFrames = chunkOf(mShare);
        if (!mServer.emplace().open(format, mShare, mChunkFrames, mBell.file(), mStop))
            mServer.reset();
        return mServer.has_value();
    }

    // One block lies ready in the ring, unless there are no more than two.
    void divide()
    {
        mBlockFrames = mRequest.blockFramesAt(format.rate);
        mTotalFrames = mBlockFrames * uint32_t(mRequest.blocks);
        mShare =
            std::max(mTotalFrames - std::min(mBlockFrames, mTotalFrames), std::min(2 * mBlockFrames, mTotalFrames));
    }
    uint32_t chunkOf(uint32_t deviceFrames) const
    {
        return std::clamp(mBlockFrames, 1u, std::max(deviceFrames / 2, 1u));
    }

    // After an underrun or a pause of the machine it goes on. The device is empty then, and waits to be started.
    int recover(int error)
    {
        starved = true;
        inDevice = 0;
        mRoom = mShare;
        mRuns = false;
        return snd_pcm_recover(mPcm, error, 1);
    }

    // Each call to a sound server through ALSA costs: one look and one write for each block. What there was room for
    // there still is.
    int play()
    {
        const auto next = [this] { return std::min(ring.filled(), mChunkFrames); };
        if (mServer || mRoom < std::max(next(), 1u))
            if (const int error = look(); error < 0)
                return error;
        for (uint32_t frames = next(); frames && frames <= mRoom; frames = next())
        {
            inDevice += frames; // first, or the engine would see a gap and fill it
            mRoom -= frames;
            if (const int error = writeNext(frames); error < 0)
                return error;
        }
        if (mServer)
            return look();
        // It starts by itself when it is full. One that has room for less than a block would wait for that for ever.
        return mRuns || mRoom >= mChunkFrames ? 0 : run();
    }

    int look()
    {
        if (mServer)
            return lookAtServer();
        const snd_pcm_sframes_t available = snd_pcm_avail(mPcm);
        if (available < 0)
            return recover(int(available));
        const auto empty = uint32_t(std::min<snd_pcm_uframes_t>(snd_pcm_uframes_t(available), mDeviceFrames));
        if (empty == mDeviceFrames && inDevice > 0)
            starved = true;
        inDevice = uint32_t(mDeviceFrames) - empty;
        mRoom = mShare - std::min<uint32_t>(inDevice, mShare);
        return 0;
    }

    // Behind some devices, as those without a wire, it takes more at once than its share. That counts as empty then.
    int lookAtServer()
    {
        const int room = mServer->room();
        if (room < 0)
            return room;
        if (mServer->takeStarved())
            starved = true;
        mRoom = std::min(uint32_t(room), mShare);
        inDevice = mShare - mRoom;
        return 0;
    }

    int run()
    {
        mRuns = true;
        const int error = snd_pcm_state(mPcm) == SND_PCM_STATE_PREPARED ? snd_pcm_start(mPcm) : 0;
        return error < 0 ? recover(error) : 0;
    }

    // Of the ring.
    int writeNext(uint32_t frames)
    {
        ring.read(mChunk.get(), frames);
        reorder(frames);
        if (!mWritten)
            comeFromSilence(frames);
        return write(frames);
    }

    bool isGone() const { return mStop && int32_t(nowMs() - mGoneMs) >= 0; }

    // The first frames of mChunk. After an underrun the device gets the rest again.
    int write(uint32_t frames)
    {
        mWritten = frames;
        if (mServer)
            return mServer->write(mChunk.get(), frames);
        for (uint32_t done = 0; done < frames && !isGone();)
        {
            const snd_pcm_sframes_t written =
                snd_pcm_writei(mPcm, mChunk.get() + size_t(done) * uint32_t(format.channels), frames - done);
            if (written == -EAGAIN)
                snd_pcm_wait(mPcm, 1);
            else if (written >= 0)
                done += uint32_t(written);
            else if (const int error = recover(int(written)); error < 0)
                return error;
            else
            {
                inDevice = frames - done;
                mRoom = mShare - std::min(mShare, frames - done);
            }
        }
        return 0;
    }

    // Sound that begins or ends in the middle, as when the mixer rests for a while, must not click: its first frame is
    // reached, and its last one left, step by step.
    void comeFromSilence(uint32_t frames)
    {
        const auto channels = uint32_t(format.channels);
        const uint32_t length = std::min(frames, kBridgeFrames);
        for (uint32_t channel = 0; channel < channels; ++channel)
        {
            const float first = mChunk[channel];
            for (uint32_t i = 0; i < length; ++i)
                mChunk[size_t(i) * channels + channel] -= first * float(length - i) / float(length);
        }
    }
    void goToSilence()
    {
        const auto channels = uint32_t(format.channels);
        for (uint32_t channel = 0; channel < channels; ++channel)
        {
            const float last = mChunk[size_t(mWritten - 1) * channels + channel];
            for (uint32_t i = 0; i < kBridgeFrames; ++i)
                mChunk[size_t(i) * channels + channel] = last * float(kBridgeFrames - i) / float(kBridgeFrames);
        }
    }

    // What the engine has mixed is heard to its end: it goes on behind that.
    void playOut()
    {
        while (const uint32_t frames = std::min(ring.filled(), mChunkFrames))
            if (writeNext(frames) < 0)
                return;
        if (!mWritten)
            return;
        goToSilence();
        if (write(kBridgeFrames) < 0)
            return;
        if (mServer)
            return mServer->playOut(std::max(int32_t(mGoneMs - nowMs()), 0));
        if (run() < 0)
            return;
        snd_pcm_sframes_t left = 0;
        if (!isGone() && snd_pcm_delay(mPcm, &left) >= 0 && left > 0)
            ZIRK_OS_Time_Sleep(std::min(uint32_t(1000 * left / format.rate) + 1, mGoneMs - nowMs()));
    }

    // What the ring has no room for waits in the device. Some devices always have more.
    int capture()
    {
        while (const uint32_t room = std::min(ring.room(), mChunkFrames))
        {
            const snd_pcm_sframes_t frames = snd_pcm_readi(mPcm, mChunk.get(), room);
            if (frames == 0 || frames == -EAGAIN || mStop)
                return 0;
            if (frames < 0)
                return recover(int(frames));
            reorder(uint32_t(frames));
            ring.write(mChunk.get(), uint32_t(frames));
        }
        return 0;
    }

    // ALSA has the back pair before the centre.
    void reorder(uint32_t frames)
    {
        const int centres = format.channels == 5 ? 1 : 2;
        if (format.channels != 5 && format.channels != 6 && format.channels != 8)
            return;
        for (float *frame = mChunk.get() + 2; frames > 0; --frames, frame += format.channels)
            std::rotate(frame, frame + (mInput ? 2 : centres), frame + centres + 2);
    }

    char mId[128];
    const bool mInput;
    const AudioRequest mRequest;
    snd_pcm_t *mPcm = nullptr;
    std::optional<PulsePlayer> mServer; // in its place
    uint32_t mBlockFrames = 0;
    uint32_t mTotalFrames = 0;
    snd_pcm_uframes_t mDeviceFrames = 0;    // that the device has room for
    uint32_t mShare = 0;                    // of mTotalFrames that a player's device gets
    uint32_t mRoom = 0;                     // for the rest of that, at the last look, less what it got since
    uint32_t mWritten = 0;                  // frames of the last write, which mChunk still has
    bool mRuns = false;                     // a player that has been started, by itself or by us
    uint32_t mChunkFrames = 0;              // that go to or come from the device at once
    std::atomic<bool> mWantsFrames = false; // a player waits for the ring
    OwnedArray<float> mChunk;
    std::atomic<bool> mStop = false;
    std::atomic<uint32_t> mGoneMs = 0; // when the thread ends at the latest after that
    AudioEvent mOpened;
    Bell mBell;
};

class Alsa final : public AudioDevices
{
    int list(bool inputs, AudioEndpoint *endpoints, int capacity) override
    {
        if (Listing::sCount >= kMaxListings)
            return 0;
        Listing *listing = make<Listing>(inputs).release();
        if (!listing)
            return 0;
        int count = 0;
        if (listing->begin("ZIRK device list", ZIRK_THREAD_PRIORITY_MEDIUM) == ZIRK_OK && listing->waitForEnd())
            count = std::min(listing->mCount, capacity);
        std::copy_n(listing->mFound, count, endpoints);
        listing->leave();
        return count;
    }

    ZIRK_RESULT open(const AudioEndpoint &endpoint, bool input, const AudioRequest &request,
                     AudioStream **stream) override
    {
        Stream *opened = make<Stream>(endpoint.id, input, request).release();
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
