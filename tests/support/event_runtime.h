// An event runtime that only mixes when a test asks for it, block by block, and returns exactly what it has mixed.
#pragma once
#include "bank_writer/event_bank.h"
#include "support/offline_engine.h"
#include "zirk_quorin.hpp"

constexpr float kSpeakerGain = 0.70710678f; // gain of a mono sound in each stereo speaker: the root of 0.5

class EventRuntime
{
public:
    explicit EventRuntime(ZIRK_QUORIN_INITFLAGS flags = ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE |
                                                        ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                          const EngineSetup &setup = {});
    // The test fails if memory has leaked.
    ~EventRuntime();
    EventRuntime(const EventRuntime &) = delete;

    ZIRK::Quorin::System *operator->() const { return mSystem; }
    ZIRK::Quorin::System *system() const { return mSystem; }

    // Loads the bank from memory. Returns null if that fails.
    ZIRK::Quorin::Bank *load(const EventBank &bank, ZIRK_RESULT expectedResult = ZIRK_OK);
    // Returns an event of a loaded bank. `number` is the number of the event's model in the EventBank.
    ZIRK::Quorin::EventDescription *event(uint32_t number);
    // Creates an instance of the event with this model number.
    ZIRK::Quorin::EventInstance *create(uint32_t number);

    // Calls System::update once for each block, and returns what was mixed.
    Signal renderBlocks(int count);
    // Returns everything that was mixed since the start of the last renderBlocks(), without the first `skippedSamples`
    // values. May be called while another thread is mixing.
    Samples rendered(size_t skippedSamples = 0);

private:
    int mMemoryBefore;
    OfflineOutput mOutput;
    ZIRK::Quorin::System *mSystem = nullptr;
};

ZIRK_QUORIN_PLAYBACK_STATE stateOf(ZIRK::Quorin::EventInstance *instance);
