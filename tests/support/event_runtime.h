// A whole event runtime that mixes only when a test asks, block by block, and hands over exactly what it mixed.
#pragma once
#include "bank_writer/event_bank.h"
#include "support/offline_engine.h"
#include "zirk_quorin.hpp"

class EventRuntime
{
public:
    explicit EventRuntime(ZIRK_QUORIN_INITFLAGS flags = ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE |
                                                        ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                          const EngineSetup &engine = {});
    // A test fails when memory stays behind.
    ~EventRuntime();
    EventRuntime(const EventRuntime &) = delete;

    ZIRK::Quorin::System *operator->() const { return mSystem; }
    ZIRK::Quorin::System *system() const { return mSystem; }

    ZIRK::Quorin::Bank *load(const EventBank &bank, ZIRK_RESULT expected = ZIRK_OK);
    ZIRK::Quorin::EventDescription *event(uint32_t number);
    // Of an event of the host's own.
    ZIRK::Quorin::EventInstance *create(uint32_t event);

    // One System::update for each block.
    Signal renderBlocks(int count);
    // Of all updates since then, without the first ones; also while a thread of the runtime's own renders more.
    Samples rendered(size_t without = 0);

private:
    int mMemoryBefore;
    OfflineOutput mOutput;
    ZIRK::Quorin::System *mSystem = nullptr;
};

ZIRK_QUORIN_PLAYBACK_STATE stateOf(ZIRK::Quorin::EventInstance *instance);
