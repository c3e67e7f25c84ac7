// The interface to the operating system's audio devices. It lists the devices, and opens streams to play or record
// float samples.
//
// Each stream has a ring buffer, from which the engine reads or to which it writes. A separate device thread copies
// frames between the ring buffer and the device, so a device that hangs never blocks the engine.
#pragma once
#include "runtime/memory.h"
#include "runtime/os.h"

#include <algorithm>
#include <atomic>
#include <bit>

// The sample format is always float. The channel order is that of WAV files: front left and right, centre, low
// frequency, back left and right, side left and right, then the four height channels.
struct AudioFormat
{
    int rate = 0; // Hz
    int channels = 0;
};

// An audio device in the list of devices.
struct AudioEndpoint
{
    char id[128]; // doesn't change while the device exists
    char name[256];
    AudioFormat format; // a format that the device supports
};

// Lets one thread wait for a signal from another thread. Several signals before the next wait() count as one.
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
        // Uses exchange() instead of a store, so that this thread sees everything that the other thread wrote before
        // signal().
        mSignalled.exchange(false);
    }

private:
    ZIRK_OS_SEMAPHORE *mSemaphore = nullptr;
    std::atomic<bool> mSignalled = false;
};

// A lock-free ring buffer of interleaved frames. One thread may write while another one reads.
class AudioRing
{
public:
    // Allocates a buffer for at least `frames` frames.
    ZIRK_RESULT init(uint32_t frames, int channels)
    {
        // + 1, because one frame always stays free. Otherwise writePosition() would be the same for a full and an empty
        // buffer.
        mLength = std::bit_ceil(frames + 1);
        mChannels = uint32_t(channels);
        mFrames = makeArray<float>(uint64_t(mLength) * mChannels);
        return mFrames ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
    }

    uint32_t length() const { return mLength; }
    uint32_t filledFrames() const
    {
        return mFramesWritten.load(std::memory_order_acquire) - mFramesRead.load(std::memory_order_acquire);
    }
    uint32_t freeFrames() const { return mLength - 1 - filledFrames(); }

    // write(), writeSilence() and read() process as many of the `count` frames as possible, and return their number.
    uint32_t write(const float *frames, uint32_t count)
    {
        const uint32_t position = mFramesWritten.load(std::memory_order_relaxed);
        count = std::min(count, freeFrames());
        forEachPart(position, count,
                    [&](float *part, uint32_t samples)
                    {
                        std::copy_n(frames, samples, part);
                        frames += samples;
                    });
        mFramesWritten.store(position + count, std::memory_order_release);
        return count;
    }
    uint32_t writeSilence(uint32_t count)
    {
        const uint32_t position = mFramesWritten.load(std::memory_order_relaxed);
        count = std::min(count, freeFrames());
        forEachPart(position, count, [](float *part, uint32_t samples) { std::fill_n(part, samples, 0.0f); });
        mFramesWritten.store(position + count, std::memory_order_release);
        return count;
    }
    uint32_t read(float *frames, uint32_t count)
    {
        const uint32_t position = mFramesRead.load(std::memory_order_relaxed);
        count = std::min(count, filledFrames());
        forEachPart(position, count,
                    [&](const float *part, uint32_t samples) { frames = std::copy_n(part, samples, frames); });
        skip(count);
        return count;
    }

    // A reader that needs no copy of the frames reads them directly from the buffer, and then calls skip(). memory()
    // returns the start of the buffer, and writePosition() the index of the frame that will be written next.
    float *memory() const { return mFrames.get(); }
    uint32_t writePosition() const { return mFramesWritten.load(std::memory_order_acquire) % mLength; }
    void skip(uint32_t frames) { mFramesRead.fetch_add(frames, std::memory_order_release); }

private:
    // Calls `visit` for the frames from `position` up to the end of the buffer, and then for the remaining frames,
    // which are at the start of the buffer.
    template <class Visit> void forEachPart(uint32_t position, uint32_t count, Visit visit) const
    {
        const uint32_t start = position % mLength;
        const uint32_t framesToEnd = std::min(count, mLength - start);
        visit(&mFrames[size_t(start) * mChannels], framesToEnd * mChannels);
        visit(&mFrames[0], (count - framesToEnd) * mChannels);
    }

    OwnedArray<float> mFrames;
    uint32_t mLength = 0; // size of the buffer in frames; a power of two
    uint32_t mChannels = 0;
    // Numbers of frames since init(). After 2^32 frames they begin at 0 again. The positions in the buffer stay right,
    // because mLength divides 2^32.
    std::atomic<uint32_t> mFramesWritten = 0;
    std::atomic<uint32_t> mFramesRead = 0;
};

// An open device that plays or records.
class AudioStream
{
public:
    virtual ~AudioStream() = default;
    // Ends the stream and deletes this object. Returns soon, even if the device hangs.
    virtual void close() = 0;
    // Wakes the device thread of a stream that plays. Must be called after new frames were written to `ring`.
    virtual void notifyWritten() {}

    // Number of frames that the engine has written, but that have not been played yet.
    uint32_t queuedFrames() const { return ring.filledFrames() + framesInDevice; }

    AudioFormat format; // format of the device, and of `ring`
    AudioRing ring;
    // Signalled when the device thread has copied frames, or when the device has failed.
    AudioEvent framesMoved;
    // Frames that were copied from `ring` to the device, but have not been played yet.
    std::atomic<uint32_t> framesInDevice = 0;
    std::atomic<ZIRK_RESULT> result = ZIRK_OK; // ZIRK_ERR_NO_DEVICE when the device was disconnected
    std::atomic<bool> hadUnderrun = false;     // set after an underrun; the engine resets this flag when it reads it
    // The stream now plays on another device, whose number of speakers doesn't fit `format`. The engine should replace
    // it by a new stream.
    std::atomic<bool> mustReopen = false;
};

// The format and buffer size that the engine requests. The device may choose another format.
struct AudioRequest
{
    AudioFormat format;
    bool convertRate;     // the stream must have the requested rate, even if the system has to resample
    uint32_t blockFrames; // frames in a block, at the rate of `format`
    int blocks;           // number of blocks that `ring` and the device's buffer hold together
    bool isRaw = false;   // the channels belong to no particular speakers: see ZIRK_SPEAKERMODE_RAW

    uint32_t blockFramesAt(int rate) const { return uint32_t(uint64_t(blockFrames) * uint32_t(rate) / format.rate); }
};

// The list of devices of an audio system. Every call returns within two seconds.
class AudioDevices
{
public:
    virtual ~AudioDevices() = default;
    // Lists the devices for recording (`forRecording`) or playing, the default device first. Returns their number, at
    // most `capacity`, or -1 when the sound server doesn't answer.
    virtual int list(bool forRecording, AudioEndpoint *endpoints, int capacity) = 0;
    // Opens a device for recording or playing. Returns ZIRK_ERR_NO_DEVICE if the device was disconnected.
    virtual ZIRK_RESULT open(const AudioEndpoint &endpoint, bool forRecording, const AudioRequest &request,
                             AudioStream **stream) = 0;

    static AudioDevices &current();
    static inline AudioDevices *sReplacement = nullptr; // tests can set this to use simulated devices
};

// The real devices of the operating system.
AudioDevices &ZIRK_OS_AudioDevices();

inline AudioDevices &AudioDevices::current()
{
    return sReplacement ? *sReplacement : ZIRK_OS_AudioDevices();
}
