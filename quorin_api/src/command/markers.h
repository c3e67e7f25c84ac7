// A capture is a text file that records the host's commands. Markers are additional lines in it. They record when
// something else happened, so that a replay can keep the same timing.
#pragma once
#include "command/command.h"

// The first line of a capture.
struct VersionMarker : Command<"Playback::version">
{
    static constexpr int32_t kNewestCaptureVersion = 2;
    int32_t captureVersion;
    uint32_t libraryVersion; // only in captures since version 2

    // Ignores the second argument, the library's version: a replay learns it only from this line.
    bool hasArgument(int argument, uint32_t) const { return argument == 0 || captureVersion >= 2; }
};

// Begins an update. All commands up to the next FrameMarker were executed in this update. In captures, "frame" means an
// update, not a sample of all channels.
struct FrameMarker : Command<"Playback::frame">
{
    uint64_t ticks; // time since the previous FrameMarker, in samples at 48 kHz
};

// The commands after this marker come from event callbacks: the host gave them while the update pass updated events.
// The pass does so in three phases, and each can have a marker, in this order:
//
//   1. events that started in this update
//   2. events that were already playing
//   3. events whose start had to wait until all others were updated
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
