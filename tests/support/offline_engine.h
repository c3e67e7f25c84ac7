// An engine that only mixes when a test asks for it, block by block, and returns exactly what it has mixed.
//
//     OfflineEngine engine;
//     ZIRK::Channel *channel = engine.playPaused(engine.sound(mono(constant(1.0f, 512))));
//     channel->setPaused(false);
//     const Signal out = engine.renderBlocks(1);
//     EXPECT_EQ(out.left(), constant(1.0f, 512));
#pragma once
#include "bank_writer/signal.h"
#include "zirk.hpp"

#include <mutex>

// Settings with which a test creates an engine.
struct EngineSetup
{
    int rate = 48000;
    ZIRK_SPEAKERMODE speakermode = ZIRK_SPEAKERMODE_STEREO;
    int rawSpeakers = 0;                                    // number of channels with ZIRK_SPEAKERMODE_RAW
    int deviceRate = 0;                                     // sample rate of the output; 0: the mixer's rate
    ZIRK_SPEAKERMODE deviceMode = ZIRK_SPEAKERMODE_DEFAULT; // speaker mode of the output; default: the mixer's
    unsigned int blockLength = 512;
    int maxChannels = 32;
    int softwareChannels = 64;
    int resamplerMethod = 2;    // of ZIRK_ADVANCEDSETTINGS
    int convolutionThreads = 0; // 0: the default
    int profilePort = 0;        // 0: the default
    bool isRealTime = false;    // true: as with a real device, the mixer does not wait for its helper threads
    // By default, update() reads the streams, so the result doesn't depend on the speed of another thread.
    ZIRK_INITFLAGS flags = ZIRK_INIT_STREAM_FROM_UPDATE;
};

// Returns how many bytes the library has allocated. First frees the memory that is only waiting to be freed.
int memoryInUse();

// An output plugin that collects what the engine mixes.
struct OfflineOutput
{
    // Registers this plugin and makes it the output of the engine.
    void select(ZIRK::System *system);
    void *driverData() { return this; } // for System::init

    EngineSetup setup = {};
    Signal rendered = {};          // what the engine has mixed
    std::mutex renderedMutex = {}; // guards `rendered`, because a thread of the event runtime may call System::update
    int blockLength = 0;           // in frames
};

class OfflineEngine
{
public:
    explicit OfflineEngine(const EngineSetup &setup = {});
    // Releases the sounds and the engine. The test fails if memory has leaked.
    ~OfflineEngine();
    OfflineEngine(const OfflineEngine &) = delete;
    OfflineEngine &operator=(const OfflineEngine &) = delete;

    ZIRK::System *operator->() const { return mSystem; }
    ZIRK::System *system() const { return mSystem; }

    // Calls System::update once for each block, and returns what was mixed.
    Signal renderBlocks(int count);

    // Makes a sound with exactly these samples. The destructor releases the sound.
    ZIRK::Sound *sound(const Signal &signal, int rate = 48000, ZIRK_MODE mode = ZIRK_DEFAULT,
                       ZIRK_CHANNELORDER channelOrder = ZIRK_CHANNELORDER_DEFAULT);
    ZIRK::Channel *play(ZIRK::Sound *sound, bool paused = false);
    ZIRK::Channel *playPaused(ZIRK::Sound *sound) { return play(sound, true); }

private:
    ZIRK::System *mSystem = nullptr;
    std::vector<ZIRK::Sound *> mSounds;
    OfflineOutput mOutput;
    int mInitialMemoryUse = 0; // memoryInUse() before the engine was created
};
