// Checks the host's arguments, and reports failed calls to the host.
#include "api/call.h"
#include "api/parametercommands.h"

// Turns bad host arguments into a log line and ZIRK_ERR_BAD_ARGUMENT, and passes failed calls on
// under a name built from kind and method.
ZIRK_RESULT refuseArgument(const HostCall &hostCall, int argumentIndex, const char *commandName)
{
    const char *name = hostCall.argumentNames;
    // For "name, value" and index 1, this skips past the comma, and the next loop drops the space,
    // leaving "value".
    for (; argumentIndex > 0 && std::strchr(name, ','); --argumentIndex)
        name = std::strchr(name, ',') + 1;
    while (*name == ' ')
        ++name;
    char text[64] = {};
    // Copies at most 63 characters, so the zeroed array keeps its terminator.
    std::memcpy(text, name, std::min(std::strcspn(name, ","), sizeof(text) - 1));
    if (commandName)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, hostCall.method, "assertion: '%sLen < %s::MAX_BUFFER_SIZE' failed\n",
                 text, CommandLogName(commandName).text);
    else
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, hostCall.method, "assertion: '%s' failed\n", text);
    return ZIRK_ERR_BAD_ARGUMENT;
}

ZIRK_RESULT checkBuffer(const char *buffer, int size, const char *rule)
{
    // Null with size 0 passes; a negative size fails even with a buffer.
    ZIRK_ASSERT_TEXT(buffer || size == 0, rule, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(size >= 0, ZIRK_ERR_BAD_ARGUMENT);
    return ZIRK_OK;
}

void report(ZIRK_RESULT result, Kind kind, const HostCall &hostCall, const char *argumentValues)
{
    char name[96];
    snprintf(name, sizeof(name), "%s::%s", kindName(kind), hostCall.method);
    reportFailure(result, kind, hostCall.handle, name, argumentValues);
}
