// The interface to the system's sound devices: lists them, and opens streams of float frames to play and record.
//
// Between the engine and a device lies a ring buffer. A thread of the back end moves frames between the ring and the
// device, so a device that stalls or dies never blocks the engine.
#pragma once
#include "runtime/memory.h"
#include "runtime/os.h"

#include <algorithm>
#include <atomic>
#include <bit>

// Channels stand in the order of WAV files: the front pair, centre, low frequencies, the back pair, the side pair, and
// the four height channels.
struct AudioFormat
{
    int rate = 0; // Hz
    int channels = 0;
};

struct AudioEndpoint
{
    char id[128]; // the same as long as the device exists
    char name[256];
    AudioFormat format;
};

// Wakes one waiting thread. Several signals before the next wait count as one.
class AudioEvent
{
public:
    ~AudioEvent()
    {
        if (mSemaphore)
            ZIRK_OS_Semaphore_Free(mSemaphore);
    }
    ZIRK_RESULT init() { return ZIRK_OS_Semaphore_Create(&mSemaphore); }

    void signal()
    {
        if (!mSignalled.exchange(true))
            ZIRK_OS_Semaphore_Signal(mSemaphore);
    }
    // Waits for a signal, at most `ms` milliseconds.
    void wait(uint32_t ms)
    {
        ZIRK_OS_Semaphore_WaitFor(mSemaphore, ms);
        mSignalled.exchange(false); // not a store: so this thread sees what the other one did before signal()
    }

private:
    ZIRK_OS_SEMAPHORE *mSemaphore = nullptr;
    std::atomic<bool> mSignalled = false;
};

// A lock-free ring buffer of interleaved frames, for one writing and one reading thread.
class AudioRing
{
public:
    // Makes room for at least `frames` frames.
    ZIRK_RESULT init(uint32_t frames, int channels)
    {
        mLength = std::bit_ceil(frames + 1); // one frame stays free: a full ring must not look empty
        mChannels = uint32_t(channels);
        mFrames = makeArray<float>(uint64_t(mLength) * mChannels);
        return mFrames ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
    }

    uint32_t length() const { return mLength; }
    uint32_t filled() const { return mWritten.load(std::memory_order_acquire) - mRead.load(std::memory_order_acquire); }
    uint32_t room() const { return mLength - 1 - filled(); }

    // These three move as many frames as they can, and return their number.
    uint32_t write(const float *frames, uint32_t count)
    {
        const uint32_t from = mWritten.load(std::memory_order_relaxed);
        count = std::min(count, room());
        forEachPart(from, count,
                    [&](float *part, uint32_t samples)
                    {
                        std::copy_n(frames, samples, part);
                        frames += samples;
                    });
        mWritten.store(from + count, std::memory_order_release);
        return count;
    }
    uint32_t writeSilence(uint32_t count)
    {
        const uint32_t from = mWritten.load(std::memory_order_relaxed);
        count = std::min(count, room());
        forEachPart(from, count, [](float *part, uint32_t samples) { std::fill_n(part, samples, 0.0f); });
        mWritten.store(from + count, std::memory_order_release);
        return count;
    }
    uint32_t read(float *frames, uint32_t count)
    {
        const uint32_t from = mRead.load(std::memory_order_relaxed);
        count = std::min(count, filled());
        forEachPart(from, count,
                    [&](const float *part, uint32_t samples) { frames = std::copy_n(part, samples, frames); });
        skip(count);
        return count;
    }

    // For a reader that uses the frames in place, and then skips them.
    float *memory() const { return mFrames.get(); }
    uint32_t writePosition() const { return mWritten.load(std::memory_order_acquire) % mLength; }
    void skip(uint32_t frames) { mRead.fetch_add(frames, std::memory_order_release); }

private:
    template <class Visit> void forEachPart(uint32_t position, uint32_t count, Visit visit) const
    {
        const uint32_t start = position % mLength;
        const uint32_t first = std::min(count, mLength - start);
        visit(&mFrames[size_t(start) * mChannels], first * mChannels);
        visit(&mFrames[0], (count - first) * mChannels);
    }

    OwnedArray<float> mFrames;
    uint32_t mLength = 0; // a power of two, so that positions may wrap
    uint32_t mChannels = 0;
    std::atomic<uint32_t> mWritten = 0;
    std::atomic<uint32_t> mRead = 0;
};

class AudioStream
{
public:
    virtual ~AudioStream() = default;
    // Ends and frees the stream. Returns soon, even if the device doesn't answer.
    virtual void close() = 0;
    // Tells a player that there are new frames in the ring.
    virtual void written() {}

    // Frames that the engine has written and nobody has heard yet.
    uint32_t queued() const { return ring.filled() + inDevice; }

    AudioFormat format; // the device's own
    AudioRing ring;
    AudioEvent moved;                          // the device has taken or brought frames, or failed
    std::atomic<uint32_t> inDevice = 0;        // frames that a player has taken out of the ring, but not played yet
    std::atomic<ZIRK_RESULT> result = ZIRK_OK; // ZIRK_ERR_NO_DEVICE when the device has gone
    std::atomic<bool> starved = false;         // a player had nothing to play; whoever reads it clears it
};

// The format and buffers that the engine asks for. A device with a format of its own keeps that.
struct AudioRequest
{
    AudioFormat format;
    bool convertRate;     // the rate must be exactly this one, even if the system has to convert
    uint32_t blockFrames; // at the rate of `format`
    int blocks;           // blocks that the ring and the device hold together

    uint32_t blockFramesAt(int rate) const { return uint32_t(uint64_t(blockFrames) * uint32_t(rate) / format.rate); }
};

// A source of devices. Every call returns within two seconds.
class AudioDevices
{
public:
    virtual ~AudioDevices() = default;
    // The default device comes first. Returns how many there are, at most `capacity`, or -1 when the sound server
    // doesn't answer.
    virtual int list(bool inputs, AudioEndpoint *endpoints, int capacity) = 0;
    // ZIRK_ERR_NO_DEVICE when the device has gone.
    virtual ZIRK_RESULT open(const AudioEndpoint &endpoint, bool input, const AudioRequest &request,
                             AudioStream **stream) = 0;

    static AudioDevices &current();
    static inline AudioDevices *sReplacement = nullptr; // for tests
};

// The operating system's own devices.
AudioDevices &ZIRK_OS_AudioDevices();

inline AudioDevices &AudioDevices::current()
{
    return sReplacement ? *sReplacement : ZIRK_OS_AudioDevices();
}
