/*
 * Pulls blocks out of the mixer through an output plugin and appends them to one signal that tests
 * can compare. The constructor selects the plugin before it initialises the engine, and passes the
 * OfflineOutput as driver data. init() keeps that pointer as plugin data, and update() finds the
 * buffer through it. renderBlocks() empties the buffer, drives System::update and returns a copy
 * of what has collected.
 */
#include "support/offline_engine.h"

#include "core/speakers.h"
#include "support/make_sound.h"

#include <gtest/gtest.h>

namespace
{
// The callbacks of the output plugin.
ZIRK_RESULT init(ZIRK_OUTPUT_STATE *state, int, ZIRK_INITFLAGS, int *rate, ZIRK_SPEAKERMODE *mode, int *channels,
                 ZIRK_SOUND_FORMAT *format, int blockLength, int *, int *, void *driverData)
{
    OfflineOutput *output = static_cast<OfflineOutput *>(driverData);
    // The format is overwritten only where the setup asks for it: with a rate of 48000 and a
    // deviceRate of 44100, the output reports 44100, while a deviceRate of 0 leaves 48000.
    if (output->setup.deviceRate)
        *rate = output->setup.deviceRate;
    // Mode and channel count must change together, because update() sizes its block by the channel
    // count.
    if (output->setup.deviceMode != ZIRK_SPEAKERMODE_DEFAULT)
    {
        *mode = output->setup.deviceMode;
        *channels = speakerModeChannels(*mode);
    }
    *format = ZIRK_SOUND_FORMAT_PCMFLOAT;
    output->blockLength = blockLength;
    // Read after the override above, so that it counts the channels of the device.
    output->rendered.channels = *channels;
    state->plugindata = output;
    return ZIRK_OK;
}

ZIRK_RESULT close(ZIRK_OUTPUT_STATE *state)
{
    state->plugindata = nullptr;
    return ZIRK_OK;
}

ZIRK_RESULT update(ZIRK_OUTPUT_STATE *state)
{
    OfflineOutput &output = *static_cast<OfflineOutput *>(state->plugindata);
    // The length is in frames, so a stereo block of 512 frames needs 1024 samples.
    Samples block(size_t(output.blockLength) * output.rendered.channels);
    const ZIRK_RESULT result = state->readfrommixer(state, block.data(), output.blockLength);
    // Locked only after mixing, so the mixer never runs while this function holds the mutex.
    const std::lock_guard lock(output.renderedMutex);
    output.rendered.samples.insert(output.rendered.samples.end(), block.begin(), block.end());
    return result;
}
} // namespace

int memoryInUse()
{
    int bytes = 0;
    EXPECT_EQ(ZIRK_Memory_GetStats(&bytes, nullptr, true), ZIRK_OK);
    return bytes;
}

void OfflineOutput::select(ZIRK::System *system)
{
    ZIRK_OUTPUT_DESCRIPTION description = {};
    description.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION;
    description.name = "Offline";
    description.init = init;
    description.close = close;
    description.update = update;
    if (setup.isRealTime)
        // With this callback, the engine treats the output as a real device.
        description.start = [](ZIRK_OUTPUT_STATE *) { return ZIRK_OK; };
    unsigned int handle = 0;
    EXPECT_EQ(system->registerOutput(&description, &handle), ZIRK_OK);
    EXPECT_EQ(system->setOutputByPlugin(handle), ZIRK_OK);
}

// The initialiser list runs before the body, so the memory is measured before the engine allocates
// any.
OfflineEngine::OfflineEngine(const EngineSetup &setup) : mOutput{setup}, mInitialMemoryUse(memoryInUse())
{
    EXPECT_EQ(ZIRK_System_Create(&mSystem, ZIRK_VERSION), ZIRK_OK);
    mOutput.select(mSystem);
    EXPECT_EQ(mSystem->setSoftwareFormat(setup.rate, setup.speakermode, setup.rawSpeakers), ZIRK_OK);
    EXPECT_EQ(mSystem->setDSPBufferSize(setup.blockLength, 2), ZIRK_OK);
    EXPECT_EQ(mSystem->setSoftwareChannels(setup.softwareChannels), ZIRK_OK);
    ZIRK_ADVANCEDSETTINGS settings = {};
    settings.cbSize = sizeof settings;
    // Loads the current settings first, so that fields not set below keep their values.
    EXPECT_EQ(mSystem->getAdvancedSettings(&settings), ZIRK_OK);
    if (setup.convolutionThreads)
        settings.maxConvolutionThreads = setup.convolutionThreads;
    settings.resamplerMethod = setup.resamplerMethod;
    settings.profilePort = uint16_t(setup.profilePort);
    EXPECT_EQ(mSystem->setAdvancedSettings(&settings), ZIRK_OK);
    EXPECT_EQ(mSystem->init(setup.maxChannels, setup.flags, mOutput.driverData()), ZIRK_OK);
}

OfflineEngine::~OfflineEngine()
{
    // The sounds belong to the engine, so they go before it. Only then can the memory in use match
    // the initial amount.
    for (ZIRK::Sound *sound : mSounds)
        EXPECT_EQ(sound->release(), ZIRK_OK);
    EXPECT_EQ(mSystem->release(), ZIRK_OK);
    EXPECT_EQ(memoryInUse(), mInitialMemoryUse);
}

Signal OfflineEngine::renderBlocks(int count)
{
    // Each call returns only its own blocks: renderBlocks(2) with 512 frames per block gives 1024
    // frames, whatever was rendered before.
    mOutput.rendered.samples.clear();
    for (int i = 0; i < count; ++i)
        EXPECT_EQ(mSystem->update(), ZIRK_OK);
    return mOutput.rendered;
}

ZIRK::Sound *OfflineEngine::sound(const Signal &signal, int rate, ZIRK_MODE mode, ZIRK_CHANNELORDER channelOrder)
{
    mSounds.push_back(makeSound(mSystem, signal, mode, rate, channelOrder));
    return mSounds.back();
}

ZIRK::Channel *OfflineEngine::play(ZIRK::Sound *sound, bool paused)
{
    ZIRK::Channel *channel = nullptr;
    EXPECT_EQ(mSystem->playSound(sound, nullptr, paused, &channel), ZIRK_OK);
    return channel;
}
