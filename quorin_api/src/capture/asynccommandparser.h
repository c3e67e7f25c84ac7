// Parses the lines of a capture into commands (command/command.h). A capture is a text file that records the calls of a
// host. It may come from an older version of this library.
#pragma once
#include "command/command.h"
#include "container/map.h"

// How a replay treats a command.
enum class ParseRole : uint8_t
{
    Ordinary, // no special treatment
    Version,
    Frame,
    EventsUpdated,
    BankLoaded,
    LoadBankFile,
    LoadBank, // from memory or through callbacks of the host, which aren't in the capture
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
    Ignored, // queries that no longer exist
    GetCue,
    TriggerCue
};

// What the parser and the replay need to know of a command name.
struct ParseEntry
{
    const char *name; // as written in the capture
    ParseRole role;
    const CommandType *commandType;
};

// Returns null if no version has had a command with this name.
const ParseEntry *findParseEntry(const char *name);

class CaptureParser
{
public:
    // Parses a line of at most kMaxLineLength characters, and modifies its text. `command` receives the command, which
    // stays valid until the next call, or null if the line has none. Returns ZIRK_ERR_TAG_MISSING for an unknown
    // command, and ZIRK_ERR_FORMAT for invalid arguments.
    ZIRK_RESULT parse(char *line, const ParseEntry **entry, QueuedCommand **command);

private:
    ZIRK_RESULT parseCue(char *line);

    uint32_t mVersion = 0; // the library version that has written the capture; 0 before the version marker
    // In older versions, an event instance had cues with handles of their own. To trigger a cue is now the command
    // EventInstance::keyOff, which needs the handle of the event instance. This maps each cue's handle to that handle.
    Map<uint32_t, uint32_t> mCueOwners;
    alignas(QueuedCommand) char mCommand[kMaxCommandSize];
};
