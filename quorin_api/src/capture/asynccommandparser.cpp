#include "capture/asynccommandparser.h"

#include "command/markers.h"
#include "runtime/firstfailure.h"

// --- Names

// Command names of older versions.
static constexpr struct
{
    const char *name;
    const char *currentName; // null if the command no longer exists
    bool isForCue;           // see ParseEntry
} kOldNames[] = {
    // A cue was an object through which the host released a sustain point of an event instance. Now the host calls
    // keyOff of the instance itself.
    {"EventInstance::getCue", nullptr, true},
    {"EventInstance::getCueByIndex", nullptr, true},
    {"CueInstance::trigger", "EventInstance::keyOff", true},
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

ZIRK_RESULT CaptureParser::init()
{
    FirstFailure result;
    const auto add = [&](const ParseEntry &entry) { result.note(mEntries.insert(entry.name, entry)); };
    RegisteredCommand::forEach(
        [&](const CommandType &type)
        {
            if (type.isCaptured)
                add({type.name, &type});
        });
    for (const auto &old : kOldNames)
        add({old.name, old.currentName ? findParseEntry(old.currentName).commandType : nullptr, old.isForCue});
    return result;
}

// --- Lines

ZIRK_RESULT CaptureParser::parse(char *line, const char **name, QueuedCommand **command)
{
    *command = nullptr;
    while (*line == ' ')
        ++line;
    if (std::strchr("\n\r#", *line)) // a comment or an empty line: strchr also finds the 0 at the end of a text
        return ZIRK_OK;
    char *nameInLine;
    ZIRK_TRY(ZIRK_ParseNextField(line, nameInLine));
    const ParseEntry entry = findParseEntry(nameInLine);
    if (!entry.name)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "AsyncCommandParser", "findParseEntry", "Unknown command '%s'\n",
                 nameInLine);
        return ZIRK_ERR_TAG_MISSING;
    }
    if (!entry.commandType)
        return entry.isForCue ? parseCue(line) : ZIRK_OK;
    ZIRK_TRY(entry.commandType->parse(mCommand, line, mVersion));
    QueuedCommand &parsed = *reinterpret_cast<QueuedCommand *>(mCommand);
    if (entry.isForCue) // the recorded object is a cue, but keyOff needs the event instance
        parsed.object = mEventInstanceOfCue.get(parsed.object);
    if (parsed.type->role == ReplayRole::Version)
        mVersion = Queued<VersionMarker>::commandIn(parsed).libraryVersion;
    *name = entry.name;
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
