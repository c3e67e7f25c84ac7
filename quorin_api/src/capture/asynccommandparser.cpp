// Each line of a capture begins with the name of a command. A table has a ParseEntry for each name. It tells which
// command type belongs to the name, and how a replay treats the command (its role).
#include "capture/asynccommandparser.h"

#include "command/markers.h"

// --- Names

namespace
{
// The commands that a replay treats in a special way.
constexpr struct
{
    const char *name;
    ParseRole role;
} kRoles[] = {
    {"Playback::version", ParseRole::Version},
    {"Playback::frame", ParseRole::Frame},
    {"Playback::loadBankFinished", ParseRole::BankLoaded},
    {"System::loadBankFile", ParseRole::LoadBankFile},
    {"System::loadBankMemory", ParseRole::LoadBank},
    {"System::loadBankCustom", ParseRole::LoadBank},
    {"System::flushCommands", ParseRole::FlushCommands},
    {"System::flushSampleLoading", ParseRole::FlushSampleLoading},
    {"System::unloadAll", ParseRole::UnloadAll},
    {"Bank::getEventListItem", ParseRole::GetItemOfBank},
    {"Bank::getBusListItem", ParseRole::GetItemOfBank},
    {"Bank::getVCAListItem", ParseRole::GetItemOfBank},
    {"EventDescription::createInstance", ParseRole::CreateInstance},
    {"EventInstance::start", ParseRole::Start},
    {"EventInstance::release", ParseRole::Release},
    {"Bus::lockChannelGroup", ParseRole::LockChannelGroup},
    {"Bus::unlockChannelGroup", ParseRole::UnlockChannelGroup},
    {"EventInstance::getCue", ParseRole::GetCue},
    {"EventInstance::getCueByIndex", ParseRole::GetCue},
    {"CueInstance::trigger", ParseRole::TriggerCue},
};

// Command names of older versions.
constexpr struct
{
    const char *name;
    const char *currentName; // null if the command no longer exists; its lines are ignored
} kOldNames[] = {
    // A cue was an object through which the host released a sustain point of an event instance. Now the host calls
    // keyOff of the instance itself. See CaptureParser::mEventInstanceOfCue.
    {"EventInstance::getCue", "EventInstance::keyOff"},
    {"EventInstance::getCueByIndex", "EventInstance::keyOff"},
    {"CueInstance::trigger", "EventInstance::keyOff"},
    {"EventInstance::triggerCue", "EventInstance::keyOff"},
    {"EventInstance::setParameterValue", "EventInstance::setParameterByName"},
    {"Bus::setFaderLevel", "Bus::setVolume"},
    {"VCA::setFaderLevel", "VCA::setVolume"},
    {"System::getListenerAttributes"},
    {"Bank::getID"},
    {"Bank::getPath"},
    {"EventDescription::getID"},
    {"EventDescription::getPath"},
    {"EventDescription::getParameterCount"},
    {"EventDescription::getParameterByIndex"},
    {"EventDescription::getParameter"},
    {"EventInstance::getCueCount"},
    {"EventInstance::getParameterCount"},
    {"EventInstance::getVolume"},
    {"EventInstance::getPitch"},
    {"EventInstance::get3DAttributes"},
    {"EventInstance::getProperty"},
    {"EventInstance::getPaused"},
    {"EventInstance::getTimelinePosition"},
    {"EventInstance::getPlaybackState"},
    {"ParameterInstance::getDescription"},
    {"ParameterInstance::getValue"},
    {"Bus::getID"},
    {"Bus::getPath"},
    {"Bus::getFaderLevel"},
    {"Bus::getPaused"},
    {"Bus::getMute"},
    {"VCA::getID"},
    {"VCA::getPath"},
    {"VCA::getFaderLevel"},
};

// A hash table of all command names that captures may contain.
class ParseTable
{
public:
    ParseTable()
    {
        RegisteredCommand::forEach(
            [this](const CommandType &type)
            {
                if (type.isCaptured)
                    entryFor(type.name) = {type.name, ParseRole::Ordinary, &type};
            });
        for (const auto &old : kOldNames)
            entryFor(old.name) = old.currentName
                                     ? ParseEntry{old.name, ParseRole::Ordinary, entryFor(old.currentName).commandType}
                                     : ParseEntry{old.name, ParseRole::Ignored, nullptr};
        for (const auto &special : kRoles)
            entryFor(special.name).role = special.role;
    }
    // Returns the entry for the name. If the name isn't in the table yet, returns the empty entry into which the name
    // can be written.
    ParseEntry &entryFor(std::string_view name)
    {
        uint32_t hash = 2166136261; // the hash function is FNV-1a
        for (const char c : name)
            hash = (hash ^ uint8_t(c)) * 16777619;
        for (uint32_t i = hash;; ++i)
            if (ParseEntry &entry = mEntries[i % kSize]; !entry.name || name == entry.name)
                return entry;
    }

private:
    static constexpr uint32_t kSize = 512; // entries; more than four times as many as there are names
    ParseEntry mEntries[kSize] = {};
};
} // namespace

const ParseEntry *findParseEntry(const char *name)
{
    static ParseTable table;
    const ParseEntry &entry = table.entryFor(name);
    return entry.name ? &entry : nullptr;
}

// --- Lines

ZIRK_RESULT CaptureParser::parse(char *line, const ParseEntry **entry, QueuedCommand **command)
{
    *command = nullptr;
    while (*line == ' ')
        ++line;
    if (std::strchr("\n\r#", *line)) // a comment or an empty line: strchr also finds the 0 at the end of a text
        return ZIRK_OK;
    char *name;
    ZIRK_TRY(ZIRK_ParseNextField(line, name));
    const ParseEntry *found = findParseEntry(name);
    if (!found)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "AsyncCommandParser", "findParseEntry", "Unknown command '%s'\n", name);
        return ZIRK_ERR_TAG_MISSING;
    }
    if (found->role == ParseRole::Ignored)
        return ZIRK_OK;
    if (found->role == ParseRole::GetCue)
        return parseCue(line);
    ZIRK_TRY(found->commandType->parse(mCommand, line, mVersion));
    QueuedCommand &parsed = *reinterpret_cast<QueuedCommand *>(mCommand);
    if (found->role == ParseRole::TriggerCue) // the recorded object is a cue, but keyOff needs the event instance
        parsed.object = mEventInstanceOfCue.get(parsed.object);
    if (found->role == ParseRole::Version)
        mVersion = Queued<VersionMarker>::commandIn(parsed).libraryVersion;
    *entry = found;
    *command = &parsed;
    return ZIRK_OK;
}

// Reads the arguments of an old command that requested a cue: the handle of the event instance, the cue's name or
// index, and the handle that the host received for the cue.
ZIRK_RESULT CaptureParser::parseCue(char *line)
{
    uint32_t instance, cue;
    char *nameOrIndex;
    ZIRK_TRY(ZIRK_ParseArg(line, instance));
    ZIRK_TRY(ZIRK_ParseNextField(line, nameOrIndex));
    ZIRK_TRY(ZIRK_ParseArg(line, cue));
    return mEventInstanceOfCue.forceInsert(cue, instance);
}
