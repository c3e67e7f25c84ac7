// Fake sound devices. The test plugs them in and out, and controls their clock. All functions except run() may be
// called from any thread.
//
//     FakeAudio audio;
//     FakeDevice &speakers = audio.plug({.id = "speakers", .format = {44100, 2}});
//     ... start an engine, play a sound ...
//     audio.run(4410);                       // a tenth of a second passes
//     EXPECT_NEAR(peak(speakers.signal.left()), 1, 0.01);
#pragma once
#include "audiodevice.h"
#include "bank_writer/signal.h"
#include "support/mixer_ahead.h"
#include "support/wait_until.h"

#include <cstring>
#include <gtest/gtest.h>
#include <list>
#include <mutex>
#include <string>

// A simulated device. It either plays or records.
struct FakeDevice
{
    std::string id;
    AudioFormat format;
    bool input = false;               // true: the device records; false: it plays
    Signal signal;                    // an output: what it has played; an input: what it records, in a loop
    ZIRK_RESULT openResult = ZIRK_OK; // opening the device fails with this result unless it is ZIRK_OK
    AudioRequest request = {};        // the request with which the device was last opened
    AudioStream *stream = nullptr;    // null unless the device is open
    int position = 0;                 // next frame in `signal` that an input records
};

class FakeAudio final : public AudioDevices
{
public:
    FakeAudio() { sReplacement = this; }
    ~FakeAudio() { sReplacement = nullptr; }

    // Adds a new device. The first device that plays and the first one that records are the default devices.
    FakeDevice &plug(const FakeDevice &device)
    {
        mKnownDevices.push_back(device);
        plugAgain(mKnownDevices.back());
        return mKnownDevices.back();
    }
    // Puts a device back into the list after unplug().
    void plugAgain(FakeDevice &device)
    {
        std::lock_guard lock(mMutex);
        mPluggedDevices.push_back(&device);
        ZIRK_OS_DeviceListChanged();
    }
    void unplug(FakeDevice &device)
    {
        std::lock_guard lock(mMutex);
        std::erase(mPluggedDevices, &device);
        ZIRK_OS_DeviceListChanged();
        if (device.stream)
        {
            device.stream->result = ZIRK_ERR_NO_DEVICE;
            device.stream->framesMoved.signal();
        }
    }

    // Lets all open devices play or record `frames` frames. For each device that plays, waits until the engine has
    // filled the buffer of the device again.
    void run(int frames)
    {
        for (FakeDevice *device : mPluggedDevices)
            if (device->stream && device->input)
                record(*device, frames);
            else if (device->stream)
                play(*device, frames);
    }

    // Like run(), but does not wait for the engine. A thread that calls runFreely() regularly serves as the clock of
    // the devices.
    void runFreely(int frames)
    {
        std::lock_guard lock(mMutex);
        for (FakeDevice *device : mPluggedDevices)
            if (device->stream && device->input)
                record(*device, frames);
            else if (device->stream)
            {
                Samples &played = device->signal.samples;
                // `signal` only keeps the frames of this call.
                played.resize(size_t(frames) * size_t(device->signal.channels));
                played.resize(device->stream->ring.read(played.data(), uint32_t(frames)) * device->signal.channels);
                device->stream->framesMoved.signal();
            }
    }

    // Calls `function` while the devices are locked, so that no other thread uses them. Only run() ignores the lock.
    template <class Function> void callLocked(Function function)
    {
        std::lock_guard lock(mMutex);
        function();
    }

    ZIRK::System *engine = nullptr;             // the engine that plays on these devices
    std::atomic<bool> listsDevices = true;      // false: the list of devices is empty
    std::atomic<bool> isListingBlocked = false; // while true, the engine waits for the list of devices
    std::atomic<bool> inputsTimeOut = false;    // true: listing the devices that record fails, as if it had timed out
    std::atomic<bool> isOpeningBlocked = false; // while true, the engine waits for a device to open
    std::atomic<int> openingThreadCount = 0;    // number of threads that wait for a device to open

private:
    // The stream of an open fake device.
    struct Stream final : AudioStream
    {
        Stream(FakeAudio *audio, FakeDevice *device) : audio(audio), device(device) {}
        void close() override
        {
            std::lock_guard lock(audio->mMutex);
            device->stream = nullptr;
            Owned<Stream>{this}; // deletes this stream
        }
        FakeAudio *const audio;
        FakeDevice *const device;
    };

    int list(bool forRecording, AudioEndpoint *endpoints, int capacity) override
    {
        EXPECT_TRUE(waitUntil([&] { return !isListingBlocked; }));
        if (forRecording && inputsTimeOut)
            return -1;
        if (!listsDevices)
            return 0;
        std::lock_guard lock(mMutex);
        int count = 0;
        for (const FakeDevice *device : mPluggedDevices)
        {
            if (device->input != forRecording || count == capacity)
                continue;
            AudioEndpoint &endpoint = endpoints[count++];
            endpoint = {.format = device->format};
            strncpy(endpoint.id, device->id.c_str(), sizeof endpoint.id - 1);
            strncpy(endpoint.name, device->id.c_str(), sizeof endpoint.name - 1);
        }
        return count;
    }

    ZIRK_RESULT open(const AudioEndpoint &endpoint, bool forRecording, const AudioRequest &request,
                     AudioStream **opened) override
    {
        ++openingThreadCount;
        EXPECT_TRUE(waitUntil([&] { return !isOpeningBlocked; }));
        --openingThreadCount;
        std::lock_guard lock(mMutex);
        for (FakeDevice *device : mPluggedDevices)
        {
            if (device->id != endpoint.id || device->input != forRecording)
                continue;
            device->request = request;
            if (device->openResult != ZIRK_OK)
                return device->openResult;
            if (device->stream) // hardware without a sound server can only be opened once
                return ZIRK_ERR_DEVICE_IN_USE;
            auto *stream = make<Stream>(this, device).release();
            stream->format = device->format;
            if (request.convertRate)
                stream->format.rate = request.format.rate;
            EXPECT_EQ(stream->framesMoved.init(), ZIRK_OK);
            EXPECT_EQ(
                stream->ring.init(forRecording ? 8000 : request.blockFramesAt(stream->format.rate) * request.blocks,
                                  stream->format.channels),
                ZIRK_OK);
            if (!forRecording)
                device->signal.channels = stream->format.channels;
            stream->framesMoved.signal();
            *opened = device->stream = stream;
            return ZIRK_OK;
        }
        return ZIRK_ERR_NO_DEVICE;
    }

    // Plays `frames` frames in parts of at most one block. Before each part and at the end, waits until the engine has
    // filled the buffer.
    void play(FakeDevice &device, int frames) const
    {
        AudioStream &stream = *device.stream;
        const uint32_t blockFrames = device.request.blockFramesAt(stream.format.rate);
        const uint32_t bufferFrames = blockFrames * uint32_t(device.request.blocks);
        const auto isFull = [&] { return isMixerAhead(engine) && stream.queuedFrames() + blockFrames > bufferFrames; };
        Samples playedFrames(size_t(blockFrames) * size_t(stream.format.channels));
        while (waitUntil(isFull))
        {
            if (frames == 0)
                return;
            const uint32_t playedCount = stream.ring.read(playedFrames.data(), std::min(uint32_t(frames), blockFrames));
            device.signal.samples.insert(device.signal.samples.end(), playedFrames.begin(),
                                         playedFrames.begin() + playedCount * stream.format.channels);
            frames -= int(playedCount);
            stream.framesMoved.signal();
        }
        ADD_FAILURE() << "the engine plays nothing";
    }

    // Records the next `frames` frames of the device's signal.
    static void record(FakeDevice &device, int frames)
    {
        const Signal &recorded = device.signal;
        for (; frames > 0; --frames, device.position = (device.position + 1) % recorded.frames())
            device.stream->ring.write(&recorded.samples[size_t(device.position) * recorded.channels], 1);
    }

    std::mutex mMutex;
    std::list<FakeDevice> mKnownDevices; // also those that are unplugged
    std::vector<FakeDevice *> mPluggedDevices;
};
