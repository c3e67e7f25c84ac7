// Markers are lines of a capture that aren't calls of the host. They record when an update began or a bank was loaded,
// so that a replay can keep the same timing.
#pragma once
#include "command/command.h"

// The first line of a capture.
struct VersionMarker : Command<"Playback::version">
{
    static constexpr ReplayRole kRole = ReplayRole::Version;
    static constexpr int32_t kNewestCaptureVersion = 2;
    int32_t captureVersion;  // version of the capture's format
    uint32_t libraryVersion; // version of the library that wrote the capture; only in captures since version 2

    // Returns whether the line contains the argument with this index. The second parameter, the library's version, is
    // unused: a replay learns the version only when it has read this line.
    bool hasArgument(int argument, uint32_t) const { return argument == 0 || captureVersion >= 2; }
};

// The start of an update. All commands up to the next FrameMarker were executed in this update. In captures, "frame"
// means an update, not a sample of all channels.
struct FrameMarker : Command<"Playback::frame">
{
    static constexpr ReplayRole kRole = ReplayRole::Frame;
    uint64_t ticks; // time since the previous FrameMarker, in samples at 48 kHz
};

// The load of a bank has ended.
struct BankLoadedMarker : Command<"Playback::loadBankFinished">
{
    static constexpr ReplayRole kRole = ReplayRole::BankLoaded;
    ZIRK_GUID id;   // zero if the load failed, or was still running when the capture began
    uint32_t bank;  // handle of the bank
    int32_t result; // ZIRK_RESULT of the load
};
