// Parses the text that ZIRK_FormatArg makes of a command's arguments. A line is a writable, terminated text; each
// function reads the next field and moves the cursor past it. The functions return ZIRK_ERR_FORMAT if there is no
// field, or if it has another type. The text doesn't depend on the host's locale.
#pragma once
#include "zirk_quorin_common.h"

constexpr int kMaxLineLength = 511; // characters in a line of a capture: older versions can't read longer lines

// Reads up to the next comma or the end of the line. Text in braces or quotes counts as one field; the outer braces are
// removed, the quotes stay.
ZIRK_RESULT ZIRK_ParseNextField(char *&cursor, char *&field);

// Reads everything before the last `fieldsBehind` fields of the line, commas, quotes and braces included.
ZIRK_RESULT ZIRK_ParseTextField(char *&cursor, int fieldsBehind, char *&field);

ZIRK_RESULT ZIRK_ParseArg(char *&cursor, int32_t &value);
ZIRK_RESULT ZIRK_ParseArg(char *&cursor, uint32_t &value);
ZIRK_RESULT ZIRK_ParseArg(char *&cursor, uint64_t &value);
ZIRK_RESULT ZIRK_ParseArg(char *&cursor, float &value); // 0 for an empty field
ZIRK_RESULT ZIRK_ParseArg(char *&cursor, bool &value);
ZIRK_RESULT ZIRK_ParseArg(char *&cursor, const void *&value);
ZIRK_RESULT ZIRK_ParseArg(char *&cursor, ZIRK_GUID &value);
