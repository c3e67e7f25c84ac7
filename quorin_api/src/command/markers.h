// Lines that only captures have. They record when something happened.
#pragma once
#include "command/command.h"

// The first line of a capture.
struct VersionMarker : Command<"Playback::version">
{
    static constexpr int32_t kNewest = 2;
    int32_t captureVersion;
    uint32_t libraryVersion; // since capture version 2

    bool isGiven(int argument, uint32_t) const { return argument == 0 || captureVersion >= 2; }
};

// The commands after this marker belong to the same update.
struct FrameMarker : Command<"Playback::frame">
{
    uint64_t ticks; // time since the previous frame, in samples at 48 kHz
};

// The commands after this marker came from callbacks of events. A frame may have three such markers: the commands after
// the first came from events that started in that update; after the second, from events that were already playing;
// after the third, from events whose start had to wait until all others were updated.
struct EventsUpdatedMarker : Command<"Playback::eventsUpdated">
{
};

struct BankLoadedMarker : Command<"Playback::loadBankFinished">
{
    ZIRK_GUID id; // zero if the load failed, or was still running when the capture began
    uint32_t bank;
    int32_t result;
};
