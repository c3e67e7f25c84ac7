// Lines that only captures have: they say when something happened.
#pragma once
#include "command/command.h"

// The first one.
struct VersionMarker : Command<"Playback::version">
{
    static constexpr int32_t kNewest = 2;
    int32_t captureVersion;
    uint32_t libraryVersion; // since capture version 2

    bool isGiven(int argument, uint32_t) const { return argument == 0 || captureVersion >= 2; }
};

// The commands behind it belong to the same update.
struct FrameMarker : Command<"Playback::frame">
{
    uint64_t ticks; // of 48 kHz, since the frame before
};

// The commands behind it came from callbacks of events that had started in that update; behind a second one, of events
// that moved on; behind a third one, of those that started again after that.
struct EventsUpdatedMarker : Command<"Playback::eventsUpdated">
{
};

struct BankLoadedMarker : Command<"Playback::loadBankFinished">
{
    ZIRK_GUID id; // zero when it has failed
    uint32_t bank;
    int32_t result;
};
