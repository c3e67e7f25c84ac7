// A capture is a text file that records the host's commands. Markers are additional lines in it. They record when
// something else happened, so that a replay can keep the same timing.
#pragma once
#include "command/command.h"

// The first line of a capture.
struct VersionMarker : Command<"Playback::version">
{
    static constexpr int32_t kNewest = 2;
    int32_t captureVersion;
    uint32_t libraryVersion; // only in captures since version 2

    bool hasArgument(int argument, uint32_t) const { return argument == 0 || captureVersion >= 2; }
};

// Begins an update. All commands up to the next FrameMarker were executed in this update.
struct FrameMarker : Command<"Playback::frame">
{
    uint64_t ticks; // time since the previous frame, in samples at 48 kHz
};

// The host gave the commands after this marker in event callbacks. An update has up to three such markers: the first
// stands before the commands from callbacks of events that started in this update, the second before those of events
// that were already playing, the third before those of events whose start had to wait until all others were updated.
struct EventsUpdatedMarker : Command<"Playback::eventsUpdated">
{
};

// The load of a bank has ended.
struct BankLoadedMarker : Command<"Playback::loadBankFinished">
{
    ZIRK_GUID id; // zero if the load failed, or was still running when the capture began
    uint32_t bank;
    int32_t result;
};
