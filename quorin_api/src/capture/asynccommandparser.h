// Parses the lines of captures, also those of older versions, into commands.
#pragma once
#include "command/command.h"
#include "container/map.h"

// Commands that a replay must treat specially.
enum class ParseRole : uint8_t
{
    Ordinary,
    Version,
    Frame,
    EventsUpdated,
    BankLoaded,
    LoadBankFile,
    LoadBank, // from memory or callbacks of the captured host, which a replay doesn't have
    FlushCommands,
    FlushSampleLoading,
    UnloadAll,
    ListItem,
    CreateInstance,
    Start,
    Stop,
    Release,
    SetTimelinePosition,
    SetBusPaused,
    LockChannelGroup,
    UnlockChannelGroup,
    // Only in captures of older versions.
    Ignored, // a question that no longer exists
    GetCue,
    TriggerCue
};

struct ParseEntry
{
    const char *name; // as written in the capture
    ParseRole role;
    const CommandType *command;
};

// Null for a name that no version has had.
const ParseEntry *findParseEntry(const char *name);

class CaptureParser
{
public:
    // Parses a line of at most kMaxLineLength characters, and modifies its text. The command stays valid until the next
    // call; it is null for a line without one. ZIRK_ERR_TAG_MISSING for an unknown name, ZIRK_ERR_FORMAT for arguments
    // that can't be read.
    ZIRK_RESULT parse(char *line, const ParseEntry **entry, QueuedCommand **command);

private:
    ZIRK_RESULT parseCue(char *line);

    uint32_t mVersion = 0; // of the library that wrote the lines after the version marker
    // Older versions gave handles to cues. An event has only one cue now, so this maps each cue to its event instance.
    Map<uint32_t, uint32_t> mCues;
    alignas(QueuedCommand) char mCommand[kMaxCommandSize];
};
