// Parses the lines of a capture into commands (command/command.h). A capture is a text file that records the calls of a
// host. It may come from an older version of this library.
#pragma once
#include "command/command.h"
#include "container/map.h"

// How a replay treats a command. Version, Frame and BankLoaded are the markers of command/markers.h.
enum class ParseRole : uint8_t
{
    Ordinary, // no special treatment
    Version,
    Frame,
    BankLoaded,
    LoadBankFile,
    LoadBank, // from the host's memory or callbacks; the capture contains neither of them
    FlushCommands,
    FlushSampleLoading,
    UnloadAll,
    GetItemOfBank, // gets an item from a list of a bank: an event, a bus or a VCA
    CreateInstance,
    Start,
    Release,
    LockChannelGroup,
    UnlockChannelGroup,
    // Only in captures of older versions.
    Ignored, // getters that no longer exist
    GetCue,  // cues: see CaptureParser
    TriggerCue
};

// A row in the parser's table of command names.
struct ParseEntry
{
    const char *name; // as written in the capture
    ParseRole role;
    const CommandType *commandType; // what the parser creates for this name; null for an ignored command
};

// Returns null if no version of this library has had a command with this name.
const ParseEntry *findParseEntry(const char *name);

class CaptureParser
{
public:
    // Parses a line of at most kMaxLineLength characters, and modifies its text. `command` receives the command, which
    // stays valid until the next call, or null if the line has none. `entry` receives the table row of the command's
    // name. Returns ZIRK_ERR_TAG_MISSING for an unknown command, and ZIRK_ERR_FORMAT for invalid arguments.
    ZIRK_RESULT parse(char *line, const ParseEntry **entry, QueuedCommand **command);

private:
    ZIRK_RESULT parseCue(char *line);

    uint32_t mVersion = 0; // the library version that has written the capture; 0 before the version marker
    // In older versions, an event instance had cues with handles of their own, and a command triggered a cue by its
    // handle. The parser turns such a command into EventInstance::keyOff, which needs the handle of the event instance.
    // Key: the handle of a cue; value: the handle of its event instance.
    Map<uint32_t, uint32_t> mEventInstanceOfCue;
    alignas(QueuedCommand) char mCommand[kMaxCommandSize]; // memory for the command that parse() returns
};
