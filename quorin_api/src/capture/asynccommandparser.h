// Lines of captures, also of those that older versions have written, as commands.
#pragma once
#include "command/command.h"
#include "container/map.h"

// What a replay treats in its own way.
enum class ParseRole : uint8_t
{
    Ordinary,
    Version,
    Frame,
    EventsUpdated,
    BankLoaded,
    LoadBankFile,
    LoadBank, // from the memory of the host that was captured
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
    // Without a command.
    Ignored, // a question that nobody asks any more
    GetCue,
    TriggerCue
};

struct ParseEntry
{
    const char *name; // in the line
    ParseRole role;
    const CommandType *command;
};

// Null for a name that no version has had.
const ParseEntry *findParseEntry(const char *name);

class CaptureParser
{
public:
    // The command in a line, at most kMaxLineLength long, which is changed. It stays until the next call. Null for a
    // line that has none. ZIRK_ERR_TAG_MISSING for an unknown name, ZIRK_ERR_FORMAT for arguments that can't be read.
    ZIRK_RESULT parse(char *line, const ParseEntry **entry, QueuedCommand **command);

private:
    ZIRK_RESULT parseCue(char *line);

    uint32_t mVersion = 0; // of the library that has written the lines since
    // Older versions gave handles to cues. An event has just one now, so the event instance stands for them.
    Map<uint32_t, uint32_t> mCues;
    alignas(QueuedCommand) char mCommand[kMaxCommandSize];
};
