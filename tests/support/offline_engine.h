// A whole engine that mixes only when a test asks, block by block, and hands over exactly what it mixed.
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

struct EngineSetup
{
    int rate = 48000;
    ZIRK_SPEAKERMODE speakermode = ZIRK_SPEAKERMODE_STEREO;
    int rawSpeakers = 0; // with ZIRK_SPEAKERMODE_RAW
    int deviceRate = 0;  // of the output, when it is not the mixer's
    ZIRK_SPEAKERMODE deviceMode = ZIRK_SPEAKERMODE_DEFAULT;
    unsigned int blockLength = 512;
    int maxChannels = 32;
    int softwareChannels = 64;
    int resamplerMethod = 2;                             // of ZIRK_ADVANCEDSETTINGS
    int convolutionThreads = 0;                          // the usual number
    int profilePort = 0;                                 // like that
    bool hasPace = false;                                // as a device has: the mixer does not wait for its helpers
    ZIRK_INITFLAGS flags = ZIRK_INIT_STREAM_FROM_UPDATE; // nothing depends on the speed of another thread
};

// What the library has allocated, without what only waits to be freed.
int memoryInUse();

// The output that does it.
struct OfflineOutput
{
    void select(ZIRK::System *system);
    void *driverData() { return this; } // for System::init

    EngineSetup setup = {};
    Signal rendered = {};
    std::mutex isRendering = {}; // where the library updates itself
    int blockLength = 0;
};

class OfflineEngine
{
public:
    explicit OfflineEngine(const EngineSetup &setup = {});
    // Releases its sounds and itself; a test fails when memory stays behind.
    ~OfflineEngine();
    OfflineEngine(const OfflineEngine &) = delete;
    OfflineEngine &operator=(const OfflineEngine &) = delete;

    ZIRK::System *operator->() const { return mSystem; }
    ZIRK::System *system() const { return mSystem; }

    // One System::update for each block.
    Signal renderBlocks(int count);

    // A sample with just these values; the engine releases it at the end.
    ZIRK::Sound *sound(const Signal &signal, int rate = 48000, ZIRK_MODE mode = ZIRK_DEFAULT);
    ZIRK::Channel *play(ZIRK::Sound *sound, bool paused = false);
    ZIRK::Channel *playPaused(ZIRK::Sound *sound) { return play(sound, true); }

private:
    ZIRK::System *mSystem = nullptr;
    std::vector<ZIRK::Sound *> mSounds;
    OfflineOutput mOutput;
    int mMemoryBefore = 0;
};
