#include "support/offline_engine.h"

#include "core/speakers.h"

#include <gtest/gtest.h>

namespace
{
// The engine's own output plugin: keeps what each update mixes.
struct Recorder
{
    const EngineSetup &setup;
    Signal &rendered;
    int blockLength = 0;
};

ZIRK_RESULT init(ZIRK_OUTPUT_STATE *state, int, ZIRK_INITFLAGS, int *rate, ZIRK_SPEAKERMODE *mode, int *channels,
                 ZIRK_SOUND_FORMAT *format, int blockLength, int *, int *, void *recorder)
{
    Recorder *self = new Recorder(*static_cast<Recorder *>(recorder));
    if (self->setup.deviceRate)
        *rate = self->setup.deviceRate;
    if (self->setup.deviceMode != ZIRK_SPEAKERMODE_DEFAULT)
    {
        *mode = self->setup.deviceMode;
        *channels = speakerModeChannels(*mode);
    }
    *format = ZIRK_SOUND_FORMAT_PCMFLOAT;
    self->blockLength = blockLength;
    self->rendered.channels = *channels;
    state->plugindata = self;
    return ZIRK_OK;
}

ZIRK_RESULT close(ZIRK_OUTPUT_STATE *state)
{
    delete static_cast<Recorder *>(state->plugindata);
    state->plugindata = nullptr;
    return ZIRK_OK;
}

ZIRK_RESULT update(ZIRK_OUTPUT_STATE *state)
{
    const Recorder &recorder = *static_cast<Recorder *>(state->plugindata);
    Samples &samples = recorder.rendered.samples;
    const size_t before = samples.size();
    samples.resize(before + size_t(recorder.blockLength) * recorder.rendered.channels);
    return state->readfrommixer(state, samples.data() + before, recorder.blockLength);
}
} // namespace

int memoryInUse()
{
    int current = 0;
    EXPECT_EQ(ZIRK_Memory_GetStats(&current, nullptr, true), ZIRK_OK);
    return current;
}

const ZIRK_OUTPUT_DESCRIPTION *OfflineEngine::output()
{
    static const ZIRK_OUTPUT_DESCRIPTION description = []
    {
        ZIRK_OUTPUT_DESCRIPTION d = {};
        d.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION;
        d.name = "Offline";
        d.init = init;
        d.close = close;
        d.update = update;
        return d;
    }();
    return &description;
}

OfflineEngine::OfflineEngine(const EngineSetup &setup) : mSetup(setup), mMemoryBefore(memoryInUse())
{
    unsigned int handle = 0;
    EXPECT_EQ(ZIRK_System_Create(&mSystem, ZIRK_VERSION), ZIRK_OK);
    ZIRK_OUTPUT_DESCRIPTION description = *output();
    if (setup.hasPace)
        description.start = [](ZIRK_OUTPUT_STATE *) { return ZIRK_OK; };
    EXPECT_EQ(mSystem->registerOutput(&description, &handle), ZIRK_OK);
    EXPECT_EQ(mSystem->setOutputByPlugin(handle), ZIRK_OK);
    EXPECT_EQ(mSystem->setSoftwareFormat(setup.rate, setup.speakermode, setup.rawSpeakers), ZIRK_OK);
    EXPECT_EQ(mSystem->setDSPBufferSize(setup.blockLength, 2), ZIRK_OK);
    EXPECT_EQ(mSystem->setSoftwareChannels(setup.softwareChannels), ZIRK_OK);
    if (setup.convolutionThreads)
    {
        ZIRK_ADVANCEDSETTINGS settings = {};
        settings.cbSize = sizeof settings;
        EXPECT_EQ(mSystem->getAdvancedSettings(&settings), ZIRK_OK);
        settings.maxConvolutionThreads = setup.convolutionThreads;
        EXPECT_EQ(mSystem->setAdvancedSettings(&settings), ZIRK_OK);
    }
    Recorder recorder = {mSetup, mRendered};
    EXPECT_EQ(mSystem->init(setup.maxChannels, setup.flags, &recorder), ZIRK_OK);
}

OfflineEngine::~OfflineEngine()
{
    for (ZIRK::Sound *sound : mSounds)
        EXPECT_EQ(sound->release(), ZIRK_OK);
    EXPECT_EQ(mSystem->release(), ZIRK_OK);
    EXPECT_EQ(memoryInUse(), mMemoryBefore);
}

Signal OfflineEngine::renderBlocks(int count)
{
    mRendered.samples.clear();
    for (int i = 0; i < count; ++i)
        EXPECT_EQ(mSystem->update(), ZIRK_OK);
    return mRendered;
}

ZIRK::Sound *OfflineEngine::sound(const Signal &signal, int rate, ZIRK_MODE mode)
{
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof info;
    info.length = (unsigned int)(signal.samples.size() * sizeof(float));
    info.numchannels = signal.channels;
    info.defaultfrequency = rate;
    info.format = ZIRK_SOUND_FORMAT_PCMFLOAT;
    ZIRK::Sound *sound = nullptr;
    EXPECT_EQ(mSystem->createSound(reinterpret_cast<const char *>(signal.samples.data()),
                                   mode | ZIRK_OPENMEMORY | ZIRK_OPENRAW, &info, &sound),
              ZIRK_OK);
    mSounds.push_back(sound);
    return sound;
}

ZIRK::Channel *OfflineEngine::play(ZIRK::Sound *sound, bool paused)
{
    ZIRK::Channel *channel = nullptr;
    EXPECT_EQ(mSystem->playSound(sound, nullptr, paused, &channel), ZIRK_OK);
    return channel;
}
