// An output device for tests. A test chooses the device's format, port, input and spatial objects, and can check what
// the device has played. In each System::update, the device plays the next `framesPerRead` frames. With
// ZIRK_OUTPUT_METHOD_BUFFERED, it plays all the time, in a thread of its own.
#pragma once
#include "output/output_description.h"
#include "support/make_sound.h"
#include "support/offline_engine.h"
#include "support/wait_until.h"
#include "system/pluginfactory.h"
#include "system/systemi.h"
#include "zirk.hpp"

#include <algorithm>
#include <atomic>
#include <functional>
#include <gtest/gtest.h>
#include <map>

struct ScriptedDevice
{
    // The device's sample rate and number of channels; 0: those of the mixer.
    int rate = 0;
    int channels = 0;
    ZIRK_OUTPUT_METHOD method = ZIRK_OUTPUT_METHOD_DIRECT;
    int framesPerRead = 512;
    int additionalBlocks = 0;             // blocks by which the ring buffer may grow
    ZIRK_RESULT expectedResult = ZIRK_OK; // what reading from the mixer must return

    Signal played; // what the device has played of the main mix

    // The device has one port, for example the speaker of a game controller. The device reads the port after the main
    // mix.
    int portRate = 48000;
    int portFramesPerRead = 0; // 0: the same as framesPerRead
    Signal port;               // what the port has played
    int portStart = 0;         // frame of `played` at which the port begins
    ZIRK_RESULT portOpenResult = ZIRK_OK;
    ZIRK_RESULT portCloseResult = ZIRK_OK;
    bool readsPortToItsEnd = false; // a buffered device reads 4096 more frames of the port before it closes the port
    int framesWhilePortOpens = 0;   // frames of the main mix that a buffered device must play while the port opens
    std::function<void()> beforePortIsRead; // called when the device has read the main mix, but not yet the port
    // Called when the device has opened the port, but has not yet told the engine. `id` is the number that the device
    // has given to the port.
    std::function<void(ZIRK_OUTPUT_STATE *, int id)> whilePortOpens;

    // The device has one input, a microphone. Each recording gets the signal `input` from its first frame on.
    int inputRate = 48000;
    Signal input;
    int recordedFramesPerUpdate = 512;
    int recordedFrames = 0;  // frames of `input` that the current recording has got
    std::vector<float> ring; // the buffer from which the engine reads the recording; empty while nothing is recorded

    // Spatial objects, by their handles: the latest data of each object, and all samples that the object has played.
    int maxObjects = 0;
    std::map<void *, ZIRK_OUTPUT_OBJECT3DINFO> objects;
    std::map<void *, Samples> objectSounds;
    char objectHandles[8] = {}; // the address of each element is the handle of one object

    // For buffered devices: how many frames the mixer has written into the ring buffer, and how many frames the device
    // has read from there. At first, the ring buffer is full of silence: 4 blocks of 512 frames. But `mixedFrames`
    // starts one block lower, because the test counts each block shortly before the device can read this block.
    std::atomic<int> mixedFrames = 2048 - 512;
    std::atomic<int> readFrames = 0;

    // Plays if the mixer has enough frames ready. Otherwise waits for 1 ms. If the device has a rate of its own, more
    // frames must be ready: a resampler reads the mix in whole blocks, and up to 8 frames ahead.
    void playIfReady(ZIRK_OUTPUT_STATE *state)
    {
        int neededFrames = readFrames + framesPerRead;
        if (rate)
            neededFrames = (int(int64_t(neededFrames) * 48000 / rate) + 8 + 511) / 512 * 512;
        if (mixedFrames < neededFrames)
            return void(ZIRK_OS_Time_Sleep(1));
        play(state);
        readFrames += framesPerRead;
    }

    // Reads the next frames of the main mix, and then those of the port if it is open.
    void play(ZIRK_OUTPUT_STATE *state)
    {
        const size_t oldMixLength = played.samples.size();
        played.samples.resize(oldMixLength + size_t(framesPerRead) * played.channels);
        EXPECT_EQ(state->readfrommixer(state, played.samples.data() + oldMixLength, framesPerRead), expectedResult);
        if (beforePortIsRead)
            beforePortIsRead();
        if (isPortOpen)
        {
            if (port.samples.empty())
                portStart = int(oldMixLength) / played.channels;
            const size_t oldPortLength = port.samples.size();
            const int frames = portFramesPerRead ? portFramesPerRead : framesPerRead;
            port.samples.resize(oldPortLength + size_t(frames) * port.channels);
            EXPECT_EQ(state->copyport(state, 7, port.samples.data() + oldPortLength, frames), ZIRK_OK);
        }
    }

    // Writes the next frames of `input` into the ring buffer of the recording.
    void recordInput()
    {
        const int ringFrames = int(ring.size()) / input.channels;
        for (int i = 0; i < recordedFramesPerUpdate && recordedFrames < input.frames(); ++i, ++recordedFrames)
            std::copy_n(&input.samples[size_t(recordedFrames) * input.channels], input.channels,
                        &ring[size_t(recordedFrames % ringFrames) * input.channels]);
    }

    std::atomic<bool> isPortOpen = false;
};

// An engine that plays on a ScriptedDevice. The mixer runs at 48000 Hz in blocks of 512 frames. Tests set the fields of
// `device` before they call start().
class DeviceTest : public testing::Test
{
protected:
    void start(ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE_STEREO)
    {
        sDevice = &device;
        ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
        SystemI *implementation = nullptr;
        ASSERT_EQ(SystemI::validate(system, &implementation, nullptr), ZIRK_OK);
        core = implementation;
        int pluginCount = 0;
        // This call creates the plugin factory.
        ASSERT_EQ(system->getNumPlugins(ZIRK_PLUGINTYPE_OUTPUT, &pluginCount), ZIRK_OK);
        const OutputDescription description = describe();
        unsigned int handle = 0;
        ASSERT_EQ(implementation->mPluginFactory->registerOutput(&description, &handle), ZIRK_OK);
        ASSERT_EQ(system->setOutputByPlugin(handle), ZIRK_OK);
        ASSERT_EQ(system->setSoftwareFormat(48000, mode, 0), ZIRK_OK);
        ASSERT_EQ(system->setDSPBufferSize(512, 4), ZIRK_OK);
        const auto countMixedFrames = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *device)
        {
            static_cast<ScriptedDevice *>(device)->mixedFrames += 512;
            return ZIRK_OK;
        };
        ASSERT_EQ(system->setUserData(&device), ZIRK_OK);
        ASSERT_EQ(system->setCallback(countMixedFrames, ZIRK_SYSTEM_CALLBACK_POSTMIX), ZIRK_OK);
        ASSERT_EQ(system->init(32, ZIRK_INIT_STREAM_FROM_UPDATE, nullptr), ZIRK_OK);
    }
    void TearDown() override
    {
        for (ZIRK::Sound *sound : sounds)
            EXPECT_EQ(sound->release(), ZIRK_OK);
        EXPECT_EQ(system->release(), ZIRK_OK);
        EXPECT_EQ(memoryInUse(), memoryBefore) << "memory has leaked";
    }

    void update(int updates)
    {
        for (int i = 0; i < updates; ++i)
            ASSERT_EQ(system->update(), ZIRK_OK);
    }

    // Waits until the engine has mixed `frames` more frames for a buffered device.
    void waitForMixedFrames(int frames)
    {
        for (const int end = device.mixedFrames + frames; device.mixedFrames < end;)
            ZIRK_OS_Time_Sleep(1);
    }

    // Creates a sound with exactly these samples. TearDown releases it.
    ZIRK::Sound *sound(const Signal &signal, int rate = 48000)
    {
        sounds.push_back(makeSound(system, signal, ZIRK_DEFAULT, rate));
        return sounds.back();
    }
    void play(const Signal &signal, ZIRK::ChannelGroup *group = nullptr)
    {
        ZIRK::Channel *channel = nullptr;
        ASSERT_EQ(system->playSound(sound(signal), group, false, &channel), ZIRK_OK);
    }

    ScriptedDevice device;
    ZIRK::System *system = nullptr;
    SystemCore *core = nullptr;
    std::vector<ZIRK::Sound *> sounds;
    const int memoryBefore = memoryInUse();

private:
    static inline ScriptedDevice *sDevice = nullptr; // the device that the output finds when it opens
    static ScriptedDevice &of(ZIRK_OUTPUT_STATE *state) { return *static_cast<ScriptedDevice *>(state->plugindata); }

    OutputDescription describe() const
    {
        OutputDescription d = {};
        d.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION;
        d.name = "Scripted device";
        d.method = device.method;
        d.type = ZIRK_OUTPUTTYPE_PLUGIN;
        d.init = [](ZIRK_OUTPUT_STATE *state, int, ZIRK_INITFLAGS, int *rate, ZIRK_SPEAKERMODE *mode, int *channels,
                    ZIRK_SOUND_FORMAT *format, int, int *, int *additionalBlocks, void *)
        {
            ScriptedDevice &device = *sDevice;
            state->plugindata = &device;
            *format = ZIRK_SOUND_FORMAT_PCMFLOAT;
            *additionalBlocks = device.additionalBlocks;
            if (device.rate)
                *rate = device.rate;
            if (device.channels)
            {
                *channels = device.channels;
                *mode = speakerModeFromChannels(device.channels);
            }
            device.played.channels = *channels;
            return ZIRK_OK;
        };
        if (device.method == ZIRK_OUTPUT_METHOD_DIRECT)
            d.update = [](ZIRK_OUTPUT_STATE *state)
            {
                if (!of(state).ring.empty())
                    of(state).recordInput();
                of(state).play(state);
                return ZIRK_OK;
            };
        else
            d.mixer = [](ZIRK_OUTPUT_STATE *state)
            {
                of(state).playIfReady(state);
                return ZIRK_OK;
            };

        d.openport = [](ZIRK_OUTPUT_STATE *state, ZIRK_PORT_TYPE, uint64_t index, int *id, int *rate, int *channels,
                        ZIRK_SOUND_FORMAT *format)
        {
            // The tests open the ports with the indices 3 and 4, so the IDs are 7 and 8.
            *id = 4 + int(index);
            *rate = of(state).portRate;
            *channels = of(state).port.channels;
            *format = ZIRK_SOUND_FORMAT_PCMFLOAT;
            const int readFramesAfterOpening = of(state).readFrames + of(state).framesWhilePortOpens;
            for (int ms = 0; of(state).readFrames < readFramesAfterOpening && ms < 2000; ++ms)
                ZIRK_OS_Time_Sleep(1);
            EXPECT_GE(of(state).readFrames, readFramesAfterOpening) << "the main mix stops while a port opens";
            of(state).isPortOpen = of(state).portOpenResult == ZIRK_OK;
            if (of(state).whilePortOpens)
                of(state).whilePortOpens(state, *id);
            return of(state).portOpenResult;
        };
        d.closeport = [](ZIRK_OUTPUT_STATE *state, int id)
        {
            EXPECT_TRUE(id == 7 || id == 8);
            const auto waitForReadFrames = [state](int frames)
            { return waitUntil([state, end = of(state).readFrames + frames] { return of(state).readFrames >= end; }); };
            const bool readsToEnd = of(state).readsPortToItsEnd;
            EXPECT_TRUE(!readsToEnd || waitForReadFrames(4096));
            of(state).isPortOpen = false;
            EXPECT_TRUE(!readsToEnd || waitForReadFrames(1)) << "the device must still play after the port was closed";
            return of(state).portCloseResult;
        };

        d.record_getnumdrivers = [](ZIRK_OUTPUT_STATE *state, int *count, bool *changed)
        {
            *count = of(state).input.samples.empty() ? 0 : 1;
            *changed = false;
            return ZIRK_OK;
        };
        d.record_getdriverinfo = [](ZIRK_OUTPUT_STATE *state, int, char *name, int length, ZIRK_GUID *guid, int *rate,
                                    ZIRK_SPEAKERMODE *, int *channels)
        {
            snprintf(name, length, "Microphone");
            guid->Data1 = 1;
            *rate = of(state).inputRate;
            *channels = of(state).input.channels;
            return ZIRK_OK;
        };
        d.record_start = [](ZIRK_OUTPUT_STATE *state, RecordInfo *info)
        {
            ScriptedDevice &device = of(state);
            info->rate = device.inputRate;
            info->channels = device.input.channels;
            info->format = ZIRK_SOUND_FORMAT_PCMFLOAT;
            info->length = 5000; // frames in the ring buffer
            device.ring.assign(size_t(info->length) * info->channels, 0);
            device.recordedFrames = 0;
            return ZIRK_OK;
        };
        d.record_stop = [](ZIRK_OUTPUT_STATE *state, RecordInfo *)
        {
            of(state).ring.clear();
            return ZIRK_OK;
        };
        d.record_getposition = [](ZIRK_OUTPUT_STATE *state, RecordInfo *info, uint32_t *position)
        {
            *position = uint32_t(of(state).recordedFrames) % info->length;
            return ZIRK_OK;
        };
        d.record_lock = [](ZIRK_OUTPUT_STATE *state, RecordInfo *, uint32_t offset, uint32_t length, void **part1,
                           void **part2, uint32_t *length1, uint32_t *length2)
        {
            auto *bytes = reinterpret_cast<char *>(of(state).ring.data());
            const auto size = uint32_t(of(state).ring.size() * sizeof(float));
            *length1 = std::min(length, size - offset);
            *length2 = length - *length1;
            *part1 = bytes + offset;
            *part2 = *length2 ? bytes : nullptr;
            return ZIRK_OK;
        };

        d.object3dgetinfo = [](ZIRK_OUTPUT_STATE *state, int *count)
        {
            *count = of(state).maxObjects;
            return ZIRK_OK;
        };
        d.object3dalloc = [](ZIRK_OUTPUT_STATE *state, void **object)
        {
            for (char &handle : of(state).objectHandles)
                if (!of(state).objects.count(&handle))
                {
                    *object = &handle;
                    of(state).objects[&handle] = {};
                    return ZIRK_OK;
                }
            return ZIRK_ERR_NO_MEMORY;
        };
        d.object3dfree = [](ZIRK_OUTPUT_STATE *state, void *object)
        {
            EXPECT_EQ(of(state).objects.erase(object), 1u);
            return ZIRK_OK;
        };
        d.object3dupdate = [](ZIRK_OUTPUT_STATE *state, void *object, const ZIRK_OUTPUT_OBJECT3DINFO *info)
        {
            of(state).objects[object] = *info;
            Samples &played = of(state).objectSounds[object];
            played.insert(played.end(), info->buffer, info->buffer + info->bufferlength);
            return ZIRK_OK;
        };
        return d;
    }
};
