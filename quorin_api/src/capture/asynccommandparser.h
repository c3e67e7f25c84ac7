// Parses the lines of a capture into commands (command/command.h). A capture is a text file that records the calls of a
// host. It may come from an older version of this library. Each line begins with the name of a command.
#pragma once
#include "command/command.h"
#include "container/map.h"

class CaptureParser
{
public:
    ZIRK_RESULT init(); // must be called before parse()
    // Parses a line of at most kMaxLineLength characters, and modifies its text. `command` receives the command, which
    // stays valid until the next call, or null if the line has none. `name` receives the command's name in the capture:
    // a constant text, which differs from the current name if the capture is old. Returns ZIRK_ERR_TAG_MISSING for an
    // unknown command, and ZIRK_ERR_FORMAT for invalid arguments.
    ZIRK_RESULT parse(char *line, const char **name, QueuedCommand **command);

private:
    // What the parser knows about a name.
    struct ParseEntry
    {
        const char *name;
        const CommandType *commandType; // what the parser creates; null for an old command whose lines it ignores
        bool isForCue;                  // an old command that requested or triggered a cue
    };
    // Returns an entry without a name if no version of this library has had such a command.
    ParseEntry findParseEntry(const char *name) const { return mEntries.get(name); }
    ZIRK_RESULT parseCue(char *line);

    Map<std::string_view, ParseEntry> mEntries; // all command names that captures may contain
    uint32_t mVersion = 0; // the library version that has written the capture; 0 before the version marker
    // In older versions, an event instance had cues with handles of their own, and a command triggered a cue by its
    // handle. The parser turns such a command into EventInstance::keyOff, which needs the handle of the event instance.
    // Key: the handle of a cue; value: the handle of its event instance.
    Map<uint32_t, uint32_t> mEventInstanceOfCue;
    alignas(QueuedCommand) char mCommand[kMaxCommandSize]; // memory for the command that parse() returns
};
